/*
 * Checks text formatting and number conversion by comparing results with exact expected texts.
 * Table rows go straight to FormatArguments with fresh settings, while the other formatting tests
 * call Format, which depends on process-wide settings. One test replaces those settings and has to
 * put them back, because the later conversions rely on the comma as decimal sign. The last tests
 * cover the round trip between doubles and text and the rounding of Currency.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "core/Format.h"

namespace kestro {
namespace {

struct FormatCase {
  const char* format;
  FormatArgument argument;
  const char* expected;
};

TEST(Format, KnowsEveryFieldType) {
  // Currency counts ten-thousandths, so raw -12345600 is -1234.56, and raw 50 is 0.005, which
  // rounds away from zero to 0,01. Precision pads integers with zeros but cuts strings by
  // characters, not bytes: "%.2s" keeps the two-byte ç whole.
  const FormatCase cases[] = {
      {"%d", int64_t{-42}, "-42"},
      {"%d", INT64_MIN, "-9223372036854775808"},
      {"%d", UINT64_MAX, "18446744073709551615"},
      {"%.4d", int64_t{-42}, "-0042"},
      {"%.02d", int64_t{7}, "07"},
      {"%5d|", int64_t{42}, "   42|"},
      {"%-5d|", int64_t{42}, "42   |"},
      {"%u", uint64_t{42}, "42"},
      {"%x", uint64_t{0xBEEF}, "BEEF"},
      {"%.8x", uint64_t{0xBEEF}, "0000BEEF"},
      {"%s", "a\u00E7\u00E3o", "a\u00E7\u00E3o"},
      {"%.2s", "a\u00E7\u00E3o", "a\u00E7"},
      {"%6s|", "a\u00E7\u00E3o", "  a\u00E7\u00E3o|"},
      {"%f", 1234.5, "1234,50"},
      {"%.0f", 2.5, "3"},
      {"%.2f", 1.005, "1,01"},
      {"%.2f", -0.001, "0,00"},
      {"%.2f", 999.995, "1000,00"},
      {"%.3f", 0.0123456, "0,012"},
      {"%.16f", 0.1, "0,1000000000000000"},
      {"%.0f", 1e20, "100000000000000000000"},
      {"%n", -1234567.891, "-1.234.567,89"},
      {"%.0n", 999999.5, "1.000.000"},
      {"%1.0n", 100.0, "100"},
      {"%.0n", int64_t{1234567}, "1.234.567"},
      {"%f", Currency{922337203685477'5807}, "922337203685477,58"},
      {"%m", Currency{-12345600}, "-R$ 1.234,56"},
      {"%m", Currency{50}, "R$ 0,01"},
      {"%g", 0.1 + 0.2, "0,3"},
      {"%g", 123456789012345678.0, "1,23456789012346E17"},
      {"%g", 0.00001, "0,00001"},
      {"%g", 0.0000012, "1,2E-6"},
      {"%.3g", 1234.0, "1,23E3"},
      {"%g", 0.0, "0"},
      {"%.4e", -1234.5, "-1,235E+003"},
      {"%.2e", 0.0, "0,0E+000"},
      {"%f", std::nan(""), "NAN"},
      {"%n", -INFINITY, "-INF"},
      {"100%%", int64_t{0}, "100%"},
      {"", int64_t{0}, ""},
  };
  for (const auto& [format, argument, expected] : cases) {
    // The one argument is passed as a span of length 1, and the settings are built here, so
    // process-wide changes cannot affect a row.
    EXPECT_EQ(FormatArguments(format, {&argument, 1}, TFormatSettings()), expected) << format;
  }
}

TEST(Format, TakesArgumentsInOrderByIndexAndForWidths) {
  enum class TCode : uint8_t { Seven = 7 };
  EXPECT_EQ(Format("%s=%d %s", "code", TCode::Seven, std::string("x")), "code=7 x");
  // An explicit index also moves the position for what follows: after %0:s the plain %s takes
  // argument 1, which is "b".
  EXPECT_EQ(Format("%1:s %0:s %s", "a", "b"), "b a b");
  // Each star consumes an argument before the value does. The first field takes width 4 and value
  // 5; the second takes width 4, precision 2 and value 5, giving "05" padded on the right.
  EXPECT_EQ(Format("%*d|%-*.*d|", 4, 5, 4, 2, 5), "   5|05  |");
  EXPECT_EQ(Format("%s%s", 'B', true ? "!" : ""), "B!");
}

TEST(Format, RefusesWhatDoesNotFit) {
  EXPECT_THROW(Format("%d"), EFormatError);
  EXPECT_THROW(Format("%s %s", "a"), EFormatError);
  EXPECT_THROW(Format("%5:s", "a"), EFormatError);
  EXPECT_THROW(Format("%s", 1), EFormatError);
  EXPECT_THROW(Format("%d", "a"), EFormatError);
  EXPECT_THROW(Format("%d", 1.5), EFormatError);
  EXPECT_THROW(Format("%f", "a"), EFormatError);
  EXPECT_THROW(Format("%y", 1), EFormatError);
  EXPECT_THROW(Format("%", 1), EFormatError);
  EXPECT_THROW(Format("%.2", 1), EFormatError);
  EXPECT_THROW(Format("%99999999999d", 1), EFormatError);
}

TEST(Format, FollowsTheProcessWideSettings) {
  const TFormatSettings& before = GetFormatSettings();
  EXPECT_EQ(Format("%n", 1234.5), "1.234,50");
  SetFormatSettings(InvariantFormatSettings());
  EXPECT_EQ(Format("%n", 1234.5), "1,234.50");
  // The reference obtained before the change must still show the old values, since it is what
  // restores them on the next line.
  EXPECT_EQ(before, TFormatSettings());
  SetFormatSettings(before);
  EXPECT_EQ(Format("%n", 1234.5), "1.234,50");
}

TEST(Format, WritesAndReadsNumbers) {
  const TFormatSettings& point = InvariantFormatSettings();
  for (const double value : {0.0, -1.5, 1e-7, 123456.789, 1e300}) {
    EXPECT_EQ(TryStrToFloat(FloatToStr(value)), value);
    // Writing and reading must use the same settings; the double has to come back exactly, not
    // just closely.
    EXPECT_EQ(TryStrToFloat(FloatToStr(value, point), point), value);
  }
  EXPECT_EQ(TryStrToFloat(" +1,5 "), 1.5);
  // With the default settings the point is not a decimal sign, so "1.5" is refused. Overflow and
  // the names of special values are refused too.
  for (const char* text : {"", "1.5", "1,5x", "1,2,3", "nan", "inf", "1e999", "+-1"}) {
    EXPECT_EQ(TryStrToFloat(text), std::nullopt) << text;
  }
}

TEST(Currency, RoundsToTenThousandthsAndStaysInRange) {
  // 0.03125 is 312.5 ten-thousandths and goes to the even 312; 0.09375 is 937.5 and goes to 938.
  // Both inputs are exact in binary, so the ties are real.
  EXPECT_EQ(Currency::FromDouble(0.03125).raw, 312) << "halves to even";
  EXPECT_EQ(Currency::FromDouble(0.09375).raw, 938);
  EXPECT_EQ(Currency::FromDouble(-12.3456).raw, -123456);
  // Values beyond the 64-bit range stop at its ends instead of wrapping round.
  EXPECT_EQ(Currency::FromDouble(1e300).raw, INT64_MAX);
  EXPECT_EQ(Currency::FromDouble(-1e300).raw, INT64_MIN);
}

}  // namespace
}  // namespace kestro
