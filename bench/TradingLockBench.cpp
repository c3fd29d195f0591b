// How long a host waits for the trading model while a login brings it many accounts and positions.
#include <benchmark/benchmark.h>
#include <pthread.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "BenchHome.h"
#include "KestroDLL.h"
#include "platform/HostArguments.h"
#include "standin/StandInInfo.h"
#include "standin/StandInMarketData.h"
#include "standin/StandInRouting.h"

namespace kestro {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int kAccounts = 2'500, kPositions = 3'000, kOrders = 3'000;

std::atomic<clockid_t> g_Connector{CLOCK_MONOTONIC};  // the time that its thread has worked
std::atomic<bool> g_bReady{false};                    // a broker takes orders

void KCALL OnState(int32_t type, int32_t value) {
  clockid_t clock;
  if (pthread_getcpuclockid(pthread_self(), &clock) == 0) g_Connector = clock;
  if (type == 1 && value == 5) g_bReady = true;
}

double ConnectorWork() {
  timespec time{};
  clock_gettime(g_Connector, &time);
  return static_cast<double>(time.tv_sec) * 1e6 + static_cast<double>(time.tv_nsec) / 1e3;
}

// Each call of a host, in microseconds: how long it took, and how much the connector thread has worked
// meanwhile. The latter is what counts on a busy machine.
struct TCalls {
  std::vector<double> Lasted, Worked;

  void Make() {
    const double work = ConnectorWork();
    const Clock::time_point start = Clock::now();
    benchmark::DoNotOptimize(GetAccountCount());
    Lasted.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count());
    Worked.push_back(ConnectorWork() - work);
  }
  static double Quantile(std::vector<double>& values, double part) {
    const auto at =
        values.begin() + static_cast<std::ptrdiff_t>(part * static_cast<double>(values.size() - 1));
    std::ranges::nth_element(values, at);
    return *at;
  }
};

// Until the library has applied all that it was sent, and has nothing to do any more.
void WatchLogin(TCalls& calls) {
  constexpr double kBusy = 500;  // us of work between two looks
  bool isBusy = true;
  while (isBusy) {
    const double before = ConnectorWork();
    for (const auto end = Clock::now() + std::chrono::milliseconds(250); Clock::now() < end;) {
      calls.Make();
      std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
    isBusy = !g_bReady || GetAccountCount() < kAccounts || ConnectorWork() - before > kBusy;
  }
}

// Logins, the first at the start and the others after a lost line. Each account has a position and the first
// one the rest, or the first one has all of them.
void WaitForTheModel(benchmark::State& state) {
  UseTemporaryHome();
  std::vector<standin::RoutingAccount> accounts;
  for (int number = 0; number < kAccounts; ++number)
    accounts.push_back({.id = "A" + std::to_string(10'000 + number), .positions = state.range(0) ? 0 : 1});
  accounts[0].positions = kPositions - (state.range(0) ? 0 : kAccounts - 1);

  standin::TrustTestAuthority();
  standin::Server login(standin::InfoServer(standin::LoginAccepted()));
  standin::MarketDataServer market;
  standin::RoutingServer routing({{.accounts = std::move(accounts)}});
  for (int number = 0; number < kOrders; ++number) {  // of today, in the first account
    const standin::Moment now = standin::Now();
    routing.Add({.account = "A10000",
                 .ticker = "TICK0",
                 .price = 38.5,
                 .filled = 100,
                 .average = 38.5,
                 .status = 2,
                 .closed = now,
                 .localId = 1 + number,
                 .trades = {{.price = 38.5, .quantity = 100, .id = "E" + std::to_string(number)}}});
  }
  const auto port = [](uint16_t number) { return std::to_string(number); };
  platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", port(login.Port()), "-m",
                                                      "127.0.0.1", port(market.Port()), "-h", "127.0.0.1",
                                                      port(routing.Port())});
  g_bReady = false;
  DLLInitializeLogin(u"a@b.c", u"secret", OnState, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                     nullptr, nullptr, nullptr, nullptr);
  while (GetAccountCount() < 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  TCalls calls;
  for (auto _ : state) {
    WatchLogin(calls);
    g_bReady = false;
    routing.DropLine();  // and the next login
  }
  DLLFinalize();
  state.counters["median_us"] = TCalls::Quantile(calls.Lasted, 0.5);
  state.counters["p999_us"] = TCalls::Quantile(calls.Lasted, 0.999);
  state.counters["longest_us"] = TCalls::Quantile(calls.Lasted, 1);
  state.counters["longest_work_us"] = TCalls::Quantile(calls.Worked, 1);
}
BENCHMARK(WaitForTheModel)
    ->ArgName("in_one_account")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kestro
