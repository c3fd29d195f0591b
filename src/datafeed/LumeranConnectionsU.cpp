// The market-data connections: which exchange is served by which, and the making of new ones.
#include <algorithm>

#include "core/ComponentStatisticWriterU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "core/WindowMessages.h"
#include "datafeed/ClientFactories.h"
#include "datafeed/DataFeedManagerU.h"
#include "logging/ExceptionObjectU.h"
#include "marketdata/LumeranManagerU.h"
#include "net/LoginManagerU.h"
#include "records/AccountRecords.h"
#include "records/LumeranSubscribeDataTypesU.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

constexpr std::string_view kLookup = "TDataFeedManager.GetLumeranClientForExchange: ";
constexpr std::string_view kLoginExchanges = "LoginExchanges";

std::string DescribeLookup(uint8_t exchange, const TAssetIdentifier& asset, std::string_view from) {
  return " | Exchange=" + ExchangeToStr(exchange) + " From=\"" + std::string(from) +
         "\" Asset=" + asset.ToString();
}

}  // namespace

// Walks

std::vector<TDataFeedManager::TLumeranClientPtr> TDataFeedManager::LumeranClients() const {
  std::lock_guard lock(m_csCreateLumeran);
  std::vector<TLumeranClientPtr> clients;
  for (const TLumeranConnection& connection : m_lstLumeranClient) clients.push_back(connection.Client);
  return clients;
}

void TDataFeedManager::ForEachLumeranClient(const TLumeranCall& call) const {
  for (const TLumeranClientPtr& client : LumeranClients()) {
    try {
      call(*client);
    } catch (const std::exception& error) {
      LogError("TDataFeedManager.ForEachLumeranClient: Index=" + std::to_string(client->GetClientIndex()) +
               " | " + error.what());
    }
  }
}

const TDataFeedManager::TLumeranConnection* TDataFeedManager::FindConnection(
    const TServerExchangeRec& exchange, std::optional<bool> replay) const {
  const auto found = std::ranges::find_if(m_lstLumeranClient, [&](const TLumeranConnection& connection) {
    return (!replay || connection.Client->IsReplayClient() == *replay) &&
           connection.Client->ServesExchange(exchange);
  });
  return found != m_lstLumeranClient.end() ? &*found : nullptr;
}

// The client of an exchange

BrevantiServiceType TDataFeedManager::ServiceOfExchange(uint8_t exchange) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsReplay(exchange) ? BrevantiServiceType::Replay
                                                    : BrevantiServiceType::Lumeran;
}

bool TDataFeedManager::IsServed(BrevantiServiceType service, const TServerExchangeRec& exchange) const {
  const auto servers = TServerListManager::GetServerList(service, m_InfoClient->GetConnectionMode());
  if (ContainsServerExchangeRec(servers->arExchanges, exchange)) return true;
  return IsDeveloper() && GetConnectionMode() == TConnectionMode::cmForceStaging &&
         !FindExchangeGroup(exchange).empty();
}

TDataFeedManager::TLumeranClientPtr TDataFeedManager::GetLumeranClientForExchange(
    uint8_t a_nExchange, const TAssetIdentifier& a_AssetID, std::string_view a_strFrom, bool a_bCreate) {
  const TServerExchangeRec exchange = GetExchange(a_nExchange);
  const BrevantiServiceType service = ServiceOfExchange(a_nExchange);
  const std::string lookup(kLookup);
  if (!IsServed(service, exchange)) {
    LogError(lookup + "[NoServer]" + DescribeLookup(a_nExchange, a_AssetID, a_strFrom) +
             (IsDeveloper() ? " ConnMode=" + ConnectionModeToStr(GetConnectionMode()) : ""));
    return nullptr;
  }
  if (!ContainsServerExchangeRec(GetExchanges(), exchange)) {
    const bool replay = service == BrevantiServiceType::Replay;
    ComponentSendStatistic(TStatisticType::stLumeranInvalid, std::to_string(a_nExchange),
                           replay ? BrevantiServiceTypeToString(service) : a_AssetID.ToString(), a_strFrom);
    LogError(lookup + "[Invalid]" + DescribeLookup(a_nExchange, a_AssetID, a_strFrom));
    return nullptr;
  }

  std::lock_guard lock(m_csCreateLumeran);  // held while the client is made, so that an exchange gets one
  if (const auto* connection = FindConnection(exchange, service == BrevantiServiceType::Replay)) {
    return connection->Client;
  }
  if (a_bCreate) return MakeLumeranClient(service, exchange, a_AssetID, a_strFrom);
  LogKestro(lookup + "[Ignored]" + DescribeLookup(a_nExchange, a_AssetID, a_strFrom));
  return nullptr;
}

