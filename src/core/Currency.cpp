#include "core/Currency.h"

#include <cmath>
#include <limits>

namespace kestro {

Currency Currency::FromDouble(double amount) {
  const double raw = std::nearbyint(amount * 10'000);
  // Out of range, and for what is no number, a conversion would be undefined.
  constexpr double limit = 9'223'372'036'854'775'808.0;
  if (!(raw > -limit)) return {std::numeric_limits<int64_t>::min()};
  if (raw >= limit) return {std::numeric_limits<int64_t>::max()};
  return {static_cast<int64_t>(raw)};
}

}  // namespace kestro
