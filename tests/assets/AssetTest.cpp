/*
 * Checks how an asset derives its trading rules from what its exchange says of it: lots, digits,
 * steps, currencies, the price for market orders and the text of quantities. Descriptions go in
 * through AddDescription, prices through the asset's quote, and the results are read from the
 * asset. A table of instruments serves most tests, each changing a copy of a row. The replay clock
 * and the server's time are global, so a test that sets them affects more than its own asset.
 */
#include <gtest/gtest.h>

#include "assets/AssetScene.h"
#include "assets/AssetU.h"
#include "assets/LumeranDataTypesU.h"

namespace kestro::test {
namespace {

// What exchanges say of their instruments, and how these then trade. The market prices are those for the
// close.
struct TInstrument {
  const char* strTicker;
  uint8_t nBolsa;
  TSecurityType stType;
  TSecuritySubType ssSubType;
  int32_t nPriceDigits;
  double dStep;
  int64_t nLote;
  double dMultiplier;
  int32_t nQtdDigits;
  double dQtdIncrement;

  // The fields above are what the exchange sends, those from here on are what the asset must make
  // of them.
  TTipoAtivo atKind;
  int32_t nDisplayDigits;
  int64_t nRotLote;
  const char* strCurrency;
  double dClose, dBuy, dSell;
  bool bTradable = true;

