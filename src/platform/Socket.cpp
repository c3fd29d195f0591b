/*
 * Runs a TCP connection, with an optional proxy and TLS, as a state machine on the loop of the
 * owner's thread. Connect() leads through StartDialling, Resolve, Dial and TryNext to TalkToProxy
 * if there is a proxy, then to Connected, ShakeHands for TLS, and Open. When a socket has to wait,
 * Await registers for readiness and OnReady resumes by the phase. Handlers carry the number of
 * their attempt, which Drop raises, so stale ones do nothing. Owner events go through Fire, whose
 * answer tells whether the attempt is still the same. Closing runs through CloseDelayed and End,
 * or blocks in Finish.
 */
#include "platform/Socket.h"

#include <linux/sockios.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <asio/ip/tcp.hpp>
#include <asio/post.hpp>
#include <asio/steady_timer.hpp>
#include <cerrno>
#include <cstring>
#include <optional>
#include <stdexcept>
#include <utility>

#include "platform/Guard.h"
#include "platform/Loop.h"
#include "platform/ProxyHandshake.h"
#include "platform/Resolver.h"
#include "platform/Tls.h"

namespace kestro::platform {
namespace {

using asio::ip::tcp;

constexpr size_t kReadBuffer = 64 * 1024;
// Send() refuses a text whole if it would take the waiting output beyond this.
constexpr size_t kMostWaitingToLeave = 64 * 1024 * 1024;

// Unlisted errno values pass through unchanged.
int ClassicalError(int systemError) {
  switch (systemError) {
    case EACCES:
    case EPERM:
      return kSocketNotPermitted;
    case EADDRNOTAVAIL:
      return kSocketNoAddress;
    case ENETDOWN:
      return 10050;
    case ENETUNREACH:
      return 10051;
    case ECONNABORTED:
    case EPIPE:
      return kSocketAborted;
    case ECONNRESET:
      return kSocketReset;
    case ENOBUFS:
    case ENOMEM:
      return 10055;
    case ETIMEDOUT:
      return kSocketTimedOut;
    case ECONNREFUSED:
      return kSocketRefused;
    case EHOSTUNREACH:
      return 10065;
    default:
      return systemError;
  }
}

bool CanDial(const std::string& host, uint16_t port) {
  asio::error_code notAnAddress;
  const auto address = asio::ip::make_address(host, notAnAddress);
  return !host.empty() && port != 0 && (notAnAddress || !address.is_unspecified());
}

// Reads errno, so it has to come directly after the recv or send. EINTR counts as blocked: the
// call is made again at the next readiness.
Progress ProgressOf(ssize_t result) {
  if (result > 0) return {Progress::Done, static_cast<size_t>(result)};
  if (result == 0) return {Progress::Ended};
  if (errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR) return {Progress::Blocked};
  return {Progress::Failed, 0, errno};
}

}  // namespace

// Everything behind the socket. Handlers that wait in the loop keep it alive and are dropped when they belong
// to an earlier attempt, so that it can be closed or destroyed at any point.
struct Socket::Connection : std::enable_shared_from_this<Connection> {
  // The phase steers the code, while `state` is what the owner sees. Dialling and Proxy go with
  // Connecting; Handshake, Open and Closing with Connected. In Ended all is dropped, but `state`
  // keeps its old value until the posted closing handler runs.
  enum class Phase { Idle, Dialling, Proxy, Handshake, Open, Closing, Ended };

  std::shared_ptr<asio::io_context> io;
  SocketEvents events;
  SocketTarget target;   // of the next attempt
  SocketTarget current;  // of this one
  TlsContext tlsContext;

  SocketState state = SocketState::Closed;
  int lastError = 0;
  std::string tlsErrors;
  int proxyStatus = 0;
  int noDelayError = 0;
  uint64_t bytesRead = 0;
  uint64_t bytesWritten = 0;

