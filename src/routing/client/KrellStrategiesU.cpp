// Special-order strategies: what the server says of those that it runs.
#include <algorithm>
#include <iterator>

#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "marketdata/LumeranManagerU.h"
#include "records/RecordText.h"
#include "routing/client/KrellProtocolDecoderU.h"
#include "routing/client/KrellRequestsU.h"

namespace kestro {
namespace {

using krell::Ansi;

constexpr int32_t kLeastRule = 35;

// Reads what TRule writes. A rule without a stop part ends after bUseStopRule, and its StopRule
// keeps its initial values.
StrategyOrderRule DecodeRule(TKrellFields& fields) {
  StrategyOrderRule rule;
  fields.Read(rule.dQtdRatio, rule.OrderType, rule.dPriceDelta, rule.dStopDelta, rule.dStopOffset,
              rule.PriceAdjust, rule.bUseStopRule);
  if (!rule.bUseStopRule) return rule;
  StopOrderRule& stop = rule.StopRule;
  fields.Read(stop.bEnabledBreak, stop.bEnabledTrail, stop.dBreakTrigger, stop.dBreakOffset,
              stop.dTrailTrigger, stop.dTrailOffset, stop.dTrailFreq, stop.PriceAdjust);
  return rule;
}

// Reads what TStrategy writes, profit rules before loss rules. After a failed read the result may
// be incomplete, down to a last rule that is only partly filled, so callers must ask
// fields.Failed() before they use it.
StrategyDefinitionRec DecodeStrategyDefinition(TKrellFields& fields) {
  StrategyDefinitionRec strategy;
  fields.Read(strategy.nStrategyID, strategy.strName, strategy.bEnabledGain, strategy.bEnabledLoss,
              strategy.bEnableHour, strategy.dtHourClose, strategy.bIntraday);
  for (auto* const rules : {&strategy.lstProfitRules, &strategy.lstLossRules}) {
    // The test of Failed() ends the loop at the first rule that cannot be read, however many the
    // count still promises.
    for (int32_t left = fields.ReadCount(kLeastRule); left > 0 && !fields.Failed(); --left) {
      rules->push_back(DecodeRule(fields));
    }
  }
  // Only a definition that was read in full is checked; otherwise a damaged frame could also be
  // logged as a wrong date.
  if (!fields.Failed()) CheckDateTimeStrategyError(strategy);
  return strategy;
}

}  // namespace

// A frame that falls short is dropped before anything happens, so its message ID is not reported
// as received either. The ID is reported before the hand-over, which moves the record away.
void TKrellProtocolDecoder::ProcessStrategyResult(TBroker& broker, TKrellFields& fields) {
  StrategyResultRec result{.nBrokerID = broker.nBrokerID, .nKestroID = TLocalOrderID::None};
  if (!fields.Read(result.strAccountID, result.strSubAccountID, result.strClOrdID, result.nStrategyID,
                   result.nMessageID, result.srStatus, result.strMsg)) {
    return;
  }
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessStrategyResult: ") + result.ToFmtBlock(),
                kDecoderTag);
  m_Session.PendingMsgIDReceived(result.nMessageID, broker.nBrokerID);
  HandOver(&IRoteamentoManager::SafeAddFullStrategy, std::move(result));
}

void TKrellProtocolDecoder::ProcessStrategyOrder(TBroker& broker, TKrellFields& fields) {
  // The frame has no message ID, so the record says None.
  StrategyOrderRec order{.nBrokerID = broker.nBrokerID, .nMessageID = TMessageID::None};
  if (!fields.Read(Ansi{order.strAccountID}, Ansi{order.strSubAccountID}, Ansi{order.strClOrdID},
                   order.nStrategyID, order.nKestroID, order.ooType, order.oetExecType, order.nRuleIndex,
                   order.nRuleCompIndex)) {
    return;
  }
  LogStructured(TFmtBlock("TKrellProtocolDecoder.ProcessStrategyOrder: ") + order.ToFmtBlock(), kDecoderTag);
  HandOver(&IRoteamentoManager::SafeAddStrategyOrder, std::move(order));
}

