// A host that trades through the exports alone, against stand-in servers.
#include <atomic>
#include <cmath>
#include <map>
#include <thread>

#include "api/TradingScene.h"
#include "core/KestroDateUtils.h"
#include "records/ConnectorRecords.h"
#include "records/WalletCodes.h"
#include "routing/client/KrellReporter.h"
#include "routing/orders/RoutingLock.h"
#include "support/WireBytes.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using standin::OrderRequest;
using test::TradingHost;
using test::WaitFor;

class Trading : public test::TradingSession {
 protected:
  // All that was sent before has reached the host, too.
  void HearAnother() {
    // A fresh id for each marker, the first being 900'001, so that an earlier marker cannot
    // satisfy the wait. A failed ASSERT leaves just this helper, and the calling test goes on.
    const int64_t id = ++m_nOther;
    Routing.Report({.localId = id});
    ASSERT_TRUE(TradingHost::Heard(id, New));
  }
  // The line is lost, and the client finds that it doesn't know all orders.
  void AskForAllOrders(const std::function<void()>& meanwhile, bool cutHistories = false) {
    // Each login ends with a question for the sum of all orders.
    ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(7).size() >= m_nLogins; }));
    // Lets reports that are still on their way arrive before the line goes, so that what is
    // counted later stems from the new login.
    HearAnother();
    // Counted before the drop, so that the next call waits for the question that belongs to the
    // login caused here.
    ++m_nLogins;
    // Taken before the drop, as the wait below counts from here: one history for the changes and
    // one more after the wrong sum.
    const size_t histories = Routing.ReceivedRequests(4).size();
    // Has to be set before the line is lost, because the login that follows asks for the sum. One
    // wrong sum is enough to make the client ask for all orders.
    Routing.Misbehave({.cutHistories = cutHistories, .wrongSums = 1});
    Routing.DropLine();
    // Runs after the drop, so that a fill made here comes to the host by a history and not as a
    // report on the old line.
    meanwhile();
    // What has changed today, and all of today
    ASSERT_TRUE(WaitFor([&] { return Routing.ReceivedRequests(4).size() >= histories + 2; }));
    // The requests have been received, which does not yet mean that the host has taken in the
    // answers; the marker comes behind them.
    HearAnother();
  }

  // Far above the local ids that tests make up themselves, such as 4711 or 12345, so that a marker
  // is not mistaken for one of their orders.
  int64_t m_nOther = 900'000;
  // Starts at 1 for the login with which the session begins.
  size_t m_nLogins = 1;
};

// Sends one order at a time and waits for its fill, so the last request is that of the case at
// hand. The older exports put -1 on the wire for a price they do not take, while the record case
// expects a stop price of 0.
TEST_F(Trading, SendsEachKindOfOrderAsItWasAsked) {
  const char16_t *account = u"ACC1", *broker = u"1000", *password = u"order password", *ticker = u"PETR4";
  struct Case {
    const char* name;
    std::function<int64_t()> send;
    int type, side;
    double price, stopPrice;
    int64_t quantity;
  };
  // Version 0 numbers types and sides in its own way: type 1 and side 1 here have to arrive as
  // type 4 and side 2, a stop sell order. In a record of version 1, type 2 and side 1 are a
  // limited buy order.
  const TConnectorSendOrder old{0, kAccount, kPetr, password, 1, 1, 38.49, 38.5, 800};
  const Case cases[] = {
      {"buy", [&] { return SendBuyOrder(account, broker, password, ticker, u"B", 38.51, 100); }, 2, 1, 38.51,
       -1, 100},
      {"sell", [&] { return SendSellOrder(account, broker, password, ticker, u"B", 38.52, 200); }, 2, 2,
       38.52, -1, 200},
      {"stop buy",
       [&] { return SendStopBuyOrder(account, broker, password, ticker, u"B", 38.6, 38.55, 300); }, 4, 1,
       38.6, 38.55, 300},
      {"stop sell",
       [&] { return SendStopSellOrder(account, broker, password, ticker, u"B", 38.4, 38.45, 400); }, 4, 2,
       38.4, 38.45, 400},
      {"market buy", [&] { return SendMarketBuyOrder(account, broker, password, ticker, u"B", 500); }, 1, 1,
       -1, -1, 500},
      {"market sell", [&] { return SendMarketSellOrder(account, broker, password, ticker, u"B", 600); }, 1, 2,
       -1, -1, 600},
      {"record", [&] { return Buy(700, 38.53); }, 2, 1, 38.53, 0, 700},
      {"record of version 0", [&] { return SendOrder(&old); }, 4, 2, 38.49, 38.5, 800},
  };
  for (const Case& expected : cases) {
    SCOPED_TRACE(expected.name);
    const int64_t id = expected.send();
    // A positive result is the local id by which the host hears of the order; errors are negative.
    ASSERT_GT(id, 0);
    ASSERT_TRUE(TradingHost::Heard(id, Filled));
    const OrderRequest request = Routing.Requests().back();
    EXPECT_EQ(request.kind, OrderRequest::New);
    EXPECT_EQ(request.ticker, "PETR4");
    EXPECT_EQ(request.account, "ACC1");
    EXPECT_EQ(request.type, expected.type);
    EXPECT_EQ(request.side, expected.side);
    EXPECT_DOUBLE_EQ(request.price, expected.price);
    EXPECT_DOUBLE_EQ(request.stopPrice, expected.stopPrice);
    EXPECT_EQ(request.quantity, expected.quantity);
    EXPECT_EQ(request.localId, id);
  }
  // One request for each case, so nothing was sent twice.
  EXPECT_EQ(Routing.Requests().size(), std::size(cases));
}

