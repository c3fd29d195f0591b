/*
 * Creates and destroys the one manager of government bonds and passes changes in the state of
 * their service on to its subscribers.
 */
#include "routing/manager/TesouroManagerU.h"

#include <string>

#include "logging/ExceptionObjectU.h"

namespace kestro {

void CreateTesouroManager() {
  if (!g_TesouroManager) g_TesouroManager = new TTesouroManager;
}
// The global pointer becomes null before the object is deleted, and a second call deletes null,
// which does nothing.
void DestroyTesouroManager() { delete g_TesouroManager.exchange(nullptr); }

void TTesouroManager::UpdateTesouroState(TBrokerConnectionState State) {
  TNotification notification{.Order = TNotifyOrder::FirstToLast};
  // Names the failed subscriber by position and class in the report.
  notification.evFailed = [this](const TFailedSubscriber& failed) {
    TExceptionObject::SilentException(
        this, "TTesouroManager.NotifyTesouroStateChange: nIndex=" + std::to_string(failed.nIndex) +
                  " Class=" + std::string(failed.strName) + " Exception=\"" + std::string(failed.strError) +
                  "\"");
  };
  m_lstSubscribers.Notify(
      notification, [&](IMarketTesouroNotifiable& subscriber) { subscriber.OnTesouroStateChange(State); });
}

}  // namespace kestro
