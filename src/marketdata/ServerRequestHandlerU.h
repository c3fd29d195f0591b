#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/KestroTimerU.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"

namespace kestro {

enum class TSendAnswer { NotSent, Sent, Cancel };  // NotSent: later, perhaps

// Paces the requests of one kind: a fixed number may wait for the server's answer, the others wait here, and
// the newest goes first. One that the server never answers makes room after a while; a late answer is still
// matched. A newer request for the same key takes the place of the one that waits.
//
// For one thread. The owner sends: `send(request id, job)`.
template <class Key, class Job>
class TServerRequestHandler final {
 public:
  using TSend = std::function<TSendAnswer(int64_t requestID, const Job& job)>;

  TServerRequestHandler(std::string strName, BrevantiServiceType service, int32_t clientIndex, TSend send)
      : m_strName(std::move(strName)),
        m_nstService(service),
        m_nClientIndex(clientIndex),
        m_Send(std::move(send)),
        m_tmrTimeout(
            "TCustomServerRequestHandler." + m_strName, kTimeout, [this] { OnRequestTimeout(); }, false) {}

  void Send(const Key& key, Job job) {
    const bool isRunning = m_dctRunningJobs.contains(key);
    if (const auto pending = m_dctPendingJobs.find(key); pending != m_dctPendingJobs.end()) {
      pending->second.Data = std::move(job);
      if (!m_dctRunningJobs.empty()) return Log("Send", " | [Found] |" + Counters());
      // Nothing runs, and yet jobs wait: the connection has come back.
      SendStatistic(TStatisticType::stLumeranQueueFailSafe, m_strName,
                    BrevantiServiceTypeToString(m_nstService));
      Log("Send", " | [FailSafe] |" + Counters());
      return Resume();
    }
    TRequest request{NextSequenceNumber(), std::move(job), 0, HighResNowNs()};
    if (isRunning || m_dctRunningJobs.size() >= kTargetWindow) {
      Log("Send", " | [Delayed] |" + Counters() + IDText(request));
      return AddPending(key, std::move(request));
    }
    Offer(key, std::move(request));
  }

  // Offers what waits, as far as there is room.
  void Resume() {
    Log("Resume", " | Resumed Jobs | " + Counters());
    std::vector<Key> waiting = std::exchange(m_lstPending, {});
    std::vector<Key> refused;
    while (!waiting.empty() && m_dctRunningJobs.size() < kTargetWindow) {
      const Key key = std::move(waiting.back());
      waiting.pop_back();
      const auto pending = m_dctPendingJobs.find(key);
      if (pending == m_dctPendingJobs.end()) continue;  // taken back
      const bool waits = m_dctRunningJobs.contains(key) ||
                         !Offer(key, std::move(m_dctPendingJobs.extract(pending).mapped()), false);
      if (waits) refused.push_back(key);
    }
    // In front of those that were not offered, and in their old order.
    waiting.insert(waiting.end(), refused.rbegin(), refused.rend());
    waiting.insert(waiting.end(), m_lstPending.begin(), m_lstPending.end());
    m_lstPending = std::move(waiting);
  }

  // The connection is gone: what was sent waits again.
  void Stop() {
    m_tmrTimeout.SetEnabled(false);
    const size_t stopped = m_dctRunningJobs.size();
    for (auto& [key, request] : std::exchange(m_dctRunningJobs, {})) {
      if (m_dctPendingJobs.contains(key)) {
        m_dctRequestKey.erase(request.nRequestID);
      } else {
        AddPending(key, std::move(request));
      }
    }
    Log("Stop", " | StoppedJobs=" + std::to_string(stopped) +
                    " PendingJobs=" + std::to_string(m_dctPendingJobs.size()));
  }

  // Takes back what was not sent yet.
  void Cancel(const Key& key) {
    if (const auto entry = m_dctPendingJobs.extract(key)) m_dctRequestKey.erase(entry.mapped().nRequestID);
  }

  // The server has answered. Gives the job, unless nothing is known of it.
  std::optional<Job> Done(int64_t requestID) {
    const auto known = m_dctRequestKey.find(requestID);
    if (known == m_dctRequestKey.end()) return std::nullopt;
    return Done(Key(known->second), "[RequestID]", "[Timeout]");
  }
  std::optional<Job> DoneByKey(const Key& key) { return Done(key, "[Key]", "[Timeout2]"); }

 private:
  static constexpr size_t kTargetWindow = 30;
  static constexpr uint32_t kTimeout = 2'000;  // ms

