// Which servers the clients talk to, and the means to choose others.
#include <charconv>

#include "core/Format.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "datafeed/DataFeedManagerU.h"

namespace kestro {
namespace {

// Has a name of its own because GetConnectionMode reads this entry alone, while
// ForceConnectService writes the same mode under all four names.
constexpr std::string_view kInfoMode = "ConnModeInfo";
constexpr std::string_view kConnectionModes[] = {"ConnModeLumeran", "ConnModeLumeranReplay", "ConnModeKrell",
                                                 kInfoMode};

// Address and port; empty while the client has not chosen a server.
std::string AddressText(const TCustomClient& client) {
  // The port decides whether a server has been chosen; an address without one counts as none.
  const TCustomClient::TServerAddress server = client.GetServer();
  return server.strPort.empty() ? "" : server.strAddress + " " + server.strPort;
}

std::string OrNotConnected(std::string text) { return text.empty() ? "Not connected" : text; }

// A null client gives the same "Not Created" cell as one that has no port yet, so callers can pass
// what they have without a check.
std::string AddressRow(std::string_view name, const TCustomClient* client, std::string_view version) {
  const TCustomClient::TServerAddress server = client ? client->GetServer() : TCustomClient::TServerAddress{};
  const std::string cell = server.strPort.empty() ? Format("%-36s", "Not Created")
                                                  : Format("%31s %5s", server.strAddress, server.strPort);
  return std::string(name) + " : " + cell + " | SSL: " + Format("%-5s", BoolToText(server.bTLS)) +
         " Version: " + std::string(version) + "<br>";
}

}  // namespace

std::string TDataFeedManager::GetInfoAddress() const { return OrNotConnected(AddressText(*m_InfoClient)); }

std::string TDataFeedManager::GetKrellAddress() const {
  // There may be no Krell client; that reads the same as one without a server.
  const TClientPtr client = KrellClient();
  return OrNotConnected(client ? AddressText(*client) : "");
}

std::string TDataFeedManager::GetLumeranAddress() const {
  return JoinAddresses(BrevantiServiceType::Lumeran, " | ");
}
std::string TDataFeedManager::GetLumeranReplayAddress() const {
  return JoinAddresses(BrevantiServiceType::Replay, "\r\n");
}

// Clients without a server are left out together with their separator: of three clients with the
// second unset, the first and third are joined by one separator. If nothing is left the text is
// "Not connected".
std::string TDataFeedManager::JoinAddresses(BrevantiServiceType service, std::string_view separator) const {
  std::string text;
  for (const TClientPtr& client : Clients(service)) {
    const std::string address = AddressText(*client);
    if (address.empty()) continue;
    if (!text.empty()) text += separator;
    text += address;
  }
  return OrNotConnected(text);
}

std::string TDataFeedManager::GetServerAddressInfo() const {
  std::string info = "(DEV) Server Info<br>" + AddressRow("       Info", m_InfoClient.get(), "18") +
                     AddressRow("      Krell", KrellClient().get(), "34");
  for (const TLumeranClientPtr& client : LumeranClients()) {
    const std::string_view name = client->IsReplayClient() ? "    Replay" : "   Lumeran";
    info += AddressRow(std::string(name) + std::to_string(client->GetClientIndex()), client.get(), "18");
  }
  return info;
}

// Finds a service switch anywhere in the text and reads the exchange number right behind it:
// "-m-e66" gives Lumeran and 66. The order of the table decides, not that of the text, if there
// are several switches. One without a number is passed over and the next is tried; with no usable
// switch the result is empty.
std::optional<TDataFeedManager::TServiceExchange> TDataFeedManager::ParseServiceExchangeParam(
    std::string_view a_strParam) {
  static constexpr std::pair<std::string_view, BrevantiServiceType> kSwitches[] = {
      {"-m-e", BrevantiServiceType::Lumeran},
      {"-mr-e", BrevantiServiceType::Replay},
      {"-h-e", BrevantiServiceType::Krell},
      {"-i-e", BrevantiServiceType::Info}};
  for (const auto& [name, service] : kSwitches) {
    const size_t at = a_strParam.find(name);
    if (at == std::string_view::npos) continue;
    // Two characters at most, so the value is 99 or less and fits into the uint8_t. Reading ends
    // at the first character that is not a digit: "7 " gives 7.
    const std::string_view number = a_strParam.substr(at + name.size(), 2);
    uint8_t exchange = 0;
    const auto result = std::from_chars(number.data(), number.data() + number.size(), exchange);
    if (result.ec == std::errc()) return TServiceExchange{service, exchange};
  }
  return std::nullopt;
}

void TDataFeedManager::SetServerAddress(std::string_view strParams) {
  {
    std::lock_guard lock(m_csCreateLumeran);
    // A text chosen before is removed and put at the end, so it is there once and in its latest
    // place: A, B, A leaves B, A.
    std::erase(m_arServerAddresses, strParams);
    m_arServerAddresses.emplace_back(strParams);  // the latest counts
  }
  // The lock above guards the list of addresses and is given back before the clients are told.
  for (const TClientPtr& client : Clients()) client->SetServerAddress(strParams);
}

// Gives a client the addresses chosen so far, oldest first, in the same order in which
// SetServerAddress told the others.
void TDataFeedManager::UseServerAddresses(TCustomClient& client) const {
  std::lock_guard lock(m_csCreateLumeran);
  for (const std::string& address : m_arServerAddresses) client.SetServerAddress(address);
}

void TDataFeedManager::ConnectService(BrevantiServiceType a_nstService) {
  for (const TClientPtr& client : Clients(a_nstService)) client->Connect();
}
void TDataFeedManager::DisconnnectService(BrevantiServiceType a_nstService) {
  for (const TClientPtr& client : Clients(a_nstService)) client->Disconnect();
}
void TDataFeedManager::ReconnectService(BrevantiServiceType a_nstService) {
  for (const TClientPtr& client : Clients(a_nstService)) client->Reconnect(false);
}

void TDataFeedManager::ConnectReplayService(uint8_t a_nExchange) {
  std::lock_guard lock(m_csCreateLumeran);
  // Without a connection for the exchange nothing happens.
  if (const auto* connection = FindConnection(GetExchange(a_nExchange), true)) connection->Client->Connect();
}

// Switches the clients over to another mode and logs them in again. The new mode and the server
// file are set on a client before its login, which would otherwise start with the old ones.
void TDataFeedManager::ForceConnectService(TConnectionMode a_cmMode) {
  m_cmPreferedMode = a_cmMode;
  {
    std::lock_guard lock(m_csCreateLumeran);
    // Addresses chosen under the former mode are forgotten, or UseServerAddresses would hand them
    // to further clients.
    m_arServerAddresses.clear();
  }
  TServerListManager::ChangeConnectionType();
  TellServerFileVersions(a_cmMode);
  for (const TClientPtr& client : Clients()) {
    client->SetConnectionMode(a_cmMode);
    client->UpdateServerFile();
    client->DoHardLogin(true);
  }
  // The four entries get the same value, so that reading one of them is enough.
  for (const std::string_view name : kConnectionModes) {
    RegWriteIntegerPath(RegistryPaths().strMainFormKey, name, static_cast<int32_t>(a_cmMode));
  }
}

// Comes from the registry and not from m_cmPreferedMode; 0 if nothing has been stored.
TConnectionMode TDataFeedManager::GetConnectionMode() const {
  return static_cast<TConnectionMode>(RegReadIntegerPath(RegistryPaths().strMainFormKey, kInfoMode, 0));
}

}  // namespace kestro
