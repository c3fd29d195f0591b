/*
 * Measures how fast a client takes in frames from one connection. The server sends five million
 * keep-alive frames as soon as a line opens, and the client's processor counts them down and
 * releases the client at zero, which ends the wait in the benchmark. Every iteration builds a
 * client with a processor of its own, so it opens a new line and the count starts afresh.
 */
#include <benchmark/benchmark.h>

#include <string>

#include "BenchHome.h"
#include "net/CustomClientU.h"
#include "platform/HostArguments.h"
#include "standin/StandInServer.h"

namespace {

using namespace kestro;

constexpr int64_t kFrames = 5'000'000;

std::string KeepAlive() { return TFrameWriter(0).Double(45'292.5).Finish(); }

// Counts frames, and ends the client after the last.
class TCountingProcessor final : public TCustomClientProcessor {
 public:
  explicit TCountingProcessor(TCustomClient& client)
      : TCustomClientProcessor(client, BrevantiServiceType::Krell), m_Client(client) {}

 private:
  int32_t GetMessageLength(std::string_view data, uint8_t) const override { return WordLength(data); }
  void ProcessMessage(std::string_view, uint8_t) override {
    if (--m_nLeft == 0) m_Client.Release();
  }
  void SendImAlive(TDateTime, std::string_view) override { SendMessageToServer(KeepAlive()); }
  void SendAckRequest() override {}
  void DoLogIn() override {}

  TCustomClient& m_Client;
  int64_t m_nLeft = kFrames;
};

class TCountingClient final : public TCustomClient {
 public:
  TCountingClient() : TCustomClient(0, nullptr, BrevantiServiceType::Krell, TConnectionMode::cmDefault) {
    m_ServerManager = std::make_unique<TServerListManager>(m_nstService, TConnectionMode::cmDefault);
    m_Processor = std::make_unique<TCountingProcessor>(*this);
  }
};

// One connection without TLS over loopback, from the socket to the decoder of the service.
void FramesOfOneConnection(benchmark::State& state) {
  UseTemporaryHome();
  // Joined before the timed loop, so that building the frames costs no measured time. The server's
  // callback refers to this string, which is therefore declared first and outlives the server.
  std::string frames;
  for (int64_t frame = 0; frame < kFrames; ++frame) frames += KeepAlive();
  standin::Server server({.opened = [&](standin::Line& line) { line.Send(frames); }});
  platform::SetHostArguments({{"-h", "127.0.0.1", std::to_string(server.Port()), "-h-nossl"}});
  for (auto _ : state) {
    TCountingClient client;
    client.Start();
    client.Connect();
    client.WaitFor();
  }
  state.SetItemsProcessed(state.iterations() * kFrames);
}
BENCHMARK(FramesOfOneConnection)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
