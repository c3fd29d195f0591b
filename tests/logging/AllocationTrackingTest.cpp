/*
 * Checks that using or releasing a tracked object after its release is reported, with the stacks
 * of its creation and release, and that the stack of another thread can be put into words. The
 * tracking tests run their steps through Violations, which makes a new thread the files thread and
 * then collects the reports waiting in that thread's queue. The stack test shares g_Lingers with
 * the thread it watches and clears it to let that thread end.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/AllocationTrackingU.h"
#include "platform/Thread.h"
#include "support/Support.h"

namespace kestro {
namespace {

using testing::HasSubstr;

// Out of line, so that constructor and destructor each have a frame to be found at the top of the
// recorded stacks.
struct TWatched {
  __attribute__((noinline)) TWatched() {
    AllocationTrackingPush(this);
    asm volatile("");  // not a last call, which would leave no frame
  }
  __attribute__((noinline)) ~TWatched() {
    AllocationTrackingPop(this);
    asm volatile("");
  }
};

// What the files thread gets while the function runs.
std::vector<TAllocationViolationRec> Violations(const std::function<void()>& function) {
  std::vector<TAllocationViolationRec> violations;
  test::RunOnThread([&] {
    g_nFilesThreadID = platform::CurrentThreadId();
    function();
    platform::Message message;
    // Takes what function has already caused to be posted, and ends when nothing is waiting.
    while (platform::PeekMessage(message)) {
      if (message.id == WM_MEMORY_DEBUG_INFO) violations.push_back(*message.Take<TAllocationViolationRec>());
    }
    g_nFilesThreadID = 0;
  });
  return violations;
}

TEST(AllocationTracking, ReportsTheUseOfAReleasedObject) {
  alignas(TWatched) char memory[sizeof(TWatched)];
  const auto violations = Violations([&] {
    EXPECT_TRUE(AllocationTrackingCheckIsValid(memory));
    auto* const object = new (memory) TWatched;
    EXPECT_TRUE(AllocationTrackingCheckIsValid(memory));
    // Ends the object but leaves its storage in place, so the same address can be checked and
    // built on again.
    object->~TWatched();
    EXPECT_FALSE(AllocationTrackingCheckIsValid(memory));
    EXPECT_FALSE(AllocationTrackingCheckIsValid(memory));  // too soon for another report
    new (memory) TWatched;
    EXPECT_TRUE(AllocationTrackingCheckIsValid(memory));
  });
  ASSERT_EQ(violations.size(), 1u);
  EXPECT_EQ(violations[0].pObject, memory);
  EXPECT_FALSE(violations[0].bFreedTwice);
  EXPECT_GT(violations[0].aiInfo.dtDateFree, 0);
  EXPECT_THAT(LocationText(violations[0].aiInfo.arCreateStack[0]), HasSubstr("TWatched::TWatched"));
  EXPECT_THAT(LocationText(violations[0].aiInfo.arFreeStack[0]), HasSubstr("TWatched::~TWatched"));
}

TEST(AllocationTracking, ReportsASecondRelease) {
  int object = 0;
  const auto violations = Violations([&] {
    AllocationTrackingPush(&object);
    AllocationTrackingPop(&object);
    AllocationTrackingPop(&object);
  });
  ASSERT_EQ(violations.size(), 1u);
  EXPECT_TRUE(violations[0].bFreedTwice);
  // The refused release counts too: one after the first Pop, two after the second.
  EXPECT_EQ(violations[0].aiInfo.nFreeCount, 2);
}

constinit std::atomic<bool> g_Lingers = true;
void Linger() {
  while (g_Lingers) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

TEST(StackText, TellsWhatAnotherThreadIsDoing) {
  platform::Thread thread("Waits", Linger);
  thread.Start();
  // Asked repeatedly, since the thread may not have reached Linger at the first look.
  EXPECT_TRUE(
      test::WaitFor([&] { return LogStackFrame(thread.Id()).find("kestro::Linger") != std::string::npos; }));
  // Must come before Join, or Linger would never return.
  g_Lingers = false;
  thread.Join();
  EXPECT_EQ(LogStackFrame(thread.Id()), "LogStackFrame: Could not get full stack\r\n");
}

}  // namespace
}  // namespace kestro
