#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/BrevantiPostMessageU.h"
#include "platform/Thread.h"

// The one road for hand-offs between threads: posts and job queues.
namespace kestro {

// Posts, from any thread at any time. They never block, and nothing is lost while its receiver exists: what a
// full queue refuses is delivered later, and messages to one thread never overtake each other. With
// `bCanSleep` the caller then pauses for half a second, which slows down whoever floods a stuck receiver.
void SafePostMessage(platform::WindowId window, uint32_t message, int64_t wParam = 0, int64_t lParam = 0,
                     bool bCanSleep = false);
void SafePostThreadMessage(platform::ThreadId thread, uint32_t message, int64_t wParam = 0,
                           int64_t lParam = 0, bool bCanSleep = false);

// Answer Full when the message is held back for now, Gone when there is no receiver any more.
platform::PostResult SafePostMessage(platform::WindowId window, platform::Message message,
                                     bool bCanSleep = false);
platform::PostResult SafePostThreadMessage(platform::ThreadId thread, platform::Message message,
                                           bool bCanSleep = false);

// With a record, which the receiver gets by `message.Take<T>()`. It is freed when nobody does.
template <class T>
platform::Message MessageWith(uint32_t message, std::unique_ptr<T> record, int64_t wParam = 0,
                              int64_t lParam = 0) {
  return {
      .id = message, .wParam = wParam, .lParam = lParam, .payload = platform::MakePayload(std::move(record))};
}
template <class T>
void SafePostMessage(platform::WindowId window, uint32_t message, std::unique_ptr<T> record,
                     int64_t wParam = 0, int64_t lParam = 0, bool bCanSleep = false) {
  SafePostMessage(window, MessageWith(message, std::move(record), wParam, lParam), bCanSleep);
}
template <class T>
void SafePostThreadMessage(platform::ThreadId thread, uint32_t message, std::unique_ptr<T> record,
                           int64_t wParam = 0, int64_t lParam = 0, bool bCanSleep = false) {
  SafePostThreadMessage(thread, MessageWith(message, std::move(record), wParam, lParam), bCanSleep);
}

// The window and the message that report each post which had to be held back; the record is a
// TCriticalErrorMsgDescription. 0: nobody.
void SafeSetCriticalErrorHandle(platform::WindowId window, uint32_t message);
// Receivers that the diagnostics of held-back posts call by name.
void SetDataLoaderHandle(platform::WindowId window);
void SetCalcDataLoaderHandle(platform::WindowId window);
void SetCalcDaemonThreadId(platform::ThreadId thread);

void StopMessageUtilsU();  // frees what is still held back

// What all job queues share: how they tell their receiver that jobs wait.
class TJobSignal {
 protected:
  TJobSignal(std::string_view strClass, TReceiverId nReceiverID, uint32_t MsgID);

  // Posts the message, at once or after a delay in ms. False when the receiver is gone.
  bool Signal(int32_t delay) const;
  bool IsReceiverGone() const;
  // Whether a delayed message is on its way. These two are called with the queue's lock held.
  bool IsDelayed() const;
  void SetDelay(int32_t delay);

 private:
  TReceiverId m_nReceiverID;
  uint32_t m_MsgID;
  int64_t m_nDelayedUntil = 0;  // ns
};

// A queue of jobs for one receiver, a window or a thread. Any thread sends; the receiver gets one message
// when the queue turns from empty to filled, and then drains it:
//
//   case WM_SUBSCRIBE_BOOK:
//     m_mhSubscribeBook.Drain(30, 100, "TFooClient.ProcessMessage : ", [&](TAssetIdentifier asset) { ... });
//
// Jobs own what they refer to and may be move-only. Once the receiver is gone they are freed.
template <class Container>
class TJobQueue final : private TJobSignal {
 public:
  using TJob = typename Container::TJob;

  TJobQueue(TReceiverId nReceiverID, uint32_t MsgID) : TJobSignal(Container::kClass, nReceiverID, MsgID) {}

  void Send(TJob job) { Add(std::move(job), 0, false); }

  // Lets jobs gather: the receiver hears of them after the delay in ms. With 0 it hears at once, also of
  // those that were gathering.
  void SendOnTimer(TJob job, int32_t a_nTimeout) { Add(std::move(job), a_nTimeout, a_nTimeout == 0); }

