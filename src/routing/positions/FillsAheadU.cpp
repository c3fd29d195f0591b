#include "routing/positions/FillsAheadU.h"

#include <algorithm>
#include <utility>

#include "core/MathUtilsU.h"
#include "records/KrellOrderRecords.h"

namespace kestro {

std::vector<TFill> NewFills(const KrellOrderRec& Report, std::optional<int64_t> nKnownQtd) {
  using enum TKrellExecType;
  const TKrellExecType type = Report.ExecType;
  const bool isTakenBack = type == TradeCancel || type == TradeCorrect;
  const bool isTrade = isTakenBack || type == PartialFill || type == Fill || type == Trade;
  if (Report.Side != TKrellOrderSide::Buy && Report.Side != TKrellOrderSide::Sell) return {};
  const int64_t sign = Report.Side == TKrellOrderSide::Buy ? 1 : -1;

  std::vector<TFill> fills;
  int64_t known = nKnownQtd.value_or(Report.nCumQtd);
  if (!nKnownQtd && isTrade && !Report.lstTrade.empty()) known -= Report.lstTrade.back().nQtd;
  for (const KrellFillRec& replaced : Report.lstReplaced) {
    if (replaced.nCumQtd <= known) continue;
    fills.push_back({sign * (replaced.nCumQtd - known), replaced.nEventID});
    known = replaced.nCumQtd;
  }
  int64_t left = SubtractWrapping(Report.nCumQtd, known);
  if (left == 0 || (left < 0 && !isTakenBack)) return fills;  // a late report takes nothing back

  std::vector<TFill> last;  // the newest first
  for (auto trade = Report.lstTrade.rbegin(); trade != Report.lstTrade.rend(); ++trade) {
    if (trade->nQtd <= 0 || trade->nQtd >= left) break;
    if (trade->TradeType != TExecutionType::extTrade) continue;
    last.push_back({sign * trade->nQtd});
    left -= trade->nQtd;
  }
  last.push_back({sign * left});
  if (isTrade) last.front().nEventID = Report.nEventID;
  fills.insert(fills.end(), last.rbegin(), last.rend());
  return fills;
}

void TFillsAhead::Add(TFill Fill, int64_t nClock) {
  if (!Lacks(Fill) && (WasExpected(Fill, nClock) || Contains(Fill))) return;
  m_Fills.push_back({Fill, nClock});
}

bool TFillsAhead::WasExpected(const TFill& Fill, int64_t nClock) {
  while (!m_Expected.empty() && nClock - m_Expected.front().nClock > kReportTime) m_Expected.pop_front();
  // A position that came before the order was sent has nothing of it: else who closes sells it all again.
  const auto change =
      std::ranges::find_if(m_Expected, [&](const TStep& step) { return step.nClock >= Fill.nClockSent; });
  if (change == m_Expected.end()) return false;
  int64_t& left = change->Fill.nQtd;  // a position may have changed by several at once
  left = SubtractWrapping(left, Fill.nQtd);
  if (left == 0) m_Expected.erase(change);
  return true;
}

void TFillsAhead::PositionChanged(int64_t nChange, int64_t nEventID, int64_t nClock) {
  m_nLastEventID = nEventID;
  const auto take = [&](const TStep& step) { nChange = SubtractWrapping(nChange, step.Fill.nQtd); };
  std::erase_if(m_Fills, [&](const TStep& step) {
    const bool isContained = Contains(step.Fill) || step.nClock < m_nClockAwaited;
    if (isContained) take(step);
    return isContained;
  });
  const bool isAnew = std::exchange(m_nClockAwaited, 0) != 0;
  if (nChange == 0) return;

  // The first ones that make up the rest, or all.
  auto last = m_Fills.begin();
  for (; last != m_Fills.end() && nChange != 0; ++last) {
    if (!Lacks(last->Fill)) take(*last);
  }
  m_Fills.erase(std::remove_if(m_Fills.begin(), last, [&](const TStep& step) { return !Lacks(step.Fill); }),
                last);
  if (nChange != 0 && !isAnew) m_Expected.push_back({{nChange, nEventID}, nClock});
}

void TFillsAhead::AwaitPosition(int64_t nClock) {
  m_nClockAwaited = nClock;
  m_nLastEventID = -1;
  m_Expected.clear();
}

void TFillsAhead::PositionLacks() {
  std::erase_if(m_Fills, [this](const TStep& step) { return step.nClock < m_nClockAwaited; });
  m_nClockAwaited = 0;
}

void TFillsAhead::BeginDay() {
  m_nLastEventID = -1;
  for (TStep& step : m_Fills) step.Fill.nEventID = -1;
}

void TFillsAhead::Take(const TFillsAhead& Other) {
  m_Fills.insert(m_Fills.end(), Other.m_Fills.begin(), Other.m_Fills.end());
  m_Expected.insert(m_Expected.end(), Other.m_Expected.begin(), Other.m_Expected.end());
}

int64_t TFillsAhead::Sum(int64_t nClock) const {
  int64_t sum = 0;
  for (const TStep& step : m_Fills) {
    if (!IsOld(step, nClock)) sum = AddWrapping(sum, step.Fill.nQtd);
  }
  return sum;
}

int64_t TFillsAhead::DropOld(int64_t nClock) {
  int64_t sum = 0;
  std::erase_if(m_Fills, [&](const TStep& step) {
    const bool isOld = IsOld(step, nClock);
    if (isOld) sum = AddWrapping(sum, step.Fill.nQtd);
    return isOld;
  });
  return sum;
}

}  // namespace kestro
