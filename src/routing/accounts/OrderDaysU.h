#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "platform/BootClock.h"
#include "records/KrellOrderRecords.h"
#include "records/OrderRequestRecords.h"

namespace kestro {

// Which days of an account's orders the server is asked for, which of them are there, and since when changes
// may have been missed. It sends nothing itself, and knows no orders.
//
// Days are those of the broker, as whole numbers. A request asks for the orders of a window of time.
class TOrderDays final {
 public:
  static constexpr int64_t kMostPerRequest = 8;

  explicit TOrderDays(int64_t nToday) : m_nToday(nToday) {}

  // ---- Days

  int64_t Today() const { return m_nToday; }                      // the last one that has begun here
  platform::BootTime ClockBegun() const { return m_ClockBegun; }  // of this object, or of that day
  // What was asked for with a smaller id was asked for before that day began.
  void Begin(int64_t nDay, TMessageID nFirstRequest);
  void LoseLine();  // changes are missed from now on
  // The first day on which orders may have changed unheard; 0: none.
  int64_t MissedSince() const { return m_nMissedSince; }
  void SetMissedSince(int64_t nDay) { m_nMissedSince = nDay; }
  bool IsDayMissing() const { return m_nMissedSince != 0 && m_nMissedSince < m_nToday; }

  // ---- Requests

  void Ask(const TOrderRequestRec& window);
  // For all that was changed since then, and behind it for what was missed before.
  void AskSince(TDateTime dtStart, TDateTime dtNow, bool bRestore);
  // The next one that may leave; null: none. Behind an answer that stays out the others wait so long.
  TOrderRequestRec* Next(std::chrono::nanoseconds Patience);
  void SetSent(TOrderRequestRec& window, TMessageID nMessageID);
  void SetAsked(const TOrderRequestRec& window, TMessageID nMessageID);  // by somebody else
  void Forget() { m_lstWindows.clear(); }
  void Forget(TMessageID nMessageID);  // that was sent
  size_t RequestCount() const { return m_lstWindows.size(); }
  platform::BootTime ClockAsked() const { return m_ClockAsked; }  // for today, the last time
  // Or since the line was lost, or is there again: the server first has to describe the account.
  platform::BootTime ClockAwaited() const { return std::max(m_ClockAsked, m_ClockLost); }

  bool HasUnsent() const;
  // All orders of today are on their way, and reports wait for them: since then, until somebody ends that.
  // The answer counts whenever it comes.
  bool IsRestoring() const { return ClockRestoring() != platform::kNever; }
  platform::BootTime ClockRestoring() const;
  void EndRestoring(platform::BootTime Clock) { m_ClockRestored = Clock; }

  bool IsTodayAwaited() const;                               // all its orders, or what has changed of them
  bool IsTodayDue(std::chrono::nanoseconds Patience) const;  // and not so late that the answer got lost
  bool AreOpenOrdersAwaited() const;                         // of any day
  bool WantsHistory() const;                                 // all orders of earlier days are

  // ---- Answers

  // What a list answers; null for one that nobody has asked for, or does not ask for any more.
  const TOrderRequestRec* Find(const KrellOrderHistoryListRec& History) const;
  bool IsOfDayBefore(const KrellOrderHistoryListRec& History) const;  // it was asked for then: not to be used
  void TakeWhole(const TOrderRequestRec& window);                     // its answer has come undamaged
  void EndMissed();  // where the answers tell of all changes. Needs the server's time
  // Whether the server was asked for that day and all since, later than that, and has named their orders.
  bool HasAnswersSince(int64_t nDay, platform::BootTime Clock) const;

  // ---- Days for hosts to look at

  size_t LoadedCount() const { return m_lstLoaded.size(); }
  void SetReceived(int64_t nFirst, int64_t nLast, bool bDamaged);
  bool AreLoaded(int64_t nFirst, int64_t nLast) const;
  // Asks for those that are not there; for one whose orders came damaged not sooner than after that time.
  void Load(int64_t nFirst, int64_t nLast, std::chrono::nanoseconds Patience);

 private:
  int64_t m_nToday, m_nMissedSince = 1;
  platform::BootTime m_ClockAsked, m_ClockLost, m_ClockRestored, m_ClockBegun = platform::BootClock::now();
  TMessageID m_nFirstRequest{};                // of today
  std::vector<TOrderRequestRec> m_lstWindows;  // at the server, or about to be asked for
  // When the server was asked for a day whose orders came whole, and when those of a day came damaged.
  std::unordered_map<int64_t, platform::BootTime> m_dctAnswered, m_dctDamaged;
  std::unordered_set<int64_t> m_lstLoaded;
};

}  // namespace kestro
