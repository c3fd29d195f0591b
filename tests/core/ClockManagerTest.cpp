/*
 * Posts messages to the clock manager's window and checks what it tells its host and the
 * statistics. Posted messages wait in the queue until HandlePosted dispatches them, so the
 * expectations come after that call.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/ClockManagerU.h"
#include "core/ComponentStatisticWriterU.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "support/Support.h"

namespace kestro {
namespace {

int g_Calls = 0;

void HandlePosted() {
  platform::Message message;
  // Messages without a window are taken off the queue and dropped.
  while (platform::PeekMessage(message)) {
    if (message.window != 0) platform::DispatchMessage(message);
  }
}

TEST(ClockManager, TellsTheHostOnlyOfAnotherTimeZone) {
  test::RunOnThread([] {
    CreateClockManager();
    g_TimeZoneChangedCallback = [] { ++g_Calls; };
    for (const int32_t timeZone : {-180, -120, -120}) {
      SafePostMessage(g_hClockManagerWnd, WM_TIMEZONE_SERVER, timeZone);
    }
    HandlePosted();
    EXPECT_EQ(g_Calls, 1);
    EXPECT_EQ(g_nTimeZoneServer, -120);
    DestroyClockManager();
  });
}

TEST(ClockManager, ReportsEachMessageThatTheCalculationIsStuckInOnce) {
  test::RunOnThread([] {
    CreateClockManager();
    // Static so that the writer below can fill it without a capture.
    static std::vector<std::string> reported;
    SetComponentStatisticWriter(
        [](TStatisticType type, std::string_view, std::string_view value, std::string_view) {
          if (type == TStatisticType::stThreadLoop) reported.emplace_back(value);
        });
    const auto clock = [](uint32_t busyWith, int64_t seconds) {
      g_CalcActivity.nStartProcessing = HighResNowNs() - seconds * 1'000'000'000;
      g_CalcActivity.nMsgProcessing = busyWith;
      SafePostMessage(g_hClockManagerWnd, WM_CLOCK);
      HandlePosted();
    };
    // 61 seconds count as stuck and 59 do not, and with message 0 nothing is reported however long
    // it lasts. The second WM_LOGIN at 61 is the repeat that must stay silent; another message is
    // reported again.
    clock(0, 61);
    clock(WM_LOGIN, 59);
    clock(WM_LOGIN, 61);
    clock(WM_LOGIN, 61);
    clock(WM_REPLAY_SYNC_CLOCK, 61);
    EXPECT_EQ(reported, (std::vector<std::string>{GetWindowMessageName(WM_LOGIN),
                                                  GetWindowMessageName(WM_REPLAY_SYNC_CLOCK)}));
    SetComponentStatisticWriter(nullptr);
    DestroyClockManager();
  });
}

}  // namespace
}  // namespace kestro
