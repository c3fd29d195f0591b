#include "api/ExportFrameU.h"

#include <atomic>
#include <string>

#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

// The state in the two highest bits and the number of leases below them: one word, so that a lease is never
// given for a state that has just passed.
constexpr int kStateShift = 30;
constexpr uint32_t kLeases = (1u << kStateShift) - 1;
constinit std::atomic<uint32_t> g_Session{0};

bool IsLastCallback() {
  return GetSessionState() == TSessionState::Ending && platform::CurrentThreadId() == g_hConnectorThread;
}

}  // namespace

TSessionLease::TSessionLease(TSessionState needed) {
  uint32_t session = g_Session;
  do {
    if (session >> kStateShift < static_cast<uint32_t>(needed)) throw TResultCode{BX_NOT_INITIALIZED};
  } while (!g_Session.compare_exchange_weak(session, session + 1));
}

TSessionLease::~TSessionLease() {
  if ((--g_Session & kLeases) == 0) g_Session.notify_all();
}

TReadingLease::TReadingLease(TSessionState needed)
    : TSessionLease(IsLastCallback() ? TSessionState::Ending : needed) {}

TSessionState GetSessionState() { return static_cast<TSessionState>(g_Session >> kStateShift); }

void SetSessionState(TSessionState state) {
  const uint32_t bits = static_cast<uint32_t>(state) << kStateShift;
  uint32_t session = g_Session;
  while (!g_Session.compare_exchange_weak(session, (session & kLeases) | bits)) {
  }
  if (state >= TSessionState::Started) return;
  while (((session = g_Session) & kLeases) != 0) g_Session.wait(session);
}

void LogExportFailure(std::string_view context, const std::exception& error) {
  LogError(std::string(context) + " : ERROR=" + error.what());
}

}  // namespace kestro
