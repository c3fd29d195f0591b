// Histories from a server that takes its time.
#include <chrono>

#include "api/MarketScene.h"
#include "marketdata/HistoryRequestsU.h"

namespace kestro {
namespace {

using test::DateText;
using test::MarketHost;
using test::WaitFor;

// Bases before the session, which must not run yet.
struct TNoPatience {
  // The server holds its answers for longer than this, so requests are given up before they are
  // answered.
  TNoPatience() { THistoryRequests::AnswerTime = std::chrono::milliseconds(50); }
};
struct TShortTurns {
  TShortTurns() {
    THistoryRequests::AnswerTime = std::chrono::minutes(10);  // nobody waits for long
    THistoryRequests::Turn = std::chrono::milliseconds(0);    // each answer is one
  }
  // The times are static and would go on to later tests. As a base before the session, this runs
  // after the session has ended.
  ~TShortTurns() {
    THistoryRequests::AnswerTime = std::chrono::seconds(25);
    THistoryRequests::Turn = std::chrono::seconds(4);
  }
};

// The server keeps each history back until ReleaseHistories() lets it go, so a test decides when
// an answer comes. A trade's number is also its second after s_nStart, which lets ranges of
// numbers stand for ranges of time.
class HeldHistories : public test::MarketSession {
 protected:
  HeldHistories() { m_Market.Misbehave({.holdsHistories = true}); }

