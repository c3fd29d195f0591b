#pragma once

#include <string_view>

namespace kestro {

// The text for a host that may keep it as long as it likes: nothing is freed, and equal texts are kept once.
// Not for texts of which there are ever new ones. From any thread.
const char16_t* KeepForHost(std::string_view text);

}  // namespace kestro
