#include "support/Support.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <thread>

#include "core/KestroDateUtils.h"
#include "platform/Thread.h"
#include "standin/StandInMarketData.h"
#include "startup/ModuleStart.h"

namespace kestro::test {
namespace {

std::string& Home() {
  static std::string folder;
  return folder;
}

// Removes the folder when this process has ended. Death tests and runs that are killed never come to the end
// of main(), so another process waits for that.
void RemoveAtEnd(const std::string& folder) {
  int life[2];  // nothing is written; the writing end closes with this process
  if (pipe2(life, O_CLOEXEC) != 0) return;
  const pid_t child = fork();
  if (child > 0) waitpid(child, nullptr, 0);
  if (child != 0) return;
  if (daemon(0, 0) != 0) _exit(1);
  dup2(life[0], STDIN_FILENO);
  close_range(STDERR_FILENO + 1, ~0u, 0);
  char nothing;
  while (read(STDIN_FILENO, &nothing, 1) < 0 && errno == EINTR) {
  }
  std::error_code ignored;
  std::filesystem::remove_all(folder, ignored);
  _exit(0);
}

// Many tests read today's date more than once: none begins when it is about to change, here or at the
// stand-in servers.
class TMidnightWaiter final : public testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo&) override {
    constexpr standin::Moment kDay = 86'400'000, kHalfMinute = 30'000;
    while (!SameWholeDay(Now(), AddSecondsTo(Now(), 30)) || standin::Now() % kDay >= kDay - kHalfMinute)
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
};

// Several tests in one process don't find each other's files. Settings and logs stay open.
class TFileCleaner final : public testing::EmptyTestEventListener {
  void OnTestEnd(const testing::TestInfo&) override {
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(Home(), ignored)) {
      if (entry.is_directory() && entry.path().filename() != "Logs")
        std::filesystem::remove_all(entry.path(), ignored);
    }
  }
};

}  // namespace

static void AddListeners() {
  testing::TestEventListeners& listeners = testing::UnitTest::GetInstance()->listeners();
  listeners.Append(new TMidnightWaiter);
  listeners.Append(new TFileCleaner);
}

const std::string& HomeFolder() { return Home(); }

std::string SourceFolder() { return KESTRO_TEST_SOURCES; }

void RunOnThread(const std::function<void()>& function, bool mayThrow) {
  bool isDone = false;
  platform::Thread thread("Test", [&] {
    function();
    isDone = true;
  });
  thread.Start();
  thread.Join();
  EXPECT_TRUE(isDone || mayThrow) << "an exception has ended it";
}

bool WaitFor(const std::function<bool()>& condition, std::chrono::seconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  while (!condition()) {
    if (std::chrono::steady_clock::now() >= end) return false;
    platform::Message message;
    if (!platform::HasMessageQueue()) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    } else if (platform::ReadMessage(message, std::chrono::milliseconds(1))) {
      platform::DispatchMessage(message);
    }
  }
  return true;
}

size_t CountThreads() {
  return static_cast<size_t>(std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}

}  // namespace kestro::test

int main(int argc, char** argv) {
  std::string pattern = (std::filesystem::temp_directory_path() / "kestro-test-XXXXXX").string();
  if (!mkdtemp(pattern.data())) return 1;
  kestro::test::Home() = pattern;
  setenv("KESTRO_HOME", pattern.c_str(), 1);
  kestro::test::RemoveAtEnd(pattern);

  testing::InitGoogleTest(&argc, argv);
  kestro::test::AddListeners();
  kestro::StartModules();
  const int result = RUN_ALL_TESTS();
  kestro::StopModules();
  return result;
}
