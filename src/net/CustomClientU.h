#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/KestroTimerU.h"
#include "core/MessageUtilsU.h"
#include "net/ClientDataTypesU.h"
#include "net/CustomClientProcessorU.h"
#include "net/NetInterfaces.h"
#include "net/ServerListManagerU.h"
#include "platform/Socket.h"
#include "platform/Thread.h"

namespace kestro {

// One server connection: a thread with a socket, a protocol processor and a list of servers. It picks a
// server, connects, logs in, watches for silence and connects again. A service is a subclass, whose
// constructor makes m_ServerManager and m_Processor.
//
// The owner starts it, and ends it by Release() and WaitFor() before freeing it. All public operations may be
// called from any thread; none of them waits for the connection.
class TCustomClient : public ICustomClient, public IPingClient {
 public:
  // The window is told by WM_SOCKET_CLIENT_READY (service, client index) when the thread takes requests.
  TCustomClient(platform::WindowId parentHandle, IPingManager* ping, BrevantiServiceType service,
                TConnectionMode preferredMode, int32_t clientIndex = -1);
  virtual ~TCustomClient();

  void Start() { m_Thread.Start(); }
  void Release();
  bool Terminating() const { return m_bReleased; }
  void WaitFor() { m_Thread.Join(); }
  platform::ThreadId ThreadID() const { return m_Thread.Id(); }
  bool IsRunning() const { return m_Thread.IsRunning(); }

  void Login(const LoginRec& login);
  void RequestToReconnect(const LoginRec& login);  // drops the connection and logs in anew
  void DoHardLogin(bool a_bForceReconnet);
  void SendLogout(bool a_bCloseSocket);
  void ChangePassword(const PasswordRec& request);
  void RecoverPassword(const PasswordRec& request);
  void ConfigureProxy();    // the proxy settings have changed
  void UpdateServerFile();  // the server list has changed
  void AckRequest();
  void PingDisconnect() override;

  // Hands a request of the service to the client thread. False when that has ended.
  bool Request(platform::Message message) {
    return SafePostThreadMessage(ThreadID(), std::move(message)) != platform::PostResult::Gone;
  }
  template <class T>
  void Request(uint32_t message, T record) {
    Request(MessageWith(message, std::make_unique<T>(std::move(record))));
  }
  void Request(uint32_t message) { Request(platform::Message{.id = message}); }

  void Connect();
  void Reconnect(bool bIsPingReconnect);
  void Disconnect();  // stays away until the next login or Connect()
  // Uses this server from now on; the text is of the kind "-i 127.0.0.1 9547 -i-nossl".
  void SetServerAddress(std::string_view strParams);
  static bool IsServer(std::string_view address, std::string_view port);  // and such texts name one
  void SetConnectionMode(TConnectionMode value);

  bool GetLogged() const { return m_bLogged; }
  bool GetHardLogout() const { return m_bHardLogout; }
  bool GetUseToken() const;  // logs in with a token that the Info server gives
  BrevantiServiceType GetServiceType() const override { return m_nstService; }
  int32_t GetClientIndex() const override { return m_nClientIndex; }

  // Where the client is connected to, or was or will be next.
  struct TServerAddress {
    std::string strAddress;
    std::string strPort;
    bool bTLS = false;
  };
  TServerAddress GetServer() const;
  TServerExchanges GetExchanges() const;  // served by this client; empty: any
  bool ServesExchange(const TServerExchangeRec& exchange) const;
  uint64_t GetBytesReceived() const { return m_nBytesReceived; }
  TConnectionMode GetConnectionMode() const { return m_ConnectionMode; }

  // Reports that the lists know no server for this client, unless the host names one.
  void ReportMissingServers(std::string_view where);

  // Whether every server suits the client, whatever exchanges it serves.
  virtual bool AcceptsAnyServer() const { return true; }
  // Subclasses refresh the windows that they post to.
  virtual void UpdateHandles() {}

 protected:
  friend class TCustomClientProcessor;

  // On the client thread.
  virtual void ExecuteCreate();
  virtual void ExecuteDestroy();
  virtual void ProcessMessage(platform::Message& message);
  virtual void HandleExchangeInfo(std::unique_ptr<ExchangeInfoRec> info);
  virtual void ControlLoopReconnection();
  virtual void FWSocketSessionConnected(int error);
  virtual void BeforeHardLoginReconnect() {}
  virtual bool IsServerAcceptable() { return true; }
  virtual bool ExpandCriteria() { return false; }  // true once, to widen the choice
  virtual void AfterInitializeServerIndex() {}
  // Whether what arrives has to stay in the socket for now, since its receivers are behind.
  virtual bool HoldsBack() { return false; }

  void DoLogin(const LoginRec& login);
  void InitializeServerIndex();
  void PostConnectionState(TConnectionState state);
  void SetExchanges(TServerExchanges exchanges);
  void OnClientThread(std::function<void()> task);
  void Log(std::string_view text) const;  // on the connection log of the service
  std::string GetSocketStateText() const;
  bool Connected() const { return m_Socket && m_Socket->State() == platform::SocketState::Connected; }

