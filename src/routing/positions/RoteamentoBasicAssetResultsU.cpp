// What the position in one asset is worth and has earned.
#include <algorithm>
#include <cmath>

#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TextUtilsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "reference/CustomAfterDateManagerU.h"
#include "reference/TimeZoneManagerU.h"
#include "reference/WorkingDaysU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/IPositionAccount.h"
#include "routing/positions/PositionResultsU.h"
#include "routing/positions/RoteamentoBasicAssetU.h"
#include "routing/rules/ContractResults.h"
#include "routing/rules/RoutingAssets.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {
namespace {

// Whole days are compared, so an option still counts on its last day and is over from the next one
// on. Without the routing events there is no server clock, and nothing counts as over.
bool IsOver(const TTradedAsset& asset) {  // an option past its last day
  const IRoutingEvents* const events = g_RoutingEvents;
  return events && asset.Info().atAtivoType == TTipoAtivo::Opcao &&
         CompareTruncatedDays(events->ServerClock(asset.IsReplay()), asset.Info().dtValidity) > 0;
}

// Wallets wait for the first data of the day, which come late from some exchanges.
bool IsMarketOpen(const TTradedAsset& asset, bool bOfWallet, TMarketSession& session) {
  if (asset.IsRerize()) return true;
  const TDateTime now = GetSynchronizedNow(asset.IsReplay());
  const TCustomAfterDateManager& hours = asset.AfterDateManager();
  // The session is filled in before the checks, so that the caller can log it even if the market
  // turns out to be closed. For Rerize assets, which are open at all times, it stays as it was
  // passed.
  hours.GetSession(now, asset.Bolsa(), session, asset.Ticker());
  const TQuorvTimeZoneManager* const zones = bOfWallet ? g_TimeZoneManager.load() : nullptr;
  const TDateTime start = zones ? zones->ToServerTime(asset.Bolsa(), session.dtStart) : session.dtStart;
  return hours.HasSession(now, session) && CompareDateTimeMs(now, start) >= 0;
}

bool IsMarketOpen(const TTradedAsset& asset, bool bOfWallet) {
  TMarketSession session;
  return IsMarketOpen(asset, bOfWallet, session);
}

double ContractResult(const TTradedAsset& asset, int64_t quantity, double open, double last, bool percent) {
  return CalcRerizeContractResult(&asset, quantity, open, last, percent, 1, false);
}

}  // namespace

// A guarantee has a result only if its average price is known and its coin is not the view
// currency, against which its worth cannot change.
bool TRoteamentoBasicAsset::CanCalculateResult(const TTradedAsset& ref) const {
  const std::string& base = ref.Info().strBaseAsset;
  if (ref.IsRerizeSpot() && base == ref.CurrencyAsset()) return false;  // a currency earns nothing in itself
  return !IsCollateral() || (AveragePrice(TPositionType::ptUndefined) != 0 && base != ViewCurrency());
}

// Carries the price and the quoted figure side by side. They differ only for DI1, which is quoted
// as a rate: that is turned into a price with the maturity of the reference. A 0 is not converted,
// because it must still be recognisable as missing.
TPriceOf TRoteamentoBasicAsset::PriceOf(const TTradedAsset& ref, double dPrice) const {
  if (!m_bIsDI1 || dPrice == 0) return {dPrice, dPrice};
  return {DI1RateToPrice(ref.Bolsa(), dPrice, ref.Info().dtMaturity), dPrice};
}

// What a long position would fetch is the buy offer, and what a short one would pay is the sell
// offer; an inverse pair swaps the two. Without an offer on that side the close is taken.
double TRoteamentoBasicAsset::OppositePrice(const TTradedAsset& ref, bool bIsLong) const {
  // Who sells a coin buys the other one of an inverse pair.
  const bool isSelling = bIsLong != IsInverse(ref);
  const double offer = isSelling ? ref.Quote().BuyOfferPrice() : ref.Quote().SellOfferPrice();
  return offer != 0 ? ReadPrice(ref, offer) : GetClose(ref);
}

