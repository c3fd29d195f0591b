#pragma once

#include "platform/Registry.h"
#include "records/RiskRecords.h"

// Where the limits of a position are kept: a settings key of its own, with defaults for new accounts in the
// routing key.
namespace kestro {

// A time limit that cannot be read is replaced there by the default.
TControlRisk ReadControlRisk(const platform::RegistryKey& key);
void WriteControlRisk(const platform::RegistryKey& key, const TControlRisk& Settings);

}  // namespace kestro
