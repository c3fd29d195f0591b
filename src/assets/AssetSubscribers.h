#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "logging/ListSubscriberU.h"

namespace kestro {

// Those who want to hear of one kind of change of an asset. There are thousands of assets, and most have
// nobody: that costs a pointer.
template <class Interface>
class TAssetSubscribers final {
 public:
  size_t Count() const { return m_lstSubscribers ? m_lstSubscribers->Count() : 0; }

  // False when it was there already. `make` gives the collection for the first one.
  template <class Make>
  bool Add(Interface* subscriber, std::string_view name, Make&& make) {
    if (!m_lstSubscribers) m_lstSubscribers = std::forward<Make>(make)();
    return m_lstSubscribers->Add(subscriber, name);
  }

  struct TLeft {
    bool bFound = false;
    bool bLast = false;
  };
  TLeft Remove(const Interface* subscriber) {
    const bool found = m_lstSubscribers && m_lstSubscribers->Remove(subscriber);
    return {found, FreeIfEmpty()};
  }

  // True when nobody was left in the end.
  template <class Call>
  bool Notify(const TNotification& notification, Call&& call) {
    if (!m_lstSubscribers) return false;
    m_lstSubscribers->Notify(notification, std::forward<Call>(call));
    return FreeIfEmpty();
  }

 private:
  // While subscribers are being told, those who leave still count: the end of the round frees the list.
  bool FreeIfEmpty() {
    if (!m_lstSubscribers || !m_lstSubscribers->Empty()) return false;
    m_lstSubscribers.reset();
    return true;
  }

  std::unique_ptr<TSubscriberCollection<Interface>> m_lstSubscribers;
};

}  // namespace kestro
