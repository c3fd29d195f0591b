// What the functions for trading answer, and with which values they ask and tell.
#include <fmt/format.h>

#include <cmath>
#include <cstring>
#include <map>
#include <thread>

#include "api/TradingScene.h"
#include "core/KestroDateUtils.h"
#include "core/MessageDigest5.h"
#include "core/TranslatorU.h"
#include "platform/Files.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using standin::OrderRequest;
using test::TradingHost;
using test::WaitFor;

constexpr const char16_t *kBroker = u"1000", *kPassword = u"order password", *kTicker = u"PETR4", *kB = u"B";
constexpr TConnectorAssetIdentifier kPetr4{0, kTicker, kB, 0};

int32_t KCALL TakeNothing(PConnectorOrder, intptr_t) { return 0; }

// A function in each kind of session: without one, in one without orders, and in one with orders, where it
// names an account that there is not. The same failure has another code here and there.
struct TExport {
  const char* name;
  std::function<int64_t(const char16_t* account)> call;
  int32_t marketOnly, unknownAccount;
};

const std::vector<TExport>& AllExports() {
  static SYSTEMTIME day{2026, 12, 3, 2};
  static const auto id = [](const char16_t* account) {
    return TConnectorAccountIdentifier{0, 1000, account, nullptr, 0};
  };
  static const std::vector<TExport> all = {
      {"SendBuyOrder", [](auto a) { return SendBuyOrder(a, kBroker, kPassword, kTicker, kB, 20, 100); },
       BX_MARKET_ONLY, BX_INVALID_ARGS},
      {"SendSellOrder", [](auto a) { return SendSellOrder(a, kBroker, kPassword, kTicker, kB, 20, 100); },
       BX_MARKET_ONLY, BX_INVALID_ARGS},
      {"SendStopBuyOrder",
       [](auto a) { return SendStopBuyOrder(a, kBroker, kPassword, kTicker, kB, 20, 19, 100); },
       BX_MARKET_ONLY, BX_INVALID_ARGS},
      {"SendStopSellOrder",
       [](auto a) { return SendStopSellOrder(a, kBroker, kPassword, kTicker, kB, 20, 21, 100); },
       BX_MARKET_ONLY, BX_INVALID_ARGS},
      {"SendMarketBuyOrder",
       [](auto a) { return SendMarketBuyOrder(a, kBroker, kPassword, kTicker, kB, 100); }, BX_MARKET_ONLY,
       BX_INVALID_ARGS},
      {"SendMarketSellOrder",
       [](auto a) { return SendMarketSellOrder(a, kBroker, kPassword, kTicker, kB, 100); }, BX_MARKET_ONLY,
       BX_INVALID_ARGS},
      {"SendChangeOrder", [](auto a) { return SendChangeOrder(a, kBroker, kPassword, u"C1", 20, 100); },
       BX_NOT_INITIALIZED, BX_NOT_INITIALIZED},
      {"SendCancelOrder", [](auto a) { return SendCancelOrder(a, kBroker, u"C1", kPassword); },
       BX_NOT_INITIALIZED, BX_NOT_INITIALIZED},
      {"SendCancelAllOrders", [](auto a) { return SendCancelAllOrders(a, kBroker, kPassword); },
       BX_NOT_INITIALIZED, BX_NOT_INITIALIZED},
      {"SendCancelOrders", [](auto a) { return SendCancelOrders(a, kBroker, kPassword, kTicker, kB); },
       BX_INVALID_ARGS, BX_INVALID_ARGS},
      {"SendZeroPosition", [](auto a) { return SendZeroPosition(a, kBroker, kTicker, kB, kPassword, 20); },
       BX_INVALID_ARGS, BX_INVALID_ARGS},
      {"SendZeroPositionAtMarket",
       [](auto a) { return SendZeroPositionAtMarket(a, kBroker, kTicker, kB, kPassword); }, BX_INVALID_ARGS,
       BX_INVALID_ARGS},
      {"SendOrder",
       [](auto a) {
         const TConnectorSendOrder order{1, id(a), kPetr4, kPassword, 2, 1, 20, 0, 100};
         return SendOrder(a ? &order : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"SendChangeOrderV2",
       [](auto a) {
         const TConnectorChangeOrder change{0, id(a), {0, 1, nullptr}, kPassword, 20, 0, 100};
         return SendChangeOrderV2(a ? &change : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"SendCancelOrderV2",
       [](auto a) {
         const TConnectorCancelOrder cancel{0, id(a), {0, 1, nullptr}, kPassword};
         return SendCancelOrderV2(a ? &cancel : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"SendCancelOrdersV2",
       [](auto a) {
         const TConnectorCancelOrders cancel{0, id(a), kPetr4, kPassword};
         return SendCancelOrdersV2(a ? &cancel : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"SendCancelAllOrdersV2",
       [](auto a) {
         const TConnectorCancelAllOrders cancel{0, id(a), kPassword};
         return SendCancelAllOrdersV2(a ? &cancel : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"SendZeroPositionV2",
       [](auto a) {
         const TConnectorZeroPosition zero{0, id(a), kPetr4, kPassword, 20, 0};
         return SendZeroPositionV2(a ? &zero : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"GetAccountDetails",
       [](auto a) {
         TConnectorAccountDetails details{};
         details.AccountID = id(a);
         return GetAccountDetails(a ? &details : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"GetSubAccountCount",
       [](auto a) {
         const TConnectorAccountIdentifier master = id(a);
         return GetSubAccountCount(a ? &master : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"GetSubAccounts",
       [](auto a) {
         const TConnectorAccountIdentifier master = id(a);
         TConnectorAccountIdentifierOut element{};
         return GetSubAccounts(a ? &master : nullptr, 0, 0, 1, &element);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"GetPositionV2",
       [](auto a) {
         TConnectorTradingAccountPosition position{};
         position.AccountID = id(a);
         position.AssetID = kPetr4;
         return GetPositionV2(a ? &position : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"GetOrders", [](auto a) { return GetOrders(a, kBroker, u"01/12/2026", u"02/12/2026"); },
       BX_NOT_INITIALIZED, BX_INVALID_ARGS},
      {"HasOrdersInInterval",
       [](auto a) {
         const TConnectorAccountIdentifier account = id(a);
         return HasOrdersInInterval(a ? &account : nullptr, &day, &day);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"EnumerateOrdersByInterval",
       [](auto a) {
         const TConnectorAccountIdentifier account = id(a);
         return EnumerateOrdersByInterval(a ? &account : nullptr, 0, &day, &day, 0, TakeNothing);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"EnumerateAllOrders",
       [](auto a) {
         const TConnectorAccountIdentifier account = id(a);
         return EnumerateAllOrders(a ? &account : nullptr, 0, 0, TakeNothing);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
  };
  return all;
}

class TradingExports : public test::TradingSession {
 protected:
  using TradingSession::TradingSession;
};
class TradingExportsWithoutPatience : test::TNoPatience, public TradingExports {};

TEST_F(TradingExports, AnswerWhatIsWrongWithACall) {
  const char16_t* const unknown = u"NONE";
  for (const TExport& each : AllExports()) {
    EXPECT_EQ(each.call(unknown), each.unknownAccount) << each.name;
    EXPECT_EQ(each.call(nullptr), BX_INVALID_ARGS) << each.name;
  }
  // The texts that the older functions need, one after the other.
  for (int missing = 0; missing < 5; ++missing) {
    const auto text = [&](int place, const char16_t* value) { return place == missing ? u"" : value; };
    const char16_t *account = text(0, u"ACC1"), *broker = text(1, kBroker), *password = text(2, kPassword),
                   *third = text(3, u"C1"), *ticker = text(3, kTicker), *exchange = text(4, kB);
    if (missing < 4) {
      EXPECT_EQ(SendChangeOrder(account, broker, password, third, 20, 100), BX_INVALID_ARGS) << missing;
      EXPECT_EQ(SendCancelOrder(account, broker, third, password), BX_INVALID_ARGS) << missing;
      EXPECT_EQ(GetOrders(account, broker, text(2, u"01/12/2026"), text(3, u"02/12/2026")), BX_INVALID_ARGS)
          << missing;
    }
    if (missing < 3) {
      EXPECT_EQ(SendCancelAllOrders(account, broker, password), BX_INVALID_ARGS) << missing;
    }
    EXPECT_EQ(SendCancelOrders(account, broker, password, ticker, exchange), BX_INVALID_ARGS) << missing;
    EXPECT_EQ(SendZeroPosition(account, broker, ticker, exchange, password, 20), BX_INVALID_ARGS) << missing;
    void* const position = GetPosition(account, broker, ticker, exchange);
    EXPECT_EQ(position != nullptr, missing == 2) << missing;
    if (position) FreePointer(position, 8);
  }

  const TConnectorAccountIdentifier none{0, 1000, unknown, nullptr, 0};
  const TConnectorSendOrder newer{2, none, kPetr4, kPassword, 2, 1, 20, 0, 100};
  EXPECT_EQ(SendOrder(&newer), BX_VERSION_NOT_SUPPORTED) << "before the account is looked up";
  const TConnectorCancelAllOrders blank{1, none, u" \t "};
  EXPECT_EQ(SendCancelAllOrdersV2(&blank), BX_NO_PASSWORD) << "before the version is looked at";
  TConnectorZeroPosition zero{1, kAccount, kPetr4, kPassword, 20, 3};
  EXPECT_EQ(SendZeroPositionV2(&zero), BX_OUT_OF_RANGE);
  EXPECT_EQ(SendBuyOrder(u"ACC1", u"abc", kPassword, kTicker, kB, 20, 100), BX_INVALID_ARGS);
  for (const double price : {0.0, -5.0, double{NAN}, double{INFINITY}}) {
    EXPECT_EQ(SendBuyOrder(u"ACC1", kBroker, kPassword, kTicker, kB, price, 100), BX_INVALID_ARGS) << price;
    EXPECT_EQ(SendStopBuyOrder(u"ACC1", kBroker, kPassword, kTicker, kB, 20, price, 100), BX_INVALID_ARGS)
        << price;
    EXPECT_EQ(SendStopSellOrder(u"ACC1", kBroker, kPassword, kTicker, kB, price, 20, 100), BX_INVALID_ARGS)
        << price;
  }
  EXPECT_TRUE(Routing.Requests().empty());

  const SYSTEMTIME zeros{}, past{2026, 12, 3, 2}, before{2026, 12, 2, 1}, future{2999, 1, 2, 1};
  for (const auto& [start, end] : {std::pair(zeros, zeros), {past, future}, {future, future}, {past, before}})
    EXPECT_EQ(HasOrdersInInterval(&kAccount, &start, &end), BX_OUT_OF_RANGE);
  EXPECT_EQ(HasOrdersInInterval(&kAccount, nullptr, &past), BX_INVALID_ARGS);
  EXPECT_EQ(EnumerateAllOrders(&kAccount, 0, 0, nullptr), BX_INVALID_ARGS);
  EXPECT_EQ(GetOrder(nullptr), BX_INVALID_ARGS);
  EXPECT_EQ(GetOrderKestroID(12345), BX_INVALID_ARGS);
  EXPECT_EQ(GetOrderDetails(nullptr), BX_INVALID_ARGS);
}

TEST(TradingExportsWithoutOrders, AnswerThatThereAreNone) {
  for (const TExport& each : AllExports()) EXPECT_EQ(each.call(u"ACC1"), BX_NOT_INITIALIZED) << each.name;
  EXPECT_EQ(GetPosition(u"ACC1", kBroker, kTicker, kB), nullptr);

  static std::atomic<bool> ready;
  standin::TrustTestAuthority();
  standin::Server login(standin::InfoServer(standin::LoginAccepted()));
  platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", std::to_string(login.Port())});
  DLLInitializeMarketLogin(u"a@b.c", u"secret", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                           nullptr);
  SetInitializedAfterLoginCallback([]() KCALL { ready = true; });
  ASSERT_TRUE(WaitFor([] { return ready.load(); }));
  for (const TExport& each : AllExports()) EXPECT_EQ(each.call(u"ACC1"), each.marketOnly) << each.name;
  EXPECT_EQ(SetDayTrade(1), BX_OK);
  EXPECT_EQ(GetAccount(), BX_MARKET_ONLY);
  EXPECT_EQ(GetAccountCount(), BX_MARKET_ONLY);
  EXPECT_EQ(GetAccounts(0, 0, 0, nullptr), BX_MARKET_ONLY);
  EXPECT_EQ(GetOrder(u"C1"), BX_NOT_INITIALIZED);
  EXPECT_EQ(GetOrderKestroID(1), BX_NOT_INITIALIZED);
  EXPECT_EQ(GetPosition(u"ACC1", kBroker, kTicker, kB), nullptr);
  EXPECT_EQ(DLLFinalize(), BX_OK);
}

TEST_F(TradingExports, SayInTheLogWhyAnOrderWasRefused) {
  EXPECT_EQ(SendBuyOrder(u"NONE", kBroker, kPassword, kTicker, kB, 20, 100), BX_INVALID_ARGS);
  const TConnectorCancelAllOrders cancel{0, {0, 77, u"ACC1", nullptr, 0}, kPassword};
  EXPECT_EQ(SendCancelAllOrdersV2(&cancel), BX_NOT_FOUND);
  Routing.PlanNext({.answer = OrderPlan::Refuse, .text = "no margin"});
  const int64_t refused = Buy(100, 38.5);
  ASSERT_TRUE(TradingHost::Heard(refused, NotCreated));
  Routing.Report({.clOrdId = "C9", .status = 8, .localId = 78, .text = "no such price"});
  ASSERT_TRUE(TradingHost::Heard(78, Rejected));

  ASSERT_EQ(DLLFinalize(), BX_OK);
  const std::string folder = test::HomeFolder() + "/Logs/";
  std::string log;
  for (const std::string& file : platform::FindFiles(folder, "*.log"))
    log += platform::ReadWholeFile(folder + file);
  for (const std::string& line :
       {std::string("ConnectorLibraryU.SendBuyOrder: Result=BX_INVALID_ARGS BrokerID=1000 Conta=NONE"),
        std::string("ConnectorLibraryU.SendCancelAllOrdersV2: Result=BX_NOT_FOUND BrokerID=77 Conta=ACC1"),
        "Rejected : Message=no margin KestroID=" + std::to_string(refused),
        std::string("Rejected : Message=no such price BrokerID=1000 Conta=ACC1 ClOrdID=C9 KestroID=78")}) {
    EXPECT_THAT(log, testing::HasSubstr(line));
  }
  EXPECT_THAT(log, testing::Not(testing::HasSubstr("order password")));
  EXPECT_THAT(log, testing::Not(testing::HasSubstr(MD5HexLower("order password")))) << "as good as that";
}

TEST_F(TradingExports, TellTheHostWhyTheyRefuse) {
  const auto refused = [](int64_t result, std::string_view key) {
    const std::string text = TTranslator::Translate("RoteamentoUtilsU", key);
    return result < 0 && WaitFor([&] { return std::ranges::count(TradingHost::Results(), text) == 1; });
  };
  const auto close = [] { return SendZeroPosition(u"ACC1", kBroker, kTicker, kB, kPassword, 20); };
  KnowPositions();
  EXPECT_TRUE(refused(close(), "ErrorNoPosition"));

  // The server says nothing of this order: it can't be cancelled or changed, and is open all the same.
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  const TConnectorOrderIdentifier silent{0, Buy(100, 38.5), nullptr};
  const TConnectorCancelOrder cancel{0, kAccount, silent, kPassword};
  EXPECT_TRUE(refused(SendCancelOrderV2(&cancel), "ErrorOrderUnanswered"));
}

// Every field that decides what is traded, by whom and for whose money.
TEST_F(TradingExports, AskForWhatTheHostSaid) {
  constexpr uint8_t kEachGroup[] = {0, 1, 2};
  for (const uint8_t group : kEachGroup) {  // this broker offers day trades
    const std::string strategies = test::Bytes(uint8_t{2}, int32_t{0}, int32_t{1002});
    Routing.Send(standin::BrokerMessage(1000, 46,
                                        test::Bytes(group, uint8_t{1}) + strategies +
                                            test::Short(std::string("\0\1", 2)) + test::Short("\1\2\4") +
                                            std::string(6, '\0')));
  }
  Routing.Send(standin::BrokerMessage(1000, 10, test::Short("") + "\x0B"));  // that is all
  Routing.Plan({.answer = OrderPlan::Accept});
  const std::string digest = MD5HexLower("order password");
  const auto expectLast = [&](OrderRequest::Kind kind, double price, double stopPrice, int64_t quantity) {
    const OrderRequest request = Routing.Requests().back();
    EXPECT_EQ(request.kind, kind);
    EXPECT_EQ(request.broker, 1000);
    EXPECT_EQ(request.account, "ACC1");
    EXPECT_EQ(request.subAccount, "");
    EXPECT_EQ(request.operatorId, "");
    EXPECT_EQ(request.password, digest);
    if (kind == OrderRequest::Cancel) return request;
    EXPECT_DOUBLE_EQ(request.price, price);
    EXPECT_DOUBLE_EQ(request.stopPrice, stopPrice);
    EXPECT_EQ(request.quantity, quantity);
    EXPECT_EQ(request.maxFloor, 0);
    EXPECT_EQ(request.validity, 0);
    EXPECT_EQ(request.origin, 99);
    return request;
  };

  const int64_t usual = Buy(100, 38.51);
  ASSERT_TRUE(TradingHost::Heard(usual, New));
  EXPECT_EQ(expectLast(OrderRequest::New, 38.51, 0, 100).strategy, 0);
  EXPECT_EQ(SetDayTrade(1), BX_OK);
  int64_t stop = 0;  // the permission of the broker may still be on its way
  ASSERT_TRUE(WaitFor([&] {
    stop = SendStopSellOrder(u"ACC1", kBroker, kPassword, kTicker, kB, 38.4, 38.45, 300);
    return TradingHost::Heard(stop, New) && Routing.Requests().back().strategy == 1002;
  }));
  expectLast(OrderRequest::New, 38.4, 38.45, 300);

  // The stop price is the one that is given, and the limit keeps its distance.
  const std::u16string id = Utf16FromText(Routing.Orders().back().clOrdId);
  EXPECT_EQ(SendChangeOrder(u"ACC1", kBroker, kPassword, id.c_str(), 38.35, 200), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(stop).quantity == 200; }));
  EXPECT_EQ(expectLast(OrderRequest::Change, 38.3, 38.35, 200).clOrdId, TextFromUtf16(id));
  const TConnectorChangeOrder change{0, kAccount, {0, stop, nullptr}, kPassword, 38.2, 38.25, 100};
  EXPECT_EQ(SendChangeOrderV2(&change), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(stop).quantity == 100; }));
  expectLast(OrderRequest::Change, 38.2, 38.25, 100);
  EXPECT_EQ(SendCancelOrder(u"ACC1", kBroker, id.c_str(), kPassword), BX_OK);
  ASSERT_TRUE(TradingHost::Heard(stop, Cancelled));
  EXPECT_EQ(expectLast(OrderRequest::Cancel, 0, 0, 0).clOrdId, TextFromUtf16(id));
}

// Each callback and each function that tells of an order, as one line.
class TTold {
 public:
  static void KCALL OnChange(TAssetIDRec asset, int32_t broker, int32_t quantity, int32_t traded,
                             int32_t leaves, int32_t side, double price, double stopPrice, double average,
                             int64_t id, const char16_t* type, const char16_t* account,
                             const char16_t* holder, const char16_t* clOrdId, const char16_t* status,
                             const char16_t* date, const char16_t* text) {
    Tell("change", asset, broker, quantity, traded, leaves, side, price, stopPrice, average, id, type,
         account, holder, clOrdId, status, date, text);
  }
  static void KCALL OnChangeV2(TAssetIDRec asset, int32_t broker, int32_t quantity, int32_t traded,
                               int32_t leaves, int32_t side, int32_t validity, double price, double stopPrice,
                               double average, int64_t id, const char16_t* type, const char16_t* account,
                               const char16_t* holder, const char16_t* clOrdId, const char16_t* status,
                               const char16_t* date, const char16_t* updated, const char16_t* closed,
                               const char16_t* valid, const char16_t* text) {
    Tell("change V2", asset, broker, quantity, traded, leaves, side, validity, price, stopPrice, average, id,
         type, account, holder, clOrdId, status, date, updated, closed, valid, text);
  }
  static void KCALL OnHistory(TAssetIDRec asset, int32_t broker, int32_t quantity, int32_t traded,
                              int32_t leaves, int32_t side, double price, double stopPrice, double average,
                              int64_t id, const char16_t* type, const char16_t* account,
                              const char16_t* holder, const char16_t* clOrdId, const char16_t* status,
                              const char16_t* date) {
    Tell("history", asset, broker, quantity, traded, leaves, side, price, stopPrice, average, id, type,
         account, holder, clOrdId, status, date);
  }
  static void KCALL OnAccount(int32_t broker, const char16_t* name, const char16_t* account,
                              const char16_t* holder) {
    Add(fmt::format("account {} {} {} {}", broker, TextFromHost(name), TextFromHost(account),
                    TextFromHost(holder)));
  }
  static int32_t KCALL OnListed(PConnectorOrder order, intptr_t) {
    Add(fmt::format("listed {}:{} {} {}:{} {} {} {} {} {} {} {} {} {} {} {} {} {}",
                    TextFromHost(order->AssetID.Ticker), TextFromHost(order->AssetID.Exchange),
                    order->AccountID.BrokerID, TextFromHost(order->AccountID.AccountID),
                    TextFromHost(order->AccountID.SubAccountID), int64_t{order->OrderID.LocalOrderID},
                    TextFromHost(order->OrderID.ClOrderID), int64_t{order->Quantity},
                    int64_t{order->TradedQuantity}, int64_t{order->LeavesQuantity}, double{order->Price},
                    double{order->StopPrice}, double{order->AveragePrice}, order->OrderSide, order->OrderType,
                    order->OrderStatus, order->ValidityType, order->CloseDate.wYear));
    return 1;
  }
  // Waits for a line, and says what came in its place.
  static testing::AssertionResult Heard(const std::string& line) {
    if (WaitFor([&] { return std::ranges::count(Lines(), line) > 0; })) return testing::AssertionSuccess();
    testing::AssertionResult failure = testing::AssertionFailure();
    failure << "not heard: " << line << ", but";
    for (const std::string& other : Lines()) failure << "\n  " << other;
    return failure;
  }
  static std::vector<std::string> Lines() {
    std::lock_guard lock(s_Mutex);
    return s_Lines;
  }
  static void Forget() {
    std::lock_guard lock(s_Mutex);
    s_Lines.clear();
  }
  static void Add(std::string line) {
    std::lock_guard lock(s_Mutex);
    s_Lines.push_back(std::move(line));
  }

 private:
  template <class... Values>
  static void Tell(std::string line, const TAssetIDRec& asset, Values... values) {
    line += " " + TextFromHost(asset.pchTicker) + ":" + TextFromHost(asset.pchBolsa);
    const auto add = [&](auto value) {
      if constexpr (std::is_same_v<decltype(value), const char16_t*>) {
        line += " " + TextFromHost(value);
      } else {
        line += fmt::format(" {}", value);
      }
    };
    (add(values), ...);
    Add(std::move(line));
  }
  static inline std::mutex s_Mutex;
  static inline std::vector<std::string> s_Lines;
};

TEST_F(TradingExports, TellOfAnOrderWithAllItsValues) {
  TTold::Forget();
  SetOrderChangeCallback(TTold::OnChange);
  SetOrderChangeCallbackV2(TTold::OnChangeV2);
  SetAccountCallback(TTold::OnAccount);
  const standin::Moment now = standin::Now() / 1'000 * 1'000;
  Routing.Report({.ticker = "VALE3",
                  .clOrdId = "C7",
                  .price = 61.5,
                  .stopPrice = 61.25,
                  .quantity = 500,
                  .filled = 200,
                  .average = 61.75,
                  .status = 1,
                  .side = 2,
                  .type = 4,
                  .validity = 1,
                  .created = now,
                  .updated = now + 7,
                  .localId = 77,
                  .text = "note"});
  const std::string date = FormatDateTime("dd/mm/yyyy hh:nn:ss.zzz", static_cast<double>(now) / 86'400'000),
                    updated = date.substr(0, 20) + "007", none = "30/12/1899 00:00:00.000";
  const std::string change =
                        "change VALE3:B 1000 500 200 300 2 61.5 61.25 61.75 77 StopLimit ACC1 TESTER C7 "
                        "PartiallyFilled " +
                        date + " note",
                    changeV2 =
                        "change V2 VALE3:B 1000 500 200 300 2 1 61.5 61.25 61.75 77 StopLimit ACC1 "
                        "TESTER C7 PartiallyFilled " +
                        date + " " + updated + " " + none + " " + none + " note";
  EXPECT_TRUE(TTold::Heard(change));
  EXPECT_TRUE(TTold::Heard(changeV2));

  // The functions tell the same, on this thread.
  for (const auto& ask :
       {std::function([] { return GetOrder(u"C7"); }), std::function([] { return GetOrderKestroID(77); })}) {
    TTold::Forget();
    EXPECT_EQ(ask(), BX_OK);
    EXPECT_EQ(TTold::Lines(), (std::vector{change, changeV2}));
  }
  TTold::Forget();
  EXPECT_EQ(EnumerateAllOrders(&kAccount, 0, 0, TTold::OnListed), BX_OK);
  EXPECT_EQ(EnumerateAllOrders(&kAccount, 1, 0, TTold::OnListed), BX_OK);
  EXPECT_EQ(TTold::Lines(), (std::vector<std::string>{
                                "listed VALE3:B 1000 ACC1: 77 C7 500 200 300 61.5 61.25 61.75 2 4 1 1 1899",
                                "listed VALE3:B 1000 ACC1: 77 C7 0 0 0 0 0 0 0 0 0 0 0"}));
  char16_t room[] = u"    ", other[] = u"C8";  // blanks make room for the server's id, a text names an order
  TConnectorOrderOut details{};
  details.OrderID = {0, 77, room};
  EXPECT_EQ(GetOrderDetails(&details), BX_OK);
  EXPECT_EQ(std::u16string(room), u"C7  ");
  EXPECT_EQ(GetOrderDetails(&details), BX_OK) << "once more with the same record";
  details.OrderID.ClOrderID = other;
  EXPECT_EQ(GetOrderDetails(&details), BX_NOT_FOUND);

  SetHistoryCallback(TTold::OnHistory);
  const std::u16string today = Utf16FromText(date.substr(0, 10));
  TTold::Forget();
  EXPECT_TRUE(WaitFor([&] { return GetOrders(u"ACC1", kBroker, today.c_str(), today.c_str()) == BX_OK; }));
  EXPECT_TRUE(TTold::Heard("history" + change.substr(6, change.size() - 11)));
  TTold::Forget();
  EXPECT_EQ(GetAccount(), BX_OK);
  EXPECT_EQ(TTold::Lines(), std::vector<std::string>{"account 1000 Stand-in broker ACC1 TESTER"});
}

// The block of GetPosition, value by value. Nothing in it is aligned.
class TBlock {
 public:
  explicit TBlock(void* block) {
    int32_t header[2]{};
    if (!block) return;
    std::memcpy(header, block, sizeof header);
    m_Bytes.assign(static_cast<const char*>(block), static_cast<size_t>(header[1]));
    FreePointer(block, header[1]);
  }
  size_t Size() const { return m_Bytes.size(); }
  template <class T>
  std::string Take() {
    T value{};
    std::memcpy(&value, m_Bytes.data() + std::exchange(m_nAt, m_nAt + sizeof(T)), sizeof(T));
    return fmt::format("{} ", value);
  }
  std::string TakeText() {
    const size_t size = std::stoul(Take<uint16_t>());
    return m_Bytes.substr(std::exchange(m_nAt, m_nAt + size), size) + " ";
  }

 private:
  std::string m_Bytes;
  size_t m_nAt = 0;
};

TEST_F(TradingExports, TellAPositionWithAllItsValues) {
  EXPECT_EQ(TBlock(GetPosition(u"ACC1", kBroker, kTicker, kB)).Size(), 8u) << "there is none";
  ASSERT_TRUE(TradingHost::Heard(Buy(300, 38.5), Filled));
  // What the server counts of the day, and of all days.
  Routing.Send(standin::BrokerMessage(1000, 25,
                                      test::Short("ACC1") + test::Short("") + test::Bytes(uint8_t{0}) +
                                          test::Short("PETR4") + "B" +
                                          test::Bytes(int64_t{310}, int64_t{100}, 38.25, 39.0, uint8_t{1},
                                                      uint8_t{1}, int64_t{500}, int64_t{50}, 30.0, 31.0)));
  TConnectorTradingAccountPosition position{};
  position.AccountID = kAccount;
  position.AssetID = kPetr4;
  ASSERT_TRUE(WaitFor([&] {
    return GetPositionV2(&position) == BX_OK && position.DailySellQuantity == 100 &&
           position.OpenQuantity > 0;
  }));
  EXPECT_EQ(position.OpenQuantity, 300);
  EXPECT_EQ(position.OpenAveragePrice, 38.5);
  EXPECT_EQ(position.OpenSide, 1);
  EXPECT_EQ(position.DailyAverageSellPrice, 39);
  EXPECT_EQ(position.DailyAverageBuyPrice, 38.25);
  EXPECT_EQ(position.DailyBuyQuantity, 310);

  // What is in custody
  Routing.Send(
      standin::RoutingFrame(7, test::Bytes(uint16_t{1000}, uint8_t{100}) + test::Short("ACC1") +
                                   test::Bytes(uint8_t{1}) + test::Text("PETR4") + "B" +
                                   test::Bytes(int64_t{900}, int64_t{899}, int64_t{3}, int64_t{4}, int64_t{5},
                                               int64_t{6}, int64_t{7}, int64_t{8}, int64_t{9}, int32_t{21}) +
                                   test::Text("free") + test::Bytes(45'000.5, 45'001.5)));
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.Quantity == 900; }));
  EXPECT_EQ(position.QuantityD1, 3);
  EXPECT_EQ(position.QuantityD2, 4);
  EXPECT_EQ(position.QuantityD3, 5);
  EXPECT_EQ(position.QuantityBlocked, 6);
  EXPECT_EQ(position.QuantityPending, 7);
  EXPECT_EQ(position.QuantityAlloc, 8);
  EXPECT_EQ(position.QuantityProvision, 8 + 9) << "with what is allocated";
  EXPECT_EQ(position.QuantityDisp, 899);

  TBlock block(GetPosition(u"ACC1", kBroker, kTicker, kB));
  ASSERT_EQ(block.Size(), 91u + 4 + 6 + 5);
  std::string values;
  for (int number = 0; number < 3; ++number) values += block.Take<int32_t>();
  for (int text = 0; text < 3; ++text) values += block.TakeText();
  values += block.Take<int32_t>();
  values += block.Take<double>();
  for (int side = 0; side < 2; ++side) {
    values += block.Take<double>();
    values += block.Take<int32_t>();
  }
  EXPECT_EQ(values, "1 106 1000 ACC1 TESTER PETR4 300 38.5 39 100 38.25 310 ");
  values.clear();
  for (int custody = 0; custody < 9; ++custody) values += block.Take<int32_t>();
  EXPECT_EQ(values + block.Take<uint8_t>(), "3 4 5 6 7 8 17 900 899 1 ");

  position.Version = 1;
  EXPECT_EQ(GetPositionV2(&position), BX_OUT_OF_RANGE);
  position.PositionType = 2;
  EXPECT_EQ(GetPositionV2(&position), BX_OK);
  EXPECT_EQ(position.DailySellQuantity, 50);
  EXPECT_EQ(position.DailyAverageBuyPrice, 30);
  position.Version = 2;
  EXPECT_EQ(GetPositionV2(&position), BX_VERSION_NOT_SUPPORTED);
}

// An open position of the day and one of all days, as the server tells them.
std::string OpenPosition(int64_t intraday, int64_t consolidated) {
  const auto side = [](int64_t quantity) { return test::Bytes(uint8_t{1}, quantity, 38.5); };
  static int64_t event = 1'000;
  return standin::BrokerMessage(
      1000, 24,
      test::Short("ACC1") + test::Short("") + test::Bytes(uint8_t{0}) + test::Short("PETR4") + "B" +
          std::string("\1\1\0\1\1", 5) + side(intraday) + side(consolidated) +
          test::Bytes(static_cast<double>(standin::Now()) / 86'400'000, int64_t{0}, int64_t{0}, uint8_t{0}) +
          std::string(4, '\0') + test::Bytes(++event));
}

TEST_F(TradingExports, CloseThePositionThatIsMeant) {
  ASSERT_TRUE(TradingHost::Heard(Buy(300, 38.5), Filled));
  TConnectorTradingAccountPosition position{};
  position.Version = 1;
  position.PositionType = 2;
  position.AccountID = kAccount;
  position.AssetID = kPetr4;
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == 300; }));
  Routing.Send(OpenPosition(300, 500));
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == 500; }));

  Routing.Plan({.answer = OrderPlan::Accept});
  const auto zero = [](uint8_t type) {
    const TConnectorZeroPosition request{1, kAccount, kPetr4, kPassword, 38.4, type};
    return SendZeroPositionV2(&request);
  };
  struct TCase {
    const char* name;
    std::function<int64_t()> close;
    int type;
    double price;
    int64_t quantity;
  };
  const TCase cases[] = {
      {"of the day", [&] { return zero(1); }, 2, 38.4, 300},
      {"consolidated", [&] { return zero(2); }, 2, 38.4, 500},
      // All that is held, as the settings count it; nobody knows a price.
      {"at market", [] { return SendZeroPositionAtMarket(u"ACC1", kBroker, kTicker, kB, kPassword); }, 1, 0,
       500},
  };
  for (const TCase& expected : cases) {
    SCOPED_TRACE(expected.name);
    const int64_t id = expected.close();
    ASSERT_GT(id, 0);
    ASSERT_TRUE(TradingHost::Heard(id, New));
    const OrderRequest request = Routing.Requests().back();
    EXPECT_EQ(request.side, 2);
    EXPECT_EQ(request.type, expected.type);
    EXPECT_EQ(request.quantity, expected.quantity);
    EXPECT_DOUBLE_EQ(request.price, expected.price);
    EXPECT_EQ(request.validity, 1) << "until it is cancelled";
    ASSERT_TRUE(Routing.CancelOrder(Routing.Orders().back().clOrdId));
    ASSERT_TRUE(TradingHost::Heard(id, Cancelled));
  }
  for (const double price : {double{NAN}, 0.0, -3.0})
    EXPECT_LT(SendZeroPosition(u"ACC1", kBroker, kTicker, kB, kPassword, price), 0) << price;
  EXPECT_EQ(Routing.Requests().size(), 4u);
}

TEST_F(TradingExports, CancelWhatIsMeant) {
  Routing.Plan({.answer = OrderPlan::Accept});
  std::vector<int64_t> open;
  open.push_back(SendBuyOrder(u"ACC1", kBroker, kPassword, kTicker, kB, 20, 100));
  open.push_back(SendBuyOrder(u"ACC1", kBroker, kPassword, u"VALE3", kB, 20, 100));
  open.push_back(SendSellOrder(u"ACC1", kBroker, kPassword, u"VALE3", kB, 90, 100));
  for (const int64_t id : open) ASSERT_TRUE(TradingHost::Heard(id, New));
  const TConnectorCancelOrders orders{0, kAccount, {0, u" vale3 ", kB, 0}, kPassword};
  EXPECT_EQ(SendCancelOrdersV2(&orders), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(open[1], Cancelled));
  EXPECT_TRUE(TradingHost::Heard(open[2], Cancelled));
  EXPECT_EQ(test::ReadOrder(open[0]).status, New);
  const TConnectorCancelAllOrders all{0, kAccount, kPassword};
  EXPECT_EQ(SendCancelAllOrdersV2(&all), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(open[0], Cancelled));
  EXPECT_EQ(SendCancelAllOrdersV2(&all), BX_INVALID_ARGS) << "there is nothing left";
}

TEST_F(TradingExports, TellOfHistoriesPositionsAndTexts) {
  TTold::Forget();
  SetAccountCallback(TTold::OnAccount);
  SetHistoryCallback(TTold::OnHistory);
  SetOrderCallback(nullptr);
  Routing.Add({.ticker = "VALE3", .clOrdId = "C9", .price = 20, .localId = 9});
  Routing.DropLine();
  EXPECT_TRUE(WaitFor([] {
    return std::ranges::any_of(TTold::Lines(), [](const std::string& line) {
      return line.starts_with("history VALE3:B 1000 100 0 100 1 20 ");
    });
  }));
  // Whoever asks for histories as a whole is not told of each order.
  SetOrderHistoryCallback([](TConnectorAccountIdentifier account) KCALL {
    TTold::Add(fmt::format("orders of {} {}", account.BrokerID, TextFromHost(account.AccountID)));
  });
  SetKrellResultCallback([](PKrellResult result) KCALL {
    TTold::Add(fmt::format("text {} {} {} {}", result->BrokerID, result->MessageType, result->Severity,
                           TextFromHost(result->Message)));
  });
  Buy(300, 38.5);
  EXPECT_TRUE(TTold::Heard("account 1000 Stand-in broker ACC1 TESTER"));  // its position has changed
  TTold::Forget();
  const size_t connected = TradingHost::CountStates(1, 5);
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > connected; }));
  EXPECT_TRUE(TTold::Heard("orders of 1000 ACC1"));
  for (const std::string& line : TTold::Lines()) EXPECT_FALSE(line.starts_with("history")) << line;
  Routing.Send(
      standin::RoutingFrame(8, test::Bytes(uint16_t{1000}, uint8_t{3}, uint8_t{2}) + test::Text("hello")));
  EXPECT_TRUE(TTold::Heard("text 1000 3 2 hello"));
}

// What could not be read is not gone.
TEST_F(TradingExports, KeepWhatADamagedListMayHaveNamed) {
  using standin::BrokerMessage, standin::Cut;
  const auto account = [](const char* id, uint8_t isLast) {
    return BrokerMessage(
        1000, 1, test::Short(id) + test::Short("TESTER") + test::Bytes(uint8_t{1}, uint8_t{1}, isLast));
  };
  Routing.Send(account("ACC2", 0) + Cut(account("ACC1", 0)) + account("ACC3", 1));
  EXPECT_TRUE(WaitFor([] { return GetAccountCount() == 3; }));
  Routing.Send(account("ACC4", 0) + Cut(account("ACC1", 1)));
  EXPECT_TRUE(WaitFor([] { return GetAccountCount() == 4; }));

  const auto sold = [](const char16_t* ticker) {
    TConnectorTradingAccountPosition position{};
    position.AccountID = kAccount;
    position.AssetID = {0, ticker, kB, 0};
    return GetPositionV2(&position) == BX_OK ? position.DailySellQuantity : -1;
  };
  const auto position = [](const char* ticker, int64_t quantity) {
    return BrokerMessage(1000, 25,
                         test::Short("ACC1") + test::Short("") + test::Bytes(uint8_t{1}) +
                             test::Short(ticker) + "B" +
                             test::Bytes(int64_t{0}, quantity, 0., 39., uint8_t{1}, uint8_t{1}, int64_t{0},
                                         quantity, 0., 39.));
  };
  const std::string end = BrokerMessage(1000, 10, test::Short("ACC1") + test::Bytes(uint8_t{4}));
  Routing.Send(position("PETR4", 100) + position("VALE3", 100) + end);
  ASSERT_TRUE(WaitFor([&] { return sold(u"PETR4") == 100 && sold(u"VALE3") == 100; }));
  Routing.Send(Cut(position("PETR4", 200)) + position("VALE3", 200) + end);
  ASSERT_TRUE(WaitFor([&] { return sold(u"VALE3") == 200; }));
  EXPECT_EQ(sold(u"PETR4"), 100);

  const auto subAccount = [](const char* id, uint8_t isLast) {
    return BrokerMessage(1000, 11,
                         test::Short("ACC1") + test::Short(id) + std::string("\0\3", 2) + "SUB" +
                             test::Bytes(uint8_t{1}, uint8_t{1}, int32_t{1}, uint8_t{1}, isLast));
  };
  Routing.Send(subAccount("S1", 0) + subAccount("S2", 1));
  ASSERT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 2; }));
  const size_t connected = TradingHost::CountStates(1, 5);
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > connected; }));
  // The first list after a login replaces all that came before, and so do permissions.
  Routing.Send(Cut(subAccount("S1", 0)) + subAccount("S3", 1));
  EXPECT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 3; }));
  Routing.Send(subAccount("S5", 0) + Cut(subAccount("S6", 1)));
  EXPECT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 4; }));
  const std::vector<std::string> broker = standin::BrokerFrames({});
  Routing.Send(Cut(broker[2]) + broker[3] + broker[4] + broker[5] + subAccount("S4", 1));
  ASSERT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 5; }));
  EXPECT_TRUE(TradingHost::Heard(Buy(100, 38.5), Filled));
}