// Follows one order for 300 through a fill of 100, a change to 400 and a cancellation, and checks
// after each step what the host can read.
TEST_F(Trading, TellsEachStepOfAnOrderThatIsFilledChangedAndCancelled) {
  Routing.Plan({.answer = OrderPlan::Accept});
  const int64_t id = Buy(300, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  const std::string clOrdId = Routing.Orders().back().clOrdId;
  const std::u16string wide = Utf16FromText(clOrdId);

  Routing.FillOrder(clOrdId, 100, 38.5);
  ASSERT_TRUE(TradingHost::Heard(id, PartlyFilled));
  EXPECT_EQ(SendChangeOrder(u"ACC1", u"1000", u"order password", wide.c_str(), 38.55, 400), BX_OK);
  // BX_OK comes before the server has answered, so the new price is what shows that the change
  // went through.
  ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(id).price == 38.55; }));
  EXPECT_EQ(Routing.Requests().back().kind, OrderRequest::Change);
  EXPECT_EQ(Routing.Requests().back().quantity, 400);
  // Of the new quantity of 400, 100 are traded and 300 are left. The average stays at 38.5, the
  // price of the fill, although the order now stands at 38.55.
  const test::HostOrder changed = test::ReadOrder(id);
  EXPECT_EQ(changed.quantity, 400);
  EXPECT_EQ(changed.traded, 100);
  EXPECT_EQ(changed.leaves, 300);
  EXPECT_EQ(changed.average, 38.5);

  // Read again after the change, since the cancellation has to name the order by the id that the
  // server gave it last, though the host names it by its local id alone.
  const std::string newest = Routing.Orders().back().clOrdId;
  const TConnectorCancelOrder cancel{0, kAccount, {0, id, nullptr}, u"order password"};
  EXPECT_EQ(SendCancelOrderV2(&cancel), BX_OK);
  ASSERT_TRUE(TradingHost::Heard(id, Cancelled));
  EXPECT_EQ(test::ReadOrder(id).traded, 100);
  EXPECT_EQ(Routing.Requests().back().clOrdId, newest);
  EXPECT_NE(SendCancelOrderV2(&cancel), BX_OK) << "it is closed";
  // New, change and cancel. The second cancellation was turned down before it reached the server.
  EXPECT_EQ(Routing.Requests().size(), 3u);
}

// The older export moves both prices of a stop order together, the newer one sends them as they are.
TEST_F(Trading, ChangesBothPricesOfAStopOrder) {
  Routing.Plan({.answer = OrderPlan::Accept});
  // The limit of 38 lies 0.5 below the stop price of 38.5; the older export has to keep this
  // distance.
  const int64_t id = SendStopSellOrder(u"ACC1", u"1000", u"order password", u"PETR4", u"B", 38, 38.5, 100);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  // Looks at both prices in the same reading, so that a state in which just one of them has moved
  // does not pass.
  const auto isChanged = [&](double price, double stopPrice) {
    return WaitFor([&] {
      const test::HostOrder order = test::ReadOrder(id);
      return order.status == New && order.price == price && order.stopPrice == stopPrice;
    });
  };
  // Read once and used for all calls of the older export below, so this id has to go on naming the
  // order after it was changed.
  const std::u16string clOrdId = Utf16FromText(Routing.Orders().back().clOrdId);
  // The single price is taken as the new stop price, and the limit follows it: 37.5 - 0.5 = 37.
  EXPECT_EQ(SendChangeOrder(u"ACC1", u"1000", u"order password", clOrdId.c_str(), 37.5, 100), BX_OK);
  EXPECT_TRUE(isChanged(37, 37.5));
  TConnectorChangeOrder change{0, kAccount, {0, id, nullptr}, u"order password", 36, 36.25, 100};
  EXPECT_EQ(SendChangeOrderV2(&change), BX_OK);
  EXPECT_TRUE(isChanged(36, 36.25));
  change.StopPrice = 0;
  EXPECT_EQ(SendChangeOrderV2(&change), BX_INVALID_ARGS) << "it would never start";
  // The distance is now 36.25 - 36 = 0.25, so a stop price of 0.2 would put the limit at -0.05.
  EXPECT_EQ(SendChangeOrder(u"ACC1", u"1000", u"order password", clOrdId.c_str(), 0.2, 100), BX_INVALID_ARGS)
      << "the limit would be below 0";
  // The new order and two changes; the two calls with invalid prices sent nothing.
  EXPECT_EQ(Routing.Requests().size(), 3u);
  EXPECT_EQ(SendChangeOrder(u"ACC1", u"1000", u"order password", clOrdId.c_str(), -1, 200), BX_OK);
  EXPECT_TRUE(WaitFor([&] { return test::ReadOrder(id).quantity == 200; }));
  EXPECT_TRUE(isChanged(36, 36.25)) << "-1 leaves both prices";
}

