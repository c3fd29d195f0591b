/*
 * Encrypts small secrets with AES-256-GCM under a key kept in the user's configuration folder, and
 * wipes secret texts held in memory. ProtectSecret and UnprotectSecret share one layout: 12 nonce
 * bytes, 16 tag bytes, then the encrypted bytes. Both hold a TlsUse while they work and get the
 * key from UserKey. A failed OpenSSL call throws through Require, but a tag that doesn't match
 * gives an empty optional.
 */
#include "platform/Secrets.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <chrono>
#include <memory>
#include <stdexcept>

#include "platform/Files.h"
#include "platform/Tls.h"

namespace kestro::platform {
namespace {

constexpr size_t kKeySize = 32, kNonceSize = 12, kTagSize = 16;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

Cipher NewCipher() { return {EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free}; }

unsigned char* Bytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }
const unsigned char* Bytes(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

void Require(int opensslResult) {
  if (opensslResult != 1) throw std::runtime_error("Encryption failed");
}

std::string RandomBytes(size_t count) {
  std::string bytes(count, '\0');
  Require(RAND_bytes(Bytes(bytes), static_cast<int>(count)));
  return bytes;
}

// The user's key, made at its first use.
std::string UserKey() {
  const std::string folder = UserConfigFolder(), path = folder + "Secrets.key";
  CreateFolders(folder);
  // Locked before the read, so that two first uses don't each make a key and leave one side's
  // secrets unreadable.
  File lock(path, File::Access::Append);
  lock.Lock(std::chrono::seconds(10));
  std::string key = ReadWholeFile(path);
  if (key.size() != kKeySize) {
    key = RandomBytes(kKeySize);
    WriteWholeFile(path, key);
  }
  return key;
}

}  // namespace

void Wipe(std::string& text) {
  // Growing to the capacity doesn't reallocate, so the cleanse below reaches the whole buffer.
  text.resize(text.capacity());  // what it held before, too
  OPENSSL_cleanse(text.data(), text.size());
  text.clear();
}

// The unused int keeps this apart from the public template. An empty secret leaves the pointer
// null, which Reveal() shows as an empty view.
SecretText::SecretText(std::string_view secret, int) {
  if (secret.empty()) return;
  m_pText = std::shared_ptr<std::string>(new std::string(secret), [](std::string* text) {
    Wipe(*text);
    delete text;
  });
}

// The result is the nonce, the tag and the encrypted bytes.
std::string ProtectSecret(std::string_view secret) {
  const TlsUse use;
  if (!use) throw std::runtime_error("The program is ending");
  // GCM must not see the same nonce twice under one key, hence a new one per call.
  const std::string key = UserKey(), nonce = RandomBytes(kNonceSize);
  std::string encrypted(secret.size(), '\0'), tag(kTagSize, '\0');
  const Cipher cipher = NewCipher();
  int size = 0;
  Require(EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(nonce)));
  Require(EVP_EncryptUpdate(cipher.get(), Bytes(encrypted), &size, Bytes(secret),
                            static_cast<int>(secret.size())));
  Require(EVP_EncryptFinal_ex(cipher.get(), nullptr, &size));
  Require(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, kTagSize, tag.data()));
  return nonce + tag + encrypted;
}

std::optional<std::string> UnprotectSecret(std::string_view protectedBytes) {
  // 28 bytes is the least: nonce and tag of an empty secret.
  if (protectedBytes.size() < kNonceSize + kTagSize) return std::nullopt;
  const TlsUse use;
  if (!use) throw std::runtime_error("The program is ending");
  const std::string key = UserKey();
  std::string tag(protectedBytes.substr(kNonceSize, kTagSize));
  const std::string_view encrypted = protectedBytes.substr(kNonceSize + kTagSize);
  std::string secret(encrypted.size(), '\0');
  const Cipher cipher = NewCipher();
  int size = 0;
  Require(EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(protectedBytes)));
  Require(EVP_DecryptUpdate(cipher.get(), Bytes(secret), &size, Bytes(encrypted),
                            static_cast<int>(encrypted.size())));
  Require(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, kTagSize, tag.data()));
  // The tag is checked here; until then the decrypted text is unverified.
  if (EVP_DecryptFinal_ex(cipher.get(), nullptr, &size) != 1) return std::nullopt;
  return secret;
}

}  // namespace kestro::platform
