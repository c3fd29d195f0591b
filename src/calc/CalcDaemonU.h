#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "calc/CalcDataLoaderU.h"
#include "calc/CalcParts.h"
#include "calc/ICalcDaemon.h"
#include "calc/SerieRequestsU.h"
#include "calc/UnsubscribeCandidates.h"
#include "core/KestroTimerU.h"
#include "core/Snapshot.h"
#include "records/ReplayRecords.h"
#include "records/StudyRecords.h"

namespace kestro {

class TCalcAdjustManager;
class TCalcCurrencyConverter;

// The calculation thread. It has an asset with a live quote of its own for every instrument, applies to them
// what the market-data clients send, hands histories to the host, and has everything that is subscribed asked
// for again after a login. Series and indicators are computed here, too, where the library has them.
class TCalcDaemon final : public ICalcDaemon {
 public:
  struct TTimes {
    // After so long without watchers an asset is parked; also how often that is looked at. Tests of whole
    // sessions change it here.
    static inline constinit std::atomic<std::chrono::milliseconds> Unwatched{std::chrono::minutes(2)};
    std::chrono::milliseconds nUnwatched = Unwatched;
    std::chrono::milliseconds nUnread = std::chrono::seconds(90);  // then a series without readers is freed
  };
  explicit TCalcDaemon(TTimes times);
  ~TCalcDaemon();  // ends the thread
  TCalcDaemon(const TCalcDaemon&) = delete;
  TCalcDaemon& operator=(const TCalcDaemon&) = delete;

  void Start() { m_Thread.Start(); }
  void Release();  // it is to end after what it is at
  void WaitFor() { m_Thread.Join(); }

  // ---- From any thread. After the end they free what they are given.

  // Runs the task there, in turn with all other work. The message is what logs call it.
  void Call(uint32_t message, std::function<void()> task);
  TCalcDataLoader& Loader() { return m_AssetManager; }  // its queues
  TSerieRequests& Requests() { return m_Requests; }
  void AddAsset(AddAssetRec asset) { m_mhAddAsset.Send(std::move(asset)); }
  void SubscribeTinyBook(const TAssetIdentifier& AssetID) { m_mhSubscribeTinyBook.Send(AssetID); }
  void ContinueCalc(ContinueCalcRec job) { m_mhContinueCalc.Send(std::move(job)); }
  TServerExchangeRec FindExchange(uint8_t nExchange) const;  // as the login has it

  IPlayerTradeManager* GetPlayerTradeManager() override { return m_PlayerTradeManager; }
  void StartDataRequest(BrevantiServiceType nstService, const TServerExchanges& arExchanges,
                        bool bFromDaily) override;
  void CreateSerieLocally(const TDataSerieIdentifier& a_DataSerieID) override;
  void AddToUnsubscribeCandidates(const TAssetIdentifier& AssetID, bool bCalc) override;
  void RemoveFromUnsubscribeCandidates(const TAssetIdentifier& AssetID) override;
  void ProcessCalcUnsubcandidates() override;
  void UpdateOfferBookDeletion(const TAssetIdentifier& AssetID, bool bAllowDeletion) override;
  void RemoveFromOfferBookDeletionList(const TAssetIdentifier& AssetID) override;
  bool IsOfferBookAllowedToUnsubscribe(const TAssetIdentifier& AssetID) override;
  void UpdatePriceBookDeletion(const TAssetIdentifier& AssetID, bool bAllowDeletion) override;
  void RemoveFromPriceBookDeletionList(const TAssetIdentifier& AssetID) override;
  bool IsPriceBookAllowedToUnsubscribe(const TAssetIdentifier& AssetID) override;

  // ---- On the thread

  const TTimes& Times() const { return m_Times; }
  TCalcAdjustManager* AdjustManager() { return m_AdjustManager.get(); }
  IDataChecker* DataChecker() { return m_DataChecker.get(); }

  void HandleConnectionState(const ConnectionStateRec& state);
  void AddReplayAsset(const TAssetIdentifier& AssetID, TDateTime dtReplay);
  void RequestIVRankSubscription(const TIVRankRequest& request);

  void ResetCandleCloseTimers(const std::vector<TDataSerieIdentifier>& series);

  // Books that somebody on the connector thread shows. Every client but the first gets a copy of the book.
  enum class TShownBook : uint8_t { Offer, Price };
  void SubscribeBook(TShownBook kind, const TAssetIdentifier& AssetID);
  void UnsubscribeBook(TShownBook kind, const TAssetIdentifier& AssetID);

