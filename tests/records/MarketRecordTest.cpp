#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <vector>

#include "core/FileVersion.h"
#include "records/CorporateEventRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/MarketDataRecords.h"
#include "records/TickerInfoRecords.h"

namespace kestro {
namespace {

TEST(MarketRecord, SessionsEndBeforeTheirLastMillisecond) {
  TMarketSession session;
  session.dtStartAfter = 45'000.75;
  session.dtEndAfter = 45'000.8;
  EXPECT_TRUE(session.IsInAfterMarket(session.dtStartAfter));
  EXPECT_FALSE(session.IsInAfterMarket(session.dtEndAfter));
  session.dtEndAfter = session.dtStartAfter;
  EXPECT_FALSE(session.IsInAfterMarket(session.dtStartAfter));
}

TEST(MarketRecord, TickerInfoShowsAllItsFields) {
  TNewTickerInfo info;
  info.AssetID = {"PETR4", 'B', 0};
  info.dtChange = info.dtMaturity = info.dtValidity = 45'000;
  info.bDailyOnly = true;
  info.arInfoUnderlying = {{"VALE3", 12.5}, {"ITUB4", 10}};
  EXPECT_EQ(
      info.ToString(),
      " AssetID: PETR4_B_0 bImport: False dtChange: 15/03/2023 AfterType: 0 nLote: 1 nMinTradeVolume: 1"
      " nTickSizeDenominator: 2 sMinPriceIncrement: 0,01 nMinOrderQtd: 1 nMaxOrderQtd: 100000000"
      " pcPriceCurrency: 0 pcSettlCurrency: 0 stSecurityType: 11 ssSecuritySubType: 17 ntBrevantiType: 11"
      " strDescription:  strNiceName:  sContractMultiplier: -1 strCFICode:  dtIssueDate: 30/12/1899 "
      "strGroup: "
      " strAsset:  dtMaturity: 15/03/2023 dtValidity: 15/03/2023 sStrikePrice: 0 pcStrikeCurrency: 0"
      " spdtOrvessaPriceDisplay: 255 bBuyOption: True strSetor:  strSubSetor:  strSegmento:  atAtivoType: 0"
      " nTimeZone: 0 dPriceBookInc: 0,01 dMinOrderIncrement: 0,01 nQtdDigits: 0 dQtdIncrement: 0"
      " nDisplayPriceDigits: 2 ptPriceType: 0 strCurrentContract:  strISINCode:  nQtdDigitsSuperDOM: 0"
      " nQtdDefault: 1 bHistoric: False arInfoUnderlyingCount: 2"
      " esExerciseStyle:       255 dMinNotional:          0 strCurrency:           BRL strAlgoHash:          "
      " "
      " strProofType:           strBaseAsset:           dDSPriceMult:          0,01 csCryptoType:          0"
      " csCryptoSubType:       0 nDisplayQtyDigits:     2 nLeverage:             0 bDailyOnly:            -1"
      " dtFirstTrade:          30/12/1899 dtFirstDaily:          30/12/1899 tFundType:             2"
      " strTicker0: VALE3 sPercent0: 12,5 strTicker1: ITUB4 sPercent1: 10");
}

TEST(MarketRecord, EventsAdjustPrices) {
  struct Case {
    AdjustType type;
    bool isAmount, isSplit;
  };
  const Case cases[] = {{AdjustType::ajtDividendo, false, true},
                        {AdjustType::ajtDividendo, true, false},
                        {AdjustType::ajtBonificacao, false, false},
                        {AdjustType::ajtDesdobramento, true, true}};
  for (const Case& test : cases) {
    TAdjustmentRec event;
    event.atTipo = test.type;
    event.bSoma = test.isAmount;
    EXPECT_EQ(event.IsSplitAdjust(), test.isSplit) << AdjustTypeToString(test.type);
  }

  const TAdjustMultiplier factors = TAdjustMultiplier::Multiply(
      TAdjustMultiplier::Multiply(TAdjustMultiplier::CreateSplit(2), TAdjustMultiplier::CreateDividend(3)),
      TAdjustMultiplier::CreateQuantity(5));
  EXPECT_EQ(factors.AdjustWithQuantity(10, true, true), 300);
  EXPECT_EQ(factors.AdjustWithQuantity(10, false, true), 30);
  EXPECT_EQ(factors.AdjustWithQuantity(10, false, false), 10);
  EXPECT_EQ(factors.AdjustPrice(10, true, false), 20);

  const double nan = std::numeric_limits<double>::quiet_NaN();
  EXPECT_EQ(TAdjustMultiplier::CreateSplit(nan), TAdjustMultiplier::CreateSplit(nan));
  EXPECT_NE(TAdjustMultiplier::CreateSplit(0.0), TAdjustMultiplier::CreateSplit(-0.0));
}

TEST(MarketRecord, SlowSubscriptionsComeFirstWhenDescending) {
  using enum TFrequencySerieUpdate;
  std::vector<TSubscribeActionRec> actions(3);
  actions[0].fsuFrequency = fsuDelay100;
  actions[1].fsuFrequency = fsuRealTime;
  actions[2].fsuFrequency = fsuDelay100;
  std::ranges::sort(actions, TSubscribeActionRecFrequencyComparer{true});
  EXPECT_EQ(actions[2].fsuFrequency, fsuRealTime);
}

TEST(FileVersion, ReadsAndComparesPartByPart) {
  struct Case {
    std::string_view text, version;
  };
  const Case cases[] = {{"4.0.0.20", "4.0.0.20"}, {"4..1", "4.0.1.0"},
                        {"x.2", "0.2.0.0"},       {"", "0.0.0.0"},
                        {"1.2.3.4.5", "1.2.3.4"}, {"4294967296.1x.-1.4294967295", "0.0.0.4294967295"}};
  for (const Case& test : cases) EXPECT_EQ(StrToFileVersion(test.text).ToString(), test.version) << test.text;
  EXPECT_GT(StrToFileVersion("4.0.0.20"), StrToFileVersion("4.0.0.9"));
  EXPECT_LT(StrToFileVersion("4.0.0.20"), StrToFileVersion("4.0.1.0"));
}

}  // namespace
}  // namespace kestro
