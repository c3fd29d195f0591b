#include <gtest/gtest.h>

#include "marketdata/LumeranClientU.h"
#include "marketdata/MarketDataScene.h"

namespace kestro {
namespace {

using test::RunOnThread;
using test::TMarketDataScene;
using test::WaitFor;

TAssetIdentifier Asset(const std::string& ticker) { return {ticker, 'B', 0}; }
TDataSerieSubscribeRequest Trades(const std::string& ticker) {
  return {TDataSerieIdentifier::CreateTrade(Asset(ticker)), TFrequencySerieUpdate::fsuRealTime};
}
void Subscribe(TLumeranClient& client, const std::string& ticker) {
  client.Request(WM_SUBSCRIBE_DATASERIE, Trades(ticker));
}
void Unsubscribe(TLumeranClient& client, const std::string& ticker) {
  client.Request(WM_UNSUBSCRIBE_DATASERIE, Trades(ticker).DataSerieID);
}

TEST(LumeranClient, TickersThatAreDroppedAndSubscribedAgainAtOnceStaySubscribed) {
  RunOnThread([] {
    TMarketDataScene scene;
    std::vector<std::string> tickers, subscriptions;
    for (int index = 100; index < 200; ++index) {
      tickers.push_back("TICK" + std::to_string(index));
      subscriptions.push_back("trades " + tickers.back() + ":B");
    }
    for (const std::string& ticker : tickers) Subscribe(*scene.client, ticker);
    ASSERT_TRUE(scene.Subscribed(subscriptions));
    for (const std::string& ticker : tickers) Unsubscribe(*scene.client, ticker);
    for (const std::string& ticker : tickers) Subscribe(*scene.client, ticker);
    ASSERT_TRUE(WaitFor([&] {
      return std::ranges::all_of(subscriptions,
                                 [&](const std::string& text) { return scene.server.TimesAsked(text) == 2; });
    }));
    EXPECT_EQ(scene.server.Subscriptions(), subscriptions);
  });
}

// Exactly once each, whatever was wished while the line was down.
TEST(LumeranClient, RenewsItsSubscriptionsAfterALostConnection) {
  RunOnThread([] {
    TMarketDataScene scene;
    TLumeranClient& client = *scene.client;
    for (const char* ticker : {"AAAA3", "BBBB3"}) Subscribe(client, ticker);
    client.Request(WM_SUBSCRIBE_BOOK, Asset("AAAA3"));
    client.Request(WM_SUBSCRIBE_BOOK, Asset("BBBB3"));
    client.Request(WM_SUBSCRIBE_MINI_BOOK, Asset("AAAA3"));
    client.Request(WM_SUBSCRIBE_TINY_BOOK, Asset("AAAA3"));
    client.Request(WM_SUBSCRIBE_TINY_BOOK, Asset("BBBB3"));
    ASSERT_TRUE(scene.Subscribed({"offers AAAA3:B", "offers BBBB3:B", "prices AAAA3:B", "tiny AAAA3:B",
                                  "tiny BBBB3:B", "trades AAAA3:B", "trades BBBB3:B"}));

    client.Disconnect();
    ASSERT_TRUE(WaitFor([&] { return !client.GetLogged(); }));
    Unsubscribe(client, "BBBB3");
    client.Request(WM_UNSUBSCRIBE_BOOK, Asset("BBBB3"));
    client.Request(WM_UNSUBSCRIBE_TINY_BOOK, Asset("BBBB3"));
    Subscribe(client, "CCCC3");
    client.Request(WM_SUBSCRIBE_BOOK, Asset("CCCC3"));
    client.Connect();

    const std::vector<std::string> expected = {"offers AAAA3:B", "offers CCCC3:B", "prices AAAA3:B",
                                               "tiny AAAA3:B",   "trades AAAA3:B", "trades CCCC3:B"};
    ASSERT_TRUE(scene.Subscribed(expected));
    scene.server.SendClock();
    for (const std::string& subscription : expected)
      EXPECT_EQ(scene.server.TimesAsked(subscription), 1u) << subscription;
    EXPECT_EQ(scene.server.TimesAsked("trades BBBB3:B"), 0u);
  });
}

}  // namespace
}  // namespace kestro
