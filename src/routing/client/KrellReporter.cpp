/*
 * Turns two kinds of server answers into records for the routing manager, and limits how often a
 * service that connects without its version may ask for a new connection. An answer is read,
 * logged and handed over; one that cannot be read ends there. The pauses between connections are
 * kept by service and broker in m_dctReconnected: ReconnectForVersion decides from them whether to
 * connect now, later by a timer or not at all, and Reconnect renews them.
 */
#include "routing/client/KrellReporter.h"

#include <algorithm>

#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/AccountRecords.h"
#include "records/RecordText.h"
#include "routing/client/IKrellSession.h"
#include "routing/client/KrellFrameU.h"

namespace kestro {

using krell::Ansi;
using krell::Unused;

void TKrellReporter::ReportPositionMode(std::string_view strDecoder, TBrokerID nBrokerID,
                                        TKrellFields& fields) {
  TPositionModeRequest result{.nBrokerID = nBrokerID};
  if (!fields.Read(Unused{4}, Ansi{result.strAccountID}, result.nMessageID, result.ResultCode,
                   Ansi{result.strMessage}, result.nBolsa, Ansi{result.strTicker}, result.pmPositionMode)) {
    return;
  }
  // Logged first, since HandOver takes the record by move and its texts cannot be relied on
  // afterwards.
  LogRoteamento(RecordText(strDecoder, ".ProcessPositionModeChange : BrokerID=", result.nBrokerID,
                           " MessageID=", result.nMessageID, " Account=", result.strAccountID,
                           " Ticker=", result.strTicker, "_", result.nBolsa,
                           " Position=", PositionModeToString(result.pmPositionMode),
                           " Result=", OrderEventStatusToString(result.ResultCode)));
  HandOver(nBrokerID, &IRoteamentoManager::SafeAddPositionMode, std::move(result));
}

void TKrellReporter::ReportAccountConfig(std::string_view strDecoder, TBrokerID nBrokerID,
                                         TKrellFields& fields) {
  TPositionAccoutConfig config{.nBrokerID = nBrokerID};
  if (!fields.Read(Unused{4}, Ansi{config.strAccountID}, config.nRequestID, config.ResultCode,
                   Ansi{config.strMessage}, config.nBolsa, Ansi{config.strTicker}, config.mtMarginAllowed,
                   config.pmPositionAllowed, config.pmPositionMode, config.mtMargin, config.dLeverBuy,
                   config.dLeverSell)) {
    return;
  }
  LogRoteamento(RecordText(
      strDecoder, ".ProcessAccountConfig : BrokerID=", config.nBrokerID, " Account=", config.strAccountID,
      " MessageID=", config.nRequestID, " Ticker=", config.strTicker, "_", config.nBolsa,
      " Position=", PositionModeToString(config.pmPositionMode),
      " Margem=", MarginTypeToString(config.mtMargin), " LeverBuy=", config.dLeverBuy,
      " LeverSell=", config.dLeverSell, " MarginAllow=", MarginTypeToString(config.mtMarginAllowed),
      " PosAllow=", PositionModeToString(config.pmPositionAllowed),
      " Result=", OrderEventStatusToString(config.ResultCode)));
  HandOver(nBrokerID, &IRoteamentoManager::SafeAddAccountConfig, std::move(config));
}

bool TKrellReporter::LacksVersion(const KrellServiceStateRec& State) {
  return State.State == TBrokerConnectionState::hcsBrokerConnected && State.nProtocolVersion == 0;
}

bool TKrellReporter::ReconnectForVersion(TSender decoder, IKrellSession& session, uint8_t nService,
                                         const KrellServiceStateRec& State) {
  constexpr uint8_t kOrders = 0, kSpecialOrders = 7;
  // Made at the first state of a service, with pause 0. Map nodes do not move, so the timer below
  // may keep this reference.
  TReconnection& last = m_dctReconnected[{nService, State.nBrokerID}];
  // Whatever the new state is, it replaces the waiting attempt; a version that has arrived leaves
  // no timer behind.
  last.tmrNext.reset();
  if (!LacksVersion(State)) return false;
  TExceptionObject::SilentException(
      decoder, RecordText("Serviço", nService == kSpecialOrders ? " OCO" : "",
                          " conectado com protocolo versão 0, BrokerID=", State.nBrokerID));
  const std::chrono::nanoseconds left = last.Clock + last.Pause - platform::BootClock::now();
  if (left.count() <= 0) {
    Reconnect(session, last);
    return true;
  }
  if (nService != kOrders) return false;
  // The division drops the rest of a millisecond, so one is added lest the timer fire early: 40 s
  // left give 40001 ms.
  last.tmrNext = std::make_unique<TKestroTimer>(
      "TKrellReporter.tmrNext", static_cast<uint32_t>(left / std::chrono::milliseconds(1)) + 1,
      [&session, &last] {
        last.tmrNext.reset();
        // Else the next login tells how the service is.
        if (session.CanSend()) Reconnect(session, last);
      });
  return false;
}

void TKrellReporter::Reconnect(IKrellSession& session, TReconnection& last) {
  constexpr std::chrono::hours kLongAgo{12};
  const platform::BootTime now = platform::BootClock::now();
  const std::chrono::milliseconds least = ReconnectionPause.load();
  // With the least at one minute the pauses can run 1, 2, 4 and so on to 1024 minutes. That is
  // longer than 12 hours, so the attempt after it starts again at one. This needs the old Clock,
  // hence its renewal only afterwards.
  last.Pause = now - last.Clock < kLongAgo ? std::max(2 * last.Pause, least) : least;
  last.Clock = now;
  session.Reconnect();
}

}  // namespace kestro
