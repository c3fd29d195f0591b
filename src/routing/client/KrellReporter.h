#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <string_view>
#include <type_traits>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/KestroTimerU.h"
#include "core/MessageUtilsU.h"
#include "platform/BootClock.h"
#include "routing/client/KrellReports.h"
#include "routing/manager/IRoteamentoManager.h"

namespace kestro {

class IKrellSession;
class TKrellFields;

// How the decoders of the routing connection tell the routing manager of something, when there is one.
class TKrellReporter {
 public:
  // The least time between two new connections for the same service. It doubles while that lacks its version
  // again and again, since each takes the orders of all brokers down. Changed by tests alone.
  static inline constinit std::atomic<std::chrono::milliseconds> ReconnectionPause{std::chrono::minutes(1)};

 protected:
  template <class Record>
  static void HandOver(void (IRoteamentoManager::*take)(Record), std::type_identity_t<Record> record) {
    if (IRoteamentoManager* const routing = g_Roteamento) (routing->*take)(std::move(record));
  }
  template <class Record>
  static void HandOver(TBrokerID nBrokerID, void (IRoteamentoManager::*take)(TBrokerID, Record),
                       std::type_identity_t<Record> record) {
    if (IRoteamentoManager* const routing = g_Roteamento) (routing->*take)(nBrokerID, std::move(record));
  }
  template <uint32_t nMessage>
  static void Report(TBrokerID nBrokerID, TKrellReport<nMessage> record) {
    IRoteamentoManager* const routing = g_Roteamento;
    if (!routing) return;
    SafePostMessage(routing->GetHandle(), nMessage,
                    std::make_unique<TKrellReport<nMessage>>(std::move(record)), IdValue(nBrokerID));
  }

  // Ways of keeping positions, which simulators and the back office answer about in the same form. The log
  // names the decoder.
  static void ReportPositionMode(std::string_view strDecoder, TBrokerID nBrokerID, TKrellFields& fields);
  static void ReportAccountConfig(std::string_view strDecoder, TBrokerID nBrokerID, TKrellFields& fields);

  // Whether a service is connected but has not said its version, without which some cannot be talked to.
  static bool LacksVersion(const KrellServiceStateRec& State);
  // Asks for a new connection when it lacks one; true when that comes, and this state is not to be told. Soon
  // after another one the service for orders has to wait, and all others go without.
  bool ReconnectForVersion(TSender decoder, IKrellSession& session, uint8_t nService,
                           const KrellServiceStateRec& State);

 private:
  // The last new connection that was asked for.
  struct TReconnection {
    platform::BootTime Clock;
    std::chrono::milliseconds Pause{0};     // until the next one
    std::unique_ptr<TKestroTimer> tmrNext;  // while the service waits for it
  };
  static void Reconnect(IKrellSession& session, TReconnection& last);

  std::map<std::pair<uint8_t, TBrokerID>, TReconnection> m_dctReconnected;
};

}  // namespace kestro