double TRoteamentoBasicAsset::MarketPrice(const TTradedAsset& ref, bool bIsLong) const {
  return g_RoutingSettings.UseOppositeValues ? OppositePrice(ref, bIsLong) : GetClose(ref);
}

double TRoteamentoBasicAsset::GetLeverage() const {
  const IPositionAccount* const account = m_Position.FindAccount();
  // Without an account, as in a wallet, the leverage is 1 and changes nothing.
  return account ? account->GetLeverage(m_AssetID, m_nHedgeID).dLeverage : 1;
}

// Gathers what the result formulas need from the reference and the settings. Brokerage is 0 here
// if the settings leave it out. bNetMoney is off for Rerize assets, because Convert takes their
// brokerage off after the conversion; setting it here as well would charge it twice.
TResultTerms TRoteamentoBasicAsset::ResultTerms(const TTradedAsset& ref, Currency curBrokerage) const {
  return {.bIsDI1 = m_bIsDI1,
          .dContractMultiplier = ref.ContractMultiplier(),
          .dQtdIncrement = ref.QtdRotIncrement(),
          .dPipDefinition = ref.PipDefinition(),
          .dPipValue = ref.PipValue(),
          .dTick = ref.MinPriceIncrement(),
          .dBrokerage = g_RoutingSettings.UseBrokerageValues ? curBrokerage.ToDouble() : 0,
          .bNetMoney = !ref.IsRerize(),
          .bPointsPerUnit = g_RoutingSettings.UseResultPtsAvg};
}

// Assets outside Rerize go from their own currency at the present rate. For the others the date of
// GetDateLastTrade decides, so a closed international position keeps its rate.
TConversionRate TRoteamentoBasicAsset::ResultRate(const TTradedAsset& ref,
                                                  std::string_view strConversionCoin) const {
  if (!ref.IsRerize()) return GetTradedRate(GetCurrencyOrigin(), strConversionCoin, m_AssetID.nBolsa);
  // Inverse contracts earn the coin that they are about.
  return GetRateAt(ref.IsInverseContract() ? ref.Info().strBaseAsset : PriceCurrency(ref), strConversionCoin,
                   GetDateLastTrade());
}

// Fills in dResultRS from dResult, and for assets outside Rerize also rounds dResult itself. An
// empty coin means the view currency. The return value tells where the rate came from.
TCurrencyConvertResult TRoteamentoBasicAsset::Convert(const TTradedAsset& ref,
                                                      std::string_view strConversionCoin,
                                                      Currency curBrokerage, TPositionResult& Result) const {
  const std::string coin = strConversionCoin.empty() ? ViewCurrency() : std::string(strConversionCoin);
  const TConversionRate rate = ResultRate(ref, coin);
  if (!ref.IsRerize()) {
    // Rounded before the conversion, to two decimals or more, so that both amounts belong
    // together: 10.004 becomes 10.00, and at a rate of 5 the converted amount is 50.00.
    Result.dResult = RoundToDecimals(Result.dResult, std::max(ref.FloatDigits(), 2));
    Result.dResultRS = Result.dResult * rate.dRate;
    return rate.ccrRes;
  }
  if (ref.IsRerizeFuture()) {
    const int decimals = g_RoutingSettings.IsCurrencyViewRerize() && coin != "USDT" ? 6 : 4;
    // The result of an inverse contract is in the coin and may be very small. 0.00002 at a rate of
    // 50,000 is 1.00, but rounded to four decimals first it would be 0. So only the converted
    // amount is rounded there.
    const double money = ref.IsInverseContract() ? Result.dResult : RoundToDecimals(Result.dResult, decimals);
    Result.dResultRS = RoundToDecimals(money * rate.dRate, decimals);
  } else {
    Result.dResultRS = Result.dResult * rate.dRate;
  }
  // The brokerage comes off the converted amount without a conversion of its own, so it has to be
  // in the target currency already.
  if (g_RoutingSettings.UseBrokerageValues) Result.dResultRS -= curBrokerage.ToDouble();
  return rate.ccrRes;
}

