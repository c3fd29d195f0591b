/*
 * Runs one server connection as a message loop on its own thread. Public calls from other threads
 * turn into posted messages that own their data, and ProcessMessage hands these to handlers that
 * drive the processor and the socket. Socket events come back through the FWSocket methods, which
 * start the login and set the silence timer to the limit of the current phase. Socket, processor
 * and timers belong to the client thread and need no lock, while the server address and the
 * exchange list are read elsewhere and are guarded by m_Mutex. ExecuteCreate has to run before the
 * first message is handled, and ExecuteDestroy after the last one.
 */
#include "net/CustomClientU.h"

#include <utility>

#include "core/ComponentStatisticWriterU.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/ExceptionObjectU.h"
#include "net/LoginManagerU.h"
#include "platform/HostArguments.h"
#include "records/MarketDataRecords.h"

namespace kestro {
namespace {

// In nanoseconds, the unit of HighResNowNs(): 30 ms for one message before it goes to the
// performance log.
constexpr int64_t kSlowHandling = 30'000'000;

// Tells the log which credentials are present, not their values, so that neither a password nor a
// token ends up there.
std::string DescribeLogin(const LoginRec& login) {
  return " LoginEmpty=" + BoolToText(login.strLogin.empty()) +
         " HasPassword=" + BoolToText(login.HasPassword()) +
         " TokenSSOEmpty=" + BoolToText(login.strTokenSSO.empty()) +
         " TokenEmpty=" + BoolToText(login.strToken.empty());
}

// A service other than the three named shares the ConnModeInfo entry. The result stands in for
// cmDefault in the constructor, so a mode given by the caller wins over the stored one.
TConnectionMode ReadStoredConnectionMode(BrevantiServiceType service) {
  const std::string_view name = service == BrevantiServiceType::Lumeran  ? "ConnModeLumeran"
                                : service == BrevantiServiceType::Replay ? "ConnModeLumeranReplay"
                                : service == BrevantiServiceType::Krell  ? "ConnModeKrell"
                                                                         : "ConnModeInfo";
  return static_cast<TConnectionMode>(RegReadIntegerPath(RegistryPaths().strMainFormKey, name, 0));
}

}  // namespace

// Runs on the creating thread. The initializers follow the order of declaration in the class:
// m_nLastSocketData copies m_nLastLoop and therefore has to stay declared after it.
TCustomClient::TCustomClient(platform::WindowId parentHandle, IPingManager* ping, BrevantiServiceType service,
                             TConnectionMode preferredMode, int32_t clientIndex)
    : m_nstService(service),
      m_nClientIndex(clientIndex),
      m_Ping(ping),
      m_ParentHandle(parentHandle),
      m_AliveTimer("TCustomClient.m_AliveTimer " + BrevantiServiceTypeToString(service)),
      m_ConnectionMode(preferredMode != TConnectionMode::cmDefault ? preferredMode
                                                                   : ReadStoredConnectionMode(service)),
      m_ReceiveTimer("TCustomClient.m_ReceiveTimer " + BrevantiServiceTypeToString(service)),
      m_nLastLoop(HighResNowNs()),
      m_nLastSocketData(m_nLastLoop),
      m_Thread("Kestro." + BrevantiServiceTypeToString(service), [this] { Execute(); }) {
  // The timers get their handlers in ExecuteCreate, on the client thread, and stay off until then.
  m_AliveTimer.SetEnabled(false);
  m_ReceiveTimer.SetEnabled(false);
  // Orders never wait for room in the queue, outside of it: there they would be lost with the client.
  if (service == BrevantiServiceType::Krell) m_Thread.SetQueueLimit(0);
  Log("TCustomClient.Create: ConnectionMode=" + ConnectionModeToStr(m_ConnectionMode) + GetSocketStateText());
  ReadProxySettings({});  // here and on request for the log: each attempt reads them anew
  Log("TCustomClient.Create: After Read Proxy Settings" + GetSocketStateText());
}

TCustomClient::~TCustomClient() = default;

// The flag goes up before the loop is told to quit, so PostConnectionState is already silent while
// the thread winds down.
void TCustomClient::Release() {
  m_bReleased = true;
  m_Thread.Quit();
}

// What other threads ask for

void TCustomClient::Login(const LoginRec& login) {
  // The message owns a copy of the record, so the caller may change or free its own at once.
  // ProcessMessage takes it out again with the same type; the two must agree for each message id.
  SafePostThreadMessage(ThreadID(), WM_LOGIN, std::make_unique<LoginRec>(login));
}

void TCustomClient::RequestToReconnect(const LoginRec& login) {
  Log("TCustomClient.RequestToReconnect");
  SafePostThreadMessage(ThreadID(), WM_RECONNECT, std::make_unique<LoginRec>(login));
}

void TCustomClient::DoHardLogin(bool a_bForceReconnet) {
  Log("TCustomClient.DoHardLogin: bForceReconnect=" + BoolToText(a_bForceReconnet));
  // The flag travels as wParam and is read back there as "not zero".
  SafePostThreadMessage(ThreadID(), WM_HARD_LOGIN, a_bForceReconnet);
}

void TCustomClient::SendLogout(bool a_bCloseSocket) {
  Log("TCustomClient.SendLogout: CloseSocket=" + BoolToText(a_bCloseSocket));
  SafePostThreadMessage(ThreadID(), WM_LOGOUT, a_bCloseSocket);
}

void TCustomClient::ChangePassword(const PasswordRec& request) {
  SafePostThreadMessage(ThreadID(), WM_CHANGE_PASS_REQUEST, std::make_unique<PasswordRec>(request));
}

void TCustomClient::RecoverPassword(const PasswordRec& request) {
  SafePostThreadMessage(ThreadID(), WM_RECOVER_PASS_REQUEST, std::make_unique<PasswordRec>(request));
}

void TCustomClient::ConfigureProxy() { SafePostThreadMessage(ThreadID(), WM_CONFIGURE_PROXY); }
void TCustomClient::UpdateServerFile() { SafePostThreadMessage(ThreadID(), WM_SERVER_FILE_UPDATE); }
void TCustomClient::AckRequest() { SafePostThreadMessage(ThreadID(), WM_PING_ACK_REQUEST); }
void TCustomClient::PingDisconnect() { SafePostThreadMessage(ThreadID(), WM_PING_DISCONNECT); }

bool TCustomClient::GetUseToken() const {
  return m_nstService == BrevantiServiceType::Lumeran || m_nstService == BrevantiServiceType::Replay;
}

// Returns a copy made under the lock, so address, port and TLS flag belong together even if the
// client thread changes server right after.
TCustomClient::TServerAddress TCustomClient::GetServer() const {
  std::lock_guard lock(m_Mutex);
  return m_Server;
}

TServerExchanges TCustomClient::GetExchanges() const {
  std::lock_guard lock(m_Mutex);
  return m_arExchanges;
}

bool TCustomClient::ServesExchange(const TServerExchangeRec& exchange) const {
  std::lock_guard lock(m_Mutex);
  return ContainsServerExchangeRec(m_arExchanges, exchange);
}

void TCustomClient::SetExchanges(TServerExchanges exchanges) {
  std::lock_guard lock(m_Mutex);
  m_arExchanges = std::move(exchanges);
}

// On the client thread the task has finished when this returns, and its exceptions reach the
// caller. From another thread it runs later, so whatever it captures must live until then.
void TCustomClient::OnClientThread(std::function<void()> task) {
  if (platform::CurrentThreadId() == ThreadID()) return task();
  platform::PostTask(ThreadID(), std::move(task));
}

void TCustomClient::Log(std::string_view text) const { LogConnection(text, m_nstService, m_nClientIndex); }

// Works without a socket too, which shows as "nil" and leaves out the SSL part. That part tells
// whether the target asks for TLS, not whether the handshake is done.
std::string TCustomClient::GetSocketStateText() const {
  std::string text = " SocketState=" + (m_Socket ? SocketStateToStr(m_Socket->State()) : "nil") +
                     " AliveTimer=" + BoolToText(m_AliveTimer.Enabled());
  if (m_Socket) text += " SSL=" + BoolToText(m_Socket->Target().tls);
  return text;
}

// ServerAddress() and GetExchanges() each lock m_Mutex, which is not recursive, so this must not
// be called with the lock held.
void TCustomClient::PostConnectionState(TConnectionState state) {
  if (Terminating()) return;  // another client may have taken over
  // Relies on the order of the enumeration: states below csConnectedWaiting count as not connected
  // and are reported with an empty server name.
  const bool connected = state >= TConnectionState::csConnectedWaiting;
  auto rec =
      std::make_unique<ConnectionStateRec>(ConnectionStateRec{.strServer = connected ? ServerAddress() : "",
                                                              .csState = state,
                                                              .nstClient = m_nstService,
                                                              .nClientIndex = m_nClientIndex,
                                                              .arExchanges = GetExchanges()});
  SafePostMessage(g_LoginManagerHandle, WM_CONNECTION_STATE, std::move(rec));
}

// The thread

void TCustomClient::Execute() {
  ExecuteCreate();
  // Posted after ExecuteCreate, so that the processor is set up and the socket built before the
  // owner reacts with a request.
  SafePostMessage(m_ParentHandle, WM_SOCKET_CLIENT_READY, static_cast<int64_t>(m_nstService), m_nClientIndex);
  platform::Message message;
  while (platform::ReadMessage(message)) {
    // ProcessMessage catches the failures of its handlers itself. What arrives here comes from
    // dispatched events or from code that a subclass adds around it, and unlike a failed handler
    // it costs the connection, though not the thread.
    try {
      ProcessMessage(message);
      platform::DispatchMessage(message);
    } catch (const std::exception& error) {
      ReportLoopError(error);
    }
  }
  ExecuteDestroy();
}

void TCustomClient::ReportLoopError(const std::exception& error) {
  const std::string line =
      "TCustomClient.Execute : LastMsgID=" + std::to_string(m_Processor->LastDecodedMsg()) +
      " ERROR=" + std::string(ClassName(&error)) +
      " Service=" + std::to_string(static_cast<int>(m_nstService));
  Log(line);
  TExceptionObject::SilentException(
      this, "TCustomClient.Execute: Error=" + std::string(error.what()) + " - " + line);
  // The reason has to go out before the close, while there is still a connection to carry it.
  m_Processor->SendCloseReason(TCloseReasonType::crBufferException);
  if (m_Socket) m_Socket->CloseDelayed();
}

void TCustomClient::ReportError(std::string_view where, const std::exception& error) {
  const std::string line = "TCustomClient." + std::string(where) +
                           " ERROR=" + std::string(ClassName(&error)) + " : " + error.what() +
                           GetSocketStateText();
  Log(line);
  TExceptionObject::SilentException(this, line);
}

void TCustomClient::ExecuteCreate() {
  m_bDoingLogout = false;
  const std::vector<std::string> arguments = platform::HostArguments();
  // "-to 5000" gives an interval of 5000 ms. With "-to 0" or "-to abc" the 2000 below stays, and
  // the search still ends at the first "-to". Comparing index + 1 keeps a trailing "-to" from
  // reading past the end and also copes with an empty list.
  for (size_t index = 0; index + 1 < arguments.size(); ++index) {
    if (LowerCase(arguments[index]) != "-to") continue;
    const auto interval = TextToInt32(arguments[index + 1]);
    if (interval && *interval > 0) m_nManualConnectionTimeout = interval;
    break;
  }
  m_AliveTimer.SetInterval(static_cast<uint32_t>(m_nManualConnectionTimeout.value_or(2000)));
  m_AliveTimer.SetOnTimer([this] { OnTimerProc(); });
  // Fires once per arming. It is switched off before the call, since FWSocketDataAvailable may arm
  // it again and a later switch-off would cancel that. The connection may have gone during the
  // pause, hence the check.
  m_ReceiveTimer.SetOnTimer([this] {
    m_ReceiveTimer.SetEnabled(false);
    if (Connected()) FWSocketDataAvailable();
  });
  Log("TCustomClient.ExecuteCreate: AliveTimer Interval=" + std::to_string(m_AliveTimer.Interval()));
  m_Processor->ExecuteCreate();
  Log("TCustomClient.ExecuteCreate : Start" + GetSocketStateText());
  m_nServerIndex = 0;
  BuildSocket();
}

// The order matters: timers stop first so that they start nothing new, the socket gets up to
// m_EndLimit to send what is left, and the processor lets go of the socket before it is freed.
// Guard keeps a failing step from skipping the rest.
void TCustomClient::ExecuteDestroy() {
  LogKestro("TCustomClient.ExecuteDestroy ThreadID=" + std::to_string(ThreadID()));
  m_AliveTimer.SetEnabled(false);
  m_ReceiveTimer.SetEnabled(false);
  if (m_Socket) m_Socket->Finish(m_EndLimit);  // what was accepted is to reach the server, and the logout
  Guard("ExecuteDestroy :", [this] { m_Processor->Disconnect(); });
  m_Processor->SetSocket(nullptr);
  m_Socket.reset();
  Guard("ExecuteDestroy :", [this] { m_Processor->ExecuteDestroy(); });
  m_Processor.reset();
  m_bLogged = m_bHardLogout = false;
}

// Takes thread messages from WM_CONNECT to 2128; those for a window or outside the range are left
// to DispatchMessage, which Execute calls afterwards in either case. A subclass that overrides
// this has to pass on what it does not handle.
void TCustomClient::ProcessMessage(platform::Message& message) {
  constexpr uint32_t kFirst = WM_CONNECT, kLast = 2128;
  if (message.window != 0 || message.id < kFirst || message.id > kLast) return;
  const int64_t start = HighResNowNs();
  // A lambda, so the name is looked up just for a failed or slow message.
  const auto name = [&] { return GetWindowMessageName(static_cast<int32_t>(message.id)); };
  try {
    switch (message.id) {
      case WM_CONNECT:
        HandleClientConnect(message.wParam);
        break;
      case WM_CONFIGURE_PROXY:
        ReadProxySettings(ServerAddress());
        break;
      case WM_HARD_LOGIN:
        HandleHardLogin(message.wParam != 0);
        break;
      case WM_SERVER_FILE_UPDATE:
        HandleServerFileUpdate();
        break;
      case WM_LOGIN:
        // Take gives the ownership of the record to this scope; a message without one is ignored.
        if (const auto login = message.Take<LoginRec>()) DoLogin(*login);
        break;
      case WM_PING_DISCONNECT:
        m_Processor->SendCloseReason(TCloseReasonType::crReconnectPing);
        DoReconnect(true);
        Log("TCustomClient.HandlePingDisconnect");
        break;
      case WM_PING_ACK_REQUEST:
        m_Processor->SendAckRequest();
        Log("TCustomClient.HandlePingAckRequest");
        break;
      case WM_CHANGE_PASS_REQUEST:
        // Passed on even when null, since the handler drops an older waiting request before it
        // looks at the new one.
        HandlePasswordRequest(message.Take<PasswordRec>(), true);
        break;
      case WM_RECOVER_PASS_REQUEST:
        HandlePasswordRequest(message.Take<PasswordRec>(), false);
        break;
      case WM_EXCHANGE_INFO:
        if (auto info = message.Take<ExchangeInfoRec>()) HandleExchangeInfo(std::move(info));
        break;
      case WM_RECONNECT:
        if (const auto login = message.Take<LoginRec>()) HandleReconnect(*login);
        break;
      case WM_LOGOUT:
        HandleLogout(message.wParam != 0);
        break;
      default:
        if (!m_bLogged) Log("TCustomClient.ProcessMessage: UnhandledMessage=" + std::to_string(message.id));
    }
  } catch (const std::exception& error) {
    ReportError("ProcessMessage : MsgID=" + name(), error);
  }
  // Measured after the catch, so failed handlers count as well. The comparison is strict: 45 ms is
  // logged, exactly 30 ms is not.
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed > kSlowHandling) {
    LogPerformance("TCustomClient.ProcessMessage : " + name(), elapsed,
                   ServiceToPerformanceLogType(m_nstService), false, m_nClientIndex);
  }
}

