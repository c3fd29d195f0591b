#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "KestroDLL.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "platform/HostArguments.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/orders/RoutingLock.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "standin/StandInInfo.h"
#include "standin/StandInMarketData.h"
#include "standin/StandInRouting.h"
#include "support/Support.h"

namespace kestro::test {

// An order as a host reads it with GetOrderDetails.
struct HostOrder {
  int64_t id = 0;
  // Holds the result code of GetOrderDetails instead of a status when the order could not be read.
  int32_t status = -1;
  int64_t quantity = 0, traded = 0, leaves = 0;
  double price = 0, stopPrice = 0, average = 0;
  std::string clOrdId, text;
};

inline HostOrder ReadOrder(int64_t id) {
  char16_t text[200], clOrdId[64];
  std::fill_n(clOrdId, 63, u'.');
  clOrdId[63] = 0;
  TConnectorOrderOut out{};
  out.OrderID.LocalOrderID = id;
  out.OrderID.ClOrderID = clOrdId;
  out.TextMessage = text;
  // On the way in this is the room in the buffer, on the way out the length of the message.
  out.TextMessageLength = 200;
  // By the time of the call the buffer holds an empty string, and the terminator in its last place
  // stays.
  clOrdId[0] = 0;
  const int32_t result = GetOrderDetails(&out);
  if (result != BX_OK) return {.id = id, .status = result};
  // The server's id stays empty in the result. The message is cut by its length and not by a
  // terminator, and the length is held within the buffer: -1 becomes 0 and 350 becomes 200.
  return {id,
          out.OrderStatus,
          out.Quantity,
          out.TradedQuantity,
          out.LeavesQuantity,
          out.Price,
          out.StopPrice,
          out.AveragePrice,
          {},
          TextFromUtf16(
              std::u16string_view(text, static_cast<size_t>(std::clamp(out.TextMessageLength, 0, 200))))};
}

// What a trading host is told. Its callbacks take the lock under which it also sends orders, as hosts do.
class TradingHost final {
 public:
  // Recursive, so a callback that runs on the very thread that is sending under this lock can
  // still enter. With a plain mutex that thread would wait for itself.
  static inline std::recursive_mutex Lock;

  static void KCALL OnState(int32_t type, int32_t value) {
    const std::lock_guard lock(Lock);
    s_States.emplace_back(type, value);
  }
  static void KCALL OnOrder(TConnectorOrderIdentifier id) {
    const std::lock_guard lock(Lock);
    // The order is read during the call, so the entry keeps what the host could see at that
    // moment, and later changes add entries instead of altering this one.
    s_Orders.push_back(ReadOrder(id.LocalOrderID));
  }
  static void KCALL OnChange(TAssetIDRec, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, double,
                             double, double, int64_t id, const char16_t*, const char16_t*, const char16_t*,
                             const char16_t*, const char16_t* status, const char16_t*, const char16_t*,
                             const char16_t*, const char16_t*, const char16_t*) {
    const std::lock_guard lock(Lock);
    s_Changes.emplace_back(id, TextFromHost(status));
  }
  static void KCALL OnResult(PKrellResult result) {
    const std::lock_guard lock(Lock);
    // Kept as a string of its own, so nothing is read through the pointer after the callback has
    // returned.
    s_Results.push_back(TextFromHost(result->Message));
  }

  // A copy in the order of the calls, so the last entry is what the host was told last. It is
  // empty if nothing was told of the order.
  static std::vector<HostOrder> Orders(int64_t id) {
    const std::lock_guard lock(Lock);
    std::vector<HostOrder> orders;
    std::ranges::copy_if(s_Orders, std::back_inserter(orders),
                         [id](const HostOrder& order) { return order.id == id; });
    return orders;
  }
  // Counts calls and not orders: one that is told twice with the same status gives 2.
  static size_t Count(int64_t id, int32_t status) {
    return static_cast<size_t>(std::ranges::count(Orders(id), status, &HostOrder::status));
  }
  static size_t CountChanges(int64_t id, const std::string& status) {
    const std::lock_guard lock(Lock);
    return static_cast<size_t>(std::ranges::count(s_Changes, std::pair{id, status}));
  }
  // The list only grows until Forget(), so a test takes this count before it causes something and
  // then waits for a higher one.
  static size_t CountStates(int32_t type, int32_t value) {
    const std::lock_guard lock(Lock);
    return static_cast<size_t>(std::ranges::count(s_States, std::pair{type, value}));
  }
  static std::vector<std::string> Results() {
    const std::lock_guard lock(Lock);
    return s_Results;
  }
  // Until it was told that the order has this status.
  static testing::AssertionResult Heard(int64_t id, int32_t status) {
    // Looks through all calls so far, so an order that is already filled still counts as heard
    // with New. The lock is taken anew for each look and is free in between, or the callbacks
    // could not add what is waited for.
    if (WaitFor([&] { return Count(id, status) > 0; })) return testing::AssertionSuccess();
    testing::AssertionResult failure = testing::AssertionFailure();
    failure << "order " << id << " did not come with status " << status << ", but";
    for (const HostOrder& order : Orders(id)) {
      failure << "\n  with " << order.status << ": " << order.traded << " of " << order.quantity << " at "
              << order.price << ' ' << order.text;
    }
    for (const std::string& result : Results()) failure << "\n  the server said: " << result;
    return failure;
  }
  static void Forget() {
    const std::lock_guard lock(Lock);
    s_States.clear();
    s_Orders.clear();
    s_Changes.clear();
    s_Results.clear();
  }

