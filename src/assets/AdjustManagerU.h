#pragma once

#include <atomic>

#include "assets/AdjustAssetU.h"
#include "assets/KnownAssets.h"

namespace kestro {

class IAdjustHistoryNotifiable {
 public:
  virtual void AdjustHistoryChange(const TAssetIdentifier& AssetID) = 0;  // its events have come

 protected:
  ~IAdjustHistoryNotifiable() = default;
};

// The corporate events of all assets, and whether prices are shown adjusted for them. On the connector
// thread.
class TAdjustManager final {
 public:
  TAdjustManager();

  // Null for an asset without a ticker.
  TAdjustAsset* GetAdjustAsset(const TAssetIdentifier& AssetID);
  // An asset known without its exchange becomes the one that is asked for.
  TAdjustAsset* FindAsset(const TAssetIdentifier& AssetID, bool bCreate);

  void NotifyAdjustHistory(const TAssetIdentifier& AssetID);
  // For programs that show adjustments.
  void AddHistorySubscriber(IAdjustHistoryNotifiable* subscriber) { m_lstSubscribers.Add(subscriber); }
  void RemoveHistorySubscriber(IAdjustHistoryNotifiable* subscriber) { m_lstSubscribers.Remove(subscriber); }

  bool AdjustData() const { return m_bShowPriceAdjusts; }  // for dividends
  bool AdjustDataForSplits() const { return m_bShowPriceSplits; }
  void SetAdjustData(bool value);
  void SetAdjustDataForSplits(bool value);

 private:
  void SetFlag(bool& flag, bool value);

  TKnownAssets<TAdjustAsset> m_lstAssets;
  TListSubscriber<IAdjustHistoryNotifiable> m_lstSubscribers;
  bool m_bShowPriceAdjusts = false;
  bool m_bShowPriceSplits = false;
};

inline constinit std::atomic<TAdjustManager*> g_AdjustManager{nullptr};

void CreateAdjustManager();
void DestroyAdjustManager();

}  // namespace kestro