// Logging in and out

void TCustomClient::DoLogin(const LoginRec& login) {
  Log("TCustomClient.DoLogin: LoginType=" + LoginTypeToString(login.bxtLoginType) + DescribeLogin(login));
  LoginRec rec = login;
  const TLoginType guessed = LoginRec::GuessLoginType(rec.strLogin);
  // The guess corrects a mix-up of the two name types: a record marked Document whose text looks
  // like an e-mail address to GuessLoginType becomes UserEmail. Other login types, such as those
  // by token, keep what the caller set.
  const bool byName = rec.bxtLoginType == TLoginType::UserEmail || rec.bxtLoginType == TLoginType::Document;
  if (byName && rec.bxtLoginType != guessed) {
    Log("TCustomClient.DoLogin: LoginType change from:" + LoginTypeToString(rec.bxtLoginType) +
        "to:" + LoginTypeToString(guessed));
    rec.bxtLoginType = guessed;
  }
  // Stored before any connecting, because StartSession reads the login from the processor, perhaps
  // much later when the socket opens.
  m_Processor->SetLoginRec(rec);
  WantConnection();
  m_nConAttempts = 0;
  // Three cases: without a connection one is requested, an open session logs in at once, and a
  // connection still in its TLS handshake is left to FWSocketSslHandshakeDone.
  if (!Connected()) {
    PostConnect(50);
  } else if (m_Socket->SessionOpen()) {
    StartSession();
  }  // else the end of the handshake logs in
  m_AliveTimer.SetEnabled(true);
}

