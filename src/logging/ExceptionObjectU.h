#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/GlobalTimeUtilsU.h"
#include "platform/Stack.h"

namespace kestro {

// The one entry for failures. Every handler catches its own exceptions and hands them here.
class TExceptionObject {
 public:
  // Never throws, never shows anything, never blocks for long. The text reads
  // "Class.Method : context Error=" + the exception's message.
  //
  // The report thread logs the text; of a flood only ten reports a second get that far. The first report of
  // ten minutes carries the call stacks and is also sent.
  static void SilentException(TSender sender, std::string_view text,
                              TExceptionReportKind kind = TExceptionReportKind::rkException) noexcept;
};

void SilentExceptionText(std::string_view text) noexcept;

// A call stack with the thread and the local time of its capture.
struct TExceptionStackRec {
  platform::ThreadId ThreadID = 0;
  TDateTime TimeStamp = 0;
  std::vector<platform::CodeAddress> StackList;  // innermost first
};

// What a thread knows of a failure and hands to the report thread.
struct TExceptionParams {
  std::string strClass = "Exception";
  std::string strMsg;
  TExceptionReportKind etType = TExceptionReportKind::rkException;
  bool bSend = false;
  std::optional<TExceptionStackRec> LastExceptionStack = {};  // where the exception was thrown
  std::optional<TExceptionStackRec> CurrentStack = {};        // where it was reported
  platform::CodeAddress PointerMsg = 0;  // the faulting instruction, when the text names one
  std::string strThread = {};            // the thread that the exception ended
};

// Where the exception now being handled was thrown; nothing when that is not known.
std::optional<TExceptionStackRec> CaptureLastExceptionStack();

// When the text tells of an access violation, appends the bytes of the faulting instruction. Returns its
// address; 0 when there is none or it cannot be read.
platform::CodeAddress AppendInstructionBytes(std::string& text);

// The thread that takes the reports; 0 while there is none. Reports then reach the log alone.
inline constinit std::atomic<platform::ThreadId> g_ExceptionThreadId = 0;

void StartExceptionObjectU();
void StopExceptionObjectU();

}  // namespace kestro
