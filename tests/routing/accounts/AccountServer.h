/*
 * Plays a routing server against a real account: m_Orders holds what the server believes, and the
 * account must come to believe the same. The user's actions call the account first and then put
 * the request in a queue. When a request is delivered, it changes m_Orders or is refused, and the
 * answer waits in a queue of its own. Serve turns what the account wrote to the feed into lists
 * and checksums, and Deliver runs the head of one queue picked at random. So messages of different
 * kinds overtake each other. The Expect methods compare both sides and need empty queues first.
 */
#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "core/WindowMessages.h"
#include "routing/accounts/AccountWorld.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro::test {

// An account and a plain model of the routing server, which answers it in random order.
class AccountServer : public AccountWorld {
 protected:
  using enum TKrellOrderStatus;
  using TDelivery = std::function<void()>;

  // Gives 0 to below - 1. The argument must be positive, so callers that pick from a list leave
  // first when it is empty. All chance comes from m_Random, so a seed repeats a run.
  int Pick(int below) { return static_cast<int>(m_Random() % static_cast<unsigned>(below)); }

  // ---- The server

  // The new state of an order, told to the account.
  void Change(KrellOrderRec& order, const std::function<void(KrellOrderRec&)>& change) {
    // Runs first, because the fields below are worked out from the status and quantities it
    // leaves. An order of 150 with 60 traded gets nLeavesQtd 90; once it is cancelled it gets 0.
    change(order);
    order.nEventID = ++m_nLastEvent;
    order.nLeavesQtd = IsClosedStatus(order.Status) ? 0 : order.nQtd - order.nCumQtd;
    // The clock moves on with each change, so a later report of an order also has a later update
    // time. Serve selects orders by that time.
    order.dtLastUpdate = m_Events.m_dtNow = AddMillisecondsTo(m_Events.m_dtNow, 10);
    order.dtCloseDate = IsClosedStatus(order.Status) ? order.dtLastUpdate : 0;
    // Captures a copy: the account gets the order as it was at this change, even if m_Orders has
    // since changed, grown or lost it.
    m_Reports.push_back([this, order] { m_Account->NewOrderFull(order); });
  }
  // Goes through m_Results and not m_Reports, so a refusal can overtake an older report or arrive
  // after a newer one.
  void Refuse(TMessageID id, const std::string& clOrdID) {
    KrellMessageResultRec result{.nMessageID = id, .ResultCode = TOrderEventStatus::RejectedBroker};
    result.strMessage = "No";
    result.strClOrdID = clOrdID;
    m_Results.push_back([this, result] { m_Account->NewMessageResult(result); });
  }
  void TakeNewOrder(const KrellNewOrderRec& request) {
    // One in ten is refused. The order has no server id yet, so only the message id tells the
    // account which request is meant.
    if (Pick(10) == 0) return Refuse(request.nMessageID, "");
    KrellOrderRec& order = m_Orders.emplace_back(Report(request, New));
    // Inserted before the id is formed from the size: the first order becomes S1. The set keeps
    // its entries at midnight, so an id is not given out again when m_Orders shrinks.
    m_Created.insert(order.nKestroID);
    order.strClOrdID = "S" + std::to_string(m_Created.size());
    // Nothing more to change: this gives the order its next event number and queues its first
    // report.
    Change(order, [](KrellOrderRec&) {});
  }
  void TakeRequest(const std::string& clOrdID, TMessageID id, int64_t newQuantity) {
    const auto order = std::ranges::find(m_Orders, clOrdID, &KrellOrderRec::strClOrdID);
    // The request may have waited while the order was filled, cancelled or dropped at midnight, so
    // it is looked up only now. Of the requests that could be met, one in four is refused as well.
    if (order == m_Orders.end() || IsClosedStatus(order->Status) || Pick(4) == 0) return Refuse(id, clOrdID);
    Change(*order, [&](KrellOrderRec& changed) {
      changed.nMessageID = id;
      // A quantity that has already been traded leaves nothing open, so it closes the order. With
      // 120 traded, a change to 110 cancels while one to 150 leaves 30 open. A cancel comes as 0
      // and takes the same branch.
      if (newQuantity > changed.nCumQtd) {
        changed.nQtd = newQuantity;
      } else {
        changed.Status = Canceled;
      }
    });
  }
  void Trade() {
    std::vector<size_t> open;
    for (size_t i = 0; i < m_Orders.size(); ++i) {
      if (!IsClosedStatus(m_Orders[i].Status)) open.push_back(i);
    }
    if (open.empty()) return;
    Change(m_Orders[open[static_cast<size_t>(Pick(static_cast<int>(open.size())))]],
           [&](KrellOrderRec& order) {
             // Draws 1 to 60, but no more than is left, so nCumQtd cannot pass nQtd. With 80 of
             // 100 traded, a draw of 45 trades 20 and the order is Filled.
             const int64_t quantity = std::min<int64_t>(order.nQtd - order.nCumQtd, 1 + Pick(60));
             order.nCumQtd += quantity;
             order.curBrokerage.raw += 100 * quantity;
             order.Status = order.nCumQtd == order.nQtd ? Filled : PartiallyFilled;
             // The trade has the clock from before Change moves it on. Its id is its place within
             // the order, "0" for the first, so it is unique only together with the order.
             order.lstTrade.push_back({m_Events.m_dtNow, order.dPrice, quantity, TExecutionType::extTrade,
                                       std::to_string(order.lstTrade.size())});
           });
  }
  // Uses the account's own order class for each record, so both sides count the same way. A sum
  // does not depend on the sequence of the orders, and unsigned overflow simply wraps.
  uint32_t Checksum() {
    uint32_t sum = 0;
    for (const KrellOrderRec& order : m_Orders) sum += TRoteamentoOrder(*m_Account, order).Checksum();
    return sum;
  }
  // Answers what the account has asked for in the meantime.
  void Serve() {
    for (auto& letter : m_Feed.Take()) {
      const auto request = letter.Message.Take<KrellOrderHistoryRec>();
      if (letter.Message.id == WM_KRELL_ORDER_HISTORY) {
        KrellOrderHistoryListRec history;
        // An open order last changed at 45000.6 is asked for from 45001 on, when the clock is at
        // that day: with the flag it is listed, without it the time test below leaves it out.
        const bool hasOlder = m_bListsOlder && request->dtStart <= DatePartOf(m_Events.m_dtNow);
        for (const KrellOrderRec& order : m_Orders) {
          if (hasOlder || order.dtLastUpdate >= request->dtStart) history.lstOrderToday.push_back(order);
        }
        for (const KrellOrderRec& order : m_Past) {
          if (order.dtLastUpdate >= request->dtStart) history.lstOrderHistory.push_back(order);
        }
        // Ties the list to the request that asked for it.
        history.nMessageID = request->nMessageID;
        // Never before a report that is older
        m_Reports.push_back([this, history] { m_Account->OrderHistory(history); });
      } else if (letter.Message.id == WM_KRELL_ORDER_CHECKSUM) {
        // Worked out now, not on delivery, so it describes the orders at the time of asking.
        // Having its own queue, it can reach the account before reports of orders it already
        // counts.
        const KrellOrderHistoryChecksumRec checksum{.nChecksum = Checksum(),
                                                    .nOrderCount = static_cast<int32_t>(m_Orders.size())};
        m_Checksums.push_back([this, checksum] { m_Account->OrderChecksum(checksum); });
      }
    }
  }

