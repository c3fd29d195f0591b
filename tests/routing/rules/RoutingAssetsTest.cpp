/*
 * Pins down the rules that choose which asset is routed, held or used for a price, and the
 * arithmetic for quantities, order values and contract results. Tests that need assets run inside
 * RunOnThread with a TTradedMarket of their own. Describe feeds it ticker records, and the free
 * functions then look the assets up, so what has been described up to a call decides its answer.
 * The checks of order identity and of the largest values take plain arguments and need no market.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "records/OrderRequestRecords.h"
#include "routing/rules/ContractResults.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingSettings.h"
#include "support/Support.h"
#include "support/TradedMarket.h"

namespace kestro::test {
namespace {

TNewTickerInfo Coin(std::string ticker, uint8_t exchange) {
  return {.AssetID = {std::move(ticker), exchange, 0},
          .nTickSizeDenominator = 2,
          .dMinOrderIncrement = 0.01,
          .nQtdDigits = 8,
          .dQtdIncrement = 1};
}

TEST(RoutingAssets, OddLotsGoByTheWholeOne) {
  RunOnThread([] {
    TTradedMarket market;
    // The third identifier has the odd-lot ticker on another exchange and is not described, so it
    // must come back unchanged.
    const TAssetIdentifier whole{"ABCD3", 'B', 0}, odd{"ABCD3F", 'B', 0}, replay{"ABCD3F", 'r', 0};
    market.Describe({.AssetID = whole, .stSecurityType = TSecurityType::CommonStock});
    market.Describe({.AssetID = odd, .ssSecuritySubType = TSecuritySubType::Fractionary});
    // The mapping below rests on the record having become the fractional kind, so a failure here
    // leaves the lambda at once.
    ASSERT_EQ(FindTradedAsset(odd)->Info().atAtivoType, TTipoAtivo::Fracionario);
    EXPECT_EQ(GetRoutingAssetID(odd), whole);
    EXPECT_EQ(GetRoutingAssetID(replay), replay);
    EXPECT_EQ(GetRoutingAssetID(TAssetIdentifier::Empty()), TAssetIdentifier::Empty());
    EXPECT_TRUE(TSameRoutingAsset(odd)(whole));
    EXPECT_TRUE(TSameRoutingAsset(whole)(odd));
    EXPECT_FALSE(TSameRoutingAsset(whole)({"ABCD4", 'B', 0}));
    // Starts as true so that the check for false proves that the call writes the flag.
    bool isFound = true;
    EXPECT_EQ(GetPositionAssetID({"WXYZ3", 'B', 0}, isFound).strTicker, "WXYZ3");
    EXPECT_FALSE(isFound);
  });
}

TEST(RoutingAssets, CoinsAreHeldAsPairsAndValuedByOneThatHasAPrice) {
  RunOnThread([] {
    TTradedMarket market;
    for (const char* const ticker : {"BTC", "BTC/USDT"}) market.Describe(Coin(ticker, 'Q'));
    const TAssetIdentifier coin{"BTC", 'Q', 0}, pair{"BTC/USDT", 'Q', 0}, stock{"PETR4", 'B', 0};
    // The pair need not exist: only BTC and BTC/USDT are described, yet BTC with BRL gives
    // BTC/BRL. What is already a pair, and a stock, pass through unchanged.
    EXPECT_EQ(GetPositionAssetIDAdjusted(coin, "BRL").strTicker, "BTC/BRL");
    EXPECT_EQ(GetPositionAssetIDAdjusted(coin).strTicker, "BTC/BRL") << "the currency of the settings";
    EXPECT_EQ(GetPositionAssetIDAdjusted(pair, "BRL"), pair);
    EXPECT_EQ(GetPositionAssetIDAdjusted(stock, "BRL"), stock);
    // The balance identifier also moves the coin from exchange Q to exchange 4, while the stock
    // keeps its own.
    EXPECT_EQ(GetAssetIDSaldo(coin, true).ToString(), "BTC/BRL_4_0");
    EXPECT_EQ(GetAssetIDSaldo(stock, true), stock);

    TTradedAsset* const asset = GetAssetReference(pair, 1);
    ASSERT_NE(asset, nullptr);
    EXPECT_EQ(asset->GetAssetID(), pair) << "valid data of its own";
  });
}

// The nearer a pair is to the wanted currency and to the exchange of the coin, the better.
TEST(RoutingAssets, ACoinIsValuedByTheBestPairThatThereIs) {
  RunOnThread([] {
    TTradedMarket market;
    constexpr uint8_t kReal = 1, kDollar = 2;
    // The coin is looked up on exchange 4 each time. "none" stands both for no asset and for one
    // without valid data.
    const auto reference = [](const char* coin, uint8_t currency) {
      const TTradedAsset* const found = GetAssetReference({coin, '4', 0}, currency);
      return found && found->HasValidDataFromServer() ? found->GetAssetID().ToString() : "none";
    };
    EXPECT_EQ(reference("BTC", kReal), "none");
    // The rows build on each other, as each adds a pair to those already described. Row three
    // shows that the exchange outweighs the currency: wanted in reais, BTC goes from BTC/BRL on Q
    // to BTC/USDT on 4. Row four brings BTC/BRL on 4, which wins for reais only, and row five
    // shows that USD is preferred to USDT for dollars.
    const struct {
      const char* strTicker;
      uint8_t nExchange;
      const char *strInReal, *strInDollar;
    } arrivals[] = {{"BTC/BRL", 'Q', "BTC/BRL_Q_0", "BTC/BRL_Q_0"},
                    {"BTC/USDT", 'Q', "BTC/BRL_Q_0", "BTC/USDT_Q_0"},
                    {"BTC/USDT", '4', "BTC/USDT_4_0", "BTC/USDT_4_0"},
                    {"BTC/BRL", '4', "BTC/BRL_4_0", "BTC/USDT_4_0"},
                    {"BTC/USD", '4', "BTC/BRL_4_0", "BTC/USD_4_0"}};
    for (const auto& pair : arrivals) {
      market.Describe(Coin(pair.strTicker, pair.nExchange));
      EXPECT_EQ(reference("BTC", kReal), pair.strInReal);
      EXPECT_EQ(reference("BTC", kDollar), pair.strInDollar);
    }
    // BRL is not the base of a described pair, so the search has to turn round and find the pair
    // in which it is the quote currency.
    market.Describe(Coin("USDT/BRL", 'Q'));
    EXPECT_EQ(reference("BRL", kDollar), "USDT/BRL_Q_0") << "money is what others are traded in";
  });
}

TEST(RoutingAssets, KindsOfExchangesAndBrokers) {
  RunOnThread([] {
    TTradedMarket market;
    const struct {
      uint8_t nExchange;
      TBrokerPermissionGroup Group;
    } groups[] = {{'B', TBrokerPermissionGroup::bpgBovespa}, {'r', TBrokerPermissionGroup::bpgBovespa},
                  {'F', TBrokerPermissionGroup::bpgBMF},     {'Q', TBrokerPermissionGroup::bpgOthers},
                  {'c', TBrokerPermissionGroup::bpgOthers},  {'E', TBrokerPermissionGroup::bpgUnknown}};
    for (const auto& row : groups)
      EXPECT_EQ(GetBrokerPermissionGroup(row.nExchange), row.Group) << row.nExchange;
    // For broker 188 the flag decides between 0 and 39, whereas 88 gives 39 even without it.
    EXPECT_EQ(GetBrokerExchange(TBrokerID{188}, false), 0);
    EXPECT_EQ(GetBrokerExchange(TBrokerID{188}, true), 39);
    EXPECT_EQ(GetBrokerExchange(TBrokerID{88}, false), 39);
    EXPECT_TRUE(IsRerizeBroker(TBrokerID{188}));
    EXPECT_FALSE(IsRerizeBroker(TBrokerID{3}));
    int modes = 0;
    // The counter is an int because a uint8_t would wrap from 255 to 0 and the loop would not end.
    for (int exchange = 0; exchange < 256; ++exchange)
      modes += IsPositionModeExchange(static_cast<uint8_t>(exchange));
    EXPECT_EQ(modes, 4);

    EXPECT_TRUE(IsFuturesAssetID({"WINFUT", 'F', 0}));
    EXPECT_FALSE(IsFuturesAssetID({"PETR4", 'B', 0}));
    // The settings are global to the process, so the flag is put back for the tests that run
    // later. EXPECT lets the code go on after a failure, so the reset is still reached.
    g_RoutingSettings.ShowOnlyPercResult = true;
    EXPECT_FALSE(IsFuturesAssetID({"WINFUT", 'F', 0}));
    g_RoutingSettings.ShowOnlyPercResult = false;
  });
}

TEST(RoutingAssets, OrdersForAnAmountOfMoney) {
  RunOnThread([] {
    TTradedMarket market;
    // With a lot of 1 the quantity is the amount divided by the price, rounded down: 1000 / 10
    // gives 100, and 999 / 10 = 99.9 gives 99.
    market.Describe({.AssetID = {"PETR4", 'B', 0}, .nLote = 1, .stSecurityType = TSecurityType::CommonStock});
    const TTradedAsset& asset = *FindTradedAsset({"PETR4", 'B', 0});
    EXPECT_EQ(GetQtdByFinancialValue(asset, 1000, 10), 100);
    EXPECT_EQ(GetQtdByFinancialValue(asset, 999, 10), 99);
    // NaN is listed apart from zero and negative prices because it compares false with everything,
    // so a test for price <= 0 alone would let it through.
    for (const double price : {0.0, -1.0, std::nan("")})
      EXPECT_EQ(GetQtdByFinancialValue(asset, 999, price), 0);
    // The price of 10 and the quantity of 7 do not yield 70 here: without an offer the result is
    // 0.
    EXPECT_EQ(GetOrderTotalValue(
                  {.AssetID = {"PETR4", 'B', 0}, .dPrice = 10, .nQtd = 7, .Side = TKrellOrderSide::Buy}),
              0)
        << "without an offer there is no quantity";
  });
}

TEST(RoutingAssets, SameOrder) {
  const TLocalOrderID five{5}, six{6}, none = TLocalOrderID::None;
  // The two texts decide when both are filled, and case counts: "A" and "a" differ despite equal
  // local numbers, while "A" and "A" match despite 5 and 6. With an empty text the local numbers
  // decide, but two that are None do not match.
  EXPECT_TRUE(IsSameOrder("", "A", five, five));
  EXPECT_FALSE(IsSameOrder("", "", none, none));
  EXPECT_FALSE(IsSameOrder("A", "a", five, five));
  EXPECT_TRUE(IsSameOrder("A", "A", five, six));
  EXPECT_TRUE(IsExtClOrdID("12ext3"));
}

TEST(ContractResults, OfFuturesOfCryptoCurrencies) {
  RunOnThread([] {
    TTradedMarket market;
    const auto asset = [&](uint8_t exchange, bool isInverse) -> const TCustomAsset* {
      TNewTickerInfo info = Coin(isInverse ? "BTCUSD" : "BTCUSDT", exchange);
      info.sContractMultiplier = 1;
      info.ctCryptoType = TCryptoType::ctFutures;
      info.strBaseAsset = "BTC";
      info.strMarginAsset = isInverse ? "BTC" : "USDT";
      info.strCurrency = isInverse ? "USD" : "USDT";
      market.Describe(info);
      const TTradedAsset* const found = FindTradedAsset(info.AssetID);
      // An EXPECT, since ASSERT needs a function that returns void and this lambda returns the
      // asset.
      EXPECT_EQ(found->ContractMultiplier(), 1);
      return found;
    };
    const TCustomAsset* const linear13 = asset(13, false);
    ASSERT_FALSE(linear13->IsInverseContract());
    // Linear contracts earn quantity times price difference: 2 * (110 - 100) = 20. With the first
    // flag set the result is a percentage of the entry price, 10 / 100 = 10%, whatever the
    // quantity.
    EXPECT_DOUBLE_EQ(CalcRerizeContractResult(linear13, 2, 100, 110, false, 1, false), 20);
    EXPECT_DOUBLE_EQ(CalcRerizeContractResult(linear13, 2, 100, 110, true, 1, false), 10);
    const TCustomAsset* const linear14 = asset(14, false);
    EXPECT_DOUBLE_EQ(CalcRerizeContractResult(linear14, -1, 100, 90, false, 1, false), 10)
        << "who has sold earns when the price falls";
    EXPECT_DOUBLE_EQ(CalcRerizeContractResult(linear14, -1, 100, 90, true, 1, false), 10);
    const TCustomAsset* const inverse = asset('3', true);
    // Inverse contracts earn in the coin: 100 * (1/100 - 1/200) = 0.5. With the last flag set the
    // result is in the quote currency: the short position loses 0.5 coins, which at 200 are -100.
    EXPECT_DOUBLE_EQ(CalcRerizeContractResult(inverse, 100, 100, 200, false, 1, false), 0.5);
    EXPECT_DOUBLE_EQ(CalcRerizeContractResult(inverse, -100, 100, 200, false, 1, true), -100);
    // An entry price of zero gives 0 instead of a division by zero, and so does a missing asset.
    EXPECT_EQ(CalcRerizeContractResult(inverse, 100, 0, 200, true, 1, false), 0);
    EXPECT_EQ(CalcRerizeContractResult(nullptr, 100, 100, 200, false, 1, false), 0);
    // Without an asset the value falls back to quantity times price, 3 * 10 = 30.
    EXPECT_DOUBLE_EQ(CalcOrderFinancialValue(nullptr, 3, 10), 30);
    EXPECT_DOUBLE_EQ(CalcOrderFinancialValue(linear13, 3, 10), 30);
    EXPECT_DOUBLE_EQ(CalcOrderFinancialValue(inverse, 3, 10), 3) << "worth the same whatever the price";
  });
}

TEST(ContractResults, IndexesOfMaxValue) {
  // The gap is the distance from the maximum to the next smaller value: 10 - 5 = 5 in the first
  // row. Equal maxima are all listed and do not count as runners-up, so {7, 7} is measured from
  // zero and gives 7. A negative maximum yields no index and a gap of 0.
  const struct {
    std::vector<int64_t> Values;
    std::vector<int32_t> Indexes;
    int64_t nGap;
  } cases[] = {{{5, 3, 10}, {2}, 5},
               {{10, 5, 9}, {0}, 1},
               {{7, 7}, {0, 1}, 7},
               {{-3, -1}, {}, 0},
               {{0, 4, 4}, {1, 2}, 4}};
  for (const auto& row : cases) {
    // Starts at a value that no row expects, so a gap left unwritten would show.
    int64_t gap = -1;
    EXPECT_EQ(GetIndexesOfMaxValue(row.Values, gap), row.Indexes);
    EXPECT_EQ(gap, row.nGap);
  }
}

}  // namespace
}  // namespace kestro::test
