// Whether an order may leave, by the limits that its user has set.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "dataload/CurrencyConverterBaseU.h"
#include "logging/LogU.h"
#include "records/CurrencyTable.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/positions/RiskTextsU.h"
#include "routing/positions/RoteamentoBasicAssetU.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {
namespace {

constexpr std::string_view kRiskCurrencySymbol = "R$";

bool IsBuying(TKrellOrderSide side) {
  return side == TKrellOrderSide::Buy || side == TKrellOrderSide::BuyMinus;
}

std::string Money(double amount) { return Format("%.2n", amount); }

// Prices and quantities of an order in the currency of the limits.
struct TOrderMeasure {
  double dPrice = 0;
  double dUnitValue = 0;   // of the contract multiplier, in the currency of the limits
  double dIncrement = 1;   // units for each one of the order's quantity
  std::string strMissing;  // what cannot be priced: then nothing can be measured

  TOrderMeasure(const TAssetIdentifier& assetID, const TTradedAsset* asset, double price,
                std::string_view currency) {
    const TExchangeManager* const exchanges = g_ExchangeManager;
    double multiplier = exchanges ? exchanges->GetDefaultContractMultiplier(assetID) : 1;
    if (exchanges) dIncrement = exchanges->GetDefaultQtdIncrement(assetID);
    dPrice = price;
    double rate = 1;
    if (asset) {
      multiplier = asset->ContractMultiplier();
      dIncrement = asset->QtdRotIncrement();
      if (dPrice <= 0) dPrice = KnownPrice(asset->Quote());
      if (asset->IsInternational()) {
        const TConversionRate known = GetTradedRate(asset->CurrencyAsset(), currency, asset->Bolsa());
        if (!known.IsMarketRate()) strMissing = CurrencyPair(asset->CurrencyAsset(), currency);
        rate = known.dRate;
      }
    } else if (exchanges &&
               (exchanges->IsRerize(assetID.nBolsa) || exchanges->IsTallowmere(assetID.nBolsa))) {
      strMissing = assetID.strTicker;  // nobody knows in which currency it is
    }
    if (dPrice <= 0) strMissing = assetID.strTicker;
    dUnitValue = multiplier * rate;
  }
};

}  // namespace

std::string MoneyText(double amount) { return std::string(kRiskCurrencySymbol) + " " + Money(amount); }

std::string RiskAmountText(std::string_view key, double limit, double value) {
  return Format(RiskText(key), kRiskCurrencySymbol, Money(limit), kRiskCurrencySymbol,
                Money(std::fabs(value)));
}

std::string RiskCountText(std::string_view key, int32_t limit, int32_t count) {
  return Format(RiskText(key), std::to_string(limit), std::to_string(count));
}

bool TRoteamentoBasicPosition::CanSendOrderControlRisk(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                                       std::string& strMessage, TPositionType ptPositionType,
                                                       double dPrice, int64_t nQtd) const {
  return GetAccDesc().nWalletID != 0 ||
         CanSendOrderControlRisk(AssetID, Side, strMessage, m_crLocalRiskCfg, ptPositionType, dPrice, nQtd);
}

bool TRoteamentoBasicPosition::CanSendOrderControlRisk(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                                       std::string& strMessage, const TControlRisk& Settings,
                                                       TPositionType ptPositionType, double dPrice,
                                                       int64_t nQtd) const {
  const TRefusal refusal = CheckControlRisk(AssetID, Side, Settings, ptPositionType, dPrice, nQtd);
  if (!refusal) return true;
  strMessage = refusal->strMessage;
  LogRoteamento(RecordText("TRoteamentoBasicPosition.CanSendOrderControlRisk: ", GetAccDesc().ToLogString(),
                           " Asset=", AssetID.strTicker, " Side=", KrellOrderSideToString(Side),
                           " Qtd=", nQtd, " Price=", dPrice, " Result=", false,
                           " BlockedBy=", refusal->nIndexBlockedBy, " Value=", refusal->dBlockedValue,
                           " Message=", strMessage));
  return false;
}

