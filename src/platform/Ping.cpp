/*
 * Sends one echo request and waits for the answer on the service thread, so that the asking
 * thread's loop isn't held up meanwhile. The outcome is then posted back to that thread, where an
 * empty error text stands for one reply.
 */
#include "platform/Ping.h"

#include <arpa/inet.h>
#include <netinet/icmp6.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

namespace kestro::platform {
namespace {

constexpr int kLimit = 800;  // milliseconds

// Empty when a reply came.
std::string Ping(const std::string& address) {
  sockaddr_in6 target{};
  target.sin6_family = AF_INET6;
  if (inet_pton(AF_INET6, address.c_str(), &target.sin6_addr) != 1) return "not an IPv6 address";
  // A datagram socket instead of a raw one: the kernel fills in the identifier and checksum, and
  // hands over only the replies that belong to this socket.
  const int handle = socket(AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, IPPROTO_ICMPV6);
  if (handle < 0) return std::strerror(errno);
  icmp6_hdr request{};
  request.icmp6_type = ICMP6_ECHO_REQUEST;
  std::string error;
  pollfd answer{.fd = handle, .events = POLLIN, .revents = 0};
  if (sendto(handle, &request, sizeof request, 0, reinterpret_cast<sockaddr*>(&target), sizeof target) < 0) {
    error = std::strerror(errno);
  } else if (poll(&answer, 1, kLimit) != 1) {
    error = "no reply";
  }
  close(handle);
  return error;
}

}  // namespace

void StartPing(ThreadId thread, const std::string& address,
               std::function<void(int, const std::string&)> done) {
  PostTask(ServiceThread(), [thread, address, done = std::move(done)] {
    const std::string error = Ping(address);
    PostTask(thread, [error, done] { done(error.empty(), error); });
  });
}

}  // namespace kestro::platform
