/*
 * Carries messages and the notices of job queues to windows and threads. Immediate posts go
 * through one shared object, which can hold back what a full queue refuses; delayed notices go
 * straight to the platform. A queue first asks Plan() under its lock whether a notice is needed,
 * then calls Signal() after releasing it. If that answers false, the queue frees its jobs.
 */
#include "core/MessageUtilsU.h"

#include <chrono>
#include <string>
#include <thread>

#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/SafeMessageObjectU.h"
#include "core/WindowMessages.h"
#include "platform/Clock.h"

namespace kestro {
namespace {

using platform::PostResult;

constexpr auto kFloodPause = std::chrono::milliseconds(500);

std::string MessageName(uint32_t message) { return GetWindowMessageName(static_cast<int32_t>(message)); }

// A receiver of 0 is logged, yet the post is still tried and its result returned. The pause comes
// after the message was handed over, so it delays the caller, not this message.
PostResult Post(std::string_view operation, TReceiverId receiver, platform::Message&& message,
                bool bCanSleep) {
  if (receiver == 0) {
    WriteComponentsMainLog("#Log#Error       " + std::string(operation) +
                           ": [EmptyHandle] | Message=" + MessageName(message.id));
  }
  const PostResult result = g_SafeMessageObject->Post(receiver, std::move(message));
  if (bCanSleep && result == PostResult::Full) std::this_thread::sleep_for(kFloodPause);
  return result;
}

}  // namespace

PostResult SafePostMessage(platform::WindowId window, platform::Message message, bool bCanSleep) {
  return Post("SafePostMessage", window, std::move(message), bCanSleep);
}

PostResult SafePostThreadMessage(platform::ThreadId thread, platform::Message message, bool bCanSleep) {
  return Post("SafePostThreadMessage", thread, std::move(message), bCanSleep);
}

void SafePostMessage(platform::WindowId window, uint32_t message, int64_t wParam, int64_t lParam,
                     bool bCanSleep) {
  SafePostMessage(window, {.id = message, .wParam = wParam, .lParam = lParam}, bCanSleep);
}

void SafePostThreadMessage(platform::ThreadId thread, uint32_t message, int64_t wParam, int64_t lParam,
                           bool bCanSleep) {
  SafePostThreadMessage(thread, {.id = message, .wParam = wParam, .lParam = lParam}, bCanSleep);
}

void SafeSetCriticalErrorHandle(platform::WindowId window, uint32_t message) {
  g_SafeMessageObject->SetCriticalErrorHandle(window, message);
}

void SetDataLoaderHandle(platform::WindowId window) {
  g_SafeMessageObject->SetTarget(TSafeMessageObject::DataLoader, window);
}

void SetCalcDataLoaderHandle(platform::WindowId window) {
  g_SafeMessageObject->SetTarget(TSafeMessageObject::CalcDataLoader, window);
}

void SetCalcDaemonThreadId(platform::ThreadId thread) {
  g_SafeMessageObject->SetTarget(TSafeMessageObject::CalcDaemon, thread);
}

void StopMessageUtilsU() { g_SafeMessageObject->Clear(); }

TJobSignal::TJobSignal(std::string_view strClass, TReceiverId nReceiverID, uint32_t MsgID, TJobTurn turn)
    : m_nReceiverID(nReceiverID), m_MsgID(MsgID), m_Turn(turn) {
  if (nReceiverID == 0) {
    ReportComponentException(nullptr, std::string(strClass) + ".Create Failed : " + MessageName(MsgID));
  }
}

bool TJobSignal::Signal(int32_t delay) const {
  // True although nothing was posted: false would mean that the receiver is gone, and the queue
  // would drop its jobs.
  if (m_MsgID == 0) {
    ReportComponentException(nullptr, "AddMessageToQueue Failed : " + MessageName(m_MsgID));
    return true;
  }
  platform::Message message{.id = m_MsgID, .canWait = m_Turn == TJobTurn::WhenIdle};
  if (delay > 0) {
    const std::chrono::milliseconds wait(delay);
    return IsWindowId(m_nReceiverID) ? platform::PostToWindowDelayed(m_nReceiverID, std::move(message), wait)
                                     : platform::PostToThreadDelayed(m_nReceiverID, std::move(message), wait);
  }
  const PostResult result = IsWindowId(m_nReceiverID)
                                ? SafePostMessage(m_nReceiverID, std::move(message))
                                : SafePostThreadMessage(m_nReceiverID, std::move(message));
  // Full counts as success, since the message is only held back and the jobs must stay for it.
  return result != PostResult::Gone;
}

bool TJobSignal::IsReceiverGone() const {
  return IsWindowId(m_nReceiverID) ? platform::WindowThread(m_nReceiverID) == 0
                                   : !platform::HasMessageQueue(m_nReceiverID);
}

// A notice at once is always posted. A delayed one is left out if an earlier delayed message
// arrives in time. Say one is due at 100 ms: at 20 ms, a delay of 100 means 120, so the earlier
// message serves and the answer is false. At 50 ms, a delay of 30 means 80, so a new one is posted
// and 80 is remembered.
bool TJobSignal::Plan(int32_t delay) {
  // Set even when the answer is false, since the message already under way then serves as this
  // notice.
  m_Notice = delay > 0 ? TNotice::Delayed : TNotice::Due;
  if (delay <= 0) return true;
  const int64_t now = platform::MonotonicNanoseconds();
  const int64_t due = now + int64_t{delay} * 1'000'000;
  // A delayed message that was overtaken by jobs in a hurry still comes.
  if (now < m_nDelayedUntil && m_nDelayedUntil <= due) return false;
  m_nDelayedUntil = due;
  return true;
}

}  // namespace kestro
