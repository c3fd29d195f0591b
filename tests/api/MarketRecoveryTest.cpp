// What a host regains by itself once the market-data server is as it should be.
#include <gtest/gtest.h>

#include "api/MarketScene.h"

namespace kestro {
namespace {

using test::MarketHost;
using test::WaitFor;

// Each test spoils the server's answers or its line, puts them right again, and checks what the
// host gets back. Trades with new numbers show that the ticker is really subscribed, not just
// reported so.
class MarketRecovery : public test::MarketSession {
 protected:
  // First pushes until the server has a subscriber, then waits for the host to be told. It looks
  // at the last trade only, so each call needs a new number. The spaces around it keep 2 from
  // being found in 12.
  testing::AssertionResult Comes(uint32_t trade) {
    if (!WaitFor([&] { return m_Market.PushTrades("PETR4:B", {{.number = trade, .price = 3'850}}); }))
      return testing::AssertionFailure() << "PETR4 is not subscribed";
    const bool came = WaitFor([&] {
      const std::vector<std::string> trades = MarketHost::Lines("trade PETR4:B");
      return !trades.empty() &&
             trades.back().find(" " + std::to_string(trade) + " 38.5 ") != std::string::npos;
    });
    return came ? testing::AssertionSuccess() : testing::AssertionFailure() << "no trade " << trade;
  }
  // The server is gone for a moment, and is another one afterwards.
  void Restart(standin::Ticker petr) {
    // The count is taken and the new answer set before the line drops, so the next login already
    // meets the changed server.
    const size_t logins = m_Market.Logins();
    m_Market.Answer(std::move(petr));
    m_Market.DropLine();
    EXPECT_TRUE(WaitFor([&] { return m_Market.Logins() > logins; }));
  }
  // Each try is a real SubscribeTicker(), so with BX_OK the ticker is subscribed afterwards.
  static bool Subscribes(int32_t result) {
    return WaitFor([&] { return SubscribeTicker(u"PETR4", u"B") == result; });
  }

  static constexpr uint8_t kWrongToken = 24;
  const standin::Ticker m_Unknown{.result = 1, .information = {{1, "\x01"}}};
};

TEST_F(MarketRecovery, ATickerThatTheServerDidNotKnowForAMoment) {
  EXPECT_TRUE(Subscribes(BX_OK));
  EXPECT_TRUE(Comes(1));
  Restart(m_Unknown);
  EXPECT_TRUE(MarketHost::Heard("invalid PETR4:B"));
  EXPECT_TRUE(Subscribes(BX_INVALID_TICKER));
  Restart({.buyLevels = {{3'849, 100, 1}}});
  // The host's last call was refused and it makes no new one. The trade can only come because the
  // library subscribed again after the login.
  EXPECT_TRUE(Comes(2));
  EXPECT_TRUE(MarketHost::Heard("best PETR4:B 38.49 100 0"));
  EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed("series PETR4:B 2 1 1"); }));
  // By its information the asset counts as valid again, which orders may depend on.
  EXPECT_TRUE(WaitFor([&] { return !m_Market.Received('T').empty(); }));
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);

  Restart(m_Unknown);
  EXPECT_TRUE(Subscribes(BX_INVALID_TICKER));
  // A new session must not remember the refusal: the first SubscribeTicker() after Start() has to
  // succeed, with no waiting.
  DLLFinalize();
  m_Market.Answer({});
  Start();
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  EXPECT_TRUE(Comes(3));
}

TEST_F(MarketRecovery, ATickerThatTheServerKnowsLaterOnTheSameConnection) {
  EXPECT_TRUE(Subscribes(BX_OK));
  EXPECT_TRUE(Comes(1));
  Restart(m_Unknown);
  EXPECT_TRUE(MarketHost::Heard("invalid PETR4:B"));
  // The line stays up this time, so no login can trigger the recovery; the library has to ask
  // again by itself.
  m_Market.Answer({.buyLevels = {{3'849, 100, 1}}});
  EXPECT_TRUE(Comes(2));
  EXPECT_TRUE(MarketHost::Heard("best PETR4:B 38.49 100 0"));
  EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed("series PETR4:B 2 1 1"); }));
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  // The login of the start and that of Restart(). A third would mean that the ticker came back
  // through a new connection.
  EXPECT_EQ(m_Market.Logins(), 2u);
  EXPECT_EQ(MarketHost::Lines("invalid").size(), 1u);
}

// It still counted the subscriptions of the lost line.
TEST_F(MarketRecovery, ATickerThatTheServerHadNoRoomForAtFirst) {
  EXPECT_TRUE(Subscribes(BX_OK));
  EXPECT_TRUE(Comes(1));
  // Set before the line drops, so that the renewed subscriptions are the ones refused.
  m_Market.Misbehave({.noRoomFor = {"trades PETR4:B", "tiny PETR4:B"}});
  m_Market.DropLine();
  EXPECT_TRUE(MarketHost::Heard("invalid PETR4:B"));
  m_Market.Misbehave({});
  EXPECT_TRUE(Comes(2));
  EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed("tiny PETR4:B"); }));
  EXPECT_EQ(MarketHost::Lines("invalid").size(), 1u);
}

// Its books come all the same.
TEST_F(MarketRecovery, ABookOfATickerThatTheServerHasNoRoomFor) {
  const std::string series = "series PETR4:B 2 1 1";
  double close = 0;
  EXPECT_EQ(SubscribePriceBook(u"PETR4", u"B"), BX_OK);
  EXPECT_EQ(GetLastDailyClose(u"PETR4", u"B", &close, 0), BX_WAITING_SERVER);
  EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed(series); }));
  m_Market.Misbehave({.noRoomFor = {series, "trades VALE3:B"}});
  Restart({});
  EXPECT_TRUE(WaitFor([&] { return !m_Market.Received('M').empty(); }));
  EXPECT_EQ(SubscribeTicker(u"VALE3", u"B"), BX_OK);
  // VALE3 serves as a marker. When its refusal has been told and is the only one, PETR4 was not
  // reported, although its series was refused.
  EXPECT_TRUE(MarketHost::Heard("invalid VALE3:B"));
  EXPECT_EQ(MarketHost::Lines("invalid").size(), 1u);
}

// The machine's clock can be wrong by a year.
TEST_F(MarketRecovery, ATickerThatWasRefusedOnTheServersDayBefore) {
  constexpr standin::Moment kDay = 86'400'000;
  m_Market.Answer(m_Unknown);
  EXPECT_TRUE(Subscribes(BX_OK));
  EXPECT_TRUE(MarketHost::Heard("invalid PETR4:B"));
  // The login in Restart() then brings the server's date of a year ago, and the refusal below
  // belongs to that day.
  m_Market.ShiftClock(-365 * kDay);
  Restart(m_Unknown);
  EXPECT_TRUE(Subscribes(BX_INVALID_TICKER));
  m_Market.Answer({});
  // One day later for the server, while the machine's date is the same. The refusal ends by the
  // server's clock.
  m_Market.ShiftClock(-364 * kDay);
  EXPECT_TRUE(Subscribes(BX_OK));
  EXPECT_TRUE(Comes(1));
}

// One of its parts was one too many.
TEST_F(MarketRecovery, ATickerThatTheServerHadNoRoomFor) {
  const auto partsOf = [](const std::string& ticker) {
    return std::vector<std::string>{"trades " + ticker, "series " + ticker + " 2 1 1", "tiny " + ticker};
  };
  // Refuses each of the three parts in turn, with a new ticker every time, so no round profits
  // from the one before.
  for (size_t part = 0; part < 3; ++part) {
    const std::string name = "PART" + std::to_string(part), ticker = name + ":B";
    const std::u16string hostName = Utf16FromText(name);
    m_Market.Misbehave({.noRoomFor = {partsOf(ticker)[part]}});
    EXPECT_EQ(SubscribeTicker(hostName.c_str(), u"B"), BX_OK);
    EXPECT_TRUE(MarketHost::Heard("invalid " + ticker));
    // With one part refused the others are given back too, so that no half-subscribed ticker
    // remains.
    EXPECT_TRUE(WaitFor([&] { return !m_Market.Subscribed("trades " + ticker); }));
    m_Market.Misbehave({});
    // Asked only once: with room again, the earlier refusal must not block the ticker, and all
    // three parts have to come.
    EXPECT_EQ(SubscribeTicker(hostName.c_str(), u"B"), BX_OK);
    for (const std::string& subscription : partsOf(ticker))
      EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed(subscription); })) << subscription;
  }
}

