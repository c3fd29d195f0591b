#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/GlobalTimeUtilsU.h"

// The loggers of the whole library. Each puts its tag in front of the text and hands the line to a log
// writer. All may be called from any thread at any time; before the log start-up and after its end they do
// nothing.
namespace kestro {

// Servers, as logs, settings and frames number them.
enum class BrevantiServiceType : uint8_t { Lumeran = 0, Replay = 13, Krell = 19, Info = 20, Unknown = 255 };

enum class PerformanceLogType : uint8_t {
  pltLumeran,
  pltKrell,
  pltInfo,
  pltCalc,
  pltKestro,
  pltRoteamento,
  pltChecksum,
  pltFiles,
  pltChat,
  pltThreads,
  pltNotify,
  pltLumeranReplay,
  pltLumeranRT,
  pltUnknown,
  pltCount,
  pltException,
};

inline constinit std::atomic<bool> g_bLogRotOptional = true;

void LogAnalise(std::string_view text);
void LogProfile(std::string_view text);
void LogChat(std::string_view text);
void LogStgStore(std::string_view text);
void LogNotify(std::string_view text);
void LogRTD(std::string_view text);
void LogRoteamento(std::string_view text);
// The log's thread makes the text: for whoever keeps an order waiting. The function owns what it reads.
void LogRoteamentoLater(std::function<std::string()> text);
// Writes while g_bLogRotOptional holds; each new routed account says whether there are at most 100.
void LogRotOptional(std::string_view text);
void LogKestro(std::string_view text);
void LogCalc(std::string_view text);
void LogDLL(std::string_view text);
void LogUpdater(std::string_view text);
void LogApi(std::string_view text);
void LogWarning(std::string_view text);
void LogError(std::string_view text);
void LogAlgoritmos(std::string_view text);
void LogActivity(std::string_view text);
void LogTest(std::string_view text);

// Without a tag.
void WriteDesktopLog(std::string_view text);
void WriteMessagesLog(std::string_view text);

void LogServiceError(std::string_view text, BrevantiServiceType service);
void LogConnection(std::string_view text, BrevantiServiceType service, int32_t clientIndex = 0);
// Elapsed times are nanoseconds. A client index of -1 means that there is none.
void LogPerformance(std::string_view text, int64_t elapsed, PerformanceLogType type, bool aggregated = false,
                    int32_t clientIndex = -1);
void LogServerPerformance(std::string_view text, int64_t responseTime, int64_t creationTime,
                          BrevantiServiceType service, int32_t clientIndex = 0);
void LogServerDownload(std::string_view text, int64_t elapsed);
void LogServerDelay(std::string_view text, int64_t delay);
// Runs the step. When that takes as long as `slow`, its name gets a performance line. The name is a text, or
// a function that makes it then.
template <class Name, class Step>
void CallTimed(const Name& name, int64_t slow, PerformanceLogType type, Step&& step) {
  const int64_t start = HighResNowNs();
  std::forward<Step>(step)();
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed < slow) return;
  if constexpr (std::is_invocable_v<const Name&>) {
    LogPerformance(name(), elapsed, type);
  } else {
    LogPerformance(name, elapsed, type);
  }
}
PerformanceLogType ServiceToPerformanceLogType(BrevantiServiceType service);

std::string BoolToText(bool value);  // "True" or "False"
// Class name of the object behind an interface; "NIL" for none.
std::string DescribeObject(TSender object);

}  // namespace kestro
