/*
 * Checks calendar arithmetic against a fixed Monday, so that offsets from it read as weekdays: 0
 * to 4 are Monday to Friday, 5 and 6 the weekend. The fixture creates the global managers of
 * exchanges and holidays for each test and feeds holiday lines to the latter, which counting,
 * stepping and the DI1 conversions then depend on. The last test needs no managers and compares
 * quotes and dates.
 */
#include <gtest/gtest.h>

#include "reference/Calendar.h"
#include "reference/QuorvUtils.h"
#include "reference/WorkingDaysU.h"

namespace kestro {
namespace {

const TDateTime kMonday = MakeDateTime(2024, 6, 3);

class WorkingDays : public testing::Test {
 protected:
  void SetUp() override {
    CreateExchangeManager();
    CreateHolidayManager();
  }
  void TearDown() override {
    DestroyHolidayManager();
    DestroyExchangeManager();
  }
  static void SetHolidays(std::string_view lines) {
    g_HolidayManager.load()->ParseHolidayFile("//\n" + std::string(lines));
  }
};

TEST_F(WorkingDays, AreCountedInBothDirections) {
  const struct {
    // Both ends count. 2024 has 52 weeks plus a Monday and a Tuesday: 52 * 5 + 2 = 262.
    TDateTime first, last;
    int32_t count;
  } cases[] = {
      {kMonday + 2, kMonday + 2, 1},
      {kMonday + 5, kMonday + 5, 0},
      {kMonday + 6, kMonday + 6, 0},
      {kMonday + 2, kMonday + 3, 2},
      {kMonday + 4, kMonday + 5, 1},
      {kMonday, kMonday + 4, 5},
      {kMonday, kMonday + 7, 6},
      {kMonday + 4, kMonday + 7, 2},
      {MakeDateTime(2024, 1, 1), MakeDateTime(2024, 12, 31), 262},
      {kMonday + 2, kMonday + 1, 0},
      {kMonday + 7, kMonday, -6},
      {kMonday + 0.9, kMonday + 1.1, 2},
  };
  for (const auto& [first, last, count] : cases) {
    EXPECT_EQ(GetWorkingDays('M', first, last, true), count)
        << FormatDateTime("c", first) << FormatDateTime(" c", last);
  }
  EXPECT_EQ(GetWorkingDays('Q', kMonday, kMonday + 6, true), 7) << "crypto currencies know no weekend";
  EXPECT_EQ(GetWorkingDays('Q', kMonday + 0.5, kMonday + 2.25, true), 3) << "whatever the time of day";
  EXPECT_EQ(GetWorkingDays('B', MakeDateTime(2023, 12, 28), MakeDateTime(2024, 1, 2), true), 3);
  EXPECT_EQ(GetWorkingDays('M', MakeDateTime(2023, 12, 28), MakeDateTime(2024, 1, 2), true), 4);

  // Wednesday takes one from the 6 weekdays, Saturday nothing. Backwards the holiday is added: -6
  // + 1 = -5, and 0 + 1 = 1.
  SetHolidays(test::HolidayLine('M', kMonday + 2) + test::HolidayLine('M', kMonday + 5));
  EXPECT_EQ(GetWorkingDays('M', kMonday, kMonday + 7, true), 5) << "counted anew with every file";
  EXPECT_EQ(GetWorkingDays('M', kMonday + 7, kMonday, true), -5);
  EXPECT_EQ(GetWorkingDays('M', kMonday + 3, kMonday + 2, true), 1)
      << "added as soon as the count is below 1";
}

TEST_F(WorkingDays, AreSteppedOver) {
  SetHolidays(test::HolidayLine('B', kMonday + 1));
  // Tuesday is a holiday, so Monday plus 1 is Wednesday. A start on Sunday falls back to Friday
  // before it steps to Thursday.
  const struct {
    TDateTime start;
    int32_t count;
    TDateTime end;
  } cases[] = {
      {kMonday, -1, kMonday - 3}, {kMonday - 1, -1, kMonday - 4}, {kMonday + 3.25, -1, kMonday + 2.25},
      {kMonday + 2, -1, kMonday}, {kMonday, 1, kMonday + 2},      {kMonday - 3, 2, kMonday + 2}};
  for (const auto& [start, count, end] : cases) {
    EXPECT_EQ(test::TimeText(IncWorkingDays('B', start, count)), test::TimeText(end)) << count;
  }
  std::string all;
  for (int i = 0; i < 1000; ++i) all += test::HolidayLine('B', kMonday - i);
  SetHolidays(all);
  EXPECT_EQ(IncWorkingDays('B', kMonday, -1), kMonday - 1) << "no working day at all";
}

TEST_F(WorkingDays, TurnRatesIntoPricesAndBack) {
  std::string file;
  const TDateTime start = MakeDateTime(2024, 1, 1), end = MakeDateTime(2024, 12, 31);  // 262 weekdays
  // 2 to 15 January holds two weekends, hence 10 weekdays. 262 - 10 = 252 working days make one
  // full year, so the price is simply 100,000 / 1.1.
  for (int i = 1; i <= 14; ++i) file += test::HolidayLine('F', start + i);             // 10 of them
  SetHolidays(file);
  EXPECT_NEAR(DI1RateToPrice('F', 10, end, start), 100'000 / 1.1, 1e-6);
  EXPECT_NEAR(DI1PriceToRate('F', 100'000 / 1.1, end, start), 10, 1e-9);
  EXPECT_EQ(DI1PriceToRate('F', 99'000, kMonday + 5, kMonday + 5), 0) << "no time is left";
  EXPECT_EQ(DI1PriceToRate('F', 0, end, start), 0);
  EXPECT_TRUE(IsDI1Ticker("DI1F27"));
  EXPECT_FALSE(IsDI1Ticker("DI1F2027"));
  EXPECT_FALSE(IsDI1Ticker("XDI1F2"));
}

TEST(QuorvUtils, CompareToTheMillisecond) {
  const TQuoteIdentifier a{kMonday, 5}, b{kMonday, 6};
  EXPECT_EQ(LaterQuoteIdentifier(a, b).nQuoteNumber, 6u);
  EXPECT_EQ(LaterQuoteIdentifier(b, a).nQuoteNumber, 6u);
  // 1e-10 of a day is about 9 microseconds: the dates count as equal, and the second argument
  // comes back.
  EXPECT_EQ(EarlierDate(kMonday, kMonday + 1e-10), kMonday + 1e-10);
  EXPECT_TRUE(DateTimeToTextWithMs(AddMillisecondsTo(kMonday, 7)).ends_with(".7"));
}

}  // namespace
}  // namespace kestro
