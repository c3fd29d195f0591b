#include <fcntl.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <numeric>
#include <optional>

#include "platform/Https.h"
#include "platform/Socket.h"
#include "platform/Thread.h"
#include "platform/Tls.h"
#include "standin/StandInProxy.h"
#include "standin/StandInServer.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

using namespace std::chrono_literals;
using standin::Certificate;
using standin::Line;
using standin::ProxyServer;
using standin::Script;
using standin::Server;
using test::RunOnThread;
using test::WaitFor;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Builds expected events in the form that Note records: Event("closed", 0) is "closed 0".
std::string Event(const std::string& what, int code) { return what + ' ' + std::to_string(code); }

// A socket that writes down what it is told.
struct Client {
  // The handlers capture this, so a Client must stay where it was built for as long as its socket
  // lives.
  explicit Client(size_t readSize = 4096) {
    socket.emplace(SocketEvents{
        .connected = [this](int error) { Note("connected", error); },
        .handshakeDone =
            [this](const TlsPeer& its) {
              peer = its;
              Note("handshake", its.error);
            },
        .data =
            [this, readSize] {
              // Takes at most readSize bytes per event, so whatever is left has to bring another
              // event. Data is counted here and not put into events, which keeps the expected
              // lists independent of how the stream was split.
              ++dataEvents;
              std::string buffer(readSize, '\0');
              buffer.resize(socket->Receive(buffer.data(), readSize));
              received += buffer;
              if (then) then("data");
            },
        .closed = [this](int error) { Note("closed", error); },
        .proxyAnswered =
            [this](int code, const std::string& text) {
              proxyText = text;
              Note("proxy", code);
            },
        .failed = [this](const std::exception_ptr&) { Note("failed", 0); },
    });
  }

  // Records first and calls the hook last: the event is kept even if the hook throws, and nothing
  // here touches the socket after the hook may have destroyed it.
  void Note(const std::string& what, int code) {
    events.push_back(Event(what, code));
    if (then) then(what);
  }

  // Only starts the attempt; its outcome comes as an event. A failed ASSERT_TRUE leaves just this
  // helper, and the calling test goes on.
  void Connect(uint16_t port, bool tls = false, const std::string& host = "127.0.0.1", Proxy proxy = {}) {
    socket->SetTarget({.host = host, .port = port, .tls = tls, .proxy = std::move(proxy)});
    ASSERT_TRUE(socket->Connect());
  }

  // Waits until that many events have come, then a little for one too many.
  bool Events(size_t count) {
    // Counts from the last time the list was cleared, not from this call, and data events are not
    // in it.
    return WaitFor([&] { return events.size() >= count; }) &&
           !WaitFor([&] { return events.size() > count; }, 0s);
  }

  // Optional so that a test can destroy the socket while the Client and its records live on, even
  // from within an event.
  std::optional<Socket> socket;
  std::vector<std::string> events;
  // Runs after each event, with "data" for arriving data. Tests use it to send, throw or destroy
  // the socket at a chosen moment.
  std::function<void(const std::string& what)> then;
  size_t dataEvents = 0;
  std::string received;
  std::string proxyText;
  TlsPeer peer;
};

// Without i / 251 the bytes would repeat every 256. With it, i = 256 gives 1792 + 1, which as a
// byte is 1, while i = 0 gives 0, so a lost or swapped block of that size changes the text.
std::string Pattern(size_t size) {
  std::string text(size, '\0');
  for (size_t i = 0; i < size; ++i) text[i] = static_cast<char>(i * 7 + i / 251);
  return text;
}

// Joins the frames cut so far, so that a comparison does not depend on where the cuts fell.
std::string Received(const Line& line) {
  const std::vector<std::string> frames = line.Frames();
  return std::accumulate(frames.begin(), frames.end(), std::string());
}

class SocketTest : public testing::Test {
 protected:
  void SetUp() override { standin::TrustTestAuthority(); }
};

