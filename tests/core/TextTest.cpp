/*
 * Checks the text helpers, which keep text as UTF-8 but count, cut and order it by UTF-16 units.
 * Conversions come first, including what happens to malformed input, then single-byte encodings,
 * letter case, ordering, splitting and number parsing. The clef serves throughout as the character
 * that takes two units.
 */
#include <gtest/gtest.h>

#include "core/Text.h"

namespace kestro {
namespace {

constexpr std::string_view kClef = "\xF0\x9D\x84\x9E";  // U+1D11E, a pair in UTF-16

TEST(Text, ConvertsBetweenUtf8AndUtf16) {
  // The characters take one, two, three and four bytes in UTF-8.
  const std::string text = "a\u00E7\u20AC" + std::string(kClef);
  const std::u16string units = u"a\u00E7\u20AC\xD834\xDD1E";
  EXPECT_EQ(Utf16FromText(text), units);
  EXPECT_EQ(TextFromUtf16(units), text);
}

TEST(Text, ReplacesWhatIsIllFormed) {
  // Each bad byte gives a U+FFFD of its own, so a cut sequence of two bytes gives two and not one.
  const std::pair<std::string_view, std::u16string_view> cases[] = {
      {"\xE7x", u"\xFFFDx"},                              // a byte of another encoding
      {"\xE2\x82", u"\xFFFD\xFFFD"},                      // cut
      {"\xC0\xAF", u"\xFFFD\xFFFD"},                      // longer than need be
      {"\xED\xA0\x80", u"\xFFFD\xFFFD\xFFFD"},            // half of a pair
      {"\xF4\x90\x80\x80", u"\xFFFD\xFFFD\xFFFD\xFFFD"},  // above U+10FFFF
      {"\xFF", u"\xFFFD"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Utf16FromText(text), expected) << text.size();
  for (const std::u16string_view lone : {u"\xD834", u"\xDD1E"})
    EXPECT_EQ(TextFromUtf16(lone), "\xEF\xBF\xBD");
  // The first unit has no partner and is replaced, while the second still pairs with the third.
  EXPECT_EQ(TextFromUtf16(u"\xD834\xD834\xDD1E"), "\xEF\xBF\xBD" + std::string(kClef));
}

TEST(Text, CountsCutsAndSumsUtf16Units) {
  const std::string text = "\u00E9" + std::string(kClef) + "b";
  EXPECT_EQ(TextLength(text), 4u);
  EXPECT_EQ(TextLeft(text, 1), "\u00E9");
  // Two units would end inside the clef, so the cut falls back to one.
  EXPECT_EQ(TextLeft(text, 2), "\u00E9") << "a pair is never cut";
  EXPECT_EQ(TextLeft(text, 3), "\u00E9" + std::string(kClef));
  EXPECT_EQ(TextLeft(text, 9), text);
  // The clef adds both halves of its pair, not its code point.
  EXPECT_EQ(StringCharSum(text), 0xE9u + 0xD834 + 0xDD1E + 'b');
}

TEST(Text, GivesEveryByteACharacterAndBack) {
  std::string bytes;
  for (int byte = 0; byte < 256; ++byte) bytes += static_cast<char>(byte);
  EXPECT_EQ(TextLength(TextFromBytes(bytes)), 256u);
  EXPECT_EQ(BytesFromText(TextFromBytes(bytes)), bytes);
  // Even the bytes that Windows-1252 leaves unassigned must survive the round trip.
  EXPECT_EQ(AnsiFromText(TextFromAnsi(bytes)), bytes);

  // Without a substitute the low byte of U+20AC is kept; with one, a character above a byte
  // becomes that.
  EXPECT_EQ(BytesFromText("\u20AC"), "\xAC");
  EXPECT_EQ(BytesFromText("\u20AC", '?'), "?");
  EXPECT_EQ(TextFromAnsi("R\x80\xE7\x9F"), "R\u20AC\u00E7\u0178");
  EXPECT_EQ(AnsiFromText("\u201Cn\u00E3o\u201D \u0414 \x01"), "\x93n\xE3o\x94 ? \x01");
}

TEST(Text, ChangesAndIgnoresCaseOfLatinLetters) {
  // The division sign sits among the letters but has no case, and U+00FF has its capital far off
  // at U+0178.
  EXPECT_EQ(UpperCase("a\u00E7\u00E3o \u00F7 \u0161\u013E\u00FF1"),
            "A\u00C7\u00C3O \u00F7 \u0160\u013D\u01781");
  EXPECT_EQ(LowerCase("A\u00C7\u00C3O \u00D7 \u0160\u013D\u01781"),
            "a\u00E7\u00E3o \u00D7 \u0161\u013E\u00FF1");
  EXPECT_TRUE(SameText("Posi\u00C7\u00C3O", "POSI\u00E7\u00E3o"));
  EXPECT_FALSE(SameText("a", "ab"));
  EXPECT_FALSE(SameText("\u00E7", "c"));
}

TEST(Text, OrdersAsUtf16Does) {
  // The clef starts with unit D834 and so comes before U+E000. Comparing UTF-8 bytes would put it
  // last, as F0 is above EE and EF.
  const std::string ordered[] = {"",       "A",     "AB", "B", "a", "\u00E7", "\uD7FF", std::string(kClef),
                                 "\uE000", "\uFFFD"};
  for (size_t i = 0; i < std::size(ordered); ++i) {
    for (size_t j = 0; j < std::size(ordered); ++j) {
      // The result must be exactly -1, 0 or 1, not just of the right sign.
      EXPECT_EQ(CompareOrdinal(ordered[i], ordered[j]), (i > j) - (i < j)) << i << " " << j;
    }
  }
}

TEST(Text, TrimsSplitsAndReplaces) {
  EXPECT_EQ(Trim(" \t\x01 a b\r\n"), "a b");
  EXPECT_EQ(Trim(" "), "");
  EXPECT_EQ(SplitText("a,,b", ','), (std::vector<std::string>{"a", "", "b"}));
  EXPECT_EQ(SplitText("a,", ','), (std::vector<std::string>{"a", ""}));
  // Empty text still has one part, an empty one.
  EXPECT_EQ(SplitText("", ','), std::vector<std::string>{""});
  // Matches are taken from the left without overlap: the first two letters become "b" and the
  // third remains.
  EXPECT_EQ(ReplaceAll("aaa", "aa", "b"), "ba");
  // Inserted text is not searched again, or this would never end.
  EXPECT_EQ(ReplaceAll("a.b.c", ".", "..."), "a...b...c");
  EXPECT_EQ(ReplaceAll("a", "", "b"), "a");
}

TEST(Text, ReadsWholeNumbersAndNothingElse) {
  EXPECT_EQ(TextToInt32("  -12"), -12);
  EXPECT_EQ(TextToInt32("+007"), 7);
  EXPECT_EQ(TextToInt32("-2147483648"), INT32_MIN);
  EXPECT_EQ(TextToInt64("9223372036854775807"), INT64_MAX);
  // Leading blanks and one sign are accepted, but not trailing blanks or a value beyond the range,
  // such as 2147483648.
  for (const char* text : {"", " ", "2147483648", "1 ", "1.0", "+-1", "--1", "0x1F", "a"}) {
    EXPECT_EQ(TextToInt32(text), std::nullopt) << text;
  }
}

}  // namespace
}  // namespace kestro
