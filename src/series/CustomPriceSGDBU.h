#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "assets/DataU.h"
#include "records/MarketDataRecords.h"
#include "records/SerieValues.h"
#include "series/LanguageDataSerieU.h"
#include "series/PriceCursorU.h"
#include "series/TSGDB.h"

namespace kestro {

class TAsset;

// Reads the prices of an asset. Its window stays at the end of the series while that grows, or on the items
// that the user has moved it to. Prices can be shown against those of another asset.
//
// The window is empty until somebody sets its range, and the current item is the one behind it.
class TCustomPriceSGDB : public TCustomSGDB, public ILanguageDataSerie, private IPriceSGDB {
 public:
  // The asset must have series (TAsset::Data) and outlive the cursor.
  TCustomPriceSGDB(TAsset& asset, TCustomAfterDateManager& a_AfterDateManager, TDataSerieLevel Level,
                   int32_t Offset, int32_t Factor, uint32_t RequestPriority = 5);
  ~TCustomPriceSGDB() override;

  TAsset& Asset() const { return m_Asset; }
  uint32_t RequestPriority() const override { return TCustomSGDB::RequestPriority(); }

  TData* Data() const override { return m_Dados; }
  TDataSerieIdentifier DataSerieID() const override { return m_DataSerieID; }
  int32_t Size() const override { return m_Dados->GetCount(m_RegID); }
  int32_t FloatDigits() const override;
  TQuoteIdentifier GetBasicQuoteID(int32_t nPos) const override { return m_Dados->GetQuoteID(nPos, m_RegID); }
  bool IndexOf(const TQuoteIdentifier& QuoteID, int32_t& nIndex) const override {
    return m_Dados->IndexOf(m_RegID, QuoteID, nIndex);
  }
  bool ConsistentData() const { return m_bConsistent; }  // the series is complete

  // ---- Values. Those beyond an end are those at that end. Those of an item that can't be read are 0.

  TSerieValues GetValues(int32_t nPos) const;  // adjusted for corporate events, and shown against the index
  TSerieValues Values() const { return GetValues(m_nIndex); }
  double Close() const { return Values().dClose; }
  double CloseRaw() const { return m_Dados->GetValues(m_nIndex, m_RegID, false).dClose; }
  double QuantidadeExtended(int32_t nPos) const;  // in whole units of the asset
  const QuoteRec* LastCotation() const { return m_Dados->GetLastCotation(m_RegID); }
  bool GetValue(double& a_sValue) override;
  // The current column of a book map, until the series changes; null for other series.
  const BMCotacao* BookMapCote() const { return m_Dados->GetBookMapCote(m_nIndex, m_RegID); }
  int32_t ActualIndex() const override { return m_nIndex; }
  void SetActualIndex(int32_t nIndex) override { m_nIndex = nIndex; }
  bool DateChanged() const;  // the current item begins a day

  // What a value of that date is worth after the corporate events since then, and the reverse.
  double AjustaDado(double fValue, TDateTime dtData) const { return m_Dados->AjustaDado(fValue, dtData); }
  double DesajustaDado(double fValue, TDateTime dtData) const;
  int64_t AjustaQuantidade(int64_t nQtd, TDateTime dtData) const;
  int64_t DesajustaQuantidade(int64_t nQtd, TDateTime dtData) const;

  // ---- Another asset against which the prices are shown; none ends that. Without series of it the prices
  // stay as they are.

  void SetIndex(const std::optional<TAssetIndexer>& indexer);
  bool Indexed() const { return m_Index != nullptr; }
  std::optional<TAssetIndexer> AssetIndexer() const;

  // ---- The window. It has one item at least; 1 to 5 items behind it are shown as well.

