#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "assets/AfterDateManagerU.h"

namespace kestro {

// The sessions for the assets of the calculation thread.
class TCalcAfterDateManager final : public TAfterDateManager {
 public:
  using TDaysForTrades = std::function<std::optional<int32_t>(const TAssetIdentifier&)>;

  // `daysForTrades` answers for assets that the calculation thread knows.
  TCalcAfterDateManager(const TExchangeManager& a_ExchangeManager,
                        std::shared_ptr<const THolidayManager> a_HolidayManager, TDaysForTrades daysForTrades)
      : TAfterDateManager(a_ExchangeManager, std::move(a_HolidayManager)),
        m_DaysForTrades(std::move(daysForTrades)) {}

 private:
  std::optional<int32_t> SessionsForTrades(const TAssetIdentifier& AssetID) const override {
    if (AssetID.strTicker.starts_with("DOLPRO")) return 30;
    const std::optional<int32_t> ofFamily = SessionsOfFamily(AssetID.strTicker);
    return ofFamily ? ofFamily : m_DaysForTrades(AssetID);
  }

  const TDaysForTrades m_DaysForTrades;
};

}  // namespace kestro
