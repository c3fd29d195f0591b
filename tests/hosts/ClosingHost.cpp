// A host that enters and closes in every callback, and on two threads of its own, as fast as it can.
//   die MICROSECONDS   ends it without any notice, so much later
//   out                enters no more
// At the end of its input it ends as it should.
#include <signal.h>

#include <atomic>
#include <chrono>
#include <iostream>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "KestroDLL.h"
#include "routing/accounts/RoteamentoAccountU.h"

namespace {

constexpr const char16_t* kPassword = u"order password";

// What it holds. Orders of its own only make that larger.
struct TPlace {
  const char16_t *Account, *SubAccount, *Ticker;
  uint8_t Side;

  TConnectorAccountIdentifier AccountID() const { return {0, 1000, Account, SubAccount, 0}; }
  TConnectorAssetIdentifier AssetID() const { return {0, Ticker, u"B", 0}; }
};
constexpr TPlace kPlaces[] = {{u"ACC1", u"", u"PETR4", 1},
                              {u"ACC1", u"S1", u"VALE3", 1},
                              {u"ACC2", u"", u"PETR4", 1},
                              {u"ACC2", u"", u"VALE3", 2}};

std::atomic<bool> g_IsEntering{true}, g_IsOver;

size_t Below(size_t limit) {
  thread_local std::mt19937_64 random(std::random_device{}());
  return random() % limit;
}

void Close(const TPlace& place) {
  const size_t form = *place.SubAccount ? 0 : Below(3);
  if (form == 1) {
    SendZeroPosition(place.Account, u"1000", place.Ticker, u"B", kPassword, 38.5);
  } else if (form == 2) {
    SendZeroPositionAtMarket(place.Account, u"1000", place.Ticker, u"B", kPassword);
  } else {
    const TConnectorZeroPosition zero{0, place.AccountID(), place.AssetID(), kPassword, 38.5, 0};
    SendZeroPositionV2(&zero);
  }
}

void Act() {
  const TPlace& place = kPlaces[Below(std::size(kPlaces))];
  if (Below(30) == 0) {
    const TConnectorCancelOrders cancel{0, place.AccountID(), place.AssetID(), kPassword};
    SendCancelOrdersV2(&cancel);
  }
  if (!g_IsEntering || Below(5) != 0) return Close(place);
  const auto quantity = static_cast<int64_t>(100 * (1 + Below(5)));
  const TConnectorSendOrder order{1, place.AccountID(), place.AssetID(), kPassword, 2, place.Side, 20,
                                  0, quantity};
  SendOrder(&order);
}

void KCALL OnState(int32_t type, int32_t value) {
  if (type != 1 || value != 5) return;
  for (const TPlace& place : kPlaces) Close(place);
}
void KCALL OnOrder(TConnectorOrderIdentifier) {
  if (!g_IsOver && Below(2) == 0) Act();
}

}  // namespace

int main() {
  // What is lost counts as lost soon.
  kestro::TRoteamentoAccount::ConfirmationTime = std::chrono::seconds(2);
  kestro::TRoteamentoAccount::HistoryPatience = std::chrono::seconds(2);
  kestro::TRoteamentoAccount::RestoringPatience = std::chrono::seconds(2);
  DLLInitializeLogin(u"a@b.c", u"secret", OnState, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                     nullptr, nullptr, nullptr, nullptr);
  while (SetOrderCallback(OnOrder) != BX_OK) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 2; ++thread) {
    threads.emplace_back([] {
      while (!g_IsOver) {
        Act();
        std::this_thread::sleep_for(std::chrono::microseconds(Below(2000)));
      }
    });
  }
  int64_t wait = 0;
  for (std::string command; std::cin >> command;) {
    if (command == "out") g_IsEntering = false;
    if (command != "die" || !(std::cin >> wait)) continue;
    std::this_thread::sleep_for(std::chrono::microseconds(wait));
    raise(SIGKILL);
  }
  g_IsOver = true;
  for (std::thread& thread : threads) thread.join();
  return DLLFinalize() == BX_OK ? 0 : 1;
}