// Only the ways to show a futures result grow with the leverage; the money earned stays as it is.
void TRoteamentoBasicAsset::AddLeverage(const TTradedAsset& ref, TPositionResult& Result) const {
  if (!ref.IsRerizeFuture()) return;
  const double leverage = GetLeverage();
  for (double* value : {&Result.dResultPt, &Result.dResultPip, &Result.dResultPerc, &Result.dResultTick})
    *value *= leverage;
}

// The result of all that is open, from PaidPrice to MarketPrice. It is empty, and not 0, if the
// quantity is 0 or the reference, a price or a rate is missing, so that callers can tell an
// unknown result from one of nothing.
std::optional<TPositionResult> TRoteamentoBasicAsset::CalculateOpenResult(
    TPositionType ptPositionType, const TAssetIdentifier* AssetIDRef) const {
  const TTradedAsset* const ref = FindReference(ptPositionType, AssetIDRef);
  // Of others the description may still come.
  const bool isRefused = !ref && !IsValidTickerText(m_AssetID.strTicker, static_cast<char>(m_AssetID.nBolsa));
  if (isRefused && !IsOfWallet())
    TExceptionObject::SilentException(this, "TRoteamentoAccountAsset.CalculateOpenResult : m_Asset = nil");
  const int64_t open = GetQtdOpenPosition(ptPositionType);
  if (!ref || open == 0 || !CanCalculateResult(*ref)) return std::nullopt;
  double close = MarketPrice(*ref, open > 0);
  const double average = PaidPrice(*ref, ptPositionType);
  if (close == 0 || average == 0) return std::nullopt;
  // Must come after the check above: there a 0 means that no price is known, while here it is the
  // true worth of an expired option. The position then shows the loss or gain of its full premium.
  if (IsOver(*ref)) close = 0;

  TResultTerms terms = ResultTerms(*ref, m_curOpenBrokerage);
  if (ref->IsContractBased()) {
    terms.Contract = {.dMoney = ContractResult(*ref, open, average, close, false),
                      .dPercent = ContractResult(*ref, open, average, close, true)};
  }
  TPositionResult result = OpenPositionResult(terms, open, PriceOf(*ref, average), PriceOf(*ref, close));
  AddLeverage(*ref, result);
  Convert(*ref, {}, m_curOpenBrokerage, result);
  return result;
}

// Custody alone is looked at: what was traded of an asset that is not in it is no result of it.
bool TRoteamentoBasicAsset::HasDay(TPositionType ptPositionType) const {
  return ptPositionType != TPositionType::ptCustody || HasOpenPosition(ptPositionType);
}

// The quantities and average prices from which the day's result counts, with traded prices brought
// into the currency of the reference. If the rate for that is unknown, all is 0, and DayResult
// then gives no result.
TSideTotals TRoteamentoBasicAsset::TradedTotals(TPositionType ptPositionType, const TTradedAsset& ref) const {
  const double rate = PaidRate(ref, 0);
  if (rate == 0) return {};
  TSideTotals totals = DayTotals(ptPositionType);
  if (ptPositionType == TPositionType::ptCustody) {  // what is held and what was traded today
    // Nobody knows what the former has earned before its last close has come.
    if (AveragePrice(ptPositionType) == 0) totals = {};
    // Adds trades to a side at the weighted average. 100 held at 10.00 and 50 bought at 13.00 give
    // 150 at (1000 + 650) / 150 = 11.00. The price must be worked out before the quantity grows.
    // An empty sum leaves the side alone and avoids a division by zero.
    const auto merge = [](int64_t& quantity, double& price, int64_t traded, double tradedPrice) {
      const auto sum = static_cast<double>(quantity + traded);
      if (sum == 0) return;
      price = (price * static_cast<double>(quantity) + tradedPrice * static_cast<double>(traded)) / sum;
      quantity += traded;
    };
    // The held quantity of the selling side may come with a minus sign, but merge and DayResult
    // count both sides as positive.
    totals.nSellQtd = std::abs(totals.nSellQtd);
    // The rate is applied to the trades of today only. What is held counts from a close, which
    // PaidPrice does not convert either.
    merge(totals.nBuyQtd, totals.dBuyAvgPrice, m_Intraday.nBuyQtd, m_Intraday.dBuyAvgPrice * rate);
    merge(totals.nSellQtd, totals.dSellAvgPrice, m_Intraday.nSellQtd, m_Intraday.dSellAvgPrice * rate);
    return totals;
  }
  // A guarantee counts from the last close of the reference, which needs no conversion.
  const bool isGuarantee = IsCollateral() && !IsFutureCollateral();  // which was not bought
  totals.dBuyAvgPrice = isGuarantee ? GetLastClose(ref) : totals.dBuyAvgPrice * rate;
  totals.dSellAvgPrice *= rate;
  return totals;
}

