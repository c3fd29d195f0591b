#include "support/Support.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <thread>

#include "platform/Thread.h"
#include "startup/ModuleStart.h"

namespace kestro::test {
namespace {

std::string& Home() {
  static std::string folder;
  return folder;
}

}  // namespace

const std::string& HomeFolder() { return Home(); }

std::string SourceFolder() { return KESTRO_TEST_SOURCES; }

void RunOnThread(const std::function<void()>& function) {
  platform::Thread thread("Test", function);
  thread.Start();
  thread.Join();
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

  testing::InitGoogleTest(&argc, argv);
  kestro::StartModules();
  const int result = RUN_ALL_TESTS();
  kestro::StopModules();
  std::error_code ignored;
  std::filesystem::remove_all(pattern, ignored);
  return result;
}
