/*
 * Turns orders, executions, events, answers and strategy records into texts of name=value pairs,
 * and tests an order report for implausible values. Each ToFmtBlock matches its format string to
 * the arguments by position, so a new field must go into the same place in both. Times pass
 * through TimestampText; some codes are printed by name through their ToString functions and
 * others as numbers. The methods only read their record, so they can be called in any order.
 */
#include "records/KrellOrderRecords.h"

#include "logging/FmtBlock.h"
#include "records/RecordText.h"

namespace kestro {

// Describes a single execution; the text of an order gives no more than the number of its
// executions.
TFmtBlock KrellTradeRec::ToFmtBlock() const {
  return TFmtBlock("Date=%s Price=%f Qtd=%d TradeType=%d ExecID=%s", TimestampText(dtDate), dPrice, nQtd,
                   TradeType, strExecID);
}

// One value out of range is enough. The limits themselves still pass: message id -10 is accepted
// and -11 is not, hedge ids -1 to 20 are accepted and 21 is not.
bool KrellOrderRec::IsCorrupt() const {
  constexpr Currency kLargestBrokerage{100'000'000};
  // Brokerage is limited in both directions, as a large negative fee is just as implausible as a
  // large positive one.
  return curBrokerage > kLargestBrokerage || curBrokerage.raw < -kLargestBrokerage.raw ||
         IdValue(nMessageID) < -10 || nHedgeID < -1 || nHedgeID > 20;
}

// Goes through ToFmtBlock, so a field added there shows up here too.
std::string KrellOrderRec::ToString() const { return ToFmtBlock().ToString(); }

// Leaves out some fields, among them Side, strMessage, the validity, nLeavesQtd and TipoStop, so
// their absence from the text says nothing about their values.
TFmtBlock KrellOrderRec::ToFmtBlock() const {
  // Adjacent literals join without a gap, hence the space at the end of each piece but the last.
  return TFmtBlock(
      "BrokerID=%d AccountID=%s SubAccountID=%s WalletID=%d AssetID=%s TradeCount=%d ClOrdID=%s OrderID=%s "
      "SecondaryOrderID=%s Status=%s Origin=%s MessageID=%d KestroID=%d Price=%f AvgPrice=%f Qtd=%d "
      "AcumQtd=%d Brokerage=%m CreationDate=%s LastUpdate=%s CloseDate=%s ScheduledDate=%s TipoOrdem=%s "
      "HedgeID=%d EventID=%d CallID=%d CrossID=%s TaskID=%d ExecType=%d TradeStrategy=%d StrategyID=%d "
      "StopPrice=%f StopLossPrice=%f LossPrice=%f StopGainPrice=%f GainPrice=%f BrokerRejectReason=%d",
      nBrokerID, strAccountID, strSubAccountID, nWalletID, AssetID.ToString(), lstTrade.size(), strClOrdID,
      strOrderID, strSecondaryOrderID, KrellOrderStatusToString(Status), OrderSourceTypeToString(ostOrigin),
      nMessageID, nKestroID, dPrice, sAvgPrice, nQtd, nCumQtd, curBrokerage, TimestampText(dtCreationDate),
      TimestampText(dtLastUpdate), TimestampText(dtCloseDate), TimestampText(dtSchedule),
      KrellOrderTypeToString(TipoOrdem), nHedgeID, nEventID, nCallID, strCrossID, nTaskID, ExecType,
      TradeStrategy, nStrategyID, sStopPrice, sStopLossPrice, sLossPrice, sStopGainPrice, sGainPrice,
      brrRejectReason);
}

// Status, order type, side and origin appear by name; ExecType, TimeInForce and TipoStop as
// numbers. strText and strSenderName are not printed.
TFmtBlock KrellOrderEventRec::ToFmtBlock() const {
  return TFmtBlock(
      "Login=%s Date=%s MessageID=%d ClOrdID=%s ExecID=%s ExecRefID=%s ExecType=%d OrdStatus=%s "
      "RejectReason=%d AvgPrice=%f AcumQtd=%d LastPrice=%f LastQtd=%d OrderQtd=%d OrderMaxFloor=%d "
      "OrderType=%s Price=%f Side=%s TimeInForce=%d LeavesQtd=%d TipoStop=%d ExpireDate=%sStopPrice=%f "
      "StopLossPrice=%f LossPrice=%f StopGainPrice=%f GainPrice=%f StopTriggeredSide=%d ostOrigin=%s",
      strLogin, TimestampText(dtDate), nMessageID, strClOrdID, strExecID, strExecRefID, ExecType,
      KrellOrderStatusToString(OrdStatus), RejectReason, sAvgPrice, nCumQtd, sLastPrice, nLastQtd, nOrderQtd,
      nOrderMaxFloor, KrellOrderTypeToString(OrdType), dPrice, KrellOrderSideToString(Side), TimeInForce,
      nLeavesQtd, TipoStop, TimestampText(dtExpireDate), sStopPrice, sStopLossPrice, sLossPrice,
      sStopGainPrice, sGainPrice, StopTriggeredSide, OrderSourceTypeToString(ostOrigin));
}

// Message stands last, so a free text with spaces or equals signs in it cannot be taken for a
// later field.
TFmtBlock KrellMessageResultRec::ToFmtBlock() const {
  return TFmtBlock("BrokerID=%d MessageID=%d ResultCode=%s ClOrdID=%s KestroID=%d Message=%s", nBrokerID,
                   nMessageID, OrderEventStatusToString(ResultCode), strClOrdID, nKestroID, strMessage);
}

// Prints each field but bPriority.
TFmtBlock KrellOrderHistoryRec::ToFmtBlock() const {
  return TFmtBlock(
      "BrokerID=%d AccountID=%s SubAccountID=%s MessageID=%d DateStart=%s DateEnd=%s Replay=%d History=%d",
      nBrokerID, strAccountID, strSubAccountID, nMessageID, TimestampText(dtStart), TimestampText(dtEnd),
      bReplay, bHistory);
}

// nKestroID is not printed; the strategy, message and server order ids identify the result. The
// free text again comes last.
TFmtBlock StrategyResultRec::ToFmtBlock() const {
  return TFmtBlock(
      "BrokerID=%d AccountID=%s SubAccountID=%s ClOrdID=%s StrategyID=%d MessageID=%d Status=%s Message=%s",
      nBrokerID, strAccountID, strSubAccountID, strClOrdID, nStrategyID, nMessageID,
      StrategyRequestStatusToString(srStatus), strMsg);
}

// Labels the local id nKestroID, where the order and answer texts say KestroID, which matters when
// searching for it. oetExecType is left out.
TFmtBlock StrategyOrderRec::ToFmtBlock() const {
  return TFmtBlock(
      "BrokerID=%d AccountID=%s SubAccountID=%s ClOrdID=%s StrategyID=%d nKestroID=%d MessageID=%d "
      "OCOOrderType=%s RuleIndex=%d RuleCompIndex=%d",
      nBrokerID, strAccountID, strSubAccountID, strClOrdID, nStrategyID, nKestroID, nMessageID,
      OCOOrderTypeToString(ooType), nRuleIndex, nRuleCompIndex);
}

}  // namespace kestro
