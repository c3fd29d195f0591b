#include <gtest/gtest.h>

#include <barrier>
#include <set>
#include <thread>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"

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
  SetReplayClock({.dtReplaySignal = 0, .dtReplaySignalRcvd = 1, .bIsPlaying = true, .dSpeed = 5});
  EXPECT_EQ(GetSynchronizedNow(true), 0);
  SetReplayClock({.dtReplaySignal = 45'000, .dtReplaySignalRcvd = 1, .bIsPlaying = false, .dSpeed = 5});
  EXPECT_EQ(GetSynchronizedNow(true), 45'000);
  SetReplayClock({.dtReplaySignal = 45'000,
                  .dtReplaySignalRcvd = AddSecondsTo(Now(), -30),
                  .bIsPlaying = true,
                  .dSpeed = 2});
  EXPECT_NEAR(GetSynchronizedNow(true), 45'000 + 60 * kSecond, 2 * kSecond);
}

TEST(RuntimeInformation, KnowsTheServerOfEachConnection) {
  SetLumeranClientText(2, "B;F");
  SetLumeranServer(2, "10.0.0.1");
  const std::vector<TServerConnection> connections = GetLumeranConnections();
  ASSERT_EQ(connections.size(), 3u);
  EXPECT_EQ(connections[2].strServerAddress, "10.0.0.1");
  EXPECT_EQ(connections[2].strClientText, "B;F");
  EXPECT_GT(connections[2].dtConnectedSince, 0);
  SetLumeranServer(2, "");
  EXPECT_EQ(GetLumeranConnections()[2].dtConnectedSince, 0);
  EXPECT_EQ(GetLumeranConnections()[2].strClientText, "B;F");
}

TEST(RuntimeInformation, NeverGivesASequenceNumberTwice) {
  constexpr int kEach = 100'000;
  std::vector<int64_t> first, second;
  std::barrier start(2);
  const auto draw = [&](std::vector<int64_t>& numbers) {
    numbers.reserve(kEach);
    start.arrive_and_wait();
    for (int i = 0; i < kEach; ++i) numbers.push_back(NextSequenceNumber());
  };
  std::thread other(draw, std::ref(first));
  draw(second);
  other.join();
  std::set<int64_t> all(first.begin(), first.end());
  all.insert(second.begin(), second.end());
  EXPECT_EQ(all.size(), 2u * kEach);
}

}  // namespace
}  // namespace kestro
