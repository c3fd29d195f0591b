// The frames of all three services, and their states.
#include "wallets/WalletProtocolDecoderU.h"

#include <memory>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/client/KrellClientProcessorU.h"
#include "routing/client/KrellFrameU.h"

namespace kestro {
namespace {

// These values are compared with the second byte of a frame in ProcessMessage. AddTo hands the
// same four to the processor, so a new type needs an entry in both places.
enum TFrameType : uint8_t { Wallet = 16, CopyTrade = 19, Quellar = 20, CopyInstanceResult = 21 };
// A state frame names its service with one of these in the first field read after ResetPos(4).
// WalletService takes its own path in ProcessServiceState; the other two share a layout of id and
// state.
enum TService : uint8_t { WalletService = 9, CopyTradeService = 10, QuellarService = 11 };

// One that has come as part of a list that won't be whole.
template <class Wallet>
void LogDropped(std::string_view kind, const Wallet& wallet) {
  LogRoteamento(RecordText("TWalletProtocolDecoder.ClearReceivingWallet", kind,
                           " : nWalletID=", wallet.nWalletID, " strUserID=", wallet.nUserID));
}

}  // namespace

// Disconnect leaves m_dctInstances alone, so this is the last point at which wallets of unfinished
// instance lists can be named in the log.
TWalletProtocolDecoder::~TWalletProtocolDecoder() {
  for (const auto& [id, instance] : m_dctInstances) {
    for (const auto& [walletID, wallet] : instance.Wallets.dctRecords) LogDropped("s", wallet);
  }
}

void TWalletProtocolDecoder::AddTo(TKrellClientProcessor& processor) {
  auto decoder = std::make_unique<TWalletProtocolDecoder>(processor);
  // Has to come before the move below, which leaves the local pointer null. The request handlers
  // keep the bare address of the decoder; moving the unique_ptr doesn't change that address, but
  // the decoder must live as long as the handlers can run.
  decoder->AddRequests(processor);
  processor.AddDecoder(std::move(decoder), {Wallet, CopyTrade, Quellar, CopyInstanceResult},
                       {WalletService, CopyTradeService, QuellarService});
}

// What copy instances have begun to send goes on after a lost connection, and so do requests to them. The log
// names each record of the lists that won't be whole.
void TWalletProtocolDecoder::Disconnect() {
  const auto logPositions = [](std::string_view kind, const auto& positions) {
    for (const auto& position : positions) {
      LogRoteamento(RecordText("TWalletProtocolDecoder.ClearReceiving", kind, "Position : nWalletID=",
                               position.nWalletID, " AssetID=", position.AssetID.ToString()));
    }
  };
  std::string brokers;
  for (const auto& [id, broker] : m_dctBrokers) {
    for (const auto& [walletID, wallet] : broker.Wallets.dctRecords) LogDropped("s", wallet);
    for (const auto& [key, account] : broker.dctAccounts) {
      // An account gathers its ordinary and its replayed positions separately, so an unfinished
      // list can stand in either.
      for (const TPositions* const positions : {&account.Positions, &account.ReplayPositions}) {
        logPositions("Open", positions->lstOpen);
        logPositions("Daily", positions->lstDaily);
      }
    }
    // Each id gets a blank in front: brokers 3 and 7 give "[ 3 7]", in whatever order the
    // unordered map has them, and no brokers give "[]".
    brokers += " " + IdToStr(id);
  }
  for (const auto& [request, strategies] : m_dctSearches) {
    for (const WalletStrategyRec& strategy : strategies) LogDropped("Strategy", strategy);
  }
  LogRoteamento("TWalletProtocolDecoder.Disconnect : nBrokerID=[" + brokers + "]");
  // Dropping the brokers also drops their damage flags, so lists on the next connection start out
  // empty and whole. m_dctPendingMessages and m_nLastCopyMessageID stay as they are, so an answer
  // that comes later can still be matched by its number.
  m_dctBrokers.clear();
  m_dctSearches.clear();
}

// ---- States. Only wallets need a version, and only their state belongs to a broker.

void TWalletProtocolDecoder::ProcessServiceState(std::string_view frame) {
  // The last byte is kept from the fields: of a frame of 20 bytes they can read 19.
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  const auto service = fields.Take<uint8_t>();
  // The base class gets the whole frame, not the fields already begun here. Its hooks for wallet
  // states are overridden below.
  if (service == WalletService) return TKrellServiceDecoder::ProcessServiceState(frame);
  // Read for both remaining services, although just copy trading uses it: the state stands behind
  // it.
  const auto id = fields.Take<int64_t>();
  const auto state = fields.Take<uint8_t>();
  // Checked before the instance is looked up, or a frame cut short would create a record under an
  // id that was never received.
  if (fields.Failed()) return ReportBadFrame(frame, fields, 4);
  const bool isCopy = service == CopyTradeService;
  // Called for its effect: the instance exists, and the log has named it, before its first state
  // is logged.
  if (isCopy) GetnInstanceDecodingRec(id);
  LogRoteamento(
      isCopy ? RecordText("TWalletProtocolDecoder.ProcessCopyProtocolMessage : InstanceState=", state,
                          " InstanceID=", id)
             : RecordText("TWalletProtocolDecoder.ProcessQuellarProtocolMessage : InstanceState=", state));
  // The global is read once, so the test and the call below use the same pointer.
  if (IRoteamentoManager* const routing = g_Roteamento) {
    SafePostMessage(routing->GetHandle(), isCopy ? WM_COPY_CONNECTION_STATE : WM_QUELLAR_CONNECTION_STATE,
                    isCopy ? id : 0, state);
  }
}

void TWalletProtocolDecoder::ServiceStateCame(const KrellServiceStateRec& State) {
  // Creates and logs the broker if it is new, ahead of the line with its state.
  GetBrokerDecodingRec(State.nBrokerID);
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessProtocolMessage : BrokerState=", State.State,
                           " nBrokerID=", State.nBrokerID, " nProtocolVersion=", State.nProtocolVersion));
}

