// What hosts ask for, and reports that cross it on their way or come late.
#include <atomic>
#include <functional>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "api/TradingScene.h"
#include "records/ConnectorRecords.h"
#include "standin/RoutingFields.h"

namespace kestro {
namespace {

using namespace std::string_literals;
using standin::OrderPlan;
using test::TradingHost;
using test::WaitFor;

// That the server has of all orders of the account
const std::string kWrongSum = '\4' + "ACC1"s + "\1\0\0\0\0\1\0\0\0"s;

class Crossings : public test::TradingSession {
 protected:
  explicit Crossings(const standin::RoutingBroker& broker = {}) : TradingSession({broker}) {
    Routing.Plan({.answer = OrderPlan::Accept});
  }

  static int32_t Change(int64_t id, double price) {
    const TConnectorChangeOrder change{0, kAccount, {0, id, nullptr}, u"order password", price, 0, 300};
    return SendChangeOrderV2(&change);
  }
  static int32_t Cancel(int64_t id) {
    const TConnectorCancelOrder cancel{0, kAccount, {0, id, nullptr}, u"order password"};
    return SendCancelOrderV2(&cancel);
  }
  // All that was sent before has reached the host, too.
  void HearAnother() {
    Routing.Report({.localId = ++m_nOther});
    ASSERT_TRUE(TradingHost::Heard(m_nOther, New));
  }
  static std::vector<int64_t> ListedIds() {
    std::vector<int64_t> ids;
    EnumerateAllOrders(
        &kAccount, 0, reinterpret_cast<intptr_t>(&ids), [](PConnectorOrder order, intptr_t list) KCALL {
          reinterpret_cast<std::vector<int64_t>*>(list)->push_back(order->OrderID.LocalOrderID);
          return 1;
        });
    return ids;
  }
  // The sum of today's orders is asked for once they have come after the login.
  void KnowToday() {
    constexpr uint8_t kSum = 7;
    ASSERT_TRUE(WaitFor([&] { return !Routing.ReceivedRequests(kSum).empty(); }));
  }
  // A request that the server has taken note of, without an answer.
  void AskInVain(int64_t id, bool isCancel) {
    const size_t requests = Routing.Requests().size();
    Routing.PlanNext({.answer = OrderPlan::Ignore});
    ASSERT_EQ(isCancel ? Cancel(id) : Change(id, 38.6), BX_OK);
    ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() > requests; }));
  }
  // What has no answer is soon told as lost from then on, and not before.
  void LoseLineAndPatience() {
    Routing.DropLine([] { test::TNoPatience(); });
  }
  void HearOfAFillOnceThoughItsReportsHadToWait(bool isNumbered);
  void SellFromThreads();
  void KeepWhatHasOvertakenAList(int64_t event, const std::function<void(int64_t)>& happen);

  int64_t m_nOther = 900'000;
};
class CrossingsWithoutPatience : test::TNoPatience, public Crossings {};
class NumberedCrossings : public Crossings {
 protected:
  NumberedCrossings() : Crossings({.numbersEvents = true}) {}
};

// Those that end leave their place among the open ones while they are being copied.
TEST_F(Crossings, ListEveryOrderOnceThoughTheyEndMeanwhile) {
  constexpr int64_t kOrders = 2'000;
  std::vector<std::string> ids;
  std::vector<int64_t> all;
  for (int64_t id = 1; id <= kOrders; ++id) {
    ids.push_back(Routing.Report({.localId = id}));
    all.push_back(id);
  }
  const auto listed = [] {
    std::vector<int64_t> found = ListedIds();
    std::ranges::sort(found);
    return found;
  };
  ASSERT_TRUE(TradingHost::Heard(kOrders, New));
  ASSERT_EQ(listed(), all);
  const std::jthread market([&] {
    for (const std::string& id : ids) Routing.CancelOrder(id);
  });
  while (TradingHost::Count(kOrders, Cancelled) == 0) ASSERT_EQ(listed(), all);
}

