/*
 * Checks the rules for an order's price, stop, quantity, maximum floor, total value and asset. The
 * tables run their rows through one function and compare the verdict and, where a key is given,
 * the text left in message with RoutingText of that key. Rules that look an asset up find it once
 * it has been described to a TTradedMarket, so an undescribed one stands for an unknown asset.
 * Globals that a test sets are put back before it ends, since later tests share them.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <limits>
#include <random>

#include "assets/DataU.h"
#include "core/RuntimeInformationU.h"
#include "routing/rules/OrderRules.h"
#include "routing/rules/RoutingTexts.h"
#include "support/IdleRouting.h"
#include "support/Support.h"
#include "support/TradedMarket.h"

namespace kestro::test {
namespace {

// A decimal number: so many units of the last decimal.
struct TDecimal {
  int64_t nUnits;
  int nDecimals;

  double Value() const {
    // Padding to one digit more than the decimals leaves a digit before the point: 5 units of 2
    // decimals become 005 and then 0.05. Parsing the text gives the double nearest to the decimal
    // number, which is what the exact comparisons below rely on.
    std::string digits = fmt::format("{:0{}}", nUnits, nDecimals + 1);
    return std::strtod(digits.insert(digits.size() - static_cast<size_t>(nDecimals), ".").c_str(), nullptr);
  }
};

TEST(PriceToSendOrder, CutsToTheTickAsDecimalArithmeticDoes) {
  constexpr TDecimal ticks[] = {{1, 0},  {5, 0}, {10, 0}, {1, 1},  {5, 1},   {1, 2}, {5, 2},
                                {25, 2}, {1, 3}, {5, 3},  {25, 3}, {125, 3}, {1, 4}, {5, 4},
                                {25, 4}, {1, 5}, {5, 5},  {1, 6},  {1, 7},   {1, 8}, {15625, 6}};
  // A fixed seed makes a failure repeat with the same prices.
  std::mt19937_64 random(7);
  for (const TDecimal& tick : ticks) {
    // Prices have at least two decimals, so a coarser tick is scaled up to their unit. A tick of
    // 0.5 is 5 units of one decimal, which gives a scale of 10 and a step of 50 hundredths.
    const int decimals = std::max(tick.nDecimals, 2);
    int64_t scale = 1;
    for (int i = tick.nDecimals; i < decimals; ++i) scale *= 10;
    const int64_t step = tick.nUnits * scale;
    for (int i = 0; i < 20'000; ++i) {
      // Up to 2,147,483,647, as often on the tick as off it; doubles hold 15 digits
      const int64_t limit = std::min<int64_t>(999'999'999'999'999, 2'147'483'647 * scale * 100);
      // The random shift by 0 to 39 bits spreads the prices over many magnitudes; without it
      // nearly all of them would lie close to the limit.
      int64_t units = static_cast<int64_t>(random() % static_cast<uint64_t>(limit)) >> (random() % 40);
      if (i % 2 == 0) units -= units % step;
      const double price = TDecimal{units, decimals}.Value();
      // The expected price is worked out in whole numbers, free of rounding: 1007 hundredths with
      // a step of 5 give 1005, so 10.07 becomes 10.05. The result must be that very double, not
      // just one close to it.
      const double expected = TDecimal{units - units % step, decimals}.Value();
      ASSERT_EQ(PriceToSendOrder(price, tick.Value(), decimals), expected)
          << fmt::format("price {:.10f} tick {:.10f}", price, tick.Value());
    }
  }
}

TEST(PriceToSendOrder, GivesNoPriceForWhatIsNone) {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  for (const double price : {infinity, -infinity, std::nan(""), 1e300, 1e18})
    EXPECT_EQ(PriceToSendOrder(price, 0.01, 2), std::nullopt) << price;
  // A useless tick may give no value or one that is not positive. What counts is that no price
  // comes out that could be sent.
  for (const double tick : {0.0, -0.01, infinity, std::nan("")})
    EXPECT_FALSE(PriceToSendOrder(10, tick, 2).value_or(0) > 0) << tick;
  EXPECT_EQ(PriceToSendOrder(10, 0.01, 21), std::nullopt);
  EXPECT_EQ(PriceToSendOrder(10, 0.01, -1), std::nullopt);
  EXPECT_EQ(PriceToSendOrder(10.07, 0.05, 2), 10.05);
  // The product is about 10.09999999995, a hair below 202 ticks. It has to count as 10.1, because
  // a plain cut would lose a whole tick to a rounding error and give 10.05.
  EXPECT_EQ(PriceToSendOrder(201.999999999 * 0.05, 0.05, 2), 10.1);
}

TEST(PriceOnTick, RoundsOnlyWithATickThatTheServerHasTold) {
  RunOnThread([] {
    TTradedMarket market;
    const TAssetIdentifier stock{"PETR4", 'B', 0}, coin{"SHIB/BTC", 'Q', 0};
    const auto price = [](const TAssetIdentifier& id, double value) {
      return PriceOnTick(value, FindTradedAsset(id));
    };
    // What is assumed of an unknown asset would make nothing of the price of a coin.
    EXPECT_EQ(price(coin, 0.00001234), 0.00001234);
    EXPECT_EQ(price(stock, 30.123), 30.123);
    EXPECT_EQ(PriceOnTick(30.123, nullptr), 30.123);

    market.Describe({.AssetID = stock, .nTickSizeDenominator = 2, .sMinPriceIncrement = 0.01});
    market.Describe(
        {.AssetID = coin, .nTickSizeDenominator = 8, .sMinPriceIncrement = 1e-8, .dMinOrderIncrement = 1e-8});
    // Now that the tick of 0.01 is known, 30.123 is cut to 30.12. Zero and -1 pass through as they
    // are, while 0.004 would be cut to 0 and therefore gives no price at all.
    EXPECT_EQ(price(stock, 30.123), 30.12);
    EXPECT_EQ(price(stock, -1), -1) << "none";
    EXPECT_EQ(price(stock, 0), 0);
    EXPECT_EQ(price(stock, 0.004), std::nullopt) << "an order at 0 sells at any price";
    EXPECT_EQ(price(coin, 0.00001234), 0.00001234);
    for (const double none : {std::nan(""), std::numeric_limits<double>::infinity(), 1e300})
      EXPECT_EQ(price(stock, none), std::nullopt) << none;

    // A server that tells of a coin, but not of its tick
    const TAssetIdentifier vague{"PEPE/BTC", 'Q', 0};
    // No sMinPriceIncrement is given here, so the asset is known but its tick is not, and the
    // price must stay whole as for an unknown asset.
    market.Describe({.AssetID = vague, .nTickSizeDenominator = 8, .dMinOrderIncrement = 0});
    EXPECT_EQ(price(vague, 0.00001234), 0.00001234);
  });
}

TEST(ValidateOrderPrice, TellsWhatIsWrong) {
  // A stop of -1 means that there is none, whereas -2 is an invalid one. With a stop, a sell at 10
  // may have its stop at 10 but not at 9, and a buy at 10 may not have it at 11. A null key stands
  // for an empty message.
  const struct {
    double dPrice, dStopPrice;
    TKrellOrderSide Side;
    double dTick;
    bool bIsStop, bRoundToTick, bValid;
    const char* strKey;
  } cases[] = {
      {0, -1, TKrellOrderSide::Buy, 0.01, false, false, false, "PriceMustBeGreaterZero"},
      {3e9, -1, TKrellOrderSide::Buy, 0.01, false, false, false, "ErroMaxPrice"},
      {10, -1, TKrellOrderSide::Buy, 0.01, false, false, true, nullptr},
      {10, -2, TKrellOrderSide::Buy, 0.01, false, false, false, "InvalidStopPrice"},
      {10, 9, TKrellOrderSide::Sell, 0.01, true, false, false, "PriceMustBeLowerThanStop"},
      {10, 11, TKrellOrderSide::Buy, 0.01, true, false, false, "PriceMustBeGreaterThanStop"},
      {10, 3e9, TKrellOrderSide::Sell, 0.01, true, false, false, "ErroMaxStopPrice"},
      {10, 10, TKrellOrderSide::Sell, 0.01, true, false, true, nullptr},
  };
  for (const auto& row : cases) {
    std::string message;
    EXPECT_EQ(ValidateOrderPrice(message, row.dPrice, row.dStopPrice, 10, row.Side, 2, row.dTick,
                                 {"PETR4", 'B', 0}, row.bIsStop, row.bRoundToTick),
              row.bValid)
        << row.dPrice << " " << row.dStopPrice;
    EXPECT_EQ(message, row.strKey ? RoutingText(row.strKey) : "");
  }
  std::string message;
  const auto check = [&](double price, double tick, bool round) {
    return ValidateOrderPrice(message, price, -1, 10, TKrellOrderSide::Buy, 2, tick, {"PETR4", 'B', 0}, false,
                              round);
  };
  // A message alone is no refusal: with rounding allowed, 10.07 on a tick of 0.05 is accepted and
  // still leaves a text. Callers have to go by the returned value.
  EXPECT_TRUE(check(10.07, 0.05, true)) << "with a warning";
  EXPECT_NE(message, "");
  // Without rounding a price off the tick is refused: 12 is no multiple of 5, while 15 is three
  // ticks.
  EXPECT_FALSE(check(12, 5, false));
  EXPECT_NE(message, "");
  EXPECT_TRUE(check(15, 5, false));
  // Rounding cannot rescue a price that is not a number.
  EXPECT_FALSE(check(std::nan(""), 0.01, true));
  // For this asset even a negative price and stop pass, and no side is needed.
  EXPECT_TRUE(ValidateOrderPrice(message, -5, -5, 0, {}, 2, 0.01, {"TF473", 'B', 0}, false, false))
      << "exchanges test themselves";
}

TEST(ValidateBasketOrderPrice, WantsAStopBeyondTheMarket) {
  using enum TKrellOrderSide;
  // The stop has to lie strictly beyond the last price, above it for a buy and below it for a
  // sell, so equality fails both ways. A stop or a last price of 0 has a text of its own instead
  // of being compared. An empty key marks a valid row.
  const struct {
    double dStopPrice, dLastPrice;
    TKrellOrderSide Side;
    const char* strKey;
  } cases[] = {{11, 10, Buy, ""},
               {10, 10, Buy, "StopMustBeGreaterThanLast"},
               {9, 10, Sell, ""},
               {10, 10, Sell, "StopMustBeLowerThanLast"},
               {0, 10, Buy, "MustBeGreaterThanZero"},
               {11, 0, Buy, "SymbolWithoutPrice"}};
  for (const auto& row : cases) {
    std::string message;
    EXPECT_EQ(ValidateBasketOrderPrice(message, row.dStopPrice, row.dLastPrice, row.Side, 2, 0.01,
                                       {"PETR4", 'B', 0}, false),
              *row.strKey == '\0');
    EXPECT_EQ(message, *row.strKey ? RoutingText(row.strKey) : "");
  }
}

TEST(ValidateOrderQtd, WantsWholeLotsBetweenTheLeastAndTheMost) {
  RunOnThread([] {
    TTradedMarket market;
    const TAssetIdentifier stock{"PETR4", 'B', 0};
    market.Describe({.AssetID = stock, .nLote = 100, .dQtdIncrement = 1});
    // Both bounds are inclusive, as the row with 500 for quantity, least and most shows. Some rows
    // break more than one rule and so fix which text wins: a most of 0 reads as blocked rather
    // than exceeded, and a quantity of 0 as not positive rather than below the least. A lot of 0
    // is reported by itself, since there is nothing to divide by.
    const struct {
      int64_t nQtd, nMaxFloor, nLote, nMinQtd, nMaxQtd;
      const char* strKey;
    } cases[] = {{200, 0, 100, 100, 500, ""},
                 {500, 0, 100, 500, 500, ""},
                 {200, 0, 100, 100, 0, "SymbolBlocked"},
                 {0, 0, 100, 100, 500, "QtyMustBeGreaterZero"},
                 {-100, 0, 100, 100, 500, "QtyMustBeGreaterZero"},
                 {200, 0, 0, 100, 500, "SymbolWithoutLotInfo"},
                 {150, 0, 100, 100, 500, "QtyMustBeMultipleOfLot"},
                 {200, 0, 100, 300, 500, "MinQtyMustBe"},
                 {600, 0, 100, 100, 500, "QtyExceedsMaxQty"},
                 {200, 100, 100, 100, 500, "MaxFloorMustBeAtLeast"}};
    for (const auto& row : cases) {
      std::string message;
      EXPECT_EQ(
          ValidateOrderQtd(message, row.nQtd, row.nMaxFloor, row.nLote, stock, row.nMinQtd, row.nMaxQtd),
          *row.strKey == '\0');
      const std::string text = *row.strKey ? RoutingText(row.strKey) : "";
      // Only the first 20 characters are compared, so the message may go on differently from the
      // bare text. The verdict above is still checked in full.
      EXPECT_EQ(message.substr(0, 20), text.substr(0, 20)) << row.nQtd << " " << row.strKey;
    }
  });
}

TEST(IsRestrictedWalletAccount, IsTrueOfThoseThatFollow) {
  struct TWallets final : TIdleWalletManager {
    TWalletType GetWalletType(const TAccountDescription&) override { return Type; }
    TWalletType Type{};
  } wallets;
  g_WalletManager = &wallets;
  const TAccountDescription account = TAccountDescription::Create(TBrokerID{3}, "1", {}, 5);
  for (int type = 0; type <= 11; ++type) {
    wallets.Type = TWalletType{static_cast<uint8_t>(type)};
    TWalletType found{};
    // Types 2, 8 and 10 are the restricted ones. The type found is handed back through the second
    // argument whether or not the account is restricted.
    EXPECT_EQ(IsRestrictedWalletAccount(account, found), type == 2 || type == 8 || type == 10) << type;
    EXPECT_EQ(found, wallets.Type);
    // An account without a wallet is never restricted, and 255 replaces the type left in found by
    // the call before.
    EXPECT_FALSE(IsRestrictedWalletAccount(TAccountDescription::Create(TBrokerID{3}, "1"), found));
    EXPECT_EQ(found, TWalletType{255});
  }
  g_WalletManager = nullptr;
}

TEST(ValidateMaxFloor, WantsTenLotsAndLessThanAll) {
  // With the lot of 100 passed below, the least floor is 1000, so 999 fails. It must also be a
  // whole number of lots, which 1050 is not, and less than the quantity, so 1000 of 1000 fails.
  // Zero means no floor and passes. The last row tries the top of the range, where INT64_MAX - 8
  // ends in 99 and is no multiple of 100.
  const struct {
    int64_t nQtd, nMaxFloor;
    bool bValid;
  } cases[] = {{2000, 999, false},
               {1000, 1000, false},
               {2000, 1050, false},
               {2000, 1000, true},
               {2000, 0, true},
               {2000, -1, false},
               {INT64_MAX, INT64_MAX - 8, false}};
  for (const auto& row : cases) {
    std::string message;
    EXPECT_EQ(ValidateMaxFloor(message, row.nQtd, row.nMaxFloor, 100, {"PETR4", 'B', 0}), row.bValid)
        << row.nMaxFloor;
    EXPECT_EQ(message.empty(), row.bValid);
  }
}

TEST(ValidateTotalValueOrder, KnowsTheLeastAndTheMost) {
  RunOnThread([] {
    TTradedMarket market;
    const TAssetIdentifier coin{"BTC/USDT", 'Q', 0};
    market.Describe({.AssetID = coin,
                     .nTickSizeDenominator = 2,
                     .dMinOrderIncrement = 0.01,
                     .nQtdDigits = 8,
                     .dQtdIncrement = 0.0001,
                     .dMinNotional = 10});
    std::string message;
    // Quantities count in steps of 0.0001: two steps at 50,000 are worth exactly 10, the least
    // allowed, and one step is worth only 5. The refusal has to name the 10.
    EXPECT_TRUE(ValidateTotalValueOrder(message, 50'000, 2, coin, TBrokerID::None)) << message;
    EXPECT_FALSE(ValidateTotalValueOrder(message, 50'000, 1, coin, TBrokerID::None));
    EXPECT_NE(message.find("10"), std::string::npos) << message;
    // The largest quantity must end in the text for too high a total, not in an overflow that
    // looks like a small one.
    EXPECT_FALSE(ValidateTotalValueOrder(message, 50'000, INT64_MAX, coin, TBrokerID::None));
    EXPECT_EQ(message, RoutingText("ErroTotal"));
    EXPECT_TRUE(ValidateTotalValueOrder(message, 1e9, INT64_MAX, {}, TBrokerID::None)) << "no asset, no rule";
  });
}

TEST(ValidateAtivo, TellsWhyAnAssetCannotBeTraded) {
  RunOnThread([] {
    TTradedMarket market;
    const TAssetIdentifier stock{"PETR4", 'B', 0}, index{"IBOV", 'B', 0};
    market.Describe({.AssetID = stock,
                     .stSecurityType = TSecurityType::CommonStock,
                     .dtValidity = GetSynchronizedNow() + 10});
    market.Describe({.AssetID = index, .stSecurityType = TSecurityType::Index});
    const TAssetIdentifier old{"PETRA1", 'B', 0}, coin{"BTC/USDT", 'Q', 0};
    market.Describe({.AssetID = old,
                     .stSecurityType = TSecurityType::CommonStock,
                     .dtValidity = GetSynchronizedNow() - 1});
    market.Describe({.AssetID = coin, .atAtivoType = TTipoAtivo::Ativo, .bIsInvalid = true});
    const TAssetIdentifier series{"DOLFUT", 'F', 0}, other{"OZ1FUT", 'F', 0};
    for (const TAssetIdentifier& id : {series, other})
      market.Describe({.AssetID = id, .atAtivoType = TTipoAtivo::SerieHistorica});
    // Each call also checks that a text is left exactly when the asset is refused, so the callers
    // need to compare the text only.
    const auto check = [](const TAssetIdentifier& id, int64_t nWalletID = 0) {
      std::string message;
      const bool isValid = ValidateAtivo(message, id, false, TBrokerID::None, nWalletID, false);
      EXPECT_EQ(isValid, message.empty());
      return message;
    };
    EXPECT_EQ(check(stock), "");
    // A blank exchange is told apart from a ticker that is well formed but was never described to
    // the market.
    EXPECT_EQ(check({"PETR4", ' ', 0}), RoutingText("UnknownSymbol"));
    EXPECT_EQ(check({"XXXX4", 'B', 0}), RoutingText("SymbolNonTradable"));
    // Only the beginning is compared, because the message may go on after this text.
    EXPECT_TRUE(check(old).starts_with(RoutingText("SymbolExpiredIn")));
    EXPECT_EQ(check(coin), RoutingText("SymbolExpired"));
    EXPECT_EQ(check(index), RoutingText("SymbolCannotBeIndex"));
    EXPECT_EQ(check(series), RoutingText("SymbolCannotBeHistoricalSeries"));
    g_bAllowAssetData = true;  // a program with charts can say what to trade instead
    // The advice depends on the contract: DOLFUT is sent to the cross order and OZ1FUT to the
    // current contract. With the flag off, a series gets the plain text checked above.
    EXPECT_EQ(check(series), RoutingText("SymbolCannotBeHistoricalSeriesUseCross"));
    EXPECT_EQ(check(other), RoutingText("SymbolCannotBeHistoricalSeriesUseCurrent"));
    g_bAllowAssetData = false;
    // DOLPRO gets the cross advice even with the flag off and without having been described.
    EXPECT_EQ(check({"DOLPRO", 'E', 0}), RoutingText("SymbolCannotBeHistoricalSeriesUseCross"));
    std::string message;
    // This asset was never described either, yet it passes with the third argument true.
    EXPECT_TRUE(ValidateAtivo(message, {"TF473", 'B', 0}, true, TBrokerID::None, 0, false));
  });
}

TEST(GetHasCrossOrder, GoesByTheRootOfTheContract) {
  // DOLF25 has a cross order but WDOF25 below has none, so for some roots what follows them counts
  // too. A letter after FUT does no harm.
  for (const char* const ticker : {"DOLPRO", "DOLF25", "INDFUT", "WDOFUT", "WINFUTV"})
    EXPECT_TRUE(GetHasCrossOrder(ticker)) << ticker;
  // Case matters, and tickers shorter than a root, even an empty one, are simply answered with no.
  for (const char* const ticker : {"WDOF25", "PETR4", "wdoFUT", "W", ""})
    EXPECT_FALSE(GetHasCrossOrder(ticker)) << ticker;
}

}  // namespace
}  // namespace kestro::test
