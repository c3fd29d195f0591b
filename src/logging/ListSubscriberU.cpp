/*
 * Tells subscribers about changes and accounts for the time their calls take. While a round runs,
 * leaving only marks an entry, so indexes hold; the end of the outermost round erases the marked
 * ones. A collection adds a map from subscriber to index and one statistic per kind of
 * notification. After each timed round it may log a line and pass its figures to a logger, which
 * adds them up by subscriber across collections and logs at a longer interval. Times are in
 * nanoseconds until they are formatted.
 */
#include "logging/ListSubscriberU.h"

#include <algorithm>

#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/Format.h"
#include "core/NoDestroy.h"
#include "logging/ExceptionObjectU.h"

namespace kestro {
namespace {

constexpr int64_t kSecond = 1'000'000'000;
constexpr int64_t kCollectionInterval = 10 * kSecond;
constexpr int64_t kLoggerInterval = 60 * kSecond;
// 1 ms here and 6 ms below: a smaller total is left out of the details but still counts in the
// sum.
constexpr int64_t kCollectionDetail = 1'000'000;
constexpr int64_t kLoggerDetail = 6'000'000;
constexpr int64_t kNoticeablePart = 100;  // one in a hundred

double Microseconds(int64_t nanoseconds) { return static_cast<double>(nanoseconds) / 1000; }

void Sum(TStatisticRec& sum, const TStatisticRec& part) {
  sum.nHitCount += part.nHitCount;
  sum.nTotal += part.nTotal;
}

// The format must take the name, the microseconds and the hit count in this order. A total of
// 2'500'000 ns is passed as 2500.
std::string StatisticText(std::string_view format, std::string_view name, const TStatisticRec& statistic) {
  return Format(format, name, Microseconds(statistic.nTotal), statistic.nHitCount);
}

}  // namespace

// Rounds can nest, and an inner one must not shift the indexes of an outer one, so only the last
// enumerator erases. Going backwards matters too: Erase may fill the gap with the last item, which
// by then has been checked already.
TCustomSubscriberList::TEnumerator::~TEnumerator() {
  if (--List.m_nEnumeratorCount > 0) return;
  for (size_t index = List.m_lstValues.size(); index-- > 0;) {
    if (List.m_lstValues[index].bSoftDelete) List.Erase(index);
  }
}

size_t TCustomSubscriberList::CountPresent() const {
  return static_cast<size_t>(std::ranges::count(m_lstValues, false, &TItem::bSoftDelete));
}

void TCustomSubscriberList::RemoveAtIndex(size_t index) {
  m_CheckThread();
  if (m_nEnumeratorCount > 0) {
    m_lstValues[index].bSoftDelete = true;
  } else {
    Erase(index);
  }
}

// Called by Tell while the exception is being handled, so its text is fetched first. The
// enumerator is alive, hence the removal only marks the entry. Error and name are copies because
// evFailed may add subscribers and so move the items; its views are valid during that call only.
void TCustomSubscriberList::Fail(const TNotification& notification, size_t index) {
  const std::string error = CurrentExceptionText();
  const std::string name = m_lstValues[index].strName;
  RemoveAtIndex(index);
  if (notification.evFailed) {
    notification.evFailed({.nIndex = index, .strName = name, .strError = error});
  } else {
    TExceptionObject::SilentException(nullptr,
                                      std::string(notification.strWhere) + name + " | ERROR=" + error);
  }
}

void TCustomSubscriberList::AddDelay(const TNotification& notification, size_t index, int64_t delay) {
  TItem& item = m_lstValues[index];
  // Items of a TListSubscriber have no statistics, so this is skipped for them.
  if (notification.nStatistic < item.arStatistics.size()) {
    Sum(item.arStatistics[notification.nStatistic], {1, delay});
  }
  if (notification.nSlowCall == 0 || delay < notification.nSlowCall) return;
  if (notification.evSlow) {
    notification.evSlow(item.strName, delay);
  } else {
    LogPerformance(std::string(notification.strWhere) + item.strName + " | ", delay, notification.pltArea);
  }
}

TCustomSubscriberCollection::TCustomSubscriberCollection(std::string a_strName,
                                                         TSubscriberCollectionLogger& a_sclLogger,
                                                         std::vector<std::string> arStatisticTypeNames)
    : m_strName(std::move(a_strName)),
      m_arStatisticTypeNames(std::move(arStatisticTypeNames)),
      m_sclLogger(a_sclLogger) {}

bool TCustomSubscriberCollection::AddItem(void* subscriber, std::string name) {
  m_CheckThread();
  // The index proposed for a new subscriber is the current size, which is where push_back puts it.
  const auto [entry, isNew] = m_dctIndexes.try_emplace(subscriber, m_lstValues.size());
  if (isNew) {
    m_lstValues.push_back({.pValue = subscriber,
                           .strName = std::move(name),
                           .arStatistics = std::vector<TStatisticRec>(m_arStatisticTypeNames.size())});
  } else {
    // One who left during the present round still has its entry. Joining again clears the mark,
    // and its old name and statistics stay.
    m_lstValues[entry->second].bSoftDelete = false;
  }
  return isNew;
}

bool TCustomSubscriberCollection::RemoveItem(const void* subscriber) {
  if (!HasItem(subscriber)) return false;
  RemoveAtIndex(m_dctIndexes.at(subscriber));
  return true;
}

bool TCustomSubscriberCollection::HasItem(const void* subscriber) const {
  const auto found = m_dctIndexes.find(subscriber);
  return found != m_dctIndexes.end() && !m_lstValues[found->second].bSoftDelete;
}

// Constant time, at the cost of the order: the last item fills the gap. Erasing B from A, B, C, D
// leaves A, D, C, and the index of D changes from 3 to 1. When the erased item is itself the last,
// the move is skipped, as it would enter the erased key in the map again.
void TCustomSubscriberCollection::Erase(size_t index) {
  m_dctIndexes.erase(m_lstValues[index].pValue);
  if (index + 1 < m_lstValues.size()) {
    m_lstValues[index] = std::move(m_lstValues.back());
    m_dctIndexes[m_lstValues[index].pValue] = index;
  }
  m_lstValues.pop_back();
}

// An untimed round passes 0, which leaves `elapsed` below the interval, so nothing happens.
void TCustomSubscriberCollection::LogStatistics(int64_t now) {
  const int64_t elapsed = now - m_nLastPerfLog;
  if (elapsed <= kCollectionInterval) return;
  m_nLastPerfLog = now;
  if (Empty()) return;

  TStatisticRec sum;
  std::string details;
  for (const TItem& item : m_lstValues) {
    std::string slots;
    for (size_t slot = 0; slot < item.arStatistics.size(); ++slot) {
      const TStatisticRec& statistic = item.arStatistics[slot];
      Sum(sum, statistic);
      if (statistic.nTotal > kCollectionDetail) {
        slots += StatisticText("%s=%.0n (%d) ", m_arStatisticTypeNames[slot], statistic);
      }
    }
    if (!slots.empty()) details += "\r\n" + item.strName + ": " + slots;
  }
  // With 10 s elapsed, the calls must have taken more than 100 ms together.
  if (sum.nTotal > elapsed / kNoticeablePart) {
    LogPerformance(Format("TSubscriberCollection.LogStatistics: %s | Elapsed=%.0n (%d)%s", m_strName,
                          Microseconds(elapsed), sum.nHitCount, details),
                   sum.nTotal, m_sclLogger.Area(), true);
  }
  // Done whether or not a line was written, so that the logger also gets small shares. The
  // exchange resets each statistic for the next interval.
  for (TItem& item : m_lstValues) {
    TStatisticRec calls;
    for (TStatisticRec& statistic : item.arStatistics) Sum(calls, std::exchange(statistic, {}));
    m_sclLogger.Add(item.pValue, item.strName, m_strName, calls);
  }
  m_sclLogger.LogStatistics(now);
}

TSubscriberCollectionLogger& MainSubscriberCollectionLogger() {
  static NoDestroy<TSubscriberCollectionLogger> logger("MainSubscriberCollectionLogger",
                                                       PerformanceLogType::pltKestro);
  return *logger;
}

void TSubscriberCollectionLogger::Add(const void* subscriber, const std::string& name,
                                      const std::string& collection, TStatisticRec calls) {
  std::lock_guard lock(m_Lock);
  // The address serves as a key only and is never followed, so the subscriber may be gone by the
  // time its figures are logged. In several collections it still has one entry.
  TItem& item = m_dctSubscribers[subscriber];
  item.strName = name;
  Sum(item.dctStatistics[collection], calls);
}

void TSubscriberCollectionLogger::LogStatistics(int64_t now) {
  std::unordered_map<const void*, TItem> subscribers;
  int64_t elapsed = 0;
  {
    // Checking and moving the time under one lock lets a single thread take each interval. The
    // swap leaves an empty map to collect into, and the formatting below runs without holding up
    // Add.
    std::lock_guard lock(m_Lock);
    elapsed = now - m_nLastPerfLog;
    if (elapsed <= kLoggerInterval) return;
    m_nLastPerfLog = now;
    std::swap(subscribers, m_dctSubscribers);
  }

  TStatisticRec sum;
  std::string details;
  for (const auto& [pointer, subscriber] : subscribers) {
    TStatisticRec total;
    std::string collections;
    for (const auto& [name, statistic] : subscriber.dctStatistics) {
      Sum(total, statistic);
      if (statistic.nTotal > kLoggerDetail) collections += StatisticText("'%s'=%.0n (%d) ", name, statistic);
    }
    Sum(sum, total);
    if (!collections.empty()) {
      details += "\r\n" + StatisticText("%s: Total=%.0n (%d) ", subscriber.strName, total) + collections;
    }
  }
  // With 60 s elapsed, this takes more than 600 ms.
  if (sum.nTotal > elapsed / kNoticeablePart) {
    LogPerformance(Format("TSubscriberCollectionLogger.LogStatistics: %s | Elapsed=%.0n (%d)%s", m_strName,
                          Microseconds(elapsed), sum.nHitCount, details),
                   sum.nTotal, m_pltPerformanceType, true);
  }
}

}  // namespace kestro
