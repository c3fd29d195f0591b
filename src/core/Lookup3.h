#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace kestro {

// Bob Jenkins' hash lookup3 ("hashlittle", burtleburtle.net/bob/c/lookup3.c). To hash several values, give
// the hash of one as the initial value of the next.
uint32_t Lookup3(const void* data, size_t size, uint32_t initial = 0);
uint32_t Lookup3Text(std::string_view text, uint32_t initial = 0);  // over its UTF-16 bytes

}  // namespace kestro
