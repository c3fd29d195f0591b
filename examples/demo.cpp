// demo HOST...: runs the host against stand-in servers on this computer. The market-data server trades while
// somebody listens. Once the host has heard a few trades, first the login server drops its connection, then
// the market-data server; when trades come again, the host gets a Ctrl-C. A host that sends orders has the
// first filled and the second accepted; it loses the connection before it hears of the third.
#include <signal.h>
#include <spawn.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "standin/StandInInfo.h"
#include "standin/StandInMarketData.h"
#include "standin/StandInRouting.h"

using namespace kestro::standin;

namespace {

// PETR4 as of an ordinary day, and yesterday's trades.
Ticker Petr4() {
  Ticker ticker;
  for (int level = 0; level < 5; ++level) {
    ticker.buyLevels.push_back({3'849 - level, 100 * (level + 1), 1});
    ticker.sellLevels.push_back({3'851 + level, 100 * (level + 1), 1});
  }
  // The library reports tickers of which it is told less than thirty fields. These have no meaning yet.
  for (uint16_t field = 37; field <= 110; ++field) {
    if (field <= 43 || field > 90) ticker.information[field];
  }
  for (uint32_t i = 1; i <= 40; ++i)
    ticker.history.push_back({.time = Now() - 86'400'000 + i * 1'000, .number = i, .price = 3'840 + i % 5});
  return ticker;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) return 2;
  TrustTestAuthority();
  Server login(InfoServer(LoginAccepted()));
  MarketDataServer market;
  market.Answer(Petr4());
  RoutingServer routing;
  routing.PlanNext({.answer = OrderPlan::Fill});
  routing.PlanNext({.answer = OrderPlan::Accept});
  routing.PlanNext({.answer = OrderPlan::Accept});  // the second order's cancellation
  routing.PlanNext({.answer = OrderPlan::DropLine});
  setenv("KESTRO_USER", "demo@example.com", 1);
  setenv("KESTRO_PASSWORD", "demo", 1);
  setenv("KESTRO_ORDER_PASSWORD", "demo", 1);

  int output[2];
  if (pipe(output) != 0) return 1;
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
  posix_spawn_file_actions_addclose(&actions, output[0]);
  std::vector<std::string> words(argv + 1, argv + argc);
  for (const auto& [option, port] :
       {std::pair{"-i", login.Port()}, {"-m", market.Port()}, {"-h", routing.Port()}})
    words.insert(words.end(), {option, "127.0.0.1", std::to_string(port)});
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  arguments.push_back(nullptr);
  pid_t host = 0;
  const int failed = posix_spawnp(&host, arguments[0], &actions, nullptr, arguments.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  if (failed) return 1;
  close(output[1]);

  std::atomic<bool> done{false};
  std::thread exchange([&] {
    for (uint32_t number = 1; !done; ++number) {
      market.PushTrades("PETR4:B", {{.number = number, .price = 3'850 + number % 3, .quantity = 100}});
      std::this_thread::sleep_for(std::chrono::milliseconds(300));
    }
  });

  int trades = 0;
  char line[256];
  for (FILE* lines = fdopen(output[0], "r"); fgets(line, sizeof line, lines);) {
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
  done = true;
  exchange.join();
  int status = 0;
  waitpid(host, &status, 0);
  const bool isAllSeen = trades >= 9 || routing.Orders().size() == 3;
  return WIFEXITED(status) && WEXITSTATUS(status) == 0 && isAllSeen ? 0 : 1;
}
