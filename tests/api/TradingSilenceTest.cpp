// Requests that a server never answers, on a line that stands all the time.
#include "api/TradingScene.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using test::TradingHost;
using test::WaitFor;

constexpr char16_t kPassword[] = u"order password";

// TNoPatience is the first base, so it is constructed before the session and destroyed after it,
// and what it sets up holds for the session's whole life.
class TradingSilence : test::TNoPatience, public test::TradingSession {
 protected:
  TradingSilence() {
    // Plan holds for the requests that nothing else is planned for, while PlanNext replaces it for
    // a single one. So an order in these tests ends as New unless the line before it says
    // otherwise.
    Routing.Plan({.answer = OrderPlan::Accept});
    KnowPositions();
  }
  // Checked here so that it holds for each test. A second login would bring lists of its own, and
  // these could settle a lost request without the client having dealt with the silence.
  ~TradingSilence() override { EXPECT_EQ(Routing.Logins(), 1u) << "the line did not stand"; }

  // Gives the id of the closing order. The tests take a result above zero as sent and anything
  // else as a refusal.
  static int64_t Close() {
    const TConnectorZeroPosition zero{0, kAccount, kPetr, kPassword, 38, 0};
    return SendZeroPositionV2(&zero);
  }
  // The price differs from the 38.51 at which the orders are bought, so a change that took effect
  // by mistake would show when the order is read.
  static int32_t Change(int64_t id) {
    const TConnectorChangeOrder change{0, kAccount, {0, id, nullptr}, kPassword, 38.6, 0, 100};
    return SendChangeOrderV2(&change);
  }
  static int32_t Cancel(int64_t id) {
    const TConnectorCancelOrder cancel{0, kAccount, {0, id, nullptr}, kPassword};
    return SendCancelOrderV2(&cancel);
  }
  // The next request vanishes, or only its reports do.
  template <class Ask>
  auto AskInVain(bool isTaken, const Ask& ask) {
    // Counted before asking, since the request may arrive before ask() has returned. The wait
    // below is for growth beyond this count.
    const size_t before = Routing.Requests().size();
    Routing.PlanNext({.answer = OrderPlan::Ignore});
    const auto result = ask();
    EXPECT_TRUE(WaitFor([&] { return Routing.Requests().size() > before; }));
    // The result names its request by messageId. Taking the last request is right only while
    // nothing else is sent in between, so a test must not ask for two things at once.
    if (isTaken) Routing.Send(standin::RequestResult(1000, Routing.Requests().back().messageId, 4));
    return result;
  }
};

TEST_F(TradingSilence, LetsAPositionBeClosedAfterAll) {
  // The default plan fills the order, which gives the position that is closed below.
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(100, 38.51), Filled));
  for (const bool isTaken : {false, true}) {
    SCOPED_TRACE(isTaken);
    const int64_t lost = AskInVain(isTaken, Close);
    ASSERT_GT(lost, 0);
    // The lost closing has to be reported as NotCreated before the next one is asked for, in both
    // rounds: without any answer, and with a result but no reports.
    ASSERT_TRUE(TradingHost::Heard(lost, NotCreated));
  }
  const int64_t closing = Close();
  EXPECT_TRUE(TradingHost::Heard(closing, New));
  // One purchase, two lost closings and the one that worked: 1 + 2 + 1. A repeated request would
  // make it more.
  EXPECT_EQ(Routing.Requests().size(), 4u) << "each was sent once";
}

// The cancellation had to wait for the answer to a change, which got lost, too.
TEST_F(TradingSilence, LetsAPositionBeClosedThoughNoCancellationWasAnswered) {
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(100, 38.51), Filled));
  // A second order that stays open beside the position, so that there is something to change and
  // to cancel.
  const int64_t id = Buy(100, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  // BX_OK says only that the request was sent off. Its loss shows later.
  EXPECT_EQ(AskInVain(true, [&] { return Change(id); }), BX_OK);
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  const TConnectorCancelOrders cancel{0, kAccount, kPetr, kPassword};
  EXPECT_EQ(SendCancelOrdersV2(&cancel), BX_OK);
  // The cancellation leaves only when the change is no longer waited for, so the kind of the last
  // request shows that the client has given up on the change.
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().back().kind == standin::OrderRequest::Cancel; }));
  // Closing is refused as long as the cancellation is pending, so it is tried until an id comes
  // back. The first success ends the loop, and no second closing is sent.
  EXPECT_TRUE(WaitFor([] { return Close() > 0; }));
  // Neither the change nor the cancellation reached the order, so it must stand as it did before.
  EXPECT_EQ(test::ReadOrder(id).status, New);
}

