// demo HOST...: runs the host against stand-in servers on this computer, which accept any login. The
// market-data server trades PETR4 while somebody listens.
//
// The examples are made to show lost connections. Once the host has heard a few trades, first the login
// server drops its connection, then the market-data server; when trades come again, the host gets a Ctrl-C. A
// host that sends orders has the first filled and the second accepted; it loses the connection before it
// hears of the third.
//
// "demo --own HOST..." leaves the host alone: nothing is lost, every order is filled, and it ends when it
// likes.
#include <signal.h>
#include <spawn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "standin/StandInInfo.h"
#include "standin/StandInMarketData.h"
#include "standin/StandInRouting.h"

using namespace kestro::standin;

namespace {

Trade Deal(uint32_t number, int64_t price, Moment time = Now()) {
  constexpr int64_t kQuantity = 100;
  return {.time = time,
          .number = number,
          .price = price,
          .quantity = kQuantity,
          .volume = price * kQuantity * 100};
}

// PETR4 as of an ordinary day, and yesterday's trades.
Ticker Petr4() {
  Ticker ticker{.lastClose = 3'845};
  for (int level = 0; level < 5; ++level) {
    ticker.buyLevels.push_back({3'849 - level, 100 * (level + 1), 1});
    ticker.sellLevels.push_back({3'851 + level, 100 * (level + 1), 1});
  }
  // The library reports tickers of which it is told less than thirty fields. These have no meaning yet.
  for (uint16_t field = 37; field <= 110; ++field) {
    if (field <= 43 || field > 90) ticker.information[field];
  }
  for (uint32_t i = 1; i <= 40; ++i)
    ticker.history.push_back(Deal(i, 3'840 + i % 5, Now() - 86'400'000 + i * 1'000));
  return ticker;
}

// The values of the day after one more trade.
void Count(Daily& day, const Trade& trade) {
  if (day.trades++ == 0) day.open = day.high = day.low = trade.price;
  day.time = trade.time;
  day.high = std::max(day.high, trade.price);
  day.low = std::min(day.low, trade.price);
  day.close = trade.price;
  day.quantity += trade.quantity;
  day.volume += trade.price * trade.quantity;
}

// Starts the host with the servers as arguments. It writes to `output`, or where this program does. -1:
// failed.
pid_t Start(std::vector<std::string> words, const std::map<std::string, uint16_t>& servers,
            const int* output) {
  for (const auto& [option, port] : servers)
    words.insert(words.end(), {option, "127.0.0.1", std::to_string(port)});
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  if (output) {
    posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
    posix_spawn_file_actions_addclose(&actions, output[0]);
  }
  pid_t host = 0;
  const int error = posix_spawnp(&host, arguments[0], &actions, nullptr, arguments.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  if (error == 0) return host;
  fprintf(stderr, "%s: %s\n", arguments[0], strerror(error));
  return -1;
}

// Shows what the host writes, and troubles it by that. Returns how many trades it has heard of.
int Trouble(pid_t host, int output, Server& login, MarketDataServer& market) {
  int trades = 0;
  char line[256];
  for (FILE* lines = fdopen(output, "r"); fgets(line, sizeof line, lines);) {
    printf("host    %s", line);
    fflush(stdout);
    if (strncmp(line, "Buying 300", 10) == 0)
      puts("servers The order server takes it, and drops the connection before it answers.");
    if (strncmp(line, "Trade", 5) != 0) continue;
    ++trades;
    if (trades == 3) {
      puts("servers The login server drops the connection.");
      login.At(0).Reset();
    } else if (trades == 6) {
      puts("servers The market-data server drops the connection.");
      market.DropLine();
    } else if (trades == 9) {
      puts("servers The host has its trades back. Ctrl-C now.");
      kill(host, SIGINT);
    }
  }
  return trades;
}

}  // namespace

int main(int argc, char** argv) {
  const bool isOwn = argc > 1 && strcmp(argv[1], "--own") == 0;
  const std::vector<std::string> words(argv + (isOwn ? 2 : 1), argv + argc);
  if (words.empty()) return 2;
  signal(SIGINT, [](int) {});  // a Ctrl-C is meant for the host
  TrustTestAuthority();
  Server login(InfoServer(LoginAccepted()));
  MarketDataServer market;
  market.Answer(Petr4());
  RoutingServer routing;
  routing.Plan({.marketPrice = 38.5});
  if (!isOwn) {
    routing.PlanNext({.answer = OrderPlan::Fill});
    routing.PlanNext({.answer = OrderPlan::Accept});
    routing.PlanNext({.answer = OrderPlan::Accept});  // the second order's cancellation
    routing.PlanNext({.answer = OrderPlan::DropLine});
  }
  setenv("KESTRO_USER", "demo@example.com", 1);
  setenv("KESTRO_PASSWORD", "demo", 1);
  setenv("KESTRO_ORDER_PASSWORD", "demo", 1);

  int output[2];
  if (!isOwn && pipe(output) != 0) return 1;
  const pid_t host = Start(words, {{"-i", login.Port()}, {"-m", market.Port()}, {"-h", routing.Port()}},
                           isOwn ? nullptr : output);
  if (host < 0) return 1;

  std::atomic<bool> done{false};
  std::thread exchange([&] {
    Daily day;
    for (uint32_t number = 1; !done; ++number) {
      const Trade trade = Deal(number, 3'850 + number % 3);
      Count(day, trade);
      market.PushTrades("PETR4:B", {trade});
      market.PushDaily("PETR4:B", day);
      // A sign of life every 18 s
      if (number % 60 == 0 && login.LineCount() > 0) login.At(login.LineCount() - 1).Send(InfoClock());
      std::this_thread::sleep_for(std::chrono::milliseconds(300));
    }
  });
  int trades = 0;
  if (!isOwn) {
    close(output[1]);
    trades = Trouble(host, output[0], login, market);
  }
  int status = 0;
  waitpid(host, &status, 0);
  done = true;
  exchange.join();
  const int result = WIFEXITED(status) ? WEXITSTATUS(status) : 1;
  const bool isAllSeen = isOwn || trades >= 9 || routing.Orders().size() == 3;
  return result == 0 && !isAllSeen ? 1 : result;
}
