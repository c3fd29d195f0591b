/*
 * Raises the same signal on two threads while the callback for the first is held up, and checks
 * that the second gets to the host's handler without sleeping on the way.
 */
#include <gtest/gtest.h>
#include <sched.h>
#include <signal.h>
#include <sys/resource.h>

#include <atomic>
#include <thread>

#include "platform/Faults.h"

namespace kestro::platform {
namespace {

constinit std::atomic<bool> g_bIsTelling = false;
constinit std::atomic<bool> g_bHostWasCalled = false;

void HandleAsHost(int) { g_bHostWasCalled = true; }

void TellSlowly(const Fault&) {
  g_bIsTelling = true;
  while (!g_bHostWasCalled) sched_yield();
}

// How often the calling thread has gone to sleep.
long CountSleeps() {
  rusage usage = {};
  getrusage(RUSAGE_THREAD, &usage);
  return usage.ru_nvcsw;
}

// As virtual machines stop their threads.
TEST(Faults, OfTwoThreadsReachTheHostWithoutWaiting) {
  // Installed before WatchFaults, so that the host's handler is already there when the watching
  // begins.
  signal(SIGTRAP, &HandleAsHost);
  WatchFaults(&TellSlowly);
  std::thread first([] { raise(SIGTRAP); });
  while (!g_bIsTelling) sched_yield();
  // Taken once TellSlowly runs, which returns only after HandleAsHost was called.
  const long before = CountSleeps();
  raise(SIGTRAP);
  EXPECT_LT(CountSleeps() - before, 10);
  first.join();
  StopWatchingFaults();
}

}  // namespace
}  // namespace kestro::platform