// A record larger than the reads, and then silence: the rest must not wait for the next packet.
TEST_F(SocketTest, OneTlsRecordArrivesWhole) {
  // Fits into one TLS record, which holds up to 16384 bytes, but takes three reads of 4096, 4096
  // and 808 bytes. After the first read the rest is already inside OpenSSL, and the descriptor
  // need not become readable again for it.
  const std::string text = Pattern(9000);
  Server server({.certificate = Certificate::Good, .opened = [&](Line& line) { line.Send(text); }});
  RunOnThread([&] {
    Client client;
    client.Connect(server.Port(), true, "localhost");
    EXPECT_TRUE(WaitFor([&] { return client.received.size() >= text.size(); }));
    EXPECT_EQ(client.received, text);
    // Counts the application's bytes, without what TLS adds around them.
    EXPECT_EQ(client.socket->BytesRead(), text.size());
    EXPECT_THAT(client.events, ElementsAre("connected 0", "handshake 0"));
    ASSERT_EQ(client.peer.chain.size(), 1u);
    EXPECT_THAT(client.peer.chain[0].issuer, HasSubstr("CN=Kestro test authority"));
  });
}

// TLS 1.3 tickets make the descriptor readable; only application data counts.
TEST_F(SocketTest, SessionTicketsAreNoData) {
  Server server({.certificate = Certificate::Good, .cut = standin::CutNothing});
  RunOnThread([&] {
    Client client;
    client.Connect(server.Port(), true);
    ASSERT_TRUE(client.Events(2));
    client.socket->Send("ping");
    // The server's tickets left before it read this.
    ASSERT_TRUE(WaitFor([&] { return Received(server.At(0)) == "ping"; }));
    EXPECT_FALSE(WaitFor([&] { return client.dataEvents > 0; }, 0s));
    server.At(0).Send("pong");
    ASSERT_TRUE(WaitFor([&] { return client.dataEvents > 0; }));
    EXPECT_EQ(client.received, "pong");
  });
}

TEST_F(SocketTest, WhatIsSentBeforeTheHandshakeWaitsForIt) {
  Server server({.certificate = Certificate::Good, .cut = standin::CutNothing});
  RunOnThread([&] {
    Client client;
    // Sends once at "connected", when there are no keys yet, and once at "handshake". The first
    // piece has to be held back and still go out ahead of the second.
    client.then = [&](const std::string& what) {
      client.socket->Send(what == "connected" ? "first " : "then");
    };
    client.Connect(server.Port(), true);
    // LineCount() comes first because the server may not have accepted the connection when the
    // condition is first tried.
    EXPECT_TRUE(WaitFor([&] { return server.LineCount() && Received(server.At(0)) == "first then"; }));
  });
}

TEST_F(SocketTest, BadCertificatesAreRefused) {
  struct {
    Certificate certificate;
    int verdict;
  } const kCases[] = {{Certificate::OtherName, 62}, {Certificate::Untrusted, 20}};
  for (const auto& [certificate, verdict] : kCases) {
    Server server({.certificate = certificate, .cut = standin::CutNothing});
    RunOnThread([&] {
      Client client;
      // Tries to send at each event, before the verdict as well as after it, so that the server's
      // empty list of frames shows that no byte got through at any stage.
      client.then = [&](const std::string&) { client.socket->Send("secret"); };
      client.Connect(server.Port(), true, "localhost");
      EXPECT_TRUE(client.Events(3));
      // A refusal is told twice: the handshake event carries the verdict of the certificate check,
      // then the socket closes with a code of its own.
      EXPECT_THAT(client.events, ElementsAre("connected 0", Event("handshake", verdict), "closed 20000"));
      EXPECT_FALSE(client.peer.chain.at(0).verifyError.empty());
      EXPECT_THAT(client.socket->TlsErrors(), HasSubstr("certificate verify failed"));
      // Waits for the end of the connection first, since an empty list before that could merely
      // mean that nothing had arrived yet.
      EXPECT_TRUE(WaitFor([&] { return server.At(0).Ended(); }));
      EXPECT_THAT(server.At(0).Frames(), IsEmpty());
    });
  }
}

