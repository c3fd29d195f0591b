#pragma once

#include "series/CustomDataSerieU.h"

namespace kestro {

// The price book over time: a column for every 50 ms, with its trades and how much was offered at each of the
// best prices.
class TBookMapDataSerie final : public TCustomDataSerie, private IAssetBookNotifiable {
 public:
  TBookMapDataSerie(ISerieOwner& a_Data, TCustomDataSerie* a_BaseDataSerie, TDataSerieLevel a_nLevel,
                    int32_t a_nOffset, int32_t a_nFactor);
  ~TBookMapDataSerie() override;

  using TCustomDataSerie::CreateSerieValues;
  void CreateSerieValues() override;  // of the last ten minutes
  void Release() override;
  void Unrelease() override;
  void OnBookMapTimer();

  static uint8_t HeatLevel(int64_t nQuantity, int64_t nUnit);

 private:
  int32_t CreateSerieValuesFrom(int32_t nBaseIndex) override;
  int32_t CreateSerieValuesAddTrade(int32_t nBaseIndex) override;
  int32_t UpdateFromChangedBaseItem(int32_t) override { return AddNewTrades(); }
  int32_t RecreateFromBaseIndex(int32_t) override;

  void PriceBookChange(IAssetSender&, TBookSide, int32_t, TBookChangeKind, double) override {}
  void OfferBookChange(IAssetSender&, TBookSide, const TBookUpdateRange&, TBookChangeKind) override {}

  BMCotacao BookColumn() const;
  void ShowAround(BMCotacao& column, double dPrice) const;
  bool IsBehindLast(TDateTime date) const;
  void AddColumns(BMCotacao column, TDateTime until);
  void AddTrade(BMCotacao& column, const IntraSignal& trade);  // to the last one
  int32_t AddNewTrades();
  int32_t FirstTradeToShow() const;
  void AddTrades(int32_t nFirst, int32_t nEnd);  // without the books of their time

  TQuoteIdentifier m_qidLastAdded;  // trade
  bool m_bSubscribed = true;
  TKestroTimer m_tmrBookMap;
};

}  // namespace kestro
