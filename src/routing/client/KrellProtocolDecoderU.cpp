// Which message is decoded where, and the frames that are no broker messages.
#include "routing/client/KrellProtocolDecoderU.h"

#include <algorithm>

#include "core/Format.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "records/AccountRecords.h"
#include "records/RecordText.h"

namespace kestro {

using krell::LongBytes;
using krell::Unused;

// One row of the table that leads from a subtype to its decoder. The name serves the statistics.
struct TKrellProtocolDecoder::TMessageKind {
  uint8_t nSubType;
  std::string_view strName;
  void (TKrellProtocolDecoder::*Handler)(TBroker& broker, TKrellFields& fields);
};

// Searches the table from its start and gives null for a subtype that is not in it. A new kind of
// message needs a row here, or its frames pass without being decoded.
const TKrellProtocolDecoder::TMessageKind* TKrellProtocolDecoder::FindKind(uint8_t nSubType) {
  using T = TKrellProtocolDecoder;
  // Static, as the pointer to a row is handed out and must outlive the call. Rows that lead to
  // Ignore still give their subtype a name in the statistics.
  static constexpr TMessageKind kKinds[] = {
      {0, "MsgKrellLoginResultSignal", &T::ProcessBrokerLoginResult},
      {kAccountInfo, "MsgKrellAccountInfoSignal", &T::ProcessAccountInfo},
      {2, "MsgKrellMessageResultSignal", &T::ProcessMessageResult},
      {kOrder, "MsgKrellOrder", &T::ProcessOrder},
      {4, "MsgKrellOrderEventList", &T::ProcessOrderEventList},
      {5, "MsgKrellOrderTradeList", &T::ProcessOrderTradeList},
      {6, "MsgKrellOrderChecksumResult", &T::ProcessOrderChecksum},
      {7, "MsgKrellBrokerInfo", &T::ProcessBrokerInfo},
      {8, "MsgKrellChangePasswordResult", &T::ProcessChangePasswordResult},
      {10, "MsgKrellResult", &T::ProcessKrellResult},
      {kSubAccountInfo, "MsgKrellSubAccountInfoSignal", &T::ProcessSubAccountInfo},
      {kSubAccountPlan, "MsgKrellSubAccountPlanSignal", &T::ProcessSubAccountPlan},
      {14, "MsgKrellTradeChecksumResult", &T::ProcessTradeChecksum},
      {15, "MsgKrellRiskAccount", &T::ProcessRiskAccount},
      {16, "MsgKrellRiskPrefix", &T::ProcessRiskPrefix},
      {17, "MsgKrellRiskGroup", &T::ProcessRiskGroup},
      {18, "MsgKrellRiskHistoryResult", &T::ProcessRiskHistoryResult},
      {19, "MsgKrellSubAccountBrokerageResult", &T::ProcessSubAccountBrokerage},
      {20, "MsgKrellSubAccountBrokeragePrefixResult", &T::ProcessSubAccountBrokeragePrefix},
      {kSubAccountGroup, "MsgKrellSubAccountGroupSignal", &T::ProcessSubAccountGroup},
      {22, "MsgKrellSubAccountPropSignal", &T::ProcessSubAccountPropInfo},
      {kOpenPosition, "MsgKrellOpenPosition", &T::ProcessOpenPosition},
      {kDailyPosition, "MsgKrellResultPosition", &T::ProcessDailyPosition},
      {26, "MsgKrellConfirmationRequest", &T::ProcessOrderConfirmation},
      {27, "MsgKrellHistoryOperation", &T::ProcessHistoryOperation},
      {28, "MsgKrellUpdateOperation", &T::ProcessRealtimeOperation},
      {29, "MsgKrellOCOStrategy", &T::ProcessStrategyResult},
      {31, "MsgKrellSubAccountPrefix", &T::ProcessSubAccountPlanPrefix},
      {32, "MsgKrellUpdateInfoRisk", &T::ProcessRiskInfoMargem},
      {37, "MsgKrellActiveOCOStrategyReturnDeprecated", &T::ProcessActiveStrategies},
      {38, "MsgKrellOCOStrategyOrder", &T::ProcessStrategyOrder},
      {39, "MsgKrellOCOStrategyReturn", &T::ProcessStrategyChange},
      {40, "MsgKrellOCOPositionReturn", &T::ProcessStrategyPosition},
      {45, "MsgKrellSubAccountLosses", &T::ProcessSubAccountLosses},
      {kBrokerPermission, "MsgKrellBrokerPermission", &T::ProcessBrokerPermissionPacket},
      {47, "MsgKrellRealTimeBalance", &T::Ignore},
      {48, "RealTimeOperationHistoryChanged", &T::ProcessInvalidateOperation},
      {50, "MsgKrellUpdateRiskLimits", &T::ProcessUpdateRiskLimits},
      {51, "MsgKrellSubAccountAssetClass", &T::ProcessSubAccountAssetClass},
      {kSubAccountPnlBlock, "MsgKrellSubAccountPnlBlock", &T::ProcessSubAccountPnlBlock},
      {53, "MsgKrellSubAccountAssetRisk", &T::ProcessSubAccountAssetRisk},
      {54, "CryptoSimAccountResetReturn", &T::ProcessSimAccountResetResult},
      {55, "MsgKrellSubAccountRerizeBrokerageResult", &T::ProcessSubAccountRerizeBrokerage},
      {56, "MsgCryptoSimPositionModeResult", &T::ProcessPositionModeChange},
      {57, "MsgCryptoSimConfigResult", &T::ProcessAccountConfig},
      {58, "MsgKrellTotalTraded", &T::Ignore},
      {kOperatorInfo, "MsgKrellOperadorInfo", &T::ProcessGHPInfo},
      {61, "MsgKrellKestroRiskInnerSummary", &T::ProcessKestroRiskInnerSummary},
      {62, "MsgKrellKestroRiskInnerInfo", &T::ProcessKestroRiskInnerInfo},
      {63, "MsgKrellSubAccountAssetList", &T::ProcessSubAccountPlanAssetList},
      {64, "MsgKrellAllActiveStrategies", &T::ProcessAllActiveStrategies},
      {65, "MsgKrellRealTimeMargin", &T::ProcessRealTimeBalance},
      {68, "MsgKrellNewTradeHistoryList", &T::ProcessTradeHistory},
      {69, "MsgKrellAccountInfoList", &T::Ignore},
  };
  const auto found = std::ranges::find(kKinds, nSubType, &TMessageKind::nSubType);
  return found != std::end(kKinds) ? found : nullptr;
}

TKrellProtocolDecoder::TKrellProtocolDecoder(IKrellSession& session, TKrellOrderHistories& histories,
                                             TKrellDownloads<KrellTradeHistoryRec>& tradeHistories)
    : m_Session(session), m_Histories(histories), m_TradeHistories(tradeHistories) {}

TKrellProtocolDecoder::~TKrellProtocolDecoder() = default;

// Brokers and accounts

TKrellProtocolDecoder::BrokerDecodingRec& TKrellProtocolDecoder::FindBroker(TBrokerID nBrokerID) {
  // Creates the record with the first message of a broker. A new one does not know its ID yet, so
  // it is written each time.
  BrokerDecodingRec& broker = m_dctBrokers[nBrokerID];
  broker.nBrokerID = nBrokerID;
  return broker;
}

TKrellProtocolDecoder::AccountDecodingRec* TKrellProtocolDecoder::FindAccountDecoding(
    BrokerDecodingRec& broker, const std::string& strAccountID) {
  // Creates the record on first use, so null means an empty account name and never an unknown one.
  return strAccountID.empty() ? nullptr : &broker.dctAccounts[strAccountID];
}

uint8_t TKrellProtocolDecoder::ProtocolVersion(TBrokerID nBrokerID) const {
  // Looks without creating a record, unlike FindBroker. A 0 may mean an unknown broker as well as
  // one whose routing service reported 0.
  const auto found = m_dctBrokers.find(nBrokerID);
  return found == m_dctBrokers.end() ? uint8_t{0} : found->second.nProtocolVersion;
}

// Frames

void TKrellProtocolDecoder::ProcessFrame(std::string_view frame) {
  constexpr int32_t kEnvelope = 4;
  // The frame must have at least two bytes, which the caller has to see to.
  const auto type = static_cast<uint8_t>(frame[1]);
  // Returns at once, as ProcessBrokerMessage reports its own bad frames; going on would report
  // them twice.
  if (type == 5) return ProcessBrokerMessage(frame);
  // The last byte of the frame is kept from the fields, so a read can't run into it.
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(kEnvelope);
  switch (type) {
    case 4:
      ProcessServiceState(fields);
      break;
    case 6:
      ProcessBrokerMessageResult(fields);
      break;
    case 8:
      ProcessTextMessage(fields);
      break;
    default:
      // Takes every type not named above, so a new type needs a case of its own or it would be
      // read as this message.
      ProcessDisableLanguageRobotsMessage(fields);
  }
  if (fields.Failed()) ReportBadFrame(frame);
}

// What the frame holds may be secret.
void TKrellProtocolDecoder::ReportBadFrame(std::string_view frame) const {
  const auto type = static_cast<uint8_t>(frame[1]);
  // The envelope fills bytes 0 to 3 and the broker 4 and 5, so the subtype is byte 6 and needs a
  // frame of at least 7 bytes. Only type, subtype and length are logged, none of the content.
  const std::string subType =
      type == 5 && frame.size() > 6 ? RecordText(" SubType=", static_cast<uint8_t>(frame[6])) : "";
  LogError(RecordText("TKrellProtocolDecoder.ProcessFrame : Bad frame | MsgID=", type, subType,
                      " Length=", frame.size()));
}

// Reads the head that all broker messages share, lets the handler of the subtype read the rest,
// and then looks at the failure in one place. Handlers may therefore just return when a read
// fails.
void TKrellProtocolDecoder::ProcessBrokerMessage(std::string_view frame) {
  const int64_t start = HighResNowNs();
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  const auto broker = fields.Take<uint16_t>();
  const auto subType = fields.Take<uint8_t>();
  // An unknown subtype is no bad frame: it is passed over and only counted.
  const TMessageKind* const kind = fields.Failed() ? nullptr : FindKind(subType);
  if (kind) {
    TBroker& decoding = FindBroker(TBrokerID{broker});
    (this->*kind->Handler)(decoding, fields);
    if (fields.Failed()) {
      // Remembered by subtype with the broker, so it stays known that something of this kind was
      // lost.
      decoding.Damaged.set(subType);
      // A lost position also leaves its place in the order of arrival, drawn from the same source
      // as the ages of the positions that could be read.
      if (subType == kOpenPosition || subType == kDailyPosition)
        decoding.nPositionUnread = m_Session.NextPositionAge().nArrival;
    }
  }
  if (fields.Failed()) ReportBadFrame(frame);
  // Counts unknown and damaged messages too, with the whole frame's length and the time of the
  // handler.
  TMessageTime& time = m_MsgTimeHistogram[subType];
  time.nTime += HighResNowNs() - start;
  ++time.nCount;
  time.nBytes += static_cast<int64_t>(frame.size());
}

std::string TKrellProtocolDecoder::TakeStatistics() {
  std::string text;
  for (size_t subType = 0; subType < m_MsgTimeHistogram.size(); ++subType) {
    // Takes the numbers and sets them to zero in one step, so each call tells only what came since
    // the one before.
    const TMessageTime time = std::exchange(m_MsgTimeHistogram[subType], {});
    // Leaves out the kinds that did not come, and keeps the average below from dividing by zero.
    if (time.nCount == 0) continue;
    // From nanoseconds to microseconds: 2,500,000 ns over 5 messages show as a total of 2500 and
    // an average of 500.
    const double total = static_cast<double>(time.nTime) / 1000;
    const TMessageKind* const kind = FindKind(static_cast<uint8_t>(subType));
    text += "\r\n" + (kind ? std::string(kind->strName) : std::to_string(subType)) +
            Format(": Total=%.0n (%d) Avg=%.0n Bytes=%d", total, time.nCount,
                   total / static_cast<double>(time.nCount), time.nBytes);
  }
  return text.empty() ? text : "\r\nProcessBrokerMessage Histogram:\r\n" + text;
}

void TKrellProtocolDecoder::ProcessBrokerMessageResult(TKrellFields& fields) {
  KrellMessageResultRec result{.nBrokerID = TBrokerID{fields.Take<uint16_t>()}};
  if (!fields.Read(result.nMessageID, result.ResultCode, result.strMessage)) return;
  // Tells the session that the request has its answer. It needs the IDs, so it comes before the
  // hand-over that moves the result away.
  m_Session.PendingMsgIDReceived(result.nMessageID, result.nBrokerID);
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText(
        "TKrellProtocolDecoder.ProcessBrokerMessageResult : BrokerID=", result.nBrokerID,
        " ClOrdID= MessageID=", result.nMessageID, " Result=", OrderEventStatusToString(result.ResultCode),
        " TimeStamp=", HighResNowNs(), " Message=", result.strMessage));
  }
  HandOver(&IRoteamentoManager::SafeAddOrderResult, std::move(result));
}