// After a sum that differs all orders of the day are asked for. Those that stand as before stay where they
// are.
TEST_F(Crossings, ListEveryOrderWhileAllOfThemComeAnew) {
  constexpr int64_t kOrders = 2'000;
  for (int64_t id = 1; id <= kOrders; ++id) {
    standin::RoutingOrder order{.filled = 100, .average = 20, .status = Filled, .localId = id};
    order.closed = order.updated;
    Routing.Report(order);
  }
  const auto count = [] {
    return std::ranges::count_if(ListedIds(), [](int64_t id) { return id <= kOrders; });
  };
  ASSERT_TRUE(WaitFor([&] { return count() == kOrders; }));
  KnowToday();
  const size_t histories = Routing.ReceivedRequests(4).size();
  Routing.Send(standin::BrokerMessage(1000, 6, kWrongSum));
  ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(4).size() > histories; }));
  Routing.Report({.localId = ++m_nOther});  // is told behind the list
  while (TradingHost::Count(m_nOther, New) == 0) ASSERT_EQ(count(), kOrders);
}

TEST_F(Crossings, TellWhyARequestWasRefusedThoughAFillCameFirst) {
  constexpr uint8_t kRejectedMarket = 9;
  for (const bool isCancel : {false, true}) {
    for (const int64_t filled : {100, 300}) {
      const std::string text = "too late " + std::to_string(filled + isCancel);
      SCOPED_TRACE(text);
      const int64_t id = Buy(300, 38.51);
      ASSERT_TRUE(TradingHost::Heard(id, New));
      AskInVain(id, isCancel);
      const int64_t request = Routing.Requests().back().messageId;
      ASSERT_TRUE(Routing.FillOrder(Routing.Orders().back().clOrdId, filled, 38.5));
      ASSERT_TRUE(TradingHost::Heard(id, filled == 300 ? Filled : PartlyFilled));
      Routing.Send(standin::RequestResult(1000, request, kRejectedMarket, text));
      EXPECT_TRUE(WaitFor([&] { return TradingHost::Orders(id).back().text == text; }));
      EXPECT_EQ(test::ReadOrder(id).traded, filled);
    }
  }
}

// Hosts act on it.
TEST_F(Crossings, TellOnceThatAnOrderWasFilled) {
  constexpr uint8_t kTaken = 4;
  ASSERT_EQ(SetOrderChangeCallbackV2(TradingHost::OnChange), BX_OK);
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  AskInVain(id, true);
  ASSERT_TRUE(Routing.FillOrder(Routing.Orders().back().clOrdId, 300, 38.5));
  ASSERT_TRUE(TradingHost::Heard(id, Filled));
  Routing.Send(standin::RequestResult(1000, Routing.Requests().back().messageId, kTaken));
  HearAnother();
  EXPECT_EQ(TradingHost::CountChanges(id, "Filled"), 1u);
}

// It was sent by another run of the program, and the request is on its way to the exchange.
TEST_F(Crossings, TellWhyARequestWasRefusedThoughAReportNamedItFirst) {
  constexpr uint8_t kPendingCancel = 6, kRejectedMarket = 9;
  constexpr int64_t kId = 4711;
  Routing.Report({.price = 20, .localId = kId});
  ASSERT_TRUE(TradingHost::Heard(kId, New));
  AskInVain(kId, true);
  standin::RoutingOrder order = Routing.Orders().back();
  order.status = kPendingCancel;
  order.updated = standin::Now();
  order.messageId = Routing.Requests().back().messageId;
  Routing.Report(order);
  ASSERT_TRUE(TradingHost::Heard(kId, kPendingCancel));
  Routing.Send(standin::RequestResult(1000, order.messageId, kRejectedMarket, "too late"));
  EXPECT_TRUE(WaitFor([&] { return TradingHost::Orders(kId).back().text == "too late"; }));
}