// Which reads prices as whole ten-thousandths.
class TradingAtAnOldServer : public test::TradingSession {
 protected:
  TradingAtAnOldServer() : TradingSession({{.version = 2}}) {}
};

// A price that is no whole number of ten-thousandths must not be rounded into another one, so such
// an order is refused before it is sent.
TEST_F(TradingAtAnOldServer, SellsForThePriceThatWasMeantOrNotAtAll) {
  // Each in an asset of its own, whose ticks nobody knows yet.
  const auto sell = [](const char16_t* ticker, double price) {
    return SendSellOrder(u"ACC1", u"1000", u"order password", ticker, u"B", price, 100);
  };
  // 0.00004 is 0.4 of a unit and would become 0; 0.00014 is 1.4 units and would become 0.0001.
  EXPECT_TRUE(TradingHost::Heard(sell(u"ABEV3", 0.00004), NotCreated));
  EXPECT_TRUE(TradingHost::Heard(sell(u"BBAS3", 0.00014), NotCreated));
  for (const auto& [ticker, price] :
       {std::pair(u"ITUB4", 0.0001), std::pair(u"PETR4", 38.51), std::pair(u"VALE3", 123'456.7891)}) {
    EXPECT_TRUE(TradingHost::Heard(sell(ticker, price), Filled));
    // Compared exactly: 0.0001 is one unit and 123'456.7891 is 1'234'567'891 units, and both have
    // to come back as the same double.
    EXPECT_EQ(Routing.Requests().back().price, price);
  }
  EXPECT_EQ(Routing.Requests().size(), 3u);
}

// Whatever the distance of its prices is.
TEST_F(Trading, LeavesThePricesOfAStopOrderAloneWhenNoneIsGiven) {
  Routing.Plan({.answer = OrderPlan::Accept});
  // The prices are 3 apart. With -1 the change concerns the quantity alone, so neither price may
  // be moved or recalculated from that distance.
  const int64_t id = SendStopBuyOrder(u"ACC1", u"1000", u"order password", u"PETR4", u"B", 42, 39, 100);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  const std::u16string clOrdId = Utf16FromText(Routing.Orders().back().clOrdId);
  EXPECT_EQ(SendChangeOrder(u"ACC1", u"1000", u"order password", clOrdId.c_str(), -1, 200), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(id).quantity == 200; }));
  // The request carries the prices that the order already has, not the -1 of the call.
  EXPECT_EQ(Routing.Requests().back().price, 42);
  EXPECT_EQ(Routing.Requests().back().stopPrice, 39);
}

TEST_F(Trading, SaysWhyAnOrderWasRefused) {
  Routing.Plan({.answer = OrderPlan::Refuse, .text = "no margin"});
  const int64_t id = Buy(100, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, NotCreated));
  EXPECT_EQ(test::ReadOrder(id).text, "no margin");
  // A refusal is final: the order is not sent a second time.
  EXPECT_EQ(Routing.Requests().size(), 1u);
}

// A service that comes up with version 0 makes the client log in again. It has to do so each time,
// yet wait for the pause between two such attempts.
TEST_F(Trading, GoesOnHoweverOftenAServiceComesUpWithoutAVersion) {
  constexpr std::chrono::milliseconds kPause(1000);
  TKrellReporter::ReconnectionPause = kPause;
  auto last = std::chrono::steady_clock::now();
  for (const auto pause : {0 * kPause, kPause}) {
    // exchange hands back the previous time, so in the second round `before` is the start of the
    // first. That round must therefore end at least 1000 ms after the first began; the first asks
    // for no pause.
    const auto before = std::exchange(last, std::chrono::steady_clock::now());
    // Counted before the states are sent, or a quick login could be missed and the wait would not
    // end.
    const size_t logins = Routing.Logins();
    for (const uint8_t version : {3, 0}) {
      constexpr uint8_t kDisconnected = 2, kConnected = 5;
      Routing.Send(standin::ServiceState(1000, kDisconnected, 0) +
                   standin::ServiceState(1000, kConnected, version));
    }
    ASSERT_TRUE(WaitFor([&] { return Routing.Logins() > logins; }));
    EXPECT_GE(std::chrono::steady_clock::now() - before, pause);
    // The login is counted before the client is ready to trade, so the purchase is tried until it
    // yields an id.
    ASSERT_TRUE(WaitFor([] { return Buy(100, 38.51) > 0; }));
  }
}

// Whatever happens to the line, an order is sent once, and the host learns what became of it.
class TradingWithoutPatience : test::TNoPatience, public Trading {};

