#pragma once

#include <functional>

#include "core/MessageUtilsU.h"
#include "platform/Thread.h"

namespace kestro {

class IHostRouting;

// What others than the trading model are to hear of it. Told while the routing lock is held, on any thread,
// with copied values; they hear of it on the connector thread after the release, in the order in which it was
// told.
//
//   m_Notices.TellHost([values = ValuesOf(order)](IHostRouting& host) { host.OnOrderChange(values); });
class TRoutingNotices final {
 public:
  TRoutingNotices();  // on the connector thread

  void Tell(std::function<void()> notice);
  void TellHost(std::function<void(IHostRouting&)> notice);  // nobody, while there is no host
  void Deliver();                                            // on the connector thread, without the lock

 private:
  platform::Window m_Window;
  TMessageQueueHandler<std::function<void()>> m_mhNotices;
};

}  // namespace kestro
