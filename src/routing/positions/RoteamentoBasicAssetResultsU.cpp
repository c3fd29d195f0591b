// What the position in one asset is worth and has earned.
#include <algorithm>
#include <cmath>

#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "reference/CustomAfterDateManagerU.h"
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

bool IsOver(const TTradedAsset& asset) {  // an option past its last day
  const IRoutingEvents* const events = g_RoutingEvents;
  return events && asset.Info().atAtivoType == TTipoAtivo::Opcao &&
         CompareTruncatedDays(events->ServerClock(asset.IsReplay()), asset.Info().dtValidity) > 0;
}

bool IsMarketOpen(const TTradedAsset& asset) {
  if (asset.IsRerize()) return true;
  const TDateTime now = GetSynchronizedNow(asset.IsReplay());
  const TCustomAfterDateManager& hours = asset.AfterDateManager();
  TMarketSession session;
  hours.GetSession(now, asset.Bolsa(), session, asset.Ticker());
  return hours.HasSession(now, session) && CompareDateTimeMs(now, session.dtStart) >= 0;
}

double ContractResult(const TTradedAsset& asset, int64_t quantity, double open, double last, bool percent) {
  return CalcRerizeContractResult(&asset, quantity, open, last, percent, 1, false);
}

}  // namespace

bool TRoteamentoBasicAsset::CanCalculateResult(const TTradedAsset& ref) const {
  const std::string& base = ref.Info().strBaseAsset;
  if (ref.IsRerizeSpot() && base == ref.CurrencyAsset()) return false;  // a currency earns nothing in itself
  return !IsCollateral() || (AveragePrice(TPositionType::ptUndefined) != 0 && base != ViewCurrency());
}

TPriceOf TRoteamentoBasicAsset::PriceOf(const TTradedAsset& ref, double dPrice) const {
  if (!m_bIsDI1 || dPrice == 0) return {dPrice, dPrice};
  return {DI1RateToPrice(ref.Bolsa(), dPrice, ref.Info().dtMaturity), dPrice};
}

double TRoteamentoBasicAsset::MarketPrice(const TTradedAsset& ref, bool bIsLong) const {
  if (g_RoutingSettings.UseOppositeValues) {
    const double offer = bIsLong ? ref.Quote().BuyOfferPrice() : ref.Quote().SellOfferPrice();
    if (offer != 0) return offer;
  }
  return GetClose(ref);
}

double TRoteamentoBasicAsset::GetLeverage() const {
  const IPositionAccount* const account = m_Position.FindAccount();
  return account ? account->GetLeverage(m_AssetID, m_nHedgeID).dLeverage : 1;
}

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

TConversionRate TRoteamentoBasicAsset::ResultRate(const TTradedAsset& ref,
                                                  std::string_view strConversionCoin) const {
  if (!ref.IsRerize()) return GetTradedRate(GetCurrencyOrigin(), strConversionCoin, m_AssetID.nBolsa);
  // Inverse contracts earn the coin that they are about.
  return GetRateAt(ref.IsInverseContract() ? ref.Info().strBaseAsset : ref.CurrencyAsset(), strConversionCoin,
                   GetDateLastTrade());
}

TCurrencyConvertResult TRoteamentoBasicAsset::Convert(const TTradedAsset& ref,
                                                      std::string_view strConversionCoin,
                                                      Currency curBrokerage, TPositionResult& Result) const {
  const std::string coin = strConversionCoin.empty() ? ViewCurrency() : std::string(strConversionCoin);
  const TConversionRate rate = ResultRate(ref, coin);
  if (!ref.IsRerize()) {
    Result.dResult = RoundToDecimals(Result.dResult, std::max(ref.FloatDigits(), 2));
    Result.dResultRS = Result.dResult * rate.dRate;
    return rate.ccrRes;
  }
  if (ref.IsRerizeFuture()) {
    const double leverage = GetLeverage();
    for (double* value : {&Result.dResultPt, &Result.dResultPip, &Result.dResultPerc, &Result.dResultTick})
      *value *= leverage;
    const int decimals = g_RoutingSettings.IsCurrencyViewRerize() && coin != "USDT" ? 6 : 4;
    const double money = ref.IsInverseContract() ? Result.dResult : RoundToDecimals(Result.dResult, decimals);
    Result.dResultRS = RoundToDecimals(money * rate.dRate, decimals);
  } else {
    Result.dResultRS = Result.dResult * rate.dRate;
  }
  if (g_RoutingSettings.UseBrokerageValues) Result.dResultRS -= curBrokerage.ToDouble();
  return rate.ccrRes;
}

