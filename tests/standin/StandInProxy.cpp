/*
 * Takes client connections from a Listener and gives each its own thread, which shakes hands in
 * the protocol its first byte names, opens a connection to the target and then carries bytes both
 * ways until both sides have ended. With a fixed port there is no handshake, and the bytes are
 * only delayed. One mutex covers the list of ways, the list of targets and the moment a way learns
 * its target. Sockets are closed by the destructor alone, after the thread using them has been
 * joined.
 */
#include "standin/StandInProxy.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/evp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <deque>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <utility>

#include "standin/Listener.h"

namespace kestro::standin {
namespace {

// Thrown when a client ends in the middle of a handshake; it unwinds to the thread in Accept,
// which then shuts the line down.
struct Ended : std::exception {};

void Write(int descriptor, const std::string& bytes) {
  // With MSG_NOSIGNAL a vanished peer gives an error here instead of a SIGPIPE that would end the
  // whole process.
  send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
}

std::string Read(int descriptor, size_t size) {
  std::string bytes(size, '\0');
  if (size > 0 && recv(descriptor, bytes.data(), size, MSG_WAITALL) != static_cast<ssize_t>(size))
    throw Ended();
  return bytes;
}

std::string ReadUntil(int descriptor, const std::string& end) {
  // One byte at a time, so that nothing behind the end mark is taken: what follows already belongs
  // to Relay.
  std::string bytes;
  while (!bytes.ends_with(end)) bytes += Read(descriptor, 1);
  return bytes.substr(0, bytes.size() - end.size());
}

std::string ReadCounted(int descriptor) {
  // Without the cast a length of 128 or more could turn negative and then into a huge size.
  return Read(descriptor, static_cast<uint8_t>(Read(descriptor, 1)[0]));
}

std::string AddressOf(const std::string& fourBytes) {
  char text[INET_ADDRSTRLEN];
  return inet_ntop(AF_INET, fourBytes.data(), text, sizeof text);
}

std::string PortOf(const std::string& twoBytes) {
  // High byte first: 0x1F 0x90 gives 31 * 256 + 144 = 8080.
  return std::to_string(static_cast<uint8_t>(twoBytes[0]) << 8 | static_cast<uint8_t>(twoBytes[1]));
}

int ConnectTo(const std::string& host, const std::string& port) {
  addrinfo wanted{};
  wanted.ai_family = AF_INET;
  wanted.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), port.c_str(), &wanted, &found) != 0) return -1;
  const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const int yes = 1;
  setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  const bool connected = connect(descriptor, found->ai_addr, found->ai_addrlen) == 0;
  freeaddrinfo(found);
  if (connected) return descriptor;
  close(descriptor);
  return -1;
}

// Carries bytes both ways until both sides have ended. Each piece is on its way for so long.
void Relay(int client, int target, std::chrono::milliseconds delay = {}) {
  using Clock = std::chrono::steady_clock;
  // One direction. The delay is the same for all its pieces, so the front one is always due first.
  struct Way {
    int from, to;
    std::deque<std::pair<Clock::time_point, std::string>> pieces = {};  // an empty one is the end
  };
  Way ways[] = {{client, target}, {target, client}};
  for (;;) {
    auto next = Clock::time_point::max();
    for (const Way& way : ways) {
      if (!way.pieces.empty()) next = std::min(next, way.pieces.front().first);
    }
    const bool isIdle = next == Clock::time_point::max();
    // An ended side is not enough: delayed pieces, the end mark among them, must still go out.
    if (isIdle && ways[0].from < 0 && ways[1].from < 0) return;
    // Rounded up, since rounding down would wake poll too early and spin until the piece is due.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(next - Clock::now());
    pollfd sides[] = {{ways[0].from, POLLIN, 0}, {ways[1].from, POLLIN, 0}};
    // An overdue piece gives a negative time, which poll would take as waiting forever, hence the
    // 0. Sides that have ended are -1, and poll skips those.
    poll(sides, 2, isIdle ? -1 : std::max(static_cast<int>(left.count()), 0));
    for (Way& way : ways) {
      if (sides[&way - ways].revents) {
        char buffer[16 * 1024];
        const ssize_t size = recv(way.from, buffer, sizeof buffer, 0);
        // An error counts as an end. The end queues behind the data with the same delay, so it
        // can't overtake what was sent before it.
        way.pieces.emplace_back(Clock::now() + delay,
                                std::string(buffer, static_cast<size_t>(std::max<ssize_t>(size, 0))));
        if (size <= 0) way.from = -1;
      }
      while (!way.pieces.empty() && way.pieces.front().first <= Clock::now()) {
        const std::string bytes = std::move(way.pieces.front().second);
        way.pieces.pop_front();
        if (bytes.empty()) {
          // Closes only this direction; answers may still come the other way.
          shutdown(way.to, SHUT_WR);
        } else if (send(way.to, bytes.data(), bytes.size(), MSG_NOSIGNAL) !=
                   static_cast<ssize_t>(bytes.size())) {
          // Nobody is there any more: the sender's connection is reset, and what it has not read is lost.
          const sockaddr nowhere{AF_UNSPEC, {}};
          // Unlike close, this keeps the descriptor number taken until the destructor gives it
          // back.
          connect(way.from, &nowhere, sizeof nowhere);
        }
      }
    }
  }
}

}  // namespace

