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
    TKey key(Rule::Key(job));
    const auto waiting = m_dctJobs.find(key);
    if (waiting != m_dctJobs.end()) return Rule::Merge(waiting->second, std::move(job));
    m_Keys.push_back(key);
    m_dctJobs.emplace(std::move(key), std::move(job));
  }
  void Put(std::vector<T>&& jobs) {
    for (T& job : jobs) Put(std::move(job));
  }
  T Take() {
    auto entry = m_dctJobs.extract(m_Keys.front());
    m_Keys.pop_front();
    return std::move(entry.mapped());
  }
  void TakeAll(std::vector<T>& jobs) {
    while (!Empty()) jobs.push_back(Take());
  }
  template <class Predicate>
  std::vector<T> RemoveIf(Predicate&& isUnwanted) {
    std::vector<T> removed;
    std::erase_if(m_dctJobs, [&](auto& entry) {
      const bool unwanted = isUnwanted(std::as_const(entry.second));
      if (unwanted) removed.push_back(std::move(entry.second));
      return unwanted;
    });
    std::erase_if(m_Keys, [&](const TKey& key) { return !m_dctJobs.contains(key); });
    return removed;
  }
  bool Empty() const { return m_dctJobs.empty(); }
  size_t Size() const { return m_dctJobs.size(); }

 private:
  using TKey = std::remove_cvref_t<decltype(Rule::Key(std::declval<const T&>()))>;
  std::unordered_map<TKey, T> m_dctJobs;
  std::deque<TKey> m_Keys;  // in the order of their first arrival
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
