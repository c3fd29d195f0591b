#pragma once

#include "records/StudyRecords.h"

namespace kestro {

// The indicators of an asset on the connector thread, for what the calculation thread finds out about them.
class IAssetIndicatorManager {
 public:
  virtual ~IAssetIndicatorManager() = default;
  virtual void AddIndicatorSerie(IndicatorResultRec Result) = 0;
  virtual void AddIndicatorProgress(int32_t nID, int32_t nProgress) = 0;  // percent
  virtual void AddAdjustmentData(double dAdjust, bool bPreview) = 0;      // the settlement price
};

}  // namespace kestro