// The order goes on, though the last report says that the request is on its way, or says so only now.
TEST_F(Crossings, CancelAnOrderAfterARequestWasRefused) {
  constexpr uint8_t kPendingCancel = 6, kPendingReplace = 14, kRejectedMarket = 9;
  KnowToday();
  for (const uint8_t pending : {kPendingCancel, kPendingReplace}) {
    for (const bool isReportLate : {false, true}) {
      SCOPED_TRACE(testing::Message() << int{pending} << isReportLate);
      const int64_t id = Buy(300, 38.51);
      ASSERT_TRUE(TradingHost::Heard(id, New));
      AskInVain(id, pending == kPendingCancel);
      standin::RoutingOrder order = Routing.Orders().back();
      order.status = pending;
      order.updated = standin::Now();
      order.messageId = Routing.Requests().back().messageId;
      const std::string refusal = standin::RequestResult(1000, order.messageId, kRejectedMarket, "too late");
      if (isReportLate) Routing.Send(refusal);
      Routing.Report(order);
      if (!isReportLate) {
        ASSERT_TRUE(TradingHost::Heard(id, pending));
        Routing.Send(refusal);
      }
      HearAnother();
      EXPECT_EQ(test::ReadOrder(id).status, New);
      const size_t sums = Routing.ReceivedRequests(7).size();
      Routing.DropLine();  // the next list says so again
      ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(7).size() > sums; }));
      EXPECT_EQ(test::ReadOrder(id).status, New);
      const TConnectorCancelAllOrders all{0, kAccount, u"order password"};
      EXPECT_EQ(SendCancelAllOrdersV2(&all), BX_OK);
      EXPECT_TRUE(TradingHost::Heard(id, Cancelled));
    }
  }
}

// Orders are compared by sums of their bytes, which may be alike.
TEST_F(Crossings, TellOfAChangeThoughItsSumIsTheSame) {
  constexpr int64_t kId = 4711, kQuantity = 0x0102, kChanged = 0x0201;
  KnowToday();
  ASSERT_EQ(SetOrderHistoryCallback([](TConnectorAccountIdentifier) KCALL {}), BX_OK);
  standin::RoutingOrder order{.quantity = kQuantity, .updated = standin::Now() - 60'000, .localId = kId};
  order.clOrdId = Routing.Report(order);
  ASSERT_TRUE(TradingHost::Heard(kId, New));
  const auto sum = [](standin::Moment time) {
    const std::string bytes = standin::Date(time);
    return std::accumulate(bytes.begin(), bytes.end(), 0,
                           [](int all, char byte) { return all + static_cast<uint8_t>(byte); });
  };
  const int before = sum(order.updated);
  do ++order.updated;
  while (sum(order.updated) != before);
  order.quantity = kChanged;
  order.orderId = Routing.Orders().back().orderId;
  Routing.Add(order);
  Routing.DropLine();
  EXPECT_TRUE(WaitFor([] { return TradingHost::Orders(kId).back().quantity == kChanged; }));
}

// The host waits for a word, and nothing has changed that a history could tell.
TEST_F(Crossings, TellThatARequestIsLostThoughAFillCameFirst) {
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  AskInVain(id, false);
  ASSERT_TRUE(Routing.FillOrder(Routing.Orders().back().clOrdId, 100, 38.5));
  ASSERT_TRUE(TradingHost::Heard(id, PartlyFilled));
  ASSERT_EQ(SetOrderHistoryCallback([](TConnectorAccountIdentifier) KCALL {}), BX_OK);
  LoseLineAndPatience();
  EXPECT_TRUE(WaitFor([&] { return TradingHost::Count(id, PartlyFilled) > 1; }));
  EXPECT_EQ(test::ReadOrder(id).status, PartlyFilled);
  EXPECT_EQ(Routing.Requests().size(), 2u);
}

// Message ids begin with the time of the day: an order of yesterday may have the same.
TEST_F(Crossings, RefuseTheOrderThatWasAskedFor) {
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  const int64_t id = Buy(300, 38.51), yesterdays = 4711;
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 1; }));
  const int64_t request = Routing.Requests()[0].messageId;
  Routing.Report({.ticker = "PETR4", .clOrdId = "OLD", .localId = yesterdays, .messageId = request});
  ASSERT_TRUE(TradingHost::Heard(yesterdays, New));
  Routing.Send(standin::RequestResult(1000, request, 5, "no margin"));
  EXPECT_TRUE(TradingHost::Heard(id, NotCreated));
  Routing.Send(standin::RequestResult(1000, request, 7, "as the broker says"));
  HearAnother();
  EXPECT_EQ(test::ReadOrder(yesterdays).text, "");
}

