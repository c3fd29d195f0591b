/*
 * Turns trades into bars that follow the price and not the time: Renko, range, Kagi and point and
 * figure. AddBaseItem rounds and checks a trade, then AddTrade compares its price with two edges,
 * m_State.sMax and m_State.sMin. Between them the last bar just takes in the trade; beyond them
 * bars end, turn or grow and the edges move. The edges carry over from trade to trade, so trades
 * must come in order and the state must fit the last bar written.
 */
#include "series/BrickDataSerieU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

// In doubles 0.3 / 0.1 is 2.9999999999999996, of which floor would make 2; with this added it
// gives 3.
constexpr double kRounding = 1e-9;   // how far a quotient of prices may be off a whole number
constexpr double kMostSteps = 1e12;  // farther from 0 a price is none, and a step could be lost in rounding

// The last multiple of the size that is not above the price.
double FloorTo(double price, double size) { return std::floor(price / size + kRounding) * size; }

}  // namespace

void TBrickDataSerie::AddBaseItem(int32_t nBaseIndex) {
  const IntraSignal trade = BaseSerie()->RequireItem<IntraSignal>(nBaseIndex);
  const double price = RoundPrice(trade.dPrice);
  // NaN fails this comparison too and is refused.
  const bool isPrice = std::fabs(price) < kMostSteps * m_sPriceIncrement;
  if (isPrice && IsValidDateValue(trade.dtDate)) return AddTrade(trade, price);
  m_bConsistent = false;
  LogError(fmt::format("{}.CreateSerieValuesAddTrade: {} Refused {}", ClassName(this), ToString(),
                       trade.ToStringShort()));
}

QuoteRec TBrickDataSerie::NewBar(const IntraSignal& trade, double dPrice) {
  QuoteRec bar;
  bar.dtDate = TDateTime{trade.dtDate};
  bar.nQuoteNumber = trade.nTradeNumber;
  bar.dOpen = bar.dMax = bar.dMin = dPrice;
  return bar;
}

// ---- Renko and range

void TRenkoDataSerie::SetEdges(double dLast, double dUp, double dDown) {
  m_State.sLast = dLast;
  m_State.sMax = RoundPrice(dLast + dUp);
  m_State.sMin = RoundPrice(dLast - dDown);
}

void TRenkoDataSerie::Anchor(double dPrice) {
  const double size = BrickSize();
  // With a size of 5, a price of 103 goes to 105 (20.6 rounds to 21), with edges at 110 and 100.
  SetEdges(RoundToDecimals(std::nearbyint(dPrice / size) * size, m_Data.Asset().PriceBookDigits()), size,
           size);
}

// Bricks of a session are numbered, since many can have the time of one trade.
void TRenkoDataSerie::Append(const IntraSignal& trade) {
  TCalcAsset& asset = m_Data.Asset();
  QuoteRec brick = NewBar(trade, m_State.sLast), last;
  brick.nQuoteNumber = 1;
  if (ReadLast(last)) {
    const TDateTime session = asset.GetMarketSession(last.dtDate).dtStart;
    // The next brick in the same session counts one up; the first of another session gets 0.
    brick.nQuoteNumber = asset.GetMarketSession(trade.dtDate).dtStart == session ? last.nQuoteNumber + 1 : 0;
  }
  WriteLast(brick, true);
}