// In the first case the server has the order but loses the line before it reports it, so the
// client learns of it after the new login. In the second the server does not know the order, and
// the host must hear that it was not created.
TEST_F(TradingWithoutPatience, LearnsWhatBecameOfOrdersWhileTheLineWasDown) {
  struct Case {
    const char* name;
    OrderPlan::Answer answer;
    bool isDropped;
    int32_t status;
  };
  // One that reached the exchange, and one that nobody has heard of.
  for (const Case& expected : {Case{"accepted, unheard", OrderPlan::DropLine, false, New},
                               Case{"lost", OrderPlan::Ignore, true, NotCreated}}) {
    SCOPED_TRACE(expected.name);
    const size_t requests = Routing.Requests().size(), logins = Routing.Logins();
    Routing.PlanNext({.answer = expected.answer});
    const int64_t id = Buy(100, 38.51);
    ASSERT_GT(id, 0);
    // The order must have left the client before the line is dropped, or the case would be one of
    // an order that was not sent.
    ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() > requests; }));
    if (expected.isDropped) Routing.DropLine();
    ASSERT_TRUE(WaitFor([&] { return Routing.Logins() > logins; }));
    EXPECT_TRUE(TradingHost::Heard(id, expected.status)) << test::ReadOrder(id).status;
    // The order is not repeated after the login, which could otherwise buy twice.
    EXPECT_EQ(Routing.Requests().size(), requests + 1);
  }
}

// Which the history brings, and then a second one, since the checksum says that something is missing.
TEST_F(Trading, TellsOnceWhatWasMissedWhileTheLineWasDown) {
  // Registered before the first order, so that the single "New" of the untouched order is counted,
  // too.
  ASSERT_EQ(SetOrderChangeCallbackV2(TradingHost::OnChange), BX_OK);
  Routing.Plan({.answer = OrderPlan::Accept});
  const int64_t id = Buy(100, 38.51), other = Buy(200, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New) && TradingHost::Heard(other, New));
  // The first order is filled while the line is down. Both histories then list it as filled, but
  // the host may be told just once.
  AskForAllOrders([&] { Routing.FillOrder(Routing.Orders()[0].clOrdId, 100, 38.5); });
  EXPECT_EQ(TradingHost::Count(id, Filled), 1u);
  EXPECT_EQ(TradingHost::CountChanges(id, "Filled"), 1u);
  EXPECT_EQ(TradingHost::CountChanges(other, "New"), 1u) << "nothing has changed";

  // A host that is told of whole histories hears of that change all the same.
  SetOrderHistoryCallback([](TConnectorAccountIdentifier) KCALL {});
  // The second order is still open and is filled this time, so its count starts from nothing.
  AskForAllOrders([&] { Routing.FillOrder(Routing.Orders()[1].clOrdId, 200, 38.5); });
  EXPECT_EQ(TradingHost::Count(other, Filled), 1u);
  EXPECT_EQ(TradingHost::CountChanges(other, "Filled"), 1u);
}

// An order missing from a full history is not always one to give up: what was refused or rejected
// has ended, and its status and text must outlast the list.
TEST_F(Trading, KeepsWhatTheServerRefusedThoughItListsNoSuchOrder) {
  Routing.PlanNext({.answer = OrderPlan::Refuse, .text = "no margin"});
  const int64_t refused = Buy(100, 38.51);
  ASSERT_TRUE(TradingHost::Heard(refused, NotCreated));
  constexpr int64_t kRejected = 4712;
  const standin::Moment now = standin::Now();
  Routing.Send(standin::OrderReport(
      {.clOrdId = "REJECTED", .status = Rejected, .closed = now, .localId = kRejected, .text = "odd lot"}));
  ASSERT_TRUE(TradingHost::Heard(kRejected, Rejected));
  // Done twice, as the first list could leave the orders in a state in which the second one drops
  // them.
  for (const char* const list : {"first", "second"}) {
    SCOPED_TRACE(list);
    AskForAllOrders([] {});
    EXPECT_EQ(test::ReadOrder(refused).status, NotCreated);
    EXPECT_EQ(test::ReadOrder(refused).text, "no margin");
    EXPECT_EQ(test::ReadOrder(kRejected).status, Rejected);
    EXPECT_EQ(test::ReadOrder(kRejected).text, "odd lot");
  }
}

// An order may not be taken for missing when the history that should list it is cut off.
TEST_F(Trading, KeepsOrdersThatCannotBeReadInAHistory) {
  Routing.Plan({.answer = OrderPlan::Accept});
  const int64_t id = Buy(100, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  AskForAllOrders([] {}, true);
  EXPECT_EQ(test::ReadOrder(id).status, New);
  // Cancelling shows that the order is still open for trading, not merely readable.
  ASSERT_EQ(SendCancelAllOrders(u"ACC1", u"1000", u"order password"), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(id, Cancelled));
}

TEST_F(Trading, KeepsAnOrderOfWhichAnOlderChecksumKnowsNothing) {
  // Waits for the question of the login, so that the sum sent below stands for an answer from
  // before the order.
  ASSERT_TRUE(WaitFor([&] { return !Routing.ReceivedRequests(7).empty(); }));
  Routing.Plan({.answer = OrderPlan::Accept});
  const int64_t id = Buy(100, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  // The first byte is the length of the account's name; the nine zero bytes after it hold the sum
  // and the count.
  const std::string none = '\4' + std::string("ACC1") + std::string(9, '\0');  // sum 0 of 0 orders
  Routing.Send(standin::BrokerMessage(1000, 6, none));
  // Without this marker the check could pass before the checksum has been handled.
  HearAnother();
  EXPECT_EQ(test::ReadOrder(id).status, New);
}

// What the back office holds for the account comes with what the broker says of it, not with its trades.
TEST_F(Trading, ShowsWhatIsInCustody) {
  using test::Bytes;
  // The fields are laid one after another by their types, so the widths of the literals matter:
  // nine of 64 bits, then one of 32.
  const std::string position = test::Text("PETR4") + "B" +
                               Bytes(int64_t{100}, int64_t{90}, int64_t{1}, int64_t{2}, int64_t{3},
                                     int64_t{4}, int64_t{5}, int64_t{6}, int64_t{7}, int32_t{21}) +
                               test::Text("free");
  Routing.Send(standin::RoutingFrame(7, Bytes(uint16_t{1000}, uint8_t{100}) + test::Short("ACC1") +
                                            Bytes(true) + position + Bytes(45'000.0, 45'000.0)));
  TConnectorTradingAccountPosition held{};
  held.AccountID = kAccount;
  held.AssetID = kPetr;
  // The call may succeed before the custody has come, hence the wait for a quantity as well.
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&held) == BX_OK && held.Quantity != 0; }));
  // Eight quantities are handed on as they came, while the provision is the sum of the last two on
  // the wire, 6 + 7 = 13. The open quantity stays 0, because custody is no trade.
  EXPECT_EQ((std::vector<int64_t>{held.Quantity, held.QuantityDisp, held.QuantityD1, held.QuantityD2,
                                  held.QuantityD3, held.QuantityBlocked, held.QuantityPending,
                                  held.QuantityAlloc, held.QuantityProvision, held.OpenQuantity}),
            (std::vector<int64_t>{100, 90, 1, 2, 3, 4, 5, 6, 6 + 7, 0}));
}