struct ProxyServer::Impl {
  struct Way {
    int client;
    int target = -1;
    std::thread thread;
  };

  std::string user;
  std::string password;
  std::string onlyPort;  // of the one target, unless clients name theirs
  std::chrono::milliseconds delay{0};
  mutable std::mutex mutex;
  std::vector<std::string> targets;
  // Held by pointer, because each thread keeps a reference to its way while the vector grows.
  std::vector<std::unique_ptr<Way>> ways;
  std::unique_ptr<Listener> listener;

  void Listen() {
    listener = std::make_unique<Listener>(0, [this](int client) { Accept(client); });
  }
  void Accept(int client) {
    std::lock_guard lock(mutex);
    Way& way = *ways.emplace_back(std::make_unique<Way>(Way{client, -1, {}}));
    way.thread = std::thread([this, &way] {
      try {
        // With a fixed port nothing is read here, so the target gets the client's first byte too.
        const char first = onlyPort.empty() ? Read(way.client, 1)[0] : '\0';
        first == 5 ? Socks5(way) : first == 4 ? Socks4(way) : first ? Http(way) : Lengthen(way);
      } catch (const Ended&) {
      }
      // Only shut down, not closed: the destructor still uses this descriptor.
      shutdown(way.client, SHUT_RDWR);
    });
  }

  bool Open(Way& way, const std::string& host, const std::string& port) {
    const int target = ConnectTo(host, port);
    if (target < 0) return false;
    // Taken after connecting, so that a slow target doesn't hold up Targets() or new clients.
    std::lock_guard lock(mutex);
    way.target = target;
    targets.push_back(host + ':' + port);
    return true;
  }

  void Lengthen(Way& way) {
    if (Open(way, "127.0.0.1", onlyPort)) Relay(way.client, way.target, delay);
  }

