#pragma once

#include <array>
#include <memory>

#include "indicators/CalcIndicatorU.h"
#include "indicators/CustomCalcPriceSGDBU.h"
#include "indicators/IndicatorDataTypesU.h"

namespace kestro {

// Candles that show the trend: each opens in the middle of the one before. They can be smoothed: then they
// begin with the first whole window.
//
// Parameters: "nPeriod", the items that an average is over, and "kaType", its QuorvAverageType.
class THeikinAshiCalcSGDB final : public TCalcIndicatorData {
 public:
  enum TLine : size_t { Open, Close, Max, Min };

  explicit THeikinAshiCalcSGDB(TCalcIndicatorParts a_Parts);

 private:
  void CreateIndicatorValues() override;
  int32_t UpdateIndicatorValues(int32_t nIndex) override;

  int32_t m_nSmoothPeriod = 1;
  QuorvAverageType m_kaType{};
  std::array<TDoubleArray, 4> m_arCleanValues;  // by line, before they are smoothed
};

// Prices with those of such candles in place of their own, for other indicators.
class TCustomCalcHeikinAshiSGDB final : public TCustomCalcPriceSGDB, private ICalcSGDBNotifiable {
 public:
  explicit TCustomCalcHeikinAshiSGDB(std::shared_ptr<THeikinAshiCalcSGDB> a_pdbData);
  ~TCustomCalcHeikinAshiSGDB() override { m_HACalc->RemoveNotifiable(this); }

  TSerieValues GetValues(int32_t nPos) const override;
  int32_t ValidSize() const override { return m_HACalc->ValidSize(); }

 private:
  // Of its own series. The candles tell what follows from other changes.
  void NotificaNewData(int32_t nIndex, TUpdateType kind) override {
    if (kind == TUpdateType::Full) TCustomCalcSGDB::NotificaNewData(nIndex, kind);
  }
  void OnNewData(TCustomCalcSGDB&, int32_t nIndex, TUpdateType kind) override {
    TCustomCalcSGDB::NotificaNewData(nIndex, kind);
  }
  void OnNewProgress(int32_t nProgress) override { NotificaNewProgress(nProgress); }
  void OnDataConsistent(TCustomCalcSGDB&, bool) override {}
  void FullProgress() override {}

  const std::shared_ptr<THeikinAshiCalcSGDB> m_HACalc;
};

}  // namespace kestro
