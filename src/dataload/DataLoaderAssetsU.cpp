// The registry of the assets of the connector thread.
#include <utility>

#include "assets/DataU.h"
#include "assets/LumeranDataTypesU.h"
#include "calc/IDataManager.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/TextUtilsU.h"
#include "dataload/DataLoaderU.h"
#include "indicators/IAssetIndicatorManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StackTextU.h"
#include "marketdata/IReplayManager.h"

namespace kestro {
namespace {

// The asset owns its data. Callers look at g_bAllowAssetData first.
void MakeData(TAsset& asset) {
  asset.SetData(std::make_unique<TData>(asset, GetModuleFolder() + "database/"));
}

}  // namespace

// Looks for the asset under its id, then under its ticker without an exchange, and creates it at
// last if the options allow. The registry keeps ownership, so callers must not delete the result,
// and they have to expect null.
TAsset* TBaseDataLoader::GetAsset(const TAssetIdentifier& AssetID, std::string_view strFromClass,
                                  TGetAssetOptions options) {
  if (!IsValidTickerText(AssetID.strTicker, static_cast<char>(AssetID.nBolsa))) {
    // An id without a ticker or an exchange is turned down quietly; just a complete but malformed
    // one is logged.
    if (!AssetID.strTicker.empty() && AssetID.nBolsa != 0)
      LogError("TBaseDataLoader.GetAsset: Invalid AssetID: " + AssetID.ToString());
    return nullptr;
  }
  TAsset* result = nullptr;
  CallReported(this, "TBaseDataLoader.GetAsset - Error= ", [&] {
    if (const auto found = m_dctAssets.find(AssetID); found != m_dctAssets.end()) {
      result = found->second.get();
    } else if (auto nameless =
                   m_dctAssets.extract({AssetID.strTicker, ' ', 0})) {  // now its exchange is known
      // The same object moves to its new key, so pointers to it stay good. The address is taken
      // first, because the next line empties the node.
      result = nameless.mapped().get();
      AddAssetToDictionary(AssetID, std::move(nameless.mapped()));
      // Brings the asset's own id in line with the key it now has.
      result->SetBolsaFeed(AssetID.nBolsa, AssetID.ftFeed);
    } else if (options.bCreateAsset) {
      result = AddNewAsset(AssetID, strFromClass, options.a_bManualTinyBookSubs);
    }
    // For assets that were added while data was not allowed; AddNewAsset has done it for a new
    // one.
    if (result && options.bCreateData && g_bAllowAssetData && !result->Data()) MakeData(*result);
  });
  return result;
}

TAsset* TBaseDataLoader::AddNewAsset(const TAssetIdentifier& AssetID, std::string_view strFromClass,
                                     bool a_bManualTinyBookSubs) {
  const TExchangeManager& exchanges = *g_ExchangeManager.load();
  const IReplayManager* const replays = g_ReplayManager;
  const bool isReplay = exchanges.IsReplay(AssetID.nBolsa);
  const std::string text = "TBaseDataLoader.AddNewAsset: " + AssetID.ToString();
  // An asset of a replay exchange exists only for an active replay. Otherwise the caller gets null
  // and the log tells who asked.
  if (isReplay && (!replays || !replays->HasActiveReplay(AssetID, false))) {
    LogError(text + " (not added) FromClass=" + std::string(strFromClass));
    return nullptr;
  }

  auto found = m_dctAssets.find(AssetID);
  // An id that is already there skips the creation but is still sent to the queue below.
  if (found == m_dctAssets.end()) {
    auto created = std::make_unique<TAsset>(AssetID, exchanges, *m_AfterDateManager);
    created->SetManualTinyBookSubs(a_bManualTinyBookSubs);
    if (g_bAllowAssetData) {
      MakeData(*created);
      created->SetIndicators(CreateAssetIndicatorManager(*created));
    }
    AddAssetToDictionary(AssetID, std::move(created));
    // The pointer was moved into the registry, so the asset has to be fetched from there.
    found = m_dctAssets.find(AssetID);
    ApplyTickerInfo(*found->second);

    // Limits the entries for callers that give no name; those with a name are logged regardless of
    // the count.
    constexpr int64_t kMostLoggedAssets = 500;
    if (isReplay) {
      LogKestro(text + " FromClass=" + std::string(strFromClass) +
                " Stack=" + StackArrayToText(CaptureStackArray()));
    } else if (!strFromClass.empty()) {
      LogKestro(text + " FromClass=" + std::string(strFromClass));
    } else if (AssetCount < kMostLoggedAssets) {
      LogKestro(text + " FromClass=NotMapped");
    }
  }
  // ProcessCreateAsset hands the id to the data manager later. Synthetic assets stay out of it.
  if (!m_lstSyntheticAsset.contains(AssetID)) m_Queues.m_mhCreateAsset.Send(AssetID);
  return found->second.get();
}

std::vector<TAssetIdentifier> TBaseDataLoader::GetAssetIDs(
    const std::function<bool(const TAssetIdentifier&)>& isWanted) const {
  // The result is a copy that callers may walk while assets are added. The predicate runs inside
  // the walk over the registry and must not change it.
  std::vector<TAssetIdentifier> found;
  for (const auto& [id, asset] : m_dctAssets) {
    if (isWanted(id)) found.push_back(id);
  }
  return found;
}

void TBaseDataLoader::AddAssetToDictionary(const TAssetIdentifier& AssetID, std::unique_ptr<TAsset> asset) {
  // An asset already under this id would be destroyed by the assignment, so callers make sure that
  // there is none.
  TAsset& added = *(m_dctAssets[AssetID] = std::move(asset));
  // Asked for here because synthetic assets do not go through the queue of new assets.
  if (m_lstSyntheticAsset.contains(AssetID)) added.RequestInfoTicker();
}

void TBaseDataLoader::ProcessCreateAsset() {
  constexpr size_t kAssetsPerPass = 30;
  constexpr int32_t kWaitForDataManager = 100;  // ms
  IDataManager* const dataManager = g_DataManager;
  if (!dataManager) {
    // The ids stay queued, and the pass is tried again after 100 ms.
    m_Queues.m_mhCreateAsset.Resend(kWaitForDataManager);
    return;
  }
  m_Queues.m_mhCreateAsset.Drain(
      kAssetsPerPass, 0, "TBaseDataLoader.ProcessCreateAsset : ", [&](const TAssetIdentifier& AssetID) {
        // The queue carries ids, not pointers, and an asset may have moved to another id since it
        // was sent.
        const auto found = m_dctAssets.find(AssetID);
        if (found == m_dctAssets.end()) return;
        dataManager->AddAsset(AssetID, TAsset::GetDesiredFrequency(), false,
                              found->second->ManualTinyBookSubs());
      });
}

// Ticker information

void TBaseDataLoader::UpdateInfo(const TNewTickerInfo& Info) {
  const auto found = m_dctAssets.find(Info.AssetID);
  // News of an asset nobody has asked for is dropped. ApplyTickerInfo fetches what is known when
  // the asset is created.
  if (found == m_dctAssets.end()) return;
  CallReported(this, "TBaseDataLoader.UpdateInfo : ", [&] { found->second->AddDescription(Info); });
}

void TBaseDataLoader::ApplyTickerInfo(TAsset& asset) {
  const TTickerInfoRef known = m_TickerInfoManager->GetTicker(asset.GetAssetID());
  // Until UpdateInfo brings something, the asset goes without a description.
  if (!known) return;
  TNewTickerInfo info;
  AssignTickerInfo(*g_ExchangeManager.load(), info, *known);
  asset.AddDescription(info);
}

// Those who are told may ask for new assets.
template <class Apply>
void TBaseDataLoader::ForEachAsset(Apply&& apply) {
  // The pointers are copied first, since a new asset would disturb a walk over the registry
  // itself. Assets added meanwhile are not visited, and none may be removed before the walk ends.
  std::vector<TAsset*> assets;
  for (const auto& [id, asset] : m_dctAssets) assets.push_back(asset.get());
  for (TAsset* const asset : assets) apply(*asset);
}

void TBaseDataLoader::RefreshCotations() {
  ForEachAsset([](TAsset& asset) { asset.RefreshCotations(); });
}

void TBaseDataLoader::RefreshStudyList() {
  ForEachAsset([](TAsset& asset) {
    if (TData* const data = asset.Data()) data->Studies().RefreshStudyList();
  });
}
void TBaseDataLoader::RemoveAllAlarms() {
  ForEachAsset([](TAsset& asset) {
    if (TData* const data = asset.Data()) data->Studies().SaveStudies(true);
  });
}

void TBaseDataLoader::SetSyntheticAssets(uint8_t nExchange, const TSecurityAssetIDList& lstAssets) {
  // Replaces the list of this exchange and leaves those of others alone. Assets already in the
  // registry are not touched: the list counts when an asset is added.
  std::erase_if(m_lstSyntheticAsset, [&](const TAssetIdentifier& id) { return id.nBolsa == nExchange; });
  for (const TSecurityAssetID& security : lstAssets) m_lstSyntheticAsset.insert(security.AssetID);
}

void TBaseDataLoader::SetShowIntraAfter(bool value) {
  // The old value comes back from the exchange, so setting the same value again resets nothing.
  // The new one is in place before the assets are told.
  if (g_bShowIntraAfter.exchange(value) == value) return;
  ForEachAsset([](TAsset& asset) {
    if (!asset.Data()) return;
    if (IAssetIndicatorManager* const indicators = asset.Indicators())
      indicators->ResetIndicatorsProgress(true);
    asset.Data()->ShowAfterChange();
  });
}

void TBaseDataLoader::ReleasePending() {
  CallReported(this, "TBaseDataLoader.ReleasePending ", [this] {
    // Walks the registry directly, unlike ForEachAsset, so nothing called from here may add or
    // remove assets.
    for (const auto& [id, asset] : m_dctAssets) {
      if (IAssetIndicatorManager* const indicators = asset->Indicators()) indicators->ReleasePending();
      if (TData* const data = asset->Data()) data->ReleasePending();
    }
  });
}

}  // namespace kestro
