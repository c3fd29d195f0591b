#pragma once

#include <cstddef>
#include <deque>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <utility>

#include "core/MessageUtilsU.h"

namespace kestro {

// For a TJobQueue that holds one job for each key. A later job is merged into the one that waits, which keeps
// its place. The rule says how:
//
//   struct TQuoteRule {
//     static const TAssetIdentifier& Key(const TQuote& job) { return job.AssetID; }
//     static void Merge(TQuote& waiting, TQuote&& next) { waiting = std::move(next); }
//   };
template <class T, class Rule>
struct TMergedJobs {
  using TJob = T;
  static constexpr std::string_view kClass = "TMessageQueueHandler<T>";

  void Put(T job) {
    const auto [waiting, isNew] = m_dctJobs.try_emplace(Rule::Key(job));
    if (!isNew) return Rule::Merge(waiting->second, std::move(job));
    waiting->second = std::move(job);
    m_Keys.push_back(&waiting->first);  // entries never move
  }
  T Take() {
    auto entry = m_dctJobs.extract(*m_Keys.front());
    m_Keys.pop_front();
    return std::move(entry.mapped());
  }
  bool Empty() const { return m_dctJobs.empty(); }
  size_t Size() const { return m_dctJobs.size(); }

 private:
  using TKey = std::remove_cvref_t<decltype(Rule::Key(std::declval<const T&>()))>;
  std::unordered_map<TKey, T> m_dctJobs;
  std::deque<const TKey*> m_Keys;  // in the order of their first arrival
};

template <class T, class Rule>
using TMergingQueue = TJobQueue<TMergedJobs<T, Rule>>;

}  // namespace kestro