std::optional<TPositionResult> TRoteamentoBasicAsset::CalculateOpenResult(
    TPositionType ptPositionType) const {
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  const int64_t open = GetQtdOpenPosition(ptPositionType);
  if (!ref || open == 0 || !CanCalculateResult(*ref)) return std::nullopt;
  double close = MarketPrice(*ref, open > 0);
  const double average = PaidPrice(*ref, ptPositionType);
  if (close == 0 || average == 0) return std::nullopt;
  if (IsOver(*ref)) close = 0;

  TResultTerms terms = ResultTerms(*ref, m_curOpenBrokerage);
  if (ref->IsContractBased()) {
    terms.Contract = {.dMoney = ContractResult(*ref, open, average, close, false),
                      .dPercent = ContractResult(*ref, open, average, close, true)};
  }
  TPositionResult result = OpenPositionResult(terms, open, PriceOf(*ref, average), PriceOf(*ref, close));
  Convert(*ref, {}, m_curOpenBrokerage, result);
  return result;
}

TSideTotals TRoteamentoBasicAsset::TradedTotals(TPositionType ptPositionType, const TTradedAsset& ref) const {
  const double rate = PaidRate(ref, 0);
  if (rate == 0) return {};
  TSideTotals totals = DayTotals(ptPositionType);
  if (ptPositionType == TPositionType::ptCustody) {  // what is held and what was traded today
    const auto merge = [](int64_t& quantity, double& price, int64_t traded, double tradedPrice) {
      const auto sum = static_cast<double>(quantity + traded);
      if (sum == 0) return;
      price = (price * static_cast<double>(quantity) + tradedPrice * static_cast<double>(traded)) / sum;
      quantity += traded;
    };
    totals.nSellQtd = std::abs(totals.nSellQtd);
    merge(totals.nBuyQtd, totals.dBuyAvgPrice, m_Intraday.nBuyQtd, m_Intraday.dBuyAvgPrice * rate);
    merge(totals.nSellQtd, totals.dSellAvgPrice, m_Intraday.nSellQtd, m_Intraday.dSellAvgPrice * rate);
    return totals;
  }
  const bool isGuarantee = IsCollateral() && !IsFutureCollateral();  // which was not bought
  totals.dBuyAvgPrice = isGuarantee ? GetLastClose(ref) : totals.dBuyAvgPrice * rate;
  totals.dSellAvgPrice *= rate;
  return totals;
}

std::optional<TPositionResult> TRoteamentoBasicAsset::CalculateDailyResult(
    TPositionType ptPositionType, std::string_view strConversionCoin, TCurrencyConvertResult& ccrRes) const {
  const TPositionType kind = ResolvePositionType(ptPositionType);
  const TTradedAsset* const ref = GetAssetRef(kind);
  if (!ref || !IsMarketOpen(*ref)) return std::nullopt;
  return DayResult(*ref, TradedTotals(kind, *ref), strConversionCoin, m_curTodayBrokerage, ccrRes);
}