void TKrellProtocolDecoder::ProcessTextMessage(TKrellFields& fields) {
  KrellTextMessageRec text{.nBrokerID = TBrokerID{fields.Take<uint16_t>()}};
  if (!fields.Read(text.nMessageType, text.nSeverity, LongBytes{text.strMessage})) return;
  // Copied first, as the order in which arguments are evaluated is not fixed and the text is moved
  // in the same call.
  const TBrokerID broker = text.nBrokerID;
  Report<WM_KRELL_TEXT_MESSAGE>(broker, std::move(text));
}

// Of the length of each text only the low byte counts.
void TKrellProtocolDecoder::ProcessDisableLanguageRobotsMessage(TKrellFields& fields) {
  KrellDisableLanguageRobotsMessageRec rec{.nBrokerID = TBrokerID{fields.Take<uint16_t>()}};
  // The length takes two bytes, low byte first, and the second is read only to get past it: 5
  // followed by 1 means 5 characters, not 261.
  const auto text = [&fields] {
    const auto length = fields.Take<uint8_t>();
    fields.Take<uint8_t>();
    return fields.GetCharacters(length);
  };
  rec.strAccountID = text();
  fields.Read(Unused{2});
  rec.strSubAccountID = text();
  fields.Read(Unused{2});
  rec.strMessage = text();
  const TBrokerID broker = rec.nBrokerID;
  // One test covers all the reads above, as a failure stays set once it has happened.
  if (!fields.Failed()) Report<WM_KRELL_DISABLE_LANG_ROBOTS_MESSAGE>(broker, std::move(rec));
}

