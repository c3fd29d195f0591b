/*
 * Lets child processes fault and checks how they end and what crash reports they leave.
 * FaultInChild forks, installs a handler in the role of the host, starts the patcher and then
 * faults on a new thread. The child's memory is lost with it, so the parent learns the outcome
 * from the wait status, the files in the Logs folder and the stored settings. The last test stays
 * in this process and checks that stopping the patcher restores the earlier handler.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <sstream>
#include <string>

#include "core/Format.h"
#include "core/RegistryUtilsU.h"
#include "logging/EventWriterU.h"
#include "logging/FunctionPatcher.h"
#include "logging/StackTextU.h"
#include "platform/Files.h"
#include "platform/Thread.h"
#include "support/Support.h"

namespace kestro {
namespace {

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

constexpr int kHostHandled = 42;
// Ends the child at once with a status that shows the host's handler was reached. _exit may be
// called in a signal handler, which exit may not.
void HandleAsHost(int) { _exit(kHostHandled); }

// Lies in the lowest page, which is normally not mapped. Being volatile, it keeps the compiler
// from working out the address in advance.
volatile uintptr_t g_Nowhere = 64;
__attribute__((noinline)) void WriteToNowhere() { *reinterpret_cast<volatile int*>(g_Nowhere) = 1; }

// Faults with a caller whose frame can no longer be found.
__attribute__((noinline)) void FaultOnABrokenStack() {
  *static_cast<volatile uintptr_t*>(__builtin_frame_address(0)) = g_Nowhere;
  WriteToNowhere();
}

// Started at 0, the depth only grows, so the calls go on until the stack is full. Each needs at
// least 512 bytes, and the addition after the inner call keeps the compiler from making a loop of
// it.
__attribute__((noinline)) int Recurse(int depth) {  // NOLINT(misc-no-recursion)
  volatile char frame[512];
  frame[0] = static_cast<char>(depth);
  return depth < 0 ? 0 : Recurse(depth + 1) + frame[0];
}

// Lets a child process fault on a thread of ours, and returns how it ended.
int FaultInChild(void (*host)(int), const std::function<void()>& fault, int flags = 0) {
  const pid_t child = fork();
  if (child == 0) {
    // Ends a child that hangs after a minute, so that waitpid returns.
    alarm(60);
    struct sigaction action = {};
    action.sa_handler = host;
    action.sa_flags = flags;
    // The host's handler must be in place before the patcher starts, since the patcher is to pass
    // faults on to the one it found.
    sigaction(SIGSEGV, &action, nullptr);
    StartFunctionPatcher();
    test::RunOnThread(fault);
    // Reached only if the fault did not end the process, and the status 0 then makes the test
    // fail.
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  return status;
}

std::string ReadReport(const std::string& radical) {
  const std::string path =
      GetModuleFolder() + "Logs/" + radical + LogDateText(UnsyncServerTimeMarker()) + ".log";
  return platform::FileExists(path) ? platform::ReadWholeFile(path) : "";
}

TEST(FunctionPatcher, WritesAReportBeforeTheHostHandlesTheFault) {
  const int status = FaultInChild(HandleAsHost, WriteToNowhere);
  ASSERT_TRUE(WIFEXITED(status));
  EXPECT_EQ(WEXITSTATUS(status), kHostHandled);

  std::istringstream report(ReadReport("LogExceptionReport_"));
  std::vector<std::string> lines;
  // The lines end in \r\n, and getline removes only the \n.
  for (std::string line; std::getline(report, line);) lines.push_back(line.substr(0, line.find('\r')));
  ASSERT_GT(lines.size(), 10u);
  EXPECT_EQ(lines[0], "ExceptionCode=C0000005");
  EXPECT_EQ(lines[1], "ExceptionFlags=0");
  EXPECT_THAT(lines[2], StartsWith("Address="));
  EXPECT_THAT(lines[3], MatchesRegex("Datetime=....[/]..[/].. ..:..:......"));
  // Skips the eight characters of "Address=", so both lines must show the same digits.
  EXPECT_EQ(lines[5], "Access violation writing location=" + lines[2].substr(8));
  // The child was a copy of this process: its addresses mean the same here.
  EXPECT_EQ(lines[6], Format("LibraryBase=%.16x", platform::OwnBase()));
  EXPECT_THAT(LocationText(std::stoull(lines[7], nullptr, 16), false), HasSubstr("WriteToNowhere"));
  EXPECT_EQ(std::ranges::count(lines, std::string(43, '#')), 1);
  EXPECT_THAT(lines.back(), StartsWith("EFlags="));
}

TEST(FunctionPatcher, LeavesAFaultThatNobodyHandlesItsUsualEnd) {
  const int status = FaultInChild(SIG_DFL, WriteToNowhere);
  EXPECT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(WTERMSIG(status), SIGSEGV);
  EXPECT_THAT(ReadReport("LogExceptionReport_"), HasSubstr("Access violation writing location="));
}

TEST(FunctionPatcher, EndsAProgramAtATrap) {
  // FaultInChild sets the host's handler for SIGSEGV alone, so the trap has its default action.
  const int status = FaultInChild(SIG_DFL, [] { asm volatile("int3"); });
  EXPECT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(WTERMSIG(status), SIGTRAP);
  EXPECT_THAT(ReadReport("LogExceptionReport_"), HasSubstr("Breakpoint at address="));
}

TEST(FunctionPatcher, CallsAHandlerForOneFaultOnce) {
  // The handler returns without mending anything, so the write is repeated and faults again.
  // SA_RESETHAND allows it one call, after which SIGSEGV must end the child. Calling it every time
  // would go on until the alarm, and the signal would be SIGALRM.
  const int status = FaultInChild([](int) {}, WriteToNowhere, static_cast<int>(SA_RESETHAND));
  EXPECT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(WTERMSIG(status), SIGSEGV);
}

TEST(FunctionPatcher, ReportsWhatIsLeftOfABrokenStack) {
  FaultInChild(HandleAsHost, [] { FaultOnABrokenStack(); });
  const std::string report = ReadReport("LogExceptionReport_");
  const size_t address = report.find("\r\nAddress=");
  ASSERT_NE(address, std::string::npos);
  // Skips the ten characters of "\r\nAddress=" and reads the 16 digits after them.
  EXPECT_THAT(LocationText(std::stoull(report.substr(address + 10, 16), nullptr, 16) + 1),
              HasSubstr("WriteToNowhere"));
}

TEST(FunctionPatcher, RemembersAStackOverflowForTheNextStart) {
  const std::string& key = RegistryPaths().strMainFormKey;
  FaultInChild(HandleAsHost, [] { Recurse(0); });
  EXPECT_THAT(ReadReport("LogExceptionReport_"), HasSubstr("Stack overflow at address="));
  EXPECT_THAT(ReadReport("LogStackOverflow_"), StartsWith("StackOverflow " KESTRO_VERSION));
  // The child leaves only its file. The setting appears when the patcher next starts, here in the
  // parent.
  EXPECT_FALSE(RegReadBoolDefault(key, "StackOverflow", false));
  StartFunctionPatcher();
  EXPECT_TRUE(RegReadBoolDefault(key, "StackOverflow", false));
  StopFunctionPatcher();
}

TEST(FunctionPatcher, CanBeSwitchedOff) {
  RegWriteBool(RegistryPaths().strPreferencesKey, "CrashReports", false);
  // The host's handler still gets the fault, but no report is written on the way.
  EXPECT_EQ(WEXITSTATUS(FaultInChild(HandleAsHost, WriteToNowhere)), kHostHandled);
  EXPECT_EQ(ReadReport("LogExceptionReport_"), "");
}

TEST(FunctionPatcher, PutsTheHostsHandlersBack) {
  struct sigaction before = {}, after = {};
  sigaction(SIGSEGV, nullptr, &before);
  StartFunctionPatcher();
  StopFunctionPatcher();
  sigaction(SIGSEGV, nullptr, &after);
  EXPECT_EQ(after.sa_handler, before.sa_handler);
}

}  // namespace
}  // namespace kestro
