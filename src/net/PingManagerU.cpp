/*
 * Decides on a thread of its own whether the servers have gone silent, and then tells every
 * registered client to disconnect. Other threads post messages, store the time of the last message
 * or change the locked client list; the timer and m_bCanEvaluate are changed only on the ping
 * thread once it runs. PingStart permits the check, ActivateAckTimer arms the timer, and AckReply
 * or PingStop disarms it. The same thread also resolves host names and runs the network observer.
 */
#include "net/PingManagerU.h"

#include <algorithm>
#include <cctype>
#include <optional>

#include "core/ComponentStatisticWriterU.h"
#include "core/GlobalTimeUtilsU.h"
#include "core/MessageUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "net/NetworkObserverU.h"
#include "platform/Ping.h"

namespace kestro {
namespace {

constexpr int64_t kMillisecond = 1'000'000;
constexpr uint32_t kAckLimit = 4200;  // milliseconds
constexpr int64_t kRecentMessage =
    800 * kMillisecond;  // one as young as this makes waiting for an answer needless
constexpr int64_t kSlowMessage = 500 * kMillisecond;
constexpr int kMaxLookups = 3;

}  // namespace

// The last message counts as received now, so silence is measured from construction and not from
// the clock's zero.
TPingManager::TPingManager(std::vector<std::string> arDefaultServers)
    : m_nLastRecvMsg(HighResNowNs()),
      m_PingAddrList(std::move(arDefaultServers)),
      m_PingTimeoutTimer("TPingManager.m_PingTimeoutTimer"),
      m_Thread("Kestro.TPingManager", [this] { Execute(); }) {
  m_PingTimeoutTimer.SetEnabled(false);
}

// The thread uses the members, so it must have ended before they are destroyed.
TPingManager::~TPingManager() {
  Release();
  WaitFor();
}

// Relaxed order is enough, as no other data is published along with the time.
void TPingManager::UpdateLastRecvMsg() { m_nLastRecvMsg.store(HighResNowNs(), std::memory_order_relaxed); }
int64_t TPingManager::Silence() const { return HighResNowNs() - m_nLastRecvMsg; }
// Posted and not done here, so that the timer is touched only by the thread whose loop serves it.
void TPingManager::ActivateAckTimer() { SafePostThreadMessage(m_Thread.Id(), WM_PING_ACTIVATE_ACK_TIMER); }
void TPingManager::AckReply() { SafePostThreadMessage(m_Thread.Id(), WM_PING_ACK_REPLY); }
void TPingManager::PingStart() { SafePostThreadMessage(m_Thread.Id(), WM_PING_START); }
void TPingManager::PingStop() { SafePostThreadMessage(m_Thread.Id(), WM_PING_STOP); }

void TPingManager::AddClient(IPingClient* client) {
  std::lock_guard lock(m_ClientsMutex);
  // A client that is added twice is still told only once.
  if (std::ranges::find(m_lstClients, client) == m_lstClients.end()) m_lstClients.push_back(client);
}

void TPingManager::RemoveClient(IPingClient* client) {
  // Waits while OnPingTimeout goes through the list; after that the client can no longer be
  // reached.
  std::lock_guard lock(m_ClientsMutex);
  std::erase(m_lstClients, client);
}

void TPingManager::Execute() {
  m_PingTimeoutTimer.SetInterval(kAckLimit);
  m_PingTimeoutTimer.SetOnTimer([this] { OnPingTimeout(); });
  ResolveAddresses();
  // Made and destroyed on this thread, whose loop its timer needs. If it fails, the loop below
  // still runs.
  std::optional<TNetworkObserver> observer;
  try {
    observer.emplace();
    observer->StartListening();
  } catch (const std::exception& error) {
    LogError("TPingManager.Execute : TNetworkObserver ERROR=" + std::string(error.what()));
  }
  platform::Message message;
  while (platform::ReadMessage(message)) {
    const int64_t start = HighResNowNs();
    // Messages without a window are those posted to the thread itself. The time is taken before
    // the dispatch, so work done by timers or windows is not counted.
    if (message.window == 0) ProcessMessage(message.id);
    const int64_t elapsed = HighResNowNs() - start;
    if (elapsed > kSlowMessage) {
      LogPerformance(
          "TPingManager.ProcessMessage : " + GetWindowMessageName(static_cast<int32_t>(message.id)), elapsed,
          PerformanceLogType::pltKestro);
    }
    platform::DispatchMessage(message);
  }
  m_PingTimeoutTimer.SetEnabled(false);
  // The lookup's callback holds this, so none may stay pending when the thread ends.
  platform::CancelLookup(m_Lookup);
}

void TPingManager::ProcessMessage(uint32_t message) {
  switch (message) {
    case WM_PING_START:
      m_bCanEvaluate = true;
      break;
    case WM_PING_STOP:
      m_bCanEvaluate = false;
      m_PingTimeoutTimer.SetEnabled(false);
      break;
    case WM_PING_ACK_REPLY:
      m_PingTimeoutTimer.SetEnabled(false);
      break;
    case WM_PING_ACTIVATE_ACK_TIMER:
      m_PingTimeoutTimer.SetEnabled(false);
      // Waiting makes sense only after some silence: with a message 300 ms ago the timer stays
      // off, with one 1 s ago it starts. An earlier wait has been ended by the line above in both
      // cases.
      m_PingTimeoutTimer.SetEnabled(m_bCanEvaluate && Silence() > kRecentMessage);
      LogError("TPingManager.HandlePingActivateAckTimer : PingTimeoutTimerEnabled=" +
               BoolToText(m_PingTimeoutTimer.Enabled()) + " PingTimerEnabled=False");
      break;
    default:
      break;
  }
}

void TPingManager::OnPingTimeout() {
  m_PingTimeoutTimer.SetEnabled(false);
  // Any message counts as an answer, not just the acknowledgement. If something came 1 s ago, the
  // silence of 1,000,000,000 ns is below 4,200,000,000 and nobody is dropped.
  if (!m_bCanEvaluate || Silence() <= kAckLimit * kMillisecond) return;
  // The mutex is not recursive: a PingDisconnect that called AddClient or RemoveClient directly
  // would block itself.
  std::lock_guard lock(m_ClientsMutex);
  for (IPingClient* const client : m_lstClients) client->PingDisconnect();
}

// One name after the other; one that can't be resolved leaves the list.
void TPingManager::ResolveAddresses() {
  // An entry that starts with a digit is taken to be an address already and is skipped. The cast
  // is needed because isdigit is undefined for negative characters.
  while (m_nAddressIndex < m_PingAddrList.size() &&
         std::isdigit(static_cast<unsigned char>(m_PingAddrList[m_nAddressIndex][0]))) {
    ++m_nAddressIndex;
  }
  if (m_nAddressIndex >= m_PingAddrList.size()) return;
  ++m_nResolveAttempt;
  m_Lookup =
      platform::StartLookup(m_PingAddrList[m_nAddressIndex],
                            [this](const platform::Addresses& addresses) { HandleDnsLookupDone(addresses); });
}

// After a failure the same name is tried again, three times in all. Then it is erased and the
// index stays, so it points to the next name: in {a, b} a removed a leaves b at 0.
void TPingManager::HandleDnsLookupDone(const platform::Addresses& addresses) {
  if (!addresses.empty()) {
    m_PingAddrList[m_nAddressIndex++] = addresses.front();
    m_nResolveAttempt = 0;
  } else if (m_nResolveAttempt >= kMaxLookups) {
    m_PingAddrList.erase(m_PingAddrList.begin() + static_cast<ptrdiff_t>(m_nAddressIndex));
    m_nResolveAttempt = 0;
  }
  ResolveAddresses();
}

void TPingManager::TestIpv6Connectivity() {
  // Only the first call gets past this, even if several threads arrive together, and also when no
  // address turns out to be set.
  if (m_bIpv6PingTested.exchange(true)) return;
  const std::string address = RegReadStringPath(RegistryPaths().strPreferencesKey, "Ipv6TestAddress", "");
  if (address.empty()) return;
  WriteMessagesLog("TPingManager.TestIpv6Connectivity ThreadID=" + std::to_string(m_Thread.Id()));
  // The callback captures nothing, so it does not depend on the manager when the replies come in.
  platform::StartPing(m_Thread.Id(), address, [](int replies, const std::string& error) {
    const std::string result = std::to_string(replies);
    if (replies > 0) {
      LogKestro("TPingManager.TestIpv6Connectivity IPv6 OK! Result=" + result);
      ComponentSendStatistic(TStatisticType::stIpv6Support, "OK", result);
    } else {
      LogKestro("TPingManager.TestIpv6Connectivity IPv6 Failed! Result=0 LastError=" + error);
      ComponentSendStatistic(TStatisticType::stIpv6Support, "Failed", error);
    }
  });
}

}  // namespace kestro