  // ---- The user

  std::string PickSubAccount() {
    return m_SubAccounts[static_cast<size_t>(Pick(static_cast<int>(m_SubAccounts.size())))];
  }
  void SendOrder() {
    // Prices run from 30 to 34 and quantities from 100 to 199. The server sees the order only
    // after the account has accepted it.
    KrellNewOrderRec request = Request(30 + Pick(5), 100 + Pick(100));
    request.strSubAccountID = PickSubAccount();
    ASSERT_TRUE(Send(request)) << m_strError;
    m_Requests.push_back([this, request] { TakeNewOrder(request); });
  }
  void ChangeOrCancel() {
    if (m_Orders.empty()) return;
    const auto index = static_cast<size_t>(Pick(static_cast<int>(m_Orders.size())));
    // Copied, because m_Orders may look different by the time the queued request runs. The order
    // may be closed, or one whose report the account has not had yet; if the account declines,
    // nothing is sent.
    const std::string id = m_Orders[index].strClOrdID;
    const TMessageID message = m_Broker.GetNewMessageID({}, 0);
    // Half are cancels, written as 0. The others may ask for less than has been traded by then,
    // which TakeRequest turns into a cancel.
    const int64_t quantity = Pick(2) == 0 ? 0 : 100 + Pick(100);
    const bool isSent =
        quantity == 0 ? m_Account->AddOrderCancel(id, message, m_strError, {})
                      : m_Account->AddOrderChange(id, message, -1, -1, quantity, m_strError, {}) != nullptr;
    if (isSent) m_Requests.push_back([this, id, message, quantity] { TakeRequest(id, message, quantity); });
  }
  // Orders that are closed are none of the new day. The others go on.
  void Midnight() {
    // The copy must come before the erase, or the closed orders would be missing from later lists
    // of history.
    std::ranges::copy_if(m_Orders, std::back_inserter(m_Past),
                         [](const KrellOrderRec& order) { return IsClosedStatus(order.Status); });
    std::erase_if(m_Orders, [](const KrellOrderRec& order) { return IsClosedStatus(order.Status); });
    // Start of the next day: 45000.5 becomes 45001. The clock is set before the account is told,
    // so that it reads the new date if it asks.
    m_Events.m_dtNow = DatePartOf(m_Events.m_dtNow) + 1;
    m_Account->DateChanged();
  }
  // What was on its way to the account is lost; what it had sent may still arrive.
  void Reconnect() {
    // m_Requests is left out on purpose of the model: the server still works through it after the
    // break. The reports lost here have to come back with the list asked for below.
    for (auto* const queue : {&m_Reports, &m_Results, &m_Checksums}) queue->clear();
    m_Feed.Take();
    m_Broker.m_State = TBrokerConnectionState::hcsDisconnected;
    // Called while the broker is disconnected; the new list is asked for only once it is connected
    // again.
    m_Account->ClearRequests();
    m_Broker.m_State = TBrokerConnectionState::hcsBrokerConnected;
    m_Account->RequestOrderHistory();
  }

