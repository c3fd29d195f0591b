#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/Proxy.h"

// A TCP connection, with or without TLS and a proxy, that reports through events on its thread's loop.
namespace kestro::platform {

// Numbered as the logs know them.
enum class SocketState : uint8_t { Connecting = 3, Connected = 5, Closed = 8 };

// Errors are the classical socket numbers on every system; 0 is none.
constexpr int kSocketNotPermitted = 10013;  // the proxy refuses the user or the target
constexpr int kSocketNoAddress = 10049;     // the name or address is empty or all zero, or the port is 0
constexpr int kSocketAborted = 10053;       // Abort(), or closed with data that could not leave in time
constexpr int kSocketReset = 10054;         // by the peer
constexpr int kSocketTimedOut = 10060;
constexpr int kSocketRefused = 10061;
constexpr int kSocketHostNotFound = 11001;     // the name does not resolve
constexpr int kSocketHandshakeFailed = 20000;  // the TLS handshake, see TlsPeer

// Where the next Connect() goes.
struct SocketTarget {
  std::string host;  // a name or an address
  uint16_t port = 0;
  bool tls = false;
  // The name (or address) that the peer's certificate has to carry; empty: the host.
  std::string expectedName = {};
  Proxy proxy = {};
};

struct TlsCertificate {
  std::string issuer;  // in the one-line form, as the subject
  std::string subject;
  std::string verifyError;  // empty: nothing wrong with this one
};

// What a TLS handshake ended with.
struct TlsPeer {
  int error = 0;  // 0: the peer is trusted; else the check's verdict (62: a certificate for another
                  // name) or, when the check was not the cause, kSocketHandshakeFailed
  std::string errorText;
  std::vector<TlsCertificate> chain;  // as the peer sent it, its own certificate first; may be empty
};

// Events come from the loop, never from inside the call that causes them. Each successful Connect() is
// followed by exactly one of these rows:
//   connected(error)                                     nothing else: the attempt failed, the state is
//   Closed closed(error)                                        the owner closed it while it was connecting
//   connected(0), data..., closed(error)
//   connected(0), handshakeDone(ok), data..., closed(error)
//   connected(0), handshakeDone(failed), closed(error)
// An event may close, abort, reconnect or destroy the socket.
struct SocketEvents {
  std::function<void(int error)> connected = nullptr;
  std::function<void(const TlsPeer& peer)> handshakeDone = nullptr;
  // Application data waits: take some with Receive(). The next event comes after that, when more is there.
  std::function<void()> data = nullptr;
  std::function<void(int error)> closed = nullptr;  // 0: closed in order, by either side

  // The name of the target, or of its proxy, is resolved: the connection begins.
  std::function<void()> dialling = nullptr;
  // For logs.
  std::function<void(SocketState before, SocketState now)> stateChanged = nullptr;
  // The proxy's answer, before `connected`: the HTTP status or the SOCKS reply, and what is known beyond it.
  std::function<void(int code, const std::string& text)> proxyAnswered = nullptr;
  // What another event threw; the socket then closes as by CloseDelayed(). Unset: the uncaught handler.
  std::function<void(std::exception_ptr error)> failed = nullptr;
};

// Lives on the thread that made it, which needs a message queue; every call comes from there.
class Socket final {
 public:
  static constexpr std::chrono::milliseconds kCloseLimit{1000};

  explicit Socket(SocketEvents events);
  // Closes at once, without an event.
  ~Socket();
  Socket(const Socket&) = delete;
  Socket& operator=(const Socket&) = delete;

  // Takes effect at the next Connect().
  void SetTarget(SocketTarget target);
  const SocketTarget& Target() const;

  // Starts an attempt; it has no time limit of its own. False, and no event, unless the state is Closed.
  bool Connect();

  // Takes the whole text or nothing, and answers how much: 0 when the socket is not connected, is closing, or
  // has too much waiting. Small texts leave at once; before the end of the TLS handshake they wait inside.
  size_t Send(std::string_view data);
  // Takes up to `size` bytes of application data; 0 when there are none. The peer's end of the connection is
  // told after all that came before it has been taken.
  size_t Receive(void* buffer, size_t size);

  // Closes in order after what was sent has left, or at the limit. Nothing can be sent and no data event
  // comes any more; the state changes with the closed event.
  void CloseDelayed(std::chrono::milliseconds limit = kCloseLimit);
  // Closes without waiting for anything; the closed event follows.
  void Abort();
  // For the moment before destruction: as CloseDelayed(), but waits here for the end, and no event comes any
  // more. A peer that has received everything, and then is silent for half a second, is not waited for.
  // False when something could not leave within the limit; BytesWritten() tells how much did.
  bool Finish(std::chrono::milliseconds limit);

  SocketState State() const;             // Connected from the TCP connection (through the proxy) on
  bool SessionOpen() const;              // connected, the TLS handshake (if any) done, and not closing
  int LastError() const;                 // of the last attempt or connection; 0 again with each Connect()
  const std::string& TlsErrors() const;  // what the TLS library said about it, a line each
  int ProxyStatus() const;               // the last answer of an HTTP proxy; 0 for none
  int NoDelayError() const;              // why small texts may wait for company; 0: they don't

  // Application bytes of the last connection.
  uint64_t BytesRead() const;
  uint64_t BytesWritten() const;
  size_t BytesWaiting() const;  // arrived and not yet received
  size_t BytesToLeave() const;  // given to Send(), and still here

  int Handle() const;  // the system's number of it, -1 for none

 private:
  struct Connection;
  Connection& Its() const;

  std::shared_ptr<Connection> m_Connection;
};

}  // namespace kestro::platform
