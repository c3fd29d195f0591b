#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "records/RoutingIds.h"

// Which routing agent stands behind a broker. Begins with the agents known to the library and learns from the
// brokers' definitions as they arrive. May be used from any thread.
namespace kestro {

// True when the agent did not have that broker yet. In any case it is now the broker's agent.
bool RegisterBrokerAgent(int32_t agentID, TBrokerID brokerID);

std::optional<int32_t> GetBrokerAgent(TBrokerID brokerID);
// In the order in which they became known; none for an unknown agent.
std::vector<TBrokerID> GetAgentBrokers(int32_t agentID);

}  // namespace kestro