// The certificate has to carry the expected name even when an address is dialled.
TEST_F(SocketTest, ExpectedNameIsCheckedWhateverIsDialled) {
  Server server({.certificate = Certificate::OtherName});
  RunOnThread([&] {
    Client client;
    client.socket->SetTarget(
        {.host = "127.0.0.1", .port = server.Port(), .tls = true, .expectedName = "elsewhere.example"});
    client.socket->Connect();
    EXPECT_TRUE(client.Events(2));
    EXPECT_THAT(client.events, ElementsAre("connected 0", "handshake 0"));
  });
}

TEST_F(SocketTest, NoCertificateFitsANameThatNoHostCanHave) {
  const Server server({.certificate = Certificate::OtherName});  // for elsewhere.example
  // The length of 19 keeps the NUL and the x behind the 17 characters of elsewhere.example; a
  // check that stopped at the NUL would accept the name. The leading dot matters because OpenSSL's
  // host check takes such a name to mean any subdomain, which would let .example fit this
  // certificate.
  for (const std::string& name : {std::string("elsewhere.example\0x", 19), std::string(".example")}) {
    RunOnThread([&] {
      Client client;
      client.socket->SetTarget(
          {.host = "127.0.0.1", .port = server.Port(), .tls = true, .expectedName = name});
      client.socket->Connect();
      EXPECT_TRUE(client.Events(3));
      EXPECT_THAT(client.events, ElementsAre("connected 0", "handshake 62", "closed 20000"));
    });
  }
}

TEST_F(SocketTest, FailedAttemptsEndInOneEvent) {
  uint16_t closedPort = 0;
  {
    // The server takes a port and gives it up at the end of the block, which leaves a number on
    // which nobody listens.
    Server server({});
    closedPort = server.Port();
  }
  struct {
    const char* host;
    uint16_t port;
    const char* event;
  } const kCases[] = {
      {"127.0.0.1", closedPort, "connected 10061"}, {"", 80, "connected 10049"},
      {"0.0.0.0", closedPort, "connected 10049"},   {"0", closedPort, "connected 11001"},
      {"127.0.0.1", 0, "connected 10049"},          {"nowhere.invalid", 80, "connected 11001"},
  };
  for (const auto& [host, port, event] : kCases) {
    RunOnThread([&] {
      Client client;
      client.Connect(port, false, host);
      // Even a target that could be turned down at once must let Connect succeed and stay in
      // Connecting. The failure is told from the loop, so callers have a single path to handle.
      EXPECT_EQ(client.socket->State(), SocketState::Connecting);
      EXPECT_THAT(client.events, IsEmpty());
      EXPECT_TRUE(client.Events(1));
      EXPECT_THAT(client.events, ElementsAre(event)) << host;
      EXPECT_EQ(client.socket->State(), SocketState::Closed);
    });
  }
}

TEST_F(SocketTest, EveryWayToCloseEndsInOneEvent) {
  // Each case ends an established connection from one side, and its expected event has to be the
  // same with and without TLS.
  struct Case {
    const char* name;
    std::function<void(Client& client, Line line)> close;
    std::string event;
  };
  const Case kCases[] = {
      {"peer closes", [](Client&, Line line) { line.Close(); }, "closed 0"},
      {"peer resets", [](Client&, Line line) { line.Reset(); }, "closed 10054"},
      {"delayed close", [](Client& client, Line) { client.socket->CloseDelayed(); }, "closed 0"},
      {"abort", [](Client& client, Line) { client.socket->Abort(); }, "closed 10053"},
  };
  for (const bool tls : {false, true}) {
    Server server({.certificate = tls ? Certificate::Good : Certificate::None});
    // All cases share one server, so this counts the connections already used. In the third case
    // it is 2: the test waits until LineCount() is 3 and then takes At(2).
    size_t lines = 0;
    for (const Case& its : kCases) {
      RunOnThread([&] {
        Client client;
        client.Connect(server.Port(), tls);
        ASSERT_TRUE(client.Events(tls ? 2 : 1));
        ASSERT_TRUE(WaitFor([&] { return server.LineCount() > lines; }));
        // Drops "connected" and "handshake", so that from here on the list holds only what the
        // closing brings.
        client.events.clear();
        its.close(client, server.At(lines++));
        // Nothing is told from inside the call, not even for Abort; the event has to wait for the
        // loop.
        EXPECT_THAT(client.events, IsEmpty()) << its.name;
        EXPECT_TRUE(client.Events(1)) << its.name;
        EXPECT_THAT(client.events, ElementsAre(its.event)) << its.name;
        EXPECT_EQ(Event("closed", client.socket->LastError()), its.event);
      });
    }
  }
}

