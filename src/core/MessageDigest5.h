#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/Digest.h"

// MD5, for keys and check values only: it protects nothing.
namespace kestro {

class TMD5 final {
 public:
  void Update(std::string_view bytes) { m_Digest.Update(bytes); }

  // Each of these ends the message; the next Update() begins a new one.
  std::array<uint8_t, 16> Final();
  std::string AsString();  // 32 hexadecimal digits in upper case
  std::string AsGUID();    // the same as {8-4-4-4-12}

 private:
  platform::Digest m_Digest{platform::Digest::Kind::MD5};
};

// Of the text in Windows-1252, in lower case.
std::string MD5HexLower(std::string_view text);

}  // namespace kestro
