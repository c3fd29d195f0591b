#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// Blocks that are compressed as one zlib stream each: parts of frames and of files.
namespace kestro {

// Nothing when the stream is damaged or cut, or holds more than the limit. What follows its end is ignored.
std::optional<std::string> Inflate(std::string_view data, size_t limit = size_t{64} << 20);

// Levels go from 1 (fast) to 9 (small).
std::string Deflate(std::string_view data, int level);

}  // namespace kestro
