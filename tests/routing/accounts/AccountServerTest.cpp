// An account against a plain model of the routing server, in random order: whatever happens, both end with
// the same orders.

#include <algorithm>
#include <atomic>
#include <deque>
#include <functional>
#include <random>
#include <thread>

#include "AccountWorld.h"
#include "core/WindowMessages.h"
#include "routing/orders/RoutingLock.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {
namespace {

using enum TKrellOrderStatus;
using test::kToday;

class AccountServer : public test::AccountWorld {
 protected:
  using TDelivery = std::function<void()>;

  int Pick(int below) { return static_cast<int>(m_Random() % static_cast<unsigned>(below)); }

  // ---- The server

  // The new state of an order, told to the account.
  void Change(KrellOrderRec& order, const std::function<void(KrellOrderRec&)>& change) {
    change(order);
    order.nEventID = ++m_nLastEvent;
    order.nLeavesQtd = IsClosedStatus(order.Status) ? 0 : order.nQtd - order.nCumQtd;
    order.dtLastUpdate = m_Events.m_dtNow = AddMillisecondsTo(m_Events.m_dtNow, 10);
    order.dtCloseDate = IsClosedStatus(order.Status) ? order.dtLastUpdate : 0;
    m_Reports.push_back([this, order] { m_Account->NewOrderFull(order); });
  }
  void Refuse(TMessageID id, const std::string& clOrdID) {
    KrellMessageResultRec result{.nMessageID = id, .ResultCode = TOrderEventStatus::RejectedBroker};
    result.strMessage = "No";
    result.strClOrdID = clOrdID;
    m_Results.push_back([this, result] { m_Account->NewMessageResult(result); });
  }
  void TakeNewOrder(const KrellNewOrderRec& request) {
    if (Pick(10) == 0) return Refuse(request.nMessageID, "");
    KrellOrderRec& order = m_Orders.emplace_back(Report(request, New));
    order.strClOrdID = "S" + std::to_string(m_Orders.size());
    Change(order, [](KrellOrderRec&) {});
  }
  void TakeRequest(size_t index, TMessageID id, int64_t newQuantity) {
    KrellOrderRec& order = m_Orders[index];
    if (IsClosedStatus(order.Status) || Pick(4) == 0) return Refuse(id, order.strClOrdID);
    Change(order, [&](KrellOrderRec& changed) {
      changed.nMessageID = id;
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
             const int64_t quantity = std::min<int64_t>(order.nQtd - order.nCumQtd, 1 + Pick(60));
             order.nCumQtd += quantity;
             order.Status = order.nCumQtd == order.nQtd ? Filled : PartiallyFilled;
             order.lstTrade.push_back({m_Events.m_dtNow, order.dPrice, quantity, TExecutionType::extTrade,
                                       std::to_string(order.lstTrade.size())});
           });
  }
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
        for (const KrellOrderRec& order : m_Orders) {
          if (order.dtLastUpdate >= request->dtStart) history.lstOrderToday.push_back(order);
        }
        m_Histories.push_back([this, history] { m_Account->OrderHistory(history); });
      } else if (letter.Message.id == WM_KRELL_ORDER_CHECKSUM) {
        const KrellOrderHistoryChecksumRec checksum{.nChecksum = Checksum(),
                                                    .nOrderCount = static_cast<int32_t>(m_Orders.size())};
        m_Checksums.push_back([this, checksum] { m_Account->OrderChecksum(checksum); });
      }
    }
  }

  // ---- The user

  void SendOrder() {
    const KrellNewOrderRec request = Request(30 + Pick(5), 100 + Pick(100));
    ASSERT_TRUE(Send(request)) << m_strError;
    m_Requests.push_back([this, request] { TakeNewOrder(request); });
  }
  void ChangeOrCancel() {
    if (m_Orders.empty()) return;
    const auto index = static_cast<size_t>(Pick(static_cast<int>(m_Orders.size())));
    const std::string id = m_Orders[index].strClOrdID;
    const TMessageID message = m_Broker.GetNewMessageID({}, 0);
    const int64_t quantity = Pick(2) == 0 ? 0 : 100 + Pick(100);
    const bool isSent =
        quantity == 0 ? m_Account->AddOrderCancel(id, message, m_strError, {})
                      : m_Account->AddOrderChange(id, message, -1, -1, quantity, m_strError, {}) != nullptr;
    if (isSent)
      m_Requests.push_back([this, index, message, quantity] { TakeRequest(index, message, quantity); });
  }
  // What was on its way to the account is lost; what it had sent may still arrive.
  void Reconnect() {
    for (auto* const queue : {&m_Reports, &m_Results, &m_Histories, &m_Checksums}) queue->clear();
    m_Feed.Take();
    m_Account->ClearRequests();
    m_Account->RequestOrderHistory();
  }

  // One message of any kind; those of a kind keep their order.
  bool Deliver() {
    Serve();
    std::vector<std::deque<TDelivery>*> queues;
    for (auto* const queue : {&m_Requests, &m_Reports, &m_Results, &m_Histories, &m_Checksums}) {
      if (!queue->empty()) queues.push_back(queue);
    }
    if (queues.empty()) return false;
    std::deque<TDelivery>& queue = *queues[static_cast<size_t>(Pick(static_cast<int>(queues.size())))];
    const TDelivery next = std::move(queue.front());
    queue.pop_front();
    next();
    return true;
  }

  void ExpectSameOrders() {
    size_t known = 0;
    for (const TRoteamentoOrder& order : m_Account->OrdersToday().Orders()) known += order.IsReported();
    EXPECT_EQ(known, m_Orders.size());
    EXPECT_EQ(m_Account->OrdersToday().Checksum(), Checksum());
    for (const KrellOrderRec& expected : m_Orders) {
      const TRoteamentoOrder* const order = m_Account->GetOrder(expected.strClOrdID, TLocalOrderID::None);
      ASSERT_TRUE(order) << expected.strClOrdID;
      EXPECT_EQ(order, m_Account->GetOrder("", expected.nKestroID));
      EXPECT_EQ(order->Status(), expected.Status) << expected.strClOrdID;
      EXPECT_EQ(order->TradedQtd(), expected.nCumQtd);
      EXPECT_EQ(order->Qtd(), expected.nQtd);
      EXPECT_FALSE(order->IsRequestPending());
    }
    // The position knows each trade once.
    int64_t traded = 0, held = 0;
    for (const KrellOrderRec& order : m_Orders) traded += order.nCumQtd;
    if (const TRoteamentoAccountAsset* const asset = m_Account->GetPositionAsset({"PETR4", 'B', 0}, 0)) {
      for (const PositionTradeRec& trade : asset->TodayTrades()) held += trade.nQtd;
    }
    EXPECT_EQ(held, traded);
    for (const TOrderValues& told : m_Events.m_lstTold) {
      const bool isKnown = std::ranges::any_of(
          m_Orders, [&](const KrellOrderRec& order) { return order.nKestroID == told.nKestroID; });
      EXPECT_NE(told.Status == OrderNotCreated, isKnown) << "told of a living order that it does not exist";
    }
  }

  std::mt19937 m_Random;
  std::vector<KrellOrderRec> m_Orders;
  std::deque<TDelivery> m_Requests, m_Reports, m_Results, m_Histories, m_Checksums;
};

