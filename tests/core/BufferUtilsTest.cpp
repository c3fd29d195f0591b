/*
 * Checks bounded reads and writes on byte buffers, byte sums, the tokenizer and the inverted
 * files. A number or short string that does not fit is not transferred and moves the position to
 * the end, so that a smaller one after it cannot slip into the gap.
 */
#include <gtest/gtest.h>

#include <limits>

#include "core/BufferUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

TEST(BufferUtilsTest, WritesUpToTheEndAndNeverBeyond) {
  std::string packet(8, '.');
  // The span covers 5 of the 8 bytes, so a write past it would show in the dots.
  const std::span buffer(packet.data(), 5);
  size_t position = 0;
  BufPutLongWord(buffer, position, 0x04030201);
  BufPutWordBE(buffer, position, 0xFFFF);  // only one byte is left
  EXPECT_EQ(position, 5u);
  BufPutByte(buffer, position, 0xFF);
  EXPECT_EQ(position, 5u);
  EXPECT_EQ(packet, "\1\2\3\4....");
}

TEST(BufferUtilsTest, ShortStringsAreWrittenWholeOrNotAtAll) {
  std::string packet(5, '.');
  size_t position = 0;
  // The euro sign has no place in this single-byte text and becomes '?'.
  BufPutShortString(packet, position, "a€ç");
  EXPECT_EQ(packet, std::string("\3\0a?\xE7", 5));
  position = 0;
  EXPECT_EQ(BufGetShortString(packet, position), "a?ç");

  packet = std::string(5, '.');
  position = 0;
  BufPutShortString(packet, position, "abcd");
  EXPECT_EQ(packet, ".....");
  EXPECT_EQ(position, 5u);

  std::string large(70'000, '.');
  position = 0;
  // There is room, but 65,536 is one more than the 16-bit count can hold.
  BufPutShortString(large, position, std::string(65'536, 'x'));
  EXPECT_EQ(large, std::string(70'000, '.'));
}

TEST(BufferUtilsTest, ReadsOfWhatIsNotThereGiveNothing) {
  const std::string packet = "\xFF\xFF\xFF\xFF";
  // The largest start matters because adding 4 to it wraps round to 3, which would pass a check of
  // the sum against the size.
  for (const size_t start : {size_t{1}, size_t{5}, std::numeric_limits<size_t>::max()}) {
    size_t position = start;
    EXPECT_EQ(BufGetLongWord(packet, position), 0);
    EXPECT_EQ(position, packet.size());
  }
  size_t position = 0;
  EXPECT_EQ(BufGetShortString(packet, position), "");
  EXPECT_EQ(position, packet.size());
  position = 0;
  EXPECT_EQ(BufGetLongWord(packet, position), -1);
}

TEST(BufferUtilsTest, SumsBytes) {
  EXPECT_EQ(BufferByteSum(std::string(16'383, '\xFF')), 4'177'665u);
  // 1.0 is stored as 3F, F0 and six zero bytes.
  EXPECT_EQ(DoubleByteSum(1.0), 0xF0u + 0x3F);
  EXPECT_EQ(Int64ByteSum(-1), 8u * 255);
  const std::string path = GetModuleFolder() + "sum.dat";
  platform::WriteWholeFile(path, std::string(40'000, '\2'));
  EXPECT_EQ(FileByteSum(path), 80'000u);
}

TEST(BufferUtilsTest, TokenizerKeepsEmptyElementsButNotAtTheEnd) {
  const struct {
    const char* text;
    std::vector<std::string> elements;
  } cases[] = {
      {"a:b:", {"a", "b"}}, {":a", {"", "a"}},          {"  ", {}},
      {" a b ", {"a b"}},   {"a: :b", {"a", " ", "b"}}, {"::", {"", ""}},
  };
  for (const auto& test : cases) {
    // Spaces are trimmed from the whole text, not from each element, so the middle of "a: :b"
    // stays a space.
    TTokenizer tokenizer(test.text, ':');
    ASSERT_EQ(tokenizer.GetItemCount(), test.elements.size()) << test.text;
    for (const std::string& element : test.elements)
      EXPECT_EQ(tokenizer.GetNextElement(), element) << test.text;
    EXPECT_EQ(tokenizer.GetNextElement(), "");
  }
}

TEST(BufferUtilsTest, InvertedFilesReadBack) {
  const std::string path = GetModuleFolder() + "servers.dat";
  EncryptStringToFile(path, "Opção\n");
  // 'O' is 0x4F and is stored with its bits flipped, as 0xB0.
  EXPECT_EQ(platform::ReadWholeFile(path)[0], static_cast<char>(~'O'));
  EXPECT_EQ(DecryptStringFromFile(path), "Opção\n");
  EXPECT_EQ(DecryptStringFromFile(path + "x"), "");
}

}  // namespace
}  // namespace kestro
