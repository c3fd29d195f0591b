#pragma once

#include <cstdint>
#include <string>

namespace kestro {

// The numbers of all messages between threads and windows: `constexpr uint32_t WM_CLOCK = 1122;` and so on.
#define KESTRO_NAMED_MESSAGE(number, constant, name) \
  inline constexpr uint32_t constant = static_cast<uint32_t>(number);
#include "core/WindowMessages.inc"

// The name as logs show it; the decimal number for a message without one.
std::string GetWindowMessageName(int32_t message);

}  // namespace kestro
