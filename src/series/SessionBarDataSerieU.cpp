/*
 * Builds bars from the trades of the base series, one AddBaseItem call for each trade. Only the
 * last bar is compared with the trade, so trades have to come in order of time. IsFull decides
 * whether the trade opens a new bar, OpenBar settles the old bar and the opening price, and Count
 * then updates m_State, which IsFull reads at the next trade in the classes that keep a count.
 */
#include "series/SessionBarDataSerieU.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "calc/CalcAssetU.h"
#include "core/MathUtilsU.h"

namespace kestro {

void TSessionBarDataSerie::AddBaseItem(int32_t nBaseIndex) {
  const IntraSignal trade = BaseSerie()->RequireItem<IntraSignal>(nBaseIndex);
  const TMarketSession session = m_Data.Asset().GetMarketSession(trade.dtDate);
  QuoteRec bar;
  const bool hasBar = ReadLast(bar);
  const bool isSameSession = hasBar && session.Contains(bar.dtDate);
  const bool isAfter = session.IsInAfterMarket(trade.dtDate);
  const bool isSamePart = isSameSession && isAfter == session.IsInAfterMarket(bar.dtDate);
  // IsFull is asked before the trade is added, so a bar keeps the trade that fills it and may
  // exceed its limit: with an Offset of 100, a bar of 90 takes a trade of 50 and ends at 140.
  const bool isNew = !isSamePart || (!isAfter && IsFull(bar, trade));
  if (isNew) {
    const double price = OpenBar(hasBar ? &bar : nullptr, trade, !isSameSession);
    // OpenBar may have changed the old bar, so it is stored before the variable is reused for the
    // new one.
    if (hasBar) WriteLast(bar);
    bar = {};
    bar.dtDate = TDateTime{trade.dtDate};
    bar.nQuoteNumber = trade.nTradeNumber;
    bar.dOpen = bar.dMax = bar.dMin = price;
  }
  AddTradeToCandle(bar, trade);
  WriteLast(bar, isNew);
  if (!isAfter) Count(trade, isNew);
}

double TSessionBarDataSerie::OpenBar(QuoteRec*, const IntraSignal& trade, bool) { return trade.dPrice; }

bool TAgressorDataSerie::IsFull(const QuoteRec& bar, const IntraSignal&) const {
  // The sign does not matter: 700 against 200 or 200 against 700 both fill an Offset of 500.
  return std::abs(SubtractWrapping(bar.nAgrQtdBuy, bar.nAgrQtdSell)) >= m_DataSerieID.Offset;
}

void TLoteDataSerie::Count(const IntraSignal& trade, bool bOpened) {
  const int64_t lot = m_Data.Asset().Lote();
  if (bOpened) m_State.nCount = 0;
  // Remainders are not carried over: with lots of 100, a trade of 250 counts 2 and a trade of 50
  // counts 0. The opening trade counts too, as the reset comes first.
  if (lot > 0) m_State.nCount += trade.nQtd / lot;
}

// ---- Variation: sLast is where the bar began

bool TVariationDataSerie::IsFull(const QuoteRec&, const IntraSignal& next) const {
  // Rounding to whole steps keeps floating-point error from losing one. With steps of 0.5, an
  // Offset of 4 and a start at 100, a trade at 102 fills the bar and one at 101.5 does not.
  return Round(std::fabs(next.dPrice - m_State.sLast) / m_sPriceIncrement) >= m_DataSerieID.Offset;
}

bool TVariationInversionDataSerie::IsFull(const QuoteRec& bar, const IntraSignal& next) const {
  // Above the start a seller has to strike, otherwise a buyer. The distance must still be reached
  // at that very trade.
  const TTradeType against = next.dPrice > m_State.sLast ? TTradeType::Seller : TTradeType::Buyer;
  return next.TradeType == against && TVariationDataSerie::IsFull(bar, next);
}

double TVariationDataSerie::OpenBar(QuoteRec* last, const IntraSignal& trade, bool bNewSession) {
  const int32_t digits = m_Data.Asset().PriceBookDigits();
  if (last) {
    const double move = m_sPriceIncrement * m_DataSerieID.Offset;
    // The start moves by the fixed distance, not to the trade: from 100 with a distance of 2, a
    // trade at 103.5 closes the old bar at 102 and opens the next there. One trade opens one bar,
    // however far the price jumped.
    m_State.sLast = RoundToDecimals(m_State.sLast + (trade.dPrice <= m_State.sLast ? -move : move), digits);
    last->dClose = m_State.sLast;
    last->dMin = std::min({last->dMin, last->dOpen, last->dClose});
    last->dMax = std::max({last->dMax, last->dOpen, last->dClose});
  }
  // Comes after the old bar is closed, which still needs the previous start. The very first bar
  // counts as a new session, so the start is set then too.
  if (bNewSession) m_State.sLast = RoundToDecimals(trade.dPrice, digits);
  return m_State.sLast;
}

// ---- Inversion: sMax or sMin is the extreme, nCount how many steps the price has turned back from it. The
// first bar of a session counts from its first price, sLast.

double TInversionDataSerie::OpenBar(QuoteRec*, const IntraSignal& trade, bool bNewSession) {
  if (bNewSession) m_State.itLastInv = TInversionType::itUnknown;
  return trade.dPrice;
}

void TInversionDataSerie::Count(const IntraSignal& trade, bool bOpened) {
  using enum TInversionType;
  TState& state = m_State;
  const double price = trade.dPrice;
  const auto steps = [&](double distance) { return Round(distance / m_sPriceIncrement); };
  if (bOpened) {
    state.nCount = 0;
    state.sLast = state.sMax = state.sMin = price;
    // Directions alternate from bar to bar. After OpenBar has reset it for a new session, the
    // direction stays unknown until the price has moved far enough.
    if (state.itLastInv != itUnknown) state.itLastInv = state.itLastInv == itUp ? itDown : itUp;
  } else if (state.itLastInv == itUnknown) {
    const int64_t moved = steps(price - state.sLast);
    state.nCount = std::abs(moved);
    if (state.nCount < m_DataSerieID.Offset) return;
    // A first bar that fell is marked itUp, like a rising bar ended by its fall, so that the flip
    // at the next opening gives itDown.
    state.itLastInv = moved < 0 ? itUp : itDown;
    state.sMax = state.sMin = price;
  } else if (state.itLastInv == itUp) {
    // With steps of 5 and a high of 100, a price of 90 counts 2 and 85 counts 3. A new high starts
    // again at 0.
    state.nCount = price > state.sMax ? 0 : price < state.sMax ? steps(state.sMax - price) : state.nCount;
    state.sMax = std::max(state.sMax, price);
  } else {
    state.nCount = price < state.sMin ? 0 : price > state.sMin ? steps(price - state.sMin) : state.nCount;
    state.sMin = std::min(state.sMin, price);
  }
}

}  // namespace kestro
