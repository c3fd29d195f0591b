#pragma once

#include <atomic>

#include "platform/Thread.h"

namespace kestro {

// The window of the replay manager, where the results of replay requests go; 0 while there is none.
inline constinit std::atomic<platform::WindowId> g_ReplayManagerHandle{0};

}  // namespace kestro
