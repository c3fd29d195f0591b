#include "core/KestroTimerU.h"

#include <fmt/format.h>

#include <chrono>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/ComponentStatisticWriterU.h"
#include "core/Format.h"
#include "core/GlobalTimeUtilsU.h"

namespace kestro {
namespace {

constexpr auto kSummaryInterval = std::chrono::seconds(10);
constexpr int64_t kSlowTickNs = 50'000'000;
constexpr double kNoticeableShare = 0.05;

TKestroTimerCenter& GetThreadTimerCenter() {
  static thread_local TKestroTimerCenter center(HighResNowNs());
  static thread_local const platform::TimerId summary = platform::StartTimer(
      kSummaryInterval, [] { GetThreadTimerCenter().LogAggregatePerfStatistics(HighResNowNs()); });
  static_cast<void>(summary);
  return center;
}

std::string Describe(std::string_view name, uint32_t interval, const void* timer) {
  return fmt::format("TKestroTimer(Name='{}' Interval={} Addr=${:X})", name, interval,
                     reinterpret_cast<uintptr_t>(timer));
}

}  // namespace

struct TKestroTimer::TSchedule {
  std::string strName;
  std::unique_ptr<TPerfStatistics> psDelayStatistics;
  std::recursive_mutex busy;  // held while the event runs
  // Held while the timer is set up or cancelled: its first tick may come before that ends, on another thread,
  // and change it again.
  std::mutex change;
  std::atomic<uint64_t> nVersion = 0;  // a tick that was set up for an earlier one counts no more
  std::atomic<platform::TimerId> nTimer = 0;
  std::atomic<platform::ThreadId> nThread = 0;

  void Cancel() { platform::CancelTimer(nTimer.exchange(0)); }
  void Tick(uint64_t version, const TEvent& event, uint32_t interval, const void* timer);
};

void TKestroTimer::TSchedule::Tick(uint64_t version, const TEvent& event, uint32_t interval,
                                   const void* timer) {
  std::lock_guard lock(busy);
  if (version != nVersion) return;
  const int64_t start = HighResNowNs();
  platform::Guard(event, [&] {  // which may destroy the timer
    ReportComponentException(nullptr, "TKestroTimer.Invoke : OnTimer | " +
                                          Describe(strName, interval, timer) +
                                          " | Error=" + CurrentExceptionText());
  });
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed >= kSlowTickNs) {
    LogComponentsPerformance("TKestroTimer.Invoke : Delay | " + Describe(strName, interval, timer), elapsed);
  }
  if (psDelayStatistics) psDelayStatistics->UpdateAndLog(start, elapsed, int64_t{interval} * 1'000'000);
  GetThreadTimerCenter().AddTick(strName, elapsed);
}

TKestroTimer::TKestroTimer(std::string a_strName, bool a_bLogPerfStatistics)
    : m_pSchedule(std::make_shared<TSchedule>()) {
  if (a_bLogPerfStatistics) m_pSchedule->psDelayStatistics = std::make_unique<TPerfStatistics>(a_strName);
  m_pSchedule->strName = std::move(a_strName);
}

TKestroTimer::TKestroTimer(std::string a_strName, uint32_t a_nInterval, TEvent a_evOnTimer, bool a_bEnabled)
    : TKestroTimer(std::move(a_strName)) {
  m_nInterval = a_nInterval;
  m_bEnabled = a_bEnabled;
  SetOnTimer(std::move(a_evOnTimer));
}

TKestroTimer::~TKestroTimer() { Unschedule(); }

void TKestroTimer::SetEnabled(bool a_bEnabled) {
  if (m_bEnabled.exchange(a_bEnabled) != a_bEnabled || IsElsewhere()) UpdateSchedule();
}

void TKestroTimer::SetInterval(uint32_t a_nInterval) {
  if (m_nInterval.exchange(a_nInterval) != a_nInterval || IsElsewhere()) UpdateSchedule();
}

