// At which price a position in one asset was opened and stands, in the currencies in which it is looked at.
#include <cmath>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/TextUtilsU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/CryptoTickerU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/RoteamentoBasicAssetU.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {

std::string TRoteamentoBasicAsset::ViewCurrency() {
  return std::string(CurrencyIdToCode(g_RoutingSettings.nCurrency));
}

std::string TRoteamentoBasicAsset::GetCurrencyOrigin() const {
  const TTradedAsset* const asset = Asset();
  return asset ? asset->CurrencyAsset() : std::string(CurrencyIdToCode(0));
}

double TRoteamentoBasicAsset::GetRateToVisual(std::string_view strDest, double dPrice) const {
  return dPrice * GetTradedRate(GetCurrencyOrigin(), strDest, m_AssetID.nBolsa).dRate;
}

// Rerize assets are shown with the code of the view currency, others with its symbol.
std::string TRoteamentoBasicAsset::GetCurrencyCode() const {
  return IsRerize() ? ViewCurrency() : std::string(CurrencyIdToSymbol(g_RoutingSettings.nCurrency));
}

// True where the held coin is the money of the reference pair, not the thing that is quoted. With
// BTC held and a reference that quotes some coin X in BTC, a price of 0.05 means 0.05 BTC for one
// X; ReadPrice turns it into 20 X for one BTC, and PriceCurrency names X. Price and currency must
// be taken through these two together, or an amount is converted with the wrong rate.
bool TRoteamentoBasicAsset::IsInverse(const TTradedAsset& ref) const {
  if (ref.GetAssetID() == m_AssetID || !ref.IsRerizeSpot() || ref.Info().strBaseAsset == ref.CurrencyAsset())
    return false;
  const TTradedAsset* const asset = Asset();
  return asset && asset->IsRerizeSpot() && GetCryptoBaseRoot(m_AssetID.strTicker) == ref.CurrencyAsset();
}

// Zero stands for a missing price and stays zero, which also keeps the inversion from dividing by
// it.
double TRoteamentoBasicAsset::ReadPrice(const TTradedAsset& ref, double dPrice) const {
  return dPrice != 0 && IsInverse(ref) ? 1 / dPrice : dPrice;
}

const std::string& TRoteamentoBasicAsset::PriceCurrency(const TTradedAsset& ref) const {
  return IsInverse(ref) ? ref.Info().strBaseAsset : ref.CurrencyAsset();
}

// Falls back in steps: the close of the quote, then its settlement if that is positive, then the
// adjusted close of the last day. The result is 0 only if the last of these is missing too, and
// callers take that as no price.
double TRoteamentoBasicAsset::GetClose(const TTradedAsset& ref) const {
  const TTradedAssetQuote& quote = ref.Quote();
  if (quote.GetClose() != 0) return ReadPrice(ref, quote.GetClose());
  return quote.Day().curAjuste > 0 ? ReadPrice(ref, quote.Day().curAjuste) : GetLastClose(ref);
}

double TRoteamentoBasicAsset::GetLastClose(const TTradedAsset& ref) const {
  return ReadPrice(ref, ref.Quote().Closes().dAdjustedLastDayClose);
}

// With bAllowOpposite the side of the offer follows the sign of the open quantity, if the settings
// ask for opposite values at all; otherwise the close counts.
double TRoteamentoBasicAsset::ValuePrice(const TTradedAsset& ref, TPositionType ptPositionType,
                                         bool bAllowOpposite) const {
  return bAllowOpposite ? MarketPrice(ref, GetQtdOpenPosition(ptPositionType) > 0) : GetClose(ref);
}

// An empty strDest leaves the price in the currency of PriceCurrency, which for an inverse pair is
// the base coin of the reference. bUseBuyOffer asks for the price of a long position whatever is
// open. Without a reference the answer is 0.
double TRoteamentoBasicAsset::GetOppositePrice(TPositionType ptPositionType, bool bUseBuyOffer,
                                               const TAssetIdentifier* AssetIDRef,
                                               std::string_view strDest) const {
  const TTradedAsset* const ref = FindReference(ptPositionType, AssetIDRef);
  if (!ref) return 0;
  const double price = OppositePrice(*ref, bUseBuyOffer || GetQtdOpenPosition(ptPositionType) > 0);
  return strDest.empty() ? price
                         : price * GetTradedRate(PriceCurrency(*ref), strDest, m_AssetID.nBolsa).dRate;
}

// With a round lot of 100, an open quantity of 40 or -40 is an odd lot, while 100 and 140 are not.
// A flat position is none either, so it goes by the asset itself.
bool TRoteamentoBasicAsset::IsOddLot(const TTradedAsset& asset, TPositionType ptPositionType) const {
  const int64_t open = std::abs(GetQtdOpenPosition(ptPositionType));
  return open != 0 && open < asset.RotLote() && asset.HasFracionary();
}

