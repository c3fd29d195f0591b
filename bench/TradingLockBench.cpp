// How long a host waits for the trading model: while a login brings it many accounts and positions, while
// another of its threads lists all orders, and among many threads.
#include <benchmark/benchmark.h>
#include <pthread.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "BenchHome.h"
#include "KestroDLL.h"
#include "core/RegistryUtilsU.h"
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
std::atomic<double> g_Begun{0}, g_Done{0};            // what it had worked at a login, and behind it

clockid_t ClockOfThisThread() {
  clockid_t clock = CLOCK_MONOTONIC;
  pthread_getcpuclockid(pthread_self(), &clock);
  return clock;
}

double Work(clockid_t worker) {
  timespec time{};
  clock_gettime(worker, &time);
  return static_cast<double>(time.tv_sec) * 1e6 + static_cast<double>(time.tv_nsec) / 1e3;
}

void KCALL OnState(int32_t type, int32_t value) {
  g_Connector = ClockOfThisThread();
  if (type == 0 && value == 0) g_Begun = Work(g_Connector);
  if (type == 1 && value == 5) g_bReady = true;
}

// Each call of a host, in microseconds: how long it took, and how much the thread has worked meanwhile that
// it may have waited for. The latter is what counts on a busy machine.
struct TCalls {
  std::vector<double> Lasted, Worked;

  void Make(clockid_t worker) {
    const double work = Work(worker);
    const Clock::time_point start = Clock::now();
    benchmark::DoNotOptimize(GetAccountCount());
    Lasted.push_back(std::chrono::duration<double, std::micro>(Clock::now() - start).count());
    Worked.push_back(Work(worker) - work);
    std::this_thread::sleep_for(std::chrono::microseconds(50));
  }
  static double Quantile(std::vector<double>& values, double part) {
    const auto at =
        values.begin() + static_cast<std::ptrdiff_t>(part * static_cast<double>(values.size() - 1));
    std::ranges::nth_element(values, at);
    return *at;
  }
  void Report(benchmark::State& state) {
    state.counters["median_us"] = Quantile(Lasted, 0.5);
    state.counters["p999_us"] = Quantile(Lasted, 0.999);
    state.counters["longest_us"] = Quantile(Lasted, 1);
    state.counters["longest_work_us"] = Quantile(Worked, 1);
  }
};