// Another program of the user may have given the same local id. Its order is not the one that waits.
TEST_F(Crossings, TakeNoOtherOrderForTheOneThatWaits) {
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 1; }));
  const int64_t request = Routing.Requests()[0].messageId;
  standin::RoutingOrder other{.clOrdId = "OTHER", .filled = 100, .status = Filled, .localId = id};
  other.closed = other.updated;
  other.messageId = request + 1;
  Routing.Report(other);
  HearAnother();
  EXPECT_EQ(test::ReadOrder(id).traded, 0);
  Routing.Report({.clOrdId = "OWN", .price = 38.51, .quantity = 300, .localId = id, .messageId = request});
  ASSERT_TRUE(TradingHost::Heard(id, New));
  EXPECT_EQ(test::ReadOrder(id).quantity, 300);
  EXPECT_EQ(TradingHost::Count(id, Filled), 0u);
}

// Other programs of the user count their messages, too. Some give no local id.
TEST_F(Crossings, TakeNoOrderForAnotherWhoseMessageHadTheSameId) {
  KnowToday();
  for (const bool isMissed : {false, true}) {
    SCOPED_TRACE(isMissed);
    TRoteamentoAccount::ConfirmationTime = std::chrono::minutes(1);
    const size_t before = Routing.Requests().size();
    Routing.PlanNext({.answer = OrderPlan::Ignore});
    const int64_t id = Buy(300, 38.51);
    ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() > before; }));
    standin::RoutingOrder other{.ticker = "PETR4", .price = 38.51, .quantity = 300, .filled = 300};
    other.status = Filled;
    other.closed = other.updated;
    other.messageId = Routing.Requests().back().messageId;
    isMissed ? Routing.Add(other) : Routing.Report(other);
    HearAnother();
    EXPECT_EQ(test::ReadOrder(id).traded, 0);
    LoseLineAndPatience();
    ASSERT_TRUE(TradingHost::Heard(id, NotCreated));
    EXPECT_EQ(TradingHost::Count(id, Filled), 0u);
  }
}

// It was changed elsewhere before anything was told of it: the first report names that request.
TEST_F(CrossingsWithoutPatience, KnowAnOrderByItsLocalIdWhateverItsFirstReportAnswers) {
  KnowToday();
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 1; }));
  standin::RoutingOrder order{.ticker = "PETR4", .price = 38.6, .quantity = 200, .filled = 200};
  order.status = Filled;
  order.closed = order.updated;
  order.localId = id;
  order.messageId = Routing.Requests()[0].messageId + 1'000'000;
  Routing.Report(order);
  ASSERT_TRUE(TradingHost::Heard(id, Filled));
  EXPECT_EQ(test::ReadOrder(id).traded, 200);
  EXPECT_EQ(ListedIds(), std::vector{id});
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(7).size() > 1; }));
  HearAnother();
  EXPECT_EQ(TradingHost::Count(id, NotCreated), 0u);
}

// While the line was down it may have been changed elsewhere: then the first report names that request.
TEST_F(Crossings, KnowAnOrderByItsLocalIdAfterAnOutage) {
  KnowToday();
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 1; }));
  const size_t ready = TradingHost::CountStates(1, 5);
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > ready; }));
  Routing.Report({.ticker = "PETR4",
                  .quantity = 200,
                  .localId = id,
                  .messageId = Routing.Requests()[0].messageId + 1'000'000});
  ASSERT_TRUE(TradingHost::Heard(id, New));
  EXPECT_EQ(test::ReadOrder(id).quantity, 200);
  EXPECT_EQ(ListedIds(), std::vector{id});
}

