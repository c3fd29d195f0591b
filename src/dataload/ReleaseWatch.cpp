#include "dataload/ReleaseWatch.h"

#include <algorithm>
#include <utility>

#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {

TReleaseWatch::TReleaseWatch(std::string strName, std::string strTimerName, uint32_t nInterval)
    : m_strName(std::move(strName)),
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
  constexpr size_t kVisitsPerTick = 100;
  constexpr int64_t kSlowTick = 500'000'000;  // ns
  m_tmrRelease.SetEnabled(false);
  const int64_t start = HighResNowNs();
  // The newest first. Those who leave meanwhile are not asked.
  const size_t visits = std::min(kVisitsPerTick, m_lstSubscribers.size());
  const std::vector<TItem> visited(m_lstSubscribers.end() - static_cast<ptrdiff_t>(visits),
                                   m_lstSubscribers.end());
  for (size_t i = visits; i-- > 0;) {
    const auto isListed = [&] {
      return std::ranges::find(m_lstSubscribers, visited[i].pValue, &TItem::pValue) != m_lstSubscribers.end();
    };
    if (isListed() && Release(visited[i])) Remove(visited[i].pValue);
  }
  m_tmrRelease.SetEnabled(!m_lstSubscribers.empty());
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed < kSlowTick) return;
  LogPerformance(m_strName + (m_lstSubscribers.empty() ? ": Released All " : ": Released ") +
                     std::to_string(visits) + (m_lstSubscribers.empty() ? "" : " Continuing"),
                 elapsed, PerformanceLogType::pltKestro);
}

// Whether it has nothing left, or cannot be asked.
bool TReleaseWatch::Release(const TItem& item) const {
  constexpr int64_t kSlowRelease = 30'000'000;  // ns
  const std::string where = m_strName + ": " + item.strName + " |";
  bool done = true;
  CallTimed(where, kSlowRelease, PerformanceLogType::pltKestro,
            [&] { CallReported(nullptr, where + " ERROR=", [&] { done = item.pValue->ReleaseObjects(); }); });
  return done;
}

}  // namespace kestro
