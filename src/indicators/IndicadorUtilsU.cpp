#include "indicators/IndicadorUtilsU.h"

#include <numeric>
#include <span>

namespace kestro {

void CalcMovingAverage(std::vector<double>& list, int32_t n, QuorvAverageType kind) {
  using enum QuorvAverageType;
  const auto period = static_cast<size_t>(n);
  if (n <= 1) return;
  if (list.size() < period) return list.clear();

  std::vector<double> averages;
  size_t empty = 0;  // places without a value in the window
  for (size_t i = 0; i + 1 < period; ++i) empty += list[i] == EmptyValueMarker;
  double sum = 0;
  bool isFirst = true;  // since the last place without a value
  for (size_t first = 0; first + period <= list.size(); ++first) {
    const std::span window(&list[first], period);
    const double newest = window.back(), before = averages.empty() ? 0 : averages.back();
    empty += newest == EmptyValueMarker;
    double average = EmptyValueMarker;
    if (empty == 0 && kind == kaWeighted) {
      double weight = 0;
      average = std::accumulate(window.begin(), window.end(), 0.0,
                                [&](double total, double value) { return total + value * ++weight; }) /
                (n * (n + 1.0) / 2);
    } else if (empty == 0 && isFirst) {
      sum = std::accumulate(window.begin(), window.end(), 0.0);
      average = sum / n;
    } else if (empty == 0) {
      switch (kind) {
        case kaArithmetic:
          sum += newest - list[first - 1];
          average = sum / n;
          break;
        case kaExponential:
          average = before + 2 / (n + 1.0) * (newest - before);
          break;
        case kaWelles:
        case kaADX:
          average = (before * (n - 1) + newest) / n;
          break;
        default:
          average = window.front();
      }
    }
    isFirst = empty > 0;
    empty -= window.front() == EmptyValueMarker;
    averages.push_back(average);
  }
  list = std::move(averages);
}

}  // namespace kestro
