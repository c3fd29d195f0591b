/*
 * Checks date arithmetic, time zone rules, and the writing and reading of dates, where a date-time
 * is a double counting days from 30 December 1899. Week numbers are compared with the C library
 * day by day; the rest uses worked examples. The zone tests change the TZ variable of the whole
 * process, so their fixture makes the zone code notice each change and undoes it afterwards.
 * Expected failures are compared by message through one helper that turns an exception into text.
 */
#include <gtest/gtest.h>
#include <stdlib.h>
#include <time.h>

#include <chrono>
#include <cmath>
#include <functional>

#include "core/KestroDateUtils.h"

namespace kestro {
namespace {

// Days from 30 December 1899 to 1 January 2024.
constexpr TDateTime kNewYear2024 = 45292;

TEST(DateUtils, DecodesWeeksAsTheCLibraryDoes) {
  using namespace std::chrono;
  for (int day = 367; day < 109575; ++day) {  // 1901 to 2199
    // Subtracting 25569 moves the count to the origin of sys_days, 1 January 1970.
    const sys_days date{days(day - 25569)};
    const year_month_day calendar(date);
    // The three conversions used below read just the year, the day of the year and the weekday, so
    // the other fields can stay zero.
    tm time{};
    time.tm_year = static_cast<int>(calendar.year()) - 1900;
    time.tm_yday = static_cast<int>((date - sys_days(calendar.year() / January / 1)).count());
    time.tm_wday = static_cast<int>(weekday(date).c_encoding());
    char text[32];
    strftime(text, sizeof text, "%G %V %u", &time);
    // The added 0.75 shows that the time of day does not push a date into the next day or week.
    const TISOWeek week = DecodeISOWeek(day + 0.75);
    ASSERT_EQ(Format("%d %.2d %d", week.nYear, week.nWeek, week.nDayOfWeek), text) << day;
  }
}

TEST(DateUtils, MakesAndSplitsMoments) {
  const TDateTime dateTime = MakeDateTime(2024, 2, 29, 18, 5, 9, 42);
  const platform::CalendarTime expected{2024, 2, 4, 29, 18, 5, 9, 42};
  EXPECT_EQ(SplitDateTime(dateTime), expected);
  // 6 hours are 0.25, and -1 - 0.25 is -1.25. Adding the time instead would give -0.75, which
  // stands for 18:00 on day 0.
  EXPECT_EQ(MakeDateTime(1899, 12, 29, 6), -1.25) << "the time of a date below 0 is subtracted";
  EXPECT_EQ(HourOfTime(-1.25), 6);
  EXPECT_FALSE(TryMakeDateTime(2023, 2, 29));
  EXPECT_FALSE(TryMakeDateTime(2023, 1, 1, 24));
  // Cut to 16 bits this year would be a valid 2023, so the range has to be checked before
  // narrowing.
  EXPECT_FALSE(TryMakeDateTime(2023 + 65536, 1, 1));
  EXPECT_EQ(DaysInYearOf(2100), 365);
  EXPECT_EQ(DaysInMonthOf(2024, 2), 29);
  EXPECT_EQ(DaysInMonthOf(2024, 13), 0);
}

// Returns an empty text when the action does not throw, so comparing with a message also demands
// the exception.
std::string ErrorOf(const std::function<void()>& action) {
  try {
    action();
  } catch (const std::exception& error) {
    return error.what();
  }
  return "";
}

TEST(DateUtils, ReplacesPartsAndNamesInvalidOnes) {
  const TDateTime april = MakeDateTime(2024, 4, 30, 10, 20, 30, 400);
  EXPECT_EQ(ReplaceMillisecond(april, 5), MakeDateTime(2024, 4, 30, 10, 20, 30, 5));
  // The arguments run from year to millisecond. Year, day, minute and millisecond are replaced,
  // while month 4, hour 10 and second 30 stay.
  EXPECT_EQ(ReplaceDateTimeParts(april, 2023, kKeepPart, 1, kKeepPart, 0, kKeepPart, 0),
            MakeDateTime(2023, 4, 1, 10, 0, 30));
  // Returns a callable that holds the date by value, so it can be run later inside ErrorOf. April
  // has 30 days, so day 31 is refused.
  const auto withDay31 = [](TDateTime dateTime) {
    return
        [=] { ReplaceDateTimeParts(dateTime, kKeepPart, 4, 31, kKeepPart, kKeepPart, kKeepPart, kKeepPart); };
  };
  EXPECT_EQ(ErrorOf(withDay31(april)), "'2024/4/31 10:20:30,400' is not a valid date and time");
  // From day 0 the kept parts are shown as question marks, because there is no date to take them
  // from.
  EXPECT_EQ(ErrorOf(withDay31(0)), "'?/4/31 ?:?:?,?' is not a valid date and time");
}

TEST(DateUtils, FindsStartsAndEnds) {
  const TDateTime wednesday = MakeDateTime(2024, 2, 14, 15);
  EXPECT_EQ(YearStartOfDate(wednesday), kNewYear2024);
  EXPECT_EQ(MonthStartOfDate(wednesday), MakeDateTime(2024, 2, 1));
  // Weeks start on Monday: Wednesday the 14th goes back to the 12th.
  EXPECT_EQ(WeekStartOfDate(wednesday), MakeDateTime(2024, 2, 12));
  EXPECT_EQ(DayEndOfDate(wednesday), MakeDateTime(2024, 2, 14, 23, 59, 59, 999));
  EXPECT_EQ(MonthEndFor(2024, 2), MakeDateTime(2024, 2, 29, 23, 59, 59, 999));
}

TEST(DateUtils, CountsWholeUnitsAndShiftsWithoutLoss) {
  // 2023 has 365 days, and 365 / 365.25 is below 1. The leap year 2024 has 366, which is enough
  // for one.
  EXPECT_EQ(WholeYearsBetween(MakeDateTime(2023, 1, 1), kNewYear2024), 0) << "a year has 365.25 days";
  EXPECT_EQ(WholeYearsBetween(kNewYear2024, MakeDateTime(2025, 1, 1)), 1);
  // The second moment is the earlier one, yet the count is positive: order does not matter.
  EXPECT_EQ(WholeHoursBetween(kNewYear2024, kNewYear2024 - 1.0 / 24), 1);
  // -1.25 is 06:00 on the day before day 0, just 18 hours away. Subtracting the raw doubles would
  // give 1.25 days and a count of 1.
  EXPECT_EQ(WholeDaysBetween(-1.25, 0), 0);
  EXPECT_EQ(DateTimeToMs(0), int64_t{693594} * 86'400'000);

  TDateTime moment = kNewYear2024;
  // One second is no exact binary fraction of a day. After 86,400 steps the sum equals the next
  // day exactly only if the rounding errors do not pile up.
  for (int i = 0; i < 86'400; ++i) moment = AddMillisecondsTo(moment, 1'000);
  EXPECT_EQ(moment, kNewYear2024 + 1);
  // 12 hours before 06:00 on day 0 is 18:00 on day -1, written -1.75.
  EXPECT_EQ(AddHoursTo(0.25, -12), -1.75);
}

TEST(DateUtils, ComparesInWholeMillisecondsAndDays) {
  const TDateTime noon = kNewYear2024 + 0.5;
  // A fifth of a millisecond still counts as equal; a whole one does not.
  EXPECT_EQ(CompareDateTimeMs(noon, noon + 0.2 / 86'400'000), 0);
  EXPECT_EQ(CompareDateTimeMs(noon, noon + 1.0 / 86'400'000), -1);
  // NaN gets a definite place before day 0, although a plain comparison with it would be false
  // both ways.
  EXPECT_EQ(CompareDateTimeMs(std::nan(""), 0), -1);
  EXPECT_EQ(CompareTimeOfDayMs(noon + 7, noon), 0);
  EXPECT_TRUE(SameWholeDay(kNewYear2024, noon));
  EXPECT_TRUE(DayInRange(noon, kNewYear2024 - 1, kNewYear2024, true)) << "ends at 00:00 of the same day";
  EXPECT_FALSE(DayInRange(noon, kNewYear2024 - 1, kNewYear2024, false));

  EXPECT_FALSE(IsValidDateValue(0));
  // The last day accepted; the next one and day 0 are refused.
  EXPECT_TRUE(IsValidDateValue(116'334));
  EXPECT_FALSE(IsValidDateValue(116'335));
  // The time part does not help: 1.6 is still day 1 and counts as empty, while day 2 is the first
  // real date.
  EXPECT_TRUE(IsEmptyDate(1.6));
  EXPECT_FALSE(IsEmptyDate(2));
}

// Gives each test a zone of its own choice and returns to the host's default. TZ belongs to the
// process, so these tests cannot run beside others that read local time in the same process.
class ZoneTest : public testing::Test {
 protected:
  static void UseZone(const char* zone) {
    setenv("TZ", zone, 1);
    // Called for its effect: it takes up the new zone and uses up the notice, so a test starts
    // with no change pending.
    TTimeZone::HasPendingChange();
  }
  ~ZoneTest() override {
    unsetenv("TZ");
    TTimeZone::HasPendingChange();
  }
};

TEST_F(ZoneTest, KnowsDaylightTimeThatTheZoneHasDropped) {
  UseZone("America/Sao_Paulo");
  // In São Paulo clocks went from 00:00 to 01:00 on 4 November 2018, so that hour did not exist.
  // On 18 February they went from 00:00 back to 23:00, so the last hour of the 17th came twice.
  // The row for 2024 lies after the country gave up daylight time.
  const TDateTime start = MakeDateTime(2018, 11, 4), end = MakeDateTime(2018, 2, 18);
  const TDateTime minute = 1.0 / 1440;
  const std::pair<TDateTime, TLocalTimeType> cases[] = {
      {start - minute, TLocalTimeType::lttStandard},
      {start, TLocalTimeType::lttInvalid},
      {start + 59 * minute, TLocalTimeType::lttInvalid},
      {start + 60 * minute, TLocalTimeType::lttDaylight},
      {end - 61 * minute, TLocalTimeType::lttDaylight},
      {end - 60 * minute, TLocalTimeType::lttAmbiguous},
      {end - minute, TLocalTimeType::lttAmbiguous},
      {end, TLocalTimeType::lttStandard},
      {MakeDateTime(2024, 12, 24), TLocalTimeType::lttStandard},
  };
  for (const auto& [time, type] : cases)
    EXPECT_EQ(TTimeZone::GetLocalTimeType(time), type) << DateTimeToStr(time);

  // A repeated hour has two offsets. Standard time is the default, and the flag chooses daylight
  // time.
  EXPECT_EQ(TTimeZone::UtcOffsetSeconds(end - minute), -3 * 3600);
  EXPECT_EQ(TTimeZone::UtcOffsetSeconds(end - minute, true), -2 * 3600);
  // Local 01:00 is the first moment after the gap, at UTC-2, and so matches 03:00 UTC in both
  // directions.
  EXPECT_EQ(TTimeZone::ToLocalTime(MakeDateTime(2018, 11, 4, 3)), MakeDateTime(2018, 11, 4, 1));
  EXPECT_EQ(TTimeZone::ToUniversalTime(MakeDateTime(2018, 11, 4, 1)), MakeDateTime(2018, 11, 4, 3));
  EXPECT_EQ(
      ErrorOf([&] { TTimeZone::ToUniversalTime(start); }),
      "The given \"04/11/2018\" local time is invalid (situated within the missing period prior to DST).");
}

TEST_F(ZoneTest, WritesOffsetsAndUnixTimes) {
  const TDateTime winter = MakeDateTime(2024, 1, 15, 12, 30), summer = MakeDateTime(2050, 7, 15, 12, 30);
  UseZone("America/St_Johns");
  EXPECT_EQ(DateTimeToISO8601Text(winter, false), "2024-01-15T12:30:00.000-03:30");
  // The flag says that the value is already UTC: the clock time stays the same and just the suffix
  // changes.
  EXPECT_EQ(DateTimeToISO8601Text(winter, true), "2024-01-15T12:30:00.000Z");
  EXPECT_EQ(TTimeZone::GetAbbreviation(winter), "GMT-03:30");
  EXPECT_EQ(TTimeZone::GetDisplayName(summer), "NDT");
  EXPECT_EQ(TTimeZone::GetZoneID(), "NST") << "in summer, too";
  // Midnight in St. John's is 03:30 UTC, and 3.5 hours are 12,600 seconds.
  EXPECT_EQ(DateTimeToUnixSeconds(MakeDateTime(1970, 1, 1), false), 12'600);
  EXPECT_EQ(UnixSecondsToDateTime(12'600, false), MakeDateTime(1970, 1, 1));
  // The largest count must not overflow into an early date.
  EXPECT_GT(UnixSecondsToDateTime(INT64_MAX, true), MakeDateTime(9999, 12, 31));

  UseZone("UTC0");
  EXPECT_EQ(DateTimeToISO8601Text(winter, false), "2024-01-15T12:30:00.000Z");
  EXPECT_EQ(TTimeZone::GetAbbreviation(winter), "GMT");
  EXPECT_EQ(DateTimeToUnixSeconds(MakeDateTime(1969, 12, 31), true), -86'400);
  // The fraction of a second is dropped, not rounded up to 1.
  EXPECT_EQ(DateTimeToUnixSeconds(MakeDateTime(1970, 1, 1, 0, 0, 0, 999), true), 0);
}

TEST_F(ZoneTest, TellsOnceThatTheZoneChanged) {
  UseZone("UTC0");
  EXPECT_FALSE(TTimeZone::HasPendingChange());
  setenv("TZ", "XYZ-5", 1);
  tzset();  // as any part of the host may do
  // The change must be found even though the C library has already taken it up, so asking whether
  // tzset has news would not do.
  EXPECT_TRUE(TTimeZone::HasPendingChange());
  EXPECT_FALSE(TTimeZone::HasPendingChange());
  setenv("TZ", "SAME-05:00", 1);
  // Another name with the same offset and rules is no change. In this notation a minus sign means
  // east of Greenwich, hence +5 hours below.
  EXPECT_FALSE(TTimeZone::HasPendingChange());
  EXPECT_EQ(TTimeZone::GetUtcOffset(), 5 * 3600);
}

TEST(DateUtils, FormatsByPattern) {
  const TDateTime moment = MakeDateTime(2024, 2, 9, 7, 5, 3, 42);
  const TFormatSettings dashes{.DateSeparator = "-", .TimeSeparator = "."};
  // "mm" means minutes after an hour field and the month elsewhere, so "hh:mm" and "yyyymmdd" read
  // it differently. Quoted text is copied unchanged, and a missing closing quote extends it to the
  // end.
  const std::pair<const char*, const char*> cases[] = {
      {"dd/mm/yyyy hh:mm:ss.zzz", "09/02/2024 07:05:03.042"},
      {"//dd/MM/yyyy hh:nn:ss", "//09/02/2024 07:05:03"},
      {"d/m/yy h:n:s", "9/2/24 7:5:3"},
      {"mmm/yyyy", "fev/2024"},
      {"yyyymmdd", "20240209"},
      {"c", "09/02/2024 07:05:03"},
      {"'dd' yyyy\"-mm-\"z", "dd 2024-mm-42"},
      {"'", ""},
      {"\"ab", "ab"},
      {"", ""},
  };
  for (const auto& [pattern, expected] : cases)
    EXPECT_EQ(FormatDateTime(pattern, moment), expected) << pattern;
  // The slash and the colon in a pattern stand for the separators of the settings, here "-" and
  // ".".
  EXPECT_EQ(FormatDateTime("dd/mm hh:mm", moment, dashes), "09-02 07.05");
  EXPECT_EQ(DateTimeToStr(std::floor(moment)), "09/02/2024") << "midnight is left out";
}

TEST(DateUtils, ReadsDateTimes) {
  TFormatSettings english;
  // Reading takes the order of day and month from this pattern, so "2/9/2024" is 9 February.
  english.ShortDateFormat = "m/d/yyyy";
  const TFormatSettings brazilian;
  const TDateTime date = MakeDateTime(2024, 2, 9);
  EXPECT_EQ(TryStrToDateTime("09/02/2024", brazilian), date);
  EXPECT_EQ(TryStrToDateTime("2/9/2024", english), date);
  EXPECT_EQ(TryStrToDateTime(" 9/2/24  18:30 ", brazilian), MakeDateTime(2024, 2, 9, 18, 30));
  EXPECT_EQ(TryStrToDateTime("09/02/2024 18:30:15.042", brazilian), MakeDateTime(2024, 2, 9, 18, 30, 15, 42));
  // A time alone belongs to day 0, so 06:00 is a quarter of a day.
  EXPECT_EQ(TryStrToDateTime("06:00", brazilian), 0.25);
  // These must give no value rather than a guess: missing parts, impossible dates, a foreign
  // separator, text left over, or too many fields.
  for (const char* text :
       {"", "09/02", "31/02/2024", "09-02-2024", "09/02/2024x", "09/02/2024 24:00", "a/b/c", "09/02/2024 18",
        "09/02/2024 18:30.5", "09/-2/2024", "09/02/2024 1:2:3:4:5"}) {
    EXPECT_EQ(TryStrToDateTime(text, brazilian), std::nullopt) << text;
  }
  EXPECT_EQ(ErrorOf([&] { StrToDateTime("x", brazilian); }), "'x' is not a valid date and time");
}

}  // namespace
}  // namespace kestro