class ManyAccounts : public test::TradingSession {
 protected:
  ManyAccounts()
      : TradingSession({{.accounts = {{.id = "A"}, {.id = "B"}, {.id = "C"}}},
                        {.id = 2000,
                         .name = "TWO",
                         .agent = 998,
                         .accounts = {{.id = "D"}, {.id = std::string(120, 'E')}}}}) {
    EXPECT_TRUE(WaitFor([] { return GetAccountCount() == 5; }));
  }
};

TEST_F(ManyAccounts, AreListedInPieces) {
  std::vector<TConnectorAccountIdentifierOut> accounts(6);
  const auto nameOf = [&](size_t i) {
    return TextFromUtf16(std::u16string_view(accounts[i].AccountID, 1)) +
           std::to_string(accounts[i].AccountIDLength) + " " + std::to_string(accounts[i].BrokerID);
  };
  ASSERT_EQ(GetAccounts(0, 0, 6, accounts.data()), 5);
  std::vector<std::string> all;
  for (size_t i = 0; i < 5; ++i) all.push_back(nameOf(i));
  EXPECT_THAT(all, testing::ElementsAre("A1 1000", "B1 1000", "C1 1000", "D1 2000", "E120 2000"));
  EXPECT_EQ(accounts[4].AccountID[99], u'E');

  accounts.assign(6, {});
  EXPECT_EQ(GetAccounts(3, 1, 10, accounts.data()), 2);
  EXPECT_EQ(nameOf(1), all[3]);
  EXPECT_EQ(nameOf(2), all[4]);
  EXPECT_EQ(accounts[0].BrokerID, 0);
  EXPECT_EQ(GetAccounts(-1, 0, 1, accounts.data()), 1);
  EXPECT_EQ(nameOf(0), all[0]);
  accounts[4].Version = 1;
  EXPECT_EQ(GetAccounts(0, 3, 3, accounts.data()), BX_VERSION_NOT_SUPPORTED);
  EXPECT_EQ(nameOf(3), all[0]) << "what came before stays";
  EXPECT_EQ(GetAccounts(5, 0, 1, accounts.data()), 0);
  EXPECT_EQ(GetAccounts(0, 0, -1, accounts.data()), 0);
  EXPECT_EQ(GetAccounts(0, -1, 1, accounts.data()), BX_INVALID_ARGS);
  EXPECT_EQ(GetAccounts(9, -1, 1, accounts.data()), BX_INVALID_ARGS) << "also where nothing would be written";
  EXPECT_EQ(GetAccounts(0, 0, 1, nullptr), BX_INVALID_ARGS);
}