  // Raised by Connect(), Finish() and Drop(), and never set back, so an old number can't match
  // again.
  uint64_t attempt = 0;
  Phase phase = Phase::Idle;
  LookupId lookup = 0;
  std::vector<tcp::endpoint> endpoints;  // still to try, the next one last
  std::optional<tcp::socket> socket;
  std::optional<ProxyHandshake> proxy;
  std::optional<TlsStream> tls;
  std::optional<asio::steady_timer> closeLimit;
  bool awaitsInput = false;
  bool awaitsRoom = false;

  std::vector<char> input;  // what has arrived: from inputBegin to inputEnd
  size_t inputBegin = 0;
  size_t inputEnd = 0;
  bool continues = false;         // Continue() is on its way
  std::optional<int> inputError;  // the stream ended so, after what is in `input`
  std::string output;             // what has to leave
  // Set by a failed write. It makes Send() refuse, and End() reports it in place of its own error.
  int outputError = 0;
  bool endSent = false;
  bool peerEnded = false;
  ThreadCheck checkThread;

  // The attempt number is taken at wrapping, so wrap after the step that raises it: Connect()
  // raises and then posts, End() drops and then posts.
  template <class Function>
  auto Current(Function function) {
    return [self = shared_from_this(), its = attempt, function = std::move(function)](auto&&... arguments) {
      if (self->attempt == its) function(std::forward<decltype(arguments)>(arguments)...);
    };
  }

  // False when the event ended this attempt; nothing of it may be touched then.
  template <class... Parameters, class... Arguments>
  bool Fire(const std::function<void(Parameters...)>& event, Arguments&&... arguments) {
    const uint64_t its = attempt;
    const auto call = [&] {
      if (event) event(std::forward<Arguments>(arguments)...);
    };
    // After a throw, CloseDelayed() acts by phase. Before Open it ends the attempt and Fire
    // answers false; in Open it only turns the phase to Closing and Fire answers true. That is why
    // Open() and Continue() check the phase again.
    Guard(call, [&] {
      events.failed ? events.failed(std::current_exception()) : ReportUncaught("socket event");
      if (attempt == its) CloseDelayed(kCloseLimit);
    });
    return attempt == its;
  }

  // The state changes before the event, so that State() already gives the new one inside it.
  bool SetState(SocketState now) {
    const SocketState before = std::exchange(state, now);
    return Fire(events.stateChanged, before, now);
  }

  // Connecting
  bool Connect();
  void StartDialling();
  void Resolve(const std::string& host, std::function<void(const Addresses&)> next);
  void Dial(const std::string& host, uint16_t port);
  void TryNext(int error);
  void TalkToProxy();
  void Connected();
  void ShakeHands();
  void Fail(int error);

  // Connected
  void Await(tcp::socket::wait_type what);
  void OnReady();
  void Open();
  void Continue();
  void ContinueSoon();
  void ReadInput();
  bool WriteOutput();
  size_t Send(std::string_view data);
  size_t Receive(void* buffer, size_t size);