// Once, and when the history says what became of the change that it had to wait for.
TEST_F(Trading, CancelsWhatWaitedForAChangeWhenAHistoryComes) {
  Routing.Plan({.answer = OrderPlan::Accept});
  const int64_t id = Buy(100, 38.51);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  const std::string clOrdId = Routing.Orders().back().clOrdId;
  const size_t requests = Routing.Requests().size();
  // Goes for the change alone: it is left without an answer and stays pending, so the cancellation
  // has to wait. The cancellation itself is accepted again.
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  ASSERT_EQ(SendChangeOrder(u"ACC1", u"1000", u"order password", Utf16FromText(clOrdId).c_str(), 38.55, 100),
            BX_OK);
  ASSERT_EQ(SendCancelAllOrders(u"ACC1", u"1000", u"order password"), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() > requests; }));
  // The history shows the order as it stands, which settles the change and sets the waiting
  // cancellation free.
  Routing.SendHistory();
  ASSERT_TRUE(TradingHost::Heard(id, Cancelled));
  // Gives a second cancellation time to show up before the requests are counted: one change and
  // one cancellation.
  HearAnother();
  ASSERT_EQ(Routing.Requests().size(), requests + 2);
  EXPECT_EQ(Routing.Requests().back().kind, OrderRequest::Cancel);
}

TEST_F(Trading, CancelsAllOrClosesAPosition) {
  KnowPositions();
  const int64_t bought = Buy(300, 38.51);
  ASSERT_TRUE(TradingHost::Heard(bought, Filled));
  TConnectorTradingAccountPosition position{};
  position.AccountID = kAccount;
  position.AssetID = kPetr;
  // The position follows the fill in its own time, so it is polled rather than read once.
  EXPECT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == 300; }));
  EXPECT_EQ(position.OpenAveragePrice, 38.51);

  // From here on orders stay open, so that there is something to cancel.
  Routing.Plan({.answer = OrderPlan::Accept});
  std::vector<int64_t> open;
  for (const char16_t* const ticker : {u"PETR4", u"VALE3", u"PETR4"})
    open.push_back(SendBuyOrder(u"ACC1", u"1000", u"order password", ticker, u"B", 20, 100));
  for (const int64_t id : open) ASSERT_TRUE(TradingHost::Heard(id, New));
  // Takes the first and third order, both in PETR4, and must leave the one in VALE3 for the call
  // that cancels all.
  EXPECT_EQ(SendCancelOrders(u"ACC1", u"1000", u"order password", u"PETR4", u"B"), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(open[0], Cancelled));
  EXPECT_TRUE(TradingHost::Heard(open[2], Cancelled));
  EXPECT_EQ(test::ReadOrder(open[1]).status, New);
  EXPECT_EQ(SendCancelAllOrders(u"ACC1", u"1000", u"order password"), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(open[1], Cancelled));

  // Back to the default answer, which fills, so that the closing order goes through.
  Routing.Plan({});
  const int64_t closing = SendZeroPosition(u"ACC1", u"1000", u"PETR4", u"B", u"order password", 38.6);
  ASSERT_GT(closing, 0);
  // Fails either way: the first closing order is still under way, or it is filled and nothing is
  // left to close.
  EXPECT_LT(SendZeroPosition(u"ACC1", u"1000", u"PETR4", u"B", u"order password", 38.6), 0)
      << "it is under way";
  ASSERT_TRUE(TradingHost::Heard(closing, Filled));
  // A bought position is closed by selling, side 2, all of its 300.
  EXPECT_EQ(Routing.Requests().back().side, 2);
  EXPECT_EQ(Routing.Requests().back().quantity, 300);
  // A closed position may be reported as none at all or as one with an open quantity of 0.
  EXPECT_TRUE(WaitFor([&] { return GetPositionV2(&position) != BX_OK || position.OpenQuantity == 0; }));
}

