#include "logging/StackTextU.h"

#include "core/Format.h"
#include "logging/LogU.h"

namespace kestro {

std::string PlaceText(CodeAddress address, bool isReturnAddress) {
  const platform::CodeLocation location = platform::LocateCode(address, isReturnAddress);
  if (location.file.empty()) return location.function.empty() ? location.module : location.function;
  return Format("%s.%s (Line %d, \"%s\")", location.file.substr(0, location.file.rfind('.')),
                location.function, location.line, location.file);
}

std::string LocationText(CodeAddress address, bool isReturnAddress) {
  const std::string place = PlaceText(address, isReturnAddress);
  return Format("[%.16x]", address) + (place.empty() ? "" : " ") + place;
}

TStackArr CaptureStackArray(size_t skip) {
  TStackArr stack{};
  platform::CaptureStack(stack, skip + 1);
  return stack;
}

std::string StackArrayToText(const TStackArr& stack) {
  std::string text;
  for (const CodeAddress address : stack) {
    if (address != 0) text += Format("\r\n%.16x", address);
  }
  return text;
}

std::string LogStackFrame(platform::ThreadId thread) {
  constexpr int kSummaryLines = 3;
  std::string text, summary;
  int lines = 0;
  for (const CodeAddress address : platform::StackOfThread(thread)) {
    text += LocationText(address) + "\r\n";
    const platform::CodeLocation location = platform::LocateCode(address);
    const bool isOurs = location.function.starts_with("kestro::");  // and not of a library that we carry
    if (isOurs && ++lines <= kSummaryLines) summary += Format("%s:%d\r\n", location.function, location.line);
  }
  if (text.empty()) text = "LogStackFrame: Could not get full stack\r\n";
  LogKestro(Format("LogStackFrame: Thread %d:\r\n", thread) + text);
  return summary.empty() ? text : summary;
}

}  // namespace kestro
