/*
 * Checks the time zones of exchanges and the conversions between the clocks of exchange, server
 * and local machine. ReloadTimeZones reads dated offsets in hours, and FindTimeZoneOffset picks
 * the one in force on a day, following a replay to its original. The conversions build on those
 * offsets. Replays and delays come from the global exchange manager, so it is created before the
 * zones are asked.
 */
#include <gtest/gtest.h>

#include <stdexcept>

#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "platform/Files.h"
#include "reference/Calendar.h"
#include "reference/TimeZoneManagerU.h"

namespace kestro {
namespace {

// The two literals join into a commented line, so the 9 for 'F' does not count. The offset of 'X'
// cannot be read and its line is dropped, while 'N' keeps its offset although the date is
// unreadable.
constexpr std::string_view kFile =
    "//57\r\nB:01/01/2020:-3\r\nB:01/01/2000:-2\r\n// "
    "F:01/01/2000:9\r\nF:01/01/2000:-4\r\nX:01/01/2000:x\r\nN:what:-5\r\n";
const TDateTime kNoon = MakeDateTime(2024, 6, 3, 12);

TEST(TimeZones, AreThoseOfTheExchangeOnTheDay) {
  CreateExchangeManager();
  g_ExchangeManager.load()->AddExchangeInfo(std::make_unique<ExchangeInfoRec>(
      ExchangeInfoRec{.nExchange = 1, .bReplay = true, .nReplayOriginalExchange = 'B'}));
  TQuorvTimeZoneManager zones;
  EXPECT_EQ(zones.FindTimeZoneOffset(kNoon, 'B'), -3) << "nothing is known yet";
  EXPECT_EQ(zones.FindTimeZoneOffset(kNoon, 'Q'), 0);
  zones.ReloadTimeZones(kFile, true);
  // 'B' changes from -2 to -3 on the first day of 2020. For 1999, before both records, it gives
  // -3, the same as without a file. Code 1 follows 'B', and '#' shares the offset of 'F'.
  const struct {
    int exchange, year, offset;
  } cases[] = {{'B', 2019, -2}, {'B', 2020, -3}, {'B', 1999, -3}, {1, 2019, -2},
               {'#', 2024, -4}, {'N', 1950, -5}, {'Z', 2024, 0}};
  for (const auto& [exchange, year, offset] : cases) {
    EXPECT_EQ(zones.FindTimeZoneOffset(MakeDateTime(year, 1, 1, 0, 0, 1), static_cast<uint8_t>(exchange)),
              offset)
        << exchange << " " << year;
  }
  EXPECT_EQ(zones.FindTimeZoneOffset(0.5, 'B'), 0);

  // The true given to ReloadTimeZones saves the text, with a byte order mark in front. A new
  // manager then reads it back.
  EXPECT_EQ(platform::ReadWholeFile(GetModuleFolder() + "timezone2.dat"),
            "\xEF\xBB\xBF" + std::string(kFile));
  EXPECT_EQ(TQuorvTimeZoneManager().FindTimeZoneOffset(kNoon, 'F'), -4);
  DestroyExchangeManager();
}

TEST(TimeZones, ConvertBetweenTheClocks) {
  // POSIX counts this offset westward, so the minus sign means 1.5 hours ahead.
  setenv("TZ", "XXX-01:30", 1);  // ahead of universal time
  TTimeZone::HasPendingChange();
  CreateExchangeManager();
  g_ExchangeManager.load()->AddExchangeInfo(
      std::make_unique<ExchangeInfoRec>(ExchangeInfoRec{.nExchange = 'B', .nDeferringSeconds = 930}));
  TQuorvTimeZoneManager zones;
  zones.ReloadTimeZones("//\nB:01/01/2020:-3\nF:01/01/2020:-4", false);
  using test::TimeText;
  // Noon at -3 is 15:00 universal time, and 1.5 hours more make 16:30.
  EXPECT_EQ(TimeText(zones.ToLocalTime('B', kNoon)), "03/06/2024 16:30:00.000");
  EXPECT_EQ(TimeText(zones.ToExchangeTime('B', kNoon)), "03/06/2024 07:30:00.000");
  EXPECT_EQ(TimeText(zones.ServerToLocalTime(kNoon)), "03/06/2024 16:30:00.000");
  EXPECT_EQ(TimeText(zones.ServerToExchangeTime('B', kNoon)), "03/06/2024 12:00:00.000");
  EXPECT_EQ(TimeText(zones.ServerToExchangeTime('F', kNoon)), "03/06/2024 11:00:00.000");
  // The delay of 930 seconds is rounded to whole minutes, and 15.5 becomes 16.
  EXPECT_EQ(TimeText(zones.ToServerTime('B', kNoon)), "03/06/2024 12:16:00.000")
      << "delayed by 15.5 minutes: to the even one";
  EXPECT_EQ(TimeText(zones.ToServerTime('F', kNoon)), "03/06/2024 13:00:00.000");
  // Values on day 0 or 1 stand for no time and come back as 0 instead of being shifted.
  for (const TDateTime nothing : {0.0, 1.5}) {
    EXPECT_EQ(zones.ToLocalTime('B', nothing), 0);
    EXPECT_EQ(zones.ToExchangeTime('B', nothing), 0);
    EXPECT_EQ(zones.ToServerTime('B', nothing), 0);
    EXPECT_EQ(zones.ServerToExchangeTime('B', nothing), 0);
  }
  const TMarketSession session = zones.ToLocalTime('B', {.dtStart = kNoon, .dtEnd = kNoon + 0.25});
  EXPECT_EQ(TimeText(session.dtEnd), "03/06/2024 22:30:00.000");
  EXPECT_EQ(session.dtStartAfter, 0);
  DestroyExchangeManager();
}

TEST(TimeZones, TellOfAChangeAndDropWhoFails) {
  // Counts before it throws, so a count of 1 after two notices shows that the faulty listener was
  // dropped. The objects are declared ahead of the manager and so outlive it.
  struct TListener final : ITimeZoneNotifiable {
    void LocalTimeChanged() override {
      ++m_Count;
      if (m_Throws) throw std::runtime_error("no");
    }
    int m_Count = 0;
    bool m_Throws = false;
  } faulty, good;
  faulty.m_Throws = true;
  TQuorvTimeZoneManager zones;
  zones.AddSubscribe(&faulty);
  zones.AddSubscribe(&good);
  zones.NotifyChangeLocalTime();
  zones.NotifyChangeLocalTime();
  EXPECT_EQ(faulty.m_Count, 1);
  EXPECT_EQ(good.m_Count, 2);
}

}  // namespace
}  // namespace kestro