// A set m_bHardLogout would let the socket connect but make both connection handlers skip
// StartSession.
void TCustomClient::WantConnection() {
  m_bHardLogout = false;
  m_bDoingLogout = false;
}

// A service that uses tokens but has none asks the data feed for one and returns without logging
// in; without a data feed nothing happens. The global is read once, so the pointer tested is the
// one used.
void TCustomClient::StartSession() {
  if (!GetUseToken() || !m_Processor->Login().strToken.empty()) return m_Processor->Connected();
  if (IDataFeedManager* const dataFeed = g_DataFeeder) dataFeed->RequestNewToken();
}

// Unlike DoLogin it takes the login type as given and goes through DoReconnect even when the
// present connection is good.
void TCustomClient::HandleReconnect(const LoginRec& login) {
  Log("TCustomClient.HandleReconnect");
  LoginRec rec = login;  // what belongs to one sign-in only is not used again
  rec.strIdToken.clear();
  rec.str2FAPin.clear();
  rec.bReqResendPin = false;
  rec.paPlatform = {};
  Log("TCustomClient.HandleReconnect: LoginType=" + LoginTypeToString(rec.bxtLoginType) + DescribeLogin(rec));
  m_Processor->SetLoginRec(rec);
  WantConnection();
  DoReconnect(false);
}

