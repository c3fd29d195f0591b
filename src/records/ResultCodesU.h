#pragma once

#include <cstdint>
#include <string>

#include "KestroDLL.h"

namespace kestro {

// "BX_NOT_FOUND" for a result of an export, in 32 bits or widened to 64; decimal for any other number, local
// order ids among them.
std::string GetResultCodeName(int64_t code);

}  // namespace kestro
