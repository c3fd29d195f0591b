/*
 * Provides do-nothing versions of the calculation daemon and of the data manager through which
 * others reach it. Neither class holds state: signals, subscriptions and requests handed in are
 * dropped, and the queries answer null or false. The two are not joined to each other, as the
 * manager gives out no daemon, so a test that needs the path from one to the other has to build it
 * in its own derived classes.
 */
#pragma once

#include "calc/ICalcDaemon.h"
#include "calc/IDataManager.h"
#include "calc/SerieRequestsU.h"

namespace kestro::test {

// A calculation thread that does nothing, for tests to override what they look at.
class TIdleCalcDaemon : public ICalcDaemon {
 public:
  // For a pointer, {} is null, so code under test that goes on to use the trade manager needs an
  // override here.
  IPlayerTradeManager* GetPlayerTradeManager() override { return {}; }
  void StartDataRequest(BrevantiServiceType, const TServerExchanges&, bool) override {}
  void CreateSerieLocally(const TDataSerieIdentifier&) override {}
  void AddToUnsubscribeCandidates(const TAssetIdentifier&, bool) override {}
  void RemoveFromUnsubscribeCandidates(const TAssetIdentifier&) override {}
  void ProcessCalcUnsubcandidates() override {}
  void UpdateOfferBookDeletion(const TAssetIdentifier&, bool) override {}
  void RemoveFromOfferBookDeletionList(const TAssetIdentifier&) override {}
  // For a bool, {} is false: the book may not be dropped, whatever UpdateOfferBookDeletion was
  // told before. The price book below answers alike.
  bool IsOfferBookAllowedToUnsubscribe(const TAssetIdentifier&) override { return {}; }
  void UpdatePriceBookDeletion(const TAssetIdentifier&, bool) override {}
  void RemoveFromPriceBookDeletionList(const TAssetIdentifier&) override {}
  bool IsPriceBookAllowedToUnsubscribe(const TAssetIdentifier&) override { return {}; }

 protected:
  // Protected, so outside code cannot delete an object through a TIdleCalcDaemon pointer; its
  // lifetime belongs to the derived type.
  ~TIdleCalcDaemon() = default;
};

// The same for its door.
class TIdleDataManager : public IDataManager {
 public:
  // Null until overridden. A test with its own daemon returns that one here.
  ICalcDaemon* GetCalcDaemon() override { return {}; }
  // The signal is passed by value and ends with the call. An override that wants to look at it
  // later has to move it into a member.
  void Add(TServerSignal) override {}
  void AddTradeSignalSafe(const TAssetIdentifier&, const IntraSignal&, int64_t) override {}
  void AddQuoteSignalSafe(const TDataSerieIdentifier&, TSerieSignalItem, int64_t) override {}
  void AddTradeCancelSafe(TradeCancel) override {}
  void AddQuoteCancelSafe(const TDataSerieIdentifier&, const TQuoteIdentifier&) override {}
  // The vector owns its signals, so they are freed when the call ends; a raw pointer to one of
  // them must not be kept beyond that.
  void AddBookMessageSafe(std::vector<std::unique_ptr<BookOfferUpdateSignal>>) override {}
  void AddPriceBookMessageSafe(std::vector<std::unique_ptr<BookPriceDepthUpdateSignal>>) override {}
  void AddConnectionStateSafe(ConnectionStateRec) override {}
  void AddQuoteSerieProgressSafe(const TDataSerieIdentifier&, int32_t) override {}
  void AddDataSerieHistorySafe(DataSerieRequest, std::shared_ptr<TPageDataSerie>, bool) override {}
  void AddAdjustSafe(AdjustMessageResultRec) override {}
  void AddTickerInfoListSafe(std::vector<TInfoHolderRec>) override {}
  void AddExchangeInfo(ExchangeInfoRec) override {}
  void SetAssetInvalid(const TAssetIdentifier&) override {}
  void ClearCalcPendingQuotes(const TServerExchanges&) override {}
  void ClearChecksum(const TServerExchanges&) override {}
  void SaveDataSerieQuotesBeforeChecksumCheck(DataSerieChecksumRequest, DataSerieChecksumAssetRec) override {}
  void ChecksumDataSerieFixSafe(const TDataSerieIdentifier&, ChecksumResult) override {}
  void AddAsset(const TAssetIdentifier&, TFrequencySerieUpdate, bool, bool) override {}
  void RemoveAsset(const TAssetIdentifier&) override {}
  void SubscribeBook(const TAssetIdentifier&) override {}
  void UnsubscribeBook(const TAssetIdentifier&) override {}
  void SubscribeMiniBook(const TAssetIdentifier&) override {}
  void UnsubscribeMiniBook(const TAssetIdentifier&) override {}
  void SubscribeTinyBook(const TAssetIdentifier&) override {}
  void RequestIVRankSubscription(const TAssetIdentifier&, bool, TIVRankSubscribeType, TDateTime) override {}
  void RequestAdjusts(const TAssetIdentifier&) override {}
  void ChangeAdjustState(bool, bool) override {}
  void RequestDataSerie(const TDataSerieIdentifier&, const TQuoteIdentifier&, const TQuoteIdentifier&,
                        uint32_t, TFrequencySerieUpdate) override {}
  void RefreshDataSerie(const TDataSerieIdentifier&) override {}
  void UnrequestDataSerie(const TDataSerieIdentifier&) override {}
  // False on every call, as no request is remembered that could be cleared.
  // TryUnrequestIndicatorDataSerie answers the same way.
  bool ClearRequestsDataSerie(const TDataSerieIdentifier&) override { return {}; }
  void RefreshDataSerieFrequency(const TDataSerieIdentifier&, TFrequencySerieUpdate) override {}
  void RequestIndicatorDataSerie(RequestSerieRec) override {}
  void UnrequestIndicatorDataSerie(int32_t, const TDataSerieIdentifier&, IndicatorType) override {}
  bool TryUnrequestIndicatorDataSerie(const TAssetIdentifier&, int32_t) override { return {}; }
  void RequestAdjustmentData(const TAssetIdentifier&) override {}
  void UnrequestAdjustmentData(const TAssetIdentifier&) override {}
  void NotifyTimeZoneChange() override {}
  void NotifyResetCandleCloseTimer(std::vector<TDataSerieIdentifier>) override {}
  void AddReplayAsset(const TAssetIdentifier&, const TAssetIdentifier&, TDateTime) override {}
  void PrepareReplayAction(const TAssetIdentifier&) override {}
  void UpdateAllDataSeries(const TAssetIdentifier&) override {}
  void RequestAllDataSeries(const TAssetIdentifier&, TDateTime, TDateTime) override {}

 protected:
  // Protected for the same reason as in the daemon: only the derived type manages its lifetime.
  ~TIdleDataManager() = default;
};

}  // namespace kestro::test
