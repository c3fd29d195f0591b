/*
 * Owns the clients that talk to the Info, Krell and Lumeran servers and carries them from creation
 * to shutdown. Clients get the Id of this object's window and post to it, which ends in
 * ProcessMessage(); connection states come in through ConnectionStateChanged(), which also starts
 * and stops the pings. The Info client runs from the constructor on, the others from Start() or
 * when they are added later. m_KrellMutex guards the Krell pointer and m_csCreateLumeran the list
 * of Lumeran connections. Shutdown takes two steps: Release() for all threads, then WaitFor().
 */
#include "datafeed/DataFeedManagerU.h"

#include <algorithm>
#include <utility>

#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "datafeed/ClientFactories.h"
#include "info/FilesProtocolDecoderU.h"
#include "logging/ExceptionObjectU.h"
#include "net/LoginManagerU.h"
#include "platform/HostArguments.h"
#include "records/LumeranSubscribeDataTypesU.h"

namespace kestro {
namespace {

// In nanoseconds, as it is compared with differences of HighResNowNs(): a tenth of a second.
constexpr int64_t kSlowMessage = 100'000'000;

void LogStateChange(TConnectionState before, TConnectionState now, BrevantiServiceType service,
                    int32_t clientIndex) {
  if (before == now) return;
  LogConnection("TDataFeedManager.HandleConnectionState: StateOld=" + ConnectionStateToStr(before) +
                    " State=" + ConnectionStateToStr(now),
                service, clientIndex);
}

}  // namespace

// The Info client is made, added to the pings and given the versions of the server lists before it
// starts, so those requests are already in when it begins to work. `a_Ping` has been moved from by
// then, so the body must use m_Ping.
TDataFeedManager::TDataFeedManager(std::unique_ptr<IPingManager> a_Ping, TConnectionMode a_cmPreferedMode)
    : m_Window([this](platform::Message& message) { ProcessMessage(message); }),
      m_nServerFileDelay(HighResNowNs()),
      m_Ping(std::move(a_Ping)),
      m_cmPreferedMode(a_cmPreferedMode),
      m_nDefaultExchange(DefaultExchange) {
  WriteMessagesLog("TDataFeedManager       Handle:" + std::to_string(m_Window.Id()));
  LoadExchangeFromReg();
  m_InfoClient = std::make_shared<TInfoClient>(m_Window.Id(), m_Ping.get(), a_cmPreferedMode);
  m_Ping->AddClient(m_InfoClient.get());
  TellServerFileVersions(m_InfoClient->GetConnectionMode());
  m_InfoClient->Start();
  m_Ping->Start();
  WriteMessagesLog("TDataFeedManager       Creation Completed");
}

// If Release() has run, the destructor does nothing more. Whoever calls Release() must therefore
// call WaitFor() too before deleting the object.
TDataFeedManager::~TDataFeedManager() {
  if (m_bClosing) return;
  Release();
  WaitFor();
}

// Clients

std::vector<TDataFeedManager::TClientPtr> TDataFeedManager::Clients(
    std::optional<BrevantiServiceType> service) const {
  // The result holds shared pointers of its own, so a client removed in the meantime lives until
  // the caller is done with the list. The Krell client may be null here and is taken out below.
  std::vector<TClientPtr> clients{KrellClient(), m_InfoClient};
  const std::vector<TLumeranClientPtr> marketData = LumeranClients();
  clients.insert(clients.end(), marketData.begin(), marketData.end());
  std::erase_if(clients, [&](const TClientPtr& client) {
    return !client || (service && client->GetServiceType() != *service);
  });
  return clients;
}

// Hands out a copy, so callers can use the client without holding the lock, even while
// SetHasRoteamento() removes it.
TDataFeedManager::TClientPtr TDataFeedManager::KrellClient() const {
  std::lock_guard lock(m_KrellMutex);
  return m_KrellClient;
}

// The client is added to the pings and has its addresses before the pointer is published, so other
// threads do not find it half set up. It is not started here: SetHasRoteamento() or Start() does
// that. Returns null while closing or without a factory.
TDataFeedManager::TClientPtr TDataFeedManager::MakeKrellClient() {
  if (m_bClosing || !g_ClientFactories.Krell) return nullptr;
  const TClientPtr client = g_ClientFactories.Krell(m_Window.Id(), m_Ping.get(), m_cmPreferedMode);
  m_Ping->AddClient(client.get());
  UseServerAddresses(*client);
  std::lock_guard lock(m_KrellMutex);
  return m_KrellClient = client;
}

// Switches order routing on or off while the feed runs. Nothing happens if the client is already
// there, or already gone, as wanted.
void TDataFeedManager::SetHasRoteamento(bool a_bValue) {
  if (a_bValue == HasKrellClient()) return;
  if (a_bValue) {
    const TClientPtr client = MakeKrellClient();
    if (!client) return;
    client->UpdateHandles();
    client->Start();
    client->Login(GetCurrentLogin());
  } else {
    TClientPtr client;
    {
      std::lock_guard lock(m_KrellMutex);
      client.swap(m_KrellClient);  // no request finds it any more
    }
    // The ping manager was given a plain pointer, so it must forget the client before the shared
    // pointer goes. Release and wait run outside the lock; TellKrell() meanwhile returns false at
    // once instead of blocking until the client has ended.
    m_Ping->RemoveClient(client.get());
    client->Release();
    client->WaitFor();                                // then all that it was given is answered
    m_KrellState = TConnectionState::csDisconnected;  // it tells nobody of its own end
  }
  ForEachLumeranClient([](TCustomLumeranClient& marketData) { marketData.UpdateHandles(); });
}

void TDataFeedManager::ConfigureProxy() {
  for (const TClientPtr& client : Clients()) client->ConfigureProxy();
}

// Under the lock, so that a client that is about to be removed still reads it.
bool TDataFeedManager::TellKrell(platform::Message request) {
  std::lock_guard lock(m_KrellMutex);
  return m_KrellClient && m_KrellClient->Request(std::move(request));
}

bool TDataFeedManager::IsKrellLogged() const {
  std::lock_guard lock(m_KrellMutex);
  return m_KrellClient && m_KrellClient->GetLogged();
}

// "NIL" means no client for Krell, but for Lumeran it means a sum of 0, which clients that have
// received nothing give as well.
void TDataFeedManager::LogSocketsRcvBytes() const {
  uint64_t marketData = 0;
  for (const TLumeranClientPtr& client : LumeranClients()) marketData += client->GetBytesReceived();
  const TClientPtr krell = KrellClient();
  LogAnalise("TDataFeedManager.LogSocketsRcvBytes: Total received count (in bytes): Info=" +
             std::to_string(m_InfoClient->GetBytesReceived()) +
             "; Krell=" + (krell ? std::to_string(krell->GetBytesReceived()) : "NIL") +
             "; Lumeran=" + (marketData != 0 ? std::to_string(marketData) : "NIL"));
}

// Tells which clients exist, not whether they are connected. Info is true because the constructor
// makes that client.
void TDataFeedManager::GetThreadStatus(bool& bLumeran, bool& bKrell, bool& bInfo) const {
  bLumeran = GetLumeranConnectionCount() > 0;
  bKrell = HasKrellClient();
  bInfo = true;
}

// Start and end

void TDataFeedManager::InitializeServices() {
  // Host arguments can name exchanges to be connected from the beginning; those that do not parse
  // or name another service are skipped.
  for (const std::string& parameter : platform::HostArguments()) {
    const auto wanted = ParseServiceExchangeParam(parameter);
    if (!wanted || wanted->first != BrevantiServiceType::Lumeran) continue;
    CallReported(this, "TDataFeedManager.InitializeServices : ", [&] {
      GetLumeranClientForExchange(wanted->second, TAssetIdentifier::Empty(), "InitializeServices-Param",
                                  true);
    });
  }
  // Made but not started, as Start() does that. The check keeps a second client from replacing one
  // that SetHasRoteamento() has made.
  if (GetRunModeSettings().bRoutingAvailable() && !HasKrellClient()) MakeKrellClient();
}

void TDataFeedManager::Start() {
  {
    // The flag is set and the list walked under one hold of the lock. Code that adds a client
    // under the same lock then either has it started by this loop or sees the flag and must start
    // it itself.
    std::lock_guard lock(m_csCreateLumeran);
    m_bThreadsStarted = true;
    for (const TLumeranConnection& connection : m_lstLumeranClient) connection.Client->Start();
  }
  ForEachLumeranClient([](TCustomLumeranClient& client) { client.UpdateHandles(); });
  if (const TClientPtr client = KrellClient()) {
    client->Start();
    client->UpdateHandles();
  }
  LogKestro("TDataFeedManager.Start");
}

// Calls the clients first and the ping manager last. The line is logged before the call, so if a
// thread does not end in WaitFor(), the last line of the log names it. `call` must accept both
// types, which is why the callers pass generic lambdas.
template <class Call>
void TDataFeedManager::ForEachThread(std::string_view what, Call&& call) {
  const std::string line = "TDataFeedManager." + std::string(what);
  for (const TClientPtr& client : Clients()) {
    const BrevantiServiceType service = client->GetServiceType();
    LogKestro(line + (service == BrevantiServiceType::Krell  ? " m_KrellClient"
                      : service == BrevantiServiceType::Info ? " m_InfoClient"
                                                             : " m_LumeranClient"));
    call(*client);
  }
  LogKestro(line + " m_Ping");
  call(*m_Ping);
}

// m_bClosing goes up first, so that MakeKrellClient() adds no client behind the walk. No thread is
// waited for here: all are told to end before WaitFor() blocks on the first, and so they can wind
// down side by side.
void TDataFeedManager::Release() {
  {
    std::lock_guard lock(m_csCreateLumeran);
    m_bClosing = true;
  }
  ForEachThread("Release", [](auto& thread) { thread.Release(); });
}

void TDataFeedManager::WaitFor() {
  ForEachThread("WaitFor", [](auto& thread) { thread.WaitFor(); });
}

// What clients and the login manager tell

void TDataFeedManager::ProcessMessage(platform::Message& message) {
  const int64_t start = HighResNowNs();
  const std::string name = GetWindowMessageName(static_cast<int32_t>(message.id));
  // Until Krell is logged in, messages are logged by name; after that this line falls silent, to
  // return when the login is lost.
  if (m_KrellState != TConnectionState::csConnectedLogged) {
    LogConnection("TDataFeedManager.ProcessMessage: MsgID=" + name, BrevantiServiceType::Krell, -1);
  }
  CallReported(this, "TDataFeedManager.ProcessMessage : ", [&] {
    // The sender puts the service in wParam and the index of the client in lParam.
    // WM_SERVER_PENDING_REQUEST uses neither.
    const auto service = static_cast<BrevantiServiceType>(message.wParam);
    if (message.id == WM_SOCKET_CLIENT_READY)
      HandleClientReady(service, static_cast<int32_t>(message.lParam));
    if (message.id == WM_SERVER_PENDING_REQUEST) HandlePendingServerRequest();
    if (message.id == WM_SERVER_FILE_OK) HandleServerFileOK(service);
  });
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed <= kSlowMessage) return;
  LogPerformance("TDataFeedManager.ProcessMessage : " + name, elapsed, PerformanceLogType::pltKestro);
}

