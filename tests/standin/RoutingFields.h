#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "standin/StandInMarketData.h"

// Fields of the routing link, as its servers write them.
namespace kestro::standin {

template <class T>
std::string Raw(T value) {
  std::string bytes(sizeof value, '\0');
  std::memcpy(bytes.data(), &value, sizeof value);
  return bytes;
}
inline std::string Byte(int value) { return std::string(1, static_cast<char>(value)); }
inline std::string Text(std::string_view text) {
  return Byte(static_cast<int>(text.size())) + std::string(text);
}
inline double Days(Moment time) { return static_cast<double>(time) / 86'400'000; }
inline std::string Date(Moment time) { return Raw(Days(time)); }

}  // namespace kestro::standin