  struct TRequest {
    int64_t nRequestID = 0;  // by which the server answers
    Job Data;
    int64_t nRequestTime = 0;  // sent last
    int64_t nCreateTime = 0;
  };
  using TRequests = std::unordered_map<Key, TRequest>;

  void AddPending(const Key& key, TRequest request) {
    m_dctRequestKey.insert_or_assign(request.nRequestID, key);
    m_dctPendingJobs.insert_or_assign(key, std::move(request));
    m_lstPending.push_back(key);
  }

  // False when it waits again.
  bool Offer(const Key& key, TRequest request, bool isNew = true) {
    const TSendAnswer answer = m_Send(request.nRequestID, request.Data);
    const std::string id = IDText(request);
    if (answer == TSendAnswer::Sent) {
      request.nRequestTime = HighResNowNs();
      m_dctRequestKey.insert_or_assign(request.nRequestID, key);
      m_dctRunningJobs.insert_or_assign(key, std::move(request));
      if (!m_tmrTimeout.Enabled()) m_tmrTimeout.SetEnabled(true);
    } else if (answer == TSendAnswer::Cancel) {
      m_dctRequestKey.erase(request.nRequestID);
    } else if (isNew) {
      AddPending(key, std::move(request));
    } else {
      m_dctPendingJobs.insert_or_assign(key, std::move(request));
    }
    Log("Send", std::string(" | ") +
                    (answer == TSendAnswer::Sent     ? "[Sent]"
                     : answer == TSendAnswer::Cancel ? "[Cancel]"
                                                     : "[NotSent]") +
                    " |" + Counters() + id);
    return answer != TSendAnswer::NotSent;
  }

  void OnRequestTimeout() {
    const int64_t now = HighResNowNs();
    std::vector<Key> late;
    for (const auto& [key, request] : m_dctRunningJobs) {
      if (now - request.nRequestTime >= int64_t{kTimeout} * 1'000'000) late.push_back(key);
    }
    for (const Key& key : late) {
      auto entry = m_dctRunningJobs.extract(key);
      LogAnswer("OnRequestTimeout", "", entry.mapped());
      if (const auto older = m_dctTimeouted.find(key); older != m_dctTimeouted.end())
        m_dctRequestKey.erase(older->second.nRequestID);
      m_dctTimeouted.insert_or_assign(key, std::move(entry.mapped()));
    }
    m_tmrTimeout.SetEnabled(!m_dctRunningJobs.empty());
    Resume();
  }

  std::optional<Job> Done(const Key& key, std::string_view running, std::string_view late) {
    auto entry = m_dctRunningJobs.extract(key);
    const bool isRunning = !entry.empty();
    if (!isRunning) entry = m_dctTimeouted.extract(key);
    if (entry.empty()) return std::nullopt;
    TRequest& request = entry.mapped();
    m_dctRequestKey.erase(request.nRequestID);
    LogAnswer("Done", " | " + std::string(isRunning ? running : late), request);
    if (isRunning) Resume();
    return std::move(request.Data);
  }

  std::string Counters() const {
    return " RunningJobs=" + std::to_string(m_dctRunningJobs.size()) +
           " PendingJobs=" + std::to_string(m_dctPendingJobs.size());
  }
  static std::string IDText(const TRequest& request) {
    return " RequestID=" + std::to_string(request.nRequestID);
  }
  std::string Prefix(std::string_view operation) const {
    return "TCustomServerRequestHandler." + std::string(operation) + ": [" + m_strName + "]";
  }
  void Log(std::string_view operation, const std::string& text) const {
    LogConnection(Prefix(operation) + text, m_nstService, m_nClientIndex);
  }
  void LogAnswer(std::string_view operation, const std::string& text, const TRequest& request) const {
    const int64_t now = HighResNowNs();
    LogServerPerformance(Prefix(operation) + text + " |" + Counters() + IDText(request),
                         now - request.nRequestTime, now - request.nCreateTime, m_nstService, m_nClientIndex);
  }

  const std::string m_strName;
  const BrevantiServiceType m_nstService;
  const int32_t m_nClientIndex;
  const TSend m_Send;
  TRequests m_dctRunningJobs, m_dctTimeouted, m_dctPendingJobs;
  std::unordered_map<int64_t, Key> m_dctRequestKey;
  std::vector<Key> m_lstPending;  // the newest last; may hold keys that wait no more
  TKestroTimer m_tmrTimeout;
};

}  // namespace kestro