// Empty before the market opens or without a reference. ccrRes is written only when a result was
// worked out, so the caller should give it a starting value.
std::optional<TPositionResult> TRoteamentoBasicAsset::CalculateDailyResult(
    TPositionType ptPositionType, std::string_view strConversionCoin, TCurrencyConvertResult& ccrRes,
    const TAssetIdentifier* AssetIDRef) const {
  const TPositionType kind = ResolvePositionType(ptPositionType);
  const TTradedAsset* const ref = FindReference(kind, AssetIDRef);
  if (!ref || !IsMarketOpen(*ref, IsOfWallet())) return std::nullopt;
  return DayResult(*ref, TradedTotals(kind, *ref), strConversionCoin, m_curTodayBrokerage, ccrRes);
}

// Tells whether a position that depends on the market price has to wait for one. With 100 bought
// and 100 sold the result is settled by the trades alone and nothing is lacking; with 100 and 60 a
// close is needed.
bool TRoteamentoBasicAsset::LacksPrice() const {
  const auto isOpen = [](const TSideTotals& day) { return day.nBuyQtd != day.nSellQtd; };
  const TPositionType view = ResolvePositionType(TPositionType::ptUndefined);
  // Beside custody the trades of today count.
  if (!isOpen(DayTotals(view)) && (view != TPositionType::ptCustody || !isOpen(m_Intraday))) return false;
  const TTradedAsset* const ref = GetAssetRef(view);
  // Custody counts from the last close, which comes behind the price.
  const bool isFromClose = view == TPositionType::ptCustody && m_Custody.nQtd != 0;
  return !ref || ref->Quote().GetClose() == 0 || (isFromClose && AveragePrice(view) == 0);
}

TDayTrading TRoteamentoBasicAsset::DayTrading(const TTradedAsset& ref, const TSideTotals& Day) const {
  return {.nBuyQtd = Day.nBuyQtd,
          .nSellQtd = Day.nSellQtd,
          .Buy = PriceOf(ref, Day.dBuyAvgPrice),
          .Sell = PriceOf(ref, Day.dSellAvgPrice)};
}

// Two parts make up the result: what was bought and sold against each other, and the rest, which
// counts up to the market price. Day must already be in the currency of the reference, as
// TradedTotals leaves it.
std::optional<TPositionResult> TRoteamentoBasicAsset::DayResult(const TTradedAsset& ref,
                                                                const TSideTotals& Day,
                                                                std::string_view strConversionCoin,
                                                                Currency curBrokerage,
                                                                TCurrencyConvertResult& ccrRes) const {
  if ((Day.nBuyQtd <= 0 && Day.nSellQtd <= 0) || !CanCalculateResult(ref)) return std::nullopt;
  const int64_t open = Day.nBuyQtd - Day.nSellQtd;
  double close = MarketPrice(ref, open > 0);
  // A missing price matters only if something is left open. With equal sides the trades alone
  // decide, so the result can still be given.
  if (close == 0 && open != 0) return std::nullopt;
  if (IsOver(ref)) close = 0;

  TResultTerms terms = ResultTerms(ref, curBrokerage);
  if (ref.IsContractBased()) {
    // What was closed today, and what is open at the close
    const auto contract = [&](bool percent) {
      // The sign of the rest says which side came first. 5 bought and 2 sold: 2 count from the
      // purchase to the sale price, and 3 from the purchase price to the close. 2 bought and 5
      // sold: -2 count from the sale to the purchase price, and -3 from the sale price to the
      // close.
      const double closed =
          open < 0 ? ContractResult(ref, -Day.nBuyQtd, Day.dSellAvgPrice, Day.dBuyAvgPrice, percent)
                   : ContractResult(ref, Day.nSellQtd, Day.dBuyAvgPrice, Day.dSellAvgPrice, percent);
      return closed +
             ContractResult(ref, open, open < 0 ? Day.dSellAvgPrice : Day.dBuyAvgPrice, close, percent);
    };
    terms.Contract = {.dMoney = contract(false), .dPercent = contract(true)};
  }
  TPositionResult result = DailyPositionResult(terms, DayTrading(ref, Day), PriceOf(ref, close));
  AddLeverage(ref, result);
  ccrRes = Convert(ref, strConversionCoin, curBrokerage, result);
  return result;
}

