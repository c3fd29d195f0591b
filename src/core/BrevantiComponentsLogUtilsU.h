#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The loggers of the low-level code (posting, timers, worker threads, statistics). They reach the two logs
// through slots that the log start-up fills, so that this code needs no logger of its own. All may be called
// from any thread at any time; while a slot is empty its lines are dropped.
namespace kestro {

// Takes one line as it stands, from any thread. Null empties the slot.
using TComponentsWriter = void (*)(std::string_view line);
void SetComponentsMainWriter(TComponentsWriter writer);      // the desktop log
void SetComponentsMessagesWriter(TComponentsWriter writer);  // the messages log

void LogComponents(std::string_view text);
void LogCompError(std::string_view text);
// The elapsed nanoseconds are appended unless they are 0.
void LogComponentsPerformance(std::string_view text, int64_t elapsed = 0);

// The line as given, without a tag.
void WriteComponentsMainLog(std::string_view line);
void WriteComponentsMessageLog(std::string_view line);

// Whole microseconds as all logs show them: 1234567890 ns give "1.234.568".
std::string MicrosecondsText(int64_t nanoseconds);
// " Time=600.000 (EXCEEDED)": the mark stands only above the limit. Empty when there is no time to show.
std::string TimeSuffix(int64_t elapsed, int64_t limit, std::string_view mark);

}  // namespace kestro
