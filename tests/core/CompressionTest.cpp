/*
 * Checks that deflated data inflates to the same text, and that cut or altered data fails.
 */
#include <gtest/gtest.h>

#include "core/CompressionU.h"

namespace kestro {
namespace {

TEST(Compression, GivesBackWhatWasCompressedAndNothingElse) {
  const std::string text = std::string(100'000, 'a') + "end";
  const std::string packed = Deflate(text, 9);
  EXPECT_LT(packed.size(), 300u);
  EXPECT_EQ(Inflate(packed), text);
  EXPECT_EQ(Inflate(packed + "more"), text);
  EXPECT_EQ(Inflate(Deflate("", 1)), "");

  EXPECT_EQ(Inflate(packed, text.size()), text);
  // The text has 100,003 bytes, so a limit of exactly that passes and 100,002 fails.
  EXPECT_FALSE(Inflate(packed, text.size() - 1)) << "holds more than the caller wants";
  for (size_t length = 0; length < packed.size(); ++length) EXPECT_FALSE(Inflate(packed.substr(0, length)));
  std::string damaged = packed;
  // One flipped bit in the last byte suffices.
  damaged.back() ^= 1;
  EXPECT_FALSE(Inflate(damaged));
}

}  // namespace
}  // namespace kestro
