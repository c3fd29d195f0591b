#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "datafeed/IDataFeedManager.h"
#include "info/InfoClientU.h"
#include "marketdata/CustomLumeranClientU.h"

namespace kestro {

// Owns the clients of all servers. Made, told of states, and ended on the connector thread.
class TDataFeedManager final : public IDataFeedManager {
 public:
  // Starts the Info client and the ping thread.
  TDataFeedManager(std::unique_ptr<IPingManager> a_Ping, TConnectionMode a_cmPreferedMode);
  ~TDataFeedManager();
  TDataFeedManager(const TDataFeedManager&) = delete;
  TDataFeedManager& operator=(const TDataFeedManager&) = delete;

  void InitializeServices() override;
  void Start() override;
  void Release() override;
  void WaitFor() override;
  void SetHasRoteamento(bool a_bValue) override;
  TConnectionState ConnectionStateChanged(const ConnectionStateRec& rec) override;
  bool ServerFileUpdate(BrevantiServiceType a_nstService, std::vector<std::string> lstLines) override;
  void ConfigureProxy() override;
  void LogSocketsRcvBytes() const override;
  void GetThreadStatus(bool& bLumeran, bool& bKrell, bool& bInfo) const override;
  platform::WindowId GetWndHandle() const override { return m_Window.Id(); }
  IPingManager* GetPing() const override { return m_Ping.get(); }
  bool GetInfoReady() const override { return m_bInfoReady; }
  bool HasKrellClient() const override { return KrellClient() != nullptr; }
  TConnectionState GetLumeranState() const override;
  TConnectionState GetKrellState() const override { return m_KrellState; }
  bool IsKrellLogged() const override;
  TConnectionState GetInfoState() const override { return m_InfoState; }

  // Logins (LoginOrchestrationU.cpp)
  void DoFirstLogin(const LoginRec& login) override;
  void DoFullLogin(const LoginRec& login) override;
  void DoChangeLogin(const LoginRec& login) override;
  void DoHardLogin() override;
  void RequestNewToken() override;
  void NewToken(const TSecretText& a_strToken) override;
  void DoLoginSSO(const TSSOInfo& infoSSO) override;
  void ResetTokenSSO() override;
  void SetBypassRetry(bool bRetry) override;
  void ChangePassword(const PasswordRec& request) override;
  void RecoverPassword(const PasswordRec& request) override;
  void SendLogout(bool a_bCloseSocket) override;
  bool AnyClientLogged() const override;
  bool GetHardLogout() const override;

  // Market-data connections (LumeranConnectionsU.cpp)
  void SetExchanges(const TServerExchanges& a_arExchanges) override;
  TServerExchanges GetExchanges() const override;
  TServerExchangeRec GetExchange(uint8_t a_nExchange) const override;
  bool HasExchange(uint8_t a_nExchange) const override;
  bool IsLumeranConnected(uint8_t a_nExchange) const override;
  bool IsExchangeConnected(uint8_t a_nExchange) const override;
  int32_t GetLumeranConnectionCount() const override;
  uint8_t GetLumeranConnectionState() const override;
  std::string GetLumeranConnectionHint(std::string_view a_strDefault) const override;
  void DisconnnectLumeran(int32_t a_nIndex) override;
  void ChangePrimaryLumeran(int32_t a_nCurrentPrimary) override;
  bool IsLumeranServerInUse(const ICustomClient* a_Client, std::string_view a_strIP,
                            std::string_view a_strAddress, std::string_view a_strPort) const override;
  void StartDataRequest(BrevantiServiceType a_nstService, const TServerExchanges& a_arExchanges) override;
  void AddExchangeTimeZoneOffset(uint8_t a_nExchange, int32_t a_nTimeOffset) override;

  // Requests, some of which wait (PendingServerRequestsU.cpp)
  void RequestFromLumeran(const TServerRequest& request, TLumeranCall call) override;
  void TellLumeran(const TServerRequest& request, const TLumeranCall& call) override;
  bool CancelPendingRequest(const TServerRequest& request) override;
  void TellAllLumerans(const TLumeranCall& call) override { ForEachLumeranClient(call); }
  void TellInfo(platform::Message request) override { m_InfoClient->Request(std::move(request)); }
  bool TellKrell(platform::Message request) override;

  // Servers (ServerAddressesU.cpp)
  std::string GetInfoAddress() const override;
  std::string GetKrellAddress() const override;
  std::string GetLumeranAddress() const override;
  std::string GetLumeranReplayAddress() const override;
  std::string GetLumeranRTAddress() const override { return {}; }
  std::string GetServerAddressInfo() const override;
  void SetServerAddress(std::string_view strParams) override;
  void ConnectService(BrevantiServiceType a_nstService) override;
  void DisconnnectService(BrevantiServiceType a_nstService) override;
  void ReconnectService(BrevantiServiceType a_nstService) override;
  void ConnectReplayService(uint8_t a_nExchange) override;
  void ForceConnectService(TConnectionMode a_cmMode) override;
  TConnectionMode GetConnectionMode() const override;
  // Reads a switch of the host that asks for a connection from the start: "-m-e66" for market data of "B".
  using TServiceExchange = std::pair<BrevantiServiceType, uint8_t>;
  static std::optional<TServiceExchange> ParseServiceExchangeParam(std::string_view a_strParam);

