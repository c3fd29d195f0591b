#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "assets/AfterDateManagerU.h"
#include "assets/AssetU.h"
#include "assets/ITickerInfoManager.h"
#include "core/KestroTimerU.h"
#include "core/MergedJobs.h"
#include "dataload/IDataLoader.h"
#include "dataload/QuoteChangeNotifier.h"
#include "dataload/ReleaseWatch.h"
#include "dataload/SerieResultsU.h"
#include "platform/Thread.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {

// All changes of one asset's book. A full book makes those before it void.
template <class Update>
struct TBookUpdates {
  TAssetIdentifier AssetID;
  std::vector<std::unique_ptr<Update>> lstUpdate;
};
template <class Update, bool bCalc = false>  // of the queues of the calculation thread
struct TBookUpdatesRule {
  static const TAssetIdentifier& Key(const TBookUpdates<Update>& updates) { return updates.AssetID; }
  static void Merge(TBookUpdates<Update>& waiting, TBookUpdates<Update>&& next);
};

// The one data loader: it makes and keeps the assets of the connector thread, and applies to them what other
// threads have for them.
class TBaseDataLoader final : public IDataLoader {
 public:
  TBaseDataLoader();
  ~TBaseDataLoader();
  TBaseDataLoader(const TBaseDataLoader&) = delete;
  TBaseDataLoader& operator=(const TBaseDataLoader&) = delete;

  using IDataLoader::GetAsset;
  TAsset* GetAsset(const TAssetIdentifier& AssetID, std::string_view strFromClass,
                   TGetAssetOptions options) override;
  // Also for an asset whose exchange is not known yet, a blank. GetAsset() gives it the exchange later.
  TAsset* AddNewAsset(const TAssetIdentifier& AssetID, std::string_view strFromClass,
                      bool a_bManualTinyBookSubs);
  std::vector<TAssetIdentifier> GetAssetIDs(
      const std::function<bool(const TAssetIdentifier&)>& isWanted) const override;
  size_t GetCount() const { return m_dctAssets.size(); }
  void SetShowIntraAfter(bool value);  // whether intraday series have an after-market
  // Neither replays nor exchanges whose old quotes count, too.
  static bool ShouldResetExchange(uint8_t nExchange) {
    const TExchangeManager& exchanges = *g_ExchangeManager.load();
    return !exchanges.IsReplay(nExchange) && !exchanges.IsThisExchange(nExchange, TExchangeGroup::MustNotify);
  }

  ITickerInfoManager* GetTickerInfoManager() override { return m_TickerInfoManager.get(); }
  void UpdateInfo(const TNewTickerInfo& Info) override;
  void SubscribeTinyBook(const TAssetIdentifier& a_AssetID) override;
  void RequestIVRankSubscription(const TAssetIdentifier& AssetID, bool bSubscribe,
                                 TIVRankSubscribeType a_stType, TDateTime dtMaturity) override;
  void RefreshCotations() override;
  void RefreshStudyList() override;
  void RemoveAllAlarms() override;
  void AddQuoteChangeToNotify(TAssetQuote& Quote, bool bTiny) override;
  void AddReleaseSubscriber(IAssetReleasable* subscriber, const TAssetIdentifier& AssetID) override;
  void RemoveReleaseSubscriber(IAssetReleasable* subscriber) override;
  void ReleasePending() override;
  void UnloadSerieQuotes(const TDataSerieIdentifier& a_DataSerieID) override {
    m_SerieResults.UnloadSerieQuotes(a_DataSerieID);
  }
  void SetSyntheticAssets(uint8_t nExchange, const TSecurityAssetIDList& lstAssets) override;
  void ReloadAfterFile(uint8_t nExchange, std::string_view strData) override;

