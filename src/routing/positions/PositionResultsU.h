#pragma once

#include <cstdint>
#include <optional>

#include "routing/positions/RoteamentoBasicPositionU.h"

// What positions are worth in money, points, pips, ticks and percent. Rates of interest-rate futures (DI1)
// move against their prices: such a position has both.
namespace kestro {

struct TPriceOf {
  double dPrice = 0;
  double dRate = 0;  // the same as the price for all but DI1
};

// How prices and quantities of an asset turn into money.
struct TResultTerms {
  bool bIsDI1 = false;
  double dContractMultiplier = 1, dQtdIncrement = 1;
  double dPipDefinition = 0, dPipValue = 1, dTick = 0;
  double dBrokerage = 0;       // 0: results are gross
  bool bNetMoney = true;       // the money result is net of it, too
  bool bPointsPerUnit = true;  // points of a day count for each unit that was traded
  // Contracts whose exchange has a formula of its own
  struct TContractResult {
    double dMoney = 0, dPercent = 0;
  };
  std::optional<TContractResult> Contract;

  double LotFactor() const { return dContractMultiplier * dQtdIncrement; }
};

// Of an open position; short ones have a negative quantity.
TPositionResult OpenPositionResult(const TResultTerms& Terms, int64_t nQtd, const TPriceOf& Average,
                                   const TPriceOf& Close);

// Of what was bought and sold on a day. What is still open counts at the close.
struct TDayTrading {
  int64_t nBuyQtd = 0, nSellQtd = 0;
  TPriceOf Buy, Sell;
};
TPositionResult DailyPositionResult(const TResultTerms& Terms, const TDayTrading& Day, const TPriceOf& Close);

}  // namespace kestro