void TWalletProtocolDecoder::ServiceStateChange(uint8_t, const KrellServiceStateRec& State) {
  ReportVersionedState(WM_WALLET_CONNECTION_STATE, State);
}

// ---- Frames

void TWalletProtocolDecoder::ProcessMessage(std::string_view frame) {
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  switch (frame[1]) {
    case Wallet:
      ProcessWalletMessage(fields);
      // Called after every frame, whether or not reading went well, so the handlers return nothing
      // and leave the outcome in the fields.
      return ReportBadFrame(frame, fields);
    case CopyTrade:
      ProcessCopyTradeMessage(fields);
      // 12 is the start at 4 plus the eight bytes of the instance id, which is where the subtype
      // stands. Quellar frames have no id, so theirs stands at 4.
      return ReportBadFrame(frame, fields, 12);
    case Quellar:
      ProcessQuellarMessage(fields);
      return ReportBadFrame(frame, fields, 4);
    default:
      ProcessCopyInstanceMessageResult(fields);
      return ReportBadFrame(frame, fields);
  }
}

// Goes through the table for the subtype and calls its handler with the owner, a broker or a copy
// instance. False means that no entry matched and nothing more was read; the caller then logs the
// subtype.
template <class Owner, size_t N>
bool TWalletProtocolDecoder::Dispatch(const TAnswerKind<Owner> (&kinds)[N], uint8_t nSubType, Owner& owner,
                                      TKrellFields& fields) {
  for (const TAnswerKind<Owner>& kind : kinds) {
    if (kind.nSubType != nSubType) continue;
    (this->*kind.Handler)(owner, fields);
    return true;
  }
  return false;
}