void TKrellProtocolDecoder::ProcessStrategyChange(TBroker& broker, TKrellFields& fields) {
  StrategyReturnRec change{.nBrokerID = broker.nBrokerID};
  fields.Read(change.strAccountID, change.strSubAccountID, change.strClOrdID);
  change.Strategy = DecodeStrategyDefinition(fields);
  // One test covers both the fields read here and those of the definition. Past it, Strategy is
  // known to be set, which the log below relies on.
  if (fields.Failed()) return;
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TKrellProtocolDecoder.ProcessStrategyChange : BrokerID=", change.nBrokerID,
                              " Conta=", change.strAccountID, " ClOrdID=", change.strClOrdID,
                              " OCODefinition=", change.Strategy->strName, " nKestroID=", change.nKestroID,
                              " TimeStamp=", HighResNowNs(), " bIntraday=", change.Strategy->bIntraday));
  }
  HandOver(&IRoteamentoManager::SafeAddOCOStrategyModification, std::move(change));
}

void TKrellProtocolDecoder::ProcessStrategyPosition(TBroker& broker, TKrellFields& fields) {
  StrategyPositionRec position{.nBrokerID = broker.nBrokerID};
  fields.Read(position.strAccountID, position.strSubAccountID, position.AssetID.strTicker,
              position.AssetID.nBolsa, position.nMessageID, position.stStrategy);
  position.Strategy = DecodeStrategyDefinition(fields);
  if (fields.Failed()) return;
  // The asset arrives in the server's terms and is converted before the record is logged or
  // reported.
  position.AssetID = FromServerAsset(position.AssetID);
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TKrellProtocolDecoder.ProcessStrategyPosition : BrokerID=", position.nBrokerID,
                              " Conta=", position.strAccountID, " OCODefinition=", position.Strategy->strName,
                              " MessageID=", position.nMessageID, " TimeStamp=", HighResNowNs(),
                              " bIntraday=", position.Strategy->bIntraday));
  }
  Report<WM_OCO_STRATEGY_POSITION_RETURN>(broker.nBrokerID, std::move(position));
}

// The list may come in several parts, in an older and in the current form.
void TKrellProtocolDecoder::ActiveStrategies(TBroker& broker, TKrellFields& fields, bool isCurrentForm) {
  constexpr int32_t kLeastItem = 31;
  constexpr uint8_t kComplete = 1, kCompleteAnswer = 4;
  const auto strAccount = fields.Take<std::string>();
  const auto messageID = fields.Take<TMessageID>();
  AccountDecodingRec* const account = FindAccountDecoding(broker, strAccount);
  if (fields.Failed() || !account) return;
  m_Session.PendingMsgIDReceived(messageID, broker.nBrokerID);  // a damaged answer is one, too
  // Items wait here until the whole part has been read, so a damaged part adds nothing to the
  // account's list.
  std::vector<ActiveStrategyRec> items;
  for (int32_t left = fields.ReadCount(kLeastItem); left > 0 && !fields.Failed(); --left) {
    // Taken before the length is read, because the length counts its own four bytes as well.
    const int32_t start = fields.Position();
    const int32_t length = isCurrentForm ? fields.Take<int32_t>() : 0;
    // The older form has no wallet and is marked with -1; in the current form 0 stands for an item
    // that ends before its wallet.
    ActiveStrategyRec item{.nWalletID = isCurrentForm ? 0 : -1};
    fields.Read(item.strSubAccountID, item.strClOrdID);
    item.StrategyRec = DecodeStrategyDefinition(fields);
    item.nStrategyID = item.StrategyRec->nStrategyID;
    if (isCurrentForm) {
      if (fields.Position() - start < length) fields.Read(item.nWalletID);
      // With a start of 100 and a length of 60, an item whose known fields end at 156 is followed
      // by the next one at 160. The position only ever moves forward here.
      if (length > fields.Position() - start) fields.ResetPos(start + length);  // what newer servers add
    }
    items.push_back(std::move(item));
  }
  const auto result = fields.Take<uint8_t>();
  if (fields.Failed()) return;

  auto& list = account->ActiveStrategies;
  // Made by the first part and kept for later ones, whose items are appended while broker, account
  // and message ID are set again.
  if (!list) list.emplace();
  list->nBrokerID = broker.nBrokerID;
  list->strAccountID = strAccount;
  list->nMessageID = messageID;
  std::ranges::move(items, std::back_inserter(list->lstActiveStrategies));
  // Any other result leaves the list with the account, waiting for the next part.
  if (result != kComplete && result != kCompleteAnswer) return;
  if (IRoteamentoManager* const routing = g_Roteamento)
    routing->SafeAddActiveStrategies(std::move(*list), result);
  // Moving from an optional's value does not empty the optional. Without this, the next answer
  // would be added to the remains of this one; it also drops the list when there is no manager.
  list.reset();
}

}  // namespace kestro
