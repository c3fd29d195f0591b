/*
 * Checks helpers that read and write byte buffers, join lists, build file names and JSON text,
 * round and compare numbers, and draw pseudo-random ones. Reads outside a buffer throw, whereas
 * writes that do not fit are shortened. The generator tests fix exact numbers, so a change in its
 * arithmetic shows at once.
 */
#include <gtest/gtest.h>

#include "core/MathUtilsU.h"
#include "core/PseudoRNGU.h"
#include "core/Text.h"
#include "core/TextUtilsU.h"

namespace kestro {
namespace {

TEST(TextUtils, NeverReadsOrWritesBeyondTheBuffer) {
  const std::string_view buffer = " a\xC3\xA7 \x01";
  EXPECT_EQ(ReadUTF8FromBuffer(buffer, 1, 3), "a\u00E7");
  EXPECT_EQ(ReadUTF8FromBuffer(buffer, buffer.size(), 0), "");
  EXPECT_EQ(SetStringFromBytes("\xE7z", 1), "\u00E7");
  // The two numbers are the first and last positions, both included: 0 to 1 takes " a". A last
  // position before the first gives nothing.
  EXPECT_EQ(TrimmedStringFromBytes(buffer, 0, 1), "a");
  EXPECT_EQ(TrimmedStringFromBytes(buffer, 1, 0), "");
  EXPECT_THROW(ReadUTF8FromBuffer(buffer, 1, buffer.size()), EConvertError);
  EXPECT_THROW(ReadUTF8FromBuffer(buffer, buffer.size() + 1, 0), EConvertError);
  // Adding this length to the offset wraps round to 0, so a check on the plain sum would let it
  // pass.
  EXPECT_THROW(ReadUTF8FromBuffer(buffer, 1, SIZE_MAX), EConvertError);
  EXPECT_THROW(ReadUTF8FromBuffer(buffer, 0, 3), EConvertError) << "cut within a character";
  EXPECT_THROW(SetStringFromBytes(buffer, buffer.size() + 1), EConvertError);
  EXPECT_THROW(TrimmedStringFromBytes(buffer, 0, buffer.size()), EConvertError);

  std::string target = "....";
  // Only two bytes fit behind offset 2, and the result tells how many were written.
  EXPECT_EQ(WriteUTF8ToBuffer("abc", target, 2), 2u);
  EXPECT_EQ(target, "..ab");
  EXPECT_EQ(WriteUTF8ToBuffer("abc", target, 4), 0u);
  EXPECT_EQ(WriteUTF8ToBuffer("abc", target, 5), 0u);
}

TEST(TextUtils, JoinsAndShortens) {
  const std::string items[] = {"a", "b"};
  EXPECT_EQ(StringArrayToText(items, false), "[a, b]");
  EXPECT_EQ(StringArrayToText(items, true), "[\"a\", \"b\"]");
  EXPECT_EQ(StringArrayToText({}, true), "[]");
  EXPECT_EQ(StringArrayToText(std::vector<std::string>{"", "b"}, false), "[, b]");
  const int32_t numbers[] = {1, -2, 3};
  EXPECT_EQ(JoinIntegers(numbers, ';'), "1;-2;3");
  EXPECT_EQ(JoinIntegers({}, ';'), "");
  // The folder goes, the extension stays, and the stem gets what is left of the limit: 8 - 4 = 4
  // letters.
  EXPECT_EQ(ShortenFileName("C:\\x.y\\report.txt", 8), "repo.txt");
  EXPECT_EQ(ShortenFileName("/x.y/a", 8), "a");
  // The extension is kept whole even beyond the limit, unless the limit is zero.
  EXPECT_EQ(ShortenFileName("a.txt", 2), ".txt");
  EXPECT_EQ(ShortenFileName("a.txt", 0), "");
}

TEST(TextUtils, NamesFilesAfterIdsThatAnybodyMayChoose) {
  EXPECT_EQ(NameForStorage("123456-7_a.b"), "123456-7_a.b");
  // Escaping the separators and a leading dot keeps the name from leading to another folder. Later
  // dots are harmless and stay.
  EXPECT_EQ(NameForStorage("../../x"), "%2E.%2F..%2Fx");
  EXPECT_EQ(NameForStorage("a\\b\xC3\xA9"), "a%5Cb%C3%A9");
}

TEST(TextUtils, KnowsTickersByTheirCharacters) {
  EXPECT_TRUE(IsValidTickerText("PETR4", 'B'));
  EXPECT_TRUE(IsValidTickerText("a#*+-./9@Z", 'F'));
  for (const char* ticker : {"", " ", "A B", "A_B", "A:B", "\u00C7"})
    EXPECT_FALSE(IsValidTickerText(ticker, 'B')) << ticker;
  for (const char exchange : {'\0', ' ', '0'}) EXPECT_FALSE(IsValidTickerText("PETR4", exchange));
}

TEST(TextUtils, WritesWhatJSONAccepts) {
  for (const char* text : {"0", "-0.5", "12.25", "10", "0.0"}) EXPECT_TRUE(IsJSONNumberText(text)) << text;
  // JSON itself allows an exponent, but this check turns down "1e5".
  for (const char* text : {"", "-", "01", ".5", "1.", "1.2.3", "+1", "1e5", "-.5", "--1", "1 "}) {
    EXPECT_FALSE(IsJSONNumberText(text)) << text;
  }
  // Blanks and control characters at the ends are dropped, but a final line break stays. All three
  // kinds of line break become \n, accented letters lose their accents, and a letter without a
  // plain form becomes a question mark. One literal is split because its "b" would otherwise count
  // as a hex digit.
  const std::pair<const char*, const char*> cases[] = {
      {"a\\b \"c\"", R"(a\\b \"c\")"},
      {"\x02 a\r\nb\rc\nd\te\f \x01", R"(a\nb\nc\nd\te\f)"},
      {"a\r\n", R"(a\n)"},
      {"a\x01"
       "b",
       R"(a\u0001b)"},
      {"posi\u00E7\u00E3o \u2013 \u201Cx\u201D \u0414", R"(posicao - \"x\" ?)"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(EscapeJSONText(text), expected);
  EXPECT_EQ(InvariantFloatToStr(-1234.5), "-1234.5");
  EXPECT_EQ(InvariantFloatToStrF(1234.5, 2), "1234.50");
}

TEST(MathUtils, RoundsComparesAndRelates) {
  // Halves go to the even neighbour, and values beyond the range stop at its end.
  EXPECT_EQ(Round(2.5), 2);
  EXPECT_EQ(Round(-3.5), -4);
  EXPECT_EQ(Round(1e300), INT64_MAX);
  EXPECT_EQ(Round(std::nan("")), INT64_MIN);
  EXPECT_EQ(CeilPositive(2.0), 2);
  EXPECT_EQ(CeilPositive(2.1), 3);
  EXPECT_EQ(CeilPositive(-2.5), -2);
  // 0.125 is exact in binary and therefore a true half, which goes to the even 0.12.
  EXPECT_EQ(RoundToDecimals(0.125, 2), 0.12);
  EXPECT_EQ(RoundToDecimals(29.4649, 2), 29.46);
  // Scaling by 1e20 would overflow a double, so the value comes back unchanged.
  EXPECT_EQ(RoundToDecimals(1e300, 20), 1e300);

  EXPECT_EQ(CompareFloat(1.0, 1.0 + 1e-13), 0);
  EXPECT_EQ(CompareFloat(0, 1e-11), -1);
  // The tolerance grows with the values: a difference of 1 vanishes at 1e15, while 1e-11 counts
  // next to zero.
  EXPECT_EQ(CompareFloat(1e15, 1e15 + 1), 0);
  EXPECT_EQ(PercentChange(0, 0), 0);
  // Nothing can be divided by zero, so the sign of the new value decides between 100 and -100.
  EXPECT_EQ(PercentChange(0, 5), 100);
  EXPECT_EQ(PercentChange(0, -5), -100);
  // Dividing by the size of the old value makes a rise from -10 count as positive: 5 / 10 = 50
  // percent.
  EXPECT_EQ(PercentChange(-10, -5), 50);
}

// Computed apart from this library: log files are checked with the same numbers.
TEST(PseudoRNG, FollowsFromTheSeed) {
  TPseudoRNG full(12345);
  for (const uint32_t expected : {3155356674u, 2246582471u, 2838741932u})
    EXPECT_EQ(full.Next(0, UINT32_MAX), expected);
  TPseudoRNG narrow(12345);
  for (const uint32_t expected : {17u, 15u, 16u, 12u, 18u, 17u}) EXPECT_EQ(narrow.Next(10, 20), expected);

  TPseudoRNG repeating(UINT32_MAX);
  const uint32_t first = repeating.Next(0, UINT32_MAX);
  EXPECT_EQ(first, 501890796u);
  // A range of one value can give nothing but 5, yet each draw still advances the state. After the
  // first draw and these 53, the 55th gives the first number again.
  for (int i = 1; i < 54; ++i) EXPECT_EQ(repeating.Next(5, 5), 5u);
  EXPECT_EQ(repeating.Next(0, UINT32_MAX), first);
}

}  // namespace
}  // namespace kestro