// What is on its way to close a position does so once, though the line is lost and all orders come anew.
TEST_F(Trading, ClosesAPositionOnceThoughTheLineIsLost) {
  KnowPositions();
  ASSERT_TRUE(TradingHost::Heard(Buy(300, 38.51), Filled));
  TConnectorTradingAccountPosition position{};
  position.AccountID = kAccount;
  position.AssetID = kPetr;
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == 300; }));
  const auto close = [] { return SendZeroPosition(u"ACC1", u"1000", u"PETR4", u"B", u"order password", 40); };
  // The closing order is accepted but not filled, so it stays under way while the line is lost.
  Routing.Plan({.answer = OrderPlan::Accept});
  const int64_t closing = close();
  ASSERT_TRUE(TradingHost::Heard(closing, New));

  constexpr int64_t kOther = 4711;  // the host sees it when the history has come
  // Add does not tell the host, so seeing this order proves that the history has been read.
  Routing.Add({.clOrdId = "OTHER", .localId = kOther});
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(kOther).status == New; }));
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == 300; }));
  // The position still shows 300, but the open closing order already covers it, also after the
  // orders have come anew.
  EXPECT_LT(close(), 0);
  EXPECT_EQ(Routing.Requests().size(), 2u);

  // Index 1 is the closing order, after the purchase. Once it is cancelled, the position may be
  // closed again.
  ASSERT_TRUE(Routing.CancelOrder(Routing.Orders()[1].clOrdId));
  ASSERT_TRUE(TradingHost::Heard(closing, Cancelled));
  EXPECT_GT(close(), 0);
}

// A wallet that follows another one trades by itself: its orders are seen, and left alone.
TEST_F(Trading, LeavesTheOrdersOfFollowerWalletsAlone) {
  using test::Bytes;
  constexpr int32_t kGeneral = 1, kFollower = 2, kOfSubAccount = 3;
  const auto wallet = [](int64_t id, uint8_t type, const std::string& subAccount = {}) {
    return standin::RoutingFrame(16, Bytes(uint16_t{1000}, uint8_t{9}, int64_t{5}, 1000) +
                                         test::Short("ACC1") + test::Text(subAccount) + Bytes(id, type) +
                                         test::Short("Name") + Bytes(uint8_t{2}, false, true, 0));
  };
  const auto end =
      standin::RoutingFrame(16, Bytes(uint16_t{1000}, uint8_t{1}) + test::Short("ACC1") + Bytes(uint8_t{12}));
  Routing.Send(wallet(kGeneral, 4) + wallet(kFollower, 2) + wallet(kOfSubAccount, 2, "S1") + end);
  Routing.Send(standin::BrokerFrames({.accounts = {{.subAccounts = {"S1"}}}}).back());  // the sub-account
  // The wallets must be known before orders are reported for them. The lock is taken anew for each
  // try and released in between, so that the routing can go on and fill them in.
  ASSERT_TRUE(WaitFor([] {
    const TRoutingGuard guard(g_RoutingLock);
    return std::ranges::all_of(std::array{kFollower, kOfSubAccount}, [](int32_t id) {
      const auto follower = TAccountDescription::Create(TBrokerID{1000}, "ACC1", "", id);
      return g_WalletManager.load()->GetWalletType(follower) == TWalletType::SignalFollower;
    });
  }));
  ASSERT_TRUE(TradingHost::Heard(Buy(100, 38.51), Filled));

  // Wallet 0 gives the order with local id 100 and the name W0; the others follow as W1 to W3.
  for (const int32_t id : {kFollower, kOfSubAccount, kGeneral, 0}) {
    Routing.Report(
        {.ticker = "PETR4", .clOrdId = "W" + std::to_string(id), .localId = 100 + id, .wallet = id});
    ASSERT_TRUE(TradingHost::Heard(100 + id, New));
  }
  EXPECT_NE(SendCancelOrder(u"ACC1", u"1000", u"W2", u"order password"), BX_OK);
  EXPECT_NE(SendCancelOrder(u"ACC1", u"1000", u"W3", u"order password"), BX_OK);
  EXPECT_NE(SendChangeOrder(u"ACC1", u"1000", u"order password", u"W2", 21, 200), BX_OK);
  EXPECT_EQ(SendChangeOrder(u"ACC1", u"1000", u"order password", u"W1", 21, 200), BX_OK);
  EXPECT_TRUE(WaitFor([] { return test::ReadOrder(100 + kGeneral).quantity == 200; }));
  EXPECT_EQ(SendCancelAllOrders(u"ACC1", u"1000", u"order password"), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(100 + kGeneral, Cancelled));
  EXPECT_TRUE(TradingHost::Heard(100, Cancelled));
  EXPECT_EQ(test::ReadOrder(100 + kFollower).status, New);
  // The purchase, the change of W1, and the cancellations of W1 and W0. Nothing was sent for the
  // followers.
  EXPECT_EQ(Routing.Requests().size(), 4u);
}