  const TCustomAfterDateManager* Sessions() const override { return m_AfterDateManager.get(); }
  void Add(TQuoteSignal Signal) override;
  void AddBookMessage(std::vector<std::unique_ptr<BookOfferUpdateSignal>> lstUpdate) override;
  void AddPriceBookMessage(std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>> lstUpdate) override;
  void AddAdjustFullSafe(AdjustMessageResultRec Adjusts,
                         std::vector<TAdjustMultiplier> lstAdjustMultipliers) override;
  TSerieResults* SerieResults() override { return &m_SerieResults; }
  void SetAssetInvalid(const TAssetIdentifier& AssetID) override;

 private:
  struct TAdjustJob {
    AdjustMessageResultRec Adjusts;
    std::vector<TAdjustMultiplier> lstMultipliers;
  };
  struct TQueues {
    explicit TQueues(platform::WindowId receiver);

    TAssetSignalQueue<TQuoteSignal> Signals;
    TMergingQueue<TBookUpdates<BookOfferUpdateSignal>, TBookUpdatesRule<BookOfferUpdateSignal>> OfferBooks;
    TMergingQueue<TBookUpdates<BookPriceDepthUpdateSignal>, TBookUpdatesRule<BookPriceDepthUpdateSignal>>
        PriceBooks;
    TMessageQueueHandler<TAdjustJob> Adjusts;
    TMessageQueueHandler<TAssetIdentifier> m_mhAssetInvalid;
    TMessageQueueHandler<TAssetIdentifier> m_mhCreateAsset;  // for the calculation thread to make its own
  };

  void ProcessMessage(platform::Message& message);
  void Dispatch(uint32_t message, std::string_view error);
  // Without making it.
  TAsset* FindAsset(const TAssetIdentifier& AssetID) {
    return GetAsset(AssetID, {}, {.bCreateAsset = false});
  }
  template <class Apply>
  void ForEachAsset(Apply&& apply);

  void HandleSignals();
  void HandleBookUpdateMessage();
  void HandlePriceBookUpdateMessage();
  void ProcessAssetAdjust(TAdjustJob job);
  void ProcessAssetInvalid(const TAssetIdentifier& AssetID);
  void ProcessCreateAsset();
  void CountDelay(const QuoteTimeStampTrack& track);
  void ProcessTimeChange();

  void AddAssetToDictionary(const TAssetIdentifier& AssetID, std::unique_ptr<TAsset> asset);
  void ApplyTickerInfo(TAsset& asset);
  void LoadPaperList();
  void LoadMarketHours();
  void LoadSyntheticAssetsFromFile();
  void SaveSyntheticAssetsToFile() const;

  std::unique_ptr<TAfterDateManager> m_AfterDateManager;
  std::unique_ptr<ITickerInfoManager> m_TickerInfoManager;
  std::unordered_map<TAssetIdentifier, std::unique_ptr<TAsset>> m_dctAssets;
  std::unordered_set<TAssetIdentifier> m_lstSyntheticAsset;
  bool m_bKeepSyntheticFile = false;  // it could not be read
  TQuoteChangeNotifier m_QuoteChanges;
  TReleaseWatch m_ReleaseWatch{"TBaseDataLoader.OnReleaseTimer", "TBaseDataLoader.m_tmrRelease", 10'000};

  // What the quotes took from thread to thread, in microseconds.
  struct TDelays {
    int64_t nLumeran = 0, nLumeranToCalc = 0, nCalc = 0, nCalcToMain = 0, nMain = 0;
    int64_t nCount = 0;
  } m_Delays;
  int64_t m_dtDelaySend;

  int64_t m_nClockAhead;  // ms: how far the user's clock is ahead of that which nobody sets
  int64_t m_nAsleep;      // ms: how long the machine has slept
  int32_t m_nUtcOffset;   // seconds: how far this machine's time is ahead of universal time
  TKestroTimer m_tmrTimeChange{"TBaseDataLoader.m_tmrTimeChange", 10'000, [this] { ProcessTimeChange(); }};

  platform::Window m_Window;
  TQueues m_Queues;
  TSerieResults m_SerieResults;
};

}  // namespace kestro
