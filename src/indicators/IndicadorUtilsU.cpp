/*
 * Computes moving averages in one pass, each stored at the place where its window begins.
 * CalcMovingAverage is a full run of UpdateMovingAverage, which restarts at the first window that
 * holds a change and carries on from the average before it.
 */
#include "indicators/IndicadorUtilsU.h"

#include <algorithm>
#include <numeric>

namespace kestro {
namespace {

// The newest value weighs most: 1, 2, 3 give (1 + 4 + 9) / 6, about 2.33.
double WeightedMean(std::span<const double> window) {
  double weight = 0, sum = 0;
  for (const double value : window) sum += value * ++weight;
  return sum / (weight * (weight + 1) / 2);
}

}  // namespace

void CalcMovingAverage(std::vector<double>& list, int32_t n, QuorvAverageType kind) {
  std::vector<double> averages;
  UpdateMovingAverage(list, n, kind, 0, averages);
  list = std::move(averages);
}

void UpdateMovingAverage(std::span<const double> values, int32_t n, QuorvAverageType kind,
                         size_t firstChanged, std::vector<double>& averages) {
  using enum QuorvAverageType;
  const auto period = static_cast<size_t>(std::max(n, 1));
  const auto size = static_cast<double>(period);
  const size_t count = values.size() < period ? 0 : values.size() - period + 1;
  // With a change at 10 and a period of 3 the first window is 8; the inner minimum keeps the
  // unsigned difference from going below 0.
  size_t first = std::min({firstChanged - std::min(firstChanged, period - 1), averages.size(), count});
  averages.resize(count);
  size_t emptyEnd = 0;  // behind the last place without a value
  for (size_t i = first; first < count && i + 1 < first + period; ++i) {
    if (values[i] == EmptyValueMarker) emptyEnd = i + 1;
  }
  for (; first < count; ++first) {
    const std::span window = values.subspan(first, period);
    const double newest = window.back(), before = first == 0 ? EmptyValueMarker : averages[first - 1];
    // With a period of 3 an empty value at 5 empties the windows at 3, 4 and 5; the next average
    // is a fresh mean.
    if (newest == EmptyValueMarker) emptyEnd = first + period;
    double& average = averages[first];
    if (emptyEnd > first) {
      average = EmptyValueMarker;
    } else if (period == 1) {
      average = newest;
    } else if (kind == kaWeighted) {
      average = WeightedMean(window);
    } else if (before == EmptyValueMarker) {
      average = std::accumulate(window.begin(), window.end(), 0.0) / size;
    } else if (kind == kaArithmetic) {
      // Adds the new value and drops the one that left: after 1, 2, 3 with mean 2, a 4 gives 2 +
      // (4 - 1) / 3 = 3.
      average = before + (newest - values[first - 1]) / size;
    } else if (kind == kaExponential) {
      average = before + 2 / (size + 1) * (newest - before);
    } else if (kind == kaWelles || kind == kaADX) {
      average = (before * (size - 1) + newest) / size;
    } else {
      average = window.front();
    }
  }
}

}  // namespace kestro
