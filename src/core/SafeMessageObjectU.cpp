/*
 * Delivers messages to threads and windows without waiting for room, and keeps what a full queue
 * refuses until it can be sent in order. A post goes straight out while its thread has nothing
 * waiting; otherwise it takes the lock, tries to flush the older messages and joins them if they
 * are still refused. A timer on the service thread repeats the flush until no queue is left. Code
 * under the lock gathers log lines, dropped messages and a report in an aftermath, which must be
 * finished after unlocking.
 */
#include "core/SafeMessageObjectU.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <system_error>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/GlobalTimeUtilsU.h"
#include "core/SystemInfoU.h"
#include "core/WindowMessages.h"
#include "logging/StackTextU.h"

namespace kestro {

constinit NoDestroy<TSafeMessageObject> g_SafeMessageObject;

namespace {

using platform::PostResult;

constexpr auto kRetryInterval = std::chrono::milliseconds(100);
constexpr int64_t kStackLogIntervalNs = 10'000'000'000;
constexpr int32_t kTriesBeforeThreadReport = 1000;
constexpr size_t kMessagesBetweenCounts = 100;
constexpr size_t kMaxGone = 1000;
// Passed on as the error when the receiver's queue refused this very message; a message that was
// not tried because older ones wait gets 0.
constexpr auto kQueueFull = static_cast<int32_t>(std::errc::resource_unavailable_try_again);

std::string MessageName(uint32_t message) { return GetWindowMessageName(static_cast<int32_t>(message)); }

std::string ReceiverText(TReceiverId receiver) {
  return fmt::format("{}={}", IsWindowId(receiver) ? "Handle" : "ThreadID", receiver);
}

TReceiverId ReceiverOf(const platform::Message& message, platform::ThreadId thread) {
  return message.window ? message.window : thread;
}

platform::ThreadId ThreadOf(TReceiverId receiver) {
  return IsWindowId(receiver) ? platform::WindowThread(receiver) : receiver;
}

}  // namespace

// With an interval of 1 s, a success at 5.0 s makes calls fail before 6.0 s; failed calls do not
// push that moment back. The state is a plain integer, so callers hold the lock.
bool TSafeMessageObject::TLineInterval::IsOver(int64_t interval) {
  const int64_t now = HighResNowNs();
  if (now < nNext) return false;
  nNext = now + interval;
  return true;
}

PostResult TSafeMessageObject::Post(TReceiverId receiver, platform::Message&& message) {
  if (receiver == 0) {
    LogCompError("TSafeMessageObject.InnerPostMessage: Invalid Handle and ThreadId\r\n" +
                 StackArrayToText(CaptureStackArray()));
    return PostResult::Gone;
  }
  const uint32_t id = message.id;
  // Only posts to a thread that has messages waiting share a lock.
  if (PendingCount(ThreadOf(receiver)) == 0 && PostTo(receiver, std::move(message)) == PostResult::Posted) {
    Remember(receiver, id, true);
    return PostResult::Posted;
  }
  TAftermath aftermath;
  std::unique_lock lock(m_Lock);
  const PostResult result = PostInOrder(receiver, std::move(message), aftermath);
  lock.unlock();
  Finish(aftermath);
  return result;
}

PostResult TSafeMessageObject::PostInOrder(TReceiverId receiver, platform::Message&& message,
                                           TAftermath& aftermath) {
  const uint32_t id = message.id;
  const platform::ThreadId thread = ThreadOf(receiver);
  if (TSpilloverMessageQueue* queue = FindQueue(thread)) {
    ++queue->m_CountTryPending;
    // Success frees the queue, so the pointer must not be used below.
    if (!TryFlushQueue(*queue, aftermath)) {
      // The queue is kept per thread, so the message must carry its window; without it ReceiverOf
      // would address the thread instead.
      if (IsWindowId(receiver)) message.window = receiver;
      Hold(*queue, std::move(message), 0, aftermath);
      return PostResult::Full;
    }
  }
  const PostResult result = PostTo(receiver, std::move(message));
  if (result == PostResult::Posted) Remember(receiver, id, true);
  if (result == PostResult::Gone) Drop(receiver, std::move(message), aftermath);
  if (result == PostResult::Full) {
    TSpilloverMessageQueue& queue = AddQueue(thread, id, aftermath);
    if (queue.bTold) aftermath.nRefused = receiver;
    aftermath.nRefusedMessage = id;
    Hold(queue, std::move(message), kQueueFull, aftermath);
  }
  return result;
}

void TSafeMessageObject::Hold(TSpilloverMessageQueue& queue, platform::Message&& message, int32_t error,
                              TAftermath& aftermath) {
  queue.Queue.push_back(std::move(message));
  const platform::Message& held = queue.Queue.back();

  ++queue.CountByReceiver[ReceiverOf(held, queue.nThreadId)];
  ++queue.CountByMessage[held.id];

  // The size is tested first because IsOver uses up the interval: the counts are written at 100,
  // 200 and so on waiting messages, at most once a second per queue.
  if (queue.Queue.size() % kMessagesBetweenCounts == 0 && queue.Counts.IsOver()) {
    for (const auto& [receiver, count] : queue.CountByReceiver) {
      if (count > 0) aftermath.Log("InnerPostMessage Handle/Thread {} Count={}", receiver, count);
    }
    for (const auto& [id, count] : queue.CountByMessage) {
      if (count > 0) aftermath.Log("InnerPostMessage MsgID {} Count={}", MessageName(id), count);
    }
  }

  // Messages for a window may be reported from the first one on, those for a bare thread only from
  // the 1001st later post that finds the queue still there.
  if (!held.window && queue.m_CountTryPending <= kTriesBeforeThreadReport) return;
  if (!queue.Held.IsOver()) return;
  aftermath.Log("TSafeMessageObject.InnerPostMessage: SysErrorCode={} Enviado ao main: {} MsgID={}", error,
                ReceiverText(ReceiverOf(held, queue.nThreadId)), MessageName(held.id));
  if (m_MainThreadHandle && m_nMainMessageID) aftermath.Report = CriticalError(queue, error);
}

// The report on the message that was held back last.
platform::Message TSafeMessageObject::CriticalError(const TSpilloverMessageQueue& queue,
                                                    int32_t error) const {
  const platform::Message& held = queue.Queue.back();
  const auto last = [this](Target target) { return m_arLastPosts[target].load().nMessage; };
  auto description = std::make_unique<TCriticalErrorMsgDescription>(TCriticalErrorMsgDescription{
      .aHandle = held.window,
      .nThreadID = held.window ? 0 : queue.nThreadId,
      .nNextMsg = held.id,
      .nLastMainMsg = last(Main),
      .nLastDataLoaderMsg = last(DataLoader),
      .nLastCalcDataLoaderMsg = last(CalcDataLoader),
      .nLastCalcDaemonMsg = last(CalcDaemon),
      .nLastTradingRoomMsg = last(TradingRoom),
      .nLastSysErrCode = error,
      .nCountPending = static_cast<int32_t>(queue.Queue.size()),
      .strLastMsgSend = LastMsgSend(),
  });
  return {.id = m_nMainMessageID,
          .window = m_MainThreadHandle,
          .wParam = held.window,
          .payload = platform::MakePayload(std::move(description))};
}

TSafeMessageObject::TSpilloverMessageQueue* TSafeMessageObject::FindQueue(platform::ThreadId thread) {
  const auto found =
      std::ranges::find(m_arPendingMsgs, thread, [](const auto& queue) { return queue->nThreadId; });
  return found == m_arPendingMsgs.end() ? nullptr : found->get();
}

TSafeMessageObject::TSpilloverMessageQueue& TSafeMessageObject::AddQueue(platform::ThreadId thread,
                                                                         uint32_t message,
                                                                         TAftermath& aftermath) {
  TLineInterval& beginning = m_arBeginnings[thread % m_arBeginnings.size()];
  const bool isTold = beginning.IsOver();
  const auto log = [&](std::string_view what, const std::string& value) {
    if (isTold) aftermath.Log("TSafeMessageObject.InnerPostMessage : {}{}", what, value);
  };
  const auto last = [this](Target target) { return m_arLastPosts[target].load(); };
  const auto lastName = [&](Target target) { return MessageName(last(target).nMessage); };
  log("última msg enviada : ", LastMsgSend());
  log("primeira mensagem acumulada : ", MessageName(message));
  log("LastSentMessages:", "");
  log("Main = ", lastName(Main));
  log("DataLoader = ", lastName(DataLoader));
  log("CalcDataLoader = ", lastName(CalcDataLoader));
  log("CalcDaemon = ", lastName(CalcDaemon));
  log("TradingRoom = ", lastName(TradingRoom));
  log("OtherHandleID = ", std::to_string(last(OtherHandle).nReceiver));
  log("OtherHandleMsg = ", lastName(OtherHandle));
  log("OtherThreadID = ", std::to_string(last(OtherThread).nReceiver));
  log("OtherThreadMsg = ", lastName(OtherThread));

  // From here other posts to this thread leave the direct path and wait for the lock.
  ++PendingCount(thread);
  StartRetries();
  m_arPendingMsgs.push_back(std::make_unique<TSpilloverMessageQueue>());
  TSpilloverMessageQueue& queue = *m_arPendingMsgs.back();
  queue.nThreadId = thread;
  queue.bTold = isTold;
  // A quiet queue inherits the running interval: begun 0.3 s after a told one, it keeps all five
  // kinds of line back for the remaining 0.7 s.
  if (!isTold) queue.Counts = queue.Held = queue.Refused = queue.Length = queue.Tick = beginning;
  return queue;
}

// True when the queue got empty. It is freed then.
bool TSafeMessageObject::TryFlushQueue(TSpilloverMessageQueue& queue, TAftermath& aftermath) {
  const platform::ThreadId thread = queue.nThreadId;
  while (!queue.Queue.empty()) {
    if (queue.Queue.size() % kMessagesBetweenCounts == 0 && queue.Length.IsOver()) {
      aftermath.Log("TSafeMessageObject.TryFlushQueue : (ThreadID={}) mensagens acumuladas : {}", thread,
                    queue.Queue.size());
    }
    platform::Message& head = queue.Queue.front();
    const uint32_t id = head.id;
    const TReceiverId receiver = ReceiverOf(head, thread);
    // The head stays in the queue until PostTo has answered, so a refusal leaves it first in line.
    // Receiver and id were copied before, as the move and pop_front would take them away.
    const PostResult result = PostTo(receiver, std::move(head));
    if (result == PostResult::Full) {
      if (!queue.Refused.IsOver()) return false;
      aftermath.Log(
          "TSafeMessageObject.TryFlushQueue: tentou reenviar lista : primeira msg da lista {} Msg={}",
          ReceiverText(receiver), MessageName(id));
      aftermath.bStack |= m_LastStackLogClock.IsOver(kStackLogIntervalNs);
      return false;
    }
    if (result == PostResult::Posted) Remember(receiver, id, false);
    // A receiver that is gone must not block the messages behind it, which may be for other
    // windows of the thread.
    if (result == PostResult::Gone) Drop(receiver, std::move(head), aftermath);
    queue.Queue.pop_front();
    --queue.CountByReceiver[receiver];
    --queue.CountByMessage[id];
  }
  if (queue.bTold)
    aftermath.Log("TSafeMessageObject.InnerPostMessage (ThreadID={}) : esvaziamos a lista", thread);
  std::erase_if(m_arPendingMsgs, [&](const auto& other) { return other.get() == &queue; });
  // Lowered last: once it reads 0, other threads post directly without the lock, and a message
  // still waiting would be overtaken.
  --PendingCount(thread);
  return true;
}

// A receiver that is gone is logged once; what comes later for it is dropped in silence.
void TSafeMessageObject::Drop(TReceiverId receiver, platform::Message&& message, TAftermath& aftermath) {
  const uint32_t id = message.id;
  // Moved out rather than destroyed here, since a payload's destructor may post and would meet the
  // held lock.
  aftermath.arDropped.push_back(std::move(message));
  if (std::ranges::count(m_arGone, receiver)) return;
  // The list of logged receivers is bounded; after it is cleared, a receiver that is gone can be
  // logged once more.
  if (m_arGone.size() >= kMaxGone) m_arGone.clear();
  m_arGone.push_back(receiver);
  aftermath.Log("TSafeMessageObject.InnerPostMessage: destino encerrado, mensagem descartada : {} Msg={}",
                ReceiverText(receiver), MessageName(id));
}

void TSafeMessageObject::StartRetries() {
  // The service thread may have been stopped, and its timers with it, since the last time.
  const platform::ThreadId service = platform::ServiceThread();
  // One timer serves all queues; a different service thread means that the old timer is gone and
  // another is needed.
  if (m_nRetryThread == service) return;
  m_nRetryThread = service;
  m_RetryTimer = platform::StartTimer(service, kRetryInterval, [this] {
    CallReported(nullptr, "TSafeMessageObject.SafePostThreadMessage Exception=", [this] { RetryPending(); });
  });
}

void TSafeMessageObject::RetryPending() {
  TAftermath aftermath;
  platform::TimerId finished = 0;
  {
    std::lock_guard lock(m_Lock);
    // Counting down, because a flushed queue is erased from the list, which shifts only entries
    // that were already visited.
    for (size_t index = m_arPendingMsgs.size(); index-- > 0;) {
      TSpilloverMessageQueue& queue = *m_arPendingMsgs[index];
      if (queue.Tick.IsOver()) aftermath.Log("TSafeMessageObject.OnTimerPendingDataFunc");
      TryFlushQueue(queue, aftermath);
    }
    if (m_arPendingMsgs.empty()) {
      // Both are reset under the lock, so a queue added right after it is released starts its own
      // timer, and only the old id is stopped.
      finished = std::exchange(m_RetryTimer, 0);
      m_nRetryThread = 0;
    }
  }
  platform::StopTimer(finished);
  Finish(aftermath);
}

void TSafeMessageObject::Finish(TAftermath& aftermath) {
  if (aftermath.nRefused) LogLostPost(aftermath.nRefused, aftermath.nRefusedMessage, PostResult::Full);
  for (const std::string& line : aftermath.arLines) WriteComponentsMessageLog(line);
  if (aftermath.bStack) WriteComponentsMessageLog("CurrentStack: \r\n" + GetCurrentStackText(0));
  // Sent with PostTo, not Post, so a report that is refused is not held back and cannot cause
  // further reports.
  if (aftermath.Report.window) PostTo(aftermath.Report.window, std::move(aftermath.Report));
}

void TSafeMessageObject::SetCriticalErrorHandle(platform::WindowId aHandle, uint32_t nMessage) {
  std::lock_guard lock(m_Lock);
  m_MainThreadHandle = aHandle;
  m_nMainMessageID = nMessage;
}

void TSafeMessageObject::Clear() {
  // Declared before the lock so that the messages are freed after unlocking. The timer is left
  // running; if no queue has been added by then, its next tick ends it.
  std::vector<std::unique_ptr<TSpilloverMessageQueue>> pending;
  std::lock_guard lock(m_Lock);
  std::swap(pending, m_arPendingMsgs);
  for (const auto& queue : pending) --PendingCount(queue->nThreadId);
}

std::atomic<TSafeMessageObject::TLastPost>& TSafeMessageObject::SlotOf(TReceiverId receiver) {
  for (size_t target = Main; target < OtherHandle; ++target) {
    if (m_arTargets[target].load(std::memory_order_relaxed) == receiver) return m_arLastPosts[target];
  }
  return m_arLastPosts[IsWindowId(receiver) ? OtherHandle : OtherThread];
}

void TSafeMessageObject::Remember(TReceiverId receiver, uint32_t message, bool direct) {
  const TLastPost post{receiver, static_cast<uint16_t>(message),
                       static_cast<uint16_t>(platform::CurrentThreadId())};
  // Each store replaces the whole record, and it serves diagnostics only, so relaxed order is
  // enough.
  SlotOf(receiver).store(post, std::memory_order_relaxed);
  // Flushed messages are left out, so LastMsgSend names the last message that was never held back.
  if (direct) m_LastDirectPost.store(post, std::memory_order_relaxed);
}

std::string TSafeMessageObject::LastMsgSend() const {
  const TLastPost post = m_LastDirectPost.load();
  const bool window = IsWindowId(post.nReceiver);
  return fmt::format(" CurThreadID={} Handle={} ThreadID={} Message={}", post.nSender,
                     window ? post.nReceiver : 0, window ? 0 : post.nReceiver, MessageName(post.nMessage));
}

}  // namespace kestro
