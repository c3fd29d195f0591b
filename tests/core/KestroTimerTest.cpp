/*
 * Checks when a timer is armed, on which thread its event runs, what happens when it is destroyed
 * during a tick, and how slow or failing ticks are logged. Intervals are a millisecond or so, and
 * the tests wait for a condition instead of sleeping a fixed time. Counters are plain integers
 * where timer and test share a thread, and atomic where ticks come from elsewhere. The last test
 * feeds the statistics with made-up times, so its figures are exact.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <latch>
#include <memory>
#include <stdexcept>
#include <thread>

#include "core/ComponentStatisticWriterU.h"
#include "core/ComponentsLog.h"
#include "core/KestroTimerU.h"
#include "support/Support.h"

namespace kestro {
namespace {

using namespace std::chrono_literals;
using platform::CurrentThreadId;
using platform::Thread;
using test::ComponentsLog;
using test::RunOnThread;
using test::WaitFor;

TEST(KestroTimer, IsArmedWhileItIsEnabledWithAnEventAndAnInterval) {
  RunOnThread([] {
    TKestroTimer timer("Test.m_Timer");
    // An interval and the enabled state are not enough; without an event nothing is scheduled.
    EXPECT_FALSE(timer.IsScheduled());
    int ticks = 0;
    timer.SetOnTimer([&] { ++ticks; });
    EXPECT_TRUE(timer.IsScheduled());
    // An interval of 0 disarms the timer but leaves it enabled, so setting 1 is enough to arm it
    // again.
    timer.SetInterval(0);
    EXPECT_FALSE(timer.IsScheduled());
    timer.SetInterval(1);
    EXPECT_TRUE(WaitFor([&] { return ticks >= 3; }));
    timer.SetEnabled(false);
    EXPECT_FALSE(timer.IsScheduled());
  });
}

TEST(KestroTimer, TicksOnTheThreadThatLastTouchedIt) {
  Thread first("First", platform::RunMessageLoop), second("Second", platform::RunMessageLoop);
  first.Start();
  second.Start();
  std::atomic<platform::ThreadId> tickedOn = 0;
  // Created disabled, so the creating thread does not get a tick. It is declared after the threads
  // and the atomic, and is therefore destroyed before them.
  TKestroTimer timer(
      "Test.m_Timer", 1, [&] { tickedOn = CurrentThreadId(); }, false);
  platform::PostTask(first.Id(), [&] { timer.SetEnabled(true); });
  EXPECT_TRUE(WaitFor([&] { return tickedOn == first.Id(); }));
  // Setting a value that is already set still moves the timer to the calling thread.
  platform::PostTask(second.Id(), [&] { timer.SetEnabled(true); });  // the same value
  EXPECT_TRUE(WaitFor([&] { return tickedOn == second.Id(); }));

  // Naming a thread fixes the timer there: enabling it later from the second thread no longer
  // moves it.
  timer.SetThread(first.Id());
  EXPECT_TRUE(WaitFor([&] { return tickedOn == first.Id(); }));
  timer.SetEnabled(false);
  tickedOn = 0;
  platform::PostTask(second.Id(), [&] { timer.SetEnabled(true); });
  EXPECT_TRUE(WaitFor([&] { return tickedOn != 0; }));
  EXPECT_EQ(tickedOn, first.Id());
}

TEST(KestroTimer, ARestartPutsOffTheTick) {
  RunOnThread([] {
    int ticks = 0, restarts = 0;
    TKestroTimer watched("Test.m_Watched", 50, [&] { ++ticks; });
    TKestroTimer traffic("Test.m_Traffic", 1, [&] {
      ++restarts;
      watched.Restart();
    });
    // A hundred restarts at 1 ms or more take about twice the 50 ms interval, so the watched timer
    // would have ticked by now if a restart did not begin its wait anew.
    EXPECT_TRUE(WaitFor([&] { return restarts >= 100; }));
    EXPECT_EQ(ticks, 0);
    traffic.SetEnabled(false);
    EXPECT_TRUE(WaitFor([&] { return ticks >= 1; }));
  });
}

TEST(KestroTimer, AnEventMayDestroyItsTimer) {
  RunOnThread([] {
    auto ended = std::make_shared<bool>(false);
    std::unique_ptr<TKestroTimer> timer;
    // The event holds its own reference to the flag. Writing to it after the reset is valid only
    // if the running event outlives the timer.
    timer = std::make_unique<TKestroTimer>("Test.m_Timer", 1, [&timer, ended] {
      timer.reset();
      *ended = true;  // what the event owns is still there
    });
    EXPECT_TRUE(WaitFor([&] { return *ended; }));
  });
}

TEST(KestroTimer, DestroyingWaitsForARunningTick) {
  Thread thread("Ticks", platform::RunMessageLoop);
  thread.Start();
  // The race between a tick and the destructor depends on timing, hence the repetition.
  for (int round = 0; round < 50; ++round) {
    std::latch started(1);
    auto owned = std::make_unique<int>(0);
    std::unique_ptr<TKestroTimer> timer;
    // Enabled but without an event, so not armed yet. The event is set on the other thread, which
    // makes the ticks run there.
    timer = std::make_unique<TKestroTimer>("Test.m_Timer", 1, TKestroTimer::TEvent(), true);
    platform::PostTask(thread.Id(), [&] {
      timer->SetOnTimer([&, data = owned.get()] {
        timer->SetEnabled(false);  // a one-shot timer: nothing is scheduled any more while the event goes on
        started.count_down();
        for (int step = 0; step < 1'000; ++step) ++*data;
      });
    });
    // From here on the tick is under way, and the reset below meets it in the middle of its loop.
    started.wait();
    timer.reset();
    // The plain int is written by the other thread. Reading it here is sound, and the sum is
    // complete, because the destructor waited for the event to return.
    EXPECT_EQ(*owned, 1'000);
  }
}

TEST(KestroTimer, ReportsFailuresAndSlowTicks) {
  RunOnThread([] {
    ComponentsLog log;
    int ticks = 0;
    // The first tick throws, the second takes 50 ms, and a third proves that neither stopped the
    // timer.
    TKestroTimer timer("Test.m_Timer", 1, [&] {
      if (++ticks == 1) throw std::runtime_error("no connection");
      if (ticks == 2) std::this_thread::sleep_for(50ms);
    });
    EXPECT_TRUE(WaitFor([&] { return ticks >= 3; }));
    timer.SetEnabled(false);
    EXPECT_EQ(log.Count("TKestroTimer.Invoke : OnTimer | " + timer.ToString() + " | Error=no connection"), 1);
    // At least one, since a busy machine may make other ticks slow as well.
    EXPECT_GE(log.Count("#Per#Components  TKestroTimer.Invoke : Delay | " + timer.ToString() + " Time="), 1);
  });
}

TEST(KestroTimerCenter, LogsTimersThatTakeANoticeableShare) {
  // Times are in nanoseconds, and the log shows them in microseconds: 10,000 ms appear as
  // 10.000.000.
  constexpr int64_t kMs = 1'000'000;
  // Static because the writer has no captures and could not reach a local variable otherwise.
  static std::string statistic;
  SetComponentStatisticWriter(
      [](TStatisticType type, std::string_view message, std::string_view value, std::string_view value2) {
        statistic = std::string(StatisticTypeName(type)).append("|").append(message).append("|");
        statistic.append(value).append("|").append(value2);
      });
  ComponentsLog log;
  TKestroTimerCenter center(0);
  center.LogAggregatePerfStatistics(10'000 * kMs);
  // 400 ms in a 10-second period are 4 percent, too little for a log entry.
  center.AddTick("Quiet", 400 * kMs);
  center.LogAggregatePerfStatistics(20'000 * kMs);
  EXPECT_TRUE(log.Take().empty());

  for (int tick = 0; tick < 4; ++tick) center.AddTick("Busy", 500 * kMs);
  center.AddTick("Quiet", 100 * kMs);
  // Each report starts a new period: Quiet counts with 100 ms, not 500. The total is 4 * 500 + 100
  // = 2,100 ms in 5 ticks, or 21 percent. Busy with 20 percent gets a line of its own, and Quiet
  // with 1 percent does not.
  center.LogAggregatePerfStatistics(30'000 * kMs);
  EXPECT_EQ(log.Take(), std::vector<std::string>{
                            "#Per#Components  TKestroTimerCenter.LogAggregatePerfStatistics: TreadId=" +
                            std::to_string(CurrentThreadId()) +
                            " Elapsed=10.000.000 Total=2.100.000 (5) Frac=21,00%"
                            "\r\nBusy: Total=2.000.000 (4) Avg=500.000 Frac=20,00%"});
  EXPECT_EQ(statistic, "KestroTimer|Busy|500.000|20");
  SetComponentStatisticWriter(nullptr);
}

}  // namespace
}  // namespace kestro