// A host that trades at stand-in servers.
class TTrader {
 public:
  // The first account has had so many orders today, and pays brokerage for each.
  TTrader(std::vector<standin::RoutingAccount> accounts, int orders)
      : m_nAccounts(static_cast<int32_t>(accounts.size())),
        m_Routing({{.id = m_nBroker, .accounts = std::move(accounts)}}) {
    // Each is filled in two parts, the second one after many other orders.
    const standin::Moment start = standin::Now() - orders - 10'000;
    for (int number = 0; number < orders; ++number) {
      const standin::Moment created = start + number, closed = created + int64_t{7'919} * number % 10'000;
      m_Routing.Add({.broker = m_nBroker,
                     .account = "A10000",
                     .ticker = "TICK0",
                     .price = 38.5,
                     .filled = 100,
                     .average = 38.5,
                     .status = 2,
                     .created = created,
                     .updated = closed,
                     .closed = closed,
                     .localId = 1 + number,
                     .trades = {{38.5, 60, created, "E" + std::to_string(number)},
                                {38.5, 40, closed, "F" + std::to_string(number)}}});
    }
    const RegistryKey brokerage(RegistryPaths().strRoteamentoKey + "Brokerage\\" + std::to_string(m_nBroker) +
                                "\\A10000\\BOV\\0");
    for (const auto& [name, value] :
         {std::pair{"BrokerageType", "2"}, {"Percentage", "0,5"}, {"Start", "5/3/2024"}})
      RegWriteString(brokerage, name, value);
    const auto port = [](const auto& server) { return std::to_string(server.Port()); };
    platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", port(m_Login), "-m", "127.0.0.1",
                                                        port(m_Market), "-h", "127.0.0.1", port(m_Routing)});
    Start();
  }
  ~TTrader() { DLLFinalize(); }

  // Again after DLLFinalize()
  static void Start() {
    g_bReady = false;
    g_Done = 0;
    DLLInitializeLogin(u"a@b.c", u"secret", OnState, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                       nullptr, nullptr, nullptr, nullptr);
    SetInitializedAfterLoginCallback([]() KCALL { g_Done = Work(ClockOfThisThread()); });
    while (GetAccountCount() < 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }

  // Until the library has applied all that it was sent, and has nothing to do any more.
  void WatchLogin(TCalls& calls) const {
    constexpr double kBusy = 500;  // us of work between two looks
    bool isBusy = true;
    while (isBusy) {
      const double before = Work(g_Connector);
      for (const auto end = Clock::now() + std::chrono::milliseconds(250); Clock::now() < end;)
        calls.Make(g_Connector);
      isBusy = !g_bReady || GetAccountCount() < m_nAccounts || Work(g_Connector) - before > kBusy;
    }
  }
  // Those of the first account. Answers how many.
  int64_t ListOrders() const {
    const TConnectorAccountIdentifier account{0, m_nBroker, u"A10000", u"", 0};
    int64_t orders = 0;
    EnumerateAllOrders(&account, 0, reinterpret_cast<intptr_t>(&orders),
                       [](PConnectorOrder, intptr_t count) KCALL -> int32_t {
                         ++*reinterpret_cast<int64_t*>(count);
                         return 1;
                       });
    return orders;
  }
  void BeginDay() {
    standin::SetClock(standin::Now() + 86'400'000);
    m_Market.SendClock();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    m_Routing.SendClock();
  }
  void LoseLineAndSum() {
    constexpr uint8_t kHistory = 4;
    const size_t asked = m_Routing.ReceivedRequests(kHistory).size();
    m_Routing.Misbehave({.wrongSums = 1});
    LoseLine();
    while (m_Routing.ReceivedRequests(kHistory).size() < asked + 2)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  void LoseLine() {
    g_bReady = false;
    m_Routing.DropLine();
  }

 private:
  struct THome {
    THome() {
      UseTemporaryHome();
      standin::TrustTestAuthority();
    }
  } m_Home;
  static inline int32_t s_nBrokers = 1000;
  const int32_t m_nBroker = ++s_nBrokers;  // the library knows the orders of those before
  const int32_t m_nAccounts;
  standin::Server m_Login{standin::InfoServer(standin::LoginAccepted())};
  standin::MarketDataServer m_Market;
  standin::RoutingServer m_Routing;
};

// What the orders of today cost a session: the work of the connector thread until the login has brought them
// all, and the time that the end takes. Neither may grow faster than their number.
void OrdersOfASession(benchmark::State& state) {
  for (auto _ : state) {
    const TTrader trader({{.id = "A10000"}}, static_cast<int>(state.range(0)));
    while (trader.ListOrders() < state.range(0)) std::this_thread::sleep_for(std::chrono::milliseconds(250));
    state.counters["login_ms"] = Work(g_Connector) / 1e3;
    const Clock::time_point start = Clock::now();
    DLLFinalize();
    state.counters["end_ms"] = std::chrono::duration<double, std::milli>(Clock::now() - start).count();
  }
}
BENCHMARK(OrdersOfASession)
    ->ArgName("orders")
    ->Arg(10'000)
    ->Arg(100'000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

// The accounts of an earlier session are there before the server lists them. Until then the host hears
// nothing.
void StartWithKnownAccounts(benchmark::State& state) {
  std::vector<standin::RoutingAccount> accounts;
  for (int number = 0; number < kAccounts; ++number) accounts.push_back({.id = "A" + std::to_string(number)});
  const TTrader trader(std::move(accounts), 0);
  TCalls calls;
  trader.WatchLogin(calls);
  for (auto _ : state) {
    DLLFinalize();
    TTrader::Start();
    while (g_Done == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    state.counters["start_ms"] = (g_Done - g_Begun) / 1e3;
  }
}
BENCHMARK(StartWithKnownAccounts)->Iterations(3)->Unit(benchmark::kMillisecond);

// Logins, the first at the start and the others after a lost line. Each account has a position and the first
// one the rest, or the first one has all of them.
void WaitForTheModel(benchmark::State& state) {
  std::vector<standin::RoutingAccount> accounts;
  for (int number = 0; number < kAccounts; ++number)
    accounts.push_back({.id = "A" + std::to_string(10'000 + number), .positions = state.range(0) ? 0 : 1});
  accounts[0].positions = kPositions - (state.range(0) ? 0 : kAccounts - 1);
  TTrader trader(std::move(accounts), kOrders);
  TCalls calls;
  for (auto _ : state) {
    trader.WatchLogin(calls);
    trader.LoseLine();  // and the next login
  }
  calls.Report(state);
}
BENCHMARK(WaitForTheModel)
    ->ArgName("in_one_account")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

// What happens to all orders of an account while others trade: a new day begins, or the sums of client and
// server differ after a login.
template <class Event>
void WaitWhileOrdersChange(benchmark::State& state, Event&& event) {
  constexpr standin::Moment kDay = 86'400'000;
  standin::SetClock(standin::Now() / kDay * kDay + kDay / 2);
  {
    TTrader trader({{.id = "A10000"}}, static_cast<int>(state.range(0)));
    while (trader.ListOrders() < state.range(0)) std::this_thread::sleep_for(std::chrono::milliseconds(100));
    TCalls before, calls;
    trader.WatchLogin(before);
    for (auto _ : state) {
      event(trader);
      trader.WatchLogin(calls);
    }
    calls.Report(state);
  }
  standin::SetClock(0);
}
void WaitAtMidnight(benchmark::State& state) {
  WaitWhileOrdersChange(state, [](TTrader& trader) { trader.BeginDay(); });
}
void WaitForAllOrders(benchmark::State& state) {
  WaitWhileOrdersChange(state, [](TTrader& trader) { trader.LoseLineAndSum(); });
}
BENCHMARK(WaitAtMidnight)->ArgName("orders")->Arg(10'000)->Arg(100'000)->Iterations(1);
BENCHMARK(WaitForAllOrders)->ArgName("orders")->Arg(10'000)->Iterations(1);

// The time is that of a list.
void WaitWhileOrdersAreListed(benchmark::State& state) {
  const TTrader trader({{.id = "A10000"}}, static_cast<int>(state.range(0)));
  while (trader.ListOrders() < state.range(0)) std::this_thread::sleep_for(std::chrono::milliseconds(100));
  TCalls calls;
  for (auto _ : state) {
    std::atomic<clockid_t> worker{CLOCK_MONOTONIC};
    std::atomic<bool> isListed{false};
    std::thread lister([&] {
      worker = ClockOfThisThread();
      trader.ListOrders();
      isListed = true;
    });
    while (worker == CLOCK_MONOTONIC) std::this_thread::yield();
    do {
      calls.Make(worker);
    } while (!isListed);
    lister.join();
  }
  calls.Report(state);
}
BENCHMARK(WaitWhileOrdersAreListed)
    ->ArgName("orders")
    ->Arg(10'000)
    ->Arg(100'000)
    ->Iterations(5)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// Each strategy of a host has a thread, which looks at the account again and again.
void WaitAmongOtherThreads(benchmark::State& state) {
  const TTrader trader({{.id = "A10000"}}, 0);
  TCalls calls;
  for (auto _ : state) {
    std::vector<TCalls> ofThreads(static_cast<size_t>(state.range(0)));
    std::vector<std::jthread> threads;
    for (TCalls& mine : ofThreads) {
      threads.emplace_back([&mine] {
        for (int call = 0; call < 2'000; ++call) mine.Make(g_Connector);
      });
    }
    threads.clear();
    for (const TCalls& some : ofThreads) {
      calls.Lasted.insert(calls.Lasted.end(), some.Lasted.begin(), some.Lasted.end());
      calls.Worked.insert(calls.Worked.end(), some.Worked.begin(), some.Worked.end());
    }
  }
  calls.Report(state);
}
BENCHMARK(WaitAmongOtherThreads)->ArgName("threads")->Arg(4)->Arg(32)->Iterations(3)->UseRealTime();

}  // namespace
}  // namespace kestro
