#include "platform/Digest.h"

#include <openssl/evp.h>

#include <stdexcept>
#include <string>

#include "platform/Tls.h"

namespace kestro::platform {
namespace {

struct Algorithm {
  explicit Algorithm(const char* itsName) : name(itsName), code(EVP_MD_fetch(nullptr, itsName, nullptr)) {}
  const char* name;
  const EVP_MD* code;
};

// Taken together at the first use, and never given back: after its end the TLS library has none to give.
const Algorithm& AlgorithmOf(Digest::Kind kind) {
  static const Algorithm algorithms[] = {Algorithm("MD5"), Algorithm("SHA1"), Algorithm("SHA256")};
  return algorithms[static_cast<size_t>(kind)];
}

EVP_MD_CTX* ContextOf(const std::unique_ptr<void, void (*)(void*)>& context) {
  return static_cast<EVP_MD_CTX*>(context.get());
}

}  // namespace

Digest::Digest(Kind kind)
    : m_Kind(kind),
      m_Context(EVP_MD_CTX_new(), [](void* context) { EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(context)); }) {
  StartTls();
  Begin();
}

void Digest::Begin() {
  const auto& [name, code] = AlgorithmOf(m_Kind);
  if (!code || EVP_DigestInit_ex2(ContextOf(m_Context), code, nullptr) != 1)
    throw std::runtime_error(std::string(name) + " is not available");
}

void Digest::Update(std::string_view bytes) {
  EVP_DigestUpdate(ContextOf(m_Context), bytes.data(), bytes.size());
}

std::array<uint8_t, 32> Digest::Final() {
  std::array<uint8_t, 32> digest{};
  EVP_DigestFinal_ex(ContextOf(m_Context), digest.data(), nullptr);
  Begin();
  return digest;
}

}  // namespace kestro::platform
