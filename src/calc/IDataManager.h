#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <variant>
#include <vector>

#include "assets/AssetSignals.h"
#include "net/ClientDataTypesU.h"
#include "records/AgentTradeRecords.h"
#include "records/BookRecords.h"
#include "records/CorporateEventRecords.h"
#include "records/DataSerieRecords.h"
#include "records/LumeranProtocolDataTypesU.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/MarketDataRecords.h"
#include "records/ReplayRecords.h"
#include "records/SerieItems.h"
#include "records/TickerInfoRecords.h"

namespace kestro {

class ICalcDaemon;
struct RequestSerieRec;
enum class IndicatorType : uint16_t;

// One item of a series as the server sends it.
using TSerieSignalItem = std::variant<IntraSignal, QuoteRec, QuoteUpdateRec, PriceActionRec, VolumeQuoteRec>;

// The one door to the calculation thread. Every operation may be called from any thread, hands its arguments
// over and returns at once. After the end of the thread they free what they are given.
class IDataManager {
 public:
  virtual ICalcDaemon* GetCalcDaemon() = 0;

  // ---- From the market-data clients
  virtual void Add(TServerSignal Signal) = 0;  // of an asset as it stands now
  virtual void AddTradeSignalSafe(const TAssetIdentifier& AssetID, const IntraSignal& Trade,
                                  int64_t nArrival) = 0;
  virtual void AddQuoteSignalSafe(const TDataSerieIdentifier& a_DataSerieID, TSerieSignalItem a_Quote,
                                  int64_t nArrival) = 0;
  virtual void AddTradeCancelSafe(TradeCancel Cancel) = 0;
  virtual void AddQuoteCancelSafe(const TDataSerieIdentifier& DataSerieID,
                                  const TQuoteIdentifier& QuoteID) = 0;
  // All changes of one asset's book that came together.
  virtual void AddBookMessageSafe(std::vector<std::unique_ptr<BookOfferUpdateSignal>> lstUpdate) = 0;
  virtual void AddPriceBookMessageSafe(
      std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>> lstUpdate) = 0;
  virtual void AddConnectionStateSafe(ConnectionStateRec a_State) = 0;
  virtual void AddQuoteSerieProgressSafe(const TDataSerieIdentifier& DataSerieID, int32_t nProgress) = 0;
  // The progress of this history becomes 100 % only behind its last item, also when there is none. What was
  // fetched in batches comes as these, in the request, and without lstData.
  virtual void AddDataSerieHistorySafe(DataSerieRequest Request, std::shared_ptr<TPageDataSerie> lstData,
                                       bool bPartial) = 0;
  virtual void AddAdjustSafe(AdjustMessageResultRec Adjusts) = 0;
  virtual void AddTickerInfoListSafe(std::vector<TInfoHolderRec> lstNewInfo) = 0;
  virtual void AddExchangeInfo(ExchangeInfoRec Info) = 0;
  virtual void SetAssetInvalid(const TAssetIdentifier& a_AssetID) = 0;
  // The connection that serves these exchanges is gone; its waiting quotes are old.
  virtual void ClearCalcPendingQuotes(const TServerExchanges& a_arExchanges) = 0;
  virtual void ClearChecksum(const TServerExchanges& a_arLumeranExchanges) = 0;
  virtual void SaveDataSerieQuotesBeforeChecksumCheck(DataSerieChecksumRequest Request,
                                                      DataSerieChecksumAssetRec Result) = 0;
  virtual void ChecksumDataSerieFixSafe(const TDataSerieIdentifier& DataSerieID,
                                        ChecksumResult CheckResult) = 0;

  // ---- From assets, quotes and books of the connector thread
  virtual void AddAsset(const TAssetIdentifier& AssetID, TFrequencySerieUpdate a_fsuFrequency,
                        bool bCreateData, bool a_bManualTinyBookSubs) = 0;
  virtual void RemoveAsset(const TAssetIdentifier& AssetID) = 0;
  virtual void SubscribeBook(const TAssetIdentifier& a_AssetID) = 0;
  virtual void UnsubscribeBook(const TAssetIdentifier& a_AssetID) = 0;
  virtual void SubscribeMiniBook(const TAssetIdentifier& a_AssetID) = 0;
  virtual void UnsubscribeMiniBook(const TAssetIdentifier& a_AssetID) = 0;
  virtual void SubscribeTinyBook(const TAssetIdentifier& a_AssetID) = 0;
  virtual void RequestIVRankSubscription(const TAssetIdentifier& AssetID, bool bSubscribe,
                                         TIVRankSubscribeType a_stType, TDateTime dtMaturity) = 0;
  virtual void RequestAdjusts(const TAssetIdentifier& AssetID) = 0;
  virtual void ChangeAdjustState(bool bAdjusts, bool bSplits) = 0;

  // ---- Series
  virtual void RequestDataSerie(const TDataSerieIdentifier& a_DataSerieID, const TQuoteIdentifier& a_qidStart,
                                const TQuoteIdentifier& a_qidEnd, uint32_t a_nPriority,
                                TFrequencySerieUpdate a_fsuFrequency) = 0;
  virtual void RefreshDataSerie(const TDataSerieIdentifier& a_DataSerieID) = 0;
  virtual void UnrequestDataSerie(const TDataSerieIdentifier& a_DataSerieID) = 0;
  virtual bool ClearRequestsDataSerie(const TDataSerieIdentifier& a_DataSerieID) = 0;  // whether any waited
  virtual void RefreshDataSerieFrequency(const TDataSerieIdentifier& a_DataSerieID,
                                         TFrequencySerieUpdate a_fsuFrequency) = 0;
  virtual void RequestIndicatorDataSerie(RequestSerieRec Request) = 0;
  // Gives it back when it has run already.
  virtual void UnrequestIndicatorDataSerie(int32_t nID, const TDataSerieIdentifier& DataSerieID,
                                           IndicatorType Indicator) = 0;
  // Only while its request waits; whether it did.
  virtual bool TryUnrequestIndicatorDataSerie(const TAssetIdentifier& AssetID, int32_t nID) = 0;
  virtual void RequestAdjustmentData(const TAssetIdentifier& AssetID) = 0;
  virtual void UnrequestAdjustmentData(const TAssetIdentifier& AssetID) = 0;

  // ---- Clocks
  virtual void NotifyTimeZoneChange() = 0;  // of this machine
  // The timers that end the candles of these series are to look at the clock again.
  virtual void NotifyResetCandleCloseTimer(std::vector<TDataSerieIdentifier> a_lstDataSerieID) = 0;

  // ---- Replays
  virtual void AddReplayAsset(const TAssetIdentifier& AssetID, const TAssetIdentifier& RefAssetID,
                              TDateTime dtReplay) = 0;
  virtual void PrepareReplayAction(const TAssetIdentifier& a_AssetID) = 0;
  virtual void UpdateAllDataSeries(const TAssetIdentifier& a_AssetID) = 0;
  virtual void RequestAllDataSeries(const TAssetIdentifier& a_AssetID, TDateTime a_dtStart,
                                    TDateTime a_dtEnd) = 0;  // no end: up to now

 protected:
  ~IDataManager() = default;
};

inline constinit std::atomic<IDataManager*> g_DataManager{nullptr};

void CreateDataManager();
void ReleaseDataManager();  // ends the calculation thread; later calls free what they are given
void DestroyDataManager();

}  // namespace kestro
