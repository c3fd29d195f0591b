/*
 * Keeps the records of gain, loss and closing-hour strategies in the list that each account owns;
 * nothing here talks to the server. A record starts either from an order that carries a definition
 * or from an open position, and both ways share the same step to copy the rules and lay out empty
 * legs. Later calls find the record through the account and fill in ids, switch off its closing
 * hour or erase it. Rules and legs are matched by index, so the two lists must keep the same
 * length and order.
 */
#include <cstdlib>

#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/IRoteamentoManager.h"
#include "routing/positions/RoteamentoAccountAssetU.h"
#include "routing/rules/TradedAssets.h"

// The strategies that the special-order server runs for the accounts of a broker, kept beside their orders so
// that each leg can be told apart.
namespace kestro {
namespace {

// Gain and loss as the definition has them, each rule with one order that the server has not placed yet. The
// closing hour only counts when it is still to come.
void TakeDefinition(OrderStrategyRecord& strategy, const StrategyDefinitionRec& definition,
                    bool isHourAhead) {
  // The order lists are rebuilt from scratch with assign, so using this on a strategy that already
  // has legs drops the ids stored in them. Two profit rules give two entries in arProfitOrders,
  // each holding one blank order.
  strategy.bEnabledGain = definition.bEnabledGain;
  strategy.bEnabledLoss = definition.bEnabledLoss;
  // Three conditions must hold together: the definition asks for it, an hour is set, and it is
  // still ahead. Otherwise the hour is stored as 0, so the flag and the time cannot disagree.
  strategy.bEnableHour = definition.bEnableHour && definition.dtHourClose > 0 && isHourAhead;
  strategy.dtHourClose = strategy.bEnableHour ? definition.dtHourClose : 0;
  const SpecialOrderArray leg{{.nMessageID = TMessageID::None,
                               .nKestroID = TLocalOrderID::None,
                               .Status = TKrellOrderStatus::Unknown,
                               .Side = TKrellOrderSide::Unknown,
                               .OrderType = TKrellOrderType{200}}};
  strategy.arProfitRules = definition.lstProfitRules;
  strategy.arProfitOrders.assign(definition.lstProfitRules.size(), leg);
  strategy.arLossRules = definition.lstLossRules;
  strategy.arLossOrders.assign(definition.lstLossRules.size(), leg);
}

}  // namespace

// Null stands both for an unknown account and for a strategy that the account does not find. A
// found record belongs to the account's list, so the pointer should not be kept across additions
// or removals there.
OrderStrategyRecord* TCorretora::GetStrategy(std::string_view strAccountID, std::string_view strSubAccountID,
                                             std::string_view strClOrdID, int64_t nStrategyID,
                                             TMessageID nMessageID) {
  TRoteamentoAccount* const account = GetAccountByID(strAccountID);
  return account ? account->GetStrategy(strSubAccountID, strClOrdID, nStrategyID, nMessageID) : nullptr;
}

void TCorretora::AddStrategy(std::string_view strAccountID, std::string_view strSubAccountID,
                             std::string_view strClOrdID, int64_t nStrategyID,
                             const TRoteamentoOrder& Order) {
  TRoteamentoAccount* const account = GetAccountByID(strAccountID);
  const StrategyDefinitionRec* const definition = Order.OCOStrategy();
  // An order without a strategy definition is an ordinary case, so this leaves without a log line.
  if (!account || !definition) return;
  OrderStrategyRecord* strategy =
      account->GetStrategy(strSubAccountID, strClOrdID, nStrategyID, TMessageID::None);
  // A strategy already in the list keeps its asset and StartOrder as first recorded; just its id
  // and definition are renewed below.
  if (!strategy) {
    strategy = &account->OCOStrategies().emplace_back();
    strategy->nBrokerID = m_nCorretoraID;
    strategy->strAccountID = strAccountID;
    strategy->strSubAccountID = strSubAccountID;
    strategy->AssetID = Order.AssetID();
    strategy->StartOrder = {.nMessageID = Order.MessageID(),
                            .nKestroID = Order.KestroID(),
                            .strClOrdID = Order.ClOrdID(),
                            .Status = Order.Status(),
                            .nQtd = Order.Qtd(),
                            .nQtdFilled = Order.TradedQtd(),
                            .Side = Order.Side(),
                            .dPrice = Order.Price(),
                            .dStopPrice = Order.StopPrice(),
                            .OrderType = Order.TipoOrdem(),
                            .TradeStrategy = Order.TradeStrategy()};
  }
  strategy->nStrategyID = nStrategyID;
  // The hour must be more than a minute away, date included. For a close at 17:00:00, a call at
  // 16:58:30 compares 16:59:30 and keeps it; at 16:59:00 the two are equal and the hour is
  // dropped.
  TakeDefinition(*strategy, *definition,
                 CompareDateTimeMs(AddSecondsTo(Now(), 60), definition->dtHourClose) < 0);
  LogRoteamento(RecordText("TCorretora.AddStrategy : BrokerID=", m_nCorretoraID, " Conta=", strAccountID,
                           " SubConta=", strSubAccountID, " AssetID=", Order.AssetID().ToString()));
}

// Builds a strategy for a position that is already open. It does not look for an existing record,
// so each successful call appends a new one. The account is looked up by strAccountID, but the
// record takes its account fields from StrategyResult.
void TCorretora::AddStrategyPosition(std::string_view strAccountID, int64_t nStrategyID,
                                     const StrategyPositionRec& StrategyResult) {
  TRoteamentoAccount* const account = GetAccountByID(strAccountID);
  TRoteamentoAccountAsset* const held =
      account ? account->GetPositionAsset(StrategyResult.AssetID, StrategyResult.nHedgeID) : nullptr;
  if (held && StrategyResult.Strategy) {
    constexpr TPositionType view = TPositionType::ptUndefined;
    // The sign is dropped because the side is stored on its own: a quantity of -5 becomes 5, with
    // the direction in StartOrder.Side.
    const int64_t quantity = std::abs(held->GetQtdOpenPosition(view));
    const double price = held->GetAvgPriceOpenPosition(view);
    OrderStrategyRecord& strategy = account->OCOStrategies().emplace_back();
    strategy.nStrategyID = nStrategyID;
    strategy.nBrokerID = StrategyResult.nBrokerID;
    strategy.strAccountID = StrategyResult.strAccountID;
    strategy.strSubAccountID = StrategyResult.strSubAccountID;
    strategy.AssetID = held->AssetID();
    // An asset that is not found does not stop the strategy; increment, multiplier, lot and
    // maturity then keep their defaults.
    if (const TTradedAsset* const asset = FindTradedAsset(held->AssetID())) {
      strategy.sMinPriceIncrement = asset->MinPriceIncrement();
      strategy.sContractMultiplier = asset->ContractMultiplier();
      strategy.nLote = asset->Lote();
      strategy.dtMaturity = asset->Info().dtMaturity;
    }
    // The position stands for the order that opened it.
    strategy.StartOrder = {.nMessageID = StrategyResult.nMessageID,
                           .nKestroID = TLocalOrderID::None,
                           .Status = TKrellOrderStatus::Filled,
                           .nQtd = quantity,
                           .nQtdFilled = quantity,
                           .Side = held->GetSideOpenPosition(view),
                           .dPrice = price,
                           .dFilledPrice = price,
                           .OrderType = TKrellOrderType::Market,
                           .dtCloseDate = Now(),
                           .TradeStrategy = StrategyResult.stStrategy};
    // Here just the time of day is compared, unlike AddStrategy, so the date part of dtHourClose
    // plays no role.
    TakeDefinition(strategy, *StrategyResult.Strategy,
                   CompareTimeOfDayMs(AddSecondsTo(Now(), 60), StrategyResult.Strategy->dtHourClose) < 0);
  }
  // Written even when no position or definition was found, so this line alone does not prove that
  // a strategy was added.
  LogRoteamento(
      RecordText("TCorretora.AddStrategyPosition : BrokerID=", StrategyResult.nBrokerID,
                 " Conta=", StrategyResult.strAccountID, " SubConta=", StrategyResult.strSubAccountID,
                 " MessageID=", StrategyResult.nMessageID, " AssetID=", StrategyResult.AssetID.ToString()));
}

void TCorretora::RemoveStrategy(std::string_view strAccountID, std::string_view strSubAccountID,
                                std::string_view strClOrdID, int64_t nStrategyID, TMessageID nMessageID) {
  const std::string text =
      RecordText(" Conta=", strAccountID, " SubConta=", strSubAccountID, " StrategyID=", nStrategyID);
  TRoteamentoAccount* const account = GetAccountByID(strAccountID);
  // Can run before the account is tested, since GetStrategy copes with an unknown account and
  // gives null.
  const OrderStrategyRecord* const strategy =
      GetStrategy(strAccountID, strSubAccountID, strClOrdID, nStrategyID, nMessageID);
  if (!account) {
    LogRoteamento("TCorretora.RemoveStrategy : Error - Account not found :" + text);
  } else if (account->OCOStrategies().empty()) {
    LogRoteamento("TCorretora.RemoveStrategy : Error - List is empty");
  } else if (!strategy) {
    LogRoteamento("TCorretora.RemoveStrategy : Error - Strategy not found :" + text);
  } else {
    // Has to precede the erase, because it reads the record that is about to go.
    LogRoteamento(RecordText("TCorretora.RemoveStrategy : BrokerID=", strategy->nBrokerID,
                             " Conta=", strategy->strAccountID, " SubConta=", strategy->strSubAccountID,
                             " StrategyID=", strategy->nStrategyID));
    // Compares addresses and not ids, so exactly the record found above is removed, even if
    // another one carries equal ids.
    std::erase_if(account->OCOStrategies(), [&](const auto& known) { return &known == strategy; });
  }
}

// Writes the ids of a placed order into the matching leg. The start order needs no indexes; for
// the others nRuleIndex picks the rule and nRuleCompIndex the order within it. False means that
// nothing was changed, and the reason is in the log.
bool TCorretora::UpdateStrategy(OrderStrategyRecord* Strategy, const StrategyOrderRec& StrategyOrder,
                                std::string_view strClOrdID) {
  if (!Strategy) {
    LogRoteamento("TCorretora.UpdateStrategy : Error : Strategy=NIL");
    return false;
  }
  // A negative index turns into a huge unsigned number here, so the single upper bound below
  // rejects it too.
  const auto rule = static_cast<size_t>(StrategyOrder.nRuleIndex),
             part = static_cast<size_t>(StrategyOrder.nRuleCompIndex);
  LogRoteamento(RecordText(
      "TCorretora.UpdateStrategy : BrokerID=", StrategyOrder.nBrokerID, " Conta=", StrategyOrder.strAccountID,
      " SubConta=", StrategyOrder.strSubAccountID, " StrategyID=", StrategyOrder.nStrategyID,
      " ooType=", OCOOrderTypeToString(StrategyOrder.ooType), " ClOrdID=", strClOrdID,
      " RuleIndex=", StrategyOrder.nRuleIndex, " RuleCompIndex=", StrategyOrder.nRuleCompIndex));
  SpecialOrderRec* leg = &Strategy->StartOrder;
  if (StrategyOrder.ooType != TOCOOrderType::ooStart) {
    // A type that is neither start nor gain is treated as a loss.
    const bool isGain = StrategyOrder.ooType == TOCOOrderType::ooGain;
    std::vector<SpecialOrderArray>& rules = isGain ? Strategy->arProfitOrders : Strategy->arLossOrders;
    // A rule out of range counts as having no parts, so one comparison covers both indexes. With
    // the single order per rule that TakeDefinition lays out, part 0 passes and part 1 is refused.
    const size_t parts = rule < rules.size() ? rules[rule].size() : 0;
    if (part >= parts) {
      const std::string_view name = isGain ? "Strategy.arProfitOrders" : "Strategy.arLossOrders";
      LogRoteamento(RecordText("TCorretora.UpdateStrategy : Error :  ", name, " Length=", rules.size(),
                               " nRuleIndex=", StrategyOrder.nRuleIndex, " ", name,
                               "[nSIndex] Length=", parts, " nRuleCompIndex=", StrategyOrder.nRuleCompIndex));
      return false;
    }
    leg = &rules[rule][part];
  }
  // Status, quantity and price of the leg stay as they were; this ties the leg to its order and
  // notes the execution type.
  leg->strClOrdID = strClOrdID;
  leg->nKestroID = StrategyOrder.nKestroID;
  leg->oetExecType = StrategyOrder.oetExecType;
  return true;
}

// The ids serve twice, first to find the record and then as its new values, so those that differed
// are brought up to date. AddStrategyPosition leaves StartOrder without a strClOrdID, and this
// fills it in.
void TCorretora::UpdatePositionStrategy(std::string_view strAccountID, std::string_view strSubAccountID,
                                        std::string_view strClOrdID, int64_t nStrategyID,
                                        TMessageID nMessageID) {
  OrderStrategyRecord* const strategy =
      GetStrategy(strAccountID, strSubAccountID, strClOrdID, nStrategyID, nMessageID);
  if (!strategy) return;
  strategy->nStrategyID = nStrategyID;
  strategy->StartOrder.strClOrdID = strClOrdID;
  strategy->StartOrder.nMessageID = nMessageID;
}

void TCorretora::DeactivateStrategyHour(std::string_view strAccountID, std::string_view strSubAccountID,
                                        std::string_view strClOrdID, int64_t nStrategyID,
                                        TMessageID nMessageID) {
  OrderStrategyRecord* const strategy =
      GetStrategy(strAccountID, strSubAccountID, strClOrdID, nStrategyID, nMessageID);
  if (!strategy) return;
  // Flag and hour are cleared together, the same pairing that TakeDefinition keeps. Gain and loss
  // rules stay active.
  strategy->bEnableHour = false;
  strategy->dtHourClose = 0;
}

}  // namespace kestro
