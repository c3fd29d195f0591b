/*
 * Sorts the frames of the routing connection by their type: a table leads the known ones to a
 * handler here, to the broker decoder or to the decoder of another service, and what a handler
 * throws ends there, not at the connection. Its own frames and those of its parts leave through
 * Send. Logins and position ages draw their numbers from one counter shared by all connections, so
 * that they can be put in order. A disconnect takes a new login number first, then clears what
 * waited for answers, and lets the base class finish.
 */
#include "routing/client/KrellClientProcessorU.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "calc/IDataManager.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/ExceptionObjectU.h"
#include "records/AccountRecords.h"
#include "routing/client/KrellClientU.h"
#include "routing/client/KrellRequestsU.h"

namespace kestro {
namespace {

constexpr uint8_t kLastFrame = 23;

std::string StatusText(std::string_view key) { return TTranslator::Translate("KrellClientProcessorU", key); }

}  // namespace

struct TKrellClientProcessor::TFrameKind {
  uint8_t nType;
  std::string_view strName;                                  // empty: the number
  void (TKrellClientProcessor::*Handler)(std::string_view);  // null: belongs to another service
};

// Null for a type without a row, such as 9 or 17. GetMessageLength still measures those, and
// ProcessMessage leaves them to the base class.
const TKrellClientProcessor::TFrameKind* TKrellClientProcessor::FindFrame(uint8_t id) {
  using T = TKrellClientProcessor;
  static constexpr TFrameKind kFrames[] = {
      {0, "MsgFromKrellImAlive", &T::ProcessImAlive},
      {1, "MsgFromKrellAuthResult", &T::ProcessAuthResult},
      {2, "MsgFromKrellLogout", &T::Ignore},
      {3, "MsgFromKrellAckReply", nullptr},
      {4, "MsgFromKrellBrokerConnectionState", &T::ProcessBrokerConnectionState},
      {5, "MsgFromKrellBrokerMessage", &T::ToKrellDecoder},
      {6, "MsgFromKrellBrokerMessageResult", &T::ToKrellDecoder},
      {7, "MsgFromKrellBackOfficeMessage", nullptr},
      {8, "MsgFromKrellTextMessage", &T::ToKrellDecoder},
      {11, "MsgFromKrellTesouroMessage", nullptr},
      {12, "MsgFromKrellVellundMessage", nullptr},
      {13, "MsgFromKrellCotizacaoMessage", &T::Ignore},
      {14, "MsgFromKrellDisableLanguageRobots", &T::ToKrellDecoder},
      {15, "MsgFromKrellApiKeyGateway", nullptr},
      {16, "MsgFromKrellWalletMessage", nullptr},
      {19, "MsgFromKrellCopyTradeMessage", nullptr},
      {20, "MsgFromKrellQuellarMessage", nullptr},
      {21, "WalletInstanceMessageResult", nullptr},
      {23, "", &T::ProcessHardlogout},
  };
  const auto found = std::ranges::find(kFrames, id, &TFrameKind::nType);
  return found != std::end(kFrames) ? found : nullptr;
}

TKrellClientProcessor::TKrellClientProcessor(TKrellClient& parent)
    : TCustomClientProcessor(parent, BrevantiServiceType::Krell),
      m_Pending([this](std::vector<TPendingMessage> pending, bool byTimer) {
        OnMsgEventsProc(std::move(pending), byTimer);
      }),
      m_OrderHistories(*this),
      m_TradeHistories(
          *this, {"TradeHistory", 3, TMessageType::mtTradeHistory, LogRoteamento},
          [this](const KrellTradeHistoryRec& request) { return Send(BuildTradeHistoryPacket(request)); }),
      m_TaskHistories(*this, {"TaskHistory", 10, TMessageType::mtTaskHistory, LogAlgoritmos}),
      m_CareHistories(*this, {"CareHistory", 10, TMessageType::mtCareHistory, LogAlgoritmos}),
      m_Texts{.strOrderSent = StatusText("OrderSentToKrellProxy"),
              .strCancelSent = StatusText("CancelSentToKrellProxy"),
              .strChangeSent = StatusText("ModificationSentToKrellProxy"),
              .strNotConnected = StatusText("NotConnectedToServer"),
              .strNotLogged = StatusText("NotLoggedOnServer"),
              .strNotValid = StatusText("RequestNotValid")},
      m_KrellDecoder(*this, m_OrderHistories, m_TradeHistories) {
  m_nSlowMessage = 30'000'000;
  AddOrderRequests();
  AddHistoryRequests();
  AddKrellRequests(*this);
  OnRequest<ExchangeOffset>(WM_KRELL_ADD_EXCHANGE_TIMEZONE_OFFSET, [this](const ExchangeOffset& exchange) {
    m_dctTimeZoneOffsets[exchange.nBolsa] = exchange.nOffset;
  });
  // Comes last, so that a decoder finds this processor's members and requests in place.
  if (const auto add = g_AddKrellDecoders.load()) add(*this);
}

TKrellClientProcessor::~TKrellClientProcessor() = default;

TKrellClient& TKrellClientProcessor::Client() { return static_cast<TKrellClient&>(m_Parent); }

// Life of the thread and of its connections

void TKrellClientProcessor::ExecuteDestroy() {
  // The timers belong to parts that are tied to this object, so they stop before the base class
  // does its share.
  m_Pending.StopTimer();
  m_OrderHistories.StopTimer();
  TCustomClientProcessor::ExecuteDestroy();
}

void TKrellClientProcessor::Connected() {
  TCustomClientProcessor::Connected();
  DoLogIn();
}

void TKrellClientProcessor::Disconnect() {
  // First, so that what was told under the lost login counts as old while the cleaning up still
  // runs.
  BeginLogin();
  // What was asked for on this connection gets no answer any more. An order whose answer is missing is not
  // sent again: the histories that follow the next login tell what became of it.
  RunStep("TKrellClientProcessor.Disconnect : 1", [this] {
    if (m_Socket && !IsConnected()) AnswerUnsent();
    m_Pending.Clear();
    m_OrderHistories.Clear();
    m_TradeHistories.Clear();
    m_TaskHistories.Clear();
    m_CareHistories.Clear();
  });
  m_KrellDecoder.Disconnect();
  for (const auto& decoder : m_lstSubDecoders)
    RunStep("TKrellClientProcessor.Disconnect : 2", [&] { decoder->Disconnect(); });
  if (IDataManager* const dataManager = g_DataManager) {
    dataManager->AddConnectionStateSafe({.nstClient = m_nstService,
                                         .nClientIndex = GetClientIndex(),
                                         .arExchanges = Client().GetExchanges()});
  }
  TCustomClientProcessor::Disconnect();
}

void TKrellClientProcessor::Reconnect() { Client().Reconnect(false); }

// Frames

int32_t TKrellClientProcessor::GetMessageLength(std::string_view data, uint8_t id) const {
  return id <= kLastFrame ? WordLength(data) : -1;
}

std::string TKrellClientProcessor::GetMessageName(uint8_t id) const {
  const TFrameKind* const frame = FindFrame(id);
  return frame && !frame->strName.empty() ? std::string(frame->strName)
                                          : TCustomClientProcessor::GetMessageName(id);
}

void TKrellClientProcessor::ProcessMessage(std::string_view frame, uint8_t id) {
  // Taken before the table, whose row for 3 serves for its name: with a null handler the frame
  // would go to the decoders of other services.
  if (id == 3) return ProcessAckReply();
  const TFrameKind* const kind = FindFrame(id);
  if (!kind) return TCustomClientProcessor::ProcessMessage(frame, id);
  if (!kind->Handler) return ToSubDecoder(m_arDecoderOfFrame[id], frame, false);
  // A connection carries orders: a frame that cannot be handled does not end it.
  CallReported(this, "TKrellClientProcessor.ProcessMessage(" + std::to_string(id) + ") : ERROR=", [&] {
    (this->*kind->Handler)(frame);
  });
}

void TKrellClientProcessor::AddDecoder(std::unique_ptr<IKrellSubDecoder> decoder,
                                       std::initializer_list<uint8_t> frameTypes,
                                       std::initializer_list<uint8_t> services) {
  // The raw pointers are taken before the move and stay good because the list keeps the decoder.
  // For a type or service named twice, the decoder added last gets the frames.
  for (const uint8_t type : frameTypes) m_arDecoderOfFrame[type] = decoder.get();
  for (const uint8_t service : services) m_arDecoderOfService[service] = decoder.get();
  m_lstSubDecoders.push_back(std::move(decoder));
}

void TKrellClientProcessor::ToSubDecoder(IKrellSubDecoder* decoder, std::string_view frame, bool isState) {
  // A type or service that no decoder was added for: its frames are dropped.
  if (!decoder) return;
  CallReported(this, "TKrellClientProcessor.ToSubDecoder : ERROR=", [&] {
    isState ? decoder->ProcessServiceState(frame) : decoder->ProcessMessage(frame);
  });
}

void TKrellClientProcessor::ProcessBrokerConnectionState(std::string_view frame) {
  // The service is the fifth byte. The cast matters where char is signed: 200 would be read as -56
  // and miss its place in the array.
  const auto service = static_cast<uint8_t>(frame[4]);
  if (service == 0 || service == 7) return m_KrellDecoder.ProcessFrame(frame);
  ToSubDecoder(m_arDecoderOfService[service], frame, true);
}

bool TKrellClientProcessor::IsReplayExchange(uint8_t nExchange) const {
  return m_ExchangeManager && m_ExchangeManager->IsReplay(nExchange);
}

// Over all connections.
static uint64_t NextArrival() {
  // One counter for all threads. The first number is 1, so 0, with which g_nRoutingLogin starts,
  // is never a login.
  static std::atomic<uint64_t> s_nArrivals = 0;
  return ++s_nArrivals;
}

void TKrellClientProcessor::BeginLogin() {
  // The clock is set before the number: whoever reads the new number and then the clock does not
  // get the earlier login's time.
  g_ClockRoutingLogin = platform::BootClock::now();
  g_nRoutingLogin = NextArrival();
}

TPositionAge TKrellClientProcessor::NextPositionAge() {
  const uint64_t arrival = NextArrival();
  constexpr double kMinutesPerDay = 1'440;
  const TDateTime now = ServerNow();
  const std::pair minute(std::floor(now * kMinutesPerDay), g_nTimeZoneServer.load());
  // The day is worked out again only when the minute or the server's time zone has changed.
  if (std::exchange(m_DayMinute, minute) != minute) {
    // A day ends at the server's midnight, at some brokers at that of universal time.
    const auto daysAt = [now](int64_t minutes) {
      const TDateTime server = AddMinutesTo(now, minutes);
      // The sum of both dates goes up by one at each of the two midnights. With a zone of -180
      // minutes, 20:59 on day 100 gives 100 + 100; at 21:00 universal time is on day 101 and the
      // sum is 201; the server's midnight makes it 202.
      return std::floor(server) + std::floor(AddMinutesTo(server, -g_nTimeZoneServer));
    };
    // Close to midnight nobody knows on which side of it an event was numbered.
    m_nDay = daysAt(-1) == daysAt(1) ? static_cast<int64_t>(daysAt(0)) : 0;
  }
  // Near midnight the day is replaced by the negative arrival number, say -57, which no other age
  // shares, so two of them never seem to be of one day. The time is 0 until the server's clock is
  // synchronized.
  return {arrival, g_nRoutingLogin, m_nDay != 0 ? m_nDay : -static_cast<int64_t>(arrival),
          m_stmLastServerTime.m_bIsSynchronized ? now : 0};
}

// Keep-alives and the end

void TKrellClientProcessor::ProcessImAlive(std::string_view frame) {
  constexpr int64_t kMuchTooLong = 2'592'000'000;  // ms
  TKrellFields fields(frame.substr(0, frame.size() - 1));
  fields.ResetPos(4);
  const auto serverTime = fields.Take<TDateTime>();
  if (fields.Failed()) return;
  const auto waited = static_cast<double>(CaptureMessageTimeMarker().m_nQueueDelay);
  // The earlier marker stays in force when the date is of no use.
  if (!IsValidDateValue(serverTime)) {
    return LogError("TKrellClientProcessor.ProcessImAlive: No date");
  }
  m_stmLastServerTime = MakeServerTimeMarker(DateTimeToServerTime(serverTime), CaptureTimeMarker());
  if (waited > kMuchTooLong) {
    LogError(Format("TKrellClientProcessor.ProcessImAlive: Mensagem em fila por muito tempo! %.0n",
                    waited * 1000));
  }
  Log(Format("TKrellClientProcessor.ProcessImAlive : %s.%.3d | TimeSpentInQueue=%.0n | CanSendMessage=%s",
             DateTimeToStr(serverTime), MillisecondOfTime(serverTime), waited * 1000,
             BoolToText(CanSendMessage())) +
      GetStatisticsText() + m_KrellDecoder.TakeStatistics());
  if (IRoteamentoManager* const routing = g_Roteamento) {
    // The manager gets a copy of its own, since the marker here changes with the next keep-alive.
    SafePostMessage(routing->GetHandle(), WM_KRELL_ALIVE,
                    std::make_unique<TServerTimeMarker>(m_stmLastServerTime));
  }
}

void TKrellClientProcessor::SendImAlive(TDateTime dtNow, std::string_view strText) {
  Send(TKrellFrame(0, dtNow));
  Log("TKrellClientProcessor.SendImAlive : " + std::string(strText));
}

void TKrellClientProcessor::SendAckRequest() {
  Send(TKrellFrame(3, GetServerDateTime()));
  if (IPingManager* const ping = PingManager()) ping->ActivateAckTimer();
}

void TKrellClientProcessor::SendCloseReason(TCloseReasonType crCloseReason, std::string_view strText) {
  constexpr size_t kMostText = 3'993;
  // The date stands in front so that cutting affects the end of the text, not the date. The log
  // below keeps the text whole.
  const std::string text =
      TextLeft(DateToLogString(m_dtLastAckReceived) + " " + std::string(strText), kMostText);
  // A failure changes only what is logged: the closing goes on.
  const bool sent = Send(TKrellFrame(2, crCloseReason, krell::LowBytesText{text}));
  Log("TKrellClientProcessor.SendCloseReason : Disconnected - " +
      std::string(sent ? "Message sent to server" : "Unable to send message to server") +
      " | Reason: " + CloseReasonToStr(crCloseReason) + " Text=" + std::string(strText));
  DropInput();
  TCustomClientProcessor::SendCloseReason(crCloseReason, strText);
}

// Sending

bool TKrellClientProcessor::Send(const TKrellFrame& frame) {
  const std::string_view bytes = frame.Bytes();
  if (bytes.empty()) LogError("TKrellClientProcessor.Send: Encode AnsiString Overflow");
  // True only when the whole frame went: 40 bytes of 100 count as a failure. Without the first
  // test an empty frame would pass, as 0 bytes of 0.
  return !bytes.empty() && SendMessageToServer(bytes) == bytes.size();
}

std::string TKrellClientProcessor::WhyNotReady() const {
  // For use when CanSend is false: on a connection that stands, the login is what is missing.
  return IsConnected() ? m_Texts.strNotLogged : m_Texts.strNotConnected;
}

}  // namespace kestro
