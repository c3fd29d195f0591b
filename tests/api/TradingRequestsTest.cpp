// What the server is asked for when a host trades.
#include "api/TradingScene.h"
#include "core/MessageDigest5.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using standin::OrderPlan;
using standin::OrderRequest;
using test::TradingHost;
using test::WaitFor;

// The older functions take broker, ticker and exchange as separate texts. These name the same
// account and asset as kAccount and kPetr, so both kinds of call can be mixed on one order.
constexpr const char16_t *kBroker = u"1000", *kPassword = u"order password", *kTicker = u"PETR4", *kB = u"B";

class TradingRequests : public test::TradingSession {};

// Every field that decides what is traded, by whom and for whose money.
TEST_F(TradingRequests, AskForWhatTheHostSaid) {
  constexpr uint8_t kEachGroup[] = {0, 1, 2};
  for (const uint8_t group : kEachGroup) {  // this broker offers day trades
    // 1002 is the strategy that an order must carry once day trading is switched on, and 0 the one
    // of the usual order before.
    const std::string strategies = test::Bytes(uint8_t{2}, int32_t{0}, int32_t{1002});
    Routing.Send(standin::BrokerMessage(1000, 46,
                                        test::Bytes(group, uint8_t{1}) + strategies +
                                            test::Short(std::string("\0\1", 2)) + test::Short("\1\2\4") +
                                            std::string(6, '\0')));
  }
  Routing.Send(standin::BrokerMessage(1000, 10, test::Short("") + "\x0B"));  // that is all
  Routing.Plan({.answer = OrderPlan::Accept});
  // Made from the same words as kPassword, so the two must be changed together. The server must
  // get the digest and not the words.
  const std::string digest = MD5HexLower("order password");
  // Looks at the last request only, so the caller first has to wait until the server has answered
  // the one that is meant. It gives that request back for checks that differ from call to call.
  const auto expectLast = [&](OrderRequest::Kind kind, double price, double stopPrice, int64_t quantity) {
    const OrderRequest request = Routing.Requests().back();
    EXPECT_EQ(request.kind, kind);
    EXPECT_EQ(request.broker, 1000);
    EXPECT_EQ(request.account, "ACC1");
    EXPECT_EQ(request.subAccount, "");
    EXPECT_EQ(request.operatorId, "");
    EXPECT_EQ(request.password, digest);
    // For a cancellation only the account, the password and the kind are compared. The prices and
    // the quantity that the caller passes are then ignored.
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
    // Each try sends another stop order, and those sent before the permission arrived stay at the
    // server. The variable keeps the last one, which is also the last in the server's list.
    stop = SendStopSellOrder(u"ACC1", kBroker, kPassword, kTicker, kB, 38.4, 38.45, 300);
    return TradingHost::Heard(stop, New) && Routing.Requests().back().strategy == 1002;
  }));
  expectLast(OrderRequest::New, 38.4, 38.45, 300);

  // The stop price is the one that is given, and the limit keeps its distance.
  const std::u16string id = Utf16FromText(Routing.Orders().back().clOrdId);
  // This function takes a single price. The order had its limit at 38.40 and its stop at 38.45, so
  // with a new stop of 38.35 the limit must follow at 38.30, still 0.05 below.
  EXPECT_EQ(SendChangeOrder(u"ACC1", kBroker, kPassword, id.c_str(), 38.35, 200), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(stop).quantity == 200; }));
  EXPECT_EQ(expectLast(OrderRequest::Change, 38.3, 38.35, 200).clOrdId, TextFromUtf16(id));
  // Here both prices are given, first the limit and then the stop, and the order is named by its
  // local id instead of the server's.
  const TConnectorChangeOrder change{0, kAccount, {0, stop, nullptr}, kPassword, 38.2, 38.25, 100};
  EXPECT_EQ(SendChangeOrderV2(&change), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(stop).quantity == 100; }));
  expectLast(OrderRequest::Change, 38.2, 38.25, 100);
  EXPECT_EQ(SendCancelOrder(u"ACC1", kBroker, id.c_str(), kPassword), BX_OK);
  ASSERT_TRUE(TradingHost::Heard(stop, Cancelled));
  EXPECT_EQ(expectLast(OrderRequest::Cancel, 0, 0, 0).clOrdId, TextFromUtf16(id));
}

// An open position of the day and one of all days, as the server tells them.
std::string OpenPosition(int64_t intraday, int64_t consolidated) {
  const auto side = [](int64_t quantity) { return test::Bytes(uint8_t{1}, quantity, 38.5); };
  // Static, so the number goes on growing over all tests of the program and no two messages carry
  // the same one.
  static int64_t event = 1'000;
  // The time goes out in days with a fraction: milliseconds divided by 86,400,000, so 43,200,000
  // would be 0.5.
  return standin::BrokerMessage(
      1000, 24,
      test::Short("ACC1") + test::Short("") + test::Bytes(uint8_t{0}) + test::Short("PETR4") + "B" +
          std::string("\1\1\0\1\1", 5) + side(intraday) + side(consolidated) +
          test::Bytes(static_cast<double>(standin::Now()) / 86'400'000, int64_t{0}, int64_t{0}, uint8_t{0}) +
          std::string(4, '\0') + test::Bytes(++event));
}

