#include "indicators/StrategyDataU.h"

#include <algorithm>
#include <utility>

namespace kestro {

void TTradeStrategyData::NotifyTradeStrategy(IndicatorTradeResultRec Result) {
  const size_t kind = std::min(static_cast<size_t>(Result.Side), m_lstTrades.size() - 1);
  std::vector<TradeStgRec>& trades = m_lstTrades[kind];
  m_arNotified[kind] = true;
  // The trades from that position on. Without any, the one there stays.
  const size_t kept = Result.Index < 0 ? 0 : static_cast<size_t>(Result.Index) + Result.Serie.empty();
  if (trades.size() > kept) trades.resize(kept);
  if (Result.Index >= 0) std::ranges::move(Result.Serie, std::back_inserter(trades));
  if (!m_bOptimizer) return NotifyNewTrades(Result.Index);
  if (std::ranges::find(m_arNotified, false) != m_arNotified.end()) return;
  SetLoadingProgress(100);
  NotifyNewTrades(0);
}

// Variables behind the new ones stay.
void TTradeStrategyData::NotifyStrategyXRay(IndicatorXRaysRec Result) {
  if (m_lstXRayVars.size() < Result.lstVars.size()) m_lstXRayVars.resize(Result.lstVars.size());
  std::ranges::move(Result.lstVars, m_lstXRayVars.begin());
  NotifyNewTrades(0);
}

void TSelectStrategyData::NotifySelectStrategy(IndicatorSelectResultRec Result) {
  m_bSelected = Result.Selected;
  NotifyNewData(0, "TSelectStrategyData.NotifyNewSelection: ", false);
}

}  // namespace kestro
