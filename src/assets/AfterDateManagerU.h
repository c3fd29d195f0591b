#pragma once

#include "reference/CustomAfterDateManagerU.h"

namespace kestro {

// The sessions for the assets of the connector thread.
class TAfterDateManager final : public TCustomAfterDateManager {
 public:
  using TCustomAfterDateManager::TCustomAfterDateManager;

  // Fewer days for assets that trade more.
  TDateTime GetStartDateForTrades(const TAssetIdentifier& AssetID, TDateTime dtDate) override;
};

}  // namespace kestro