void TRenkoDataSerie::AddTrade(const IntraSignal& trade, double dPrice) {
  constexpr double kMostOfIndex = 100'000;
  const int32_t limit = 5'000 / m_DataSerieID.Offset;
  // Offset 10 allows 500 bricks for one trade; Offset 50 would allow 100 and gets 200.
  const double most = m_Data.Asset().IsIndex() ? kMostOfIndex : std::max(limit, 200);
  TState& state = m_State;
  const double bricks = std::max(dPrice - state.sMax, state.sMin - dPrice) / BrickSize();
  if (m_DataSerie->Count() == 0) {
    Anchor(dPrice);
    Append(trade);
  } else if (bricks > most) {
    QuoteRec last;
    ReadLast(last);
    int32_t base = -1;
    BaseSerie()->Find(trade.dtDate, trade.nTradeNumber, base);
    LogError(
        fmt::format("TRenkoDataSerie.CreateSerieValuesAddTrade:  {} Date:{} Price:{} EmptyCount:{:.0f} > "
                    "{} LastPrice:{} LastDate:{} nStart:{} Count:{} Mult:{}",
                    ToString(), DateTimeToStr(trade.dtDate), dPrice, bricks, limit, last.dClose,
                    LastQuoteID().ToString(), base, m_DataSerie->Count(), BrickSize()));
    m_bConsistent = false;
    // Starts anew around the price and leaves the gap unfilled. The price now lies between the
    // edges, so the loop below does not run.
    Anchor(dPrice);
    Append(trade);
  }
  QuoteRec brick;
  ReadLast(brick);
  // One trade can end several bricks. With size 5 and edges 110 and 100, a price of 121 ends Renko
  // bricks at 110, 115 and 120 and leaves one open from 120. A price right on an edge ends
  // nothing.
  while (dPrice > state.sMax || dPrice < state.sMin) {
    FinalizeCandle(brick, dPrice > state.sMax);
    WriteLast(brick);
    Append(trade);
    ReadLast(brick);
  }
  // The trade is counted once, in the last brick; those passed on the way get none of its volume.
  AddTradeToCandle(brick, trade);
  Grow(brick);
  WriteLast(brick);
}

void TRenkoDataSerie::FinalizeCandle(QuoteRec& brick, bool bUp) {
  const double size = BrickSize();
  if (bUp) {
    brick.dOpen = RoundPrice(m_State.sMax - size);
    brick.dClose = brick.dMax = m_State.sMax;
    // A turn takes two sizes: after a brick from 105 to 110 with size 5 the lower edge is 100, and
    // a down brick then runs from 105 to 100.
    SetEdges(m_State.sMax, size, 2 * size);
  } else {
    brick.dOpen = RoundPrice(m_State.sMin + size);
    brick.dClose = brick.dMin = m_State.sMin;
    SetEdges(m_State.sMin, 2 * size, size);
  }
  ReportSideBySide(brick);
}

// No brick stands where the one before it does, unless the prices began anew between them.
void TRenkoDataSerie::ReportSideBySide(const QuoteRec& brick) const {
  // The brick being ended is still the last item, so the one before it is at Count() - 2.
  const int32_t before = m_DataSerie->Count() - 2;
  const auto* const previous = before < 0 ? nullptr : m_DataSerie->GetItem<QuoteRec>(before);
  if (!previous || previous->nQuoteNumber + 1 != brick.nQuoteNumber || previous->dOpen != brick.dOpen ||
      previous->dClose != brick.dClose)
    return;
  TExceptionObject::SilentException(
      this, fmt::format("TRenkoDataSerie.FinalizeCandle: {} | SideBySide Candle\r\nLastCandle: {}\r\n"
                        "PreviousCandle: {}\r\nConfig: LastCandlePrice: {} MaxCandlePrice: {} "
                        "MinCandlePrice: {}",
                        ToString(), brick.ToStringShort(), previous->ToStringShort(), m_State.sLast,
                        m_State.sMax, m_State.sMin));
}

void TRangeDataSerie::FinalizeCandle(QuoteRec& brick, bool bUp) {
  brick.dClose = bUp ? m_State.sMax : m_State.sMin;
  (bUp ? brick.dMax : brick.dMin) = brick.dClose;
  SetEdges(brick.dClose, BrickSize(), BrickSize());
}

void TRangeDataSerie::Grow(const QuoteRec& brick) {
  // A bar spans at most one size: with size 10, a low of 100 and a high of 104 put the edges at
  // 110 and 94.
  m_State.sMax = RoundPrice(brick.dMin + BrickSize());
  m_State.sMin = RoundPrice(brick.dMax - BrickSize());
}

// ---- Kagi

// The leg has a new extreme.
void TKagiChartDataSerie::Follow(double dPrice) {
  const double step = m_sPriceIncrement, turn = m_sPriceIncrement * m_DataSerieID.Offset;
  const bool isUp = m_State.itLastInv == TInversionType::itUp;
  m_State.sLast = dPrice;
  // With a step of 5 and Offset 4, an up leg at 100 has edges at 105 and 80: one step to go on, 20
  // to turn.
  m_State.sMax = RoundPrice(dPrice + (isUp ? step : turn));
  m_State.sMin = RoundPrice(dPrice - (isUp ? turn : step));
}

