#pragma once

#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/KestroDateUtils.h"
#include "core/KestroTimerU.h"
#include "logging/ListSubscriberU.h"
#include "pages/PageDataSerieU.h"
#include "records/AssetNotifiableU.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/SerieValues.h"
#include "series/ISerieOwner.h"
#include "series/SGDBNotifiable.h"

namespace kestro {

// A series of the calculation thread: its items, and who is told of their changes. A root series is fed by
// the server, with a history and with what happens now. A derived one builds its items from another series
// and follows each change of it. The calculation data of the asset makes, owns and frees them.
//
// A kind of series says how items are built from those of a base series, and overrides what it does
// otherwise.
class TCustomDataSerie : public IAssetReleasable, public IAssetStateNotifiable {
 public:
  ~TCustomDataSerie() override;
  TCustomDataSerie(const TCustomDataSerie&) = delete;
  TCustomDataSerie& operator=(const TCustomDataSerie&) = delete;

  // To be called once it is made: opens the store and subscribes the series.
  virtual void Init();

  const TDataSerieIdentifier& DataSerieID() const { return m_DataSerieID; }
  std::string ToString() const { return m_DataSerieID.ToString(); }
  bool IsReplay() const;
  void UpdateAssetInfo();  // the digits of the asset have changed

  // ---- Items, as all consumers see them. Those beyond an end are the item at that end; all values are 0
  // when there is none, or when it can't be read. What is read stays where it is until the next call that
  // changes the series.

  TPageDataSerie& Serie() const { return m_bExcludeAfter ? *m_DataSerieNoAfter : *m_DataSerie; }
  int32_t Count() const { return Serie().Count(); }
  bool HasBaseSerie() const { return m_BaseDataSerie != nullptr; }
  bool IsUpdating() const { return m_bUpdating; }
  bool HasData() const { return m_bHasData; }  // false once the server has answered that there is none
  const void* GetItem(int32_t nIndex);
  // Prices, volumes and quantities for the corporate events since, where this series is to show that.
  TSerieValues GetValues(int32_t nIndex, bool bAdjusted = true);
  TQuoteIdentifier GetQuoteID(int32_t nIndex) { return GetValues(nIndex, false).QuoteID(); }
  TQuoteIdentifier FirstQuoteID() const { return m_DataSerie->FirstQuoteID(); }
  TQuoteIdentifier LastQuoteID() const { return m_DataSerie->LastQuoteID(); }
  // The last trade that is part of what the server has sent. Who reads a volume profile goes on from there.
  TQuoteIdentifier LastTrade() const { return m_qidLastTrade; }
  TDateTime GetRealTimeStartDate() const;  // from when on it has what came live
  // Whether there is such an item, and where; else the place of the last one before it, -1 for none.
  bool IndexOf(const TQuoteIdentifier& QuoteID, int32_t& nIndex) const {
    return Serie().Find(QuoteID.dtDate, QuoteID.nQuoteNumber, nIndex);
  }

  // ---- Consumers: cursors, derived series, and the connector thread

  void AddNotifiable(TCustomDataSerie* a_Notifiable);
  void RemoveNotifiable(TCustomDataSerie* a_Notifiable);
  void AddSGDB(ICalcPriceSGDB* SGDB);  // as often as it was added it has to leave
  void RemoveSGDB(ICalcPriceSGDB* SGDB);
  void AddCandleCloseSGDB(ICalcPriceSGDB* SGDB);
  void RemoveCandleCloseSGDB(ICalcPriceSGDB* SGDB);
  size_t SGDBSubscriberCount() const { return m_nSGDBs + m_bInUseByMain; }
  size_t TotalSubscriberCount() const { return m_lstNotifiable.Count() + SGDBSubscriberCount(); }

  void AddQuotesMainSafe();  // hands everything to the connector thread, which shows the series from now on
  bool InUseByMain() const { return m_bInUseByMain; }
  void SetInUseByMain(bool a_bValue);
  void SetClonedToMain(bool a_bValue) { m_bClonedToMain = a_bValue; }  // whether that thread has all items

