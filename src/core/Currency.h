#pragma once

#include <compare>
#include <cstdint>

namespace kestro {

// An amount of money: a whole number of ten-thousandths, exactly as it is stored and sent.
struct Currency {
  int64_t raw = 0;

  constexpr auto operator<=>(const Currency&) const = default;
  constexpr double ToDouble() const { return static_cast<double>(raw) / 10'000; }
  static Currency FromDouble(double amount);  // halves to even
};

}  // namespace kestro