  void Http(Way& way) {
    const std::string head = ReadUntil(way.client, "\r\n\r\n");
    // Room for Base64 and the zero byte that EVP_EncodeBlock adds: "ab" and "c" make four bytes,
    // "ab:c", which need 8 + 1 characters, and 28 are there. The resize then cuts to the 8.
    std::string expected(4 * (user.size() + password.size() + 4), '\0');
    const std::string plain = user + ':' + password;
    expected.resize(static_cast<size_t>(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(expected.data()),
                                                        reinterpret_cast<const unsigned char*>(plain.data()),
                                                        static_cast<int>(plain.size()))));
    if (!user.empty() && head.find("\r\nProxy-Authorization: Basic " + expected) == std::string::npos) {
      // Some repeat what they were asked.
      const size_t login = std::min(head.find("Basic "), head.size());
      // Without "Basic " in the head, login is the head's size and the repeated text is empty.
      return Write(way.client,
                   "HTTP/1.1 407 Refused: " + head.substr(login, head.find("\r\n", login) - login) +
                       "\r\nContent-Length: 0\r\n\r\n");
    }
    // In "ONNECT localhost:443 HTTP/1.1" the host starts at 7, the colon is at 16 and the next
    // space at 20, which leaves 20 - 16 - 1 = 3 characters of port.
    const size_t host = head.find(' ') + 1;  // the "C" of CONNECT is gone already
    const size_t colon = head.find(':', host);
    if (!Open(way, head.substr(host, colon - host),
              head.substr(colon + 1, head.find(' ', colon) - colon - 1))) {
      return Write(way.client, "HTTP/1.1 502 Bad Gateway\r\n\r\n");
    }
    Write(way.client, "HTTP/1.1 200 Connection established\r\nVia: test\r\n\r\n");
    Relay(way.client, way.target);
  }

  void Socks4(Way& way) {
    Read(way.client, 1);
    const std::string port = PortOf(Read(way.client, 2));
    const std::string address = Read(way.client, 4);
    const std::string name = ReadUntil(way.client, std::string(1, '\0'));
    // Three leading zero bytes mean SOCKS4a: the host's name follows the user's, and the target is
    // looked up here.
    const bool named = address.starts_with(std::string(3, '\0'));
    const std::string host = named ? ReadUntil(way.client, std::string(1, '\0')) : AddressOf(address);
    // A wrong user is refused before any connection is made. SOCKS4 carries no password, so only
    // the name counts.
    const bool open = (user.empty() || name == user) && Open(way, host, port);
    // Eight bytes: a zero, granted or refused, and six that stay zero. The explicit lengths keep
    // the zeros, which would otherwise end the string.
    Write(way.client, std::string("\0", 1) + (open ? '\x5A' : '\x5B') + std::string(6, '\0'));
    if (open) Relay(way.client, way.target);
  }

  void Socks5(Way& way) {
    const char method = user.empty() ? '\0' : '\x02';
    // The client lists the methods it offers; if ours is not among them, 0xFF turns it down.
    if (ReadCounted(way.client).find(method) == std::string::npos) return Write(way.client, "\x05\xFF");
    Write(way.client, std::string("\x05") + method);
    if (method == 2) {
      Read(way.client, 1);
      const std::string name = ReadCounted(way.client);
      const bool known = ReadCounted(way.client) == password && name == user;
      Write(way.client, std::string("\x01") + (known ? '\0' : '\x01'));
      if (!known) return;
    }
    // Version, command, a reserved byte and the kind of address, of which only the last matters
    // here. Kind 3 is a counted name; anything else is read as four bytes of IPv4.
    const char kind = Read(way.client, 4)[3];
    const std::string host = kind == 3 ? ReadCounted(way.client) : AddressOf(Read(way.client, 4));
    const bool open = Open(way, host, PortOf(Read(way.client, 2)));
    Write(way.client, std::string("\x05") + (open ? '\0' : '\x05') + std::string("\0\x01\0\0\0\0\0\0", 8));
    if (open) Relay(way.client, way.target);
  }
};

ProxyServer::ProxyServer(std::string user, std::string password) : m_Impl(std::make_unique<Impl>()) {
  m_Impl->user = std::move(user);
  m_Impl->password = std::move(password);
  // Last, because the threads of accepted clients read the settings without the lock.
  m_Impl->Listen();
}

ProxyServer::ProxyServer(uint16_t port, std::chrono::milliseconds delay) : m_Impl(std::make_unique<Impl>()) {
  m_Impl->onlyPort = std::to_string(port);
  m_Impl->delay = delay;
  m_Impl->Listen();
}

ProxyServer::~ProxyServer() {
  // First, as the loop below walks the ways without the lock and relies on Accept adding no more.
  m_Impl->listener.reset();
  for (const auto& way : m_Impl->ways) {
    // Wakes a thread that is waiting in recv or poll, so that the join can return.
    shutdown(way->client, SHUT_RDWR);
    {
      std::lock_guard lock(m_Impl->mutex);
      if (way->target >= 0) shutdown(way->target, SHUT_RDWR);
    }
    // Outside the lock, which the thread may still need in Open.
    way->thread.join();
    close(way->client);
    if (way->target >= 0) close(way->target);
  }
}

uint16_t ProxyServer::Port() const { return m_Impl->listener->Port(); }

std::vector<std::string> ProxyServer::Targets() const {
  std::lock_guard lock(m_Impl->mutex);
  // A copy, in the order of opening; ways that have ended stay listed.
  return m_Impl->targets;
}

}  // namespace kestro::standin
