#include "routing/rules/RoutingAssets.h"

#include <cmath>
#include <utility>

#include "assets/ITickerInfoManager.h"
#include "core/MathUtilsU.h"
#include "core/Text.h"
#include "dataload/IDataLoader.h"
#include "records/CryptoTickerU.h"
#include "records/CurrencyTable.h"
#include "records/OrderRequestRecords.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/rules/RoutingSettings.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {
namespace {

bool IsThisExchange(uint8_t exchange, TExchangeGroup group) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsThisExchange(exchange, group);
}

bool IsReplay(uint8_t exchange) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsReplay(exchange);
}

bool IsFuturesExchange(uint8_t exchange) {
  return IsThisExchange(exchange, TExchangeGroup::BMF) ||
         IsThisExchange(exchange, TExchangeGroup::BMFSynthetic);
}

// ---- Reference assets

bool HasValidData(const TTradedAsset* asset) { return asset && asset->HasValidDataFromServer(); }
bool IsUsable(const TTradedAsset* asset) { return HasValidData(asset) && !IsAssetInfoClosed(asset); }

// Looks for the pair whose price is the worth of a coin, and keeps the last one that it has tried.
class TReferenceSearch {
 public:
  TReferenceSearch(TAssetIdentifier id, uint8_t currency) : m_ID(std::move(id)), m_nCurrency(currency) {
    m_Found = FindTradedAsset(m_ID);
  }

  TTradedAsset* Run() {
    const bool isRerize = m_Found ? m_Found->IsRerize() : m_ID.IsCryptoExchange();
    if (HasValidData(m_Found)) return m_Found;
    if (isRerize) {
      const std::string root(GetCryptoBaseRoot(m_ID.strTicker));
      if (root != GetCryptoQuoteAsset(m_ID.ToString())) m_ID.strTicker = root;
    }
    if (m_ID.nBolsa == '4') {
      SearchAggregator();
    } else if (isRerize && m_Found && m_Found->IsRerizeSpot() && m_ID.strTicker != Code()) {
      SearchExchange();
    }
    return m_Found;
  }

 private:
  std::string Code() const { return std::string(CurrencyIdToCode(m_nCurrency)); }
  bool IsCoin(std::string_view ticker) const { return m_ID.strTicker == ticker; }
  void Try(std::string ticker, uint8_t exchange) {
    m_Found = FindTradedAsset({std::move(ticker), exchange, m_ID.ftFeed});
  }
  void Try(std::string ticker) { Try(std::move(ticker), m_ID.nBolsa); }
  // In the wanted currency, then in those that most coins are traded in.
  void TryCurrencies(uint8_t wantedExchange, uint8_t exchange) {
    if (!HasValidData(m_Found) && !IsCoin(Code())) Try(m_ID.strTicker + "/" + Code(), wantedExchange);
    for (const std::string_view other : {"USDT", "BRL"}) {
      if (!HasValidData(m_Found) && Code() != other && !IsCoin(other))
        Try(m_ID.strTicker + "/" + std::string(other), exchange);
    }
  }

  void SearchAggregator() {
    const TExchangeManager* const exchanges = g_ExchangeManager;
    TryCurrencies('4', '4');
    TryCurrencies(m_nCurrency == 2 && exchanges && exchanges->HasExchange(255) ? 255 : 'Q', 'Q');
    if (!HasValidData(m_Found) && !IsCoin(Code()) && !IsCoin("USDT") && IsCurrencyCode(m_ID.strTicker))
      Try("USDT/" + m_ID.strTicker, 'Q');
  }

  void SearchExchange() {
    const std::string coin = m_ID.strTicker;
    const uint8_t exchange = m_ID.nBolsa;
    const bool isDollarExchange = exchange == 'S' || exchange == '-' || exchange == 255;
    const auto isUnusable = [&] { return m_Found && !IsUsable(m_Found); };

    Try(coin == "USD" && isDollarExchange ? "USDT/USD" : coin + "/" + Code());
    if (isUnusable()) Try(Code() + "/" + coin);
    if (isUnusable() && coin != "USDT") Try(coin + "/USDT");
    if (isUnusable() && coin != "USDT") Try("USDT/" + coin);
    if (m_Found && m_Found->Quote().GetClose() != 0) return;

    const bool isBlockFills = IsThisExchange(exchange, TExchangeGroup::BlockFills);
    if (isDollarExchange || isBlockFills || exchange == '!') {
      m_nCurrency = 2;
    } else {
      const bool isTetherExchange = m_nCurrency == 2 || exchange == 'Q' || exchange == '3';
      m_nCurrency = isTetherExchange && coin != "USDT" ? 200 : 1;
    }
    if (coin != Code()) Try(coin + "/" + Code());
    for (const std::string_view other : {"BTC", "ETH"}) {
      const bool isFiat = m_Found && m_Found->IsFiat();
      if (!HasValidData(m_Found) && !isFiat && coin != other) Try(coin + "/" + std::string(other));
    }
    if (!HasValidData(m_Found) && coin != Code()) Try(coin + "/" + Code());
    if (isBlockFills && !HasValidData(m_Found) && coin != "UST" && IsCurrencyCode(coin)) Try("UST/" + coin);
  }

