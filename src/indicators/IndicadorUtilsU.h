#pragma once

#include <cstdint>
#include <vector>

#include "indicators/IndicatorDataTypesU.h"

namespace kestro {

// Replaces the values by their averages over n of them: the first belongs to the first n values. None are
// left when there are fewer. A place without a value leaves all averages over it empty.
void CalcMovingAverage(std::vector<double>& list, int32_t n, QuorvAverageType kind);

}  // namespace kestro
