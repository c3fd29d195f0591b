#include <gtest/gtest.h>

#include "records/CryptoTickerU.h"

namespace kestro {
namespace {

TEST(CryptoTicker, SplitsItsCurrencies) {
  const struct {
    std::string_view strTicker, strBase, strQuote;
  } cases[] = {
      {"ETH/USDT", "ETH", "USDT"},     {"ABC/XYZ@", "ABC", "XYZ"},      {"BTCUSDT-PERP", "BTC", "USDT"},
      {"SOLUSD-PERP", "SOL", "USD"},   {"EURUSD-CFD", "EUR", "USD"},    {"USDJPY-CFD", "USD", "USDJPY-CFD"},
      {"BTC-USDT", "BTC", "BTC-USDT"}, {"BTC", "BTC", "BTC"},           {"", "", ""},
      {"OPBNB-PERP", "OP", "BNB"},     {"BNBUSDT-PERP", "BNB", "USDT"}, {"BNB-PERP", "BNB", "BNB"},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(GetCryptoBaseAsset(row.strTicker), row.strBase) << row.strTicker;
    EXPECT_EQ(GetCryptoQuoteAsset(row.strTicker), row.strQuote) << row.strTicker;
  }
  EXPECT_EQ(GetCryptoBaseRoot("BTC-X/USD"), "BTC");
}

TEST(CryptoTicker, KnowsAPairTurnedRound) {
  const TAssetIdentifier a{"ETH/USDT", 'Q', 0}, b{"USDT/ETH", 'Q', 0};
  EXPECT_TRUE(IsInverseCryptoPair(a, b));
  EXPECT_TRUE(IsInverseCryptoPair(b, a));
  EXPECT_FALSE(IsInverseCryptoPair(a, a));
  EXPECT_FALSE(IsInverseCryptoPair({"ETH/USDT", 'B', 0}, b));
}

}  // namespace
}  // namespace kestro
