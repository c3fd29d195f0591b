#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// Names to addresses, without holding up the thread that asks.
namespace kestro::platform {

using LookupId = uint64_t;  // never reused; 0 is none

// Addresses as texts, IPv4 first; never an all-zero one. Empty: the name is not resolved.
using Addresses = std::vector<std::string>;

// Calls `done` on the calling thread's loop (for a host thread: on the home thread's). An address stands for
// itself.
LookupId StartLookup(const std::string& host, std::function<void(const Addresses&)> done);
// After this call, on the thread that asked, `done` does not run any more.
void CancelLookup(LookupId lookup);

// Waits for the answer, at most so long and only while it is wanted.
Addresses LookUp(const std::string& host, std::chrono::milliseconds limit,
                 const std::function<bool()>& wanted = nullptr);

// Waits until no look-up runs, at most so long. One that the system holds up ends later, on its own.
void WaitForLookups(std::chrono::milliseconds limit);

}  // namespace kestro::platform
