// Orders leave with the price, quantity and asset that their host meant, or not at all.
#include "api/TradingScene.h"
#include "core/RegistryUtilsU.h"
#include "routing/positions/ControlRiskStoreU.h"

namespace kestro {
namespace {

using test::TradingHost;
using test::WaitFor;

constexpr const char16_t *kBroker = u"1000", *kPassword = u"order password", *kTicker = u"PETR4", *kB = u"B";

class OrderValues : public test::TradingSession {};

TEST_F(OrderValues, AreRefusedWithoutAnAsset) {
  // Each pair has one usable half, so a refusal can only come from the other one. Null, empty and
  // blank text are separate cases.
  const std::pair<const char16_t*, const char16_t*> assets[] = {
      {nullptr, kB},         {u"", kB},         {u"  ", kB},
      {kTicker, nullptr},    {kTicker, u" "},   {kTicker, u"0"},
      {kTicker, u"BOVESPA"}, {kTicker, u"322"}, {kTicker, u"00"}};
  for (const auto& [ticker, exchange] : assets) {
    SCOPED_TRACE(testing::Message() << TextFromHost(ticker) << ':' << TextFromHost(exchange));
    // The first five arguments are the same for all six functions; the pack carries the prices and
    // quantity that differ between them.
    const auto expect = [&](auto send, auto... values) {
      EXPECT_EQ(send(u"ACC1", kBroker, kPassword, ticker, exchange, values...), BX_INVALID_ARGS);
    };
    expect(SendBuyOrder, 20, 100);
    expect(SendSellOrder, 20, 100);
    expect(SendStopBuyOrder, 20, 19, 100);
    expect(SendStopSellOrder, 20, 21, 100);
    expect(SendMarketBuyOrder, 100);
    expect(SendMarketSellOrder, 100);
    const TConnectorSendOrder order{1, kAccount, {0, ticker, exchange, 0}, kPassword, 2, 1, 20, 0, 100};
    EXPECT_EQ(SendOrder(&order), BX_INVALID_ARGS);
  }
  // A valid order goes last as a marker: once it is filled, a bad order that had slipped out
  // before it would show up in the count below.
  ASSERT_TRUE(TradingHost::Heard(Buy(100, 20), Filled)) << "behind all that was sent";
  EXPECT_EQ(Routing.Requests().size(), 1u);
}

// In C a field that was forgotten is 0.
TEST_F(OrderValues, AreNotChangedToNothing) {
  // Accepted but not filled, the order stays open and can still be changed.
  Routing.Plan({.answer = standin::OrderPlan::Accept});
  const int64_t id = Buy(300, 20);
  ASSERT_TRUE(TradingHost::Heard(id, New));
  const std::u16string clOrdId = Utf16FromText(Routing.Orders().back().clOrdId);
  EXPECT_EQ(SendChangeOrder(u"ACC1", kBroker, kPassword, clOrdId.c_str(), 21, 0), BX_INVALID_ARGS);
  TConnectorChangeOrder change{0, kAccount, {0, id, nullptr}, kPassword, 21, 0, 0};
  EXPECT_EQ(SendChangeOrderV2(&change), BX_INVALID_ARGS);
  // Unlike 0, -1 keeps the quantity: the price goes from 20 to 21 while 300 stays.
  change.Quantity = -1;
  EXPECT_EQ(SendChangeOrderV2(&change), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return test::ReadOrder(id).price == 21; }));
  EXPECT_EQ(test::ReadOrder(id).quantity, 300);
  // The new order and the one valid change; the two refused changes never left.
  EXPECT_EQ(Routing.Requests().size(), 2u);
}

class AtALimitsOnlyBroker : public test::TradingSession {
 protected:
  AtALimitsOnlyBroker() : TradingSession({{.orderTypes = {2, 4}}}) {}
};

TEST_F(AtALimitsOnlyBroker, ClosesAPositionAtMarketOnceAPriceIsKnown) {
  ASSERT_TRUE(TradingHost::Heard(Buy(300, 38.5), Filled));
  TConnectorTradingAccountPosition position{};
  position.AccountID = kAccount;
  position.AssetID = kPetr;
  // The position has to be known first, or the refusal below could be for want of a position
  // instead of a price.
  ASSERT_TRUE(WaitFor([&] { return GetPositionV2(&position) == BX_OK && position.OpenQuantity == 300; }));
  const auto close = [] { return SendZeroPositionAtMarket(u"ACC1", kBroker, kTicker, kB, kPassword); };
  EXPECT_EQ(close(), BX_INVALID_ARGS);
  EXPECT_EQ(Routing.Requests().size(), 1u);

  ASSERT_TRUE(WaitFor([&] { return Market.PushDaily("PETR4:B", {.close = 4'000}); }));
  // The price arrives on its own time, so closing is tried again until it yields an ID. Refused
  // tries send nothing, which is why exactly one more request follows.
  ASSERT_TRUE(WaitFor([&] { return close() > 0; }));
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 2; }));
  EXPECT_EQ(Routing.Requests().back().type, 2);
  // A close of 4'000 means 40.00, and 40 * 0.85 = 34.
  EXPECT_DOUBLE_EQ(Routing.Requests().back().price, 34) << "15 percent below the last price";
}

// Set before the session, which reads it.
struct TMoneyLimit {
  TMoneyLimit() {
    TControlRisk limits;
    limits.bEnableBatchQty = true;
    limits.dBatchQty = 5'000;
    WriteControlRisk(RegistryPaths().strRoteamentoKey + "ControlRisk\\1000\\ACC1", limits);
  }
};
// Bases are constructed in the order listed, so the limit must stay ahead of the session.
class WithAMoneyLimit : TMoneyLimit, public test::TradingSession {};

TEST_F(WithAMoneyLimit, BuysAtMarketOnlyForAPriceThatIsKnown) {
  const auto buy = [](int32_t quantity) {
    return SendMarketBuyOrder(u"ACC1", kBroker, kPassword, kTicker, kB, quantity);
  };
  // Without a price the order's value cannot be held against the limit.
  EXPECT_EQ(buy(100), BX_INVALID_ARGS);
  ASSERT_TRUE(WaitFor([&] { return Market.PushDaily("PETR4:B", {.close = 4'000}); }));
  ASSERT_TRUE(WaitFor([&] { return buy(100) > 0; }));
  // At 40.00, 100 shares cost 4'000 and pass the limit of 5'000; 200 cost 8'000 and do not.
  EXPECT_EQ(buy(200), BX_INVALID_ARGS);
  ASSERT_TRUE(WaitFor([&] { return Routing.Requests().size() == 1; }));
}

}  // namespace
}  // namespace kestro