// Values

TPositionValue TRoteamentoBasicAsset::ValueOf(const TTradedAsset& ref, int64_t nQtd, double dPrice,
                                              const std::string& strCurrency) const {
  // A coin that is money itself, that of the account too, has no other price.
  const TTradedAsset* const asset = Asset();
  // The base stays empty for all but Rerize spot assets, so that others never count as money. The
  // check for it also guards the use of asset on the next line.
  const std::string base = asset && asset->IsRerizeSpot() ? asset->Info().strBaseAsset : std::string();
  const bool isMoney = !base.empty() && (base == asset->CurrencyAsset() || base == AccountCurrency());
  TPositionValue value;
  // Quantity times multiplier times increment times price: 3 contracts with a multiplier of 10, an
  // increment of 1 and a price of 5 are worth 150. Money counts at 1 and is converted from its own
  // coin, not from strCurrency.
  value.dResult = static_cast<double>(nQtd) * ref.ContractMultiplier() * ref.QtdRotIncrement() *
                  (isMoney ? 1 : PriceOf(ref, dPrice).dPrice);
  value.dResultRS =
      value.dResult * GetTradedRate(isMoney ? base : strCurrency, ViewCurrency(), m_AssetID.nBolsa).dRate;
  return value;
}

// A negative nCustomQtd stands for the whole open quantity, which may itself be negative for a
// short position. Contract-based assets are valued at a price of 1, that is by the size of their
// contracts alone.
std::optional<TPositionValue> TRoteamentoBasicAsset::GetActualValuePosition(
    TPositionType ptPositionType, int64_t nCustomQtd, const TAssetIdentifier* AssetIDRef) const {
  const TTradedAsset* const ref = FindReference(ptPositionType, AssetIDRef);
  if (!ref) return std::nullopt;
  return ValueOf(*ref, nCustomQtd < 0 ? GetQtdOpenPosition(ptPositionType) : nCustomQtd,
                 ref->IsContractBased() ? 1 : ValuePrice(*ref, ResolvePositionType(ptPositionType), false),
                 PriceCurrency(*ref));
}

std::optional<TPositionValue> TRoteamentoBasicAsset::GetStartValuePosition(TPositionType ptPositionType,
                                                                           int64_t nCustomQtd) const {
  return GetStartValuePositionCustom(nCustomQtd < 0 ? GetQtdOpenPosition(ptPositionType) : nCustomQtd,
                                     ptPositionType);
}

// The quantity is taken as it is given; a negative one has no special meaning here, unlike in
// GetActualValuePosition.
std::optional<TPositionValue> TRoteamentoBasicAsset::GetActualValuePositionCustom(
    int64_t nCustomQtd, TPositionType ptPositionType, bool bAllowOpposite) const {
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  if (!ref) return std::nullopt;
  return ValueOf(*ref, nCustomQtd, ValuePrice(*ref, ResolvePositionType(ptPositionType), bAllowOpposite),
                 PriceCurrency(*ref));
}