 private:
  static inline std::vector<std::pair<int32_t, int32_t>> s_States;
  static inline std::vector<HostOrder> s_Orders;
  static inline std::vector<std::pair<int64_t, std::string>> s_Changes;  // id and status
  static inline std::vector<std::string> s_Results;
};

// Has the loss of an order told soon. A base before the session, which must not run yet.
struct TNoPatience {
  TNoPatience() { TRoteamentoAccount::ConfirmationTime = std::chrono::milliseconds(500); }
};

// The servers' clock at the beginning of a session. A base before the session.
struct TClock {
  explicit TClock(standin::Moment timeOfDay) {
    constexpr standin::Moment kDay = 86'400'000;
    // The whole division cuts the time down to midnight. With 190,800,000, which is 5:00 on a
    // third day, it leaves 172,800,000, and a time of day of 36,000,000 then makes it 10:00 on
    // that day.
    standin::SetClock(standin::Now() / kDay * kDay + timeOfDay);
  }
  // Bases are destroyed in reverse order, so this runs only after the session has shut the library
  // down.
  ~TClock() { standin::SetClock(0); }
};

// A host that is logged in at stand-in servers and may trade.
class TradingSession : public testing::Test {
 protected:
  // The numbers are compared with the status that the library reports. The first three get 0, 1
  // and 2 from their places, so nothing may be put between them.
  enum Status {
    New,
    PartlyFilled,
    Filled,
    Cancelled = 4,
    Rejected = 8,
    Expired = 12,
    NotCreated = 204,
    Scheduled = 207
  };

  explicit TradingSession(std::vector<standin::RoutingBroker> brokers = {{}},
                          std::string_view exchanges = "BF")
      : Routing(std::move(brokers)) {
    // Comes first, so that any wait for midnight is over before the host logs in.
    StayWithinOneDay();
    standin::TrustTestAuthority();
    TradingHost::Forget();
    Login.emplace(standin::InfoServer(standin::LoginAccepted(exchanges)));
    FindRoutingAt(Routing.Port());
    StartHost();
  }
  // Runs before the members are destroyed, so the servers are still there while the library shuts
  // down.
  ~TradingSession() override { EXPECT_EQ(DLLFinalize(), BX_OK); }

  // For the next session
  void FindRoutingAt(uint16_t routing) const {
    const auto port = [](uint16_t number) { return std::to_string(number); };
    // Each switch is followed by an address and a port: -i for the login, -m for market data, -h
    // for routing. The routing port is a parameter, so a test can send its next session to another
    // server.
    platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", port(Login->Port()), "-m",
                                                        "127.0.0.1", port(Market.Port()), "-h", "127.0.0.1",
                                                        port(routing)});
  }
  // Again after DLLFinalize()
  static void StartHost() {
    SetServerTimeMarker(UnsyncServerTimeMarker());  // a host's program forgets it with its session
    // Taken before the login starts. A second session in the same test must not mistake the ready
    // state of the first for its own.
    const size_t ready = TradingHost::CountStates(1, 5);
    EXPECT_EQ(DLLInitializeLogin(u"a@b.c", u"secret", TradingHost::OnState, nullptr, nullptr, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
              BX_OK);
    // Tried again until the library accepts it, as this may take a while after the login has
    // begun.
    EXPECT_TRUE(WaitFor([] { return SetOrderCallback(TradingHost::OnOrder) == BX_OK; }));
    EXPECT_EQ(SetKrellResultCallback(TradingHost::OnResult), BX_OK);
    // Being connected isn't enough: orders need an account, so the list of accounts must have
    // arrived too.
    EXPECT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > ready && GetAccountCount() > 0; }));
  }

  static constexpr TConnectorAccountIdentifier kAccount{0, 1000, u"ACC1", nullptr, 0};
  static constexpr TConnectorAssetIdentifier kPetr{0, u"PETR4", u"B", 0};

  static int64_t Buy(int64_t quantity, double price) {
    // A priced order without a stop price. The result is the local id of the order, or a negative
    // code if it was refused, which callers have to tell apart.
    const TConnectorSendOrder order{1, kAccount, kPetr, u"order password", 2, 1, price, 0, quantity};
    return SendOrder(&order);
  }

  // After a login the server sends positions and orders: before, none may be closed.
  static void KnowPositions(int32_t broker = kAccount.BrokerID) {
    EXPECT_TRUE(WaitFor([broker] {
      // Looks at the library's own accounts, so it has to hold the library's lock. Each try takes
      // it afresh and lets it go, or the messages that are waited for could not be taken in.
      const TRoutingGuard guard(g_RoutingLock);
      const TRoteamentoAccount* const account =
          TRoteamentoAccount::GetAccountOfDescription(TAccountDescription::Create(TBrokerID{broker}, "ACC1"));
      std::string text;
      // The account may not exist yet, which counts as not ready. The text that IsOld() fills in
      // is of no interest here.
      return account && account->HasHistory() && !account->Position()->IsOld(nullptr, text);
    }));
  }

  // What an order says when its cancellation was accepted and can't leave.
  static std::string CannotBeCancelled() {
    // Taken from the translations, so that tests hold whatever the wording or language is.
    return TTranslator::Translate("RoteamentoManagerU", "ErrorSendCancel");
  }

  // At the servers' midnight orders that are done leave their accounts.
  static void StayWithinOneDay() {
    // At 30 seconds before midnight the rest of the division is 86,370,000, which leaves 30,000 ms
    // to sleep. With a minute or more left the test starts at once.
    const std::chrono::milliseconds left(86'400'000 - standin::Now() % 86'400'000);
    if (left < std::chrono::minutes(1)) std::this_thread::sleep_for(left);
  }

  // Optional because it may start only in the constructor's body, after the test authority is
  // trusted, while the other two servers start as members before that.
  std::optional<standin::Server> Login;
  standin::MarketDataServer Market;
  standin::RoutingServer Routing;
};

}  // namespace kestro::test
