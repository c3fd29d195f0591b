#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "core/KestroTimerU.h"
#include "net/NetInterfaces.h"
#include "platform/Resolver.h"
#include "platform/Thread.h"

namespace kestro {

// One thread that watches whether any server still answers: when an acknowledgement was asked for and nothing
// at all arrives for 4.2 s, every client drops its connection and makes a new one.
class TPingManager final : public IPingManager {
 public:
  // Hosts whose names are looked up at the start, to see in the log that names resolve. None by default.
  explicit TPingManager(std::vector<std::string> arDefaultServers);
  ~TPingManager() override;

  void Start() override { m_Thread.Start(); }
  void Release() override { m_Thread.Quit(); }
  void WaitFor() override { m_Thread.Join(); }

  void UpdateLastRecvMsg() override;
  void ActivateAckTimer() override;
  void AckReply() override;
  void PingStart() override;
  void PingStop() override;
  void TestIpv6Connectivity() override;
  void AddClient(IPingClient* client) override;
  void RemoveClient(IPingClient* client) override;

 private:
  void Execute();
  void ProcessMessage(uint32_t message);
  void OnPingTimeout();
  void ResolveAddresses();
  void HandleDnsLookupDone(const platform::Addresses& addresses);
  int64_t Silence() const;  // nanoseconds since the last message

  std::atomic<int64_t> m_nLastRecvMsg;
  std::atomic<bool> m_bIpv6PingTested{false};
  std::mutex m_ClientsMutex;  // held while clients are told to drop; they only post
  std::vector<IPingClient*> m_lstClients;

  // On the ping thread
  bool m_bCanEvaluate = false;
  std::vector<std::string> m_PingAddrList;  // names, each replaced by its address
  size_t m_nAddressIndex = 0;
  int m_nResolveAttempt = 0;
  platform::LookupId m_Lookup = 0;
  TKestroTimer m_PingTimeoutTimer;
  platform::Thread m_Thread;
};

}  // namespace kestro
