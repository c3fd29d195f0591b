#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <iterator>
#include <random>

namespace kestro::test {

// What tests at random have in common. KESTRO_SEED repeats a run as far as threads allow it.
class TRandom final {
 public:
  explicit TRandom(uint64_t seed) : m_Engine(seed) {}
  int Below(size_t limit) { return static_cast<int>(m_Engine() % limit); }
  bool OneIn(size_t count) { return Below(count) == 0; }
  template <class List>
  const auto& From(const List& list) {
    return list[static_cast<size_t>(Below(std::size(list)))];
  }

 private:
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

}  // namespace kestro::test
