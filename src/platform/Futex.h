#pragma once

#include <atomic>
#include <cstdint>

namespace kestro::platform {

// For locks. std::atomic::wait() gives the processor away several times before it sleeps: on a busy machine
// each time lasts until all others have had their turn, which is milliseconds.
void WaitWhile(const std::atomic<uint32_t>& word, uint32_t value);  // can end early, so look again
void WakeAll(const std::atomic<uint32_t>& word);

}  // namespace kestro::platform
