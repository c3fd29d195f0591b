#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "indicators/IndicatorDataTypesU.h"

namespace kestro {

// Replaces the values by their averages over n of them: the first belongs to the first n values. None are
// left when there are fewer. A place without a value leaves all averages over it empty.
void CalcMovingAverage(std::vector<double>& list, int32_t n, QuorvAverageType kind);

// The same for values that change: only the averages over that one and later ones are computed again. They
// come out as if all had been.
void UpdateMovingAverage(std::span<const double> values, int32_t n, QuorvAverageType kind,
                         size_t firstChanged, std::vector<double>& averages);

}  // namespace kestro
