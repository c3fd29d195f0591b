// Hosts that send, change and cancel orders from all threads and callbacks, while the server accepts,
// refuses, fills, thinks or says nothing, and lines and programs come and go. At the end the host knows of
// each order what the server says.
//
// KESTRO_SEED repeats a run as far as threads allow it; KESTRO_ROUNDS makes it longer.
#include <fmt/format.h>

#include <map>
#include <set>

#include "api/Storm.h"
#include "api/TradingScene.h"
#include "records/RoutingCodes.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using standin::OrderRequest;
using std::chrono::milliseconds;
using test::Seed;
using test::TradingHost;
using test::TRandom;
using test::WaitFor;

constexpr const char16_t* kPassword = u"order password";
// The numbers of version 1 of TConnectorSendOrder, which are also those the server's requests are
// compared with.
constexpr int kMarket = 1, kLimit = 2, kStopLimit = 4;
constexpr std::string_view kNotCreated = "OrderNotCreated";
constexpr const char16_t* kTickers[] = {u"PETR4", u"VALE3", u"ITUB4"};

// The broker stands here twice because the older functions take it as text and the structures as a
// number.
struct TAccount {
  int32_t Broker;
  const char16_t *BrokerText, *ID, *SubID;

  TConnectorAccountIdentifier Identifier() const { return {0, Broker, ID, SubID, 0}; }
};
// ACC1 exists at both brokers and once more with a sub-account, so an order that lands at the
// wrong one shows. Orders point into this array, and accounts are told apart by address.
constexpr TAccount kAccounts[] = {{1000, u"1000", u"ACC1", u""},
                                  {1000, u"1000", u"ACC1", u"S1"},
                                  {1000, u"1000", u"ACC2", u""},
                                  {2000, u"2000", u"ACC1", u""}};

// An order as a callback tells of it.
struct TTold {
  std::string Status;
  int64_t Quantity, Traded;
  double Price;
  // Text comes only with changes; OnHistory has none to give and leaves it empty.
  std::string Text, ClOrdID;
  bool IsHistory;

  std::string ToString() const {
    return fmt::format("{} {} {} of {} at {:.2f} {}", IsHistory ? "listed" : "told", Status, Traded, Quantity,
                       Price, Text);
  }
};

// After one of these an order may not take another status; CompareCalls holds the library to it.
bool IsOver(const std::string& status) {
  static const std::set<std::string> s_Over{"Filled",
                                            "Canceled",
                                            "Rejected",
                                            "Expired",
                                            "OrderNotCreated",
                                            "PartiallyFilledCanceled",
                                            "bstPartiallyFilledExpired"};
  return s_Over.contains(status);
}
// These only say that a request is under way, so they don't count as an answer to it.
bool IsPending(const std::string& status) {
  static const std::set<std::string> s_Pending{"ClientCreated", "KrellCreated",  "BrokerSent",
                                               "PendingNew",    "PendingCancel", "PendingReplace"};
  return s_Pending.contains(status);
}

// The order as it was first sent. Later changes go to m_Asked and leave this as it is, because the
// server's New request is compared with it.
struct TSent {
  const TAccount* Account;
  std::string Ticker;
  int Side, Type;
  double Price, StopPrice;  // as far as the type has them
  int64_t Quantity;
};

// A change or a cancellation that was answered as sent.
struct TAsked {
  int64_t ID;
  // Also the index in m_Told of the first message that can be an answer: if three were heard
  // before, the answer stands at index 3 or later.
  size_t Told;   // what the host had heard of the order
  double Price;  // 0: a cancellation
  int64_t Quantity;
  const char* How;
};

// As the first base of OrderStorm it is constructed before TradingSession, so the shorter waits
// hold from the start of the session.
struct TNoPatience : test::TNoPatience {
  TNoPatience() {
    TRoteamentoAccount::HistoryPatience = TRoteamentoAccount::RestoringPatience = milliseconds(500);
  }
};

