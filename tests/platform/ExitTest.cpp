#include <gtest/gtest.h>
#include <stdlib.h>

#include <atomic>

#include "platform/Https.h"
#include "platform/Socket.h"
#include "platform/Thread.h"
#include "standin/StandInServer.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

// Leaves the process as a host does that never ends the library.
void ExitInTheMiddle() {
  standin::TrustTestAuthority();
  std::atomic<size_t> received{0};
  standin::Server server({.certificate = standin::Certificate::Good, .opened = [](standin::Line& line) {
                            for (int i = 0; i < 100; ++i) line.Send(std::string(100'000, 'x'));
                          }});
  Thread client("Client", [&] {
    Socket* socket = nullptr;
    SocketEvents events;
    events.data = [&] {
      char buffer[4096];
      received += socket->Receive(buffer, sizeof buffer);
    };
    socket = new Socket(std::move(events));
    socket->SetTarget({.host = "localhost", .port = server.Port(), .tls = true});
    socket->Connect();
    RunMessageLoop();
  });
  client.Start();
  const std::string url = "https://localhost:" + std::to_string(server.Port());
  for (int i = 0; i < 20; ++i) StartHttps({.url = url}, nullptr);
  test::WaitFor([&] { return received > 100'000; });
  exit(received > 100'000 ? 0 : 1);
}

TEST(ExitDeathTest, AHostMayExitWhileConnectionsRun) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "it would report the threads that nobody joins, which is the point here";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(ExitInTheMiddle(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace kestro::platform
