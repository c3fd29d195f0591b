#pragma once

#include <functional>
#include <string>

#include "platform/Registry.h"
#include "records/RiskRecords.h"

// Where the limits of a position are kept: a settings key of its own, with defaults for new accounts in the
// routing key.
namespace kestro {

TControlRisk ReadControlRisk(const platform::RegistryKey& key);
void WriteControlRisk(const platform::RegistryKey& key, const TControlRisk& Settings);

// Runs the change on the service thread, in order with earlier ones: nothing is written under the routing
// lock. Does nothing for an empty path.
void ChangeSettingsLater(std::string path, std::function<void(const platform::RegistryKey&)> change);

}  // namespace kestro
