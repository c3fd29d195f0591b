#pragma once

#include <atomic>

namespace kestro {

// Listens on the calling thread, the connector's, to what the market-data server says of its time:
// WM_TIMEZONE_SERVER brings its time zone in wParam. With each WM_CLOCK, every few seconds, it looks whether
// the calculation thread is stuck. Does nothing when there is one already.
void CreateClockManager();
void DestroyClockManager();

// The host's callback for a change of the server's time zone; null: none.
inline constinit std::atomic<void (*)()> g_TimeZoneChangedCallback = nullptr;

}  // namespace kestro
