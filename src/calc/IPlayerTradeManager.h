#pragma once

#include "records/AgentTradeRecords.h"

namespace kestro {

// Takes the trades of market agents, from any thread.
class IPlayerTradeManager {
 public:
  virtual ~IPlayerTradeManager() = default;
  virtual void AddNewPlayerTrade(TPlayerTrade Trade) = 0;
  virtual void AddPlayerTradeCancel(TPlayerTradeCancel Cancel) = 0;
};

}  // namespace kestro