  // Tells every consumer what happened to the items from the index on. `bFromHistory`: of derived series only
  // those that are built here, or wait for this history.
  void NotificaNewData(int32_t nIndex, TUpdateType UpdateType, const TSerieItem& OldQuote = {},
                       bool bFromHistory = false);
  void NotifyNeedRefresh();  // of what was added without telling
  void NotificaProgress(int32_t nProgress);
  void NotificaDataConsistent();  // it is what the server has
  void SetDownloadProgress(int32_t nProgress) { m_nDownloadProgress = nProgress; }
  int32_t LoadingProgress() const { return m_nLoadingProgress; }
  void RefreshData();  // cursors read everything again
  void RecomputeIndicators(bool bFull);

  // ---- Changes

  // The position of what changed; -1 when nothing did. `bAtualiza`: tells consumers at once.
  int32_t AddQuote(TSerieItemView Quote, bool bAtualiza);
  void DeleteQuote(const TQuoteIdentifier& qidQuoteID, bool bAtualiza);
  virtual void AddHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request);
  // The server's items of days that differ, with the identifier of an own item for each.
  void AddSerieChecksum(const std::vector<std::shared_ptr<TPageDataSerie>>& lstQuotes,
                        const std::vector<TQuoteIdentifier>& lstDates);
  void SendRebuildRequest();  // the server is to send everything again
  TDateTime GetChecksumDate() const { return FirstQuoteID().dtDate; }  // from when on it can be checked
  void RecreateSerie(bool a_bUseRT);           // from the base series; item by item, or at once
  void CreateSerieValuesLocally();             // the same when the server cannot serve it
  void RefreshAfterMarket(bool a_bShowAfter);  // whether consumers are to see the after-market
  bool ExcludeAfter() const { return m_bExcludeAfter; }
  virtual void ReloadSerie();                       // an item could not be read
  void RemoveItems();                               // with their files; the server sends them again
  void SaveToFile() { m_DataSerie->SaveToFile(); }  // for whoever compares it with the server
  virtual void Discard() {}                         // nothing more is saved when it ends

  // ---- Requests for history

  virtual void CreateSerieValues();                                  // up to the first item that came live
  virtual void CreateSerieValues(const TQuoteIdentifier& a_qidEnd);  // the first one, up to a known trade
  void RequestSerieValues(TQuoteIdentifier a_qidBegin, TQuoteIdentifier a_qidEnd, int32_t a_nRequestCandles);
  void SetQuoteStart(std::string_view strSender, const TQuoteIdentifier& a_qidStart);  // a reader needs these
  void IncreaseRequestPriority(uint32_t a_nRequestPriority);  // the smallest number comes first
  virtual void PrepareReplayAction();
  int64_t RequestTime() const { return m_nRequestTime; }  // of the loader's request for this series
  void SetRequestTime(int64_t nTime) { m_nRequestTime = nTime; }

  // ---- Subscription

  void Connect();
  virtual void Disconnect();
  virtual void ResetDataSerieState();  // before everything is loaded again
  void SubscribeFail();
  void UpdateMainFrequency(TFrequencySerieUpdate a_fsuFrequency);  // as the connector thread wants it
  void RefreshFrequency();                                         // a cursor wants another one
  TFrequencySerieUpdate CurrentFrequency() const { return m_fsuCurrentFrequency; }
  bool NeedDailyUpdate();  // a session has ended since the last history

  // Since when nobody uses it (HighResNowNs); 0 while somebody does. Its owner frees it after a while.
  int64_t ReleaseTime() const { return m_nRelease; }
  virtual void Release() { m_nRelease = HighResNowNs(); }
  virtual void Unrelease() { m_nRelease = 0; }

  // ---- Time

  void OnReplaySync(bool bPlaying);
  void ResetCandleCloseTimerInterval();  // the clock has changed
  void AssetStateChange(IAssetSender& sender, TTickerState previousState) override;
  bool ReleaseObjects() override;  // whether it waits for a first item no more

 protected:
  // Throws where series are not allowed.
  TCustomDataSerie(ISerieOwner& a_Data, TCustomDataSerie* a_BaseDataSerie, TDataSerieLevel a_nLevel,
                   int32_t a_nOffset, int32_t a_nFactor);

  // ---- For derived kinds: building items from those of the base series. They answer the own position from
  // which on consumers have to look again; negative for none.

