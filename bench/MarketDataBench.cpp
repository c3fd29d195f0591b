/*
 * Sends trades from a local server through the client to a host's callback and measures either the
 * throughput or the delay of single trades. TSession sets up the library on the connector thread,
 * whose messages Serve dispatches until a condition holds. TDelays notes when each item is sent
 * and heard and reports the median. Both delay benchmarks use it, so that the library can be
 * compared with two bare threads.
 */
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <semaphore>
#include <thread>

#include "BenchHome.h"
#include "api/ConnectorCallbackManagerU.h"
#include "dataload/IDataLoader.h"
#include "marketdata/LumeranClientU.h"
#include "platform/HostArguments.h"
#include "reference/ExchangeManagerU.h"
#include "reference/HolidayManagerU.h"
#include "standin/StandInMarketData.h"
#include "support/IdleDataFeed.h"

// The whole road of a trade: a server on loopback, the client thread, the connector thread, the host's
// callback.
namespace {

using namespace kestro;

constexpr int kAssets = 20;
constexpr uint32_t kTrades = 3'000'000;
uint32_t g_nHeard = 0;

// Hands all requests to the one client.
struct TFeed final : test::TIdleDataFeed {
  // The feed stands in g_DataFeeder before the client exists, and both calls below use the client
  // at once, so no request may come until TSession has made it.
  TFeed() { g_DataFeeder = this; }
  ~TFeed() { g_DataFeeder = nullptr; }
  void RequestFromLumeran(const TServerRequest&, TLumeranCall call) override { call(*client); }
  void TellLumeran(const TServerRequest&, const TLumeranCall& call) override { call(*client); }
  std::unique_ptr<TLumeranClient> client;
};

// The condition is checked before each read, so a change that brings this thread no message goes
// unnoticed until the next message arrives.
void Serve(const std::function<bool()>& until) {
  platform::Message message;
  while (!until() && platform::ReadMessage(message)) platform::DispatchMessage(message);
}

std::string Ticker(int asset) { return "TICK" + std::to_string(asset); }

// On the connector thread, with a host that hears the trades of some tickers.
class TSession final {
 public:
  TSession() {
    CreateExchangeManager();
    CreateHolidayManager();
    CreateDataLoader();
    CreateConnectorCallbackManager();
    m_Callbacks = g_ConnectorCallback;
    m_Callbacks->ExecuteCreate();
    // Set before the client is made, so that it goes to the local server.
    platform::SetHostArguments({{"-m", "127.0.0.1", std::to_string(m_Server.Port())}});
    m_Feed.client = std::make_unique<TLumeranClient>(0, nullptr, TConnectionMode::cmDefault,
                                                     TServerExchangeRec{'N', 1, 0}, 0);
    m_Feed.client->Start();
    LoginRec login;
    login.strLogin = "a@b.c";
    login.strToken = "TESTTOKEN";
    m_Feed.client->Login(login);
    m_Callbacks->m_TradeCallbackV2 = [](TConnectorAssetIdentifier, void*, uint32_t) KCALL { ++g_nHeard; };
    for (int asset = 0; asset < kAssets; ++asset) {
      m_Callbacks->Subscribe(THostSubject::Ticker, {Ticker(asset), 'N', 0});
    }
    // The server notes subscriptions without telling this thread, so a tick each millisecond wakes
    // the loop in Serve to check again.
    const auto timer = platform::StartTimer(std::chrono::milliseconds(1), [] {});
    Serve([&] {
      size_t subscribed = 0;
      for (int asset = 0; asset < kAssets; ++asset) {
        subscribed += m_Server.Subscribed("trades " + Ticker(asset) + ":N");
      }
      // Trades sent before all 20 tickers are subscribed could miss the host, and the expected
      // count would not be reached.
      return subscribed == kAssets;
    });
    platform::StopTimer(timer);
  }
  ~TSession() {
    // The source of the trades stops before the managers that handle them are destroyed.
    m_Feed.client.reset();
    m_Callbacks->ExecuteDestroy();
    DestroyDataLoader();
    DestroyHolidayManager();
    DestroyExchangeManager();
    DestroyConnectorCallbackManager();
  }

  standin::MarketDataServer& Server() { return m_Server; }
  void OnTrade(TConnectorTradeCallback callback) { m_Callbacks->m_TradeCallbackV2 = callback; }

  // As real servers send them: the first of each asset in full, then what differs. Can be sent again.
  std::string MakeTrades(uint32_t count) {
    const standin::Moment start = standin::Now();
    std::string bytes;
    for (uint32_t number = 1; number <= count; ++number) {
      const int64_t price = 3850 + number % 7;
      // Trade 1 goes to TICK1 and trade 20 to TICK0, so each ticker gets one trade in twenty.
      // Neighbours share a time in groups of three: 3, 4 and 5 have start + 1.
      bytes += m_Server.Encode(Ticker(static_cast<int>(number % kAssets)) + ":N",
                               {{.time = start + number / 3,
                                 .number = 1000 * number,
                                 .price = price,
                                 .quantity = 100 * (1 + number % 5),
                                 .volume = price * 10'000,
                                 .buyer = static_cast<int32_t>(3 + number % 90),
                                 .seller = static_cast<int32_t>(8 + number % 110)}});
    }
    return bytes;
  }

