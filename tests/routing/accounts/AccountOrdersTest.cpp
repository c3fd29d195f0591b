/*
 * Drives one trading account with requests, reports, refusals and order lists, and checks what it
 * knows, tells and asks for. Send puts a request into the account; Report, Refusal and Answer then
 * play the server's side, and Sent shows what the account has put on the feed. News comes on two
 * paths that must agree: single reports through NewOrderFull, and lists through Answer, which are
 * fetched after a checksum that does not fit, a reconnection or a question about unknown days. The
 * clock and the messages told to the user lie in m_Events, shared by account and test. Tests that
 * lose the line set the broker's state before they call ClearRequests, since its effect depends on
 * that state.
 */
#include <algorithm>

#include "AccountWorld.h"
#include "core/WindowMessages.h"
#include "routing/orders/OrderSnapshotU.h"
#include "routing/positions/ControlRiskStoreU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {
namespace {

using enum TKrellOrderStatus;
using test::AccountWorld;
using test::kToday;

// Server ids follow the number of the request and not the order of the reports: the first
// Request() of a test is reported as S1001, the third as S1003.
class AccountOrders : public AccountWorld {
 protected:
  KrellOrderHistoryListRec History(std::vector<KrellOrderRec> orders) {
    KrellOrderHistoryListRec history;
    history.lstOrderToday = std::move(orders);
    return history;
  }
  // The message id is what ties a refusal to its request; the server's id may stay empty, as for
  // an order that never got one.
  static KrellMessageResultRec Refusal(TMessageID id, std::string clOrdID = {}) {
    return {.nMessageID = id,
            .ResultCode = TOrderEventStatus::RejectedBroker,
            .strMessage = "No",
            .strClOrdID = std::move(clOrdID)};
  }
  // The whole position in the asset of the request, at 31.
  TRoteamentoOrder* Close(const KrellNewOrderRec& request, const TAccountDescription& who) {
    // Takes only the two ids and the asset from the request; its own side, price and quantity play
    // no part.
    return m_Account->AddZeroPositionMessage(request.nMessageID, request.nKestroID,
                                             {.AccDesc = who,
                                              .AssetID = request.AssetID,
                                              .nParcQtd = -1,
                                              .dPrice = 31,
                                              .ptPositionType = TPositionType::ptConsolidated},
                                             m_strError);
  }
  // With -1 the orders of all tasks come. The value() presumes days that are already fetched, so
  // the tests request and answer their lists first.
  std::list<TOrderValues> OrdersOf(TDateTime start, TDateTime end, int64_t task = -1) {
    return CopyOrders([&] { return m_Account->GetOrdersInInterval(start, end, "Test", task).value(); });
  }
};

TEST_F(AccountOrders, KnowsAnOrderBeforeItsRequestLeaves) {
  const KrellNewOrderRec request = Request();
  TRoteamentoOrder* const order = Send(request);
  ASSERT_TRUE(order) << m_strError;
  // Until the server answers, the order is found by its local id. The first report adds the
  // server's id to the same object, so the pointer from Send stays good.
  EXPECT_EQ(m_Account->GetOrder("", request.nKestroID), order);
  EXPECT_TRUE(m_Account->HasMessage(request.nMessageID));

  const auto first = m_Account->NewOrderFull(Report(request, New));
  EXPECT_EQ(first.Order, order);
  EXPECT_EQ(first.Type, TOrderUpdateType::outUpdate);
  EXPECT_EQ(m_Account->GetOrder("S1001", TLocalOrderID::None), order);
  // This request is never sent from here, so its report makes a new order instead of updating one,
  // which gives 2 in all.
  const KrellNewOrderRec foreign = Request();
  EXPECT_EQ(m_Account->NewOrderFull(Report(foreign, New)).Type, TOrderUpdateType::outNew);
  EXPECT_EQ(m_Account->GetOrderCount(false), 2U);
}

TEST_F(AccountOrders, RefusesWhatCannotBeSent) {
  const struct {
    const char* strError;
    void (*Change)(KrellNewOrderRec&);
  } cases[] = {
      {"Invalid price", [](KrellNewOrderRec& order) { order.dPrice = 0; }},
      {"Invalid price", [](KrellNewOrderRec& order) { order.dPrice = INFINITY; }},
      {"For Bovespa assets, the supported orders are of type Market and Limit and with validity X, Y and Z.",
       [](KrellNewOrderRec& order) { order.TipoOrdem = TKrellOrderType::Funari; }},
  };
  // Each case spoils one field of an order that would otherwise be accepted, so the message
  // belongs to that field.
  for (const auto& [strError, change] : cases) {
    KrellNewOrderRec request = Request();
    change(request);
    EXPECT_FALSE(Send(request));
    EXPECT_EQ(m_strError, strError);
  }
  // Price 0 is fine for a market order, though it was refused above for the default type. The
  // count of 1 then shows that refused orders leave nothing behind.
  KrellNewOrderRec market = Request(0);
  market.TipoOrdem = TKrellOrderType::Market;
  EXPECT_TRUE(Send(market)) << m_strError;
  EXPECT_EQ(m_Account->GetOrderCount(false), 1U);

  NewAccount(TUserType::utPropOffice);
  // This type of user trades through sub-accounts, and the request names none.
  EXPECT_FALSE(Send(Request()));
  EXPECT_EQ(m_strError, "Action not allowed without a Subaccount selected");
}

// Elsewhere it may not trade at all; what is played back is for simulation accounts.
TEST_F(AccountOrders, IsRefusedWhereTheAccountMayNotTrade) {
  // Made by hand to pass the list of exchanges: with F alone, the default asset on exchange B is
  // refused. An empty list, as in the next test, sets no such bound.
  m_Account = std::make_unique<TRoteamentoAccount>(m_Broker, "4711", "Ana", TUserType::utOwner, uint8_t{1},
                                                   std::vector<uint8_t>{'F'});
  m_Account->Init();
  EXPECT_FALSE(Send(Request()));
  EXPECT_EQ(m_strError, "No permission to send orders for this asset");
  KrellNewOrderRec future = Request();
  future.AssetID = {"WINZ26", 'F', 0};
  EXPECT_TRUE(Send(future)) << m_strError;

  ExchangeInfoRec replay;
  replay.nExchange = 'r';
  replay.bReplay = true;
  // The replay stands for exchange F, which this account may trade, so the refusal comes from the
  // replay itself and not from the list of exchanges.
  replay.nReplayOriginalExchange = 'F';
  m_Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(replay));
  future = Request();
  future.AssetID = {"WINZ26", 'r', 0};
  EXPECT_FALSE(Send(future));
  // The first 32 characters reach up to and including the comma; what follows is not checked.
  EXPECT_EQ(m_strError.substr(0, 32), "Oops! In the Replay environment,");
}

