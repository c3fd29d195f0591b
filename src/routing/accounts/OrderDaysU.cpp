#include "routing/accounts/OrderDaysU.h"

#include <algorithm>
#include <ranges>

#include "core/KestroDateUtils.h"
#include "routing/accounts/IAccountBroker.h"

namespace kestro {
namespace {

constexpr int64_t kYear = 365;

bool IsUnsent(const TOrderRequestRec& window) { return !window.IsOnItsWay(); }

}  // namespace

// ---- Days

void TOrderDays::Begin(int64_t nDay, TMessageID nFirstRequest) {
  const int64_t first = std::min(nDay, m_nToday);
  m_nMissedSince = m_nMissedSince != 0 ? std::min(m_nMissedSince, first) : first;
  // The days since then are to be loaded as history.
  std::erase_if(m_lstLoaded, [first](int64_t loaded) { return loaded >= first; });
  m_nToday = nDay;
  m_ClockBegun = platform::BootClock::now();
  m_nFirstRequest = nFirstRequest;
}

void TOrderDays::LoseLine() {
  m_ClockLost = platform::BootClock::now();
  if (m_nMissedSince == 0) m_nMissedSince = m_nToday;
  m_dctAnswered.clear();
}

// ---- Requests

// What repairs the orders of today comes first, behind what is on its way.
void TOrderDays::Ask(const TOrderRequestRec& window) {
  const auto next = std::ranges::find_if(m_lstWindows, IsUnsent);
  m_lstWindows.insert(window.bRestore ? next : m_lstWindows.end(), window);
}

void TOrderDays::AskSince(TDateTime dtStart, TDateTime dtNow, bool bRestore) {
  const TDateTime today = DatePartOf(dtNow);
  dtStart = DayOf(dtStart) > DayOf(today) ? today : std::max(dtStart, today - kYear);
  const int64_t first = DayOf(dtStart);
  for (; DayOf(dtNow) - DayOf(dtStart) >= kMostPerRequest; dtStart = DatePartOf(dtStart) + kMostPerRequest)
    Ask({.dtStart = dtStart, .dtEnd = DayEndOfDate(DatePartOf(dtStart) + kMostPerRequest - 1)});
  Ask({.dtStart = dtStart, .dtEnd = DayEndOfDate(dtNow), .bRestore = bRestore});
  if (!IsDayMissing() || m_nMissedSince >= first) return;
  // Behind these, since hosts wait for them: what other programs have sent unheard may be open, too.
  const TDateTime end = DayEndOfDate(static_cast<TDateTime>(first - 1));
  std::erase_if(m_lstWindows, [&](const TOrderRequestRec& window) {
    return window.IsForOpenOrders() && window.dtEnd == end;
  });
  Ask({.dtStart = static_cast<TDateTime>(m_nMissedSince), .dtEnd = end});
}

// One at a time is at the server, and one of replays beside it.
TOrderRequestRec* TOrderDays::Next(std::chrono::nanoseconds Patience) {
  const platform::BootTime last = platform::BootClock::now() - Patience;
  const bool isBusy = std::ranges::any_of(m_lstWindows, [last](const TOrderRequestRec& window) {
    return window.IsOnItsWay() && !window.bReplay && window.ClockAsked > last;
  });
  const auto next = std::ranges::find_if(m_lstWindows, [isBusy](const TOrderRequestRec& window) {
    return IsUnsent(window) && (window.bReplay || !isBusy);
  });
  return next != m_lstWindows.end() ? &*next : nullptr;
}

void TOrderDays::SetSent(TOrderRequestRec& window, TMessageID nMessageID) {
  window.orsStatus = TOrderRequestStatus::orsRequested;
  window.nMessageID = nMessageID;
  window.ClockAsked = platform::BootClock::now();
  if (!window.bReplay && DayOf(window.dtEnd) >= m_nToday) m_ClockAsked = window.ClockAsked;
}

void TOrderDays::SetAsked(const TOrderRequestRec& window, TMessageID nMessageID) {
  SetSent(m_lstWindows.emplace_back(window), nMessageID);
}

void TOrderDays::Forget(TMessageID nMessageID) {
  std::erase_if(m_lstWindows, [nMessageID](const TOrderRequestRec& window) {
    return window.IsOnItsWay() && window.nMessageID == nMessageID;
  });
}

bool TOrderDays::HasUnsent() const { return std::ranges::any_of(m_lstWindows, IsUnsent); }

platform::BootTime TOrderDays::ClockRestoring() const {
  const auto repair = std::ranges::find_if(m_lstWindows, [this](const TOrderRequestRec& window) {
    return window.bRestore && window.IsOnItsWay() && window.ClockAsked > m_ClockRestored;
  });
  return repair != m_lstWindows.end() ? repair->ClockAsked : platform::kNever;
}

// An answer that another one has overtaken got lost, unless the connection still gets it.
bool TOrderDays::IsTodayAwaited() const {
  const auto last = m_dctAnswered.find(m_nToday);
  const platform::BootTime clock = last != m_dctAnswered.end() ? last->second : platform::kNever;
  return std::ranges::any_of(m_lstWindows, [&](const TOrderRequestRec& window) {
    return window.IsForOpenOrders() && DayOf(window.dtEnd) >= m_nToday &&
           (!window.IsOnItsWay() || window.ClockAsked > clock);
  });
}

bool TOrderDays::IsTodayDue(std::chrono::nanoseconds Patience) const {
  return IsTodayAwaited() && platform::BootClock::now() - m_ClockAsked < Patience;
}

bool TOrderDays::AreOpenOrdersAwaited() const {
  return std::ranges::any_of(m_lstWindows, &TOrderRequestRec::IsForOpenOrders);
}

bool TOrderDays::WantsHistory() const {
  return std::ranges::any_of(m_lstWindows, [](const TOrderRequestRec& window) {
    return window.bHistory && !window.bReplay && window.IsOnItsWay();
  });
}

// ---- Answers
//
// An answer names the orders that were changed last on the days for which it was asked. So the server has no
// such order any more only if it was asked for each day since its last change, after it was last heard of,
// and all these answers have come whole. Nothing else proves that an order is over: no sum, no list that the
// server sends by itself, no answer for some of the days. And nobody knows which day is the last one before
// the server has told its time.

// One that names no request is the server's own, of today.
const TOrderRequestRec* TOrderDays::Find(const KrellOrderHistoryListRec& History) const {
  const bool isReplay = History.ResultType == TReportEndType::ReplayFinal;
  const auto found = std::ranges::find_if(m_lstWindows, [&](const TOrderRequestRec& window) {
    const bool isIt = History.nMessageID == TMessageID::None ? isReplay || DayOf(window.dtStart) >= m_nToday
                                                             : History.nMessageID == window.nMessageID;
    return window.IsOnItsWay() && window.bReplay == isReplay && isIt;
  });
  return found != m_lstWindows.end() ? &*found : nullptr;
}

// Its open orders may have ended on the day before, and would seem new. All of them are asked for anew.
bool TOrderDays::IsOfDayBefore(const KrellOrderHistoryListRec& History) const {
  return History.ResultType != TReportEndType::ReplayFinal && History.nMessageID != TMessageID::None &&
         History.nMessageID < m_nFirstRequest;
}

void TOrderDays::TakeWhole(const TOrderRequestRec& window) {
  const int64_t first = DayOf(window.dtStart) + (window.dtStart > DatePartOf(window.dtStart));
  for (int64_t day = first; day <= DayOf(window.dtEnd); ++day)
    m_dctAnswered[day] = std::max(m_dctAnswered[day], window.ClockAsked);
}

void TOrderDays::EndMissed() {
  if (m_nMissedSince != 0 && HasAnswersSince(m_nMissedSince, platform::kNever)) m_nMissedSince = 0;
}

bool TOrderDays::HasAnswersSince(int64_t nDay, platform::BootTime Clock) const {
  nDay = std::max(nDay, m_nToday - kYear);
  return nDay <= m_nToday && std::ranges::all_of(std::views::iota(nDay, m_nToday + 1), [&](int64_t day) {
           const auto asked = m_dctAnswered.find(day);
           return asked != m_dctAnswered.end() && asked->second > Clock;
         });
}

// ---- Days for hosts to look at

void TOrderDays::SetReceived(int64_t nFirst, int64_t nLast, bool bDamaged) {
  for (int64_t day = nFirst; day <= nLast; ++day) {
    if (bDamaged) {
      m_dctDamaged[day] = platform::BootClock::now();
    } else {
      m_lstLoaded.insert(day);
    }
  }
}

// The orders of today come by themselves once they were asked for.
bool TOrderDays::AreLoaded(int64_t nFirst, int64_t nLast) const {
  return std::ranges::all_of(std::views::iota(nFirst, nLast + 1), [&](int64_t day) {
    return m_lstLoaded.contains(day) || (day == m_nToday && day != nFirst);
  });
}

void TOrderDays::Load(int64_t nFirst, int64_t nLast, std::chrono::nanoseconds Patience) {
  const platform::BootTime last = platform::BootClock::now() - Patience;
  for (int64_t day = nFirst; day <= nLast; ++day) {
    const auto damaged = m_dctDamaged.find(day);
    if (m_lstLoaded.contains(day) || (damaged != m_dctDamaged.end() && damaged->second > last)) continue;
    const auto isIn = [&](const TOrderRequestRec& window) {
      const bool isLoaded = window.bHistory ? DayOf(window.dtStart) <= day : day == m_nToday;
      return !window.bReplay && isLoaded && day <= DayOf(window.dtEnd);
    };
    if (std::ranges::any_of(m_lstWindows, isIn)) continue;
    TOrderRequestRec* const previous = m_lstWindows.empty() ? nullptr : &m_lstWindows.back();
    const bool goesOn = previous && previous->bHistory && !previous->bReplay && !previous->IsOnItsWay() &&
                        DayOf(previous->dtEnd) + 1 == day && day - DayOf(previous->dtStart) < kMostPerRequest;
    const auto date = static_cast<TDateTime>(day);
    if (goesOn) {
      previous->dtEnd = date;
    } else {
      Ask({.dtStart = date, .dtEnd = date, .bHistory = true});
    }
  }
}

}  // namespace kestro
