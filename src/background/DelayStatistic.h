#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>

namespace kestro {

// Counts work of the files thread that took a second or more, in classes that end at the longest.
void SendDelayStatistic(std::string_view strWork, int64_t elapsed,
                        std::chrono::seconds longest = std::chrono::seconds(10));

}  // namespace kestro