// What the position was worth when it was opened. It uses the unconverted average price, so the
// currency is that of the asset and not that of the reference.
std::optional<TPositionValue> TRoteamentoBasicAsset::GetStartValuePositionCustom(
    int64_t nCustomQtd, TPositionType ptPositionType) const {
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  if (!ref || !HasOpenPosition(ptPositionType)) return std::nullopt;
  return ValueOf(*ref, nCustomQtd, AveragePrice(ptPositionType), GetCurrencyOrigin());
}

// Results of a part of the position. Interest-rate futures count by their prices in them, not by their rates.

TPositionResult TRoteamentoBasicAsset::PartResult(const TTradedAsset& ref, double dMoney, double dPoints,
                                                  Currency curBrokerage) const {
  // The callers work out DI1 results from prices, with bIsDI1 switched off. Such a price falls
  // when the rate rises, so the sign is turned to show the result in the sense of the rate.
  const double sign = m_bIsDI1 ? -1 : 1;
  TPositionResult result;
  result.dResult = sign * dMoney - (g_RoutingSettings.UseBrokerageValues ? curBrokerage.ToDouble() : 0);
  result.dResultPt = sign * dPoints;
  // The brokerage is already off dResult, so none is passed on; otherwise it would count twice for
  // Rerize assets.
  Convert(ref, {}, {}, result);
  return result;
}

// The open result of nCustomQtd units. A close or average of -1 means that the caller gives none
// and the position's own is used.
std::optional<TPositionResult> TRoteamentoBasicAsset::CalculateCustomOpenResult(
    TPositionType ptPositionType, int64_t nCustomQtd, double dCustomClose, double dCustomAvgPrice) const {
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  const int64_t open = GetQtdOpenPosition(ptPositionType);
  if (!ref || open == 0) return std::nullopt;
  double close = dCustomClose == -1 ? MarketPrice(*ref, open > 0) : dCustomClose;
  double average = dCustomAvgPrice;
  if (dCustomAvgPrice == -1) {
    average = PaidPrice(*ref, ptPositionType);
    if (average == 0) return std::nullopt;
    // Only an average from the position is rounded, and only for accounts; wallets and prices from
    // the caller keep all their digits.
    if (!IsOfWallet()) average = RoundToDecimals(average, std::max(ref->FloatDigits(), 2));
  }
  if (close == 0) return std::nullopt;
  if (IsOver(*ref)) close = 0;

  TResultTerms terms = ResultTerms(*ref, {});
  terms.bIsDI1 = false;
  const TPriceOf paid = PriceOf(*ref, average), now = PriceOf(*ref, close);
  const TPositionResult gross = OpenPositionResult(terms, nCustomQtd, paid, now);
  // Starts as a percentage, which is what PartResult then gets for assets that are no futures,
  // though it is stored among the points.
  double points = gross.dResultPerc;
  if (IsFuturesAssetID(m_AssetID)) {
    // Points per unit, seen from the side that is open: a short from 105 to 100 gives 5. They do
    // not depend on nCustomQtd.
    points = open > 0 ? now.dPrice - paid.dPrice : paid.dPrice - now.dPrice;
  } else if (IsOfWallet()) {
    // A wallet shows the share that the part has in the whole: 50 units of 200 open ones with 8
    // percent give 2. The division is possible because an open quantity of 0 has returned above.
    points *= std::fabs(static_cast<double>(nCustomQtd) / static_cast<double>(open));
  }
  return PartResult(*ref, gross.dResult, points, IsOfWallet() ? m_curOpenBrokerage : Currency{});
}

