#pragma once

#include <cstdint>
#include <string>

// Fields of the routing link, written without the library.
namespace kestro::test {

template <class... T>
std::string Bytes(T... values) {  // little-endian
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
  return bytes;
}
// Texts behind a length of one byte, and of two.
inline std::string Short(const std::string& text) { return Bytes(static_cast<uint8_t>(text.size())) + text; }
inline std::string Text(const std::string& text) { return Bytes(static_cast<uint16_t>(text.size())) + text; }

}  // namespace kestro::test
