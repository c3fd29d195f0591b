#include "routing/positions/FillsAheadU.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <ranges>
#include <utility>

#include "core/MathUtilsU.h"
#include "records/KrellOrderRecords.h"

namespace kestro {
namespace {

int64_t Nanoseconds(const std::atomic<std::chrono::milliseconds>& time) {
  return std::chrono::nanoseconds(time.load()).count();
}

}  // namespace

std::vector<TFill> NewFills(const KrellOrderRec& Report, std::optional<int64_t> nKnownQtd,
                            int64_t nKnownEventID) {
  using enum TKrellExecType;
  const TKrellExecType type = Report.ExecType;
  const bool isTakenBack = IsTakenBack(type);
  const bool isTrade = isTakenBack || type == PartialFill || type == Fill || type == Trade;
  if (Report.Side != TKrellOrderSide::Buy && Report.Side != TKrellOrderSide::Sell) return {};
  const int64_t sign = Report.Side == TKrellOrderSide::Buy ? 1 : -1;

  std::vector<TFill> fills;
  const auto fill = [&](int64_t quantity, TDateTime date) {
    return TFill{.nQtd = sign * quantity,
                 .nEventID = Report.nEventID,
                 .nEventBefore = nKnownEventID,
                 .Age = Report.Age,
                 .dtTraded = date};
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
  auto trade = Report.lstTrade.rbegin();
  for (; trade != Report.lstTrade.rend(); ++trade) {
    if (trade->nQtd <= 0 || trade->nQtd >= left) break;
    if (trade->TradeType != TExecutionType::extTrade) continue;
    last.push_back(fill(trade->nQtd, trade->dtDate));
    left -= trade->nQtd;
  }
  last.push_back(fill(left, trade != Report.lstTrade.rend() ? trade->dtDate : 0));
  if (isTrade) last.front().nEventBefore.reset();
  fills.insert(fills.end(), last.rbegin(), last.rend());
  return fills;
}

bool TFillsAhead::IsContained(const TFill& Fill) const {
  if (Fill.bListed) {
    // Of a position that a list lacks, and of some others, the day of the last change is all there is.
    const bool isDated = m_dtPosition != std::floor(m_dtPosition);
    const bool isOld = Fill.nClockAfter < m_nClockPosition - Nanoseconds(PositionTime);
    return Fill.dtTraded <= m_dtPosition || (!isDated && isOld);
  }
  if (Fill.Age.nArrival < m_nArrivalLacked) return true;
  return IsNumbered(Fill) ? Fill.nEventID <= m_nEventPosition : Fill.Age.nArrival < m_nArrivalAnew;
}

// Before the server has told of a position there is nothing that could contain a fill, however late it is.
bool TFillsAhead::IsDoubted(const TFill& Fill, int64_t nClock) const {
  if (Fill.bDoubted || (Fill.bListed && Fill.nClockAfter <= m_nClockPosition)) return true;
  if (m_nClockPosition < 0) return Fill.bListed;
  return !m_bAwaited && !IsNumbered(Fill) && nClock - Fill.nClockTold > Nanoseconds(PositionTime);
}

bool TFillsAhead::IsOver(const TFill& Fill, int64_t nClock) {
  return Fill.nClockKept != 0 && nClock - Fill.nClockKept > Nanoseconds(PositionTime);
}

TFillsAhead::TSums TFillsAhead::Sums(int64_t nClock) const {
  TSums sums;
  for (const TFill& fill : m_Fills) {
    if (IsOver(fill, nClock)) continue;
    sums.nAll = AddWrapping(sums.nAll, fill.nQtd);
    if (!IsDoubted(fill, nClock)) sums.nSure = AddWrapping(sums.nSure, fill.nQtd);
  }
  return sums;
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
  if (IsNumbered(Fill)) {
    m_Expected.clear();
    m_nClockUnexplained = -1;
  }
  if (IsContained(Fill) || WasExpected(Fill, nClock)) return;
  Fill.bDoubted |= Fill.nClockAfter <= m_nClockUnexplained || MayBeInFirst(Fill);
  Fill.nClockTold = nClock;
  // A position that has it comes with a later event than all that were told before.
  if (Fill.nEventID > 0 && Fill.nEventBefore)
    Fill.nEventID =
        std::min(Fill.nEventID, std::max({*Fill.nEventBefore, m_nEventReported, m_nEventPosition}) + 1);
  m_nEventReported = std::max(m_nEventReported, Fill.nEventID);
  auto place = m_Fills.end();  // those that a reload has held back come late
  while (place != m_Fills.begin() && std::prev(place)->nEventID > Fill.nEventID) --place;
  m_Fills.insert(place, Fill);
}

bool TFillsAhead::WasExpected(const TFill& Fill, int64_t nClock) {
  DropUnexplained(nClock);
  // A position that came before the trade has nothing of it: else who closes sells it all again.
  const auto change =
      std::ranges::find_if(m_Expected, [&](const TChange& each) { return each.nClock >= Fill.nClockAfter; });
  if (change == m_Expected.end()) return false;
  change->nQtd = SubtractWrapping(change->nQtd, Fill.nQtd);  // it may have changed by several at once
  if (change->nQtd == 0) m_Expected.erase(change);
  return true;
}

// Reports come in their order. When one is missing, nothing is known of those that are expected behind it.
void TFillsAhead::DropUnexplained(int64_t nClock) {
  if (m_Expected.empty() || nClock - m_Expected.front().nClock <= Nanoseconds(ReportTime)) return;
  m_nClockUnexplained = m_Expected.back().nClock;
  m_Expected.clear();
}

void TFillsAhead::PositionTold(TPositionChange Change, int64_t nClock) {
  if (!HasNewestNumbers(Change.Age)) Change.nEventID = -1;
  m_nEventPosition = Change.nEventID;
  m_dtPosition = Change.dtChanged;
  m_nClockPosition = nClock;
  m_bAwaited = false;
  std::erase_if(m_Fills, [=](const TFill& fill) { return IsOver(fill, nClock); });
  if (std::exchange(m_bAnew, false)) {
    m_nArrivalAnew = Change.Age.nArrival;
    std::erase_if(m_Fills, [this](const TFill& fill) { return IsContained(fill); });
    // Reports of what it contains may still be on their way: only their dates tell.
    m_dtAnew = Change.dtChanged;
    for (TFill& fill : m_Fills) fill.bDoubted |= MayBeInFirst(fill);
    return;
  }
  if (Change.nEventID > 0 && m_nEventReported > 0) {
    std::erase_if(m_Fills, [&](const TFill& fill) {
      return fill.bListed ? IsContained(fill) : fill.nEventID <= Change.nEventID;
    });
  } else if (Change.nQtd != 0) {
    return TakeChange(Change, nClock);
  }
  for (TFill& fill : m_Fills) {
    if (fill.nClockKept == 0 && IsDoubted(fill, nClock)) fill.nClockKept = nClock;
  }
}

// How many of the first fills make up the change; 0 when they don't.
size_t TFillsAhead::CountIn(int64_t nChange, bool bWithDoubted, int64_t nClock) const {
  for (size_t i = 0; i < m_Fills.size(); ++i) {
    if (!bWithDoubted && IsDoubted(m_Fills[i], nClock)) continue;
    nChange = SubtractWrapping(nChange, m_Fills[i].nQtd);
    if (nChange == 0) return i + 1;
  }
  return 0;
}

void TFillsAhead::TakeChange(const TPositionChange& Change, int64_t nClock) {
  const size_t all = CountIn(Change.nQtd, true, nClock), sure = CountIn(Change.nQtd, false, nClock);
  if (all != 0 || sure != 0) {
    // Where both may be what has changed it, those between stay in doubt.
    const size_t most = std::max(all, sure), least = all != 0 && sure != 0 ? std::min(all, sure) : most;
    for (size_t i = least; i < most; ++i) m_Fills[i].bDoubted = true;
    m_Fills.erase(m_Fills.begin(), m_Fills.begin() + static_cast<std::ptrdiff_t>(least));
    for (TFill& fill : m_Fills) fill.nClockTold = nClock, fill.nClockKept = 0;
    m_nClockUnexplained = all == sure ? -1 : nClock;
    return;
  }
  if (!m_Fills.empty() && Change.Age.IsOlderThan(m_Fills.back().Age)) {
    // It is older than what is known, as those that come behind a list. Others follow: what is held stays.
    m_Fills.push_front({.nQtd = SubtractWrapping(0, Change.nQtd), .Age = Change.Age, .nClockTold = nClock});
    return;
  }
  int64_t left = Change.nQtd;
  for (const TFill& fill : m_Fills) {
    if (!fill.bDoubted) left = SubtractWrapping(left, fill.nQtd);
  }
  m_Fills.clear();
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

void TFillsAhead::Take(const TFillsAhead& Other) {
  for (const TFill& fill : Other.m_Fills) Add(fill, fill.nClockTold);
}

}  // namespace kestro
