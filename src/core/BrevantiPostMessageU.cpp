#include "core/BrevantiPostMessageU.h"

#include <fmt/format.h>

#include <string>
#include <system_error>
#include <utility>

#include "core/GlobalTimeUtilsU.h"
#include "core/WindowMessages.h"
#include "platform/Files.h"

namespace kestro {
namespace {

using platform::PostResult;

std::string LocalTimeText() {
  const TLocalTime local = CaptureTimeMarker().m_stLocalTime;
  return fmt::format("{:02}/{:02}/{:04} {:02}:{:02}:{:02}", local.wDay, local.wMonth, local.wYear,
                     local.wHour, local.wMinute, local.wSecond);
}

}  // namespace

PostResult PostTo(TReceiverId receiver, platform::Message&& message) {
  return IsWindowId(receiver) ? platform::PostToWindow(receiver, std::move(message))
                              : platform::PostToThread(receiver, std::move(message));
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
  constexpr int64_t kMostSize = 1 << 20;  // then the file begins anew
  try {
    const std::string path = platform::ModuleFolder() + "PostMessageError.log";
    if (platform::FileSize(path).value_or(0) > kMostSize) platform::DeleteFile(path);
    platform::AppendToFile(path, fmt::format("{} : {}\r\n", LocalTimeText(), text));
  } catch (...) {  // NOLINT(bugprone-empty-catch): a failing log must not fail its caller
  }
}

}  // namespace kestro