std::optional<TAssetIdentifier> TRoteamentoBasicAsset::ReferenceToFollow() const {
  const TTradedAsset* const asset = Asset();
  if (!asset || !IsOddLot(*asset, TPositionType::ptUndefined)) return std::nullopt;
  return GetFracionaryAssetID(m_AssetID);
}

// Keeps at most one extra subscription, for the odd-lot asset, in step with the open quantity. It
// has to run again whenever the quantity or the asset has changed; if the wanted reference is the
// same as before, nothing happens.
void TRoteamentoBasicAsset::FollowReference() {
  ITradedAssets* const assets = g_TradedAssets;
  std::optional<TAssetIdentifier> next = ReferenceToFollow();
  if (next == m_AssetID || next == m_Name) next.reset();  // it is followed anyway
  if (!assets || next == m_ReferenceID) return;
  // After MoveTo the former reference may have become the asset itself. Its subscription is then
  // the one that MoveTo has just made, and removing it would cut the position off from its own
  // prices.
  if (m_ReferenceID && m_ReferenceID != m_AssetID) assets->RemoveSubscriber(*m_ReferenceID, this);
  m_ReferenceID = std::move(next);
  if (!m_ReferenceID) return;
  const TTradedAsset* const asset = Asset();
  if (g_bLogRotOptional && asset && asset->HasFracionary()) {
    LogRotOptional(RecordText("TRoteamentoBasicAsset.UpdateUseFracionary : AssetID=", m_AssetID.ToString(),
                              " FracAssetID=", m_ReferenceID->ToString(),
                              " OpenQtd=", std::abs(GetQtdOpenPosition(TPositionType::ptUndefined)),
                              " RotLote=", asset->RotLote()));
  }
  assets->AddSubscriber(*m_ReferenceID, this);
}

// A reference that the caller wishes for counts only if the position is in a Rerize spot asset and
// the wished one is known. In other cases it is silently passed over and GetAssetRef chooses.
TTradedAsset* TRoteamentoBasicAsset::FindReference(TPositionType ptPositionType,
                                                   const TAssetIdentifier* AssetIDRef) const {
  const TTradedAsset* const asset = AssetIDRef ? Asset() : nullptr;
  TTradedAsset* const wanted = asset && asset->IsRerizeSpot() ? FindTradedAsset(*AssetIDRef) : nullptr;
  return wanted ? wanted : GetAssetRef(ptPositionType);
}

// Null unless the asset is a common forward with an underlying; the first underlying is taken. In
// a replay the exchange is mapped back to the original one before the share is looked up.
TTradedAsset* TRoteamentoBasicAsset::GetShareOfForward(const TTradedAsset& asset) const {
  const TNewTickerInfo& info = asset.Info();
  if (info.stSecurityType != TSecurityType::Forward ||
      info.ssSecuritySubType != TSecuritySubType::CommonForward || info.arInfoUnderlying.empty())
    return nullptr;
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const uint8_t exchange = exchanges ? exchanges->GetReplayOrigExchange(m_AssetID.nBolsa) : m_AssetID.nBolsa;
  return FindTradedAsset({info.arInfoUnderlying.front().strTicker, exchange, m_AssetID.ftFeed});
}

// The order matters: a forward goes by its share even if its quantity is below a round lot, and
// only then is the odd-lot asset tried.
TTradedAsset* TRoteamentoBasicAsset::GetAssetRef(TPositionType ptPositionType) const {
  TTradedAsset* const asset = Asset();
  if (!asset) return nullptr;
  if (TTradedAsset* const share = GetShareOfForward(*asset)) return share;
  if (IsOddLot(*asset, ptPositionType)) {
    TTradedAsset* const oddLots = FindTradedAsset(GetFracionaryAssetID(m_AssetID));
    // An odd-lot asset that has no close yet would leave the position without price and result, so
    // the round-lot asset serves until one comes.
    if (oddLots && oddLots->Quote().GetClose() != 0) return oddLots;
  }
  return asset;
}

// Custody has no price that was paid: it counts from the previous settlement on exchange 'F' if
// there is one, and else from the last close. It is 0 if nothing is held. The other kinds take the
// average of their open side, or 0 without one.
double TRoteamentoBasicAsset::AveragePrice(TPositionType ptPositionType) const {
  if (ResolvePositionType(ptPositionType) != TPositionType::ptCustody) {
    const TAccPosRec* const open = OpenSide(ptPositionType);
    return open ? open->dAvgPrice : 0;
  }
  const TTradedAsset* const asset = m_Custody.nQtd != 0 ? Asset() : nullptr;
  if (!asset) return 0;
  const double settlement = m_AssetID.nBolsa == 'F' ? asset->Quote().Day().curAjusteAnterior : 0;
  return settlement != 0 ? settlement : GetLastClose(*asset);
}

