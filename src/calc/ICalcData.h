#pragma once

#include <memory>
#include <string>
#include <vector>

#include "calc/SerieSignals.h"
#include "net/ClientDataTypesU.h"
#include "records/LumeranProtocolDataTypesU.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "records/SerieValues.h"
#include "records/TickerInfoRecords.h"

namespace kestro {

class ICalcIndicatorManager;
struct RequestSerieRec;

// The series of one asset on the calculation thread, with the indicators over them. This library keeps none:
// there the assets have no such data, and whatever needs it copes with that.
class ICalcData {
 public:
  virtual ~ICalcData() = default;

  // ---- Who wants what. The answer names the strategy that a request started, if it did.
  virtual std::string Request(RequestSerieRec Request) = 0;
  virtual void Unrequest(const RequestSerieRec& Request) = 0;
  virtual ICalcIndicatorManager* Indicators() = 0;
  virtual void RefreshQuoteSerie(const TDataSerieIdentifier& DataSerieID) = 0;
  virtual void RefreshFrequency(const TDataSerieIdentifier& DataSerieID,
                                TFrequencySerieUpdate fsuFrequency) = 0;
  virtual bool IsBaseDailyOnly() const = 0;  // nothing but the daily series keeps the asset subscribed

  // ---- The daily series, the oldest day first
  struct TDailyBar {
    QuoteMarkRec Quote;  // adjusted for corporate events
    QuoteMarkRec Raw;    // as it was traded
  };
  virtual int32_t DailyCount() const = 0;
  virtual TDailyBar GetDailyQuote(int32_t nIndex) const = 0;
  virtual void AddQuoteDaily(const QuoteMarkRec& Quote) = 0;
  virtual TQuoteIdentifier LastTradeID() const = 0;  // all zero when there are no trades
  virtual std::vector<TSerieValues> TradesSince(TDateTime dtDay) const = 0;

  // ---- What the servers send
  virtual bool AddQuotes(const TSerieSignals& Signals) = 0;  // false: there is no such series
  virtual void AddDataSerieHistory(std::shared_ptr<TPageDataSerie> lstData, DataSerieRequest Request) = 0;
  virtual void AddSerieChecksum(ChecksumResult Result) = 0;
  virtual void AddQuoteSerieProgress(const TDataSerieIdentifier& DataSerieID, int32_t nProgress) = 0;
  virtual void SubscribeFail(const TDataSerieIdentifier& DataSerieID) = 0;
  virtual void CreateSerieLocally(const TDataSerieIdentifier& DataSerieID) = 0;
  // The timer that ends its candles looks at the clock again; false: there is no such series.
  virtual bool ResetCandleCloseTimer(const TDataSerieIdentifier& DataSerieID) = 0;
  virtual void ComputeChecksum() = 0;  // has all series compared with the server
  virtual void UpdateAssetInfo() = 0;
  virtual void RefreshMarketTime(TDateTime dtNow) = 0;  // the hours of the exchange have changed

  // ---- For developers: whether series and indicators become the same when they are built another way
  virtual void RecreateAllQuotes(bool bRealtime) = 0;
  virtual void RecomputeIndicators(bool bRealtime) = 0;

  // ---- Connections
  virtual void StartDataRequest(BrevantiServiceType nstService, bool bFromDaily) = 0;
  virtual void ReSendAllSeries() = 0;
  virtual void ConnectionChanged(BrevantiServiceType nstService, bool bConnected) = 0;

  // ---- Files
  virtual void SaveSerie(const TDataSerieIdentifier& DataSerieID) = 0;
  virtual void DiscardSeries() = 0;   // nothing more is saved when they end
  virtual void RemoveIntraday() = 0;  // all series of less than a day, which the server then sends again

  // ---- Replays
  virtual void NotifyReplaySync(bool bPlaying) = 0;  // their clock has changed
  virtual void PrepareReplayAction() = 0;
  virtual void UpdateDataSeries() = 0;
  virtual void RequestDataSeries(const TQuoteIdentifier& qidStart, const TQuoteIdentifier& qidEnd) = 0;
};

}  // namespace kestro