// The state of a broker's routing service or, as service 7, of the one that runs special-order strategies.
void TKrellProtocolDecoder::ProcessServiceState(TKrellFields& fields) {
  const auto service = fields.Take<uint8_t>();
  const bool isRouting = service == 0;
  // The broker travels in eight bytes here, unlike the two bytes of the other frames, and is
  // narrowed to the width of the ID.
  KrellServiceStateRec state{.nBrokerID = TBrokerID{static_cast<int32_t>(fields.Take<int64_t>())}};
  if (!fields.Read(state.State, state.nProtocolVersion)) return;
  if (isRouting) {
    // Stored before ReconnectForVersion is asked, and also when the state is not reported in the
    // end.
    FindBroker(state.nBrokerID).nProtocolVersion = state.nProtocolVersion;
    // Keeps the last version that was not 0. After 5 and then 0, the broker's record says 0 while
    // this one still says 5.
    if (state.nProtocolVersion != 0) m_dctReportVersions[state.nBrokerID] = state.nProtocolVersion;
  }
  // When this answers true, the state goes no further: nothing is reported and no request is
  // removed.
  if (ReconnectForVersion(this, m_Session, service, state)) return;
  // Changed before the reports below, so a service that lacks the version is seen as disconnected
  // and its requests are removed as well.
  if (LacksVersion(state)) state.State = TBrokerConnectionState::hcsDisconnected;
  if (!isRouting) return Report<WM_OCO_STRATEGY_CONNECTION_STATE>(state.nBrokerID, state);
  Report<WM_KRELL_CONNECTION_STATE>(state.nBrokerID, state);
  // Only the routing service gets here. When it is gone, the broker's requests for order and trade
  // histories are dropped; the loss of another service leaves them alone.
  if (state.State == TBrokerConnectionState::hcsDisconnected) {
    m_Histories.RemoveHistoryRequest(state.nBrokerID, {});
    m_TradeHistories.Remove(state.nBrokerID);
  }
}

void TKrellProtocolDecoder::ProcessBrokerLoginResult(TBroker& broker, TKrellFields& fields) {
  KrellAuthResultRec result{.Kind = TRoutingLoginType::Unknown};
  if (!fields.Read(result.Result)) return;
  // The kind may be absent from the message; it then stays Unknown, and the result is reported all
  // the same.
  fields.ReadIfThere(result.Kind);
  Report<WM_KRELL_AUTH_RESULT>(broker.nBrokerID, result);
}

}  // namespace kestro