TEST_F(AccountServer, BothHaveTheSameOrdersInTheEnd) {
  for (unsigned seed = 0; seed < 300 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    m_Random.seed(seed);
    m_Orders.clear();
    m_Events.m_lstTold.clear();
    TRoteamentoAccount::ConfirmationTime = std::chrono::minutes(1);
    NewAccount();
    for (int step = 0; step < 600; ++step) {
      const int action = Pick(100);
      if (action < 12) {
        SendOrder();
      } else if (action < 24) {
        ChangeOrCancel();
      } else if (action < 40) {
        Trade();
      } else if (action < 43) {
        m_Account->RequestOrderHistory();
      } else if (action < 44) {
        Reconnect();
      } else {
        Deliver();
      }
    }
    while (Deliver()) continue;
    EXPECT_TRUE(m_Events.m_lstTold.empty());
    // A minute later all that got lost is told.
    TRoteamentoAccount::ConfirmationTime = {};
    m_Account->RequestOrderHistory();
    while (Deliver()) continue;
    ExpectSameOrders();
  }
}

// Two hosts send and look while the server fills what they have sent.
TEST_F(AccountServer, ServesSeveralThreads) {
  constexpr int64_t kOrders = 500;
  std::atomic<int64_t> reported = 0;
  const auto host = [&] {
    for (int64_t i = 0; i < kOrders; ++i) {
      TRoutingGuard guard(g_RoutingLock);
      const KrellNewOrderRec request = Request();
      ASSERT_TRUE(Send(request));
      m_Requests.push_back(
          [this, request] { m_Account->NewOrderFull(Report(request, Filled, request.nQtd)); });
      int64_t closed = 0;
      for (const TRoteamentoOrder& order : m_Account->OrdersToday().Orders()) closed += order.IsClosed();
      ASSERT_EQ(closed, reported);
    }
  };
  std::thread first(host), second(host);
  while (reported < 2 * kOrders) {
    TRoutingGuard guard(g_RoutingLock);
    if (m_Requests.empty()) continue;
    m_Requests.front()();
    m_Requests.pop_front();
    ++reported;
  }
  first.join();
  second.join();
  EXPECT_EQ(m_Account->GetOrderCount(false), static_cast<size_t>(2 * kOrders));
}

}  // namespace
}  // namespace kestro
