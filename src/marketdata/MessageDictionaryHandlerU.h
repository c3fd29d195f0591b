#pragma once

#include <cstddef>
#include <deque>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <utility>

#include "core/MessageUtilsU.h"

namespace kestro {

// Holds one job for each key, a field of it. A later one replaces the earlier and takes its place.
template <class T, auto Key>
struct TLastJobOfKey {
  using TJob = T;
  static constexpr std::string_view kClass = "TMessageQueueDictionaryHandler<K,V>";

  void Put(T job) {
    const TKey key = job.*Key;
    if (m_PendingJobs.insert_or_assign(key, std::move(job)).second) m_Keys.push_back(key);
  }
  T Take() {
    for (;;) {  // the keys of jobs that were taken back are still there
      auto entry = m_PendingJobs.extract(m_Keys.front());
      m_Keys.pop_front();
      if (entry) return std::move(entry.mapped());
    }
  }
  template <class Predicate>
  void Remove(Predicate&& matches) {
    std::erase_if(m_PendingJobs, [&](const auto& entry) { return matches(entry.second); });
    if (m_PendingJobs.empty()) m_Keys.clear();
  }
  bool Empty() const { return m_PendingJobs.empty(); }
  size_t Size() const { return m_PendingJobs.size(); }

 private:
  using TKey = std::remove_cvref_t<decltype(std::declval<T>().*Key)>;
  std::unordered_map<TKey, T> m_PendingJobs;
  std::deque<TKey> m_Keys;  // in the order of their first arrival
};

template <class T, auto Key>
using TMessageQueueDictionaryHandler = TJobQueue<TLastJobOfKey<T, Key>>;

}  // namespace kestro
