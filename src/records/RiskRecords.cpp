/*
 * Keeps the user's risk limits within sensible bounds, compares them, and writes risk records as
 * log text. Validate changes the record in place, while the comparison and the texts only read it.
 * Most texts are joined from labels and values by RecordText; the broker's account record fills a
 * format block instead. In each text the fields are picked by hand, so a new field shows up only
 * once it is added there.
 */
#include "records/RiskRecords.h"

#include <tuple>

#include "core/KestroDateUtils.h"
#include "logging/FmtBlock.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"

namespace kestro {

std::string TypeEditRiskToString(TTypeEditRisk type) {
  // Drops the three letters of the prefix, so terCanEdit reads "CanEdit".
  return CodeToName(type, kLastCodeName).substr(std::string_view("ter").size());
}

void TControlRisk::Validate() {
  // Written so that a NaN is raised too.
  const auto raise = [](auto& limit, auto least) {
    // Any comparison with NaN is false, so the negated test holds and NaN is replaced; `limit <
    // least` would let it through. With a least of 0.01, both 0 and NaN become 0.01, and 100
    // stays. There is no upper bound.
    if (!(limit >= least)) limit = least;
  };
  for (double* limit : {&dGainPosition, &dLossPosition, &dDrawDown, &dBatchQty, &dBatchPos})
    raise(*limit, 0.01);
  raise(nConsecutiveLosses, 1);
  raise(nOperationLimit, 1);
  // Times are fractions of a day: the limit can't be earlier than 1/24, one in the morning, and
  // the delay below can't be shorter than one minute.
  raise(dtTimeLimit, 1.0 / 24);
  raise(dtTimeDelayed, 1.0 / (24 * 60));
}

bool TControlRisk::operator==(const TControlRisk& other) const {
  const auto settings = [](const TControlRisk& r) {
    // The tuple holds references, so nothing is copied. A new setting must be added to it, or two
    // records that differ only there would count as equal. A NaN in one of the amounts makes a
    // record unequal even to itself.
    return std::tie(r.bBlockMarketBelow, r.bBlockLossPosition, r.bBlockGainPosition, r.dGainPosition,
                    r.dLossPosition, r.bBlockDrawDown, r.dDrawDown, r.bBlockConsecutiveLosses,
                    r.nConsecutiveLosses, r.bBlockOperationLimit, r.nOperationLimit, r.bBlockTimeLimit,
                    r.bEnableBatchQty, r.dBatchQty, r.bEnableBatchPos, r.dBatchPos, r.TypeEdit,
                    r.strRiskCurrency, r.bNotifyProximity, r.bShowPositions);
  };
  // The times stay out of the tuple because fractions such as 1/24 have no exact binary form, and
  // == on them could tell apart times that are meant to be the same.
  return settings(*this) == settings(other) && SameTimeOfDayMs(dtTimeLimit, other.dtTimeLimit) &&
         SameTimeOfDayMs(dtTimeDelayed, other.dtTimeDelayed);
}

std::string TControlRisk::ToString() const {
  // The time limit and the delay are written as times of day, but the control time is a moment
  // with a date and is written with both.
  return RecordText(" BlockMarketBelow=", bBlockMarketBelow, " BlockLossPosition=", bBlockLossPosition,
                    " BlockGainPosition=", bBlockGainPosition, " GainPosition=", dGainPosition,
                    " LossPosition=", dLossPosition, " BlockDrawDown=", bBlockDrawDown,
                    " DrawDown=", dDrawDown, " BlockConsecutiveLosses=", bBlockConsecutiveLosses,
                    " ConsecutiveLosses=", nConsecutiveLosses, " BlockOperationLimit=", bBlockOperationLimit,
                    " OperationLimit=", nOperationLimit, " BlockTimeLimit=", bBlockTimeLimit,
                    " TimeLimit=", TimeText(dtTimeLimit), " TypeEdit=", TypeEditRiskToString(TypeEdit),
                    " TimeDelayed=", TimeText(dtTimeDelayed), " ControlTime=", DateTimeToStr(dtControlTime),
                    " NotifyProximity=", bNotifyProximity, " ShowPositions=", bShowPositions,
                    " EnableBatchQty=", bEnableBatchQty, " BatchQty=", dBatchQty,
                    " BatchPosEnabled=", bEnableBatchPos, " BatchPos=", dBatchPos);
}

std::string TKestroRiskInner::ToString() const {
  return RecordText(
      " BrokerID=", nBrokerID, " MessageID=", nMessageID, " AccountID=", strAccount,
      " SubAccountID=", strSubAccount, " WalletID=", nWalletID,
      " Currency=", KestroRiskCurrencyToString(pcCurrency), "\r\n MarketPriceBaseline=", bMarketPriceBaseline,
      "\r\n EnableMaxLoss=", bEnableMaxLoss, " MaxLoss=", dMaxLoss, "\r\n EnableMaxGain=", bEnableMaxGain,
      " MaxGain=", dMaxGain, "\r\n EnableMaxDrawDown=", bEnableMaxDrawDown, " MaxDrawDown=", dMaxDrawDown,
      "\r\n EnableMaxConsecutiveLosses=", bEnableMaxConsecutiveLosses,
      " MaxConsecutiveLosses=", nMaxConsecutiveLosses,
      "\r\n EnableMaxClosedOperations=", bEnableMaxClosedOperations,
      " MaxClosedOperations=", nMaxClosedOperations, "\r\n EnableRejectOrders=", bEnableRejectOrders,
      " RejectOrders=", DateTimeToStr(dtRejectOrders), "\r\n EnableBatchQty=", bEnableBatchQty,
      " BatchQty=", dBatchQty, "\r\n EnableBatchPos=", bEnableBatchPos, " BatchPos=", dBatchPos,
      "\r\n EnableRejectChanges=", bEnableRejectChanges, " RejectChanges=", DateTimeToStr(dtRejectChanges),
      " BlockDay=", bBlockDay, "\r\n NotifyNear=", bNotifyNear, "\r\n PlotRisk=", bPlotRisk,
      "\r\n RiskType=", KestroRiskTypeToString(RiskType));
}

std::string TKestroRiskInnerAction::ToString() const {
  return RecordText(" nBrokerID=", nBrokerID, " nMessageID=", nMessageID, " strAccount=", strAccount,
                    " strSubAccount=", strSubAccount, " nWalletID=", nWalletID,
                    " Action=", KestroRiskActionTypeToString(Action));
}

std::string TKestroRiskInnerSummaryItem::ToString() const {
  return RecordText(" AccountID=", strAccount, " SubAccountID=", strSubAccount, " WalletID=", nWalletID,
                    " State=", KestroRiskStateToString(State),
                    " BlockReason=", KestroRiskBlockReasonToString(BlockReason),
                    " Until=", DateTimeToStr(dtUntil), " Message=\"", strMessage, "\"");
}

std::string TKestroRiskInnerSummary::ToString() const {
  // Gives just the number of items; each item has a ToString of its own for the details.
  return RecordText(" nBrokerID=", nBrokerID, " nMessageID=", nMessageID, " nCount=", lstItems.size());
}

TFmtBlock KrellRiskAccountRec::ToFmtBlock() const {
  // Placeholders and arguments are matched by position, so a field must be added or moved in both
  // lists alike. The password is left out on purpose, and so are the prefix records, which carry
  // one too.
  return TFmtBlock(
      "BrokerID=%d Conta=%s GroupID=%d Habilitado=%d HabilitadoNeg=%d BovOrder=%f BovLongMargin=%f "
      "BovShortMargin=%f BovOpOrder=%f BovOpLongMargin=%f BovOpShortMargin=%f BalanceRatio=%d "
      "PositionRatio=%d BMFMargin=%f Update=%d LastUpdate=%s Threshold=%f UpdateThreshold=%s BondsRatio=%d",
      nBrokerID, strAccount, nGroupID, bEnabled, bHabilitadoOperarNegativo, curBovCapitalPerOrder,
      curBovLongCapitalMargin, curBovShortCapitalMargin, curBovOptionsCapitalPerOrder,
      curBovOptionsLongCapitalMargin, curBovOptionsShortCapitalMargin, nBalanceLimitRatio,
      nPositionLimitRatio, curMarginBMF, tmUpdate, DateTimeMsToLogString(dtLastUpdate), dThreshold,
      DateTimeMsToLogString(dtLastUpdateThreshold), nBondsRatio);
}

}  // namespace kestro
