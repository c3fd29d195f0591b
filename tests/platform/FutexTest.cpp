#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <string>
#include <thread>
#include <utility>

#include "platform/Futex.h"

namespace kestro::platform {
namespace {

// One that waits for its number, and sleeps already.
class TSleeper {
 public:
  TSleeper(const std::atomic<uint32_t>& word, uint32_t value)
      : m_Thread([this, &word, value] {
          m_Id = gettid();
          WaitFor(word, value);
        }) {
    while (State() != 'S') std::this_thread::yield();
  }
  void Join() { m_Thread.join(); }

 private:
  char State() const {
    const pid_t id = m_Id;
    std::ifstream file("/proc/self/task/" + std::to_string(id) + "/stat");
    std::string text;
    std::getline(file, text);
    const size_t name = text.rfind(") ");
    return id != 0 && name != text.npos ? text[name + 2] : '?';
  }

  std::atomic<pid_t> m_Id{0};
  std::thread m_Thread;
};

// A futex can't tell these two apart. Were only one woken, it would be whoever fell asleep first, and the
// other would sleep for ever.
TEST(Futex, WakesWhoIsNextThoughOneFarBehindSleepsLonger) {
  constexpr uint32_t kStart = 0xFFFF'FFFF;  // numbers go round
  std::atomic<uint32_t> word{kStart};
  TSleeper behind(word, kStart + 33), next(word, kStart + 1);
  for (const auto& [value, sleeper] : {std::pair{kStart + 1, &next}, {kStart + 33, &behind}}) {
    word = value;
    Wake(word, value);
    sleeper->Join();
  }
}

}  // namespace
}  // namespace kestro::platform
