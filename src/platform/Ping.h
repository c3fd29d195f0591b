#pragma once

#include <functional>
#include <string>

#include "platform/Thread.h"

namespace kestro::platform {

// Sends one echo request to an IPv6 address. `done` runs on the thread's loop with the number of replies (1
// or 0) and, without one, the reason.
void StartPing(ThreadId thread, const std::string& address,
               std::function<void(int replies, const std::string& error)> done);

}  // namespace kestro::platform
