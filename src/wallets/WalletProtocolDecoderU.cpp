#include "wallets/WalletProtocolDecoderU.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <utility>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellFrameU.h"

namespace kestro {
namespace {

enum TFrameType : uint8_t { Wallet = 16, CopyTrade = 19, Quellar = 20, CopyInstanceResult = 21 };
enum TService : uint8_t { Wallets = 9, CopyTrading = 10, QuellarService = 11 };

}  // namespace

void TWalletProtocolDecoder::AddTo(TKrellClientProcessor& processor) {
  processor.AddDecoder(std::make_unique<TWalletProtocolDecoder>(processor),
                       {Wallet, CopyTrade, Quellar, CopyInstanceResult},
                       {Wallets, CopyTrading, QuellarService});
}

// ---- States. Only wallets need a version, and only their state belongs to a broker.

void TWalletProtocolDecoder::ProcessServiceState(std::string_view frame) {
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  const auto service = fields.Take<uint8_t>();
  if (service == Wallets) return TKrellServiceDecoder::ProcessServiceState(frame);
  const auto id = fields.Take<int64_t>();
  const auto state = fields.Take<uint8_t>();
  if (fields.Failed()) return ReportBadFrame(frame, fields, 4);
  const bool isCopy = service == CopyTrading;
  LogRoteamento(
      isCopy ? RecordText("TWalletProtocolDecoder.ProcessCopyProtocolMessage : InstanceState=", state,
                          " InstanceID=", id)
             : RecordText("TWalletProtocolDecoder.ProcessQuellarProtocolMessage : InstanceState=", state));
  if (IRoteamentoManager* const routing = g_Roteamento) {
    SafePostMessage(routing->GetHandle(), isCopy ? WM_COPY_CONNECTION_STATE : WM_QUELLAR_CONNECTION_STATE,
                    isCopy ? id : 0, state);
  }
}

void TWalletProtocolDecoder::ServiceStateChange(uint8_t, const KrellServiceStateRec& State) {
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessProtocolMessage : BrokerState=", State.State,
                           " nBrokerID=", State.nBrokerID, " nProtocolVersion=", State.nProtocolVersion));
  ReportVersionedState(WM_WALLET_CONNECTION_STATE, State);
}

// ---- Frames

void TWalletProtocolDecoder::ProcessMessage(std::string_view frame) {
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  if (frame[1] == Wallet) ProcessWalletMessage(fields);
  ReportBadFrame(frame, fields);
}

void TWalletProtocolDecoder::ProcessWalletMessage(TKrellFields& fields) {
  const TBrokerID broker{fields.Take<uint16_t>()};
  if (fields.Take<uint8_t>() == 0) ProcessWalletLoginResult(broker, fields);
}

// ---- Wallets

void TWalletProtocolDecoder::ProcessWalletLoginResult(TBrokerID nBrokerID, TKrellFields& fields) {
  using enum TRoutingLoginResult;
  const auto result = fields.Take<TRoutingLoginResult>();
  if (fields.Failed()) return;
  if (result == PasswordInvalid || result == PasswordBlocked || result == PasswordExpired)
    Report<WM_KRELL_AUTH_RESULT>(nBrokerID, {TRoutingLoginType::WalletLogin, result});
  LogRoteamento("TWalletProtocolDecoder.ProcessWalletLoginResult : LoginResult=" +
                RoutingLoginResultToString(result));
}

}  // namespace kestro