  TAssetIdentifier m_ID;
  uint8_t m_nCurrency;
  TTradedAsset* m_Found;
};

}  // namespace

// ---- Names of an asset

TAssetIdentifier GetRoutingAssetID(const TAssetIdentifier& AssetID) {
  bool isFound = false;
  return GetPositionAssetID(AssetID, isFound);
}

TAssetIdentifier GetPositionAssetID(const TAssetIdentifier& AssetID, bool& bFound) {
  bFound = false;
  if (IsReplay(AssetID.nBolsa) || AssetID == TAssetIdentifier::Empty()) return AssetID;
  IDataLoader* const loader = g_DataLoader;
  ITickerInfoManager* const infos = loader ? loader->GetTickerInfoManager() : nullptr;
  const TTickerInfoRef info = infos ? infos->GetTicker(AssetID) : nullptr;
  bFound = info != nullptr;
  const TTradedAsset* const asset = info ? nullptr : FindTradedAsset(AssetID);
  const TTipoAtivo kind = info ? info->atAtivoType : asset ? asset->Info().atAtivoType : TTipoAtivo::Unknown;

  TAssetIdentifier routed = AssetID;
  if (kind == TTipoAtivo::Fracionario && !routed.strTicker.empty()) routed.strTicker.pop_back();
  return routed;
}

TAssetIdentifier GetFracionaryAssetID(const TAssetIdentifier& AssetID) {
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  if (asset && asset->HasFracionary()) return {AssetID.strTicker + "F", AssetID.nBolsa, AssetID.ftFeed};
  const bool isOddLot = asset && asset->Info().atAtivoType == TTipoAtivo::Fracionario;
  return isOddLot ? AssetID : TAssetIdentifier::Empty();
}

TAssetIdentifier GetPositionAssetIDAdjusted(const TAssetIdentifier& AssetID, std::string_view strCurrency) {
  if (!AssetID.IsCryptoExchange() || AssetID.strTicker.find('/', 1) != std::string::npos) return AssetID;
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  if (!asset || !asset->IsRerizeSpot()) return AssetID;
  if (strCurrency.empty()) strCurrency = CurrencyIdToCode(g_RoutingSettings.nCurrency);
  return {AssetID.strTicker + "/" + std::string(strCurrency), AssetID.nBolsa, AssetID.ftFeed};
}

TAssetIdentifier GetAssetIDSaldo(const TAssetIdentifier& AssetID, bool bMoveToAggregator) {
  if (!IsThisExchange(AssetID.nBolsa, TExchangeGroup::Rerize)) return AssetID;
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  if (!asset || !asset->IsRerizeSpot()) return AssetID;
  TAssetIdentifier line = AssetID;
  if (bMoveToAggregator && !IsReplay(line.nBolsa)) line.nBolsa = '4';
  return GetPositionAssetIDAdjusted(line);
}

TTradedAsset* GetAssetReference(TAssetIdentifier AssetID, uint8_t nCurrency) {
  return TReferenceSearch(std::move(AssetID), nCurrency != 0 ? nCurrency : GetDefaultPriceCurrency()).Run();
}

TTradedAsset* GetAssetReferenceOnExchange(TAssetIdentifier AssetID, uint8_t nExchange, uint8_t nCurrency) {
  AssetID.nBolsa = nExchange;
  return GetAssetReference(std::move(AssetID), nCurrency);
}

// ---- Kinds

bool IsFuturesAsset(const TCustomAsset* Asset) {
  if (g_RoutingSettings.ShowOnlyPercResult || !Asset) return false;
  switch (Asset->Info().ntBrevantiType) {
    case TBrevantiType::ntIndex:
    case TBrevantiType::ntBonds:
    case TBrevantiType::ntIndexFutures:
    case TBrevantiType::ntCommodity:
      return true;
    default:
      return IsFuturesExchange(Asset->Bolsa());
  }
}

