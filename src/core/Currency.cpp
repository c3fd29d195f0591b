#include "core/Currency.h"

#include "core/MathUtilsU.h"

namespace kestro {

Currency Currency::FromDouble(double amount) { return {Round(amount * 10'000)}; }

}  // namespace kestro