 private:
  standin::MarketDataServer m_Server;
  TFeed m_Feed;
  TConnectorCallbackManager* m_Callbacks = nullptr;
};

void TradesOfOneConnection(benchmark::State& state) {
  UseTemporaryHome();
  // The session is made inside the thread, because the same thread has to serve its messages.
  platform::Thread connector("Connector", [&] {
    TSession session;
    const std::string bytes = session.MakeTrades(kTrades);
    state.counters["bytes"] = static_cast<double>(bytes.size()) / kTrades;
    for (auto _ : state) {
      g_nHeard = 0;
      std::chrono::steady_clock::time_point start;  // of the first trade: the server copies the bytes before
      session.Server().Send(bytes);
      Serve([&] {
        // A default time point means not yet set. It is filled at the first check after a trade
        // was heard.
        if (g_nHeard > 0 && start == decltype(start)()) start = std::chrono::steady_clock::now();
        // The callback adds one for each trade, so the loop ends with the last; a lost trade would
        // leave it waiting.
        return g_nHeard == kTrades;
      });
      state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
  });
  connector.Start();
  connector.Join();
  state.SetItemsProcessed(state.iterations() * kTrades);
}
BENCHMARK(TradesOfOneConnection)->UseManualTime()->Unit(benchmark::kMillisecond);

// Delays at 20,000 trades a second: what the library adds is the difference to two threads that sleep until
// something comes, a reader and a receiver.
class TDelays final {
 public:
  static constexpr size_t kCount = 40'000;

  // Takes one slot per call in the order of arrival, so call n belongs to send n as long as
  // nothing is lost or overtaken. More than kCount calls would write past the end.
  void Heard() { m_Heard[m_nHeard++] = Clock::now(); }
  bool Done() const { return m_nHeard == kCount; }
  void Send(const std::function<void(size_t index)>& send) {
    const Clock::time_point start = Clock::now();
    for (size_t index = 0; index < kCount; ++index) {
      // The deadlines count from the start, 50 microseconds apart, so one late send does not push
      // back the rest. The last is due after almost two seconds.
      std::this_thread::sleep_until(start + index * std::chrono::microseconds(50));
      m_Sent[index] = Clock::now();
      send(index);
    }
  }
  void Report(benchmark::State& state) {
    std::vector<double> delays;
    for (size_t index = 0; index < kCount; ++index) {
      delays.push_back(std::chrono::duration<double>(m_Heard[index] - m_Sent[index]).count());
    }
    // Finds the median without a full sort: index 20,000 of 40,000 values, the upper of the two in
    // the middle.
    std::ranges::nth_element(delays, delays.begin() + kCount / 2);
    // The time of an iteration is thus the delay of a typical trade, not the length of the run.
    state.SetIterationTime(delays[kCount / 2]);
  }

 private:
  using Clock = std::chrono::steady_clock;
  std::vector<Clock::time_point> m_Sent{kCount}, m_Heard{kCount};
  std::atomic<size_t> m_nHeard{0};
};

TDelays* g_Delays = nullptr;

void DelayOfATrade(benchmark::State& state) {
  UseTemporaryHome();
  platform::Thread connector("Connector", [&] {
    TSession session;
    session.OnTrade([](TConnectorAssetIdentifier, void*, uint32_t) KCALL { g_Delays->Heard(); });
    for (auto _ : state) {
      TDelays delays;
      // The callback has no captures and finds the measurement through this pointer, so it must be
      // set before the sender starts.
      g_Delays = &delays;
      std::vector<std::string> trades;
      while (trades.size() < TDelays::kCount) {
        const auto number = static_cast<uint32_t>(trades.size() + 1);
        // Encoded in advance, so that the encoding is not part of the delay.
        trades.push_back(session.Server().Encode("TICK0:N", {{.number = number}}));
      }
      // This thread has to serve its messages meanwhile, so the sending needs another one.
      std::thread sender([&] { delays.Send([&](size_t index) { session.Server().Send(trades[index]); }); });
      Serve([&] { return delays.Done(); });
      sender.join();
      delays.Report(state);
    }
  });
  connector.Start();
  connector.Join();
}
BENCHMARK(DelayOfATrade)->UseManualTime()->Unit(benchmark::kMicrosecond)->Iterations(3);

void DelayOfTwoThreads(benchmark::State& state) {
  standin::Server server({.cut = standin::CutNothing});
  const int client = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(server.Port());
  if (connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) return;
  while (server.LineCount() == 0) std::this_thread::yield();
  for (auto _ : state) {
    TDelays delays;
    std::counting_semaphore arrived(0);
    std::thread reader([&] {
      char bytes[4096];
      // TCP may join several one-byte sends into one read. Every byte stands for one item: a read
      // of three bytes adds three to the count and lets the receiver call Heard three times.
      for (size_t count = 0; count < TDelays::kCount;) {
        const ssize_t size = recv(client, bytes, sizeof bytes, 0);
        if (size <= 0) return;
        count += static_cast<size_t>(size);
        arrived.release(size);
      }
    });
    std::thread receiver([&] {
      while (!delays.Done()) {
        arrived.acquire();
        delays.Heard();
      }
    });
    delays.Send([&](size_t) { server.At(0).Send("x"); });
    reader.join();
    receiver.join();
    delays.Report(state);
  }
  close(client);
}
BENCHMARK(DelayOfTwoThreads)->UseManualTime()->Unit(benchmark::kMicrosecond)->Iterations(3);

}  // namespace
