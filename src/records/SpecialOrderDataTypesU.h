#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/RoutingCodes.h"

// Special-order strategies: gain and loss rules that a user attaches to a position. Each rule places an order
// at a distance from the entry price for a share of the position; a stop rule moves that order to break-even
// or trails it.
namespace kestro {

// The unit of a rule's distances: price steps, price increments, percent, a price by itself, a money value.
KESTRO_CODES(PriceAdjustType, paTick, paIncrementalPrice, paPercent, paFixedPrice, paValue);

struct StopOrderRule {
  bool bEnabledBreak = false;  // break-even
  bool bEnabledTrail = false;  // trailing stop
  double dBreakTrigger = 0, dBreakOffset = 0;
  double dTrailTrigger = 0, dTrailOffset = 0, dTrailFreq = 0;
  PriceAdjustType PriceAdjust{};

  std::string ToString() const;
};

struct StrategyOrderRule {
  double dQtdRatio = 0;  // share of the position, 1.0 for all
  TKrellOrderType OrderType{};
  double dPriceDelta = 0, dStopDelta = 0, dStopOffset = 0;
  PriceAdjustType PriceAdjust{};
  std::string strStopRule;    // name of a StopDefinitionRec
  bool bUseStopRule = false;  // StopRule holds what that definition says
  StopOrderRule StopRule;

  std::string ToString() const;
  // Equal but for the stop rule's own settings: its name says which one is meant.
  bool operator==(const StrategyOrderRule& other) const;
};

// A strategy as the user defines and stores it.
struct StrategyDefinitionRec {
  int64_t nStrategyID = 0;
  std::string strName;
  bool bEnabledGain = false, bEnabledLoss = false;
  bool bEnableHour = false;   // close the position at a time of day ...
  TDateTime dtHourClose = 0;  // ... which is this one
  std::vector<StrategyOrderRule> lstProfitRules, lstLossRules;
  bool bIntraday = false;

  std::string ToString() const;
};

struct StopDefinitionRec {
  std::string strName;
  StopOrderRule StopRule;
};

// One order of a strategy at work.
struct SpecialOrderRec {
  TMessageID nMessageID{};
  TLocalOrderID nKestroID{};
  std::string strClOrdID;
  int64_t nWalletID = 0;
  TKrellOrderStatus Status{};
  int64_t nQtd = 0, nQtdFilled = 0;
  TKrellOrderSide Side{};
  double dPrice = 0, dStopPrice = 0, dFilledPrice = 0;
  TKrellOrderType OrderType{};
  TDateTime dtCloseDate = 0, dtLastNotify = 0;
  bool bPriceChanged = false, bUserCancel = false;
  bool bAutoChange = false, bAutoCancel = false;  // done by the strategy, not by the user
  int32_t nRejectCount = 0;
  TKrellTradeStrategy TradeStrategy{};
  TOrderExecType oetExecType{};  // what was last done with the order
};
using SpecialOrderArray = std::vector<SpecialOrderRec>;

// A strategy at work on one asset of one account.
struct OrderStrategyRecord {
  int64_t nStrategyID = 0;
  TBrokerID nBrokerID{};
  bool bBrokerIsTest = false;
  std::string strAccountID, strSubAccountID;
  TSecretText strPassword;
  TAssetIdentifier AssetID;
  double sMinPriceIncrement = 0, sContractMultiplier = 0;
  int64_t nLote = 0;
  TDateTime dtMaturity = 0;
  int64_t nExternalProfitQtd = 0, nExternalLossQtd = 0;  // executed outside the strategy
  SpecialOrderRec StartOrder;
  bool bEnabledGain = false, bEnabledLoss = false, bEnableHour = false;
  TDateTime dtHourClose = 0;
  std::vector<StrategyOrderRule> arProfitRules, arLossRules;
  std::vector<SpecialOrderArray> arProfitOrders, arLossOrders;  // the orders of each rule
};

// Requests and reports of the routing link. A strategy that is not given is absent.

struct StrategyPositionRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID, strOperatorID;
  TAssetIdentifier AssetID;
  TMessageID nMessageID{};
  TSecretText strPassword;
  std::optional<StrategyDefinitionRec> Strategy;
  TKrellTradeStrategy stStrategy{};
  int64_t nWalletID = 0;
  bool bAdjustAlowed = false;
  int32_t nHedgeID = 0;
  TOrderSourceType ostOrigin{};
};

struct StrategyModifyRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  TMessageID nMessageID{};
  TSecretText strPassword;
  std::string strClOrdID;
  int64_t nStrategyID = 0;
  std::optional<StrategyDefinitionRec> Strategy;
};

struct ActiveStrategyRec {
  std::string strSubAccountID, strClOrdID;
  int64_t nStrategyID = 0;
  std::optional<StrategyDefinitionRec> StrategyRec;
  int64_t nWalletID = 0;
};

struct StrategyReturnRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  TLocalOrderID nKestroID{};
  std::string strClOrdID;
  TAssetIdentifier AssetID;
  std::optional<StrategyDefinitionRec> Strategy;
};

// A strategy that is held back until its order exists.
struct StrategyDelayRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  TMessageID nMessageID{};
  TLocalOrderID nKestroID{};
  std::string strClOrdID;
  std::optional<StrategyDefinitionRec> Strategy;
  int64_t nLastEditTime = 0;  // HighResNowNs
  bool bDelay = false;
};

// The quantity that each rule of a strategy would take.
struct PreviewOrders {
  std::vector<int64_t> lstRuleQtdTotal, lstRuleQtdPreview;
  double sRulesPercentageSum = 0;
};

}  // namespace kestro
