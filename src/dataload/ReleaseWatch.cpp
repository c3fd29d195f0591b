/*
 * Keeps a list of subscribers and asks them from a timer to release what they hold, the newest
 * first. Add starts the timer; a subscriber leaves through Remove or once it reports that it is
 * done, and the timer rests when the list is empty. The list does not own the subscribers, so they
 * must be removed before they are destroyed.
 */
#include "dataload/ReleaseWatch.h"

#include <algorithm>
#include <utility>

#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {

TReleaseWatch::TReleaseWatch(std::string strName, std::string strTimerName, uint32_t nInterval,
                             TReleaseRounds rounds)
    : m_strName(std::move(strName)),
      m_Rounds(std::move(rounds)),
      m_tmrRelease(
          std::move(strTimerName), nInterval, [this] { OnReleaseTimer(); }, false) {}

void TReleaseWatch::Add(IAssetReleasable* subscriber, const TAssetIdentifier& AssetID) {
  if (!subscriber ||
      std::ranges::find(m_lstSubscribers, subscriber, &TItem::pValue) != m_lstSubscribers.end())
    return;
  m_lstSubscribers.push_back({subscriber, DescribeObject(subscriber) + " [" + AssetID.ToString() + "]"});
  m_tmrRelease.SetEnabled(true);
}

void TReleaseWatch::Remove(const IAssetReleasable* subscriber) {
  std::erase_if(m_lstSubscribers, [&](const TItem& item) { return item.pValue == subscriber; });
  if (m_lstSubscribers.empty()) m_tmrRelease.SetEnabled(false);
}

void TReleaseWatch::OnReleaseTimer() {
  constexpr size_t kMostVisits = 100;
  constexpr int64_t kMostTime = 500'000'000;  // ns
  const int64_t slow = m_Rounds.bByTime ? 200'000'000 : 500'000'000;
  m_tmrRelease.SetEnabled(false);
  const int64_t start = HighResNowNs();
  // The newest first. Those who leave meanwhile are not asked.
  const size_t most = m_Rounds.bByTime ? SIZE_MAX : kMostVisits;
  // A copy, because ReleaseObjects may lead to Add or Remove while the round runs. Of 250
  // subscribers, a round by count takes the last 100.
  const std::vector<TItem> waiting(
      m_lstSubscribers.end() - static_cast<ptrdiff_t>(std::min(most, m_lstSubscribers.size())),
      m_lstSubscribers.end());
  size_t visits = 0;
  const auto hasTurn = [&] {
    return visits < waiting.size() && (!m_Rounds.bByTime || HighResNowNs() - start < kMostTime);
  };
  while (hasTurn()) {
    // Counts back from the end: of three items, the first visit reads index 2, the last one index
    // 0.
    const TItem& item = waiting[waiting.size() - ++visits];
    const auto isListed = [&] {
      return std::ranges::find(m_lstSubscribers, item.pValue, &TItem::pValue) != m_lstSubscribers.end();
    };
    // The pointer is only compared until it is found in the live list, as its object may be gone
    // by now.
    if (isListed() && Release(item)) Remove(item.pValue);
  }
  m_tmrRelease.SetEnabled(!m_lstSubscribers.empty());
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed < slow) return;
  const std::string count = m_Rounds.bByTime ? "" : std::to_string(visits);
  const std::string done = m_lstSubscribers.empty() ? "All " + count
                           : count.empty()          ? "Continuing"
                                                    : count + " Continuing";
  LogPerformance((m_Rounds.strName.empty() ? m_strName : m_Rounds.strName) + ": Released " + done, elapsed,
                 PerformanceLogType::pltKestro);
}

// Whether it has nothing left, or cannot be asked.
bool TReleaseWatch::Release(const TItem& item) const {
  constexpr int64_t kSlowRelease = 30'000'000;  // ns
  const std::string where = m_strName + ": " + item.strName + " |";
  // Stays true if ReleaseObjects throws, so the caller drops that subscriber instead of asking it
  // again each round.
  bool done = true;
  CallTimed(where, kSlowRelease, PerformanceLogType::pltKestro,
            [&] { CallReported(nullptr, where + " ERROR=", [&] { done = item.pValue->ReleaseObjects(); }); });
  return done;
}

}  // namespace kestro
