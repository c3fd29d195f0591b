/*
 * Stresses the shared reference data by replacing it while four threads read it. Each replacement
 * switches every table between an even and an odd state, and the readers accept a value from
 * either state but no mixture. The managers are created before the threads start and destroyed
 * after they have ended, because the threads reach them through global pointers.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "reference/Calendar.h"
#include "reference/TimeZoneManagerU.h"
#include "reference/WorkingDaysU.h"

namespace kestro {
namespace {

// What four threads see is always one whole file or the other.
TEST(ReferenceData, IsReadWhileItIsReplaced) {
  // Has to be even: the last round is then odd and leaves the Tuesday holiday in place, which the
  // check after the loop expects.
  constexpr int rounds = 300;
  const TDateTime monday = MakeDateTime(2024, 6, 3);
  CreateExchangeManager();
  CreateHolidayManager();
  CreateTimeZoneManager();
  test::TAfterDateManager sessions(*g_ExchangeManager, SharedHolidayManager());

  const auto replace = [&](int round) {
    const bool even = round % 2 == 0;
    g_ExchangeManager.load()->AddExchangeInfo(std::make_unique<ExchangeInfoRec>(ExchangeInfoRec{
        .strName = even ? "Even" : "Odd", .nExchange = 1, .bReplay = true, .nReplayOriginalExchange = 'M'}));
    g_HolidayManager.load()->ParseHolidayFile(
        even ? "//" : "//\n" + test::HolidayLine('M', monday + 1) + test::HolidayLine('M', monday + 2));
    g_TimeZoneManager.load()->ReloadTimeZones(even ? "//\nM:01/01/2000:5" : "//\nM:01/01/2000:6", false);
    const std::string hour = even ? "08" : "09";
    sessions.ParseMarketHoursFile('M', "//\n01/01/2000,31," + hour +
                                           ":00,18:00,0,18:00,0,0,M,A*\n01/01/2000,31," + hour +
                                           ":00,18:00,0,18:00,0,0,M,*");
  };
  // Fills the tables before a reader starts, since the readers use the replay record without a
  // check for null.
  replace(0);
  std::atomic<bool> isDone = false;
  std::vector<std::thread> readers;
  for (int i = 0; i < 4; ++i) {
    readers.emplace_back([&] {
      while (!isDone) {
        const std::string name = g_ExchangeManager.load()->GetReplayInfo(1)->strName;
        EXPECT_TRUE(name == "Even" || name == "Odd") << name;
        // Exchange 1 replays 'M' and uses its holidays. Monday to Friday gives 5 working days, or
        // 3 with Tuesday and Wednesday off.
        const int32_t days = GetWorkingDays(1, monday, monday + 4, true);
        EXPECT_TRUE(days == 5 || days == 3) << days;
        const int32_t offset = g_TimeZoneManager.load()->FindTimeZoneOffset(monday, 1);
        EXPECT_TRUE(offset == 5 || offset == 6) << offset;
        TMarketSession session;
        EXPECT_TRUE(sessions.GetSession(monday + 0.5, 1, session, "ABC"));
        EXPECT_TRUE(HourOfTime(session.dtStart) == 8 || HourOfTime(session.dtStart) == 9);
        // May fall on a holiday, so the result is not checked, only that the call can run during a
        // replacement.
        sessions.GetSessionForDateMarket(monday + 1, 1, session, "ABC");
      }
    });
  }
  for (int round = 0; round < rounds; ++round) replace(round);
  // The readers must be joined before the managers they use are destroyed.
  isDone = true;
  for (std::thread& reader : readers) reader.join();
  DestroyTimeZoneManager();
  DestroyHolidayManager();  // the calendar lives on
  EXPECT_FALSE(sessions.IsWorkingDay('M', monday + 1, "ABC"));
  DestroyExchangeManager();
}

}  // namespace
}  // namespace kestro
