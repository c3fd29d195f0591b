#include "assets/LumeranDataTypesU.h"

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "core/Text.h"
#include "records/CurrencyTable.h"

namespace kestro {
namespace {

template <class Code>
bool IsOneOf(Code code, std::initializer_list<Code> codes) {
  return std::ranges::find(codes, code) != codes.end();
}

TTipoAtivo GetStockKind(TSecurityType type, TSecuritySubType subType) {
  using T = TSecurityType;
  using S = TSecuritySubType;
  constexpr auto kUnnamedFund = static_cast<S>(105);
  if (IsOneOf(type, {T::Future, T::Spot, T::Stock, T::CommonStock, T::PreferredStock}) &&
      IsOneOf(subType, {S::Stock, S::FII, S::CommonShares, S::PreferredShares, S::ClassApreferredShares,
                        S::ClassBpreferredShares, S::ClassCpreferredShares, S::ClassDpreferredShares})) {
    return TTipoAtivo::Ativo;
  }
  if (type == T::Rights && subType == S::UNIT) return TTipoAtivo::Ativo;
  if (IsOneOf(type, {T::Option, T::OptionExercise, T::OptionOnIndex})) return TTipoAtivo::Opcao;
  if (type == T::Index) return TTipoAtivo::Indice;
  if (type == T::SecurityLoan) return TTipoAtivo::Unknown;
  if (subType == S::FII || subType == kUnnamedFund) return TTipoAtivo::FII;
  if (subType == S::NonTradeableETFIndex) return TTipoAtivo::ETFIndex;
  if (type == T::ETF) return TTipoAtivo::ETF;
  if (subType == S::Fractionary) return TTipoAtivo::Fracionario;
  if (type == T::Rights && subType == S::BrazilianDepositaryReceipt) return TTipoAtivo::BDR;
  return TTipoAtivo::TradeableUnknown;
}

struct TFutureDefaults {
  std::string_view strRoot;
  double dMinPriceIncrement = 0.01;
  int32_t nLote = 1;
};
constexpr TFutureDefaults kFutureDefaults[] = {
    {"DOL", 0.5, 5}, {"WDO", 0.5, 1}, {"IND", 5, 5}, {"WIN", 5, 1}, {.strRoot = ""}};  // any other root

TFutureDefaults GetDefaults(const TAssetIdentifier& AssetID) {
  constexpr TFutureDefaults kNoFuture{.strRoot = "", .dMinPriceIncrement = 0.01, .nLote = 100};
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const bool isFuture =
      exchanges && (exchanges->IsBMF(AssetID.nBolsa) || exchanges->BMFSynthetic(AssetID.nBolsa));
  if (!isFuture || TextLength(AssetID.strTicker) != 6) return kNoFuture;
  return *std::ranges::find_if(kFutureDefaults, [&](const TFutureDefaults& defaults) {
    return AssetID.strTicker.starts_with(defaults.strRoot);
  });
}

struct TCurrencyFuture {
  uint8_t nID;
  std::string_view strTicker;
  char chBolsa;
  double dMultiplier;
};
constexpr TCurrencyFuture kCurrencyFutures[] = {
    {2, "DOLPT", 'E', 1},          {3, "AFSFUT", 'F', 10'000}, {4, "CANFUT", 'F', 1'000},
    {5, "CHLFUT", 'F', 1'000'000}, {6, "CNHFUT", 'F', 10'000}, {7, "JAPFUT", 'F', 100'000},
    {8, "MEXFUT", 'F', 10'000},    {9, "NOKFUT", 'F', 1},      {10, "RUBFUT", 'F', 1},
    {11, "SEKFUT", 'F', 1},        {12, "SWIFUT", 'F', 1'000}, {13, "TUQFUT", 'F', 1'000}};

const TCurrencyFuture* FindCurrencyFuture(uint8_t currency) {
  const auto* const found = std::ranges::find(kCurrencyFutures, currency, &TCurrencyFuture::nID);
  return found != std::end(kCurrencyFutures) ? found : nullptr;
}

}  // namespace

TTipoAtivo GetTipoAtivo(const TExchangeManager& a_ExchangeManager, const TNewTickerInfo& Info) {
  const uint8_t exchange = Info.AssetID.nBolsa;
  if (a_ExchangeManager.IsBovespa(exchange) || a_ExchangeManager.IsRerize(exchange)) {
    return GetStockKind(Info.stSecurityType, Info.ssSecuritySubType);
  }
  if (a_ExchangeManager.IsBMF(exchange) || a_ExchangeManager.BMFSynthetic(exchange)) {
    const bool isContinuous = Info.AssetID.strTicker.find("FUT") != std::string::npos;
    return isContinuous ? TTipoAtivo::SerieHistorica : TTipoAtivo::AtivoBMF;
  }
  if (a_ExchangeManager.IsTallowmere(exchange) ||
      a_ExchangeManager.IsThisExchange(exchange, TExchangeGroup::Bee4)) {
    return TTipoAtivo::Ativo;
  }
  return TTipoAtivo::Economic;
}

void AssignTickerInfo(const TExchangeManager& a_ExchangeManager, TNewTickerInfo& Dest,
                      const TNewTickerInfo& Source) {
  const TNewTickerInfo old = std::exchange(Dest, Source);
  Dest.ntBrevantiType = old.ntBrevantiType;
  Dest.bFromServer = old.bFromServer;
  Dest.dIPOPrice = old.dIPOPrice;
  Dest.dtFirstTradingDay = old.dtFirstTradingDay;
  Dest.strMarginAsset = old.strMarginAsset;
  Dest.tFundType = old.tFundType;
  Dest.spdtOrvessaPriceDisplay = 255;

  const uint8_t exchange = Source.AssetID.nBolsa;
  const bool isFuture = a_ExchangeManager.IsBMF(exchange) || a_ExchangeManager.BMFSynthetic(exchange);
  if (!isFuture) Dest.strCurrentContract.clear();
  if (!isFuture && !a_ExchangeManager.IsBovespa(exchange)) Dest.strISINCode.clear();

  if (a_ExchangeManager.IsThisExchange(exchange, TExchangeGroup::HasNewInfoData)) return;
  Dest.dPriceBookInc = Dest.dMinOrderIncrement = Source.sMinPriceIncrement;
  Dest.nQtdDefault = Source.nLote;
  Dest.nQtdDigits = 0;
  Dest.dQtdIncrement = 1;
  Dest.nDisplayPriceDigits = Dest.nDisplayQtyDigits = 2;
  Dest.nQtdDigitsSuperDOM = 4;
  Dest.dMinNotional = 0;
  Dest.strCurrency = CurrencyIdToCode(Source.pcPriceCurrency);
  Dest.dDSPriceMult = old.dDSPriceMult;
  Dest.ctCryptoType = old.ctCryptoType;
  Dest.cstCryptoSubType = old.cstCryptoSubType;
  Dest.nLeverage = old.nLeverage;
}

double GetDefaultMinPriceIncrement(const TAssetIdentifier& AssetID) {
  return GetDefaults(AssetID).dMinPriceIncrement;
}
int32_t GetDefaultLote(const TAssetIdentifier& AssetID) { return GetDefaults(AssetID).nLote; }

TAssetIdentifier GetCurrencyFuture(uint8_t pcCurrency) {
  const TCurrencyFuture* const future = FindCurrencyFuture(pcCurrency);
  if (!future) return TAssetIdentifier::Empty();
  return {std::string(future->strTicker), static_cast<uint8_t>(future->chBolsa), 0};
}

double GetCurrencyFutureMultiplier(uint8_t pcCurrency) {
  const TCurrencyFuture* const future = FindCurrencyFuture(pcCurrency);
  return future ? future->dMultiplier : 1;
}

}  // namespace kestro