TDataFeedManager::TLumeranClientPtr TDataFeedManager::GetDefaultLumeranClient(std::string_view a_strFrom,
                                                                              bool a_bCreate) {
  std::lock_guard lock(m_csCreateLumeran);
  for (const TLumeranConnection& connection : m_lstLumeranClient) {
    if (!connection.Client->IsReplayClient()) return connection.Client;
  }
  TLumeranClientPtr client =
      GetLumeranClientForExchange(m_nDefaultExchange, TAssetIdentifier::Empty(), a_strFrom, a_bCreate);
  if (!client && a_bCreate && !m_bClosing) {
    SilentExceptionText("Deveria ter criado um lumeran para a bolsa default");
  }
  return client;
}

TDataFeedManager::TLumeranClientPtr TDataFeedManager::FindLumeranClient(const TServerRequest& request,
                                                                        bool create) {
  return request.nExchange == ' '
             ? GetDefaultLumeranClient(request.strName, create)
             : GetLumeranClientForExchange(request.nExchange, request.AssetID, request.strName, create);
}

TDataFeedManager::TLumeranClientPtr TDataFeedManager::MakeLumeranClient(BrevantiServiceType service,
                                                                        const TServerExchangeRec& exchange,
                                                                        const TAssetIdentifier& asset,
                                                                        std::string_view from) {
  const bool replay = service == BrevantiServiceType::Replay;
  const auto make = replay ? g_ClientFactories.LumeranReplay : g_ClientFactories.Lumeran;
  if (m_bClosing || !make) return nullptr;
  const size_t index = m_lstLumeranClient.size();
  const TLumeranClientPtr client =
      make(m_Window.Id(), m_Ping.get(), m_cmPreferedMode, exchange, static_cast<int32_t>(index));
  client->m_bPrimary = !replay && GetLumeranConnectionCount() == 0;
  m_lstLumeranClient.push_back({client});
  m_Ping->AddClient(client.get());
  SetLumeranServer(index, "");
  SetLumeranClientText(index, ServerExchangesToStr(client->GetExchanges()));
  CountLumeranClients(*client, exchange.nExchange, asset, from);

  UseServerAddresses(*client);
  client->ReportMissingServers("TLumeranClient.Create ");
  if (m_bThreadsStarted) client->Start();
  if (m_bFullLogin) client->Login(GetCurrentLogin());
  LogConnection(std::string(kLookup) + "[Created]" + DescribeLookup(exchange.nExchange, asset, from) +
                    " Ready=" + std::string(BoolToText(g_bInitializedAfterLogin)),
                service, client->GetClientIndex());
  return client;
}

// A client that serves every exchange makes those beside it needless.
void TDataFeedManager::CountLumeranClients(const TCustomLumeranClient& added, uint8_t exchange,
                                           const TAssetIdentifier& asset, std::string_view from) {
  const BrevantiServiceType service = added.GetServiceType();
  const std::string name = BrevantiServiceTypeToString(service);
  int32_t full = 0, restricted = 0;
  for (const TLumeranConnection& connection : m_lstLumeranClient) {
    if (connection.Client->GetServiceType() != service) continue;
    ++(connection.Client->GetExchanges().empty() ? full : restricted);
  }
  ComponentSendStatistic(TStatisticType::stLumeranCount, std::to_string(full + restricted), name);
  ComponentSendStatistic(
      added.GetExchanges().empty() ? TStatisticType::stLumeranFull : TStatisticType::stLumeranRestricted,
      std::to_string(exchange), added.IsReplayClient() ? name : asset.ToString(), from);
  if (full == 0 || restricted == 0) return;
  const std::string counts = "Full=" + std::to_string(full) + " | Restricted=" + std::to_string(restricted);
  if (full > 1) {
    TExceptionObject::SilentException(this, std::string(kLookup) + "CreatedWithoutNeed Count=" +
                                                std::to_string(m_lstLumeranClient.size()) + " " + counts);
  }
  LogConnection(std::string(kLookup) + counts, service, added.GetClientIndex());
  ComponentSendStatistic(TStatisticType::stLumeranWasted, std::to_string(full), std::to_string(restricted),
                         name);
}