// The callbacks take the lock under which the host sends.
TEST_F(Trading, KeepsOrdersOfSeveralThreadsApart) {
  constexpr int kThreads = 4, kOrders = 25;
  std::vector<std::thread> threads;
  std::mutex mutex;
  std::map<int64_t, int64_t> sent;  // quantities by local id
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread] {
      for (int order = 1; order <= kOrders; ++order) {
        // Each order has a quantity of its own, from 100 for the first of thread 0 to 10'000 for
        // the last of thread 3, so a fill credited to the wrong order shows.
        const int64_t quantity = 100 * (thread * kOrders + order);
        // Held during the call, so sending may not wait for a callback, which needs the same lock;
        // both would stand still.
        const std::lock_guard lock(TradingHost::Lock);
        const int64_t id = Buy(quantity, 38.51);
        const std::lock_guard add(mutex);
        EXPECT_TRUE(sent.emplace(id, quantity).second) << id;
      }
    });
  }
  // After the join nobody writes to the map any more, and it is read without the mutex.
  for (std::thread& thread : threads) thread.join();
  for (const auto& [id, quantity] : sent) {
    ASSERT_TRUE(TradingHost::Heard(id, Filled)) << id;
    EXPECT_EQ(test::ReadOrder(id).traded, quantity);
  }
  EXPECT_EQ(Routing.Requests().size(), size_t{kThreads * kOrders});
}

// Ids of accounts and orders repeat from broker to broker.
class TradingAtTwoBrokers : public test::TradingSession {
 protected:
  TradingAtTwoBrokers() : TradingSession({{}, {.id = 2000, .name = "TWO", .agent = 998}}) {
    // Tests may not begin while just one broker is known. This is an EXPECT, since an ASSERT
    // cannot return from a constructor.
    EXPECT_TRUE(WaitFor([] { return GetAccountCount() == 2 && TradingHost::CountStates(1, 5) == 2; }));
  }
};

TEST_F(TradingAtTwoBrokers, AsksTheBrokerThatWasNamed) {
  // This one is a stop order whose prices are 0.5 apart; its namesake at the other broker has no
  // stop price. A mix-up would therefore show in the prices sent.
  Routing.Report({.clOrdId = "SAME", .price = 10, .stopPrice = 9.5, .type = 4, .localId = 1000});
  Routing.Report({.broker = 2000, .clOrdId = "SAME", .price = 20, .localId = 2000});
  for (const int32_t broker : {1000, 2000})
    ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(broker).status == New; }));

  EXPECT_EQ(SendChangeOrder(u"ACC1", u"2000", u"order password", u"SAME", 21, 200), BX_OK);
  EXPECT_EQ(SendCancelOrder(u"ACC1", u"1000", u"SAME", u"order password"), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 2; }));
  EXPECT_EQ(Routing.Requests()[0].broker, 2000);
  EXPECT_EQ(Routing.Requests()[0].price, 21);
  // Had the stop order of broker 1000 been found, 21 would have become its stop price and 21.5 its
  // limit.
  EXPECT_EQ(Routing.Requests()[0].stopPrice, -1);
  EXPECT_EQ(Routing.Requests()[1].broker, 1000);
  EXPECT_EQ(SendCancelAllOrders(u"ACC1", u"2000", u"order password"), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 3; }));
  EXPECT_EQ(Routing.Requests()[2].broker, 2000);
}

TEST_F(TradingAtTwoBrokers, TellsTheirOrdersApart) {
  for (const int32_t broker : {1000, 2000})
    Routing.Report({.broker = broker, .clOrdId = "SAME", .price = broker / 100.0, .localId = broker});
  // Asks with either the account or the local id and leaves the other one 0. A failed call yields
  // 0, which matches neither expected price, 10 or 20.
  const auto price = [](int32_t broker, int64_t localId) {
    char16_t id[] = u"SAME";
    TConnectorOrderOut order{};
    order.OrderID = {0, localId, id};
    order.AccountID.BrokerID = broker;
    order.AccountID.AccountIDLength = 4;
    // Copies four characters without a terminator, which is why the length is set beside them.
    std::ranges::copy(std::u16string_view(u"ACC1"), order.AccountID.AccountID);
    return GetOrderDetails(&order) == BX_OK ? order.Price : 0;
  };
  for (const int32_t broker : {1000, 2000}) {
    ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(broker).status == New; }));
    EXPECT_EQ(price(broker, 0), broker / 100.0) << "by its account";
    EXPECT_EQ(price(0, broker), broker / 100.0) << "by its local id";
  }
}

// Collects the ids that an enumeration hands to its callback. The host's number carries the
// address of this object, so it must live until the enumeration returns. Take answers 1 while
// fewer than `limit` ids are held and 0 from then on: with 100, the hundredth order is the first
// to get a 0.
struct Seen {
  static int32_t KCALL Take(PConnectorOrder order, intptr_t seen) {
    auto& ids = reinterpret_cast<Seen*>(seen)->ids;
    ids.push_back(TextFromHost(order->OrderID.ClOrderID));
    return ids.size() < reinterpret_cast<Seen*>(seen)->limit;
  }
  std::vector<std::string> ids;
  size_t limit = 100;
};

