/*
 * Checks how holiday files are read and how the days without a session are counted.
 * ParseHolidayFile takes the first line as the version and replaces what was known before.
 * IsHoliday and CountHolidays then answer from that table, the first for one day and the second
 * for a range.
 */
#include <gtest/gtest.h>

#include "reference/Calendar.h"
#include "reference/HolidayManagerU.h"

namespace kestro {
namespace {

const TDateTime kFoundingDay = MakeDateTime(2024, 1, 25);  // a Thursday
const TDateTime kYearStart = MakeDateTime(2024, 1, 1), kYearEnd = MakeDateTime(2024, 12, 31, 18);

TEST(HolidayManager, ReadsAFileWithDamagedLines) {
  THolidayManager holidays;
  // Code 66 is 'B' and 77 is 'M'. Month 13 cannot be read, so that line lands on date 0. Carnaval
  // replaces the shortened day given earlier for 13 February.
  holidays.ParseHolidayFile(
      "//01/02/2024 10:20:30.400,br\r\n"
      "66:202401010000000:::Ano novo\r\n"
      "66:202402130000000:2024021313000000:202402131800000:Cinzas\r\n"
      "// 66:202403010000000::\r\n66:2024\n\n77:20241332:x:\r\n:202405010000000:"
      "\r\n66:202402130000000:::Carnaval\r\n66:202405011200000:::Com hora");
  EXPECT_EQ(holidays.Version(), MakeDateTime(2024, 2, 1, 10, 20, 30, 400));
  EXPECT_TRUE(holidays.IsHoliday(kYearStart + 0.5, 'B'));
  EXPECT_FALSE(holidays.IsHoliday(kYearStart, 'M'));
  EXPECT_TRUE(holidays.IsHoliday(kYearStart, 'M', true));
  EXPECT_FALSE(holidays.IsHoliday(MakeDateTime(2024, 3, 1), 'B'));
  EXPECT_FALSE(holidays.IsHoliday(MakeDateTime(2024, 5, 1), 'B')) << "a time of day makes it no whole day";
  EXPECT_TRUE(holidays.IsHoliday(0, 77)) << "an unreadable date";
  EXPECT_EQ(holidays.CountHolidays('B', kYearStart, kYearEnd, true, true), 3) << "the later line counts";
  holidays.ParseHolidayFile("66:202401010000000:::Ano novo\r\n");  // the first line is never a holiday
  EXPECT_FALSE(holidays.IsHoliday(kYearStart, 'B'));
  EXPECT_EQ(holidays.Version(), 0);
}

TEST(HolidayManager, CountsDaysWithoutASession) {
  // Hours make 14 February a shortened session, which IsHoliday reports but CountHolidays leaves
  // out.
  const std::string hours = "202402141300000:202402141800000";
  THolidayManager holidays;
  std::string file = "//\r\n";
  for (const uint8_t exchange : {'B', 'M'}) {
    file += test::HolidayLine(exchange, kFoundingDay) +
            test::HolidayLine(exchange, MakeDateTime(2024, 2, 14), hours) +
            test::HolidayLine(exchange, MakeDateTime(2024, 9, 7));  // a Saturday
  }
  holidays.ParseHolidayFile(file);
  EXPECT_TRUE(holidays.IsHoliday(MakeDateTime(2024, 2, 14), 'B')) << "a shortened session";
  // For 'B', 25 January and Saturday 7 September give 2. Business days only drops the Saturday,
  // and without regional holidays 25 January goes too, leaving 0. For 'M' that day is not
  // regional, so it still counts.
  const struct {
    uint8_t exchange;
    bool businessDaysOnly, allowRegional;
    int32_t count;
  } cases[] = {{'B', false, true, 2},  {'B', true, true, 1},  {'B', true, false, 0},
               {'B', false, false, 1}, {'M', true, false, 1}, {'F', false, true, 0}};
  for (const auto& [exchange, businessDaysOnly, allowRegional, count] : cases) {
    EXPECT_EQ(holidays.CountHolidays(exchange, kYearStart, kYearEnd, businessDaysOnly, allowRegional), count)
        << exchange << businessDaysOnly << allowRegional;
  }
  // Only the dates matter here, so a start later in the day than the end still covers one day. A
  // reversed range gives 0.
  EXPECT_EQ(holidays.CountHolidays('B', kFoundingDay + 0.9, kFoundingDay, true, true), 1);
  EXPECT_EQ(holidays.CountHolidays('B', kYearEnd, kYearStart, true, true), 0);
}

}  // namespace
}  // namespace kestro
