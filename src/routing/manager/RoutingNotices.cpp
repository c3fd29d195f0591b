/*
 * Queues closures from any thread and runs them on the thread of its window, either when the
 * queue's message arrives there or when Deliver is called sooner.
 */
#include "routing/manager/RoutingNotices.h"

#include <utility>

#include "api/IHostRouting.h"
#include "core/WindowMessages.h"

namespace kestro {

TRoutingNotices::TRoutingNotices()
    : m_Window([this](platform::Message&) {
        Deliver();
        m_mhNotices.Resend();
      }),
      m_mhNotices(m_Window.Id(), WM_CONNECTOR_ORDER_CHANGE) {}

void TRoutingNotices::Tell(std::function<void()> notice) { m_mhNotices.Send(std::move(notice)); }

void TRoutingNotices::TellHost(std::function<void(IHostRouting&)> notice) {
  if (!g_HostRouting.load()) return;
  Tell([notice = std::move(notice)] {
    // Looked up again, in one read, since the host may have gone between the telling and the
    // delivery.
    if (IHostRouting* const host = g_HostRouting) notice(*host);
  });
}

void TRoutingNotices::Deliver() {
  if (m_mhNotices.GetCount() == 0) return;
  m_mhNotices.DrainEarly(m_mhNotices.GetCount(),
                         "TRoutingNotices.Deliver : ", [](const std::function<void()>& notice) { notice(); });
}

}  // namespace kestro
