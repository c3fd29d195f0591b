#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "records/OrderValues.h"

namespace kestro {

struct KrellTextMessageRec;

// What the host is told of orders, positions and the routing server. The routing manager calls it on the
// connector thread, after it has released the routing lock, in the order of the events. The host may call any
// export from inside.
class IHostRouting {
 public:
  virtual void OnOrderChange(const TOrderValues& Order) = 0;
  // The same of a change that only the history tells of which DoOrderHistory hears next.
  virtual void OnMissedChange(const TOrderValues& Order) = 0;
  virtual void PositionChange(TBrokerID nBrokerID, const std::string& strCorretoraNomeCompleto,
                              const std::string& strAccountID, const std::string& strTitular) = 0;
  // The orders of a history that has arrived: of today, of the days before, of replays.
  virtual void DoOrderHistory(TBrokerID nBrokerID, const std::string& strAccountID,
                              const std::string& strSubAccountID,
                              const std::vector<TOrderValues>& lstOrders) = 0;
  // Whether DoOrderHistory looks at the orders: otherwise they need not be copied.
  virtual bool WantsHistoryOrders() const = 0;
  virtual void InvokeKrellResultCallback(const KrellTextMessageRec& Text) = 0;
  // The state of a broker's service, which a host knows as that of order routing.
  virtual void RoutingStateChange(int32_t nState) = 0;

 protected:
  ~IHostRouting() = default;
};

inline constinit std::atomic<IHostRouting*> g_HostRouting{nullptr};

}  // namespace kestro
