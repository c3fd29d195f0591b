// What a host has asked for when it ends its session.
#include <chrono>
#include <set>
#include <thread>

#include "api/TradingScene.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using test::TradingHost;
using test::WaitFor;

class TradingEnd : public test::TradingSession {};

// Though the server answers each as it comes, and may take its time.
TEST_F(TradingEnd, LetsAllCancellationsLeave) {
  Routing.Plan({.answer = OrderPlan::Accept});
  for (const int pause : {0, 2}) {
    SCOPED_TRACE(pause);
    int64_t last = 0;
    for (int order = 0; order < 300; ++order) last = Buy(100, 20);
    ASSERT_TRUE(TradingHost::Heard(last, New));
    Routing.Misbehave({.readingPause = std::chrono::milliseconds(pause)});
    ASSERT_EQ(SendCancelAllOrders(u"ACC1", u"1000", u"order password"), BX_OK);
    ASSERT_EQ(DLLFinalize(), BX_OK);
    EXPECT_TRUE(WaitFor([&] { return Routing.OpenOrders().empty(); })) << Routing.OpenOrders().size();
    Routing.Misbehave({});
    StartHost();
  }
}

// They can leave only once the server has named them.
TEST_F(TradingEnd, CancelsOrdersThatWereJustSent) {
  Routing.Plan({.answer = OrderPlan::Accept});
  Routing.Misbehave({.readingPause = std::chrono::milliseconds(50)});
  for (int order = 0; order < 5; ++order) ASSERT_GT(Buy(100, 20), 0);
  ASSERT_EQ(SendCancelAllOrders(u"ACC1", u"1000", u"order password"), BX_OK);
  ASSERT_EQ(DLLFinalize(), BX_OK);
  EXPECT_TRUE(WaitFor([&] { return Routing.Requests().size() == 10 && Routing.OpenOrders().empty(); }));
}

// The server has never answered the last request for the order, or not even the order itself.
TEST_F(TradingEnd, CancelsWithoutTheAnswersThatItWaitsFor) {
  Routing.Plan({.answer = OrderPlan::Accept});
  const int64_t changed = Buy(100, 20);
  ASSERT_TRUE(TradingHost::Heard(changed, New));
  Routing.Plan({.answer = OrderPlan::Ignore});
  const TConnectorChangeOrder change{0, kAccount, {0, changed, nullptr}, u"order password", 21, 0, 100};
  ASSERT_EQ(SendChangeOrderV2(&change), BX_OK);
  const int64_t unknown = Buy(100, 20);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 3; }));
  Routing.Plan({.answer = OrderPlan::Accept});
  const size_t told = TradingHost::Orders(unknown).size();
  ASSERT_EQ(SendCancelAllOrders(u"ACC1", u"1000", u"order password"), BX_OK);
  ASSERT_EQ(DLLFinalize(), BX_OK);
  EXPECT_TRUE(WaitFor([&] { return Routing.OpenOrders().empty(); }));
  EXPECT_GT(TradingHost::Orders(unknown).size(), told) << "nobody can cancel it";
}

class TradingAtADeafServer : public test::TradingSession {
 protected:
  static void KCALL NoteUnsent(TConnectorOrderIdentifier id) {
    if (test::ReadOrder(id.LocalOrderID).status == NotCreated) s_Unsent.insert(id.LocalOrderID);
  }
  static inline std::set<int64_t> s_Unsent;
};

// More than the way to it holds. The end doesn't wait for it for ever, nor for a line that is lost meanwhile.
TEST_F(TradingAtADeafServer, TellsWhichOrdersHaveNotLeft) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "so many orders take them longer than a silent line lives";
#endif
  constexpr size_t kOrders = 25'000;
  // What it sends to a closed line would end its reading.
  Routing.Plan({.answer = OrderPlan::Ignore});
  const standin::RoutingFaults silent{
      .silentClock = true, .silentHistories = true, .silentPositions = true, .silentSums = true};
  standin::RoutingFaults deaf = silent;
  deaf.readingPause = std::chrono::hours(1);
  for (const bool isLost : {false, true}) {
    SCOPED_TRACE(isLost);
    s_Unsent.clear();
    const size_t before = Routing.Requests().size();
    ASSERT_EQ(SetOrderCallback(NoteUnsent), BX_OK);
    Routing.Misbehave(deaf);
    for (size_t order = 0; order < kOrders; ++order) ASSERT_GT(Buy(100, 20), 0);
    std::thread outage([&] {
      if (!isLost) return;
      std::this_thread::sleep_for(std::chrono::milliseconds(300));
      Routing.DropLine();
      Routing.Misbehave(silent);
    });
    ASSERT_EQ(DLLFinalize(), BX_OK);
    outage.join();
    EXPECT_FALSE(s_Unsent.empty());
    Routing.Misbehave(silent);
    EXPECT_TRUE(isLost ||
                WaitFor([&] { return Routing.Requests().size() == before + kOrders - s_Unsent.size(); }));
    for (const standin::OrderRequest& request : Routing.Requests())
      EXPECT_FALSE(s_Unsent.contains(request.localId));
    Routing.Misbehave({});
    StartHost();
  }
}

}  // namespace
}  // namespace kestro
