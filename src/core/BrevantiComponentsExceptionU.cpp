/*
 * Passes reports of exceptions to one handler for the whole process and supplies their texts: the
 * plain class name of a sender, the title of a kind and the message of the exception being
 * handled. The handler and the cache of names are shared by threads, the first as an atomic, the
 * second under a mutex.
 */
#include "core/BrevantiComponentsExceptionU.h"

#include <cxxabi.h>

#include <atomic>
#include <cstdlib>
#include <exception>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <typeindex>

#include "core/NoDestroy.h"

namespace kestro {
namespace {

constinit std::atomic<TExceptionReportHandler> g_ExceptionReportHandler = nullptr;

// "kestro::(anonymous namespace)::TFoo<kestro::TBar>" gives "TFoo<kestro::TBar>".
std::string PlainName(const std::type_info& type) {
  // The demangler allocates with malloc, hence free; when it fails, the mangled name is used.
  const std::unique_ptr<char, decltype(&std::free)> demangled(
      abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr), &std::free);
  const std::string name = demangled ? demangled.get() : type.name();
  // Searching back from the first "<" skips separators within template arguments.
  const size_t separator = name.rfind("::", name.find('<'));
  return separator == std::string::npos ? name : name.substr(separator + 2);
}

}  // namespace

std::string_view ExceptionReportKindToStr(TExceptionReportKind kind) {
  switch (kind) {
    case TExceptionReportKind::rkException:
      return "Exception";
    case TExceptionReportKind::rkCriticalException:
      return "Critical Exception";
    case TExceptionReportKind::rkFeedback:
      return "Feedback";
    case TExceptionReportKind::rkBugReport:
      return "Bug report";
    case TExceptionReportKind::rkInformation:
      break;
  }
  return "Unknown";
}

std::string_view ClassName(TSender sender) {
  if (!sender.Type()) return "NIL";
  static constinit std::mutex mutex;
  static constinit NoDestroy<std::unique_ptr<std::map<std::type_index, std::string>>> names;
  std::lock_guard lock(mutex);
  if (!*names) *names = std::make_unique<std::map<std::type_index, std::string>>();
  // Names are added once and never erased, and map nodes stay in place, so the returned view
  // outlives the lock.
  auto [name, isNew] = (*names)->try_emplace(*sender.Type());
  if (isNew) name->second = PlainName(*sender.Type());
  return name->second;
}

void SetExceptionReportHandler(TExceptionReportHandler handler) { g_ExceptionReportHandler = handler; }

void ReportComponentException(TSender sender, std::string_view text, TExceptionReportKind kind) {
  // Loaded once, so the pointer tested is the one called; without a handler the report is dropped.
  if (const auto handler = g_ExceptionReportHandler.load()) handler(sender, text, kind);
}

std::string CurrentExceptionText() {
  try {
    // Rethrows to learn the type, so call it only while an exception is being handled; otherwise
    // this ends the program.
    throw;
  } catch (const std::exception& error) {
    return error.what();
  } catch (...) {
    return "unknown exception";
  }
}

}  // namespace kestro
