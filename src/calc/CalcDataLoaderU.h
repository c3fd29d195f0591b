#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "assets/AssetSignals.h"
#include "calc/CalcAfterDateManagerU.h"
#include "calc/CalcAssetU.h"
#include "calc/CalcTickerInfoManagerU.h"
#include "calc/SerieSignals.h"
#include "core/MergedJobs.h"
#include "dataload/DataLoaderU.h"
#include "dataload/ReleaseWatch.h"
#include "pages/DataSerieHistoryU.h"
#include "platform/Thread.h"
#include "records/LumeranProtocolDataTypesU.h"

namespace kestro {

class TCalcDaemon;

// How data that waits for the calculation thread is put together.
struct TSerieSignalsRule {  // a newer item replaces the one of the same time, or of the same day
  static const TDataSerieIdentifier& Key(const TSerieSignals& signals) { return signals.DataSerieID; }
  static void Merge(TSerieSignals& waiting, TSerieSignals&& next);
};
struct TTradeSignalsRule {
  static const TDataSerieIdentifier& Key(const TSerieSignals& signals) { return signals.DataSerieID; }
  static void Merge(TSerieSignals& waiting, TSerieSignals&& next);
};
struct TProgressRule {
  static const TDataSerieIdentifier& Key(const QuoteSerieProgressRec& progress) {
    return progress.DataSerieID;
  }
  static void Merge(QuoteSerieProgressRec& waiting, QuoteSerieProgressRec&& next) {
    waiting.nProgress = next.nProgress;
  }
};
struct TChecksumRule {
  static const TDataSerieIdentifier& Key(const ChecksumResult& result) { return result.DataSerieID; }
  static void Merge(ChecksumResult& waiting, ChecksumResult&& next) { waiting = std::move(next); }
};

// The assets of the calculation thread, and what waits to be applied to them. It is the twin of the data
// loader of the connector thread.
class TCalcDataLoader final {
 public:
  TCalcDataLoader(TCalcDaemon& daemon, platform::ThreadId thread);
  ~TCalcDataLoader();
  TCalcDataLoader(const TCalcDataLoader&) = delete;
  TCalcDataLoader& operator=(const TCalcDataLoader&) = delete;

  // ---- For any thread. Once the calculation thread has ended, the queues free what they are given.

  struct TQueues {
    explicit TQueues(platform::ThreadId thread);

    TMergingQueue<TSerieSignals, TTradeSignalsRule> Trades;
    TMergingQueue<TSerieSignals, TSerieSignalsRule> Quotes;
    TAssetSignalQueue<TServerSignal> Signals;
    TMergingQueue<TBookUpdates<BookOfferUpdateSignal>, TBookUpdatesRule<BookOfferUpdateSignal, true>>
        OfferBooks;
    TMergingQueue<TBookUpdates<BookPriceDepthUpdateSignal>,
                  TBookUpdatesRule<BookPriceDepthUpdateSignal, true>>
        PriceBooks;
    TMergingQueue<QuoteSerieProgressRec, TProgressRule> Progress;
    TMergingQueue<ChecksumResult, TChecksumRule> Checksums;
    TMessageQueueHandler<DataSerieHistorySignal> Histories;
    TMessageQueueHandler<std::vector<TInfoHolderRec>> TickerInfos;
    TMessageQueueHandler<TAssetIdentifier> InvalidAssets;
  };
  TQueues& Queues() { return m_Queues; }
  // Drops the daily values that wait for the assets of these exchanges.
  void ClearPendingQuotes(const TServerExchanges& a_arExchanges);

  // ---- On the calculation thread

  void Initialize();
  void Finalize();                        // keeps what the next run needs, and frees the assets
  bool ProcessMessage(uint32_t message);  // false when it is not for the loader

  TCalcAsset* FindAsset(const TAssetIdentifier& AssetID);
  // Makes the asset where it can be one. Replays are made only by AddNewAsset().
  TCalcAsset* GetAsset(const TAssetIdentifier& AssetID, bool a_bManualTinyBookSubs = false);
  TCalcAsset* AddNewAsset(const TAssetIdentifier& AssetID, bool a_bManualTinyBookSubs);
  // The series of an asset, if there are any. MakeData() makes them where the library has any at all.
  ICalcData* FindData(const TAssetIdentifier& AssetID);
  ICalcData* MakeData(TCalcAsset& asset, TDateTime dtReplay = 0);
  template <class Apply>
  void ForAllData(Apply&& apply) const {
    for (const TCalcAsset* const asset : Assets()) {
      if (ICalcData* const data = asset->Data()) apply(*data);
    }
  }
  void RemovePaper(const TAssetIdentifier& AssetID);
  const std::unordered_map<TAssetIdentifier, std::unique_ptr<TCalcAsset>>& AssetList() const {
    return m_lstAssets;
  }
  TCustomAfterDateManager& AfterManager() { return m_AfterDateManager; }
  TCalcTickerInfoManager* TickerInfoManager() { return m_TickerInfoManager.get(); }
  TReleaseWatch& ReleaseWatch() { return m_ReleaseWatch; }
  // For series that the server has not answered yet. Asked to release something, they look at the time.
  TReleaseWatch& SubscribeTimeouts() { return m_SubscribeTimeouts; }

  void ReloadAfterFile(const TMarketHoursData& hours);
  void UpdateConnectionState(const ConnectionStateRec& state);
  void StartDataRequest(BrevantiServiceType nstService, const TServerExchanges& arExchanges, bool bFromDaily);

 private:
  std::vector<TCalcAsset*> Assets() const;  // while these are told something, others may be made
  template <class Apply>
  void ForServedAssets(BrevantiServiceType nstService, const TServerExchanges& arExchanges, Apply&& apply);
  void ApplyTickerInfo(TCalcAsset& asset);

  void ProcessSignal(const TServerSignal& signal);
  static void LogDiscarded(std::string_view why, const TSerieSignals& signals);
  void ProcessTradeSignal(const TSerieSignals& signals);
  void ProcessDataSerieSignal(const TSerieSignals& signals);
  void ProcessBookUpdate(TBookUpdates<BookOfferUpdateSignal> book);
  void ProcessBookUpdate(TBookUpdates<BookPriceDepthUpdateSignal> book);
  void HandleDataSerieHistory(DataSerieHistorySignal history);
  void ProcessChecksum(ChecksumResult result);
  void ProcessInvalidateAsset(const TAssetIdentifier& AssetID);

  TCalcDaemon& m_Daemon;
  TCalcAfterDateManager m_AfterDateManager;
  std::unique_ptr<TCalcTickerInfoManager> m_TickerInfoManager;
  std::unordered_map<TAssetIdentifier, std::unique_ptr<TCalcAsset>> m_lstAssets;
  TReleaseWatch m_ReleaseWatch{"TCalcDataLoader.OnReleaseTimer",
                               "TCalcDataLoader.m_tmrRelease",
                               110'000,
                               {.strName = "TDataLoader.OnReleaseTimer"}};
  TReleaseWatch m_SubscribeTimeouts{"TCalcDataLoader.OnSubscribeTimeoutTimer",
                                    "TCalcDataLoader.m_tmrSubscribeTimeout",
                                    30'000,
                                    {.strName = "TDataLoader.OnSubscribeTimeoutTimer", .bByTime = true}};
  TQueues m_Queues;
};

}  // namespace kestro
