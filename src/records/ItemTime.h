#pragma once

#include <cmath>
#include <compare>
#include <cstdint>
#include <type_traits>

#include "core/GlobalTimeUtilsU.h"

namespace kestro {

// A date-time that is compared by whole milliseconds, as the times of series items and of map keys are.
// Otherwise a plain TDateTime.
struct TItemTime {
  TDateTime value = 0;

  constexpr TItemTime(TDateTime time = 0) : value(time) {}  // NOLINT(google-explicit-constructor)
  constexpr operator TDateTime() const { return value; }    // NOLINT(google-explicit-constructor)

  int64_t WholeMilliseconds() const { return std::llrint(value * 86'400'000); }
  std::strong_ordering operator<=>(const TItemTime& other) const {
    return WholeMilliseconds() <=> other.WholeMilliseconds();
  }
  bool operator==(const TItemTime& other) const { return (*this <=> other) == 0; }

  // Numbers, too, are compared as times.
  template <class Number>
  requires std::is_arithmetic_v<Number> std::strong_ordering operator<=>(Number other) const {
    return *this <=> TItemTime(other);
  }
  template <class Number>
  requires std::is_arithmetic_v<Number>
  bool operator==(Number other) const { return *this == TItemTime(other); }
};

}  // namespace kestro
