/*
 * Folds each trade into one running lot and counts winning and losing streaks when a trade closes
 * or turns it.
 */
#include "routing/positions/TradeStatisticsU.h"

#include "core/MathUtilsU.h"

namespace kestro {

void TTradeStatistics::Add(TKrellOrderSide Side, int64_t nQtd, double dPrice) {
  if (nQtd <= 0) return;
  const auto lot = static_cast<double>(nLotQtd), traded = static_cast<double>(nQtd);
  if (nLotQtd == 0) {
    nLotQtd = nQtd;
    LotSide = Side;
    dLotPrice = dPrice;
    return;
  }
  if (Side == LotSide) {
    dLotPrice = (dLotPrice * lot + dPrice * traded) / (lot + traded);
    nLotQtd = AddSaturating(nLotQtd, nQtd);
    return;
  }
  if (nQtd < nLotQtd) {
    // The profit on the part taken stays in the average: buy 10 at 10, sell 5 at 12, and (100 -
    // 60) / 5 = 8 is where the rest breaks even.
    dLotPrice = (dLotPrice * lot - dPrice * traded) / (lot - traded);
    nLotQtd -= nQtd;
    return;
  }
  const int change = CompareFloat(dPrice, dLotPrice);  // the average of equal prices is not exactly that
  const int earned = LotSide == TKrellOrderSide::Buy ? change : -change;
  nConsecutiveLoss = earned < 0 ? nConsecutiveLoss + 1 : 0;
  nConsecutiveGain = earned > 0 ? nConsecutiveGain + 1 : 0;
  ++nNumberTrades;
  nLotQtd = nQtd - nLotQtd;
  LotSide = Side;
  dLotPrice = dPrice;
}

}  // namespace kestro
