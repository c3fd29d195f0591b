#include "routing/client/KrellServiceDecoderU.h"

#include <string>

#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "routing/client/KrellFrameU.h"

namespace kestro {

void TKrellServiceDecoder::ProcessServiceState(std::string_view frame) {
  TKrellFields fields(frame.substr(4, frame.size() - 5));
  const auto service = fields.Take<uint8_t>();
  KrellServiceStateRec state{.nBrokerID = TBrokerID{static_cast<int32_t>(fields.Take<int64_t>())}};
  if (!fields.Read(state.State, state.nProtocolVersion)) return ReportBadFrame(frame, fields);
  if (state.State == TBrokerConnectionState::hcsBrokerConnected && state.nProtocolVersion == 0 &&
      m_lstReconnected.emplace(service, state.nBrokerID).second) {
    TExceptionObject::SilentException(
        this, "Serviço conectado com protocolo versão 0, BrokerID=" + IdToStr(state.nBrokerID));
    return m_Session.Reconnect();
  }
  ServiceStateChange(service, state);
}

void TKrellServiceDecoder::ReportBadFrame(std::string_view frame, const TKrellFields& fields) const {
  if (!fields.Failed()) return;
  LogError("TKrellServiceDecoder.ReportBadFrame : Type=" + std::to_string(static_cast<uint8_t>(frame[1])) +
           " SubType=" + std::to_string(frame.size() > 6 ? static_cast<uint8_t>(frame[6]) : 0) +
           " Size=" + std::to_string(frame.size()));
}

}  // namespace kestro
