#pragma once

#include <string>
#include <string_view>

#include "core/BrevantiComponentsExceptionU.h"
#include "logging/LogU.h"

namespace kestro {

// Calls a callback of the host; null is none. What it throws ends here, in a log line that begins with
// `where`. Load the pointer once, since the host may change it at any time, and hold no lock.
template <class Callback, class... Arguments>
void CallHost(std::string_view where, Callback callback, Arguments... arguments) {
  if (!callback) return;
  platform::Guard([&] { callback(arguments...); },
                  [&] { LogError(std::string(where) + ": " + CurrentExceptionText()); });
}

}  // namespace kestro
