#pragma once

#include <cstddef>
#include <functional>
#include <ranges>
#include <stdexcept>
#include <unordered_map>
#include <utility>
#include <vector>

namespace kestro {

// A map whose pairs lie in a list, in the order in which they were added. Removing one moves the last pair
// into its place. Adding and removing end all iterators and pointers to values.
template <class K, class V, class Hash = std::hash<K>, class Equal = std::equal_to<K>>
class TListMap final {
 public:
  // The key must be new: std::invalid_argument otherwise.
  V& Add(K key, V value) {
    if (!m_Indexes.try_emplace(key, m_Values.size()).second) throw std::invalid_argument("Duplicate key");
    return m_Values.emplace_back(std::move(key), std::move(value)).second;
  }

  // The value of the key, or null.
  V* Find(const K& key) {
    const auto index = m_Indexes.find(key);
    return index == m_Indexes.end() ? nullptr : &m_Values[index->second].second;
  }
  const V* Find(const K& key) const { return const_cast<TListMap*>(this)->Find(key); }

  // By position in the list; std::out_of_range beyond its end.
  V& GetValueByIndex(size_t index) { return m_Values.at(index).second; }
  const V& GetValueByIndex(size_t index) const { return m_Values.at(index).second; }

  bool Remove(const K& key) {
    const auto found = m_Indexes.find(key);
    if (found == m_Indexes.end()) return false;
    const size_t index = found->second;
    m_Indexes.erase(found);
    if (index + 1 < m_Values.size()) {
      m_Values[index] = std::move(m_Values.back());
      m_Indexes.at(m_Values[index].first) = index;
    }
    m_Values.pop_back();
    return true;
  }

  // Puts the pairs of these keys first, in this order.
  void PutFirst(const std::vector<K>& keys) {
    size_t next = 0;
    for (const K& key : keys) {
      const auto index = m_Indexes.find(key);
      if (index == m_Indexes.end() || index->second < next) continue;  // unknown or repeated
      std::swap(m_Values[next], m_Values[index->second]);
      m_Indexes.at(m_Values[index->second].first) = index->second;
      index->second = next++;
    }
  }

  void Clear() {
    m_Indexes.clear();
    m_Values.clear();
  }

  size_t Count() const { return m_Values.size(); }
  // Views in list order. The map itself enumerates its pairs.
  auto Keys() const { return std::views::keys(m_Values); }
  auto Values() { return std::views::values(m_Values); }
  auto Values() const { return std::views::values(m_Values); }
  auto begin() const { return m_Values.begin(); }
  auto end() const { return m_Values.end(); }

 private:
  std::vector<std::pair<K, V>> m_Values;
  std::unordered_map<K, size_t, Hash, Equal> m_Indexes;
};

}  // namespace kestro