  // One message of any kind; those of a kind keep their order.
  bool Deliver() {
    // First, so that what the account asked for during the last delivery counts too. False
    // therefore means that nothing is left on either side, and a loop on Deliver ends only then.
    Serve();
    std::vector<std::deque<TDelivery>*> queues;
    for (auto* const queue : {&m_Requests, &m_Reports, &m_Results, &m_Checksums}) {
      if (!queue->empty()) queues.push_back(queue);
    }
    if (queues.empty()) return false;
    // Each queue that is not empty has the same chance, however long it is.
    std::deque<TDelivery>& queue = *queues[static_cast<size_t>(Pick(static_cast<int>(queues.size())))];
    const TDelivery next = std::move(queue.front());
    queue.pop_front();
    next();
    return true;
  }

  // A position knows each trade of its orders once, and what it cost. All of them buy: so all are still open.
  void ExpectItsTrades(const std::string& subAccount) {
    SCOPED_TRACE("sub-account " + subAccount);
    // The first six sums separate the whole life of an order from today. One that traded 40
    // yesterday and 20 today adds 60 to traded and 20 to tradedToday.
    int64_t traded = 0, tradedToday = 0, brokerage = 0, leaves = 0, held = 0, open = 0;
    for (const KrellOrderRec& order : m_Orders) {
      // The empty id takes in the orders of the sub-accounts as well, since the account's own
      // position covers them.
      if (!subAccount.empty() && order.strSubAccountID != subAccount) continue;
      for (const KrellTradeRec& trade : order.lstTrade)
        tradedToday += SameWholeDay(trade.dtDate, m_Events.m_dtNow) ? trade.nQtd : 0;
      traded += order.nCumQtd;
      brokerage += order.curBrokerage.raw;
      leaves += order.nLeavesQtd;
    }
    const TAssetIdentifier stock{"PETR4", 'B', 0};
    const TRoteamentoBasicAccount* const account =
        subAccount.empty() ? m_Account.get()
                           : static_cast<TRoteamentoBasicAccount*>(m_Account->GetSubAccountByID(subAccount));
    EXPECT_EQ(account->GetQtdOpensOrders(stock, TKrellOrderSide::Buy, 0), leaves);
    const TRoteamentoAccountAsset* const asset = account->Position()->GetPositionAsset(stock, 0);
    // A missing asset is fine only where nothing has traded.
    ASSERT_TRUE(asset || traded == 0);
    if (!asset) return;
    for (const PositionTradeRec& trade : asset->TodayTrades().All()) held += trade.nQtd;
    for (size_t i = 0; i < asset->OpenOperations().Count(); ++i) open += asset->OpenOperations()[i].nQtd;
    EXPECT_EQ(held, tradedToday);
    EXPECT_EQ(open, traded);
    // Compared with the brokerage over the whole life of today's orders, including what they cost
    // before midnight.
    EXPECT_EQ(asset->TodayBrokerage().raw, brokerage);
  }