// Whoever trades at the first account of a broker means the broker's first.
TEST_F(ManyAccounts, KeepTheOrderOfTheirBrokersLatestList) {
  for (const char account : {'C', 'F', 'A'}) {
    const std::string text = '\1' + std::string(1, account), flags = {1, 1, account == 'A'};
    Routing.Send(standin::BrokerMessage(1000, 1, text + text + flags));
  }
  std::string names;
  EXPECT_TRUE(WaitFor([&] {
    TConnectorAccountIdentifierOut accounts[5] = {};
    names.clear();
    for (int32_t i = 0; i < GetAccounts(0, 0, 5, accounts); ++i)
      names += static_cast<char>(accounts[i].AccountID[0]);
    return names == "CFADE";
  })) << names;
}

TEST_F(TradingExports, KnowSubAccounts) {
  TConnectorAccountIdentifierOut none{};
  EXPECT_EQ(GetSubAccounts(&kAccount, -1, 0, 1, &none), 0) << "there are none yet";
  for (const char* const id : {"S1", "S2"}) {
    const bool isLast = id[1] == '2';
    Routing.Send(standin::BrokerMessage(
        1000, 11,
        test::Short("ACC1") + test::Short(id) + std::string("\0\3", 2) + "SUB" +
            test::Bytes(uint8_t{1}, uint8_t{isLast}, int32_t{1}, uint8_t{1}, uint8_t{isLast})));
  }
  ASSERT_TRUE(WaitFor([&] { return GetSubAccountCount(&kAccount) == 2; }));
  std::vector<TConnectorAccountIdentifierOut> accounts(2);
  EXPECT_EQ(GetSubAccounts(&kAccount, 1, 0, 5, accounts.data()), 1);
  EXPECT_EQ(TextFromUtf16(std::u16string_view(accounts[0].SubAccountID, 2)), "S2");
  EXPECT_EQ(TextFromUtf16(std::u16string_view(accounts[0].AccountID, 4)), "ACC1");
  EXPECT_EQ(GetSubAccounts(&kAccount, 5, 0, 1, accounts.data()), 0);
  EXPECT_EQ(GetSubAccounts(&kAccount, 0, 0, -1, accounts.data()), 0);
  EXPECT_EQ(GetSubAccounts(&kAccount, -1, 0, 1, accounts.data()), BX_INTERNAL_ERROR);

  TConnectorAccountIdentifier sub{0, 1000, u"ACC1", u"S1", 0};
  EXPECT_EQ(GetSubAccountCount(&sub), BX_NOT_MASTER_ACCOUNT);
  TConnectorAccountDetails details{};
  char16_t names[3][20]{};
  details.AccountID = sub;
  details.BrokerName = names[0];
  details.BrokerNameLength = 2;  // too little for "SIM"
  details.OwnerName = names[1];
  details.OwnerNameLength = 6;
  details.SubOwnerNameLength = 20;  // of no buffer
  EXPECT_EQ(GetAccountDetails(&details), BX_OK);
  EXPECT_EQ(TextFromUtf16(names[0]) + TextFromUtf16(names[1]), "TESTER");
  EXPECT_EQ(details.BrokerNameLength, 3);
  EXPECT_EQ(details.SubOwnerNameLength, 3);
  EXPECT_EQ(details.AccountFlags, 1u) << "it is not enabled";
  details.AccountID.SubAccountID = u"S2";
  EXPECT_EQ(GetAccountDetails(&details), BX_OK);
  EXPECT_EQ(details.AccountFlags, 3u);

  const TConnectorSendOrder order{1, details.AccountID, kPetr4, kPassword, 2, 1, 38.5, 0, 100};
  const int64_t id = SendOrder(&order);
  ASSERT_TRUE(TradingHost::Heard(id, Filled));
  EXPECT_EQ(Routing.Requests().back().subAccount, "S2");
  ASSERT_TRUE(TradingHost::Heard(Buy(200, 38.5), Filled));
  const auto count = [](const char16_t* subAccount) {
    const TConnectorAccountIdentifier account{0, 1000, u"ACC1", subAccount, 0};
    TTold::Forget();
    EXPECT_EQ(EnumerateAllOrders(&account, 0, 0, TTold::OnListed), BX_OK);
    return TTold::Lines().size();
  };
  EXPECT_EQ(count(nullptr), 2u);
  EXPECT_EQ(count(u"S2"), 1u);
  EXPECT_EQ(count(u"S1"), 0u);
}

