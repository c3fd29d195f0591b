/*
 * Runs servers that answer clients from a Script, over TLS or plain TCP. A Listener hands each
 * accepted descriptor to Server::Impl, which gives it a Line::Impl with a thread of its own.
 * Sending, closing and resetting are left as orders in a queue and wake that thread through an
 * eventfd; between them it reads, cuts the bytes into frames and passes these to the script. A
 * mutex guards what other threads touch: the orders, the frames and the ended flag.
 */
#include "standin/StandInServer.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <mutex>
#include <stdexcept>
#include <thread>
#include <utility>

#include "standin/Listener.h"

namespace kestro::standin {
namespace {

using SslContext = std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)>;

std::string CertificateFile(const std::string& name) {
  return std::string(KESTRO_TEST_CERTIFICATES) + '/' + name;
}

// Certificate::None gives an empty context, and with it every line does without TLS. The chain and
// the key come from the same PEM file.
SslContext MakeContext(Certificate certificate) {
  SslContext context(nullptr, SSL_CTX_free);
  if (certificate == Certificate::None) return context;
  const std::string file = CertificateFile(certificate == Certificate::Good        ? "good.pem"
                                           : certificate == Certificate::OtherName ? "other-name.pem"
                                                                                   : "untrusted.pem");
  context.reset(SSL_CTX_new(TLS_server_method()));
  SSL_CTX_set_options(context.get(), SSL_OP_IGNORE_UNEXPECTED_EOF);
  if (SSL_CTX_use_certificate_chain_file(context.get(), file.c_str()) != 1 ||
      SSL_CTX_use_PrivateKey_file(context.get(), file.c_str(), SSL_FILETYPE_PEM) != 1) {
    throw std::runtime_error("No certificate in " + file);
  }
  return context;
}

}  // namespace

// OpenSSL looks at these variables when a context loads its default paths, so this must run before
// that. The replaced directory keeps the system's authorities out.
void TrustTestAuthority() {
  setenv("SSL_CERT_FILE", CertificateFile("authority.pem").c_str(), 1);
  setenv("SSL_CERT_DIR", "/nowhere", 1);
}