// The server has heard of an order only after it was given up.
TEST_F(CrossingsWithoutPatience, KnowAnOrderThatTurnsUpAfterAll) {
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 1; }));
  Routing.DropLine();
  ASSERT_TRUE(TradingHost::Heard(id, NotCreated));
  Routing.Report({.ticker = "PETR4", .price = 38.51, .quantity = 300, .localId = id});
  ASSERT_TRUE(TradingHost::Heard(id, New));
  EXPECT_EQ(ListedIds(), std::vector{id});
}

// Not all servers number what happens to an order.
TEST_F(Crossings, LeaveAnOrderAsItIsWhenAnOldReportFollows) {
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  standin::RoutingOrder old = Routing.Orders().back();
  old.updated -= 10;
  for (const auto& [quantity, status] : {std::pair(100, PartlyFilled), {200, Filled}}) {
    ASSERT_TRUE(Routing.FillOrder(old.clOrdId, quantity, 38.5));
    ASSERT_TRUE(TradingHost::Heard(id, status));
    Routing.Send(standin::OrderReport(old));
    HearAnother();
    EXPECT_EQ(test::ReadOrder(id).status, status);
  }
  EXPECT_NE(Cancel(id), BX_OK) << "it is over";
}

// Several things can happen within a millisecond, and be told in another order.
TEST_F(NumberedCrossings, LeaveAFillAsItIsWhenAnOldReportOfTheSameMomentFollows) {
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  standin::RoutingOrder old = Routing.Orders().back();
  ASSERT_TRUE(Routing.FillOrder(old.clOrdId, 100, 38.5));
  ASSERT_TRUE(TradingHost::Heard(id, PartlyFilled));
  old.updated = Routing.Orders().back().updated;
  Routing.Send(standin::OrderReport(old));
  HearAnother();
  EXPECT_EQ(test::ReadOrder(id).traded, 100);
}

