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

}  // namespace
}  // namespace kestro