// Its own thread alone reads and writes; others leave orders.
struct Line::Impl : std::enable_shared_from_this<Impl> {
  Impl(const Script& itsScript, SSL_CTX* context, int descriptor)
      : script(itsScript),
        connection(descriptor),
        bell(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
        ssl(context ? SSL_new(context) : nullptr, SSL_free),
        reads(script.shakesHands) {}
  // SSL_set_fd leaves the descriptor with its caller, so it is closed here.
  ~Impl() {
    close(connection);
    close(bell);
  }

  const Script& script;
  const int connection;
  const int bell;
  const std::unique_ptr<SSL, void (*)(SSL*)> ssl;
  std::thread thread;

  mutable std::mutex mutex;
  std::vector<std::function<void()>> orders;
  std::vector<std::string> frames;
  bool ended = false;

  bool reads;
  bool over = false;  // for the thread itself
  std::string waiting;

  void Order(std::function<void()> order) {
    std::lock_guard lock(mutex);
    orders.push_back(std::move(order));
    eventfd_write(bell, 1);
  }

  void Stop() {
    Order([this] { over = true; });
    shutdown(connection, SHUT_RDWR);  // ends a write that is held up
  }

  void Run() {
    sigset_t pipe;
    sigemptyset(&pipe);
    sigaddset(&pipe, SIGPIPE);
    // SSL_write cannot be given MSG_NOSIGNAL as send() is, so writing to a closed connection would
    // otherwise end the process.
    pthread_sigmask(SIG_BLOCK, &pipe, nullptr);

    Line line(shared_from_this());
    over = script.shakesHands && !ShakeHands();
    if (!over && script.shakesHands && script.opened) script.opened(line);
    while (!over) {
      Obey();
      if (!over) Wait(line);
    }
    // The descriptor stays open while anyone holds a Line; this tells the client of the end
    // anyway.
    shutdown(connection, SHUT_RDWR);
    std::lock_guard lock(mutex);
    ended = true;
  }

  bool ShakeHands() {
    if (!ssl) return true;
    SSL_set_fd(ssl.get(), connection);
    return SSL_accept(ssl.get()) == 1;  // waits
  }

  void Obey() {
    std::vector<std::function<void()>> now;
    {
      std::lock_guard lock(mutex);
      // Swapped out, so that the lock is not held while the orders run. Those added meanwhile wait
      // for the next round.
      std::swap(now, orders);
    }
    for (const auto& order : now) {
      if (!over) order();
    }
  }

  void Wait(Line& line) {
    const short wanted = reads ? POLLIN : POLLRDHUP;
    pollfd ready[] = {{connection, wanted, 0}, {bell, POLLIN, 0}};
    poll(ready, 2, -1);
    eventfd_t rings;
    // The bell comes first: an order such as that of StopReading() takes effect before the next
    // bytes are read.
    if (ready[1].revents) eventfd_read(bell, &rings);
    if (!reads) {
      // Even when asked for POLLRDHUP alone, poll reports errors and hang-ups by itself, so
      // anything here is the end.
      over = ready[0].revents != 0;
    } else if (!ready[1].revents) {
      Read(line);
    }
  }

  void Read(Line& line) {
    char buffer[16 * 1024];  // a whole TLS record, so that none of it stays behind unseen
    const ssize_t size =
        ssl ? SSL_read(ssl.get(), buffer, sizeof buffer) : recv(connection, buffer, sizeof buffer, 0);
    if (size <= 0) {
      over = true;
      return;
    }
    waiting.append(buffer, static_cast<size_t>(size));
    // With two and a half frames in waiting, this answers two and keeps the half until more bytes
    // come.
    while (const size_t length = waiting.empty() ? 0 : script.cut(waiting)) {
      const std::string frame = waiting.substr(0, length);
      waiting.erase(0, length);
      {
        std::lock_guard lock(mutex);
        frames.push_back(frame);
      }
      if (script.answer) script.answer(line, frame);
    }
  }

  void Write(std::string_view bytes) {
    while (!bytes.empty() && !over) {
      const ssize_t size = ssl ? SSL_write(ssl.get(), bytes.data(), static_cast<int>(bytes.size()))
                               : send(connection, bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (size <= 0) {
        over = true;
      } else {
        bytes.remove_prefix(static_cast<size_t>(size));
      }
    }
  }
};

void Line::Send(std::string_view bytes) { SendInPieces(bytes, bytes.size()); }

void Line::SendInPieces(std::string_view bytes, size_t pieceSize) {
  // One order for all pieces, so nothing else gets in between. Ten bytes in pieces of 4 leave as
  // 4, 4 and 2; pieceSize must be above 0 unless there are no bytes.
  m_Impl->Order([impl = m_Impl.get(), text = std::string(bytes), pieceSize] {
    for (size_t at = 0; at < text.size(); at += pieceSize) {
      if (at > 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      impl->Write(std::string_view(text).substr(at, pieceSize));
    }
  });
}

void Line::Close() {
  m_Impl->Order([impl = m_Impl.get()] {
    if (impl->ssl) SSL_shutdown(impl->ssl.get());
    shutdown(impl->connection, SHUT_WR);  // the client's end ends the line
  });
}

void Line::Reset() {
  m_Impl->Order([impl = m_Impl.get()] {
    // Connecting to nowhere resets the connection and leaves the descriptor to its owner.
    const sockaddr nowhere{AF_UNSPEC, {}};
    connect(impl->connection, &nowhere, sizeof nowhere);
    impl->over = true;
  });
}

void Line::StopReading() {
  m_Impl->Order([impl = m_Impl.get()] { impl->reads = false; });
}

std::vector<std::string> Line::Frames() const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->frames;
}

bool Line::Ended() const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->ended;
}

struct Server::Impl {
  Impl(Script itsScript, uint16_t port)
      : script(std::move(itsScript)),
        context(MakeContext(script.certificate)),
        listener(std::make_unique<Listener>(port, [this](int descriptor) { Accept(descriptor); })) {}

  void Accept(int descriptor) {
    const auto line = std::make_shared<Line::Impl>(script, context.get(), descriptor);
    std::lock_guard lock(mutex);
    line->thread = std::thread([line = line.get()] { line->Run(); });
    lines.push_back(line);
  }

  const Script script;
  const SslContext context;
  mutable std::mutex mutex;
  std::vector<std::shared_ptr<Line::Impl>> lines;
  // Last, as its callback uses the members above and may come as soon as it exists.
  std::unique_ptr<Listener> listener;
};

Server::Server(Script script, uint16_t port) : m_Impl(std::make_unique<Impl>(std::move(script), port)) {}

Server::~Server() {
  // No new lines may come while the loops below go over the list without the lock. All are stopped
  // before the first join, so that they end side by side.
  m_Impl->listener.reset();
  for (const auto& line : m_Impl->lines) line->Stop();
  for (const auto& line : m_Impl->lines) line->thread.join();
}

uint16_t Server::Port() const { return m_Impl->listener->Port(); }

size_t Server::LineCount() const {
  std::lock_guard lock(m_Impl->mutex);
  return m_Impl->lines.size();
}

void Server::NarrowLines() { m_Impl->listener->Narrow(); }

Line Server::At(size_t index) const {
  std::lock_guard lock(m_Impl->mutex);
  // Throws std::out_of_range for a line that was not accepted yet. Ended lines stay in the list,
  // so an index keeps its meaning.
  return Line(m_Impl->lines.at(index));
}

}  // namespace kestro::standin
