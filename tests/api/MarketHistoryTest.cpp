// Histories from a server that takes longer than it may.
#include <chrono>

#include "api/MarketScene.h"
#include "marketdata/HistoryRequestsU.h"

namespace kestro {
namespace {

using test::DateText;
using test::MarketHost;
using test::WaitFor;

// A base before the session, which must not run yet.
struct TNoPatience {
  TNoPatience() { THistoryRequests::AnswerTime = std::chrono::milliseconds(50); }
};

class LateHistories : TNoPatience, public test::MarketSession {
 protected:
  LateHistories() { m_Market.Misbehave({.holdsHistories = true}); }

  // One trade a second.
  void TradeYesterday(const std::string& ticker, uint32_t count) {
    standin::Ticker traded{.name = ticker};
    for (uint32_t number = 1; number <= count; ++number)
      traded.history.push_back({.time = TimeOf(number), .number = number, .price = 3'850});
    m_Market.Answer(traded);
  }
  static standin::Moment TimeOf(uint32_t number) { return s_nStart + number * 1'000; }
  static void Ask(const std::string& ticker, uint32_t first, uint32_t last) {
    const auto text = [](uint32_t number) { return Utf16FromText(DateText(TimeOf(number)).substr(0, 19)); };
    EXPECT_EQ(
        GetHistoryTrades(Utf16FromText(ticker).c_str(), u"B", text(first).c_str(), text(last + 1).c_str()),
        BX_OK);
  }
  static bool IsTold(const std::string& ticker) {
    return !MarketHost::Lines("progress " + ticker + ":B 100").empty();
  }
  static void ExpectTrades(const std::string& ticker, uint32_t first, uint32_t last) {
    const std::vector<std::string> lines = MarketHost::Lines("history " + ticker);
    ASSERT_EQ(lines.size(), last - first + 1);
    for (uint32_t number = first; number <= last; ++number)
      EXPECT_EQ(lines[number - first],
                fmt::format("history {}:B {} {} 38.5 0 100 8 3 1", ticker, DateText(TimeOf(number)), number));
  }

  static inline const standin::Moment s_nStart = (standin::Now() - 86'400'000) / 1'000 * 1'000;
};

// Each answer comes when its request has made room for the next one.
TEST_F(LateHistories, AreTakenAlthoughTheyWereGivenUp) {
  constexpr uint32_t kLong = 1'200, kShort = 40;
  TradeYesterday("PETR4", kLong);
  TradeYesterday("VALE3", kShort);
  m_Market.LimitHistory(1'000, 100);
  Ask("PETR4", 0, kLong);
  Ask("VALE3", 0, kShort);
  const auto isDone = [] { return IsTold("PETR4") && IsTold("VALE3"); };
  for (int round = 0; round < 20 && !isDone(); ++round) {
    ASSERT_TRUE(WaitFor([&] { return m_Market.HeldHistories() > 1 || isDone(); }));
    m_Market.ReleaseHistories(1);
  }
  ASSERT_TRUE(isDone());
  ExpectTrades("PETR4", 1, kLong);
  ExpectTrades("VALE3", 1, kShort);
}

TEST_F(LateHistories, EndNoOtherWhenTheyComeTwice) {
  TradeYesterday("PETR4", 440);
  Ask("PETR4", 101, 140);
  ASSERT_TRUE(WaitFor([&] { return m_Market.HeldHistories() > 1; }));
  m_Market.ReleaseHistories(1);
  ASSERT_TRUE(WaitFor([] { return IsTold("PETR4"); }));
  ExpectTrades("PETR4", 101, 140);
  MarketHost::Forget();
  const size_t held = m_Market.HeldHistories();
  Ask("PETR4", 0, 440);
  ASSERT_TRUE(WaitFor([&] { return m_Market.HeldHistories() > held; }));
  m_Market.Misbehave({});
  m_Market.ReleaseHistories();
  ASSERT_TRUE(WaitFor([] { return IsTold("PETR4"); }));
  ExpectTrades("PETR4", 1, 440);
}

}  // namespace
}  // namespace kestro
