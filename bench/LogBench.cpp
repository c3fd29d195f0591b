/*
 * Measures three kinds of log entries from the call to the file. Each benchmark passes its own
 * call to LogFromFourThreads, which opens the logs, lets four threads repeat the call and closes
 * the logs again. Opening and closing lie inside the timed loop, so the writer's share counts as
 * well.
 */
#include <benchmark/benchmark.h>

#include <thread>
#include <vector>

#include "BenchHome.h"
#include "logging/LogStartU.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"

namespace {

using namespace kestro;

constexpr int kThreads = 4;
constexpr int64_t kLines = 50'000;  // of each thread; all of them fit into the writer's queue

// Four threads log, and the writer puts everything into its file.
template <class Function>
void LogFromFourThreads(benchmark::State& state, Function&& log) {
  UseTemporaryHome();
  for (auto _ : state) {
    InitializeLogs();
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&] {
        // The threads call the same function object at once, so it must not change any state of
        // its own.
        for (int64_t line = 0; line < kLines; ++line) log(line);
      });
    }
    // Joins the threads, so that no line comes after the logs are closed.
    threads.clear();
    FinalizeLogs();
  }
  state.SetItemsProcessed(state.iterations() * kThreads * kLines);
}

void DesktopLines(benchmark::State& state) {
  LogFromFourThreads(state, [](int64_t) { LogCalc("TCalcDaemon.HandleRequest | Asset=PETR4:B | Serie=1"); });
}
BENCHMARK(DesktopLines)->UseRealTime()->Unit(benchmark::kMillisecond);

void PerformanceLines(benchmark::State& state) {
  LogFromFourThreads(state, [](int64_t line) {
    LogPerformance("TCalcDaemon.HandleRequest | Asset=PETR4:B", 1'000 * line, PerformanceLogType::pltCalc,
                   false, -1);
  });
}
BENCHMARK(PerformanceLines)->UseRealTime()->Unit(benchmark::kMillisecond);

void StructuredEntries(benchmark::State& state) {
  LogFromFourThreads(state, [](int64_t line) {
    LogStructured(TFmtBlock("TKrellDecoder.Decode | Order=%d Account=%s Price=%.2n", line, "12345-6", 28.5),
                  {6});
  });
}
BENCHMARK(StructuredEntries)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
