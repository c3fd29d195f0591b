#pragma once

#include "core/KestroDateUtils.h"
#include "platform/Clock.h"

namespace kestro {

// The machine's local time as its clock had it at first: it goes on evenly, however that clock is set. For
// what runs on from a moment.
inline TDateTime SteadyNow() {
  const auto days = [] { return static_cast<double>(platform::MillisecondTicks()) / 86'400'000; };
  static const TDateTime start = Now() - days();
  return start + days();
}

}  // namespace kestro
