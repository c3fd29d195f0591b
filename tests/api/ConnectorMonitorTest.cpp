/*
 * Plays a thread that is stuck in one window message and counts the log lines that the monitor
 * writes meanwhile, for two messages in a row.
 */
#include <gtest/gtest.h>

#include "api/ConnectorMonitorU.h"
#include "core/WindowMessages.h"
#include "logging/LogTarget.h"
#include "support/Support.h"

namespace kestro {
namespace {

TEST(ConnectorMonitor, ReportsALongMessageThreeTimes) {
  test::RunOnThread([] {
    constexpr std::chrono::milliseconds kInterval(10);
    // Log lines now arrive as messages in this thread's own queue, which is how takeLines can
    // count them.
    g_DesktopLog.SetWriter(platform::CurrentThreadId());
    int lines = 0;
    const auto takeLines = [&](std::chrono::milliseconds wait) {
      // Returns only after a full wait without a line, so a fourth report that follows soon would
      // be counted too.
      for (platform::Message line; platform::ReadMessage(line, wait);) ++lines;
      return lines;
    };
    TConnectorMonitor monitor(kInterval);
    monitor.Start(platform::CurrentThreadId());
    for (int message = 1; message <= 2; ++message) {
      monitor.MessageBegins(WM_EXCHANGE_INFO);
      constexpr int kLinesOfAReport = 2;  // one of them with the stack
      // The count is never reset: 6 lines are due after the first message, 12 after the second.
      const int expected = 3 * kLinesOfAReport * message;
      const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
      while (takeLines(kInterval * 10) < expected && std::chrono::steady_clock::now() < limit) {
      }
      EXPECT_EQ(lines, expected);
      monitor.MessageEnds();
    }
    g_DesktopLog.SetWriter(0);
  });
}

}  // namespace
}  // namespace kestro
