/*
 * Notes since when assets have gone unwatched, in one map for quotes and one for the calculation,
 * whose entries can move to the first with their old time, all under one mutex.
 */
#include "calc/UnsubscribeCandidates.h"

#include <utility>

namespace kestro {

void TUnsubscribeCandidates::Add(const TAssetIdentifier& AssetID, bool bCalc) {
  std::lock_guard lock(m_csClearSubCandidates);
  (bCalc ? m_dicCalcClearSubCandidates : m_dicClearSubCandidates).try_emplace(AssetID, HighResNowNs());
}

bool TUnsubscribeCandidates::Remove(const TAssetIdentifier& AssetID) {
  std::lock_guard lock(m_csClearSubCandidates);
  m_dicClearSubCandidates.erase(AssetID);
  m_dicCalcClearSubCandidates.erase(AssetID);
  return m_Parked.erase(AssetID) > 0;
}

TUnsubscribeCandidates::TTimes TUnsubscribeCandidates::TakeCalc() {
  std::lock_guard lock(m_csClearSubCandidates);
  // Leaves an empty map behind, so the caller owns the old entries and can walk them unlocked.
  return std::exchange(m_dicCalcClearSubCandidates, {});
}

void TUnsubscribeCandidates::AddSince(const TAssetIdentifier& AssetID, int64_t since) {
  std::lock_guard lock(m_csClearSubCandidates);
  // An asset that is already a candidate keeps its time.
  m_dicClearSubCandidates.try_emplace(AssetID, since);
}

size_t TUnsubscribeCandidates::Count() const {
  std::lock_guard lock(m_csClearSubCandidates);
  return m_dicClearSubCandidates.size();
}

}  // namespace kestro