  void ExpectSameOrders() {
    size_t known = 0;
    // Orders the server has not reported are left out, as the server has no counterpart for them.
    for (const TRoteamentoOrder& order : m_Account->OrdersToday().Orders()) known += order.IsReported();
    EXPECT_EQ(known, m_Orders.size());
    EXPECT_EQ(m_Account->OrdersToday().Checksum(), Checksum());
    for (const KrellOrderRec& expected : m_Orders) {
      const TRoteamentoOrder* const order = m_Account->GetOrder(expected.strClOrdID, TLocalOrderID::None);
      ASSERT_TRUE(order) << expected.strClOrdID;
      // Compares pointers: the server's id and the local id must lead to the same object, not to
      // two copies.
      EXPECT_EQ(order, m_Account->GetOrder("", expected.nKestroID));
      EXPECT_EQ(order->Status(), expected.Status) << expected.strClOrdID;
      EXPECT_EQ(order->TradedQtd(), expected.nCumQtd);
      EXPECT_EQ(order->Qtd(), expected.nQtd);
      EXPECT_FALSE(order->IsRequestPending());
    }
    for (const std::string& subAccount : m_SubAccounts) ExpectItsTrades(subAccount);
    for (const TOrderValues& told : m_Events.m_lstTold) {
      // Exactly one of the two must hold: either the account said the order was not created, or
      // the server did create it.
      EXPECT_NE(told.Status == OrderNotCreated, m_Created.contains(told.nKestroID))
          << "told of a living order that it does not exist";
      EXPECT_NE(told.Status, Expired) << "told of a living order that its time is over";
    }
  }

  // Seeded anew by the test for each run.
  std::mt19937 m_Random;
  bool m_bListsOlder = true;  // names open orders in the list of today though they have not changed today
  std::vector<KrellOrderRec> m_Orders, m_Past;  // of today, and those that were over before
  std::set<TLocalOrderID> m_Created;            // on all days
  std::vector<std::string> m_SubAccounts{""};   // the empty one: the account itself
  // The first queue leads to the server, the other three to the account.
  std::deque<TDelivery> m_Requests, m_Reports, m_Results, m_Checksums;
};

}  // namespace kestro::test
