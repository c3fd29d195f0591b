#pragma once

#include <cxxabi.h>

#include <cstdint>
#include <exception>
#include <stdexcept>
#include <string_view>
#include <type_traits>

#include "KestroDLL.h"
#include "platform/Thread.h"

// What all exports have in common. One reads like this:
//
//   int32_t KCALL SetEnabledHistOrder(int32_t bEnabled) {
//     return Export("ConnectorLibrary.SetEnabledHistOrder", [&] {
//       const TSessionLease session(TSessionState::Started);
//       g_ConnectorThread.load()->m_bEnabledHistOrder = bEnabled != 0;
//       return BX_OK;
//     });
//   }
namespace kestro {

// Thrown by an export's checks: what it answers.
struct TResultCode {
  int32_t nCode;
};

// How far the session has come. While it ends, the host still hears of its last requests, and may read what
// became of them.
enum class TSessionState : uint32_t { None, Ending, Started, Initialized };

// While one lives, the session and its managers do not end. Throws BX_NOT_INITIALIZED when the session is not
// as far as the export needs it. Call no code of the host meanwhile: it may want to end the session.
class TSessionLease {
 public:
  explicit TSessionLease(TSessionState needed = TSessionState::Initialized);
  ~TSessionLease();
  TSessionLease(const TSessionLease&) = delete;
  TSessionLease& operator=(const TSessionLease&) = delete;
};

// For an export that only reads: a callback gets an answer while the session ends, too.
class TReadingLease final : public TSessionLease {
 public:
  explicit TReadingLease(TSessionState needed = TSessionState::Initialized);
};

TSessionState GetSessionState();
// For the connector thread. Ending and None: also waits until no export uses the session any more.
void SetSessionState(TSessionState state);

// How a failure is told. HandleApiException is the other way: it also calls the host's error callback.
using TFailureReport = void (*)(std::string_view context, const std::exception& error);
void LogExportFailure(std::string_view context, const std::exception& error);

// Runs the body of an export. Nothing that is thrown inside reaches the host: it gets a result code, or null
// from an export that returns a pointer.
template <class Result = int32_t, class Body>
Result Export(std::string_view context, Body&& body, TFailureReport report = LogExportFailure) {
  int32_t code = BX_INTERNAL_ERROR;
  try {
    if (platform::ThreadsAreLost()) throw TResultCode{BX_NOT_INITIALIZED};  // this process was forked
    return body();
  } catch (const TResultCode& result) {
    code = result.nCode;
  } catch (abi::__forced_unwind&) {
    throw;  // the host ends this thread
  } catch (const std::exception& error) {
    report(context, error);
  } catch (...) {
    report(context, std::runtime_error("Unknown exception"));
  }
  if constexpr (std::is_pointer_v<Result>) {
    return nullptr;
  } else {
    return code;
  }
}

}  // namespace kestro
