#pragma once

#include <chrono>

#include "platform/Clock.h"

namespace kestro::platform {

// Runs on while the machine sleeps: for what is measured over hours. Its moments don't compile where those of
// another clock belong.
struct BootClock {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<BootClock>;
  static constexpr bool is_steady = true;
  static time_point now() { return time_point(duration(BootNanoseconds())); }
};
using BootTime = BootClock::time_point;
inline constexpr BootTime kNever{};

// The same in days, for what is kept as a date: only the difference of two says something.
inline double BootDays() {
  return std::chrono::duration<double, std::chrono::days::period>(BootClock::now().time_since_epoch())
      .count();
}

}  // namespace kestro::platform
