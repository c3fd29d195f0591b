// What the functions for trading answer when they refuse, and how the host learns the reason.
#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "api/Logs.h"
#include "api/TradingScene.h"
#include "core/MessageDigest5.h"
#include "core/TranslatorU.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using test::TradingHost;
using test::WaitFor;

constexpr const char16_t *kBroker = u"1000", *kPassword = u"order password", *kTicker = u"PETR4", *kB = u"B";
constexpr TConnectorAssetIdentifier kPetr4{0, kTicker, kB, 0};

// The enumerations refuse a null callback with BX_INVALID_ARGS, so they need a real one for the
// account to be what is wrong.
int32_t KCALL TakeNothing(PConnectorOrder, intptr_t) { return 0; }

// A function in each kind of session: without one, in one without orders, and in one with orders, where it
// names an account that there is not. The same failure has another code here and there.
struct TExport {
  // Also decides what TellTheHostWhyTheyRefuse does with the entry: it calls those whose name
  // starts with "Send", and expects one message from each.
  const char* name;
  // Null stands for the missing argument: the older functions get it as the account's text, the
  // newer ones as a null pointer in place of their struct. The result has 64 bits because some
  // functions return the id of an order, and a refusal is a code in the same place.
  std::function<int64_t(const char16_t* account)> call;
  // The codes for a session without orders and for an unknown account in one with orders. Without
  // a session there is no field, since all entries then answer BX_NOT_INITIALIZED.
  int32_t marketOnly, unknownAccount;
};