 private:
  // Clients are shared, so that one that is being removed outlives the requests that are under way.
  using TClientPtr = std::shared_ptr<TCustomClient>;
  using TLumeranClientPtr = std::shared_ptr<TCustomLumeranClient>;

  struct TLumeranConnection {
    TLumeranClientPtr Client;
    TConnectionState State = TConnectionState::csDisconnected;
  };
  struct TPendingServerRequest {
    TServerRequest Request;
    TLumeranCall Call;
  };

  void ProcessMessage(platform::Message& message);
  void HandleClientReady(BrevantiServiceType service, int32_t clientIndex);
  TConnectionState ChangeLumeranStates(const ConnectionStateRec& rec);
  void TellServerFileVersions(TConnectionMode mode);
  void HandleServerFileOK(BrevantiServiceType service);
  void HandlePendingServerRequest();
  static std::string PendingServerRequestToStr(const TServerRequest& request);
  void AddPendingRequest(TPendingServerRequest pending);
  void PostPendingServerRequest();
  bool SendPendingRequest();
  void ApplyServerFileFallback();
  // Where the server list of a service comes from.
  enum class TServerFile : uint8_t { None, LastRun, InfoServer };
  std::atomic<TServerFile>& ServerFile(BrevantiServiceType service) {
    return m_ServerFiles[static_cast<uint8_t>(service)];
  }
  void SetServerFileReady(BrevantiServiceType service);
  bool KnowsServers(uint8_t exchange);

  TClientPtr KrellClient() const;
  TClientPtr MakeKrellClient();
  void UseServerAddresses(TCustomClient& client) const;
  std::string JoinAddresses(BrevantiServiceType service, std::string_view separator) const;
  // Those of one service, or all: routing, Info and market data in this order.
  std::vector<TClientPtr> Clients(std::optional<BrevantiServiceType> service = std::nullopt) const;
  template <class Call>
  void ForEachThread(std::string_view what, Call&& call);

  std::vector<TLumeranClientPtr> LumeranClients() const;
  // One that throws is logged, and the others follow.
  void ForEachLumeranClient(const TLumeranCall& call) const;
  const TLumeranConnection* FindConnection(const TServerExchangeRec& exchange,
                                           std::optional<bool> replay) const;  // call it with the lock held

  static BrevantiServiceType ServiceOfExchange(uint8_t exchange);
  bool IsServed(BrevantiServiceType service, const TServerExchangeRec& exchange) const;
  // The client that serves the exchange; null when none does and none can or may be made. The asset and the
  // caller are for the logs.
  TLumeranClientPtr GetLumeranClientForExchange(uint8_t a_nExchange, const TAssetIdentifier& a_AssetID,
                                                std::string_view a_strFrom, bool a_bCreate);
  TLumeranClientPtr GetDefaultLumeranClient(std::string_view a_strFrom, bool a_bCreate);
  TLumeranClientPtr FindLumeranClient(const TServerRequest& request, bool create);
  TLumeranClientPtr MakeLumeranClient(BrevantiServiceType service, const TServerExchangeRec& exchange,
                                      const TAssetIdentifier& asset, std::string_view from);
  void CountLumeranClients(const TCustomLumeranClient& added, uint8_t exchange, const TAssetIdentifier& asset,
                           std::string_view from);
  static void ForgetUnservedAssets();
  void LoadExchangeFromReg();
  void UpdateDefaultExchange();

  const platform::Window m_Window;
  const int64_t m_nServerFileDelay;  // when this object was made
  const std::unique_ptr<IPingManager> m_Ping;
  std::shared_ptr<TInfoClient> m_InfoClient;  // never null once the constructor is through
  std::atomic<bool> m_bInfoReady{false};
  std::atomic<TConnectionState> m_InfoState{TConnectionState::csDisconnected};
  std::atomic<TConnectionState> m_KrellState{TConnectionState::csDisconnected};
  std::atomic<TConnectionMode> m_cmPreferedMode;

  std::array<std::atomic<TServerFile>, 256> m_ServerFiles{};  // by service
  std::atomic<int64_t> m_nLastRunUsed{0};                     // since when its lists have to do, ns
  std::mutex m_PendingMutex;
  std::deque<TPendingServerRequest> m_lstPendingRequests;
  bool m_bPendingNotice = false;  // a message is on its way to look at them

  mutable std::mutex m_KrellMutex;  // for orders, which are not to wait for a market-data client being made
  TClientPtr m_KrellClient;

  // Guards what follows. Recursive, since a market-data client asks for the servers of the others while it is
  // being made.
  mutable std::recursive_mutex m_csCreateLumeran;
  std::vector<TLumeranConnection> m_lstLumeranClient;  // by client index; only grows
  TServerExchanges m_arExchanges;
  uint8_t m_nDefaultExchange;                      // for requests that name none
  std::vector<std::string> m_arServerAddresses{};  // what SetServerAddress() was given
  bool m_bThreadsStarted = false;
  bool m_bFullLogin = false;  // clients made later log in by themselves
  bool m_bClosing = false;    // no client is made any more
};

// The data feed owns the ping manager.
void CreateDataFeeder(std::unique_ptr<IPingManager> a_Ping);
void DestroyDataFeeder();

}  // namespace kestro
