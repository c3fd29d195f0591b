/*
 * Checks how code addresses are captured and turned into function, module and offset, for the
 * running thread, for another thread and for the exception in hand. The small functions at the top
 * exist to be found by name on a stack, so they must keep frames of their own.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>
#include <string_view>

#include "platform/Files.h"
#include "platform/Stack.h"
#include "platform/Thread.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

// Not inlined, so that frames[0] lies in this function and not in the test that calls it. At most
// 8 frames are kept.
__attribute__((noinline)) std::vector<CodeAddress> CaptureHere() {
  std::vector<CodeAddress> frames(8);
  frames.resize(CaptureStack(frames));
  return frames;
}

__attribute__((noinline)) void ThrowHere() { throw std::runtime_error("test"); }

__attribute__((noinline)) void WaitHere() {
  Message message;
  while (ReadMessage(message)) {
  }
  asm volatile("");  // keeps this function on the stack
}

bool Names(const std::vector<CodeAddress>& frames, std::string_view function) {
  return std::ranges::any_of(frames,
                             [&](CodeAddress frame) { return LocateCode(frame).function == function; });
}

TEST(Stack, NamesTheCallersFunctionAndItsPlace) {
  const std::vector<CodeAddress> frames = CaptureHere();
  ASSERT_FALSE(frames.empty());
  const CodeLocation location = LocateCode(frames[0]);
  EXPECT_EQ(location.function, "kestro::platform::CaptureHere");
  EXPECT_EQ(location.module, HostExecutable());
  // A captured frame is a return address, which may already belong to the next line or function.
  // One byte less lies within the call itself.
  EXPECT_EQ(location.offset, frames[0] - 1 - OwnBase());
  EXPECT_EQ(LocateCode(frames[0], true, false).function, "");
  EXPECT_TRUE(IsOwnCode(frames[0]));
  EXPECT_FALSE(IsOwnCode(reinterpret_cast<CodeAddress>(&std::abort)));
  EXPECT_TRUE(LocateCode(0).module.empty());
  // The start of a function is no return address, so false turns the step back off; one byte less
  // would fall outside the function.
  EXPECT_EQ(LocateCode(reinterpret_cast<CodeAddress>(&CaptureHere), false).function,
            "kestro::platform::CaptureHere");
}

TEST(Stack, RemembersWhereTheExceptionInHandWasThrown) {
  EXPECT_TRUE(LastThrow().frames.empty());
  try {
    ThrowHere();
  } catch (const std::exception&) {
    const ThrowRecord record = LastThrow();
    ASSERT_FALSE(record.frames.empty());
    EXPECT_EQ(LocateCode(record.frames[0]).function, "kestro::platform::ThrowHere");
    EXPECT_GT(record.unixMilliseconds, 0);
  }
  EXPECT_TRUE(LastThrow().frames.empty());
}

TEST(Stack, AsksAnotherThreadForItsStack) {
  Thread thread("Waits", WaitHere);
  EXPECT_TRUE(StackOfThread(thread.Id()).empty());
  thread.Start();
  // Asks repeatedly, since the thread must be able to go on waiting after each answer.
  for (int turn = 0; turn < 3; ++turn) {
    // The thread may still be on its way into the function.
    EXPECT_TRUE(
        test::WaitFor([&] { return Names(StackOfThread(thread.Id()), "kestro::platform::WaitHere"); }));
  }
  thread.Quit();
  thread.Join();
  EXPECT_TRUE(StackOfThread(thread.Id()).empty());
}

TEST(Stack, ListsTheLoadedModules) {
  const std::vector<LoadedModule> modules = GetLoadedModules();
  const auto address = reinterpret_cast<CodeAddress>(&CaptureHere);
  const auto own = std::ranges::find_if(modules, [&](const LoadedModule& module) {
    return module.base <= address && address < module.base + module.size;
  });
  ASSERT_NE(own, modules.end());
  EXPECT_TRUE(own->path.ends_with("/test_platform")) << own->path;
  EXPECT_GT(own->entry, own->base);
}

}  // namespace
}  // namespace kestro::platform
