/*
 * Keeps the TAdjustAsset objects, made on demand, and the two flags for dividends and splits that
 * they read through their reference to this manager. A changed flag is reported to the data
 * manager, and subscribers hear through NotifyAdjustHistory for which asset events have come. The
 * one global instance exists between CreateAdjustManager and DestroyAdjustManager.
 */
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
  return bCreate ? &m_lstAssets.Get(AssetID, *this) : m_lstAssets.Find(AssetID);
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
  // The exchange stores the new value and yields the old one, so setting a flag to what it already
  // is sends nothing. The data manager gets both flags whichever of them changed.
  if (std::exchange(flag, value) == value) return;
  if (IDataManager* const dataManager = g_DataManager) {
    dataManager->ChangeAdjustState(m_bShowPriceAdjusts, m_bShowPriceSplits);
  }
}

void CreateAdjustManager() {
  if (!g_AdjustManager) g_AdjustManager = new TAdjustManager;
}
// The global is null before the deletion begins, so the destructor runs with no pointer to the
// object left there, and a second call deletes null, which does nothing.
void DestroyAdjustManager() { delete g_AdjustManager.exchange(nullptr); }

}  // namespace kestro
