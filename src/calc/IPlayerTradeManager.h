#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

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

// Whoever follows agents. Called on the calculation thread.
class IPlayerTradeNotifiable {
 public:
  virtual void PlayerFollowed(const TPlayerSerieIdentifier& id) = 0;  // from now on
  // What he did since the last call, after what was told before; with `bAll` it is all, in place of that.
  virtual void PlayerTraded(const TPlayerSerieIdentifier& id, std::vector<TPlayerTrade> lstTrades,
                            bool bAll) = 0;
  virtual void PlayerTradeCancelled(const TPlayerSerieIdentifier& id, int32_t nPosition) = 0;

 protected:
  ~IPlayerTradeNotifiable() = default;
};
inline constinit std::atomic<IPlayerTradeNotifiable*> g_PlayerTradeNotifier{nullptr};

// Its window, while it exists. WM_PLAYER_SERVER_HISTORY brings it a PlayerHistory that is complete.
inline constinit std::atomic<platform::WindowId> g_PlayerTradeHandle{0};

}  // namespace kestro
