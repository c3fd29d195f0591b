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

// Tests an order against the limits of its user and returns the first one that refuses it, with
// its text. CanSendOrderControlRisk is the way in; CheckControlRisk first has CheckOrderLimits
// look at what the order itself does, then has CheckResultLimits look at what the day has brought.
// Orders that merely reduce a position pass the limits on size and those of the day.
// CheckResultLimits leaves what it looked at in m_Look, which LogControlRisk writes out and
// empties after a refusal, so m_Look has to be reset before each check.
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
    // Defaults of the exchange serve an asset that is not loaded; the values of a loaded one
    // replace them below. Without an exchange manager both factors are 1.
    const TExchangeManager* const exchanges = g_ExchangeManager;
    double multiplier = exchanges ? exchanges->GetDefaultContractMultiplier(assetID) : 1;
    if (exchanges) dIncrement = exchanges->GetDefaultQtdIncrement(assetID);
    dPrice = price;
    double rate = 1;
    if (asset) {
      multiplier = asset->ContractMultiplier();
      dIncrement = asset->QtdRotIncrement();
      // A missing price can be filled in from the quote of a loaded asset. Otherwise it stays at
      // zero or less and ends up in strMissing.
      if (dPrice <= 0) dPrice = KnownPrice(asset->Quote());
      if (asset->IsInternational()) {
        const TConversionRate known = GetTradedRate(asset->CurrencyAsset(), currency, asset->Bolsa());
        // The rate is taken over even when it is no market rate, so a caller must look at
        // strMissing before it uses the values.
        if (!known.IsMarketRate()) strMissing = CurrencyPair(asset->CurrencyAsset(), currency);
        rate = known.dRate;
      }
    } else if (exchanges &&
               (exchanges->IsRerize(assetID.nBolsa) || exchanges->IsTallowmere(assetID.nBolsa))) {
      strMissing = assetID.strTicker;  // nobody knows in which currency it is
    }
    // Comes last, so that a missing price names the ticker even where a currency pair was noted
    // before.
    if (dPrice <= 0) strMissing = assetID.strTicker;
    dUnitValue = multiplier * rate;
  }
};

}  // namespace

std::string MoneyText(double amount) { return std::string(kRiskCurrencySymbol) + " " + Money(amount); }

std::string RiskAmountText(std::string_view key, double limit, double value, std::string_view currency) {
  // The sign is dropped because the key already tells the direction: a result of -500 is shown as
  // 500 beside its limit.
  return Format(RiskText(key), currency, Money(limit), currency, Money(std::fabs(value)));
}

std::string RiskCountText(std::string_view key, int32_t limit, double count) {
  return Format(RiskText(key), std::to_string(limit), Format("%.0n", count));
}

bool TRoteamentoBasicPosition::CanSendOrderControlRisk(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                                       std::string& strMessage, TPositionType ptPositionType,
                                                       double dPrice, int64_t nQtd) const {
  // A wallet other than 0 passes here without a look at the limits, and strMessage stays as it
  // was.
  return GetAccDesc().nWalletID != 0 ||
         CanSendOrderControlRisk(AssetID, Side, strMessage, m_crLocalRiskCfg, ptPositionType, dPrice, nQtd);
}

bool TRoteamentoBasicPosition::CanSendOrderControlRisk(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                                                       std::string& strMessage, const TControlRisk& Settings,
                                                       TPositionType ptPositionType, double dPrice,
                                                       int64_t nQtd) const {
  // An order that passes leaves its look behind unlogged. Without this reset, a later refusal by
  // CheckOrderLimits, which sets no look, would log the old one.
  m_Look.reset();
  const TRefusal refusal = CheckControlRisk(AssetID, Side, Settings, ptPositionType, dPrice, nQtd);
  if (!refusal) return true;
  strMessage = refusal->strMessage;
  LogControlRisk();
  return false;
}