class OrderStorm : TNoPatience, public test::TradingSession {
 protected:
  // The seed also chooses which brokers number their events: with 6 both do, with 2 only the
  // first, with 1 neither.
  OrderStorm()
      : TradingSession({{.numbersEvents = Seed() % 2 == 0,
                         .accounts = {{.id = "ACC1", .subAccounts = {"S1"}}, {.id = "ACC2"}}},
                        {.id = 2000, .version = 2, .numbersEvents = Seed() % 3 == 0}}),
        m_Random(Seed()),
        m_HostRandom(Seed() + 1) {
    // The callbacks carry no pointer to the fixture and find it here, so this must be set before
    // Follow registers them.
    s_Storm = this;
    Routing.Plan({.answer = OrderPlan::Accept});
    Follow();
  }

  // Then only programs end, and all that they were told to be sent arrives.
  static bool AreLinesStable() { return Seed() % 2 == 0; }

  // ---- The host

  static void Follow() {
    EXPECT_EQ(SetOrderChangeCallback(OnChange), BX_OK);
    EXPECT_EQ(SetHistoryCallback(OnHistory), BX_OK);
    EXPECT_EQ(SetOrderCallback(OnOrder), BX_OK);
    EXPECT_EQ(SetStateCallback(OnState), BX_OK);
    EXPECT_EQ(SetKrellResultCallback(OnResult), BX_OK);
  }
  // A restarted library gets its callbacks anew. The order and result callbacks aren't among the
  // arguments of the login, so they are set afterwards, the first one tried until the library
  // takes it.
  static void Start() {
    EXPECT_EQ(DLLInitializeLogin(u"a@b.c", u"secret", OnState, OnHistory, OnChange, OnAccount, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
              BX_OK);
    EXPECT_TRUE(WaitFor([] { return SetOrderCallback(OnOrder) == BX_OK; }));
    EXPECT_EQ(SetKrellResultCallback(OnResult), BX_OK);
  }

  static void KCALL OnChange(TAssetIDRec, int32_t, int32_t quantity, int32_t traded, int32_t, int32_t,
                             double price, double, double, int64_t id, const char16_t*, const char16_t*,
                             const char16_t*, const char16_t* clOrdID, const char16_t* status,
                             const char16_t*, const char16_t* text) {
    // What the library tells on this thread while Read is asking is no news. Recorded, it would
    // look like a second message about an order that is over.
    if (s_bAsks) return;  // GetOrder
    s_Storm->Tell(id, {TextFromHost(status), quantity, traded, price, TextFromHost(text),
                       TextFromHost(clOrdID), false});
  }
  static void KCALL OnHistory(TAssetIDRec, int32_t, int32_t quantity, int32_t traded, int32_t, int32_t,
                              double price, double, double, int64_t id, const char16_t*, const char16_t*,
                              const char16_t*, const char16_t* clOrdID, const char16_t* status,
                              const char16_t*) {
    if (s_bAsks) return;
    s_Storm->Tell(id, {TextFromHost(status), quantity, traded, price, {}, TextFromHost(clOrdID), true});
  }
  void Tell(int64_t id, TTold told) {
    {
      // The lock must be gone before Go, which may act and lock the same mutex again; it isn't
      // recursive.
      const std::lock_guard lock(m_Mutex);
      m_Told[id].push_back(std::move(told));
    }
    Go();
  }
  static void KCALL OnOrder(TConnectorOrderIdentifier) { s_Storm->Go(); }
  static void KCALL OnAccount(int32_t, const char16_t*, const char16_t*, const char16_t*) { s_Storm->Go(); }
  static void KCALL OnResult(PKrellResult) { s_Storm->Go(); }
  static void KCALL OnState(int32_t type, int32_t value) {
    // The host's own record of states is kept up as well, as this callback stands in its place.
    TradingHost::OnState(type, value);
    s_Storm->Go();
  }
  // Inside a callback
  void Go() {
    // Requests bring further callbacks, so only about one in four acts; otherwise the storm would
    // feed itself. Nothing is started from within Read, or after the storm is over.
    if (!m_bOver && !s_bAsks && m_HostRandom.OneIn(4)) Act(m_HostRandom);
  }

  void Act(TRandom& random) {
    // Out of a hundred actions about 50 send, 20 change, 18 cancel one order, 4 cancel many and 8
    // read.
    const int action = random.Below(100);
    if (action < 50) return Send(random);
    if (action < 70) return Change(random);
    if (action < 88) return Cancel(random);
    if (action < 92) return CancelMany(random);
    Read(random);
  }

  // Each price comes once: by it one can tell which request the server got.
  double NextPrice() { return static_cast<double>(2000 + ++m_nPrices) / 100; }
  // Fifty cents before the limit
  static double StopOf(int side, double price) {
    // Counted in whole cents, so that the stop equals the server's exactly. A buy at 20.01 gets
    // the stop 19.51, a sell at 20.01 gets 20.51.
    return std::nearbyint(100 * price + (side == 1 ? -50 : 50)) / 100;
  }

  void Send(TRandom& random) {
    constexpr size_t kMost = 40;
    // Bounds the open orders to about forty. Several threads may pass this check at once, so it
    // can be a few more.
    if (Routing.OpenOrders().size() > kMost) return;
    const TAccount& account = random.From(kAccounts);
    const char16_t* const ticker = random.From(kTickers);
    // One kind in five is a market order, one a stop order and three are limit orders. Quantities
    // go from 100 to 900 in hundreds.
    const int side = 1 + random.Below(2), kind = random.Below(5);
    const int32_t quantity = 100 * (1 + random.Below(9));
    const double price = NextPrice(), stop = StopOf(side, price);
    const bool isMarket = kind == 0, isStop = kind == 1;
    const int type = isMarket ? kMarket : isStop ? kStopLimit : kLimit;
    int64_t id = 0;
    // The older functions have no parameter for a sub-account, so only accounts without one can
    // use them.
    if (!*account.SubID && random.OneIn(2)) {
      const auto* const broker = account.BrokerText;
      if (isMarket) {
        id = (side == 1 ? SendMarketBuyOrder : SendMarketSellOrder)(account.ID, broker, kPassword, ticker,
                                                                    u"B", quantity);
      } else if (isStop) {
        id = (side == 1 ? SendStopBuyOrder : SendStopSellOrder)(account.ID, broker, kPassword, ticker, u"B",
                                                                price, stop, quantity);
      } else {
        id = (side == 1 ? SendBuyOrder : SendSellOrder)(account.ID, broker, kPassword, ticker, u"B", price,
                                                        quantity);
      }
    } else {
      // Version 0 numbers types and sides from zero, in another order. A stop order to sell is
      // type 4 and side 2 in version 1, but type 1 and side 1 in version 0.
      const uint8_t version = random.OneIn(2) ? 1 : 0;
      const int oldType = isMarket ? 2 : isStop ? 1 : 0;
      const TConnectorSendOrder order{version,
                                      account.Identifier(),
                                      {0, ticker, u"B", 0},
                                      kPassword,
                                      static_cast<uint8_t>(version ? type : oldType),
                                      static_cast<uint8_t>(version ? side : side - 1),
                                      isMarket ? 0 : price,
                                      isStop ? stop : 0,
                                      quantity};
      id = SendOrder(&order);
    }
    // Locked only after the call, so callbacks can tell of the order before it is in m_Sent. Tell
    // doesn't mind, as it writes to m_Told by the ID alone.
    const std::lock_guard lock(m_Mutex);
    // The library has refused the order. It isn't noted, and CompareOrder fails if it reaches the
    // server all the same.
    if (id <= 0) return;
    const bool isNew =
        m_Sent.emplace(id, TSent{&account, TextFromHost(ticker), side, type, price, stop, quantity}).second;
    EXPECT_TRUE(isNew) << id << " was given twice";
    m_IDs.push_back(id);
  }

  // One of the last that were sent.
  struct TPick {
    int64_t ID = 0;
    TSent Order;
    size_t Told = 0;
    std::u16string ClOrdID;
  };
  // Gives back a copy, so that the caller holds no lock while it calls the library. ID is 0 as
  // long as nothing has been sent.
  TPick Pick(TRandom& random) {
    const std::lock_guard lock(m_Mutex);
    if (m_IDs.empty()) return {};
    const size_t last = std::min<size_t>(m_IDs.size(), 30);
    TPick pick;
    // With 100 orders sent, this picks one of the indices 70 to 99. Recent orders are the
    // likeliest to be still open.
    pick.ID = m_IDs[m_IDs.size() - 1 - static_cast<size_t>(random.Below(last))];
    pick.Order = m_Sent.at(pick.ID);
    const std::vector<TTold>& told = m_Told[pick.ID];
    pick.Told = told.size();
    // Stays empty until the host has heard of the order, so the older functions are also called
    // with an empty ID.
    if (!told.empty()) pick.ClOrdID = Utf16FromText(told.back().ClOrdID);
    return pick;
  }

  void Change(TRandom& random) {
    const TPick pick = Pick(random);
    // A market order has no price to change, and by its price the change is recognized at the
    // server.
    if (pick.ID == 0 || pick.Order.Type == kMarket) return;
    const double price = NextPrice();
    const int32_t quantity = 100 * (1 + random.Below(9));
    const TAccount& account = *pick.Order.Account;
    const bool isStop = pick.Order.Type == kStopLimit;
    int32_t result = 0;
    // The older function takes neither a stop price nor a sub-account.
    if (!*account.SubID && !isStop && random.OneIn(2)) {
      result =
          SendChangeOrder(account.ID, account.BrokerText, kPassword, pick.ClOrdID.c_str(), price, quantity);
    } else {
      const double stop = StopOf(pick.Order.Side, price);
      const TConnectorChangeOrder change{
          0, account.Identifier(), {0, pick.ID, nullptr}, kPassword, price, isStop ? stop : -1, quantity};
      result = SendChangeOrderV2(&change);
    }
    // Only a request that the library took is owed an answer. Told was counted before the call, so
    // an answer that comes during it counts too.
    if (result == BX_OK) Note({pick.ID, pick.Told, price, quantity, "change"});
  }
  void Cancel(TRandom& random) {
    const TPick pick = Pick(random);
    if (pick.ID == 0) return;
    const TAccount& account = *pick.Order.Account;
    int32_t result = 0;
    // The older call names the order by its ClOrdID, the newer one by the local ID, so both ways
    // of finding it are tried.
    if (!*account.SubID && random.OneIn(2)) {
      result = SendCancelOrder(account.ID, account.BrokerText, pick.ClOrdID.c_str(), kPassword);
    } else {
      const TConnectorCancelOrder cancel{0, account.Identifier(), {0, pick.ID, nullptr}, kPassword};
      result = SendCancelOrderV2(&cancel);
    }
    if (result == BX_OK) Note({pick.ID, pick.Told, 0, 0, "cancel"});
  }
  void Note(const TAsked& asked) {
    const std::lock_guard lock(m_Mutex);
    m_Asked.push_back(asked);
  }

  // Of a ticker, or all of an account: what the host knew to be open before.
  void CancelMany(TRandom& random) {
    const TAccount& account = random.From(kAccounts);
    const bool isAll = random.OneIn(2), isOld = !*account.SubID && random.OneIn(2);
    const char16_t* const ticker = random.From(kTickers);
    const std::string name = TextFromHost(ticker);
    std::vector<TAsked> asked;
    {
      // The list is made before the library is asked. An order sent meanwhile may or may not be
      // caught by the cancellation, so nothing is expected for it.
      const std::lock_guard lock(m_Mutex);
      for (const auto& [id, order] : m_Sent) {
        const std::vector<TTold>& told = m_Told[id];
        // Compared by address: ACC1 and its sub-account S1 are different entries here, though the
        // ID is the same.
        const bool isMeant = order.Account == &account && (isAll || order.Ticker == name);
        if (isMeant && !told.empty() && !IsOver(told.back().Status))
          asked.push_back({id, told.size(), 0, 0, isAll ? "cancel all" : "cancel ticker"});
      }
    }
    int32_t result = 0;
    const TConnectorCancelAllOrders all{0, account.Identifier(), kPassword};
    const TConnectorCancelOrders some{0, account.Identifier(), {0, ticker, u"B", 0}, kPassword};
    if (isAll) {
      result = isOld ? SendCancelAllOrders(account.ID, account.BrokerText, kPassword)
                     : SendCancelAllOrdersV2(&all);
    } else {
      result = isOld ? SendCancelOrders(account.ID, account.BrokerText, kPassword, ticker, u"B")
                     : SendCancelOrdersV2(&some);
    }
    if (result != BX_OK) return;
    const std::lock_guard lock(m_Mutex);
    for (const TAsked& each : asked) {
      // Two cancellations of many that follow the same message of an order may share one answer,
      // so the order is noted once. After "cancel ticker" and "cancel all", both with two messages
      // heard, m_Asked gets a single entry.
      if (m_Covered.emplace(each.ID, each.Told).second) m_Asked.push_back(each);
    }
  }

  void Read(TRandom& random) {
    // The flag belongs to this thread alone, so news that comes on others is still recorded.
    s_bAsks = true;
    const TPick pick = Pick(random);
    if (random.OneIn(2)) GetOrderKestroID(pick.ID);
    if (random.OneIn(2)) test::ReadOrder(pick.ID);
    // Cleared before the enumeration, whose callback may cancel an order; what is told on this
    // thread because of that must be recorded.
    s_bAsks = false;
    if (!random.OneIn(4)) return;
    const TConnectorAccountIdentifier account = random.From(kAccounts).Identifier();
    // The callback can't capture anything, so the random numbers travel to it as an integer that
    // holds their address.
    EnumerateAllOrders(&account, 0, reinterpret_cast<intptr_t>(&random),
                       [](PConnectorOrder, intptr_t choice) KCALL -> int32_t {
                         TRandom& its = *reinterpret_cast<TRandom*>(choice);
                         if (its.OneIn(20)) s_Storm->Cancel(its);
                         return its.OneIn(100) ? 0 : 1;
                       });
  }

  // ---- The exchange

  OrderPlan AnyPlan() {
    OrderPlan plan{.answer = OrderPlan::Accept};
    const int choice = m_Random.Below(20);
    // This replaces the whole plan, so the fills have to be set after it. Of twenty choices, 0 to
    // 5 fill, the first three of them with 100 only; 6 to 15 accept and 17 to 19 refuse.
    if (choice < 6) plan = {.answer = OrderPlan::Fill, .pause = milliseconds(m_Random.Below(30))};
    if (choice < 3) plan.fills = {100};
    if (choice >= 17) plan.answer = OrderPlan::Refuse;
    // Whoever waits for an answer can't be cancelled before the program ends.
    if (choice == 16 && !AreLinesStable()) plan.answer = OrderPlan::Ignore;
    // Goes on top of any of the plans and keeps the order pending for up to 59 milliseconds first.
    if (m_Random.OneIn(3)) plan.pending = milliseconds(m_Random.Below(60));
    return plan;
  }

  // Each call plans the answer to the next request. Beyond that, 30% of the calls touch an open
  // order, 1% change how the server misbehaves and 0.5% interrupt; the others leave it at the
  // plan.
  void Trade() {
    Routing.PlanNext(AnyPlan());
    const int action = m_Random.Below(1000);
    if (action < 300) {
      // The host can cancel the order between this look and the fill or cancellation below, so
      // their results aren't checked.
      const std::vector<standin::RoutingOrder> open = Routing.OpenOrders();
      if (open.empty()) return;
      const standin::RoutingOrder& order = m_Random.From(open);
      const int64_t left = order.quantity - order.filled;
      if (m_Random.OneIn(3)) {
        Routing.CancelOrder(order.clOrdId);
      } else {
        // Of an order for 300 this fills either all 300 or just 100, which leaves it partially
        // filled.
        Routing.FillOrder(order.clOrdId, m_Random.OneIn(2) ? left : std::min<int64_t>(left, 100), 38.5);
      }
    } else if (action < 310) {
      // Slow reading is kept for runs with unstable lines.
      Routing.Misbehave(
          {.wrongSums = m_Random.Below(2),
           .readingPause = milliseconds(m_Random.OneIn(4) && !AreLinesStable() ? m_Random.Below(5) : 0)});
    } else if (action < 315) {
      Interrupt();
    }
  }

  void Interrupt() {
    // Counted before the line goes, so that a quick new login isn't missed by the wait below.
    const size_t logins = Routing.Logins();
    std::thread host;
    // With stable lines only the program ends and starts again, since a dropped line may take
    // requests with it.
    switch (AreLinesStable() ? 0 : m_Random.Below(3)) {
      case 0:
        // The restart runs beside the wait for the login and is joined at the end, so the next
        // interruption finds a library that has started.
        host = std::thread([] {
          EXPECT_EQ(DLLFinalize(), BX_OK);
          Start();
        });
        break;
      case 1:
        Routing.Plan({.answer = OrderPlan::Accept});
        // Takes the place of the plan that Trade has just made. The line drops only when the next
        // request comes, and if none does, the wait gives up after three seconds.
        Routing.PlanNext({.answer = OrderPlan::DropLine, .pending = milliseconds(m_Random.Below(5))});
        break;
      default:
        Routing.DropLine();
    }
    WaitFor([&] { return Routing.Logins() > logins; }, std::chrono::seconds(3));
    if (host.joinable()) host.join();
  }

  // ---- The comparison

  static std::string Standing(int64_t id, std::string_view status, int64_t traded, int64_t quantity,
                              double price) {
    // The server has no numbers for an order that it never got, so only the status is compared,
    // whatever quantity and price the library tells.
    if (status == kNotCreated) return fmt::format("{} {}", id, status);
    return fmt::format("{} {} {} of {} at {:.2f}", id, status, traded, quantity, price);
  }
  static std::string StatusName(uint8_t status) {
    return KrellOrderStatusToString(TKrellOrderStatus{status});
  }

  using TOrders = std::map<int64_t, std::string>;
  // Each order begins as not created and is overwritten if the server has it. So an order that was
  // lost on the way must be told to the host as OrderNotCreated. m_Sent is read without the lock,
  // so sending must have ended.
  TOrders AtServer() const {
    TOrders orders;
    for (const auto& [id, order] : m_Sent) orders[id] = Standing(id, kNotCreated, 0, 0, 0);
    for (const standin::RoutingOrder& order : Routing.Orders())
      orders[order.localId] =
          Standing(order.localId, StatusName(order.status), order.filled, order.quantity, order.price);
    return orders;
  }
  TOrders Listed() const {
    // Static because the callback can't capture; it is emptied on each call, as Compare reads many
    // times.
    static TOrders s_Orders;
    s_Orders.clear();
    for (const TAccount& account : kAccounts) {
      const TConnectorAccountIdentifier id = account.Identifier();
      // The list of the main account has to include the orders of its sub-accounts. Asking for S1
      // too would add them a second time.
      if (*account.SubID) continue;
      EnumerateAllOrders(&id, 0, 0, [](PConnectorOrder order, intptr_t) KCALL -> int32_t {
        // Whoever is listed twice stands there twice.
        s_Orders[order->OrderID.LocalOrderID] +=
            Standing(order->OrderID.LocalOrderID, StatusName(order->OrderStatus), order->TradedQuantity,
                     order->Quantity, order->Price);
        return 1;
      });
    }
    return s_Orders;
  }
  TOrders Details() const {
    TOrders orders;
    for (const auto& [id, sent] : m_Sent) {
      const test::HostOrder order = test::ReadOrder(id);
      // A negative status means the order couldn't be read. The question mark matches nothing at
      // the server, so it shows up as a difference.
      const std::string status = order.status < 0 ? "?" : StatusName(static_cast<uint8_t>(order.status));
      orders[id] = Standing(id, status, order.traded, order.quantity, order.price);
    }
    return orders;
  }
  TOrders ToldLast() {
    // Late answers may still be coming in while Compare reads again and again.
    const std::lock_guard lock(m_Mutex);
    TOrders orders;
    for (const auto& [id, sent] : m_Sent) {
      const TTold last = m_Told[id].empty() ? TTold{.Status = "nothing"} : m_Told[id].back();
      orders[id] = Standing(id, last.Status, last.Traded, last.Quantity, last.Price);
    }
    return orders;
  }

  // Tells for a failure what the server got and then, in order, what the host asked and heard. It
  // locks m_Mutex itself, so the caller must not hold it.
  std::string Story(int64_t id) {
    std::string story;
    std::string clOrdID;
    for (const standin::RoutingOrder& order : Routing.Orders())
      if (order.localId == id) clOrdID = order.clOrdId;
    for (const OrderRequest& request : Routing.Requests()) {
      // A request belongs to the order by its local ID or its ClOrdID. An order the server doesn't
      // have leaves clOrdID empty, which must not match other requests.
      if (request.localId != id && (clOrdID.empty() || request.clOrdId != clOrdID)) continue;
      story += fmt::format("\n    server got {} {} at {:.2f}, message {} on line {}", int{request.kind},
                           request.quantity, request.price, request.messageId, request.line);
    }
    const std::lock_guard lock(m_Mutex);
    const std::vector<TTold>& told = m_Told[id];
    // Goes one past the last message, to show requests that nothing has followed. With two
    // messages heard, a request with Told 2 is printed after both.
    for (size_t i = 0; i <= told.size(); ++i) {
      for (const TAsked& asked : m_Asked) {
        if (asked.ID == id && asked.Told == i)
          story += fmt::format("\n    asked to {} {} at {:.2f}", asked.How, asked.Quantity, asked.Price);
      }
      if (i < told.size()) story += "\n    " + told[i].ToString();
    }
    return story;
  }

  template <class Read>
  void Compare(const char* what, Read&& read) {
    // Both sides are read anew each time, as the server may still be answering when the comparison
    // starts.
    if (WaitFor([&] { return read() == AtServer(); })) return;
    const TOrders known = read(), server = AtServer();
    int shown = 0;
    for (const auto& [id, text] : server) {
      const auto found = known.find(id);
      const std::string its = found == known.end() ? "missing" : found->second;
      // Counts differences only and shows at most four, since one fault often hits many orders.
      if (its == text || ++shown > 4) continue;
      ADD_FAILURE() << what << ": " << its << ", but at the server " << text << Story(id);
    }
    for (const auto& [id, text] : known) {
      if (!server.contains(id) && ++shown <= 4) ADD_FAILURE() << what << ": not at the server: " << text;
    }
  }

  // What the server got is what the host has asked for, once.
  void CompareRequests() {
    std::set<int64_t> arrived, ended;  // or their cancellation has arrived
    std::map<std::string, int64_t> ids;
    for (const standin::RoutingOrder& order : Routing.Orders()) {
      ids[order.clOrdId] = order.localId;
      // An order that is over needs no cancellation any more, so one that hasn't left for it is no
      // fault.
      if (order.closed) ended.insert(order.localId);
    }
    // Prices can serve as keys because NextPrice gives each of them once, and cancellations, with
    // price 0, are left out.
    std::map<double, const TAsked*> changes;
    for (const TAsked& asked : m_Asked) {
      if (asked.Price > 0) changes[asked.Price] = &asked;
    }
    for (const OrderRequest& request : Routing.Requests()) {
      if (request.kind == OrderRequest::New) {
        EXPECT_TRUE(arrived.insert(request.localId).second) << request.localId << " was sent again";
        CompareOrder(request);
      } else if (request.kind == OrderRequest::Cancel) {
        // Cancellations are matched by the server's ClOrdID, which the first loop has tied to the
        // local ID.
        ended.insert(ids[request.clOrdId]);
      } else {
        const auto asked = changes.find(request.price);
        ASSERT_NE(asked, changes.end()) << "nobody has asked for " << request.price;
        EXPECT_EQ(ids[request.clOrdId], asked->second->ID);
        EXPECT_EQ(request.quantity, asked->second->Quantity);
        // Taken out once it has arrived: a second arrival finds nothing and fails, and what
        // remains at the end has never left.
        changes.erase(asked);
      }
    }
    // A dropped line may lose requests, so only with stable lines must every one of them have
    // arrived.
    if (!AreLinesStable()) return;
    for (const auto& [id, sent] : m_Sent) EXPECT_TRUE(arrived.contains(id)) << "never left" << Story(id);
    for (const auto& [price, asked] : changes) ADD_FAILURE() << price << " never left" << Story(asked->ID);
    for (const TAsked& asked : m_Asked) {
      const bool isGone = ended.contains(asked.ID) || m_Told[asked.ID].back().Status == kNotCreated;
      EXPECT_TRUE(asked.Price > 0 || isGone) << "no cancellation has left" << Story(asked.ID);
    }
  }
  void CompareOrder(const OrderRequest& request) {
    const auto sent = m_Sent.find(request.localId);
    ASSERT_NE(sent, m_Sent.end()) << request.localId << " was refused, but sent";
    const TSent& order = sent->second;
    const TAccount& account = *order.Account;
    // Joined into one text, so that a failure shows the whole destination and not just the part
    // that differs.
    const auto place = [](int32_t broker, const std::string& id, const std::string& subID,
                          const std::string& ticker) {
      return fmt::format("{} {} {} {}", broker, id, subID, ticker);
    };
    EXPECT_EQ(place(request.broker, request.account, request.subAccount, request.ticker),
              place(account.Broker, TextFromHost(account.ID), TextFromHost(account.SubID), order.Ticker));
    EXPECT_EQ(request.quantity, order.Quantity) << request.localId;
    EXPECT_EQ(request.side, order.Side) << request.localId;
    EXPECT_EQ(request.type, order.Type) << request.localId;
    // Market orders are sent with price 0, while m_Sent keeps the price drawn for them, so theirs
    // isn't compared.
    EXPECT_TRUE(order.Type == kMarket || request.price == order.Price) << request.localId;
    EXPECT_TRUE(order.Type != kStopLimit || request.stopPrice == order.StopPrice) << request.localId;
  }

  // No fill goes back, nothing comes after the end but why a late request was refused, and each request has
  // an answer.
  void CompareCalls() {
    int shown = 0;
    for (const auto& [id, sent] : m_Sent) {
      std::string fault;
      const TTold* last = nullptr;
      for (const TTold& told : m_Told[id]) {
        if (last && told.Traded < last->Traded) fault = "goes back: " + told.ToString();
        // Once an order is over, a list may repeat it, and a message with a text may say why a
        // late request was refused. "Filled" told again without a text is a fault.
        if (last && !told.IsHistory && IsOver(last->Status) && told.Text.empty())
          fault = "twice: " + told.ToString();
        // Holds for lists and refusals too: after "Filled", a "Canceled" is a fault wherever it
        // comes from.
        if (last && IsOver(last->Status) && last->Status != told.Status)
          fault = "goes on: " + told.ToString();
        last = &told;
      }
      if (!fault.empty() && ++shown < 5) ADD_FAILURE() << id << ' ' << fault << Story(id);
    }
    shown = 0;
    for (const TAsked& asked : m_Asked) {
      const std::vector<TTold>& told = m_Told[asked.ID];
      // Looks from the first message after the request. If "New" was heard before a cancellation,
      // "PendingCancel" alone doesn't answer it, but a "Canceled" or another "New" after it does.
      const bool isAnswered =
          std::any_of(told.begin() + static_cast<ptrdiff_t>(std::min(asked.Told, told.size())), told.end(),
                      [](const TTold& each) { return !IsPending(each.Status); });
      if (!isAnswered && ++shown < 5)
        ADD_FAILURE() << asked.ID << " no answer to " << asked.How << Story(asked.ID);
    }
  }

  static inline OrderStorm* s_Storm;
  // One for each thread, so that a thread that is reading doesn't silence the callbacks on
  // another.
  static inline thread_local bool s_bAsks = false;
  TRandom m_Random, m_HostRandom;  // the second one of the callbacks
  std::atomic<bool> m_bOver{false};
  // Atomic because host threads and callbacks draw prices at the same time, and two equal prices
  // would confuse CompareRequests.
  std::atomic<int> m_nPrices{0};
  // Guards the containers below during the storm. It isn't held during calls into the library,
  // which may call back and lock it again.
  std::mutex m_Mutex;
  std::map<int64_t, TSent> m_Sent;
  std::vector<int64_t> m_IDs;
  std::map<int64_t, std::vector<TTold>> m_Told;
  std::vector<TAsked> m_Asked;
  std::set<std::pair<int64_t, size_t>> m_Covered;  // by cancellations of many
};

// A failure names the seed, so that the run can be repeated with the same plans and kinds of
// lines.
TEST_F(OrderStorm, TellsWhatTheServerHas) {
  SCOPED_TRACE(fmt::format("KESTRO_SEED={}", Seed()));
  const auto act = [this](TRandom& random) {
    Act(random);
    random.SleepBelow(4000);
  };
  test::RunStorm(1000, m_bOver, act, [this] {
    Trade();
    m_Random.SleepBelow(4000);
  });
  // From here the server accepts and behaves, so that what is still under way can settle before
  // the comparisons.
  Routing.Plan({.answer = OrderPlan::Accept});
  Routing.Misbehave({});
  // These three need the library running: the first two ask it, and the third waits for late
  // callbacks.
  Compare("details", [&] { return Details(); });
  Compare("lists", [&] { return Listed(); });
  Compare("callbacks", [&] { return ToldLast(); });
  // Ends the session before the last two checks, which read m_Told and m_Asked without the lock
  // and judge the complete record.
  EXPECT_EQ(DLLFinalize(), BX_OK);
  CompareRequests();
  CompareCalls();
}

}  // namespace
}  // namespace kestro
