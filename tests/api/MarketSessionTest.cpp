// A host that follows the market through the exports alone, against stand-in servers.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <mutex>
#include <random>
#include <thread>

#include "KestroDLL.h"
#include "api/ConnectorSenderU.h"
#include "api/MarketScene.h"
#include "core/CompressionU.h"
#include "core/Text.h"
#include "net/ProtocolFieldDecoderU.h"
#include "platform/HostArguments.h"
#include "standin/StandInInfo.h"
#include "standin/StandInMarketData.h"
#include "support/Support.h"

namespace kestro {
namespace {

using test::Closes;
using test::DateText;
using test::MarketHost;
using test::MarketSession;
using test::WaitFor;

// Follows PETR4 from subscription to unsubscription. Each push of the server is matched with the
// line that the host's callbacks wrote down, so the wire order and the scale of every value in
// those lines are pinned.
TEST_F(MarketSession, TellsEverythingOfATickerWithItsValues) {
  using namespace standin;
  // Moments count milliseconds, so this is exactly one day.
  const Moment now = standin::Now(), yesterday = now - 86'400'000;
  // Prices go over the wire in hundredths: 3'849 is heard as 38.49. In the lines of the host, side
  // 0 is buy and 1 is sell.
  m_Market.Answer({.buyLevels = {{3'849, 100, 1}}, .sellLevels = {{3'851, 300, 2}}});
  m_Market.Answer({.name = "NONE3", .result = 1});
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  EXPECT_EQ(SubscribeTicker(u"NONE3", u"B"), BX_OK);
  EXPECT_EQ(SubscribePriceBook(u"PETR4", u"B"), BX_OK);
  for (const char* line : {"invalid NONE3:B", "best PETR4:B 38.49 100 0", "best PETR4:B 38.51 300 1",
                           "prices PETR4:B 4 0 0 0 0 0 true true"})
    EXPECT_TRUE(MarketHost::Heard(line));
  // The pushes below are tried once each, so the subscription has to have reached the server
  // before them.
  EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed("trades PETR4:B"); }));

  EXPECT_TRUE(m_Market.PushTrades("PETR4:B",
                                  {{.time = now, .number = 7, .price = 3'850, .volume = 38'500'000},
                                   {.time = now, .number = 8, .price = 3'851, .seller = 1'001, .type = 2}}));
  // Here volume is in hundredths, unlike in a trade: 1'000'000 is heard as 10000. Of the
  // aggressors the first two are amounts and are scaled as well, 600 to 6 and 700 to 7, while the
  // other four are counts and stay as they are.
  EXPECT_TRUE(m_Market.PushDaily("PETR4:B", {.time = now,
                                             .open = 3'840,
                                             .high = 3'860,
                                             .low = 3'830,
                                             .close = 3'850,
                                             .volume = 1'000'000,
                                             .quantity = 500,
                                             .trades = 3,
                                             .openContracts = 4,
                                             .adjustment = 3'845,
                                             .aggressors = {600, 700, 60, 70, 6, 7}}));
  // Message 21 is a state byte and a date, message 22 a theoretical price in hundredths and a
  // quantity.
  EXPECT_TRUE(m_Market.Push("PETR4:B", 21, "\x04" + StopBit(DateNumber(now))));
  EXPECT_TRUE(m_Market.Push("PETR4:B", 22, StopBit(3'855) + StopBit(900)));
  const std::string date = DateText(now);
  // One trade reaches the host through several callbacks, and their order of values differs:
  // "trade" tells the volume before the quantity, "handle" the quantity before the volume.
  for (const std::string& line :
       {"trade PETR4:B " + date + " 7 38.5 3850 100 8 3 1 0",
        "trade PETR4:B " + date + " 8 38.51 0 100 8 1001 2 0",
        "handle PETR4:B " + date + " 7 38.5 100 3850 8 3 1 0", "price PETR4:B " + date + " 8 38.51",
        "daily PETR4:B " + date + " 38.4 38.6 38.3 38.5 10000 38.45 0 0 6 7 500 3 4 60 70 6 7",
        "state PETR4:B " + date + " 4", std::string("theoretical PETR4:B 38.55 900")})
    EXPECT_TRUE(MarketHost::Heard(line));

  std::string closes;  // of the day, week, month, year and 12 months before, plain and adjusted
  for (int i = 0; i < 5; ++i) closes += StopBit(3'700 + i);
  // The adjusted closes are finer than the plain ones: 365'000 is 36.5 in ten-thousandths, while
  // 3'700 is 37 in hundredths.
  for (int i = 0; i < 5; ++i) closes += StopBit(365'000 + i);
  EXPECT_TRUE(m_Market.Push("PETR4:B", 55, closes + StopBit(DateNumber(now))));
  double close = 0;
  // Polled, since the message may still be on its way. The last close has to be the 37 of message
  // 55, not the 38.5 that today's daily brought.
  EXPECT_TRUE(WaitFor([&] { return GetLastDailyClose(u"PETR4", u"B", &close, 0) == BX_OK && close == 37; }));
  // The last argument picks the adjusted close. No wait is needed, because both kinds came in the
  // same message.
  EXPECT_EQ(GetLastDailyClose(u"PETR4", u"B", &close, 1), BX_OK);
  EXPECT_EQ(close, 36.5);

  EXPECT_EQ(SubscribeAdjustHistory(u"PETR4", u"B"), BX_OK);
  // Send doesn't depend on a subscription, so the request has to be there before its answer is
  // sent.
  EXPECT_TRUE(WaitFor([&] { return !m_Market.Received('(').empty(); }));
  const double value = 0.5;
  // The value travels twice, as text and as the eight raw bytes of a double. The closing bytes
  // need an explicit length, since a string made from the literal alone would end at its zero
  // byte. The three dates differ so that a mix-up of their order would show.
  m_Market.Send(MarketDataFrame(
      54, WireText("PETR4") + "B\x01" + StopBit(1) + "\x03" + WireText("note") + WireText("0.5") +
              std::string(reinterpret_cast<const char*>(&value), 8) + StopBit(DateNumber(yesterday)) +
              StopBit(DateNumber(yesterday - 1)) + StopBit(DateNumber(now)) + std::string("\x01\x00", 2)));
  EXPECT_TRUE(MarketHost::Heard("adjust PETR4:B 0.5 Dividendo note " + DateText(yesterday) + " " +
                                DateText(yesterday - 1) + " " + date + " 1 -9999"));

  const auto text = [](std::string_view bytes) { return std::string(bytes); };
  // Pairs of a field number and its bytes. Fields 12 and 20 are in ten-thousandths, so 50'000 is
  // heard as 5 and 2'000 as 0.2. A zero byte is built as std::string(1, '\0'), because a literal
  // would give an empty string.
  m_Market.Answer({.name = "WINZ26",
                   .exchange = 'F',
                   .information = {{1, std::string(1, '\0')},
                                   {9, StopBit(5)},
                                   {11, "\x02"},
                                   {12, StopBit(50'000)},
                                   {13, StopBit(1)},
                                   {14, StopBit(900)},
                                   {17, std::string(1, '\0')},
                                   {18, text("Mini")},
                                   {19, text("Índice")},
                                   {20, StopBit(2'000)},
                                   {27, "\x0D"},
                                   {29, StopBit(DateNumber(now))},
                                   {34, text("a")},
                                   {35, text("b")},
                                   {36, text("c")},
                                   {53, text("BR")}}});
  EXPECT_EQ(RequestTickerInfo(u"WINZ26", u"F"), BX_OK);
  EXPECT_TRUE(MarketHost::Heard("info WINZ26:F Índice Mini 1 900 5 0 13 5 0.2 " + date + " BR a b c"));

  EXPECT_EQ(UnsubscribeTicker(u"PETR4", u"B"), BX_OK);
  // Counted as soon as the call has returned: from then on no trade may be told, even if the
  // server hasn't yet dropped the subscription and still sends one.
  const size_t heard = MarketHost::Lines("trade").size();
  m_Market.PushTrades("PETR4:B", {{.time = now, .number = 9, .price = 3'852}});
  EXPECT_TRUE(WaitFor([&] { return !m_Market.Subscribed("trades PETR4:B"); }));
  EXPECT_EQ(MarketHost::Lines("trade").size(), heard);
}

// Subscribes the same tickers twice and expects the same lines both times. The test pushes daily,
// state and theoretical price only the first time, so the second subscription has to be told them
// without a new push.
TEST_F(MarketSession, TickersThatAreHeldTellWhatIsKnownOfThem) {
  const standin::Moment now = standin::Now();
  m_Market.Answer({.buyLevels = {{3'849, 100, 1}}, .sellLevels = {{3'851, 300, 2}}});
  m_Market.Answer({.name = "PETRA30", .buyLevels = {{40, 100, 1}}});  // nothing else is known of it
  const std::string date = DateText(now),
                    lines[] = {"daily PETR4:B " + date + " 0 0 0 38.5 0 0 0 0 0 0 0 0 0 0 0 0 0",
                               "state PETR4:B " + date + " 4",
                               "theoretical PETR4:B 38.55 900",
                               "best PETR4:B 38.49 100 0",
                               "best PETR4:B 38.51 300 1",
                               "best PETRA30:B 0.4 100 0"};
  const char16_t* const tickers[] = {u"PETR4", u"PETRA30"};
  for (const char16_t* const ticker : tickers) EXPECT_EQ(SubscribeTicker(ticker, u"B"), BX_OK);
  // Repeated until it succeeds, because the subscription reaches the server some time after the
  // call. The two pushes after it can then be made once.
  EXPECT_TRUE(WaitFor([&] { return m_Market.PushDaily("PETR4:B", {.time = now, .close = 3'850}); }));
  m_Market.Push("PETR4:B", 21, "\x04" + standin::StopBit(standin::DateNumber(now)));
  m_Market.Push("PETR4:B", 22, standin::StopBit(3'855) + standin::StopBit(900));
  for (const std::string& line : lines) EXPECT_TRUE(MarketHost::Heard(line));
  for (const char16_t* const ticker : tickers) EXPECT_EQ(UnsubscribeTicker(ticker, u"B"), BX_OK);
  // The second subscription is to be a new one for the server, so both old ones have to be gone
  // first.
  EXPECT_TRUE(WaitFor(
      [&] { return !m_Market.Subscribed("trades PETR4:B") && !m_Market.Subscribed("trades PETRA30:B"); }));
  // Without this the lines of the first subscription would satisfy the checks below.
  MarketHost::Forget();
  for (const char16_t* const ticker : tickers) EXPECT_EQ(SubscribeTicker(ticker, u"B"), BX_OK);
  for (const std::string& line : lines) EXPECT_TRUE(MarketHost::Heard(line));
}

// Holds a ticker only for a short grace after it was given back, so that the next Watch starts
// from nothing. TShortGrace stands before MarketSession because bases are constructed in this
// order: it is in effect before the session begins and until the session has ended.
class ForgottenTickers : test::TShortGrace, public MarketSession {
 protected:
  // An option on which there are offers. The server tells its state, and a price once it was traded.
  void Watch(standin::Moment state, int64_t close) {
    // Watch and GiveBack are used in turns. GiveBack leaves no subscription and no heard line
    // behind, and Watch relies on both.
    EXPECT_EQ(SubscribeTicker(u"PETRA30", u"B"), BX_OK);
    EXPECT_TRUE(WaitFor([&] { return IsSent(true); }));
    m_Market.Push("PETRA30:B", 21, "\x04" + standin::StopBit(standin::DateNumber(state)));
    m_Market.Push("PETRA30:B", 22, standin::StopBit(45) + standin::StopBit(900));
    for (const std::string& line :
         {"state PETRA30:B " + DateText(state) + " 4", std::string("best PETRA30:B 0.4 100 0"),
          std::string("theoretical PETRA30:B 0.45 900")})
      EXPECT_TRUE(MarketHost::Heard(line));
    // Nothing of an earlier watch may come back. In the last Watch of the test the daily is the
    // same as in the one before, and it still must not be heard until the server has sent it
    // again.
    EXPECT_TRUE(MarketHost::Lines("daily").empty());
    // A close of 0 stands for an option that was never traded, for which no daily is pushed.
    if (close == 0) return;
    m_Market.PushDaily("PETRA30:B", {.time = state, .close = close});
    EXPECT_TRUE(MarketHost::Heard(fmt::format("daily PETRA30:B {} 0 0 0 {} 0 0 0 0 0 0 0 0 0 0 0 0 0",
                                              DateText(state), static_cast<double>(close) / 100)));
  }
  // Waits for the server to lose the subscriptions. Otherwise the next Watch could take the old
  // ones for its own and push too early.
  void GiveBack() {
    EXPECT_EQ(UnsubscribeTicker(u"PETRA30", u"B"), BX_OK);
    EXPECT_TRUE(WaitFor([&] { return IsSent(false); }));
    MarketHost::Forget();
  }
  // Asks whether both subscriptions are in the expected state. IsSent(false) is therefore not the
  // opposite of IsSent(true): while only one of the two is there, both return false.
  bool IsSent(bool expected) const {
    return m_Market.Subscribed("series PETRA30:B 2 1 1") == expected &&
           m_Market.Subscribed("tiny PETRA30:B") == expected;
  }
};

// What is the same as before is news as well, and what was true before is none.
TEST_F(ForgottenTickers, AreToldAnewWhetherTheyWereTradedOrNot) {
  // One moment serves all four watches, so the repeated lines are equal to the earlier ones and
  // would be missed if equal values were held back.
  const standin::Moment now = standin::Now();
  m_Market.Answer({.name = "PETRA30", .buyLevels = {{40, 100, 1}}});
  Watch(now, 0);
  GiveBack();
  Watch(now, 0);
  GiveBack();
  // The line drops while nothing is subscribed. The login of the fixture is the first, so a count
  // of 2 means that the line is up again.
  m_Market.DropLine();
  EXPECT_TRUE(WaitFor([&] { return m_Market.Logins() == 2; }));
  Watch(now, 50);
  GiveBack();
  Watch(now, 50);
}

TEST_F(MarketSession, TellsOfTheLoginToWhoeverAsksLate) {
  // Static, so that the lambda needs no capture and can be passed as a plain function pointer.
  static std::atomic<int> calls{0};
  const auto tell = []() KCALL { ++calls; };
  for (int i = 0; i < 2; ++i) EXPECT_EQ(SetInitializedAfterLoginCallback(tell), BX_OK);
  EXPECT_TRUE(WaitFor([] { return calls == 1; }));
  SubscribeTicker(u"PETR4", u"B");  // what was asked before is done now
  EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed("trades PETR4:B"); }));
  // Setting the callback twice may not lead to a second call. The subscription before this gave
  // such a call time to arrive.
  EXPECT_EQ(calls, 1);
}

// One frame of an answer, with a single event that is the same each time. A last of 1 closes the
// answer, and 0 says that more frames follow.
std::string AdjustFrame(uint8_t last) {
  using namespace standin;
  const double value = 0.5;
  const std::string date = StopBit(DateNumber(At(2024, 3, 11)));
  return MarketDataFrame(54, WireText("PETR4") + "B" + static_cast<char>(last) + StopBit(1) + "\x03" +
                                 WireText("note") + WireText("0.5") +
                                 std::string(reinterpret_cast<const char*>(&value), 8) + date + date + date +
                                 std::string("\x01\x00", 2));
}

// A host applies each of them.
TEST_F(MarketSession, CorporateEventsComeOnce) {
  EXPECT_EQ(SubscribeAdjustHistory(u"PETR4", u"B"), BX_OK);
  // Received covers the current login only. That is why this can be waited for again after a drop,
  // and why it can be false after the third login below.
  const auto isAsked = [&] { return !m_Market.Received('(').empty(); };
  ASSERT_TRUE(WaitFor(isAsked));
  m_Market.Send(AdjustFrame(0));
  // Laid out as in AdjustFrame, with \x81 in the place of StopBit(1), but it ends after the note
  // and has no value. Although its byte says that it is the last, the answer must not count as
  // complete: the next login has to ask again.
  m_Market.Send(
      standin::MarketDataFrame(54, standin::WireText("PETR4") + "B\1\x81\3" + standin::WireText("no val")));
  m_Market.DropLine();
  ASSERT_TRUE(WaitFor([&] { return m_Market.Logins() == 2 && isAsked(); }));
  m_Market.Send(AdjustFrame(0));
  m_Market.Send(AdjustFrame(1));
  // Three whole frames were sent, each with one event, but the first after the drop repeats what
  // was told before it. That leaves two lines.
  EXPECT_TRUE(WaitFor([] { return MarketHost::Lines("adjust").size() == 2; }));
  // Gives the third login something to wait for. Once this subscription is back, a request for the
  // history would have been seen too.
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  m_Market.DropLine();
  ASSERT_TRUE(WaitFor([&] { return m_Market.Logins() == 3 && m_Market.Subscribed("trades PETR4:B"); }));
  // The answer was closed by a last of 1, so a new login has no reason to ask for it again.
  EXPECT_FALSE(isAsked());
  EXPECT_EQ(MarketHost::Lines("adjust").size(), 2u);
}

TEST_F(MarketSession, CorporateEventsComeOnceToEachSubscription) {
  // Compares with the exact number of requests. No line is dropped in this test, so they add up
  // from one subscription to the next.
  const auto isAsked = [&](size_t times) {
    return WaitFor([&] { return m_Market.Received('(').size() == times; });
  };
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  EXPECT_EQ(SubscribeAdjustHistory(u"PETR4", u"B"), BX_OK);
  ASSERT_TRUE(isAsked(1));
  m_Market.Send(AdjustFrame(0));
  EXPECT_EQ(UnsubscribeAdjustHistory(u"PETR4", u"B"), BX_OK);
  EXPECT_EQ(SubscribeAdjustHistory(u"PETR4", u"B"), BX_OK);
  ASSERT_TRUE(isAsked(2));
  // With the frame sent above this makes two answers, 0 and 1 for each request. Nothing in a frame
  // tells to which request it belongs.
  for (const uint8_t last : {1, 0, 1}) m_Market.Send(AdjustFrame(last));  // of both answers
  // Answers that take the host long let a trade pass, but no second one.
  for (const size_t trades : {1, 2}) {
    ASSERT_TRUE(WaitFor([&] { return m_Market.PushTrades("PETR4:B", {{.price = 3'850}}); }));
    EXPECT_TRUE(WaitFor([&] { return MarketHost::Lines("trade").size() == trades; }));
  }
  // Four frames with one event each were sent for two subscriptions, and only two lines may come
  // of them.
  EXPECT_EQ(MarketHost::Lines("adjust").size(), 2u);

  EXPECT_EQ(UnsubscribeAdjustHistory(u"PETR4", u"B"), BX_OK);
  EXPECT_EQ(SubscribeAdjustHistory(u"PETR4", u"B"), BX_OK);
  ASSERT_TRUE(isAsked(3));
  // An answer of one frame, which is closed at once. The event is the same as before, yet the new
  // subscription has to hear it.
  m_Market.Send(AdjustFrame(1));
  EXPECT_TRUE(WaitFor([] { return MarketHost::Lines("adjust").size() == 3; }));
}

TEST_F(MarketSession, TellsOfEveryRefusal) {
  m_Market.Answer({.name = "LIMIT3", .result = 4});
  // Field 1 is a zero byte in the good answer for WINZ26 above. A value of 1 makes the request end
  // as invalid.
  m_Market.Answer({.name = "NONE3", .information = {{1, "\x01"}}});
  EXPECT_EQ(SubscribeTicker(u"LIMIT3", u"B"), BX_OK);
  EXPECT_TRUE(MarketHost::Heard("invalid LIMIT3:B"));
  SetAssetListCallback([](TAssetIDRec, const char16_t*) KCALL {});
  EXPECT_EQ(RequestTickerInfo(u"NONE3", u"B"), BX_OK);
  EXPECT_TRUE(MarketHost::Heard("invalid NONE3:B"));
  // Exchange E is not in the login.
  double close = 0;
  // The call itself succeeds even for an exchange without a server. The refusal comes later,
  // through the callback.
  EXPECT_EQ(SubscribeTicker(u"IGPM", u"E"), BX_OK);
  EXPECT_EQ(RequestTickerInfo(u"IPCA", u"E"), BX_OK);
  // The first call can only start the question. Once the refusal was heard, the same call returns
  // BX_INVALID_TICKER, so a host that polls doesn't wait forever.
  EXPECT_EQ(GetLastDailyClose(u"CDI", u"E", &close, 0), BX_WAITING_SERVER);
  for (const char* line : {"invalid IGPM:E", "invalid IPCA:E", "invalid CDI:E"})
    EXPECT_TRUE(MarketHost::Heard(line));
  EXPECT_EQ(GetLastDailyClose(u"CDI", u"E", &close, 0), BX_INVALID_TICKER);
  // A history that can't be had ends with a progress of 100 and no trades, so a host that waits
  // for the end gets one.
  EXPECT_EQ(GetHistoryTrades(u"SELIC", u"E", u"11/03/2024 10:00:00", u"11/03/2024 18:00:00"), BX_OK);
  EXPECT_TRUE(MarketHost::Heard("progress SELIC:E 100"));
  EXPECT_EQ(MarketHost::Lines("invalid LIMIT3").size(), 1u);
  // The host wants neither any more, or never did. One of them a server has refused.
  g_ConnectorSender.load()->AddInvalidTicker({.AssetID = {"SELIC", 'E', 0}, .bNoServer = true});
  g_ConnectorSender.load()->AddInvalidTicker({{"GONE3", 'B', 0}});
  // GONE3 was added after SELIC, so once it is heard a line for SELIC would have been there as
  // well. bNoServer is what sets the two apart: a refusal by a server is told even if nobody waits
  // for it.
  EXPECT_TRUE(MarketHost::Heard("invalid GONE3:B"));
  EXPECT_TRUE(MarketHost::Lines("invalid SELIC").empty());
}

TEST_F(MarketSession, ABookAloneSubscribesNothingElse) {
  EXPECT_EQ(SubscribePriceBook(u"PETR4", u"B"), BX_OK);
  EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed("prices PETR4:B"); }));
  const standin::Moment now = standin::Now();
  // A state is pushed to a ticker of which only the book is wanted. It must not bring about the
  // subscriptions that SubscribeTicker makes.
  EXPECT_TRUE(WaitFor(
      [&] { return m_Market.Push("PETR4:B", 21, "\x04" + standin::StopBit(standin::DateNumber(now))); }));
  EXPECT_EQ(SubscribeTicker(u"VALE3", u"B"), BX_OK);  // comes behind what the state would bring
  EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed("tiny VALE3:B"); }));
  // VALE3 was subscribed after the state was sent, and its "tiny" has arrived. Anything the state
  // had set off for PETR4 would have come before it.
  EXPECT_FALSE(m_Market.Subscribed("tiny PETR4:B"));
  EXPECT_FALSE(m_Market.Subscribed("series PETR4:B 2 1 1"));
}

TEST_F(MarketSession, BringsHistoriesWholeAndTellsWhenTheyAre) {
  using namespace standin;
  Ticker petr;
  const Moment yesterday = standin::Now() - 86'400'000;
  std::vector<std::string> expected;
  // Each trade has its own millisecond and a price that runs through seven values, so number 10
  // costs 38.43. A trade that is lost, doubled or misplaced changes the list.
  for (uint32_t number = 1; number <= 2'500; ++number) {
    petr.history.push_back({.time = yesterday + number, .number = number, .price = 3'840 + number % 7});
    expected.push_back(fmt::format("history PETR4:B {} {} {} 0 100 8 3 1", DateText(yesterday + number),
                                   number, (3'840 + number % 7) / 100.0));
  }
  m_Market.Answer(petr);
  // Both limits are below the 2'500 trades, so the history has to be put together from parts.
  m_Market.LimitHistory(1'000, 100);
  // Cuts the milliseconds off, as the export takes times such as "11/03/2024 10:00:00" with 19
  // characters. The beginning lies an hour before the first trade, so the lost fraction doesn't
  // matter. The temporary strings last until the call has returned.
  const auto ask = [&](const char16_t* ticker) {
    const auto text = [](Moment time) { return Utf16FromText(DateText(time).substr(0, 19)); };
    return GetHistoryTrades(ticker, u"B", text(yesterday - 3'600'000).c_str(), text(standin::Now()).c_str());
  };
  EXPECT_EQ(ask(u"PETR4"), BX_OK);
  EXPECT_TRUE(MarketHost::Heard("progress PETR4:B 100"));
  EXPECT_EQ(MarketHost::Lines("history"), expected);
  // 100 has to be the very last line: a host takes it as the end, and no trade may come after it.
  EXPECT_EQ(MarketHost::Lines().back(), "progress PETR4:B 100");
  EXPECT_EQ(ask(u"VALE3"), BX_OK);  // has none
  EXPECT_TRUE(MarketHost::Heard("progress VALE3:B 100"));

  // Of the trades of one moment only those between two numbers.
  const std::string moment = DateText(yesterday / 1'000 * 1'000);
  // All nine trades share one whole second, which the times of the request can express exactly.
  // Only the numbers can then tell them apart.
  Ticker busy{.name = "BUSY3"};
  for (uint32_t number = 1; number <= 9; ++number)
    busy.history.push_back({.time = yesterday / 1'000 * 1'000, .number = number, .price = 100});
  m_Market.Answer(busy);
  const std::u16string when = Utf16FromText(moment.substr(0, 19));
  // Both numbers are included, so 3, 4 and 5 are heard.
  EXPECT_EQ(GetSerieHistory(u"BUSY3", u"B", when.c_str(), when.c_str(), 3, 5), BX_OK);
  EXPECT_TRUE(MarketHost::Heard("progress BUSY3:B 100"));
  for (int number = 1; number <= 9; ++number) {
    // The last value of the line is 2 for the final trade, number 5, and 0 for those before it.
    // The numbers outside the range must not be found at all.
    EXPECT_EQ(MarketHost::Lines(
                  fmt::format("old BUSY3:B {} {} 1 100 0 8 3 1 {}", moment, number, number == 5 ? 2 : 0))
                  .size(),
              number >= 3 && number <= 5 ? 1u : 0u)
        << number;
  }
}

// The rest of its frame can't be trusted either. What comes after the next login can.
TEST_F(MarketSession, GoesOnAfterADamagedTrade) {
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  // Number 1 is whole, and the time of 0 damages number 2 in the same frame. The first is still
  // told, then the library logs in anew.
  ASSERT_TRUE(WaitFor([&] {
    return m_Market.PushTrades("PETR4:B", {{.number = 1}, {.time = 0, .number = 2}});
  }));
  // The login is checked first, so number 3 is never pushed into the old line.
  ASSERT_TRUE(
      WaitFor([&] { return m_Market.Logins() == 2 && m_Market.PushTrades("PETR4:B", {{.number = 3}}); }));
  EXPECT_TRUE(WaitFor([] { return MarketHost::Lines("trade").size() == 2; }));
  const std::vector<std::string> trades = MarketHost::Lines("trade");
  EXPECT_NE(trades[0].find(" 1 0 0 100 8 3 1 0"), std::string::npos) << trades[0];
  EXPECT_NE(trades[1].find(" 3 0 0 100 8 3 1 0"), std::string::npos) << trades[1];
}

// A book as a host keeps it by the rules of the public header, the best entry first.
struct TBookEntry {
  double dPrice = 0;
  // The number of offers for a price level, or the id for a single offer.
  int64_t nQuantity = 0, nCountOrID = 0;
  // Prices are compared exactly, so the host has to receive the very double that asHost gets by
  // dividing by 100.
  bool operator==(const TBookEntry&) const = default;
};
using TBookSides = std::array<std::vector<TBookEntry>, 2>;

// Filled by the callbacks while the test polls it through Becomes, so every access to the sides
// takes the mutex.
class THostBook {
 public:
  // Actions: 0 inserts at a position, 1 changes, 2 removes one entry, 3 removes all from the best
  // down to the position, and 4 replaces both sides. Positions count from the best entry at 0, so
  // action 3 with position 2 removes three entries. The position isn't checked, as a wrong one is
  // an error of the library.
  void Apply(int32_t action, int32_t position, int32_t side, TBookEntry entry, bool hasPrice,
             const std::array<void*, 2>& arrays, size_t entrySize, size_t countAt) {
    std::lock_guard lock(m_Mutex);
    if (action == 4) {
      for (size_t i = 0; i < 2; ++i) m_Sides[i] = Read(arrays[i], entrySize, countAt);
      return;
    }
    std::vector<TBookEntry>& entries = m_Sides[static_cast<size_t>(side)];
    // May be the end of the list, but only for an insertion. The other actions need an entry
    // there.
    const auto at = entries.begin() + position;
    if (action == 0) entries.insert(at, entry);
    if (action == 1) {
      if (hasPrice) at->dPrice = entry.dPrice;
      // Changes are differences: a quantity of 100 and a change of 30 make 130. The id of an offer
      // is added up as well, so it survives only if the callback passes 0 for it.
      at->nQuantity += entry.nQuantity;
      at->nCountOrID += entry.nCountOrID;
    }
    if (action == 2) entries.erase(at);
    if (action == 3) entries.erase(entries.begin(), at + 1);
  }
  // The mutex isn't recursive, so it is taken for each comparison and again for the message, but
  // never held across WaitFor. That also lets the callbacks in between two looks.
  testing::AssertionResult Becomes(const TBookSides& expected) {
    const auto isSame = [&] {
      std::lock_guard lock(m_Mutex);
      return m_Sides == expected;
    };
    if (WaitFor(isSame)) return testing::AssertionSuccess();
    std::lock_guard lock(m_Mutex);
    return testing::AssertionFailure()
           << m_Sides[0].size() << " and " << m_Sides[1].size() << " entries in place of "
           << expected[0].size() << " and " << expected[1].size();
  }

 private:
  // Entries of a fixed size, from the worst to the best. The texts of offers all have the same length.
  static std::vector<TBookEntry> Read(void* array, size_t entrySize, size_t countAt) {
    std::vector<TBookEntry> entries;
    // A null array stands for a side without entries.
    if (!array) return entries;
    // Eight bytes come first: the number of entries, then the size that FreePointer wants back.
    int32_t header[2];
    std::memcpy(header, array, sizeof header);
    for (int32_t i = 0; i < header[0]; ++i) {
      const char* const at = static_cast<char*>(array) + 8 + entrySize * static_cast<size_t>(i);
      TBookEntry entry;
      // Copied byte by byte because the entries are packed: the second level begins at 8 + 20 =
      // 28, where a double isn't aligned. Only four bytes are read for the count of a level, and
      // the rest of the field keeps its zero.
      std::memcpy(&entry.dPrice, at, 8);
      std::memcpy(&entry.nQuantity, at + 8, 8);
      std::memcpy(&entry.nCountOrID, at + countAt, entrySize == kLevelSize ? 4 : 8);
      // The array ends with the best entry, so inserting each at the front brings the best to
      // position 0.
      entries.insert(entries.begin(), entry);
    }
    // The array belongs to the host once the callback has it. Each one is given back here, after
    // its entries were copied.
    FreePointer(array, header[1]);
    return entries;
  }

 public:
  static constexpr size_t kLevelSize = 20, kOfferSize = 53;

 private:
  std::mutex m_Mutex;
  TBookSides m_Sides;
};
// Global, since the callbacks are plain functions without a pointer to the host's data. The
// entries outlast a test until the next whole book replaces them.
THostBook g_Levels, g_Offers;

// The arrays arrive with sell before buy, but Apply takes them by side, buy first. A level keeps
// its price for life, so hasPrice is false.
void KCALL OnLevels(TAssetIDRec, int32_t action, int32_t position, int32_t side, int64_t quantity,
                    int64_t count, double price, void* sell, void* buy) {
  g_Levels.Apply(action, position, side, {price, quantity, count}, false, {buy, sell}, THostBook::kLevelSize,
                 16);
}
void KCALL OnOffers(TAssetIDRec, int32_t action, int32_t position, int32_t side, int64_t quantity, int32_t,
                    int64_t id, double price, char16_t hasPrice, char16_t, char16_t, char16_t, char16_t,
                    const char16_t*, void* sell, void* buy) {
  g_Offers.Apply(action, position, side, {price, quantity, id}, hasPrice, {buy, sell}, THostBook::kOfferSize,
                 20);
}

// Makes random changes to the server's books and sends each of them, then compares with what the
// host has put together from its callbacks alone.
TEST_F(MarketSession, BooksStayThoseOfTheServer) {
  using namespace standin;
  // A fixed seed, so a failure comes back in the same way at the next run.
  std::mt19937 random(7);
  // Gives 0 to count - 1. The count must not be 0.
  const auto pick = [&](size_t count) { return static_cast<int64_t>(random() % count); };
  Ticker petr;  // the server's own books
  const auto levelsOf = [&](bool buy) -> auto& { return buy ? petr.buyLevels : petr.sellLevels; };
  const auto offersOf = [&](bool buy) -> auto& { return buy ? petr.buyOffers : petr.sellOffers; };
  // Does one step twice, on the wire and in the server's own list. The messages are numbered in a
  // row from first: insert, change, remove, so 41, 42 and 43 for levels.
  const auto change = [&](uint8_t first, auto& entries, auto entry, auto add, auto edit) {
    // Levels and offers have different types, so the lists are told apart by address.
    const bool buy = &entries == static_cast<const void*>(&levelsOf(true)) ||
                     &entries == static_cast<const void*>(&offersOf(true));
    // On the wire 1 is buy, while the callbacks count buy as side 0.
    const std::string side(1, buy ? '\1' : '\0');
    // Of eight values four insert, two change and two remove, so the books tend to grow. An empty
    // list can only be inserted into. An insertion may also go behind the last entry: with five
    // entries it gets 0 to 5, the others 0 to 4.
    const int64_t action = entries.empty() ? 0 : pick(8), at = pick(entries.size() + (action < 4));
    const auto place = entries.begin() + at;
    if (action < 4) {
      EXPECT_TRUE(m_Market.Push("PETR4:B", first, add(side, at, entry)));
      entries.insert(place, entry);
    } else if (action < 6) {
      const int64_t more = pick(50) + 1;
      EXPECT_TRUE(m_Market.Push("PETR4:B", first + 1, edit(side, at, more)));
      place->quantity += more;
    } else {
      // Removes everything from the best entry to this one, but at most three entries, so that the
      // book isn't emptied all the time. A 7 with a higher position removes just one.
      const bool from = action == 7 && at < 3;
      EXPECT_TRUE(
          m_Market.Push("PETR4:B", first + 2, side + StopBit(at) + std::string(1, from ? '\1' : '\0')));
      entries.erase(from ? entries.begin() : place, place + 1);
    }
  };
  const auto asHost = [&](auto& buy, auto& sell, auto countOrID) {
    TBookSides sides;
    for (size_t side = 0; side < 2; ++side) {
      for (const auto& entry : side == 0 ? buy : sell)
        sides[side].push_back({static_cast<double>(entry.price) / 100, entry.quantity, countOrID(entry)});
    }
    return sides;
  };
  // Only one side of each book is filled, so the first whole books also cover an empty side.
  for (int i = 0; i < 5; ++i) {
    petr.buyLevels.push_back({3'850 - i, 100, 2});
    petr.sellOffers.push_back({.price = 3'851 + i, .id = 10 + i});
  }
  SetPriceBookCallbackV2(OnLevels);
  SetOfferBookCallbackV2(OnOffers);
  for (size_t session = 1; session <= 3; ++session) {
    // Set before the line drops, because the subscription after the new login is answered with
    // this book, including all changes of the session before.
    m_Market.Answer(petr);
    if (session == 1) {
      EXPECT_EQ(SubscribePriceBook(u"PETR4", u"B"), BX_OK);
      EXPECT_EQ(SubscribeOfferBook(u"PETR4", u"B"), BX_OK);
    } else {
      m_Market.DropLine();
    }
    // The login is checked first, so that subscriptions of the old line don't count.
    ASSERT_TRUE(WaitFor([&] {
      return m_Market.Logins() == session && m_Market.Subscribed("prices PETR4:B") &&
             m_Market.Subscribed("offers PETR4:B");
    }));
    for (int round = 0; round < 300; ++round) {
      const bool buy = pick(2) != 0;
      // The price is random and doesn't fit its neighbours. Position alone decides the order, and
      // the library may not sort.
      change(
          41, levelsOf(buy), Level{3'800 + pick(100), 100 + pick(100), 1 + pick(5)},
          [](const std::string& side, int64_t at, const Level& level) {
            return side + StopBit(at) + StopBit(level.price) + StopBit(level.quantity) +
                   StopBit(level.offers);
          },
          [](const std::string& side, int64_t at, int64_t more) {
            return side + StopBit(at) + StopBit(more) + StopBit(0);
          });
      // An inserted offer has its position before the side. Changes and removals have the side
      // first, as levels do.
      change(
          37, offersOf(buy),
          Offer{.price = 3'800 + pick(100), .quantity = 100 + pick(100), .id = pick(1'000)},
          [](const std::string& side, int64_t at, const Offer& offer) {
            return "\x7F" + StopBit(at) + side + StopBit(offer.price) + StopBit(offer.quantity) +
                   StopBit(offer.agent) + StopBit(DateNumber(offer.time)) + StopBit(offer.id);
          },
          [](const std::string& side, int64_t at, int64_t more) {
            return "\x08" + side + StopBit(at) + StopBit(more);
          });
    }
    EXPECT_TRUE(g_Levels.Becomes(
        asHost(petr.buyLevels, petr.sellLevels, [](const Level& level) { return level.offers; })));
    EXPECT_TRUE(g_Offers.Becomes(
        asHost(petr.buyOffers, petr.sellOffers, [](const Offer& offer) { return offer.id; })));
  }
}

// The server has sent half of the book, and begins anew when it is subscribed again.
TEST_F(MarketSession, ABookThatIsRenewedInTheMiddleComesWhole) {
  using namespace standin;
  SetPriceBookCallbackV2(OnLevels);
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  m_Market.Answer({.buyLevels = {{3'850, 100, 1}}, .sellLevels = {{3'851, 100, 1}}});
  m_Market.Misbehave({.halfPriceBook = true});
  EXPECT_EQ(SubscribePriceBook(u"PETR4", u"B"), BX_OK);
  ASSERT_TRUE(WaitFor([&] { return m_Market.Subscribed("prices PETR4:B"); }));
  ASSERT_TRUE(WaitFor([&] { return m_Market.PushTrades("PETR4:B", {{.price = 3'850}}); }));
  ASSERT_TRUE(WaitFor([] { return !MarketHost::Lines("trade").empty(); }));  // which came behind the half
  // Other prices than in the first answer, so anything left over from the half book would show in
  // the comparison.
  m_Market.Answer({.buyLevels = {{3'840, 100, 1}}, .sellLevels = {{3'860, 100, 1}}});
  EXPECT_EQ(UnsubscribePriceBook(u"PETR4", u"B"), BX_OK);
  EXPECT_EQ(SubscribePriceBook(u"PETR4", u"B"), BX_OK);
  EXPECT_TRUE(g_Levels.Becomes({{{{38.4, 100, 1}}, {{38.6, 100, 1}}}}));
}

// Nothing may hang, and nothing is called after the end.
TEST_F(MarketSession, EndsWhileItIsUsed) {
  std::atomic<bool> done{false};
  std::vector<std::thread> users;
  // Two threads subscribe and unsubscribe without a pause, and keep calling the exports during and
  // after DLLFinalize.
  for (const char16_t* ticker : {u"PETR4", u"VALE3"}) {
    users.emplace_back([&done, ticker] {
      while (!done) {
        SubscribeTicker(ticker, u"B");
        SubscribeOfferBook(ticker, u"B");
        UnsubscribeOfferBook(ticker, u"B");
        UnsubscribeTicker(ticker, u"B");
      }
    });
  }
  // Whether a push succeeds isn't checked, since the subscription comes and goes.
  for (uint32_t number = 1; number <= 200; ++number) {
    m_Market.PushTrades("PETR4:B", {{.number = number, .price = 3'850}});
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_EQ(DLLFinalize(), BX_OK);
  // Taken right after the end. The count must be the same once the threads have stopped, although
  // they went on calling in between.
  const size_t heard = MarketHost::Lines().size();
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_NOT_INITIALIZED);
  done = true;
  for (std::thread& user : users) user.join();
  EXPECT_EQ(MarketHost::Lines().size(), heard);
}

// The files that come with a login are there at the next start, before a server has sent anything: the names
// of agents, and the hours of the market, by which an evening belongs to the next day.
TEST(ReferenceFiles, AreKnownToTheHostAlsoAtTheNextStart) {
  static std::atomic<bool> ready;
  standin::TrustTestAuthority();
  // The size in front is that of the packed text and has 16 bits, so the packed text must stay
  // below 65'536 bytes.
  const auto part = [](const std::string& text) {
    const std::string packed = Deflate(text, 6);
    return std::pair(static_cast<uint16_t>(packed.size()), packed);
  };
  const auto [agentsSize, agents] = part("//05/03/2024 14:07:09.250\r\n8:Corretora Oito:OITO::True\r\n");
  const auto [hoursSize, hours] =
      part("//01/01/2024 00:00:00.000\r\n01/01/2020,127,18:00,06:00,1,06:00,0,1,B,*\r\n");
  const std::string files = TFrameWriter(5).Byte(1).Word(agentsSize).Bytes(agents).Text8("").Finish() +
                            TFrameWriter(20).Byte(1).Text8("B").Word(hoursSize).Bytes(hours).Finish();
  // The order matters: the second pass sends no files and can only know what the first one left
  // behind.
  for (const std::string& sent : {files, std::string()}) {
    SCOPED_TRACE(sent.empty() ? "next start" : "first start");
    ready = false;
    MarketHost::Forget();
    // Both servers are new in each pass, and the host arguments carry their ports to the library.
    // They outlive the session, because DLLFinalize is called before the end of the pass.
    standin::Server login(standin::InfoServer(standin::LoginAccepted() + sent));
    standin::MarketDataServer market;
    platform::SetHostArguments(std::vector<std::string>{"-i", "127.0.0.1", std::to_string(login.Port()), "-m",
                                                        "127.0.0.1", std::to_string(market.Port())});
    SetInitializedCallback(MarketHost::OnInitialized);
    DLLInitializeMarketLogin(u"a@b.c", u"secret", MarketHost::OnState, nullptr, MarketHost::OnDaily, nullptr,
                             nullptr, nullptr, nullptr, nullptr);
    SetInitializedAfterLoginCallback([]() KCALL { ready = true; });
    ASSERT_TRUE(WaitFor([] { return ready.load(); }));
    // Only the first name is waited for. The short name stands in the same row, so it is there
    // too.
    EXPECT_TRUE(WaitFor([] { return TextFromHost(GetAgentNameByID(8)) == "Corretora Oito"; }));
    EXPECT_EQ(TextFromHost(GetAgentShortNameByID(8)), "OITO");

    constexpr standin::Moment kDay = 86'400'000;
    // Integer division cuts the moment down to midnight.
    const standin::Moment today = standin::Now() / kDay * kDay;
    EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
    double close = 0;
    const auto becomes = [&](double expected) {
      return WaitFor(
          [&] { return GetLastDailyClose(u"PETR4", u"B", &close, 0) == BX_OK && close == expected; });
    };
    // Multiplied before it is divided, so whole hours come out exact: 5 gives 18'000'000
    // milliseconds.
    const auto at = [&](int hour) { return today + kDay * hour / 24; };
    // Sets the server's clock to five in the morning of today, whatever the real time is.
    market.ShiftClock(at(5) - standin::Now());
    EXPECT_TRUE(WaitFor([&] { return market.PushDaily("PETR4:B", {.time = at(5), .close = 3'650}); }));
    market.Push("PETR4:B", 55, Closes(3'600, today));
    // Today's 36.5 isn't a last close yet, so the 36 of message 55 counts.
    EXPECT_TRUE(becomes(36));
    // At 20:00 the market is past the 18:00 of the hours file. The evening counts as the next day,
    // and today's 36.5 becomes the last close without a new message.
    market.ShiftClock(at(20) - standin::Now());
    EXPECT_TRUE(becomes(36.5)) << "the last close before the next day";
    // Ends the session so that the next pass is a start of its own.
    EXPECT_EQ(DLLFinalize(), BX_OK);
  }
}

}  // namespace
}  // namespace kestro
