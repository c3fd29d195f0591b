#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "records/RiskRecords.h"

// What users read about the limits of their positions.
namespace kestro {

// By which settings and statistics know the limits
enum TBlockedBy : int32_t {
  kBlockedByDefault,
  kBlockedByLoss,
  kBlockedByGain,
  kBlockedByDrawDown,
  kBlockedByConsecutiveLosses,
  kBlockedByOperationLimit,
  kBlockedByTime,
  kBlockedByPrice,
  kBlockedByQty,
  kBlockedByPos,
};

bool NeedsResult(const TControlRisk& Settings);  // one of the limits that go by the day's result
inline constexpr std::string_view kRiskCurrencySymbol = "R$";

TDateTime RiskClock();  // of the routing server, by which limits go; 0 when it is unknown
std::string RiskText(std::string_view key);
std::string MoneyText(double amount);  // "R$ 1.000,00"
// With the limit and the value that met it
std::string RiskAmountText(std::string_view key, double limit, double value,
                           std::string_view currency = kRiskCurrencySymbol);
std::string RiskCountText(std::string_view key, int32_t limit, double count);

}  // namespace kestro