TEST_F(TradingSilence, LetsAnOrderBeChangedAndCancelledAfterAll) {
  const int64_t id = Buy(100, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  for (const auto ask : {Change, Cancel}) {
    for (const bool isTaken : {false, true}) {
      SCOPED_TRACE(isTaken);
      size_t told = 0;
      // Count and request happen under one lock, so a report of New that the request leads to is
      // surely counted above told. The lock is released when the lambda returns, before AskInVain
      // begins to wait.
      const auto askNow = [&] {
        const std::lock_guard lock(TradingHost::Lock);  // callbacks that come later find it waiting
        told = TradingHost::Count(id, New);
        return ask(id);
      };
      EXPECT_EQ(AskInVain(isTaken, askNow), BX_OK);
      // After the silence the host is told once more of the order as it still is, which is New for
      // a lost change as well as for a lost cancellation.
      ASSERT_TRUE(WaitFor([&] { return TradingHost::Count(id, New) > told; }));
    }
  }
  // The purchase and two requests of each kind: 1 + 2 * 2.
  EXPECT_EQ(Routing.Requests().size(), 5u);
  EXPECT_EQ(test::ReadOrder(id).price, 38.51);
  EXPECT_EQ(Cancel(id), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(id, Cancelled));
}

// Only its reports got lost.
TEST_F(TradingSilence, TellsOfAnOrderThatTheServerHas) {
  const int64_t id = AskInVain(true, [] { return Buy(300, 38.51); });
  // A copy, because the cancellation below adds another request to the list.
  const standin::OrderRequest request = Routing.Requests().back();
  // The order carries the localId and messageId of the lost request, which tie it to the id that
  // Buy returned. With 100 of 300 filled it is more than a mere confirmation, so the status heard
  // below can come from here only.
  Routing.Add({.ticker = request.ticker,
               .price = request.price,
               .quantity = request.quantity,
               .filled = 100,
               .average = request.price,
               .status = PartlyFilled,
               .localId = request.localId,
               .messageId = request.messageId});
  EXPECT_TRUE(TradingHost::Heard(id, PartlyFilled));
  EXPECT_EQ(test::ReadOrder(id).traded, 100);
  EXPECT_EQ(Cancel(id), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(id, Cancelled));
  // Not even for a moment may the host have been told that the order does not exist.
  EXPECT_EQ(TradingHost::Count(id, NotCreated), 0u);
}

// What a list lacks may be in the part of it that nobody could read. The next one is read anew.
TEST_F(TradingSilence, AsksAgainWhenAListIsDamaged) {
  // Request 7 is also made without any silence. Waiting for that one first keeps it from being
  // counted as a reaction to the lost order.
  ASSERT_TRUE(WaitFor([&] { return !Routing.ReceivedRequests(7).empty(); }));
  Routing.Report({.localId = 4711});
  ASSERT_TRUE(TradingHost::Heard(4711, New));
  Routing.Misbehave({.cutHistories = true});
  // Read after the lists have begun to be cut, so each request counted from here on meets a
  // damaged list.
  const size_t sums = Routing.ReceivedRequests(7).size();
  const int64_t id = AskInVain(true, [] { return Buy(300, 38.51); });
  ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(7).size() > sums; }));
  // The order is missing from what could be read, but that proves nothing while the list is
  // damaged.
  EXPECT_EQ(TradingHost::Count(id, NotCreated), 0u);
  // From now on lists arrive whole, and only then may the missing order be called NotCreated.
  Routing.Misbehave({});
  EXPECT_TRUE(TradingHost::Heard(id, NotCreated));
}

// An order that nobody could read may be of any account, but it spoils no more than one list of each.
TEST_F(TradingSilence, AsksAgainWhenNobodyKnowsWhoseOrderWasDamaged) {
  ASSERT_TRUE(WaitFor([&] { return !Routing.ReceivedRequests(7).empty(); }));
  // Sent before the order, so that the doubt already exists when the first list is compared. The
  // order must end as NotCreated all the same, since a later list counts again.
  Routing.Send(standin::BrokerMessage(1000, 3, "\4AC"));
  const int64_t id = AskInVain(true, [] { return Buy(300, 38.51); });
  EXPECT_TRUE(TradingHost::Heard(id, NotCreated));
}

}  // namespace
}  // namespace kestro
