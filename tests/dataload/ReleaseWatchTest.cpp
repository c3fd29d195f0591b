#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>

#include "dataload/ReleaseWatch.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

struct TReleasable final : IAssetReleasable {
  bool ReleaseObjects() override {
    ++nAsked;
    return evRelease ? evRelease() : true;
  }
  std::function<bool()> evRelease;
  int nAsked = 0;
};

TEST(ReleaseWatch, AsksTheNewestFirstUntilNobodyIsLeft) {
  RunOnThread([] {
    TReleaseWatch watch("Test", "Test", 20);
    std::vector<TReleasable> all(150);
    all[120].evRelease = [] { return false; };
    all[110].evRelease = []() -> bool { throw std::runtime_error("no"); };
    all[149].evRelease = [&] {
      watch.Remove(&all[148]);  // it may be gone now
      return true;
    };
    for (TReleasable& each : all) watch.Add(&each, {"PETR4", 'B', 0});
    watch.Add(&all[60], {"PETR4", 'B', 0});
    watch.OnReleaseTimer();
    EXPECT_EQ(all[49].nAsked, 0);
    EXPECT_EQ(all[50].nAsked, 1);
    EXPECT_EQ(all[148].nAsked, 0);
    EXPECT_TRUE(WaitFor([&] { return all[120].nAsked == 3; })) << "the timer goes on";
    for (const size_t index : {0, 49, 50, 60, 110, 149}) EXPECT_EQ(all[index].nAsked, 1) << index;
    all[120].evRelease = {};
    EXPECT_TRUE(WaitFor([&] { return all[120].nAsked == 4; }));

    watch.Add(&all[0], {"PETR4", 'B', 0});
    EXPECT_TRUE(WaitFor([&] { return all[0].nAsked == 2; })) << "it begins anew";
    EXPECT_EQ(all[120].nAsked, 4);
  });
}

TEST(ReleaseWatch, AsksAllAtOnceWhereTimeIsTheLimit) {
  RunOnThread([] {
    TReleaseWatch watch("Test", "Test", 60'000, {.bByTime = true});
    std::vector<TReleasable> all(150);
    for (TReleasable& each : all) watch.Add(&each, {"PETR4", 'B', 0});
    watch.OnReleaseTimer();
    EXPECT_EQ(all[0].nAsked, 1);
  });
}

}  // namespace
}  // namespace kestro::test
