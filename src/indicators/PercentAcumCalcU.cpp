#include "indicators/PercentAcumCalcU.h"

#include "indicators/CustomCalcPriceSGDBU.h"

namespace kestro {

std::unique_ptr<TPercentAcumCalcSGDB> TPercentAcumCalcSGDB::Create(
    const std::shared_ptr<TCustomCalcSGDB>& a_pdbData) {
  std::unique_ptr<TPercentAcumCalcSGDB> indicator(
      new TPercentAcumCalcSGDB({.Base = a_pdbData, .Data = a_pdbData}, IndicatorType::itPercentAcum, 1));
  indicator->Init();
  return indicator;
}

void TPercentAcumCalcSGDB::CreateIndicatorValues() {
  const TCustomCalcPriceSGDB& rates = Prices();
  const int32_t count = rates.Size();
  TDoubleArray& values = m_arValues.front();
  values.clear();
  double growth = 1;
  for (int32_t index = 0; index < count; ++index) {
    growth *= rates.GetValues(index).dClose / 100 + 1;
    values.push_back((growth - 1) * 100);
    NotificaStep(index, count);
  }
}

}  // namespace kestro
