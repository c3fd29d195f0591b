#pragma once

#include <cstdint>

#include "routing/client/KrellFrameU.h"

// The frames of orders, strategies and histories. What else is asked of the routing server stands in
// KrellRequestTable.cpp.
namespace kestro {

class TKrellClientProcessor;
struct KrellNewOrderRec;
struct KrellOrderCancelRec;
struct KrellOrderHistoryRec;
struct KrellTradeHistoryRec;
struct StrategyDefinitionRec;
struct StrategyModifyRec;
struct StrategyPositionRec;
struct TSendBoletaDireta;

// The server reads prices in the form that its service state has announced: below version 3 as whole
// ten-thousandths. A limit that has no such form makes no frame.
inline constexpr uint8_t kPricesAsDoubles = 3;

TKrellFrame BuildNewOrderPacket(const KrellNewOrderRec& Order, uint8_t nProtocolVersion);
TKrellFrame BuildOrderChangePacket(const KrellNewOrderRec& Order, uint8_t nProtocolVersion);
TKrellFrame BuildOrderCancelPacket(const KrellOrderCancelRec& Cancel);
TKrellFrame BuildBoletaDireta(const TSendBoletaDireta& sbdOrder);

// With a strategy or, when it is null, without. A strategy whose closing hour is no date closes at none.
TKrellFrame BuildOrderStrategyPacket(const KrellNewOrderRec& Order,
                                     const StrategyDefinitionRec* OCODefinition);
// These two make no frame without a strategy.
TKrellFrame BuildPositionStrategyPacket(const StrategyPositionRec& Request, bool bGoodTillCancel);
TKrellFrame BuildOCOStrategyChange(const StrategyModifyRec& OCOModification);
void CheckDateTimeStrategyError(StrategyDefinitionRec& Definition);

TKrellFrame BuildOrderHistoryPacket(const KrellOrderHistoryRec& History);
TKrellFrame BuildTradeHistoryPacket(const KrellTradeHistoryRec& History);

// Lets the session take all requests that need no more than their frame.
void AddKrellRequests(TKrellClientProcessor& processor);

}  // namespace kestro
