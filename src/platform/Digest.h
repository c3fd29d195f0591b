#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string_view>

namespace kestro::platform {

// The digest of some bytes. It also works while the process exits, whoever has ended the TLS library by then.
class Digest final {
 public:
  enum class Kind : uint8_t { MD5, SHA1, SHA256 };  // of 16, 20 and 32 bytes

  explicit Digest(Kind kind);  // throws a std::runtime_error where the system forbids that kind
  void Update(std::string_view bytes);
  std::array<uint8_t, 32> Final();  // with zeros at its end; the next Update() begins anew

 private:
  void Begin();

  const Kind m_Kind;
  const std::unique_ptr<void, void (*)(void*)> m_Context;
};

}  // namespace kestro::platform