// Only the readiness of Info is remembered; for the other services this just logs, with the index
// for Lumeran and Replay, which can have several connections.
void TDataFeedManager::HandleClientReady(BrevantiServiceType service, int32_t clientIndex) {
  const bool marketData = service == BrevantiServiceType::Lumeran || service == BrevantiServiceType::Replay;
  if (service == BrevantiServiceType::Info) m_bInfoReady = true;
  LogConnection(
      "TDataFeedManager.HandleClientReady: " + (marketData ? "Lumeran(" + std::to_string(clientIndex) + ")"
                                                           : BrevantiServiceTypeToString(service)),
      service, clientIndex);
}

// Stores the new state of a service and returns the one before. The server's name is kept only
// while logged in and is emptied in any other state. A service not listed changes no state and
// gives csDisconnected.
TConnectionState TDataFeedManager::ConnectionStateChanged(const ConnectionStateRec& rec) {
  const bool logged = rec.csState == TConnectionState::csConnectedLogged;
  TConnectionState previous = TConnectionState::csDisconnected;
  switch (rec.nstClient) {
    case BrevantiServiceType::Krell:
      previous = m_KrellState.exchange(rec.csState);
      SetKrellServer(logged ? rec.strServer : "");
      LogStateChange(previous, rec.csState, rec.nstClient, -1);
      break;
    case BrevantiServiceType::Info:
      previous = m_InfoState.exchange(rec.csState);
      SetInfoServer(logged ? rec.strServer : "");
      LogStateChange(previous, rec.csState, rec.nstClient, -1);
      break;
    case BrevantiServiceType::Lumeran:
    case BrevantiServiceType::Replay:
      previous = ChangeLumeranStates(rec);
      break;
    default:
      break;
  }
  const auto isDown = [](TConnectionState state) { return state == TConnectionState::csDisconnected; };
  // Pings stop once all three services are down and start with a login. If Krell drops while Info
  // is still logged in, neither branch runs and the pings go on.
  if (isDown(m_KrellState) && isDown(GetLumeranState()) && isDown(m_InfoState)) {
    m_Ping->PingStop();
  } else if (logged) {
    m_Ping->PingStart();
  }
  return previous;
}

