// What becomes of orders whose line is lost.
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "api/ToldLines.h"
#include "api/TradingScene.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using standin::OrderRequest;
using test::ToldLines;
using test::TradingHost;
using test::WaitFor;

// The same text stands in the order that Buy() sends, so changes and cancellations here carry the
// password with which the order was placed.
constexpr char16_t kPassword[] = u"order password";

// An order as a text that says where it stands.
std::string Standing(int64_t id, int32_t status, int64_t traded, int64_t quantity) {
  // Both what the host knows and what the server knows go through this one text, so two lists can
  // be compared as strings, and a mismatch reads well in the output. Standing(7, 0, 100, 300)
  // gives "order 7 has status 0 and 100 of 300".
  return fmt::format("order {} has status {} and {} of {}", id, status, traded, quantity);
}

// TNoPatience has to stay the first base. Bases are constructed in the order in which they are
// listed, so the short confirmation time is set before TradingSession starts the host.
class TradingLosses : test::TNoPatience, public test::TradingSession {
 protected:
  // What the host can find out
  static std::vector<std::string> Listed() {
    std::vector<std::string> orders;
    // The callback is a plain function pointer, so its lambda can't capture anything, and the
    // address of the vector travels as the integer argument. The vector lives on this stack, so
    // the callback must be done with it when the call returns.
    EnumerateAllOrders(
        &kAccount, 0, reinterpret_cast<intptr_t>(&orders),
        [](PConnectorOrder order, intptr_t list) KCALL -> int32_t {
          reinterpret_cast<std::vector<std::string>*>(list)->push_back(Standing(
              order->OrderID.LocalOrderID, order->OrderStatus, order->TradedQuantity, order->Quantity));
          return 1;
        });
    // Sorted as text, so "order 10" comes before "order 9". That does no harm, as the lists it is
    // compared with are sorted in the same way, and set_difference needs sorted input.
    std::ranges::sort(orders);
    return orders;
  }
};

// A change or a cancellation that the line swallows, or that is asked for while there is none.
TEST_F(TradingLosses, NoRequestVanishesWithTheLine) {
  // Names the order by its local id alone and keeps the quantity of 100 with which it was bought,
  // so only the price can differ afterwards.
  const auto change = [](int64_t id, double price) {
    const TConnectorChangeOrder request{0, kAccount, {0, id, nullptr}, kPassword, price, 0, 100};
    return SendChangeOrderV2(&request);
  };
  const auto cancel = [](int64_t id) {
    const TConnectorCancelOrder request{0, kAccount, {0, id, nullptr}, kPassword};
    return SendCancelOrderV2(&request);
  };
  // By the order-change callback alone, apart from the request itself
  const auto told = [](int64_t id) {
    // The spaces on both sides keep a number from being found within a longer one: " 5 " is not in
    // " 15 ".
    const std::string number = " " + std::to_string(id) + " ";
    return std::ranges::count_if(ToldLines::Lines(), [&](const std::string& line) {
      return line.find(number) != line.npos && line.find("ClientCreated") == line.npos;
    });
  };
  ToldLines::Forget();
  SetOrderChangeCallback(ToldLines::OnChange);
  Routing.Plan({.answer = OrderPlan::Accept});
  std::vector<int64_t> orders;
  for (int i = 0; i < 4; ++i) orders.push_back(Buy(100, 20));
  for (const int64_t id : orders) ASSERT_TRUE(TradingHost::Heard(id, New));

  // Two that the server has taken, and two that it has never seen.
  for (const auto& [answer, first] : {std::pair(OrderPlan::DropLine, 0), {OrderPlan::Ignore, 2}}) {
    // The first pair takes orders 0 and 1, the second orders 2 and 3. Within each pair the even
    // one is changed to a price of 21 and the odd one is cancelled.
    for (int i = first; i < first + 2; ++i) {
      SCOPED_TRACE(i);
      // Counted before the request leaves, because the loss and the new login may both be over
      // before the waits below begin.
      const size_t lost = TradingHost::CountStates(1, 0), ready = TradingHost::CountStates(1, 5),
                   requests = Routing.Requests().size();
      const auto before = told(orders[i]);
      Routing.PlanNext({.answer = answer});
      EXPECT_EQ(i % 2 == 0 ? change(orders[i], 21) : cancel(orders[i]), BX_OK);
      // The request must have arrived before the line is cut. Otherwise an ignored request might
      // never leave the host, which would be another case than the one tested.
      ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() > requests; }));
      if (answer == OrderPlan::Ignore) Routing.DropLine();
      ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 0) > lost; }));
      ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > ready; }));
      EXPECT_TRUE(WaitFor([&] { return told(orders[i]) > before; })) << "nothing is told of it";
      // One request more and no second: the new login must not send the change or cancellation
      // again.
      EXPECT_EQ(Routing.Requests().size(), requests + 1);
    }
  }
  // The server had carried out the first two requests before the line went, so the host must learn
  // of the new price and the cancellation. It ignored the other two, so those orders must stand as
  // they did, at 20 and New.
  EXPECT_EQ(test::ReadOrder(orders[0]).price, 21);
  EXPECT_EQ(test::ReadOrder(orders[1]).status, Cancelled);
  EXPECT_EQ(test::ReadOrder(orders[2]).price, 20);
  EXPECT_EQ(test::ReadOrder(orders[3]).status, New);

  // Set before the line is dropped, or the host could log in again while the checks below run.
  Routing.Misbehave({.loginResults = std::vector<uint8_t>(1'000, 1)});  // no way back
  const size_t lost = TradingHost::CountStates(1, 0), requests = Routing.Requests().size();
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 0) > lost; }));
  EXPECT_EQ(Buy(100, 20), BX_INVALID_ARGS);
  EXPECT_NE(change(orders[0], 22), BX_OK);
  EXPECT_NE(cancel(orders[0]), BX_OK);
  // None of the three refused calls may have reached the server.
  EXPECT_EQ(Routing.Requests().size(), requests);
}

