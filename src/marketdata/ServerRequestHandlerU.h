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
    const bool hasRoom = !isRunning && m_dctRunningJobs.size() < kTargetWindow;
    if (const auto pending = m_dctPendingJobs.find(key); pending != m_dctPendingJobs.end()) {
      pending->second.Data = std::move(job);
      if (!hasRoom)
        return Log("Send",
                   " | [Found] |" + Counters() + " Requested=" + BoolToText(isRunning) + " Pending=True");
      if (!m_dctRunningJobs.empty()) return Log("Send", " | [HasRunning] |" + Counters());
      // Nothing runs, and yet jobs wait: the connection has come back.
      SendStatistic(TStatisticType::stLumeranQueueFailSafe, m_strName,
                    BrevantiServiceTypeToString(m_nstService));
      Log("Send", " | [FailSafe] |" + Counters());
      return Resume();
    }
    TRequest request{NextSequenceNumber(), std::move(job), 0, HighResNowNs()};
    const std::string id = IDText(request);
    std::string_view result = "[Delayed]";
    if (hasRoom) {
      const TSendAnswer answer = Offer(key, std::move(request));
      result = answer == TSendAnswer::Sent     ? "[Sent]"
               : answer == TSendAnswer::Cancel ? "[Cancel]"
                                               : "[NotSent]";
    } else {
      AddPending(key, std::move(request));
    }
    Log("Send", " | " + std::string(result) + " |" + Counters() + id);
  }

  // Offers what waits, as far as there is room.
  void Resume() {
    Log("Resume", " | Resumed Jobs | " + Counters());
    std::vector<Key> waiting = std::exchange(m_lstPending, {});
    while (!waiting.empty() && m_dctRunningJobs.size() < kTargetWindow) {
      const Key key = std::move(waiting.back());
      waiting.pop_back();
      if (m_dctRunningJobs.contains(key)) {
        m_lstPending.push_back(key);
      } else {
        Offer(key, std::move(m_dctPendingJobs.extract(key).mapped()));
      }
    }
    // Those that were refused will be the first next time.
    waiting.insert(waiting.end(), m_lstPending.begin(), m_lstPending.end());
    m_lstPending = std::move(waiting);
  }

  // The connection is gone: what was sent waits again.
  void Stop() {
    m_tmrTimeout.SetEnabled(false);
    const size_t stopped = m_dctRunningJobs.size();
    for (auto& [key, request] : std::exchange(m_dctRunningJobs, {})) {
      if (request.bWithdrawn || m_dctPendingJobs.contains(key)) {
        m_dctRequestKey.erase(request.nRequestID);
      } else {
        AddPending(key, std::move(request));
      }
    }
    Log("Stop", " | StoppedJobs=" + std::to_string(stopped) +
                    " PendingJobs=" + std::to_string(m_dctPendingJobs.size()));
  }

  // Takes back the jobs whose keys the function wants: they are not sent, or not again.
  template <class Function>
  void CancelIf(Function isMeant) {
    for (auto& [key, request] : m_dctRunningJobs) request.bWithdrawn |= isMeant(key);
    std::erase_if(m_dctPendingJobs, [&](const auto& job) {
      if (!isMeant(job.first)) return false;
      m_dctRequestKey.erase(job.second.nRequestID);
      return true;
    });
    std::erase_if(m_lstPending, isMeant);
  }
  void Cancel(const Key& key) {
    CancelIf([&](const Key& other) { return other == key; });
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
    bool bWithdrawn = false;  // nobody wants the answer any more
  };
  using TRequests = std::unordered_map<Key, TRequest>;

  void AddPending(const Key& key, TRequest request) {
    m_dctRequestKey.insert_or_assign(request.nRequestID, key);
    m_dctPendingJobs.insert_or_assign(key, std::move(request));
    m_lstPending.push_back(key);
  }

  TSendAnswer Offer(const Key& key, TRequest request) {
    const TSendAnswer answer = m_Send(request.nRequestID, request.Data);
    Log("InvokeOnSendRequest", " |" + Counters() + IDText(request));
    if (answer == TSendAnswer::Sent) {
      request.nRequestTime = HighResNowNs();
      m_dctRequestKey.insert_or_assign(request.nRequestID, key);
      m_dctRunningJobs.insert_or_assign(key, std::move(request));
      if (!m_tmrTimeout.Enabled()) m_tmrTimeout.SetEnabled(true);
    } else if (answer == TSendAnswer::Cancel) {
      m_dctRequestKey.erase(request.nRequestID);
    } else {
      AddPending(key, std::move(request));
    }
    return answer;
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
    if (m_dctRunningJobs.empty() && m_dctTimeouted.empty()) return std::nullopt;  // most of the day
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
  std::vector<Key> m_lstPending;  // the newest last
  TKestroTimer m_tmrTimeout;
};

}  // namespace kestro