double TRoteamentoBasicAsset::KnownRateAt(std::string_view strSource, std::string_view strDest,
                                          TDateTime dtDate) const {
  const TConversionRate rate = GetRateAt(strSource, strDest, dtDate);
  const bool isKnown = rate.IsMarketRate() || rate.ccrRes == TCurrencyConvertResult::ccrFromFile;
  return isKnown ? rate.dRate : 0;
}

// Coins may be held in another currency than they trade in.
double TRoteamentoBasicAsset::PaidRate(const TTradedAsset& ref, TDateTime dtDate) const {
  return ref.IsRerizeSpot() ? KnownRateAt(GetCurrencyOrigin(), PriceCurrency(ref), dtDate) : 1;
}

// The price from which the open result counts, in the currency of PriceCurrency, so that it can be
// set against MarketPrice. 0 means that it is not known.
double TRoteamentoBasicAsset::PaidPrice(const TTradedAsset& ref, TPositionType ptPositionType) const {
  if (IsFutureCollateral()) return GetAvgPriceOpenPosition(ptPositionType);
  if (IsCollateral()) {  // it was not bought: what it was worth to the user on its first day counts
    // The worth on the first day is found in the view currency and brought back into that of the
    // reference. If the coin was worth 300 then and the reference currency stands at 5, the price
    // is 300 / 5 = 60.
    const double rate = KnownRateAt(PriceCurrency(ref), ViewCurrency(), 0);
    return rate != 0 ? KnownRateAt(Asset()->Info().strBaseAsset, ViewCurrency(), GetAvgDate()) / rate : 0;
  }
  const bool isPaid = ResolvePositionType(ptPositionType) != TPositionType::ptCustody;  // else a close
  return AveragePrice(ptPositionType) * (isPaid ? PaidRate(ref, GetAvgDate()) : 1);
}

// Gives a date only for an international asset whose position is closed, so that ResultRate uses
// the rate of the last trade and the result no longer moves with the currency. While something is
// open it is 0.
TDateTime TRoteamentoBasicAsset::GetDateLastTrade() const {
  const TTradedAsset* const asset = Asset();
  return asset && asset->IsInternational() && !HasOpenPosition(TPositionType::ptUndefined) ? m_dtLastTrade
                                                                                           : 0;
}

// An empty date, or no asset list to ask, leads to the present rate.
TConversionRate TRoteamentoBasicAsset::GetRateAt(std::string_view strSource, std::string_view strDest,
                                                 TDateTime dtDate) const {
  ITradedAssets* const assets = g_TradedAssets;
  if (IsEmptyDate(dtDate) || !assets) return GetTradedRate(strSource, strDest, m_AssetID.nBolsa);
  return assets->GetPastRate(strSource, strDest, m_AssetID, dtDate);
}

// The local broker trades everything in dollars.
bool TRoteamentoBasicAsset::GetBrokerIsVirtual() const {
  const IAccountBroker* const broker = m_Position.GetCorretora();
  return broker && broker->IsMocked();
}

// Returns the price unchanged if no currency is asked for or it is already in that one; else it
// converts at the rate of the position's average date. The rest only logs, and only for open
// positions in Rerize spot assets.
double TRoteamentoBasicAsset::ConvertAvgPrice(std::string_view strDest, double dPrice) const {
  const std::string origin = GetBrokerIsVirtual() ? "USD" : GetCurrencyOrigin();
  if (strDest.empty() || strDest == origin) return dPrice;
  const TConversionRate rate = GetRateAt(origin, strDest, GetAvgDate());
  const double converted = dPrice * rate.dRate;
  const TTradedAsset* const asset = m_OpenPosition ? Asset() : nullptr;
  if (!asset || !asset->IsRerizeSpot()) return converted;
  const auto [last, isNew] = m_dctAvgConversions.try_emplace(std::string(strDest), dPrice);
  // The last converted price is kept for each currency, and only a changed one is logged and sent
  // as a statistic. A new entry starts with the unconverted price, so a first conversion at a rate
  // of 1 is not logged either.
  if (std::exchange(last->second, converted) == converted) return converted;

  const std::string status = CurrencyConvertResultToStr(rate.ccrRes);
  LogRoteamento(RecordText("TRoteamentoBasicAsset.GetAvgPriceOpenPosition : ", GetAccountDesc().ToLogString(),
                           " AssetPosition=", m_AssetID.ToString(), " CurrencyOri=", origin,
                           " CurrencyDest=", strDest, " Price=", dPrice, " Rate=", rate.dRate,
                           " PriceVis=", converted, " Date=", DateTimeToStr(GetAvgDate()),
                           " Path=", rate.strPath, " Status=", status));
  const std::string value = InvariantFloatToStr(rate.dRate);
  SendStatistic(TStatisticType::stConversionRate, origin + "->" + std::string(strDest), value, status);
  SendStatistic(TStatisticType::stConversionRatePath, rate.strPath, value, status);
  return converted;
}

