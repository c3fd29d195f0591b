// What hosts are told of positions while a list of all of them comes, as after each login.
#include <array>

#include "api/TradingScene.h"
#include "standin/RoutingFields.h"
#include "support/WireBytes.h"

namespace kestro {
namespace {

using standin::PositionsTold;
using standin::RoutingPosition;
using test::TradingHost;
using test::WaitFor;

int64_t HeldBy(const char16_t* account, const std::string& ticker) {
  const std::u16string name = Utf16FromText(ticker);
  TConnectorTradingAccountPosition position{};
  position.Version = 1;
  position.PositionType = 2;
  position.AccountID = {0, 1000, account, nullptr, 0};
  position.AssetID = {0, name.c_str(), u"B", 0};
  return GetPositionV2(&position) != BX_OK    ? 0
         : position.OpenSide == 2 /* short */ ? -position.OpenQuantity
                                              : position.OpenQuantity;
}
int64_t Held(const std::string& ticker) { return HeldBy(u"ACC1", ticker); }

class PositionLists : public test::TradingSession {
 protected:
  explicit PositionLists(int positions = 0) : TradingSession({{.accounts = {{.positions = positions}}}}) {}

  // Bought, but only the next list tells that it is held.
  void HoldUntold(const char16_t* ticker) {
    Routing.Tell(PositionsTold::WhenAsked);
    const TConnectorSendOrder order{1, kAccount, {0, ticker, u"B", 0}, u"order password", 2, 1, 38.5, 0, 100};
    ASSERT_TRUE(TradingHost::Heard(SendOrder(&order), Filled));
    Routing.Tell(PositionsTold::BehindFills);
  }
};
class LongPositionLists : public PositionLists {
 protected:
  LongPositionLists() : PositionLists(3'000) {}
};

// A host that sees none would buy again.
TEST_F(LongPositionLists, TakeNothingAwayThatIsHeld) {
  const std::vector<std::string> tickers = {"TICK0", "TICK1500", "TICK2999"};
  for (const std::string& ticker : tickers) ASSERT_TRUE(WaitFor([&] { return Held(ticker) == 100; }));
  HoldUntold(u"VALE3");
  Routing.DropLine();
  while (Held("VALE3") == 0 && !HasFailure()) {
    for (const std::string& ticker : tickers) ASSERT_EQ(Held(ticker), 100) << ticker;
  }
}

// What changes while a list is on its way is newer than the list, and what it lacks is gone.
TEST_F(PositionLists, ReplaceNoneThatHasChangedSince) {
  const auto held = [](const char* ticker, int64_t quantity, int64_t event) {
    return RoutingPosition{.ticker = ticker, .bought = quantity, .event = event};
  };
  Routing.Send(PositionReport(held("PETR4", 300, 5)) + PositionReport(held("ITUB4", 200, 6)));
  ASSERT_TRUE(WaitFor([] { return Held("PETR4") == 300 && Held("ITUB4") == 200; }));
  Routing.Send(PositionReport(held("PETR4", 300, 5), true) + PositionReport(held("PETR4", 700, 9)) +
               PositionReport(held("BBAS3", 50, 8)) + PositionReport(held("VALE3", 100, 7), true) +
               standin::PositionsEnd(1000, "ACC1"));
  ASSERT_TRUE(WaitFor([] { return Held("VALE3") == 100 && Held("ITUB4") == 0; }));
  EXPECT_EQ(Held("PETR4"), 700);
  EXPECT_EQ(Held("BBAS3"), 50);
}

// Accounts may be told of behind their positions.
TEST_F(PositionLists, LeaveTheLastWordToTheServerAlsoBeforeTheirAccountIsKnown) {
  const auto held = [](const char* ticker, int64_t quantity, int64_t event) {
    return RoutingPosition{.account = "ACC2", .ticker = ticker, .bought = quantity, .event = event};
  };
  Routing.Send(PositionReport(held("PETR4", 300, 5), true) + PositionReport(held("VALE3", 100, 4), true) +
               standin::PositionsEnd(1000, "ACC2") + PositionReport(held("PETR4", 700, 9)));
  Routing.Send(standin::BrokerMessage(
      1000, 1,
      test::Short("ACC2") + test::Short("TESTER") + test::Bytes(uint8_t{1}, uint8_t{1}, uint8_t{0})));
  Routing.Send(standin::BrokerMessage(
      1000, 1,
      test::Short("ACC1") + test::Short("TESTER") + test::Bytes(uint8_t{1}, uint8_t{1}, uint8_t{1})));
  ASSERT_TRUE(WaitFor([] { return HeldBy(u"ACC2", "VALE3") == 100; }));
  EXPECT_EQ(HeldBy(u"ACC2", "PETR4"), 700);
}

// An odd lot belongs to the same position as whole ones, which is known only once the ticker is.
TEST_F(PositionLists, AreFoundByEitherNameWhenATickerBecomesKnown) {
  KnowPositions();
  Market.Answer({.name = "PETR4F", .information = {}});
  Routing.Send(standin::PositionReport({.ticker = "PETR4F", .bought = 300, .event = 5}));
  ASSERT_TRUE(WaitFor([] { return Held("PETR4F") == 300; }));
  Routing.Plan({.answer = standin::OrderPlan::Accept});
  const auto close = [](const char16_t* ticker) {
    return SendZeroPosition(u"ACC1", u"1000", ticker, u"B", u"order password", 38.5);
  };
  const int64_t closing = close(u"PETR4F");
  ASSERT_TRUE(TradingHost::Heard(closing, New));

  constexpr char kFractionary = 18;
  Market.Answer({.name = "PETR4F", .information = {{1, {'\0'}}, {17, {'\0'}}, {27, {kFractionary}}}});
  SetAssetListCallback([](TAssetIDRec, const char16_t*) KCALL {});
  ASSERT_EQ(RequestTickerInfo(u"PETR4F", u"B"), BX_OK);
  while (Held("PETR4") == 0 && !HasFailure()) ASSERT_EQ(Held("PETR4F"), 300);
  EXPECT_EQ(Held("PETR4F"), 300);
  for (const char16_t* const ticker : {u"PETR4", u"PETR4F"})
    EXPECT_LT(close(ticker), 0) << "it is being closed";
}

// ---- Midnight. Brokers have clocks of their own: that of one is nothing to the other.

constexpr int32_t kStocks = 1000, kCoins = 88;

// What is held and was bought, and what of it today.
std::array<int64_t, 4> Holding(int32_t broker, const std::string& ticker) {
  const std::u16string name = Utf16FromText(ticker);
  TConnectorTradingAccountPosition all{1, {0, broker, u"ACC1", nullptr, 0}, {0, name.c_str(), u"B", 0}};
  all.PositionType = 2;
  TConnectorTradingAccountPosition today = all;
  today.PositionType = 1;
  if (GetPositionV2(&all) != BX_OK || GetPositionV2(&today) != BX_OK) return {};
  return {all.OpenQuantity, all.DailyBuyQuantity, today.OpenQuantity, today.DailyBuyQuantity};
}

class PositionsAtMidnight : test::TClock,
                            public test::TradingSession,
                            public testing::WithParamInterface<int32_t> {
 protected:
  static constexpr standin::Moment kMinute = 60'000, kDay = 1'440 * kMinute;

  PositionsAtMidnight()
      : TClock(kDay / 2), TradingSession({{.id = kStocks}, {.id = kCoins, .usesUTC = true}}) {
    for (const int32_t broker : {kStocks, kCoins}) KnowPositions(broker);
    Routing.Misbehave({.silentPositions = true});  // else the list of the new day would follow at once
  }

  // Ten minutes before the day of the broker ends that the test is about, and ten minutes after it.
  static std::string Evening() {
    const standin::Moment shift = GetParam() == kCoins ? standin::kTimeZone * kMinute : 0;
    const standin::Moment midnight = ((standin::Now() - shift) / kDay + 1) * kDay + shift;
    standin::SetClock(midnight - 10 * kMinute);
    return Clock();
  }
  static std::string Morning() {
    standin::SetClock(standin::Now() + 20 * kMinute);
    return Clock();
  }
  static std::string Clock() { return standin::RoutingFrame(0, standin::Date(standin::Now())); }
  static std::string Ends() {
    return standin::PositionsEnd(kStocks, "ACC1") + standin::PositionsEnd(kCoins, "ACC1");
  }
  static std::string Ticker(int number) { return "TICK" + std::to_string(number); }

  // All that was sent before has been applied.
  void Wait() {
    ++m_nLast;
    for (const int32_t broker : {kStocks, kCoins}) {
      Routing.Send(standin::PositionReport({.broker = broker, .ticker = "LAST", .bought = m_nLast}));
      ASSERT_TRUE(WaitFor([&] { return Holding(broker, "LAST")[0] == m_nLast; }));
    }
  }
  void Expect(int32_t broker, const std::array<int64_t, 4>& held) const {
    for (int i = 0; i < kCount; i += kCount / 30)
      ASSERT_EQ(Holding(broker, Ticker(i)), held) << broker << ' ' << Ticker(i);
  }

  static constexpr int kCount = 1'000;
  int64_t m_nLast = 0;
};
INSTANTIATE_TEST_SUITE_P(Brokers, PositionsAtMidnight, testing::Values(kStocks, kCoins));

// The day changes before a long list has come, while it comes, behind it, and while it is applied.
TEST_P(PositionsAtMidnight, AreOfTheDayOnWhichTheServerBeganToTellThem) {
  for (const int place : {0, kCount / 2, kCount, kCount + 1}) {
    SCOPED_TRACE(place);
    std::string list = Evening();
    for (int i = 0; i <= kCount; ++i) {
      if (i == place) list += Morning();
      for (const int32_t broker : {kStocks, kCoins}) {
        if (i == kCount) continue;
        // In an order of their own
        list += DayReport(RoutingPosition{.broker = broker, .ticker = Ticker(i), .bought = 100}, true);
        list += PositionReport(
            RoutingPosition{.broker = broker, .ticker = Ticker(kCount - 1 - i), .bought = 100}, true);
      }
      if (i + 1 == kCount) list += Ends();
    }
    Routing.Send(list);
    if (place > kCount) {
      ASSERT_TRUE(WaitFor([] { return Holding(GetParam(), Ticker(0))[0] == 100; }));
      Routing.Send(Morning());
    }
    Wait();
    const int32_t other = GetParam() == kCoins ? kStocks : kCoins;
    const bool isOfToday = place == 0;
    Expect(GetParam(), {100, 100, isOfToday ? 100 : 0, isOfToday ? 100 : 0});
    Expect(other, {100, 100, 100, 100});

    // Of an empty list nobody knows when it was made: what was told today stays.
    Routing.Send(Ends());
    Wait();
    isOfToday ? Expect(GetParam(), {100, 100, 100, 100}) : Expect(GetParam(), {});
    Expect(other, {100, 100, 100, 100});
  }
}

// This computer's clock is a day ahead, and nobody knows until the server has told its time.
class EarlyPositions : test::TClock, public PositionLists {
 protected:
  EarlyPositions() : TClock(12 * 3'600'000) {}
};

TEST_F(EarlyPositions, EndWithTheDayOnWhichTheyWereTold) {
  const standin::Moment today = standin::Now();
  ASSERT_EQ(DLLFinalize(), BX_OK);
  Routing.Misbehave({.silentClock = true, .silentPositions = true});
  standin::SetClock(today - 24 * 3'600'000);
  StartHost();
  Routing.Send(PositionReport(RoutingPosition{.bought = 100}));
  ASSERT_TRUE(WaitFor([] { return Held("PETR4") == 100; }));
  Routing.SendClock();
  standin::SetClock(today);
  Routing.SendClock();
  Routing.Send(standin::PositionsEnd(1000, "ACC1"));
  EXPECT_TRUE(WaitFor([] { return Held("PETR4") == 0; }));
}

// That was made before the position was there, for all that anybody knows.
TEST_F(EarlyPositions, StayWhenAnEmptyListComesOnTheirDay) {
  ASSERT_EQ(DLLFinalize(), BX_OK);
  Routing.Misbehave({.silentClock = true, .silentPositions = true});
  StartHost();
  Routing.Send(PositionReport(RoutingPosition{.bought = 100}));
  ASSERT_TRUE(WaitFor([] { return Held("PETR4") == 100; }));
  Routing.SendClock();
  Routing.Send(standin::PositionsEnd(1000, "ACC1"));
  Routing.Send(PositionReport(RoutingPosition{.ticker = "VALE3", .bought = 100}));
  ASSERT_TRUE(WaitFor([] { return Held("VALE3") == 100; }));
  EXPECT_EQ(Held("PETR4"), 100);
}

}  // namespace
}  // namespace kestro
