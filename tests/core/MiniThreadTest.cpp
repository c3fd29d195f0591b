/*
 * Checks a worker that runs jobs on a thread of its own and calls back on its maker's thread. The
 * jobs are handed over before Start, and WaitFor then waits for the callbacks.
 */
#include <gtest/gtest.h>

#include <stdexcept>

#include "core/MiniThreadU.h"
#include "support/Support.h"

namespace kestro {
namespace {

TEST(MiniThread, CallsBackOnItsMakersThreadAfterEachJobThatWorked) {
  test::RunOnThread([] {
    const platform::ThreadId maker = platform::CurrentThreadId();
    int done = 0;
    float sum = 0;
    TMiniThread worker(
        [&] {
          EXPECT_EQ(platform::CurrentThreadId(), maker);
          ++done;
        },
        [&](float argument) {
          EXPECT_NE(platform::CurrentThreadId(), maker);
          if (argument < 0) throw std::runtime_error("failed");
          sum += argument;
        });
    // The job for -1 throws before it adds to sum and gets no callback, yet the job after it still
    // runs: done reaches 2 and sum 100 + 50 = 150.
    for (const int argument : {100, -1, 50}) worker.Execute(argument);
    worker.Start();
    EXPECT_TRUE(test::WaitFor([&] { return done == 2; }));
    EXPECT_EQ(sum, 150);
  });
}

}  // namespace
}  // namespace kestro
