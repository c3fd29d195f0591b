#pragma once

#include <cxxabi.h>

#include <utility>

namespace kestro::platform {

// Runs the function. When it throws, `report` is called while the exception is being handled, and the answer
// is false. A thread that is made to end in there, as hosts end theirs, unwinds through here: that is no
// failure, and whoever swallowed it would end the process.
template <class Function, class Report>
[[gnu::no_sanitize("undefined")]]  // such an unwinding has no object, and the handler a reference to it
bool Guard(Function&& function, Report&& report) {
  try {
    std::forward<Function>(function)();
    return true;
  } catch (const abi::__forced_unwind&) {
    throw;
  } catch (...) {
    std::forward<Report>(report)();
    return false;
  }
}

}  // namespace kestro::platform
