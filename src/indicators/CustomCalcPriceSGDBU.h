#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "indicators/CalcSGDBU.h"
#include "records/SerieValues.h"
#include "series/LanguageDataSerieU.h"
#include "series/PriceCursorU.h"

namespace kestro {

class TCalcAdjustAsset;
class TCustomDataSerie;

// Reads the prices of an asset on the calculation thread, as they are or in terms of another asset: in
// dollars, against an index, less inflation. Its window follows the end of the series.
//
// The series goes with its asset. Then the cursor has no items, and no data.
class TCustomCalcPriceSGDB : public TCustomCalcSGDB, public ICalcPriceSGDB, public ILanguageDataSerie {
 public:
  // The dates are those of a volume profile.
  TCustomCalcPriceSGDB(TCalcData& a_Data, const TIntervalTicker& a_Interval,
                       const std::optional<TAssetIndexer>& a_AssetIndexer = {}, TDateTime a_dtFirst = 0,
                       TDateTime a_dtLast = 0);
  ~TCustomCalcPriceSGDB() override;

  TCalcData* Data() const override { return m_Dados; }
  // Whether it is what somebody asks for.
  bool IsFor(const TIntervalTicker& a_Interval, const std::optional<TAssetIndexer>& a_AssetIndexer) const {
    return Normalized(a_Interval) == m_Interval && a_AssetIndexer == m_AssetIndexer;
  }
  void SetInterval(const TIntervalTicker& a_Interval);  // goes to the end of another series of the asset
  const std::optional<TAssetIndexer>& AssetIndexer() const { return m_AssetIndexer; }
  // Prices are shown in terms of that asset from the next refresh on, and change with it.
  void SetIndex(const TAssetIndexer& a_AssetIndexer);

  TDataSerieIdentifier DataSerieID() const override;
  int32_t Size() const override;
  int32_t FloatDigits() const override;
  void RefreshFrequency() override;
  TQuoteIdentifier GetBasicQuoteID(int32_t nPos) const override;
  bool IndexOf(const TQuoteIdentifier& QuoteID, int32_t& nIndex) const override;
  int32_t ActualIndex() const override { return m_nIndex; }
  void SetActualIndex(int32_t nIndex) override { m_nIndex = nIndex; }

  // ---- Items

  TSerieValues GetSerieValues(int32_t nPos, bool bAdjusted = true) const;  // as the series has them
  virtual TSerieValues GetValues(int32_t nPos) const;               // prices and volumes by the indexer
  TSerieValues Values() const { return GetValues(ActualIndex()); }  // of the current item
  double Mean() const;                                              // of the four prices of the current item
  double QtdBuyConverted() const;  // in whole units of the asset, of the current item
  double QtdSellConverted() const;
  double QuantidadeExtended(int32_t nPos) const;  // with the fraction that corporate events leave
  bool GetValue(double& a_sValue) override;       // the close, as are the lines. False without an item
  bool GetIndicatorValues(TDoubleArray& a_arValues) override;
  TQuoteIdentifier LastTrade() const;  // the last one that is part of what the server has sent
  bool HasData() const;                // false once the server has answered that there is none
  bool DateChanged() const;            // the current item begins a day
  int32_t Duration();                  // of the current item, in seconds
  bool EarliestAssetQuoteIsLoaded() const;

  // What a value of that date is worth after the corporate events since then, and the reverse.
  double AjustaDado(double fValue, TDateTime dtData) const;
  double DesajustaDado(double fValue, TDateTime dtData) const;
  int64_t AjustaQuantidade(int64_t nQtd, TDateTime dtData) const;
  int64_t DesajustaQuantidade(int64_t nQtd, TDateTime dtData) const;

  // ---- The window

  int32_t FirstIndex() const override { return m_nFirst; }
  void SetFirstIndex(int32_t nIndex) override;
  int32_t Range() const override { return m_nRange; }
  void SetRange(int32_t nRange) override;

  // So many items are needed. What is missing is asked for, once, as soon as the series is complete so far.
  void SetMinCandlesNeeded(int32_t nValue);
  // Asks for history before what the series has. Without an end: up to that. False when there is no need, or
  // no way. `strSender` tells the log who asks.
  bool RequestSerieValues(const TQuoteIdentifier& a_qidBegin, TQuoteIdentifier a_qidEnd,
                          std::string_view strSender, int32_t a_nRequestCandles);

