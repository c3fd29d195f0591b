#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "dataload/FilesManagerU.h"
#include "platform/Files.h"
#include "records/MarketDataRecords.h"
#include "reference/HolidayManagerU.h"
#include "reference/TimeZoneManagerU.h"
#include "support/Support.h"

namespace kestro {
namespace {

using test::RunOnThread;
using test::WaitFor;

void Send(uint32_t message, std::string text) {
  std::thread([&] {
    SafePostMessage(g_FilesManagerHandle, message, std::make_unique<std::string>(text));
  }).join();
}

TEST(FilesManager, TellsTheCalculationThreadOfNewHours) {
  RunOnThread([] {
    CreateFilesManager();
    std::atomic<int> received = 0;
    platform::Thread calculation("Calculation", [&] {
      platform::Message message;
      while (platform::ReadMessage(message)) received += message.Take<TMarketHoursData>() != nullptr;
    });
    calculation.Start();
    const auto send = [] {
      SafePostMessage(g_FilesManagerHandle, WM_RELOAD_AFTER_FILE,
                      std::make_unique<TMarketHoursData>(TMarketHoursData{'B', "hours"}));
    };
    send();  // for nobody yet
    platform::Message message;
    while (platform::PeekMessage(message)) platform::DispatchMessage(message);
    g_CalcDaemonThreadID = calculation.Id();
    send();
    EXPECT_TRUE(WaitFor([&] { return received == 1; }));
    g_CalcDaemonThreadID = 0;
    DestroyFilesManager();
  });
}

TEST(FilesManager, StoresFilesAndHasThemTakenUp) {
  const std::string holidays = "//01/02/2024 10:20:30.400\r\n66:202406030000000::";
  const TDateTime day = MakeDateTime(2024, 6, 3);
  RunOnThread([&] {
    CreateFilesManager();
    CreateHolidayManager();
    CreateTimeZoneManager();
    LoadHolidays();  // nothing there
    Send(WM_NEW_HOLIDAY_FILE, holidays);
    Send(WM_NEW_TIMEZONE_FILE, "//5\r\nB:01/01/2000:-7");
    ASSERT_TRUE(WaitFor([&] { return g_TimeZoneManager.load()->FindTimeZoneOffset(day, 'B') == -7; }));
    EXPECT_TRUE(g_HolidayManager.load()->IsHoliday(day, 'B'));
    EXPECT_EQ(platform::ReadWholeFile(GetModuleFolder() + "holidays.dat"),
              "\xEF\xBB\xBF" + holidays + "\r\n");
    EXPECT_TRUE(platform::FileExists(GetModuleFolder() + "timezone2.dat"));

    CreateHolidayManager();  // as in the next run
    EXPECT_FALSE(g_HolidayManager.load()->IsHoliday(day, 'B'));
    LoadHolidays();
    EXPECT_TRUE(g_HolidayManager.load()->IsHoliday(day, 'B'));
    DestroyTimeZoneManager();
    DestroyHolidayManager();
    DestroyFilesManager();
  });
}

}  // namespace
}  // namespace kestro