// Index -1 means all connections. With three of them, -1 changes all and returns the old state of
// the third; index 5 matches none, changes nothing and returns csDisconnected.
TConnectionState TDataFeedManager::ChangeLumeranStates(const ConnectionStateRec& rec) {
  TConnectionState previous = TConnectionState::csDisconnected;
  std::lock_guard lock(m_csCreateLumeran);
  for (size_t index = 0; index < m_lstLumeranClient.size(); ++index) {
    if (rec.nClientIndex != -1 && rec.nClientIndex != static_cast<int32_t>(index)) continue;
    previous = std::exchange(m_lstLumeranClient[index].State, rec.csState);
    SetLumeranServer(index, rec.csState == TConnectionState::csConnectedLogged ? rec.strServer : "");
    LogStateChange(previous, rec.csState, rec.nstClient, static_cast<int32_t>(index));
  }
  return previous;
}

// So that the Info server sends only newer lists.
void TDataFeedManager::TellServerFileVersions(TConnectionMode mode) {
  using enum BrevantiServiceType;
  for (const BrevantiServiceType service : {Info, Krell, Lumeran, Replay}) {
    const TServerVersion version = TServerListManager::GetServerList(service, mode)->svVersion;
    m_InfoClient->Request(WM_INFO_SET_FILE_VERSION, FileUpdateRec{service, version});
  }
}

