/*
 * Turns code addresses into text for the logs. PlaceText asks the platform for module, function
 * and offset, and LocationText and LogStackFrame put the raw address in front; captured stack
 * arrays are printed as bare addresses, without that lookup.
 */
#include "logging/StackTextU.h"

#include "core/Format.h"
#include "logging/LogU.h"

namespace kestro {

std::string PlaceText(CodeAddress address, bool isReturnAddress, bool withFunction) {
  const platform::CodeLocation location = platform::LocateCode(address, isReturnAddress, withFunction);
  if (location.module.empty()) return {};
  // Gives "Run (libx.so+0x1a)" for a module "/opt/libx.so". Without a slash, rfind gives npos, and
  // adding 1 makes it 0: the whole name.
  return Format("%s(%s+0x%x)", location.function.empty() ? "" : location.function + " ",
                location.module.substr(location.module.rfind('/') + 1), location.offset);
}

std::string LocationText(CodeAddress address, bool isReturnAddress, bool withFunction) {
  const std::string place = PlaceText(address, isReturnAddress, withFunction);
  return Format("[%.16x]", address) + (place.empty() ? "" : " ") + place;
}

TStackArr CaptureStackArray(size_t skip) {
  TStackArr stack{};
  // One more, to leave out this function's own frame.
  platform::CaptureStack(stack, skip + 1);
  return stack;
}

std::string StackArrayToText(const TStackArr& stack) {
  std::string text;
  for (const CodeAddress address : stack) {
    // Zeros are places that the capture did not fill.
    if (address != 0) text += Format("\r\n%.16x", address);
  }
  return text;
}

std::string LogStackFrame(platform::ThreadId thread) {
  constexpr int kSummaryLines = 3;
  std::string text, summary;
  int lines = 0;
  for (const CodeAddress address : platform::StackOfThread(thread)) {
    const std::string place = PlaceText(address);
    text += Format("[%.16x] %s\r\n", address, place);
    const bool isOurs = place.starts_with("kestro::");  // and not of a library that we carry
    if (isOurs && ++lines <= kSummaryLines) summary += place + "\r\n";
  }
  if (text.empty()) text = "LogStackFrame: Could not get full stack\r\n";
  LogKestro(Format("LogStackFrame: Thread %d:\r\n", thread) + text);
  // The log has the full stack by now; the caller gets at most three lines of our own code, or
  // everything when there are none.
  return summary.empty() ? text : summary;
}

}  // namespace kestro
