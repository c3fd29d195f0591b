#include "assets/AdjustManagerU.h"

#include <fmt/format.h>

#include <utility>

#include "calc/IDataManager.h"
#include "logging/LogU.h"

namespace kestro {

TAdjustManager::TAdjustManager() {
  LogKestro("TAdjustManager.Create: Dividends=" + BoolToText(m_bShowPriceAdjusts) +
            " Splits=" + BoolToText(m_bShowPriceSplits));
}

TAdjustAsset* TAdjustManager::GetAdjustAsset(const TAssetIdentifier& AssetID) {
  return AssetID.strTicker.empty() ? nullptr : FindAsset(AssetID, true);
}

TAdjustAsset* TAdjustManager::FindAsset(const TAssetIdentifier& AssetID, bool bCreate) {
  if (const auto found = m_lstAssets.find(AssetID); found != m_lstAssets.end()) return found->second.get();

  auto known = AssetID.nBolsa != ' ' ? m_lstAssets.extract({AssetID.strTicker, ' ', 0})
                                     : decltype(m_lstAssets)::node_type();
  if (known) {
    known.key() = AssetID;
    known.mapped()->SetAssetID(AssetID);
    return m_lstAssets.insert(std::move(known)).position->second.get();
  }
  if (!bCreate) return nullptr;
  return m_lstAssets.emplace(AssetID, std::make_unique<TAdjustAsset>(AssetID, *this)).first->second.get();
}

void TAdjustManager::NotifyAdjustHistory(const TAssetIdentifier& AssetID) {
  m_lstSubscribers.Notify(
      {.Order = TNotifyOrder::FirstToLast,
       .evFailed =
           [](const TFailedSubscriber& failed) {
             LogError(fmt::format("TAdjustManager.NotifyAdjustHistory: nIndex={} Class={} Exception=\"{}\"",
                                  failed.nIndex, failed.strName, failed.strError));
           }},
      [&](IAdjustHistoryNotifiable& subscriber) { subscriber.AdjustHistoryChange(AssetID); });
}

void TAdjustManager::SetAdjustData(bool value) { SetFlag(m_bShowPriceAdjusts, value); }
void TAdjustManager::SetAdjustDataForSplits(bool value) { SetFlag(m_bShowPriceSplits, value); }

void TAdjustManager::SetFlag(bool& flag, bool value) {
  if (std::exchange(flag, value) == value) return;
  if (IDataManager* const dataManager = g_DataManager) {
    dataManager->ChangeAdjustState(m_bShowPriceAdjusts, m_bShowPriceSplits);
  }
}

void CreateAdjustManager() {
  if (!g_AdjustManager) g_AdjustManager = new TAdjustManager;
}
void DestroyAdjustManager() { delete g_AdjustManager.exchange(nullptr); }

}  // namespace kestro