// Without force an existing connection is kept: the login is sent over it, or, if already logged
// in, the state is posted again so that whoever asked still gets an answer. SetHardLogin comes
// before DoReconnect so that the new session finds it.
void TCustomClient::HandleHardLogin(bool force) {
  Log("TCustomClient.HandleHardLogin: bForceReconnect=" + BoolToText(force) + GetSocketStateText());
  m_bDoingLogout = false;
  if (force || !Connected()) {
    m_Processor->SetHardLogin();
    BeforeHardLoginReconnect();
    DoReconnect(false);
  } else if (!m_bLogged) {
    m_Processor->DoHardLogin();
  } else {
    PostConnectionState(TConnectionState::csConnectedLogged);
    Log("TCustomClient.HandleHardLogin : Already connected and logged ");
  }
}

// The close reason is sent first in both cases. Without closeSocket the processor does the
// disconnecting and the socket is not closed here.
void TCustomClient::HandleLogout(bool closeSocket) {
  m_bDoingLogout = true;
  m_Processor->SendCloseReason(TCloseReasonType::crExecute);
  if (!closeSocket) return m_Processor->Disconnect();
  if (m_Socket) m_Socket->CloseDelayed();
}

// At most one request waits, and a newer one replaces it. It needs an open session but no login:
// if there is one it is sent at once, otherwise it is kept in the processor and a connection is
// requested.
void TCustomClient::HandlePasswordRequest(std::unique_ptr<PasswordRec> request, bool change) {
  m_Processor->m_WaitingPassword.reset();
  if (!request) return;
  if (m_Socket && m_Socket->SessionOpen()) {
    return change ? m_Processor->SendChangePassword(*request) : m_Processor->SendRecoverPassword(*request);
  }
  m_Processor->m_WaitingPassword = std::move(request);
  WantConnection();
  PostConnect(50);
  m_AliveTimer.SetEnabled(true);
}