// Several threads trade while 500 reports a second pour in, of their orders and of those of others, and the
// line is cut now and then. No order may vanish, come twice or stand elsewhere than at the server.
TEST_F(TradingLosses, HoldWhileTheLineIsCut) {
  using Clock = std::chrono::steady_clock;
  // At 2 ms for each report, 1,000 of them take about two seconds. The line is cut whenever at
  // least 200 have gone over it, so at most five times.
  constexpr size_t kReports = 1'000, kReportsPerLine = 200, kMostAtOnce = 50;
  constexpr std::chrono::milliseconds kPerReport{2};
  Routing.Plan({.answer = OrderPlan::Accept});
  std::mutex mutex;
  std::map<int64_t, int64_t> sent;  // quantities
  std::atomic<bool> isOver{false};
  // All four threads buy, and the thread's number decides what else it does: 0 buys under the
  // host's lock, 1 changes its orders, 2 cancels them and 3 lists everything.
  const auto work = [&](int thread) {
    for (int number = 0; !isOver; ++number) {
      {
        // One of them holds the lock that its callbacks need.
        std::unique_lock lock(TradingHost::Lock, std::defer_lock);
        if (thread == 0) lock.lock();
        // Quantities go round through 100, 200 and 300, so a mixed-up order is likely to show in
        // its quantity too.
        const int64_t quantity = 100 * (1 + number % 3), id = Buy(quantity, 38.5);
        // While the line is down an order is refused and gets no id. It must not enter the map,
        // since no trace of it is expected later.
        if (id < 0) {
          EXPECT_EQ(id, BX_INVALID_ARGS);
        } else {
          const std::lock_guard add(mutex);
          sent[id] = quantity;
          // Only the price changes. The quantity stays as recorded, because known() takes it from
          // the map for orders that the server never saw.
          const TConnectorChangeOrder change{0, kAccount, {0, id, nullptr}, kPassword, 38.4, 0, quantity};
          if (thread == 1) SendChangeOrderV2(&change);
          const TConnectorCancelOrder cancel{0, kAccount, {0, id, nullptr}, kPassword};
          if (thread == 2) SendCancelOrderV2(&cancel);
        }
      }
      if (thread == 3) Listed();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  };
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) threads.emplace_back(work, thread);
  int64_t others = 0;
  for (size_t reports = 0, onLine = 0; reports < kReports;) {
    const Clock::time_point last = Clock::now();
    std::this_thread::sleep_for(5 * kPerReport);
    // After a sleep of 10 ms this is 5. A stall of 200 ms would make 100, which is cut to 50. The
    // sleep lasts at least five periods, so due - 1 below can't wrap around.
    const size_t due = std::min<size_t>((Clock::now() - last) / kPerReport, kMostAtOnce);
    Routing.Report({.price = 20, .quantity = 200, .localId = ++others});
    Routing.FillOpenOrders(due - 1, 100);
    reports += due;
    onLine += due;
    if (onLine < kReportsPerLine) continue;
    onLine = 0;
    // Waiting for a further login gives the next 200 reports a line to go over, while the threads
    // go on trading through the gap.
    const size_t logins = Routing.Logins();
    Routing.DropLine();
    EXPECT_TRUE(WaitFor([&] { return Routing.Logins() > logins; }));
  }
  isOver = true;
  // From here on the map is read without the mutex, which is right only because all threads that
  // write to it have ended.
  for (std::thread& thread : threads) thread.join();

  // Where orders stand at the server, which may still get the last requests. What it has never seen was not
  // created.
  const auto known = [&](bool bWithOthers) {
    std::map<int64_t, int64_t> unseen = sent;
    std::vector<std::string> orders;
    for (const standin::RoutingOrder& order : Routing.Orders()) {
      // erase() gives 1 for an id that this test sent and 0 for that of another. What is left in
      // the map at the end has never reached the server.
      const bool isOwn = unseen.erase(order.localId) > 0;
      if (isOwn || bWithOthers)
        orders.push_back(Standing(order.localId, order.status, order.filled, order.quantity));
    }
    for (const auto& [id, quantity] : unseen) orders.push_back(Standing(id, NotCreated, 0, quantity));
    std::ranges::sort(orders);
    return orders;
  };
  // What the host was told last
  const auto told = [&] {
    std::vector<std::string> orders;
    for (const auto& [id, quantity] : sent) {
      const std::vector<test::HostOrder> calls = TradingHost::Orders(id);
      // An order of which nothing was told is left out here, so it turns up as missing in the
      // comparison.
      if (!calls.empty())
        orders.push_back(Standing(id, calls.back().status, calls.back().traded, calls.back().quantity));
    }
    std::ranges::sort(orders);
    return orders;
  };
  // Both sides are asked anew on each try, since either may still move. If they never agree, an
  // order with the wrong status appears twice: as it should be under missing, and as it is under
  // wrong.
  const auto expectSame = [](auto&& heard, auto&& meant) {
    if (WaitFor([&] { return heard() == meant(); })) return;
    const std::vector<std::string> at = heard(), should = meant(), none;
    std::vector<std::string> missing, wrong;
    std::ranges::set_difference(should, at, std::back_inserter(missing));
    std::ranges::set_difference(at, should, std::back_inserter(wrong));
    EXPECT_EQ(missing, none);
    EXPECT_EQ(wrong, none) << "in their place";
  };
  {
    SCOPED_TRACE("listed");
    expectSame(Listed, [&] { return known(true); });
  }
  {
    SCOPED_TRACE("told last");
    expectSame(told, [&] { return known(false); });
  }
  // With 300 sent and 200 of others there must be 500. If the server held two orders with one
  // local id, the second would find its id already erased, count as a stranger's and make the sum
  // too large.
  EXPECT_EQ(known(true).size(), sent.size() + static_cast<size_t>(others)) << "orders that no call told of";
  std::map<int64_t, int> arrived;
  for (const OrderRequest& request : Routing.Requests()) {
    if (request.kind != OrderRequest::New) continue;
    // A new order that is sent again after a login raises its counter to 2 and fails here.
    EXPECT_EQ(++arrived[request.localId], 1) << request.localId;
  }
  // No order goes back.
  for (const auto& [id, quantity] : sent) {
    const std::vector<test::HostOrder> calls = TradingHost::Orders(id);
    // The calls are in the order in which they came. Equal neighbours are fine, but a traded
    // quantity that falls, say from 200 to 100, is not.
    EXPECT_TRUE(std::ranges::is_sorted(calls, {}, &test::HostOrder::traded)) << id;
  }
}

}  // namespace
}  // namespace kestro
