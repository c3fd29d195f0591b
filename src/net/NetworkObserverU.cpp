/*
 * Compares the list of connected networks with the one of the previous look and logs the
 * differences. StartListening takes the first list and starts the timer, whose ticks run
 * CheckNetworks; that stores the new list and hands both to LogChanges. Networks are matched by
 * name, and their state is a set of flags that can be merged with a bitwise or. The list comes
 * from a replaceable source, by default the machine's adapters.
 */
#include "net/NetworkObserverU.h"

#include <algorithm>
#include <utility>

#include "logging/LogU.h"
#include "platform/Machine.h"
#include "records/CodeTable.h"

namespace kestro {
namespace {

constexpr uint32_t kInterval = 5000;  // milliseconds between two looks

// These lines belong to no server connection, hence the unknown service and the index -1.
void LogLine(const std::string& text) {
  LogConnection("TNetworkObserver." + text, BrevantiServiceType::Unknown, -1);
}

std::string Quoted(const std::string& name) { return "'" + name + "'"; }

// The flags of all networks together: 0x40 and 0x20 give 0x60. An empty list gives 0, which reads
// as disconnected.
uint32_t Total(const std::vector<TNetwork>& networks) {
  uint32_t all = 0;
  for (const TNetwork& network : networks) all |= network.nConnectivity;
  return all;
}

std::string Describe(const TNetwork& network) {
  return Quoted(network.strName) + " - " + TNetworkObserver::ConnectivitySummaryToStr(network.nConnectivity) +
         " | NetworkId=" + network.strName +
         " Connectivity=" + TNetworkObserver::ConnectivityFlagsToStr(network.nConnectivity);
}

}  // namespace

// Names appear in the order of the table. 0 gives "[Disconnected]", and bits without a name are
// left out.
std::string TNetworkObserver::ConnectivityFlagsToStr(uint32_t connectivity) {
  static constexpr TCodeName kNames[] = {{kNoTrafficIPV4, "NoTraffic IPV4"},
                                         {kNoTrafficIPV6, "NoTraffic IPV6"},
                                         {kSubnetIPV4, "Subnet IPV4"},
                                         {kLocalNetworkIPV4, "LocalNetwork IPV4"},
                                         {kInternetIPV4, "Internet IPV4"},
                                         {kSubnetIPV6, "Subnet IPV6"},
                                         {kLocalNetworkIPV6, "LocalNetwork IPV6"},
                                         {kInternetIPV6, "Internet IPV6"}};
  std::string text = connectivity == 0 ? "Disconnected" : "";
  for (const TCodeName& flag : kNames) {
    if ((connectivity & static_cast<uint32_t>(flag.nCode)) == 0) continue;
    if (!text.empty()) text += ", ";
    text += flag.strName;
  }
  return "[" + text + "]";
}

// The best state wins, so the order of the tests matters: 0x240, internet over IPv4 and local over
// IPv6, gives "Connected".
std::string TNetworkObserver::ConnectivitySummaryToStr(uint32_t connectivity) {
  if (connectivity & (kInternetIPV4 | kInternetIPV6)) return "Connected";
  if (connectivity & (kLocalNetworkIPV4 | kLocalNetworkIPV6)) return "Connected (local)";
  if (connectivity & (kSubnetIPV4 | kSubnetIPV6)) return "Connected (subnet)";
  return connectivity & (kNoTrafficIPV4 | kNoTrafficIPV6) ? "Connected (no traffic)" : "Disconnected";
}

// Internet access is inferred from a gateway and not tried out. An adapter with an IPv4 address
// and gateway and an IPv6 address without one gets 0x40 | 0x200 = 0x240. The subnet and no-traffic
// flags are not set here.
std::vector<TNetwork> TNetworkObserver::ReadNetworks() {
  std::vector<TNetwork> networks;
  for (const platform::NetworkAdapter& adapter : platform::GetNetworkAdapters()) {
    uint32_t connectivity = 0;
    if (!adapter.address.empty()) connectivity |= adapter.gateway.empty() ? kLocalNetworkIPV4 : kInternetIPV4;
    if (!adapter.address6.empty()) connectivity |= adapter.hasGateway6 ? kInternetIPV6 : kLocalNetworkIPV6;
    // An adapter that loses its link or its addresses drops out of the list, and so is logged as
    // deleted.
    if (adapter.isConnected && connectivity != 0) networks.push_back({adapter.name, connectivity});
  }
  return networks;
}

TNetworkObserver::TNetworkObserver(TNetworkSource source)
    : m_Source(std::move(source)), m_Timer("TNetworkObserver.m_Timer") {
  // Stays off until StartListening has a first list to compare with.
  m_Timer.SetEnabled(false);
  m_Timer.SetInterval(kInterval);
  m_Timer.SetOnTimer([this] { CheckNetworks(); });
}

void TNetworkObserver::StartListening() {
  // Read before the timer starts; otherwise the first tick would report every network as added.
  m_lstNetworks = m_Source();
  LogFullConnectivityInfo();
  m_Timer.SetEnabled(true);
}

void TNetworkObserver::LogFullConnectivityInfo() {
  const uint32_t total = Total(m_lstNetworks);
  std::string text = "LogFullConnectivityInfo: " + ConnectivitySummaryToStr(total) +
                     " | Connectivity=" + ConnectivityFlagsToStr(total);
  for (const TNetwork& network : m_lstNetworks) text += "\r\n" + Describe(network);
  LogLine(text);
}

void TNetworkObserver::CheckNetworks() {
  std::vector<TNetwork> now = m_Source();
  // The new list is stored before anything is logged, so each change is told once. If the source
  // throws, the old list stays for the next look.
  const std::vector<TNetwork> before = std::exchange(m_lstNetworks, now);
  // The comparison also sees the order. When distinct networks merely change places, LogChanges
  // runs but finds nothing to write.
  if (before != now) LogChanges(before, now);
}

void TNetworkObserver::LogChanges(const std::vector<TNetwork>& before, const std::vector<TNetwork>& now) {
  const auto find = [](const std::vector<TNetwork>& networks, const TNetwork& network) {
    const auto found = std::ranges::find(networks, network.strName, &TNetwork::strName);
    return found != networks.end() ? &*found : nullptr;
  };
  // The total changes only if the merged flags do. With two networks of 0x40 each, losing one
  // leaves 0x40, and only the NetworkDeleted line is written.
  if (const uint32_t total = Total(now); total != Total(before)) {
    LogLine("ConnectivityChanged: " + ConnectivitySummaryToStr(total) +
            " | Connectivity=" + ConnectivityFlagsToStr(total));
  }
  for (const TNetwork& network : before) {
    if (!find(now, network)) LogLine("NetworkDeleted: NetworkId=" + network.strName);
  }
  for (const TNetwork& network : now) {
    const TNetwork* const old = find(before, network);
    if (!old) {
      LogLine("NetworkAdded: " + Quoted(network.strName) + " | NetworkId=" + network.strName);
    } else if (*old != network) {
      LogLine("NetworkConnectivityChanged: " + Quoted(network.strName) + " " +
              ConnectivitySummaryToStr(network.nConnectivity) + " | NetworkId=" + network.strName +
              " Connectivity=" + ConnectivityFlagsToStr(network.nConnectivity));
    }
  }
}

}  // namespace kestro