// Finds the broker's record or creates an empty one; try_emplace leaves a list under way
// untouched. The reference stays good while other brokers are added, but not past Disconnect,
// which clears the map.
TWalletProtocolDecoder::TBroker& TWalletProtocolDecoder::GetBrokerDecodingRec(TBrokerID nBrokerID) {
  const auto [broker, isNew] = m_dctBrokers.try_emplace(nBrokerID);
  broker->second.nBrokerID = nBrokerID;
  if (isNew) {
    LogRoteamento(RecordText("TWalletProtocolDecoder.GetBrokerDecodingRec : BrokerID=", nBrokerID,
                             " nProtocolVersion=0"));
  }
  return broker->second;
}

// Works as GetBrokerDecodingRec does, but its records survive Disconnect, so a list can go on from
// where it stopped.
TWalletProtocolDecoder::TInstance& TWalletProtocolDecoder::GetnInstanceDecodingRec(int64_t nInstanceID) {
  const auto [instance, isNew] = m_dctInstances.try_emplace(nInstanceID);
  instance->second.nInstanceID = nInstanceID;
  if (isNew) {
    LogRoteamento(RecordText("TWalletProtocolDecoder.GetnInstanceDecodingRec : nInstanceID=", nInstanceID,
                             " nProtocolVersion=0"));
  }
  return instance->second;
}

void TWalletProtocolDecoder::ProcessWalletMessage(TKrellFields& fields) {
  using Self = TWalletProtocolDecoder;
  // Subtypes without an entry, such as 4 and 5, end in the log line below.
  static constexpr TAnswerKind<TBroker> kKinds[] = {
      {0, &Self::ProcessWalletLoginResult},   {1, &Self::ProcessWalletResult},
      {2, &Self::ProcessWalletOpenPosition},  {3, &Self::ProcessRealtimeOperation},
      {6, &Self::ProcessHistoryOperation},    {7, &Self::ProcessWalletMessageResult},
      {8, &Self::ProcessWalletDailyPosition}, {9, &Self::ProcessWalletList},
  };
  const TBrokerID id{fields.Take<uint16_t>()};
  const auto subType = fields.Take<uint8_t>();
  // A frame too short for its header must not create a broker.
  if (fields.Failed()) return;
  // The record is fetched before the table is searched, so even an unknown subtype leaves a broker
  // behind.
  if (Dispatch(kKinds, subType, GetBrokerDecodingRec(id), fields)) return;
  LogRoteamento(
      RecordText("TWalletProtocolDecoder.ProcessWalletMessage : nBrokerID=", id, " nMsgID=", subType));
}

void TWalletProtocolDecoder::ProcessCopyTradeMessage(TKrellFields& fields) {
  using Self = TWalletProtocolDecoder;
  static constexpr TAnswerKind<TInstance> kKinds[] = {
      {1, &Self::ProcessCopyTradeMessageResult}, {2, &Self::ProcessCopyTradeChartHistoryResult},
      {3, &Self::ProcessCopyTradeSummary},       {4, &Self::ProcessCopyTradeWalletDetails},
      {5, &Self::ProcessCopyTradeWalletList},    {6, &Self::ProcessCopyTradeHistoryResult},
      {8, &Self::ProcessCopySubAccountPlanInfo}, {9, &Self::ProcessCopySubAccountPlanSummary},
  };
  // Eight bytes, where a wallet frame has a broker id of two.
  const auto id = fields.Take<int64_t>();
  const auto subType = fields.Take<uint8_t>();
  if (fields.Failed()) return;
  if (Dispatch(kKinds, subType, GetnInstanceDecodingRec(id), fields)) return;
  LogRoteamento(
      RecordText("TWalletProtocolDecoder.ProcessCopyTradeMessage : nInstanceID=", id, " nMsgID=", subType));
}

void TWalletProtocolDecoder::ProcessQuellarMessage(TKrellFields& fields) {
  // No owner is looked up here: these frames name none, and search results are gathered by request
  // in m_dctSearches.
  const auto subType = fields.Take<uint8_t>();
  if (fields.Failed()) return;
  if (subType == 1) return ProcessSearchResult(fields);
  if (subType == 2) return ProcessRealTimeData(fields);
  LogRoteamento(RecordText("TWalletProtocolDecoder.ProcessQuellarMessage : nMsgID=", subType));
}

}  // namespace kestro
