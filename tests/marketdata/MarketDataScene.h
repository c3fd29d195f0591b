#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "api/ConnectorSenderU.h"
#include "datafeed/IDataFeedManager.h"
#include "marketdata/LumeranClientU.h"
#include "marketdata/LumeranManagerU.h"
#include "net/LoginManagerU.h"
#include "platform/HostArguments.h"
#include "standin/StandInMarketData.h"
#include "support/IdleCalculation.h"
#include "support/IdleDataFeed.h"
#include "support/Support.h"

namespace kestro::test {

// A market-data client, its server, and what it needs of the rest of the library. On a thread with a queue.
struct TMarketDataScene {
  // Plays the login manager.
  platform::Window window{[](platform::Message&) {}};

  // After a login the calculation thread has everything asked for again.
  struct TFeed final : TIdleDataFeed {
    TLumeranClient* client = nullptr;
    void RequestNewToken() override { client->NewToken("TESTTOKEN"); }
  } feed;
  struct TDaemon final : TIdleCalcDaemon {
    TLumeranClient* client = nullptr;
    std::atomic<int> logins{0};
    void StartDataRequest(BrevantiServiceType, const TServerExchanges&, bool) override {
      client->Request(WM_START_DATA_REQUEST);
      ++logins;
    }
  } daemon;
  struct TManager final : TIdleDataManager {
    ICalcDaemon* calculation = nullptr;
    ICalcDaemon* GetCalcDaemon() override { return calculation; }
  } dataManager;

  standin::MarketDataServer server;
  std::unique_ptr<TLumeranClient> client;

  explicit TMarketDataScene(bool login = true) {
    platform::SetHostArguments({{"-m", "127.0.0.1", std::to_string(server.Port())}});
    g_LoginManagerHandle = window.Id();
    g_DataFeeder = &feed;
    dataManager.calculation = &daemon;
    g_DataManager = &dataManager;
    client = std::make_unique<TLumeranClient>(0, nullptr, TConnectionMode::cmDefault,
                                              TServerExchangeRec{'B', 1, 0}, 0);
    feed.client = daemon.client = client.get();
    client->Start();
    if (login) Login();
  }
  ~TMarketDataScene() {
    client.reset();
    g_DataManager = nullptr;
    g_DataFeeder = nullptr;
    g_LoginManagerHandle = 0;
  }

  void Login(const TSecretText& token = "TESTTOKEN") {
    LoginRec login;
    login.bxtLoginType = TLoginType::UserEmail;
    login.strLogin = "a@b.c";
    login.strToken = token;
    client->Login(login);
  }
  bool Subscribed(const std::vector<std::string>& subscriptions) const {
    return WaitFor([&] { return server.Subscriptions() == subscriptions; });
  }
};

}  // namespace kestro::test