// Limits look at the price from which on a stop order trades.
TEST_F(AccountOrders, AreMeasuredAtTheirStopPrice) {
  TControlRisk limits;
  limits.bEnableBatchQty = true;
  limits.dBatchQty = 1'000;
  // The key ends in broker 7 and this account's name, so the limit does not touch the account 4711
  // of the other tests. It is written before the account is made.
  WriteControlRisk(RegistryPaths().strRoteamentoKey + "ControlRisk\\7\\Limited", limits);
  m_Account = std::make_unique<TRoteamentoAccount>(m_Broker, "Limited", "Ana", TUserType::utOwner, uint8_t{1},
                                                   std::vector<uint8_t>{});
  m_Account->Init();
  KrellNewOrderRec stop = Request(9, 100);
  stop.TipoOrdem = TKrellOrderType::StopLimit;
  // 9.5 x 100 = 950 stays within the limit of 1,000.
  stop.dStopPrice = 9.5;
  EXPECT_TRUE(Send(stop)) << m_strError;
  stop = Request(9, 100);
  stop.TipoOrdem = TKrellOrderType::StopLimit;
  // 11 x 100 = 1,100 is too much, though the limit price would give just 9 x 100 = 900. Sent as a
  // plain limit order below, the same record is measured at 900 and passes, whatever stop price is
  // left in it.
  stop.dStopPrice = 11;
  EXPECT_FALSE(Send(stop));
  stop.TipoOrdem = TKrellOrderType::Limit;  // it has no stop price
  EXPECT_TRUE(Send(stop)) << m_strError;
}

TEST_F(AccountOrders, AreCountedBySideAndWallet) {
  KrellNewOrderRec buy = Request(30, 100), sell = Request(31, 40), inWallet = Request(30, 7);
  sell.Side = TKrellOrderSide::Sell;
  inWallet.nWalletID = 5;
  for (const KrellNewOrderRec& request : {buy, sell, inWallet}) ASSERT_TRUE(Send(request)) << m_strError;
  // Wallet 0 and side Unknown restrict nothing: the buys are 100 + 7 = 107, both sides together
  // 107 + 40 = 147, while wallet 5 has its 7 alone.
  const struct {
    TKrellOrderSide Side;
    int64_t nWalletID, nQtd, nCount;
  } cases[] = {
      {TKrellOrderSide::Buy, 0, 107, 2},     {TKrellOrderSide::Sell, 0, 40, 1},
      {TKrellOrderSide::Unknown, 0, 147, 3}, {TKrellOrderSide::Buy, 5, 7, 1},
      {TKrellOrderSide::Sell, 5, 0, 0},
  };
  for (const auto& [side, wallet, quantity, count] : cases) {
    SCOPED_TRACE(testing::Message() << static_cast<int>(side) << " in " << wallet);
    EXPECT_EQ(m_Account->GetQtdOpensOrders(buy.AssetID, side, wallet), quantity);
    EXPECT_EQ(m_Account->GetTotalOpensOrders(buy.AssetID, side, wallet), count);
    EXPECT_EQ(m_Account->HasOpensOrders(buy.AssetID, false, side, wallet), count > 0);
  }
  EXPECT_EQ(m_Account->GetQtdOpensOrders({"VALE3", 'B', 0}, TKrellOrderSide::Buy, 0), 0);
  EXPECT_TRUE(m_Account->GetHasOpensOrders(buy.AssetID));
  EXPECT_FALSE(m_Account->GetHasOpensOrders({"VALE3", 'B', 0}));
}

TEST_F(AccountOrders, ChangesAndCancelsWhatTheServerHasAccepted) {
  const KrellNewOrderRec request = Request();
  Send(request);
  // Both calls name the order by its server id, so neither can find it before the first report has
  // brought that id.
  const auto cancel = [&] { return m_Account->AddOrderCancel("S1001", TMessageID{50}, m_strError, {}); };
  const auto change = [&] {
    return m_Account->AddOrderChange("S1001", TMessageID{51}, 31, -1, 200, m_strError, {});
  };
  EXPECT_FALSE(cancel());
  EXPECT_EQ(m_strError, "Order not found");
  m_Account->NewOrderFull(Report(request, ScheduledOrder));
  EXPECT_FALSE(change());
  EXPECT_EQ(m_strError, "Order status does not allow editing");
  m_Account->NewOrderFull(Report(request, New));
  ASSERT_TRUE(change());
  EXPECT_EQ(m_strError, "");
  EXPECT_FALSE(cancel()) << "one request at a time";
  EXPECT_EQ(m_strError,
            "The last request for this order has no answer yet. Try again once the order has changed.");
  // The refusal of the change, with its id 51, ends the wait for an answer and makes room for the
  // next request.
  m_Account->NewMessageResult(Refusal(TMessageID{51}, "S1001"));
  EXPECT_TRUE(cancel());
  m_Account->NewOrderFull(Report(request, Canceled));
  EXPECT_FALSE(cancel());
  EXPECT_EQ(m_strError, "Order is already closed");
}

