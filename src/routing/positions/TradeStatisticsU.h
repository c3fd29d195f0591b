#pragma once

#include <cstdint>

#include "records/RoutingCodes.h"

namespace kestro {

// How the trades of a day went: each one opens, adds to, takes from, closes or turns a running lot, and every
// lot that was closed or turned is an operation that gained or lost.
struct TTradeStatistics {
  int32_t nConsecutiveGain = 0, nConsecutiveLoss = 0;
  int32_t nNumberTrades = 0;  // closed operations

  // The running lot; none while the quantity is 0
  int64_t nLotQtd = 0;
  TKrellOrderSide LotSide{};
  double dLotPrice = 0;

  void Add(TKrellOrderSide Side, int64_t nQtd, double dPrice);
  bool operator==(const TTradeStatistics&) const = default;
};

}  // namespace kestro
