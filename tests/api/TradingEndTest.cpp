// What a host has asked for when it ends its session.
#include <chrono>
#include <set>
#include <thread>

#include "api/TradingScene.h"
#include "routing/client/IKrellSession.h"
#include "standin/StandInProxy.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using test::TradingHost;
using test::WaitFor;

// Until the session waits for its last answers: no connection follows a line that is lost from then on.
void AwaitTheEnd() {
  EXPECT_TRUE(WaitFor([] { return g_bAwaitingLastAnswers.load(); }));
}

class TradingEnd : public test::TradingSession {
 protected:
  // Of orders that the server has taken
  std::vector<int64_t> BuyMany(int count) {
    Routing.Plan({.answer = OrderPlan::Accept});
    std::vector<int64_t> orders;
    for (int order = 0; order < count; ++order) orders.push_back(Buy(100, 20));
    EXPECT_TRUE(TradingHost::Heard(orders.back(), New));
    return orders;
  }
  static int32_t CancelAll() { return SendCancelAllOrders(u"ACC1", u"1000", u"order password"); }
  void ExpectAllCancelled(const std::vector<int64_t>& orders) {
    EXPECT_TRUE(Routing.OpenOrders().empty()) << Routing.OpenOrders().size();
    for (const int64_t id : orders) ASSERT_GT(TradingHost::Count(id, Cancelled), 0U) << id;
  }
};

// Though the server answers each as it comes, and may take its time.
TEST_F(TradingEnd, LetsAllCancellationsLeave) {
  Routing.Plan({.answer = OrderPlan::Accept});
  for (const int pause : {0, 2}) {
    SCOPED_TRACE(pause);
    int64_t last = 0;
    for (int order = 0; order < 300; ++order) last = Buy(100, 20);
    ASSERT_TRUE(TradingHost::Heard(last, New));
    Routing.Misbehave({.readingPause = std::chrono::milliseconds(pause)});
    ASSERT_EQ(CancelAll(), BX_OK);
    ASSERT_EQ(DLLFinalize(), BX_OK);
    EXPECT_TRUE(WaitFor([&] { return Routing.OpenOrders().empty(); })) << Routing.OpenOrders().size();
    Routing.Misbehave({});
    StartHost();
  }
}

// What that reads after its first answer to a line that is closed is lost.
TEST_F(TradingEnd, WaitsForAServerThatPauses) {
  const std::vector<int64_t> orders = BuyMany(50);
  Routing.Misbehave({.readingPause = std::chrono::hours(1)});
  ASSERT_EQ(CancelAll(), BX_OK);
  std::thread pause([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(1200));
    Routing.Misbehave({});
  });
  ASSERT_EQ(DLLFinalize(), BX_OK);
  pause.join();
  ExpectAllCancelled(orders);
}

// The last answer comes later than a session that goes on would wait for a request that got lost.
TEST_F(TradingEnd, WaitsForAServerThatReadsSlowly) {
  const std::vector<int64_t> orders = BuyMany(12);
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  ASSERT_GT(Buy(100, 20), 0);
  Routing.Misbehave({.readingPause = std::chrono::milliseconds(500)});
  ASSERT_EQ(CancelAll(), BX_OK);
  ASSERT_EQ(DLLFinalize(), BX_OK);
  ExpectAllCancelled(orders);
}

TEST_F(TradingEnd, HearsThatAllAreCancelledOverLongLines) {
  for (const int delay : {5, 50, 150}) {
    SCOPED_TRACE(delay);
    ASSERT_EQ(DLLFinalize(), BX_OK);
    const standin::ProxyServer line(Routing.Port(), std::chrono::milliseconds(delay));
    FindRoutingAt(line.Port());
    StartHost();
    const std::vector<int64_t> orders = BuyMany(300);
    ASSERT_EQ(CancelAll(), BX_OK);
    ASSERT_EQ(DLLFinalize(), BX_OK);
    ExpectAllCancelled(orders);
  }
}

// The first report after a request says only that it is on its way. It may take long, while others are
// decided.
TEST_F(TradingEnd, HearsWhatTheExchangeDecidesLater) {
  const std::vector<int64_t> orders = BuyMany(2);
  Routing.Plan({.answer = OrderPlan::Accept, .pending = std::chrono::milliseconds(3500)});
  Routing.PlanNext(
      {.answer = OrderPlan::Refuse, .text = "too late", .pending = std::chrono::milliseconds(1500)});
  ASSERT_EQ(CancelAll(), BX_OK);
  const int64_t last = Buy(100, 20);
  ASSERT_EQ(DLLFinalize(), BX_OK);
  EXPECT_EQ(TradingHost::Orders(orders.front()).back().status, Cancelled);
  EXPECT_EQ(TradingHost::Orders(orders.back()).back().status, New);
  EXPECT_EQ(TradingHost::Orders(orders.back()).back().text, "too late");
  EXPECT_EQ(TradingHost::Orders(last).back().status, New);
}