  virtual int32_t CreateSerieValuesFrom(int32_t /*nBaseIndex*/) { return -1; }      // from there to the end
  virtual int32_t CreateSerieValuesAddTrade(int32_t /*nBaseIndex*/) { return -1; }  // an item came at the end
  // An earlier item was corrected, came late or is gone; then it is the one before.
  virtual int32_t UpdateFromChangedBaseItem(int32_t nBaseIndex) { return RecreateFromBaseIndex(nBaseIndex); }
  // Drops the items from the one that holds the base item on, and builds them again.
  virtual int32_t RecreateFromBaseIndex(int32_t nBaseIndex);
  virtual void ResetConfig() {}  // forgets what a kind keeps between two items

  void NotificaStep(int32_t nDone, int32_t nCount);  // of the base items, for those who wait for the series
  TPageDataSerie* BaseSerie() const { return m_BaseDataSerie ? &m_BaseDataSerie->Serie() : nullptr; }
  TDataserieAdjustType GetAdjustFactor() const;  // the adjustment that built candles take from base items
  QuoteMarkRec GetAdjustedItem(const QuoteMarkRec& BaseItem);
  double RoundPrice(double dPrice) const;
  double RoundVolume(double dVolume) const;
  void AddTradeToCandle(QuoteRec& candle, const IntraSignal& trade) const;
  void MergeCandle(QuoteRec& target, const QuoteRec& source) const;  // of a shorter period, the later one

  // ---- For all kinds

  virtual void TrimSerie() { DeleteSerieFiles(); }  // what earlier runs have left
  // Of days (years) before that one. Answers which they were, oldest first.
  std::vector<TDateTime> DeleteSerieFiles(
      TDateTime dtFirstKept = std::numeric_limits<TDateTime>::infinity()) const;
  void RequestCheckSum() const;
  std::string GetFilePath() const;  // ends with a separator
  virtual TQuoteIdentifier GetSerieRequestBeginDate();
  bool IsTradeLike() const;
  void AddSubscribeTimeout();
  void RemoveSubscribeTimeout();
  void UpdateLastConsistent(std::string_view strCaller, const TQuoteIdentifier& a_qid);
  void NotifyMain(int32_t nIndex, TUpdateType UpdateType);
  void RefreshCursors(int32_t nIndex, TUpdateType UpdateType);
  void NotificaCandleClose(int32_t nIndexClosed);
  std::string QuoteRangeToString() const;
  void DeleteFrom(int32_t nIndex);  // to the end
  void TellCursors(std::string_view strWhere, const std::function<void(ICalcPriceSGDB&)>& call);

  ISerieOwner& m_Data;
  TCustomDataSerie* const m_BaseDataSerie;  // null for a root series
  const TDataSerieIdentifier m_DataSerieID;
  std::shared_ptr<TPageDataSerie> m_DataSerie;  // all items
  double m_sPriceIncrement = 0;
  TListSubscriber<TCustomDataSerie> m_lstNotifiable;  // derived series
  TListSubscriber<ICalcPriceSGDB> m_lstSGDB;
  size_t m_nSGDBs = 0;  // without those that have left while cursors are being told

  bool m_bHasData = true;
  bool m_bUpdating = true;  // a load is in progress
  bool m_bConsistent = false;
  bool m_bRequesting = false;
  bool m_bMaxCandleRequested = false;  // the server has no more than what was asked for
  bool m_bCreatedLocal = false;        // built from the base series, not received
  bool m_bFirstQuoteReceived = false;
  bool m_bRequestFromReplayAction = false;  // the next history ends at the clock of the replay
  TQuoteIdentifier m_qidFirstQuote = TQuoteIdentifier::Empty();      // that came live; the history ends there
  TQuoteIdentifier m_qidQuoteStart = TQuoteIdentifier::Empty();      // the earliest that a reader needs
  TQuoteIdentifier m_qidLastTrade = TQuoteIdentifier::Empty();       // that the server knew, or is waited for
  TQuoteIdentifier m_qidLastConsistent = TQuoteIdentifier::Empty();  // up to there the server agrees
  int32_t m_nDownloadProgress = 0;

 private:
  enum class TSubscribeReason : uint8_t { srNone, srCreate, srDisconnect };

  void Changed(int32_t nIndex, TUpdateType kind, const TSerieItem& OldQuote, bool bAtualiza);
  void ReceiveFirstQuote(const TQuoteIdentifier& id, TSerieItemView Quote);
  void LogDelay(const TQuoteIdentifier& id);
  void SendCloneToMain();
  void SendItemsToMain(int32_t nIndex);