// The result of a part of the day's trading. A Day that equals an empty one means that the
// position's own totals are to be used.
std::optional<TPositionResult> TRoteamentoBasicAsset::CalculateCustomDailyResult(
    TPositionType ptPositionType, int64_t nCustomQtd, const TSideTotals& Day) const {
  const TPositionType kind = ResolvePositionType(ptPositionType);
  const TTradedAsset* const ref = GetAssetRef(kind);
  const bool isOwn = Day == TSideTotals();
  if (!ref || (isOwn && !HasDay(kind))) return std::nullopt;
  const TSideTotals day = isOwn ? TradedTotals(kind, *ref) : Day;
  const int64_t open = day.nBuyQtd - day.nSellQtd;
  double close = MarketPrice(*ref, open > 0);
  // Stricter than DayResult: the price is needed here even if nothing is open any more.
  if ((day.nBuyQtd <= 0 && day.nSellQtd <= 0) || close == 0) return std::nullopt;
  if (IsOver(*ref)) close = 0;

  TResultTerms terms = ResultTerms(*ref, {});
  terms.bIsDI1 = false;
  const TPositionResult gross = DailyPositionResult(terms, DayTrading(*ref, day), PriceOf(*ref, close));
  // An account's part is one of what is open, while anything is; a wallet's one of all that was traded.
  const int64_t traded = std::max(day.nBuyQtd, day.nSellQtd),
                whole = open != 0 && !IsOfWallet() ? std::abs(open) : traded;
  // With 300 bought, 100 sold and 100 asked for, an account gets 100 / 200 = 0.5 of the result and
  // a wallet 100 / 300, a third. The divisor cannot be 0, since one of the sides is positive by
  // now.
  const double part = std::fabs(static_cast<double>(nCustomQtd)) / static_cast<double>(whole);
  return PartResult(*ref, gross.dResult * part,
                    IsFuturesAssetID(m_AssetID) ? gross.dResultPt : gross.dResultPerc * part,
                    IsRerize() && !IsOfWallet() ? Currency{} : GetDailyBrokerage(kind));
}

// Ways to show a result

std::optional<double> TRoteamentoBasicAsset::GetOpenPercentegeResult(TPositionType ptPositionType) const {
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  const auto result = ref ? GetOpenResult(ptPositionType) : std::nullopt;
  if (!result || ref->IsContractBased()) return result ? std::optional(result->dResultPerc) : std::nullopt;
  const TResultTerms terms = ResultTerms(*ref, m_curOpenBrokerage);
  const double quantity = std::fabs(static_cast<double>(GetQtdOpenPosition(ptPositionType)));
  // The brokerage raises the stake if the result has it taken off as well. 100 units at 20 with a
  // lot factor of 1 and a brokerage of 10 engage 2010, so a result of 201 is 10 percent.
  const double engaged =
      quantity * terms.LotFactor() * PriceOf(*ref, PaidPrice(*ref, ptPositionType)).dPrice +
      (terms.bNetMoney ? terms.dBrokerage : 0);
  return engaged != 0 ? result->dResult / engaged * 100 * (ref->IsRerizeFuture() ? GetLeverage() : 1) : 0;
}

std::optional<double> TRoteamentoBasicAsset::GetDailyPercentegeResult(TPositionType ptPositionType) const {
  const TPositionType kind = ResolvePositionType(ptPositionType);
  const TTradedAsset* const ref = GetAssetRef(kind);
  if (!ref || !HasDay(kind) || !IsMarketOpen(*ref, IsOfWallet())) return std::nullopt;
  TCurrencyConvertResult ccrRes{};
  // No brokerage is passed, so the percentage is that of the prices alone and may differ from the
  // money that CalculateDailyResult reports.
  const auto result = DayResult(*ref, TradedTotals(kind, *ref), {}, {}, ccrRes);
  return result ? std::optional(ref->IsContractBased() ? 0 : result->dResultPerc) : std::nullopt;
}

double TRoteamentoBasicAsset::SelectResultByMode(const TPositionResult& Result, TResultMode rmMode) const {
  switch (rmMode) {
    case TResultMode::rmPercent:
      return Result.dResultPerc;
    case TResultMode::rmPip:
      return Result.dResultPip;
    case TResultMode::rmTick:
      return Result.dResultTick;
    case TResultMode::rmPt:
      return Result.dResultPt;
    default:
      break;
  }
  // Without a definite mode the kind of asset decides: pips for forex, points for futures, and
  // percent for the rest, or if the asset is not known.
  const TTradedAsset* const asset = Asset();
  if (IsForexAsset(asset)) return Result.dResultPip;
  return IsFuturesAsset(asset) ? Result.dResultPt : Result.dResultPerc;
}

