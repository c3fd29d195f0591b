#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <typeinfo>
#include <utility>

#include "platform/Guard.h"

namespace kestro {

enum class TExceptionReportKind : uint8_t {
  rkException = 0,
  rkCriticalException = 1,
  rkFeedback = 2,
  rkBugReport = 3,
  rkInformation = 4,
};

std::string_view ExceptionReportKindToStr(TExceptionReportKind kind);

// The object that failed, or none: reports need no more of it than its class.
class TSender {
 public:
  constexpr TSender(std::nullptr_t) {}  // NOLINT(google-explicit-constructor)
  template <class T>
  TSender(const T* object)
      : m_Type(object ? &typeid(*object) : nullptr) {}  // NOLINT(google-explicit-constructor)
  const std::type_info* Type() const { return m_Type; }

 private:
  const std::type_info* m_Type = nullptr;
};

// The plain name of a class, without its namespace. "NIL" for none.
std::string_view ClassName(TSender sender);

// Through this slot the low-level code reports its failures without knowing the reporting machinery.
using TExceptionReportHandler = void (*)(TSender sender, std::string_view text, TExceptionReportKind kind);
void SetExceptionReportHandler(TExceptionReportHandler handler);
void ReportComponentException(TSender sender, std::string_view text,
                              TExceptionReportKind kind = TExceptionReportKind::rkException);

// The message of the exception now being handled; call it inside a catch block.
std::string CurrentExceptionText();

// Runs the function. What it throws is reported as the context followed by the exception's message; the
// answer is false then.
template <class Function>
bool CallReported(TSender sender, std::string_view context, Function&& function) {
  return platform::Guard(
      function, [&] { ReportComponentException(sender, std::string(context) + CurrentExceptionText()); });
}

}  // namespace kestro
