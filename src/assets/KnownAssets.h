#pragma once

#include <memory>
#include <unordered_map>
#include <utility>

#include "records/AssetDataTypesU.h"

namespace kestro {

// Objects of assets. What is known of an asset without its exchange, under a blank, becomes that of the first
// exchange on which the asset is looked for.
template <class Object>
class TKnownAssets final {
 public:
  // Null when there is none.
  Object* Find(const TAssetIdentifier& AssetID) {
    if (const auto found = m_dctAssets.find(AssetID); found != m_dctAssets.end()) return found->second.get();
    if (AssetID.nBolsa == ' ') return nullptr;
    auto known = m_dctAssets.extract({AssetID.strTicker, ' ', 0});
    if (!known) return nullptr;
    known.key() = AssetID;
    known.mapped()->SetAssetID(AssetID);
    return m_dctAssets.insert(std::move(known)).position->second.get();
  }

  // Makes it from the arguments when there is none.
  template <class... Arguments>
  Object& Get(const TAssetIdentifier& AssetID, Arguments&&... arguments) {
    if (Object* const known = Find(AssetID)) return *known;
    return *(m_dctAssets[AssetID] = std::make_unique<Object>(AssetID, std::forward<Arguments>(arguments)...));
  }

  void Remove(const TAssetIdentifier& AssetID) { m_dctAssets.erase(AssetID); }
  auto begin() const { return m_dctAssets.begin(); }
  auto end() const { return m_dctAssets.end(); }
  bool Empty() const { return m_dctAssets.empty(); }

 private:
  std::unordered_map<TAssetIdentifier, std::unique_ptr<Object>> m_dctAssets;
};

}  // namespace kestro
