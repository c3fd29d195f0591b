#pragma once

#include <cstdint>
#include <functional>

#include "core/GlobalTimeUtilsU.h"
#include "series/SGDBNotifiable.h"

namespace kestro {

class TCalcAsset;
class TCalcData;
class TCustomDataSerie;

// The settlement price of a future. Until the exchange has set it, the average price of the last minutes
// before the end of the session stands for it and follows each new trade.
class TCalcAdjustmentData final : private ICalcPriceSGDB {
 public:
  using TChange = std::function<void(double dAdjustPrice, bool bPreview)>;

  // Tells of the price at once and of each change. The data must outlive this.
  TCalcAdjustmentData(TCalcData& a_Data, TChange evChange);
  ~TCalcAdjustmentData();
  TCalcAdjustmentData(const TCalcAdjustmentData&) = delete;
  TCalcAdjustmentData& operator=(const TCalcAdjustmentData&) = delete;

  double AdjustPrice() const { return m_dAdjustPrice; }  // 0 when there is none
  bool IsPreview() const { return m_bPreview; }

 private:
  const TAssetIdentifier& GetAssetID() const override;
  TFrequencySerieUpdate GetCurrentFrequency() const override { return TFrequencySerieUpdate::fsuRealTime; }
  void RefreshData() override { Update(); }
  void RefreshData(int32_t, TUpdateType) override { Update(); }
  void RefreshData(const TQuoteIdentifier&, TUpdateType) override { Update(); }
  void OnNewProgress(int32_t) override {}
  void RefreshConsistency(bool) override {}
  void NotifyEmptyData(bool) override {}
  void NotifyCandleClose(int32_t) override {}

  void Update();
  bool Calculate();
  double CalcPreview() const;

  TCalcData& m_Data;
  TCalcAsset& m_Asset;
  const TChange m_Change;
  const TDateTime m_dtSessionEnd;  // its time of day counts
  double m_dAdjustPrice = 0;
  bool m_bPreview = true;
  TCustomDataSerie& m_Minutes;
};

}  // namespace kestro
