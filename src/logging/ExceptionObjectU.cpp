#include "logging/ExceptionObjectU.h"

#include "logging/LogU.h"

namespace kestro {

void TExceptionObject::SilentException(TSender, std::string_view text, TExceptionReportKind) noexcept {
  // A logger that fails reports through here again.
  static thread_local bool reporting = false;
  if (reporting) return;
  reporting = true;
  try {
    LogError(text);
  } catch (...) {  // NOLINT(bugprone-empty-catch): there is nobody left to tell
  }
  reporting = false;
}

void SilentExceptionText(std::string_view text) noexcept { TExceptionObject::SilentException(nullptr, text); }

}  // namespace kestro
