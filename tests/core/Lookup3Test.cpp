/*
 * Checks the hash against known results, then shows that hashing a UTF-8 text equals hashing its
 * UTF-16 little-endian bytes.
 */
#include <gtest/gtest.h>

#include "core/Lookup3.h"

namespace kestro {
namespace {

// The values that the author of the algorithm published with it.
TEST(Lookup3, GivesThePublishedValues) {
  const std::string_view text = "Four score and seven years ago";
  EXPECT_EQ(Lookup3("", 0), 0xDEADBEEF);
  EXPECT_EQ(Lookup3("", 0, 0xDEADBEEF), 0xBD5B7DDE);
  EXPECT_EQ(Lookup3(text.data(), text.size()), 0x17770551u);
  EXPECT_EQ(Lookup3(text.data(), text.size(), 1), 0xCD628161);
}

TEST(Lookup3, HashesTextsByTheirUtf16Bytes) {
  // The literal is split because "\0" followed by 4 would be read as one octal escape. The length
  // is given since the bytes contain zeros.
  EXPECT_EQ(Lookup3Text("PETR4", 7), Lookup3("P\0E\0T\0R\0"
                                             "4\0",
                                             10, 7));
  EXPECT_EQ(Lookup3Text("\u00E7\u20AC"), Lookup3("\xE7\0\xAC\x20", 4));
  // 65 letters become 130 bytes, a longer input whose length is no multiple of four.
  const std::string letters(65, 'a');
  std::string units;
  for (const char letter : letters) units.append({letter, '\0'});
  EXPECT_EQ(Lookup3Text(letters), Lookup3(units.data(), units.size()));
}

}  // namespace
}  // namespace kestro