TEST_F(TradingRequests, CloseThePositionThatIsMeant) {
  KnowPositions();
  // Bought under the server's first plan, which fills the order. This is also the first of the
  // four requests counted at the end.
  ASSERT_TRUE(TradingHost::Heard(Buy(300, 38.5), Filled));
  TConnectorTradingAccountPosition position{};
  position.Version = 1;
  // With this type the quantity over all days is read, so after the message below it is 500 and
  // not 300.
  position.PositionType = 2;
  position.AccountID = kAccount;
  position.AssetID = kPetr;
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == 300; }));
  Routing.Send(OpenPosition(300, 500));
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == 500; }));

  // From now on orders are taken but not filled. The closing orders stay open and the position
  // keeps its size for all three cases.
  Routing.Plan({.answer = OrderPlan::Accept});
  const auto zero = [](uint8_t type) {
    const TConnectorZeroPosition request{1, kAccount, kPetr, kPassword, 38.4, type};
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
    // Cancelled by the server itself, so the host sends no request for it and the count at the end
    // stays at one purchase and three closings.
    ASSERT_TRUE(Routing.CancelOrder(Routing.Orders().back().clOrdId));
    ASSERT_TRUE(TradingHost::Heard(id, Cancelled));
  }
  // NaN needs a case of its own, because each comparison with it is false and a mere test for
  // price <= 0 would let it through.
  for (const double price : {double{NAN}, 0.0, -3.0})
    EXPECT_LT(SendZeroPosition(u"ACC1", kBroker, kTicker, kB, kPassword, price), 0) << price;
  EXPECT_EQ(Routing.Requests().size(), 4u);
}

// Orders may be worth some two thousand millions. Whoever holds more has to get out all the same.
TEST_F(TradingRequests, ChangeAClosingOrderOfAnyValue) {
  // At 38.50 this is worth 3,850 million, well over the limit named above, and still 3,800 million
  // at the new price of 38.
  constexpr int64_t kHeld = 100'000'000;
  KnowPositions();
  ASSERT_EQ(SubscribeTicker(kTicker, kB), BX_OK);
  Routing.Send(OpenPosition(kHeld, kHeld));
  // The position type is left at zero. The message gives the same quantity for the day and for all
  // days, so it doesn't matter which of them is read.
  TConnectorTradingAccountPosition position{};
  position.AccountID = kAccount;
  position.AssetID = kPetr;
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == kHeld; }));
  Routing.Plan({.answer = OrderPlan::Accept});
  const auto change = [](int64_t id, int64_t quantity) {
    const TConnectorChangeOrder request{0, kAccount, {0, id, nullptr}, kPassword, 38, 0, quantity};
    return SendChangeOrderV2(&request);
  };
  // Two sales of the same size and price that differ only in how they were placed, so a different
  // answer to the same change must come from that.
  const int64_t closing = SendZeroPosition(u"ACC1", kBroker, kTicker, kB, kPassword, 39),
                other = SendSellOrder(u"ACC1", kBroker, kPassword, kTicker, kB, 39, kHeld);
  ASSERT_TRUE(TradingHost::Heard(closing, New));
  ASSERT_TRUE(TradingHost::Heard(other, New));
  EXPECT_EQ(change(other, -1), BX_INVALID_ARGS);
  EXPECT_EQ(change(closing, kHeld + 100), BX_INVALID_ARGS) << "that closes more than there is";
  // The same quantity of -1 that was refused for the plain sale is accepted for the closing order.
  // That the call is accepted is not yet the change, so the new price is waited for.
  EXPECT_EQ(change(closing, -1), BX_OK);
  EXPECT_TRUE(WaitFor([&] { return test::ReadOrder(closing).price == 38; }));
}

TEST_F(TradingRequests, CancelWhatIsMeant) {
  Routing.Plan({.answer = OrderPlan::Accept});
  // The first is in PETR4, the other two in VALE3, one on each side, so cancelling by asset must
  // catch purchases and sales alike.
  std::vector<int64_t> open;
  open.push_back(SendBuyOrder(u"ACC1", kBroker, kPassword, kTicker, kB, 20, 100));
  open.push_back(SendBuyOrder(u"ACC1", kBroker, kPassword, u"VALE3", kB, 20, 100));
  open.push_back(SendSellOrder(u"ACC1", kBroker, kPassword, u"VALE3", kB, 90, 100));
  for (const int64_t id : open) ASSERT_TRUE(TradingHost::Heard(id, New));
  // Spaces and small letters on purpose: " vale3 " has to find the orders in VALE3.
  const TConnectorCancelOrders orders{0, kAccount, {0, u" vale3 ", kB, 0}, kPassword};
  EXPECT_EQ(SendCancelOrdersV2(&orders), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(open[1], Cancelled));
  EXPECT_TRUE(TradingHost::Heard(open[2], Cancelled));
  EXPECT_EQ(test::ReadOrder(open[0]).status, New);
  const TConnectorCancelAllOrders all{0, kAccount, kPassword};
  EXPECT_EQ(SendCancelAllOrdersV2(&all), BX_OK);
  EXPECT_TRUE(TradingHost::Heard(open[0], Cancelled));
  // This works only after the last order was heard as cancelled. Until then there would still be
  // something to cancel.
  EXPECT_EQ(SendCancelAllOrdersV2(&all), BX_INVALID_ARGS) << "there is nothing left";
}

}  // namespace
}  // namespace kestro