TEST_F(SocketTest, ClosingAnAttemptTellsSo) {
  // Accepts connections but never answers the handshake, which keeps a TLS attempt pending for as
  // long as the test likes.
  Server silent({.certificate = Certificate::Good, .shakesHands = false});
  RunOnThread([&] {
    Client client;
    client.Connect(silent.Port(), true);
    // The loop has not run since Connect, so the attempt ends before "connected" could be told,
    // and "closed 0" is its only event.
    client.socket->CloseDelayed();
    EXPECT_FALSE(client.socket->Connect()) << "not before the event";
    ASSERT_TRUE(client.Events(1));
    client.Connect(silent.Port(), true);
    ASSERT_TRUE(client.Events(2));
    // Waits for a handshake that never comes. The delayed close must give this text up and still
    // end with "closed 0".
    client.socket->Send("never leaves");
    client.socket->CloseDelayed();
    ASSERT_TRUE(client.Events(3));
    EXPECT_THAT(client.events, ElementsAre("closed 0", "connected 0", "closed 0"));
  });
}

TEST_F(SocketTest, DelayedCloseWritesOutWhatWaits) {
  const std::string text = Pattern(8'000'000);  // far more than the system buffers
  for (const bool tls : {false, true}) {
    Server server({.certificate = tls ? Certificate::Good : Certificate::None, .cut = standin::CutNothing});
    RunOnThread([&] {
      Client client;
      client.Connect(server.Port(), tls);
      ASSERT_TRUE(client.Events(tls ? 2 : 1));
      // Send reports all of it as taken although the system can hold only a part; the socket keeps
      // the rest and writes it as room appears.
      EXPECT_EQ(client.socket->Send(text), text.size());
      client.socket->CloseDelayed(30s);
      // Once the close is requested nothing more is accepted, or the queue might never run empty.
      EXPECT_EQ(client.socket->Send("too late"), 0u);
      EXPECT_TRUE(client.Events(tls ? 3 : 2));
      EXPECT_EQ(client.events.back(), "closed 0");
      EXPECT_EQ(client.socket->BytesWritten(), text.size());
      // Compared inside EXPECT_TRUE so that a failure does not print megabytes of text.
      EXPECT_TRUE(Received(server.At(0)) == text);
    });
  }
}

TEST_F(SocketTest, DelayedCloseGivesUpAtItsLimit) {
  Server server({.opened = [](Line& line) { line.StopReading(); }});
  RunOnThread([&] {
    Client client;
    client.Connect(server.Port());
    ASSERT_TRUE(client.Events(1));
    // The server does not read, so the buffers fill up and most of this stays queued. After 20ms
    // the socket drops it and closes with the same code as Abort, which lets the peer's silence be
    // told from a complete delivery.
    client.socket->Send(Pattern(32'000'000));
    client.socket->CloseDelayed(20ms);
    EXPECT_TRUE(client.Events(2));
    EXPECT_EQ(client.events.back(), "closed 10053");
  });
}

