#pragma once

#include <memory>

#include "core/ListMapU.h"
#include "records/RoutingIds.h"
#include "routing/rules/RotSettings.h"

namespace kestro {

class TCorretora;

// What follows for brokers and accounts when the user has changed a setting. Under the routing lock.
void ApplySettingChange(TRotSetting Setting,
                        const TListMap<TBrokerID, std::unique_ptr<TCorretora>>& Corretoras);

}  // namespace kestro
