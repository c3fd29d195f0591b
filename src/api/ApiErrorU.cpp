/*
 * Turns an exception caught in an export into the stored last error, a report with its context and
 * a call of the host's error callback.
 */
#include "api/ApiErrorU.h"

#include <fmt/format.h>

#include "api/HostCallU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "records/KestroAPIPersistent.h"

namespace kestro {

constinit std::atomic<TErrorCallback> g_ErrorCallback = nullptr;
constinit std::atomic<TInitializedCallback> g_InitializedCallback = nullptr;

void HandleApiException(std::string_view context, const std::exception& error) {
  const std::string_view message = error.what();
  TKestroAPIPersistent::SetLastError(message);
  SilentExceptionText(fmt::format("{} | Error=\"{}\"", context, message));
  InvokeErrorCallback(message);
}

void InvokeErrorCallback(std::string_view message) {
  // Loaded once, so that the pointer can't become null between test and call.
  if (const TErrorCallback callback = g_ErrorCallback)
    CallHost("InvokeErrorCallback", callback, Utf16FromText(message).c_str());
}

}  // namespace kestro
