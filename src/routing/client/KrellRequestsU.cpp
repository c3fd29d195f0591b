/*
 * Turns the client's records of orders, strategies and histories into frames for the routing
 * server. Each builder hands BrokerRequest the record, a number that differs from builder to
 * builder and then the fields, whose order is that of the frame and cannot be changed on this side
 * alone. A value that needs a rule goes in as a small struct whose AddTo writes it or refuses the
 * frame, so the builders hold no checks of their own. Strategies pass the check of their closing
 * hour on the way out, and the strategy decoder applies the same check to those that come in.
 */
#include "routing/client/KrellRequestsU.h"

#include <algorithm>
#include <cmath>

#include "core/KestroDateUtils.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/KrellOrderRecords.h"
#include "records/RecordText.h"
#include "records/SpecialOrderDataTypesU.h"

namespace kestro {
namespace {

using krell::ExchangeOrBlank;
using krell::LongText;
using krell::Low32;

// The price of an order in the server's form. A limit leaves as it was meant or not at all.
struct TOrderPrice {
  double dPrice;
  uint8_t nProtocolVersion;
  // An initialiser with two values leaves this true, so a price is held to the strict rule unless
  // PriceOf says otherwise.
  bool bIsLimit = true;

  // The version picks the form. Below 3, a price of 10.1234 goes out as 101234. A price of 0.03125
  // makes 312.5 units: a limit is refused, as half a unit is far more than the noise allowed,
  // while a market price goes out as 312.
  void AddTo(TKrellFrame& frame) const {
    constexpr double kMost = 9.2e18;  // of a 64-bit number
    constexpr double kNoise = 1e-9;   // of prices that were calculated, for each unit
    const double units = dPrice * 10'000, rounded = std::nearbyint(units);  // halves to even
    // Has to stand before both forms: the first would send a NaN as it is, and in the second a NaN
    // is not greater than kMost, so that a market price would get as far as the cast.
    if (!std::isfinite(dPrice)) return frame.Refuse();
    if (nProtocolVersion >= kPricesAsDoubles) return frame.Add(dPrice);
    const bool isMeant = !bIsLimit || std::abs(units - rounded) <= std::abs(units) * kNoise;
    // Casting a double beyond the range of int64_t is undefined; that range ends near 9.22e18,
    // just above kMost.
    if (std::abs(units) > kMost || !isMeant) return frame.Refuse();
    frame.Add(static_cast<int64_t>(rounded));
  }
};
// Only the type Market may have its price rounded; every other type counts as a limit.
TOrderPrice PriceOf(const KrellNewOrderRec& order, uint8_t nProtocolVersion) {
  return {order.dPrice, nProtocolVersion, order.TipoOrdem != TKrellOrderType::Market};
}

// These five go out as doubles whatever the protocol version. All are tested before the first is
// added, and a single NaN or infinity refuses the frame.
struct TFinitePrices {
  const KrellNewOrderRec& Order;

  void AddTo(TKrellFrame& frame) const {
    const double prices[] = {Order.dStopPrice, Order.dStopLossPrice, Order.dLossPrice, Order.dStopGainPrice,
                             Order.dGainPrice};
    if (!std::ranges::all_of(prices, [](double price) { return std::isfinite(price); }))
      return frame.Refuse();
    for (const double price : prices) frame.Add(price);
  }
};

// The counterpart of DecodeRule in KrellStrategiesU.cpp: the same fields in the same order, with
// the stop part present only if bUseStopRule is set. Keep the two in step.
struct TRule {
  const StrategyOrderRule& Rule;

  void AddTo(TKrellFrame& frame) const {
    frame.Add(Rule.dQtdRatio, Rule.OrderType, Rule.dPriceDelta, Rule.dStopDelta, Rule.dStopOffset,
              Rule.PriceAdjust, Rule.bUseStopRule);
    if (!Rule.bUseStopRule) return;
    const StopOrderRule& stop = Rule.StopRule;
    frame.Add(stop.bEnabledBreak, stop.bEnabledTrail, stop.dBreakTrigger, stop.dBreakOffset,
              stop.dTrailTrigger, stop.dTrailOffset, stop.dTrailFreq, stop.PriceAdjust);
  }
};

struct TStrategy {
  const StrategyDefinitionRec* Definition;