void TRoteamentoBasicPosition::LogControlRisk() const {
  // Taken out as it is read, so one look is logged once. After a refusal by CheckOrderLimits there
  // is none, and nothing is written.
  const std::optional<TRiskLook> look = std::exchange(m_Look, std::nullopt);
  if (!look) return;
  const TRoteamentoBasicAsset* const held = GetBasicAsset(look->AssetID, 0);
  const TKrellOrderSide side =
      held ? held->GetSideOpenPosition(TPositionType::ptUndefined) : TKrellOrderSide::Unknown;
  const TControlRisk& limits = m_crLocalRiskCfg;
  // A total of 0 without "(FromGetDaily)" means that the result was not asked for. SameSide holds
  // whether the order was taken as one that adds to the position.
  std::string text =
      RecordText("TRoteamentoBasicPosition.CanSendOrderControlRisk: Asset=", look->AssetID.strTicker,
                 " Total=", look->dTotal.value_or(0), look->dTotal ? "(FromGetDaily)" : "",
                 " MaxTotal=", m_dMaxTotal, " SameSide=", look->bSameSide,
                 " PositionSide=", side == TKrellOrderSide::Unknown ? "nil" : KrellOrderSideToString(side));
  // Those that were looked at: one that was met ends it.
  const auto isMeant = [&](bool isOn, TBlockedBy by) { return isOn && by <= look->nLastLimit; };
  // Comparing with nLastLimit works as long as the TBlockedBy values rise in the order in which
  // FindLimitMet tests them.
  if (isMeant(limits.bBlockLossPosition, kBlockedByLoss))
    text += RecordText(" LossPosition=", limits.dLossPosition);
  if (isMeant(limits.bBlockGainPosition, kBlockedByGain))
    text += RecordText(" GainPosition=", limits.dGainPosition);
  if (isMeant(limits.bBlockDrawDown, kBlockedByDrawDown)) text += RecordText(" DrawDown=", limits.dDrawDown);
  if (isMeant(limits.bBlockConsecutiveLosses, kBlockedByConsecutiveLosses))
    text += RecordText(" ConsecutiveLoss=", ConsecutiveLoss());
  if (isMeant(limits.bBlockOperationLimit, kBlockedByOperationLimit))
    text += RecordText(" LimiteOperacoes=", TotalNumberTrades());
  LogRoteamento(text + RecordText(" Result=", !look->bRefused));
}

TRoteamentoBasicPosition::TRefusal TRoteamentoBasicPosition::CheckControlRisk(
    const TAssetIdentifier& AssetID, TKrellOrderSide Side, const TControlRisk& Settings,
    TPositionType ptPositionType, double dPrice, int64_t nQtd) const {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  // Replay orders pass before either group of limits is read.
  if (exchanges && exchanges->IsReplay(AssetID.nBolsa)) return std::nullopt;
  // This setting switches the order limits alone; those on the results of the day are tested
  // without regard to it.
  if (g_RoutingSettings.UseRiskLocalValidation) {
    if (TRefusal refusal = CheckOrderLimits(AssetID, Side, Settings, ptPositionType, dPrice, nQtd))
      return refusal;
  }
  const IRoutingEvents* const events = g_RoutingEvents;
  // The server watches the results itself where it has limits.
  if (!events || ServerRiskConfig()) return std::nullopt;
  // A block of an earlier run holds from the start.
  if (!events->ClockSynchronizedWithServer() && !IsBlockedCountdown()) return std::nullopt;
  return CheckResultLimits(AssetID, Side, Settings, ptPositionType, nQtd);
}

// What this one order does

