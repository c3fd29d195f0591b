#include <benchmark/benchmark.h>

#include <thread>
#include <vector>

#include "core/MessageUtilsU.h"

namespace {

using namespace kestro;

struct TJob {
  int64_t nAsset = 0;
  double dPrice = 0;
  int64_t nQuantity = 0;
};

// Eight threads hand jobs to one consumer, which takes up to 1,000 for each notification.
void JobsFromEightProducers(benchmark::State& state) {
  constexpr int kProducers = 8;
  constexpr int64_t kJobs = 250'000;
  for (auto _ : state) {
    std::unique_ptr<TMessageQueueHandler<TJob>> queue;
    int64_t left = kProducers * kJobs;
    platform::Thread consumer("Consumer", [&] {
      platform::Message message;
      while (left > 0 && platform::ReadMessage(message)) {
        queue->Drain(1'000, 0, "", [&](const TJob& job) {
          benchmark::DoNotOptimize(job);
          --left;
        });
      }
    });
    queue = std::make_unique<TMessageQueueHandler<TJob>>(consumer.Id(), 3000);
    consumer.Start();
    {
      std::vector<std::jthread> producers;
      for (int producer = 0; producer < kProducers; ++producer) {
        producers.emplace_back([&] {
          for (int64_t job = 0; job < kJobs; ++job) queue->Send({.nAsset = job});
        });
      }
    }
    consumer.Join();
  }
  state.SetItemsProcessed(state.iterations() * kProducers * kJobs);
}
BENCHMARK(JobsFromEightProducers)->UseRealTime()->Unit(benchmark::kMillisecond);

// Eight threads post to one consumer through the safe road.
void SafePostsFromEightProducers(benchmark::State& state) {
  constexpr int kProducers = 8;
  constexpr int64_t kMessages = 250'000;
  for (auto _ : state) {
    platform::Thread consumer("Consumer", platform::RunMessageLoop);
    consumer.SetQueueLimit(0);
    consumer.Start();
    {
      std::vector<std::jthread> producers;
      for (int producer = 0; producer < kProducers; ++producer) {
        producers.emplace_back([&] {
          for (int64_t value = 0; value < kMessages; ++value)
            SafePostThreadMessage(consumer.Id(), 3000, value);
        });
      }
    }
    consumer.Quit();
    consumer.Join();
  }
  state.SetItemsProcessed(state.iterations() * kProducers * kMessages);
}
BENCHMARK(SafePostsFromEightProducers)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
