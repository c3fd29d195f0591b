#include "standin/Listener.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <utility>

namespace kestro::standin {

Listener::Listener(uint16_t port, std::function<void(int descriptor)> accepted)
    : m_Descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  const int on = 1;
  setsockopt(m_Descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(port);
  socklen_t size = sizeof address;
  if (bind(m_Descriptor, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(m_Descriptor, 64) != 0) {
    const int error = errno;
    close(m_Descriptor);
    throw std::system_error(error, std::generic_category(), "listen");
  }
  getsockname(m_Descriptor, reinterpret_cast<sockaddr*>(&address), &size);
  m_Port = ntohs(address.sin_port);
  m_Thread = std::thread([descriptor = m_Descriptor, accepted = std::move(accepted)] {
    for (;;) {
      const int connection = accept4(descriptor, nullptr, nullptr, SOCK_CLOEXEC);
      if (connection < 0) return;
      const int yes = 1;
      setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
      accepted(connection);
    }
  });
}

void Listener::Narrow() {
  const int segment = 1400, buffer = 4096;  // what the other side keeps grows with the segments
  setsockopt(m_Descriptor, IPPROTO_TCP, TCP_MAXSEG, &segment, sizeof segment);
  setsockopt(m_Descriptor, SOL_SOCKET, SO_RCVBUF, &buffer, sizeof buffer);
}

Listener::~Listener() {
  shutdown(m_Descriptor, SHUT_RDWR);
  m_Thread.join();
  close(m_Descriptor);
}

}  // namespace kestro::standin