// How the day's result came about, for the log

std::string TRoteamentoBasicAsset::DailyResultText(Currency curTodayServer, Currency curOpenServer) const {
  const TPositionType kind = ResolvePositionType(TPositionType::ptUndefined);
  const TTradedAsset* const ref = GetAssetRef(kind);
  const TSideTotals day = ref ? TradedTotals(kind, *ref) : DayTotals(kind);
  const bool hasTraded = day.nBuyQtd > 0 || day.nSellQtd > 0, canCalculate = ref && CanCalculateResult(*ref);
  const std::string fail = hasTraded ? " CalculateDaily=Fail " : "";
  std::string text = GetAccountDesc().ToLogString() + " AssetID=" + m_AssetID.ToString();
  // Also catches a missing reference, because canCalculate is false then; everything below relies
  // on ref being set.
  if (!hasTraded || !canCalculate) {
    return fail + text +
           RecordText(" AssetRef=", ref != nullptr, " IsD1=", m_bIsDI1, " nBuyQtdToday=", day.nBuyQtd,
                      " nSellQtdToday=", day.nSellQtd, " ptPositionType=", CustodyPositionTypeToString(kind),
                      " CanCalculateResult=", canCalculate);
  }
  const std::string asset = RecordText(" AssetRef=", ref->GetAssetID().ToString(), " IsD1=", m_bIsDI1);
  TMarketSession session;
  if (!IsMarketOpen(*ref, IsOfWallet(), session))
    return fail + text + " bIsMarketOpen=False" + asset + " MarketSession=" + session.ToString();
  TCurrencyConvertResult ccrRes{};
  const auto result = CalculateDailyResult(kind, {}, ccrRes);
  text += asset + RecordText(" UseOpposite=", g_RoutingSettings.UseOppositeValues, " Close=", GetClose(*ref),
                             " BidPrice=", ref->Quote().BuyOfferPrice(),
                             " AskPrice=", ref->Quote().SellOfferPrice(),
                             " CloseActual=", MarketPrice(*ref, day.nBuyQtd > day.nSellQtd),
                             " Result=", result.has_value());
  // The prices logged here have passed through TradedTotals, so they are in the currency of the
  // reference and need not match those of the trades.
  if (ref->IsRerizeSpot() && GetCurrencyOrigin() != PriceCurrency(*ref)) {
    text += RecordText(" ConversionCoin=", PriceCurrency(*ref), " ConvertedBuyPrice=", day.dBuyAvgPrice,
                       " ConvertedSellPrice=", day.dSellAvgPrice);
  }
  if (!result) return fail + text;
  return text + RecordText(" Result=True dResult=", result->dResult, " dResultRS=", result->dResultRS,
                           " ccrRes=", CurrencyConvertResultToStr(ccrRes),
                           " dConversionRate=", ResultRate(*ref, ViewCurrency()).dRate,
                           " CurrencyAsset=", ref->CurrencyAsset(), " dResultPt=", result->dResultPt,
                           " dResultPip=", result->dResultPip, " dResultPerc=", result->dResultPerc,
                           " dResultTick=", result->dResultTick, " dContractMult=", ref->ContractMultiplier(),
                           " dRotInc=", ref->QtdRotIncrement(), " curTodayBrokerage=", m_curTodayBrokerage,
                           " curOpenBrokerage=", m_curOpenBrokerage,
                           " curTodayServerBrokerage=", curTodayServer,
                           " curOpenServerBrokerage=", curOpenServer);
}

void TRoteamentoBasicAsset::LogDailyResult(Currency curTodayServer, Currency curOpenServer) const {
  const std::string text = DailyResultText(curTodayServer, curOpenServer);
  LogStructured(TFmtBlock("TRoteamentoBasicAsset.LogDailyResult: %s", text), kAccountTag);
  LogRoteamento("TRoteamentoBasicAsset.LogDailyResult: " + text);
}

}  // namespace kestro
