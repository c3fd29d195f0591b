/*
 * Loads and saves the risk limits of a position as values of a settings key. Tables pair value
 * names with members of TControlRisk and serve reading and writing alike, so that a new row is
 * handled by both. Reading starts from the defaults of TControlRisk, lays the routing key over
 * them, then the position's own key, and lastly resets amounts and counts that are off or not
 * positive. Writing puts the settings into the given key as they are.
 */
#include "routing/positions/ControlRiskStoreU.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string_view>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"

namespace kestro {
namespace {

using platform::RegistryKey;
using platform::RegistryValue;

// A limit with its switch. Without a value of its own it is switched off and has the default.
template <class T>
struct TLimitNames {
  const char* strSwitch;
  const char* strLimit;
  bool TControlRisk::*bSwitch;
  // The pointers to members let one loop serve a whole table; T picks the overloads of Read and
  // LimitText.
  T TControlRisk::*Limit;
};
constexpr TLimitNames<double> kAmounts[] = {
    {"BlockLossPosition", "LossPosition", &TControlRisk::bBlockLossPosition, &TControlRisk::dLossPosition},
    {"BlockGainPosition", "GainPosition", &TControlRisk::bBlockGainPosition, &TControlRisk::dGainPosition},
    {"BlockDrawDown", "DrawDown", &TControlRisk::bBlockDrawDown, &TControlRisk::dDrawDown},
};
constexpr TLimitNames<int32_t> kCounts[] = {
    {"BlockConsecutiveLosses", "ConsecutiveLosses", &TControlRisk::bBlockConsecutiveLosses,
     &TControlRisk::nConsecutiveLosses},
    {"BlockOperationLimit", "OperationLimit", &TControlRisk::bBlockOperationLimit,
     &TControlRisk::nOperationLimit},
};
// What has no default in the routing key
constexpr TLimitNames<double> kOrderAmounts[] = {
    {"EnableBatchQty", "BatchQty", &TControlRisk::bEnableBatchQty, &TControlRisk::dBatchQty},
    {"EnableBatchPos", "BatchPos", &TControlRisk::bEnableBatchPos, &TControlRisk::dBatchPos},
};
struct TTimeName {
  const char* strName;
  TDateTime TControlRisk::*dtTime;
};
constexpr TTimeName kTimes[] = {{"TimeLimitV2", &TControlRisk::dtTimeLimit},
                                {"TimeDelayed", &TControlRisk::dtTimeDelayed},
                                {"ControlTime", &TControlRisk::dtControlTime},
                                {"LastUpdate", &TControlRisk::dtLastUpdate}};

std::optional<std::string> ReadText(const RegistryKey& key, const char* name) {
  const std::optional<RegistryValue> value = key.Read(name);
  // A value of another kind than text counts as missing, so callers keep what they have.
  return value && value->kind == RegistryValue::Kind::Text ? std::optional(value->data) : std::nullopt;
}

// These keep what is there when the value is missing.
void Read(const RegistryKey& key, const char* name, int32_t& number) {
  if (const auto text = ReadText(key, name)) number = TextToInt32(*text).value_or(number);
}
void Read(const RegistryKey& key, const char* name, bool& flag) {
  // Starts from the flag itself, so that a missing or unreadable number gives the same flag back.
  // Any number but 0 switches it on.
  int32_t number = flag;
  Read(key, name, number);
  flag = number != 0;
}
void Read(const RegistryKey& key, const char* name, double& amount) {
  const auto text = ReadText(key, name);
  if (text) amount = SettingToNumber(*text);
}

template <class T, size_t Count>
void ReadLimits(const RegistryKey& key, const TLimitNames<T> (&limits)[Count], TControlRisk& settings) {
  // Switch and limit are read independently: with 1 and 500 from the routing key and only a limit
  // of 300 in the position's key, the switch stays on and the limit becomes 300.
  for (const auto& names : limits) {
    Read(key, names.strSwitch, settings.*names.bSwitch);
    Read(key, names.strLimit, settings.*names.Limit);
  }
}

std::string LimitText(double limit) { return FloatToStr(limit, RegistryFormatSettings()); }
std::string LimitText(int32_t limit) { return std::to_string(limit); }

template <class T, size_t Count>
void WriteLimits(const RegistryKey& key, const TLimitNames<T> (&limits)[Count],
                 const TControlRisk& settings) {
  for (const auto& names : limits) {
    RegWriteBool(key, names.strSwitch, settings.*names.bSwitch);
    RegWriteString(key, names.strLimit, LimitText(settings.*names.Limit));
  }
}

// A limit that is off, or says nothing, has its default.
template <class T, size_t Count>
void Normalize(const TLimitNames<T> (&limits)[Count], TControlRisk& settings) {
  for (const auto& names : limits) {
    // On with a limit of 0 ends as off with the default. A NaN fails this comparison too and is
    // reset the same way.
    if (settings.*names.bSwitch && settings.*names.Limit > 0) continue;
    settings.*names.bSwitch = false;
    settings.*names.Limit = TControlRisk{}.*names.Limit;
  }
}

}  // namespace

TControlRisk ReadControlRisk(const RegistryKey& key) {
  TControlRisk settings;
  CallReported(nullptr, "TRoteamentoBasicPosition.LoadControlRisk : Error=", [&] {
    const auto readFrom = [&](const RegistryKey& source) {
      Read(source, "BlockMarketBelow", settings.bBlockMarketBelow);
      Read(source, "BlockTimeLimit", settings.bBlockTimeLimit);
      ReadLimits(source, kAmounts, settings);
      ReadLimits(source, kCounts, settings);
    };
    // Has to come before the position's key, whose values replace these one by one.
    readFrom(RegistryPaths().strRoteamentoKey);
    // Leaves the lambda alone: what the routing key gave still goes through the steps behind it.
    if (!key.Exists()) return;
    readFrom(key);
    ReadLimits(key, kOrderAmounts, settings);
    for (const TTimeName& time : kTimes) {
      const std::string bytes = RegReadBytes(key, time.strName);
      // Only eight bytes make a time. With another size the default stays, since the routing key
      // is not asked for times.
      if (bytes.size() == sizeof(double)) std::memcpy(&(settings.*time.dtTime), bytes.data(), bytes.size());
      // The second look tells a value of a wrong size from a missing one, for which nothing is
      // written. The time limit still has its default here, and that is what replaces the damaged
      // value.
      const bool isDamaged = bytes.size() != sizeof(double) && key.Read(time.strName);
      if (isDamaged && time.dtTime == &TControlRisk::dtTimeLimit)
        RegWriteDouble(key, time.strName, settings.dtTimeLimit);
    }
    int32_t type = 0;
    Read(key, "TypeEdit", type);
    settings.TypeEdit = TTypeEditRisk{static_cast<uint8_t>(type)};
    Read(key, "ShowPosition", settings.bShowPositions);
    Read(key, "NotifyProximity", settings.bNotifyProximity);
    settings.strRiskCurrency = ReadText(key, "RiskCurrency").value_or(settings.strRiskCurrency);
  });
  Normalize(kAmounts, settings);
  Normalize(kCounts, settings);
  // Needs TypeEdit from above: with terCanEdit a stored delay does not count.
  if (settings.TypeEdit == TTypeEditRisk::terCanEdit) settings.dtTimeDelayed = TControlRisk{}.dtTimeDelayed;
  settings.Validate();
  return settings;
}

// The number of a limit that is off is written too, but ReadControlRisk does not bring it back: a
// DrawDown of 250 that is off is read as the default.
void WriteControlRisk(const RegistryKey& key, const TControlRisk& Settings) {
  RegWriteBool(key, "BlockMarketBelow", Settings.bBlockMarketBelow);
  RegWriteBool(key, "BlockTimeLimit", Settings.bBlockTimeLimit);
  WriteLimits(key, kAmounts, Settings);
  WriteLimits(key, kCounts, Settings);
  WriteLimits(key, kOrderAmounts, Settings);
  for (const TTimeName& time : kTimes) RegWriteDouble(key, time.strName, Settings.*time.dtTime);
  RegWriteInteger(key, "TypeEdit", static_cast<int32_t>(Settings.TypeEdit));
  RegWriteBool(key, "ShowPosition", Settings.bShowPositions);
  RegWriteBool(key, "NotifyProximity", Settings.bNotifyProximity);
  RegWriteString(key, "RiskCurrency", Settings.strRiskCurrency);
}

}  // namespace kestro
