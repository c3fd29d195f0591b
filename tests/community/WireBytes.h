/*
 * Builds byte strings from single values, copied as they lie in memory, and wraps them in the
 * frames that tests send or expect.
 */
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// Frames written by hand, field by field.
namespace kestro::test {

template <class T>
std::string Raw(T value) {
  std::string bytes(sizeof value, '\0');
  std::memcpy(bytes.data(), &value, sizeof value);
  return bytes;
}
inline std::string B(int value) { return Raw(static_cast<uint8_t>(value)); }
inline std::string W(size_t value) { return Raw(static_cast<uint16_t>(value)); }
inline std::string I(int32_t value) { return Raw(value); }
inline std::string L(int64_t value) { return Raw(value); }
inline std::string D(double value) { return Raw(value); }
inline std::string T(std::string_view text) { return W(text.size()) + std::string(text); }
// The length counts the whole frame: 5 is the start byte, the id, the length itself and the end
// byte, so 10 bytes of fields give 15.
inline std::string Frame(int id, const std::string& fields) {
  return B(2) + B(id) + W(fields.size() + 5) + fields + B(3);
}
// An entry that begins with its length.
inline std::string Entry(const std::string& fields) { return W(fields.size() + 2) + fields; }

}  // namespace kestro::test
