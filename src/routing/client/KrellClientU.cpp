/*
 * Runs the routing connection on its own thread. The constructor equips the general client with a
 * server list and the processor of the routing protocol; from then on each thread message is
 * offered to the requests registered with that processor, and what none of them takes goes to the
 * base class.
 */
#include "routing/client/KrellClientU.h"

#include "core/Format.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "routing/client/IKrellSession.h"

namespace kestro {

TKrellClient::TKrellClient(platform::WindowId ParentHandle, IPingManager* Ping,
                           TConnectionMode a_cmPreferedMode)
    : TCustomClient(ParentHandle, Ping, BrevantiServiceType::Krell, a_cmPreferedMode) {
  Log("TKrellClient.Create");
  WriteMessagesLog(Format("TKrellClient           Thread:%d (#%.8x)", ThreadID(), ThreadID()));
  m_ServerManager = std::make_unique<TServerListManager>(m_nstService, GetConnectionMode());
  m_Processor = std::make_unique<TKrellClientProcessor>(*this);
  g_nRoutingThreadID = ThreadID();
  m_nRcvAliveInterval = 20'000;
  m_EndLimit = std::chrono::seconds(5);  // it carries orders
  ReportMissingServers("TKrellClient.Create");
  WriteMessagesLog("TKrellClient           Creation Completed");
}

TKrellClient::~TKrellClient() {
  Log("TKrellClient.Destroy");
  // The thread must have ended before this destructor does, since its messages still need this
  // class and its processor.
  Release();
  WaitFor();
}

// Whom it posts to is looked up with each message.
void TKrellClient::UpdateHandles() { Log("TKrellClient.UpdateHandles"); }

void TKrellClient::ProcessMessage(platform::Message& message) {
  if (message.window != 0) return;
  const int64_t start = HighResNowNs();
  // A function, so that the name is looked up only for a failure or a slow message.
  const auto name = [&] { return GetWindowMessageName(static_cast<int32_t>(message.id)); };
  try {
    if (!Processor().HandleRequest(message)) TCustomClient::ProcessMessage(message);
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(this, "TKrellClient.ProcessMessage : " + name() + " " + error.what());
  }
  const int64_t elapsed = HighResNowNs() - start;
  // Half a second in nanoseconds; messages that failed are timed too.
  if (elapsed <= 500'000'000) return;
  LogPerformance("TKrellClient.ProcessMessage : " + name(), elapsed, PerformanceLogType::pltKrell);
}

}  // namespace kestro