bool IsFuturesAssetID(const TAssetIdentifier& AssetID) {
  if (g_RoutingSettings.ShowOnlyPercResult) return false;
  return IsFuturesExchange(AssetID.nBolsa) || IsFuturesAsset(FindTradedAsset(AssetID));
}

bool IsForexAsset(const TCustomAsset* Asset) {
  return !g_RoutingSettings.ShowOnlyPercResult && Asset && Asset->IsForex();
}

bool IsRerizeFutureExchange(const TAssetIdentifier& AssetID) {
  return IsThisExchange(AssetID.nBolsa, TExchangeGroup::RerizeFutures);
}

bool IsAssetInfoClosed(const TTradedAsset* Asset) {
  return Asset && (Asset->Quote().TickerState() == TTickerState::tsClosed || !Asset->IsValid());
}
bool IsClosedAsset(const TAssetIdentifier& AssetID) { return IsAssetInfoClosed(FindTradedAsset(AssetID)); }

// ---- Brokers and exchanges

uint8_t GetBrokerExchange(TBrokerID nCorretoraID, bool bIncludeAlias) {
  return nCorretoraID == TBrokerID{88} || (bIncludeAlias && nCorretoraID == TBrokerID{188}) ? 39 : 0;
}

bool IsRerizeBroker(TBrokerID nCorretoraID) {
  return IsThisExchange(GetBrokerExchange(nCorretoraID, true), TExchangeGroup::Rerize);
}

TBrokerPermissionGroup GetBrokerPermissionGroup(uint8_t nExchange) {
  if (IsThisExchange(nExchange, TExchangeGroup::Bovespa)) return TBrokerPermissionGroup::bpgBovespa;
  if (IsFuturesExchange(nExchange)) return TBrokerPermissionGroup::bpgBMF;
  const bool isOther = IsThisExchange(nExchange, TExchangeGroup::Rerize) ||
                       IsThisExchange(nExchange, TExchangeGroup::Tallowmere) ||
                       IsThisExchange(nExchange, TExchangeGroup::Bee4);
  return isOther ? TBrokerPermissionGroup::bpgOthers : TBrokerPermissionGroup::bpgUnknown;
}

bool BrokerHasValidity(uint8_t nBolsa, TBrokerID nCorretoraID) {
  IRoutingEvents* const routing = g_RoutingEvents;
  const IAccountBroker* const broker = routing ? routing->FindBroker(nCorretoraID) : nullptr;
  return broker && broker->HasValidity(nBolsa, TOrderValidity::GoodTillCancel);
}

// ---- Quantities and orders

int64_t GetOrderTotalValue(const SendOrderRec& order) {
  const TTradedAsset* const asset = FindTradedAsset(order.AssetID);
  const bool isPlain = order.Side == TKrellOrderSide::Buy || order.Side == TKrellOrderSide::Sell;
  if (!asset || !isPlain) return order.nQtd;
  const double value = static_cast<double>(order.nQtd) * asset->QtdRotIncrement() * order.dPrice;
  const TTradedAssetQuote& quote = asset->Quote();
  return GetQtdByFinancialValue(
      *asset, value, order.Side == TKrellOrderSide::Buy ? quote.SellOfferPrice() : quote.BuyOfferPrice());
}

int64_t GetQtdByFinancialValue(const TCustomAsset& Asset, double dValue, double dPrice) {
  const double lot = Asset.LoteDouble(), lots = dValue / dPrice / lot;
  if (!(dPrice > 0) || !(lot > 0) || !std::isfinite(lots) || !(lots > 0)) return 0;
  const double up = std::ceil(lots);
  const double whole = CompareFloat(lots, up) == 0 ? up : std::trunc(lots);
  const double units = whole * lot / Asset.QtdRotIncrement();
  return units < 0x1p53 ? Round(units) : 0;
}

bool IsSameOrder(std::string_view strClOrdID1, std::string_view strClOrdID2, TLocalOrderID nLocalID1,
                 TLocalOrderID nLocalID2) {
  if (!strClOrdID1.empty()) return strClOrdID1 == strClOrdID2;
  return nLocalID1 != TLocalOrderID::None && nLocalID1 == nLocalID2;
}

bool IsExtClOrdID(std::string_view strClOrdID) {
  return UpperCase(strClOrdID).find("EXT") != std::string::npos;
}

}  // namespace kestro