// As when a thread ends: the last words leave although nobody serves the loop any more, and although the
// server still sends.
TEST_F(SocketTest, FinishWritesOutWithoutTheLoop) {
  const std::string text = Pattern(8'000'000);
  for (const bool tls : {false, true}) {
    Server server({.certificate = tls ? Certificate::Good : Certificate::None,
                   .cut = standin::CutNothing,
                   .opened = [](Line& line) { line.Send(Pattern(100'000)); }});
    RunOnThread([&] {
      Client client;
      client.Connect(server.Port(), tls);
      ASSERT_TRUE(client.Events(tls ? 2 : 1));
      client.socket->Send(text);
      // Blocks until everything is written, for at most 30s, and leaves the socket Closed on
      // return. Since the caller has the result in hand, no "closed" event follows, and the count
      // below stays as it was.
      EXPECT_TRUE(client.socket->Finish(30s));
      EXPECT_EQ(client.socket->State(), SocketState::Closed);
      EXPECT_TRUE(client.Events(tls ? 2 : 1)) << "no event for it";
    });
    // The client is gone by now, but the server may still be reading what the system holds for it,
    // so the text is compared only after the end has reached it.
    EXPECT_TRUE(WaitFor([&] { return server.At(0).Ended(); }));
    EXPECT_TRUE(Received(server.At(0)) == text);
  }
}

// By this an order counts as sent or not: the peer has what was told as written, and nothing more.
TEST_F(SocketTest, EachTlsRecordThatHasLeftIsTold) {
  // good.pem lies beside the file that SSL_CERT_FILE names and holds both the chain and the
  // private key. The variable has to be set by now, as a null pointer cannot become a path.
  const std::string certificate =
      std::filesystem::path(std::getenv("SSL_CERT_FILE")).replace_filename("good.pem");
  const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> rules(SSL_CTX_new(TLS_server_method()),
                                                                SSL_CTX_free);
  ASSERT_EQ(SSL_CTX_use_certificate_chain_file(rules.get(), certificate.c_str()), 1);
  ASSERT_EQ(SSL_CTX_use_PrivateKey_file(rules.get(), certificate.c_str(), SSL_FILETYPE_PEM), 1);
  const TlsContext context = MakeTlsContext();
  const std::string text = Pattern(300'000);
  for (const int room : {5'000, 10'000, 20'000, 40'000}) {  // for parts of a record, or a few
    SCOPED_TRACE(room);
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
    // A small send buffer makes the stream block in the middle of records, which is where the
    // count of written bytes is easiest to get wrong.
    setsockopt(ends[0], SOL_SOCKET, SO_SNDBUF, &room, sizeof room);
    const std::unique_ptr<SSL, decltype(&SSL_free)> peer(SSL_new(rules.get()), SSL_free);
    SSL_set_fd(peer.get(), ends[1]);
    // Both ends are non-blocking and served in turn by this one thread: the stream under test on
    // ends[0], plain OpenSSL as its peer on ends[1].
    TlsStream stream(context.get(), ends[0], "localhost");
    while (stream.Handshake().kind == Progress::Blocked) SSL_accept(peer.get());
    // In TLS 1.3 the client is done once it has sent its last messages, so the loop can end before
    // the peer has read them. This call takes them in.
    SSL_accept(peer.get());

    std::string received(text.size(), '\0');
    // given is how much has been offered, written how much the stream has told as gone, and read
    // how much the peer has decrypted. Whenever the stream blocks, the peer is drained and read
    // must have caught up with written.
    for (size_t written = 0, read = 0, given = 0; read < text.size();) {
      given = std::min(given + 9'000, text.size());  // more orders follow, also while a record is blocked
      // A retry starts at the same byte but may offer more: if the first 9000 bytes block with
      // none told, the next call offers 18000 from the same place.
      const Progress progress = stream.Write(text.data() + written, given - written);
      written += progress.bytes;
      // Keeps writing until the stream blocks or all the text is told as written; only then is it
      // the peer's turn.
      if (progress.kind == Progress::Done && written < text.size()) continue;
      size_t size = 0;
      // The size is checked first so that received is never indexed at its end. SSL_read_ex hands
      // out bytes of complete records only, so a record that is partly through ends the loop and
      // is not counted.
      while (read < text.size() && SSL_read_ex(peer.get(), &received[read], text.size() - read, &size) == 1)
        read += size;
      // A larger read would mean that a record left without being told, a smaller one that bytes
      // were told before their whole record was out.
      ASSERT_EQ(read, written);
    }
    EXPECT_TRUE(received == text);
    for (const int end : ends) close(end);
  }
}

// The loop has not heard of the end yet.
TEST_F(SocketTest, TakesNothingForAPeerThatIsGone) {
  for (const bool tls : {false, true}) {
    SCOPED_TRACE(tls);
    Server server({.certificate = tls ? Certificate::Good : Certificate::None,
                   .opened = [](Line& line) { line.Send("x"); }});
    RunOnThread([&] {
      Client client;
      client.then = [&](const std::string& what) {
        if (what != "data") return;
        server.At(0).Reset();
        // Asks for no events, as poll reports errors and hang-ups regardless. It thus waits up to
        // ten seconds for the reset to reach the descriptor, without letting the loop notice it.
        pollfd end{client.socket->Handle(), 0, 0};
        ASSERT_EQ(poll(&end, 1, 10'000), 1);
        // Taking 0 bytes tells the caller at once that the order did not go out. Taking it into
        // the queue would count it as sent until the "closed" event.
        EXPECT_EQ(client.socket->Send("order"), 0u);
      };
      client.Connect(server.Port(), tls);
      EXPECT_TRUE(client.Events(tls ? 3 : 2));
      EXPECT_EQ(client.dataEvents, 1u);
    });
  }
}

TEST_F(SocketTest, MayBeDestroyedInItsOwnEvents) {
  // Sends a byte and closes, so that one connection goes through all four events named in the loop
  // below.
  Server server({.certificate = Certificate::Good, .opened = [](Line& line) {
                   line.Send("x");
                   line.Close();
                 }});
  for (const std::string last : {"connected", "handshake", "data", "closed"}) {
    RunOnThread([&] {
      Client client;
      client.then = [&](const std::string& what) {
        // The running handler may be destroyed together with the socket, which is why Client's
        // handlers call the hook as their last step.
        if (what == last) client.socket.reset();
      };
      client.Connect(server.Port(), true);
      EXPECT_TRUE(WaitFor([&] { return !client.socket; })) << last;
    });
  }
}

// A thread that can hardly keep up with its data still serves its messages and timers.
TEST_F(SocketTest, AFloodOfDataLeavesRoomForMessages) {
  Server server({.opened = [](Line& line) { line.Send(Pattern(20'000'000)); }});
  RunOnThread([&] {
    // Reads of 512 bytes split the 20,000,000 bytes into more than 39,000 events, far beyond the
    // 2000 at which the test draws its line.
    Client client(512);
    size_t atTask = 0;
    client.then = [&](const std::string&) {
      // Posted during the 1000th data event, the task notes how many there have been when it runs.
      // If data always went first, it would see nearly all of them.
      if (client.dataEvents == 1000) PostTask(CurrentThreadId(), [&] { atTask = client.dataEvents; });
      // Spins for 20 microseconds per event to play a slow consumer, so that more data is usually
      // waiting when the handler returns.
      for (const auto end = std::chrono::steady_clock::now() + 20us;
           std::chrono::steady_clock::now() < end;) {
      }
    };
    client.Connect(server.Port());
    ASSERT_TRUE(WaitFor([&] { return atTask > 0; }));
    EXPECT_LT(atTask, 2000u);
  });
}

TEST_F(SocketTest, GoesThroughProxies) {
  Server server({.certificate = Certificate::Good, .cut = standin::CutNothing});
  // target is the host that the proxy has to be asked for. A SOCKS4 request carries only an IPv4
  // address, so there the client resolves localhost itself, while the other kinds pass the name
  // on. good and refused are the codes of the "proxy" event when the proxy lets the client in or
  // turns it away.
  struct {
    ProxyKind kind;
    const char* host;
    const char* target;
    int good;
    int refused;
  } const kCases[] = {
      {ProxyKind::Http, "localhost", "localhost", 200, 407},
      {ProxyKind::Socks5, "localhost", "localhost", 0, 1},
      {ProxyKind::Socks5, "127.0.0.1", "127.0.0.1", 0, 1},
      {ProxyKind::Socks4a, "localhost", "localhost", 0x5A, 0x5B},
      {ProxyKind::Socks4, "localhost", "127.0.0.1", 0x5A, 0x5B},
  };
  for (const auto& its : kCases) {
    for (const std::string user : {"", "user"}) {
      // Without a user the proxy is given no password either. The colon in the password matters
      // for HTTP Basic, where only the first colon separates user and password.
      ProxyServer proxy(user, user.empty() ? "" : "pass:word");
      RunOnThread([&] {
        Client client;
        client.Connect(server.Port(), true, its.host,
                       {its.kind, "localhost", proxy.Port(), user, "pass:word"});
        EXPECT_TRUE(client.Events(3));
        // The proxy's answer is told before "connected", which stands for the way to the target,
        // and TLS starts only after that.
        EXPECT_THAT(client.events, ElementsAre(Event("proxy", its.good), "connected 0", "handshake 0"));
        EXPECT_THAT(proxy.Targets(),
                    ElementsAre(std::string(its.target) + ':' + std::to_string(server.Port())));
        // Leaves only the lambda, so the loops go on. A stranger can be turned away only where the
        // proxy knows a user.
        if (user.empty()) return;
        Client stranger;
        stranger.Connect(server.Port(), true, its.host,
                         {its.kind, "localhost", proxy.Port(), "other", "word"});
        EXPECT_TRUE(stranger.Events(2));
        EXPECT_EQ(stranger.events.front(), Event("proxy", its.refused));
        // Only the start of the code is fixed, so "connected 10061" would pass too.
        EXPECT_THAT(stranger.events.back(), testing::StartsWith("connected 100"));
        EXPECT_THAT(stranger.proxyText, testing::Not(HasSubstr("Basic"))) << "logs would have the password";
      });
    }
  }
}

// What the target says first may come in one piece with the proxy's answer.
TEST_F(SocketTest, TakesNothingButTheProxysAnswer) {
  Server proxy({.cut = standin::CutHttp, .answer = [](Line& line, const std::string&) {
                  line.Send("HTTP/1.1 200 Connection established\r\nX: y\r\n\r\nhello");
                }});
  RunOnThread([&] {
    Client client;
    // The target need not resolve here: its name goes to the proxy as it stands, as the CONNECT
    // line below shows.
    client.Connect(80, false, "target.example", {ProxyKind::Http, "127.0.0.1", proxy.Port(), {}, {}});
    EXPECT_TRUE(WaitFor([&] { return client.received == "hello"; }));
    EXPECT_EQ(client.socket->ProxyStatus(), 200);
    EXPECT_THAT(proxy.At(0).Frames().at(0), testing::StartsWith("CONNECT target.example:80 HTTP/1.1\r\n"));
  });
}

TEST_F(SocketTest, ProgramsThatTheHostStartsInheritNoConnection) {
  RunOnThread([] {
    const Server server({});
    Client client;
    client.Connect(server.Port());
    // Opens a second connection to the same server through the HTTPS code, so that its descriptors
    // are checked along with the socket's.
    StartHttps({.url = "http://127.0.0.1:" + std::to_string(server.Port())}, nullptr);
    ASSERT_TRUE(WaitFor([&] { return server.LineCount() == 2; }));
    int connections = 0;
    for (int descriptor = 0; descriptor < 1024; ++descriptor) {
      sockaddr_in peer{};
      socklen_t size = sizeof peer;
      if (getpeername(descriptor, reinterpret_cast<sockaddr*>(&peer), &size) != 0) continue;
      // Picks the client ends only: on the server's own ends the peer port is that of the client.
      if (peer.sin_family != AF_INET || ntohs(peer.sin_port) != server.Port()) continue;
      ++connections;
      EXPECT_TRUE(fcntl(descriptor, F_GETFD) & FD_CLOEXEC);
    }
    // Without this count the test would also pass if the scan found no connection at all.
    EXPECT_EQ(connections, 2);
    StopHttps(0ms);
  });
}

TEST_F(SocketTest, AnEventThatThrowsClosesTheSocket) {
  Server server({.opened = [](Line& line) { line.Send("x"); }});
  RunOnThread([&] {
    Client client;
    client.then = [](const std::string& what) {
      // Throws for "data" only, because the hook also runs for the "failed" and "closed" events
      // that must follow.
      if (what == "data") throw std::runtime_error("test");
    };
    client.Connect(server.Port());
    EXPECT_TRUE(client.Events(3));
    EXPECT_THAT(client.events, ElementsAre("connected 0", "failed 0", "closed 0"));
  });
}

}  // namespace
}  // namespace kestro::platform
