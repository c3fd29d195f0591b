#pragma once

#include <algorithm>
#include <atomic>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/BrevantiPostMessageU.h"
#include "platform/Clock.h"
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

// When a receiver turns to its jobs: in the order of its messages, or once nothing else waits for its thread
// (see platform::Message::canWait).
enum class TJobTurn : uint8_t { InOrder, WhenIdle };

// What all job queues share: how they tell their receiver that jobs wait.
class TJobSignal {
 protected:
  // Due: a notice is on its way, or the receiver is at work and looks again before it ends.
  enum class TNotice : uint8_t { None, Delayed, Due };

  TJobSignal(std::string_view strClass, TReceiverId nReceiverID, uint32_t MsgID, TJobTurn turn);

  // Posts the message, at once or after a delay in ms. False when the receiver is gone.
  bool Signal(int32_t delay) const;
  bool IsReceiverGone() const;
  // Plans a notice; the answer is whether it has to be posted. Called with the queue's lock held.
  bool Plan(int32_t delay);

  TNotice m_Notice = TNotice::None;  // guarded by the queue's lock

 private:
  TReceiverId m_nReceiverID;
  uint32_t m_MsgID;
  TJobTurn m_Turn;
  int64_t m_nDelayedUntil = 0;  // when the last delayed message arrives, in ns
};

// Waiting jobs in the order in which they are handed out.
template <class T, bool kNewestFirst>
class TJobList {
 public:
  static constexpr std::string_view kClass =
      kNewestFirst ? "TMessageStackHandler<T>" : "TMessageQueueHandler<T>";

  void Put(T job) { m_Jobs.push_back(std::move(job)); }
  // Leaves the vector without jobs, often with room for the next ones.
  void Put(std::vector<T>&& jobs) {
    if (Empty()) {
      std::swap(m_Jobs, jobs);
    } else {
      m_Jobs.insert(m_Jobs.end(), std::make_move_iterator(jobs.begin()), std::make_move_iterator(jobs.end()));
    }
  }
  T Take() {
    T job = std::move(kNewestFirst ? m_Jobs.back() : m_Jobs[m_nFirst]);
    if constexpr (kNewestFirst) {
      m_Jobs.pop_back();
    } else if (++m_nFirst * 2 > m_Jobs.size()) {  // each job moves up once at most, on average
      DropTaken();
    }
    return job;
  }
  // Swaps the jobs with an empty vector.
  void TakeAll(std::vector<T>& jobs) {
    DropTaken();
    std::swap(m_Jobs, jobs);
    if constexpr (kNewestFirst) std::ranges::reverse(jobs);
  }
  template <class Predicate>
  std::vector<T> RemoveIf(Predicate&& isUnwanted) {
    DropTaken();
    const auto unwanted =
        std::stable_partition(m_Jobs.begin(), m_Jobs.end(), [&](const T& job) { return !isUnwanted(job); });
    std::vector<T> removed(std::make_move_iterator(unwanted), std::make_move_iterator(m_Jobs.end()));
    m_Jobs.erase(unwanted, m_Jobs.end());
    return removed;
  }
  size_t Size() const { return m_Jobs.size() - m_nFirst; }
  bool Empty() const { return Size() == 0; }

 private:
  void DropTaken() {
    m_Jobs.erase(m_Jobs.begin(), m_Jobs.begin() + static_cast<std::ptrdiff_t>(std::exchange(m_nFirst, 0)));
  }

  std::vector<T> m_Jobs;
  size_t m_nFirst = 0;  // those before it are taken
};

// A queue of jobs for one receiver, a window or a thread. Any thread sends. The receiver gets one message,
// however many jobs come, and the next one only after it has looked at the queue again:
//
//   case WM_SUBSCRIBE_BOOK:
//     m_mhSubscribeBook.Drain(30, 100, "TFooClient.ProcessMessage : ", [&](TAssetIdentifier asset) { ... });
//
// Jobs own what they refer to and may be move-only. Once the receiver is gone they are freed. `Jobs` keeps
// those that wait, with the operations of TJobList.
template <class T, class Jobs>
class TJobQueue final : private TJobSignal {
 public:
  using TJob = T;

  TJobQueue(TReceiverId nReceiverID, uint32_t MsgID, TJobTurn turn = TJobTurn::InOrder)
      : TJobSignal(Jobs::kClass, nReceiverID, MsgID, turn) {}

  void Send(T job) { Add(job, 1, 0, false); }

  // All jobs under one lock. The vector comes back empty, often with room for the next batch.
  template <std::same_as<T> Job>  // so that a job in braces is never taken for a batch
  void Send(std::vector<Job>&& jobs) {
    if (!jobs.empty()) Add(jobs, jobs.size(), 0, false);
    jobs.clear();
  }

  // Lets jobs gather: the receiver hears of them after the delay in ms. With 0 it hears at once, also of
  // those that were gathering.
  void SendOnTimer(T job, int32_t a_nTimeout) { Add(job, 1, a_nTimeout, a_nTimeout == 0); }

  // How many jobs wait. Takes no lock, so producers can ask before each read of a socket.
  size_t GetCount() const { return m_nCount.load(std::memory_order_relaxed); }

