#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/GlobalTimeUtilsU.h"
#include "core/Snapshot.h"
#include "records/MarketDataRecords.h"

namespace kestro {

// The names of the brokerage firms behind trades and offers. All questions may be asked from any thread.
class TAgentManager final {
 public:
  TAgentManager();  // with the file that is there

  // The code itself for an agent that is not known.
  std::string GetCorretoraName(int32_t nAgentID) const;
  std::string GetCorretoraShortname(int32_t nAgentID) const;
  size_t Count() const { return m_Agents.Get()->size(); }

  // Takes a file from the Info server, when it is what the server announced.
  void ReloadAgentsFile(std::string_view strAgentData);

 private:
  using TAgents = std::unordered_map<int32_t, AgentRec>;

  void LoadAgentsFile();

  TSnapshot<TAgents> m_Agents;
};

inline constinit std::atomic<TAgentManager*> g_AgentManager{nullptr};

void CreateAgentManager();
void DestroyAgentManager();

}  // namespace kestro
