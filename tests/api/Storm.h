#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

namespace kestro::test {

// What tests at random have in common. KESTRO_SEED repeats a run as far as threads allow it.
class TRandom final {
 public:
  explicit TRandom(uint64_t seed) : m_Engine(seed) {}
  int Below(size_t limit) {
    const std::lock_guard lock(m_Mutex);  // callbacks come on two threads while a session ends
    return static_cast<int>(m_Engine() % limit);
  }
  bool OneIn(size_t count) { return Below(count) == 0; }
  template <class List>
  const auto& From(const List& list) {
    return list[static_cast<size_t>(Below(std::size(list)))];
  }
  void SleepBelow(size_t microseconds) {
    std::this_thread::sleep_for(std::chrono::microseconds(Below(microseconds)));
  }

 private:
  std::mutex m_Mutex;
  std::mt19937_64 m_Engine;
};

inline int64_t Setting(const char* name, int64_t otherwise) {
  const char* const text = std::getenv(name);
  return text ? std::atoll(text) : otherwise;
}

inline uint64_t Seed() {
  static const int64_t s_nSeed = Setting("KESTRO_SEED", std::random_device()());
  return static_cast<uint64_t>(s_nSeed);
}

// Three hosts act on threads of their own while the exchange trades for so many rounds. Then it is over.
template <class Act, class Trade>
void RunStorm(int64_t rounds, std::atomic<bool>& isOver, Act&& act, Trade&& trade) {
  std::vector<std::thread> hosts;
  for (uint64_t host = 0; host < 3; ++host) {
    hosts.emplace_back([&, host] {
      TRandom random(Seed() + 2 + host);
      while (!isOver) act(random);
    });
  }
  for (int64_t left = Setting("KESTRO_ROUNDS", rounds); left > 0; --left) trade();
  isOver = true;
  for (std::thread& host : hosts) host.join();
}

}  // namespace kestro::test