  void NotificaDataSeries(int32_t nIndex, TUpdateType UpdateType, const TSerieItem& OldQuote,
                          bool bFromHistory);
  void OnNewData(int32_t nBaseIndex, TUpdateType UpdateType, const TSerieItem& OldQuote);
  bool IsFarBehind(int32_t nItems) const;
  int32_t PositionOfBaseItem(int32_t nBaseIndex);
  bool IsWaitingForBase() const {
    return m_qidLastTrade.dtDate != kNoQuoteDate && !IsEmptyDate(m_qidLastTrade.dtDate);
  }
  void BaseSerieReceived();
  void EndLocalBuild(TUpdateType UpdateType);

  bool IsSubscribable() const;  // the server sends its items as they come
  TDateTime FirstTradeDate() const;
  void LimitTradeRequest(DataSerieRequest& request);
  void SendRequest(DataSerieRequest Request);
  void EndRequest(TUpdateType UpdateType);
  void LogHistory(const std::string& strStep, int64_t nElapsed = 0) const;
  void AddEmptyHistory(const DataSerieRequest& a_Request, bool bClear);
  bool MergeHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request, bool bAlone);
  void AskAgain(const DataSerieRequest& a_Request, const TQuoteIdentifier& last);
  void DeleteFutureItems();
  bool EndsSeries(const TQuoteIdentifier& first, const TQuoteIdentifier& last);
  void RebuildFromBase(const TQuoteIdentifier& lastTrade, const TQuoteIdentifier& last);
  int32_t RebuildLastCandle();
  TQuoteIdentifier GetClosedSessionLimit();

  bool ShouldExcludeAfter(bool a_bShowAfter) const;
  std::unique_ptr<TPageDataSerie> NewNoAfterSerie() const;
  int32_t CopyQuotesToNoAfter(int32_t nIndex, TUpdateType& UpdateType);
  int32_t CopyQuotesFrom(int32_t nIndex);

  void NotifyClosedCandles();
  void SkipClosedCandles();
  void CloseCandlesBeforeLast();
  void StartCandleCloseTimer();
  void StopCandleCloseTimer();
  void OnCandleCloseTimer();
  void UpdateCandleCloseTimer(bool bAlign);

  std::unique_ptr<TPageDataSerie> m_DataSerieNoAfter;  // without the after-market, while that is hidden
  bool m_bExcludeAfter;
  TListSubscriber<ICalcPriceSGDB> m_lstCloseSGDB;
  TKestroTimer m_tmrClose;
  int32_t m_nLastClosedIndex = 0;
  TQuoteIdentifier m_qidClosed = TQuoteIdentifier::Empty();  // the last one that the clock has closed
  double m_dPrcDigits = 1;                                   // 10 to the power of the digits
  double m_dVolDigits = 1;

  bool m_bInUseByMain = false;
  bool m_bClonedToMain = false;
  bool m_bFirstNotifyProgress = true;
  int32_t m_nLastNotifiedIndex = -1;  // of the items that the connector thread has; -1: it has none
  TQuoteIdentifier m_qidLastNotified = TQuoteIdentifier::Empty();
  int32_t m_nNeedRefresh = -1;                         // from there on consumers have not been told
  TUpdateType m_NeedRefreshType = TUpdateType::Added;  // what they will be told
  int32_t m_nLoadingProgress = 0;

  const int64_t m_nCreated = HighResNowNs();
  int64_t m_nSubscribe = 0;  // when its first item began to be waited for; 0: it is not
  int64_t m_nRelease = 0;
  int64_t m_nRequestTime = 0;
  uint32_t m_nRequestPriority = 5;
  int32_t m_nQuoteDelayCnt = 0;
  TSubscribeReason m_srSubscribeReason = TSubscribeReason::srNone;
  bool m_bIsSerieSubscribe = false;
  TFrequencySerieUpdate m_fsuMainFrequency = TFrequencySerieUpdate::fsuRealTime;
  TFrequencySerieUpdate m_fsuCurrentFrequency = TFrequencySerieUpdate::fsuRealTime;
  TQuoteIdentifier m_dtLastUpdateDate;  // the end of the last history
};

}  // namespace kestro
