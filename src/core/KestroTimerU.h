#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>

#include "core/StatisticsU.h"
#include "platform/Thread.h"

namespace kestro {

// A named timer. It ticks on the thread that last changed it, in turn with that thread's messages; set on a
// host thread, it ticks on the home thread. It is armed while it is enabled, has an event and an interval
// above 0.
//
// Change a timer from one thread at a time. Disabling or destroying it while it ticks on another thread waits
// for the end of that tick: hold no lock then that the event takes. The event itself may do anything to its
// timer, destroy it included.
class TKestroTimer final {
 public:
  using TEvent = std::function<void()>;

  // By convention the name is the owner's class, a point and the field: "TPingManager.m_tmrPing". It tells
  // timers apart in logs and need not be unique.
  explicit TKestroTimer(std::string a_strName, bool a_bLogPerfStatistics = false);
  TKestroTimer(std::string a_strName, uint32_t a_nInterval, TEvent a_evOnTimer, bool a_bEnabled = true);
  ~TKestroTimer();
  TKestroTimer(const TKestroTimer&) = delete;
  TKestroTimer& operator=(const TKestroTimer&) = delete;

  // A new value restarts the countdown. The current one does nothing or, from another thread, moves the timer
  // there.
  void SetEnabled(bool a_bEnabled);        // true unless set
  void SetInterval(uint32_t a_nInterval);  // ms; 1000 unless set
  void SetOnTimer(TEvent a_evOnTimer);     // counts as new each time
  // Ticks on that thread from now on, whoever changes the timer: for those that exports switch. 0: as above.
  void SetThread(platform::ThreadId thread);
  // Starts the countdown anew while the timer is armed. Cheap enough for every packet.
  void Restart();

  const std::string& Name() const;
  bool Enabled() const { return m_bEnabled; }
  uint32_t Interval() const { return m_nInterval; }
  bool IsScheduled() const;
  std::string ToString() const;

 private:
  struct TSchedule;

  platform::ThreadId TickThread() const;
  bool IsElsewhere() const;
  void UpdateSchedule();
  void Unschedule();

  // Shared with the ticks, since an event may destroy its timer.
  const std::shared_ptr<TSchedule> m_pSchedule;
  TEvent m_OnTimer;
  // Atomic, since the event may set them while another thread is about to stop the timer.
  std::atomic<uint32_t> m_nInterval = 1000;
  std::atomic<bool> m_bEnabled = true;
  std::atomic<platform::ThreadId> m_nThread = 0;  // 0: not bound
};

// Adds up how long the timers of one thread take and, every 10 s, logs what took a noticeable share of it.
class TKestroTimerCenter final {
 public:
  explicit TKestroTimerCenter(int64_t now) : m_nTimeLastPerfLog(now) {}
  void AddTick(const std::string& name, int64_t elapsed);
  void LogAggregatePerfStatistics(int64_t now);

 private:
  std::unordered_map<std::string, TPerfStatistics> m_dictDelayStatistics;  // by timer name
  int64_t m_nTimeLastPerfLog;
};

}  // namespace kestro
