#pragma once

#include <openssl/ssl.h>

#include <cstddef>
#include <memory>
#include <string>

#include "platform/Socket.h"

// Private to src/platform: the client's side of TLS, and the one set of rules for it.
namespace kestro::platform {

// Lives around each use of the TLS library. False once the process exits: leave the library alone then, since
// it may clean up, because the host used it before we could say no, while threads of ours still run.
class TlsUse final {
 public:
  TlsUse();
  ~TlsUse();
  TlsUse(const TlsUse&) = delete;
  TlsUse& operator=(const TlsUse&) = delete;
  explicit operator bool() const { return m_Allowed; }

 private:
  const bool m_Allowed;
};
void StartTls();  // before the first use

// Frees an object of the TLS library, or of one that uses it. At the exit of the process it stays as it is.
template <auto free>
struct FreeTls {
  void operator()(auto* object) const {
    const TlsUse use;
    if (use) free(object);
  }
};

using TlsContext = std::unique_ptr<SSL_CTX, FreeTls<SSL_CTX_free>>;

// Trusts the system's authorities (SSL_CERT_FILE and SSL_CERT_DIR name others), wants TLS 1.2 or later and
// security level 2, never renegotiates.
void SetTlsRules(SSL_CTX* context);
TlsContext MakeTlsContext();  // null when the process exits

// What one step on a connection came to.
struct Progress {
  enum Kind { Done, Blocked, Ended, Failed } kind = Done;
  size_t bytes = 0;
  int systemError = 0;  // when Failed: errno, 0 when the system was not the cause
};

// TLS on a connected descriptor that does not block; the descriptor stays the caller's. When the process
// exits, every step fails.
class TlsStream final {
 public:
  // The peer has to show a certificate for the name, or the address.
  TlsStream(SSL_CTX* context, int descriptor, const std::string& expectedName);
  TlsStream(const TlsStream&) = delete;
  TlsStream& operator=(const TlsStream&) = delete;

  Progress Handshake();
  Progress Read(void* buffer, size_t size);
  // One record at most. After Blocked the peer has nothing of it, and the same bytes have to come again.
  Progress Write(const void* data, size_t size);
  void SendEnd();  // tells the peer that nothing follows

  bool WantsToWrite() const;                              // what the last Blocked waits for
  const TlsPeer& Peer() const { return m_Peer; }          // complete after the handshake
  const std::string& Errors() const { return m_Errors; }  // a line each

 private:
  Progress Result(int answer, size_t bytes);

  Progress Exiting();

  std::unique_ptr<SSL, FreeTls<SSL_free>> m_Ssl;
  TlsPeer m_Peer;
  std::string m_Errors;
  size_t m_Waiting = 0;  // bytes of the record that was blocked
};

}  // namespace kestro::platform
