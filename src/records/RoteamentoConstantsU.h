#pragma once

#include <cstdint>
#include <optional>
#include <vector>

// Which routing agent stands behind a broker. Begins with the agents known to the library and learns from the
// brokers' definitions as they arrive. May be used from any thread.
namespace kestro {

// True when the agent did not have that broker yet. In any case it is now the broker's agent.
bool RegisterBrokerAgent(int32_t agentID, int32_t brokerID);

std::optional<int32_t> GetBrokerAgent(int32_t brokerID);
// In the order in which they became known; none for an unknown agent.
std::vector<int32_t> GetAgentBrokers(int32_t agentID);

}  // namespace kestro
