// Which server an attempt goes to, and how.
#include <algorithm>
#include <ranges>

#include "core/ComponentStatisticWriterU.h"
#include "core/ProxyUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "net/CustomClientU.h"
#include "platform/HostArguments.h"
#include "platform/Resolver.h"
#include "records/LoginRecords.h"

namespace kestro {
namespace {

constexpr int32_t kFreeSlot = -1;
constexpr std::chrono::seconds kLookupLimit{15};

// 0 for a text that is no port.
uint16_t Port(std::string_view text) {
  const int32_t port = TextToInt32(text).value_or(0);
  return port > 0 && port <= 65'535 ? static_cast<uint16_t>(port) : 0;
}

int32_t Sibling(int32_t addressIndex) { return addressIndex ^ 1; }

// Market-data servers speak plain TCP, unless the user says otherwise.
bool UsesTLS(BrevantiServiceType service) {
  return service == BrevantiServiceType::Krell || service == BrevantiServiceType::Info ||
         RegReadBoolDefault(RegistryPaths().strPreferencesKey, "MarketDataTLS", false);
}

std::string_view SwitchPrefix(BrevantiServiceType service) {
  switch (service) {
    case BrevantiServiceType::Lumeran:
      return "-m";
    case BrevantiServiceType::Replay:
      return "-mr";
    case BrevantiServiceType::Krell:
      return "-h";
    default:
      return "-i";
  }
}

}  // namespace

// The choice of a server. Each round tries every address once, if chance allows.

// Draws until a server is open now and suits the client, or until as many draws were made as there are
// addresses. Answers whether the last one suits.
bool TCustomClient::DrawServer() {
  bool acceptable = false;
  for (int32_t draws = 2 * m_ServerManager->Count(); draws > 0; --draws) {
    std::uniform_int_distribution<int64_t> weight(1, m_ServerManager->SumWeight());
    m_nServerIndex = m_ServerManager->FindIndexByWeight(weight(m_Random), m_Random);
    acceptable = IsServerAcceptable();
    if (acceptable && m_ServerManager->IsServerOnline(m_nServerIndex)) break;
  }
  return acceptable;
}

void TCustomClient::LogServerIndex(std::string_view caller) const {
  Log("TCustomClient." + std::string(caller) + ": ServerIndex=" + std::to_string(m_nServerIndex / 2) +
      " Exchanges=" + ServerExchangesToStr(m_ServerManager->GetItemExchangesByIndex(m_nServerIndex)));
}

void TCustomClient::InitializeServerIndex() {
  const auto addresses = static_cast<size_t>(2 * m_ServerManager->Count());
  m_arUsedServer.assign(addresses, kFreeSlot);
  m_nServerIndex = 0;
  if (addresses > 0) {
    DrawServer();
    m_arUsedServer[0] = m_nServerIndex;
    if (m_ServerManager->HostNameOnly()) m_arUsedServer[1] = Sibling(m_nServerIndex);
  }
  AfterInitializeServerIndex();
  LogServerIndex("InitializeServerIndex");
}

void TCustomClient::UpdateServerIndex() {
  if (!m_arUsedServer.empty() && m_arUsedServer.back() != kFreeSlot) {
    if (m_ServerManager->IncreasePriority()) ResizeUsedServers();
    Log("TCustomClient.UpdateServerIndex: [Reset] | CurrentPriority=" +
        std::to_string(m_ServerManager->CurrentPriority()));
    return InitializeServerIndex();
  }
  if (m_ServerManager->Count() == 0) {
    m_nServerIndex = 0;
    return Log("TCustomClient.UpdateServerIndex: [Failed] | TotalCount=0");
  }
  constexpr int kMaxTries = 101;  // after that an address that was tried has to do
  for (int tries = 0; tries < kMaxTries; ++tries) {
    if (!DrawServer() && ExpandCriteria()) {
      LogError("TCustomClient.UpdateServerIndex : NotFound : Service=" +
               BrevantiServiceTypeToString(m_nstService) + " ClientIndex=" + std::to_string(m_nClientIndex));
      DrawServer();
    }
    const auto slot = std::ranges::find_if(
        m_arUsedServer, [this](int32_t used) { return used == m_nServerIndex || used == kFreeSlot; });
    if (slot == m_arUsedServer.end()) break;
    if (*slot == m_nServerIndex) continue;
    *slot = m_nServerIndex;
    if (m_ServerManager->HostNameOnly() && slot + 1 != m_arUsedServer.end())
      slot[1] = Sibling(m_nServerIndex);
    break;
  }
  LogServerIndex("UpdateServerIndex");
}

void TCustomClient::ResizeUsedServers() {
  const auto addresses = static_cast<size_t>(2 * m_ServerManager->Count());
  Log("TCustomClient.ResizeUsedServers: OldSize=" + std::to_string(m_arUsedServer.size()) +
      " NewSize=" + std::to_string(addresses));
  m_arUsedServer.resize(addresses, kFreeSlot);
}

void TCustomClient::HandleServerFileUpdate() {
  Log("TCustomClient.HandleServerFileUpdate: [NewFile]");
  const int32_t oldCount = m_ServerManager->Count();
  m_ServerManager->LoadFromFile();
  const int32_t newCount = m_ServerManager->Count();
  ReportMissingServers("TCustomClient.HandleServerFileUpdate");
  if (newCount == oldCount) return;
  Log("TCustomClient.HandleServerFileUpdate: [Reset] | OldCount=" + std::to_string(oldCount) +
      " NewCount=" + std::to_string(newCount));
  InitializeServerIndex();
}

std::pair<std::string, std::string> TCustomClient::CurrentServer() const {
  const int32_t entry = m_nServerIndex / 2;
  return {m_ServerManager->GetServerAddressByIndex(entry), m_ServerManager->GetServerIPByIndex(entry)};
}

// The way to it

platform::Proxy TCustomClient::ReadProxySettings(std::string_view host) const {
  return kestro::ReadProxySettings(
      host, [this](std::string_view text) { Log(text); }, GetSocketStateText());
}

void TCustomClient::ConfigureSocket() {
  platform::SocketTarget target = ConfigureServerAndPort();
  target.proxy = ReadProxySettings(target.expectedName.empty() ? target.host : target.expectedName);
  const std::string port = std::to_string(target.port);
  {
    std::lock_guard lock(m_Mutex);
    m_Server = {.strAddress = target.host, .strPort = port, .bTLS = target.tls};
  }
  const std::string_view proxy = target.proxy.kind == platform::ProxyKind::None   ? "Sem Proxy"
                                 : target.proxy.kind == platform::ProxyKind::Http ? "HTTP Tunneling"
                                                                                  : "Proxy SOCKS";
  m_Socket->SetTarget(target);
  Log("TCustomClient.ConfigureSocket : " + std::string(proxy) + GetSocketStateText());
  Log("TCustomClient.ConfigureSocket : " + target.host + " : " + port + " | SSL= " + BoolToText(target.tls) +
      GetSocketStateText());
}

struct TCustomClient::TServerSwitches {
  std::string strAddress;
  std::string strPort;
  bool bTLS = false;
  bool bManual = false;         // the host's user had a say
  bool bForcedAddress = false;  // and named the server
};

platform::SocketTarget TCustomClient::ConfigureServerAndPort() {
  const auto [hostName, ip] = CurrentServer();
  TServerSwitches server{.strAddress = m_ServerManager->GetItemByIndex(m_nServerIndex),
                         .strPort = m_ServerManager->GetItemPortByIndex(m_nServerIndex),
                         .bTLS = UsesTLS(m_nstService)};
  ParseServerSwitches(GetServerSwitches(), server);
  // The certificate has to name what was meant, however it is dialled.
  const std::string expectedName = server.bForcedAddress ? server.strAddress : hostName;
  if (!server.bForcedAddress && !hostName.empty() && hostName == ip)
    server.strAddress = ResolveLoadBalancer(hostName);
  if (server.strAddress.empty()) {
    LogError("TCustomClient.ConfigureServerAndPort : No server is known. Service=" +
             BrevantiServiceTypeToString(m_nstService));
  }
  m_ConnectionMode = TConnectionMode::cmForceProduction;
  Log("TCustomClient.ConfigureServerAndPort : ServerIndex=" + std::to_string(m_nServerIndex / 2) +
      " Count=" + std::to_string(m_ServerManager->Count()) + " ManualConfig=" + BoolToText(server.bManual) +
      " UserParamServer=" + BoolToText(!m_strParamServer.empty()) + " SSL=" + BoolToText(server.bTLS));
  return {.host = server.strAddress,
          .port = Port(server.strPort),
          .tls = server.bTLS,
          .expectedName = expectedName,
          .proxy = {}};
}

// The list names such a server by its name alone, behind which there are several.
std::string TCustomClient::ResolveLoadBalancer(const std::string& name) const {
  const int64_t start = HighResNowNs();
  const platform::Addresses addresses =
      platform::LookUp(name, kLookupLimit, [this] { return !Terminating(); });
  const std::string address = addresses.empty() ? "" : addresses.front();
  const int64_t elapsed = HighResNowNs() - start;
  LogPerformance("TCustomClient.ConfigureServerAndPort Load Balancer=" + name + " IP=" + address, elapsed,
                 ServiceToPerformanceLogType(m_nstService), false, m_nClientIndex);
  ComponentSendStatistic(TStatisticType::stLoadBalancerResolution, name, address, std::to_string(elapsed));
  return address;
}

// What SetServerAddress() was given goes over the host's command line, which may still ask for encryption.
std::vector<std::string> TCustomClient::GetServerSwitches() const {
  std::vector<std::string> words = platform::HostArguments();
  if (m_strParamServer.empty()) return words;
  for (std::string& word : SplitText(m_strParamServer, ' ')) words.push_back(std::move(word));
  return words;
}

// Switches of the host's command line: "-i 127.0.0.1 9547", "-i-nossl", "-i-ssl", "-i production".
// Market-data clients listen to "-m" and to their own number, "-m1" for the first.
void TCustomClient::ParseServerSwitches(const std::vector<std::string>& words, TServerSwitches& server) {
  const std::string prefix(SwitchPrefix(m_nstService));
  const std::string numbered = m_nClientIndex >= 0 ? prefix + std::to_string(m_nClientIndex + 1) : prefix;
  const auto isSwitch = [&](std::string_view word, std::string_view suffix) {
    return word == prefix + std::string(suffix) || word == numbered + std::string(suffix);
  };
  for (size_t index = 0; index < words.size(); ++index) {
    const std::string& word = words[index];
    if (isSwitch(word, "-nossl")) {
      if (UsesTLS(m_nstService))
        LogError("TCustomClient.ParseServerSwitch : " + word + " turns encryption off");
      server.bTLS = false;
    } else if (isSwitch(word, "-ssl")) {
      server.bTLS = true;
    } else if (isSwitch(word, "-extra-debug-tls")) {
      m_bTLSExtendedLogs = true;
    } else if (isSwitch(word, "") && index + 1 < words.size()) {
      if (words[index + 1] == "production") {
        server.bManual = true;
        ++index;
      } else if (index + 2 < words.size()) {
        if (!IsServer(words[index + 1], words[index + 2])) continue;  // a host's own switch of that name
        server.strAddress = words[index + 1];
        server.strPort = words[index + 2];
        server.bManual = server.bForcedAddress = true;
        index += 2;
      }
    }
  }
}

// On the client thread, since SetServerAddress() may have named one before.
void TCustomClient::ReportMissingServers(std::string_view where) {
  OnClientThread([this, text = std::string(where)] {
    TServerSwitches server;
    ParseServerSwitches(GetServerSwitches(), server);
    if (m_ServerManager->Count() > 0 || server.bForcedAddress) return;
    TExceptionObject::SilentException(
        this, text + ": ServerCount=0 FilterExchange=" + m_ServerManager->FilterExchange().ToString() +
                  " Service=" + BrevantiServiceTypeToString(m_nstService) +
                  " ClientIndex=" + std::to_string(m_nClientIndex));
  });
}

bool TCustomClient::IsServer(std::string_view address, std::string_view port) {
  return !address.empty() && address.find(' ') == address.npos && Port(port) != 0;
}

void TCustomClient::SetServerAddress(std::string_view strParams) {
  OnClientThread([this, params = std::string(strParams)] {
    Log("TCustomClient.SetServerAddress : Params= " + params);
    std::vector<std::string> words = SplitText(params, ' ');
    for (size_t index = 0; index < words.size(); index += 3) words[index] = LowerCase(words[index]);
    TServerSwitches server{.bTLS = UsesTLS(m_nstService)};
    ParseServerSwitches(words, server);
    if (!server.bForcedAddress) return;
    m_strParamServer.clear();
    for (const std::string& word : words) m_strParamServer += (m_strParamServer.empty() ? "" : " ") + word;
    if (!m_Socket || m_Socket->State() == platform::SocketState::Closed) return DoReconnect(false);
    if (Connected()) m_Processor->SendCloseReason(TCloseReasonType::crReconnectConnection);
    m_Socket->Abort();  // what follows a close connects again
  });
}

void TCustomClient::SetConnectionMode(TConnectionMode value) {
  OnClientThread([this, value] {
    m_ConnectionMode = value;
    m_strParamServer.clear();
    m_ServerManager->SetMode(value);
  });
}

}  // namespace kestro
