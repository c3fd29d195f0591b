/*
 * Exercises the health monitor by calling its timer by hand and checking what comes out. Memory,
 * CPU and process lines are read from the log, which is finalized first, while the window count
 * arrives as a message. The last test lets a child process crash and expects the next start of the
 * logs to tell why.
 */
#include <gmock/gmock.h>
#include <signal.h>

#include "background/HealthMonitorU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/FunctionPatcher.h"
#include "logging/LogStartU.h"
#include "platform/Files.h"
#include "support/Support.h"

namespace kestro {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;

// Moves on by one character after a hit, so overlapping hits count too: "aa" is found twice in
// "aaa".
size_t Count(std::string_view text, std::string_view part) {
  size_t count = 0;
  for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
  return count;
}

std::string FinishedLog() {
  FinalizeLogs();
  const std::string folder = GetModuleFolder() + "Logs/";
  return platform::ReadWholeFile(folder + platform::FindFiles(folder, "LogDesktop_*").at(0));
}

TEST(HealthMonitor, WritesDownHowTheProcessIsDoing) {
  std::string own;  // the name under which the system lists this program
  for (const platform::Process& process : platform::GetProcesses()) {
    if (process.id == platform::OwnProcessId()) own = process.executable;
  }
  // One watched name that should not be running and one that surely is.
  RegWriteStringPath(RegistryPaths().strPreferencesKey, "WatchedPrograms", "none.exe," + own);
  InitializeLogs();
  test::RunOnThread([] {
    THealthMonitor health;
    LogLoadedModules();
    // Seven ticks give seven memory lines, but just two of the slower reports on objects and CPU.
    for (int tick = 0; tick < 7; ++tick) health.OnMemoryLogTimer();
  });
  FinalizeLogs();
  const std::string folder = GetModuleFolder() + "Logs/";
  const std::string log = platform::ReadWholeFile(folder + platform::FindFiles(folder, "LogDesktop_*").at(0));
  EXPECT_EQ(Count(log, "Free Physical Memory="), 7u);
  EXPECT_THAT(log, ContainsRegex("RAM Used by Process=[1-9][0-9]+ bytes \\([0-9]+ MB\\) \\| "
                                 "Total Memory Used by Process=[1-9][0-9]+ bytes"));
  EXPECT_EQ(Count(log, "KestroObjectCount DataCount=0 AssetCount=0 "), 2u) << "once a minute";
  EXPECT_EQ(Count(log, "Kestro Cpu Usage= "), 2u);
  EXPECT_THAT(log, HasSubstr("ProcessRunning=" + own));
  EXPECT_THAT(log, ContainsRegex("Loaded modules:.*\\(Base="));
}

TEST(HealthMonitor, TellsDevelopersHowManyWindowsThereAre) {
  test::RunOnThread([] {
    std::vector<int64_t> counts;
    const platform::Window main([&](platform::Message& message) { counts.push_back(message.lParam); });
    g_MainWindowHandle = main.Id();
    THealthMonitor health;
    health.MonitorWindows(true);
    health.OnMemoryLogTimer();  // not to everybody
    g_bDeveloper = true;
    health.OnMemoryLogTimer();
    const platform::Window another([](platform::Message&) {});
    health.OnMemoryLogTimer();
    // Three ticks but two messages, as the first came before g_bDeveloper was set. Only the
    // difference is compared, since the number of other windows is not known.
    ASSERT_TRUE(test::WaitFor([&] { return counts.size() == 2; }));
    EXPECT_EQ(counts[1], counts[0] + 1);
    g_MainWindowHandle = 0;
    g_bDeveloper = false;
  });
}

TEST(HealthMonitor, SaysWhatEndedThePreviousRun) {
  const auto die = [] {  // as a run in which code of ours fails
    signal(SIGSEGV, SIG_DFL);
    StartFunctionPatcher();
    // Address 64 lies in the first page, which is normally not mapped; volatile keeps the compiler
    // from dropping the write.
    volatile uintptr_t nowhere = 64;
    *reinterpret_cast<volatile int*>(nowhere) = 1;
  };
  InitializeLogs();
  HandleCheckCloseCrashReason();  // nothing yet
  FinalizeLogs();
  // The crash happens in a child process, between closing the logs and opening them again, so it
  // looks like an earlier run.
  EXPECT_DEATH(die(), "");
  InitializeLogs();
  HandleCheckCloseCrashReason();
  const std::string log = FinishedLog();
  EXPECT_EQ(Count(log, "HandleCheckCloseCrashReason"), 1u);
  EXPECT_THAT(log, HasSubstr("Access violation writing location="));
}

}  // namespace
}  // namespace kestro
