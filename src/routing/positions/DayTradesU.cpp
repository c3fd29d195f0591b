/*
 * Keeps trades in a map by time and arrival, and for each order the iterators to its own. Each
 * entry stores the running totals up to itself, and m_Uncounted marks the first whose totals are
 * stale. Changes move that mark, and Statistics() counts on from there.
 */
#include "routing/positions/DayTradesU.h"

#include <algorithm>
#include <iterator>

#include "core/FreeLater.h"
#include "core/KestroDateUtils.h"

namespace kestro {

bool TDayTrades::Add(PositionTradeRec Trade) {
  std::vector<TTrades::iterator>& own = m_ByOrder[Trade.strClOrdID];
  const int64_t time = DateTimeToMs(Trade.dtDate);
  // Keeps an order's trades in the sequence of their reports: behind one at 1000 ms, one dated 990
  // gets 1000 and a higher turn.
  const TKey key(own.empty() ? time : std::max(time, own.back()->first.first), ++m_nLastTurn);
  own.push_back(m_Trades.emplace(key, TEntry{std::move(Trade)}).first);
  if (m_Uncounted == m_Trades.end() || key < m_Uncounted->first) m_Uncounted = own.back();
  return own.back() == std::prev(m_Trades.end());
}

bool TDayTrades::Cut(TOrders::iterator order, size_t nKept) {
  std::vector<TTrades::iterator>& own = order->second;
  const bool hasOthers = own.size() > nKept;
  for (; own.size() > nKept; own.pop_back()) {
    const auto trade = own.back();
    // Totals behind this trade include it and must be made again; the mark must also leave the
    // entry before it is erased.
    if (m_Uncounted == m_Trades.end() || trade->first <= m_Uncounted->first) m_Uncounted = std::next(trade);
    m_Trades.erase(trade);
  }
  if (own.empty()) m_ByOrder.erase(order);
  return hasOthers;
}

void TDayTrades::MoveTo(std::deque<PositionTradeRec>& lstTrades) {
  for (auto& [key, entry] : m_Trades) lstTrades.push_back(std::move(entry.Trade));
  Clear();
}

void TDayTrades::Clear() {
  FreeLater(m_ByOrder, m_Trades);
  m_Uncounted = m_Trades.end();
}

void TDayTrades::BeginWith(const TTradeStatistics& Carried) {
  if (Carried == m_Carried) return;
  m_Carried = Carried;
  m_Uncounted = m_Trades.begin();
}

const TTradeStatistics& TDayTrades::Statistics() const {
  const TTradeStatistics* until =
      m_Uncounted == m_Trades.begin() ? &m_Carried : &std::prev(m_Uncounted)->second.Until;
  // With five trades counted and a new one in third place, this starts from the second's totals
  // and makes four.
  for (; m_Uncounted != m_Trades.end(); ++m_Uncounted) {
    const auto& [trade, its] = m_Uncounted->second;
    its = *until;
    its.Add(trade.Side, trade.nQtd, trade.dPrice);
    until = &its;
  }
  return *until;
}

}  // namespace kestro