// Orders that wait for the exchange are cancelled as soon as it has them, once.
TEST_F(AccountOrders, CancelsLaterWhatCannotBeCancelledYet) {
  const KrellNewOrderRec first = Request(), second = Request();
  // A braced list is evaluated from left to right, so the orders are sent in the order in which
  // they stand here.
  TRoteamentoOrder* const orders[] = {Send(first), Send(second)};
  // The first order is given twice and then reported twice, yet just one cancellation may leave.
  m_Account->AddPendingCancelOrders({orders[0], orders[1], orders[0]}, TOrderSourceType::OrderListRotForm,
                                    "digest", "");
  EXPECT_TRUE(m_Account->HasPendingCancelOrders(first.AssetID, 0));
  m_Account->NewOrderFull(Report(first, New));
  m_Account->NewOrderFull(Report(first, New));
  EXPECT_EQ(m_Broker.m_lstCancelled, std::vector<std::string>{"S1001"});
  // There is nothing to cancel in a rejected order. Its entry has to go without a request, or the
  // account would wait for it on and on.
  m_Account->NewOrderFull(Report(second, Rejected));
  EXPECT_EQ(m_Broker.m_lstCancelled.size(), 1U);
  EXPECT_FALSE(m_Account->HasPendingCancelOrders());
}

TEST_F(AccountOrders, TellsOfACancellationThatCannotBeSentAnyMore) {
  const KrellNewOrderRec request = Request();
  m_Account->AddPendingCancelOrders({Send(request)}, {}, "digest", "");
  m_Account->ClearRequests();
  EXPECT_TRUE(m_Events.m_lstTold.empty()) << "the line holds";
  // On a lost line ClearRequests gives the waiting cancellation up and tells of it once. The
  // report that comes afterwards must then send no cancellation that the user believes to have
  // failed.
  m_Broker.m_State = TBrokerConnectionState::hcsDisconnected;
  m_Account->ClearRequests();
  ASSERT_EQ(m_Events.m_lstTold.size(), 1U);
  EXPECT_EQ(m_Events.m_lstTold[0].nKestroID, request.nKestroID);
  EXPECT_EQ(m_Events.m_lstTold[0].strTextMessage, "Unable to send order cancel");
  m_Account->NewOrderFull(Report(request, New));
  EXPECT_TRUE(m_Broker.m_lstCancelled.empty());
}

// What happens to one of them keeps no other one in the market.
TEST_F(AccountOrders, CancelsAllThatWasToBeCancelled) {
  const KrellNewOrderRec known = Request(), refused = Request(), first = Request(), second = Request();
  for (const KrellNewOrderRec& request : {known, refused, first, second}) Send(request);
  m_Account->NewOrderFull(Report(known, New));
  // Goes by the local id, which works both before and after the server has given its own.
  const auto order = [&](const KrellNewOrderRec& request) {
    return m_Account->GetOrder("", request.nKestroID);
  };
  // One of them is being changed.
  ASSERT_TRUE(m_Account->AddOrderChange("S1001", TMessageID{50}, 31, -1, -1, m_strError, {}));
  // None of the four can be cancelled at once: the known one waits for the answer to its change,
  // and the others have no server id yet.
  m_Account->AddPendingCancelOrders({order(known), order(refused), order(first), order(second)}, {}, "digest",
                                    "");
  // This order never came into being, so its entry simply ends. The refused change after it frees
  // S1001, whose cancellation goes out at that moment.
  m_Account->NewMessageResult(Refusal(refused.nMessageID));
  m_Account->NewMessageResult(Refusal(TMessageID{50}, "S1001"));
  EXPECT_EQ(m_Broker.m_lstCancelled, (std::vector<std::string>{"S1001"}));
  // MessageID() gives the id of the latest request by now, which is the cancellation and no longer
  // the order itself.
  m_Account->NewMessageResult(Refusal(order(known)->MessageID(), "S1001"));  // it stays; the others do not
  m_Account->NewOrderFull(Report(first, New));
  EXPECT_EQ(m_Broker.m_lstCancelled, (std::vector<std::string>{"S1001", "S1003"}));
  // The last order becomes known through a list instead of a report of its own, and its waiting
  // cancellation has to leave on that path too.
  m_Account->OrderChecksum({.nChecksum = 1, .nOrderCount = 3});  // all orders come anew
  Answer(History({Report(second, New)}));
  EXPECT_EQ(m_Broker.m_lstCancelled, (std::vector<std::string>{"S1001", "S1003", "S1004"}));
  EXPECT_FALSE(m_Account->HasPendingCancelOrders());
}

// ---- What the server knows and the account does not, and the other way round

TEST_F(AccountOrders, LeavesAnOrderInFlightAlone) {
  const KrellNewOrderRec known = Request(), inFlight = Request();
  Send(known);
  const KrellOrderRec report = Report(known, New);
  m_Account->NewOrderFull(report);
  // Taken while the server knows one order. The same sum must still fit after another order and a
  // cancellation have been sent, since neither is confirmed; otherwise each request on its way
  // would cause a needless fetch.
  const uint32_t checksum = m_Account->OrdersToday().Checksum();
  Send(inFlight);
  m_Account->AddOrderCancel("S1001", TMessageID{50}, m_strError, {});
  m_Account->OrderChecksum({.nChecksum = checksum, .nOrderCount = 1});
  EXPECT_TRUE(Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).empty());

  // Something is missing: all orders come anew, without the one that the server does not have yet.
  m_Account->OrderChecksum({.nChecksum = checksum + 1, .nOrderCount = 1});
  EXPECT_EQ(Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).size(), 1U);
  Answer(History({report}));
  // Missing from the list proves nothing while the request has no answer. The order keeps its
  // state and nothing is told; the refusal below is what ends it.
  ASSERT_TRUE(m_Account->GetOrder("", inFlight.nKestroID));
  EXPECT_EQ(m_Account->GetOrder("", inFlight.nKestroID)->Status(), ClientCreated);
  EXPECT_TRUE(m_Events.m_lstTold.empty());
  m_Account->NewMessageResult(Refusal(inFlight.nMessageID));
  EXPECT_EQ(m_Account->GetOrder("", inFlight.nKestroID)->Status(), OrderNotCreated);
}

