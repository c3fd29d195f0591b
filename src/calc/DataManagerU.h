/*
 * Implements IDataManager on top of a single TCalcDaemon, which holds the loader, its queues and
 * the request queue that the methods write to. Constructing the object doesn't start anything:
 * Start must follow, and at the end Release, then WaitFor, then the deletion. Methods that return
 * nothing mostly come back before their work is done, so a caller can't conclude from the return
 * that it took effect. The two that return bool answer at once, from what is still waiting in the
 * request queue.
 */
#pragma once

#include "calc/CalcDaemonU.h"
#include "calc/IDataManager.h"

namespace kestro {

// Hands everything over to the calculation thread, which it owns.
class TDataManager final : public IDataManager {
 public:
  // The times go to the daemon unchanged; the default argument leaves them at the values that
  // TTimes itself defines.
  explicit TDataManager(TCalcDaemon::TTimes times = {}) : m_DataClient(times) {}

  void Start() { m_DataClient.Start(); }
  // Belongs before WaitFor, which would otherwise wait for an end that nobody has asked for.
  void Release() { m_DataClient.Release(); }
  void WaitFor() { m_DataClient.WaitFor(); }

  // Points into this object, so it is valid only as long as the manager lives. The caller can't
  // delete it, as the interface's destructor is protected.
  ICalcDaemon* GetCalcDaemon() override { return &m_DataClient; }

  void Add(TServerSignal Signal) override { Queues().Signals.Send(std::move(Signal)); }
  void AddTradeSignalSafe(const TAssetIdentifier& AssetID, const IntraSignal& Trade,
                          int64_t nArrival) override;
  // nArrival is 0 when the arrival time isn't known; the signal then goes out without time stamps.
  void AddQuoteSignalSafe(const TDataSerieIdentifier& a_DataSerieID, TSerieSignalItem a_Quote,
                          int64_t nArrival) override;
  void AddTradeCancelSafe(TradeCancel Cancel) override;
  void AddQuoteCancelSafe(const TDataSerieIdentifier& DataSerieID, const TQuoteIdentifier& QuoteID) override;
  // The caller gives up ownership of the updates. An empty list is ignored.
  void AddBookMessageSafe(std::vector<std::unique_ptr<BookOfferUpdateSignal>> lstUpdate) override;
  void AddPriceBookMessageSafe(std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>> lstUpdate) override;
  void AddConnectionStateSafe(ConnectionStateRec a_State) override;
  void AddQuoteSerieProgressSafe(const TDataSerieIdentifier& DataSerieID, int32_t nProgress) override;
  // The pages are shared, not copied, so a caller that keeps its pointer still refers to the same
  // data.
  void AddDataSerieHistorySafe(DataSerieRequest Request, std::shared_ptr<TPageDataSerie> lstData,
                               bool bPartial) override;
  void AddAdjustSafe(AdjustMessageResultRec Adjusts) override;
  void AddTickerInfoListSafe(std::vector<TInfoHolderRec> lstNewInfo) override;
  void AddExchangeInfo(ExchangeInfoRec) override {}  // the calculation asks the program's exchange manager
  void SetAssetInvalid(const TAssetIdentifier& a_AssetID) override;
  void ClearCalcPendingQuotes(const TServerExchanges& a_arExchanges) override;
  void ClearChecksum(const TServerExchanges& a_arLumeranExchanges) override;
  void SaveDataSerieQuotesBeforeChecksumCheck(DataSerieChecksumRequest Request,
                                              DataSerieChecksumAssetRec Result) override;
  void ChecksumDataSerieFixSafe(const TDataSerieIdentifier& DataSerieID, ChecksumResult CheckResult) override;

  void AddAsset(const TAssetIdentifier& AssetID, TFrequencySerieUpdate a_fsuFrequency, bool bCreateData,
                bool a_bManualTinyBookSubs) override;
  void RemoveAsset(const TAssetIdentifier& AssetID) override;
  void SubscribeBook(const TAssetIdentifier& a_AssetID) override;
  void UnsubscribeBook(const TAssetIdentifier& a_AssetID) override;
  void SubscribeMiniBook(const TAssetIdentifier& a_AssetID) override;
  void UnsubscribeMiniBook(const TAssetIdentifier& a_AssetID) override;
  void SubscribeTinyBook(const TAssetIdentifier& a_AssetID) override;
  void RequestIVRankSubscription(const TAssetIdentifier& AssetID, bool bSubscribe,
                                 TIVRankSubscribeType a_stType, TDateTime dtMaturity) override;
  void RequestAdjusts(const TAssetIdentifier& AssetID) override;
  void ChangeAdjustState(bool bAdjusts, bool bSplits) override;

  void RequestDataSerie(const TDataSerieIdentifier& a_DataSerieID, const TQuoteIdentifier& a_qidStart,
                        const TQuoteIdentifier& a_qidEnd, uint32_t a_nPriority,
                        TFrequencySerieUpdate a_fsuFrequency) override;
  void RefreshDataSerie(const TDataSerieIdentifier& a_DataSerieID) override;
  void UnrequestDataSerie(const TDataSerieIdentifier& a_DataSerieID) override;
  // True when at least one waiting request was removed. False doesn't mean that the serie is
  // unwanted, only that nothing was waiting.
  bool ClearRequestsDataSerie(const TDataSerieIdentifier& a_DataSerieID) override;
  void RefreshDataSerieFrequency(const TDataSerieIdentifier& a_DataSerieID,
                                 TFrequencySerieUpdate a_fsuFrequency) override;
  void RequestIndicatorDataSerie(RequestSerieRec Request) override;
  void UnrequestIndicatorDataSerie(int32_t nID, const TDataSerieIdentifier& DataSerieID,
                                   IndicatorType Indicator) override;
  // True means that the request was taken back in time and needs no unrequest; on false the caller
  // still has to send one, as UnrequestIndicatorDataSerie does.
  bool TryUnrequestIndicatorDataSerie(const TAssetIdentifier& AssetID, int32_t nID) override;
  void RequestAdjustmentData(const TAssetIdentifier& AssetID) override;
  // Requests of an asset are counted one by one: each call takes back a single one, so calls must
  // pair with RequestAdjustmentData.
  void UnrequestAdjustmentData(const TAssetIdentifier& AssetID) override;

  void NotifyTimeZoneChange() override;
  void NotifyResetCandleCloseTimer(std::vector<TDataSerieIdentifier> a_lstDataSerieID) override;

  void AddReplayAsset(const TAssetIdentifier& AssetID, const TAssetIdentifier& RefAssetID,
                      TDateTime dtReplay) override;
  void PrepareReplayAction(const TAssetIdentifier& a_AssetID) override;
  void UpdateAllDataSeries(const TAssetIdentifier& a_AssetID) override;
  void RequestAllDataSeries(const TAssetIdentifier& a_AssetID, TDateTime a_dtStart,
                            TDateTime a_dtEnd) override;

 private:
  // Called on the thread of whoever uses the manager, so the Send of these queues is where data
  // changes threads.
  TCalcDataLoader::TQueues& Queues() { return m_DataClient.Loader().Queues(); }
  // Runs the task on the calculation thread with the series of the asset, if there are any.
  void CallData(uint32_t message, const TAssetIdentifier& AssetID, std::function<void(ICalcData&)> task);

  // Queued closures hold a plain pointer to the manager and reach the daemon through it, so the
  // thread must have ended before the manager is deleted.
  TCalcDaemon m_DataClient;
};

}  // namespace kestro