const std::vector<TExport>& AllExports() {
  // SYSTEMTIME has the day of the week before the day, so this is Wednesday, 2 December 2026. Like
  // the helper below it is static, so that the stored lambdas can use it without a capture and
  // long after this function has returned.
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
         // The struct is filled in either way, but with a null account the function gets no struct
         // at all, rather than one whose account has no text.
         return SendOrder(a ? &order : nullptr);
       },
       BX_MARKET_ONLY, BX_NOT_FOUND},
      {"SendChangeOrderV2",
       [](auto a) {
         // There need not be an order 1: the account is looked up first. The code can't show that,
         // as an unknown order gives BX_NOT_FOUND, too, but the message that
         // TellTheHostWhyTheyRefuse expects does.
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
         // Question and answer share one struct here, so it isn't const like the requests above.
         // All but the account stays zero, including the version.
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
         // Start and end are the same day, which is no reversed interval, so that only the account
         // is wrong.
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

class TradingExports : public test::TradingSession {};

TEST_F(TradingExports, AnswerWhatIsWrongWithACall) {
  const char16_t* const unknown = u"NONE";
  for (const TExport& each : AllExports()) {
    EXPECT_EQ(each.call(unknown), each.unknownAccount) << each.name;
    EXPECT_EQ(each.call(nullptr), BX_INVALID_ARGS) << each.name;
  }
  // The texts that the older functions need, one after the other.
  for (int missing = 0; missing < 5; ++missing) {
    // Blanks one text in each round, by its place: 0 is the account, 1 the broker, 2 the password,
    // 3 the order's id or the ticker, 4 the exchange. With missing == 3, for instance,
    // SendChangeOrder gets no id and SendCancelOrders no ticker, while their other texts are good.
    const auto text = [&](int place, const char16_t* value) { return place == missing ? u"" : value; };
    const char16_t *account = text(0, u"ACC1"), *broker = text(1, kBroker), *password = text(2, kPassword),
                   *third = text(3, u"C1"), *ticker = text(3, kTicker), *exchange = text(4, kB);
    // These take four texts. In the round for place 4 nothing would be missing from them, and they
    // would not fail for the reason tested here.
    if (missing < 4) {
      EXPECT_EQ(SendChangeOrder(account, broker, password, third, 20, 100), BX_INVALID_ARGS) << missing;
      EXPECT_EQ(SendCancelOrder(account, broker, third, password), BX_INVALID_ARGS) << missing;
      // The two dates take the places of the password and the id, so each of them is left out
      // once, too.
      EXPECT_EQ(GetOrders(account, broker, text(2, u"01/12/2026"), text(3, u"02/12/2026")), BX_INVALID_ARGS)
          << missing;
    }
    if (missing < 3) {
      EXPECT_EQ(SendCancelAllOrders(account, broker, password), BX_INVALID_ARGS) << missing;
    }
    EXPECT_EQ(SendCancelOrders(account, broker, password, ticker, exchange), BX_INVALID_ARGS) << missing;
    EXPECT_EQ(SendZeroPosition(account, broker, ticker, exchange, password, 20), BX_INVALID_ARGS) << missing;
    // It takes no password, so the round for place 2 leaves its arguments whole, and only then
    // does it return a position. That belongs to the caller, who gives it back with FreePointer.
    void* const position = GetPosition(account, broker, ticker, exchange);
    EXPECT_EQ(position != nullptr, missing == 2) << missing;
    if (position) FreePointer(position, 8);
  }

  const TConnectorAccountIdentifier none{0, 1000, unknown, nullptr, 0};
  // Two things are wrong at once, the version and the account, so the code tells which is checked
  // first. The same goes for the next call, with a password of mere white space and a version
  // other than the 0 used elsewhere.
  const TConnectorSendOrder newer{2, none, kPetr4, kPassword, 2, 1, 20, 0, 100};
  EXPECT_EQ(SendOrder(&newer), BX_VERSION_NOT_SUPPORTED) << "before the account is looked up";
  const TConnectorCancelAllOrders blank{1, none, u" \t "};
  EXPECT_EQ(SendCancelAllOrdersV2(&blank), BX_NO_PASSWORD) << "before the version is looked at";
  TConnectorZeroPosition zero{1, kAccount, kPetr4, kPassword, 20, 3};
  EXPECT_EQ(SendZeroPositionV2(&zero), BX_OUT_OF_RANGE);
  EXPECT_EQ(SendBuyOrder(u"ACC1", u"abc", kPassword, kTicker, kB, 20, 100), BX_INVALID_ARGS);
  // Each needs its own care: NaN is neither below nor equal to 0, and infinity is above it, so a
  // plain test for prices up to 0 would let both through.
  for (const double price : {0.0, -5.0, double{NAN}, double{INFINITY}}) {
    EXPECT_EQ(SendBuyOrder(u"ACC1", kBroker, kPassword, kTicker, kB, price, 100), BX_INVALID_ARGS) << price;
    // The bad value is the stop price here and the limit price in the call below, so both places
    // are covered.
    EXPECT_EQ(SendStopBuyOrder(u"ACC1", kBroker, kPassword, kTicker, kB, 20, price, 100), BX_INVALID_ARGS)
        << price;
    EXPECT_EQ(SendStopSellOrder(u"ACC1", kBroker, kPassword, kTicker, kB, price, 20, 100), BX_INVALID_ARGS)
        << price;
  }
  // So far each refusal was made on this side, before anything was sent to the server.
  EXPECT_TRUE(Routing.Requests().empty());

  const SYSTEMTIME zeros{}, past{2026, 12, 3, 2}, before{2026, 12, 2, 1}, future{2999, 1, 2, 1};
  // In turn: month 0 is no date, the end lies in the future, both do, and the start on 2 December
  // comes after the end on 1 December. The first pair names the type, which bare braces can't.
  for (const auto& [start, end] : {std::pair(zeros, zeros), {past, future}, {future, future}, {past, before}})
    EXPECT_EQ(HasOrdersInInterval(&kAccount, &start, &end), BX_OUT_OF_RANGE);
  EXPECT_EQ(HasOrdersInInterval(&kAccount, nullptr, &past), BX_INVALID_ARGS);
  EXPECT_EQ(EnumerateAllOrders(&kAccount, 0, 0, nullptr), BX_INVALID_ARGS);
  EXPECT_EQ(GetOrder(nullptr), BX_INVALID_ARGS);
  EXPECT_EQ(GetOrderKestroID(12345), BX_INVALID_ARGS);
  EXPECT_EQ(GetOrderDetails(nullptr), BX_INVALID_ARGS);
}

TEST(TradingExportsWithoutOrders, AnswerThatThereAreNone) {
  // The account's name makes no difference yet: without a session nothing is looked up.
  for (const TExport& each : AllExports()) EXPECT_EQ(each.call(u"ACC1"), BX_NOT_INITIALIZED) << each.name;
  EXPECT_EQ(GetPosition(u"ACC1", kBroker, kTicker, kB), nullptr);

  // Static because the callback below is a plain function pointer, which can't capture anything.
  static std::atomic<bool> ready;
  standin::TrustTestAuthority();
  standin::Server login(standin::InfoServer(standin::LoginAccepted()));
  // Has to come before the login, which is to find the local server through these arguments.
  platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", std::to_string(login.Port())});
  DLLInitializeMarketLogin(u"a@b.c", u"secret", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                           nullptr);
  SetInitializedAfterLoginCallback([]() KCALL { ready = true; });
  // The login goes on after the call that starts it has returned, and the codes below hold only
  // for a session that is logged in.
  ASSERT_TRUE(WaitFor([] { return ready.load(); }));
  for (const TExport& each : AllExports()) EXPECT_EQ(each.call(u"ACC1"), each.marketOnly) << each.name;
  EXPECT_EQ(SetDayTrade(1), BX_OK);
  EXPECT_EQ(GetAccount(), BX_MARKET_ONLY);
  EXPECT_EQ(GetAccountCount(), BX_MARKET_ONLY);
  EXPECT_EQ(GetAccounts(0, 0, 0, nullptr), BX_MARKET_ONLY);
  EXPECT_EQ(GetOrder(u"C1"), BX_NOT_INITIALIZED);
  EXPECT_EQ(GetOrderKestroID(1), BX_NOT_INITIALIZED);
  // It returns a pointer, so null is its only way to refuse, with no code to tell the reasons
  // apart.
  EXPECT_EQ(GetPosition(u"ACC1", kBroker, kTicker, kB), nullptr);
  // Ends the session while the login server still exists, and leaves none behind for the tests
  // that follow.
  EXPECT_EQ(DLLFinalize(), BX_OK);
}

TEST_F(TradingExports, SayInTheLogWhyAnOrderWasRefused) {
  EXPECT_EQ(SendBuyOrder(u"NONE", kBroker, kPassword, kTicker, kB, 20, 100), BX_INVALID_ARGS);
  // The account's text is a known one, but not at broker 77: both have to match.
  const TConnectorCancelAllOrders cancel{0, {0, 77, u"ACC1", nullptr, 0}, kPassword};
  EXPECT_EQ(SendCancelAllOrdersV2(&cancel), BX_NOT_FOUND);
  Routing.PlanNext({.answer = OrderPlan::Refuse, .text = "no margin"});
  const int64_t refused = Buy(100, 38.5);
  ASSERT_TRUE(TradingHost::Heard(refused, NotCreated));
  // No call here has returned id 78: the server reports an order that this session didn't send.
  // Its log line therefore names the broker, the account and the ClOrdID, while the line for the
  // order refused above has only the KestroID.
  Routing.Report({.clOrdId = "C9", .status = 8, .localId = 78, .text = "no such price"});
  ASSERT_TRUE(TradingHost::Heard(78, Rejected));

  ASSERT_EQ(DLLFinalize(), BX_OK);
  const std::string log = test::ReadLogs();
  for (const std::string& line :
       {std::string("ConnectorLibraryU.SendBuyOrder: Result=BX_INVALID_ARGS BrokerID=1000 Conta=NONE"),
        std::string("ConnectorLibraryU.SendCancelAllOrdersV2: Result=BX_NOT_FOUND BrokerID=77 Conta=ACC1"),
        std::string("TRoteamentoManager.ConfirmSendOrderWitParam : Origem=99 Janela= ConfirmForm=False "
                    "Confirmed=True UseGraphicAutoStop=True GraphicAutoStopByBook=True "
                    "GraphicAutoStopLevels=0"),
        "Rejected : Message=no margin KestroID=" + std::to_string(refused),
        std::string("Rejected : Message=no such price BrokerID=1000 Conta=ACC1 ClOrdID=C9 KestroID=78")}) {
    EXPECT_THAT(log, testing::HasSubstr(line));
  }
  // Looks through the whole log, not just the lines above, as the password went into several of
  // these calls.
  EXPECT_THAT(log, testing::Not(testing::HasSubstr("order password")));
  EXPECT_THAT(log, testing::Not(testing::HasSubstr(MD5HexLower("order password")))) << "as good as that";
}

// Once each, and in the order of the calls.
TEST_F(TradingExports, TellTheHostWhyTheyRefuse) {
  KnowPositions();
  std::vector<std::string> told;
  // Notes the text that the host should get for a refusal. It goes through the translator, so the
  // test doesn't depend on the wording.
  const auto refused = [&](const char* key, const char* module = "RoteamentoUtilsU") {
    told.push_back(TTranslator::Translate(module, key));
  };
  const auto unknownAccount = [&] { refused("ErrorCantFindAccount", "CorretoraU"); };
  const auto unknownOrder = [&] { refused("ErrorOrderNotFound", "RoteamentoAccountU"); };
  const auto noPassword = [&] { refused("PasswordMustNotBeEmpty", "RoteamentoManagerU"); };
  // The call has already been made when this runs, as its result is an argument. The reason then
  // adds its text to the list, which thus keeps the order of the calls. The trace shows how many
  // texts came before, and so which call failed.
  const auto expect = [&](int64_t result, int32_t code, auto&& reason) {
    SCOPED_TRACE(told.size());
    EXPECT_EQ(result, code);
    reason();
  };
  const auto send = [](const char16_t* ticker, const char16_t* exchange) {
    const TConnectorSendOrder order{1, kAccount, {0, ticker, exchange, 0}, kPassword, 2, 1, 20, 0, 100};
    return SendOrder(&order);
  };
  const auto cancel = [](int64_t id, const char16_t* password = kPassword) {
    const TConnectorCancelOrder request{0, kAccount, {0, id, nullptr}, password};
    return SendCancelOrderV2(&request);
  };
  const auto change = [](int64_t id, int64_t quantity = 100) {
    const TConnectorChangeOrder request{0, kAccount, {0, id, nullptr}, kPassword, 21, 0, quantity};
    return SendChangeOrderV2(&request);
  };

  // The codes differ between the functions, but the message is the same for all. The loop makes 18
  // calls, so a trace of 18 means the first call after it.
  for (const TExport& each : AllExports()) {
    if (std::string_view(each.name).starts_with("Send"))
      expect(each.call(u"NONE"), each.unknownAccount, unknownAccount);
  }
  const auto unknownAsset = [&] { refused("UnknownSymbol"); };
  // Four ways to name no asset, all with the same message: a blank ticker, an exchange of mere
  // signs, a null ticker, and one of eleven characters.
  expect(send(u" ", kB), BX_INVALID_ARGS, unknownAsset);
  expect(SendBuyOrder(u"ACC1", kBroker, kPassword, kTicker, u"?!", 20, 100), BX_INVALID_ARGS, unknownAsset);
  expect(SendCancelOrders(u"ACC1", kBroker, kPassword, nullptr, kB), BX_INVALID_ARGS, unknownAsset);
  expect(SendZeroPosition(u"ACC1", kBroker, u"ELEVENCHARS", kB, kPassword, 20), BX_INVALID_ARGS,
         unknownAsset);
  // Account and asset are good this time, so it gets as far as finding that there is nothing to
  // close.
  expect(SendZeroPosition(u"ACC1", kBroker, kTicker, kB, kPassword, 20), BX_INVALID_ARGS,
         [&] { refused("ErrorNoPosition"); });
  // The older functions look for the server's id and the newer ones for the local id. An order
  // that isn't found gives them different codes, but the same message.
  expect(SendChangeOrder(u"ACC1", kBroker, kPassword, u"C99", 20, 100), BX_INVALID_ARGS, unknownOrder);
  expect(SendCancelOrder(u"ACC1", kBroker, u"C99", kPassword), BX_INVALID_ARGS, unknownOrder);
  expect(cancel(99), BX_NOT_FOUND, unknownOrder);
  // Neither the order nor the password will do, and the message is about the password: that is
  // checked first.
  expect(cancel(99, u" "), BX_NO_PASSWORD, noPassword);
  expect(SendCancelAllOrders(u"ACC1", kBroker, u""), BX_INVALID_ARGS, noPassword);

  // The server says nothing of this order: it can't be cancelled or changed, and is open all the same.
  Routing.PlanNext({.answer = OrderPlan::Ignore});
  const int64_t silent = Buy(100, 38.5);
  const auto unanswered = [&] { refused("ErrorOrderUnanswered"); };
  // The order is known, so this isn't BX_NOT_FOUND. The code is the same as for a closed order
  // further down, and only the message tells the two apart.
  expect(cancel(silent), BX_INVALID_ARGS, unanswered);
  expect(change(silent), BX_INVALID_ARGS, unanswered);
  // This one has ended before the server gave it an id.
  Routing.PlanNext({.answer = OrderPlan::Refuse, .text = "no margin"});
  const int64_t ended = Buy(100, 38.5);
  // Without this wait the order might still count as unanswered, and the message would be the
  // other one.
  ASSERT_TRUE(TradingHost::Heard(ended, NotCreated));
  const auto closed = [&] { refused("ErrorOrderClosed"); };
  expect(cancel(ended), BX_INVALID_ARGS, closed);
  expect(change(ended), BX_INVALID_ARGS, closed);

  Routing.PlanNext({.answer = OrderPlan::Accept});
  const int64_t stop = SendStopSellOrder(u"ACC1", kBroker, kPassword, kTicker, kB, 20, 21, 100);
  ASSERT_TRUE(TradingHost::Heard(stop, New));
  // The older functions need the id that the server gave. The stop order is the last one it has
  // taken, hence back().
  const std::u16string id = Utf16FromText(Routing.Orders().back().clOrdId);
  expect(SendChangeOrder(u"ACC1", kBroker, kPassword, id.c_str(), 1, 100), BX_INVALID_ARGS,
         [&] { refused("ErrorOrderPriceInvalid", "RoteamentoBasicAccountU"); });
  expect(change(stop, 0), BX_INVALID_ARGS, [&] { refused("QtdInvalid", "RoteamentoManagerU"); });
  // Adds no text, as it succeeds. It also shows that the two refused changes have left the order
  // open.
  EXPECT_EQ(cancel(stop), BX_OK);
  // Only once the cancellation is confirmed does the order count as closed for the next call.
  ASSERT_TRUE(TradingHost::Heard(stop, Cancelled));
  expect(cancel(stop), BX_INVALID_ARGS, closed);

  // The messages may arrive after the calls have returned. Waiting for at least as many lets one
  // too many show up in the comparison below, with its text, rather than as a wait that fails.
  EXPECT_TRUE(WaitFor([&] { return TradingHost::Results().size() >= told.size(); }));
  // Compares number, order and wording. The order that the server refused adds nothing here: that
  // is told through its status, not as the result of a call.
  EXPECT_EQ(TradingHost::Results(), told);
}

}  // namespace
}  // namespace kestro
