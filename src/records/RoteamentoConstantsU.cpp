/*
 * Maps brokers to routing agents and back, from two fixed tables and two lists that grow at run
 * time. A registration goes into g_Registered, which decides a broker's agent, and into g_Added
 * only when the agent did not list the broker yet. Lookups by broker ask g_Registered before the
 * tables, so a registration overrides them; lookups by agent join the tables with g_Added. One
 * mutex guards both lists.
 */
#include "records/RoteamentoConstantsU.h"

#include <algorithm>
#include <mutex>

#include "core/NoDestroy.h"

namespace kestro {
namespace {

struct TAgentBrokers {
  int32_t nAgentID;
  int32_t arBrokers[10];  // filled up with 0
};

constexpr TAgentBrokers kAgents[] = {
    {1, {1001, 1, 1002, 1003}},
    {3, {3002, 3, 3003, 3001, 3004}},
    {15, {15004, 15, 15002, 15005, 15003, 15006, 15001, 15007, 15008}},
    {24, {24, 24001, 24003, 24002, 24004}},
    {28, {28, 2801, 2802}},
    {31, {31, 31001}},
    {32, {32, 32001, 32002, 32003, 32004, 32005, 32006, 32007, 32008, 32009}},
    {33, {33, 33005, 33001, 33007, 33008, 33004, 33002, 33003, 33006}},
    {39, {3901, 39}},
    {42, {42001}},
    {43, {4301, 43, 4302, 4303}},
    {47, {4701, 47}},
    {52, {52001, 52}},
    {53, {5301, 5305, 5303, 5304, 5302, 53, 5306}},
    {54, {5403, 5404, 5405, 54, 5402, 5401}},
    {59, {59, 59002, 59001}},
    {66, {6601, 66}},
    {67, {67, 6701, 6702, 6703}},
    {93, {93, 9301}},
    {117, {117, 1171, 555, 556}},
    {500, {500, 50001, 50002, 50003, 50004, 50005, 50006, 50007, 50008, 50009}},
};

// These have one broker, of the same id.
constexpr int32_t kAgentsWithOneBroker[] = {
    2,  4,  5,  7,  8,  9,  10, 11, 12, 13, 14, 16, 17, 18, 19, 20, 21, 22, 25, 26, 27, 29,  30,  35,  36,
    37, 38, 40, 41, 44, 45, 46, 48, 49, 50, 51, 55, 56, 57, 58, 61, 62, 63, 64, 65, 68, 69,  70,  71,  72,
    73, 74, 75, 76, 77, 78, 79, 80, 81, 82, 83, 84, 85, 86, 87, 88, 89, 90, 91, 92, 98, 503, 504, 505, 506};

struct TAgentBroker {
  int32_t nAgentID, nBrokerID;
  bool operator==(const TAgentBroker&) const = default;
};

constinit std::mutex g_Mutex;
constinit NoDestroy<std::vector<TAgentBroker>> g_Added;       // what the tables above lack
constinit NoDestroy<std::vector<TAgentBroker>> g_Registered;  // the last agent of every registered broker

// The caller must hold g_Mutex, since g_Added is read here. Locking here as well would take a
// non-recursive mutex twice in one thread.
std::vector<int32_t> FindBrokers(int32_t agentID) {
  std::vector<int32_t> brokers;
  if (std::ranges::count(kAgentsWithOneBroker, agentID) > 0) brokers.push_back(agentID);
  for (const TAgentBrokers& agent : kAgents) {
    // std::identity keeps the non-zero ids, which drops the filling of short rows: agent 47 yields
    // 4701 and 47, not ten entries.
    if (agent.nAgentID == agentID)
      std::ranges::copy_if(agent.arBrokers, std::back_inserter(brokers), std::identity{});
  }
  for (const TAgentBroker& added : *g_Added) {
    if (added.nAgentID == agentID) brokers.push_back(added.nBrokerID);
  }
  return brokers;
}

}  // namespace

bool RegisterBrokerAgent(int32_t agentID, TBrokerID broker) {
  const int32_t brokerID = IdValue(broker);
  std::lock_guard lock(g_Mutex);
  // Leaves at most one entry per broker, so that GetBrokerAgent finds the latest agent. After
  // RegisterBrokerAgent(3, 1001), broker 1001 belongs to agent 3, although the table has it under
  // 1.
  std::erase_if(*g_Registered, [&](const TAgentBroker& entry) { return entry.nBrokerID == brokerID; });
  g_Registered->push_back({agentID, brokerID});
  // Keeps g_Added free of duplicates: repeating the same registration returns false here.
  if (std::ranges::count(FindBrokers(agentID), brokerID) > 0) return false;
  g_Added->push_back({agentID, brokerID});
  return true;
}

std::optional<int32_t> GetBrokerAgent(TBrokerID broker) {
  const int32_t brokerID = IdValue(broker);
  std::lock_guard lock(g_Mutex);
  const auto registered = std::ranges::find(*g_Registered, brokerID, &TAgentBroker::nBrokerID);
  if (registered != g_Registered->end()) return registered->nAgentID;
  if (std::ranges::count(kAgentsWithOneBroker, brokerID) > 0) return brokerID;
  for (const TAgentBrokers& agent : kAgents) {
    // Without the test for 0, broker 0 would match the filling in the first row and be given to
    // agent 1.
    if (brokerID != 0 && std::ranges::count(agent.arBrokers, brokerID) > 0) return agent.nAgentID;
  }
  return std::nullopt;
}

std::vector<TBrokerID> GetAgentBrokers(int32_t agentID) {
  std::lock_guard lock(g_Mutex);
  std::vector<TBrokerID> brokers;
  for (const int32_t id : FindBrokers(agentID)) brokers.push_back(TBrokerID{id});
  return brokers;
}

}  // namespace kestro
