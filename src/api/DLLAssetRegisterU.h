#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>

#include "api/HostTextsU.h"
#include "records/KeptAssets.h"
#include "records/SerieItems.h"

// What the host has subscribed to. For one thread.
namespace kestro {

class TAsset;

enum class THostSubject : uint8_t { Ticker, PriceBook, OfferBook, Adjusts, Close };

struct TDLLAssetRegister {
  explicit TDLLAssetRegister(const TAssetIdentifier& asset) : m_AssetID(asset), m_HostID(asset) {}

  bool IsActive(THostSubject subject) const { return m_Active[static_cast<size_t>(subject)]; }
  void SetActive(THostSubject subject, bool value) { m_Active[static_cast<size_t>(subject)] = value; }
  bool IsInactive() const { return m_Active == decltype(m_Active){}; }

  const TAssetIdentifier m_AssetID;
  const THostAssetID m_HostID;
  TAsset* m_Asset = nullptr;               // the data loader's, while the ticker is subscribed
  std::optional<IntraSignal> m_LastTrade;  // that the host received
  bool m_bRefused = false;                 // by the server, which sends no trades then
  bool m_bWaitsForAdjusts = false;         // has not heard of its corporate events yet

 private:
  std::array<bool, 5> m_Active{};
};

// The assets by the one copy of their identifiers, which trades carry.
class TDLLAssetRegisters final {
 public:
  TDLLAssetRegister* Find(const TAssetIdentifier* kept) const {
    const auto found = m_dctAssets.find(kept);
    return found == m_dctAssets.end() ? nullptr : found->second.get();
  }
  TDLLAssetRegister* Find(const TAssetIdentifier& asset) const { return Find(KeepAssetID(asset)); }

  TDLLAssetRegister& Get(const TAssetIdentifier& asset) {
    std::unique_ptr<TDLLAssetRegister>& found = m_dctAssets[KeepAssetID(asset)];
    if (!found) found = std::make_unique<TDLLAssetRegister>(asset);
    return *found;
  }
  void RemoveInactive(const TAssetIdentifier& asset) {
    const auto found = m_dctAssets.find(KeepAssetID(asset));
    if (found != m_dctAssets.end() && found->second->IsInactive()) m_dctAssets.erase(found);
  }
  template <class Call>
  void ForEach(Call&& call) {
    for (const auto& [id, asset] : m_dctAssets) call(*asset);
  }

 private:
  std::unordered_map<const TAssetIdentifier*, std::unique_ptr<TDLLAssetRegister>> m_dctAssets;
};

}  // namespace kestro
