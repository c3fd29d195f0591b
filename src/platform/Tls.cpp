#include "platform/Tls.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <new>
#include <thread>

#include "platform/Thread.h"

namespace kestro::platform {
namespace {

constinit std::atomic<int> g_Users{0};
constinit std::atomic<bool> g_Exiting{false};

// Runs before the TLS library's own clean-up. Each use is short; should one hang, the exit goes on.
void AwaitUsersAtExit() {
  g_Exiting = true;
  if (ThreadsAreLost()) return;
  for (int waits = 0; waits < 1000 && g_Users > 0; ++waits) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

std::string OneLine(const X509_NAME* name) {
  const std::unique_ptr<char, void (*)(char*)> text(X509_NAME_oneline(name, nullptr, 0),
                                                    [](char* line) { OPENSSL_free(line); });
  return text ? text.get() : "";
}

// Called for each certificate that is checked; keeps the chain and the first fault for the logs.
int OnCertificate(int good, X509_STORE_CTX* store) {
  const auto* ssl =
      static_cast<SSL*>(X509_STORE_CTX_get_ex_data(store, SSL_get_ex_data_X509_STORE_CTX_idx()));
  auto& peer = *static_cast<TlsPeer*>(SSL_get_app_data(ssl));
  if (peer.chain.empty()) {
    const STACK_OF(X509)* sent = X509_STORE_CTX_get0_untrusted(store);
    for (int i = 0; i < sk_X509_num(sent); ++i) {
      const X509* certificate = sk_X509_value(sent, i);
      peer.chain.push_back(
          {OneLine(X509_get_issuer_name(certificate)), OneLine(X509_get_subject_name(certificate)), {}});
    }
  }
  if (good || peer.error != 0) return good;
  peer.error = X509_STORE_CTX_get_error(store);
  peer.errorText = X509_verify_cert_error_string(peer.error);
  const auto depth = static_cast<size_t>(X509_STORE_CTX_get_error_depth(store));
  if (depth < peer.chain.size()) peer.chain[depth].verifyError = peer.errorText;
  return good;
}

std::string TakeErrors() {
  std::string lines;
  while (const unsigned long error = ERR_get_error()) {
    char line[256];
    ERR_error_string_n(error, line, sizeof line);
    if (!lines.empty()) lines += '\n';
    lines += line;
  }
  return lines;
}

}  // namespace

TlsUse::TlsUse() : m_Allowed((++g_Users, !g_Exiting)) {}
TlsUse::~TlsUse() { --g_Users; }

void StartTls() {
  [[maybe_unused]] static const bool started = [] {
    // Takes effect only in the process's very first call.
    OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr);
    return std::atexit(AwaitUsersAtExit) == 0;
  }();
}

namespace {

// Read once: that takes longer than a handshake.
X509_STORE* TrustedAuthorities() {
  static X509_STORE* const store = [] {
    X509_STORE* const authorities = X509_STORE_new();
    if (!authorities) throw std::bad_alloc();
    X509_STORE_set_default_paths(authorities);
    return authorities;
  }();
  return store;
}

}  // namespace

void SetTlsRules(SSL_CTX* context) {
  SSL_CTX_set1_cert_store(context, TrustedAuthorities());
  SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
  SSL_CTX_set_security_level(context, 2);
  SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_COMPRESSION);
}

TlsContext MakeTlsContext() {
  const TlsUse use;
  if (!use) return nullptr;
  TlsContext context(SSL_CTX_new(TLS_client_method()));
  if (!context) throw std::bad_alloc();
  SetTlsRules(context.get());
  SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, OnCertificate);
  // Frames carry their own lengths, so a peer that just hangs up has ended the stream well enough.
  SSL_CTX_set_options(context.get(), SSL_OP_IGNORE_UNEXPECTED_EOF);
  SSL_CTX_set_mode(context.get(), SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
  SSL_CTX_set_read_ahead(context.get(), 1);  // whole records in one system call
  return context;
}

