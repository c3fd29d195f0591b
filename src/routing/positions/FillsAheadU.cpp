#include "routing/positions/FillsAheadU.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

#include "core/MathUtilsU.h"
#include "records/KrellOrderRecords.h"

namespace kestro {

std::vector<TFill> NewFills(const KrellOrderRec& Report, std::optional<int64_t> nKnownQtd,
                            int64_t nKnownEventID) {
  using enum TKrellExecType;
  const TKrellExecType type = Report.ExecType;
  const bool isTakenBack = IsTakenBack(type);
  const bool isTrade = isTakenBack || type == PartialFill || type == Fill || type == Trade;
  if (Report.Side != TKrellOrderSide::Buy && Report.Side != TKrellOrderSide::Sell) return {};
  const int64_t sign = Report.Side == TKrellOrderSide::Buy ? 1 : -1;

  std::vector<TFill> fills;
  const auto fill = [&](int64_t quantity) {
    return TFill{.nQtd = sign * quantity,
                 .nEventID = Report.nEventID,
                 .nEventBefore = nKnownEventID,
                 .Age = Report.Age};
  };
  int64_t known = nKnownQtd.value_or(Report.nCumQtd);
  if (!nKnownQtd && isTrade) {
    const int64_t first = Report.lstReplaced.empty() ? known : Report.lstReplaced.front().nCumQtd;
    for (const KrellTradeRec& trade : Report.lstTrade | std::views::reverse) {
      if (known < first) break;
      known = SubtractWrapping(known, trade.nQtd);
    }
    known = std::min(known, first);
  }
  for (const KrellFillRec& replaced : Report.lstReplaced) {
    if (replaced.nCumQtd <= known) continue;
    fills.push_back(
        {.nQtd = sign * (replaced.nCumQtd - known), .nEventID = replaced.nEventID, .Age = replaced.Age});
    known = replaced.nCumQtd;
  }
  int64_t left = SubtractWrapping(Report.nCumQtd, known);
  if (left == 0 || (left < 0 && !isTakenBack)) return fills;  // a late report takes nothing back

  std::vector<TFill> last;  // the newest first
  for (auto trade = Report.lstTrade.rbegin(); trade != Report.lstTrade.rend(); ++trade) {
    if (trade->nQtd <= 0 || trade->nQtd >= left) break;
    if (trade->TradeType != TExecutionType::extTrade) continue;
    last.push_back(fill(trade->nQtd));
    left -= trade->nQtd;
  }
  last.push_back(fill(left));
  if (isTrade) last.front().nEventBefore.reset();
  fills.insert(fills.end(), last.rbegin(), last.rend());
  return fills;
}

bool TFillsAhead::IsContained(const TFill& Fill) const {
  if (Fill.Age.nArrival < m_nArrivalLacked) return true;
  return IsNumbered(Fill) ? Fill.nEventID <= m_nEventPosition : Fill.Age.nArrival < m_nArrivalAnew;
}

// They begin anew with each login and each day, of which messages tell before anybody else. What was traded
// until then is part of each position that comes with a newer event.
bool TFillsAhead::HasNewestNumbers(const TPositionAge& Age) {
  if (Age.HasNumbersOf(m_Numbered)) return true;
  if (Age.IsOlderThan(m_Numbered)) return false;
  m_Numbered = Age;
  m_nEventPosition = m_nEventReported = -1;
  for (TFill& fill : m_Fills) fill.nEventID = std::min<int64_t>(fill.nEventID, 1);
  return true;
}

void TFillsAhead::Add(TFill Fill, int64_t nClock) {
  if (!HasNewestNumbers(Fill.Age)) Fill.nEventID = std::min<int64_t>(Fill.nEventID, 1);
  if (IsNumbered(Fill)) m_Expected.clear();
  if (IsContained(Fill) || WasExpected(Fill, nClock)) return;
  // A position that has it comes with a later event than all that were told before.
  if (Fill.nEventID > 0 && Fill.nEventBefore)
    Fill.nEventID =
        std::min(Fill.nEventID, std::max({*Fill.nEventBefore, m_nEventReported, m_nEventPosition}) + 1);
  m_nEventReported = std::max(m_nEventReported, Fill.nEventID);
  auto place = m_Fills.end();  // those that a reload has held back come late
  while (place != m_Fills.begin() && std::prev(place)->nEventID > Fill.nEventID) --place;
  m_Fills.insert(place, Fill);
  m_nSum = AddWrapping(m_nSum, Fill.nQtd);
  m_nClockAdded = nClock;
}

bool TFillsAhead::WasExpected(const TFill& Fill, int64_t nClock) {
  DropUnexplained(nClock);
  // A position that came before the order was sent has nothing of it: else who closes sells it all again.
  const auto change =
      std::ranges::find_if(m_Expected, [&](const TChange& each) { return each.nClock >= Fill.nClockSent; });
  if (change == m_Expected.end()) return false;
  change->nQtd = SubtractWrapping(change->nQtd, Fill.nQtd);  // it may have changed by several at once
  if (change->nQtd == 0) m_Expected.erase(change);
  return true;
}

// Reports come in their order. When one is missing, nothing is known of those that are expected behind it:
// the position is right as it is.
void TFillsAhead::DropUnexplained(int64_t nClock) {
  if (!m_Expected.empty() && nClock - m_Expected.front().nClock > kReportTime) m_Expected.clear();
}

int64_t TFillsAhead::Forget(TFills::const_iterator End) {
  int64_t sum = 0;
  for (auto fill = m_Fills.cbegin(); fill != End; ++fill) sum = AddWrapping(sum, fill->nQtd);
  m_Fills.erase(m_Fills.cbegin(), End);
  m_nSum = SubtractWrapping(m_nSum, sum);
  return sum;
}

void TFillsAhead::PositionChanged(int64_t nChange, int64_t nEventID, const TPositionAge& Age,
                                  int64_t nClock) {
  if (!HasNewestNumbers(Age)) nEventID = -1;
  m_nEventPosition = nEventID;
  m_bAwaited = false;
  if (std::exchange(m_bAnew, false)) {
    m_nArrivalAnew = Age.nArrival;
    const auto kept =
        std::ranges::stable_partition(m_Fills, [this](const TFill& fill) { return IsContained(fill); });
    Forget(kept.begin());
    return;
  }
  if (nEventID > 0 && m_nEventReported > 0) {
    Forget(std::ranges::find_if(m_Fills, [=](const TFill& fill) { return fill.nEventID > nEventID; }));
    return;
  }
  if (nChange == 0) return;

  // The first ones that make up the change, or all.
  int64_t left = nChange;
  auto end = m_Fills.cbegin();
  for (; left != 0 && end != m_Fills.cend(); ++end) left = SubtractWrapping(left, end->nQtd);
  if (left != 0 && !m_Fills.empty() && Age.IsOlderThan(m_Fills.back().Age)) {
    // It is older than what is known, as those that come behind a list. Others follow: what is held stays.
    m_Fills.push_front({.nQtd = SubtractWrapping(0, nChange), .Age = Age});
    m_nSum = SubtractWrapping(m_nSum, nChange);
    return;
  }
  Forget(end);
  DropUnexplained(nClock);
  if (left != 0) m_Expected.push_back({left, nClock});
}

void TFillsAhead::BeginAnew() {
  m_bAnew = true;
  m_Expected.clear();
}

void TFillsAhead::PositionLacks(uint64_t nArrival) {
  BeginAnew();
  m_nArrivalLacked = nArrival;
}

void TFillsAhead::AwaitPosition() {
  BeginAnew();
  m_bAwaited = true;
  m_nEventPosition = m_nEventReported = -1;
}

void TFillsAhead::Take(const TFillsAhead& Other, int64_t nClock) {
  for (const TFill& fill : Other.m_Fills) Add(fill, nClock);
}

int64_t TFillsAhead::DropOld(int64_t nClock) { return IsOld(nClock) ? Forget(m_Fills.cend()) : 0; }

}  // namespace kestro