TEST_F(TradingEnd, HearsOfTheCancellationBehindChanges) {
  Routing.Plan({.answer = OrderPlan::Accept});
  const int64_t id = Buy(300, 20);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  for (size_t changes = 1; changes <= 2; ++changes) {
    Routing.PlanNext({.answer = OrderPlan::Accept, .pending = std::chrono::milliseconds(300)});
    const TConnectorChangeOrder change{0, kAccount, {0, id, nullptr}, u"order password", 21, 0, 300};
    ASSERT_EQ(SendChangeOrderV2(&change), BX_OK);
    ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 1 + changes; }));
    Routing.FillOpenOrders(1, 100);  // from then on it can be changed again, or cancelled
    ASSERT_TRUE(WaitFor([&] { return TradingHost::Count(id, PartlyFilled) >= changes; }));
  }
  Routing.Plan({.answer = OrderPlan::Accept, .pending = std::chrono::milliseconds(800)});
  ASSERT_EQ(CancelAll(), BX_OK);
  ASSERT_EQ(DLLFinalize(), BX_OK);
  EXPECT_EQ(TradingHost::Orders(id).back().status, Cancelled);
}

// Reports wait for a list that replaces all orders, and that doesn't come.
TEST_F(TradingEnd, HearsWhatWasHeldBack) {
  const std::vector<int64_t> orders = BuyMany(5);
  const auto lists = [&] { return Routing.ReceivedRequests(4).size(); };
  const size_t before = lists();
  Routing.Misbehave({.silentHistories = true, .wrongSums = 1});
  Routing.SendHistory();
  ASSERT_TRUE(WaitFor([&] { return lists() > before; }));
  ASSERT_EQ(CancelAll(), BX_OK);
  const auto start = std::chrono::steady_clock::now();
  ASSERT_EQ(DLLFinalize(), BX_OK);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
  ExpectAllCancelled(orders);
}

// One request got lost. Another session neither waits for that nor for orders that rest.
TEST_F(TradingEnd, IsNotHeldUpByWhatGotLostBefore) {
  BuyMany(5);
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  ASSERT_GT(Buy(100, 20), 0);
  ASSERT_EQ(DLLFinalize(), BX_OK);
  StartHost();
  BuyMany(5);
  const auto start = std::chrono::steady_clock::now();
  ASSERT_EQ(DLLFinalize(), BX_OK);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

// They can leave only once the server has named them.
TEST_F(TradingEnd, CancelsOrdersThatWereJustSent) {
  Routing.Plan({.answer = OrderPlan::Accept});
  Routing.Misbehave({.readingPause = std::chrono::milliseconds(50)});
  for (int order = 0; order < 5; ++order) ASSERT_GT(Buy(100, 20), 0);
  ASSERT_EQ(CancelAll(), BX_OK);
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
  ASSERT_EQ(CancelAll(), BX_OK);
  ASSERT_EQ(DLLFinalize(), BX_OK);
  ExpectAllCancelled({changed});
  EXPECT_EQ(TradingHost::Orders(unknown).back().text, CannotBeCancelled());
}

// That ends the waiting, too.
TEST_F(TradingEnd, HearsWhatCanNotBeCancelledOnALostLine) {
  Routing.Plan({.answer = OrderPlan::Ignore});
  const int64_t id = Buy(100, 20);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 1; }));
  ASSERT_EQ(CancelAll(), BX_OK);
  std::thread outage([&] {
    AwaitTheEnd();
    Routing.DropLine();
  });
  const auto start = std::chrono::steady_clock::now();
  ASSERT_EQ(DLLFinalize(), BX_OK);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
  outage.join();
  EXPECT_EQ(TradingHost::Orders(id).back().text, CannotBeCancelled());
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
  constexpr size_t kOrders = 3'000;  // within the 20 s for which a silent line lives
  ASSERT_EQ(DLLFinalize(), BX_OK);
  Routing.NarrowLines();
  StartHost();
  TRoteamentoAccount::ConfirmationTime = std::chrono::hours(1);  // those without an answer are not lost
  // What it sends to a closed line would end its reading.
  Routing.Plan({.answer = OrderPlan::Ignore});
  const standin::RoutingFaults silent{
      .silentClock = true, .silentHistories = true, .silentPositions = true, .silentSums = true};
  standin::RoutingFaults deaf = silent;
  deaf.readingPause = std::chrono::hours(1);
  s_Unsent.clear();
  for (const bool isLost : {false, true}) {
    SCOPED_TRACE(isLost);
    const size_t before = Routing.Requests().size(), unsent = s_Unsent.size();
    ASSERT_EQ(SetOrderCallback(NoteUnsent), BX_OK);
    Routing.Misbehave(deaf);
    for (size_t order = 0; order < kOrders; ++order) ASSERT_GT(Buy(100, 20), 0);
    std::thread outage([&] {
      if (!isLost) return;
      AwaitTheEnd();
      Routing.DropLine();
      Routing.Misbehave(silent);
    });
    ASSERT_EQ(DLLFinalize(), BX_OK);
    outage.join();
    EXPECT_GT(s_Unsent.size(), unsent);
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