void TKagiChartDataSerie::AddTrade(const IntraSignal& trade, double dPrice) {
  using enum TInversionType;
  TState& state = m_State;
  QuoteRec leg;
  bool isNew = !ReadLast(leg);
  if (isNew) {
    const double turn = RoundPrice(m_sPriceIncrement * m_DataSerieID.Offset);
    // The first leg counts as up and starts at a multiple of the turn: with a turn of 20, 107
    // gives 100 and edges at 120 and 80.
    state.sLast = RoundPrice(FloorTo(dPrice, turn));
    state.sMax = RoundPrice(state.sLast + turn);
    state.sMin = RoundPrice(state.sLast - turn);
    state.itLastInv = itUp;
    leg = NewBar(trade, state.sLast);
  }
  const bool isUp = state.itLastInv == itUp;
  if (isUp ? dPrice <= state.sMin : dPrice >= state.sMax) {
    leg.dOpen = isUp ? leg.dMin : leg.dMax;
    leg.dClose = isUp ? leg.dMax : leg.dMin;
    WriteLast(leg, isNew);
    isNew = true;
    // The new leg starts at the old extreme, so this comes before Follow overwrites sLast. Follow
    // reads itLastInv, which must therefore be switched first.
    leg = NewBar(trade, state.sLast);
    state.itLastInv = isUp ? itDown : itUp;
    Follow(dPrice);
  } else if (isUp ? dPrice >= state.sMax : dPrice <= state.sMin) {
    Follow(dPrice);
  } else {
    state.sLast = isUp ? std::max(state.sLast, dPrice) : std::min(state.sLast, dPrice);
  }
  AddTradeToCandle(leg, trade);
  WriteLast(leg, isNew);
}

// ---- Point and figure

void TPointFigureDataSerie::AddTrade(const IntraSignal& trade, double dPrice) {
  using enum TInversionType;
  TState& state = m_State;
  const double box = RoundPrice(m_sPriceIncrement * m_DataSerieID.Offset), turn = box * m_DataSerieID.Factor;
  // Rounds up to whole boxes: with a box of 5, 7 gives 10. Taking off kRounding keeps an exact 10
  // from becoming 15 through an inexact quotient.
  const auto boxes = [&](double distance) { return std::ceil(RoundPrice(distance) / box - kRounding) * box; };
  const auto setTop = [&](double top) {
    state.sMax = RoundPrice(top);
    state.sMin = RoundPrice(top - turn);
  };
  const auto setBottom = [&](double bottom) {
    state.sMin = RoundPrice(bottom);
    state.sMax = RoundPrice(bottom + turn);
  };
  QuoteRec column;
  bool isNew = !ReadLast(column);
  if (isNew) {
    state.itLastInv = itUp;
    state.sLast = RoundPrice(FloorTo(dPrice, box));
    state.sMax = RoundPrice(state.sLast + box);
    state.sMin = RoundPrice(state.sLast - turn);
  }
  bool isUp = state.itLastInv == itUp;
  if (isUp && dPrice < state.sMin) {
    // Must be read before setBottom moves sMax. With box 5, Factor 3 and a top of 115 the lower
    // edge is 100; a price of 97 then gives a down column from 110 to 95.
    state.sLast = RoundPrice(state.sMax - box);
    setBottom(state.sMin - boxes(state.sMin - dPrice));
    isNew = true;
  } else if (!isUp && dPrice > state.sMax) {
    state.sLast = RoundPrice(state.sMin + box);
    setTop(state.sMax + boxes(dPrice - state.sMax));
    isNew = true;
  } else if (isUp && dPrice > state.sMax) {
    setTop(state.sMax + boxes(dPrice - state.sMax));
    state.sLast = column.dMax = state.sMax;
  } else if (!isUp && dPrice < state.sMin) {
    setBottom(state.sMin - boxes(state.sMin - dPrice));
    state.sLast = column.dMin = state.sMin;
  }
  if (isNew) {
    // The very first column is new as well, but nothing has turned.
    if (m_DataSerie->Count() > 0) isUp = !isUp;
    state.itLastInv = isUp ? itUp : itDown;
    column = NewBar(trade, dPrice);
    column.dMax = isUp ? state.sMax : state.sLast;
    column.dMin = isUp ? state.sLast : state.sMin;
  }
  // The ends stay on whole boxes, whatever AddTradeToCandle makes of the extremes.
  const double top = column.dMax, bottom = column.dMin;
  AddTradeToCandle(column, trade);
  column.dMax = top;
  column.dMin = bottom;
  WriteLast(column, isNew);
}

}  // namespace kestro