  // Closing
  void CloseDelayed(std::chrono::milliseconds limit);
  bool FinishStream();
  bool PeerHasAll();
  bool Finish(std::chrono::milliseconds limit);
  void End(int error);
  void Drop();
};

// Connecting

bool Socket::Connection::Connect() {
  // Ended is refused too: a new attempt has to wait until the handler that End() posted has run.
  if (phase != Phase::Idle) return false;
  ++attempt;
  phase = Phase::Dialling;
  state = SocketState::Connecting;
  // A copy, so that SetTarget() during the attempt touches only the next one.
  current = target;
  lastError = outputError = 0;
  bytesRead = bytesWritten = 0;
  tlsErrors.clear();
  proxyStatus = 0;
  // Posted, so that no event comes from inside Connect(). The state was set above already, hence
  // Fire and not SetState.
  asio::post(*io, Current([this] {
    if (Fire(events.stateChanged, SocketState::Closed, SocketState::Connecting)) StartDialling();
  }));
  return true;
}

void Socket::Connection::StartDialling() {
  const Proxy& via = current.proxy;
  if (!CanDial(current.host, current.port)) return Fail(kSocketNoAddress);
  if (via.kind == ProxyKind::None) return Dial(current.host, current.port);
  if (!CanDial(via.host, via.port) || !ProxyHandshake::CanAsk(via, current.host))
    return Fail(kSocketNoAddress);
  if (via.kind != ProxyKind::Socks4) {
    proxy.emplace(via, current.host, current.port);
    return Dial(via.host, via.port);
  }
  // SOCKS4 gets an address here, not a name. The target is therefore looked up first and its first
  // address goes into the handshake; Dial then looks up the proxy itself.
  Resolve(current.host, [this](const Addresses& addresses) {
    proxy.emplace(current.proxy, addresses.front(), current.port);
    Dial(current.proxy.host, current.proxy.port);
  });
}

void Socket::Connection::Resolve(const std::string& host, std::function<void(const Addresses&)> next) {
  lookup = StartLookup(host, Current([this, next = std::move(next)](const Addresses& addresses) {
                         // Cleared first, so that a Drop() from here on doesn't cancel a lookup
                         // that has answered.
                         lookup = 0;
                         addresses.empty() ? Fail(kSocketHostNotFound) : next(addresses);
                       }));
}

void Socket::Connection::Dial(const std::string& host, uint16_t port) {
  Resolve(host, [this, port](const Addresses& addresses) {
    // Stored backwards because TryNext takes from the end: for answers A, B the list is B, A, and
    // A is tried first.
    for (auto address = addresses.rbegin(); address != addresses.rend(); ++address) {
      endpoints.emplace_back(asio::ip::make_address(*address), port);
    }
    if (Fire(events.dialling)) TryNext(0);
  });
}

// `error` is that of the previous address. If the first of two refuses and the second times out,
// the attempt fails with kSocketTimedOut.
void Socket::Connection::TryNext(int error) {
  if (endpoints.empty()) return Fail(error);
  const tcp::endpoint endpoint = endpoints.back();
  endpoints.pop_back();
  // Replaces, and so closes, the socket of the previous address.
  socket.emplace(*io);
  // Made here, since programs that the host starts must not inherit it.
  const int descriptor = ::socket(endpoint.protocol().family(), SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP);
  if (descriptor < 0) return TryNext(ClassicalError(errno));
  socket->assign(endpoint.protocol(), descriptor);
  socket->async_connect(endpoint, Current([this](const asio::error_code& failure) {
                          if (failure) return TryNext(ClassicalError(failure.value()));
                          asio::error_code ignored;
                          // recv and send are called on the descriptor directly, and would
                          // otherwise block the whole loop.
                          socket->non_blocking(true, ignored);
                          asio::error_code refused;
                          socket->set_option(tcp::no_delay(true), refused);
                          noDelayError = refused ? ClassicalError(refused.value()) : 0;
                          socket->set_option(tcp::socket::keep_alive(true), ignored);
                          if (!proxy) return Connected();
                          phase = Phase::Proxy;
                          TalkToProxy();
                        }));
}

void Socket::Connection::TalkToProxy() {
  for (;;) {
    // Some hundred bytes on a new connection: they always fit.
    const std::string request = proxy->Request();
    if (!request.empty()) send(socket->native_handle(), request.data(), request.size(), MSG_NOSIGNAL);
    // One byte at a time: what follows the proxy's answer already belongs to TLS or the
    // application and must stay in the system's buffer.
    char byte;
    const Progress progress = ProgressOf(recv(socket->native_handle(), &byte, 1, 0));
    if (progress.kind == Progress::Blocked) return Await(tcp::socket::wait_read);
    if (progress.kind == Progress::Ended) return Fail(kSocketReset);
    if (progress.kind == Progress::Failed) return Fail(ClassicalError(progress.systemError));

    const ProxyHandshake::Result result = proxy->Feed(byte);
    if (result == ProxyHandshake::Result::More) continue;
    // Copied before the event, which may close the socket and destroy `proxy`.
    const int code = proxy->Code();
    const int error = proxy->Error();
    const std::string text = proxy->Text();
    if (current.proxy.kind == ProxyKind::Http) proxyStatus = code;
    if (!Fire(events.proxyAnswered, code, text)) return;
    return result == ProxyHandshake::Result::Open ? Connected() : Fail(error);
  }
}

void Socket::Connection::Connected() {
  // Set before the events, so that the owner can call Send() from inside them. With TLS the text
  // waits in `output`; without, it is written at once.
  phase = current.tls ? Phase::Handshake : Phase::Open;
  input.resize(kReadBuffer);
  if (!SetState(SocketState::Connected) || !Fire(events.connected, 0)) return;
  if (!current.tls) return Open();
  // Made at the first TLS connection and kept for later attempts.
  if (!tlsContext) tlsContext = MakeTlsContext();
  tls.emplace(tlsContext.get(), socket->native_handle(),
              current.expectedName.empty() ? current.host : current.expectedName);
  ShakeHands();
}

void Socket::Connection::ShakeHands() {
  const Progress progress = tls->Handshake();
  if (progress.kind == Progress::Blocked)
    return Await(tls->WantsToWrite() ? tcp::socket::wait_write : tcp::socket::wait_read);
  // Taken before the event, since that may drop `tls`.
  tlsErrors = tls->Errors();
  const TlsPeer peer = tls->Peer();
  if (progress.kind == Progress::Done) {
    phase = Phase::Open;
    if (Fire(events.handshakeDone, peer)) Open();
  } else if (Fire(events.handshakeDone, peer)) {
    // End and not Fail, because connected(0) has been reported and a closed event has to follow.
    End(progress.systemError ? ClassicalError(progress.systemError) : kSocketHandshakeFailed);
  }
}

// For failures before connected(0), so no closed event comes. The phase is Idle before the events
// fire, so that they may call Connect().
void Socket::Connection::Fail(int error) {
  Drop();
  phase = Phase::Idle;
  lastError = error;
  if (SetState(SocketState::Closed)) Fire(events.connected, error);
}

// Connected

void Socket::Connection::Await(tcp::socket::wait_type what) {
  // At most one wait runs for each direction; a second request changes nothing, as the first leads
  // to OnReady anyway. The reference stays valid because the handler holds the connection.
  bool& awaits = what == tcp::socket::wait_read ? awaitsInput : awaitsRoom;
  if (std::exchange(awaits, true)) return;
  // The error isn't looked at: the next read or write meets it and reports it.
  socket->async_wait(what, Current([this, &awaits](const asio::error_code&) {
                       awaits = false;
                       OnReady();
                     }));
}

void Socket::Connection::OnReady() {
  switch (phase) {
    case Phase::Proxy:
      return TalkToProxy();
    case Phase::Handshake:
      return ShakeHands();
    case Phase::Open:
      return Open();
    case Phase::Closing:
      if (FinishStream()) return End(0);
      // Waits just for what is missing: the peer's end, room for output, or both.
      if (!peerEnded) Await(tcp::socket::wait_read);
      if (!output.empty()) Await(tcp::socket::wait_write);
      return;
    default:
      return;
  }
}

void Socket::Connection::Open() {
  if (phase != Phase::Open) return;
  if (!WriteOutput()) Await(tcp::socket::wait_write);
  // While the owner leaves data unread, nothing more is read or announced here; Receive() sets it
  // going again. Meanwhile the system's buffers fill, which slows the peer.
  if (inputBegin == inputEnd) Continue();
}

// Hands out what has arrived, or fetches more.
void Socket::Connection::Continue() {
  if (phase != Phase::Open) return;
  if (inputBegin == inputEnd) ReadInput();
  if (inputBegin == inputEnd) {
    // Comes after the buffer is empty, so the owner gets all data before the end.
    if (inputError) return End(*inputError);
    // A TLS read can be held up by something TLS has to write first.
    return Await(tls && tls->WantsToWrite() ? tcp::socket::wait_write : tcp::socket::wait_read);
  }
  size_t before = 0;
  // Repeats while the event takes some but not all: of 100 bytes it takes 40 and is called again
  // for the other 60. If it takes nothing the loop stops, or it would spin.
  do {
    before = inputBegin;
    if (!Fire(events.data)) return;
  } while (before < inputBegin && inputBegin < inputEnd);
}

// One buffer at a time, so that messages and timers of the thread get their turn in between.
void Socket::Connection::ContinueSoon() {
  // Several Receive() calls in one event lead to a single pass.
  if (std::exchange(continues, true)) return;
  asio::post(*io, Current([this] {
    continues = false;
    Continue();
  }));
}

void Socket::Connection::ReadInput() {
  // The caller has made sure that the buffer is empty, so nothing is lost.
  inputBegin = inputEnd = 0;
  while (!inputError && inputEnd < input.size()) {
    char* const room = input.data() + inputEnd;
    const size_t size = input.size() - inputEnd;
    const Progress progress =
        tls ? tls->Read(room, size) : ProgressOf(recv(socket->native_handle(), room, size, 0));
    if (progress.kind == Progress::Blocked) return;
    if (progress.kind == Progress::Ended) {
      // 0 stands for an orderly end, which differs from an empty optional: the stream goes on.
      inputError = 0;
    } else if (progress.kind == Progress::Failed) {
      inputError = progress.systemError ? ClassicalError(progress.systemError) : kSocketAborted;
      if (tls) tlsErrors = tls->Errors();
    }
    inputEnd += progress.bytes;
    bytesRead += progress.bytes;
    // Plain sockets are read once per pass. TLS is read until it blocks or the buffer is full,
    // because it can hold decrypted bytes that the descriptor no longer signals as readable.
    if (!tls) return;
  }
}

// False when something still waits for room.
bool Socket::Connection::WriteOutput() {
  size_t written = 0;
  while (written < output.size()) {
    const char* const data = output.data() + written;
    const size_t size = output.size() - written;
    const Progress progress =
        tls ? tls->Write(data, size) : ProgressOf(send(socket->native_handle(), data, size, MSG_NOSIGNAL));
    if (progress.kind == Progress::Blocked) break;
    if (progress.kind != Progress::Done) {
      outputError = progress.systemError ? ClassicalError(progress.systemError) : kSocketAborted;
      if (tls) tlsErrors = tls->Errors();
      // What left before the failure still counts.
      bytesWritten += written;
      output.clear();
      // What the peer sent before can still be read; then comes the end.
      shutdown(socket->native_handle(), SHUT_RDWR);
      // True although the write failed: nothing waits for room any more. The reader then meets the
      // end, and End() reports outputError.
      return true;
    }
    written += progress.bytes;
  }
  bytesWritten += written;
  output.erase(0, written);
  return output.empty();
}

size_t Socket::Connection::Send(std::string_view data) {
  if (state != SocketState::Connected || (phase != Phase::Handshake && phase != Phase::Open)) return 0;
  if (outputError || output.size() + data.size() > kMostWaitingToLeave) return 0;
  // With something waiting already, the text is just queued behind it, which keeps the order.
  const bool idle = output.empty();
  output += data;
  if (phase == Phase::Open && idle && !WriteOutput()) Await(tcp::socket::wait_write);
  return outputError ? 0 : data.size();  // a part of a frame is nothing
}

size_t Socket::Connection::Receive(void* buffer, size_t size) {
  if (phase != Phase::Open) return 0;
  const size_t taken = std::min(size, inputEnd - inputBegin);
  std::memcpy(buffer, input.data() + inputBegin, taken);
  inputBegin += taken;
  // Posted even if nothing was taken, so that the next data event doesn't come from inside this
  // call.
  ContinueSoon();
  return taken;
}

// Closing

void Socket::Connection::CloseDelayed(std::chrono::milliseconds limit) {
  if (phase == Phase::Idle || phase == Phase::Closing || phase == Phase::Ended) return;
  // Before the session is open there is nothing to close in order; text that waits for the
  // handshake is dropped.
  if (phase != Phase::Open) return End(0);
  phase = Phase::Closing;
  // Unread data is given up, and Continue() does nothing outside Open, so no data event follows.
  inputBegin = inputEnd = 0;
  closeLimit.emplace(*io, limit);
  // At the limit an empty output means that only the peer's end is lacking, which counts as closed
  // in order.
  closeLimit->async_wait(
      Current([this](const asio::error_code&) { End(output.empty() ? 0 : kSocketAborted); }));
  // Starts the closing itself, since no wait need be pending, as when the owner left data unread.
  asio::post(*io, Current([this] { OnReady(); }));
}

// Writes the rest and the end of the stream; true when that is done and the peer has ended it too. Closing
// before the peer's end, with something unread, would reset the connection and could destroy what is still on
// its way.
bool Socket::Connection::FinishStream() {
  const bool written = WriteOutput();
  // Sent once, however often this runs, and after the output has left.
  if (written && !std::exchange(endSent, true)) {
    if (tls) tls->SendEnd();
    shutdown(socket->native_handle(), SHUT_WR);
  }
  // At most 16 reads of 64 KiB, so 1 MiB a call: a peer that keeps sending can't hold the thread.
  // OnReady waits and comes back for the rest.
  for (int rounds = 0; rounds < 16 && !peerEnded; ++rounds) {
    // Read past TLS, since the bytes are thrown away and just the end of the TCP stream matters.
    const Progress progress = ProgressOf(recv(socket->native_handle(), input.data(), input.size(), 0));
    if (progress.kind == Progress::Blocked) break;
    // A failed read counts as the peer's end, as nothing more can come.
    peerEnded = progress.kind != Progress::Done;
  }
  return written && peerEnded;
}

// The system of the peer, that is: its program may not have read it yet.
bool Socket::Connection::PeerHasAll() {
  int unconfirmed = 0;
  // Bytes that the peer's system hasn't acknowledged. If the call fails, the count stays 0 and
  // passes as confirmed.
  ioctl(socket->native_handle(), SIOCOUTQ, &unconfirmed);
  return output.empty() && unconfirmed == 0;
}

bool Socket::Connection::Finish(std::chrono::milliseconds limit) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kSilence{500}, kNap{10};  // a confirmation wakes nobody
  // Makes all pending handlers stale, so no event comes during the wait or after it.
  ++attempt;
  if (phase == Phase::Open || phase == Phase::Closing) {
    const auto end = Clock::now() + limit;
    for (auto lastSign = Clock::now(); !FinishStream();) {
      const bool hasAll = PeerHasAll();
      // Rounded up, so that a rest below a millisecond doesn't become 0 and end the wait early.
      // With a limit of 2000 ms and the last confirmation seen at 100 ms, a silent peer is left at
      // about 600 ms.
      const auto left = std::chrono::ceil<std::chrono::milliseconds>(
          (hasAll ? std::min(end, lastSign + kSilence) : end) - Clock::now());
      if (left.count() <= 0) break;
      const int wanted = (peerEnded ? 0 : POLLIN) | (output.empty() ? 0 : POLLOUT);
      pollfd ready{socket->native_handle(), static_cast<short>(wanted), 0};
      // While bytes are unconfirmed, poll sleeps 10 ms at most and the loop asks again.
      const auto wait = hasAll ? left : std::min(left, kNap);
      if (poll(&ready, 1, static_cast<int>(wait.count())) > 0 || !hasAll) lastSign = Clock::now();
    }
  }
  // Worked out before Drop() clears the output. Text still waiting for a handshake makes this
  // false.
  const bool complete = output.empty() && outputError == 0;
  Drop();
  phase = Phase::Idle;
  // Set directly, as SetState would fire an event.
  state = SocketState::Closed;
  return complete;
}

