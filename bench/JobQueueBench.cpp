/*
 * Measures handing work to a thread through its message loop, either as jobs in a
 * TMessageQueueHandler or as single posts with SafePostThreadMessage. Each iteration starts a new
 * consumer and ends with its join, so the time runs until the consumer is through. With jobs the
 * consumer counts down and leaves at zero; with posts it runs until it is told to quit.
 */
#include <benchmark/benchmark.h>

#include <thread>
#include <vector>

#include "BenchHome.h"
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
    // Queue and consumer need each other: the thread's function uses the queue, and the queue
    // needs the thread's id. So the thread object is made first, then the queue, and the start
    // comes last. Declared before the thread, the queue also outlives it.
    std::unique_ptr<TMessageQueueHandler<TJob>> queue;
    // Touched by the consumer alone once it runs, so it needs no lock. It starts at 2,000,000.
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
      // The end of this scope joins the producers, so all jobs are handed over before the wait for
      // the consumer.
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

// One thread hands over jobs in batches, as it decodes them, and the consumer takes everything that waits.
void JobsInBatches(benchmark::State& state) {
  constexpr int64_t kJobs = 4'000'000;
  const int64_t batchSize = state.range(0);
  for (auto _ : state) {
    std::unique_ptr<TMessageQueueHandler<TJob>> queue;
    platform::Thread consumer("Consumer", [&] {
      int64_t left = kJobs;
      std::vector<TJob> jobs;
      platform::Message message;
      while (left > 0 && platform::ReadMessage(message)) {
        queue->TakeAll(jobs);
        for (const TJob& job : jobs) benchmark::DoNotOptimize(job);
        left -= static_cast<int64_t>(jobs.size());
      }
    });
    queue = std::make_unique<TMessageQueueHandler<TJob>>(consumer.Id(), 3000);
    consumer.Start();
    std::vector<TJob> batch;
    for (int64_t job = 0; job < kJobs; ++job) {
      batch.push_back({.nAsset = job});
      // The number of jobs has to be a multiple of the batch size, as nothing sends a remainder:
      // with 160, jobs 0 to 159 make the first of 25,000 batches. With a remainder the consumer
      // would wait for jobs that do not come.
      if ((job + 1) % batchSize == 0) queue->Send(std::move(batch));
    }
    consumer.Join();
  }
  state.SetItemsProcessed(state.iterations() * kJobs);
}
BENCHMARK(JobsInBatches)->ArgName("batch")->Arg(1)->Arg(160)->UseRealTime()->Unit(benchmark::kMillisecond);

// What posts to a thread that reads cost while another one is stuck.
void SafePostsBesideAStuckThread(benchmark::State& state) {
  constexpr int64_t kMessages = 100'000;
  UseTemporaryHome();
  platform::Thread stuck("Stuck", [] {});  // never started
  // Builds up a backlog before the measurement, so that the first iteration meets a stuck thread
  // as well.
  for (int64_t value = 0; value < kMessages; ++value) SafePostThreadMessage(stuck.Id(), 3000, value);
  for (auto _ : state) {
    platform::Thread consumer("Consumer", platform::RunMessageLoop);
    consumer.SetQueueLimit(0);
    consumer.Start();
    for (int64_t value = 0; value < kMessages; ++value) {
      SafePostThreadMessage(stuck.Id(), 3000, value);
      SafePostThreadMessage(consumer.Id(), 3000, value);
    }
    consumer.Quit();
    consumer.Join();
  }
  StopMessageUtilsU();
  // Counts the posts to the consumer; those to the stuck thread are the burden under test.
  state.SetItemsProcessed(state.iterations() * kMessages);
}
BENCHMARK(SafePostsBesideAStuckThread)->UseRealTime()->Unit(benchmark::kMillisecond);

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
    // The producers are joined by now, so no post comes after the quit.
    consumer.Quit();
    consumer.Join();
  }
  state.SetItemsProcessed(state.iterations() * kProducers * kMessages);
}
BENCHMARK(SafePostsFromEightProducers)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
