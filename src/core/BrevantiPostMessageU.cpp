#include "core/BrevantiPostMessageU.h"

#include <fmt/format.h>

#include <chrono>
#include <string>
#include <system_error>
#include <thread>
#include <utility>

#include "core/GlobalTimeUtilsU.h"
#include "core/WindowMessages.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using platform::PostResult;

PostResult PostWithRetries(TReceiverId receiver, platform::Message&& message, int retries) {
  PostResult result = PostTo(receiver, std::move(message));
  for (int retry = 1; retry <= retries && result == PostResult::Full; ++retry) {
    std::this_thread::sleep_for(std::chrono::milliseconds(retry));
    result = PostTo(receiver, std::move(message));
  }
  if (result != PostResult::Posted) LogLostPost(receiver, message.id, result);
  return result;
}

std::string LocalTimeText() {
  const TLocalTime local = CaptureTimeMarker().m_stLocalTime;
  return fmt::format("{:02}/{:02}/{:04} {:02}:{:02}:{:02}", local.wDay, local.wMonth, local.wYear,
                     local.wHour, local.wMinute, local.wSecond);
}

bool TryAppend(const std::string& path, std::string_view line) {
  try {
    platform::AppendToFile(path, line);
    return true;
  } catch (...) {
    return false;
  }
}

}  // namespace

PostResult PostTo(TReceiverId receiver, platform::Message&& message) {
  return IsWindowId(receiver) ? platform::PostToWindow(receiver, std::move(message))
                              : platform::PostToThread(receiver, std::move(message));
}

PostResult BrevantiPostMessage(platform::WindowId window, platform::Message&& message, int retries) {
  return PostWithRetries(window, std::move(message), retries);
}

PostResult BrevantiPostThreadMessage(platform::ThreadId thread, platform::Message&& message, int retries) {
  return PostWithRetries(thread, std::move(message), retries);
}

void LogLostPost(TReceiverId receiver, uint32_t message, PostResult reason) {
  const auto error = reason == PostResult::Full ? std::errc::resource_unavailable_try_again  //
                                                : std::errc::no_such_process;
  WritePostMessageErrorLog(
      fmt::format("{}: msg perdida : {} SysLastError={}",
                  IsWindowId(receiver) ? "BrevantiPostMessage" : "BrevantiPostThreadMessage",
                  GetWindowMessageName(static_cast<int32_t>(message)), static_cast<int>(error)));
}

void WritePostMessageErrorLog(std::string_view text) noexcept {
  try {
    const std::string name = "PostMessageError.log";
    const std::string line = fmt::format("{} : {}\r\n", LocalTimeText(), text);
    if (!TryAppend(platform::HostExecutableFolder() + name, line)) {
      TryAppend(platform::ModuleFolder() + name, line);
    }
  } catch (...) {  // NOLINT(bugprone-empty-catch): a failing log must not fail its caller
  }
}

}  // namespace kestro
