/*
 * Measures bare posts to a thread: eight producers post 250,000 messages each, two million in an
 * iteration, and one consumer reads them until ReadMessage returns false after the quit.
 */
#include <benchmark/benchmark.h>

#include <atomic>
#include <thread>
#include <vector>

#include "platform/Thread.h"

namespace {

using namespace kestro::platform;

// Eight threads post to one loop that reads everything.
void PostingFromEightProducers(benchmark::State& state) {
  constexpr int kProducers = 8;
  constexpr int64_t kMessages = 250'000;
  for (auto _ : state) {
    Thread consumer("Consumer", [] {
      Message message;
      while (ReadMessage(message)) benchmark::DoNotOptimize(message.wParam);
    });
    consumer.SetQueueLimit(0);
    consumer.Start();
    std::vector<std::jthread> producers;
    for (int producer = 0; producer < kProducers; ++producer) {
      // The id is copied, so the producers do not touch the consumer object.
      producers.emplace_back([id = consumer.Id()] {
        for (int64_t value = 0; value < kMessages; ++value) {
          Message message;
          message.wParam = value;
          PostToThread(id, std::move(message));
        }
      });
    }
    // Joins the producers, so that the quit comes behind the last post.
    producers.clear();
    consumer.Quit();
    consumer.Join();
  }
  state.SetItemsProcessed(state.iterations() * kProducers * kMessages);
}
BENCHMARK(PostingFromEightProducers)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