  void RequestAdjusts(const TAssetIdentifier& AssetID);
  void ChangeAdjustState(bool bAdjusts, bool bSplits);

  // ---- For series. A request to a server waits until it has been told to start; false then.
  bool RequestQuoteSerieFromServer(const DataSerieRequest& request);
  void SendRebuildRequest(const TDataSerieIdentifier& a_DataSerieID, const TQuoteIdentifier& a_qidEnd);
  void SaveSerieBeforeChecksum(const DataSerieChecksumRequest& request, DataSerieChecksumAssetRec result);

 private:
  // For each asset whether its book may be unsubscribed.
  struct TBookDeletion {
    std::mutex Lock;
    std::unordered_map<TAssetIdentifier, bool> dctAllowed;

    void Set(const TAssetIdentifier& AssetID, bool allowed);
    void Remove(const TAssetIdentifier& AssetID);
    bool IsAllowed(const TAssetIdentifier& AssetID);
  };

  void Execute();
  void ExecuteCreate();
  void ExecuteDestroy();
  void ProcessMessage(platform::Message& message);
  bool Handle(platform::Message& message);
  void OnPerformanceProc();

  void ProcessAddAsset();
  void HandleSubscribeTinyBook();
  void CloneBookToMain(TShownBook kind, const TAssetIdentifier& AssetID);
  void OnCleanupSubscribersProc();
  bool ParkAsset(const TAssetIdentifier& AssetID);
  void HandleRequestSerie(RequestSerieRec request);
  void HandleExportCSV(const TConfigExportCSV& config);
  void HandleContinueCalc();
  void SetInitialized(const TServerExchanges& arExchanges, bool bInitialized);  // servers may be asked
  void HandleStartDataRequest(BrevantiServiceType nstService, const TServerExchanges& arExchanges,
                              bool bFromDaily);
  void HandleLoginResult(TServerExchanges exchanges);
  void HandleChangeAdjustAssets();
  void ChangeAdjustAsset(const TAssetIdentifier& AssetID);

  const TTimes m_Times;
  platform::Thread m_Thread;
  TSnapshot<TServerExchanges> m_arExchanges;  // of the login
  std::unordered_map<TServerExchangeRec, bool, TServerExchangeHash> m_dctInitialized;
  std::vector<DataSerieRequest> m_lstPendingRequests;  // for exchanges that have not started

  // Any thread sends.
  TMessageQueueHandler<AddAssetRec> m_mhAddAsset;
  TMessageQueueHandler<TAssetIdentifier> m_mhSubscribeTinyBook;
  TMessageQueueHandler<ContinueCalcRec> m_mhContinueCalc;
  TSerieRequests m_Requests;
  TUnsubscribeCandidates m_Candidates;
  TBookDeletion m_OfferBookDeletion, m_PriceBookDeletion;
  TCalcDataLoader m_AssetManager;

  // What lives on the thread alone.
  std::unique_ptr<IPlayerTradeManager> m_PlayerTrades;
  std::atomic<IPlayerTradeManager*> m_PlayerTradeManager = nullptr;  // the same, for other threads
  std::unique_ptr<TCalcAdjustManager> m_AdjustManager;
  std::unique_ptr<IDataChecker> m_DataChecker;
  std::unique_ptr<ICalcPart> m_ZerediDataManager;
  std::unique_ptr<TCalcCurrencyConverter> m_CurrencyConverter;
  std::vector<std::unique_ptr<ICalcPart>> m_lstCSVExport;  // kept until the main window has all outcomes
  std::unique_ptr<TKestroTimer> m_AliveTimer, m_tmCleanupSubscribes;
  std::unordered_map<TAssetIdentifier, int> m_dctBookClients[2];  // by kind
  std::vector<TAssetIdentifier> m_lstPendingChangeAdjust;         // whose view of adjustments has to change
  int64_t m_nPendingAdjustDelay = 0;                              // when the change began; 0: there is none

  int64_t m_nMsgsProcessed = 0;  // since the last line about them
  int64_t m_nMsgsLoad = 0;       // ns
  struct {
    int nParked = 0, nCandidates = 0, nTicks = 0;
  } m_Unsubscribes;  // since the last statistic
};

}  // namespace kestro