  // One trade a second.
  void TradeYesterday(const std::string& ticker, uint32_t count) {
    standin::Ticker traded{.name = ticker};
    for (uint32_t number = 1; number <= count; ++number)
      traded.history.push_back({.time = TimeOf(number), .number = number, .price = 3'850});
    m_Market.Answer(traded);
  }
  static standin::Moment TimeOf(uint32_t number) { return s_nStart + number * 1'000; }
  static void Ask(const std::string& ticker, uint32_t first, uint32_t last) {
    // Nineteen characters are the date and time without milliseconds. The end of the range is
    // excluded, hence last + 1: asking for 101 to 140 sends the seconds 101 and 141, and brings
    // trades 101 to 140.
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
    // The exact count finds trades that were told twice, and keeps the index below within the
    // lines.
    ASSERT_EQ(lines.size(), last - first + 1);
    for (uint32_t number = first; number <= last; ++number)
      EXPECT_EQ(lines[number - first], LineOf(ticker, number));
  }
  static std::string LineOf(const std::string& ticker, uint32_t number) {
    return fmt::format("history {}:B {} {} 38.5 0 100 8 3 1", ticker, DateText(TimeOf(number)), number);
  }

  // One day back in milliseconds, cut to a full second, because Ask() sends no milliseconds:
  // 1'234'567 would become 1'234'000.
  static inline const standin::Moment s_nStart = (standin::Now() - 86'400'000) / 1'000 * 1'000;
};

class LateHistories : TNoPatience, public HeldHistories {};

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
    // A second held answer means that an earlier request was given up and another one was sent.
    // The answer released next may thus belong to a request nobody waits for any more, and its
    // trades must still count. Twenty rounds bound the loop.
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
  // The request was given up and made again, so two answers are held for the same range. The first
  // one completes the history, the other stays behind as a duplicate.
  ASSERT_TRUE(WaitFor([&] { return m_Market.HeldHistories() > 1; }));
  m_Market.ReleaseHistories(1);
  ASSERT_TRUE(WaitFor([] { return IsTold("PETR4"); }));
  ExpectTrades("PETR4", 101, 140);
  // Otherwise the old "progress 100" line would end the next wait at once.
  MarketHost::Forget();
  const size_t held = m_Market.HeldHistories();
  Ask("PETR4", 0, 440);
  ASSERT_TRUE(WaitFor([&] { return m_Market.HeldHistories() > held; }));
  m_Market.Misbehave({});
  // Now the leftover answer for 101 to 140 comes along with that for the whole range. If it ended
  // the new request, trades would be missing from the 440.
  m_Market.ReleaseHistories();
  ASSERT_TRUE(WaitFor([] { return IsTold("PETR4"); }));
  ExpectTrades("PETR4", 1, 440);
}

class HistoriesInTurn : TShortTurns, public HeldHistories {
 protected:
  // Until the client has taken the requests that were made before.
  void Settle() {
    // Requests are taken in order, so once the server sees this subscription, those made before it
    // were taken too. Each call needs a new ticker, as an old one would already be subscribed.
    static int books = 0;
    const std::string ticker = "BOOK" + std::to_string(++books);
    EXPECT_EQ(SubscribePriceBook(Utf16FromText(ticker).c_str(), u"B"), BX_OK);
    EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed("prices " + ticker + ":B"); }));
  }
  // Exactly one, since the long answer time keeps a second request from being sent while the first
  // is open.
  bool IsAsked() const {
    return WaitFor([&] { return m_Market.HeldHistories() == 1; });
  }
  // Answers so many requests, one after the other.
  void Answer(size_t count) {
    for (; count > 0 && IsAsked(); --count) m_Market.ReleaseHistories(1);
  }
  // The first letters of the tickers, in the order in which their histories were asked for.
  std::string Asked() {
    std::string letters;
    // The ticker starts at index 7 of the frame. Tickers in these tests need different first
    // letters to be told apart.
    for (const std::string& frame : m_Market.Received('L')) letters += frame[7];
    return letters;
  }
};

// Whoever asks for a ticker again and again would wait for the end of all others.
TEST_F(HistoriesInTurn, LeaveOthersTheirTurnBetweenTwoAnswers) {
  m_Market.LimitHistory(60, 60);
  for (const std::string ticker : {"POLL3", "ALFA3", "BETA3", "CETA3", "NEWS3"}) TradeYesterday(ticker, 120);
  Ask("POLL3", 0, 120);
  // POLL3 has to be on its way before the others are asked for, or the order below would not be
  // fixed.
  ASSERT_TRUE(IsAsked());
  for (const std::string ticker : {"ALFA3", "BETA3", "CETA3"}) Ask(ticker, 0, 120);
  Settle();
  Answer(5);
  ASSERT_TRUE(IsAsked());
  Ask("NEWS3", 100, 120);
  Settle();
  Answer(8);
  for (const std::string ticker : {"POLL3", "ALFA3", "BETA3", "CETA3"}) {
    EXPECT_TRUE(WaitFor([&] { return IsTold(ticker); }));
    ExpectTrades(ticker, 1, 120);
  }
  // 120 trades at 60 an answer take three requests, as the second answer is full too; NEWS3 needs
  // one, which makes 13. Whoever has had no answer yet goes first, the newest before the older: C,
  // B, A. Then the turns go round, and N gets in after the request that was already open.
  EXPECT_EQ(Asked(), "PCBAPCNBAPCBA");
}

// Their answers don't say which of them they are for.
TEST_F(HistoriesInTurn, OfOneTickerComeWholeOneAfterTheOther) {
  m_Market.LimitHistory(60, 60);
  TradeYesterday("PETR4", 180);
  Ask("PETR4", 0, 180);
  ASSERT_TRUE(IsAsked());
  Ask("PETR4", 60, 150);
  Settle();
  // Four answers for the 180 trades, of which three are full, and two for the 91 from 60 to 150.
  Answer(6);
  ASSERT_TRUE(WaitFor([] { return MarketHost::Lines("progress PETR4:B 100").size() == 2; }));
  std::vector<std::string> told = MarketHost::Lines(), expected;
  std::erase_if(told, [](const std::string& line) {
    return !line.starts_with("history") && line != "progress PETR4:B 100";
  });
  // The later request is told first. Each block is whole and closed by its own progress line, with
  // no trade of the other in between.
  for (const auto& [first, last] : {std::pair{60u, 150u}, {1u, 180u}}) {
    for (uint32_t number = first; number <= last; ++number) expected.push_back(LineOf("PETR4", number));
    expected.push_back("progress PETR4:B 100");
  }
  EXPECT_EQ(told, expected);
}

}  // namespace
}  // namespace kestro
