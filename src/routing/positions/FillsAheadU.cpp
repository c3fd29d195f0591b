#include "routing/positions/FillsAheadU.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <ranges>
#include <unordered_map>
#include <utility>

#include "core/MathUtilsU.h"
#include "records/KrellOrderRecords.h"

namespace kestro {
namespace {

constexpr int kNever = 1'000'000;  // more than there can be

int64_t Nanoseconds(const std::atomic<std::chrono::milliseconds>& time) {
  return std::chrono::nanoseconds(time.load()).count();
}

bool HasTime(TDateTime date) { return date != std::floor(date); }

// From when to when it can have been. Some dates have whole seconds.
std::pair<int64_t, int64_t> Milliseconds(TDateTime date) {
  const int64_t begin = std::llrint(date * 86'400'000);
  return {begin, begin + (begin % 1'000 == 0 ? 1'000 : 1)};
}

bool HaveSameTime(TDateTime one, TDateTime other) {
  const auto [begin, end] = Milliseconds(one);
  const auto [otherBegin, otherEnd] = Milliseconds(other);
  return HasTime(one) && begin < otherEnd && otherBegin < end;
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
  const TDateTime traded = trade != Report.lstTrade.rend() ? trade->dtDate : 0;
  // No trade says when another one was taken back.
  last.push_back(fill(left, left < 0 ? Report.dtLastUpdate : traded));
  if (isTrade) last.front().nEventBefore.reset();
  fills.insert(fills.end(), last.rbegin(), last.rend());
  return fills;
}

// ---- What a position contains

TFillsAhead::TContained TFillsAhead::IsContained(const TFill& Fill, const TTold& Told) {
  using enum TContained;
  if (Fill.nClockAfter > Told.nClock) return No;
  const int64_t event = Told.Change.nEventID;
  if (Fill.nEventID > 0 && event > 0 && Fill.Age.HasNumbersOf(Told.Change.Age)) {
    if (event >= Fill.nEventID) return Yes;
    // The event of a list that lacks the asset is one of others: it can contain later ones of this.
    const bool isPerhapsLater = Told.bLacked && Fill.Age.IsOlderThan(Told.Change.Age);
    if (!isPerhapsLater && event <= Fill.nEventBefore.value_or(Fill.nEventID)) return No;
  }
  int64_t age = Told.nClock - Fill.nClockTold;
  if (Fill.bListed && HasTime(Fill.dtTraded)) {
    const TDateTime changed = Told.Change.dtChanged;  // later than a fill: it has that
    if (Milliseconds(Fill.dtTraded).second <= Milliseconds(changed).first) return Yes;
    constexpr int64_t kTolerance = 2'000'000'000;  // of a clock that is worked out from the server's
    if (Fill.nClockAfter > 0) age = Told.nClock - Fill.nClockAfter - kTolerance;
    // Where positions have whole seconds, several fills can have the time of one.
    if (Told.bOfNewLogin && HaveSameTime(Fill.dtTraded, changed) && age > Nanoseconds(PositionTime) / 2)
      return Yes;
  }
  if (age < Nanoseconds(PositionTime)) return Maybe;
  return Told.bSilent || age < DoubtTime().count() ? Due : Yes;
}

// The same of the next position. It takes a step for each fill and no more.
TFillsAhead::TUntold TFillsAhead::Next(const TUntold& Untold, const TTold& Told) const {
  size_t least = 0, last = 0, due = 0, most = m_Fills.size();
  for (size_t i = m_Fills.size(); i > least; --i) {
    const TContained contained = IsContained(m_Fills[i - 1], Told);
    if (contained == TContained::Yes) least = i;
    if (contained == TContained::Due) due = std::max(due, i);
    if (contained == TContained::No) most = i - 1;
    // The first that was traded at the time of its last change is what has changed it.
    const TDateTime traded = m_Fills[i - 1].dtTraded;
    const bool isPerhapsThen = !HasTime(traded) && last == i + 1;
    if (Told.bOfNewLogin && (isPerhapsThen || HaveSameTime(traded, Told.Change.dtChanged))) last = i;
  }
  least = std::min(std::max(least, last), most);

  int any = std::ranges::min(Untold) + 1;  // it can't have fewer fills than the one before
  std::unordered_map<int64_t, int> same;   // by the difference between the position and its fills
  int64_t sum = 0;
  const auto forEach = [&](auto&& call) {
    sum = 0;
    for (size_t i = 0; i <= m_Fills.size(); ++i) {
      call(i);
      if (i < m_Fills.size()) sum = AddWrapping(sum, m_Fills[i].nQtd);
    }
  };
  const auto add = [&](size_t i) {
    int& fewest = same.try_emplace(sum, kNever).first->second;
    fewest = std::min(fewest, Untold[i]);
    any = std::min(any, Untold[i]);
  };
  if (Told.bOfNewLogin) forEach(add);
  TUntold next(Untold.size(), kNever);
  forEach([&](size_t i) {
    add(i);
    if (i < least || i > most) return;
    const auto found = same.find(SubtractWrapping(sum, Told.Change.nQtd));
    next[i] = any + !Told.bOfNewRun;
    if (found != same.end()) next[i] = std::min(next[i], found->second);
  });
  // One that would be late is no likelier than the others.
  const int others = *std::min_element(next.begin() + static_cast<std::ptrdiff_t>(due), next.end());
  for (size_t i = 0; i < due; ++i) next[i] += next[i] < others;
  return next;
}

std::pair<TFillsAhead::TUntold, bool> TFillsAhead::Last(int64_t nClock) const {
  TUntold untold = m_Untold;
  bool isAhead = false;
  for (size_t i = 1; i < m_Told.size(); ++i) {
    const int before = std::ranges::min(untold);
    untold = Next(untold, m_Told[i]);
    isAhead |= std::ranges::min(untold) > before && nClock - m_Told[i].nClock < Nanoseconds(ReportTime);
  }
  return {std::move(untold), isAhead};
}

// ---- What is held

TFillsAhead::TRange TFillsAhead::Range(int64_t nClock) const {
  auto [untold, isAhead] = Last(nClock);
  // Another one would have come by now. Before the first one, or a login's, nobody can say so.
  if (!isAhead && !m_bAwaited && m_Told.back().nClock >= 0) {
    TTold now = m_Told.back();
    now.nClock = nClock;
    now.Change.nQtd = 0;
    now.bOfNewLogin = now.bOfNewRun = false;
    now.bSilent = true;
    untold = Next(untold, now);
  }
  const int most = std::ranges::min(untold) + isAhead;
  TRange range{INT64_MAX, INT64_MIN};
  int64_t rest = 0;
  for (size_t i = untold.size(); i-- > 0;) {
    if (untold[i] <= most) range = {std::min(range.nLow, rest), std::max(range.nHigh, rest)};
    if (i > 0) rest = AddWrapping(rest, m_Fills[i - 1].nQtd);
  }
  return range;
}

// ---- What the server tells

void TFillsAhead::Add(TFill Fill, int64_t nClock) {
  Fill.nClockTold = nClock;
  // Those that a reload has held back come late, and lists tell of older ones.
  const auto isLater = [&](const TFill& other) {
    if (Fill.nEventID > 0 && Fill.Age.HasNumbersOf(other.Age)) return other.nEventID > Fill.nEventID;
    if (!Fill.bListed) return false;
    const bool areDated = HasTime(Fill.dtTraded) && HasTime(other.dtTraded);
    if (areDated && other.dtTraded != Fill.dtTraded) return other.dtTraded > Fill.dtTraded;
    return !other.bListed && other.Age.nLogin == Fill.Age.nLogin;
  };
  auto place = m_Fills.end();
  while (place != m_Fills.begin() && isLater(*std::prev(place))) --place;
  // News were traded after the position that the others are counted from. What lists tell may be part of it.
  const auto before = m_Untold.begin() + (place - m_Fills.begin());
  const TTold& told = m_Told.front();
  const bool isMaybe = Fill.bListed && (told.nClock < 0 || IsContained(Fill, told) != TContained::No);
  m_Untold.insert(before + 1, isMaybe ? *before : kNever);
  m_Fills.insert(place, Fill);
}

void TFillsAhead::PositionTold(const TPositionChange& Change, int64_t nClock) {
  if (std::exchange(m_bAwaited, false)) {
    // None could come until now: what it lacks is not late yet.
    const TUntold last = Last(nClock).first;
    const auto contained = std::ranges::min_element(last) - last.begin();
    std::for_each(m_Fills.begin() + contained, m_Fills.end(), [=](TFill& fill) { fill.nClockTold = nClock; });
  }
  m_Told.push_back(
      {Change, nClock, m_bNewLogin, std::exchange(m_bNewRun, false), std::exchange(m_bLacked, false)});
  Forget(nClock);
}

void TFillsAhead::Forget(int64_t nClock) {
  constexpr size_t kMostTold = 4;
  // Some milliseconds for a host that trades hundreds of times a second.
  constexpr size_t kMostSteps = 100'000;
  // What a lost line has swallowed comes with lists.
  const bool isListed = std::ranges::any_of(m_Told, [&](const TTold& told) {
    return told.bOfNewLogin && nClock - told.nClock <= Nanoseconds(PositionTime);
  });
  while (m_Told.size() > kMostTold) {
    TUntold next = Next(m_Untold, m_Told[1]);
    const bool isUnexplained = std::ranges::min(next) > std::ranges::min(m_Untold);
    const bool isNews = isListed || nClock - m_Told[1].nClock <= Nanoseconds(ReportTime);
    if (isNews && isUnexplained && m_Told.size() * m_Fills.size() <= kMostSteps) break;
    m_Untold = std::move(next);
    m_Told.erase(m_Told.begin());
  }
  // No position lacks what is that old.
  const int most = std::ranges::min(m_Untold) + 1;
  size_t old = 0;
  while (old < m_Fills.size() && m_Untold[old] > most &&
         m_Fills[old].nClockTold < nClock - Nanoseconds(PositionTime))
    ++old;
  m_Fills.erase(m_Fills.begin(), m_Fills.begin() + static_cast<std::ptrdiff_t>(old));
  m_Untold.erase(m_Untold.begin(), m_Untold.begin() + static_cast<std::ptrdiff_t>(old));
}

void TFillsAhead::AwaitPosition() {
  m_bAwaited = m_bNewLogin = true;
  m_bNewRun |= m_Told.back().nClock < 0 && m_Fills.empty();
}

void TFillsAhead::Take(const TFillsAhead& Other) {
  for (const TFill& fill : Other.m_Fills) Add(fill, fill.nClockTold);
}

}  // namespace kestro