std::optional<TPositionResult> TRoteamentoBasicAsset::DayResult(const TTradedAsset& ref,
                                                                const TSideTotals& Day,
                                                                std::string_view strConversionCoin,
                                                                Currency curBrokerage,
                                                                TCurrencyConvertResult& ccrRes) const {
  if ((Day.nBuyQtd <= 0 && Day.nSellQtd <= 0) || !CanCalculateResult(ref)) return std::nullopt;
  const int64_t open = Day.nBuyQtd - Day.nSellQtd;
  double close = MarketPrice(ref, open > 0);
  if (close == 0 && open != 0) return std::nullopt;
  if (IsOver(ref)) close = 0;

  TResultTerms terms = ResultTerms(ref, curBrokerage);
  if (ref.IsContractBased()) {
    // What was closed today, and what is open at the close
    const auto contract = [&](bool percent) {
      const double closed =
          open < 0 ? ContractResult(ref, -Day.nBuyQtd, Day.dSellAvgPrice, Day.dBuyAvgPrice, percent)
                   : ContractResult(ref, Day.nSellQtd, Day.dBuyAvgPrice, Day.dSellAvgPrice, percent);
      return closed +
             ContractResult(ref, open, open < 0 ? Day.dSellAvgPrice : Day.dBuyAvgPrice, close, percent);
    };
    terms.Contract = {.dMoney = contract(false), .dPercent = contract(true)};
  }
  TPositionResult result = DailyPositionResult(terms,
                                               {.nBuyQtd = Day.nBuyQtd,
                                                .nSellQtd = Day.nSellQtd,
                                                .Buy = PriceOf(ref, Day.dBuyAvgPrice),
                                                .Sell = PriceOf(ref, Day.dSellAvgPrice)},
                                               PriceOf(ref, close));
  ccrRes = Convert(ref, strConversionCoin, curBrokerage, result);
  return result;
}

std::optional<TPositionValue> TRoteamentoBasicAsset::GetActualValuePosition(TPositionType ptPositionType,
                                                                            int64_t nCustomQtd) const {
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  if (!ref) return std::nullopt;
  const int64_t quantity = nCustomQtd < 0 ? GetQtdOpenPosition(ptPositionType) : nCustomQtd;
  const double price = ref->IsContractBased()
                           ? 1
                           : PriceOf(*ref, ValuePrice(*ref, ResolvePositionType(ptPositionType))).dPrice;
  TPositionValue value;
  value.dResult = static_cast<double>(quantity) * ref->ContractMultiplier() * ref->QtdRotIncrement() * price;
  value.dResultRS =
      value.dResult * GetTradedRate(ref->CurrencyAsset(), ViewCurrency(), m_AssetID.nBolsa).dRate;
  return value;
}

std::optional<TPositionValue> TRoteamentoBasicAsset::GetStartValuePosition(TPositionType ptPositionType,
                                                                           int64_t nCustomQtd) const {
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  const int64_t open = GetQtdOpenPosition(ptPositionType);
  if (!ref || open == 0) return std::nullopt;
  const double price = PriceOf(*ref, AveragePrice(ptPositionType)).dPrice;
  TPositionValue value;
  value.dResult = static_cast<double>(nCustomQtd < 0 ? open : nCustomQtd) * ref->ContractMultiplier() *
                  ref->QtdRotIncrement() * price;
  value.dResultRS = GetRateToVisual(ViewCurrency(), value.dResult);
  return value;
}

std::optional<TPositionResult> TRoteamentoBasicAsset::CalculateCustomOpenResult(
    TPositionType ptPositionType, int64_t nCustomQtd, double dCustomClose, double dCustomAvgPrice) const {
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  const int64_t open = GetQtdOpenPosition(ptPositionType);
  if (!ref || open == 0) return std::nullopt;
  double close = dCustomClose == -1 ? MarketPrice(*ref, open > 0) : dCustomClose;
  const double average = dCustomAvgPrice == -1 ? PaidPrice(*ref, ptPositionType) : dCustomAvgPrice;
  if (close == 0) return std::nullopt;
  if (IsOver(*ref)) close = 0;
  TPositionResult result =
      OpenPositionResult(ResultTerms(*ref, {}), nCustomQtd, PriceOf(*ref, average), PriceOf(*ref, close));
  Convert(*ref, {}, {}, result);
  return result;
}

