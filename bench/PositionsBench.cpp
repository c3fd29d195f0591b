// How long a host waits for what it holds, when it has traded quickly and positions come much later.
#include <benchmark/benchmark.h>

#include <cstdint>

#include "routing/positions/FillsAheadU.h"

namespace kestro {
namespace {

// So often bought and sold within a minute. Then a position comes that no report explains, and a call asks.
void PositionAfterRoundTrips(benchmark::State& state) {
  constexpr int64_t kMinute = 60'000'000'000;
  const int64_t fills = 2 * state.range(0);
  TFillsAhead ahead;
  ahead.PositionTold({}, 0);
  for (int64_t fill = 0; fill < fills; ++fill) {
    const int64_t clock = kMinute * (fill + 1) / fills;
    ahead.Add({.nQtd = fill % 2 == 0 ? 100 : -100, .nClockAfter = clock - 1}, clock);
  }
  for (auto _ : state) {
    TFillsAhead each = ahead;
    each.PositionTold({.nQtd = 100}, kMinute + 1);
    benchmark::DoNotOptimize(each.Range(kMinute + 2));
  }
}
BENCHMARK(PositionAfterRoundTrips)->ArgName("trips")->Arg(2'000)->Arg(20'000)->Unit(benchmark::kMillisecond);

// All day somebody trades dozens of times a second, and each position comes a moment later.
void PositionsInQuickTrading(benchmark::State& state) {
  constexpr int64_t kMs = 1'000'000, kPause = 30 * kMs;
  constexpr int kFills = 10'000, kLate = 20;
  const auto quantity = [](int fill) { return fill % 2 == 0 ? 100 : -100; };
  for (auto _ : state) {
    TFillsAhead ahead;
    int64_t clock = 100'000 * kMs;
    for (int fill = 0; fill < kFills; ++fill, clock += kPause) {
      ahead.Add({.nQtd = quantity(fill), .nClockAfter = clock - kMs}, clock);
      if (fill >= kLate) ahead.PositionTold({.nQtd = quantity(fill - kLate)}, clock);
      benchmark::DoNotOptimize(ahead.Range(clock));
    }
  }
}
BENCHMARK(PositionsInQuickTrading)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kestro