void TKestroTimer::SetOnTimer(TEvent a_evOnTimer) {
  m_OnTimer = std::move(a_evOnTimer);
  UpdateSchedule();
}

void TKestroTimer::SetThread(platform::ThreadId thread) {
  m_nThread = thread;
  if (IsElsewhere()) UpdateSchedule();
}

void TKestroTimer::Restart() {
  if (IsScheduled() && (IsElsewhere() || !platform::RestartTimer(m_pSchedule->nTimer))) UpdateSchedule();
}

const std::string& TKestroTimer::Name() const { return m_pSchedule->strName; }
bool TKestroTimer::IsScheduled() const { return m_pSchedule->nTimer != 0; }
std::string TKestroTimer::ToString() const { return Describe(Name(), m_nInterval, this); }

platform::ThreadId TKestroTimer::TickThread() const {
  const platform::ThreadId bound = m_nThread;
  return bound ? bound : platform::LoopThread();
}

bool TKestroTimer::IsElsewhere() const { return IsScheduled() && m_pSchedule->nThread != TickThread(); }

void TKestroTimer::UpdateSchedule() {
  const uint32_t interval = m_nInterval;
  if (!m_bEnabled || interval == 0 || !m_OnTimer) {
    Unschedule();
    return;
  }
  std::lock_guard lock(m_pSchedule->change);
  const uint64_t version = ++m_pSchedule->nVersion;
  m_pSchedule->Cancel();
  const platform::ThreadId thread = TickThread();
  const platform::TimerId timer = platform::StartTimer(
      thread, std::chrono::milliseconds(interval),
      [schedule = m_pSchedule, version, event = m_OnTimer, interval,
       address = static_cast<const void*>(this)] { schedule->Tick(version, event, interval, address); });
  if (timer == 0) throw std::runtime_error("Not enough timers available | Error=The thread has ended");
  m_pSchedule->nThread = thread;
  m_pSchedule->nTimer = timer;
}

void TKestroTimer::Unschedule() {
  do {
    {
      std::lock_guard lock(m_pSchedule->change);
      ++m_pSchedule->nVersion;
      m_pSchedule->Cancel();
    }
    std::lock_guard waitForTick(m_pSchedule->busy);
  } while (IsScheduled());  // by that tick
}

void TKestroTimerCenter::AddTick(const std::string& name, int64_t elapsed) {
  m_dictDelayStatistics.try_emplace(name, name).first->second.Update(static_cast<double>(elapsed));
}

void TKestroTimerCenter::LogAggregatePerfStatistics(int64_t now) {
  if (m_dictDelayStatistics.empty()) return;
  const auto elapsed = static_cast<double>(now - std::exchange(m_nTimeLastPerfLog, now));
  double total = 0;
  int64_t count = 0;
  std::string details;
  const TPerfStatistics* worst = nullptr;
  std::string_view worstName;
  for (const auto& [name, statistics] : m_dictDelayStatistics) {
    total += statistics.Sum();
    count += statistics.Count();
    if (!worst || statistics.Sum() > worst->Sum()) {
      worst = &statistics;
      worstName = name;
    }
    if (statistics.Sum() > elapsed * kNoticeableShare) details += statistics.GetShortPerfLogString(elapsed);
  }
  if (total > elapsed * kNoticeableShare) {
    LogComponentsPerformance(Format("TKestroTimerCenter.LogAggregatePerfStatistics: TreadId=%d Elapsed=%.0n "
                                    "Total=%.0n (%d) Frac=%.2f%%",
                                    platform::CurrentThreadId(), elapsed / 1000, total / 1000, count,
                                    total / elapsed * 100) +
                             details);
    ComponentSendStatistic(TStatisticType::stKestroTimer, worstName,
                           fmt::format("{:.3f}", worst->Mean() / 1e6),
                           fmt::format("{:.0f}", worst->Sum() / elapsed * 100));
  }
  m_dictDelayStatistics.clear();
}

}  // namespace kestro