TEST_F(AccountOrders, AppliesWhatComesWhileItsOrdersAreFetched) {
  const KrellNewOrderRec request = Request();
  const KrellOrderRec accepted = Report(request, New), filled = Report(request, Filled, 100);
  // This sum does not fit an empty day, so a list is fetched, and reports have to wait until it is
  // there.
  m_Account->OrderChecksum({.nChecksum = 1, .nOrderCount = 1});
  EXPECT_FALSE(m_Account->NewOrderFull(filled).Order) << "held back";
  // The list is older than the waiting report. It brings the order as New, then the report is
  // applied and makes it Filled; the user hears of the end state alone, and once.
  EXPECT_TRUE(Answer(History({accepted})));
  ASSERT_TRUE(m_Account->GetOrder("S1001", TLocalOrderID::None));
  EXPECT_EQ(m_Account->GetOrder("S1001", TLocalOrderID::None)->Status(), Filled);
  ASSERT_EQ(m_Events.m_lstTold.size(), 1U);
  EXPECT_EQ(m_Events.m_lstTold[0].Status, Filled);
}

TEST_F(AccountOrders, KeepsTheHistoryThatIsOnItsWay) {
  const KrellOrderRec today = Report(Request(), New);
  m_Account->NewOrderFull(today);
  EXPECT_FALSE(m_Account->HasOrdersInInterval(kToday - 3, kToday - 1, "Test"));
  const auto sent = Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY);
  ASSERT_EQ(sent.size(), 1U);
  EXPECT_EQ(sent[0].dtStart, kToday - 3);

  // Two orders against the one that is known: today is to be fetched again while the earlier days
  // are still on their way, so two answers are due.
  m_Account->OrderChecksum({.nChecksum = 1, .nOrderCount = 2});
  KrellOrderHistoryListRec history;  // that of the days before
  history.bHistory = true;
  Answer(history);
  // Had the answer for earlier days been taken for that of today, its empty list would have
  // removed this order and ended the wait too soon.
  EXPECT_EQ(m_Account->GetOrderCount(false), 1U);
  EXPECT_TRUE(m_Account->HasOrdersInInterval(kToday - 3, kToday - 1, "Test"));
  EXPECT_FALSE(m_Account->HasOrdersInInterval(kToday, kToday, "Test")) << "today was not asked for with them";
  EXPECT_TRUE(m_Account->WaitingHistory());
  const auto restore = Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY);
  ASSERT_EQ(restore.size(), 1U);
  EXPECT_EQ(restore[0].dtStart, kToday);
  Answer(History({today, Report(Request(), New)}));
  EXPECT_EQ(m_Account->GetOrderCount(false), 2U);
  EXPECT_FALSE(m_Account->WaitingHistory());
}

// The end of a replay's history, asked for before the line was lost, comes before the orders of today.
TEST_F(AccountOrders, KnowsTheOrdersOfTodayBehindALateAnswer) {
  m_Account->RequestOrderHistory();
  m_Account->RequestReplayHistory();
  EXPECT_EQ(Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).back().dtEnd, DayEndOfDate(0));
  // The end of the replay's list must leave the request for today open. Were answers simply
  // matched by their number, the orders of today would come when nobody waits for them.
  Answer({.ResultType = TReportEndType::ReplayFinal});
  EXPECT_TRUE(m_Account->WaitingHistory());
  Answer(History({Report(Request(), New)}));
  EXPECT_FALSE(m_Account->WaitingHistory());
}

// Once its list says so: a sum alone may be old, or that of another day.
TEST_F(AccountOrders, ClearsTheDayWhenTheServerHasNoOrders) {
  m_Account->NewOrderFull(Report(Request(), New));
  m_Account->OrderChecksum({.nChecksum = 0, .nOrderCount = 0});
  EXPECT_FALSE(m_Account->OrdersToday().OpenOrders().empty());
  // The empty list confirms what the sum has said. Only now does the order leave the open ones,
  // and it is told as Expired.
  Answer();
  EXPECT_TRUE(m_Account->OrdersToday().OpenOrders().empty());
  EXPECT_EQ(m_Account->OrdersToday().Checksum(), 0U);
  ASSERT_EQ(m_Events.m_lstTold.size(), 1U);
  EXPECT_EQ(m_Events.m_lstTold[0].Status, Expired);
}

TEST_F(AccountOrders, TellsOfAnOrderThatGotLost) {
  test::RunOnThread([&] {
    TRoteamentoAccount::ConfirmationTime = std::chrono::seconds(1);
    TakeFirstLists();
    const KrellNewOrderRec request = Request();
    m_Account->RequestOrderHistory();  // after a reconnection
    Send(request);
    // Takes the order's own message off the feed, so that a new-order message found at the end
    // could only be a second sending.
    m_Feed.Take();
    bool isHalf = false, isLate = false;
    // Both times run from just after the sending. The account asks again after 1,000 ms; if it
    // counted from the answer at 500 ms, it would ask at 1,500 ms, when the timer of 1,250 ms has
    // already set isLate.
    TKestroTimer half("half", 500, [&] { isHalf = true; }), late("late", 1250, [&] { isLate = true; });
    ASSERT_TRUE(test::WaitFor([&] { return isHalf; }));
    Answer();
    EXPECT_TRUE(m_Events.m_lstTold.empty()) << "too early to say";
    m_Feed.Take();
    ASSERT_TRUE(test::WaitFor([&] { return !Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).empty(); }));
    EXPECT_FALSE(isLate) << "its time counts from when it was sent";
    // This second empty list comes after the confirmation time, so the order now counts as lost,
    // unlike after the first one.
    EXPECT_TRUE(Answer());
    ASSERT_EQ(m_Events.m_lstTold.size(), 1U);
    EXPECT_EQ(m_Events.m_lstTold[0].nKestroID, request.nKestroID);
    EXPECT_EQ(m_Events.m_lstTold[0].Status, OrderNotCreated);
    EXPECT_TRUE(Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER).empty()) << "never sent again";
    // Destroyed inside the function, on the thread on which it was waiting, before that thread
    // ends.
    m_Account.reset();
  });
}