TEST_F(Trading, ListsTheOrdersOfOtherDaysOnceTheyHaveCome) {
  // Milliseconds in a day: 24 * 60 * 60 * 1000.
  constexpr standin::Moment kDay = 86'400'000;
  const standin::Moment now = standin::Now();
  for (const int ago : {0, 3, 5}) {
    const standin::Moment time = now - ago * kDay;
    const standin::RoutingOrder order{.clOrdId = "D" + std::to_string(ago),
                                      .filled = 100,
                                      .status = Filled,
                                      .created = time,
                                      .updated = time,
                                      .closed = time};
    ago == 0 ? Routing.Report(order) : Routing.Add(order);  // today's may have been asked for already
  }
  const auto day = [&](int ago) {
    // Rounds down to a whole number of days, so the interval begins and ends at midnight. From
    // four days ago to two days ago it holds D3, but neither D0 nor D5.
    return DateTimeToSystemTime(std::floor(static_cast<double>(now - ago * kDay) / kDay));
  };
  const SYSTEMTIME start = day(4), end = day(2);
  Seen seen;
  const auto ask = [&] {
    return EnumerateOrdersByInterval(&kAccount, 0, &start, &end, reinterpret_cast<intptr_t>(&seen),
                                     Seen::Take);
  };
  // The first question makes the client fetch the days and hands over nothing; `seen` is not
  // cleared before the next one, which would reveal it.
  EXPECT_EQ(ask(), BX_WAITING_SERVER);
  ASSERT_TRUE(WaitFor([&] { return HasOrdersInInterval(&kAccount, &start, &end) == BX_OK; }));
  EXPECT_EQ(ask(), BX_OK);
  EXPECT_THAT(seen.ids, testing::ElementsAre("D3"));
  const auto all = [&] {
    // WaitFor calls this repeatedly, and without clearing the ids of several tries would add up.
    seen.ids.clear();
    EXPECT_EQ(EnumerateAllOrders(&kAccount, 0, reinterpret_cast<intptr_t>(&seen), Seen::Take), BX_OK);
    return seen.ids.size();
  };
  ASSERT_TRUE(WaitFor([&] { return all() > 1; }));
  EXPECT_THAT(seen.ids, testing::ElementsAre("D0", "D3")) << "today's first";

  // Told of once more, it stands among those of today, too.
  Routing.Report(Routing.Orders()[1]);
  ASSERT_TRUE(WaitFor([&] { return all() > 2; }));
  seen.ids.clear();
  EXPECT_EQ(ask(), BX_OK);
  EXPECT_THAT(seen.ids, testing::ElementsAre("D3"));
}

TEST_F(Trading, SaysWhatIsWrongWithACall) {
  // Starts from a record that is valid and spoils one field, so that the error can come from that
  // field alone.
  const auto send = [](auto change) {
    TConnectorSendOrder order{1, kAccount, kPetr, u"order password", 2, 1, 38.5, 0, 100};
    change(order);
    return SendOrder(&order);
  };
  const auto cancel = [](const TConnectorOrderIdentifier& id) {
    const TConnectorCancelOrder order{0, kAccount, id, u"order password"};
    return SendCancelOrderV2(&order);
  };
  using TOrder = TConnectorSendOrder;
  // The calls are made while this table is built, in its order; the loop just compares. NAN needs
  // a case of its own, since it compares false with any bound. An unknown account is BX_NOT_FOUND
  // for the record but BX_INVALID_ARGS for the older export.
  const std::tuple<const char*, int64_t, int64_t> cases[] = {
      {"no record", SendOrder(nullptr), BX_INVALID_ARGS},
      {"account", send([](TOrder& order) { order.AccountID.AccountID = u"NONE"; }), BX_NOT_FOUND},
      {"broker", send([](TOrder& order) { order.AccountID.BrokerID = 7; }), BX_NOT_FOUND},
      {"blank password", send([](TOrder& order) { order.Password = u" "; }), BX_NO_PASSWORD},
      {"type", send([](TOrder& order) { order.OrderType = 3; }), BX_OUT_OF_RANGE},
      {"side", send([](TOrder& order) { order.OrderSide = 0; }), BX_OUT_OF_RANGE},
      {"version", send([](TOrder& order) { order.Version = 9; }), BX_VERSION_NOT_SUPPORTED},
      {"price", send([](TOrder& order) { order.Price = -5; }), BX_INVALID_ARGS},
      {"price that is none", send([](TOrder& order) { order.Price = NAN; }), BX_INVALID_ARGS},
      {"quantity", send([](TOrder& order) { order.Quantity = 0; }), BX_INVALID_ARGS},
      {"unknown order", cancel({0, 12345, nullptr}), BX_NOT_FOUND},
      {"old form, account", SendBuyOrder(u"NONE", u"1000", u"p", u"PETR4", u"B", 38.5, 100), BX_INVALID_ARGS},
      {"nothing to close", SendZeroPosition(u"ACC1", u"1000", u"PETR4", u"B", u"p", 38.5), BX_INVALID_ARGS},
      {"order", GetOrder(u"NONE"), BX_INVALID_ARGS},
  };
  for (const auto& [what, result, expected] : cases) EXPECT_EQ(result, expected) << what;
  // Each of these errors is found before anything goes to the server.
  EXPECT_TRUE(Routing.Requests().empty());
}

}  // namespace
}  // namespace kestro
