/*
 * Checks the conversions between day-based date-times, Unix milliseconds and server times, and the
 * markers that tie a clock reading to a tick count. A marker is made from a known pair of time and
 * tick, and later times follow from the tick difference alone. The message test compares a marker
 * with the tick stored in a posted message, so posting, waiting, reading and capturing have to
 * happen in that order.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "core/GlobalTimeUtilsU.h"
#include "platform/Thread.h"
#include "support/Support.h"

namespace kestro {
namespace {

// Leaves the weekday at 0, so a result that carries a real weekday cannot be compared with this
// value directly.
TServerTime ServerTime(uint16_t month, uint16_t day, uint16_t hour, uint16_t milliseconds = 0) {
  return {{.wYear = 2024, .wMonth = month, .wDay = day, .wHour = hour, .wMilliseconds = milliseconds}};
}

TEST(GlobalTime, ConvertsDateTimesOnBothSidesOfTheirOrigin) {
  // Day 25569 is 1 January 1970. Below zero the fraction still counts forward from midnight: -1.25
  // is day -1 plus 6 hours, not 30 hours before day 0.
  const std::pair<TDateTime, int64_t> cases[] = {
      {25569.0, 0},
      {25568.75, -21'600'000},
      {1.25, -2'209'053'600'000},
      {-1.25, -2'209'226'400'000},  // 29 December 1899, 06:00
      {-693593.0, -62'135'596'800'000},
  };
  for (const auto& [dateTime, milliseconds] : cases) {
    EXPECT_EQ(DateTimeToUnixMs(dateTime), milliseconds) << dateTime;
    EXPECT_EQ(UnixMsToDateTime(milliseconds), dateTime) << dateTime;
  }
  // NaN, infinity and days outside the supported range fall back to the value of day 0.
  for (const double noDate : {std::nan(""), HUGE_VAL, -1e18, 3e6}) {
    EXPECT_EQ(DateTimeToUnixMs(noDate), DateTimeToUnixMs(0)) << noDate;
  }
}

TEST(GlobalTime, AdvancesServerTimeWithTheTicks) {
  TTimeMarker machine = CaptureTimeMarker();
  machine.m_nTicks = 5000;
  const TServerTimeMarker marker = MakeServerTimeMarker(ServerTime(2, 28, 23), machine);
  EXPECT_TRUE(marker.m_bIsSynchronized);
  // One hour and 1 ms after 23:00 on 28 February 2024 is 00:00:00.001 on the leap day, a Thursday,
  // hence weekday 4.
  const TServerTime later = marker.ServerTimeAt(5000 + 3'600'001);
  EXPECT_EQ(later, (TServerTime{{2024, 2, 4, 29, 0, 0, 0, 1}}));
  // Ticks before the marker count backwards. The comparison goes through date-times because the
  // helper sets no weekday.
  EXPECT_EQ(ServerTimeToDateTime(marker.ServerTimeAt(5000 - 3'600'000)),
            ServerTimeToDateTime(ServerTime(2, 28, 22)));
  EXPECT_EQ(DateTimeToServerTime(ServerTimeToDateTime(later)), later);
}

TEST(GlobalTime, TurnsImpossibleMomentsIntoNone) {
  // An all-zero time, month 13, 30 February and hour 24 each give day 0, and a marker made from
  // them yields an empty time whatever the tick.
  for (const TServerTime& time :
       {TServerTime(), ServerTime(13, 1, 0), ServerTime(2, 30, 0), ServerTime(2, 1, 24)}) {
    EXPECT_EQ(ServerTimeToDateTime(time), 0);
    EXPECT_EQ(MakeServerTimeMarker(time, {}).ServerTimeAt(1), TServerTime());
  }
}

TEST(GlobalTime, AssumesServerTimesFromTheMachine) {
  const TServerTimeMarker behind = OffsetServerTimeMarker(0.125);
  EXPECT_FALSE(behind.m_bIsSynchronized);
  // The offset is in days, and 0.125 of a day puts the assumed server time 3 hours behind UTC.
  EXPECT_EQ(DateTimeToUnixMs(UTCTimeToDateTime(behind.m_tmMachineTime.m_utUTCTime)) -
                DateTimeToUnixMs(ServerTimeToDateTime(behind.m_stReportedServerTime)),
            3 * 3'600'000);
  const TServerTimeMarker local = UnsyncServerTimeMarker();
  EXPECT_FALSE(local.m_bIsSynchronized);
  EXPECT_EQ(ServerTimeToDateTime(local.m_stReportedServerTime),
            LocalTimeToDateTime(local.m_tmMachineTime.m_stLocalTime));
}

TEST(GlobalTime, TellsWhenTheMessageBeingHandledWasPosted) {
  test::RunOnThread([] {
    const TWindowsTick before = platform::MillisecondTicks();
    platform::PostToThread(platform::CurrentThreadId(), {.id = 1});
    // Lets the message age in the queue. It may be posted up to a tick after the first reading, so
    // 3 ms of waiting guarantee a delay of only about 2.
    while (platform::MillisecondTicks() < before + 3) {
    }
    platform::Message message;
    ASSERT_TRUE(platform::ReadMessage(message));
    const TMessageTimeMarker marker = CaptureMessageTimeMarker();
    const TTimeMarker now = CaptureTimeMarker();
    EXPECT_EQ(marker.m_nTicks, message.postTick);
    EXPECT_GE(marker.m_nQueueDelay, 2);
    // The current time is captured after the marker, so its distance from the post tick is an
    // upper bound for the delay.
    EXPECT_LE(marker.m_nQueueDelay, now.m_nTicks - message.postTick);
    EXPECT_LT(UTCTimeToDateTime(marker.m_utUTCTime), UTCTimeToDateTime(now.m_utUTCTime));
  });
}

TEST(GlobalTime, CountsTicksSinceTheStartOnly) {
  EXPECT_EQ(TicksSinceStart(0), 0);
  const TWindowsTick now = platform::MillisecondTicks();
  // Compares two future ticks, so the unknown start tick cancels out.
  EXPECT_EQ(TicksSinceStart(now + 1000) - TicksSinceStart(now + 500), 500);
}

}  // namespace
}  // namespace kestro
