#include "routing/client/KrellReporter.h"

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
  constexpr uint8_t kSpecialOrders = 7;
  const std::pair service(nService, State.nBrokerID);
  const auto last = m_dctReconnected.find(service);
  if (!LacksVersion(State)) {
    if (last != m_dctReconnected.end() && State.State == TBrokerConnectionState::hcsBrokerConnected)
      last->second.bHadVersion = true;
    return false;
  }
  TExceptionObject::SilentException(
      decoder, RecordText("Serviço", nService == kSpecialOrders ? " OCO" : "",
                          " conectado com protocolo versão 0, BrokerID=", State.nBrokerID));
  const platform::BootTime now = platform::BootClock::now();
  if (last != m_dctReconnected.end() &&
      (!last->second.bHadVersion || now - last->second.Clock < ReconnectionPause.load()))
    return false;
  m_dctReconnected[service] = {.Clock = now};
  session.Reconnect();
  return true;
}

}  // namespace kestro
