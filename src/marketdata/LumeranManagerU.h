#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "net/NetInterfaces.h"
#include "records/AssetDataTypesU.h"

namespace kestro {

class ITickerInfoManager;
struct TNewTickerInfo;

// What the market-data clients share: which assets the servers refuse, which ones are made here, and by what
// names replays know the assets. Any thread may ask and tell.
class TLumeranManager final {
 public:
  // The ticker information that the clients learn goes to the repository, too.
  explicit TLumeranManager(std::shared_ptr<ITickerInfoManager> a_TickerInfoManager);
  ~TLumeranManager();
  TLumeranManager(const TLumeranManager&) = delete;
  TLumeranManager& operator=(const TLumeranManager&) = delete;

  // ---- Assets that are refused: until the next login to the servers that did so, and no longer than for
  // their day. The client is the one whose server said it; null: no server serves the exchange. Answers
  // whether that is news.
  bool SetValidAsset(const TAssetIdentifier& a_AssetID, const ICustomClient* a_LumeranClient);
  bool SetInvalidAsset(const TAssetIdentifier& a_AssetID, const ICustomClient* a_LumeranClient);
  void ForgetInvalidAssets(const ICustomClient* a_LumeranClient);
  bool IsAssetValid(const TAssetIdentifier& a_AssetID) const;  // as far as is known

  // ---- Other assets
  void AddSyntheticAsset(const TAssetIdentifier& a_AssetID);          // made by the program itself
  bool CanSubscribeByRules(const TAssetIdentifier& a_AssetID) const;  // no server has synthetic assets
  void AddTickerInfo(const TNewTickerInfo& a_tiTickerInfo);
  const ITickerInfoManager& TickerInfo() const { return *m_TickerInfoManager; }  // all that is known

  // ---- Replays. A replay server has its own identifier for an asset, the original; the program knows the
  // asset by another, the translated one. Without a translation both are the same.
  TAssetIdentifier TranslateAssetID(const TAssetIdentifier& OriginalAssetID) const;
  TAssetIdentifier DeTranslateAssetID(const TAssetIdentifier& TranslatedAssetID) const;
  // A translated identifier has one original; a later one replaces it. The sender only serves the log.
  void AddAssetIDTranslation(const TAssetIdentifier& OriginalAssetID,
                             const TAssetIdentifier& TranslatedAssetID, int32_t a_nReplayID,
                             const ICustomClient* a_Sender);
  void RemoveAssetIDTranslation(const TAssetIdentifier& OriginalAssetID,
                                const TAssetIdentifier& TranslatedAssetID, const ICustomClient* a_Sender);
  // The latest of that replay; false when it has none.
  bool RemoveAssetIDTranslation(int32_t a_nReplayID, const ICustomClient* a_Sender);
  bool HasTranslation(int32_t a_nReplayID) const;  // to another identifier

 private:
  struct TAssetIDTranslation {
    TAssetIdentifier OriginalAssetID, TranslatedAssetID;
    int32_t nReplayID = 0;
    std::string Describe() const;
  };

  struct TRefusal {
    int32_t nClientIndex;
    TDateTime dtDay;  // of the servers
    bool HoldsToday() const;
  };

  const std::shared_ptr<ITickerInfoManager> m_TickerInfoManager;
  mutable std::mutex m_csTickerList;
  std::unordered_map<TAssetIdentifier, TRefusal> m_dctInvalidAsset;
  std::unordered_set<TAssetIdentifier> m_lstSyntheticAsset;

  mutable std::mutex m_csTranslation;
  std::vector<TAssetIDTranslation> m_lstAssetTranslation;  // the newest last
  std::atomic<size_t> m_nTranslations{0};                  // spares the lock while there is no replay
};

inline constinit std::atomic<TLumeranManager*> g_LumeranManager{nullptr};

// Between the identifier that a server has for an asset and the one that the program knows it by.
inline TAssetIdentifier FromServerAsset(const TAssetIdentifier& OriginalAssetID) {
  const TLumeranManager* const lumeran = g_LumeranManager;
  return lumeran ? lumeran->TranslateAssetID(OriginalAssetID) : OriginalAssetID;
}
inline TAssetIdentifier ToServerAsset(const TAssetIdentifier& TranslatedAssetID) {
  const TLumeranManager* const lumeran = g_LumeranManager;
  return lumeran ? lumeran->DeTranslateAssetID(TranslatedAssetID) : TranslatedAssetID;
}

}  // namespace kestro
