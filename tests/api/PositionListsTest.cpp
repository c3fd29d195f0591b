// What hosts are told of positions while a list of all of them comes, as after each login.
#include "api/TradingScene.h"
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

}  // namespace
}  // namespace kestro
