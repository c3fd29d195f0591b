// The limits that users set for their positions.
#include <cmath>
#include <functional>

#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "platform/Thread.h"
#include "routing/client/IKrellSession.h"
#include "routing/positions/ControlRiskStoreU.h"
#include "routing/positions/PositionScene.h"
#include "routing/rules/RoutingSettings.h"
#include "support/NoWaiting.h"

namespace kestro::test {
namespace {

// Gives the tests an account that reads its limits from the registry, as after a start of the
// program. A test stores limits with Start, produces a result with Earn or Close, and asks with
// Refusal whether an order may leave. Unless a test says otherwise, the money limits are 100,
// three losses, five operations and 17:00.
class PositionRisk : public TPositionTest {
 protected:
  // Has to match the place where the account itself looks for its limits. Tests with another
  // account name pass it here.
  static std::string Key(const std::string& account = "123") {
    return RegistryPaths().strRoteamentoKey + "ControlRisk\\7\\" + account;
  }
  // An account that finds these limits when it starts.
  TTestAccount& Start(const TControlRisk& limits) {
    // The limits must be stored before the account is made, because it reads them as it starts.
    WriteControlRisk(Key(), limits);
    return Restart();
  }
  // Ends the current account and makes a new one from what is stored. A reference from an earlier
  // Start or Restart is dead after this call, so tests take the new one.
  TTestAccount& Restart() {
    platform::StopServiceThread();  // all is written then
    m_Account.reset();
    return m_Account.emplace(Broker);
  }
  // Empty when the order may leave.
  std::string Refusal(TTestAccount& account, TKrellOrderSide side = kBuy, int64_t quantity = 10,
                      double price = 10) {
    std::string message;
    const bool canSend = account.Position->CanSendOrderControlRisk(
        kStock, side, message, TPositionType::ptUndefined, price, quantity);
    // A refusal without a reason, or a reason without a refusal, would fail in each test that
    // asks.
    EXPECT_EQ(canSend, message.empty());
    return message;
  }
  // The day's result, from 100 shares that were sold at 10 and bought back.
  void Earn(TTestAccount& account, double result) {
    Assets.SetPrice(kStock, 10);
    // Bought at 10 - result / 100 and sold at 10, the 100 shares earn exactly the result: for -150
    // they were bought at 11.50. Nothing stays open, so later prices do not change it.
    account.Position->UpdateDailyPosition(Daily(100, 10 - result / 100, 100, 10));
    // The best result of the day is renewed before the limits are checked, as the draw-down is
    // measured from it.
    account.Position->UpdateMaxPositionValue();
    account.Position->UpdateControlRisk();
  }
  void Close(TTestAccount& account, int count, double price) {  // operations that were opened at 10
    // Each round buys one share and sells it again, which closes one operation: a loss at a price
    // of 9, a gain at 11. The counter gives each order a name of its own, so that none is taken
    // for a new report of an earlier one.
    for (int i = 0; i < count; ++i) {
      account.Report(Order(std::to_string(++m_nOrders), kBuy, {Trade(1, 10)}));
      account.Report(Order(std::to_string(++m_nOrders), kSell, {Trade(1, price)}));
    }
  }