// States

TConnectionState TDataFeedManager::GetLumeranState() const {
  std::lock_guard lock(m_csCreateLumeran);
  return m_lstLumeranClient.empty() ? TConnectionState::csDisconnected : m_lstLumeranClient.front().State;
}

bool TDataFeedManager::IsLumeranConnected(uint8_t a_nExchange) const {
  const bool replay = ServiceOfExchange(a_nExchange) == BrevantiServiceType::Replay;
  std::lock_guard lock(m_csCreateLumeran);
  const auto* const connection = FindConnection(GetExchange(a_nExchange), replay);
  return connection && connection->State == TConnectionState::csConnectedLogged;
}

bool TDataFeedManager::IsExchangeConnected(uint8_t a_nExchange) const {
  std::lock_guard lock(m_csCreateLumeran);
  const auto* const connection = FindConnection(GetExchange(a_nExchange), std::nullopt);
  return connection && connection->State == TConnectionState::csConnectedLogged;
}

int32_t TDataFeedManager::GetLumeranConnectionCount() const {
  std::lock_guard lock(m_csCreateLumeran);
  return static_cast<int32_t>(std::ranges::count_if(
      m_lstLumeranClient, [](const TLumeranConnection& item) { return !item.Client->IsReplayClient(); }));
}

uint8_t TDataFeedManager::GetLumeranConnectionState() const {
  std::lock_guard lock(m_csCreateLumeran);
  if (m_lstLumeranClient.empty()) return static_cast<uint8_t>(TConnectionState::csDisconnected);
  std::optional<TConnectionState> common;
  for (const auto& [client, state] : m_lstLumeranClient) {
    if (client->IsReplayClient()) continue;
    if (common && *common != state) return kMixedConnectionStates;
    common = state;
  }
  return common ? static_cast<uint8_t>(*common) : kMixedConnectionStates;
}

std::string TDataFeedManager::GetLumeranConnectionHint(std::string_view a_strDefault) const {
  std::lock_guard lock(m_csCreateLumeran);
  if (m_lstLumeranClient.empty()) return "Nenhuma conexão";
  std::string hint;
  for (size_t index = 0; index < m_lstLumeranClient.size(); ++index) {
    const auto& [client, state] = m_lstLumeranClient[index];
    if (client->IsReplayClient() && !IsDeveloper()) continue;
    hint += std::string(a_strDefault) + " " + std::to_string(index + 1);
    if (IsDeveloper()) {
      const TServerExchanges exchanges = client->GetExchanges();
      hint += " [" + (exchanges.empty() ? "Todos" : ServerExchangeCodesToStr(exchanges)) + "]";
      hint += !exchanges.empty() && exchanges.front().IsDelayed() ? " Delay"
              : client->IsReplayClient()                          ? " Replay"
                                                                  : "";
    }
    hint += ": " + ConnectionStateToStr(state) + "\r\n";
  }
  return std::string(Trim(hint));
}

void TDataFeedManager::DisconnnectLumeran(int32_t a_nIndex) {
  const std::vector<TLumeranClientPtr> clients = LumeranClients();
  if (a_nIndex >= 0 && static_cast<size_t>(a_nIndex) < clients.size()) {
    clients[static_cast<size_t>(a_nIndex)]->Disconnect();
  }
}

void TDataFeedManager::ChangePrimaryLumeran(int32_t a_nCurrentPrimary) {
  std::lock_guard lock(m_csCreateLumeran);
  for (const auto& [client, state] : m_lstLumeranClient) {
    const bool fits = client->GetClientIndex() != a_nCurrentPrimary && !client->IsReplayClient() &&
                      state == TConnectionState::csConnectedLogged;
    if (!fits) continue;
    for (const TLumeranConnection& other : m_lstLumeranClient)
      other.Client->m_bPrimary = other.Client == client;
    LogKestro("TDataFeedManager.ChangePrimaryLumeran: [NewPrimary] | ClientIndex=" +
              std::to_string(client->GetClientIndex()) +
              " Exchanges=" + ServerExchangeCodesToStr(client->GetExchanges()));
    return;
  }
}

