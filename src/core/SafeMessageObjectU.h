#pragma once

#include <fmt/format.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "core/BrevantiPostMessageU.h"
#include "core/NoDestroy.h"
#include "platform/Thread.h"

namespace kestro {

// Travels with the failure report (see SafeSetCriticalErrorHandle) on a message that had to be held back.
struct TCriticalErrorMsgDescription {
  platform::WindowId aHandle = 0;    // the window that the message is for, or
  platform::ThreadId nThreadID = 0;  // the thread
  uint32_t nNextMsg = 0;
  uint32_t nLastMainMsg = 0;
  uint32_t nLastDataLoaderMsg = 0;
  uint32_t nLastCalcDataLoaderMsg = 0;
  uint32_t nLastCalcDaemonMsg = 0;
  uint32_t nLastTradingRoomMsg = 0;
  int32_t nLastSysErrCode = 0;  // 0: not tried, since older messages were waiting
  int32_t nCountPending = 0;    // messages that wait for that thread, this one included
  std::string strLastMsgSend;
};

// The poster behind SafePostMessage. What a full queue refuses waits in a spill-over queue of its thread.
// Every later post to that thread, and a timer, first try to empty it, so that no message overtakes another.
// Nothing is dropped while its receiver exists.
class TSafeMessageObject final {
 public:
  // Receivers that the diagnostics tell apart. The first five are known by name once they are set.
  enum Target : size_t {
    Main,
    DataLoader,
    CalcDataLoader,
    CalcDaemon,
    TradingRoom,
    OtherHandle,
    OtherThread
  };

  // Full: the message is held back and will be delivered later. Gone: it was dropped. Never blocks.
  platform::PostResult Post(TReceiverId receiver, platform::Message&& message);

  void SetTarget(Target target, TReceiverId receiver) { m_arTargets[target] = receiver; }
  void SetCriticalErrorHandle(platform::WindowId aHandle, uint32_t nMessage);
  void Clear();  // frees what is held back

 private:
  struct TLastPost {  // one word, since all threads write it without a lock
    TReceiverId nReceiver = 0;
    uint16_t nMessage = 0;  // none is larger
    uint16_t nSender = 0;
  };

  // Says when a line may be written again: a thread that is stuck must not flood the log, too.
  struct TLineInterval {
    int64_t nNext = 0;  // ns
    bool IsOver(int64_t interval = 1'000'000'000);
  };

  struct TSpilloverMessageQueue {
    platform::ThreadId nThreadId = 0;
    std::deque<platform::Message> Queue;
    std::map<TReceiverId, size_t> CountByReceiver;
    std::map<uint32_t, size_t> CountByMessage;
    bool bTold = false;             // its beginning is in the log, and so will be its end
    int32_t m_CountTryPending = 0;  // posts in a row that found older messages waiting
    TLineInterval Counts, Held, Refused, Length, Tick;
  };

  // What is left to do once the lock is free: logs, receivers and destructors may post themselves.
  struct TAftermath {
    template <class... Arguments>
    void Log(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
      arLines.push_back(fmt::format(format, std::forward<Arguments>(arguments)...));
    }
    std::vector<std::string> arLines;
    bool bStack = false;  // adds the calling stack to them
    std::vector<platform::Message> arDropped;
    platform::Message Report;  // to nobody while it has no window
    TReceiverId nRefused = 0;  // its queue was full
    uint32_t nRefusedMessage = 0;
  };

  // These are called with the lock held.
  platform::PostResult PostInOrder(TReceiverId receiver, platform::Message&& message, TAftermath& aftermath);
  void Hold(TSpilloverMessageQueue& queue, platform::Message&& message, int32_t error, TAftermath& aftermath);
  platform::Message CriticalError(const TSpilloverMessageQueue& queue, int32_t error) const;
  TSpilloverMessageQueue* FindQueue(platform::ThreadId thread);
  TSpilloverMessageQueue& AddQueue(platform::ThreadId thread, uint32_t message, TAftermath& aftermath);
  bool TryFlushQueue(TSpilloverMessageQueue& queue, TAftermath& aftermath);
  std::atomic<int32_t>& PendingCount(platform::ThreadId thread) {
    return m_arPendingCounts[thread % m_arPendingCounts.size()];
  }
  void Drop(TReceiverId receiver, platform::Message&& message, TAftermath& aftermath);
  void StartRetries();

  void RetryPending();
  void Finish(TAftermath& aftermath);
  std::atomic<TLastPost>& SlotOf(TReceiverId receiver);
  void Remember(TReceiverId receiver, uint32_t message, bool direct);
  std::string LastMsgSend() const;

  std::array<std::atomic<TReceiverId>, OtherHandle> m_arTargets{};
  std::array<std::atomic<TLastPost>, OtherThread + 1> m_arLastPosts{};
  std::atomic<TLastPost> m_LastDirectPost{};

  // How many of the queues below belong to threads with these ids; live threads never share an entry.
  std::array<std::atomic<int32_t>, platform::kMaxThreads> m_arPendingCounts{};
  // When the beginning of a queue may be told again: a thread at its limit gets many in a second.
  std::array<TLineInterval, platform::kMaxThreads> m_arBeginnings{};
  std::mutex m_Lock;
  // One for each thread that has messages waiting.
  std::vector<std::unique_ptr<TSpilloverMessageQueue>> m_arPendingMsgs;
  std::vector<TReceiverId> m_arGone;  // receivers whose end was logged
  platform::ThreadId m_nRetryThread = 0;
  platform::TimerId m_RetryTimer = 0;
  TLineInterval m_LastStackLogClock;
  platform::WindowId m_MainThreadHandle = 0;
  uint32_t m_nMainMessageID = 0;
};

extern constinit NoDestroy<TSafeMessageObject> g_SafeMessageObject;

}  // namespace kestro
