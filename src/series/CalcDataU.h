#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "calc/ICalcData.h"
#include "core/KestroTimerU.h"
#include "records/AssetNotifiableU.h"
#include "series/CustomDataSerieU.h"

namespace kestro {

class ICalcIndicatorManager;
class TCalcAdjustAsset;
class TCalcAsset;
class TCalcDaemon;

// The series of an asset on the calculation thread: made when somebody wants them, fed with what the servers
// send, and freed a while after the last one has left. The daily series is always there.
//
// A library for hosts has nobody who wants series: there it cannot be made.
class TCalcData final : public ICalcData,
                        public ISerieOwner,
                        private IAssetReleasable,
                        private IAdjustListNotifiable {
 public:
  TCalcData(TCalcDaemon& daemon, TCalcAsset& asset);  // throws where it is not allowed
  void Init(TDateTime dtReplay);  // to be called once it is made, with the day that is replayed, or 0
  ~TCalcData() override;
  TCalcData(const TCalcData&) = delete;
  TCalcData& operator=(const TCalcData&) = delete;

  TCalcDaemon& Daemon() const { return m_Daemon; }
  TCalcAdjustAsset* AdjustAsset() const { return m_AdjustAsset; }  // null: it has no corporate events

  // ---- For cursors. The parameters of the series may be brought to the nearest that can be. The dates are
  // those of a volume profile.

  TCustomDataSerie& Registrate(TDataSerieIdentifier id, ICalcPriceSGDB* cursor, TDateTime dtStart = 0,
                               TDateTime dtEnd = 0);
  void Unreg(TCustomDataSerie& serie, ICalcPriceSGDB* cursor);
  TCustomDataSerie* FindDataSerie(const TDataSerieIdentifier& id, TDateTime dtStart = 0,
                                  TDateTime dtEnd = 0) const;
  // The settlement price of a day, 0 where there is none. -2 is the day before the last.
  double GetDailyAjuste(int32_t nIndex) const;
  // What is here of the answer to a request; null when it is not enough.
  std::shared_ptr<TPageDataSerie> GetLocalDataSerie(const DataSerieRequest& Request);

  // ---- ICalcData

  std::string Request(RequestSerieRec Request) override;
  void Unrequest(const RequestSerieRec& Request) override;
  ICalcIndicatorManager* Indicators() override { return m_Indicators.get(); }
  void RefreshQuoteSerie(const TDataSerieIdentifier& DataSerieID) override;
  void RefreshFrequency(const TDataSerieIdentifier& DataSerieID, TFrequencySerieUpdate fsuFrequency) override;
  bool IsBaseDailyOnly() const override;
  int32_t DailyCount() const override;
  TDailyBar GetDailyQuote(int32_t nIndex) const override;
  void AddQuoteDaily(const QuoteMarkRec& Quote) override;
  TQuoteIdentifier LastTradeID() const override;
  std::vector<TSerieValues> TradesSince(TDateTime dtDay) const override;
  bool AddQuotes(const TSerieSignals& Signals) override;
  void AddDataSerieHistory(std::shared_ptr<TPageDataSerie> lstData, DataSerieRequest Request) override;
  void AddSerieChecksum(ChecksumResult Result) override;
  void AddQuoteSerieProgress(const TDataSerieIdentifier& DataSerieID, int32_t nProgress) override;
  void SubscribeFail(const TDataSerieIdentifier& DataSerieID) override;
  void CreateSerieLocally(const TDataSerieIdentifier& DataSerieID) override;
  bool ResetCandleCloseTimer(const TDataSerieIdentifier& DataSerieID) override;
  void ComputeChecksum() override;
  void RecreateAllQuotes(bool bRealtime) override;
  void RecomputeIndicators(bool bRealtime) override;
  void UpdateAssetInfo() override;
  void RefreshMarketTime(TDateTime dtNow) override;
  void StartDataRequest(BrevantiServiceType nstService, bool bFromDaily) override;
  void ReSendAllSeries() override;
  void ConnectionChanged(BrevantiServiceType nstService, bool bConnected) override;
  void SaveSerie(const TDataSerieIdentifier& DataSerieID) override;
  void DiscardSeries() override;
  void RemoveIntraday() override;
  void NotifyReplaySync(bool bPlaying) override;
  void PrepareReplayAction() override;
  void UpdateDataSeries() override;
  void RequestDataSeries(const TQuoteIdentifier& qidStart, const TQuoteIdentifier& qidEnd) override;

  // ---- ISerieOwner

  TCalcAsset& Asset() override { return m_ParentAsset; }
  double AjustaPreco(double dValue, TDateTime dtData) override;
  double AjustaVolume(double dValue, TDateTime dtData) override;
  int64_t AjustaQuantidade(int64_t nQtd, TDateTime dtData) override;
  double AddAdjustPrice(double dValue, TDateTime dtData, TDataserieAdjustType Type) override;
  int64_t AddAdjustQtd(int64_t nQtd, TDateTime dtData, TDataserieAdjustType Type) override;
  TSerieResults* SerieResults() override;
  TCustomAfterDateManager& AfterDateManager() override;
  TReleaseWatch& SubscribeTimeouts() override;
  void SetSerieToReload(TCustomDataSerie& serie) override;
  void FollowReplayClock(TCustomDataSerie& serie, bool a_bFollow) override;
  bool RequestQuoteSerieFromServer(const DataSerieRequest& Request) override;
  std::shared_ptr<TPageDataSerie> RequestLocalReplay(const DataSerieRequest& Request) override;
  void SendRebuildRequest(const TDataSerieIdentifier& a_DataSerieID,
                          const TQuoteIdentifier& a_qidEnd) override;

 private:
  TCustomDataSerie& AddSerie(std::unique_ptr<TCustomDataSerie> serie);
  TCustomDataSerie* MakeSerie(const TDataSerieIdentifier& id);
  TCustomDataSerie& Days(int32_t nOffset, int32_t nFactor);
  TCustomDataSerie* FindTrades() const;
  TCustomDataSerie& Trades();  // made when it is first needed
  // Those that are told may ask for more series meanwhile.
  template <class Call>
  void ForEachSerie(Call&& call) {
    for (size_t index = 0, count = m_lstDataSeries.size(); index < count; ++index)
      call(*m_lstDataSeries[index]);
  }
  void RequestQuoteSerie(const RequestSerieRec& Request);
  void ShowSerie(TCustomDataSerie& serie, const TQuoteIdentifier& qidStart, const TQuoteIdentifier& qidEnd);
  void Recreate(TCustomDataSerie& serie, bool bRealtime);
  void MakeFolder() const;
  void StartDaily(TDateTime dtReplay);
  void LoadSerie(TCustomDataSerie& serie);
  void ReleaseDataSerie(TCustomDataSerie& serie);
  bool ReleaseObjects() override;
  void AdjustListChange(IAssetSender&) override;
  void OnReloadTimer();

  TCalcDaemon& m_Daemon;
  TCalcAsset& m_ParentAsset;
  std::vector<std::unique_ptr<TCustomDataSerie>> m_lstDataSeries;  // bases before those built from them
  TCustomDataSerie* m_DailyDataSerie = nullptr;
  TCalcAdjustAsset* m_AdjustAsset = nullptr;
  std::unique_ptr<ICalcIndicatorManager> m_Indicators;
  bool m_bReSubscribe = false;           // the connection was lost since the series subscribed
  bool m_bTradesWait = false;            // until the quote knows up to when they are to be asked for
  bool m_bInvalidDailyQuoteLog = false;  // that the server sends days with a time has been reported
  std::vector<TCustomDataSerie*> m_lstReplaySync;
  std::vector<TCustomDataSerie*> m_lstReload;
  TKestroTimer m_tmrReload{"TCalcData.m_tmrReload", 1, [this] { OnReloadTimer(); }, false};
};

}  // namespace kestro
