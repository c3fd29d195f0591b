/*
 * Reads the state of a service from its frame, passes it to the derived decoder and posts states
 * to the routing manager's window. Every state that could be read goes to ServiceStateCame first,
 * and to ServiceStateChange only if ReconnectForVersion returns false.
 */
#include "routing/client/KrellServiceDecoderU.h"

#include <string>

#include "logging/LogU.h"
#include "routing/client/KrellFrameU.h"

namespace kestro {

void TKrellServiceDecoder::ProcessServiceState(std::string_view frame) {
  // Leaves out the first four bytes and the last one: of 15 bytes, those at 4 to 13 are read.
  TKrellFields fields(frame.substr(4, frame.size() - 5));
  const auto service = fields.Take<uint8_t>();
  KrellServiceStateRec state{.nBrokerID = TBrokerID{static_cast<int32_t>(fields.Take<int64_t>())}};
  if (!fields.Read(state.State, state.nProtocolVersion)) return ReportBadFrame(frame, fields);
  ServiceStateCame(state);
  if (!ReconnectForVersion(this, m_Session, service, state)) ServiceStateChange(service, state);
}

void TKrellServiceDecoder::ReportState(uint32_t nMessage, const KrellServiceStateRec& State) {
  IRoteamentoManager* const routing = g_Roteamento;
  if (!routing) return;
  SafePostMessage(routing->GetHandle(), nMessage, IdValue(State.nBrokerID),
                  static_cast<int64_t>(State.State));
}

void TKrellServiceDecoder::ReportVersionedState(uint32_t nMessage, KrellServiceStateRec State) {
  // State was taken by value, so the caller's record keeps what the server said.
  if (LacksVersion(State)) State.State = TBrokerConnectionState::hcsDisconnected;
  ReportState(nMessage, State);
}

void TKrellServiceDecoder::ReportBadFrame(std::string_view frame, const TKrellFields& fields,
                                          size_t nSubTypeAt) const {
  if (!fields.Failed()) return;
  const auto byteAt = [&](size_t index) {
    // Without the cast, a byte of 200 would be logged as -56 where char is signed.
    return std::to_string(index < frame.size() ? static_cast<uint8_t>(frame[index]) : 0);
  };
  LogError("TKrellServiceDecoder.ReportBadFrame : Type=" + byteAt(1) + " SubType=" + byteAt(nSubTypeAt) +
           " Size=" + std::to_string(frame.size()));
}

}  // namespace kestro