  std::optional<TJob> Get() {
    std::lock_guard lock(m_csMutex);
    if (m_Jobs.Empty()) return std::nullopt;
    return m_Jobs.Take();
  }

  // Takes back the jobs that match.
  template <class Predicate>
  void Remove(Predicate&& matches) {
    std::lock_guard lock(m_csMutex);
    m_Jobs.Remove(std::forward<Predicate>(matches));
  }

  size_t GetCount() const {
    std::lock_guard lock(m_csMutex);
    return m_Jobs.Size();
  }

  // Tells the receiver again when jobs remain, at once or after a delay in ms. Answers whether any do.
  bool Resend(int32_t a_nTimeout = 0) {
    std::unique_lock lock(m_csMutex);
    if (m_Jobs.Empty()) return false;
    const bool notify = a_nTimeout == 0 || !IsDelayed();
    if (notify) SetDelay(a_nTimeout);
    lock.unlock();
    if (notify) Notify(a_nTimeout);
    return true;
  }

  // Handles up to `limit` jobs, then resends. What a job throws is reported as `where` and the exception's
  // message, and the next job follows. The handler must not destroy the queue.
  template <class Handler>
  bool Drain(size_t limit, int32_t resendAfter, std::string_view where, Handler&& handle) {
    while (limit > 0) {
      std::vector<TJob> jobs = TakeSome(std::min(limit, kJobsPerLock));
      if (jobs.empty()) break;
      limit -= jobs.size();
      for (TJob& job : jobs) CallReported(nullptr, where, [&] { handle(std::move(job)); });
    }
    return Resend(resendAfter);
  }

 private:
  static constexpr size_t kJobsPerLock = 64;
  static constexpr size_t kJobsPerCheck = 1024;

  void Add(TJob job, int32_t delay, bool hurry) {
    std::unique_lock lock(m_csMutex);
    // A receiver that ended and left jobs behind: the queue would never get empty and tell of it.
    const bool isGone = m_Jobs.Size() % kJobsPerCheck == kJobsPerCheck - 1 && IsReceiverGone();
    const bool notify = isGone || (IsDelayed() ? hurry : m_Jobs.Empty());
    if (notify) SetDelay(delay);
    m_Jobs.Put(std::move(job));
    lock.unlock();
    if (notify) Notify(delay);
  }

  std::vector<TJob> TakeSome(size_t limit) {
    std::vector<TJob> jobs;
    std::lock_guard lock(m_csMutex);
    jobs.reserve(std::min(limit, m_Jobs.Size()));
    while (jobs.size() < limit && !m_Jobs.Empty()) jobs.push_back(m_Jobs.Take());
    return jobs;
  }

  void Notify(int32_t delay) {
    if (Signal(delay)) return;
    Container freed;  // outside the lock
    std::lock_guard lock(m_csMutex);
    std::swap(freed, m_Jobs);
  }

  mutable std::mutex m_csMutex;
  Container m_Jobs;
};

template <class T>
struct TFirstInFirstOut {
  using TJob = T;
  static constexpr std::string_view kClass = "TMessageQueueHandler<T>";

  void Put(T job) { m_Jobs.push_back(std::move(job)); }
  T Take() {
    T job = std::move(m_Jobs.front());
    m_Jobs.pop_front();
    return job;
  }
  template <class Predicate>
  void Remove(Predicate&& matches) {
    std::erase_if(m_Jobs, matches);
  }
  bool Empty() const { return m_Jobs.empty(); }
  size_t Size() const { return m_Jobs.size(); }

 private:
  std::deque<T> m_Jobs;
};

template <class T>
struct TLastInFirstOut {
  using TJob = T;
  static constexpr std::string_view kClass = "TMessageStackHandler<T>";

  void Put(T job) { m_Jobs.push_back(std::move(job)); }
  T Take() {
    T job = std::move(m_Jobs.back());
    m_Jobs.pop_back();
    return job;
  }
  template <class Predicate>
  void Remove(Predicate&& matches) {
    std::erase_if(m_Jobs, matches);
  }
  bool Empty() const { return m_Jobs.empty(); }
  size_t Size() const { return m_Jobs.size(); }

 private:
  std::vector<T> m_Jobs;
};

template <class T>
using TMessageQueueHandler = TJobQueue<TFirstInFirstOut<T>>;
template <class T>
using TMessageStackHandler = TJobQueue<TLastInFirstOut<T>>;

}  // namespace kestro
