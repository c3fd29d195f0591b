#include "logging/ExceptionObjectThreadU.h"

#include <algorithm>
#include <exception>
#include <memory>
#include <mutex>
#include <utility>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/NoDestroy.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionReportU.h"
#include "logging/LogU.h"
#include "logging/StackTextU.h"
#include "platform/BootClock.h"

namespace kestro {
namespace {

constexpr int64_t kSecond = 1'000'000'000;
constexpr std::chrono::minutes kBetweenReports{10};
constexpr int32_t kMostLogLines = 100;

constinit std::atomic<int32_t> g_nLogLines = 0;

// The first hundred lines, and those of reports that are sent.
void LogReport(std::string_view line, bool bSend) {
  if (!bSend && g_nLogLines >= kMostLogLines) return;
  ++g_nLogLines;
  LogError(line);
}

void LogSilentException(const TExceptionParams& params, bool bSend) {
  LogReport(
      Format("TExceptionObjectInternal.SilentException : bSend=%s %s", BoolToText(bSend), params.strMsg),
      bSend);
}

class TExceptionObjectThread final {
 public:
  TExceptionObjectThread() : m_Thread("Kestro.TExceptionObjectThread", [this] { Execute(); }) {
    m_Thread.SetPriority(platform::Thread::Priority::Lowest);
    m_Thread.Start();
  }
  platform::ThreadId Id() const { return m_Thread.Id(); }

 private:
  void Execute() {
    platform::Message message;
    while (platform::ReadMessage(message)) {
      const std::string name = GetWindowMessageName(static_cast<int32_t>(message.id));
      CallTimed("TExceptionObjectThread.ProcessMessage(" + name + ")", kSecond,
                PerformanceLogType::pltThreads, [&] {
                  CallReported(this, "TExceptionObjectThread.ProcessMessage: Message: " + name + " | ",
                               [&] { ProcessMessage(message); });
                });
      platform::DispatchMessage(message);
    }
  }

  void ProcessMessage(platform::Message& message) {
    if (message.id == WM_SILENT_EXCEPTION) {
      if (auto params = message.Take<TExceptionParams>()) HandleSilentException(std::move(*params));
    } else if (message.id == WM_RAISE_EXCEPTION) {
      if (auto params = message.Take<TExceptionParams>()) {
        TExceptionObjectInternal(std::move(*params), static_cast<int32_t>(message.wParam), false)
            .HandleRaiseException();
      }
    } else if (message.id == WM_SEND_STACK_OVERFLOW) {
      if (auto lines = message.Take<std::vector<std::string>>()) SendStackOverflow(std::move(*lines));
    }
  }

  void HandleSilentException(TExceptionParams params) {
    params.strMsg += " | " + LocationText(params.PointerMsg);
    ++m_nSilentReports;
    const bool bSend = params.bSend || params.etType == TExceptionReportKind::rkCriticalException ||
                       params.etType == TExceptionReportKind::rkFeedback ||
                       params.etType == TExceptionReportKind::rkBugReport;
    if (bSend) TExceptionObjectInternal(params, m_nSilentReports, true).HandleRaiseException();
    LogSilentException(params, bSend);
  }

  static void SendStackOverflow(std::vector<std::string> lines) {
    TExceptionParams params{.strMsg = "EStackOverflow : SENT ON STARTUP",
                            .LastExceptionStack = TExceptionStackRec()};
    TExceptionObjectInternal report(std::move(params), 0, false, std::move(lines));
    report.CreateErrorDescription();
    report.SendError();
  }

  int32_t m_nSilentReports = 0;
  platform::Thread m_Thread;  // ends before what it uses
};

constinit std::mutex g_ThreadMutex;
constinit NoDestroy<std::unique_ptr<TExceptionObjectThread>> g_ExceptionObjectThread;

// Unhandled exceptions

struct TUnhandled {
  int32_t nNumber;
  bool bSendByInterval;
};

TUnhandled CountUnhandled() {
  static constinit std::mutex mutex;
  static constinit int32_t number = 0;
  static constinit platform::BootTime last{-kBetweenReports};
  std::lock_guard lock(mutex);
  const platform::BootTime now = platform::BootClock::now();
  const bool send = now - std::exchange(last, now) >= kBetweenReports;
  return {++number, send};
}

TExceptionParams DescribeUncaught(bool bEndedThread) {
  TExceptionParams params;
  params.LastExceptionStack = CaptureLastExceptionStack();
  try {
    throw;
  } catch (const std::exception& error) {
    params.strClass = ClassName(&error);
    params.strMsg = error.what();
  } catch (...) {
    params.strMsg = CurrentExceptionText();
  }
  if (bEndedThread) {
    params.strThread = platform::CurrentThreadName() + " " + std::to_string(platform::CurrentThreadId());
  } else if (params.LastExceptionStack) {
    const auto& stack = params.LastExceptionStack->StackList;
    const auto own = std::ranges::find_if(stack, platform::IsOwnCode);
    if (own != stack.end()) params.PointerMsg = *own;
  }
  return params;
}

void HandleUncaught(std::string_view where, std::exception_ptr) {
  const bool bEndedThread = where == "thread";
  const std::string handler = bEndedThread ? "ExceptionThreadHandler" : "ExceptionHandler";
  try {
    TExceptionParams params = DescribeUncaught(bEndedThread);
    const TUnhandled unhandled = CountUnhandled();
    LogReport(Format("TExceptionObject.%s : SendByInterval=%s Error=%s", handler,
                     BoolToText(unhandled.bSendByInterval), params.strMsg),
              unhandled.bSendByInterval);
    if (!unhandled.bSendByInterval || g_ExceptionThreadId == 0) return;
    SafePostThreadMessage(g_ExceptionThreadId, WM_RAISE_EXCEPTION,
                          std::make_unique<TExceptionParams>(std::move(params)), unhandled.nNumber);
  } catch (...) {
    LogError("TExceptionObject." + handler + " : Error=" + CurrentExceptionText());
  }
}

}  // namespace

void CreateExceptionObjectThread() {
  std::lock_guard lock(g_ThreadMutex);
  if (*g_ExceptionObjectThread) return;
  try {
    CallTimed("TExceptionObjectThread : ", kSecond, PerformanceLogType::pltException,
              [] { *g_ExceptionObjectThread = std::make_unique<TExceptionObjectThread>(); });
    g_ExceptionThreadId = (*g_ExceptionObjectThread)->Id();
  } catch (...) {
    LogError("TExceptionObjectThread.CreateExceptionObjectThread : Error=" + CurrentExceptionText());
  }
}

void FreeExceptionObjectThread() {
  std::unique_lock lock(g_ThreadMutex);
  g_ExceptionThreadId = 0;
  const std::unique_ptr<TExceptionObjectThread> thread = std::move(*g_ExceptionObjectThread);
  lock.unlock();  // before the thread is waited for
}

void HandSilentException(TExceptionParams params) {
  auto message = MessageWith(WM_SILENT_EXCEPTION, std::make_unique<TExceptionParams>(std::move(params)));
  if (platform::PostToThread(g_ExceptionThreadId, std::move(message)) == platform::PostResult::Posted) return;
  LogSilentException(*message.Take<TExceptionParams>(), false);
}

void StartExceptionObjectThreadU() { platform::SetUncaughtHandler(&HandleUncaught); }
void StopExceptionObjectThreadU() { platform::SetUncaughtHandler(nullptr); }

}  // namespace kestro
