#pragma once

#include <atomic>
#include <optional>

#include "records/RoutingIds.h"

namespace kestro {

class IRotAuthNotifiable;

// The routing manager, as other floors see it.
class IRoteamentoManager {
 public:
  virtual void Disconnect() = 0;  // the routing server is lost
  // Who is told when a routing password was checked. One that is listed already is not added again.
  virtual void AddAuthSubscriber(IRotAuthNotifiable* subscriber) = 0;
  virtual void RemoveAuthSubscriber(IRotAuthNotifiable* subscriber) = 0;

  // For replays, whose prices fill the orders of the simulator
  virtual bool HasOpenOrders(bool bReplay) const = 0;
  struct TTestBrokerRequest {
    TBrokerID nBrokerID{};
    TMessageID nMessageID{};  // a new one
  };
  virtual std::optional<TTestBrokerRequest> NewTestBrokerRequest() = 0;  // nothing without a simulator

 protected:
  ~IRoteamentoManager() = default;
};

inline constinit std::atomic<IRoteamentoManager*> g_Roteamento{nullptr};

}  // namespace kestro