// Reports wait while all orders are asked for, and may be older than what the answer brings.
void Crossings::HearOfAFillOnceThoughItsReportsHadToWait(bool isNumbered) {
  KnowToday();
  ASSERT_EQ(SetOrderChangeCallbackV2(TradingHost::OnChange), BX_OK);
  const auto histories = [&] { return Routing.ReceivedRequests(4).size(); };
  const size_t before = histories();
  Routing.Misbehave({.silentHistories = true});
  Routing.Send(standin::BrokerMessage(1000, 6, kWrongSum));
  ASSERT_TRUE(WaitFor([&] { return histories() > before; }));
  constexpr int64_t kId = 4711;
  standin::RoutingOrder order{
      .clOrdId = "QUICK", .price = 20, .localId = kId, .event = isNumbered ? 1'000 : -1};
  Routing.Report(order);
  order.filled = 50;
  order.average = 20;
  order.status = PartlyFilled;
  if (isNumbered) order.event = 1'001;
  Routing.Report(order);
  Routing.Misbehave({});
  Routing.SendHistory();
  ASSERT_TRUE(TradingHost::Heard(kId, PartlyFilled));
  HearAnother();
  EXPECT_EQ(TradingHost::CountChanges(kId, "New"), 0u);
  EXPECT_EQ(TradingHost::CountChanges(kId, "PartiallyFilled"), 1u);
}
TEST_F(Crossings, UndoNoFillThoughItsReportsHadToWait) { HearOfAFillOnceThoughItsReportsHadToWait(false); }
TEST_F(NumberedCrossings, UndoNoFillThoughItsReportsHadToWait) {
  HearOfAFillOnceThoughItsReportsHadToWait(true);
}

// The orders of a list are told at its end, reports at once.
void Crossings::KeepWhatHasOvertakenAList(int64_t event, const std::function<void(int64_t)>& happen) {
  KnowToday();
  ASSERT_EQ(SetOrderChangeCallbackV2(TradingHost::OnChange), BX_OK);
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  standin::RoutingOrder old = Routing.Orders().back();
  old.event = event;
  const size_t histories = Routing.ReceivedRequests(4).size(), ready = TradingHost::CountStates(1, 5);
  Routing.Misbehave({.silentHistories = true, .silentSums = true});
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] {
    return Routing.ReceivedRequests(4).size() > histories && TradingHost::CountStates(1, 5) > ready;
  }));
  happen(id);
  HearAnother();
  const test::HostOrder last = test::ReadOrder(id);
  const size_t news = TradingHost::CountChanges(id, "New");

  // All that are listed are told, as they are.
  static std::atomic<int64_t> listedId, listedFill;
  static std::atomic<double> listedPrice;
  SetHistoryCallback([](TAssetIDRec, int32_t, int32_t, int32_t traded, int32_t, int32_t, double price, double,
                        double, int64_t told, const char16_t*, const char16_t*, const char16_t*,
                        const char16_t*, const char16_t*, const char16_t*) KCALL {
    listedId = told;
    listedFill = traded;
    listedPrice = price;
  });
  const std::string request = Routing.ReceivedRequests(4).back().substr(6, 8);
  Routing.Send(standin::OrderReport(old, 3, true) +
               standin::BrokerMessage(1000, 10, "\4ACC1" + std::string(2, '\0') + request));
  HearAnother();
  const test::HostOrder now = test::ReadOrder(id);
  EXPECT_EQ(std::tuple(now.status, now.traded, now.price), std::tuple(last.status, last.traded, last.price));
  EXPECT_EQ(std::tuple(listedId.load(), listedFill.load(), listedPrice.load()),
            std::tuple(id, last.traded, last.price));
  EXPECT_EQ(TradingHost::CountChanges(id, "New"), news);
}
TEST_F(Crossings, KeepAPriceThatHasOvertakenAList) {
  KeepWhatHasOvertakenAList(-1, [](int64_t id) {
    ASSERT_EQ(Change(id, 38.6), BX_OK);
    ASSERT_TRUE(WaitFor([&] { return TradingHost::Orders(id).back().price == 38.6; }));
  });
}
// Its events may begin anew with a day.
TEST_F(NumberedCrossings, KeepAFillThatHasOvertakenAList) {
  KeepWhatHasOvertakenAList(5'000, [&](int64_t id) {
    ASSERT_TRUE(Routing.FillOrder(Routing.Orders().back().clOrdId, 300, 38.5));
    ASSERT_TRUE(TradingHost::Heard(id, Filled));
  });
}
// The whole day is asked for, since another order has got no answer: who isn't named in the list is over.
TEST_F(Crossings, GoOnWaitingForACancellationThatHasOvertakenAList) {
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  ASSERT_GT(Buy(100, 38.4), 0);
  std::string clOrdId;
  int64_t cancelled = 0;
  KeepWhatHasOvertakenAList(-1, [&](int64_t id) {
    clOrdId = Routing.Orders().back().clOrdId;
    AskInVain(cancelled = id, true);
  });
  ASSERT_TRUE(Routing.CancelOrder(clOrdId));
  EXPECT_TRUE(TradingHost::Heard(cancelled, Cancelled));
}

// The order is over before the position has heard of its trades: less is left than that says.
TEST_F(Crossings, CloseAPositionOnceThoughItsNewsComeLate) {
  KnowPositions();
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(300, 38.51), Filled));
  TConnectorTradingAccountPosition position{};
  position.AccountID = kAccount;
  position.AssetID = kPetr;
  const auto holds = [&](int64_t quantity) {
    return WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == quantity; });
  };
  ASSERT_TRUE(holds(300));
  const auto close = [] { return SendZeroPosition(u"ACC1", u"1000", u"PETR4", u"B", u"order password", 40); };
  const int64_t closing = close();
  ASSERT_TRUE(TradingHost::Heard(closing, New));
  standin::RoutingOrder order = Routing.Orders().back();
  order.filled = 100;
  order.average = 40;
  order.status = Cancelled;
  order.closed = order.updated = standin::Now();
  Routing.Report(order);
  ASSERT_TRUE(TradingHost::Heard(closing, Cancelled));
  ASSERT_GT(close(), 0);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 3; }));
  EXPECT_EQ(Routing.Requests().back().quantity, 200);
}