TRoteamentoBasicPosition::TRefusal TRoteamentoBasicPosition::CheckOrderLimits(
    const TAssetIdentifier& AssetID, TKrellOrderSide Side, const TControlRisk& Settings,
    TPositionType ptPositionType, double dPrice, int64_t nQtd) const {
  if (!Settings.bBlockMarketBelow && !Settings.bEnableBatchQty && !Settings.bEnableBatchPos)
    return std::nullopt;
  // Without a ticker there is neither a price nor a position to look up. The limits of the day
  // still apply to such an order.
  if (AssetID.strTicker.empty()) return std::nullopt;
  const TTradedAsset* const asset = FindTradedAsset(AssetID);
  const TRoteamentoBasicAsset* const held = GetBasicAsset(AssetID, 0);

  if (Settings.bBlockMarketBelow && asset && held && held->HasOpenPosition(ptPositionType) &&
      held->GetSideOpenPosition(ptPositionType) == Side) {
    // The close is compared, not the price of the order. With an average of 10, buying more is
    // refused at a close of 9, and selling more at a close of 11.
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

  // Signed: above 0 there is something that a sale reduces, below 0 something that a purchase
  // reduces.
  const int64_t open = held ? held->GetQtdReducible(TPositionType::ptUndefined, IsBuying(Side)) : 0;
  IRoutingEvents* const events = g_RoutingEvents;
  // Open orders of this side count as if they were executed.
  const int64_t ordered = events ? events->GetAssetOrderNumber(AssetID, GetAccDesc(), Side) : 0;
  // Saturating, because a sum that wrapped to a negative number would pass as one that merely
  // reduces.
  const int64_t all = AddSaturating(nQtd, ordered);
  // Example: with -5 open, buying 5 only reduces, but buying 6 goes through zero and has to meet
  // the limits.
  const auto onlyReduces = [&](int64_t quantity) {
    return (IsBuying(Side) ? open < 0 : open > 0) && quantity <= std::abs(open);
  };
  const bool isOrderMeant = Settings.bEnableBatchQty && nQtd > 0 && !onlyReduces(nQtd);
  // Takes the open orders along, unlike the test above. With 5 open, 4 already on sale and 3 more
  // to sell, the order alone reduces, but the 7 together do not, so the position limit is tested.
  const bool isPositionMeant = Settings.bEnableBatchPos && !onlyReduces(all);
  if (!isOrderMeant && !isPositionMeant) return std::nullopt;

  // Measured after the tests above, so that an order that merely reduces can leave even when its
  // price or currency rate is unknown.
  const TOrderMeasure order(AssetID, asset, dPrice, Settings.strRiskCurrency);
  // What cannot be measured is refused rather than let through. The -1 stands where a limit would
  // be, as none was met.
  if (!order.strMissing.empty())
    return TRiskBlock{kBlockedByDefault, -1,
                      Format(RiskText("ErrorBlockedByUnknownPrice"), order.strMissing)};
  const auto valueOf = [&](int64_t quantity, double price) {
    // Example: 2 with an increment of 1, a price of 3 and a unit value of 50 come to 300. The sign
    // is dropped so that negative factors cannot slip below a limit.
    return std::fabs(static_cast<double>(quantity) * order.dIncrement * price * order.dUnitValue);
  };
  const auto refuse = [&](TBlockedBy by, std::string_view key, double value, double limit) {
    const std::string about = asset && asset->IsInternational() ? "\xE2\x89\x88 " : "";  // it was converted
    return TRiskBlock{by, limit, Format(RiskText(key), about + MoneyText(value), MoneyText(limit))};
  };
  // Reaching the limit is enough: with dBatchQty at 300, an order worth exactly 300 is refused.
  if (const double value = valueOf(nQtd, order.dPrice); isOrderMeant && value >= Settings.dBatchQty)
    return refuse(kBlockedByQty, "ErrorBlockedByQty", value, Settings.dBatchQty);
  if (isPositionMeant) {
    const double market = asset ? KnownPrice(asset->Quote()) : 0;
    // The position is valued at the known market price, and at that of the order only where there
    // is none. The sum saturates here as well.
    const double value = valueOf(AddSaturating(all, std::abs(open)), market > 0 ? market : order.dPrice);
    if (value >= Settings.dBatchPos)
      return refuse(kBlockedByPos, "ErrorBlockedByPos", value, Settings.dBatchPos);
  }
  return std::nullopt;
}

// What the day has brought

namespace {

// With these limits, and for that of the time with the present one. Empty for others than those of a day.
std::string DayLimitText(int32_t nBlockedBy, const TControlRisk& limits, double value,
                         std::string_view currency) {
  // The empty text for other kinds matters: BlockText takes it as the sign to fall back on the
  // stored message.
  switch (nBlockedBy) {
    case kBlockedByLoss:
      return RiskAmountText("ErrorBlockedByLoss", limits.dLossPosition, value, currency);
    case kBlockedByGain:
      return RiskAmountText("ErrorBlockedByGain", limits.dGainPosition, value, currency);
    case kBlockedByDrawDown:
      return RiskAmountText("ErrorBlockedByDrawDown", limits.dDrawDown, value, currency);
    case kBlockedByConsecutiveLosses:
      return RiskCountText("ErrorBlockedByConsecutiveLosses", limits.nConsecutiveLosses, value);
    case kBlockedByOperationLimit:
      return RiskCountText("ErrorBlockedByOperationLimit", limits.nOperationLimit, value);
    case kBlockedByTime:
      // Uses the present clock and not the value handed in, so the text of a standing block shows
      // the time at which it is read.
      return Format(RiskText("ErrorBlockedByTime"), TimeText(limits.dtTimeLimit), TimeText(RiskClock()));
    default:
      return {};
  }
}

}  // namespace

// An order that reduces a position always passes; where it is in doubt whether there is one, no more than may
// be held.
TRoteamentoBasicPosition::TRefusal TRoteamentoBasicPosition::CheckResultLimits(
    const TAssetIdentifier& AssetID, TKrellOrderSide Side, const TControlRisk& Settings,
    TPositionType ptPositionType, int64_t nQtd) const {
  // A standing block counts even if every limit has been switched off since, so it is asked before
  // the early return.
  const bool isBlocked = IsBlockedCountdown();
  if (!isBlocked && !NeedsResult(Settings) && !Settings.bBlockConsecutiveLosses &&
      !Settings.bBlockOperationLimit && !Settings.bBlockTimeLimit) {
    return std::nullopt;
  }
  const bool hasAsset = !AssetID.strTicker.empty();
  const TRoteamentoBasicAsset* const held = hasAsset ? GetBasicAsset(AssetID, 0) : nullptr;
  const int64_t open = held ? held->GetQtdReducible(ptPositionType, IsBuying(Side)) : 0;
  // Without a held asset open is 0, so the first half is true and held is not touched in the
  // second. Where nothing is surely held but 5 may be, selling 5 passes and selling 6 counts as
  // more.
  const bool isMore = !(IsBuying(Side) ? open < 0 : open > 0) ||
                      (held->GetQtdHeld(ptPositionType) == 0 && nQtd > std::abs(open));

  std::optional<double> total;
  TRefusal refusal;
  // A block that already stands decides alone; the limits are not worked out again.
  if (isMore && isBlocked) {
    refusal = {m_Block.nIndexBlockedBy, m_Block.dBlockedValue, BlockText()};
  } else if (isMore) {
    // Asked for only where a limit needs it. Left empty, it makes the three money limits in
    // FindLimitMet see 0 and stay silent.
    if (NeedsResult(Settings)) total = GetDailyRiskResult(ptPositionType);
    refusal = FindLimitMet(Settings, total);
    if (refusal && total && g_bLogRotOptional) GetDailyRiskResult(ptPositionType, true);  // how it came about
  }
  if (hasAsset) {
    // Tells the log how far the tests went: to the end without a refusal, to the limit that was
    // met, or to kBlockedByDefault when a block had decided before them.
    const int32_t last = !refusal ? kBlockedByTime : isBlocked ? kBlockedByDefault : refusal->nIndexBlockedBy;
    m_Look = {AssetID, total, isMore, refusal.has_value(), last};
  }
  return refusal;
}

TRoteamentoBasicPosition::TRefusal TRoteamentoBasicPosition::FindLimitMet(const TControlRisk& Settings,
                                                                          std::optional<double> Total) const {
  const auto met = [&](TBlockedBy by, double value) {
    return TRiskBlock{by, value, DayLimitText(by, Settings, value, kRiskCurrencySymbol)};
  };
  // The drawdown is the distance from the best total: with m_dMaxTotal at 300 and a result of 100
  // it is 200.
  const double result = Total.value_or(0), drawDown = Total ? m_dMaxTotal - result : 0;
  // The sign is tested as well, so that a result of 0 does not meet a limit of 0. With a limit of
  // 100, a result of -100 is refused and -99 is not.
  if (Settings.bBlockLossPosition && result < 0 && -result >= Settings.dLossPosition)
    return met(kBlockedByLoss, result);
  if (Settings.bBlockGainPosition && result > 0 && result >= Settings.dGainPosition)
    return met(kBlockedByGain, result);
  if (Settings.bBlockDrawDown && drawDown > 0 && drawDown >= Settings.dDrawDown)
    return met(kBlockedByDrawDown, drawDown);
  // Counts refuse as soon as they reach their limit: after 3 losses in a row with a limit of 3, no
  // order that adds to a position passes.
  if (Settings.bBlockConsecutiveLosses) {
    if (const int32_t losses = ConsecutiveLoss(); losses >= Settings.nConsecutiveLosses)
      return met(kBlockedByConsecutiveLosses, losses);
  }
  if (Settings.bBlockOperationLimit) {
    if (const int32_t trades = TotalNumberTrades(); trades >= Settings.nOperationLimit)
      return met(kBlockedByOperationLimit, trades);
  }
  // The limit is met from its own moment on: with 17:00 set, an order at exactly 17:00 is refused.
  if (Settings.bBlockTimeLimit && CompareTimeOfDayMs(Settings.dtTimeLimit, RiskClock()) <= 0)
    return met(kBlockedByTime, Settings.dtTimeLimit);
  return std::nullopt;
}

// Others than the limits of a day, and blocks of the server, have only the text that they came with.
std::string TRoteamentoBasicPosition::BlockText() const {
  const std::string& currency = m_crLocalRiskCfg.strRiskCurrency;
  std::string text =
      DayLimitText(m_Block.nIndexBlockedBy, m_crLocalRiskCfg, m_Block.dBlockedValue,
                   currency.empty() ? CurrencyIdToSymbol(g_RoutingSettings.nCurrency) : currency);
  // Three steps: the text of a day's limit, then the message that came with the block, then a
  // general one, so that a refusal is not left without a reason.
  if (text.empty()) text = m_Block.strMessage;
  return text.empty() ? RiskText("ErrorBlockedByDefaultMsg") : text;
}

}  // namespace kestro
