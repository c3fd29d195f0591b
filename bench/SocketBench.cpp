#include <benchmark/benchmark.h>

#include <string>

#include "platform/Socket.h"
#include "platform/Thread.h"
#include "standin/StandInServer.h"

namespace {

using namespace kestro;

// One connection, read in the pieces that the packet buffers take.
void ReceivingFromOneServer(benchmark::State& state) {
  const bool tls = state.range(0) != 0;
  constexpr int kParts = 50;
  const std::string part(4'000'000, 'x');
  standin::TrustTestAuthority();
  standin::Server server({.certificate = tls ? standin::Certificate::Good : standin::Certificate::None,
                          .opened = [&](standin::Line& line) {
                            for (int i = 0; i < kParts; ++i) line.Send(part);
                            line.Close();
                          }});
  for (auto _ : state) {
    platform::Thread client("Client", [&] {
      std::unique_ptr<platform::Socket> socket;
      char buffer[4096];
      platform::SocketEvents events;
      // The callbacks capture the pointer by reference, as the socket is made only after them,
      // from these very events.
      events.data = [&] { benchmark::DoNotOptimize(socket->Receive(buffer, sizeof buffer)); };
      events.closed = [&](int) { client.Quit(); };
      socket = std::make_unique<platform::Socket>(std::move(events));
      socket->SetTarget({.host = "127.0.0.1", .port = server.Port(), .tls = tls});
      socket->Connect();
      platform::RunMessageLoop();
    });
    client.Start();
    client.Join();
  }
  // 50 parts of 4,000,000 bytes make 200,000,000 bytes for each iteration.
  state.SetBytesProcessed(state.iterations() * kParts * static_cast<int64_t>(part.size()));
}
BENCHMARK(ReceivingFromOneServer)
    ->ArgName("tls")
    ->Arg(0)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
