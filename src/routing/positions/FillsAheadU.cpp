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

constexpr size_t kMostReadings = 32;

int64_t Nanoseconds(const std::atomic<std::chrono::milliseconds>& time) {
  return std::chrono::nanoseconds(time.load()).count();
}

template <class Steps>
int64_t SumOf(const Steps& steps) {
  int64_t sum = 0;
  for (const auto& step : steps) sum = AddWrapping(sum, step.nQtd);
  return sum;
}

// Takes the first steps away that make up the sum, if any do.
template <class Steps>
bool TakeSum(Steps& steps, int64_t sum) {
  for (auto step = steps.begin(); step != steps.end(); ++step) {
    sum = SubtractWrapping(sum, step->nQtd);
    if (sum != 0) continue;
    steps.erase(steps.begin(), std::next(step));
    return true;
  }
  return false;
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

// ---- One reading

bool TFillsAhead::TReading::IsLike(const TReading& Other) const {
  return std::ranges::equal(Fills, Other.Fills, {}, &TFill::nQtd, &TFill::nQtd) &&
         std::ranges::equal(Changes, Other.Changes, {}, &TChange::nQtd, &TChange::nQtd);
}

void TFillsAhead::TReading::Add(const TFill& Fill) {
  // Those that a reload has held back come late. What only a list tells of was traded before the login.
  auto place = Fill.bListed ? Fills.begin() : Fills.end();
  while (place != Fills.begin() && std::prev(place)->nEventID > Fill.nEventID) --place;
  Fills.insert(place, Fill);
  CancelOut();
}

void TFillsAhead::TReading::Add(const TChange& Change) {
  Changes.push_back(Change);
  CancelOut();
}

void TFillsAhead::TReading::CancelOut() {
  if (!IsTorn()) return;
  const auto takeFrom = [](auto& longer, auto& shorter) {
    if (!TakeSum(longer, SumOf(shorter))) return false;
    shorter.clear();
    return true;
  };
  if (Fills.size() >= Changes.size()) {
    takeFrom(Fills, Changes) || takeFrom(Changes, Fills);
  } else {
    takeFrom(Changes, Fills) || takeFrom(Fills, Changes);
  }
}

// ---- What is held

TFillsAhead::TContained TFillsAhead::IsContained(const TFill& Fill) const {
  using enum TContained;
  if (Fill.bListed) {
    if (Fill.dtTraded <= m_dtPosition) return Yes;
    if (m_nClockPosition >= 0 && Fill.nClockAfter > m_nClockPosition) return No;
    // Of a position that a list lacks, and of some others, the day of the last change is all there is.
    const bool isDated = m_dtPosition != std::floor(m_dtPosition);
    return !isDated && Fill.nClockAfter < m_nClockPosition - Nanoseconds(PositionTime) ? Yes : Maybe;
  }
  if (Fill.Age.nArrival < m_nArrivalLacked) return Yes;
  if (IsNumbered(Fill)) return Fill.nEventID <= m_nEventPosition ? Yes : No;
  if (Fill.Age.nArrival < m_nArrivalAnew) return Yes;
  // Reports of what the first position of a login contains may still be on their way.
  const bool isInFirst = Fill.dtTraded != 0 && Fill.dtTraded <= m_dtAnew;
  return isInFirst || Fill.nClockAfter <= m_nClockUnexplained ? Maybe : No;
}

// Before the server has told of a position there is nothing that could contain a fill, however late it is.
bool TFillsAhead::IsDoubted(const TFill& Fill, int64_t nClock) const {
  if (m_bAnew && Fill.bListed && IsContained(Fill) == TContained::Maybe) return true;
  return m_nClockPosition >= 0 && !m_bAwaited && !IsNumbered(Fill) &&
         nClock - Fill.nClockTold > Nanoseconds(PositionTime);
}

bool TFillsAhead::IsOver(const TFill& Fill, int64_t nClock) {
  return Fill.nClockKept != 0 && nClock - Fill.nClockKept > Nanoseconds(PositionTime);
}

TFillsAhead::TRange TFillsAhead::RangeOf(const TReading& Reading, int64_t nClock) const {
  int64_t sum = 0;
  TRange range{INT64_MAX, INT64_MIN};
  const auto include = [&] { range = {std::min(range.nLow, sum), std::max(range.nHigh, sum)}; };
  const bool isTorn = Reading.IsTorn();
  for (const TFill& fill : Reading.Fills | std::views::reverse) {
    if (isTorn || IsDoubted(fill, nClock)) include();  // it may be contained, and all before it
    if (IsOver(fill, nClock)) break;
    sum = AddWrapping(sum, fill.nQtd);
  }
  // A position that ends as it was need not be told. One with some of the fills would have changed by them:
  // another reading lacks these.
  if (sum == 0 && !isTorn) return {};
  include();
  return range;
}

TFillsAhead::TRange TFillsAhead::Range(int64_t nClock) const {
  TRange all{INT64_MAX, INT64_MIN};
  for (const TReading& reading : m_Readings) {
    const TRange range = RangeOf(reading, nClock);
    all = {std::min(all.nLow, range.nLow), std::max(all.nHigh, range.nHigh)};
  }
  return all;
}

// ---- What the server tells

// Events begin anew with each login and each day, of which messages tell before anybody else. What was traded
// until then is part of each position that comes with a newer event.
bool TFillsAhead::HasNewestNumbers(const TPositionAge& Age) {
  if (Age.HasNumbersOf(m_Numbered)) return true;
  if (Age.IsOlderThan(m_Numbered)) return false;
  m_Numbered = Age;
  m_nEventPosition = m_nEventReported = -1;
  for (TReading& reading : m_Readings) {
    for (TFill& fill : reading.Fills) fill.nEventID = std::min<int64_t>(fill.nEventID, 1);
  }
  return true;
}

void TFillsAhead::Add(TFill Fill, int64_t nClock) {
  if (!HasNewestNumbers(Fill.Age)) Fill.nEventID = std::min<int64_t>(Fill.nEventID, 1);
  if (IsNumbered(Fill)) {
    for (TReading& reading : m_Readings) reading.Changes.clear();
  }
  const TContained contained = IsContained(Fill);
  if (contained == TContained::Yes) return;
  Fill.nClockTold = nClock;
  // A position that has it comes with a later event than all that were told before.
  if (Fill.nEventID > 0 && Fill.nEventBefore)
    Fill.nEventID =
        std::min(Fill.nEventID, std::max({*Fill.nEventBefore, m_nEventReported, m_nEventPosition}) + 1);
  m_nEventReported = std::max(m_nEventReported, Fill.nEventID);

  DropChanges(nClock - Nanoseconds(ReportTime), true);
  // A position that came before the trade has nothing of it. Another report may still tell why it has
  // changed.
  const auto isOvertaken = [&](const TReading& reading) {
    return !reading.Changes.empty() && reading.Changes.front().nClock < Fill.nClockAfter;
  };
  if (std::ranges::all_of(m_Readings, isOvertaken))
    m_nClockUnexplained = m_Readings.front().Changes.front().nClock;
  DropChanges(Fill.nClockAfter, false);
  // A position that has it has those before it as well. One that lacks some of a list lacks all of them.
  const bool isMaybe = contained == TContained::Maybe && !m_bAnew;
  const bool isInDoubt = isMaybe && Fill.bListed && std::ranges::any_of(m_Readings, &TReading::LacksListed);
  std::vector<TReading> without;
  for (TReading& reading : m_Readings) {
    const bool isFirst = Fill.bListed ? !reading.LacksListed()
                                      : reading.Fills.empty() || Fill.nClockAfter <= m_nClockUnexplained;
    if (isMaybe && isFirst) without.push_back(reading);
    if (!isInDoubt || !isFirst) reading.Add(Fill);
  }
  std::ranges::move(without, std::back_inserter(m_Readings));
  KeepFitting(nClock);
}

void TFillsAhead::PositionTold(TPositionChange Change, int64_t nClock) {
  if (!HasNewestNumbers(Change.Age)) Change.nEventID = -1;
  m_nEventPosition = Change.nEventID;
  m_dtPosition = Change.dtChanged;
  m_nClockPosition = nClock;
  m_bAwaited = false;
  if (std::exchange(m_bAnew, false)) {
    m_nArrivalAnew = Change.Age.nArrival;
    m_dtAnew = Change.dtChanged;
    DropContained();
  } else if (Change.nEventID > 0 && m_nEventReported > 0) {
    for (TReading& reading : m_Readings) {
      std::erase_if(reading.Fills, [&](const TFill& fill) {
        return fill.bListed ? IsContained(fill) == TContained::Yes : fill.nEventID <= Change.nEventID;
      });
    }
  } else if (Change.nQtd != 0) {
    DropChanges(nClock - Nanoseconds(ReportTime), true);
    TakeChange({Change.nQtd, nClock});
  }
  KeepFitting(nClock);
  for (TReading& reading : m_Readings) {
    for (TFill& fill : reading.Fills) {
      const bool isNewer = !Change.Age.IsOlderThan(fill.Age);
      if (isNewer && fill.nClockKept == 0 && IsDoubted(fill, nClock)) fill.nClockKept = nClock;
    }
  }
}

// By the first position of a login, or by a list that lacks it.
void TFillsAhead::DropContained() {
  std::vector<TReading> readings;
  for (TReading& reading : m_Readings) {
    reading.Changes.clear();
    std::erase_if(reading.Fills, [this](const TFill& fill) { return IsContained(fill) == TContained::Yes; });
    readings.push_back(reading);
    const auto isMaybe = [this](const TFill& fill) { return IsContained(fill) == TContained::Maybe; };
    std::erase_if(reading.Fills, [&](const TFill& fill) { return fill.bListed && isMaybe(fill); });
    readings.push_back(reading);
    while (!reading.Fills.empty() && isMaybe(reading.Fills.front())) {
      reading.Fills.erase(reading.Fills.begin());
      readings.push_back(reading);
    }
  }
  m_Readings = std::move(readings);
}

void TFillsAhead::TakeChange(const TChange& Change) {
  std::vector<TReading> readings;
  for (TReading& reading : m_Readings) {
    // It may have had those in doubt before, if that explains the change.
    const auto beginsInDoubt = [&](const TReading& each) {
      return !each.Fills.empty() && IsDoubted(each.Fills.front(), Change.nClock);
    };
    TReading rest = beginsInDoubt(reading) ? reading : TReading();
    while (beginsInDoubt(rest)) {
      const bool isOver = IsOver(rest.Fills.front(), Change.nClock);
      rest.Fills.erase(rest.Fills.begin());
      TReading other = rest;
      other.Add(Change);
      if (isOver || other.Changes.empty()) readings.push_back(std::move(other));
    }
    reading.Add(Change);
    readings.push_back(std::move(reading));
  }
  m_Readings = std::move(readings);
  for (TReading& reading : m_Readings) {
    for (TFill& fill : reading.Fills) fill.nClockTold = Change.nClock, fill.nClockKept = 0;
  }
}

// No report tells of the changes until then. What made them may be any of the first fills, or something else.
void TFillsAhead::DropChanges(int64_t nClockBefore, bool bPerhaps) {
  const auto isMeant = [=](const TChange& change) { return change.nClock < nClockBefore; };
  std::vector<TReading> readings;
  for (TReading& reading : m_Readings) {
    if (std::ranges::none_of(reading.Changes, isMeant)) {  // there may be thousands of fills
      readings.push_back(std::move(reading));
      continue;
    }
    if (bPerhaps) readings.push_back(reading);
    TReading rest{std::move(reading.Fills), std::move(reading.Changes)};
    std::erase_if(rest.Changes, isMeant);
    const size_t step = rest.Fills.size() / kMostReadings + 1;  // of thousands a few readings will do
    for (bool isLast = false; !isLast;) {
      readings.push_back(rest);
      readings.back().CancelOut();
      isLast = rest.Fills.empty();
      const auto count = static_cast<std::ptrdiff_t>(std::min(step, rest.Fills.size()));
      rest.Fills.erase(rest.Fills.begin(), rest.Fills.begin() + count);
    }
  }
  m_Readings = std::move(readings);
}

// Leaves out what does not fit the messages, and what says the same as another one.
void TFillsAhead::KeepFitting(int64_t nClock) {
  if (std::ranges::all_of(m_Readings, &TReading::IsTorn)) {
    for (TReading& reading : m_Readings) reading.bAlone = true;
    DropChanges(INT64_MAX, true);
  } else {
    const int64_t late = nClock - Nanoseconds(ReportTime);
    std::erase_if(m_Readings, [=](const TReading& reading) {
      return reading.IsTorn() && (!reading.bAlone || reading.Changes.front().nClock <= late);
    });
  }
  std::vector<TReading> readings;
  for (TReading& reading : m_Readings) {
    if (std::ranges::none_of(readings, [&](const TReading& other) { return other.IsLike(reading); }))
      readings.push_back(std::move(reading));
  }
  m_Readings = std::move(readings);
  if (m_Readings.size() <= kMostReadings) return;
  // The least and the most stay, and some between.
  std::ranges::sort(m_Readings, {}, [](const TReading& reading) { return SumOf(reading.Fills); });
  readings.clear();
  for (size_t i = 0; i < kMostReadings; ++i)
    readings.push_back(std::move(m_Readings[i * (m_Readings.size() - 1) / (kMostReadings - 1)]));
  m_Readings = std::move(readings);
}

void TFillsAhead::BeginAnew() {
  m_bAnew = true;
  for (TReading& reading : m_Readings) reading.Changes.clear();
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
  for (const TFill& fill : Other.m_Readings.front().Fills) Add(fill, fill.nClockTold);
}

}  // namespace kestro
