#pragma once

#include <cmath>
#include <cstdint>

#include "core/GlobalTimeUtilsU.h"

namespace kestro {

// A date-time that equals another when both agree to the millisecond, as the times of series items and of map
// keys do. Otherwise a plain TDateTime.
struct TItemTime {
  TDateTime value = 0;

  constexpr TItemTime(TDateTime time = 0) : value(time) {}  // NOLINT(google-explicit-constructor)
  constexpr operator TDateTime() const { return value; }    // NOLINT(google-explicit-constructor)

  int64_t WholeMilliseconds() const { return std::llrint(value * 86'400'000); }
  bool operator==(const TItemTime& other) const { return WholeMilliseconds() == other.WholeMilliseconds(); }
};

}  // namespace kestro
