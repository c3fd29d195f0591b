#include "core/MessageDigest5.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <stdexcept>

#include "core/Text.h"

namespace kestro {
namespace {

EVP_MD_CTX* Context(const std::unique_ptr<void, void (*)(void*)>& context) {
  return static_cast<EVP_MD_CTX*>(context.get());
}

void Require(int opensslResult) {
  if (opensslResult != 1) throw std::runtime_error("MD5 is not available");
}

}  // namespace

TMD5::TMD5()
    : m_Context(EVP_MD_CTX_new(), [](void* context) { EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(context)); }) {
  Require(EVP_DigestInit_ex(Context(m_Context), EVP_md5(), nullptr));
}

void TMD5::Update(std::string_view bytes) {
  Require(EVP_DigestUpdate(Context(m_Context), bytes.data(), bytes.size()));
}

std::array<uint8_t, 16> TMD5::Final() {
  std::array<uint8_t, 16> digest{};
  Require(EVP_DigestFinal_ex(Context(m_Context), digest.data(), nullptr));
  Require(EVP_DigestInit_ex(Context(m_Context), EVP_md5(), nullptr));
  return digest;
}

std::string TMD5::AsString() { return fmt::format("{:02X}", fmt::join(Final(), "")); }

std::string TMD5::AsGUID() {
  std::string guid = AsString();
  for (const size_t position : {20, 16, 12, 8}) guid.insert(position, 1, '-');
  return '{' + guid + '}';
}

std::string MD5HexLower(std::string_view text) {
  TMD5 md5;
  md5.Update(AnsiFromText(text));
  return fmt::format("{:02x}", fmt::join(md5.Final(), ""));
}

}  // namespace kestro
