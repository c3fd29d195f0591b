#include "api/ApiErrorU.h"

#include <cxxabi.h>
#include <fmt/format.h>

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
  const TErrorCallback callback = g_ErrorCallback;
  if (!callback) return;
  try {
    callback(Utf16FromText(message).c_str());
  } catch (abi::__forced_unwind&) {
    throw;  // the host ends this thread
  } catch (...) {
    SilentExceptionText("InvokeErrorCallback: the host's callback threw");
  }
}

}  // namespace kestro
