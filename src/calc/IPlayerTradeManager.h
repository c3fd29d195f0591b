#pragma once

#include <atomic>

#include "platform/Thread.h"
#include "records/AgentTradeRecords.h"

namespace kestro {

// Takes the trades of market agents, from any thread.
class IPlayerTradeManager {
 public:
  virtual ~IPlayerTradeManager() = default;
  virtual bool FollowsAgents() const = 0;  // while it does not, trades need not be handed over
  virtual void AddNewPlayerTrade(TPlayerTrade Trade) = 0;
  virtual void AddPlayerTradeCancel(TPlayerTradeCancel Cancel) = 0;
};

// Its window, while it exists. WM_PLAYER_SERVER_HISTORY brings it a PlayerHistory that is complete.
inline constinit std::atomic<platform::WindowId> g_PlayerTradeHandle{0};

}  // namespace kestro
