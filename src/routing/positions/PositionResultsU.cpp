/*
 * Works out results from the given terms, quantities and prices alone, without keeping any state.
 * OpenPositionResult values a signed quantity against its average price, DailyPositionResult sets
 * what was received on a day against what was paid. In both, Terms.Contract, when set, takes the
 * place of the general money and percent formulas.
 */
#include "routing/positions/PositionResultsU.h"

#include <algorithm>
#include <cmath>

namespace kestro {
namespace {

// A zero divisor gives 0, so an empty position or an unset tick or pip size yields no infinity.
double Ratio(double value, double divisor) { return divisor != 0 ? value / divisor : 0; }

}  // namespace

TPositionResult OpenPositionResult(const TResultTerms& Terms, int64_t nQtd, const TPriceOf& Average,
                                   const TPriceOf& Close) {
  TPositionResult result;
  const double sign = Terms.bIsDI1 ? -1 : 1;
  // Short 2 at 100, close 90, lot factor 10, brokerage 20, not DI1: volume is -20, money (90 -
  // 100) * -20 - 20 = 180, points 10 - 1 = 9.
  const double volume = static_cast<double>(nQtd) * Terms.LotFactor();
  const double side = nQtd < 0 ? -1 : 1;
  const double netMoney = Terms.bNetMoney ? Terms.dBrokerage : 0;
  const double brokeragePoints = sign * std::fabs(Ratio(Terms.dBrokerage, volume));
  const double points = side * (Close.dPrice - Average.dPrice) - brokeragePoints;

  result.dResult =
      (Terms.Contract ? Terms.Contract->dMoney : sign * (Close.dPrice - Average.dPrice) * volume) - netMoney;
  result.dResultPt = Terms.bIsDI1 ? side * (Close.dRate - Average.dRate) - brokeragePoints : points;
  result.dResultPip = Ratio(points, Terms.dPipDefinition);
  result.dResultTick = Ratio(points, Terms.dTick);
  // Volume is negative for a short position; side turns the sign back, so that a gain stays
  // positive: 180 on 2000 is 9 percent.
  result.dResultPerc =
      Terms.Contract ? Terms.Contract->dPercent : side * Ratio(result.dResult, volume * Average.dPrice) * 100;
  return result;
}

TPositionResult DailyPositionResult(const TResultTerms& Terms, const TDayTrading& Day,
                                    const TPriceOf& Close) {
  TPositionResult result;
  const auto bought = static_cast<double>(Day.nBuyQtd), sold = static_cast<double>(Day.nSellQtd);
  const double open = std::fabs(bought - sold), traded = std::max(bought, sold);
  const bool isShort = bought < sold;
  const double sign = Terms.bIsDI1 ? -1 : 1;

  // What was paid and what was received, with the open rest at the close.
  const auto paid = [&](double buy, double close) {
    return (bought * buy + (isShort ? open * close : 0)) * Terms.LotFactor();
  };
  const auto received = [&](double sell, double close) {
    return (sold * sell + (isShort ? 0 : open * close)) * Terms.LotFactor();
  };
  // Bought 3 at 10, sold 1 at 12, close 11, factor 1: paid 30, received 12 + 2 * 11 = 34, which
  // makes 4 before brokerage.
  const double buyValue = paid(Day.Buy.dPrice, Close.dPrice);
  const double sellValue = received(Day.Sell.dPrice, Close.dPrice);
  result.dResult = (Terms.Contract ? Terms.Contract->dMoney : sign * (sellValue - buyValue)) -
                   (Terms.bNetMoney ? Terms.dBrokerage : 0);

  const double inPoints = Terms.bIsDI1
                              ? received(Day.Sell.dRate, Close.dRate) - paid(Day.Buy.dRate, Close.dRate)
                              : result.dResult;
  // The larger side is what counts, so a unit bought and sold again is one unit and not two: the 4
  // above are spread over 3 units.
  const double units = Terms.bPointsPerUnit ? traded * Terms.dQtdIncrement : 1;
  if (traded != 0 && Terms.dQtdIncrement != 0)
    result.dResultPt = Ratio(inPoints, units * Terms.dContractMultiplier);
  result.dResultPip = Ratio(Ratio(result.dResult, traded * Terms.dQtdIncrement), Terms.dPipValue);
  result.dResultPerc =
      Terms.Contract ? Terms.Contract->dPercent : Ratio(result.dResult, isShort ? sellValue : buyValue) * 100;

  // Ticks measure the close against the average of both sides together, without brokerage. A day
  // with equal sides is treated as long.
  const double average = Ratio(sold * Day.Sell.dPrice + bought * Day.Buy.dPrice, bought + sold);
  if (average != 0)
    result.dResultTick = Ratio(isShort ? average - Close.dPrice : Close.dPrice - average, Terms.dTick);
  return result;
}

}  // namespace kestro
