#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "assets/DataU.h"
#include "records/MarketDataRecords.h"
#include "records/SerieValues.h"
#include "series/PriceCursorU.h"
#include "series/TSGDB.h"

namespace kestro {

class TAsset;

// Reads the prices of an asset. Its window stays at the end of the series while that grows, or on the items
// that the user has moved it to. Prices can be shown against those of another asset.
class TCustomPriceSGDB : public TCustomSGDB, private IPriceSGDB {
 public:
  // The asset must have series (TAsset::Data) and outlive the cursor.
  TCustomPriceSGDB(TAsset& asset, TCustomAfterDateManager& a_AfterDateManager, TDataSerieLevel Level,
                   int32_t Offset, int32_t Factor, uint32_t RequestPriority = 5);
  ~TCustomPriceSGDB() override;

  TAsset& Asset() const { return m_Asset; }
  std::string GetName() const;  // as the user reads it
  uint64_t GetUniqueHash() const { return GetPriceSerieHash(m_AssetID, GetName()); }
  uint32_t RequestPriority() const override { return TCustomSGDB::RequestPriority(); }

  TData* Data() const override { return m_Dados; }
  TDataSerieIdentifier DataSerieID() const override { return m_Dados->GetDataSerieID(m_RegID); }
  int32_t Size() const override { return m_Dados->GetCount(m_RegID); }
  int32_t FloatDigits() const override;
  TQuoteIdentifier GetBasicQuoteID(int32_t nPos) const override { return m_Dados->GetQuoteID(nPos, m_RegID); }
  bool IndexOf(const TQuoteIdentifier& QuoteID, int32_t& nIndex) const override {
    return m_Dados->IndexOf(m_RegID, QuoteID, nIndex);
  }

  // ---- Values. Those beyond an end are those at that end.

  TSerieValues GetValues(int32_t nPos) const;  // adjusted for corporate events, and shown against the index
  TSerieValues Values() const { return GetValues(m_nIndex); }
  double Close() const { return Values().dClose; }
  double CloseRaw() const { return m_Dados->GetValues(m_nIndex, m_RegID, false).dClose; }
  bool GetValue(double& a_sValue) override;
  int32_t ActualIndex() const override { return m_nIndex; }
  void SetActualIndex(int32_t nIndex) override { m_nIndex = nIndex; }

  // Values that strategies keep with the items, by a key of theirs. False when there is none.
  bool GetBasicItem(int32_t nPos, double& dValue, int32_t nItemIndex) const {
    return m_dctStrategyCalcs.Get(nPos, dValue, nItemIndex);
  }
  void SetBasicItem(int32_t nPos, double dValue, int32_t nItemIndex) {
    m_dctStrategyCalcs.Set(nPos, dValue, nItemIndex, Size());
  }

  // ---- Another asset against which the prices are shown; nothing ends that. Without series of it they stay
  // as they are.

  void SetIndex(const std::optional<TAssetIndexer>& indexer);
  bool Indexed() const { return m_Index.has_value(); }

  // ---- The window. It has one item at least; 1 to 5 items behind it are shown as well.

  int32_t Range() const override { return m_nRange; }
  void SetRange(int32_t Value) override;
  int32_t FirstIndex() const override { return m_nFirst; }
  void SetFirstIndex(int32_t Value) override;
  int32_t MaxPriceIndex() const override { return m_nMaxPriceIndex; }
  int32_t MinPriceIndex() const override { return m_nMinPriceIndex; }
  double MaxVolume() const { return m_dMaxVolume; }
  double MaxQuantidade() const { return m_dMaxQuantidade; }
  void SetLevelOffset(TDataSerieLevel Level, int32_t Offset, int32_t Factor);

  // ---- Older items. The answer is whether they were asked for; otherwise the result code tells why not.

  bool RequestSerieFurther();  // before the first one
  bool RequestSerieValues(const TQuoteIdentifier& a_qidStart, const TQuoteIdentifier& a_qidEnd);
  int32_t LastAPIResult() const { return m_nLastAPIResult; }
  void SetMaxCandles(int32_t Value);  // how many there may be

  void AddBeforeRefreshData(ISGDBBeforeRefreshData* subscriber) { m_lstBeforeRefreshData.Add(subscriber); }
  void RemoveBeforeRefreshData(ISGDBBeforeRefreshData* subscriber) {
    m_lstBeforeRefreshData.Remove(subscriber);
  }

 private:
  struct TIndex {
    TAssetIndexer Indexer;
    TAsset* pAsset = nullptr;
    int32_t nRegID = -1;  // in its data
  };

  TFrequencySerieUpdate GetCurrentFrequency() const override { return CurrentFrequency(); }
  void RefreshData() override;
  void RefreshData(bool bToEnd, int32_t nFirstChanged, uint8_t nKind) override;
  void RefreshProgress() override;
  void RefreshConsistency(bool bConsistent) override;

  // In the terms of the index at the time of the item.
  TPriceIndexing IndexingAt(const TQuoteIdentifier& id) const;
  int32_t DefaultRange() const;
  void ShowEnd();
  void StoreUserAnchor();
  void UpdateExtremes();
  void NotifyRangeAndData(RangeChangeType type);
  int32_t WhyNotFurther() const;
  bool RefuseRequest(std::string_view strError);

  TAsset& m_Asset;
  TData* const m_Dados;
  int32_t m_RegID;
  std::optional<TIndex> m_Index;

  int32_t m_nIndex = 0;
  int32_t m_nFirst = 0;
  int32_t m_nRange = 0;
  int32_t m_nMaxPriceIndex = -1;
  int32_t m_nMinPriceIndex = -1;
  double m_dMaxVolume = 0;
  double m_dMaxQuantidade = 0;
  TQuoteIdentifier m_qidUserID = TQuoteIdentifier::Empty();         // where the user has put the window
  TQuoteIdentifier m_qidBeforeRequest = TQuoteIdentifier::Empty();  // first item when more were asked for
  int32_t m_nMaxCandles = 100'000;
  int32_t m_nLastAPIResult = -1;
  TStrategyCalcs m_dctStrategyCalcs;
  TListSubscriber<ISGDBBeforeRefreshData> m_lstBeforeRefreshData;
};

}  // namespace kestro
