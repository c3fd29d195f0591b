#include "net/CustomClientProcessorU.h"

#include <algorithm>
#include <cstring>
#include <exception>
#include <utility>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "net/CustomClientU.h"

namespace kestro {
namespace {

constexpr int64_t kSecond = 1'000'000'000;
constexpr int64_t kHour = 3600 * kSecond;
constexpr int64_t kSlowCounting = 5'000'000;
constexpr int64_t kManyBytes = 10'485'760;
constexpr int64_t kManyFrames = 100'000;

std::string DecimalBytes(std::string_view bytes) {
  std::string text;
  for (const char byte : bytes) text += ' ' + std::to_string(static_cast<uint8_t>(byte));
  return text;
}

}  // namespace

TCustomClientProcessor::TCustomClientProcessor(TCustomClient& parent, BrevantiServiceType service)
    : m_Parent(parent),
      m_nstService(service),
      m_bLogged(parent.m_bLogged),
      m_bHardLogout(parent.m_bHardLogout),
      m_TimerImAlive("TCustomClientProcessor.m_TimerImAlive " + BrevantiServiceTypeToString(service)),
      m_stmLastServerTime(UnsyncServerTimeMarker()),
      m_nLastAliveSent(HighResNowNs()),
      m_Received{
          "ProcessBuffer", TStatisticType::stBytesServer, TStatisticType::stPktsServer, m_nLastAliveSent, {}},
      m_Sent{"SendMessageToServer",
             TStatisticType::stBytesClient,
             TStatisticType::stPktsClient,
             m_nLastAliveSent,
             {}} {
  m_TimerImAlive.SetEnabled(false);
  if (const auto create = g_CreateExchangeManager.load()) m_ExchangeManager = create();
}

TCustomClientProcessor::~TCustomClientProcessor() = default;

int32_t TCustomClientProcessor::GetClientIndex() const { return m_Parent.GetClientIndex(); }

void TCustomClientProcessor::Log(std::string_view text) const {
  LogConnection(text, m_nstService, GetClientIndex());
}

void TCustomClientProcessor::RunStep(std::string_view where, const std::function<void()>& step) const {
  try {
    step();
  } catch (const std::exception& error) {
    const std::string line =
        std::string(where) + " : ERROR=" + std::string(ClassName(&error)) + " : " + error.what();
    Log(line);
    TExceptionObject::SilentException(this, line);
  }
}

// Life of the thread and of its connections

void TCustomClientProcessor::ExecuteCreate() {
  m_TimerImAlive.SetInterval(static_cast<uint32_t>(m_nSendAliveInterval));
  m_TimerImAlive.SetOnTimer([this] { OnImAliveTimer(); });
  m_TimerImAlive.SetEnabled(true);
}

void TCustomClientProcessor::ExecuteDestroy() { m_TimerImAlive.SetEnabled(false); }

void TCustomClientProcessor::SessionOpened() {
  m_nBufSize = 0;
  m_bBufferError = false;
}

void TCustomClientProcessor::Connected() {
  OnImAliveTimer();
  m_TimerImAlive.SetEnabled(true);
  // The Info link tells its states itself.
  if (m_nstService != BrevantiServiceType::Info) PostConnectionState(TConnectionState::csConnectedWaiting);
  if (IPingManager* const ping = PingManager()) ping->UpdateLastRecvMsg();
  m_nLastDecodedMsg = -1;
  m_nLastDecodedMsgSize = 0;
}

void TCustomClientProcessor::Disconnect() {
  m_TimerImAlive.SetEnabled(false);
  m_bLogged = false;
  const bool marketData =
      m_nstService == BrevantiServiceType::Lumeran || m_nstService == BrevantiServiceType::Replay;
  if (marketData && m_actLastLoginResult == TLoginResultType::WrongToken) {
    m_bHardLogout = false;
    Log("TCustomClientProcessor.Disconnect: HardLogout=False");
  }
  m_nBufSize = 0;
  m_nFloodLogControl = 0;
  m_nSendImAliveMessagesCnt = m_nSendImAliveBytesCnt = 0;
  m_nProcessImAliveMessagesCnt = m_nProcessImAliveBytesCnt = 0;
  Log("TCustomClientProcessor.Disconnect");
}

IPingManager* TCustomClientProcessor::PingManager() const { return m_Parent.Ping(); }

void TCustomClientProcessor::PostConnectionState(TConnectionState state) {
  m_Parent.PostConnectionState(state);
}

// Receiving

TCustomClientProcessor::TFrame TCustomClientProcessor::VerifyBuffer(std::string_view data, int lastID) const {
  constexpr int32_t kSmallestFrame = 4;
  if (data.size() < kSmallestFrame) return {0, kMsgInvalid};
  if (data[0] != kFrameStart) {
    Log("TCustomClientProcessor.VerifyBuffer : PACOTE SEM STX");
    return Discard(data, lastID);
  }
  const auto id = static_cast<uint8_t>(data[1]);
  const int32_t length = GetMessageLength(data, id);
  if (length < kSmallestFrame - 1 || length > static_cast<int32_t>(kMaxFrameSize)) {
    Log("TCustomClientProcessor.VerifyBuffer: ID FORA DO PROTOCOLO : " + std::to_string(id) +
        " Count:" + std::to_string(length) + " Length:" + std::to_string(data.size()));
    return Discard(data, id);
  }
  if (static_cast<size_t>(length) > data.size()) return {0, kMsgInvalid};
  if (data[static_cast<size_t>(length) - 1] != kFrameEnd) {
    Log("TCustomClientProcessor.VerifyBuffer: PACOTE SEM ETX:" + std::to_string(id));
    return Discard(data, id);
  }
  return {static_cast<size_t>(length), id};
}

TCustomClientProcessor::TFrame TCustomClientProcessor::Discard(std::string_view data, int id) const {
  Log("TCustomClientProcessor.VerifyBuffer: MENSAGEM DESCARTADA ID:" + std::to_string(id));
  const size_t start = data.find(kFrameStart);
  return {start == data.npos ? data.size() : std::max<size_t>(start, 1), kMsgInvalid};
}

// Answers when the frame was done. The next one counts from there: reading the clock takes longer than most
// frames.
int64_t TCustomClientProcessor::Dispatch(std::string_view frame, uint8_t id, int64_t start) {
  ProcessMessage(frame, id);
  const int64_t end = platform::CoarseNanoseconds();
  const int64_t elapsed = end - start;
  if (elapsed > m_nSlowMessage) ReportSlowMessage(id, elapsed);
  ++m_nSendImAliveMessagesCnt;
  ++m_nProcessImAliveMessagesCnt;
  MessageTime& time = m_arMessageTimeHistogram[id];
  time.nTime += elapsed;
  ++time.nCount;
  time.nBytes += static_cast<int64_t>(frame.size());
  m_nLastDecodedMsg = id;
  m_nLastDecodedMsgSize = frame.size();
  return end;
}

std::string_view TCustomClientProcessor::GetHandlerName(uint8_t) const { return ClassName(this); }

void TCustomClientProcessor::ReportSlowMessage(uint8_t id, int64_t elapsed) const {
  LogPerformance(std::string(GetHandlerName(id)) + ".ProcessMessage(" + GetMessageName(id) + ") : ", elapsed,
                 ServiceToPerformanceLogType(m_nstService), false, GetClientIndex());
}

void TCustomClientProcessor::ProcessBuffer() {
  if (!m_Socket) return;
  const size_t received = m_Socket->Receive(m_Buffer.data() + m_nBufSize, m_Buffer.size() - m_nBufSize);
  if (m_bBufferError || received + m_nBufSize == 0) return;
  m_nBufSize += received;
  m_nProcessImAliveBytesCnt += static_cast<int64_t>(received);
  m_nSendImAliveBytesCnt += static_cast<int64_t>(received);

  IPingManager* const ping = PingManager();
  if (ping) ping->UpdateLastRecvMsg();
  int64_t now = platform::CoarseNanoseconds();
  size_t position = 0;
  bool dispatched = false;
  int id = kMsgInvalid;
  try {
    // A handler may end the connection, and with it empty the buffer.
    while (position < m_nBufSize && !m_bBufferError) {
      const std::string_view data(m_Buffer.data() + position, m_nBufSize - position);
      const TFrame frame = VerifyBuffer(data, id);
      id = frame.nMessageID;
      if (frame.nLength == 0) {
        if (!dispatched && data.size() < 4) {
          Log("TCustomClientProcessor.ProccessBuffer : Tamanho inválido - Buffer recebido: " +
              DecimalBytes(data));
        }
        break;
      }
      if (id != kMsgInvalid) {
        const auto messageID = static_cast<uint8_t>(id);
        now = Dispatch(data.substr(0, frame.nLength), messageID, now);
        dispatched = true;
        CountFrame(m_Received, messageID, frame.nLength, now);
      } else if (!dispatched) {
        // What the buffer holds may be secret: the report names the place, not the content.
        CloseOnBadData(TCloseReasonType::crBufferCorrupted, id, "ERROR=BufferCorrupted",
                       "Buffer corrompido(" + std::to_string(position) + "): LastMsg " +
                           std::to_string(m_nLastDecodedMsg) + " - " + std::to_string(m_nLastDecodedMsgSize) +
                           " : " + DecimalBytes(data.substr(0, 4)));
        break;
      }
      position += frame.nLength;
    }
  } catch (const std::exception& error) {
    const std::string message = error.what();
    const std::string line =
        "TCustomClientProcessor.ProccessBuffer : MsgID=" + std::to_string(id) + " ERROR=" + message;
    CloseOnBadData(TCloseReasonType::crBufferException, id,
                   "ERROR=" + std::string(ClassName(&error)) + " : " + message,
                   line + " Service=" + BrevantiServiceTypeToString(m_nstService));
  }

  if (!m_Socket || m_Socket->BytesWaiting() == 0 || m_bBufferError) BufferDone();
  if (ping) ping->UpdateLastRecvMsg();
  position = std::min(position, m_nBufSize);
  const bool stuck = position == 0 && m_nBufSize == m_Buffer.size();
  m_nBufSize = m_bBufferError || stuck ? 0 : m_nBufSize - position;
  std::memmove(m_Buffer.data(), m_Buffer.data() + position, m_nBufSize);
  VerifyLastAliveSent();
}

void TCustomClientProcessor::CloseOnBadData(TCloseReasonType reason, int id, const std::string& logText,
                                            const std::string& reportText) {
  DropInput();
  Log("TCustomClientProcessor.ProccessBuffer : MsgID=" + std::to_string(id) + " " + logText);
  TExceptionObject::SilentException(this, reportText);
  SendCloseReason(reason);
  if (m_Socket) m_Socket->CloseDelayed();
}

void TCustomClientProcessor::ProcessMessage(std::string_view, uint8_t id) {
  Log("TCustomClientProcessor.ProcessMessage(" + GetMessageName(id) + ") :  ERROR: Unknown Message");
}

int32_t TCustomClientProcessor::WordLength(std::string_view data) {
  constexpr int32_t kSmallest = 5;
  const int32_t length = static_cast<uint8_t>(data[2]) | static_cast<uint8_t>(data[3]) << 8;
  return length < kSmallest ? -1 : length;
}

std::string TCustomClientProcessor::GetMessageName(uint8_t id) const {
  return id == kMsgInvalid ? "MsgInvalid" : std::to_string(id);
}

// Sending

size_t TCustomClientProcessor::SendMessageToServer(std::string_view frame) {
  if (frame.empty()) return 0;  // it could not be made
  size_t sent = 0;
  if (m_Socket && m_Socket->State() == platform::SocketState::Connected) {
    sent = m_Socket->Send(frame);
    m_TimerImAlive.SetEnabled(true);
    m_TimerImAlive.Restart();
  }
  if (frame.size() > 1) CountFrame(m_Sent, static_cast<uint8_t>(frame[1]), sent, HighResNowNs());
  return sent;
}

bool TCustomClientProcessor::CanSendMessage() const {
  return m_Socket && m_Socket->State() == platform::SocketState::Connected && m_bLogged;
}

void TCustomClientProcessor::ProcessAckReply() {
  Log("TCustomClientProcessor.ProcessAckReply");
  m_dtLastAckReceived = GetServerDateTime();
  if (IPingManager* const ping = PingManager()) ping->AckReply();
}

void TCustomClientProcessor::SendCloseReason(TCloseReasonType crCloseReason, std::string_view) {
  if (crCloseReason == TCloseReasonType::crExecute) return;
  const auto [host, ip] = m_Parent.CurrentServer();
  const std::string address = m_Parent.ServerAddress(), port = m_Parent.ServerPort();
  const std::string service = BrevantiServiceTypeToString(m_nstService),
                    reason = CloseReasonToStr(crCloseReason);
  ComponentSendStatistic(TStatisticType::stCloseReason, reason, service, host + " " + address + " " + port);
  LogError("TCustomClientProcessor.SendCloseReason : " + reason + " Servico: " + service +
           (host.empty() || host == ip ? "" : " Load Balancer: " + host) + " Endereco: " + address + " " +
           port);
}

// Logging in

void TCustomClientProcessor::SetLoginRec(const LoginRec& login) {
  Log("TCustomClientProcessor.SetLoginRec");
  m_LoginRec = login;
}

void TCustomClientProcessor::SetHardLogin() {
  m_bHardLogout = false;
  m_bHardLogin = true;
}

void TCustomClientProcessor::DoHardLogin() {
  SetHardLogin();
  DoLogIn();
  m_bHardLogin = false;
}

// Keep-alive

void TCustomClientProcessor::OnImAliveTimer() {
  // A server that only answers keep-alives is silent for a whole interval, and healthy.
  const int64_t silenceLimit = std::max(m_nSilenceLimit, int64_t{m_nSendAliveInterval} + 15'000) * 1'000'000;
  if (HighResNowNs() - m_Parent.LastSocketData() > silenceLimit) {
    m_Parent.Reconnect(false);
    Log("TCustomClientProcessor.OnImAliveTimer: Reconnect");
    return;
  }
  const TDateTime now = Now();
  const std::string text =
      Format("%s.%.3d CanSendMessage=%s ProcessedMessages=%d ProcessedBytes=%d",
             FormatDateTime(GetFormatSettings().LongTimeFormat, now), MillisecondOfTime(now),
             BoolToText(CanSendMessage()), m_nSendImAliveMessagesCnt, m_nSendImAliveBytesCnt);
  SendImAlive(now, text);
  m_nLastAliveSent = HighResNowNs();
  m_nSendImAliveMessagesCnt = m_nSendImAliveBytesCnt = 0;
}

void TCustomClientProcessor::VerifyLastAliveSent() {
  if (HighResNowNs() - m_nLastAliveSent <= int64_t{m_nSendAliveInterval} * 1'000'000) return;
  OnImAliveTimer();
  m_TimerImAlive.Restart();
}

TDateTime TCustomClientProcessor::GetServerDateTime() const {
  return ServerTimeToDateTime(m_stmLastServerTime.ServerTimeAt(platform::MillisecondTicks()));
}

// Statistics

void TCustomClientProcessor::CountFrame(TFrameTraffic& traffic, uint8_t id, size_t bytes, int64_t now) {
  if (!m_bDoCountBytes) return;
  traffic.arMessages[id].nBytes += static_cast<int64_t>(bytes);
  ++traffic.arMessages[id].nFrames;
  if (now - traffic.nHourStart > kHour) ReportTraffic(traffic, now);
}

void TCustomClientProcessor::ReportTraffic(TFrameTraffic& traffic, int64_t now) {
  const std::string prefix = "TCustomClientProcessor." + std::string(traffic.strCaller) + " : ";
  const std::string service = BrevantiServiceTypeToString(m_nstService);
  const PerformanceLogType type = ServiceToPerformanceLogType(m_nstService);
  const int64_t start = HighResNowNs();
  traffic.nHourStart = now;
  for (size_t id = 0; id < std::size(traffic.arMessages); ++id) {
    const auto [bytes, frames] = std::exchange(traffic.arMessages[id], {});
    if (bytes < kManyBytes && frames <= kManyFrames) continue;
    const std::string number = std::to_string(id);
    ComponentSendStatistic(traffic.stBytes, service, number, std::to_string(bytes));
    ComponentSendStatistic(traffic.stFrames, service, number, std::to_string(frames));
    LogPerformance(
        prefix + "MsgID=" + number + " Bytes=" + std::to_string(bytes) + " Pkts=" + std::to_string(frames), 0,
        type, false, GetClientIndex());
  }
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed <= kSlowCounting) return;
  m_bDoCountBytes = false;
  LogPerformance(prefix + "TurnOffByteStats ", elapsed, type, false, GetClientIndex());
}

std::string TCustomClientProcessor::GetStatisticsText() {
  std::string text = Format(" ProcessedMessages=%d ProcessedBytes=%d | ", m_nProcessImAliveMessagesCnt,
                            m_nProcessImAliveBytesCnt);
  if (m_Socket) {
    text += Format("Socket: ReceivedBytes=%d WrittenBytes=%d InBufferNotReceivedBytes=%d",
                   m_Socket->BytesRead(), m_Socket->BytesWritten(), m_Socket->BytesWaiting());
  }
  for (size_t id = 0; id < m_arMessageTimeHistogram.size(); ++id) {
    const MessageTime time = std::exchange(m_arMessageTimeHistogram[id], {});
    if (time.nCount == 0) continue;
    const double total = static_cast<double>(time.nTime) / 1000;
    text += "\r\n" + GetMessageName(static_cast<uint8_t>(id)) +
            Format(": Total=%.0n (%d) Avg=%.0n Bytes=%d", total, time.nCount,
                   total / static_cast<double>(time.nCount), time.nBytes);
  }
  m_nProcessImAliveMessagesCnt = m_nProcessImAliveBytesCnt = 0;
  return text;
}

std::unique_ptr<TLoginFailRec> TCustomClientProcessor::GetLoginFailInfo(TLoginResultType result) const {
  return std::make_unique<TLoginFailRec>(TLoginFailRec{.actResult = result,
                                                       .nstService = m_nstService,
                                                       .nClientIndex = GetClientIndex(),
                                                       .bWasLogged = m_bWasLogged,
                                                       .bLogged = m_bLogged,
                                                       .bHardLogout = m_bHardLogout,
                                                       .bHardLogin = m_bHardLogin});
}

std::string TCustomClientProcessor::GetLoginLogText(std::string_view machineID) const {
  return " MachineID=" + std::string(machineID) + " HardLogin=" + BoolToText(m_bHardLogin) +
         m_LoginRec.ToString();
}

std::string TCustomClientProcessor::GetStateText() const {
  return " SocketState=" + (m_Socket ? SocketStateToStr(m_Socket->State()) : "nil") +
         " Logged=" + BoolToText(m_bLogged);
}

std::array<uint8_t, 4> TCustomClientProcessor::GetFileVersionBytes() {
  std::array<uint8_t, 4> version{};
  const std::vector<std::string> parts = SplitText(GetProgramVersion(), '.');
  for (size_t part = 0; part < std::min(parts.size(), version.size()); ++part) {
    version[part] = static_cast<uint8_t>(TextToInt32(parts[part]).value_or(0));
  }
  return version;
}

bool TCustomClientProcessor::CanLogFlood() {
  ++m_nFloodLogControl;
  return m_nFloodLogControl < 1000 || m_nFloodLogControl % 100 == 0;
}

}  // namespace kestro
