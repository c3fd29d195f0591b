#include <gtest/gtest.h>

#include <random>

#include "InfoSession.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"

namespace kestro {
namespace {

using test::RunOnThread;

// Whatever a frame holds, only that frame is lost. (Run with the address sanitizer, this also finds reads
// past its end.)
TEST(InfoDecoders, SurviveFramesOfRandomContent) {
  RunOnThread([] {
    bool answered = false;
    const platform::Window receiver([&](platform::Message& message) {
      answered |= message.id == WM_PROFILE_HAS_FILES_RESULT && message.wParam == 99;
    });
    g_NewsManager = g_FilesManagerHandle = receiver.Id();
    test::TInfoSession session(
        nullptr, [&](TInfoClient& client) { client.Request(WM_PROFILE_REFRESH_STATE, receiver.Id()); });
    std::mt19937 random(7);
    const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    for (const uint8_t id : {5, 6, 7, 8, 9, 10, 11, 18, 19, 20, 21, 22, 24, 25, 26, 27, 29, 31, 43, 46}) {
      for (int round = 0; round < 500; ++round) {
        TFrameWriter frame(id);
        // Small numbers make counts and flags that lead on.
        for (uint32_t size = below(80); size > 0; --size) {
          frame.Byte(static_cast<uint8_t>(below(4) == 0 ? below(256) : below(3)));
        }
        session.Line().Send(frame.Finish());
      }
    }
    session.Line().Send(TFrameWriter(19).Byte(4).Byte(99).Finish());
    EXPECT_TRUE(test::WaitFor([&] { return answered; }));
    EXPECT_FALSE(session.Line().Ended());
    g_NewsManager = g_FilesManagerHandle = 0;
  });
}

}  // namespace
}  // namespace kestro
