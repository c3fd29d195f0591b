#pragma once

#include <cstddef>
#include <deque>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/MessageUtilsU.h"

namespace kestro {

// The jobs of a queue that holds one for each key. A later job is merged into the one that waits, which keeps
// its place. The rule says how:
//
//   struct TQuoteRule {
//     static const TAssetIdentifier& Key(const TQuote& job) { return job.AssetID; }
//     static void Merge(TQuote& waiting, TQuote&& next) { waiting = std::move(next); }
//   };
template <class T, class Rule>
class TMergedJobs {
 public:
  static constexpr std::string_view kClass = "TMessageQueueDictionaryHandler<K,V>";

  void Put(T job) {
    const auto [waiting, isNew] = m_dctJobs.try_emplace(Rule::Key(job), std::move(job));
    if (!isNew) return Rule::Merge(waiting->second, std::move(job));  // which was not moved from
    m_Order.push_back(&*waiting);
  }
  void Put(std::vector<T>&& jobs) {
    for (T& job : jobs) Put(std::move(job));
  }
  T Take() {
    TEntry& entry = *m_Order.front();
    m_Order.pop_front();
    T job = std::move(entry.second);
    m_dctJobs.erase(entry.first);
    return job;
  }
  void TakeAll(std::vector<T>& jobs) {
    while (!Empty()) jobs.push_back(Take());
  }
  template <class Predicate>
  std::vector<T> RemoveIf(Predicate&& isUnwanted) {
    std::vector<T> removed;
    std::erase_if(m_Order, [&](TEntry* entry) {
      const bool unwanted = isUnwanted(std::as_const(entry->second));
      if (unwanted) {
        removed.push_back(std::move(entry->second));
        m_dctJobs.erase(entry->first);
      }
      return unwanted;
    });
    return removed;
  }
  bool Empty() const { return m_dctJobs.empty(); }
  size_t Size() const { return m_dctJobs.size(); }

 private:
  using TKey = std::remove_cvref_t<decltype(Rule::Key(std::declval<const T&>()))>;
  std::unordered_map<TKey, T> m_dctJobs;
  using TEntry = std::pair<const TKey, T>;
  std::deque<TEntry*> m_Order;  // of their first arrival
};

template <class T, class Rule>
using TMergingQueue = TJobQueue<T, TMergedJobs<T, Rule>>;

// The last job for each value of a field.
template <class T, auto Field>
struct TLastJobOfKey {
  static const auto& Key(const T& job) { return job.*Field; }
  static void Merge(T& waiting, T&& next) { waiting = std::move(next); }
};
template <class T, auto Field>
using TMessageQueueDictionaryHandler = TMergingQueue<T, TLastJobOfKey<T, Field>>;

}  // namespace kestro
