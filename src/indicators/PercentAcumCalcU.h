#pragma once

#include <memory>

#include "indicators/CalcIndicatorU.h"

namespace kestro {

// The rates of an index in percent, compounded since the first item.
class TPercentAcumCalcSGDB final : public TCalcIndicatorData {
 public:
  static std::unique_ptr<TPercentAcumCalcSGDB> Create(const std::shared_ptr<TCustomCalcSGDB>& a_pdbData);

 private:
  using TCalcIndicatorData::TCalcIndicatorData;
  void CreateIndicatorValues() override;
};

}  // namespace kestro