// Ownership passes to the exchange manager; if the processor has none, the record is freed here.
void TCustomClient::HandleExchangeInfo(std::unique_ptr<ExchangeInfoRec> info) {
  if (IExchangeManager* const exchanges = m_Processor->ExchangeManager())
    exchanges->AddExchangeInfo(std::move(info));
}

// What the socket tells of an open connection

void TCustomClient::FWSocketSessionConnected(int error) {
  m_nLastSocketData = HighResNowNs();
  m_AliveTimer.SetEnabled(false);
  if (error != 0) {
    FWSocketError(error);
    Log("TCustomClient.FWSocketSessionConnected: Failed | ErrorCode=" + std::to_string(error) +
        GetSocketStateText());
    ArmAliveTimer(AttemptLimit());  // its end makes the next attempt
    return;
  }
  // A refusal is just logged: the connection works without this option.
  if (const int refused = m_Socket->NoDelayError(); refused != 0)
    Log("TCustomClient.SetTCPNoDelay : " + std::to_string(refused));
  m_Processor->SessionOpened();
  Log("TCustomClient.FWSocketSessionConnected: Ok | AliveInterval=" + std::to_string(m_nFirstDataLimit) +
      GetSocketStateText());
  if (m_bHardLogout) {
    Log("TCustomClient.FWSocketSessionConnected: [HardLogout] |" + GetSocketStateText());
  } else if (!m_Socket->Target().tls) {
    StartSession();
  }
  // With a session already open the server owes an answer, so m_nAnswerLimit applies. During a TLS
  // handshake m_nFirstDataLimit does, until FWSocketSslHandshakeDone starts the answer limit
  // afresh.
  ArmAliveTimer(m_Socket->SessionOpen() ? m_nAnswerLimit : m_nFirstDataLimit);
}