 private:
  std::optional<TTestAccount> m_Account;
  int m_nOrders = 0;
};

TEST_F(PositionRisk, RefusesFromTheLimitOn) {
  // Reach brings the account to a value. That value passes just short of the limit, and is refused
  // on it and beyond it.
  struct TCase {
    const char* strName;
    std::function<void(TControlRisk&)> Limit;
    std::function<void(TTestAccount&, double)> Reach;
    double dPasses, dMeets, dExceeds;
    const char* strText;
  };
  const auto earn = [&](TTestAccount& account, double result) { Earn(account, result); };
  // The texts stop after "100," because the limit is met with 100,00 and exceeded with 100,01, and
  // both have to match.
  const TCase cases[] = {
      {"loss", [](TControlRisk& r) { r.bBlockLossPosition = true; }, earn, -99.99, -100, -100.01,
       "Valor de bloqueio: R$ 100,00. Valor a mercado: R$ 100,"},
      {"gain", [](TControlRisk& r) { r.bBlockGainPosition = true; }, earn, 99.99, 100, 100.01,
       "Valor de bloqueio: R$ 100,00. Valor a mercado: R$ 100,"},
      {"draw down", [](TControlRisk& r) { r.bBlockDrawDown = true; },
       [&](TTestAccount& account, double result) {
         // The best result is 150, so a fall to 50 is a draw-down of 100 and is refused, while
         // 50.01 leaves 99.99 and passes.
         Earn(account, 150);
         Earn(account, result);
       },
       50.01, 50, 49.99, "draw down. Valor de bloqueio: R$ 100,00. Valor a mercado: R$ 100,"},
      {"losses", [](TControlRisk& r) { r.bBlockConsecutiveLosses = true; },
       [&](TTestAccount& account, double count) { Close(account, static_cast<int>(count), 9); }, 2, 3, 4,
       "perdas consecutivas. Valor de bloqueio: 3."},
      {"operations", [](TControlRisk& r) { r.bBlockOperationLimit = true; },
       [&](TTestAccount& account, double count) { Close(account, static_cast<int>(count), 11); }, 4, 5, 6,
       "operações. Valor de bloqueio: 5."},
      {"time", [](TControlRisk& r) { r.bBlockTimeLimit = true; },  // 17:00
       [&](TTestAccount&, double seconds) { Events.dtNow = CurrentDate() + (61'200 + seconds) / 86'400; }, -1,
       0, 1, "Horário de bloqueio: 17:00:00"},
  };
  for (const TCase& limit : cases) {
    SCOPED_TRACE(limit.strName);
    TControlRisk settings;
    limit.Limit(settings);
    for (const double value : {limit.dPasses, limit.dMeets, limit.dExceeds}) {
      SCOPED_TRACE(value);
      // The time case moves the clock past 17:00, so each round goes back to 14:00 before the
      // account starts.
      Events.dtNow = CurrentDate() + 14.0 / 24;
      TTestAccount& account = Start(settings);
      limit.Reach(account, value);
      const std::string refusal = Refusal(account);
      if (value == limit.dPasses) {
        EXPECT_EQ(refusal, "");
        continue;
      }
      EXPECT_NE(refusal.find(limit.strText), std::string::npos) << refusal;
      // A limit must not lock anybody into a position. With 100 shares held, a purchase is refused
      // and a sale of 10 may leave.
      account.Position->UpdateOpenPosition(Open(100, 10));
      EXPECT_NE(Refusal(account, kBuy), "");
      EXPECT_EQ(Refusal(account, kSell), "");  // reduces the position
    }
  }
}

// Whoever looks at custody alone is shown no result of what is not in it. His limits know of it all the same.
TEST_F(PositionRisk, CountsTradesThatTheUserDoesNotLookAt) {
  g_RoutingSettings.PositionType = TPositionType::ptCustody;
  TControlRisk settings;
  settings.bBlockLossPosition = true;
  // This asset has earned 100 * (9 - 8) = 100. Together with the loss of 150 that leaves -50,
  // short of the limit of 100. Without it the order is refused.
  AccountTotalPositionRec gain = Daily(100, 8, 100, 9);
  gain.AssetID.strTicker = "VALE3";
  Assets.SetPrice(gain.AssetID, 9);
  for (const bool hasGained : {false, true}) {
    TTestAccount& account = Start(settings);
    if (hasGained) account.Position->UpdateDailyPosition(gain);
    Earn(account, -150);
    // The custody view shows no result here, so the limits can't be checked by what is on display.
    EXPECT_FALSE(account.Position->GetDailyResult());
    EXPECT_EQ(Refusal(account).empty(), hasGained);
  }
}

TEST_F(PositionRisk, MeasuresOrdersAndPositionsInMoney) {
  TControlRisk settings;
  settings.bEnableBatchQty = true;
  settings.dBatchQty = 1'000;
  struct TCase {
    int64_t nQtd;
    double dPrice;
    bool bPasses;
  };
  // The limit is 1,000 in money, not in shares, and meeting it is enough for a refusal: 99 * 10 =
  // 990 and 100 * 9.99 = 999 pass, 100 * 10 = 1,000 does not.
  TTestAccount& byOrder = Start(settings);
  // The asset is not known yet: its usual terms count.
  for (const TCase& order : {TCase{99, 10, true}, {100, 10, false}, {101, 10, false}, {100, 9.99, true}})
    EXPECT_EQ(Refusal(byOrder, kBuy, order.nQtd, order.dPrice).empty(), order.bPasses) << order.nQtd;
  // A price of -1 means that the order names none, so the last price of the asset counts. While
  // there is none, the order is refused and the message names the asset.
  EXPECT_NE(Refusal(byOrder, kBuy, 1, -1).find("PETR4"), std::string::npos);  // at a price that nobody knows
  Assets.SetPrice(kStock, 20);
  // At the last price of 20, 49 shares are 980 and pass, and 50 are 1,000 and do not.
  EXPECT_EQ(Refusal(byOrder, kBuy, 49, -1), "");
  EXPECT_NE(Refusal(byOrder, kBuy, 50, -1).find("R$ 1.000,00"), std::string::npos);
  byOrder.Position->UpdateOpenPosition(Open(500, 20));
  // Selling the 500 that are held is worth 10,000, ten times the limit, but it only closes the
  // position. One share more would open a short one, and then the limit counts.
  EXPECT_EQ(Refusal(byOrder, kSell, 500, 20), "");
  EXPECT_NE(Refusal(byOrder, kSell, 501, 20), "");  // turns it

  settings.bEnableBatchQty = false;
  settings.bEnableBatchPos = true;
  settings.dBatchPos = 10'000;
  TTestAccount& byPosition = Start(settings);
  byPosition.Position->UpdateOpenPosition(Open(300, 20));
  // With 300 held and 100 in open orders, 99 more make 499 * 20 = 9,980, and 100 more make 500 *
  // 20 = 10,000, which meets the limit.
  Events.nOpenOrders = 100;  // they count as if they were executed
  EXPECT_EQ(Refusal(byPosition, kBuy, 99, 20), "");
  EXPECT_NE(Refusal(byPosition, kBuy, 100, 20), "");
  EXPECT_EQ(Refusal(byPosition, kSell, 200, 20), "");
  EXPECT_NE(Refusal(byPosition, kSell, 10'000, 20), "");
  // Adding to the position must not overflow: a sum that wraps around could look small enough to
  // pass.
  EXPECT_NE(Refusal(byPosition, kSell, INT64_MAX, 20), "");
  // Turned around, 300 shares are held short, and the 100 of the open orders count on top: 400 *
  // 20 = 8,000. With 200 in open orders it is 500 * 20 = 10,000, which is refused below.
  EXPECT_EQ(Refusal(byPosition, kBuy, 0, 0), "");  // turns it
  Events.nOpenOrders = 200;
  EXPECT_NE(Refusal(byPosition, kBuy, 0, 0), "");
}

// The report of an order says that all was sold, the position does not say so in time. Nothing is closed
// then, but whoever may still hold it can get out.
TEST_F(PositionRisk, LetsPassWhatMayReduceThePosition) {
  // Sets both waiting times aside, so that the doubt about the fill is met at once and the test
  // need not wait for it to pass.
  const test::TNoWaiting forReports(TFillsAhead::ReportTime), forPositions(TFillsAhead::PositionTime);
  TControlRisk settings;
  settings.bEnableBatchQty = true;
  settings.dBatchQty = 1'000;
  TTestAccount& account = Start(settings);
  account.Position->UpdateOpenPosition(Open(500, 20));
  // The fill takes away all 500 shares, while the position on record still says 500. Which of them
  // is right can't be told yet.
  account.Position->AddFills(kStock,
                             {{.nQtd = -500, .Age = NextPositionAge(), .nClockAfter = HighResNowNs()}});
  // Worth 10,000 against a limit of 1,000, the sale passes just because it may be a way out. A
  // purchase of the same size can't be one and is refused.
  EXPECT_EQ(Refusal(account, kSell, 500, 20), "");
  EXPECT_NE(Refusal(account, kBuy, 500, 20), "");
  std::string message;
  // Closing would send an order by the program's own reckoning. If the shares are gone already,
  // that order would open a short position.
  EXPECT_FALSE(account.Position->CanZeroPosition(kStock, 0, message, TPositionType::ptUndefined, 20));
}

// What was bought and sold again before the program started may be held, or not: no position tells of it.
TEST_F(PositionRisk, LetsPassNoMoreThanMayBeHeld) {
  TControlRisk settings;
  settings.bBlockTimeLimit = true;
  // An hour past the limit of 17:00 just orders that may reduce a position can leave.
  Events.dtNow = CurrentDate() + 18.0 / 24;
  TTestAccount& account = Start(settings);
  // The two fills cancel out, but they come from a list and may be in the position or not. Up to
  // 100 may be held short, so a purchase of 100 passes and one of 101 does not. A sale would
  // reduce nothing and is refused.
  for (const int64_t traded : {100, -100})
    account.Position->AddFills(kStock, {{.nQtd = traded, .Age = NextPositionAge(), .bListed = true}});
  EXPECT_EQ(Refusal(account, kBuy, 100), "");
  EXPECT_NE(Refusal(account, kBuy, 101), "");
  EXPECT_NE(Refusal(account, kSell, 100), "");
}

// Of a day trader's position only today's part counts, and he has to get out of the rest, too.
TEST_F(PositionRisk, LetsPassAnyQuantityWhileOnlyTheSizeOfThePositionIsInDoubt) {
  const test::TNoWaiting forReports(TFillsAhead::ReportTime), forPositions(TFillsAhead::PositionTime);
  g_RoutingSettings.PositionType = TPositionType::ptIntraday;
  TControlRisk settings;
  settings.bBlockTimeLimit = true;
  Events.dtNow = CurrentDate() + 18.0 / 24;
  TTestAccount& account = Start(settings);
  AccountOpenPositionRec open = Open(500, 20);
  // Of the 500 shares, 200 belong to today. The sale of 500 must pass although the chosen view
  // shows just 200.
  open.apIntraday.nQtd = 200;
  account.Position->UpdateOpenPosition(open);
  EXPECT_EQ(Refusal(account, kSell, 500), "");
  account.Position->AddFills(kStock,
                             {{.nQtd = -100, .Age = NextPositionAge(), .nClockAfter = HighResNowNs()}});
  EXPECT_TRUE(Stock(account).IsInDoubt(TPositionType::ptUndefined));
  // After the fill of 100 the position may be 400, still more than the intraday part. The quantity
  // may not be cut down to that part while the size is in doubt.
  EXPECT_EQ(Refusal(account, kSell, 400), "");
}

TEST_F(PositionRisk, NeverMeasuresWithoutARate) {
  const TAssetIdentifier coin = AddCoin(1'000);
  TControlRisk settings;
  settings.bEnableBatchQty = true;
  settings.dBatchQty = 10'000;
  const TTestAccount& account = Start(settings);
  // Asks for a coin instead of the share, so the helper of the fixture can't be used.
  const auto refusal = [&](int64_t quantity) {
    std::string message;
    account.Position->CanSendOrderControlRisk(coin, kBuy, message, TPositionType::ptUndefined, 1'000,
                                              quantity);
    return message;
  };
  // Even one unit is refused while the rate is missing, and the message names the pair. Measuring
  // without it would compare USDT with a limit in reals.
  EXPECT_NE(refusal(1).find("USDT/BRL"), std::string::npos);
  Assets.Rates["USDT/BRL"] = 5;
  EXPECT_EQ(refusal(19), "");  // 1.9 coins, 9,500 reals
  // Twenty units are 2 coins: 2 * 1,000 * 5 = 10,000 reals, exactly the limit.
  EXPECT_NE(refusal(20).find("10.000,00"), std::string::npos);
}

// The draw-down counts from the best result of the day, and of that day alone.
TEST_F(PositionRisk, RemembersTheBestResultUntilTheDayEnds) {
  TControlRisk settings;
  settings.bBlockDrawDown = true;
  TTestAccount& account = Start(settings);
  // From the best result of 150 the fall to 30 is 120 and reaches the limit, but with these
  // settings it refuses orders only as long as it lasts. Back at 80 the fall is 70 and orders pass
  // again. At 50 it is 100.
  Earn(account, 150);
  Earn(account, 30);
  Earn(account, 80);
  EXPECT_EQ(Refusal(account), "");
  Earn(account, 50);
  EXPECT_NE(Refusal(account), "");
  account.Position->DateChanged();
  // After the change of date the same 50 is the best result so far, so the order passes. A fall to
  // -50 is 100 below it and is refused.
  Earn(account, 50);
  EXPECT_EQ(Refusal(account), "");
  Earn(account, -50);
  EXPECT_NE(Refusal(account), "");
}

// The server may add it to the user's other limits in the middle of a day.
TEST_F(PositionRisk, KnowsTheBestResultOfTheDayWithAnyLimit) {
  TControlRisk settings;
  settings.bBlockTimeLimit = true;
  TTestAccount& account = Start(settings);
  // Just a time limit is set while the result goes from 150 to 50. The best result has to be
  // recorded all the same.
  Earn(account, 150);
  Earn(account, 50);
  settings.bBlockDrawDown = true;
  std::string message;
  // Limits handed over with the call are checked in place of those of the account. They need the
  // best result recorded above: 150 - 50 = 100 meets the limit.
  EXPECT_FALSE(account.Position->CanSendOrderControlRisk(kStock, kBuy, message, settings,
                                                         TPositionType::ptUndefined, 10, 10));
}

// The rate comes when nothing is held any more.
TEST_F(PositionRisk, BlocksOnceTheRateOfTheDaysResultIsKnown) {
  TControlRisk settings;
  settings.bBlockDrawDown = true;
  settings.TypeEdit = TTypeEditRisk::terBlockUntilEndDay;
  TTestAccount& account = Start(settings);
  // Bought at 1,100 and sold at 1,000, the coins have lost money, but in USDT. Without a rate that
  // loss has no amount in reals.
  AccountTotalPositionRec day = Daily(100, 1'100, 100, 1'000);
  day.AssetID = AddCoin(1'000);
  account.Position->UpdateDailyPosition(day);
  account.Position->UpdateMaxPositionValue();
  account.Position->UpdateControlRisk();
  // Unlike the size of an order, a result that can't be converted yet does not refuse anything.
  EXPECT_EQ(Refusal(account), "");
  Assets.Rates["USDT/BRL"] = 5;
  // The refusal needs no event: the result is worked out anew when the order asks. The lasting
  // block comes later, when the position hears of a change.
  EXPECT_NE(Refusal(account), "");
  // A block lasts for the rest of the day, so it waits until the orders are known. Setting the
  // price again is what makes the position look once more.
  account.bAwaitedOrders = true;
  AddCoin(1'000);  // whoever holds it hears of the rate
  EXPECT_FALSE(account.Position->IsBlockedCountdown()) << "it goes by the orders, too";
  account.bAwaitedOrders = false;
  AddCoin(1'000);
  EXPECT_TRUE(account.Position->IsBlockedCountdown());
  EXPECT_NE(Refusal(account), "");
}

// After a login prices come behind the positions: what is held may make up for what was closed, whatever the
// user looks at.
TEST_F(PositionRisk, BlocksByThePricesOfAllThatIsHeld) {
  // The waiting for prices is measured from the login. The old value is kept, since this is
  // global, and is put back at the end.
  const platform::BootTime before = g_ClockRoutingLogin.exchange(platform::BootClock::now());
  TControlRisk settings;
  settings.bBlockLossPosition = settings.bBlockGainPosition = settings.bBlockDrawDown = true;
  settings.TypeEdit = TTypeEditRisk::terBlockUntilEndDay;
  struct TCase {
    const char* strHeld;
    double dClosed, dHeld;
    bool bBlocks;
    TPositionType View = TPositionType::ptConsolidated;
  };
  const auto begin = [&](const TCase& day) -> TTestAccount& {
    g_RoutingSettings.PositionType = day.View;
    TTestAccount& account = Start(settings);
    // This position has no price yet and is reported before the closed result, so that Earn checks
    // the limits while a part is unknown.
    AccountTotalPositionRec held = Daily(100, 10, 0, 0);
    held.AssetID.strTicker = day.strHeld;
    account.Position->UpdateDailyPosition(held);
    Earn(account, day.dClosed);
    return account;
  };
  // Each case has a ticker of its own, or the price from an earlier case would be known already.
  // -150 + 120 = -30 blocks nothing, and -50 - 70 = -120 does. In the third, 150 must not be kept
  // as the best result while a price is missing: the 30 that are left would be a draw-down of 120.
  for (const TCase& day : {TCase{"VALE3", -150, 120, false},
                           {"ABEV3", -150, 120, false, TPositionType::ptCustody},
                           {"ITUB4", 150, -120, false},
                           {"BBAS3", -50, -70, true}}) {
    SCOPED_TRACE(day.strHeld);
    TTestAccount& account = begin(day);
    EXPECT_FALSE(account.Position->IsBlockedCountdown());
    Assets.SetPrice({day.strHeld, 'B', 0}, 10 + day.dHeld / 100);
    EXPECT_EQ(account.Position->IsBlockedCountdown(), day.bBlocks);
    EXPECT_EQ(Refusal(account).empty(), !day.bBlocks);
  }
  platform::StopServiceThread();  // it is stored
  // The closed loss of 150 is enough for a block, and the price of 10 adds nothing to it. What
  // still holds it back are the orders.
  TTestAccount& account = begin({"CSNA3", -150});
  account.bAwaitedOrders = true;  // by which it goes, too
  Assets.SetPrice({"CSNA3", 'B', 0}, 10);
  // Without this the test would have to wait until prices no longer count as late.
  const test::TNoWaiting forPrices(TRoteamentoBasicPosition::AnswerTime);
  account.Position->EndPriceWait();
  EXPECT_FALSE(account.Position->IsBlockedCountdown());
  account.bAwaitedOrders = false;
  account.Position->EndPriceWait();
  EXPECT_TRUE(account.Position->IsBlockedCountdown());
  // With the waiting time at zero, the missing price holds nothing back, and Earn itself brings
  // the block.
  EXPECT_TRUE(begin({"NONE3", -150}).Position->IsBlockedCountdown()) << "some never get a price";
  g_ClockRoutingLogin = before;
}

// They come one by one when the market opens, and when the market-data server is late.
TEST_F(PositionRisk, DoesNotBlockByTheFirstPriceOfTheDay) {
  TControlRisk settings;
  settings.bBlockLossPosition = settings.bBlockDrawDown = true;
  settings.TypeEdit = TTypeEditRisk::terBlockUntilEndDay;
  const TAssetIdentifier first{"VALE3", 'B', 0}, second{"BBAS3", 'B', 0};
  // Starts an account right after a login, with two positions of 100 shares bought at 10 that have
  // a last close of 10 but no price of today.
  const auto login = [&](double closed) -> TTestAccount& {
    g_ClockRoutingLogin = platform::BootClock::now();
    TTestAccount& account = Start(settings);
    for (const TAssetIdentifier& held : {first, second}) {
      Assets.SetPrice(held, 0, nullptr, 10);
      AccountTotalPositionRec day = Daily(100, 10, 0, 0);
      day.AssetID = held;
      account.Position->UpdateDailyPosition(day);
    }
    Earn(account, closed);
    return account;
  };
  {
    TTestAccount& account = login(0);
    const test::TNoWaiting forPrices(TRoteamentoBasicPosition::AnswerTime);
    // This price alone makes a loss of 150, the next one a gain of 150. A block after the first
    // would stay for the day although the sum is zero.
    Assets.SetPrice(first, 8.5);
    Assets.SetPrice(second, 11.5);
    EXPECT_FALSE(account.Position->IsBlockedCountdown());
    EXPECT_EQ(Refusal(account), "");
  }
  // The second round has the login a minute back, with the market data synchronized only now. The
  // waiting must then count from the synchronization, or it would be over before the first price
  // could come.
  for (const bool isLate : {false, true}) {
    SCOPED_TRACE(isLate);
    Events.bSynchronized = !isLate;
    TTestAccount& account = login(-150);
    if (isLate) {
      g_ClockRoutingLogin = platform::BootClock::now() - std::chrono::minutes(1);
      Events.bSynchronized = true;
    }
    Earn(account, -160);  // it trades
    // An order is refused by the loss of 160 right away, as that can be taken back when prices
    // arrive. The block for the whole day can't, so it waits.
    EXPECT_FALSE(account.Position->IsBlockedCountdown());
    EXPECT_NE(Refusal(account), "") << "by what is known";
    const test::TNoWaiting forPrices(TRoteamentoBasicPosition::AnswerTime);
    account.Position->EndPriceWait();
    EXPECT_TRUE(account.Position->IsBlockedCountdown()) << "some never get a price";
    platform::StopServiceThread();  // it is stored
  }
}

// Custody has earned what its price is above the last close, which comes behind that.
TEST_F(PositionRisk, AwaitsTheLastCloseOfCustody) {
  const platform::BootTime before = g_ClockRoutingLogin.exchange(platform::BootClock::now());
  g_RoutingSettings.PositionType = TPositionType::ptCustody;
  TControlRisk settings;
  settings.bBlockGainPosition = settings.bBlockDrawDown = true;
  settings.TypeEdit = TTypeEditRisk::terBlockUntilEndDay;
  // The gains are 50 and 150 against a limit of 100, so the last close decides whether there is a
  // block.
  for (const double earned : {50, 150}) {
    SCOPED_TRACE(earned);
    TTestAccount& account = Start(settings);
    Assets.SetPrice(kStock, 0);
    account.Position->UpdatePositionList({.lstPosition = {{.AssetID = kStock, .nQtd = 100}}});
    account.Position->UpdateMaxPositionValue();
    // With a price of 10 and no last close the day's gain is unknown. Measured against zero it
    // would be 100 * 10 = 1,000 and block at once.
    Assets.SetPrice(kStock, 10);
    EXPECT_FALSE(account.Position->IsBlockedCountdown());
    EXPECT_EQ(Refusal(account), "");
    // The close of 9.50 makes a gain of 50, and that of 8.50 one of 150, which blocks.
    Assets.SetPrice(kStock, 10, nullptr, 10 - earned / 100);
    EXPECT_EQ(account.Position->IsBlockedCountdown(), earned >= 100);
    EXPECT_EQ(Refusal(account).empty(), earned < 100);
  }
  g_ClockRoutingLogin = before;
}

TEST_F(PositionRisk, AwaitsThePricesOfPositionsThatCameLate) {
  // The login is a minute old, but the positions come just now. Their prices must be awaited from
  // then on.
  g_ClockRoutingLogin = platform::BootClock::now() - std::chrono::minutes(1);
  TControlRisk settings;
  settings.bBlockLossPosition = true;
  settings.TypeEdit = TTypeEditRisk::terBlockUntilEndDay;
  TTestAccount& account = Start(settings);
  account.Position->AwaitPositions();
  AccountTotalPositionRec held = Daily(100, 10, 0, 0);
  held.AssetID.strTicker = "VALE3";
  account.Position->UpdateDailyPosition(held);
  account.Position->PositionsCame(g_nRoutingLogin);
  Earn(account, -150);
  // 100 * (12 - 10) = 200 makes up for the closed loss of 150. A block before this price would
  // have been wrong and would have stayed.
  Assets.SetPrice(held.AssetID, 12);
  EXPECT_FALSE(account.Position->IsBlockedCountdown());
}

TEST_F(PositionRisk, DoesNotLetALosingPositionGrow) {
  TControlRisk settings;
  settings.bBlockMarketBelow = true;
  TTestAccount& account = Start(settings);
  for (const int64_t side : {1, -1}) {
    account.Position->UpdateOpenPosition(Open(100 * side, 10));
    const TKrellOrderSide more = side > 0 ? kBuy : kSell, less = side > 0 ? kSell : kBuy;
    // One cent against the position: 9.99 for the long one, 10.01 for the short one. At the
    // average price of 10 nothing is lost, and the position may grow again.
    Assets.SetPrice(kStock, 10 - 0.01 * static_cast<double>(side));
    EXPECT_NE(Refusal(account, more), "");
    EXPECT_EQ(Refusal(account, less), "");
    EXPECT_NE(Refusal(account, more, 0, 0), "") << "nor be turned around, which asks without a quantity";
    Assets.SetPrice(kStock, 10);
    EXPECT_EQ(Refusal(account, more), "");
  }
}

TEST_F(PositionRisk, BlocksUntilItsTimeAlsoAfterARestart) {
  TControlRisk settings;
  settings.bBlockLossPosition = true;
  settings.TypeEdit = TTypeEditRisk::terTimeLock;
  // Ten minutes as a fraction of a day.
  settings.dtTimeDelayed = 10.0 / (24 * 60);
  Earn(Start(settings), -100);  // at 14:00
  // The new account has heard of no position, so both the block and its reason must come from what
  // was stored.
  TTestAccount* account = &Restart();
  EXPECT_TRUE(account->Position->IsBlockedCountdown());
  EXPECT_NE(Refusal(*account).find("limite de perda"), std::string::npos);  // although no result is known yet
  Events.bSynchronized = false;
  EXPECT_NE(Refusal(*account), "");
  Events.bSynchronized = true;
  // At 14:10:00 the block still holds, and a second later it is over: the end itself belongs to
  // the block.
  Events.dtNow = CurrentDate() + (14 * 60 + 10) / (24.0 * 60);
  EXPECT_TRUE(account->Position->IsBlockedCountdown());
  Events.dtNow += 1.0 / 86'400;
  EXPECT_FALSE(account->Position->IsBlockedCountdown());
  Earn(*account, -100);  // no second block today, but the limit itself still holds
  EXPECT_FALSE(account->Position->IsBlockedCountdown());
  EXPECT_NE(Refusal(*account), "");

  settings.TypeEdit = TTypeEditRisk::terBlockUntilEndDay;
  // The limits are stored afresh for this start, now with a block that lasts for the day. At 23:54
  // it still holds after a restart.
  Earn(Start(settings), -100);
  Events.dtNow = CurrentDate() + 23.9 / 24;
  account = &Restart();
  EXPECT_TRUE(account->Position->IsBlockedCountdown());
  // A date that only this machine believes in ends no block.
  Events.bHasServerTime = false;
  Events.dtNow = CurrentDate() + 2;
  account = &Restart();
  account->Position->DateChanged();
  Events.bHasServerTime = true;
  Events.dtNow = CurrentDate() + 23.9 / 24;
  account->Position->DateChanged();
  EXPECT_TRUE(account->Position->IsBlockedCountdown());
  Events.dtNow = CurrentDate() + 1;
  account->Position->DateChanged();
  EXPECT_EQ(Refusal(*account), "");
  // The end of the block has to be stored as well, or the next start would bring it back.
  EXPECT_EQ(Refusal(Restart()), "");
}

// It tells them as they are now.
TEST_F(PositionRisk, NamesTheLimitsInForceWhileItBlocks) {
  TControlRisk settings;
  settings.bBlockTimeLimit = true;
  settings.TypeEdit = TTypeEditRisk::terBlockUntilEndDay;
  TTestAccount& account = Start(settings);
  Events.dtNow = CurrentDate() + 17.0 / 24;
  account.Position->UpdateControlRisk();
  Events.dtNow = CurrentDate() + 18.0 / 24;
  // The block began at 17:00, but the message gives the time of the question, so it is put
  // together anew each time.
  EXPECT_NE(Refusal(account).find("17:00:00. Horário atual: 18:00:00"), std::string::npos)
      << Refusal(account);

  platform::StopServiceThread();  // it is stored
  settings.bBlockTimeLimit = false;
  settings.bBlockLossPosition = true;
  Earn(Start(settings), -150);
  // After the restart no result has been reported, so the 150 in the message can come just from
  // what was stored with the block.
  const std::string ofLoss = Refusal(Restart());
  EXPECT_NE(ofLoss.find("BRL 100,00. Valor a mercado: BRL 150,00"), std::string::npos) << ofLoss;
}

// Whichever of the two clocks is ahead. What is stored counts at the next start, too.
TEST_F(PositionRisk, MovesATimeLimitOutOfTheFirstHourOfTheUsersDay) {
  struct TCase {
    int nHoursBehind;
    double dStored, dLimit;  // hours of the server
  };
  // For somebody two hours behind, the day begins at 2:00 of the server. A limit at 2:30 is half
  // past midnight for him and moves to 3:00, his one o'clock, and so does one at 0:30. For
  // somebody four hours ahead midnight is at 20:00, so 20:30 moves to 21:00. A limit at 17:00
  // stays in both cases.
  for (const TCase& user :
       {TCase{0, 0.5, 1}, {1, 0.5, 2}, {2, 0.5, 3}, {2, 2.5, 3}, {2, 17, 17}, {-4, 17, 17}, {-4, 20.5, 21}}) {
    SCOPED_TRACE(testing::Message() << user.nHoursBehind << ' ' << user.dStored);
    Events.nHoursBehind = user.nHoursBehind;
    TControlRisk settings;
    settings.bBlockTimeLimit = true;
    settings.dtTimeLimit = user.dStored / 24;
    EXPECT_NEAR(Start(settings).Position->ControlRisk().dtTimeLimit * 24, user.dLimit, 1e-6);
    platform::StopServiceThread();
    // The moved time is written back too, so that the stored limit and the one in force do not
    // differ.
    EXPECT_NEAR(ReadControlRisk(Key()).dtTimeLimit * 24, user.dLimit, 1e-6);
  }
}

TEST_F(PositionRisk, KeepsLimitsThatStoodUnderAnOlderName) {
  TControlRisk settings;
  settings.bBlockLossPosition = true;
  settings.dLossPosition = 500;
  settings.TypeEdit = TTypeEditRisk::terBlockUntilEndDay;
  // Stores limits under the name without "-1", lets an account with the longer name start and
  // something happen to it, and then starts it again. The event makes the account store something
  // of its own. The older limits must survive that, and the caller learns whether a block is in
  // force.
  const auto restartAfter = [&](const std::string& name, const std::function<void(TTestAccount&)>& event) {
    WriteControlRisk(Key(name), settings);
    TTestAccount account(Broker, name + "-1");
    event(account);
    // The second account reads what the first has written, so the writing has to be finished.
    platform::StopServiceThread();
    const TTestAccount restarted(Broker, name + "-1");
    EXPECT_TRUE(restarted.Position->ControlRisk().bBlockLossPosition) << name;
    EXPECT_EQ(restarted.Position->ControlRisk().dLossPosition, 500) << name;
    return restarted.Position->IsBlockedCountdown();
  };
  EXPECT_TRUE(restartAfter("900", [&](TTestAccount& account) { Earn(account, -500); }));
  EXPECT_FALSE(restartAfter("901", [&](TTestAccount& account) {  // the server has the same
    // The server has no limits, so the account sends its own, and these come back as the last
    // rule. Both sides then agree, which is noted in the store without a block.
    account.Position->UpdateKestroRiskInnerSummary({.State = TKestroRiskState::Missing});
    account.Position->UpdateKestroRiskInnerInfo(Broker.lstRules.back());
  }));
}

TEST_F(PositionRisk, BlocksNobodyWhoMayChangeTheLimits) {
  TControlRisk settings;
  settings.bBlockLossPosition = true;
  TTestAccount& account = Start(settings);
  Earn(account, -200);
  // The settings name no kind of block, so the limit refuses orders while the loss lasts and
  // nothing more. Once it is 50 they pass again.
  EXPECT_FALSE(account.Position->IsBlockedCountdown());
  EXPECT_NE(Refusal(account), "");
  Earn(account, -50);
  EXPECT_EQ(Refusal(account), "");
}

TEST_F(PositionRisk, WarnsOnceADayOfALimitThatIsNear) {
  TControlRisk settings;
  settings.bBlockLossPosition = settings.bNotifyProximity = true;
  TTestAccount& account = Start(settings);
  // The 100 shares are still open, bought above the price of 10, so the loss is the amount itself.
  const auto lose = [&](double amount) {
    Assets.SetPrice(kStock, 10);
    account.Position->UpdateDailyPosition(Daily(100, 10 + amount / 100, 0, 0));  // still open
    return account.Position->TakeProximityWarning();
  };
  EXPECT_EQ(lose(84.9), "");
  // A loss of 100 has reached the limit and is no longer near it. It must not use up the warning
  // of the day, which comes with the next line.
  EXPECT_EQ(lose(100), "");
  // Near begins at 85 percent of the limit. At 90 there is no second warning until the date
  // changes.
  EXPECT_NE(lose(85), "");
  EXPECT_EQ(lose(90), "");
  account.Position->DateChanged();
  EXPECT_NE(lose(99.9), "");
}

TEST_F(PositionRisk, ReadsWhatOthersHaveStored) {
  const platform::RegistryKey defaults(RegistryPaths().strRoteamentoKey), own(Key("a/b"));
  RegWriteBool(defaults, "BlockGainPosition", true);
  // Numbers are stored as Brazilian text, with a dot for thousands and a comma for decimals.
  RegWriteString(defaults, "GainPosition", "1.250,5");
  // The account has stored nothing yet, so the value comes from the key above. Each value falls
  // back by itself: the gain limit is still found there after the account has stored others.
  EXPECT_EQ(ReadControlRisk(own).dGainPosition, 1250.5);
  RegWriteBool(own, "BlockLossPosition", true);
  // A limit of zero would be reached from the start. It is turned off when read, and its amount
  // goes back to 100.
  RegWriteString(own, "LossPosition", "0");
  // One byte can't be a time, which is stored as the bytes of a double. The usual 17:00 takes its
  // place and is written back.
  RegWriteBytes(own, "TimeLimitV2", "x");
  RegWriteInteger(own, "TypeEdit", 2);
  // Thirty seconds are raised to the shortest time allowed, one minute.
  RegWriteDouble(own, "TimeDelayed", 30.0 / 86'400);
  const TControlRisk limits = ReadControlRisk(own);
  EXPECT_TRUE(limits.bBlockGainPosition);
  EXPECT_FALSE(limits.bBlockLossPosition);
  EXPECT_EQ(limits.dLossPosition, 100);
  EXPECT_EQ(limits.dtTimeLimit, 17.0 / 24);
  EXPECT_EQ(RegReadBytes(own, "TimeLimitV2").size(), sizeof(double)) << "it is mended there";
  EXPECT_EQ(limits.dtTimeDelayed, 1.0 / (24 * 60));
  WriteControlRisk(own, limits);
  EXPECT_TRUE(ReadControlRisk(own) == limits);
}

// ---- The server's own watch

TEST_F(PositionRisk, LeavesResultsToAServerThatHasLimits) {
  TControlRisk settings;
  settings.bBlockLossPosition = true;
  TTestAccount& account = Start(settings);
  Earn(account, -200);
  const auto report = [&](TKestroRiskState state, TDateTime until = -1) {
    account.Position->UpdateKestroRiskInnerSummary(
        {.State = state, .dtUntil = until, .strMessage = "por hoje"});
  };
  report(TKestroRiskState::Unblock);
  // The loss of 200 would refuse the order here, but a server that reports a state without a block
  // has limits of its own, and those decide.
  EXPECT_EQ(Refusal(account), "");
  EXPECT_EQ(Broker.nAsked, 1);
  report(TKestroRiskState::Missing);  // it has none: ours go there, and hold here
  EXPECT_NE(Refusal(account), "");
  ASSERT_EQ(Broker.lstRules.size(), 1);
  EXPECT_TRUE(Broker.lstRules[0].bEnableMaxLoss);
  // Held for an hour from now. The next report carries no end and still keeps the block and its
  // message, also after a restart.
  report(TKestroRiskState::Block, Events.dtNow + 1.0 / 24);
  EXPECT_TRUE(account.Position->IsBlockedCountdown());
  report(TKestroRiskState::Inoperative);
  EXPECT_EQ(Refusal(account), "por hoje");
  EXPECT_EQ(Refusal(Restart()), "por hoje");
}

TEST_F(PositionRisk, MeansTheSameOnBothSides) {
  using S = TKestroRiskInner;
  using L = TControlRisk;
  // Returns the rule that the account sends when the server reports that it has none.
  const auto told = [&](const TControlRisk& settings) {
    Start(settings).Position->UpdateKestroRiskInnerSummary({.State = TKestroRiskState::Missing});
    return Broker.lstRules.back();
  };
  constexpr std::pair<bool L::*, bool S::*> flags[] = {
      {&L::bBlockMarketBelow, &S::bMarketPriceBaseline},
      {&L::bBlockLossPosition, &S::bEnableMaxLoss},
      {&L::bBlockGainPosition, &S::bEnableMaxGain},
      {&L::bBlockDrawDown, &S::bEnableMaxDrawDown},
      {&L::bBlockConsecutiveLosses, &S::bEnableMaxConsecutiveLosses},
      {&L::bBlockOperationLimit, &S::bEnableMaxClosedOperations},
      {&L::bBlockTimeLimit, &S::bEnableRejectOrders},
      {&L::bNotifyProximity, &S::bNotifyNear},
      {&L::bShowPositions, &S::bPlotRisk},
      {&L::bEnableBatchQty, &S::bEnableBatchQty},
      {&L::bEnableBatchPos, &S::bEnableBatchPos},
  };
  for (const auto& [set, unused] : flags) {
    TControlRisk settings;
    // Each round turns on one flag besides bNotifyProximity, so a pair that was mixed up shows at
    // once, as the wrong flag arrives.
    const auto isOn = [set = set](bool L::*own) { return own == set || own == &L::bNotifyProximity; };
    for (const auto& [own, server] : flags) settings.*own = isOn(own);
    const TKestroRiskInner rule = told(settings);
    for (const auto& [own, server] : flags) EXPECT_EQ(rule.*server, isOn(own));
  }
  TControlRisk settings;
  for (const auto& [own, server] : flags) settings.*own = true;
  settings.TypeEdit = TTypeEditRisk::terTimeLock;
  // All amounts and counts differ, so that two exchanged fields can't go unnoticed.
  settings.dLossPosition = 101;
  settings.dGainPosition = 102;
  settings.dDrawDown = 103;
  settings.dBatchQty = 104;
  settings.dBatchPos = 105;
  settings.nConsecutiveLosses = 6;
  settings.nOperationLimit = 7;
  settings.dtTimeLimit = 0.5;
  settings.dtTimeDelayed = 0.25;
  const TKestroRiskInner rule = told(settings);
  EXPECT_EQ(std::tie(rule.dMaxLoss, rule.dMaxGain, rule.dMaxDrawDown, rule.dBatchQty, rule.dBatchPos),
            std::make_tuple(101, 102, 103, 104, 105));
  EXPECT_EQ(std::tie(rule.nMaxConsecutiveLosses, rule.nMaxClosedOperations), std::make_tuple(6, 7));
  // The time limit is sent as the time from which orders are rejected, and the length of the block
  // as the time for which changes are.
  EXPECT_EQ(std::tie(rule.dtRejectOrders, rule.dtRejectChanges), std::make_tuple(0.5, 0.25));
}

TEST_F(PositionRisk, TakesLimitsOverOnceBothSidesWereAlike) {
  TTestAccount& account = Start({});
  TKestroRiskInner rule;  // the same as here
  rule.dMaxLoss = rule.dMaxGain = rule.dMaxDrawDown = 100;
  rule.nMaxConsecutiveLosses = 3;
  rule.nMaxClosedOperations = 5;
  rule.dtRejectOrders = 17.0 / 24;
  rule.dtRejectChanges = 1.0 / (24 * 60);
  rule.dBatchQty = rule.dBatchPos = 100'000;
  rule.bPlotRisk = true;
  TKestroRiskInner other = rule;
  other.bEnableMaxLoss = true;
  other.dMaxLoss = 500;
  // A currency that is not known here must leave the one in force, as the check for BRL shows.
  other.pcCurrency = TKestroRiskCurrency{7};
  other.bEnableRejectChanges = true;

  account.Position->UpdateKestroRiskInnerInfo(rule);
  // That both sides were alike has to be stored before the next rule comes. From then on a
  // difference can be put down to a change on the server, and the account takes it over.
  platform::StopServiceThread();
  account.Position->UpdateKestroRiskInnerInfo(other);
  EXPECT_EQ(account.Position->ControlRisk().dLossPosition, 500);
  EXPECT_EQ(account.Position->ControlRisk().strRiskCurrency, "BRL");
  // The kind of block follows from the rule: rejecting changes becomes a block for a set time.
  EXPECT_EQ(account.Position->ControlRisk().TypeEdit, TTypeEditRisk::terTimeLock);
  EXPECT_EQ(Restart().Position->ControlRisk().dLossPosition, 500);

  // Its user has set none, only agreed with the server, which has none any more.
  TTestAccount plain(Broker, "789");
  plain.Position->UpdateKestroRiskInnerInfo(rule);
  platform::StopServiceThread();
  // Agreeing with the server is not the same as having set limits, so nothing is sent to it here.
  plain.Position->UpdateKestroRiskInnerSummary({.State = TKestroRiskState::Missing});
  EXPECT_TRUE(Broker.lstRules.empty());

  TTestAccount stranger(Broker, "456");  // its user has not decided
  stranger.Position->UpdateKestroRiskInnerInfo(other);
  // The first rule differs from what is in force here and is not taken. When the second then
  // matches, the loss limit of the first must not have slipped in.
  stranger.Position->UpdateKestroRiskInnerInfo(rule);
  EXPECT_FALSE(stranger.Position->ControlRisk().bBlockLossPosition);

  // On a new installation nothing can be overruled, so the very first rule counts without having
  // agreed before.
  g_bNewInstallation = true;
  TTestAccount newcomer(Broker, "789");  // whose user can't have decided anything here
  newcomer.Position->UpdateKestroRiskInnerInfo(other);
  EXPECT_TRUE(newcomer.Position->ControlRisk().bBlockLossPosition);
}

}  // namespace
}  // namespace kestro::test