  void AddTo(TKrellFrame& frame) const {
    if (!Definition) return frame.Refuse();
    // A copy, because the check may rewrite the closing hour and the caller's record is const.
    StrategyDefinitionRec strategy = *Definition;
    CheckDateTimeStrategyError(strategy);
    frame.Add(strategy.nStrategyID, strategy.strName, strategy.bEnabledGain, strategy.bEnabledLoss,
              strategy.bEnableHour, strategy.dtHourClose, strategy.bIntraday);
    for (const auto* const rules : {&strategy.lstProfitRules, &strategy.lstLossRules}) {
      // The count goes ahead of its rules, as 32 bits whatever the width of size_t. An empty list
      // is a count of 0 and nothing more.
      frame.Add(static_cast<int32_t>(rules->size()));
      for (const StrategyOrderRule& rule : *rules) frame.Add(TRule{rule});
    }
  }
};

// The flag comes first, so a null definition is written as false, where TStrategy alone would
// refuse the frame.
struct TOptionalStrategy {
  const StrategyDefinitionRec* Definition;

  void AddTo(TKrellFrame& frame) const {
    frame.Add(Definition != nullptr);
    if (Definition) frame.Add(TStrategy{Definition});
  }
};

// The pointer leads into the request itself and must not outlive it; an empty Strategy gives null.
template <class Record>
const StrategyDefinitionRec* StrategyOf(const Record& request) {
  return request.Strategy ? &*request.Strategy : nullptr;
}

}  // namespace

TKrellFrame BuildNewOrderPacket(const KrellNewOrderRec& Order, uint8_t nProtocolVersion) {
  const double noPrice = -1;
  return BrokerRequest(Order, 1, Order.strAccountID, Order.strSenha, Order.AssetID.strTicker,
                       ExchangeOrBlank(Order.AssetID.nBolsa), PriceOf(Order, nProtocolVersion), Order.nQtd,
                       Order.Validade, Order.dtValidityDate, Order.TipoOrdem, Order.Side, Order.TipoStop,
                       TFinitePrices{Order}, Order.TradeStrategy, LongText{Order.strSubAccountID},
                       Order.nKestroID, Order.nMaxFloor, Order.ostOrigin, Order.octZero, noPrice,
                       Order.bIsFinancial, Low32(Order.nWalletID), Order.dtSchedule, Order.nHedgeID,
                       Order.strOperatorID, Order.strDeskID, Order.strMEMO, Order.nCallID);
}

// The order to change is named by its strClOrdID. The price takes the same path as that of a new
// order, so a change can be refused for its price, too.
TKrellFrame BuildOrderChangePacket(const KrellNewOrderRec& Order, uint8_t nProtocolVersion) {
  return BrokerRequest(Order, 3, Order.strAccountID, Order.strSenha, Order.AssetID.strTicker,
                       ExchangeOrBlank(Order.AssetID.nBolsa), Order.strClOrdID,
                       PriceOf(Order, nProtocolVersion), Order.nQtd, Order.Validade, Order.dtValidityDate,
                       Order.TipoOrdem, Order.Side, Order.TipoStop, TFinitePrices{Order}, Order.nMaxFloor,
                       Order.ostOrigin, Order.strOperatorID);
}

TKrellFrame BuildOrderCancelPacket(const KrellOrderCancelRec& Cancel) {
  return BrokerRequest(Cancel, 2, Cancel.strAccountID, Cancel.strSenha, Cancel.strClOrdID, Cancel.ostOrigin,
                       Cancel.strOperatorID);
}

// Passing kPricesAsDoubles as the version sends the price as a double, which leaves being finite
// as its only condition. The exchange goes out as it stands, without ExchangeOrBlank.
TKrellFrame BuildBoletaDireta(const TSendBoletaDireta& sbdOrder) {
  return BrokerRequest(sbdOrder, 62, sbdOrder.nKestroID, sbdOrder.strPassword, sbdOrder.AssetID.strTicker,
                       sbdOrder.AssetID.nBolsa, TOrderPrice{sbdOrder.dPrice, kPricesAsDoubles}, sbdOrder.nQtd,
                       sbdOrder.strInvestorID, sbdOrder.strDeskID, sbdOrder.strMemoID,
                       sbdOrder.BuyAccDesc.strAccountID, sbdOrder.SellAccDesc.strAccountID,
                       sbdOrder.nCrossedIndicator, sbdOrder.strOperatorID);
}

TKrellFrame BuildOrderStrategyPacket(const KrellNewOrderRec& Order,
                                     const StrategyDefinitionRec* OCODefinition) {
  return BrokerRequest(Order, 36, Order.strAccountID, Order.strSubAccountID, Order.strSenha, Order.nKestroID,
                       Order.AssetID.strTicker, ExchangeOrBlank(Order.AssetID.nBolsa),
                       TOrderPrice{Order.dPrice, kPricesAsDoubles},
                       TOrderPrice{Order.dStopPrice, kPricesAsDoubles}, Order.nQtd, Order.nMaxFloor,
                       Order.Validade, Order.dtValidityDate, Order.TipoOrdem, Order.Side, Order.ostOrigin,
                       Order.TradeStrategy, TOptionalStrategy{OCODefinition}, Low32(Order.nWalletID),
                       Order.nHedgeID, Order.strOperatorID, Order.strDeskID, Order.strMEMO, Order.nCallID);
}

// Uses TStrategy directly, so no flag precedes the definition and a request with an empty Strategy
// is refused.
TKrellFrame BuildPositionStrategyPacket(const StrategyPositionRec& Request, bool bGoodTillCancel) {
  return BrokerRequest(Request, 35, Request.strAccountID, Request.strSubAccountID, Request.strPassword,
                       Request.AssetID.strTicker, ExchangeOrBlank(Request.AssetID.nBolsa), Request.stStrategy,
                       TStrategy{StrategyOf(Request)}, bGoodTillCancel, Low32(Request.nWalletID),
                       Request.bAdjustAlowed, Request.nHedgeID, Request.strOperatorID, Request.ostOrigin);
}

TKrellFrame BuildOCOStrategyChange(const StrategyModifyRec& OCOModification) {
  return BrokerRequest(OCOModification, 39, OCOModification.strAccountID, OCOModification.strSubAccountID,
                       OCOModification.strPassword, OCOModification.strClOrdID,
                       TStrategy{StrategyOf(OCOModification)});
}

// Switches the closing hour off if it is out of range and leaves the rest of the strategy as it
// was. 2958465.75 is still on the last day and passes, 2958466 does not. A NaN fails both
// comparisons and is treated like a value out of range.
void CheckDateTimeStrategyError(StrategyDefinitionRec& Definition) {
  constexpr TDateTime kFirstDay = -693'593, kAfterLastDay = 2'958'466;  // of the years 1 to 9999
  // Kept apart since the field is set to 0 before the two messages name the value that was found.
  const TDateTime hour = Definition.dtHourClose;
  if (hour >= kFirstDay && hour < kAfterLastDay) return;
  Definition.bEnableHour = false;
  Definition.dtHourClose = 0;
  LogRoteamento(RecordText("SpecialOrderUtils.CheckDateTimeStrategyError : Error : FloatDate=", hour,
                           " DateTime= ExceptionMessage=Invalid date"));
  TExceptionObject::SilentException(
      nullptr, RecordText("SpecialOrderUtils.CheckDateTimeStrategyError : FloatDate=", hour,
                          " DateTime= Error=Invalid date"));
}

TKrellFrame BuildOrderHistoryPacket(const KrellOrderHistoryRec& History) {
  return BrokerRequest(History, 4, History.strAccountID, History.dtStart, History.dtEnd, History.bReplay,
                       History.strSubAccountID, History.bHistory);
}

TKrellFrame BuildTradeHistoryPacket(const KrellTradeHistoryRec& History) {
  return BrokerRequest(History, 67, History.strAccountID, History.dtDate, int64_t{0},
                       Low32(History.nWalletID));
}

}  // namespace kestro