// Guarantees were not bought: what counts is their worth on the day from which they have been held.
double TRoteamentoBasicAsset::GetAvgPriceOpenPosition(TPositionType ptPositionType,
                                                      std::string_view strDest) const {
  const bool isFuture = IsFutureCollateral();
  const TTradedAsset* const asset = isFuture || IsCollateral() ? Asset() : nullptr;
  if (!asset) {
    // With a virtual broker the wished currency is passed over, and the price comes in the view
    // currency.
    return ConvertAvgPrice(GetBrokerIsVirtual() ? ViewCurrency() : std::string(strDest),
                           AveragePrice(ptPositionType));
  }
  // A guarantee that is no future gives the worth of one base coin in the view currency, whatever
  // strDest says.
  if (!isFuture) return GetRateAt(asset->Info().strBaseAsset, ViewCurrency(), GetAvgDate()).dRate;
  ITradedAssets* const assets = g_TradedAssets;
  // The past price can only be asked for with a known date. If it is missing or not one of the
  // market, the present close takes its place, so this value may change once the past price has
  // come.
  const bool hasPast = assets && !IsEmptyDate(GetAvgDate());
  const TConversionRate past = hasPast ? assets->GetPastPrice(m_AssetID, GetAvgDate()) : TConversionRate{};
  return past.IsMarketRate() ? past.dRate : GetClose(*asset);
}

TPriceStatus TRoteamentoBasicAsset::GetAvgPriceStatus() const {
  if (g_RoutingSettings.PositionType != TPositionType::ptConsolidated) return TPriceStatus::psOfficial;
  return m_OpenPosition ? m_OpenPosition->tpPriceStatus : TPriceStatus::psUnknown;
}

// What the server does not tell is made up from the last close.
double TRoteamentoBasicAsset::UntoldBuyPrice() const {
  const TTradedAsset* const asset = IsCollateral() || GetBrokerIsVirtual() ? Asset() : nullptr;
  if (!asset) return 0;
  // A pair whose base is its own currency has a fixed price of 1, so no close has to be waited
  // for.
  const bool isCurrency = asset->IsRerizeSpot() && asset->Info().strBaseAsset == asset->CurrencyAsset();
  const double close = isCurrency ? 1 : GetLastClose(*asset);
  return close * GetRateAt(asset->CurrencyAsset(), ViewCurrency(), GetAvgDate()).dRate;
}

// Prices from before today count at the rate with which yesterday has ended.
double TRoteamentoBasicAsset::ConvertDayPrice(std::string_view strDest, double dPrice) const {
  if (strDest.empty()) return dPrice;
  constexpr double kSecond = 1.0 / 86'400;
  // Dates count in days, so taking 1/86,400 from the start of today gives 23:59:59 of yesterday. A
  // position from last week is converted at that moment, one from today at its own date.
  const TDateTime today = DatePartOf(GetSynchronizedNow()), date = GetAvgDate();
  return dPrice * GetRateAt(GetCurrencyOrigin(), strDest, date < today ? today - kSecond : date).dRate;
}

double TRoteamentoBasicAsset::GetBuyAvgPriceDaily(TPositionType ptPositionType,
                                                  std::string_view strDest) const {
  const double price = DayTotals(ptPositionType).dBuyAvgPrice;
  // Only the consolidated view fills in a missing purchase price; in the others a 0 stays 0.
  const bool isUntold = price == 0 && ResolvePositionType(ptPositionType) == TPositionType::ptConsolidated;
  return ConvertDayPrice(strDest, isUntold ? UntoldBuyPrice() : price);
}

double TRoteamentoBasicAsset::GetSellAvgPriceDaily(TPositionType ptPositionType,
                                                   std::string_view strDest) const {
  return ConvertDayPrice(strDest, DayTotals(ptPositionType).dSellAvgPrice);
}

// The results and what hosts are told of the position go by it.
void TRoteamentoBasicAsset::PastRateChange(const TTradedAsset&) {
  m_Position.OnPriceChange(*this, true);
  if (AreResultsFollowed()) RequestFinancialResultUpdate();
  if (IRoutingEvents* const events = g_RoutingEvents) events->PositionChange(GetAccountDesc());
}

}  // namespace kestro
