/*
 * Tests g_RoutingLock under contention and in handing over: 40 threads take it twice each time,
 * and a holder lets a waiting thread in. The program's own sched_yield counts its calls in
 * g_nYields, which the first test expects to stay 0.
 */
#include <gtest/gtest.h>
#include <sched.h>

#include <atomic>
#include <thread>
#include <vector>

#include "routing/orders/RoutingLock.h"

static std::atomic<int> g_nYields{0};

// In place of the system's, for all of this program.
int sched_yield() noexcept {
  ++g_nYields;
  return 0;
}

namespace kestro {
namespace {

TEST(RoutingLock, KeepsThreadsApartAndLetsOneEnterTwice) {
  // Not atomic: two threads inside at once could lose an addition and miss 80'000.
  int64_t count = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 40; ++i) {  // more than a futex can tell apart
    threads.emplace_back([&] {
      for (int n = 0; n < 2'000; ++n) {
        TRoutingGuard outer(g_RoutingLock);
        TRoutingGuard inner(g_RoutingLock);
        ++count;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(count, 80'000);
  EXPECT_EQ(g_nYields, 0) << "on a busy machine each lasts for milliseconds";
  EXPECT_FALSE(g_RoutingLock.IsHeldHere());
}

TEST(RoutingLock, LetsAWaitingThreadInBetweenTwoReports) {
  std::atomic<bool> wasIn = false;
  g_RoutingLock.lock();
  std::thread host([&] {
    TRoutingGuard guard(g_RoutingLock);
    wasIn = true;
  });
  while (!wasIn) g_RoutingLock.LetOthersIn();
  // LetOthersIn must come back with the lock taken again.
  EXPECT_TRUE(g_RoutingLock.IsHeldHere());
  g_RoutingLock.unlock();
  host.join();
}

}  // namespace
}  // namespace kestro
