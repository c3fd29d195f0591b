#include "core/ClockManagerU.h"

#include <memory>
#include <string>

#include "core/ComponentStatisticWriterU.h"
#include "core/Format.h"
#include "core/MessageUtilsU.h"
#include "core/NoDestroy.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "platform/Clock.h"

namespace kestro {
namespace {

constexpr int64_t kMillisecond = 1'000'000;
constexpr int64_t kStuckAfter = 60'000 * kMillisecond;

class TClockManager final {
 public:
  TClockManager() : m_Window([this](platform::Message& message) { ProcessMessage(message); }) {
    g_hClockManagerWnd = m_Window.Id();
  }
  ~TClockManager() { g_hClockManagerWnd = 0; }

 private:
  void ProcessMessage(platform::Message& message) {
    const int64_t start = HighResNowNs();
    const std::string name = GetWindowMessageName(static_cast<int32_t>(message.id));
    CallReported(this, "TClockManager.ProcessMessage : Message=" + name + " ERROR=", [&] {
      if (message.id == WM_CLOCK) {
        LogOwnShare();
        VerifyLoopThreads();
      } else if (message.id == WM_TIMEZONE_SERVER) {
        HandleTimeZoneServer(static_cast<int32_t>(message.wParam));
      }
    });
    const int64_t elapsed = HighResNowNs() - start;
    if (elapsed >= kMillisecond) {
      LogPerformance("TClockManager.ProcessMessage" + name, elapsed, PerformanceLogType::pltKestro);
    }
  }

  // How busy this thread was since the last report.
  void LogOwnShare() {
    const int64_t thread = platform::ThreadCpuNanoseconds(), now = HighResNowNs();
    const int64_t busy = thread - m_nLastThreadTime, elapsed = now - m_nLastTime;
    const double percentage =
        elapsed < 1 ? 0 : 100 * static_cast<double>(busy) / static_cast<double>(elapsed);
    LogKestro(Format("MainThread ThreadCycles=%d CpuCycles=%d Percentage=%.2f%%", busy, elapsed, percentage));
    m_nLastThreadTime = thread;
    m_nLastTime = now;
  }

  // Reports a message that the calculation thread is stuck in, once.
  void VerifyLoopThreads() {
    const uint32_t message = g_CalcActivity.nMsgProcessing;
    const int64_t now = HighResNowNs();
    if (message == 0 || message == m_nLastMsgCalc || now - g_CalcActivity.nStartProcessing <= kStuckAfter)
      return;
    m_nLastMsgCalc = message;
    const std::string name = GetWindowMessageName(static_cast<int32_t>(message));
    LogError("TMainProcessor.VerifyLoopThreads : Calc Stopped Processing " + name);
    ComponentSendStatistic(TStatisticType::stThreadLoop, "Calc", name);
    g_CalcActivity.nStartProcessing = now;
  }

  static void HandleTimeZoneServer(int32_t timeZone) {
    const int32_t old = g_nTimeZoneServer.exchange(timeZone);
    if (old != timeZone) {
      LogKestro(Format("TClockManager.HandleTimeZoneServer: Old=%d New=%d", old, timeZone));
      if (const auto callback = g_TimeZoneChangedCallback.load()) {
        platform::Guard(callback, [] {
          LogError("TKestroAPICallbackManager.InvokeTimeZoneChangedCallback: " + CurrentExceptionText());
        });
      }
    }
  }

  int64_t m_nLastThreadTime = platform::ThreadCpuNanoseconds();
  int64_t m_nLastTime = HighResNowNs();
  uint32_t m_nLastMsgCalc = 0;
  platform::Window m_Window;  // ends before what it uses
};

constinit NoDestroy<std::unique_ptr<TClockManager>> g_ClockManager;

}  // namespace

void CreateClockManager() {
  if (*g_ClockManager) return;
  CallReported(nullptr, "CreateClockManager Failed | ",
               [] { *g_ClockManager = std::make_unique<TClockManager>(); });
}

void DestroyClockManager() { g_ClockManager->reset(); }

}  // namespace kestro