// A change or a cancellation that the line swallows, or that is asked for while there is none.
TEST_F(TradingExportsWithoutPatience, NoRequestVanishesWithTheLine) {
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
    const std::string number = " " + std::to_string(id) + " ";
    return std::ranges::count_if(TTold::Lines(), [&](const std::string& line) {
      return line.find(number) != line.npos && line.find("ClientCreated") == line.npos;
    });
  };
  TTold::Forget();
  SetOrderChangeCallback(TTold::OnChange);
  Routing.Plan({.answer = OrderPlan::Accept});
  std::vector<int64_t> orders;
  for (int i = 0; i < 4; ++i) orders.push_back(Buy(100, 20));
  for (const int64_t id : orders) ASSERT_TRUE(TradingHost::Heard(id, New));

  // Two that the server has taken, and two that it has never seen.
  for (const auto& [answer, first] : {std::pair(OrderPlan::DropLine, 0), {OrderPlan::Ignore, 2}}) {
    for (int i = first; i < first + 2; ++i) {
      SCOPED_TRACE(i);
      const size_t lost = TradingHost::CountStates(1, 0), ready = TradingHost::CountStates(1, 5),
                   requests = Routing.Requests().size();
      const auto before = told(orders[i]);
      Routing.PlanNext({.answer = answer});
      EXPECT_EQ(i % 2 == 0 ? change(orders[i], 21) : cancel(orders[i]), BX_OK);
      ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() > requests; }));
      if (answer == OrderPlan::Ignore) Routing.DropLine();
      ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 0) > lost; }));
      ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 5) > ready; }));
      EXPECT_TRUE(WaitFor([&] { return told(orders[i]) > before; })) << "nothing is told of it";
      EXPECT_EQ(Routing.Requests().size(), requests + 1);
    }
  }
  EXPECT_EQ(test::ReadOrder(orders[0]).price, 21);
  EXPECT_EQ(test::ReadOrder(orders[1]).status, Cancelled);
  EXPECT_EQ(test::ReadOrder(orders[2]).price, 20);
  EXPECT_EQ(test::ReadOrder(orders[3]).status, New);

  Routing.Misbehave({.loginResults = std::vector<uint8_t>(1'000, 1)});  // no way back
  const size_t lost = TradingHost::CountStates(1, 0), requests = Routing.Requests().size();
  Routing.DropLine();
  ASSERT_TRUE(WaitFor([&] { return TradingHost::CountStates(1, 0) > lost; }));
  EXPECT_EQ(Buy(100, 20), BX_INVALID_ARGS);
  EXPECT_NE(change(orders[0], 22), BX_OK);
  EXPECT_NE(cancel(orders[0]), BX_OK);
  EXPECT_EQ(Routing.Requests().size(), requests);
}

// An order as a text that says where it stands.
std::string Standing(int64_t id, int32_t status, int64_t traded, int64_t quantity) {
  return fmt::format("order {} has status {} and {} of {}", id, status, traded, quantity);
}

// Several threads trade while 500 reports a second pour in, of their orders and of those of others, and the
// line is cut now and then. No order may vanish, come twice or stand elsewhere than at the server.
TEST_F(TradingExportsWithoutPatience, HoldWhileTheLineIsCut) {
  using Clock = std::chrono::steady_clock;
  constexpr size_t kReports = 1'000, kReportsPerLine = 200, kMostAtOnce = 50;
  constexpr std::chrono::milliseconds kPerReport{2};
  Routing.Plan({.answer = OrderPlan::Accept});
  std::mutex mutex;
  std::map<int64_t, int64_t> sent;  // quantities
  std::atomic<bool> isOver{false};
  const auto work = [&](int thread) {
    for (int number = 0; !isOver; ++number) {
      {
        // One of them holds the lock that its callbacks need.
        std::unique_lock lock(TradingHost::Lock, std::defer_lock);
        if (thread == 0) lock.lock();
        const int64_t quantity = 100 * (1 + number % 3), id = Buy(quantity, 38.5);
        if (id < 0) {
          EXPECT_EQ(id, BX_INVALID_ARGS);
        } else {
          const std::lock_guard add(mutex);
          sent[id] = quantity;
          const TConnectorChangeOrder change{0, kAccount, {0, id, nullptr}, kPassword, 38.4, 0, quantity};
          if (thread == 1) SendChangeOrderV2(&change);
          const TConnectorCancelOrder cancel{0, kAccount, {0, id, nullptr}, kPassword};
          if (thread == 2) SendCancelOrderV2(&cancel);
        }
      }
      if (thread == 3) EnumerateAllOrders(&kAccount, 0, 0, TakeNothing);
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  };
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 4; ++thread) threads.emplace_back(work, thread);
  int64_t others = 0;
  for (size_t reports = 0, onLine = 0; reports < kReports;) {
    const Clock::time_point last = Clock::now();
    std::this_thread::sleep_for(5 * kPerReport);
    const size_t due = std::min<size_t>((Clock::now() - last) / kPerReport, kMostAtOnce);
    Routing.Report({.price = 20, .quantity = 200, .localId = ++others});
    Routing.FillOpenOrders(due - 1, 100);
    reports += due;
    onLine += due;
    if (onLine < kReportsPerLine) continue;
    onLine = 0;
    const size_t logins = Routing.Logins();
    Routing.DropLine();
    EXPECT_TRUE(WaitFor([&] { return Routing.Logins() > logins; }));
  }
  isOver = true;
  for (std::thread& thread : threads) thread.join();

  // Where orders stand at the server, which may still get the last requests. What it has never seen was not
  // created.
  const auto known = [&](bool bWithOthers) {
    std::map<int64_t, int64_t> unseen = sent;
    std::vector<std::string> orders;
    for (const standin::RoutingOrder& order : Routing.Orders()) {
      const bool isOwn = unseen.erase(order.localId) > 0;
      if (isOwn || bWithOthers)
        orders.push_back(Standing(order.localId, order.status, order.filled, order.quantity));
    }
    for (const auto& [id, quantity] : unseen) orders.push_back(Standing(id, NotCreated, 0, quantity));
    std::ranges::sort(orders);
    return orders;
  };
  // What the host can find out, and what it was told last
  const auto listed = [] {
    std::vector<std::string> orders;
    EnumerateAllOrders(
        &kAccount, 0, reinterpret_cast<intptr_t>(&orders),
        [](PConnectorOrder order, intptr_t list) KCALL -> int32_t {
          reinterpret_cast<std::vector<std::string>*>(list)->push_back(Standing(
              order->OrderID.LocalOrderID, order->OrderStatus, order->TradedQuantity, order->Quantity));
          return 1;
        });
    std::ranges::sort(orders);
    return orders;
  };
  const auto told = [&] {
    std::vector<std::string> orders;
    for (const auto& [id, quantity] : sent) {
      const std::vector<test::HostOrder> calls = TradingHost::Orders(id);
      if (!calls.empty())
        orders.push_back(Standing(id, calls.back().status, calls.back().traded, calls.back().quantity));
    }
    std::ranges::sort(orders);
    return orders;
  };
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
    expectSame(listed, [&] { return known(true); });
  }
  {
    SCOPED_TRACE("told last");
    expectSame(told, [&] { return known(false); });
  }
  EXPECT_EQ(known(true).size(), sent.size() + static_cast<size_t>(others)) << "orders that no call told of";
  std::map<int64_t, int> arrived;
  for (const OrderRequest& request : Routing.Requests()) {
    if (request.kind != OrderRequest::New) continue;
    EXPECT_EQ(++arrived[request.localId], 1) << request.localId;
  }
  // No order goes back.
  for (const auto& [id, quantity] : sent) {
    const std::vector<test::HostOrder> calls = TradingHost::Orders(id);
    EXPECT_TRUE(std::ranges::is_sorted(calls, {}, &test::HostOrder::traded)) << id;
  }
}

}  // namespace
}  // namespace kestro
