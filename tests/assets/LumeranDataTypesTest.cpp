/*
 * Tests the rules that turn exchange and security type into a kind of asset, that choose which
 * fields of a received description are taken over, and that supply defaults where there is no
 * description. The fixture publishes an exchange manager through a global; it knows a replay
 * exchange, number 1, that repeats exchange F. Tables of cases drive the first and the last test.
 * The middle one applies the same description under changing exchanges, so differences come from
 * the exchange alone.
 */
#include <gtest/gtest.h>

#include <memory>

#include "assets/LumeranDataTypesU.h"

namespace kestro {
namespace {

class AssetKind : public testing::Test {
 protected:
  AssetKind() {
    m_Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(
        ExchangeInfoRec{.nExchange = 1, .bReplay = true, .nReplayOriginalExchange = 'F'}));
    g_ExchangeManager = &m_Exchanges;
  }
  // The global points at a member, so it is cleared before that member is destroyed.
  ~AssetKind() override { g_ExchangeManager = nullptr; }

  TExchangeManager m_Exchanges;
};

TEST_F(AssetKind, FollowsExchangeAndSecurityType) {
  using T = TSecurityType;
  using S = TSecuritySubType;
  // A value set by a cast; as the sub type of an ETF it has to give the same kind as S::FII.
  constexpr auto kUnnamedFund = static_cast<S>(105);
  // From the DOLFUT row on, the rows all say Option and Stock, yet none of them expects Opcao:
  // there the exchange decides, and on F also the ticker, as DOLFUT and DOLF25 show.
  const struct {
    TAssetIdentifier AssetID;
    T type;
    S subType;
    TTipoAtivo expected;
  } cases[] = {{{"PETR4", 'B'}, T::Stock, S::PreferredShares, TTipoAtivo::Ativo},
               {{"SANB11", 'B'}, T::Rights, S::UNIT, TTipoAtivo::Ativo},
               {{"AAPL34", 'B'}, T::Rights, S::BrazilianDepositaryReceipt, TTipoAtivo::BDR},
               {{"PETR1", 'B'}, T::Rights, S::OrdinaryRights, TTipoAtivo::TradeableUnknown},
               {{"PETRA20", 'B'}, T::Option, S::Stock, TTipoAtivo::Opcao},
               {{"IBOV", 'B'}, T::Index, S::FII, TTipoAtivo::Indice},
               {{"LOAN", 'B'}, T::SecurityLoan, S::FII, TTipoAtivo::Unknown},
               {{"HGLG11", 'B'}, T::ETF, S::FII, TTipoAtivo::FII},
               {{"FUND11", 'B'}, T::ETF, kUnnamedFund, TTipoAtivo::FII},
               {{"BOVA11", 'B'}, T::ETF, S::TraceableETF, TTipoAtivo::ETF},
               {{"IBOB", 'B'}, T::ETF, S::NonTradeableETFIndex, TTipoAtivo::ETFIndex},
               {{"PETR4F", 'B'}, T::Unknown, S::Fractionary, TTipoAtivo::Fracionario},
               {{"BTC-USDT", 'U'}, T::Option, S::Stock, TTipoAtivo::Opcao},  // crypto currencies alike
               {{"DOLFUT", 'F'}, T::Option, S::Stock, TTipoAtivo::SerieHistorica},
               {{"DOLF25", 'F'}, T::Option, S::Stock, TTipoAtivo::AtivoBMF},
               {{"DOLF25", '#'}, T::Option, S::Stock, TTipoAtivo::AtivoBMF},
               {{"DOLF25", 1}, T::Option, S::Stock, TTipoAtivo::AtivoBMF},  // a replay of them
               {{"ABC", 'c'}, T::Option, S::Stock, TTipoAtivo::Ativo},
               {{"EURUSD", 'h'}, T::Option, S::Stock, TTipoAtivo::Ativo},
               {{"SELIC", 'E'}, T::Option, S::Stock, TTipoAtivo::Economic}};
  for (const auto& each : cases) {
    const TNewTickerInfo info{
        .AssetID = each.AssetID, .stSecurityType = each.type, .ssSecuritySubType = each.subType};
    EXPECT_EQ(GetTipoAtivo(m_Exchanges, info), each.expected) << each.AssetID.ToString();
  }
}

TEST_F(AssetKind, DecidesWhichFieldsADescriptionTakes) {
  // The sevens mark fields that not every exchange sends, so a 7 that turns up in the result shows
  // that such a field was taken.
  TNewTickerInfo source{.AssetID = {"PETR4", 'B', 0},
                        .nLote = 100,
                        .sMinPriceIncrement = 0.05,
                        .pcPriceCurrency = 2,
                        .ntBrevantiType = TBrevantiType::ntForex,
                        .dPriceBookInc = 7,
                        .nQtdDigits = 7,
                        .strCurrentContract = "C",
                        .strISINCode = "BR",
                        .dDSPriceMult = 7,
                        .nLeverage = 7};
  // The threes and the M were there before the call and have to survive where the source does not
  // supply the field.
  TNewTickerInfo info{.dDSPriceMult = 3, .nLeverage = 3, .strMarginAsset = "M"};
  AssignTickerInfo(m_Exchanges, info, source);
  EXPECT_EQ(info.AssetID, source.AssetID);
  EXPECT_EQ(info.ntBrevantiType, TBrevantiType::ntUnknown);
  EXPECT_EQ(info.strMarginAsset, "M");
  // The 7 of the source is passed over for exchange B: the book increment comes from the minimum
  // price increment, and the default quantity from the lot.
  EXPECT_EQ(info.dPriceBookInc, 0.05);
  EXPECT_EQ(info.nQtdDefault, 100);
  EXPECT_EQ(info.nQtdDigits, 0);
  EXPECT_EQ(info.dQtdIncrement, 1);
  EXPECT_EQ(info.nQtdDigitsSuperDOM, 4);
  EXPECT_EQ(info.strCurrency, "USD");
  EXPECT_EQ(info.dDSPriceMult, 3);
  EXPECT_EQ(info.nLeverage, 3);
  // Joining the two texts checks both at once: "BR" means that the ISIN was taken and the contract
  // "C" was not.
  EXPECT_EQ(info.strISINCode + info.strCurrentContract, "BR");

  // Under the replay of F the contract is taken too.
  source.AssetID.nBolsa = 1;
  AssignTickerInfo(m_Exchanges, info, source);
  EXPECT_EQ(info.strISINCode + info.strCurrentContract, "BRC");

  source.AssetID.nBolsa = 'U';  // sends the extended fields
  AssignTickerInfo(m_Exchanges, info, source);
  EXPECT_EQ(info.dPriceBookInc, 7);
  EXPECT_EQ(info.nLeverage, 7);
  // The "BRC" of the call before has to be cleared, not kept.
  EXPECT_EQ(info.strISINCode + info.strCurrentContract, "");
}

TEST_F(AssetKind, GivesDefaultsToAssetsWithoutInformation) {
  // The special values belong to ticker and exchange together. DOLFUT gets 5 and 0.5 on F but the
  // general 100 and 0.01 on B, and DOLPRO1 gets the general ones even on F.
  const struct {
    TAssetIdentifier AssetID;
    int32_t nLote;
    double dIncrement;
  } cases[] = {{{"DOLFUT", 'F'}, 5, 0.5},     {{"WINFUT", 'F'}, 1, 5},      {{"DI1F30", 'F'}, 1, 0.01},
               {{"DOLPRO1", 'F'}, 100, 0.01}, {{"DOLFUT", 'B'}, 100, 0.01}, {{"PETR4", 'B'}, 100, 0.01}};
  for (const auto& each : cases) {
    EXPECT_EQ(GetDefaultLote(each.AssetID), each.nLote) << each.AssetID.ToString();
    EXPECT_EQ(GetDefaultMinPriceIncrement(each.AssetID), each.dIncrement) << each.AssetID.ToString();
  }
  EXPECT_EQ(GetCurrencyFuture(7), (TAssetIdentifier{"JAPFUT", 'F', 0}));
  EXPECT_EQ(GetCurrencyFutureMultiplier(7), 100'000);
  // A currency without a future gives the empty identifier, and an unknown one the neutral
  // multiplier 1.
  EXPECT_EQ(GetCurrencyFuture(1), TAssetIdentifier::Empty());
  EXPECT_EQ(GetCurrencyFutureMultiplier(99), 1);
}

}  // namespace
}  // namespace kestro
