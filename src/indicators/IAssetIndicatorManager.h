#pragma once

#include <memory>
#include <string>

#include "records/StudyRecords.h"

namespace kestro {

class TAsset;

// The indicators of an asset on the connector thread, for the data loader and the asset itself.
class IAssetIndicatorManager {
 public:
  virtual ~IAssetIndicatorManager() = default;
  virtual void AddResults(TIndicatorResults Results) = 0;    // dropped when nobody shows that indicator
  virtual std::string IndicatorName(int32_t nID) const = 0;  // for the log; empty when nobody shows it
  virtual void AddIndicatorProgress(int32_t nID, int32_t nProgress) = 0;  // percent
  virtual void AddAdjustmentData(double dAdjust, bool bPreview) = 0;      // the settlement price
  virtual double AdjustmentPrice() const = 0;                             // the same; 0: none is known
  // Everything is loaded again, or only what the after-market is part of.
  virtual void ResetIndicatorsProgress(bool a_bAfterMarket) = 0;
  virtual void ReleasePending() = 0;  // frees at once what nobody shows any more
};

std::unique_ptr<IAssetIndicatorManager> CreateAssetIndicatorManager(TAsset& Asset);

}  // namespace kestro
