#pragma once

#include <string_view>

#include "core/BrevantiComponentsExceptionU.h"

namespace kestro {

// The one entry for failures. Every handler catches its own exceptions and hands them here.
class TExceptionObject {
 public:
  // Never throws, never shows anything, never blocks for long. The text reads
  // "Class.Method : context Error=" + the exception's message.
  static void SilentException(TSender sender, std::string_view text,
                              TExceptionReportKind kind = TExceptionReportKind::rkException) noexcept;
};

void SilentExceptionText(std::string_view text) noexcept;

}  // namespace kestro