  // For the processor.
  IPingManager* Ping() const { return m_Ping; }
  int64_t LastSocketData() const { return m_nLastSocketData; }
  std::string ServerAddress() const { return GetServer().strAddress; }
  std::string ServerPort() const { return GetServer().strPort; }
  std::pair<std::string, std::string> CurrentServer() const;  // host name and IP of the list's entry

  const BrevantiServiceType m_nstService;
  const int32_t m_nClientIndex;
  IPingManager* const m_Ping;
  const platform::WindowId m_ParentHandle;
  std::atomic<bool> m_bLogged{false};
  std::atomic<bool> m_bHardLogout{false};
  std::unique_ptr<TServerListManager> m_ServerManager;
  std::unique_ptr<TCustomClientProcessor> m_Processor;  // gone when the thread has ended
  std::unique_ptr<platform::Socket> m_Socket;
  TKestroTimer m_AliveTimer;                  // the one watchdog: its interval is that of the phase
  int32_t m_nRcvAliveInterval = 30'000;       // milliseconds of silence that end a connection,
  int32_t m_nFirstDataLimit = 10'000;         // those from the connection to the first byte,
  int32_t m_nAnswerLimit = 10'000;            // and those from the login to it
  std::chrono::milliseconds m_EndLimit{500};  // for what still has to leave when the thread ends
  int32_t m_nServerIndex = -1;                // address index of the server in use
  int32_t m_nConAttempts = 0;                 // since the last login, or the request for one

 private:
  void Execute();
  void ReportLoopError(const std::exception& error);
  void ReportError(std::string_view where, const std::exception& error);
  // For calls whose failure must not keep the client from going on.
  template <class Call>
  void Guard(std::string_view where, Call&& call) {
    try {
      call();
    } catch (const std::exception& error) {
      ReportError(where, error);
    }
  }

  void HandleReconnect(const LoginRec& login);
  void HandleHardLogin(bool force);
  void HandleLogout(bool closeSocket);
  void HandlePasswordRequest(std::unique_ptr<PasswordRec> request, bool change);
  void HandleServerFileUpdate();
  void StartSession();    // logs in, or asks for the token that it takes
  void WantConnection();  // whatever kept the client away before

  // The cycle of connections
  void BuildSocket();
  void PostConnect(int64_t waits, std::chrono::milliseconds delay = {});
  void HandleClientConnect(int64_t waits);
  void StartAttempt();
  int32_t AttemptLimit() const;  // milliseconds from the known address to the connection
  void LogAliveTimer(std::string_view caller) const;
  void FWSocketError(int error) const;
  void AfterCloseSocket(int error);
  void DoReconnect(bool pingReconnect);
  void OnTimerProc();
  void ArmAliveTimer(int32_t interval);
  void FWSocketSessionClosed(int error);
  void FWSocketDataAvailable();
  void WaitForReceivers();
  void FWSocketSslHandshakeDone(const platform::TlsPeer& peer);
  void FWSocketBgException(const std::exception& error);
  void LogCertificates(const platform::TlsPeer& peer);

  // The choice of the server
  platform::Proxy ReadProxySettings(std::string_view host) const;
  void UpdateServerIndex();
  void ResizeUsedServers();
  bool DrawServer();
  void LogServerIndex(std::string_view caller) const;
  void ConfigureSocket();
  platform::SocketTarget ConfigureServerAndPort();
  std::string ResolveLoadBalancer(const std::string& name) const;
  struct TServerSwitches;
  std::vector<std::string> GetServerSwitches() const;
  void ParseServerSwitches(const std::vector<std::string>& words, TServerSwitches& server);

  std::atomic<bool> m_bReleased{false};
  std::atomic<TConnectionMode> m_ConnectionMode;
  std::atomic<uint64_t> m_nBytesReceived{0};
  mutable std::mutex m_Mutex;  // guards what other threads read: the two below
  TServerAddress m_Server;
  TServerExchanges m_arExchanges;

  TKestroTimer m_ReceiveTimer;   // looks again whether the receivers have caught up
  std::string m_strParamServer;  // set by SetServerAddress()
  std::optional<int32_t> m_nManualConnectionTimeout;
  std::vector<int32_t> m_arUsedServer{0};  // address indexes tried in this round, -1 for a free slot
  std::mt19937_64 m_Random{std::random_device{}()};
  bool m_bDoingLogout = false;
  bool m_bTLSExtendedLogs = false;
  bool m_bErrorResetSocket = false;
  int32_t m_nConnectionTries = 0;     // requests for a connection since the last attempt
  int32_t m_nLoopReconnectCount = 0;  // closes in quick succession
  int64_t m_nLastLoop;                // when ControlLoopReconnection() ran last
  int64_t m_nLastSocketData;
  int64_t m_nLastAdapterLog = 0;
  int m_nCountException = 0;  // reported failures of socket events
  TCloseReasonType m_crCloseReason = TCloseReasonType::crUnknown;
  platform::Thread m_Thread;  // last: it uses all of the above
};

}  // namespace kestro
