#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace kestro {

// The nearest whole number, halves to the even one. Numbers beyond the range give its end; what is no number
// gives the lowest, so that an order by this function holds for all values.
inline int64_t Round(double value) {
  if (value >= 0x1p63) return INT64_MAX;
  return value > -0x1p63 ? std::llrint(value) : INT64_MIN;
}
inline int64_t Trunc(double value) { return Round(std::trunc(value)); }
// Up for positive values, towards zero for negative ones.
inline int64_t CeilPositive(double value) { return Trunc(value) + (value > std::trunc(value)); }

// To that many decimals, halves to even.
inline double RoundToDecimals(double value, int decimals) {
  const double factor = std::pow(10, decimals), scaled = value * factor;
  return std::isfinite(scaled) ? std::nearbyint(scaled) / factor : value;
}

// Sums of values from the network. Past an end of the range they go on at the other one; a sum that saturates
// stays at the upper one.
constexpr int64_t AddWrapping(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) + static_cast<uint64_t>(b));
}
constexpr int64_t SubtractWrapping(int64_t a, int64_t b) {
  return static_cast<int64_t>(static_cast<uint64_t>(a) - static_cast<uint64_t>(b));
}
constexpr int64_t AddSaturating(int64_t sum, int64_t value) {
  return sum > 0 && value > INT64_MAX - sum ? INT64_MAX : AddWrapping(sum, value);
}

// -1, 0 or 1.
constexpr int CompareIntegers(int32_t a, int32_t b) { return (a > b) - (a < b); }
constexpr int CompareCardinals(uint32_t a, uint32_t b) { return (a > b) - (a < b); }
constexpr int CompareInt64s(int64_t a, int64_t b) { return (a > b) - (a < b); }
// The same; values that differ by no more than `epsilon` count as equal. No order to sort by.
inline int CompareFloatEps(double a, double b, double epsilon) {
  return std::fabs(a - b) > epsilon ? (a > b) - (a < b) : 0;
}
inline int CompareFloat(double a, double b) {
  return CompareFloatEps(a, b, std::max(std::min(std::fabs(a), std::fabs(b)) * 1e-12, 1e-12));
}
inline bool SameFloat(double a, double b, double epsilon) { return CompareFloatEps(a, b, epsilon) == 0; }

// From nothing to something is 100 percent.
inline double PercentChange(double from, double to) {
  if (from != 0) return (to - from) / std::fabs(from) * 100;
  return to > 0 ? 100 : to < 0 ? -100 : 0;
}

}  // namespace kestro
