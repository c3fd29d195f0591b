#pragma once

#include <chrono>

namespace kestro::platform {

// Runs on while the machine sleeps: for what is measured over hours. Its moments don't compile where those of
// another clock belong.
struct BootClock {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<BootClock>;
  static constexpr bool is_steady = true;
  static time_point now();
};
using BootTime = BootClock::time_point;
inline constexpr BootTime kNever{};

}  // namespace kestro::platform
