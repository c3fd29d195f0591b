#include "api/ConnectorMonitorU.h"

#include <string>

#include "core/GlobalTimeUtilsU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "logging/StackTextU.h"

namespace kestro {

TConnectorMonitor::TConnectorMonitor(std::chrono::milliseconds interval)
    : m_Interval(interval), m_Thread("Monitor", [this] { Watch(); }) {}

void TConnectorMonitor::Start(platform::ThreadId watched) {
  m_nWatched = watched;
  m_Thread.Start();
}

void TConnectorMonitor::MessageBegins(uint32_t message) {
  m_msgLastMessage = message;
  m_nLastMessageTime = HighResNowNs();
}

void TConnectorMonitor::MessageEnds() { m_nLastMessageTime = 0; }

void TConnectorMonitor::Watch() {
  constexpr int kMostReports = 3;
  const int64_t interval = std::chrono::nanoseconds(m_Interval).count();
  int64_t reported = 0;  // the message, by its time
  int reports = 0;
  platform::Message none;
  for (; !platform::QuitRequested(); platform::ReadMessage(none, m_Interval)) {
    const int64_t start = m_nLastMessageTime;
    if (start == 0) continue;
    if (start != reported) reports = 0;
    reported = start;
    if (reports == kMostReports || HighResNowNs() - start <= (reports + 1) * interval) continue;
    ++reports;
    LogKestro("ConnectorMonitoring: No new messages after 1s, LastMessage=" +
              GetWindowMessageName(static_cast<int32_t>(m_msgLastMessage.load())) + "\r\n");
    LogStackFrame(m_nWatched);
  }
}

}  // namespace kestro
