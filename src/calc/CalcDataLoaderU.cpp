/*
 * Keeps the assets of the calculation thread in one map that owns them, and passes each piece of
 * news on to the asset, its quote and its series. Most paths go through FindAsset(), which can
 * also complete an asset whose exchange was unknown, so even a lookup may change the map.
 * Initialize() must come before ticker descriptions can arrive, and Finalize() drops their manager
 * before the assets. Connection changes and data requests reach just the assets whose exchange the
 * login has and the call names.
 */
#include "calc/CalcDataLoaderU.h"

#include <algorithm>
#include <utility>

#include "assets/LumeranDataTypesU.h"
#include "calc/CalcAdjustManagerU.h"
#include "calc/CalcDaemonU.h"
#include "core/RegistryUtilsU.h"
#include "core/TextUtilsU.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/LoaderFilesU.h"
#include "logging/LogU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/HolidayManagerU.h"

namespace kestro {

TCalcDataLoader::TQueues::TQueues(platform::ThreadId thread)
    : Trades(thread, WM_INTRA_SIGNAL),
      Quotes(thread, WM_DATASERIE_QUOTE_SIGNAL),
      Signals(thread, WM_TICKER_STATE),
      OfferBooks(thread, WM_BOOK_UPDATE),
      PriceBooks(thread, WM_PRICE_BOOK_UPDATE),
      Progress(thread, WM_QUOTE_SERIE_PROGRESS),
      Checksums(thread, WM_DATA_SERIE_CHECKSUM_FIX),
      Histories(thread, WM_DATA_SERIE_HISTORY),
      TickerInfos(thread, WM_NEW_TICKER_INFO),
      InvalidAssets(thread, WM_INVALIDATE_ASSET) {}

// g_ExchangeManager must be set before this runs, as it is dereferenced here. The callback uses
// m_lstAssets, which is declared after m_AfterDateManager and so does not exist yet; it may be
// called only once construction is over.
TCalcDataLoader::TCalcDataLoader(TCalcDaemon& daemon, platform::ThreadId thread)
    : m_Daemon(daemon),
      m_AfterDateManager(*g_ExchangeManager.load(), SharedHolidayManager(),
                         [this](const TAssetIdentifier& AssetID) {
                           TCalcAsset* const asset = FindAsset(AssetID);
                           // No value means that the asset is not in the map, which differs from
                           // an asset that reports zero days.
                           return asset ? std::optional(asset->GetDaysForTrades()) : std::nullopt;
                         }),
      m_Queues(thread) {
  LogKestro("TCalcDataLoader.Create:" + GetModuleFolder() + "database/");
}

TCalcDataLoader::~TCalcDataLoader() = default;

void TCalcDataLoader::Initialize() {
  for (const TMarketHoursData& hours : LoadMarketHoursFiles())
    m_AfterDateManager.ParseMarketHoursFile(hours.nExchange, hours.strData);
  // A description for an asset that is not in the map is dropped here. AddNewAsset() makes up for
  // it by asking this manager through ApplyTickerInfo().
  m_TickerInfoManager =
      std::make_unique<TCalcTickerInfoManager>(*g_ExchangeManager.load(), [this](const TNewTickerInfo& info) {
        if (TCalcAsset* const asset = FindAsset(info.AssetID)) asset->AddDescription(info);
      });
  CleanConsistencyRegistry();
  WriteMessagesLog("TCalcDataLoader        Creation Completed");
}

void TCalcDataLoader::Finalize() {
  // This manager's callback looks assets up, so it goes before they do.
  m_TickerInfoManager.reset();
  // Assets may ask for others while they go; they find none any more.
  std::exchange(m_lstAssets, {}).clear();
}

// Assets

TCalcAsset* TCalcDataLoader::FindAsset(const TAssetIdentifier& AssetID) {
  if (const auto found = m_lstAssets.find(AssetID); found != m_lstAssets.end()) return found->second.get();
  if (AssetID.nBolsa == ' ') return nullptr;
  // An asset added before its exchange was known has ' ' and feed 0 in its key. Asking for ABC on
  // 'B' finds no exact match, takes out the entry {ABC, ' ', 0} and puts it back under the full
  // identifier. The asset itself does not move, so pointers to it stay valid.
  auto nameless = m_lstAssets.extract({AssetID.strTicker, ' ', 0});
  if (!nameless) return nullptr;
  TCalcAsset* const asset = nameless.mapped().get();  // now its exchange is known
  asset->SetBolsaFeed(AssetID.nBolsa, AssetID.ftFeed);
  nameless.key() = AssetID;
  m_lstAssets.insert(std::move(nameless));
  // Only after the insertion, so that a lookup by the full identifier finds the asset while it
  // subscribes.
  asset->SubscribeDailySerie();
  return asset;
}

TCalcAsset* TCalcDataLoader::GetAsset(const TAssetIdentifier& AssetID, bool a_bManualTinyBookSubs) {
  if (TCalcAsset* const asset = FindAsset(AssetID)) return asset;
  // Without an exchange an existing asset can still be found above, but none is made.
  if (AssetID.nBolsa == ' ' || g_ExchangeManager.load()->IsReplay(AssetID.nBolsa)) return nullptr;
  return AddNewAsset(AssetID, a_bManualTinyBookSubs);
}

TCalcAsset* TCalcDataLoader::AddNewAsset(const TAssetIdentifier& AssetID, bool a_bManualTinyBookSubs) {
  if (TCalcAsset* const known = FindAsset(AssetID)) {
    // The manual mark is only ever taken away: one caller that wants the automatic subscription is
    // enough, and a later manual caller does not bring it back.
    if (known->ManualTinyBookSubs() && !a_bManualTinyBookSubs) {
      known->SetManualTinyBookSubs(false);
      if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->SubscribeTinyBook(AssetID);
    }
    known->GetQuote().RefreshLastQuote();
    return known;
  }
  // The exchange may become known later.
  const uint8_t exchange = AssetID.nBolsa == ' ' ? 'B' : AssetID.nBolsa;
  // 'B' serves this check alone; the asset below is still stored with ' ', which is what
  // FindAsset() later looks for.
  if (!IsValidTickerText(AssetID.strTicker, static_cast<char>(exchange))) return nullptr;
  auto created = std::make_unique<TCalcAsset>(AssetID, *g_ExchangeManager.load(), m_AfterDateManager,
                                              a_bManualTinyBookSubs);
  TCalcAsset& asset = *(m_lstAssets[AssetID] = std::move(created));
  ApplyTickerInfo(asset);
  asset.GetQuote().RefreshLastQuote();
  return &asset;
}

void TCalcDataLoader::ApplyTickerInfo(TCalcAsset& asset) {
  // There is no manager before Initialize() or after Finalize(); the asset then simply stays
  // without a description.
  const TTickerInfoRef known =
      m_TickerInfoManager ? m_TickerInfoManager->GetTicker(asset.GetAssetID()) : nullptr;
  if (!known) return;
  CallReported(this,
               "TCalcDataLoader.LoadDescriptionAsset : " + asset.GetAssetID().ToString() + "  Error=", [&] {
                 TNewTickerInfo info;
                 AssignTickerInfo(*g_ExchangeManager.load(), info, *known);
                 info.bImport = true;
                 m_TickerInfoManager->SetImported(asset.GetAssetID(), true);
                 asset.AddDescription(info);
               });
}

ICalcData* TCalcDataLoader::FindData(const TAssetIdentifier& AssetID) {
  const TCalcAsset* const asset = FindAsset(AssetID);
  return asset ? asset->Data() : nullptr;
}

ICalcData* TCalcDataLoader::MakeData(TCalcAsset& asset, TDateTime dtReplay) {
  // The series are made once. For an asset that has them dtReplay is ignored, and the result is
  // null where g_CalcParts offers no maker.
  if (!asset.Data() && g_CalcParts.Data) asset.SetData(g_CalcParts.Data(m_Daemon, asset, dtReplay));
  return asset.Data();
}

void TCalcDataLoader::RemovePaper(const TAssetIdentifier& AssetID) {
  const RegistryKey consistency = RegistryPaths().strConsistencyKey;
  // Values may be stored under the bare ticker or the full identifier, so both go, even if the
  // asset is not in the map.
  consistency.DeleteValue(AssetID.strTicker);
  consistency.DeleteValue(AssetID.ToString());
  // The extracted node keeps the asset alive to the end of this block, so its series are discarded
  // while lookups already miss it. Unlike FindAsset(), this takes exact matches only.
  if (const auto removed = m_lstAssets.extract(AssetID)) {
    LogPerformance("TCalcDataLoader.DeleteAsset : " + AssetID.ToString(), 0, PerformanceLogType::pltCalc);
    if (ICalcData* const data = removed.mapped()->Data()) data->DiscardSeries();
  }
  if (TCalcAdjustManager* const adjusts = m_Daemon.AdjustManager()) adjusts->RemoveAsset(AssetID);
  if (m_TickerInfoManager) m_TickerInfoManager->SetImported(AssetID, false);
}

void TCalcDataLoader::ReloadAfterFile(const TMarketHoursData& hours) {
  // With exchange 0 there is nothing to parse, but the hours are still worked out anew. New hours
  // must be in the manager before the assets update theirs, and the series come last, all with the
  // same time.
  if (hours.nExchange != 0) m_AfterDateManager.ParseMarketHoursFile(hours.nExchange, hours.strData);
  const TDateTime now = GetSynchronizedNow();
  for (TCalcAsset* const asset : Assets()) {
    asset->UpdateAssetHours(now);
    asset->GetQuote().HoursChanged();
  }
  ForAllData([now](ICalcData& data) { data.RefreshMarketTime(now); });
}

std::vector<TCalcAsset*> TCalcDataLoader::Assets() const {
  // Adding to the map can invalidate its iterators but not these pointers. Removing an asset
  // during such a loop would leave one dangling.
  std::vector<TCalcAsset*> assets;
  for (const auto& [id, asset] : m_lstAssets) assets.push_back(asset.get());
  return assets;
}

// Connections

template <class Apply>
void TCalcDataLoader::ForServedAssets(BrevantiServiceType nstService, const TServerExchanges& arExchanges,
                                      Apply&& apply) {
  const bool isReplay = nstService == BrevantiServiceType::Replay;
  for (TCalcAsset* const asset : Assets()) {
    // Replay assets answer to the replay service alone, and all others to any service but that
    // one.
    if (asset->IsReplay() == isReplay &&
        ContainsServerExchangeRec(arExchanges, m_Daemon.FindExchange(asset->Bolsa())))
      apply(*asset);
  }
}

void TCalcDataLoader::StartDataRequest(BrevantiServiceType nstService, const TServerExchanges& arExchanges,
                                       bool bFromDaily) {
  LogCalc("TCalcDataLoader.StartDataRequest: FromDaily=" + BoolToText(bFromDaily) + " Exchanges=" +
          ServerExchangeCodesToStr(arExchanges) + " AssetCount=" + std::to_string(m_lstAssets.size()));
  ForServedAssets(nstService, arExchanges, [&](TCalcAsset& asset) {
    if (ICalcData* const data = asset.Data()) data->StartDataRequest(nstService, bFromDaily);
  });
}

void TCalcDataLoader::UpdateConnectionState(const ConnectionStateRec& state) {
  const bool connected = state.csState == TConnectionState::csConnectedLogged;
  // States between these two, such as a connection without a login, change nothing for the assets.
  if (!connected && state.csState != TConnectionState::csDisconnected) return;
  std::string assets;
  ForServedAssets(state.nstClient, state.arExchanges, [&](TCalcAsset& asset) {
    // The quote is told even when the asset has no series.
    asset.GetQuote().ConnectionChanged();
    if (ICalcData* const data = asset.Data()) data->ConnectionChanged(state.nstClient, connected);
    assets += asset.GetAssetID().ToString() + " ";
  });
  LogCalc((connected ? "TCalcDataLoader.Connected: " : "TCalcDataLoader.Disconnected: ") + assets);
}

}  // namespace kestro