TRoteamentoBasicPosition::TRefusal TRoteamentoBasicPosition::CheckControlRisk(
    const TAssetIdentifier& AssetID, TKrellOrderSide Side, const TControlRisk& Settings,
    TPositionType ptPositionType, double dPrice, int64_t nQtd) const {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  if (exchanges && exchanges->IsReplay(AssetID.nBolsa)) return std::nullopt;
  if (g_RoutingSettings.UseRiskLocalValidation) {
    if (TRefusal refusal = CheckOrderLimits(AssetID, Side, Settings, ptPositionType, dPrice, nQtd))
      return refusal;
  }
  const IRoutingEvents* const events = g_RoutingEvents;
  // The server watches the results itself where it has limits.
  if (!events || !events->ClockSynchronizedWithServer() || ServerRiskConfig()) return std::nullopt;
  return CheckResultLimits(AssetID, Side, Settings, ptPositionType);
}

// What this one order does

TRoteamentoBasicPosition::TRefusal TRoteamentoBasicPosition::CheckOrderLimits(
    const TAssetIdentifier& AssetID, TKrellOrderSide Side, const TControlRisk& Settings,
    TPositionType ptPositionType, double dPrice, int64_t nQtd) const {
  if (!Settings.bBlockMarketBelow && !Settings.bEnableBatchQty && !Settings.bEnableBatchPos)
    return std::nullopt;
  if (AssetID.strTicker.empty() || nQtd <= 0) return std::nullopt;
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  const TRoteamentoBasicAsset* const held = GetBasicAsset(AssetID, 0);

  if (Settings.bBlockMarketBelow && asset && held && held->HasOpenPosition(ptPositionType) &&
      held->GetSideOpenPosition(ptPositionType) == Side) {
    const double close = asset->Quote().GetClose(), average = held->GetAvgPriceOpenPosition(ptPositionType);
    if (Side == TKrellOrderSide::Buy ? close < average : close > average) {
      const std::string_view currency = CurrencyIdToSymbol(g_RoutingSettings.nCurrency);
      const auto price = [&](double value) { return Format("%.*n", asset->DisplayDigits(), value); };
      return TRiskBlock{
          kBlockedByPrice, close,
          Format(RiskText("ErrorBlockedByPrice"), currency, price(close), currency, price(average))};
    }
  }
  if (!Settings.bEnableBatchQty && !Settings.bEnableBatchPos) return std::nullopt;

  const int64_t open = held ? held->GetQtdReducible(TPositionType::ptUndefined, IsBuying(Side)) : 0;
  IRoutingEvents* const events = g_RoutingEvents;
  // Open orders of this side count as if they were executed.
  const int64_t ordered = events ? events->GetAssetOrderNumber(AssetID, GetAccDesc(), Side) : 0;
  const int64_t all = AddSaturating(nQtd, ordered);
  const auto onlyReduces = [&](int64_t quantity) {
    return (IsBuying(Side) ? open < 0 : open > 0) && quantity <= std::abs(open);
  };
  const bool isOrderMeant = Settings.bEnableBatchQty && !onlyReduces(nQtd);
  const bool isPositionMeant = Settings.bEnableBatchPos && !onlyReduces(all);
  if (!isOrderMeant && !isPositionMeant) return std::nullopt;

  const TOrderMeasure order(AssetID, asset, dPrice, Settings.strRiskCurrency);
  if (!order.strMissing.empty())
    return TRiskBlock{kBlockedByDefault, -1,
                      Format(RiskText("ErrorBlockedByUnknownPrice"), order.strMissing)};
  const auto valueOf = [&](int64_t quantity, double price) {
    return std::fabs(static_cast<double>(quantity) * order.dIncrement * price * order.dUnitValue);
  };
  const auto refuse = [&](TBlockedBy by, std::string_view key, double value, double limit) {
    const std::string about = asset && asset->IsInternational() ? "\xE2\x89\x88 " : "";  // it was converted
    return TRiskBlock{by, limit, Format(RiskText(key), about + MoneyText(value), MoneyText(limit))};
  };
  if (const double value = valueOf(nQtd, order.dPrice); isOrderMeant && value >= Settings.dBatchQty)
    return refuse(kBlockedByQty, "ErrorBlockedByQty", value, Settings.dBatchQty);
  if (isPositionMeant) {
    const double market = asset ? KnownPrice(asset->Quote()) : 0;
    const double value = valueOf(AddSaturating(all, std::abs(open)), market > 0 ? market : order.dPrice);
    if (value >= Settings.dBatchPos)
      return refuse(kBlockedByPos, "ErrorBlockedByPos", value, Settings.dBatchPos);
  }
  return std::nullopt;
}