  // Turns a row into the message an exchange would send. Digits and steps are used for several
  // fields at once, since the instruments do not tell them apart. The currency is left empty, so
  // the asset has to find it by itself.
  TNewTickerInfo Info() const {
    TNewTickerInfo info;
    info.AssetID = {strTicker, nBolsa, 0};
    info.stSecurityType = stType;
    info.ssSecuritySubType = ssSubType;
    info.nTickSizeDenominator = info.nDisplayPriceDigits = nPriceDigits;
    info.sMinPriceIncrement = info.dMinOrderIncrement = info.dPriceBookInc = dStep;
    info.nLote = nLote;
    info.sContractMultiplier = dMultiplier;
    info.nQtdDigits = nQtdDigits;
    info.dQtdIncrement = dQtdIncrement;
    info.strCurrency.clear();
    info.dtFirstDaily = info.dtFirstTrade = 40'000;
    info.bFromServer = true;
    return info;
  }
};

using T = TSecurityType;
using S = TSecuritySubType;
using K = TTipoAtivo;
// Other tests take rows 0, 3 and 7 by their position, so new rows belong at the end. The distance
// of the market prices depends on the instrument: PETR4 gets 15 percent, 30 * 1.15 = 34.5, EUR/USD
// 1 percent, WINZ24 150 points or 30 steps of 5, and BTC/USDT a single step of 0.01. BTC/USDT
// counts in 1e-8 but trades with 5 digits, so its smallest order is 1e-5 / 1e-8 = 1000.
const TInstrument kInstruments[] = {
    {"PETR4", 'B', T::PreferredStock, S::PreferredShares, 2, 0.01, 100, 1, 0, 1, K::Ativo, 2, 100, "R$", 30,
     34.5, 25.5},
    {"PETRF300", 'B', T::Option, S::Unknown, 2, 0.01, 100, 1, 0, 1, K::Opcao, 2, 100, "R$", 1.2, 1.4, 1},
    {"DOLF25", 'F', T::Future, S::FXRate, 4, 0.5, 5, 50, 0, 1, K::AtivoBMF, 2, 5, "R$", 5100, 5115, 5085},
    {"WINZ24", 'F', T::Future, S::Index, 0, 5, 1, 0.2, 0, 1, K::AtivoBMF, 0, 1, "R$", 130'000, 130'150,
     129'850},
    {"DI1F27", 'F', T::Future, S::InterestRate, 3, 0.005, 1, 1, 0, 1, K::AtivoBMF, 3, 1, "R$", 14.5, 14.535,
     14.465},
    {"WINFUT", 'F', T::Future, S::Index, 0, 5, 1, 0.2, 0, 1, K::SerieHistorica, 0, 1, "R$", 130'000, 130'150,
     129'850, false},
    {"BTC/USDT", 'Q', T::Spot, S::Others, 2, 0.01, 1, 1, 5, 1e-8, K::TradeableUnknown, 2, 1000, "USDT",
     60'000, 60'000.01, 59'999.99},
    {"BTCUSDT-PERP", 'U', T::Future, S::Others, 1, 0.1, 1, 1, 3, 1e-3, K::TradeableUnknown, 1, 1, "USDT",
     60'000, 60'000.1, 59'999.9},
    // Nobody knows its step: it is no larger than the last decimal.
    {"PEPE/USDT", 'Q', T::Spot, S::Others, 8, 0, 1, 1, 0, 1, K::TradeableUnknown, 8, 1, "USDT", 0.00001234,
     0.00001235, 0.00001233},
    {"EUR/USD", 'b', T::Spot, S::FXRate, 5, 1e-5, 1, 1, 0, 1, K::Ativo, 5, 1, "$", 1.085, 1.09585, 1.07415},
};

TEST(Asset, TradesAsItsExchangeSays) {
  const TScene scene;
  for (const TInstrument& instrument : kInstruments) {
    SCOPED_TRACE(instrument.strTicker);
    const auto asset = scene.Make(instrument.strTicker, instrument.nBolsa);
    asset->AddDescription(instrument.Info());
    EXPECT_EQ(asset->Info().atAtivoType, instrument.atKind);
    EXPECT_EQ(asset->DisplayDigits(), instrument.nDisplayDigits);
    EXPECT_EQ(asset->Lote(), instrument.nLote);
    EXPECT_EQ(asset->RotLote(), instrument.nRotLote);
    EXPECT_EQ(asset->ContractMultiplier(), instrument.dMultiplier);
    EXPECT_EQ(asset->CurrencyCode(), instrument.strCurrency);
    EXPECT_EQ(asset->IsTradable(), instrument.bTradable);

    FullQuoteAssetSignal quote;
    // The last price is the only one known, so it serves as the reference for both sides.
    quote.curClose = instrument.dClose;
    asset->GetQuote().Add(quote);
    EXPECT_NEAR(asset->PriceForMarketOrder(TKrellOrderSide::Buy), instrument.dBuy, 1e-9);
    EXPECT_NEAR(asset->PriceForMarketOrder(TKrellOrderSide::Sell), instrument.dSell, 1e-9);
  }
}

TEST(Asset, PricesMarketOrdersByTheBestThatIsKnown) {
  const TScene scene;
  const auto asset = scene.Make("INDEX", 'E');  // 5 percent around the reference
  TAssetQuote& quote = asset->GetQuote();
  // A buyer pays more than the reference and a seller takes less, so that the order is filled: 5
  // percent of 8 gives 8.4 and 7.6.
  const auto expect = [&](double buy, double sell) {
    EXPECT_NEAR(asset->PriceForMarketOrder(TKrellOrderSide::Buy), buy, 1e-9);
    EXPECT_NEAR(asset->PriceForMarketOrder(TKrellOrderSide::Sell), sell, 1e-9);
  };
  expect(0, 0);  // nobody knows one
  quote.Add(FullLastCloseAssetSignal{{.dtToday = 45'000, .dAdjustedLastDayClose = 8}, 0, 0, 0, 0});
  expect(8.4, 7.6);
  // Buying now goes by the sell offer, 10 * 1.05. There is no buy offer yet, so selling still goes
  // by the close of 8.
  quote.Add(TinyBookAggregatedData{.dSellPrice = 10, .nSellQtd = 1, .bHasSell = true});
  expect(10.5, 7.6);
  // This signal has no sell side, which does not remove the offer known before: buying stays at
  // 10.5 while selling becomes 9 * 0.95 = 8.55.
  quote.Add(TinyBookAggregatedData{.dBuyPrice = 9, .nBuyQtd = 1, .bHasBuy = true});
  expect(10.5, 8.55);
  quote.Add(TheoreticalPrice{.sTheoreticalPrice = 20, .nTheoreticalQtd = 0});  // nobody would trade there
  expect(10.5, 8.55);
  // With a quantity the theoretical price goes before both best offers, 20 * 1.05 = 21 and 20 *
  // 0.95 = 19.
  quote.Add(TheoreticalPrice{.sTheoreticalPrice = 20, .nTheoreticalQtd = 1});
  expect(21, 19);
  FullQuoteAssetSignal last;
  last.curClose = 40;
  // A last price in turn replaces the theoretical one for both sides.
  quote.Add(last);
  expect(42, 38);
}

// Best offers that have come by themselves just now need no help, though the server has set its clock.
TEST(Asset, TellsOfTheBookOnlyWhenBestOffersStayOut) {
  struct TCounter final : IAssetCotationNotifiable {
    void AssetTinyBookChange(IAssetSender&) override { ++nTold; }
    void AssetCotationChange(IAssetSender&) override {}
    void AssetTheoreticalChange(IAssetSender&) override {}
    int nTold = 0;
  };
  const TScene scene;
  const auto asset = scene.Make("PETR4", 'B');
  TCounter counter;
  asset->GetQuote().AddCotationSubscriber(&counter);
  asset->AddPriceUpdateList({});
  // No best offers have come at all, so the price list has to tell of the book in their place.
  EXPECT_EQ(counter.nTold, 1);
  // Puts the server's clock a day ahead. If the age of the best offers were taken from that clock,
  // they would now seem a day old and be told again.
  SetServerTimeMarker(MakeServerTimeMarker(DateTimeToServerTime(Now() + 1), CaptureTimeMarker()));
  asset->AddPriceUpdateList({});
  EXPECT_EQ(counter.nTold, 1);
  // The marker is global, so it is put back for the tests that follow.
  SetServerTimeMarker(UnsyncServerTimeMarker());
  asset->GetQuote().RemoveCotationSubscriber(&counter);
}

// The last price of another day than the one replayed is none.
TEST(Asset, TakesNoPriceFromBeyondTheReplayedDay) {
  const TScene scene;
  const auto asset = scene.Make("PETR4", 'r');
  // Noon of day 45'001. The quote from 45'000.9 belongs to the evening before and gives no price,
  // the one from 45'001.4 is earlier on the same day and does.
  SetReplayClock({.dtReplaySignal = 45'001.5});
  FullQuoteAssetSignal quote;
  quote.dtDate = 45'000.9;
  quote.curClose = 30;
  asset->GetQuote().Add(quote);
  EXPECT_EQ(asset->GetRefPriceForMarketOrder(TKrellOrderSide::Buy), 0);
  quote.dtDate = 45'001.4;
  asset->GetQuote().Add(quote);
  EXPECT_EQ(asset->GetRefPriceForMarketOrder(TKrellOrderSide::Buy), 30);
}

struct TInfoCounter final : IAssetInfoNotifiable {
  void AssetInfoChange(IAssetSender&) override { ++nCount; }
  int nCount = 0;
};

TEST(Asset, TellsOfNewsInItsDescriptionOnly) {
  const TScene scene;
  const auto asset = scene.Make("PETR4", 'B');
  TInfoCounter counter;
  asset->AddInfoSubscriber(&counter);
  TNewTickerInfo info = kInstruments[0].Info();
  // Applies the description and returns how often it was told, setting the counter back so that
  // each step stands for itself.
  const auto apply = [&] {
    asset->AddDescription(info);
    return std::exchange(counter.nCount, 0);
  };
  EXPECT_EQ(apply(), 1);
  EXPECT_EQ(apply(), 0);
  info.strGroup = "other";  // nobody shows it
  EXPECT_EQ(apply(), 0);
  info.nLote = 10;
  EXPECT_EQ(apply(), 1);
  // The asset stores 100 in place of 0. The next description with 0 therefore differs from what is
  // stored, even though it is the same message.
  info.nLote = 0;  // replaced, and so news each time
  EXPECT_EQ(apply(), 1);
  EXPECT_EQ(apply(), 1);
  EXPECT_EQ(asset->Lote(), 100);
  // Back to a lot that is stored as it comes, or each later call would be news for that reason
  // alone.
  info.nLote = 10;
  apply();

  // The asset is already valid after its description, so only the change to false is told.
  asset->SetIsValid(true);
  EXPECT_EQ(counter.nCount, 0);
  asset->SetIsValid(false);
  EXPECT_EQ(std::exchange(counter.nCount, 0), 1);
  asset->RemoveInfoSubscriber(&counter);
  // Nobody is told any more, but the description still takes effect and makes the asset valid
  // again, as the next line shows.
  EXPECT_EQ(apply(), 0);
  EXPECT_TRUE(asset->IsValidFromServer());
}

TEST(Asset, ReplacesWhatCannotBe) {
  const TScene scene;
  TNewTickerInfo info = kInstruments[3].Info();
  // Impossible digits, whether 17, -1 or 99, all become 2. Missing steps are replaced as well: 1
  // for quantities and, for this contract, 5 for prices.
  info.nTickSizeDenominator = 17;
  info.nQtdDigits = -1;
  info.nDisplayPriceDigits = 99;
  info.dQtdIncrement = 0;
  info.sMinPriceIncrement = 0;
  info.sContractMultiplier = 7;
  // A multiplier that does not come from the server gives way to the one known for the contract,
  // 0.2 instead of 7. From the server, the same 7 is accepted below.
  info.bFromServer = false;
  const auto asset = scene.Make("WINZ24", 'F');
  asset->AddDescription(info);
  EXPECT_EQ(asset->FloatDigits(), 2);
  EXPECT_EQ(asset->QtdDigits(), 2);
  EXPECT_EQ(asset->Info().nDisplayPriceDigits, 2);
  EXPECT_EQ(asset->QtdRotIncrement(), 1);
  EXPECT_EQ(asset->MinPriceIncrement(), 5);
  EXPECT_EQ(asset->ContractMultiplier(), 0.2);  // that of the contract
  info.bFromServer = true;                      // which knows better
  info.bHistoric = true;
  asset->AddDescription(info);
  EXPECT_EQ(asset->ContractMultiplier(), 7);
  EXPECT_FALSE(asset->Info().bHistoric);  // others can take all of it from here
}

// Its lot is a volume.
TEST(Asset, HasLotsOfOneWhereQuantitiesAreVolumes) {
  const TScene scene;
  const auto asset = scene.Make("BTC-PERPETUAL", '$');
  TNewTickerInfo info = kInstruments[7].Info();
  // The row describes another instrument, so the description is given this asset's identifier.
  info.AssetID = asset->GetAssetID();
  info.ctCryptoType = TCryptoType::ctFutures;
  // The lot of 10 moves into the volume, 10 times the quantity step, while the lot itself stays 1.
  // A missing lot counts as 1 there.
  for (const int64_t lot : {10, 0}) {
    info.nLote = lot;
    asset->AddDescription(info);
    EXPECT_EQ(asset->Lote(), 1);
    EXPECT_EQ(asset->LoteVol(), std::max<double>(static_cast<double>(lot), 1) * asset->QtdRotIncrement());
  }
}

// New assets get a copy made for their exchange, later news come as they are.
TEST(Asset, UnderstandsTickerInformationOfBothRoads) {
  const TScene scene;
  TNewTickerInfo info = kInstruments[0].Info();
  info.nQtdDigits = 3;  // nothing that this exchange says
  TNewTickerInfo copy;
  // The copy keeps only what applies to the exchange, so the 3 digits are gone and the step is 1.
  // The message itself still has them, and its step is 0.001.
  AssignTickerInfo(scene.Exchanges, copy, info);
  const auto asset = scene.Make("PETR4", 'B');
  asset->AddDescription(copy);
  EXPECT_EQ(asset->QtdIncrement(), 1);
  asset->AddDescription(info);
  EXPECT_EQ(asset->QtdIncrement(), 0.001);
  EXPECT_EQ(asset->RotLote(), 100);  // the broker's step is larger than the asset's
}

TEST(Asset, ReadsCurrenciesFromCryptoTickers) {
  const TScene scene;
  // Nothing but ticker and exchange is given, so all of this is read from the name when the asset
  // is made. A perpetual without a second currency counts in USD, an @ at the end is ignored, and
  // an option keeps its whole ticker as currency. On exchange 3 the margin is the base coin, not
  // the currency.
  const struct {
    const char* strTicker;
    uint8_t nBolsa;
    const char *strBase, *strCurrency, *strMargin;
    TCryptoType ctType;
    bool bFiat = false;
  } cases[] = {
      {"BTCUSDT-PERP", 'U', "BTC", "USDT", "USDT", TCryptoType::ctFutures},
      {"BTCUSD-PERP", '3', "BTC", "USD", "BTC", TCryptoType::ctFutures},
      {"ETH/BTC", 'Q', "ETH", "BTC", "BTC", TCryptoType::ctSpot},
      {"ETH/BTC@", 'Q', "ETH", "BTC", "BTC", TCryptoType::ctSpot},
      {"SOL-PERP", 'S', "SOL", "USD", "USD", TCryptoType::ctFutures},
      {"BTC-27JUN25-90000", '$', "BTC", "BTC-27JUN25-90000", "BTC", TCryptoType::ctOptions},
      {"BRL", 'Q', "BRL", "BRL", "BRL", TCryptoType::ctSpot, true},
      {"EUR/USD", 'b', "EUR", "USD", "USD", TCryptoType::ctSpot},
      {"PETR4", 'B', "PETR4", "BRL", "BRL", TCryptoType::ctSpot},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.strTicker);
    const auto asset = scene.Make(row.strTicker, row.nBolsa);
    EXPECT_EQ(asset->Info().strBaseAsset, row.strBase);
    EXPECT_EQ(asset->CurrencyAsset(), row.strCurrency);
    EXPECT_EQ(asset->MarginAsset(), row.strMargin);
    EXPECT_EQ(asset->Info().ctCryptoType, row.ctType);
    EXPECT_EQ(asset->IsFiat(), row.bFiat);
  }
}

TEST(Asset, ShowsQuantities) {
  const TScene scene;
  const auto stock = scene.Make("PETR4", 'B');
  // From a thousand on the number is shortened and gets two decimals, 1500 / 1000 = 1,50. B is the
  // largest unit, so 3'000'000'000'000 becomes 3.000,00B, with a point between thousands and a
  // comma before decimals.
  EXPECT_EQ(stock->GetQtdDisplay(1500, {.bPretty = true}), "1,50k");
  EXPECT_EQ(stock->GetQtdDisplay(999, {.bPretty = true}), "999");
  EXPECT_EQ(stock->GetQtdDisplay(-2'500'000, {.bPretty = true}), "-2,50M");
  EXPECT_EQ(stock->GetQtdDisplay(3'000'000'000'000, {.bPretty = true}), "3.000,00B");
  EXPECT_EQ(stock->GetQtdDisplay(1500, {}), "1.500");

  const auto coin = scene.Make("BTC/USDT", 'Q');  // counts in 1e-8
  // The step given here replaces the asset's own: 1239 * 0.001 = 1.239, cut to 1,23 where rounding
  // would give 1,24.
  EXPECT_EQ(coin->GetQtdDisplay(1239, {.nPrecision = 2, .bTruncPrecision = true, .dQtdIncrement = 0.001}),
            "1,23");
  // A value that already fits, 1.23, must not lose a hundredth by being cut.
  EXPECT_EQ(coin->GetQtdDisplay(1230, {.nPrecision = 2, .bTruncPrecision = true, .dQtdIncrement = 0.001}),
            "1,23");
  // 150'000'000 * 1e-8 is 1.5, filled up to two decimals. The next value, 1234.567, shows all
  // three that it has, and points between thousands appear only with bUseDisplayQtdRegex.
  EXPECT_EQ(coin->GetQtdDisplay(150'000'000, {}), "1,50");  // as many digits as it has
  EXPECT_EQ(coin->GetQtdDisplay(123'456'700'000, {}), "1234,567");
  EXPECT_EQ(coin->GetQtdRotDisplay(123'456'700'000, {.bUseDisplayQtdRegex = true}), "1.234,567");
}

}  // namespace
}  // namespace kestro::test
