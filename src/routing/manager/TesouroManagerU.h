#pragma once

#include <atomic>
#include <utility>
#include <vector>

#include "logging/ListSubscriberU.h"
#include "records/BackOfficeRecords.h"
#include "records/RoutingCodes.h"

namespace kestro {

class IMarketTesouroNotifiable {
 public:
  virtual void OnTesouroStateChange(TBrokerConnectionState State) = 0;

 protected:
  ~IMarketTesouroNotifiable() = default;
};

// Government bonds: the markets, the titles on offer, and whoever follows the state of the service. On the
// connector thread, under the routing lock.
class TTesouroManager final {
 public:
  // Programs that sell bonds fill and show these lists.
  void SetMarkets(std::vector<TesouroMarketRec> lst) { m_lstTesouroMarkets = std::move(lst); }
  void SetAvailableTitles(std::vector<TesouroTitleRec> lst) { m_lstTesouroAvaiableTitles = std::move(lst); }
  const std::vector<TesouroMarketRec>& Markets() const { return m_lstTesouroMarkets; }
  const std::vector<TesouroTitleRec>& AvailableTitles() const { return m_lstTesouroAvaiableTitles; }

  void UpdateTesouroState(TBrokerConnectionState State);

  TListSubscriber<IMarketTesouroNotifiable> m_lstSubscribers;

 private:
  std::vector<TesouroMarketRec> m_lstTesouroMarkets;
  std::vector<TesouroTitleRec> m_lstTesouroAvaiableTitles;
};

inline constinit std::atomic<TTesouroManager*> g_TesouroManager{nullptr};

void CreateTesouroManager();  // once; a second call keeps the first one
void DestroyTesouroManager();

}  // namespace kestro
