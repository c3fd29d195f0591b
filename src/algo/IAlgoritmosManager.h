#pragma once

#include <atomic>

#include "platform/Thread.h"
#include "records/RoutingIds.h"

namespace kestro {

class TRoteamentoAccount;

// The manager of algorithmic orders, as the routing manager and its brokers see it.
class IAlgoritmosManager {
 public:
  virtual platform::WindowId GetHandle() const = 0;
  virtual void DateChanged(
      bool bUTC) = 0;  // for brokers whose days are those of universal time, or the others
  virtual void ServiceLost(TBrokerID nBrokerID) = 0;  // what it was asked for is not sent any more

  // For an account that has algorithmic orders. Nothing happens for any other.
  virtual void RequestHistories(const TRoteamentoAccount& Account) = 0;
  virtual void ClearRequests(const TRoteamentoAccount& Account) = 0;  // their answers won't come
  virtual bool HasMessage(const TRoteamentoAccount& Account, TMessageID nMessageID) const = 0;

 protected:
  ~IAlgoritmosManager() = default;
};

inline constinit std::atomic<IAlgoritmosManager*> g_AlgoritmosManager{nullptr};

}  // namespace kestro