// Certificates are logged before the error check, so a failed handshake leaves its details behind.
void TCustomClient::FWSocketSslHandshakeDone(const platform::TlsPeer& peer) {
  LogCertificates(peer);
  if (peer.error != 0) return;  // the socket closes by itself
  ArmAliveTimer(m_nAnswerLimit);
  if (m_bHardLogout) {
    Log("TCustomClient.FWSocketSslHandshakeDone: [HardLogout] |" + GetSocketStateText());
  } else {
    StartSession();
  }
}

// With extended logs each certificate gets its own line first. The summary names the first of the
// chain, or empty names if there is none; a failure adds the whole chain with the error of each.
void TCustomClient::LogCertificates(const platform::TlsPeer& peer) {
  const auto quoted = [](const std::string& text) { return "\"" + text + "\""; };
  const auto names = [&](const platform::TlsCertificate& certificate) {
    return "Issuer=" + quoted(certificate.issuer) + " Subject=" + quoted(certificate.subject);
  };
  for (const platform::TlsCertificate& certificate : peer.chain) {
    if (!m_bTLSExtendedLogs) break;
    const bool isSound = certificate.verifyError.empty();
    const std::string line =
        "TCustomClient.FWSocketSslVerifyPeerDone: " + std::string(isSound ? "Success " : "") +
        "Address=" + ServerAddress() + " | CERT Issuer=" + certificate.issuer +
        " Subject=" + certificate.subject;
    isSound ? Log(line) : LogError(line + " VerifyErrorMsg=" + certificate.verifyError);
  }
  const std::string address = quoted(ServerAddress());
  std::string text = names(peer.chain.empty() ? platform::TlsCertificate{} : peer.chain.front());
  if (peer.error == 0) {
    Log("TCustomClient.FWSocketSslHandshakeDone: [Success] | Address=" + address + " | [CERT] " + text);
    return;
  }
  text += " VerifyErrorMsg=" + quoted(peer.errorText);
  for (const platform::TlsCertificate& certificate : peer.chain) {
    text += "\r\n" + names(certificate) + " VerifyErrorMsg=" + quoted(certificate.verifyError);
  }
  LogServiceError("TCustomClient.FWSocketSslHandshakeDone: [Failed] | Address=" + address +
                      " ErrorCode=" + std::to_string(peer.error) + " | [CERT] " + text,
                  m_nstService);
  if (m_bTLSExtendedLogs)
    ComponentSendStatistic(TStatisticType::stInvalidCert, "Invalid", peer.errorText, "");
}

// While HoldsBack() is true nothing is read, so the data stays in the socket instead of piling up
// at the receivers.
void TCustomClient::FWSocketDataAvailable() {
  if (HoldsBack()) return WaitForReceivers();
  m_Processor->ProcessBuffer();
  // Processing may itself end the connection, so this is checked before the socket is asked for
  // its byte count and the timer is armed.
  if (!Connected()) return Log("TCustomClient.FWSocketDataAvailable :" + GetSocketStateText());
  m_nLastSocketData = HighResNowNs();
  m_nBytesReceived = m_Socket->BytesRead();
  ArmAliveTimer(m_nRcvAliveInterval);
}

// The server is not silent meanwhile.
void TCustomClient::WaitForReceivers() {
  // Each pause leads back to FWSocketDataAvailable, which reads or waits again. With receivers
  // behind for 35 ms, the looks at about 10, 20 and 30 ms wait on and the one at 40 ms reads.
  constexpr uint32_t kPause = 10;  // milliseconds
  m_nLastSocketData = HighResNowNs();
  ArmAliveTimer(m_nRcvAliveInterval);
  m_ReceiveTimer.SetInterval(kPause);
  m_ReceiveTimer.SetEnabled(true);
}

}  // namespace kestro
