#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

// MD5, for keys and check values only: it protects nothing.
namespace kestro {

class TMD5 final {
 public:
  TMD5();
  void Update(std::string_view bytes);

  // Each of these ends the message; the next Update() begins a new one.
  std::array<uint8_t, 16> Final();
  std::string AsString();  // 32 hexadecimal digits in upper case
  std::string AsGUID();    // the same as {8-4-4-4-12}

 private:
  std::unique_ptr<void, void (*)(void*)> m_Context;
};

// Of the text in Windows-1252, in lower case.
std::string MD5HexLower(std::string_view text);

}  // namespace kestro