// What the day has brought. An order that reduces a position always passes.

TRoteamentoBasicPosition::TRefusal TRoteamentoBasicPosition::CheckResultLimits(
    const TAssetIdentifier& AssetID, TKrellOrderSide Side, const TControlRisk& Settings,
    TPositionType ptPositionType) const {
  const bool needsResult =
      Settings.bBlockLossPosition || Settings.bBlockGainPosition || Settings.bBlockDrawDown;
  const bool isBlocked = IsBlockedCountdown();
  if (!needsResult && !isBlocked && !Settings.bBlockConsecutiveLosses && !Settings.bBlockOperationLimit &&
      !Settings.bBlockTimeLimit) {
    return std::nullopt;
  }
  const TRoteamentoBasicAsset* const held = AssetID.strTicker.empty() ? nullptr : GetBasicAsset(AssetID, 0);
  const int64_t open = held ? held->GetQtdReducible(ptPositionType, IsBuying(Side)) : 0;
  if (IsBuying(Side) ? open < 0 : open > 0) return std::nullopt;

  if (isBlocked) return TRiskBlock{m_Block.nIndexBlockedBy, m_Block.dBlockedValue, BlockText(m_Block)};
  const double result = needsResult ? GetDailyRiskResult(ptPositionType).value_or(0) : 0;
  if (Settings.bBlockLossPosition && result < 0 && -result >= Settings.dLossPosition) {
    return TRiskBlock{kBlockedByLoss, result,
                      RiskAmountText("ErrorBlockedByLoss", Settings.dLossPosition, result)};
  }
  if (Settings.bBlockGainPosition && result > 0 && result >= Settings.dGainPosition) {
    return TRiskBlock{kBlockedByGain, result,
                      RiskAmountText("ErrorBlockedByGain", Settings.dGainPosition, result)};
  }
  const double drawDown = m_dMaxTotal - result;
  if (Settings.bBlockDrawDown && m_bMaxTotalIsValid && drawDown > 0 && drawDown >= Settings.dDrawDown) {
    return TRiskBlock{kBlockedByDrawDown, drawDown,
                      RiskAmountText("ErrorBlockedByDrawDown", Settings.dDrawDown, drawDown)};
  }
  if (const int32_t losses = ConsecutiveLoss();
      Settings.bBlockConsecutiveLosses && losses >= Settings.nConsecutiveLosses) {
    return TRiskBlock{kBlockedByConsecutiveLosses, static_cast<double>(losses),
                      RiskCountText("ErrorBlockedByConsecutiveLosses", Settings.nConsecutiveLosses, losses)};
  }
  if (const int32_t trades = TotalNumberTrades();
      Settings.bBlockOperationLimit && trades >= Settings.nOperationLimit) {
    return TRiskBlock{kBlockedByOperationLimit, static_cast<double>(trades),
                      RiskCountText("ErrorBlockedByOperationLimit", Settings.nOperationLimit, trades)};
  }
  if (const TDateTime now = RiskClock();
      Settings.bBlockTimeLimit && CompareTimeOfDayMs(Settings.dtTimeLimit, now) <= 0) {
    return TRiskBlock{kBlockedByTime, Settings.dtTimeLimit,
                      Format(RiskText("ErrorBlockedByTime"), TimeText(Settings.dtTimeLimit), TimeText(now))};
  }
  return std::nullopt;
}

std::string TRoteamentoBasicPosition::BlockText(const TRiskBlock& Block) const {
  return Block.strMessage.empty() ? RiskText("ErrorBlockedByDefaultMsg") : Block.strMessage;
}

}  // namespace kestro
