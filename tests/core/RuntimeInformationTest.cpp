/*
 * Checks the synchronized and replay clocks, the list of server connections and the sequence
 * counter. All of them are state of the whole process, so the clock tests first set the marker or
 * replay clock that they rely on. Clock times are in days, and the tolerances allow for the time
 * that passes between setting and reading.
 */
#include <gtest/gtest.h>

#include <barrier>
#include <thread>
#include <vector>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/SteadyNow.h"

namespace kestro {
namespace {

constexpr double kSecond = 1.0 / 86'400;

TEST(RuntimeInformation, ShowsLocalTimeUntilTheServerReports) {
  SetServerTimeMarker(UnsyncServerTimeMarker());
  EXPECT_NEAR(GetSynchronizedNow(), Now(), kSecond);
  SetServerTimeMarker(MakeServerTimeMarker(DateTimeToServerTime(45'000.5), CaptureTimeMarker()));
  EXPECT_NEAR(GetSynchronizedNow(), 45'000.5, kSecond);
}

TEST(RuntimeInformation, RunsTheReplayClockAtItsSpeed) {
  // Without a replay signal the clock stays at zero, even while playing.
  SetReplayClock({.dtReplaySignal = 0, .dtReplaySignalRcvd = 1, .bIsPlaying = true, .dSpeed = 5});
  EXPECT_EQ(GetSynchronizedNow(true), 0);
  // A paused replay stands at its signal, however long ago that arrived.
  SetReplayClock({.dtReplaySignal = 45'000, .dtReplaySignalRcvd = 1, .bIsPlaying = false, .dSpeed = 5});
  EXPECT_EQ(GetSynchronizedNow(true), 45'000);
  // Received 30 seconds ago at speed 2, the signal has moved on by 60 seconds.
  SetReplayClock({.dtReplaySignal = 45'000,
                  .dtReplaySignalRcvd = AddSecondsTo(SteadyNow(), -30),
                  .bIsPlaying = true,
                  .dSpeed = 2});
  EXPECT_NEAR(GetSynchronizedNow(true), 45'000 + 60 * kSecond, 2 * kSecond);
  // The new zone shifts local time by hours, but the replay must not jump, since its progress is
  // measured against SteadyNow.
  setenv("TZ", "XYZ-5", 1);  // the machine's clock is set
  TTimeZone::HasPendingChange();
  EXPECT_NEAR(GetSynchronizedNow(true), 45'000 + 60 * kSecond, 2 * kSecond);
  unsetenv("TZ");
  TTimeZone::HasPendingChange();
}

TEST(RuntimeInformation, KnowsTheServerOfEachConnection) {
  SetLumeranClientText(2, "B;F");
  SetLumeranServer(2, "10.0.0.1");
  const std::vector<TServerConnection> connections = GetLumeranConnections();
  ASSERT_EQ(connections.size(), 3u);
  EXPECT_EQ(connections[2].strServerAddress, "10.0.0.1");
  EXPECT_EQ(connections[2].strClientText, "B;F");
  EXPECT_GT(connections[2].ConnectedSince, platform::kNever);
  // An empty address ends the connection but keeps the client text.
  SetLumeranServer(2, "");
  EXPECT_EQ(GetLumeranConnections()[2].ConnectedSince, platform::kNever);
  EXPECT_EQ(GetLumeranConnections()[2].strClientText, "B;F");
}

TEST(RuntimeInformation, NeverGivesASequenceNumberTwice) {
  constexpr int64_t kThreads = 4, kEach = 2'000'000;
  const int64_t first = NextSequenceNumber();
  // The barrier releases the threads together, so that their calls overlap.
  std::barrier start(kThreads);
  {
    // Leaving this block joins the threads, so the last number is taken after all 8,000,000 calls.
    std::vector<std::jthread> threads;
    for (int64_t thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&] {
        start.arrive_and_wait();
        for (int64_t i = 0; i < kEach; ++i) NextSequenceNumber();
      });
    }
  }
  EXPECT_EQ(NextSequenceNumber(), first + kThreads * kEach + 1) << "a number given twice leaves fewer";
}

}  // namespace
}  // namespace kestro
