#include "core/BrevantiComponentsLogUtilsU.h"

#include <atomic>
#include <cmath>

#include "core/Format.h"

namespace kestro {
namespace {

constinit std::atomic<TComponentsWriter> g_MainWriter = nullptr;
constinit std::atomic<TComponentsWriter> g_MessagesWriter = nullptr;

constexpr int64_t kExceededNs = 500'000'000;

}  // namespace

void SetComponentsMainWriter(TComponentsWriter writer) { g_MainWriter = writer; }
void SetComponentsMessagesWriter(TComponentsWriter writer) { g_MessagesWriter = writer; }

void WriteComponentsMainLog(std::string_view line) {
  if (const auto writer = g_MainWriter.load()) writer(line);
}

void WriteComponentsMessageLog(std::string_view line) {
  if (const auto writer = g_MessagesWriter.load()) writer(line);
}

void LogComponents(std::string_view text) {
  WriteComponentsMainLog(std::string("#Log#Components  ").append(text));
}

void LogCompError(std::string_view text) {
  WriteComponentsMainLog(std::string("#Log#CompError   ").append(text));
}

void LogComponentsPerformance(std::string_view text, int64_t elapsed) {
  WriteComponentsMainLog(
      std::string("#Per#Components  ").append(text).append(TimeSuffix(elapsed, kExceededNs, " (EXCEEDED)")));
}

std::string MicrosecondsText(int64_t nanoseconds) {
  return Format("%.0n", std::nearbyint(static_cast<double>(nanoseconds) / 1000));
}

std::string TimeSuffix(int64_t elapsed, int64_t limit, std::string_view mark) {
  if (elapsed == 0) return {};
  return " Time=" + MicrosecondsText(elapsed).append(elapsed > limit ? mark : "");
}

}  // namespace kestro