  int32_t Range() const override { return m_nRange; }
  void SetRange(int32_t Value) override;
  int32_t FirstIndex() const override { return m_nFirst; }
  void SetFirstIndex(int32_t Value) override;
  // Only for the moment: new items may take the window back to where it was.
  void MoveBy(int32_t a_nCount) override;
  // Where the user has put the window: the first item in it, and the one behind it, as long as more follow.
  const TQuoteIdentifier& UserFirst() const { return m_qidUserFirst; }
  const TQuoteIdentifier& UserLast() const { return m_qidUserLast; }
  void SetUserFirst(const TQuoteIdentifier& value) { m_qidUserFirst = value; }
  void SetUserLast(const TQuoteIdentifier& value) { m_qidUserLast = value; }
  int32_t MaxPriceIndex() const override { return m_nMaxPriceIndex; }  // -1: the window is empty
  int32_t MinPriceIndex() const override { return m_nMinPriceIndex; }
  double MaxVolume() const { return m_dMaxVolume; }
  double MaxQuantidade() const { return m_dMaxQuantidade; }
  bool FromRangeChange() const { return m_bFromRangeChange; }  // while those who watch it are told of one
  void SetLevelOffset(TDataSerieLevel Level, int32_t Offset, int32_t Factor);

  // ---- Older items. The answer is whether they were asked for; otherwise the result code tells why not. The
  // log says who asked.

  bool RequestSerieFurther(std::string_view strSender);  // before the first one
  bool RequestSerieValues(const TQuoteIdentifier& a_qidStart, const TQuoteIdentifier& a_qidEnd,
                          std::string_view strSender = {});
  int32_t LastAPIResult() const { return m_nLastAPIResult; }
  int32_t MaxCandles() const { return m_nMaxCandles; }  // how many there may be
  void SetMaxCandles(int32_t Value);

  // For programs that draw the series.
  void AddBeforeRefreshData(ISGDBBeforeRefreshData* subscriber) { m_lstBeforeRefreshData.Add(subscriber); }
  void RemoveBeforeRefreshData(ISGDBBeforeRefreshData* subscriber) {
    m_lstBeforeRefreshData.Remove(subscriber);
  }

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
  class TIndex;

  TFrequencySerieUpdate GetCurrentFrequency() const override { return CurrentFrequency(); }
  void RefreshData() override;
  void RefreshData(bool bToEnd, int32_t nFirstChanged, uint8_t nKind) override;
  void RefreshProgress() override;
  void RefreshConsistency(bool bConsistent) override;
  void IndexChanged(const TQuoteIdentifier& from);

  int32_t QuotesDef() const;
  void SerieChanged();
  void ShowDefaultRange();
  int32_t FirstAtEnd() const;  // where the window begins when it shows the last item
  void AnchorToEnd();
  void StoreUserAnchor();
  void UpdateUserFirstAndLast();
  void FindUserAnchor(bool bToEnd, int32_t nFirstChanged);
  void UpdateExtremes();
  void NotifyRangeAndData(RangeChangeType type);
  int32_t WhyNotFurther() const;
  bool RefuseRequest(std::string_view strError);

  TAsset& m_Asset;
  TData* const m_Dados;
  TDataSerieIdentifier m_DataSerieID;
  int32_t m_RegID;
  std::unique_ptr<TIndex> m_Index;

  int32_t m_nIndex = 0;
  int32_t m_nFirst = 0;
  int32_t m_nRange = 0;
  int32_t m_nRangeTemp = 0;  // how much the user wants to see
  bool m_bWaiting = false;   // until there is as much; the window grows with the series
  int32_t m_nMaxPriceIndex = -1;
  int32_t m_nMinPriceIndex = -1;
  double m_dMaxVolume = 0;
  double m_dMaxQuantidade = 0;
  bool m_bFromRangeChange = false;
  TQuoteIdentifier m_qidUserID = TQuoteIdentifier::Empty();  // where the user has put the window
  TQuoteIdentifier m_qidUserFirst = TQuoteIdentifier::Empty();
  TQuoteIdentifier m_qidUserLast = TQuoteIdentifier::Empty();
  TQuoteIdentifier m_qidBeforeRequest = TQuoteIdentifier::Empty();  // first item when more were asked for
  int32_t m_nMaxCandles = 100'000;
  int32_t m_nLastAPIResult = -1;
  mutable uint64_t m_nUniqueHash = 0;  // stays as it was when it was first asked for
  TStrategyCalcs m_dctStrategyCalcs;
  TListSubscriber<ISGDBBeforeRefreshData> m_lstBeforeRefreshData;
};

}  // namespace kestro
