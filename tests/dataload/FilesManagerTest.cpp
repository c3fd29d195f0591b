#include <gtest/gtest.h>

#include <mutex>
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

// Notes what it is sent, as long as it lives.
class TCalculation {
 public:
  TCalculation() {
    m_Thread.Start();
    g_CalcDaemonThreadID = m_Thread.Id();
  }
  ~TCalculation() {
    g_CalcDaemonThreadID = 0;
    m_Thread.Quit();
    m_Thread.Join();
  }
  std::string Diary() {
    std::lock_guard lock(m_Lock);
    return m_Diary;
  }

 private:
  void Run() {
    platform::Message message;
    while (platform::ReadMessage(message)) {
      std::string text;
      if (message.id == WM_RELOAD_AFTER_FILE) {
        if (const auto hours = message.Take<TMarketHoursData>()) text = hours->strData;
      } else if (const auto file = message.Take<std::string>()) {
        text = *file;
      }
      if (text.empty()) continue;
      std::lock_guard lock(m_Lock);
      m_Diary += text + " ";
    }
  }
  std::mutex m_Lock;
  std::string m_Diary;
  platform::Thread m_Thread{"Calculation", [this] { Run(); }};
};

void Send(uint32_t message, std::string text) {
  std::thread([&] {
    SafePostMessage(g_FilesManagerHandle, message, std::make_unique<std::string>(text));
  }).join();
}

TEST(FilesManager, KeepsFilesUntilThereIsACalculationThread) {
  RunOnThread([] {
    for (const std::string run : {"first", "second"}) {
      CreateFilesManager();
      CreateHolidayManager();
      SafePostMessage(g_FilesManagerHandle,
                      MessageWith(WM_CALC_BUFFER_MESSAGE,
                                  std::make_unique<TMarketHoursData>(TMarketHoursData{'B', "hours"}), 0,
                                  WM_RELOAD_AFTER_FILE));
      Send(WM_NEW_HOLIDAY_FILE, run);
      ASSERT_TRUE(WaitFor([&] { return platform::FileExists(GetModuleFolder() + "holidays.dat"); }));
      {
        TCalculation calculation;
        ASSERT_TRUE(WaitFor([&] { return calculation.Diary() == "hours " + run + " "; }))
            << calculation.Diary();
        Send(WM_NEW_TIMEZONE_FILE, "zones");
        ASSERT_TRUE(WaitFor([&] { return calculation.Diary() == "hours " + run + " zones "; }));
      }
      Send(WM_NEW_TIMEZONE_FILE, "late");  // for nobody any more
      DestroyFilesManager();
      EXPECT_EQ(g_FilesManagerHandle, 0u);
      DestroyHolidayManager();
      platform::DeleteFile(GetModuleFolder() + "holidays.dat");
    }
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