bool TDataFeedManager::IsLumeranServerInUse(const ICustomClient* a_Client, std::string_view a_strIP,
                                            std::string_view a_strAddress, std::string_view a_strPort) const {
  return std::ranges::any_of(LumeranClients(), [&](const TLumeranClientPtr& client) {
    if (client.get() == a_Client || client->GetServiceType() != a_Client->GetServiceType()) return false;
    const TCustomClient::TServerAddress server = client->GetServer();
    return server.strPort == a_strPort && (server.strAddress == a_strIP || server.strAddress == a_strAddress);
  });
}

void TDataFeedManager::StartDataRequest(BrevantiServiceType a_nstService,
                                        const TServerExchanges& a_arExchanges) {
  for (const TLumeranClientPtr& client : LumeranClients()) {
    if (client->GetServiceType() != a_nstService || !client->MatchExchanges(a_arExchanges)) continue;
    client->Request(WM_START_DATA_REQUEST);
  }
}

void TDataFeedManager::AddExchangeTimeZoneOffset(uint8_t a_nExchange, int32_t a_nTimeOffset) {
  IDataFeedRequests::TellKrell(WM_KRELL_ADD_EXCHANGE_TIMEZONE_OFFSET,
                               ExchangeOffset{a_nExchange, a_nTimeOffset});
}

// The exchanges of the login, which are kept for the next start

TServerExchanges TDataFeedManager::GetExchanges() const {
  std::lock_guard lock(m_csCreateLumeran);
  return m_arExchanges;
}

TServerExchangeRec TDataFeedManager::GetExchange(uint8_t a_nExchange) const {
  std::lock_guard lock(m_csCreateLumeran);
  return FindServerExchange(m_arExchanges, a_nExchange);
}

bool TDataFeedManager::HasExchange(uint8_t a_nExchange) const {
  std::lock_guard lock(m_csCreateLumeran);
  return HasServerExchange(m_arExchanges, a_nExchange);
}

void TDataFeedManager::SetExchanges(const TServerExchanges& a_arExchanges) {
  {
    std::lock_guard lock(m_csCreateLumeran);
    m_arExchanges = a_arExchanges;
    UpdateDefaultExchange();
  }
  ForgetUnservedAssets();
  if (!a_arExchanges.empty()) {
    std::string bytes;
    for (const TServerExchangeRec& exchange : a_arExchanges) {
      for (const uint8_t part : {exchange.nExchange, exchange.nFeedType, exchange.nAssetType}) {
        bytes += static_cast<char>(part);
      }
    }
    RegWriteBytes(RegistryPaths().strMainFormKey, kLoginExchanges, bytes);
  }
  LogKestro("TDataFeedManager.SetExchanges: Exchanges=" + ServerExchangesToStr(a_arExchanges));
}

// Other exchanges or servers: what none had may be there now.
void TDataFeedManager::ForgetUnservedAssets() {
  if (TLumeranManager* const lumeran = g_LumeranManager) lumeran->ForgetInvalidAssets(nullptr);
}

void TDataFeedManager::LoadExchangeFromReg() {
  const std::string bytes = RegReadBytes(RegistryPaths().strMainFormKey, kLoginExchanges);
  for (size_t at = 0; at + 3 <= bytes.size(); at += 3) {
    const auto part = [&](size_t offset) { return static_cast<uint8_t>(bytes[at + offset]); };
    m_arExchanges.push_back({part(0), part(1), part(2)});
  }
  UpdateDefaultExchange();
  LogKestro("TDataFeedManager.LoadExchangeFromReg: Exchanges=" + ServerExchangesToStr(m_arExchanges));
}

void TDataFeedManager::UpdateDefaultExchange() {
  if (m_arExchanges.empty()) {
    m_nDefaultExchange = DefaultExchange;
  } else if (!HasServerExchange(m_arExchanges, m_nDefaultExchange)) {
    const auto live = std::ranges::find_if_not(m_arExchanges, &TServerExchangeRec::IsDelayed);
    m_nDefaultExchange = (live != m_arExchanges.end() ? *live : m_arExchanges.front()).nExchange;
  }
  LogKestro("TDataFeedManager.UpdateDefaultExchange: DefaultExchange=" + ExchangeToStr(m_nDefaultExchange));
}

}  // namespace kestro