bool TDataFeedManager::ServerFileUpdate(BrevantiServiceType a_nstService, std::vector<std::string> lstLines) {
  // Stored first, because the lines are moved away to the files thread below and the clients are
  // told of the update at the end, when the new list is in place.
  if (!TServerListManager::SetServerList(a_nstService, lstLines)) {
    LogError("TDataFeedManager.ServerFileUpdate: [NoServers] | Service=" +
             BrevantiServiceTypeToString(a_nstService));
    SetServerFileReady(a_nstService);  // there is no newer one
    return false;
  }
  // Read once, so that the check and the post use the same thread. With 0 there is no thread to
  // post to, and the list is just used in memory.
  if (const platform::ThreadId files = g_nFilesThreadID; files != 0) {
    SafePostThreadMessage(files, WM_SERVER_FILE_UPDATE,
                          std::make_unique<TServerFileUpdateRec>(TServerFileUpdateRec{
                              m_InfoClient->GetConnectionMode(), a_nstService, std::move(lstLines)}));
  }
  // Also reached when nothing was posted: being ready depends on the list in memory, not on the
  // file.
  SetServerFileReady(a_nstService);
  LogKestro("TDataFeedManager.ServerFileUpdate: Service=" + BrevantiServiceTypeToString(a_nstService));
  for (const TClientPtr& client : Clients(a_nstService)) client->UpdateServerFile();
  return true;
}

// If the constructor throws, the assignment does not take place and g_DataFeeder keeps its former
// value; the caller learns of it only from the report or by looking at the pointer.
void CreateDataFeeder(std::unique_ptr<IPingManager> a_Ping) {
  try {
    g_DataFeeder = new TDataFeedManager(std::move(a_Ping), TConnectionMode::cmDefault);
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(nullptr, "CreateDataFeeder Failed | " + std::string(error.what()));
  }
}

// The pointer is cleared before the destructor waits for the threads, so code that reads it
// meanwhile finds null. A second call deletes null, which does nothing.
void DestroyDataFeeder() { delete static_cast<TDataFeedManager*>(g_DataFeeder.exchange(nullptr)); }

}  // namespace kestro
