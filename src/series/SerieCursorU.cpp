/*
 * Moves the current item by position, by step or by date. Each move ends in the virtual
 * SetActualIndex, so the derived class owns the index and sees it change. GoToQuoteID and the two
 * delta methods rest on IndexOf and treat its -1, no item that early, as the first position. The
 * session of the current item is kept between calls and looked up again once the item lies outside
 * it.
 */
#include "series/SerieCursorU.h"

#include <algorithm>
#include <utility>

#include "core/KestroDateUtils.h"
#include "reference/CustomAfterDateManagerU.h"

namespace kestro {

TSerieCursor::TSerieCursor(TAssetIdentifier AssetID, TCustomAfterDateManager& a_AfterDateManager)
    : m_AssetID(std::move(AssetID)), m_AfterDateManager(a_AfterDateManager) {}

// ---- Moving

bool TSerieCursor::NextAll() {
  // An empty series gets index -1 here but 0 in PriorAll, which therefore has to answer by Size.
  SetActualIndex(Size() - 1);
  return ActualIndex() >= 0;
}
bool TSerieCursor::PriorAll() {
  SetActualIndex(0);
  return Size() > 0;
}

int32_t TSerieCursor::NextN(int32_t offset) {
  // Of 10 items with the current one at 7, NextN(5) moves 2 and answers 2. A negative offset moves
  // nothing.
  const int32_t steps = std::min(offset, Size() - ActualIndex() - 1);
  if (steps <= 0) return 0;
  SetActualIndex(ActualIndex() + steps);
  return steps;
}
int32_t TSerieCursor::PriorN(int32_t offset) {
  const int32_t steps = std::min(offset, ActualIndex());
  if (steps <= 0) return 0;
  SetActualIndex(ActualIndex() - steps);
  return steps;
}

bool TSerieCursor::GoToIndex(int32_t nIndex) {
  if (nIndex < 0 || nIndex >= Size()) return false;
  SetActualIndex(nIndex);
  return true;
}

bool TSerieCursor::GoToQuoteID(const TQuoteIdentifier& a_QuoteID) {
  int32_t index = 0;
  const bool found = IndexOf(a_QuoteID, index);
  SetActualIndex(std::max(index, 0));
  return found;
}

bool TSerieCursor::DeltaBetweenActualData(const TQuoteIdentifier& QuoteID, int32_t& delta) const {
  constexpr int32_t kFarthest = 90'000'000;
  const bool found = IndexOf(QuoteID, delta);
  // A place of 3 with the current item at 10 gives -7. The cursor itself does not move.
  delta = std::clamp(std::max(delta, 0) - ActualIndex(), -kFarthest, kFarthest);
  return found;
}
bool TSerieCursor::DeltaBetweenFirstData(const TQuoteIdentifier& QuoteID, int32_t& delta) const {
  const bool found = IndexOf(QuoteID, delta);
  delta = std::max(delta, 0) - FirstIndex();
  return found;
}

// ---- Sessions

TMarketSession TSerieCursor::MarketSession() {
  const TDateTime date = Date();
  if (IsDayOrLongerLevel(DataSerieID().Level)) {
    if (m_MarketSession.dtMarket != date) {
      m_AfterDateManager.GetSessionForDateMarket(date, m_AssetID.nBolsa, m_MarketSession,
                                                 m_AssetID.strTicker);
    }
    return m_MarketSession;
  }
  // The main session is half open: dtStartAfter itself is no longer in it.
  const bool isInSession = CompareDateTimeMs(date, m_MarketSession.dtStart) >= 0 &&
                           CompareDateTimeMs(date, m_MarketSession.dtStartAfter) < 0;
  if (!isInSession && !m_MarketSession.IsInAfterMarket(date))
    m_AfterDateManager.GetSession(date, m_AssetID.nBolsa, m_MarketSession, m_AssetID.strTicker);
  return m_MarketSession;
}

TDateTime TSerieCursor::DateOfSession() {
  // An intraday item at 02:00, in a session that started at 18:00 the day before, belongs to the
  // day before.
  return IsDayOrLongerLevel(DataSerieID().Level) ? Date() : DatePartOf(MarketSession().dtStart);
}

}  // namespace kestro
