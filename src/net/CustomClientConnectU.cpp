// The cycle of connections: attempts, time limits, what follows a close, and how long to wait then.
#include <algorithm>

#include "core/ComponentStatisticWriterU.h"
#include "core/Format.h"
#include "core/MessageUtilsU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "net/CustomClientU.h"
#include "platform/Machine.h"

namespace kestro {
namespace {

// In nanoseconds, to match HighResNowNs; the timer intervals in this code are milliseconds.
constexpr int64_t kSecond = 1'000'000'000;
constexpr std::chrono::milliseconds kRetryPause{100};
constexpr int32_t kLookupLimit = 15'000;  // milliseconds

std::string DescribeAdapter(const platform::NetworkAdapter& adapter) {
  using enum platform::NetworkAdapter::Kind;
  const std::string_view kind = adapter.kind == Ethernet   ? "Ethernet (6)"
                                : adapter.kind == Wireless ? "Wifi (71)"
                                                           : "Other (0)";
  return " | Type=" + std::string(kind) + " | IP=" + adapter.address + " | Description=" + adapter.name +
         " | Subnet=" + adapter.subnet + " | Gateway=" + adapter.gateway + " | MAC=" + adapter.mac +
         " | Name=" + adapter.name;
}

}  // namespace

// One timer serves as the limit for the address lookup, the limit for the attempt and the pause
// before the next try. Arming it replaces whatever it was measuring, and the restart makes the
// time count from now. OnTimerProc later reads the interval to tell what has run out.
void TCustomClient::ArmAliveTimer(int32_t interval) {
  m_AliveTimer.SetInterval(static_cast<uint32_t>(interval));
  m_AliveTimer.SetEnabled(true);
  m_AliveTimer.Restart();
}

void TCustomClient::BuildSocket() {
  // Adapters are listed at most once in 60 seconds, however often the socket is rebuilt.
  if (m_nstService == BrevantiServiceType::Info && HighResNowNs() - m_nLastAdapterLog >= 60 * kSecond) {
    m_nLastAdapterLog = HighResNowNs();
    for (const platform::NetworkAdapter& adapter : platform::GetNetworkAdapters()) {
      Log("TCustomClient.BuildSocket : GetInfo" + DescribeAdapter(adapter));
    }
  }
  // The handlers capture this, so the client must outlive the socket's events. The processor holds
  // a plain pointer to the socket and has to be given the new one below, since the old socket is
  // destroyed by this assignment.
  m_Socket = std::make_unique<platform::Socket>(platform::SocketEvents{
      .connected = [this](int error) { FWSocketSessionConnected(error); },
      .handshakeDone = [this](const platform::TlsPeer& peer) { FWSocketSslHandshakeDone(peer); },
      .data = [this] { FWSocketDataAvailable(); },
      .closed = [this](int error) { FWSocketSessionClosed(error); },
      .dialling = [this] { ArmAliveTimer(AttemptLimit()); },
      .stateChanged =
          [this](platform::SocketState before, platform::SocketState now) {
            Log("TCustomClient.FWSocketChangeState: Old=" + SocketStateToStr(before) +
                " New=" + SocketStateToStr(now));
          },
      .proxyAnswered =
          [this](int code, const std::string& text) {
            const bool http = m_Socket->Target().proxy.kind == platform::ProxyKind::Http;
            // An HTTP proxy reports an open tunnel with 200, the other kinds with 0.
            const bool opened = code == (http ? 200 : 0);
            Log(opened ? "TCustomClient.FWHttpTunnelConnected : " + std::to_string(code)
                       : "TCustomClient.FWHttpTunnelError : " + std::to_string(code) + " Error:" + text);
          },
      .failed =
          [this](std::exception_ptr error) {
            try {
              std::rethrow_exception(error);
            } catch (const std::exception& exception) {
              FWSocketBgException(exception);
            }
          },
  });
  ConfigureSocket();
  m_Processor->SetSocket(m_Socket.get());
  Log("TCustomClient.BuildSocket:" + GetSocketStateText());
}

// Attempts

void TCustomClient::PostConnect(int64_t waits, std::chrono::milliseconds delay) {
  platform::Message message;
  message.id = WM_CONNECT;
  message.wParam = waits;
  platform::PostToThreadDelayed(ThreadID(), std::move(message), delay);
}

// Starts an attempt only from a closed socket. Otherwise it looks again every 100 ms until the
// count is used up: with 50 waits that is about five seconds for an old connection to finish
// closing.
void TCustomClient::HandleClientConnect(int64_t waits) {
  if (Terminating() || !m_Socket) return Log("TCustomClient.HandleClientConnect out" + GetSocketStateText());
  if (m_Socket->State() == platform::SocketState::Closed) {
    if (!m_bHardLogout) return StartAttempt();
    return Log("TCustomClient.HandleClientConnect: Staying disconnected on HardLogout");
  }
  if (Connected()) m_nConAttempts = m_nConnectionTries = 0;
  Log("TCustomClient.HandleClientConnect " +
      std::string(Connected() ? "connected : " + std::to_string(waits) + " : " : "not closed : ") +
      GetSocketStateText());
  if (waits > 0) PostConnect(waits - 1, kRetryPause);  // it may be on its way to close
}

int32_t TCustomClient::AttemptLimit() const {
  // StartAttempt raises the counter before it dials, so attempts 1 to 5 get 800 ms and the sixth
  // and later ones 2000 ms, unless a manual timeout is set.
  return m_nManualConnectionTimeout.value_or(m_nConAttempts <= 5 ? 800 : 2000);
}

void TCustomClient::StartAttempt() {
  // A pause or limit still running must not fire in the middle of the new attempt.
  m_AliveTimer.SetEnabled(false);
  try {
    // At 10 failed attempts the Info client returns to the default servers. This comes before the
    // first priority step, which needs at least 12, and before Count is read, so the round is
    // measured on the list then in force.
    if (m_nstService == BrevantiServiceType::Info && m_nConAttempts == 10) {
      m_ServerManager->ResetToDefault();
      InitializeServerIndex();
    }
    // A round is two tries for each server, but at least 12: 4 servers give 12, 8 servers give 16.
    // The priority then rises at attempts 16, 32 and so on.
    const int32_t round = std::max(2 * m_ServerManager->Count(), 12);
    if (m_nConAttempts >= round && m_nConAttempts % round == 0) {
      m_ServerManager->IncreasePriority();
      ResizeUsedServers();
    }
    UpdateServerIndex();
    ConfigureSocket();
    ++m_nConAttempts;
    m_nConnectionTries = 0;
    Log("TCustomClient.HandleClientConnect: AliveTimer Interval=" + std::to_string(AttemptLimit()));
    PostConnectionState(TConnectionState::csConnecting);
    // Armed before Connect, so that a lookup without an answer ends too. The dialling event then
    // replaces it with AttemptLimit.
    ArmAliveTimer(kLookupLimit);  // the attempt's own limit begins with the address
    m_Socket->Connect();
    Log("TCustomClient.HandleClientConnect: HardLogout=" + BoolToText(m_bHardLogout) + GetSocketStateText());
  } catch (const std::exception& error) {
    ReportError("HandleClientConnect :", error);
    // No close event can be relied on after a failure here, so the pause that leads to the next
    // attempt is armed directly.
    ControlLoopReconnection();
  }
}

void TCustomClient::OnTimerProc() {
  // The interval is the only sign of what ran out, so the receive interval has to differ from the
  // other limits and pauses to be recognised.
  const bool receiveTimeout = m_AliveTimer.Interval() == static_cast<uint32_t>(m_nRcvAliveInterval);
  m_AliveTimer.SetEnabled(false);
  Log("TCustomClient.OnTimerProc : AliveTimer:  Interval=" + std::to_string(m_AliveTimer.Interval()) +
      " Disconnected by Timeout");
  m_Processor->ClearLogging();
  if (!m_bHardLogout) {
    // After a close, AfterCloseSocket has left its reason here, and this timer marks the end of
    // the pause. Taking the reason out means that a later timeout is not reported with it. If none
    // was left, the interval decides.
    TCloseReasonType reason = std::exchange(m_crCloseReason, TCloseReasonType::crUnknown);
    if (reason == TCloseReasonType::crUnknown) {
      reason = receiveTimeout ? TCloseReasonType::crDisconnectAlive : TCloseReasonType::crReconnectConnection;
    }
    Guard("OnTimerProc :", [&] { m_Processor->SendCloseReason(reason); });
  }
  DoReconnect(false);
}

void TCustomClient::Reconnect(bool bIsPingReconnect) {
  // The flag is captured by value, so the task does not depend on the caller's frame.
  OnClientThread([this, bIsPingReconnect] { DoReconnect(bIsPingReconnect); });
}

// Moves the cycle on by one step. A closed socket gets a WM_CONNECT, which HandleClientConnect
// turns into an attempt. An open one is only closed: its close event runs AfterCloseSocket, which
// arms the pause, and OnTimerProc then comes back here with the socket closed. After a hard logout
// neither happens. The ping flag affects only the log text.
void TCustomClient::DoReconnect(bool pingReconnect) {
  m_nLastSocketData = HighResNowNs();
  if (Terminating() || !m_Socket) return;
  std::string text = GetSocketStateText() + " PingReconnect=" + BoolToText(pingReconnect) +
                     " HardLogout=" + BoolToText(m_bHardLogout);
  const bool closed = m_Socket->State() == platform::SocketState::Closed;
  if (m_bHardLogout) {
    text += closed ? " | Staying disconnected on HardLogout" : " | Keeping connection open on HardLogout";
  } else if (closed) {
    text += " | PostConnect";
    ++m_nConnectionTries;
    PostConnect(50);
  } else {
    text += " | CloseDelayed SocketValid=True Socket=" + std::to_string(m_Socket->Handle());
    m_Socket->CloseDelayed();
  }
  Log("TCustomClient.Reconnect:" + text);
  LogAliveTimer("Reconnect");
}

// The thread always makes the attempt when the request reaches it, never the caller.
void TCustomClient::LogAliveTimer(std::string_view caller) const {
  Log(Format("TCustomClient.%s: AliveTimer Interval=%d Tries=%d Direct=False", caller,
             m_AliveTimer.Interval(), m_nConnectionTries));
}

void TCustomClient::Connect() {
  OnClientThread([this] {
    if (Terminating() || !m_Socket) return;
    Log("TCustomClient.Connect" + GetSocketStateText());
    WantConnection();
    if (!Connected()) {
      ++m_nConnectionTries;
      // The socket may still be closing, so the request carries 50 waits instead of expecting a
      // closed socket at once.
      PostConnect(50);
    }
    LogAliveTimer("Connect");
  });
}

void TCustomClient::Disconnect() {
  OnClientThread([this] {
    if (Terminating() || !m_Socket) return;
    // Set before the close, so that a WM_CONNECT already queued finds the flag and stays
    // disconnected. The close may still arm the pause, but when it ends OnTimerProc sends no
    // reason and DoReconnect posts no attempt.
    m_bHardLogout = true;
    m_Socket->CloseDelayed();
    Log("TCustomClient.Disconnect");
  });
}

// After the end of a connection

void TCustomClient::FWSocketError(int error) const {
  if (error == 0) return;
  Log("TCustomClient.FWSocketError : " + std::to_string(error) + " : " + GetSocketStateText());
}

void TCustomClient::FWSocketSessionClosed(int error) {
  FWSocketError(error);
  const std::string tlsErrors =
      error != 0 && !m_Socket->TlsErrors().empty() ? "SSLError=" + m_Socket->TlsErrors() : "";
  const std::string proxy = m_Socket->ProxyStatus() == 0 ? "" : std::to_string(m_Socket->ProxyStatus());
  Log(Format(
      "TCustomClient.FWSocketSessionClosed : Disconnected %d : %s Bytes Sent=%d Rcvd=%d TunnelResponse:%s %s",
      error, GetSocketStateText(), m_Socket->BytesWritten(), m_Socket->BytesRead(), proxy, tlsErrors));
  AfterCloseSocket(error);
}

// A handler of socket events has failed; the socket closes by itself.
void TCustomClient::FWSocketBgException(const std::exception& error) {
  const std::string text = std::string(ClassName(&error)) + " : " + error.what();
  Log("TCustomClient.FWSocketBgException : " + text + GetSocketStateText());
  // Keeps the interval last set. Should the timer run out, OnTimerProc carries on the cycle.
  m_AliveTimer.SetEnabled(true);
  constexpr int kMostReports = 3;
  // Every failure is logged, but only the first three are reported; the fourth returns here.
  if (++m_nCountException > kMostReports) return;
  TExceptionObject::SilentException(this, "TCustomClient.FWSocketBgException : ERROR=" + text,
                                    TExceptionReportKind::rkInformation);
}

void TCustomClient::AfterCloseSocket(int error) {
  // Kept for OnTimerProc, which sends it when the pause is over.
  m_crCloseReason = TCloseReasonType::crFWSocketClosed;
  m_AliveTimer.SetEnabled(false);
  // A session that had logged in proves the server usable, so the next attempts start again with
  // the short limit and the first round.
  if (m_bLogged) m_nConAttempts = 0;
  // Decided before the processor is disconnected and held in a constant, so both tests below
  // agree. A close of our own still disconnects the processor, but sends no statistic, posts no
  // state and plans no new attempt.
  const bool ours = Terminating() || m_bDoingLogout;
  if (!ours) {
    const int lastError = m_Socket->LastError();
    // ControlLoopReconnection lengthens its pauses beyond 10 seconds only after a reset or aborted
    // connection.
    m_bErrorResetSocket = lastError == platform::kSocketReset || lastError == platform::kSocketAborted;
    ComponentSendStatistic(TStatisticType::stSocketClosed, BrevantiServiceTypeToString(m_nstService),
                           std::to_string(error), std::to_string(lastError));
    Log("TCustomClient.AfterCloseSocket : Error:" + std::to_string(error) +
        " GetLastError:" + std::to_string(lastError));
  }
  Guard("AfterCloseSocket :", [this] { m_Processor->Disconnect(); });
  if (ours) return;
  PostConnectionState(TConnectionState::csDisconnected);
  ControlLoopReconnection();
  Log("TCustomClient.AfterCloseSocket: AliveTimer Interval=" + std::to_string(m_AliveTimer.Interval()));
  Log("TCustomClient.AfterCloseSocket : " + GetSocketStateText());
}

void TCustomClient::ControlLoopReconnection() {
  const int64_t now = HighResNowNs();
  // Counts calls that follow each other within 70 seconds; a longer gap starts again at 0. The
  // limit lies above the longest pause, 60 seconds, since otherwise that pause alone would end the
  // streak.
  m_nLoopReconnectCount =
      now - std::exchange(m_nLastLoop, now) < 70 * kSecond ? m_nLoopReconnectCount + 1 : 0;
  const int32_t count = m_nLoopReconnectCount;
  // In milliseconds. The first retry comes almost at once, the next nine after 800 ms. Counts 10
  // to 189 are 180 pauses of 10 seconds, about half an hour; after resets, 190 to 249 add 60
  // pauses of 30 seconds, another half hour, before it settles at one minute.
  const int32_t interval = count == 0                            ? 10
                           : count < 10                          ? 800
                           : count < 190 || !m_bErrorResetSocket ? 10'000
                           : count < 250                         ? 30'000
                                                                 : 60'000;
  // A manual timeout replaces the whole scale, just as it replaces the limit in AttemptLimit.
  ArmAliveTimer(m_nManualConnectionTimeout.value_or(interval));
  Log("TCustomClient.ControlLoopReconnection: LoopReconnection=" + std::to_string(count) +
      " AliveInterval=" + std::to_string(m_AliveTimer.Interval()));
}

}  // namespace kestro
