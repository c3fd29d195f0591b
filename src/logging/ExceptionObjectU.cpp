#include "logging/ExceptionObjectU.h"

#include <array>
#include <charconv>
#include <chrono>
#include <mutex>
#include <utility>

#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "logging/ExceptionObjectThreadU.h"
#include "logging/LogU.h"
#include "platform/BootClock.h"

namespace kestro {
namespace {

constexpr int64_t kMillisecond = 1'000'000;
constexpr int64_t kSecond = 1'000 * kMillisecond;
constexpr std::chrono::minutes kBetweenCaptures{10};
constexpr int32_t kReportsPerSecond = 10;

// Decides what becomes of a report. Nothing is called while the lock is held.
class TReportLimit final {
 public:
  struct TVerdict {
    bool bSend;  // with its stacks
    bool bPass;
    int64_t nSecs;  // since the last capture
    TDateTime dtNow, dtLstError;
  };

  TVerdict Admit() {
    std::lock_guard lock(m_ReportLock);
    const int64_t clock = HighResNowNs();
    const platform::BootTime boot = platform::BootClock::now();
    const TDateTime now = Now();
    const auto elapsed = boot - m_LastCapture;
    if (m_nWindowStart == 0) {
      m_nWindowStart = clock;
    } else if (clock - m_nWindowStart >= kSecond) {
      m_nCount = 0;
      m_nWindowStart = clock;
    } else {
      ++m_nCount;
    }
    const bool send = elapsed >= kBetweenCaptures;
    const TDateTime last = m_dtLstError;
    if (send) {
      m_dtLstError = now;
      m_LastCapture = boot;
    }
    return {send, send || m_nCount < kReportsPerSecond, elapsed / std::chrono::seconds(1), now, last};
  }

 private:
  std::mutex m_ReportLock;
  TDateTime m_dtLstError = 0;
  platform::BootTime m_LastCapture{-kBetweenCaptures};  // the same
  int64_t m_nWindowStart = 0;
  int32_t m_nCount = 0;
};
constinit TReportLimit g_ReportLimit;

// Reports are rare and short; the steps that are not tell the log.
template <class Name, class Step>
void Timed(const Name& name, Step&& step) {
  CallTimed(name, 10 * kMillisecond, PerformanceLogType::pltException, std::forward<Step>(step));
}

TExceptionStackRec CaptureCurrentStack() {
  std::array<platform::CodeAddress, 64> frames;
  const size_t count = platform::CaptureStack(frames, 1);
  return {platform::CurrentThreadId(), Now(), {frames.begin(), frames.begin() + count}};
}

void AddDetails(TExceptionParams& params, const TReportLimit::TVerdict& verdict) {
  if (verdict.bSend) {
    // First of all: what is thrown from here on would take the place of the exception in hand.
    Timed("TExceptionObject.SilentException : PopulateStacklist LastExceptionStack",
          [&] { params.LastExceptionStack = CaptureLastExceptionStack(); });
    Timed("TExceptionObject.SilentException : PopulateStacklist CurrentStack",
          [&] { params.CurrentStack = CaptureCurrentStack(); });
    LogError(Format("TExceptionObject.SilentException : SecsBetween=%d dtNow=%s dtLstError=%s", verdict.nSecs,
                    DateTimeToStr(verdict.dtNow), DateTimeToStr(verdict.dtLstError)));
  }
  if (verdict.nSecs <= 1) return;
  Timed([&] { return "TExceptionObject.SilentException : LOG Error=" + params.strMsg; },
        [&] { params.PointerMsg = AppendInstructionBytes(params.strMsg); });
}

void Report(std::string_view text, TExceptionReportKind kind) {
  const int64_t start = HighResNowNs();
  const TReportLimit::TVerdict verdict = g_ReportLimit.Admit();
  const int64_t admitted = HighResNowNs();
  if (verdict.bPass) {
    TExceptionParams params{.strMsg = std::string(text), .etType = kind, .bSend = verdict.bSend};
    try {
      AddDetails(params, verdict);
    } catch (...) {
      LogError(Format("TExceptionObject.SilentException : HasLastExcept=%s HasCurrentStack=%s Error=%s",
                      BoolToText(params.LastExceptionStack.has_value()),
                      BoolToText(params.CurrentStack.has_value()), CurrentExceptionText()));
    }
    Timed("TExceptionObject.SilentException : SafePostThreadMessage ",
          [&] { HandSilentException(std::move(params)); });
  }
  const int64_t end = HighResNowNs();
  if (end - start >= 30 * kMillisecond) {
    LogPerformance("TExceptionObject.SilentException : DelayInside=" + MicrosecondsText(end - admitted),
                   end - start, PerformanceLogType::pltException);
  }
}

}  // namespace

void TExceptionObject::SilentException(TSender, std::string_view text, TExceptionReportKind kind) noexcept {
  // What reporting itself calls may fail and report in turn.
  static constinit thread_local bool isReporting = false;
  if (std::exchange(isReporting, true)) return;
  try {
    Report(text, kind);
  } catch (...) {  // NOLINT(bugprone-empty-catch): there is nobody left to tell
  }
  isReporting = false;
}

void SilentExceptionText(std::string_view text) noexcept { TExceptionObject::SilentException(nullptr, text); }

std::optional<TExceptionStackRec> CaptureLastExceptionStack() {
  platform::ThrowRecord thrown = platform::LastThrow();
  if (thrown.frames.empty()) return std::nullopt;
  return TExceptionStackRec{platform::CurrentThreadId(),
                            UnixSecondsToDateTime(thrown.unixMilliseconds / 1'000, false),
                            std::move(thrown.frames)};
}

platform::CodeAddress AppendInstructionBytes(std::string& text) {
  constexpr std::string_view kPhrase = "Access violation at address ";
  constexpr size_t kDigits = 2 * sizeof(platform::CodeAddress);
  const size_t phrase = text.find(kPhrase);
  if (phrase == text.npos || text.find("Execution of address") != text.npos) return 0;
  const std::string digits = text.substr(phrase + kPhrase.size(), kDigits);
  platform::CodeAddress address = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), address, 16);
  std::array<uint8_t, 8> bytes;
  const bool isWhole = error == std::errc() && digits.size() == kDigits && end == digits.data() + kDigits;
  if (!isWhole || !platform::ReadMemory(address, bytes)) return 0;

  std::string list;
  for (const uint8_t byte : bytes) list += Format(list.empty() ? "%.2x" : ", %.2x", byte);
  text += " Instruction bytes=[" + list + "] ";
  return address;
}

void StartExceptionObjectU() { SetExceptionReportHandler(&TExceptionObject::SilentException); }
void StopExceptionObjectU() { SetExceptionReportHandler(nullptr); }

}  // namespace kestro