TlsStream::TlsStream(SSL_CTX* context, int descriptor, const std::string& expectedName) {
  const TlsUse use;
  if (!use || !context) return;
  m_Ssl.reset(SSL_new(context));
  if (!m_Ssl) throw std::bad_alloc();
  SSL* ssl = m_Ssl.get();
  SSL_set_app_data(ssl, &m_Peer);
  SSL_set_fd(ssl, descriptor);  // writing to a lost peer raises SIGPIPE, which our threads do not take
  SSL_set_connect_state(ssl);
  X509_VERIFY_PARAM* rules = SSL_get0_param(ssl);
  if (!X509_VERIFY_PARAM_set1_ip_asc(rules, expectedName.c_str())) {
    X509_VERIFY_PARAM_set_hostflags(rules, X509_CHECK_FLAG_NO_PARTIAL_WILDCARDS);
    if (expectedName.starts_with('.') ||
        !X509_VERIFY_PARAM_set1_host(rules, expectedName.data(), expectedName.size())) {
      // Without a name to check, any trusted certificate would do; with a point before it, that of any host
      // below.
      m_Peer.error = X509_V_ERR_HOSTNAME_MISMATCH;
      m_Peer.errorText = "no host can have this name";
    }
    SSL_set_tlsext_host_name(ssl, expectedName.c_str());
  }
}

Progress TlsStream::Exiting() {
  m_Errors = "the program is ending";
  return {Progress::Failed};
}

Progress TlsStream::Handshake() {
  const TlsUse use;
  Progress progress{Progress::Failed};
  if (!use || !m_Ssl) {
    progress = Exiting();
  } else if (m_Peer.error == 0) {
    ERR_clear_error();
    progress = Result(SSL_do_handshake(m_Ssl.get()), 0);
  }
  if (progress.kind == Progress::Ended || progress.kind == Progress::Failed) {
    if (m_Peer.error == 0) m_Peer.error = kSocketHandshakeFailed;
    if (m_Peer.errorText.empty()) m_Peer.errorText = m_Errors.empty() ? "connection closed" : m_Errors;
  }
  return progress;
}

Progress TlsStream::Read(void* buffer, size_t size) {
  const TlsUse use;
  if (!use) return Exiting();
  ERR_clear_error();
  size_t bytes = 0;
  const int answer = SSL_read_ex(m_Ssl.get(), buffer, size, &bytes);
  return Result(answer, bytes);
}

// Given more than the record that was blocked, OpenSSL goes on to the next one. Where that is blocked, too,
// it doesn't say that the first has left: orders would count as unsent that the server executes.
Progress TlsStream::Write(const void* data, size_t size) {
  const TlsUse use;
  if (!use) return Exiting();
  ERR_clear_error();
  size_t bytes = 0;
  if (m_Waiting == 0) m_Waiting = std::min<size_t>(size, SSL3_RT_MAX_PLAIN_LENGTH);
  const int answer = SSL_write_ex(m_Ssl.get(), data, m_Waiting, &bytes);
  const Progress progress = Result(answer, bytes);
  if (progress.kind != Progress::Blocked) m_Waiting = 0;
  return progress;
}

void TlsStream::SendEnd() {
  const TlsUse use;
  if (!use) return;
  ERR_clear_error();
  SSL_shutdown(m_Ssl.get());
  ERR_clear_error();
}

bool TlsStream::WantsToWrite() const { return SSL_want_write(m_Ssl.get()); }

Progress TlsStream::Result(int answer, size_t bytes) {
  if (answer > 0) return {Progress::Done, bytes};
  const int systemError = errno;
  switch (SSL_get_error(m_Ssl.get(), answer)) {
    case SSL_ERROR_WANT_READ:
    case SSL_ERROR_WANT_WRITE:
      return {Progress::Blocked};
    case SSL_ERROR_ZERO_RETURN:
      return {Progress::Ended};
    case SSL_ERROR_SYSCALL:
      if (systemError == 0) return {Progress::Ended};
      return {Progress::Failed, 0, systemError};
    default:
      m_Errors = TakeErrors();
      return {Progress::Failed};
  }
}

}  // namespace kestro::platform
