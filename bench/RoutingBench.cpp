/*
 * Measures orders from the call of RoteamentoSendOrder to their arrival at a local server, singly
 * as a delay and in bursts as throughput. TSession owns the server and the client and is also the
 * feed that the orders go through. The server's callback notes the time of each order and then
 * raises the count that the benchmarks wait on. Two bare threads, measured the same way, show what
 * sockets and wake-ups cost alone.
 */
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <semaphore>
#include <thread>
#include <vector>

#include "BenchHome.h"
#include "logging/LogStartU.h"
#include "platform/HostArguments.h"
#include "records/KrellOrderRecords.h"
#include "routing/client/KrellClientU.h"
#include "routing/client/RoutingRequests.h"
#include "standin/StandInRouting.h"
#include "support/IdleDataFeed.h"

// The road of an order from the call that sends it to its bytes at the server, logs included.
namespace {

using namespace kestro;
using Clock = std::chrono::steady_clock;

// Takes orders and answers none. With or without TLS, so that its cost can be told from that of the library.
class TSession final : public test::TIdleDataFeed {
 public:
  explicit TSession(bool tls)
      : m_Server({.certificate = tls ? standin::Certificate::Good : standin::Certificate::None,
                  .answer = [this](standin::Line& line, const std::string& frame) {
                    constexpr char kLogin = 6, kRequest = 4, kNewOrder = 1;
                    // Byte 1 tells the kind of frame, and byte 14 tells what a request asks for. A
                    // login is answered with the login reply and the state of the service in one
                    // go; new orders are just noted.
                    if (frame[1] == kLogin) {
                      line.Send(standin::RoutingLogin(0, {1000}) + standin::ServiceState(1000, 5, 3));
                    } else if (frame[1] == kRequest && frame[14] == kNewOrder) {
                      // The time is stored before the count goes up, so that whoever sees the new
                      // count also finds the time.
                      m_Heard[m_nHeard % m_Heard.size()] = Clock::now();
                      ++m_nHeard;
                    }
                  }}) {
    // The order matters: the folder is set before the logs open, and the authority and the
    // arguments before the client connects. The TLS switch has to agree with the server's
    // certificate.
    UseTemporaryHome();
    InitializeLogs();
    standin::TrustTestAuthority();
    platform::SetHostArguments(
        {{"-h", "127.0.0.1", std::to_string(m_Server.Port()), tls ? "-h-ssl" : "-h-nossl"}});
    m_Order.nBrokerID = TBrokerID{1000};
    m_Order.strAccountID = "12345-6";
    m_Order.AssetID = {"PETR4", 'B', 0};
    m_Order.dPrice = 38.5;
    m_Order.nQtd = 100;
    m_Order.strSenha = HashPasswordSHA1Hex("secret");
    m_Client = std::make_unique<TKrellClient>(0, nullptr, TConnectionMode::cmDefault);
    m_Client->Start();
    LoginRec login;
    login.bxtLoginType = TLoginType::UserEmail;
    login.strLogin = "a@b.c";
    m_Client->Login(login);
    while (!m_Client->GetLogged()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // the service state follows
  }
  ~TSession() {
    // The client goes while the logs are still open, as its work is logged.
    m_Client.reset();
    FinalizeLogs();
  }

  bool TellKrell(platform::Message request) override { return m_Client->Request(std::move(request)); }
  bool HasKrellClient() const override { return true; }

  void SendOrder(int64_t number) {
    KrellNewOrderRec order = m_Order;
    order.nMessageID = TMessageID{number};
    order.nKestroID = TLocalOrderID{number};
    // The session passes itself as the feed, so the request comes back through TellKrell to the
    // client.
    RoteamentoSendOrder(*this, std::move(order));
  }
  size_t Heard() const { return m_nHeard; }
  Clock::time_point HeardAt(size_t order) const { return m_Heard[order % m_Heard.size()]; }

 private:
  KrellNewOrderRec m_Order;
  // A ring: the order at index 100,000 takes slot 0 again. The 12,000 orders of the delay
  // benchmark fit in, and the bursts use the count alone. Count and ring are declared before the
  // server, whose callback writes to them.
  std::vector<Clock::time_point> m_Heard{100'000};
  std::atomic<size_t> m_nHeard{0};
  standin::Server m_Server;
  std::unique_ptr<TKrellClient> m_Client;
};

constexpr size_t kOrders = 4'000;

// One order at a time, so that all threads sleep when it comes.
template <class Send, class HeardAt>
void ReportDelay(benchmark::State& state, Send&& send, HeardAt&& heardAt) {
  for (auto _ : state) {
    std::vector<double> delays;
    while (delays.size() < kOrders) {
      std::this_thread::sleep_for(std::chrono::microseconds(200));
      const Clock::time_point start = Clock::now();
      send();
      // heardAt waits for the arrival but returns the time that the server noted, so the polling
      // here adds nothing to the delay.
      delays.push_back(std::chrono::duration<double>(heardAt() - start).count());
    }
    // The median keeps a few slow wake-ups from counting; with 4,000 values it is the one at index
    // 2,000.
    std::ranges::nth_element(delays, delays.begin() + kOrders / 2);
    state.SetIterationTime(delays[kOrders / 2]);
  }
}

void DelayOfAnOrder(benchmark::State& state) {
  TSession session(state.range(0) != 0);
  int64_t number = 0;
  ReportDelay(
      state, [&] { session.SendOrder(++number); },
      [&] {
        while (session.Heard() < static_cast<size_t>(number)) std::this_thread::yield();
        // Orders are numbered from 1 and slots from 0, so order 1 is found in slot 0.
        return session.HeardAt(static_cast<size_t>(number) - 1);
      });
}
BENCHMARK(DelayOfAnOrder)
    ->ArgName("tls")
    ->Arg(0)
    ->Arg(1)
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond)
    ->Iterations(3);

// What it takes anyhow: a thread that sleeps until it is told to write, and a server that sleeps until it
// reads.
void DelayOfTwoSleepingThreads(benchmark::State& state) {
  std::atomic<size_t> heard{0};
  // Needs no lock, as one frame is under way at a time: the server writes it before the count goes
  // up, and the reader looks after it has seen the count.
  Clock::time_point heardAt;
  standin::Server server({.cut = standin::CutInfo, .answer = [&](standin::Line&, const std::string&) {
                            heardAt = Clock::now();
                            ++heard;
                          }});
  const int client = socket(AF_INET, SOCK_STREAM, 0);
  const int yes = 1;
  // Without this the kernel may hold back a small frame while an earlier one is not yet
  // acknowledged.
  setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(server.Port());
  if (connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) return;
  const std::string frame = standin::RoutingFrame(4, std::string(200, 'x'));
  std::counting_semaphore told(0);
  std::atomic<bool> over{false};
  std::thread writer([&] {
    // Sleeps first and checks the flag after waking, so ending the thread takes a release as well
    // as the flag.
    for (told.acquire(); !over; told.acquire()) {
      if (send(client, frame.data(), frame.size(), 0) < 0) return;
    }
  });
  size_t sent = 0;
  ReportDelay(
      state,
      [&] {
        ++sent;
        told.release();
      },
      [&] {
        while (heard < sent) std::this_thread::yield();
        return heardAt;
      });
  // Set before the release: the other way round the writer could wake, send one more frame and
  // then sleep for good.
  over = true;
  told.release();
  writer.join();
  close(client);
}
BENCHMARK(DelayOfTwoSleepingThreads)->UseManualTime()->Unit(benchmark::kMicrosecond)->Iterations(3);

void OrdersOfOneThread(benchmark::State& state) {
  constexpr int64_t kBurst = 20'000;
  TSession session(true);
  int64_t number = 0;
  for (auto _ : state) {
    // Sends 20,000 orders without waiting for any of them; the time runs until the server has
    // heard the last.
    for (int64_t end = number + kBurst; number < end;) session.SendOrder(++number);
    while (session.Heard() < static_cast<size_t>(number))
      std::this_thread::sleep_for(std::chrono::microseconds(50));
  }
  state.SetItemsProcessed(number);
}
BENCHMARK(OrdersOfOneThread)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
