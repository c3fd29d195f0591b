#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"

namespace kestro {

// Assets that nobody watches any more. What stays so for a while is parked: the server stops sending it until
// somebody watches it again. For any thread.
class TUnsubscribeCandidates final {
 public:
  // `bCalc`: the calculation needs the asset no more. It becomes a candidate when its quote has no watchers
  // either, which ProcessCalc() finds out.
  void Add(const TAssetIdentifier& AssetID, bool bCalc);
  // Somebody watches the asset. True when it may be parked, and has to be brought back then.
  bool Remove(const TAssetIdentifier& AssetID);
  template <class Predicate>
  void ProcessCalc(Predicate&& isUnwatched) {
    for (const auto& [asset, since] : TakeCalc()) {  // without the lock, as the predicate may call anything
      if (isUnwatched(asset)) AddSince(asset, since);
    }
  }

  // Takes out those that have been candidates for so long (ns), to be parked now. The others stay, and so do
  // assets that the predicate does not know yet; it runs under the lock.
  template <class Predicate>
  std::vector<TAssetIdentifier> TakeExpired(int64_t grace, Predicate&& isKnown) {
    std::vector<TAssetIdentifier> expired;
    const int64_t latest = HighResNowNs() - grace;
    std::lock_guard lock(m_csClearSubCandidates);
    std::erase_if(m_dicClearSubCandidates, [&](const auto& candidate) {
      if (candidate.second > latest || !isKnown(candidate.first)) return false;
      m_Parked.insert(candidate.first);
      expired.push_back(candidate.first);
      return true;
    });
    return expired;
  }
  size_t Count() const;

 private:
  using TTimes = std::unordered_map<TAssetIdentifier, int64_t>;  // since when (HighResNowNs)
  TTimes TakeCalc();
  void AddSince(const TAssetIdentifier& AssetID, int64_t since);

  mutable std::mutex m_csClearSubCandidates;
  TTimes m_dicClearSubCandidates, m_dicCalcClearSubCandidates;
  std::unordered_set<TAssetIdentifier> m_Parked;  // taken out, and not watched since
};

}  // namespace kestro
