/*
 * Checks the threads with their message queues, windows, timers and tasks, mostly by letting real
 * threads post to each other. Posting works before a thread is started, and several tests use this
 * to fill a queue in a known order before anyone reads it. Others run inside RunOnThread, where
 * WaitFor serves the queue of the same thread, so plain variables are enough there. Results
 * gathered by another thread are either atomic or read only after Join.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <vector>

#include "platform/Thread.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

using namespace std::chrono_literals;
using test::RunOnThread;
using test::WaitFor;

Message Numbered(uint32_t id, int64_t value = 0) {
  Message message;
  message.id = id;
  message.wParam = value;
  return message;
}

TEST(Thread, TwoWindowsPostToEachOther) {
  constexpr int64_t kRounds = 20'000;
  std::atomic<WindowId> ping{0}, pong{0};
  std::atomic<int64_t> last{0};
  // Builds the body of one thread. The window is made inside it so that it belongs to that thread,
  // and its id is published for the other side.
  const auto play = [&](std::atomic<WindowId>& own, std::atomic<WindowId>& other) {
    return [&] {
      Window window([&](Message& message) {
        last = message.wParam;
        // Each side answers with the next number until kRounds arrives. Starting with 1 at ping,
        // odd numbers go to ping and even ones to pong, so 20,000 ends at pong.
        if (message.wParam < kRounds) PostToWindow(other, Numbered(1, message.wParam + 1));
      });
      own = window.Id();
      RunMessageLoop();
    };
  };
  Thread first("First", play(ping, pong)), second("Second", play(pong, ping));
  first.Start();
  second.Start();
  // An id stays 0 until its window exists, and posting earlier would break the chain.
  ASSERT_TRUE(WaitFor([&] { return ping && pong; }));
  EXPECT_EQ(WindowThread(ping), first.Id());
  ASSERT_EQ(PostToWindow(ping, Numbered(1, 1)), PostResult::Posted);
  EXPECT_TRUE(WaitFor([&] { return last == kRounds; }));
}

TEST(Thread, FullQueueAnswersFullAndLosesNothing) {
  std::vector<int64_t> read;
  Thread thread("Reader", [&] {
    Message message;
    while (ReadMessage(message)) read.push_back(message.wParam);
  });
  // Nobody reads before Start, so exactly three messages fit and the fourth is refused every time.
  thread.SetQueueLimit(3);
  for (int64_t value = 0; value < 3; ++value) {
    ASSERT_EQ(PostToThread(thread.Id(), Numbered(1, value)), PostResult::Posted);
  }
  Message refused = Numbered(1, 3);
  refused.payload = MakePayload(std::make_unique<int>(7));
  EXPECT_EQ(PostToThread(thread.Id(), std::move(refused)), PostResult::Full);
  EXPECT_EQ(*refused.Take<int>(), 7) << "a refused message stays with the caller";

  thread.Quit();  // never refused, and what came before is still read
  thread.Start();
  thread.Join();
  EXPECT_EQ(read, (std::vector<int64_t>{0, 1, 2}));
  EXPECT_EQ(PostToThread(thread.Id(), Numbered(1)), PostResult::Gone);
}

TEST(Thread, FreesPayloadsThatNobodyTakes) {
  // Each payload holds a copy of this pointer, so a count of 1 at the end shows that all of them
  // were freed.
  const auto tracked = std::make_shared<int>(0);
  const auto post = [&](ThreadId thread) {
    Message message = Numbered(1);
    message.payload = MakePayload(std::make_unique<std::shared_ptr<int>>(tracked));
    ASSERT_EQ(PostToThread(thread, std::move(message)), PostResult::Posted);
  };
  {
    // Covers three ways to leave a payload untaken: the thread never starts, it ends without
    // reading, or its loop reads the message and nobody takes what is in it.
    Thread neverStarted("Idle", [] {});
    post(neverStarted.Id());
    Thread unread("Unread", [] {});
    post(unread.Id());
    unread.Start();
    Thread ignoring("Ignoring", RunMessageLoop);
    post(ignoring.Id());
    ignoring.Start();
  }
  EXPECT_EQ(tracked.use_count(), 1);
}

TEST(Thread, TakesAPayloadOnlyAsWhatItIs) {
  Message message;
  message.payload = MakePayload(std::make_unique<std::string>("text"));
  // Asking for the wrong type gives null and leaves the payload in place; the right type takes it
  // out, so a second request finds nothing.
  EXPECT_EQ(message.Take<int>(), nullptr);
  EXPECT_EQ(*message.Take<std::string>(), "text");
  EXPECT_EQ(message.Take<std::string>(), nullptr);
}

TEST(Thread, TasksDelayedPostsAndTimersRunOnTheLoop) {
  RunOnThread([] {
    const ThreadId self = CurrentThreadId();
    std::vector<std::string> order;
    Window window([&](Message& message) { order.push_back("message " + std::to_string(message.wParam)); });
    // Posted first but due last, so the expected order shows that the delay counts and not the
    // order of the calls.
    PostToWindowDelayed(window.Id(), Numbered(1, 2), 20ms);
    PostToWindow(window.Id(), Numbered(1, 1));
    PostTask(self, [&] { order.push_back("task"); });
    ASSERT_TRUE(WaitFor([&] { return order.size() == 3; }));
    EXPECT_EQ(order, (std::vector<std::string>{"message 1", "task", "message 2"}));

    int ticks = 0;
    TimerId timer = 0;
    timer = StartTimer(1ms, [&] {
      // Stops the timer from its own tick. The id is set by then, because ticks run on this
      // thread, and only once WaitFor serves the loop.
      if (++ticks == 3) StopTimer(timer);
    });
    ASSERT_TRUE(WaitFor([&] { return ticks == 3; }));
    EXPECT_FALSE(WaitFor([&] { return ticks > 3; }, 0s));
  });
}

TEST(Thread, ATimerTicksAlthoughTheQueueIsNeverEmpty) {
  RunOnThread([] {
    int ticks = 0;
    // Each message posts the next one, so a loop that looked at timers only when idle would never
    // tick.
    Window window([&](Message& message) { PostToWindow(message.window, Numbered(1)); });
    PostToWindow(window.Id(), Numbered(1));
    const TimerId timer = StartTimer(1ms, [&] { ++ticks; });
    EXPECT_TRUE(WaitFor([&] { return ticks >= 3; }));
    StopTimer(timer);
  });
}

TEST(Thread, WhatCanWaitComesBehindAllElseButComes) {
  RunOnThread([] {
    const ThreadId self = CurrentThreadId();
    const auto post = [&](uint32_t id, bool canWait) {
      Message message = Numbered(id);
      message.canWait = canWait;
      ASSERT_EQ(PostToThread(self, std::move(message)), PostResult::Posted);
    };
    // These are posted first, yet 1 and 2 must overtake them; within each group the order of
    // posting holds.
    for (const uint32_t id : {3u, 4u}) post(id, true);
    for (const uint32_t id : {1u, 2u}) post(id, false);
    Message message;
    for (const uint32_t id : {1u, 2u, 3u, 4u}) {
      ASSERT_TRUE(PeekMessage(message));
      EXPECT_EQ(message.id, id);
    }
    post(2, true);
    do {  // there is always something else
      // Puts in one ordinary message per message read, so there is always one to prefer. The loop
      // ends only when the waiting 2 gets its turn all the same.
      post(1, false);
      ASSERT_TRUE(ReadMessage(message));
    } while (message.id == 1);
  });
}

TEST(Thread, StoppingATimerFromAnotherThreadWaitsForTheTick) {
  Thread thread("Ticks", RunMessageLoop);
  thread.Start();
  for (int round = 0; round < 50; ++round) {
    auto owned = std::make_unique<std::atomic<int>>(0);
    const TimerId timer = StartTimer(thread.Id(), 0ms, [counter = owned.get()] { ++*counter; });
    ASSERT_TRUE(WaitFor([&] { return *owned > 0; }));
    // Must not return while a tick is running, since the counter that the tick uses is freed right
    // after.
    StopTimer(timer);
    owned.reset();  // a tick that still ran would touch freed memory
  }
}

TEST(Thread, HostThreadsPostButTheirWindowsLiveOnTheHomeThread) {
  EXPECT_FALSE(HasMessageQueue());
  Thread home("Home", RunMessageLoop);
  home.Start();
  SetHomeThread(home.Id());
  std::atomic<ThreadId> handledBy{0};
  // Made on the test's own thread, which has no queue, so the home thread has to run the handler.
  Window window([&](Message&) { handledBy = CurrentThreadId(); });
  ASSERT_EQ(PostToWindow(window.Id(), Numbered(1)), PostResult::Posted);
  EXPECT_TRUE(WaitFor([&] { return handledBy == home.Id(); }));
  SetHomeThread(0);
}

TEST(Thread, NoThreadEverGetsTheIdOfAHostThread) {
  const ThreadId host = CurrentThreadId();
  // Makes 65,536 threads one after the other without starting them; each is gone before the next,
  // so ids may come round again but must skip the host's.
  for (int made = 0; made < 0x10000; ++made) ASSERT_NE(Thread("Short", [] {}).Id(), host);
}

TEST(Thread, ManyProducersKeepTheirOrder) {
  constexpr int kProducers = 8;
  constexpr int64_t kMessages = 5'000;
  // Starts at -1 so that the first value, 0, passes the check for last + 1. Only the consumer
  // touches it until Join.
  std::vector<int64_t> last(kProducers, -1);
  Thread consumer("Consumer", [&] {
    Message message;
    while (ReadMessage(message)) {
      EXPECT_EQ(message.wParam, last[static_cast<size_t>(message.id)] + 1);
      last[static_cast<size_t>(message.id)] = message.wParam;
    }
  });
  // A limit of 0 must refuse none of the 40,000 posts. Their results are not checked, but a lost
  // message would break its producer's sequence.
  consumer.SetQueueLimit(0);
  consumer.Start();
  std::vector<std::unique_ptr<Thread>> producers;
  for (uint32_t producer = 0; producer < kProducers; ++producer) {
    producers.push_back(std::make_unique<Thread>("Producer", [&, producer] {
      for (int64_t value = 0; value < kMessages; ++value)
        PostToThread(consumer.Id(), Numbered(producer, value));
    }));
    producers.back()->Start();
  }
  // All producers must be done before Quit, as only what was posted ahead of it is sure to be
  // read.
  for (auto& producer : producers) producer->Join();
  consumer.Quit();
  consumer.Join();
  EXPECT_EQ(last, std::vector<int64_t>(kProducers, kMessages - 1));
}

TEST(Thread, WhatEscapesIsReportedAndTheLoopGoesOn) {
  // Static so that the handler can use it without capturing anything.
  static std::atomic<int> reports{0};
  SetUncaughtHandler([](std::string_view, std::exception_ptr) { ++reports; });
  RunOnThread(
      [] {
        bool reached = false;
        PostTask(CurrentThreadId(), [] { throw 1; });
        PostTask(CurrentThreadId(), [&] { reached = true; });
        EXPECT_TRUE(WaitFor([&] { return reached; }));
        // Only the task's exception has escaped so far. The throw below leaves the thread's own
        // function and brings the reports to two.
        EXPECT_EQ(UncaughtCount(), 1u);
        throw 2;
      },
      true);
  SetUncaughtHandler(nullptr);
  EXPECT_EQ(reports, 2);
}

TEST(Thread, TheServiceThreadStartsAgainAfterItWasStopped) {
  for (int round = 0; round < 3; ++round) {
    std::atomic<bool> done{false};
    ASSERT_TRUE(PostTask(ServiceThread(), [&] { done = true; }));
    // Also keeps done alive until the task has written to it.
    EXPECT_TRUE(WaitFor([&] { return done.load(); }));
    StopServiceThread();
  }
}

}  // namespace
}  // namespace kestro::platform