  // Removes waiting jobs; what the receiver has taken already is not among them. Answers how many. The
  // predicate runs under the queue's lock.
  template <class Predicate>
  size_t RemoveIf(Predicate&& isUnwanted) {
    std::vector<T> removed;  // freed outside the lock
    std::lock_guard lock(m_csMutex);
    removed = m_Jobs.RemoveIf(isUnwanted);
    Changed();
    return removed.size();
  }

  // The rest is for the receiver, when the message reaches it.

  // Handles up to `limit` jobs, then resends. What a job throws is reported as `where` and the exception's
  // message, and the next job follows. The handler must not destroy the queue.
  template <class Handler>
  bool Drain(size_t limit, int32_t resendAfter, std::string_view where, Handler&& handle) {
    DrainEarly(limit, where, handle);
    return Resend(resendAfter);
  }

  // The same for jobs that can take long, since they call the host: those that do not fit into half a
  // millisecond have to wait until others had their turn.
  template <class Handler>
  bool DrainBriefly(size_t limit, std::string_view where, Handler&& handle) {
    constexpr int64_t kBriefly = 500'000;  // ns
    const int64_t end = platform::MonotonicNanoseconds() + kBriefly;
    size_t atOnce = 1;  // more, as long as there is time
    HandleJobs(limit, where, handle, [&] {
      return platform::MonotonicNanoseconds() < end ? std::exchange(atOnce, atOnce * 2) : 0;
    });
    return Resend();
  }

  // The same for jobs whose message is still on its way. Its handler has to end with Resend().
  template <class Handler>
  void DrainEarly(size_t limit, std::string_view where, Handler&& handle) {
    HandleJobs(limit, where, handle, [] { return kJobsPerLock; });
  }

  // Takes everything at once, by a swap: the vector's former jobs are freed, its room is used again.
  void TakeAll(std::vector<T>& jobs) {
    jobs.clear();
    if (jobs.capacity() > kMaxRoom) std::vector<T>().swap(jobs);  // left by a backlog
    std::lock_guard lock(m_csMutex);
    m_Jobs.TakeAll(jobs);
    m_Notice = TNotice::None;
    Changed();
  }

  // One job. Go on until there is none or end with Resend(): no message comes before.
  std::optional<T> Get() {
    std::lock_guard lock(m_csMutex);
    if (m_Jobs.Empty()) {
      m_Notice = TNotice::None;
      return std::nullopt;
    }
    std::optional<T> job = m_Jobs.Take();
    Changed();
    return job;
  }

  // Tells the receiver again when jobs remain, at once or after a delay in ms. Answers whether any do.
  bool Resend(int32_t a_nTimeout = 0) {
    std::unique_lock lock(m_csMutex);
    if (m_Jobs.Empty()) {
      m_Notice = TNotice::None;
      return false;
    }
    const bool notify = Plan(a_nTimeout);
    lock.unlock();
    if (notify) Notify(a_nTimeout);
    return true;
  }

 private:
  static constexpr size_t kJobsPerLock = 64;
  static constexpr size_t kJobsPerCheck = 1024;
  static constexpr size_t kMaxRoom = 100'000;

  template <class Added>
  void Add(Added& jobs, size_t count, int32_t delay, bool hurry) {
    std::unique_lock lock(m_csMutex);
    const size_t before = m_Jobs.Size();
    // A receiver that ended and left jobs behind would never take them and so free the queue.
    const bool isGone = before / kJobsPerCheck != (before + count) / kJobsPerCheck && IsReceiverGone();
    const bool isWanted = isGone || m_Notice == TNotice::None || (m_Notice == TNotice::Delayed && hurry);
    m_Jobs.Put(std::move(jobs));
    m_nCount.store(m_Jobs.Size(), std::memory_order_relaxed);
    const bool notify = isWanted && Plan(delay);
    lock.unlock();
    if (notify) Notify(delay);
  }

  // Takes as many at a time as `nextCount` answers each time.
  template <class Handler, class NextCount>
  void HandleJobs(size_t limit, std::string_view where, Handler& handle, NextCount&& nextCount) {
    CallReported(nullptr, where, [&] {
      std::vector<T> jobs;
      while (TakeSome(std::min({limit, kJobsPerLock, nextCount()}), jobs)) {
        limit -= jobs.size();
        for (T& job : jobs) CallReported(nullptr, where, [&] { handle(std::move(job)); });
      }
    });
  }

  bool TakeSome(size_t limit, std::vector<T>& jobs) {
    jobs.clear();
    std::lock_guard lock(m_csMutex);
    m_Notice = TNotice::Due;
    while (jobs.size() < limit && !m_Jobs.Empty()) jobs.push_back(m_Jobs.Take());
    Changed();
    return !jobs.empty();
  }

  // Called with the lock held after jobs were taken.
  void Changed() {
    m_nCount.store(m_Jobs.Size(), std::memory_order_relaxed);
    if (m_Jobs.Empty() && m_Notice == TNotice::Delayed) m_Notice = TNotice::None;
  }

  void Notify(int32_t delay) {
    if (Signal(delay)) return;
    std::vector<T> freed;  // outside the lock
    TakeAll(freed);
  }

  mutable std::mutex m_csMutex;
  Jobs m_Jobs;
  std::atomic<size_t> m_nCount = 0;
};

template <class T>
using TMessageQueueHandler = TJobQueue<T, TJobList<T, false>>;
template <class T>
using TMessageStackHandler = TJobQueue<T, TJobList<T, true>>;

}  // namespace kestro
