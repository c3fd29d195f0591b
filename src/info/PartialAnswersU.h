#pragma once

#include <cstdint>
#include <iterator>
#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

namespace kestro {

// The records of answers that come in several frames, until the last one is there. Each kind of record is
// collected on its own.
template <class... Records>
class TPartialAnswers {
 public:
  // What is being answered. Answers to nobody share a request id; what they are about tells them apart.
  struct TKey {
    int64_t nRequestID = 0;
    std::string strSubject = {};
    auto operator<=>(const TKey&) const = default;
  };

  struct TAppend {
    template <class T>
    void operator()(std::vector<T>& all, std::vector<T> records) const {
      all.insert(all.end(), std::move_iterator(records.begin()), std::move_iterator(records.end()));
    }
  };

  // Adds the records of a frame. Gives all of the answer when the frame was its last.
  template <class T, class Join = TAppend>
  std::optional<std::vector<T>> Add(const TKey& key, bool last, std::vector<T> records, Join join = {}) {
    join(Of<T>()[key], std::move(records));
    if (!last) return std::nullopt;
    return Take<T>(key);
  }

  template <class T>
  bool HasBegun(const TKey& key) {
    return Of<T>().contains(key);
  }

  template <class T>
  std::vector<T> Take(const TKey& key) {
    const auto node = Of<T>().extract(key);
    return node ? std::move(node.mapped()) : std::vector<T>();
  }

  void Forget(int64_t nRequestID) {
    const auto isOfRequest = [nRequestID](const auto& item) { return item.first.nRequestID == nRequestID; };
    std::apply([&](auto&... lists) { (std::erase_if(lists, isOfRequest), ...); }, m_Lists);
  }

  void Clear() { m_Lists = {}; }

 private:
  template <class T>
  auto& Of() {
    return std::get<std::map<TKey, std::vector<T>>>(m_Lists);
  }

  std::tuple<std::map<TKey, std::vector<Records>>...> m_Lists;
};

}  // namespace kestro
