#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "reference/CustomAfterDateManagerU.h"

namespace kestro {

// The sessions for the assets of the connector thread.
class TAfterDateManager : public TCustomAfterDateManager {
 public:
  using TCustomAfterDateManager::TCustomAfterDateManager;

  // Fewer days for assets that trade more.
  TDateTime GetStartDateForTrades(const TAssetIdentifier& AssetID, TDateTime dtDate) final;

 protected:
  // How many sessions that is; nothing: those of a year.
  virtual std::optional<int32_t> SessionsForTrades(const TAssetIdentifier& AssetID) const;
  static std::optional<int32_t> SessionsOfFamily(std::string_view strTicker);
};

}  // namespace kestro
