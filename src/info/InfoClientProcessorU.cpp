#include "info/InfoClientProcessorU.h"

#include <algorithm>
#include <utility>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"
#include "info/InfoClientU.h"
#include "logging/ExceptionObjectU.h"
#include "net/LoginManagerU.h"

namespace kestro {
namespace {

constexpr uint8_t kLastMessage = 46;
constexpr int64_t kLongestQueueDelay = 2'592'000'000;  // ms

}  // namespace

struct TInfoClientProcessor::TMessageInfo {
  uint8_t nID;
  std::string_view strName;                                       // empty: the number
  void (TInfoClientProcessor::*Handler)(TProtocolFieldDecoder&);  // null: belongs to a decoder
};

const TInfoClientProcessor::TMessageInfo* TInfoClientProcessor::FindMessage(uint8_t id) {
  using T = TInfoClientProcessor;
  static constexpr TMessageInfo kMessages[] = {
      {0, "MsgFromInfoImAlive", &T::ProcessImAlive},
      {1, "MsgFromInfoLoginResult", &T::ProcessLoginResult},
      {2, "MsgFromInfoLogout", &T::ProcessLogout},
      {3, "MsgFromInfoAckReply", nullptr},
      {5, "MsgFromInfoAgentsFile", nullptr},
      {6, "MsgFromInfoAfterFile", nullptr},
      {7, "MsgFromInfoTimezoneFile", nullptr},
      {8, "MsgFromInfoServerConfigFile", nullptr},
      {9, "MsgFromInfoHolidayFile", nullptr},
      {10, "MsgFromInfoQuotationGridFile", nullptr},
      {11, "MsgFromInfoLogRequest", nullptr},
      {12, "MsgFromInfoPasswordChange", &T::ProcessPasswordChange},
      {13, "MsgFromInfoPasswordRecover", &T::ProcessPasswordRecover},
      {15, "MsgFromInfoYoutubeLive", &T::Ignore},
      {16, "MsgFromInfoRecommendationService", nullptr},
      {17, "MsgFromInfoServiceState", &T::ProcessServiceState},
      {18, "MsgFromClientNews", nullptr},
      {19, "MsgFromInfoProfileMessage", nullptr},
      {20, "MsgFromInfoMarketHoursFileByExchange", nullptr},
      {21, "MsgFromInfoTradingRoomMessage", nullptr},
      {22, "MsgFromInfoNotificationCenterMessage", nullptr},
      {24, "MsgFromInfoShopMessage", nullptr},
      {25, "MsgSefiraResponse", nullptr},
      {26, "MsgInfoAlarmRequest", nullptr},
      {27, "MsgToClientLoginCount", nullptr},
      {28, "MsgToClientSSOTOken", &T::ProcessSSOToken},
      {29, "MsgFromInfoLogPacketAck", nullptr},
      {30, "MsgFromInfoShowNps", &T::ProcessShowNps},
      {31, "MsgFromInfoStrategyStoreMessage", nullptr},
      {32, "MsgFromInfoEventsCalendarMessage", nullptr},
      {33, "MsgToClientCreateToken", &T::ProcessCreateToken},
      {41, "", &T::ProcessHardlogout},
  };
  const auto found = std::ranges::find(kMessages, id, &TMessageInfo::nID);
  return found != std::end(kMessages) ? found : nullptr;
}

TInfoClientProcessor::TInfoClientProcessor(TInfoClient& parent)
    : TCustomClientProcessor(parent, BrevantiServiceType::Info),
      m_LoginTimeout("TInfoClientProcessor.m_LoginTimeout") {
  m_LoginTimeout.SetEnabled(false);
  m_nSendAliveInterval = 60'000;
  m_nSlowMessage = 30'000'000;
}

TInfoClientProcessor::~TInfoClientProcessor() = default;

TInfoClient& TInfoClientProcessor::Client() { return static_cast<TInfoClient&>(m_Parent); }

// Decoders and requests

void TInfoClientProcessor::AddDecoder(std::unique_ptr<IInfoDecoder> decoder,
                                      std::initializer_list<uint8_t> messageIDs, TInfoService service) {
  for (const uint8_t id : messageIDs) m_arDecoderOfMessage[id] = decoder.get();
  if (service != kNoInfoService) m_arDecoderOfService[static_cast<uint8_t>(service)] = decoder.get();
  m_lstDecoders.push_back(std::move(decoder));
}

void TInfoClientProcessor::ForEachDecoder(std::string_view step,
                                          const std::function<void(IInfoDecoder&)>& call) {
  const std::string where = "TInfoClientProcessor." + std::string(step);
  for (const auto& decoder : m_lstDecoders) RunStep(where, [&] { call(*decoder); });
}

void TInfoClientProcessor::ReportBadFrame(std::string_view decoder, std::string_view frame) const {
  LogError(std::string(decoder) + " : Bad frame | MsgID=" + std::to_string(static_cast<uint8_t>(frame[1])) +
           " Length=" + std::to_string(frame.size()));
}

// Life of the thread and of its connections

void TInfoClientProcessor::ExecuteCreate() {
  TCustomClientProcessor::ExecuteCreate();
  m_LoginTimeout.SetInterval(m_nLoginLimit);
  m_LoginTimeout.SetOnTimer([this] { OnLoginTimeoutProc(); });
  ForEachDecoder("ExecuteCreate", [](IInfoDecoder& decoder) { decoder.ExecuteCreate(); });
}

void TInfoClientProcessor::ExecuteDestroy() {
  m_LoginTimeout.SetEnabled(false);
  ForEachDecoder("ExecuteDestroy", [](IInfoDecoder& decoder) { decoder.ExecuteDestroy(); });
  TCustomClientProcessor::ExecuteDestroy();
}

void TInfoClientProcessor::Connected() {
  TCustomClientProcessor::Connected();
  PostConnectionState(TConnectionState::csConnectedWaiting);
  if (const auto request = std::exchange(m_WaitingPassword, nullptr)) {
    request->strNewPassword.empty() ? SendRecoverPassword(*request) : SendChangePassword(*request);
    if (!m_bLogged) m_bHardLogout = true;  // the user has yet to log in
  } else {
    DoLogIn();
  }
  ForEachDecoder("Connected", [](IInfoDecoder& decoder) { decoder.Connected(); });
  if (IPingManager* const ping = PingManager()) ping->TestIpv6Connectivity();
  Log("TInfoClientProcessor.Connected | BypassRetry=" + BoolToText(m_BypassRetry));
}

void TInfoClientProcessor::Disconnect() {
  TCustomClientProcessor::Disconnect();
  m_LoginTimeout.SetEnabled(false);  // it is not to end the next connection
  m_bWaitingToken = false;
  ForEachDecoder("Disconnect", [](IInfoDecoder& decoder) { decoder.Disconnect(); });
}

// Messages

int32_t TInfoClientProcessor::GetMessageLength(std::string_view data, uint8_t id) const {
  return id <= kLastMessage ? WordLength(data) : -1;
}

std::string TInfoClientProcessor::GetMessageName(uint8_t id) const {
  const TMessageInfo* const message = FindMessage(id);
  return message && !message->strName.empty() ? std::string(message->strName)
                                              : TCustomClientProcessor::GetMessageName(id);
}

void TInfoClientProcessor::ProcessMessage(std::string_view frame, uint8_t id) {
  if (id == 3) return ProcessAckReply();
  if (IInfoDecoder* const decoder = m_arDecoderOfMessage[id]) return decoder->ProcessMessage(frame);
  const TMessageInfo* const message = FindMessage(id);
  if (!message || !message->Handler) return TCustomClientProcessor::ProcessMessage(frame, id);
  TProtocolFieldDecoder fields = FieldsOf(frame);
  (this->*message->Handler)(fields);
  if (fields.Failed()) ReportBadFrame("TInfoClientProcessor.ProcessMessage", frame);
}

void TInfoClientProcessor::ProcessImAlive(TProtocolFieldDecoder& fields) {
  const TDateTime serverTime = fields.GetDateTimeFromBuffer();
  if (fields.Failed()) return;
  const TMessageTimeMarker marker = CaptureMessageTimeMarker();
  m_stmLastServerTime = MakeServerTimeMarker(DateTimeToServerTime(serverTime), marker);
  const double delay = static_cast<double>(marker.m_nQueueDelay) * 1000;
  if (marker.m_nQueueDelay > kLongestQueueDelay) {
    LogError(Format("TInfoClientProcessor.ProcessImAlive: Mensagem em fila por muito tempo! %.0n", delay));
  }
  Log(Format("TInfoClientProcessor.ProcessImAlive : %s.%.3d | TimeSpentInQueue=%.0n | CanSendMessage=%s",
             DateTimeToStr(serverTime), MillisecondOfTime(serverTime), delay, BoolToText(CanSendMessage())) +
      GetStatisticsText());
}

void TInfoClientProcessor::SendImAlive(TDateTime dtNow, std::string_view strText) {
  Send(TFrameWriter(0).Double(dtNow).Finish());
  Log("TInfoClientProcessor.SendImAlive : " + std::string(strText));
}

void TInfoClientProcessor::SendAckRequest() {
  Send(TFrameWriter(3).Double(GetServerDateTime()).Finish());
  if (IPingManager* const ping = PingManager()) ping->ActivateAckTimer();
}

void TInfoClientProcessor::SendCloseReason(TCloseReasonType crCloseReason, std::string_view strText) {
  const std::string text = DateTimeToStr(m_dtLastAckReceived) + " " + std::string(strText);
  const bool sent = Send(TFrameWriter(2).Byte(static_cast<uint8_t>(crCloseReason)).Text8(text).Finish());
  Log("TInfoClientProcessor.SendCloseReason : Disconnected - " +
      std::string(sent ? "Message sent to server" : "Unable to send message to server") +
      " | Reason: " + CloseReasonToStr(crCloseReason) + " Text=" + std::string(strText));
  m_nDelayLogout = HighResNowNs();
  TCustomClientProcessor::SendCloseReason(crCloseReason, strText);
}

void TInfoClientProcessor::ProcessLogout(TProtocolFieldDecoder& fields) {
  const uint8_t answer = fields.GetByteFromBuffer();
  SafePostMessage(g_LoginManagerHandle, WM_LOGOUT);
  const int64_t delay = (HighResNowNs() - m_nDelayLogout) / 1'000'000;
  Log("TInfoClientProcessor.ProcessLogout: CloseReason=" + LoginAnswerToStr(answer) +
      " Delay=" + std::to_string(delay) + "ms");
}

void TInfoClientProcessor::ProcessHardlogout(TProtocolFieldDecoder& fields) {
  fields.GetByteFromBuffer();
  const auto result = static_cast<TLoginResultType>(fields.GetByteFromBuffer());
  const std::string message = fields.GetText8();
  if (fields.Failed()) return;
  Log("TInfoClientProcessor.ProcessHardlogout : HardLogoutResult=" + LoginResultToStr(result) +
      " Message=" + message);
  m_bHardLogout = true;
  SafePostMessage(g_LoginManagerHandle, WM_HARD_LOGOUT,
                  std::make_unique<THardLogoutRec>(THardLogoutRec{.nstService = m_nstService,
                                                                  .nClientIndex = GetClientIndex(),
                                                                  .actResult = result,
                                                                  .strMessage = message}));
}

void TInfoClientProcessor::ProcessServiceState(TProtocolFieldDecoder& fields) {
  const uint8_t service = fields.GetByteFromBuffer();
  const auto state = static_cast<TServiceConnectionStatus>(fields.GetByteFromBuffer());
  if (fields.Failed()) return;
  if (IInfoDecoder* const decoder = m_arDecoderOfService[service]) decoder->ConnectionStatusChanged(state);
  Log("TInfoClientProcessor.ProcessServiceState : " +
      InfoServiceToString(static_cast<TInfoService>(service)) + " State=" + ConnectionStatusToStr(state));
}

void TInfoClientProcessor::SendChangeLanguage(TKestroLanguage language) {
  constexpr uint8_t kLanguageRequest = 2, kVersion = 18;
  Send(TFrameWriter(24).Byte(kLanguageRequest).Byte(kVersion).Word(static_cast<uint16_t>(language)).Finish());
}

}  // namespace kestro