TEST_F(MarketRecovery, ALoginWhoseTokensWereRefusedForAWhile) {
  EXPECT_TRUE(Subscribes(BX_OK));
  EXPECT_TRUE(Comes(1));
  // Seven logins in a row are refused. The host does nothing meanwhile, so the second trade shows
  // that the library kept trying and renewed the subscription.
  m_Market.Misbehave({.loginResults = std::vector<uint8_t>(7, kWrongToken)});
  m_Market.DropLine();
  EXPECT_TRUE(WaitFor([&] { return m_Market.Logins() == 2; }));
  EXPECT_TRUE(Comes(2));
}

// The best offers from before would pass for new ones.
TEST_F(MarketRecovery, BestOffersOfATickerThatWasSubscribedWithoutALine) {
  m_Market.Answer({.buyLevels = {{3'849, 100, 1}}, .sellLevels = {{3'851, 300, 2}}});
  EXPECT_TRUE(Subscribes(BX_OK));
  EXPECT_TRUE(WaitFor([&] { return m_Market.PushDaily("PETR4:B", {.close = 3'850}); }));
  for (const char* line : {"best PETR4:B 38.49 100 0", "best PETR4:B 38.51 300 1"})
    EXPECT_TRUE(MarketHost::Heard(line));
  EXPECT_EQ(UnsubscribeTicker(u"PETR4", u"B"), BX_OK);
  EXPECT_TRUE(WaitFor([&] { return !m_Market.Subscribed("trades PETR4:B"); }));
  MarketHost::Forget();

  // Only the buy side differs. The unchanged 38.51 has to be told again all the same, as the host
  // has subscribed anew.
  m_Market.Answer({.buyLevels = {{3'840, 100, 1}}, .sellLevels = {{3'851, 300, 2}}});
  m_Market.Misbehave({.loginResults = std::vector<uint8_t>(6, kWrongToken)});
  m_Market.DropLine();
  // The second line is open but its logins are still being refused, so the next call subscribes
  // without a usable connection.
  EXPECT_TRUE(WaitFor([&] { return m_Market.LineCount() == 2; }));
  EXPECT_TRUE(Subscribes(BX_OK));
  EXPECT_TRUE(MarketHost::Heard("best PETR4:B 38.4 100 0"));
  EXPECT_TRUE(MarketHost::Heard("best PETR4:B 38.51 300 1"));
  // Two lines, one for each side. A third would be the old 38.49 told as if it were new.
  EXPECT_EQ(MarketHost::Lines("best").size(), 2u);
}

}  // namespace
}  // namespace kestro
