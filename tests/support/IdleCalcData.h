/*
 * Gives ICalcData a body for each method it overrides, without any state behind them. Commands
 * return at once, and queries answer with null, zero, false or an empty value, except
 * IsBaseDailyOnly and AddQuotes, which say true. A test derives from the class and overrides what
 * its case touches; calls may come in any order, since none leaves a trace for the next.
 */
#pragma once

#include "calc/ICalcData.h"

namespace kestro::test {

// Series of an asset that hold nothing, for tests to override what they look at.
class TIdleCalcData : public ICalcData {
 public:
  std::string Request(RequestSerieRec) override { return {}; }
  void Unrequest(const RequestSerieRec&) override {}
  ICalcIndicatorManager* Indicators() override { return nullptr; }
  void RefreshQuoteSerie(const TDataSerieIdentifier&) override {}
  void RefreshFrequency(const TDataSerieIdentifier&, TFrequencySerieUpdate) override {}
  bool IsBaseDailyOnly() const override { return true; }
  // Goes together with GetDailyQuote, which gives a default bar for every index: a test that
  // overrides one to offer bars needs the other too.
  int32_t DailyCount() const override { return 0; }
  TDailyBar GetDailyQuote(int32_t) const override { return {}; }
  void AddQuoteDaily(const QuoteMarkRec&) override {}
  TQuoteIdentifier LastTradeID() const override { return {}; }
  std::vector<TSerieValues> TradesSince(TDateTime) const override { return {}; }
  // Reports success although the signals are dropped.
  bool AddQuotes(const TSerieSignals&) override { return true; }
  // The page comes by value and is let go when the call ends, so nothing here keeps it alive.
  void AddDataSerieHistory(std::shared_ptr<TPageDataSerie>, DataSerieRequest) override {}
  void AddSerieChecksum(ChecksumResult) override {}
  void AddQuoteSerieProgress(const TDataSerieIdentifier&, int32_t) override {}
  void SubscribeFail(const TDataSerieIdentifier&) override {}
  void CreateSerieLocally(const TDataSerieIdentifier&) override {}
  bool ResetCandleCloseTimer(const TDataSerieIdentifier&) override { return false; }
  void ComputeChecksum() override {}
  void RecreateAllQuotes(bool) override {}
  void RecomputeIndicators(bool) override {}
  void UpdateAssetInfo() override {}
  void RefreshMarketTime(TDateTime) override {}
  void StartDataRequest(BrevantiServiceType, bool) override {}
  void ReSendAllSeries() override {}
  void ConnectionChanged(BrevantiServiceType, bool) override {}
  void SaveSerie(const TDataSerieIdentifier&) override {}
  void DiscardSeries() override {}
  void RemoveIntraday() override {}
  void NotifyReplaySync(bool) override {}
  void PrepareReplayAction() override {}
  void UpdateDataSeries() override {}
  void RequestDataSeries(const TQuoteIdentifier&, const TQuoteIdentifier&) override {}
};

}  // namespace kestro::test