std::optional<TPositionResult> TRoteamentoBasicAsset::CalculateCustomDailyResult(
    TPositionType ptPositionType, int64_t nCustomQtd, const TSideTotals& Day) const {
  const bool isOwn = Day == TSideTotals();
  const TSideTotals day = isOwn ? DayTotals(ptPositionType) : Day;
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  TCurrencyConvertResult ccrRes{};
  std::optional<TPositionResult> result;
  if (isOwn) {
    result = CalculateDailyResult(ptPositionType, {}, ccrRes);
  } else if (ref) {
    result = DayResult(*ref, Day, {}, m_curTodayBrokerage, ccrRes);
  }
  if (!result) return std::nullopt;
  // By what is still open, or by all that was traded when nothing is
  const int64_t open = std::abs(day.nBuyQtd - std::abs(day.nSellQtd)), all = open != 0 ? open : day.nBuyQtd;
  if (all == 0) return std::nullopt;
  const double share = static_cast<double>(std::abs(nCustomQtd)) / static_cast<double>(all);
  result->dResult *= share;
  result->dResultRS *= share;
  return result;
}

// Ways to show a result

std::optional<double> TRoteamentoBasicAsset::GetOpenPercentegeResult(TPositionType ptPositionType) const {
  const TTradedAsset* const ref = GetAssetRef(ptPositionType);
  const auto result = ref ? CalculateOpenResult(ResolvePositionType(ptPositionType)) : std::nullopt;
  if (!result || ref->IsContractBased()) return result ? std::optional(result->dResultPerc) : std::nullopt;
  const TResultTerms terms = ResultTerms(*ref, m_curOpenBrokerage);
  const double quantity = std::fabs(static_cast<double>(GetQtdOpenPosition(ptPositionType)));
  const double engaged =
      quantity * terms.LotFactor() * PriceOf(*ref, PaidPrice(*ref, ptPositionType)).dPrice +
      (terms.bNetMoney ? terms.dBrokerage : 0);
  return engaged != 0 ? result->dResult / engaged * 100 * (ref->IsRerizeFuture() ? GetLeverage() : 1) : 0;
}

std::optional<double> TRoteamentoBasicAsset::GetDailyPercentegeResult(TPositionType ptPositionType) const {
  const TPositionType kind = ResolvePositionType(ptPositionType);
  const TTradedAsset* const ref = GetAssetRef(kind);
  if (!ref || !IsMarketOpen(*ref)) return std::nullopt;
  TCurrencyConvertResult ccrRes{};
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
  if (!hasTraded || !canCalculate) {
    return fail + text +
           RecordText(" AssetRef=", ref != nullptr, " IsD1=", m_bIsDI1, " nBuyQtdToday=", day.nBuyQtd,
                      " nSellQtdToday=", day.nSellQtd, " ptPositionType=", CustodyPositionTypeToString(kind),
                      " CanCalculateResult=", canCalculate);
  }
  const std::string asset = RecordText(" AssetRef=", ref->GetAssetID().ToString(), " IsD1=", m_bIsDI1);
  if (!IsMarketOpen(*ref)) return fail + text + " bIsMarketOpen=False" + asset;
  TCurrencyConvertResult ccrRes{};
  const auto result = CalculateDailyResult(kind, {}, ccrRes);
  text += asset + RecordText(" UseOpposite=", g_RoutingSettings.UseOppositeValues, " Close=", GetClose(*ref),
                             " BidPrice=", ref->Quote().BuyOfferPrice(),
                             " AskPrice=", ref->Quote().SellOfferPrice(),
                             " CloseActual=", MarketPrice(*ref, day.nBuyQtd > day.nSellQtd),
                             " Result=", result.has_value());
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
