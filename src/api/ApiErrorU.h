#pragma once

#include <atomic>
#include <exception>
#include <string_view>

#include "KestroDLL.h"

// How an export that failed tells the host.
namespace kestro {

// The two callbacks that outlive a session. Copy the pointer before you test and call it.
extern std::atomic<TErrorCallback> g_ErrorCallback;
extern std::atomic<TInitializedCallback> g_InitializedCallback;

// Reports what an export caught and hands the message to the host's error callback, on this thread. The
// context names the export: "ConnectorLibraryU.SendOrder". Hold no lock.
void HandleApiException(std::string_view context, const std::exception& error);

void InvokeErrorCallback(std::string_view message);

}  // namespace kestro
