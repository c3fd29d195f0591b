// An account against a plain model of the routing server, in random order: whatever happens, both end with
// the same orders.

#include <atomic>
#include <thread>

#include "AccountServer.h"
#include "routing/orders/RoutingLock.h"

namespace kestro {
namespace {

using enum TKrellOrderStatus;
using test::kToday;

using AccountServer = test::AccountServer;

// Each seed is a run of its own: 600 random steps, then delivery until nothing is left, then a
// last list and the comparison. Even and odd seeds differ in what the server lists.
TEST_F(AccountServer, BothHaveTheSameOrdersInTheEnd) {
  // Stops after the first seed that fails, whose number the trace shows.
  for (unsigned seed = 0; seed < 300 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    m_Random.seed(seed);
    m_bListsOlder = seed % 2 == 0;
    // One fixture serves all seeds, so what the last run left is cleared here. The queues are
    // already empty, because that run delivered everything.
    m_Orders.clear();
    m_Past.clear();
    m_Created.clear();
    m_Events.m_lstTold.clear();
    // Set again for each seed, since the end of the last one put it to zero.
    TRoteamentoAccount::ConfirmationTime = std::chrono::minutes(1);
    NewAccount();
    m_SubAccounts = {"", "A", "B"};
    const std::vector<SubAccountDesc> subAccounts{{.strSubAccountID = "A", .bValid = true},
                                                  {.strSubAccountID = "B", .bValid = true}};
    m_Account->UpdateSubAccountDefinition(subAccounts);
    for (const SubAccountDesc& subAccount : subAccounts) {  // whose brokerage the server does not work out
      AccountTotalPositionRec day;
      day.strSubAccountID = subAccount.strSubAccountID;
      day.AssetID = {"PETR4", 'B', 0};
      day.curTodayServerBrokerage = -1;
      m_Account->UpdateDailyPosition(day);
    }
    for (int step = 0; step < 600; ++step) {
      // Of 100 draws, 12 send, 12 change or cancel, 16 trade and 52 go to the last two branches.
      // One in 40 of those is a midnight, which makes about eight in 600 steps.
      const int action = Pick(100);
      if (action < 12) {
        SendOrder();
      } else if (action < 24) {
        ChangeOrCancel();
      } else if (action < 40) {
        Trade();
      } else if (action < 43) {
        m_Account->RequestOrderHistory();
      } else if (action < 46 && !m_Orders.empty()) {
        // The server moves an order to another sub-account, so its trades have to move between
        // positions too.
        Change(m_Orders[static_cast<size_t>(Pick(static_cast<int>(m_Orders.size())))],
               [&](KrellOrderRec& order) { order.strSubAccountID = PickSubAccount(); });
      } else if (action < 47) {
        m_Account->UpdateSubAccountDefinition(subAccounts);
      } else if (action < 48) {
        Reconnect();
      } else if (Pick(40) == 0) {
        Midnight();
      } else {
        Deliver();
      }
    }
    while (Deliver()) continue;
    // While the minute runs, an order without an answer must not be given up.
    EXPECT_EQ(std::ranges::count(m_Events.m_lstTold, OrderNotCreated, &TOrderValues::Status), 0);
    // A minute later all that got lost is told.
    TRoteamentoAccount::ConfirmationTime = std::chrono::milliseconds(0);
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
      // Held for the whole turn: both hosts and the server loop share the account, the id counters
      // and m_Requests.
      TRoutingGuard guard(g_RoutingLock);
      const KrellNewOrderRec request = Request();
      ASSERT_TRUE(Send(request));
      m_Requests.push_back(
          [this, request] { m_Account->NewOrderFull(Report(request, Filled, request.nQtd)); });
      int64_t closed = 0;
      for (const TRoteamentoOrder& order : m_Account->OrdersToday().Orders()) closed += order.IsClosed();
      // The server loop fills an order and raises the count under one guard, so the two numbers
      // agree whenever a host holds it.
      ASSERT_EQ(closed, reported);
    }
  };
  std::thread first(host), second(host);
  while (reported < 2 * kOrders) {
    TRoutingGuard guard(g_RoutingLock);
    // Leaves the guard on each turn, which lets the hosts in to send more.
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
