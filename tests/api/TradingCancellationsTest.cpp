// A position can be closed whatever became of the cancellations before.
#include "api/TradingScene.h"
#include "datafeed/IDataFeedManager.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using test::TradingHost;
using test::WaitFor;

// Lets an order wait for the answer to a change, asks for its cancellation meanwhile and checks
// what becomes of that. BuyAndChange leaves the change unanswered at the server, CancelAll is
// accepted but cannot act yet, and AnswerChange ends the wait. The order is then cancelled or,
// with the broker's link or the line gone, reported as one that cannot be cancelled. Account and
// sub-account each start with a filled purchase of 100, so that there is a position to close.
class Cancellations : public test::TradingSession {
 protected:
  Cancellations() : TradingSession({{.accounts = {{.subAccounts = {"S1"}}}}}) {
    EXPECT_TRUE(WaitFor([] { return GetSubAccountCount(&kAccount) == 1; }));
    KnowPositions();
    for (const auto& account : {kAccount, kSubAccount})
      EXPECT_TRUE(TradingHost::Heard(BuyFor(account), Filled));
    // Has to follow the purchases above, which must be filled; from here on orders stay open and
    // can be changed and cancelled.
    Routing.Plan({.answer = OrderPlan::Accept});
  }

  static int64_t BuyFor(const TConnectorAccountIdentifier& account) {
    const TConnectorSendOrder order{1, account, kPetr, u"order password", 2, 1, 38.5, 0, 100};
    return SendOrder(&order);
  }
  static int64_t Close(const TConnectorAccountIdentifier& account) {
    const TConnectorZeroPosition zero{0, account, kPetr, u"order password", 40, 0};
    return SendZeroPositionV2(&zero);
  }
  static int32_t CancelAll(const TConnectorAccountIdentifier& account) {
    const TConnectorCancelOrders cancel{0, account, kPetr, u"order password"};
    return SendCancelOrdersV2(&cancel);
  }
  // An order whose cancellation has to wait, since a change of it was not answered yet.
  int64_t BuyAndChange(const TConnectorAccountIdentifier& account) {
    const int64_t id = BuyFor(account);
    EXPECT_TRUE(TradingHost::Heard(id, New));
    const size_t requests = Routing.Requests().size();
    // Meant for the change alone: set before the order was heard as New, it could hit the order
    // instead.
    Routing.PlanNext({.answer = OrderPlan::Ignore});
    const TConnectorChangeOrder change{0, account, {0, id, nullptr}, u"order password", 38.6, 0, 100};
    EXPECT_EQ(SendChangeOrderV2(&change), BX_OK);
    EXPECT_TRUE(WaitFor([&] { return Routing.Requests().size() > requests; }));
    return id;
  }
  void AnswerChange(int64_t id) {
    for (standin::RoutingOrder order : Routing.Orders()) {
      if (order.localId != id) continue;
      order.price = 38.6;
      order.updated = standin::Now();
      Routing.Report(order);
    }
  }

  // Holds up the host's callback until the session is no longer logged in, then hands the order
  // on, since TradingHost would not record it otherwise.
  static void KCALL TakeUntilTheLineIsLost(TConnectorOrderIdentifier id) {
    s_IsTaking = true;
    while (g_DataFeeder.load()->IsKrellLogged()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    TradingHost::OnOrder(id);
  }

  static inline std::atomic<bool> s_IsTaking = false;
  static constexpr TConnectorAccountIdentifier kSubAccount{0, 1000, u"ACC1", u"S1", 0};
};

TEST_F(Cancellations, OfAccountAndSubAccountWaitForTheirOwnAnswers) {
  const int64_t orders[] = {BuyAndChange(kAccount), BuyAndChange(kSubAccount)};
  EXPECT_EQ(CancelAll(kAccount), BX_OK);
  EXPECT_EQ(CancelAll(kSubAccount), BX_OK);
  for (const int64_t id : orders) AnswerChange(id);
  for (const int64_t id : orders) EXPECT_TRUE(TradingHost::Heard(id, Cancelled));
  // The sub-account goes first: closing the account would sell the sub-account's 100 along with
  // its own.
  EXPECT_GT(Close(kSubAccount), 0);
  EXPECT_GT(Close(kAccount), 0);
}

// The broker's own link is away for a second, just when the answer comes.
TEST_F(Cancellations, AreRefusedWhenTheyCanNotLeaveWithTheAnswer) {
  const int64_t id = BuyAndChange(kAccount);
  EXPECT_EQ(CancelAll(kAccount), BX_OK);
  const size_t requests = Routing.Requests().size(), away = TradingHost::CountStates(1, 3),
               back = TradingHost::CountStates(1, 5);
  Routing.Send(standin::ServiceState(1000, 3, 3));
  ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 3) > away; }));
  AnswerChange(id);
  EXPECT_TRUE(WaitFor([&] { return TradingHost::Orders(id).back().text == CannotBeCancelled(); }));
  Routing.Send(standin::ServiceState(1000, 5, 3));
  ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > back; }));
  // The count was taken after the change had arrived, so an equal one shows that the refused
  // cancellation was not sent late, when the link came back.
  EXPECT_EQ(Routing.Requests().size(), requests);
  EXPECT_EQ(CancelAll(kAccount), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(id, Cancelled));
}

// The host still takes what it was told before when the answer comes and the line is lost.
TEST_F(Cancellations, AreRefusedWhenTheLineDropsBehindTheAnswer) {
  const int64_t id = BuyAndChange(kAccount);
  EXPECT_EQ(CancelAll(kAccount), BX_OK);
  ASSERT_EQ(SetOrderCallback(TakeUntilTheLineIsLost), BX_OK);
  // Gives the callback an order to be held up with. It is set only now because BuyAndChange has to
  // hear of its own order first.
  BuyFor(kAccount);
  ASSERT_TRUE(WaitFor([] { return s_IsTaking.load(); }));
  AnswerChange(id);
  Routing.Misbehave({.loginResults = std::vector<uint8_t>(100, 1)});
  // Ends the wait in the callback, by which time the answer to the change has already been sent.
  Routing.CloseLine();
  EXPECT_TRUE(WaitFor([&] { return TradingHost::Orders(id).back().text == CannotBeCancelled(); }));
}

}  // namespace
}  // namespace kestro
