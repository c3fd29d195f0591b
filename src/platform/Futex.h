#pragma once

#include <atomic>
#include <cstdint>

namespace kestro::platform {

// For locks that serve one after the other: who waits for his number sleeps until it comes. With
// std::atomic::wait() each new number wakes them all, and each gives the processor away several times before
// he sleeps again: on a busy machine that takes milliseconds.
void WaitFor(const std::atomic<uint32_t>& word, uint32_t value);
void Wake(const std::atomic<uint32_t>& word, uint32_t value);  // who waits for it

}  // namespace kestro::platform
