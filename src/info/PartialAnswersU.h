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
// collected on its own. Answers that never end fill no memory: when there is too much of them, all but the
// one that goes on are forgotten.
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
    if (m_nFrames == kMostFrames) ForgetOthers<T>(key);
    TAnswer<T>& answer = Of<T>()[key];
    ++answer.nFrames;
    ++m_nFrames;
    join(answer.lstRecords, std::move(records));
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
    if (!node) return {};
    m_nFrames -= node.mapped().nFrames;
    return std::move(node.mapped().lstRecords);
  }

  void Forget(int64_t nRequestID) {
    const auto isOfRequest = [&](const auto& item) {
      if (item.first.nRequestID != nRequestID) return false;
      m_nFrames -= item.second.nFrames;
      return true;
    };
    std::apply([&](auto&... lists) { (std::erase_if(lists, isOfRequest), ...); }, m_Lists);
  }

  void Clear() {
    m_Lists = {};
    m_nFrames = 0;
  }

 private:
  static constexpr size_t kMostFrames = 10'000;  // of all answers that have not ended

  template <class T>
  struct TAnswer {
    std::vector<T> lstRecords;
    size_t nFrames = 0;
  };

  template <class T>
  auto& Of() {
    return std::get<std::map<TKey, TAnswer<T>>>(m_Lists);
  }

  template <class T>
  void ForgetOthers(const TKey& key) {
    auto own = Of<T>().extract(key);
    Clear();
    if (!own || own.mapped().nFrames == kMostFrames) return;  // that one never ends
    m_nFrames = own.mapped().nFrames;
    Of<T>().insert(std::move(own));
  }

  std::tuple<std::map<TKey, TAnswer<Records>>...> m_Lists;
  size_t m_nFrames = 0;
};

}  // namespace kestro