// The event follows from the loop.
void Socket::Connection::End(int error) {
  // A second call does nothing, so Abort() twice gives one closed event.
  if (phase == Phase::Idle || phase == Phase::Ended) return;
  lastError = outputError ? outputError : error;
  // Drop() raises the attempt before the handler below takes its number, so that handler survives.
  Drop();
  phase = Phase::Ended;
  asio::post(*io, Current([this] {
    // Idle before the events, so that the closed event may call Connect().
    phase = Phase::Idle;
    if (SetState(SocketState::Closed)) Fire(events.closed, lastError);
  }));
}

// Frees what belongs to the attempt, but keeps the errors and byte counts, which the owner can
// still ask for until the next Connect().
void Socket::Connection::Drop() {
  ++attempt;
  if (lookup) CancelLookup(std::exchange(lookup, 0));
  endpoints.clear();
  proxy.reset();
  // Before the socket, whose descriptor it works on.
  tls.reset();
  closeLimit.reset();
  socket.reset();
  // Stale handlers no longer reset these flags, and one left set would block the waits of the next
  // attempt.
  awaitsInput = awaitsRoom = continues = endSent = peerEnded = false;
  inputBegin = inputEnd = 0;
  inputError.reset();
  output.clear();
}

// The socket

Socket::Socket(SocketEvents events) : m_Connection(std::make_shared<Connection>()) {
  m_Connection->io = IoOfThread(CurrentThreadId());
  if (!m_Connection->io) throw std::logic_error("A socket needs a thread with a message queue");
  m_Connection->events = std::move(events);
}

