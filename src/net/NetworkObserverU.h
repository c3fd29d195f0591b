#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "core/KestroTimerU.h"

namespace kestro {

// One network that the machine is connected to.
struct TNetwork {
  std::string strName;
  uint32_t nConnectivity = 0;  // TNetworkObserver's flags
  bool operator==(const TNetwork&) const = default;
};

// Writes the machine's networks, and every change of them, to the connection log: an aid for whoever looks
// into a lost connection. Belongs to one thread, whose loop it uses.
class TNetworkObserver {
 public:
  enum Connectivity : uint32_t {
    kNoTrafficIPV4 = 0x1,
    kNoTrafficIPV6 = 0x2,
    kSubnetIPV4 = 0x10,
    kLocalNetworkIPV4 = 0x20,
    kInternetIPV4 = 0x40,
    kSubnetIPV6 = 0x100,
    kLocalNetworkIPV6 = 0x200,
    kInternetIPV6 = 0x400,
  };
  static std::string ConnectivityFlagsToStr(uint32_t connectivity);    // "[LocalNetwork IPV4, Internet IPV4]"
  static std::string ConnectivitySummaryToStr(uint32_t connectivity);  // "Connected"

  using TNetworkSource = std::function<std::vector<TNetwork>()>;
  explicit TNetworkObserver(TNetworkSource source = ReadNetworks);

  void StartListening();
  void LogFullConnectivityInfo();
  void CheckNetworks();  // tells what has changed since the last look; called every few seconds

 private:
  static std::vector<TNetwork> ReadNetworks();
  void LogChanges(const std::vector<TNetwork>& before, const std::vector<TNetwork>& now);

  TNetworkSource m_Source;
  std::vector<TNetwork> m_lstNetworks;
  TKestroTimer m_Timer;
};

}  // namespace kestro
