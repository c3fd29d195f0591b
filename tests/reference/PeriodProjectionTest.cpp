/*
 * Checks the projection of a value, such as a volume, to the end of its period. The result is the
 * value divided by the share of the period that has passed, and 0 when no share can be given. For
 * a day the share comes from hourly weights or from plain time, and for a past day the session
 * calendar is needed as well.
 */
#include <gtest/gtest.h>

#include "reference/Calendar.h"
#include "reference/PeriodProjectionU.h"

namespace kestro {
namespace {

using enum TDataSerieLevel;

const TDateTime kWednesday = MakeDateTime(2024, 6, 5);

TEST(PeriodProjection, FollowsTheUsualCourseOfTheSession) {
  CreateExchangeManager();
  test::TCalendar calendar;
  calendar.Sessions.ParseMarketHoursFile('F', "//\n01/01/2020,,08:00,18:30,0,18:30,0,0,F,*");
  calendar.Sessions.ParseMarketHoursFile('B', "//\n01/01/2020,,08:00,18:30,0,18:30,0,0,B,*");
  const TAssetIdentifier future{"WINFUT", 'F'}, dollar{"DOLFUT", 'F'}, stock{"PETR4", 'B'};
  const struct {
    TAssetIdentifier asset;
    TDataSerieLevel level;
    int hour, minute, start, end;
    double share;  // that has passed; 0: nothing to say
  } cases[] = {
      {future, Day, 10, 30, 9, 18, 0.09945 + 0.12943 / 2},
      {future, Day, 18, 5, 9, 18, 1},
      {future, Day, 17, 59, 9, 18, 1},  // the weights add up to more
      {future, Day, 8, 30, 9, 18, 0},
      {future, Day, 9, 30, 9, 17, 0.13177 / 2},
      {future, Day, 12, 0, 9, 15, 0.5},
      {dollar, Day, 9, 30, 9, 18, 0.09294 / 2},
      {stock, Day, 10, 30, 10, 17, 0.16019 / 2},
      {stock, Day, 13, 30, 10, 24, 0},
      {stock, Day, 9, 0, 9, 9, 1},
      {stock, Week, 13, 30, 10, 17, 0.5},
      {stock, Week, 9, 0, 10, 17, 0.4},
      {stock, Week, 17, 0, 10, 17, 0.6},
      {stock, Month, 13, 30, 10, 17, 4.5 / 30},
      {stock, Year, 13, 30, 10, 17, 0},
      {stock, Day, 20, 0, 10, 17, 0},  // outside the session of a past day
  };
  for (const auto& [asset, level, hour, minute, start, end, share] : cases) {
    const TDateTime time = AddMinutesTo(kWednesday, hour * 60 + minute);
    EXPECT_NEAR(ProjectPeriodValue(asset, time, 1000, level, start, end, &calendar.Sessions),
                share > 0 ? 1000 / share : 0, 1e-6)
        << asset.strTicker << " " << DataSerieLevelToString(level) << " " << hour << ":" << minute;
  }
  const TDateTime today = CurrentDate();
  // Today needs no calendar, while the past Wednesday below gives 0 without one.
  EXPECT_NEAR(ProjectPeriodValue(future, today + 10.5 / 24, 1000, Day, 9, 18, nullptr), 6091.4324, 1e-4);
  EXPECT_EQ(ProjectPeriodValue(future, today, 1000, Day, 9, 18, nullptr), 0) << "a whole day has no time";
  EXPECT_EQ(ProjectPeriodValue(future, kWednesday + 0.5, 1000, Day, 9, 18, nullptr), 0);
  DestroyExchangeManager();
}

}  // namespace
}  // namespace kestro