// It goes on when they are answered, unless that can't happen any more.
TEST_F(AccountOrders, KeepsAPositionWaitingForItsCancellationsWhileTheLineStands) {
  AccountOpenPositionRec open;
  open.AssetID = {"PETR4", 'B', 0};
  open.apConsolidated = {TKrellOrderSide::Buy, 100, 30};
  m_Account->UpdateOpenPosition(open);
  const auto list = [&](const KrellOrderRec& report) {
    m_Account->RequestOrderHistory();
    Answer(History({report}));
  };
  const KrellOrderRec report = Report(Request(), New);
  list(report);
  TRoteamentoAccountAsset* const position = m_Account->GetPositionAsset(open.AssetID, 0);
  ASSERT_TRUE(position);
  // Marks the position as if a cancellation of this order had been sent and its answer were still
  // due.
  position->AddToPendingCancelResponse(report.strClOrdID);
  list(report);
  EXPECT_TRUE(position->HasPendingCancel(m_strError));
  // With the line lost, that answer can't come any more. The same list that left the wait alone
  // before must now end it, or the position would stay blocked.
  m_Broker.m_State = TBrokerConnectionState::hcsDisconnected;
  m_Account->ClearRequests();
  m_Broker.m_State = TBrokerConnectionState::hcsBrokerConnected;
  list(report);
  EXPECT_FALSE(position->HasPendingCancel(m_strError));
}