Socket::~Socket() {
  // Handlers still queued in the loop find a raised attempt and do nothing.
  m_Connection->Drop();
  m_Connection->io.reset();  // the loop may own the last handlers, and these the connection
}

Socket::Connection& Socket::Its() const {
  // The public calls pass through here, so use from another thread is caught in one place.
  m_Connection->checkThread();
  return *m_Connection;
}

void Socket::SetTarget(SocketTarget target) { Its().target = std::move(target); }
const SocketTarget& Socket::Target() const { return Its().target; }
bool Socket::Connect() { return Its().Connect(); }
size_t Socket::Send(std::string_view data) { return Its().Send(data); }
size_t Socket::Receive(void* buffer, size_t size) { return Its().Receive(buffer, size); }
void Socket::CloseDelayed(std::chrono::milliseconds limit) { Its().CloseDelayed(limit); }
void Socket::Abort() { Its().End(kSocketAborted); }
bool Socket::Finish(std::chrono::milliseconds limit) { return Its().Finish(limit); }

SocketState Socket::State() const { return Its().state; }
bool Socket::SessionOpen() const { return Its().phase == Connection::Phase::Open; }
int Socket::LastError() const { return Its().lastError; }
const std::string& Socket::TlsErrors() const { return Its().tlsErrors; }
int Socket::ProxyStatus() const { return Its().proxyStatus; }
int Socket::NoDelayError() const { return Its().noDelayError; }
uint64_t Socket::BytesRead() const { return Its().bytesRead; }
uint64_t Socket::BytesWritten() const { return Its().bytesWritten; }
size_t Socket::BytesToLeave() const { return Its().output.size(); }
size_t Socket::BytesWaiting() const { return Its().inputEnd - Its().inputBegin; }

// -1 until an address is tried and again after Drop(); the number can change with each address.
int Socket::Handle() const { return Its().socket ? Its().socket->native_handle() : -1; }

}  // namespace kestro::platform