  void AddCandleCloseNotifiable(ICandleCloseNotifiable* a_Notifiable) override;
  void RemoveCandleCloseNotifiable(ICandleCloseNotifiable* a_Notifiable) override;

  // ---- ILanguageDataSerie

  TSerieCursor& GetObject() override { return *this; }
  const TCustomAsset* GetCustomAsset() const override;
  std::string GetName() const override;
  uint64_t GetUniqueHash() const override {
    if (m_nUniqueHash == 0) m_nUniqueHash = GetPriceSerieHash(m_AssetID, GetName());
    return m_nUniqueHash;
  }
  TinyBookAggregatedData GetBestOffers() const override;
  TDateTime IncSessions(TDateTime dtDate, int32_t nCount) const override;
  TDateTime DateOfMarket(TDateTime dtDate) const override;
  bool GetBasicItem(int32_t nPos, double& dValue, int32_t nItemIndex) override;
  void SetBasicItem(int32_t nPos, const SeriesRec& Item, int32_t nItemIndex) override;
  bool GetNeg(int32_t nPos, int32_t& nValue) const override;
  void Reset() override { m_dctStrategyCalcs.Clear(); }

 private:
  // Prices change with those of the indexer, from that time on.
  struct TIndexObserver final : ICalcSGDBNotifiable {
    explicit TIndexObserver(TCustomCalcPriceSGDB& owner) : Owner(owner) {}
    void OnNewData(TCustomCalcSGDB& Sender, int32_t nIndex, TUpdateType kind) override;
    void OnNewProgress(int32_t) override {}
    void OnDataConsistent(TCustomCalcSGDB&, bool) override {}
    void FullProgress() override {}
    TCustomCalcPriceSGDB& Owner;
  };

  // ---- ICalcPriceSGDB

  const TAssetIdentifier& GetAssetID() const override { return m_AssetID; }
  TFrequencySerieUpdate GetCurrentFrequency() const override { return TFrequencySerieUpdate::fsuRealTime; }
  void RefreshData() override;
  void RefreshData(int32_t nFromIndex, TUpdateType kind) override;
  void RefreshData(const TQuoteIdentifier& QuoteID, TUpdateType kind) override;
  void OnNewProgress(int32_t nProgress) override { NotificaNewProgress(nProgress); }
  void RefreshConsistency(bool bConsistent) override;
  void NotifyEmptyData(bool bNotifyCSV) override { NotificaEmptyData(bNotifyCSV); }
  void NotifyCandleClose(int32_t nClosedIndex) override;
  void ReleaseSerie() override;

  static TIntervalTicker Normalized(const TIntervalTicker& interval);
  void TakeSerie(const TIntervalTicker& a_Interval, TDateTime a_dtFirst, TDateTime a_dtLast);
  void LeaveSerie();
  void LeaveCandleClose();
  TCalcAdjustAsset* AdjustAsset() const;
  double QtdIncrement() const;
  bool HasItem(int32_t nPos) const { return nPos >= 0 && nPos < Size(); }
  void FollowEnd(int32_t nLimit);
  void RefreshIndexMultiply();
  TDateTime FirstQuoteOfAsset() const;
  void RequestCandlesNeeded();
  bool NeedsHistory(const TQuoteIdentifier& begin, const TQuoteIdentifier& start,
                    const TQuoteIdentifier& end) const;
  void LogSlowRefresh(int64_t start, std::string_view strFrom, int32_t nFromIndex, TUpdateType kind) const;

  TIntervalTicker m_Interval;
  TCalcData* m_Dados;                       // null once the asset is gone
  TCustomDataSerie* m_DataSerie = nullptr;  // as long
  int32_t m_nIndex = 0;                     // the current item; -1 after the end of an empty series
  int32_t m_nFirst = 0;
  int32_t m_nRange = 0;
  int32_t m_nMinCandlesNeeded = 0;  // 0 once they were asked for

  std::optional<TAssetIndexer> m_AssetIndexer;
  TIndexObserver m_IndexObserver{*this};
  std::unique_ptr<TCustomCalcSGDB> m_Index;  // the asset in whose terms prices are shown
  bool m_bPercentIndex = false;              // that has rates in percent
  double m_sIndexMultiply = 1;               // what the indexer is worth now

  mutable uint64_t m_nUniqueHash = 0;  // stays as it was when it was first asked for
  TStrategyCalcs m_dctStrategyCalcs;
};

}  // namespace kestro
