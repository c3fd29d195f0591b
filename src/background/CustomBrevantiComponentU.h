#pragma once

#include <string>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "logging/ListSubscriberU.h"

namespace kestro {

class ICustomBrevantiComponentNotifiable {
 public:
  virtual void OnHighContrastChange(bool a_Value) = 0;

 protected:
  ~ICustomBrevantiComponentNotifiable() = default;
};

// Tells the components of a program built around the library when the user wants high contrast, and when no
// longer. Belongs to the thread that makes it.
class TCustomBrevantiComponentManager final {
 public:
  void AddSubscriber(ICustomBrevantiComponentNotifiable* a_Subscriber) { m_lstSubscribers.Add(a_Subscriber); }
  void RemoveSubscriber(ICustomBrevantiComponentNotifiable* a_Subscriber) {
    m_lstSubscribers.Remove(a_Subscriber);
  }

  bool HighContrast() const { return m_bHighContrast; }
  void SetHighContrast(bool a_Value) {
    if (std::exchange(m_bHighContrast, a_Value) == a_Value) return;
    const auto report = [this](const TFailedSubscriber& failed) {
      ReportComponentException(this,
                               "TCustomBrevantiComponentManager.NotifyOnHighContrastChange: Exception=\"" +
                                   std::string(failed.strError) + "\"");
    };
    m_lstSubscribers.Notify({.Order = TNotifyOrder::FirstToLast, .evFailed = report},
                            [a_Value](ICustomBrevantiComponentNotifiable& subscriber) {
                              subscriber.OnHighContrastChange(a_Value);
                            });
  }

 private:
  TListSubscriber<ICustomBrevantiComponentNotifiable> m_lstSubscribers;
  bool m_bHighContrast = false;
};

}  // namespace kestro
