// Which close GetLastDailyClose() answers with, at which time of the server's clock.
#include <gtest/gtest.h>

#include "api/MarketScene.h"
#include "core/CompressionU.h"
#include "net/ProtocolFieldDecoderU.h"

namespace kestro {
namespace {

using standin::Moment;
using test::Closes;
using test::WaitFor;

// Plays a server whose clock the test sets, and asks for the last close as a host would. Prices
// are sent in hundredths, so 3'850 is 38.5. Two messages matter: the daily values of a session,
// and the closes, which name the close before the day they are dated.
class LastClose : public test::MarketSession {
 protected:
  static constexpr unsigned kMonday = 14, kTuesday = 15, kWednesday = 16;  // of December 2026

  static Moment At(unsigned day, int hour) { return standin::At(2026, 12, day, hour, 1); }
  // Shifts the clock by the distance between the wanted moment and the real one, so it goes on
  // running from there.
  void ClockShows(unsigned day, int hour) { m_Market.ShiftClock(At(day, hour) - standin::Now()); }
  // Waits until the library itself shows that day and hour. The parts that don't matter all land
  // in one variable.
  static bool KnowsTheTime(unsigned day, int hour) {
    return WaitFor([&] {
      double date = 0;
      int32_t part = 0, today = 0, now = 0;
      return GetServerClock(&date, &part, &part, &today, &now, &part, &part, &part) == BX_OK &&
             today == static_cast<int32_t>(day) && now == hour;
    });
  }
  // Repeats the push until the server reports success.
  void Tell(unsigned day, int hour, int64_t close) {
    EXPECT_TRUE(
        WaitFor([&] { return m_Market.PushDaily("PETR4:B", {.time = At(day, hour), .close = close}); }));
  }
  void Reconnect() {
    // Counted before the line is dropped, so that the old login can't end the wait. Waiting for
    // the series as well gives the next push someone to receive it.
    const size_t logins = m_Market.Logins();
    m_Market.DropLine();
    EXPECT_TRUE(
        WaitFor([&] { return m_Market.Logins() > logins && m_Market.Subscribed("series PETR4:B 2 1 1"); }));
  }
  // Waits for the answer: what was sent may still be on its way.
  static testing::AssertionResult Becomes(int32_t result, double expected = 0, int32_t adjusted = 0) {
    double close = 0;
    int32_t last = 0;
    const auto ask = [&] {
      // Reset before each try, so a value from an earlier try can't pass. An expected 0 therefore
      // also says that the call wrote no other close.
      close = 0;
      last = GetLastDailyClose(u"PETR4", u"B", &close, adjusted);
      return last == result && close == expected;
    };
    if (WaitFor(ask)) return testing::AssertionSuccess();
    return testing::AssertionFailure() << last << " with " << close;
  }
};

// On Monday the daily 38.5 is still that of the running session, so the answer is 37 from the
// closes. At midnight Monday has ended and its 38.5 takes over.
TEST_F(LastClose, IsThatOfTheSessionJustEnded) {
  ClockShows(kMonday, 15);
  EXPECT_TRUE(Becomes(BX_WAITING_SERVER));
  Tell(kMonday, 15, 3'850);
  m_Market.Push("PETR4:B", 55, Closes(3'700, At(kMonday, 15)));
  EXPECT_TRUE(Becomes(BX_OK, 37));
  ClockShows(kTuesday, 0);
  EXPECT_TRUE(Becomes(BX_OK, 38.5));
  EXPECT_TRUE(Becomes(BX_OK, 38.5, 1));
  Reconnect();
  m_Market.Push("PETR4:B", 55, Closes(3'700, At(kMonday, 15)));  // still those before Monday
  ClockShows(kTuesday, 10);
  Tell(kTuesday, 10, 3'900);
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  // Once this line has come, the library has Tuesday's 39. The 38.5 after it shows that a running
  // session doesn't count.
  EXPECT_TRUE(WaitFor([] { return !test::MarketHost::Lines("daily PETR4:B 15/12/2026").empty(); }));
  EXPECT_TRUE(Becomes(BX_OK, 38.5));
  m_Market.Push("PETR4:B", 55, Closes(1'925, At(kTuesday, 10)));  // what the server says counts more
  EXPECT_TRUE(Becomes(BX_OK, 19.25));

  // What was traded until the end of a day is not known without a connection.
  Reconnect();
  EXPECT_TRUE(Becomes(BX_OK, 19.25));
  ClockShows(kWednesday, 0);
  EXPECT_TRUE(Becomes(BX_WAITING_SERVER));
  Tell(kTuesday, 17, 3'950);
  EXPECT_TRUE(Becomes(BX_OK, 39.5));
}

TEST_F(LastClose, StaysWhileNothingIsTraded) {
  const auto tellMonday = [&] {
    Tell(kMonday, 15, 3'850);
    m_Market.Push("PETR4:B", 55, Closes(3'700, At(kMonday, 15)));
  };
  ClockShows(kMonday, 15);
  EXPECT_TRUE(Becomes(BX_WAITING_SERVER));
  tellMonday();
  EXPECT_TRUE(Becomes(BX_OK, 37));
  ClockShows(kTuesday, 5);
  EXPECT_TRUE(Becomes(BX_OK, 38.5));
  Reconnect();
  tellMonday();
  ClockShows(kWednesday, 0);
  // The answer is 38.5 on Tuesday too, so without this wait the check could pass before Wednesday
  // has begun for the library.
  EXPECT_TRUE(KnowsTheTime(kWednesday, 0));
  EXPECT_TRUE(Becomes(BX_OK, 38.5));
}

// A host takes the first answer that it gets.
TEST_F(LastClose, WaitsForTheQuoteOfTheSessionJustEnded) {
  ClockShows(kTuesday, 0);
  EXPECT_EQ(SubscribeTicker(u"PETR4", u"B"), BX_OK);
  EXPECT_TRUE(Becomes(BX_WAITING_SERVER));
  EXPECT_TRUE(WaitFor([&] { return m_Market.Subscribed("tiny PETR4:B"); }));
  // Dated Monday, these closes name the session before it. On Tuesday 37 would be a day too old,
  // so the answer has to wait for Monday's daily values.
  m_Market.Push("PETR4:B", 55, Closes(3'700, At(kMonday, 15)));
  m_Market.PushTinyBook("PETR4:B", true, {3'849, 100, 1});
  EXPECT_TRUE(test::MarketHost::Heard("best PETR4:B 38.49 100 0"));  // it came behind the closes
  EXPECT_TRUE(Becomes(BX_WAITING_SERVER));
  Tell(kMonday, 15, 3'850);
  EXPECT_TRUE(Becomes(BX_OK, 38.5));
}

// The login server sends them, and may be slower than the market.
TEST_F(LastClose, GoesByTheHoursOfTheMarketThoughTheyComeLate) {
  ClockShows(kMonday, 5);
  EXPECT_TRUE(Becomes(BX_WAITING_SERVER));
  Tell(kMonday, 5, 3'650);
  m_Market.Push("PETR4:B", 55, Closes(3'600, At(kMonday, 5)));
  EXPECT_TRUE(Becomes(BX_OK, 36));
  ClockShows(kMonday, 20);
  // Makes sure that the 36 below is given at 20 o'clock, not by the earlier time.
  ASSERT_TRUE(KnowsTheTime(kMonday, 20));
  EXPECT_TRUE(Becomes(BX_OK, 36));
  // An evening belongs to the next day.
  const std::string hours =
      Deflate("//01/01/2024 00:00:00.000\r\n01/01/2020,127,18:00,06:00,1,06:00,0,1,B,*\r\n", 6);
  m_Login->At(0).Send(
      TFrameWriter(20).Byte(1).Text8("B").Word(static_cast<uint16_t>(hours.size())).Bytes(hours).Finish());
  // With an evening from 18:00, 20 o'clock on Monday is already Tuesday's session, so the daily
  // 36.5 is now the last close.
  EXPECT_TRUE(Becomes(BX_OK, 36.5));
}

TEST_F(LastClose, IsZeroForWhatWasNeverTraded) {
  EXPECT_TRUE(Becomes(BX_WAITING_SERVER));
  EXPECT_TRUE(WaitFor([&] { return m_Market.Push("PETR4:B", 55, Closes(0, standin::Now())); }));
  // The close is 0 in both answers. Only the result tells "never traded" from "not known yet".
  EXPECT_TRUE(Becomes(BX_OK, 0));
}

// The grace is the first base, so it is destroyed last and put back only after the session has
// ended.
class LastCloseAlone : test::TShortGrace, public LastClose {};

// Servers limit how many assets they send.
TEST_F(LastCloseAlone, TakesNoPlaceOnceItIsKnown) {
  const auto isSubscribed = [&] {
    return m_Market.Subscribed("series PETR4:B 2 1 1") || m_Market.Subscribed("tiny PETR4:B");
  };
  for (const unsigned day : {kMonday, kTuesday}) {
    ClockShows(day, 15);
    // On Tuesday this holds again: Monday's close was kept, but nothing was subscribed that could
    // tell how Monday ended.
    EXPECT_TRUE(Becomes(BX_WAITING_SERVER));
    EXPECT_TRUE(WaitFor([&] {  // as a host that asks again and again
      double close = 0;
      GetLastDailyClose(u"PETR4", u"B", &close, 0);
      // 100 * 14 hundredths make 14, and 15 on the next day, so the second round can't pass with
      // the first one's close.
      return m_Market.Push("PETR4:B", 55, Closes(100 * day, At(day, 15)));
    }));
    EXPECT_TRUE(Becomes(BX_OK, day));
    EXPECT_TRUE(WaitFor([&] { return !isSubscribed(); }));
    // Asking again is answered from what is known, and must not subscribe the ticker anew.
    EXPECT_TRUE(Becomes(BX_OK, day));
    EXPECT_FALSE(isSubscribed());
  }
}

TEST_F(LastClose, OfATickerThatTheServerRefuses) {
  // Has to be set before the first question, because that question is what makes the library
  // subscribe.
  m_Market.Answer({.result = 1, .information = {{1, "\x01"}}});
  EXPECT_TRUE(Becomes(BX_INVALID_TICKER));
}

}  // namespace
}  // namespace kestro
