#include <gtest/gtest.h>
#include <openssl/ssl.h>
#include <stdlib.h>

#include <atomic>

#include "platform/Https.h"
#include "platform/Socket.h"
#include "platform/Thread.h"
#include "standin/StandInServer.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

// Many hosts, Python among them, use the same TLS library before they load ours. It then cleans up at exit.
const int g_HostUsedTlsFirst = OPENSSL_init_ssl(0, nullptr);

// Leaves the process as a host does that never ends the library.
void ExitInTheMiddle(uint16_t port) {
  standin::TrustTestAuthority();
  std::atomic<size_t> received{0};
  Thread client("Client", [&] {
    Socket* socket = nullptr;
    SocketEvents events;
    events.data = [&] {
      char buffer[4096];
      received += socket->Receive(buffer, sizeof buffer);
    };
    socket = new Socket(std::move(events));
    socket->SetTarget({.host = "localhost", .port = port, .tls = true});
    socket->Connect();
    RunMessageLoop();
  });
  client.Start();
  const std::string url = "https://localhost:" + std::to_string(port);
  for (int i = 0; i < 20; ++i) StartHttps({.url = url}, nullptr);
  test::WaitFor([&] { return received > 100'000; });
  exit(received > 100'000 ? 0 : 1);
}

TEST(ExitDeathTest, AHostMayExitWhileConnectionsRun) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "it would report the threads that nobody joins, which is the point here";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const standin::Server server({.certificate = standin::Certificate::Good, .opened = [](standin::Line& line) {
                                  line.Send("HTTP/1.1 200 OK\r\n\r\n");
                                  for (int i = 0; i < 100; ++i) line.Send(std::string(100'000, 'x'));
                                }});
  // The process that exits starts this test anew; it has to find the server of the one that stays.
  setenv("KESTRO_TEST_PORT", std::to_string(server.Port()).c_str(), 0);
  EXPECT_EXIT(ExitInTheMiddle(static_cast<uint16_t>(atoi(getenv("KESTRO_TEST_PORT")))),
              testing::ExitedWithCode(0), "");
  unsetenv("KESTRO_TEST_PORT");
}

}  // namespace
}  // namespace kestro::platform