// Lists are asked for on a line that stands, too. Then nothing was missed, and reports that came as one say
// all.
TEST_F(AccountOrders, CountsEachFillWhileAListIsOnItsWay) {
  AccountOpenPositionRec open;
  open.AssetID = {"PETR4", 'B', 0};
  open.apConsolidated = {TKrellOrderSide::Buy, 500, 30};
  m_Account->UpdateOpenPosition(open);
  m_Account->RequestOrderHistory();
  Answer();
  const KrellNewOrderRec request = Request(30, 1'000);
  Send(request);
  m_Account->NewOrderFull(Report(request, PartiallyFilled, 100));
  m_Account->RequestOrderHistory();
  KrellOrderRec report = Report(request, PartiallyFilled, 300);
  // Says that this report also stands for the one before it, at 200 traded. Of its three fills the
  // first is counted already: 500 + 100 = 600, and the other two make it 800.
  report.lstReplaced = {{200, report.nEventID - 1}};
  report.lstTrade = {{.nQtd = 100}, {.nQtd = 100}, {.nQtd = 100}};
  m_Account->NewOrderFull(report);
  const TRoteamentoAccountAsset* const held = m_Account->GetPositionAsset(open.AssetID, 0);
  ASSERT_TRUE(held);
  EXPECT_EQ(held->GetQtdHeld(TPositionType::ptConsolidated), 800);

  // Reports wait for all orders of today, their fills don't.
  Answer();
  // Again a sum that does not fit, so both reports are held back. The quantity held follows at
  // once all the same: 500 + 600 = 1,100.
  m_Account->OrderChecksum({.nChecksum = 1, .nOrderCount = 1});
  for (const int64_t traded : {400, 600}) m_Account->NewOrderFull(Report(request, PartiallyFilled, traded));
  EXPECT_EQ(held->GetQtdHeld(TPositionType::ptConsolidated), 1'100);
}

// The position that was told after the login has what was traded before.
TEST_F(AccountOrders, CountsTheLastFillOfAnOrderThatHasTradedUnheard) {
  AccountOpenPositionRec open;
  open.AssetID = {"PETR4", 'B', 0};
  open.apConsolidated = {TKrellOrderSide::Buy, 300, 30};
  // Date and event id say how far the position has counted. The id is drawn from the shared
  // counter before the report below is made.
  open.dtPositionDate = m_Events.m_dtNow;
  open.nLastEventID = ++m_nLastEvent;
  m_Account->UpdateOpenPosition(open);
  // The position has to be told anew after this call, as after a login; the second update is the
  // one against which the fills are measured.
  m_Account->AwaitPositions();
  m_Account->UpdateOpenPosition(open);
  KrellOrderRec report = Report(Request(30, 1'000), PartiallyFilled, 300);
  // The first 200 bear the position's own date and are part of its 300. The 100 are later and are
  // added, which gives 400; counting both would give 600.
  report.lstTrade = {{.dtDate = open.dtPositionDate, .nQtd = 200},
                     {.dtDate = report.dtLastUpdate, .nQtd = 100}};
  m_Account->NewOrderFull(report);
  const TRoteamentoAccountAsset* const held = m_Account->GetPositionAsset(open.AssetID, 0);
  ASSERT_TRUE(held);
  EXPECT_EQ(held->GetQtdHeld(TPositionType::ptConsolidated), 400);
}

// The position has what was traded before the computer was started.
TEST_F(AccountOrders, CountsNoFillThatIsOlderThanTheComputersStart) {
  AccountOpenPositionRec open;
  open.AssetID = {"PETR4", 'B', 0};
  open.apConsolidated = {TKrellOrderSide::Buy, 200, 30};
  m_Account->UpdateOpenPosition(open);
  KrellNewOrderRec sale = Request();
  sale.Side = TKrellOrderSide::Sell;
  KrellOrderRec sold = Report(sale, Filled, 100);
  constexpr TDateTime kLongAgo = kToday - 9'999;
  // Sold thousands of days ago. If this fill were subtracted, 100 would be left instead of 200.
  sold.lstTrade = {{.dtDate = kLongAgo + 0.5, .nQtd = 100}};
  m_Account->RequestOrderHistory();
  Answer(History({sold}));
  const TRoteamentoAccountAsset* const held = m_Account->GetPositionAsset(open.AssetID, 0);
  ASSERT_TRUE(held);
  EXPECT_EQ(held->GetQtdHeld(TPositionType::ptConsolidated), 200);
}

TEST_F(AccountOrders, ClosesAPositionOnceThoughItsOrdersComeAnew) {
  TakeFirstLists();
  AccountOpenPositionRec open;
  open.AssetID = {"PETR4", 'B', 0};
  open.apConsolidated = {TKrellOrderSide::Buy, 100, 30};
  m_Account->UpdateOpenPosition(open);
  KrellNewOrderRec request = Request(31);
  request.Side = TKrellOrderSide::Sell;
  const auto close = [&] { return Close(request, m_Account->GetAccountDescription()); };
  const auto restore = [&](std::vector<KrellOrderRec> orders) {
    // The sum is chosen not to fit, so that a list is fetched and takes the place of what the
    // account knows of today.
    m_Account->OrderChecksum({.nChecksum = 1, .nOrderCount = 1});
    Answer(History(std::move(orders)));
  };
  ASSERT_TRUE(close());
  // The closing order is sent but not confirmed. If the empty list removed it, the position could
  // be sold a second time.
  restore({});
  EXPECT_FALSE(close()) << "in flight";
  const KrellOrderRec report = Report(request, New);
  m_Account->NewOrderFull(report);
  restore({report});
  EXPECT_FALSE(close()) << "at the exchange";
  // Here the server had already reported the order, so its absence from the list means that it is
  // gone, and the position may be closed again.
  restore({});
  EXPECT_TRUE(close()) << "the server has no such order";
  m_Account->NewOrderFull(Report(request, New));
  EXPECT_FALSE(close());
}

// It may have ended over night: a refused cancellation says so, unless it has never reached the server.
TEST_F(AccountOrders, ClosesAPositionWhoseOrderTheServerDoesNotCancel) {
  TRoteamentoBasicPosition::AnswerTime = std::chrono::milliseconds(0);
  AccountOpenPositionRec open;
  open.AssetID = {"PETR4", 'B', 0};
  open.apConsolidated = {TKrellOrderSide::Buy, 100, 30};
  m_Account->UpdateOpenPosition(open);
  KrellNewOrderRec request = Request(31);
  request.Side = TKrellOrderSide::Sell;
  KrellOrderRec report = Report(request, New);
  report.Validade = TOrderValidity::GoodTillCancel;
  report.octClosing = TKrellClosingType::FullClosing;
  m_Account->NewOrderFull(report);
  ++m_Events.m_dtNow;
  m_Account->DateChanged();
  // An ASSERT in a lambda ends the lambda and not the test, so the checks that follow still run.
  const auto cancel = [&](TMessageID id, TOrderEventStatus result) {
    ASSERT_TRUE(m_Account->AddOrderCancel(report.strClOrdID, id, m_strError, {})) << m_strError;
    m_Account->NewMessageResult({.nMessageID = id, .ResultCode = result});
  };
  const auto close = [&] { return Close(Request(31), m_Account->GetAccountDescription()); };
  // This result says just that the server was not reached. The old order may still be open, so
  // closing remains blocked; the broker's refusal of request 51 is an answer and lifts the block.
  cancel(TMessageID{50}, TOrderEventStatus::NotConnectedServer);
  EXPECT_FALSE(close());
  cancel(TMessageID{51}, TOrderEventStatus::RejectedBroker);
  EXPECT_TRUE(close()) << m_strError;
}

// From the last change on that it knows of, whether that order is still open or not.
TEST_F(AccountOrders, AsksForWhatHasChangedSince) {
  TakeFirstLists();
  const KrellNewOrderRec first = Request(), second = Request();
  // Gives 0 unless exactly one request was sent, so that a missing or a doubled one can't pass for
  // an expected date.
  const auto start = [&] {
    m_Account->ClearRequests();
    m_Feed.Take();
    m_Account->RequestOrderHistory();
    const auto sent = Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY);
    return sent.size() == 1 ? sent[0].dtStart : 0;
  };
  EXPECT_EQ(start(), kToday);
  m_Account->NewOrderFull(Report(first, New));
  EXPECT_EQ(start(), m_Events.m_dtNow);
  m_Account->NewOrderFull(Report(second, Filled, 100));
  EXPECT_EQ(start(), m_Events.m_dtNow) << "closed after the open one has changed";
  m_Account->NewOrderFull(Report(first, PartiallyFilled, 40));
  EXPECT_EQ(start(), m_Events.m_dtNow);
}

// Behind today, for what other programs have sent unheard: it may be open. No further back than one request
// goes.
TEST_F(AccountOrders, AsksForTheDaysOnWhichNobodyListened) {
  // Notes for each request how many days ago it starts and ends: {8, 1} runs from 8 days ago until
  // yesterday. Three rounds of answers also catch a request that is sent after an earlier answer.
  const auto daysAsked = [&] {
    std::vector<std::pair<int, int>> days;
    for (int list = 0; list < 3; ++list) {
      for (const KrellOrderHistoryRec& request : Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY)) {
        days.emplace_back(m_Events.m_dtNow - request.dtStart,
                          DatePartOf(m_Events.m_dtNow) - DatePartOf(request.dtEnd));
      }
      Answer();
    }
    return days;
  };
  using TDays = std::vector<std::pair<int, int>>;
  m_Account->RequestOrderHistory();
  EXPECT_EQ(daysAsked(), (TDays{{0, 0}, {8, 1}})) << "never heard of";
  m_Broker.m_State = TBrokerConnectionState::hcsDisconnected;
  m_Account->ClearRequests();
  m_Broker.m_State = TBrokerConnectionState::hcsBrokerConnected;
  m_Events.m_dtNow += 3;
  // The test requests nothing itself here: once the date changes, the account asks for today and
  // for the 3 days since the line was lost.
  m_Account->DateChanged();
  EXPECT_EQ(daysAsked(), (TDays{{0, 0}, {3, 1}}));
  // The line has stood since the last answers, so nothing can have been missed and today alone is
  // enough.
  m_Account->RequestOrderHistory();
  EXPECT_EQ(daysAsked(), (TDays{{0, 0}}));
}

// Before that, none of the known ones can have changed.
TEST_F(AccountOrders, AsksForNoDayBeforeTheLastChangeOfAnOpenOrder) {
  // Loses the line, lets days pass and begins a new day. The feed is emptied before the request,
  // so at(0) is the first one of the new connection.
  const auto reconnect = [&](TDateTime pause) {
    m_Broker.m_State = TBrokerConnectionState::hcsDisconnected;
    m_Account->ClearRequests();
    m_Broker.m_State = TBrokerConnectionState::hcsBrokerConnected;
    m_Events.m_dtNow += pause;
    m_Account->BeginDay();
    m_Feed.Take();
    m_Account->RequestOrderHistory();
    return Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).at(0).dtStart;
  };
  EXPECT_EQ(reconnect(30), kToday + 30);
  KrellOrderRec report = Report(Request(), New);
  report.Validade = TOrderValidity::GoodTillCancel;
  m_Account->NewOrderFull(report);
  // It is day 32 now, but the open order last changed on day 30, so the request has to reach back
  // to there.
  EXPECT_EQ(reconnect(2), kToday + 30);
  EXPECT_EQ(reconnect(0), kToday + 30) << "the answer has not come";
  for (int list = 0; list < 2; ++list) Answer();
  // The two answers have brought the account up to day 32. On day 33 it is enough to start from
  // there, although the order itself is older.
  EXPECT_EQ(reconnect(1), kToday + 32);
}

TEST_F(AccountOrders, HearsThatAChangeOfAnOlderOrderWasRefused) {
  const KrellOrderRec report = Report(Request(), New);
  KrellOrderHistoryListRec history;
  history.bHistory = true;
  history.lstOrderHistory = {report};
  m_Account->HasOrdersInInterval(kToday - 3, kToday - 1, "Test");
  Answer(history);
  ASSERT_TRUE(m_Account->AddOrderCancel("S1001", TMessageID{5'000}, m_strError, {})) << m_strError;
  // A message id that belongs to no request gives null. The right one finds the order among the
  // older ones even though the refusal has no server id, and the order stays as it was.
  EXPECT_FALSE(m_Account->NewMessageResult(Refusal(TMessageID{5'001})));
  const TRoteamentoOrder* const order = m_Account->NewMessageResult(Refusal(TMessageID{5'000}));
  ASSERT_TRUE(order);
  EXPECT_EQ(order->Status(), New);
}

// ---- Intervals

TEST_F(AccountOrders, AsksForMissingDaysInPieces) {
  EXPECT_FALSE(m_Account->HasOrdersInInterval(kToday - 10, kToday - 1, "Test"));
  EXPECT_FALSE(m_Account->HasOrdersInInterval(kToday - 10, kToday - 1, "Test"));  // nothing twice
  std::vector<std::pair<int, int>> days;
  // A request covers 8 days here, from 10 to 3 days ago, and the next one the 2 days that remain.
  // The third round is there to show a piece too many.
  for (int i = 0; i < 3; ++i) {
    for (const KrellOrderHistoryRec& request : Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY))
      days.emplace_back(kToday - request.dtStart, kToday - DatePartOf(request.dtEnd));
    Answer();
  }
  EXPECT_EQ(days, (std::vector<std::pair<int, int>>{{10, 3}, {2, 1}}));
  EXPECT_TRUE(m_Account->HasOrdersInInterval(kToday - 10, kToday - 1, "Test"));

  m_Account->RequestOrderHistory();
  Answer();
  EXPECT_TRUE(m_Account->HasOrdersInInterval(kToday, 2'958'465, "Test")) << "there are no orders of tomorrow";
  // Without a connection the missing days are still said to be missing, but no request may be put
  // on the feed.
  m_Broker.m_State = TBrokerConnectionState::hcsDisconnected;
  m_Feed.Take();
  EXPECT_FALSE(m_Account->HasOrdersInInterval(kToday - 30, kToday, "Test"));
  EXPECT_TRUE(m_Feed.Take().empty());
}

TEST_F(AccountOrders, ListsEachOrderOfAnIntervalOnce) {
  m_Account->RequestOrderHistory();
  Answer();
  KrellOrderRec closed = Report(Request(), Filled, 100);
  closed.nTaskID = 5;
  m_Account->NewOrderFull(closed);
  Send(Request());
  Send(Request());  // neither has an id of the server
  // The two orders without a server id must not be taken for the same one, else this would be 2
  // instead of 3.
  EXPECT_EQ(OrdersOf(kToday, kToday + 0.99).size(), 3U);
  EXPECT_EQ(OrdersOf(kToday, kToday + 0.99, 5).size(), 1U);
}

// It was sent on an earlier day and is good until it is cancelled.
TEST_F(AccountOrders, HasAnOrderOnceThatGoesOnToday) {
  const KrellNewOrderRec request = Request();
  KrellOrderRec report = Report(request, New);
  // Created at noon two days ago, so it lies within the interval asked for below and comes with
  // the earlier orders.
  report.dtCreationDate = kToday - 1.5;
  KrellOrderHistoryListRec history;
  history.lstOrderHistory = {report};
  m_Account->HasOrdersInInterval(kToday - 2, kToday, "Test");
  Answer(history);
  EXPECT_TRUE(m_Account->AddOrderCancel("S1001", TMessageID{50}, m_strError, {}));
  m_Account->NewOrderFull(Report(request, Canceled));
  // This list still has the order as New. It must neither bring it back a second time nor undo the
  // cancellation.
  Answer(history);  // late
  const std::list<TOrderValues> orders = OrdersOf(kToday - 2, kToday + 0.99);
  ASSERT_EQ(orders.size(), 1U);
  EXPECT_EQ(orders.front().Status, Canceled);
}

// The server gives an id again once its order is over.
TEST_F(AccountOrders, LeavesAnOldOrderAloneWhenItsIdComesAgain) {
  KrellOrderRec old = Report(Request(), Filled, 100);
  old.dtCreationDate = old.dtCloseDate = kToday - 1.5;
  KrellOrderHistoryListRec history;
  history.lstOrderHistory = {old};
  m_Account->HasOrdersInInterval(kToday - 2, kToday, "Test");
  Answer(history);
  KrellOrderRec report = Report(Request(), New);
  // Another order under the same server id. It has to start on its own among those of today; an
  // update by id alone would turn the filled order of the history into a new one.
  report.strClOrdID = old.strClOrdID;
  m_Account->NewOrderFull(report);
  ASSERT_EQ(m_Account->OrdersHistory().Count(), 1U);
  EXPECT_EQ(m_Account->OrdersHistory().NewestFirst().front().Status(), Filled);
  ASSERT_EQ(m_Account->OrdersToday().Count(), 1U);
  EXPECT_EQ(m_Account->OrdersToday().NewestFirst().front().Status(), New);
}

// The cancellation of an order of a sub-account was held back, sent and refused: its position can be closed.
TEST_F(AccountOrders, ClosesThePositionOfASubAccountAfterARefusedCancellation) {
  NewAccount(TUserType::utPropOffice);
  m_Account->UpdateSubAccountDefinition({{.strSubAccountID = "A", .bValid = true}});
  AccountOpenPositionRec open;
  open.strSubAccountID = "A";
  open.AssetID = {"PETR4", 'B', 0};
  open.apConsolidated = {TKrellOrderSide::Buy, 100, 30};
  m_Account->UpdateOpenPosition(open);
  KrellNewOrderRec request = Request();
  request.strSubAccountID = "A";
  TRoteamentoOrder* const order = Send(request);
  ASSERT_TRUE(order) << m_strError;
  m_Account->AddPendingCancelOrders({order}, TOrderSourceType::OrderListRotForm, "digest", "A");
  // With this report the order gets its server id, so the waiting cancellation goes out and the
  // position of the sub-account waits for the answer.
  m_Account->NewOrderFull(Report(request, New));
  ASSERT_EQ(m_Broker.m_lstCancelled.size(), 1U);
  const auto close = [&] {
    return Close(Request(), m_Account->GetSubAccountByID("A")->GetAccountDescription());
  };
  EXPECT_FALSE(close());
  EXPECT_EQ(m_strError, "Waiting confirmation of cancel. You can send an order of your own at any time.");
  // The order's message id is that of the cancellation by now. Its refusal has to reach the
  // position of the sub-account, or closing would stay blocked.
  m_Account->NewMessageResult(Refusal(order->MessageID(), order->ClOrdID()));
  EXPECT_TRUE(close()) << m_strError;
}

TEST_F(AccountOrders, ResetsOneSubAccount) {
  NewAccount(TUserType::utPropOffice);
  m_Account->UpdateSubAccountDefinition(
      {{.strSubAccountID = "A", .bValid = true}, {.strSubAccountID = "B", .bValid = true}});
  KrellNewOrderRec a = Request(), b = Request();
  a.strSubAccountID = "A";
  b.strSubAccountID = "B";
  TRoteamentoOrder* const order = Send(a);
  ASSERT_TRUE(order);
  Send(b);
  for (const KrellNewOrderRec& request : {a, b}) {
    KrellOrderRec report = Report(request, PartiallyFilled, 40);
    // One fill of 40 at 30 for each sub-account, so that both have a trade, an open operation and
    // an open rest to lose.
    report.lstTrade = {{report.dtLastUpdate, 30, 40, TExecutionType::extTrade, "1"}};
    m_Account->NewOrderFull(report);
  }
  // The asset of the main account gathers both sub-accounts, which is why resetting A must take
  // away one of the two operations and leave that of B.
  const TRoteamentoAccountAsset& asset = *m_Account->GetPositionAsset(a.AssetID, 0);
  EXPECT_EQ(asset.OpenOperations().Count(), 2U);
  m_Account->AddPendingCancelOrders({order}, {}, "digest", "A");
  // Ordered were 100 and traded 40, so 60 are still open; after the reset it has to be 0.
  EXPECT_EQ(m_Account->GetSubAccountByID("A")->GetQtdOpensOrders(a.AssetID, TKrellOrderSide::Buy, 0), 60);
  m_Account->ClearAccountReset("A");
  EXPECT_EQ(asset.TodayTrades().All().size(), 1U);
  EXPECT_EQ(asset.OpenOperations().Count(), 1U);
  EXPECT_EQ(m_Account->GetOrderCount(false), 1U);
  EXPECT_FALSE(m_Account->HasPendingCancelOrders());
  EXPECT_EQ(m_Account->GetSubAccountByID("A")->GetQtdOpensOrders(a.AssetID, TKrellOrderSide::Buy, 0), 0);
}

}  // namespace
}  // namespace kestro