// Hosts are let in while a long list of orders is applied. They never take a part of it for the whole.
TEST_F(Crossings, WaitForAllOrdersOfADay) {
  constexpr int kOrders = 1'000;
  constexpr standin::Moment kDay = 86'400'000;
  const standin::Moment day = standin::Now() / kDay * kDay - 3 * kDay, noon = day + kDay / 2;
  for (int id = 1; id <= kOrders; ++id) {
    Routing.Add({.price = 20,
                 .filled = 100,
                 .average = 20,
                 .status = Filled,
                 .created = noon,
                 .updated = noon,
                 .closed = noon,
                 .localId = id});
  }
  KnowToday();
  const SYSTEMTIME start = DateTimeToSystemTime(static_cast<double>(day / kDay));
  SYSTEMTIME end = start;
  end.wHour = 23;
  int count = 0;
  EXPECT_TRUE(WaitFor([&] {
    return EnumerateOrdersByInterval(&kAccount, 0, &start, &end, reinterpret_cast<intptr_t>(&count),
                                     [](PConnectorOrder, intptr_t listed) KCALL -> int32_t {
                                       return ++*reinterpret_cast<int*>(listed);
                                     }) == BX_OK;
  }));
  EXPECT_EQ(count, kOrders);
}

TEST_F(Crossings, CancelAllOrdersThatALoginBrings) {
  constexpr int kOrders = 500;
  KnowToday();
  for (int id = 1; id <= kOrders; ++id) Routing.Add({.price = 20, .localId = id});
  const size_t logins = Routing.Logins();
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return Routing.Logins() > logins; }));
  const TConnectorCancelAllOrders all{0, kAccount, u"order password"};
  ASSERT_TRUE(WaitFor([&] {
    int tries = 100;  // the host has no patience
    while (SendCancelAllOrdersV2(&all) != BX_OK && --tries > 0) continue;
    return tries > 0;
  }));
  EXPECT_TRUE(WaitFor([&] {
    return std::ranges::count(Routing.Orders(), uint8_t{Cancelled}, &standin::RoutingOrder::status) ==
           kOrders;
  }));
}

// Each order that closes it is filled in part and cancelled. Whoever sells once too often is short.
void Crossings::SellFromThreads() {
  Routing.PlanNext({});
  ASSERT_TRUE(TradingHost::Heard(Buy(1000, 38.51), Filled));
  std::atomic<bool> isOver{false};
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 3; ++thread) {
    threads.emplace_back([&] {
      while (!isOver) {
        SendZeroPosition(u"ACC1", u"1000", u"PETR4", u"B", u"order password", 40);
        std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
    });
  }
  int64_t sold = 0;
  const bool isSold = WaitFor([&] {
    const standin::RoutingOrder order = Routing.Orders().back();
    if (order.side != 2 || order.closed) return false;
    for (int fill = 0; fill < 2 && sold < 1000; ++fill, sold += 100)
      Routing.FillOrder(order.clOrdId, 100, 40);
    Routing.CancelOrder(order.clOrdId);
    return sold >= 1000;
  });
  HearAnother();
  isOver = true;
  for (std::thread& thread : threads) thread.join();
  EXPECT_TRUE(isSold) << sold;
  ASSERT_TRUE(TradingHost::Heard(Buy(100, 20), New)) << "behind all that they have sent";
  int64_t left = 1000;
  for (const standin::OrderRequest& request : Routing.Requests()) {
    if (request.side != 2) continue;
    EXPECT_EQ(request.quantity, left);
    left -= 200;
  }
  EXPECT_EQ(left, 0);
}
TEST_F(Crossings, SellWhatIsLeftHoweverManyThreadsAskForIt) { SellFromThreads(); }
TEST_F(NumberedCrossings, SellWhatIsLeftHoweverManyThreadsAskForIt) { SellFromThreads(); }

}  // namespace
}  // namespace kestro
