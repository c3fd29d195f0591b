/*
 * Checks how the profit and loss of a position is worked out, first by plain functions that take
 * terms, quantities and prices, then through a whole account. In the account tests, Assets
 * supplies prices and exchange rates, Events holds the clock and counts refreshes, and Broker
 * records what was asked of it. A typical test sets prices, hands open or daily positions to
 * Account.Position and reads the result of the account or of one asset. The order of the updates
 * matters, since several tests prove that a repeated or late message changes nothing.
 */
#include <random>

#include "routing/client/IKrellSession.h"
#include "routing/positions/PositionResultsU.h"
#include "routing/positions/PositionScene.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro::test {
namespace {

TEST(PositionResults, OfOpenPositions) {
  const TResultTerms stock{.dPipDefinition = 0.0001, .dTick = 0.01, .dBrokerage = 5};
  // The brokerage comes off the whole result once, and the other figures follow from what is left:
  // 100 * (11 - 10) - 5 = 95, then 95 / 100 = 0.95 points, 0.95 / 0.01 = 95 ticks, and 95 of the
  // 1,000 paid is 9.5 percent.
  const TPositionResult bought = OpenPositionResult(stock, 100, {10, 10}, {11, 11});
  EXPECT_DOUBLE_EQ(bought.dResult, 95);
  EXPECT_DOUBLE_EQ(bought.dResultPt, 0.95);
  EXPECT_NEAR(bought.dResultTick, 95, 1e-9);
  EXPECT_DOUBLE_EQ(bought.dResultPerc, 9.5);
  // A negative quantity means a sale, so the same rise loses: -100 * (11 - 10) - 5 = -105. The
  // brokerage has to stay a cost here; multiplied by the sign of the quantity it would shrink the
  // loss to 95.
  const TPositionResult sold = OpenPositionResult(stock, -100, {10, 10}, {11, 11});
  EXPECT_DOUBLE_EQ(sold.dResult, -105);
  EXPECT_DOUBLE_EQ(sold.dResultPt, -1.05);
  EXPECT_DOUBLE_EQ(sold.dResultPerc, -10.5);

  // Who has bought a rate earns when it rises, and so when the price falls.
  const TPositionResult rate = OpenPositionResult({.bIsDI1 = true}, 10, {90'000, 10}, {89'000, 10.5});
  // Money goes by the first figure of each pair, 10 * (90,000 - 89,000) = 10,000, and points go by
  // the second, 10.5 - 10 = 0.5. The two move in opposite directions, yet both results must be
  // positive.
  EXPECT_DOUBLE_EQ(rate.dResult, 10'000);
  EXPECT_DOUBLE_EQ(rate.dResultPt, 0.5);
}

TEST(PositionResults, OfADay) {
  const TResultTerms stock{.dTick = 0.01};
  // What was sold and not bought back is valued at the current price: 100 * (10 - 9.5) = 50, which
  // is 5 percent of the 1,000 sold and 0.5 / 0.01 = 50 ticks.
  const TPositionResult isShort = DailyPositionResult(stock, {.nSellQtd = 100, .Sell = {10, 10}}, {9.5, 9.5});
  EXPECT_DOUBLE_EQ(isShort.dResult, 50);
  EXPECT_DOUBLE_EQ(isShort.dResultPt, 0.5);
  EXPECT_DOUBLE_EQ(isShort.dResultPerc, 5);
  EXPECT_NEAR(isShort.dResultTick, 50, 1e-9);
  // The multiplier scales the money: 100 * 0.5 * 10 = 500.
  const TPositionResult contracts =
      DailyPositionResult({.dContractMultiplier = 10}, {.nSellQtd = 100, .Sell = {10, 10}}, {9.5, 9.5});
  EXPECT_DOUBLE_EQ(contracts.dResult, 500);
  // As much was sold as bought, so the result is 100 * (10.2 - 10) = 20 and needs no current
  // price. The empty last argument would spoil the figure if it were used for anything.
  const TPositionResult flat = DailyPositionResult(
      stock, {.nBuyQtd = 100, .nSellQtd = 100, .Buy = {10, 10}, .Sell = {10.2, 10.2}}, {});
  EXPECT_NEAR(flat.dResult, 20, 1e-9);
  // Without any trade there is no quantity and no value to divide by. The sum is compared with
  // zero because a NaN in any of the four figures would carry through it and fail the test.
  const TPositionResult nothing = DailyPositionResult(stock, {}, {});
  EXPECT_EQ(nothing.dResult + nothing.dResultPt + nothing.dResultPerc + nothing.dResultTick, 0);
}

class AccountResults : public TPositionTest {};

TEST_F(AccountResults, AddUpOverAssets) {
  // Before the first position there is no result at all, which is not the same as a result of
  // zero.
  EXPECT_FALSE(Account.Position->GetOpenResult());
  Assets.SetPrice(kStock, 11);
  Account.Position->UpdateOpenPosition(Open(100, 10));
  // Bought 150 at 10 and sold 50 at 10.5 leaves 100 shares worth 11 each, so the day has earned
  // 525 - 1,500 + 1,100 = 125, as is checked below.
  Account.Position->UpdateDailyPosition(Daily(150, 10, 50, 10.5));
  AccountOpenPositionRec other = Open(-10, 20);
  other.AssetID.strTicker = "VALE3";
  Account.Position->UpdateOpenPosition(other);  // without a price yet
  // The asset without a price is left out of the sum instead of being valued at zero, which would
  // show 200 too much for a short position of 10 at 20.
  EXPECT_DOUBLE_EQ(Account.Position->GetOpenResult()->dResultRS, 100);
  Assets.SetPrice(other.AssetID, 19);
  // With a price of 19 the short position adds 10 * (20 - 19) = 10 to the 100 of the other asset.
  EXPECT_DOUBLE_EQ(Account.Position->GetOpenResult()->dResultRS, 110);
  // The percentages of the assets are added, not weighted: 100 of 1,000 is 10 percent, 10 of 200
  // is 5 percent, together 15. Going by the total value would give about 9.2.
  EXPECT_DOUBLE_EQ(Account.Position->GetOpenResult()->dResultPerc, 15);
  EXPECT_DOUBLE_EQ(Account.Position->GetOpenResult(kStock)->dResultRS, 100);
  EXPECT_DOUBLE_EQ(Stock().GetSellAvgPriceDaily(TPositionType::ptUndefined), 10.5);
  EXPECT_DOUBLE_EQ(Account.Position->GetDailyResult()->dResultRS, 125);
  EXPECT_DOUBLE_EQ(Stock().GetActualValuePosition(TPositionType::ptUndefined)->dResultRS, 1100);
  // A custom quantity takes the place of the one held and keeps its sign: -50 * 11 = -550 at the
  // current price, and below -50 * 10 = -500 at the average price.
  EXPECT_DOUBLE_EQ(Stock().GetActualValuePositionCustom(-50, TPositionType::ptUndefined, false)->dResultRS,
                   -550);
  EXPECT_DOUBLE_EQ(Stock().GetStartValuePositionCustom(-50, TPositionType::ptUndefined)->dResultRS, -500);
}

// It may not have traded today, and is worth what the share is.
TEST_F(AccountResults, OfForwardsGoByTheShare) {
  TNewTickerInfo info;
  info.AssetID = {"PETR4T", 'B', 0};
  info.stSecurityType = TSecurityType::Forward;
  info.ssSecuritySubType = TSecuritySubType::CommonForward;
  info.arInfoUnderlying = {{.strTicker = kStock.strTicker}};
  AccountTotalPositionRec day = Daily(100, 10, 0, 0);
  day.AssetID = info.AssetID;
  // The last argument is set here for the forward, whose own price of 9 must not count. The share
  // at 11 gives 100 * (11 - 10) = 100, where the forward's price would give a loss of 100.
  Assets.SetPrice(info.AssetID, 9, &info, 0, 1);
  Assets.SetPrice(kStock, 11);
  Account.Position->UpdateDailyPosition(day);
  ASSERT_TRUE(Account.Position->GetDailyResult(info.AssetID));
  EXPECT_DOUBLE_EQ(Account.Position->GetDailyResult(info.AssetID)->dResultRS, 100);
  // Now it is the other way round: the forward has a usual price and the share has the differing
  // last argument. There is no result then, so the forward's own price is no fallback.
  Assets.SetPrice(info.AssetID, 9, &info);
  Assets.SetPrice(kStock, 11, nullptr, 0, 1);
  EXPECT_FALSE(Account.Position->GetDailyResult(info.AssetID));
}

// Some accounts hold the coins of all exchanges in one place. What they hold against another coin is told on
// request alone.
TEST_F(AccountResults, AskForAPairWhereItIsHeld) {
  // This has to be set before the account is made, which is why the test builds its own instead of
  // using the one of the fixture.
  Broker.bNewTest = true;
  TTestAccount account(Broker);
  const TAssetIdentifier coin = AddCoin(1'000, 0, 'Q'), held{"BTC/USDT", '4', 0};
  AccountOpenPositionRec open = Open(10, 1'000);
  open.AssetID = {"BTC/BRL", '4', 0};
  account.Position->UpdateOpenPosition(open);
  // Asking twice sends one request, for the pair on '4' and not for the 'Q' that was asked about.
  // Without that, each look at the asset would send another request while the answer is on its
  // way.
  for (int i = 0; i < 2; ++i) account.Position->GetPositionAsset(coin, 0);
  EXPECT_EQ(Broker.lstPairs, std::vector{held});
  open = Open(0, 0);
  open.AssetID = held;
  // Even an answer that nothing is held ends the waiting, so the next look may ask again and the
  // list grows to two.
  account.Position->UpdateOpenPosition(open);  // the answer
  account.Position->GetPositionAsset(coin, 0);
  EXPECT_EQ(Broker.lstPairs.size(), 2u);
}

// Until the list of a login has come, something may be held all the same. Later a lost line changes nothing.
TEST_F(AccountResults, AreUnknownAfterALoginWhileOnlyTheDayWasTold) {
  Account.Position->AwaitPositions();
  // The day is flat, 100 bought and 100 sold, but shares from earlier days could still be held.
  // That is why the asset stays unknown until the list has come.
  Account.Position->UpdateDailyPosition(Daily(100, 10, 100, 10.5));
  EXPECT_FALSE(Stock().IsKnown());
  Account.Position->PositionsCame(g_nRoutingLogin);
  EXPECT_TRUE(Stock().IsKnown());
  // A second wait does not take back what is known already. Otherwise each reconnection would make
  // known positions unknown again.
  Account.Position->AwaitPositions();
  EXPECT_TRUE(Stock().IsKnown());
}

TEST_F(AccountResults, OfAPartOfThePosition) {
  Assets.SetPrice(kStock, 11);
  Account.Position->UpdateOpenPosition(Open(100, 10));
  Account.Position->UpdateDailyPosition(Daily(100, 10, 0, 0));
  constexpr TPositionType kView = TPositionType::ptUndefined;
  EXPECT_DOUBLE_EQ(Stock().GetStartValuePosition(kView)->dResultRS, 1000);
  // Without prices the part goes by the asset's own: 40 * (11 - 10) = 40. The next call passes
  // both the current and the average price: 40 * (12 - 9) = 120.
  EXPECT_DOUBLE_EQ(Stock().CalculateCustomOpenResult(kView, 40)->dResultRS, 40);
  EXPECT_DOUBLE_EQ(Stock().CalculateCustomOpenResult(kView, 40, 12, 9)->dResultRS, 120);
  EXPECT_DOUBLE_EQ(Stock().CalculateCustomDailyResult(kView, 50)->dResultRS, 50);
  EXPECT_DOUBLE_EQ(*Stock().GetOpenPercentegeResult(kView), 10);
  EXPECT_DOUBLE_EQ(*Stock().GetDailyPercentegeResult(kView), 10);
  // These totals stand in for those of the day: 100 bought at 10 and 100 sold at 12 earn 200, of
  // which 50 shares are half, so 100.
  const TSideTotals wished{100, 100, 10, 12};
  EXPECT_DOUBLE_EQ(Stock().CalculateCustomDailyResult(kView, 50, wished)->dResultRS, 100);
  // With nothing left open, the part is taken from what was traded: the day earned 100 * 0.5 = 50,
  // and 50 of 100 shares make 25. Dividing by the open quantity would divide by zero.
  Account.Position->UpdateDailyPosition(Daily(100, 10, 100, 10.5));  // nothing is open
  EXPECT_DOUBLE_EQ(Stock().CalculateCustomDailyResult(kView, 50)->dResultRS, 25);
  // An asset that is not in custody has an empty result in that view, also when a part of it is
  // asked for.
  EXPECT_FALSE(Stock().GetDailyResult(TPositionType::ptCustody));  // there is none
  EXPECT_FALSE(Stock().CalculateCustomDailyResult(TPositionType::ptCustody, 50));
}

// Of a part the whole brokerage of the day is taken off, and it is in percent; that of rates goes by prices.
TEST_F(AccountResults, OfAPartOfADay) {
  Assets.SetPrice(kStock, 12);
  KrellOrderRec order = Order("a", kBuy, {Trade(100, 10)});
  // Such amounts are kept in ten-thousandths, so 50,000 is 5.
  order.curBrokerage = {50'000};
  Account.Report(order);
  Account.Position->UpdateDailyPosition(Daily(100, 10, 50, 11));
  const auto part = Stock().CalculateCustomDailyResult(TPositionType::ptUndefined, 10);
  ASSERT_TRUE(part);
  // The day stands at 50 * 11 + 50 * 12 - 100 * 10 = 150 for 50 open shares, so 10 of them earn
  // 30, less the whole brokerage of 5. The percentage below leaves the brokerage out: 30 of the
  // 1,000 bought is 3.
  EXPECT_DOUBLE_EQ(part->dResultRS, 150.0 / 50 * 10 - 5);
  EXPECT_DOUBLE_EQ(part->dResultPt, 150.0 / 50 * 10 / 1'000 * 100);

  const TAssetIdentifier rate{"DI1F30", 'F', 0};
  TNewTickerInfo info;
  info.AssetID = rate;
  // A price follows from a rate only together with the time left to maturity, so the asset needs a
  // date in the future.
  info.dtMaturity = CurrentDate() + 1'000;
  Assets.SetPrice(rate, 11, &info);
  AccountOpenPositionRec open = Open(10, 10);
  open.AssetID = rate;
  Account.Position->UpdateOpenPosition(open);
  const auto whole =
      Account.Position->GetPositionAsset(rate, 0)->CalculateCustomOpenResult(TPositionType::ptUndefined, 10);
  ASSERT_TRUE(whole);
  // Bought at a rate of 10 that is now 11, the contracts have earned. The points are money per
  // contract here, so ten times the points make the result, give or take rounding.
  EXPECT_GT(whole->dResult, 0);
  EXPECT_NEAR(whole->dResult, whole->dResultPt * 10, 0.1);
}

TEST_F(AccountResults, FollowTheOddLotsOfASmallPosition) {
  const TAssetIdentifier oddLots{"PETR4F", 'B', 0};
  TNewTickerInfo info;
  info.AssetID = kStock;
  info.stSecurityType = TSecurityType::Stock;
  info.nLote = 100;
  info.dQtdIncrement = 1;
  Events.bFollowed = true;
  // Tells whether a quote of the odd lots alone makes the position ask for a refresh. The result
  // is brought up to date first, because a position that has already asked stays silent until
  // then, and the counter is cleared so that just this quote counts.
  const auto isTold = [&] {
    Stock().UpdateFinancialResult();
    Events.nRefreshes = 0;
    Assets.SetPrice(oddLots, 12);
    return Events.nRefreshes == 1;
  };
  Account.Position->UpdateOpenPosition(Open(50, 10));
  EXPECT_FALSE(isTold()) << "nobody knows the size of a lot yet";
  Assets.SetPrice(kStock, 11, &info);
  // Hands the subscriber of the share the terms of the asset, from which it learns that a lot is
  // 100.
  Assets.Subscribers.at(kStock.ToString())->AssetInfoChange(*Assets.Find(kStock));
  EXPECT_TRUE(isTold());
  // Below one lot the odd-lot price is followed, so 50 and 99 are told. At 150, 100 and 0 it is
  // not. Going from 150 down to 50 and back up to 100 also checks that the subscription is both
  // made and dropped.
  for (const int64_t held : {150, 50, 100, 99, 0}) {
    Account.Position->UpdateOpenPosition(Open(held, 10));
    EXPECT_EQ(isTold(), held % 100 != 0 && held < 100) << held;
  }
  Account.Position->UpdateOpenPosition(Open(50, 10));
  // The odd lots at 12 set the value, 50 * (12 - 10) = 100. The price of the full lot, 11, would
  // give 50.
  EXPECT_DOUBLE_EQ(Account.Position->GetOpenResult()->dResultRS, 100);
  // The position must take back its subscriptions when it goes, or quotes would reach an object
  // that no longer exists.
  Account.Position.reset();
  EXPECT_TRUE(Assets.Subscribers.empty());
}

TEST_F(AccountResults, OfACoinByAnotherPair) {
  const TAssetIdentifier coin = AddCoin(20'000);
  // Adds a further pair with the terms of the first one, changing just the ticker, the base and
  // the currency.
  const auto add = [&](const char* base, const char* currency, double price) {
    TNewTickerInfo info = Assets.Find(coin)->Info();
    info.AssetID.strTicker = std::string(base) + "/" + currency;
    info.strBaseAsset = base;
    info.strCurrency = currency;
    Assets.SetPrice(info.AssetID, price, &info);
    return info.AssetID;
  };
  // The second pair is quoted the other way round, in coins per dollar token, so its price has to
  // be inverted to 25,000.
  const TAssetIdentifier local = add("BTC", "BRL", 110'000), inverse = add("USDT", "BTC", 1.0 / 25'000);
  Assets.Rates = {{"USDT/BRL", 5}};
  AccountOpenPositionRec open = Open(10, 10'000);  // one coin
  AccountTotalPositionRec day = Daily(10, 10'000, 0, 0);
  open.AssetID = day.AssetID = coin;
  Account.Position->UpdateOpenPosition(open);
  Account.Position->UpdateDailyPosition(day);
  const TRoteamentoAccountAsset& held = *Account.Position->GetPositionAsset(coin, 0);
  constexpr TPositionType kView = TPositionType::ptUndefined;
  // The coin cost 10,000 USDT, 50,000 reals at a rate of 5. Its own pair gives (20,000 - 10,000) *
  // 5 = 50,000. The pair in reals needs no rate: 110,000 - 50,000 = 60,000. The inverted pair
  // gives (25,000 - 10,000) * 5 = 75,000.
  struct {
    const TAssetIdentifier* AssetIDRef;
    double dResultRS, dPrice;
  } const cases[] = {{nullptr, 50'000, 20'000}, {&local, 60'000, 110'000}, {&inverse, 75'000, 25'000}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.dPrice);
    EXPECT_NEAR(held.GetOpenResult(kView, row.AssetIDRef)->dResultRS, row.dResultRS, 1e-6);
    EXPECT_NEAR(held.GetDailyResult(kView, {}, row.AssetIDRef)->dResultRS, row.dResultRS, 1e-6);
    // The current value is the result plus the 50,000 that were paid, whichever pair sets the
    // price.
    EXPECT_NEAR(held.GetActualValuePosition(kView, -1, row.AssetIDRef)->dResultRS, row.dResultRS + 50'000,
                1e-6);
    // The price stays in the currency of the pair it comes from, unlike the results: 110,000 in
    // reals, but 20,000 and 25,000 in USDT.
    EXPECT_NEAR(held.GetOppositePrice(kView, false, row.AssetIDRef), row.dPrice, 1e-6);
  }
  Assets.Rates["USDT/" + held.GetAccountDesc().strCurrency] = 3;
  EXPECT_DOUBLE_EQ(held.AdjustValueCurrency(2), 6);
}

TEST_F(AccountResults, AreTakenFromTheServerForSubAccounts) {
  TTestAccount subAccount(Broker, "123", "sub");
  AccountOpenPositionRec open = Open(100, 10);
  open.dOpenServerBrokerage = 2.5;
  EXPECT_EQ(subAccount.Position->UpdateOpenPosition(open), TRotResultType::rrSucess);
  // rrFail means here that the record brought no change, not that something went wrong.
  EXPECT_EQ(subAccount.Position->UpdateOpenPosition(open), TRotResultType::rrFail);  // nothing new
  EXPECT_EQ(Stock(subAccount).OpenBrokerage(), (Currency{25'000}));
  // The comparison has to be made after the conversion to ten-thousandths. Comparing the stored
  // amount with the raw double could find a difference each time and renew the position without
  // end.
  open.dOpenServerBrokerage = 0.07;  // no exact number of ten-thousandths as a double
  EXPECT_EQ(subAccount.Position->UpdateOpenPosition(open), TRotResultType::rrSucess);
  EXPECT_EQ(subAccount.Position->UpdateOpenPosition(open), TRotResultType::rrFail);

  KrellOrderRec report = Order("a", kBuy, {Trade(100, 10)});
  report.curBrokerage = {30'000};
  subAccount.Report(report);
  // The brokerage of the order, 3, is not counted while the server supplies the figure for this
  // account.
  EXPECT_EQ(Stock(subAccount).TodayBrokerage(), Currency{});
  AccountTotalPositionRec day = Daily(100, 10, 0, 0);
  day.curTodayServerBrokerage = 2;
  day.Age = Open(0, 0).Age;
  subAccount.Position->UpdateDailyPosition(day);
  // The first date change keeps the amount of 2, since it already belongs to the new day. The
  // second comes a day later and clears it.
  for (const int64_t today : {20'000, 0}) {  // the server was first to notice the new day
    subAccount.Position->DateChanged();
    EXPECT_EQ(Stock(subAccount).TodayBrokerage().raw, today);
    Events.dtNow += 1;
  }
  // Takes back the two days that the loop has added to the clock.
  Events.dtNow -= 2;
  open.dOpenServerBrokerage = -1;  // it has none: from now on the orders say it
  subAccount.Position->UpdateOpenPosition(open);
  report = Order("b", kBuy, {Trade(100, 10)});
  report.curBrokerage = {30'000};
  subAccount.Report(report);
  // Only the 3 of order b count. Neither the 3 of the earlier order nor the server's former amount
  // is added.
  EXPECT_EQ(Stock(subAccount).TodayBrokerage(), (Currency{30'000}));
}

TEST_F(AccountResults, AreRenewedByWhateverTheServerChanges) {
  using R = AccountOpenPositionRec;
  AccountOpenPositionRec open = Open(100, 10, 1);
  Account.Position->UpdateOpenPosition(open);
  // Each entry changes one field and the changes pile up in the same record, so every step differs
  // from the last one by that field alone. The update must then be news once, and no news when it
  // is sent again unchanged.
  void (*const changes[])(R&) = {
      [](R& r) { r.nBuyOpenQtd = 5; },
      [](R& r) { r.nSellOpenQtd = 5; },
      [](R& r) { r.nLastEventID = 2; },
      [](R& r) { r.apIntraday.dAvgPrice = 11; },
      [](R& r) { r.apIntraday.nQtd = 90; },
      [](R& r) { r.apConsolidated.dAvgPrice = 11; },
      [](R& r) { r.apConsolidated.Side = kSell; },
      [](R& r) { r.dtPositionDate = 45'000; },
  };
  for (const auto& change : changes) {
    SCOPED_TRACE(&change - changes);
    change(open);
    EXPECT_EQ(Account.Position->UpdateOpenPosition(open), TRotResultType::rrSucess);
    EXPECT_EQ(Account.Position->UpdateOpenPosition(open), TRotResultType::rrFail);
  }
}

// In whichever order they come: of two events of one login and one day the later one tells what is held.
TEST_F(AccountResults, FollowTheLastEventOfTheServer) {
  struct TCase {
    int64_t quantity, event;
    uint64_t arrival, login;
    int32_t hedge;
    bool isNews;
  };
  // The columns are quantity, event, arrival, login, hedge and whether the update is to be taken.
  // After the record without a number, event 8 is still refused although it arrives later, so the
  // 9 is remembered across it. A record without a number goes by its arrival: 14 is taken, 9 is
  // not.
  const TCase cases[] = {
      {300, 5, 10, 1, 0, true},  {700, 9, 11, 1, 0, true}, {300, 5, 12, 1, 0, false},  // a late one
      {800, 9, 13, 1, 0, true},                                                        // the same event again
      {900, 0, 14, 1, 0, true},                                                        // not numbered
      {300, 8, 15, 1, 0, false}, {600, 0, 9, 1, 0, false},                             // from before
      {100, 2, 16, 1, 4, true},   // another position in the asset, where the last event may be older
      {400, 3, 17, 2, 0, true},   // after the next login
      {500, 99, 8, 1, 0, false},  // still from before
  };
  int64_t held = 0;
  for (const TCase& told : cases) {
    SCOPED_TRACE(&told - cases);
    AccountOpenPositionRec open = Open(told.quantity, 10, told.event);
    open.Age = {told.arrival, told.login};
    open.nHedgeID = told.hedge;
    // The brokerage repeats the quantity, so that the last check shows whether a refused record
    // has left its brokerage behind.
    open.dOpenServerBrokerage = static_cast<double>(told.quantity);
    const bool isNews = Account.Position->UpdateOpenPosition(open) == TRotResultType::rrSucess;
    EXPECT_EQ(isNews, told.isNews);
    if (told.isNews) held = told.quantity;
    EXPECT_EQ(Stock().GetQtdOpenPosition(TPositionType::ptConsolidated), held);
    EXPECT_EQ(Stock().OpenServerBrokerage().raw, held * 10'000);
  }
}

TEST_F(AccountResults, OfCoinsAreNetOfBrokerage) {
  const TAssetIdentifier coin = AddCoin(1'100);
  Assets.Rates["USDT/BRL"] = 5;
  TTestAccount subAccount(Broker, "123", "sub");
  AccountOpenPositionRec open = Open(10, 1'000);  // one coin
  open.AssetID = coin;
  open.dOpenServerBrokerage = 2;
  subAccount.Position->UpdateOpenPosition(open);
  const auto result = subAccount.Position->GetOpenResult(coin);
  ASSERT_TRUE(result);
  // One coin rose from 1,000 to 1,100, which is 100 USDT or 500 reals. The brokerage is in the
  // account's currency already, so 2 come off. Converting it as well would give 490.
  EXPECT_DOUBLE_EQ(result->dResultRS, 498);
}

// What was earned with a coin does not follow its price once the position is closed.
TEST_F(AccountResults, OfClosedCoinsCountAtTheRateOfTheLastTrade) {
  AccountTotalPositionRec day = Daily(10, 1'000, 10, 1'100);  // one coin
  day.AssetID = AddCoin(1'100);
  day.dtLastTrade = Events.dtNow - 0.1;
  Assets.Rates["USDT/BRL"] = 5;
  // The past rate is stored under the exact time of the last trade, so it is found for that moment
  // and no other.
  Assets.PastRates[{"USDT/BRL", day.dtLastTrade}] = 4;
  Account.Position->UpdateDailyPosition(day);
  // The 100 USDT earned count at the old rate of 4 while nothing is open. With an open position
  // the present rate of 5 applies, which gives 500 below.
  EXPECT_DOUBLE_EQ(Account.Position->GetDailyResult(day.AssetID)->dResultRS, 400);
  AccountOpenPositionRec open = Open(10, 1'000);
  open.AssetID = day.AssetID;
  Account.Position->UpdateOpenPosition(open);
  EXPECT_DOUBLE_EQ(Account.Position->GetDailyResult(day.AssetID)->dResultRS, 500);
}

TEST_F(AccountResults, PriceGuaranteesByTheirDay) {
  const TDateTime yesterday = DatePartOf(Events.dtNow) - 1;
  TNewTickerInfo info;
  info.AssetID = {"BTC/USD", '6', 0};
  info.strCurrency = "USD";
  info.strBaseAsset = "BTC";
  // The price is 60,000 dollars and the last close 50,000.
  Assets.SetPrice(info.AssetID, 60'000, &info, 50'000);
  Assets.Rates = {{"BTC/BRL", 300'000}, {"USD/BRL", 5}};
  Assets.PastRates = {{{"BTC/BRL", yesterday}, 200'000}, {{"USD/BRL", yesterday}, 4}};
  AccountOpenPositionRec open = Open(10, 0);
  open.AssetID = info.AssetID;
  open.bIsCollateral = true;
  open.dtPositionDate = yesterday;
  Account.Position->UpdateOpenPosition(open);
  const TRoteamentoAccountAsset& guarantee = *Account.Position->GetPositionAsset(info.AssetID, 0);
  // The reference above is still used after this update. The 55,000 must leave no trace: the price
  // of a guarantee comes from the rates of its day.
  open.apConsolidated.dAvgPrice = 55'000;
  Account.Position->UpdateOpenPosition(open);
  const auto result = guarantee.GetOpenResult(TPositionType::ptConsolidated);
  ASSERT_TRUE(result);
  // The coin was worth 200,000 reals on the day of the position and is worth 300,000 now, so each
  // one has gained 100,000, or 50 percent.
  EXPECT_DOUBLE_EQ(result->dResultRS, 10 * Assets.Find(info.AssetID)->QtdRotIncrement() * 100'000);
  EXPECT_DOUBLE_EQ(result->dResultPerc, 50);
  constexpr TPositionType kView = TPositionType::ptConsolidated;
  EXPECT_DOUBLE_EQ(guarantee.GetAvgPriceOpenPosition(kView), 200'000);
  // The last close is converted at the dollar rate of its own day, 50,000 * 4 = 200,000. Today's
  // rate of 5 would give 250,000.
  EXPECT_DOUBLE_EQ(guarantee.GetBuyAvgPriceDaily(kView), 200'000) << "the last close: 50,000 dollars";
  AccountTotalPositionRec day = Daily(10, 123, 0, 0);
  day.AssetID = info.AssetID;
  Account.Position->UpdateDailyPosition(day);
  EXPECT_DOUBLE_EQ(guarantee.GetBuyAvgPriceDaily(kView), 123) << "as the server says";
}

TEST_F(AccountResults, OfTheLocalBrokerAreInDollars) {
  Assets.SetPrice(kStock, 11);
  Assets.Rates["USD/BRL"] = 5;
  Account.Position->UpdateOpenPosition(Open(100, 10));
  EXPECT_DOUBLE_EQ(Stock().GetAvgPriceOpenPosition(TPositionType::ptConsolidated), 10);
  Broker.bMocked = true;
  // The position was not sent again: the average price is converted when it is read, 10 * 5 = 50.
  EXPECT_DOUBLE_EQ(Stock().GetAvgPriceOpenPosition(TPositionType::ptConsolidated), 50);
}

TEST_F(AccountResults, FollowQuotesOnlyForThoseWhoWatch) {
  Account.Position->UpdateOpenPosition(Open(100, 10));
  Assets.SetPrice(kStock, 11);
  EXPECT_EQ(Events.nRefreshes, 0);
  Events.bFollowed = true;
  Assets.SetPrice(kStock, 12);
  Assets.SetPrice(kStock, 13);
  // Two quotes ask for one refresh. The next one is asked for once UpdateFinancialResult has run,
  // which keeps fast quotes from flooding whoever watches.
  EXPECT_EQ(Events.nRefreshes, 1);
  Stock().UpdateFinancialResult();
  Assets.SetPrice(kStock, 14);
  EXPECT_EQ(Events.nRefreshes, 2);
  Stock().UpdateFinancialResult();
  // A change in a past rate can change the result without a new quote, so it asks for a refresh
  // too.
  Assets.Subscribers.at(kStock.ToString())->PastRateChange(*Assets.Find(kStock));
  EXPECT_EQ(Events.nRefreshes, 3);
  Events.nRefreshes = 2;

  // Open orders alone count where more than positions is shown.
  Stock().UpdateFinancialResult();
  AccountOpenPositionRec flat = Open(100, 10);
  // Clears both the intraday and the consolidated position, so that just open orders could give a
  // reason to follow the price.
  flat.apIntraday = flat.apConsolidated = {};
  Account.Position->UpdateOpenPosition(flat);
  Assets.SetPrice(kStock, 15);
  EXPECT_EQ(Events.nRefreshes, 2);
  Events.nOpenOrders = 100;
  g_RoutingSettings.ShowOnlyPositonAsset = true;
  Assets.SetPrice(kStock, 16);
  EXPECT_EQ(Events.nRefreshes, 2);
  g_RoutingSettings.ShowOnlyPositonAsset = false;
  Assets.SetPrice(kStock, 17);
  EXPECT_EQ(Events.nRefreshes, 3);
}

TEST_F(AccountResults, KeepWhatTheBackOfficeHolds) {
  KrellAccountPositionReturnRec list;
  list.lstPosition = {{.AssetID = kStock, .nQtd = 100, .nQtdDisp = 80, .nQtdAlloc = 3, .nQtdProvision = 1},
                      {.AssetID = kStock, .nQtd = 50, .nQtdD1 = 20, .nQtdAlloc = 4, .nQtdProvision = 2}};
  Account.Position->UpdatePositionList(list);
  // The two lines for the same asset add up to 100 + 50 = 150. Sending the list again must leave
  // 150, not 300.
  Account.Position->UpdatePositionList(list);  // replaces
  const KrellAccountPositionRec& custody = Stock().Custody();
  EXPECT_EQ(std::tie(custody.nQtd, custody.nQtdDisp, custody.nQtdD1, custody.nQtdProvision),
            std::make_tuple(150, 80, 20, 9));
  EXPECT_EQ(Stock().GetQtdOpenPosition(TPositionType::ptCustody), 150);
  Stock().UpdateFinancialResult();
  EXPECT_EQ(Events.LastChange, TFinancialResultChangeType::frcCustody);
  AccountOpenPositionRec ofToday = Open(100, 10);
  // With the consolidated part empty, what remains is the position of the day, and the kind of
  // change reported has to follow from that.
  ofToday.apConsolidated = {};
  Account.Position->UpdateOpenPosition(ofToday);
  Stock().UpdateFinancialResult();
  EXPECT_EQ(Events.LastChange, TFinancialResultChangeType::frcIntraday);

  AccountOpenPositionRec isShort = Open(-100, 10);
  isShort.nBuyOpenQtd = 30;
  Account.Position->UpdateOpenPosition(isShort);
  EXPECT_EQ(Stock().GetQtdOpenPosition(TPositionType::ptUndefined), -100);
  EXPECT_EQ(Stock().GetQtdAvailablePosition(TPositionType::ptUndefined), -130);
  AccountOpenPositionRec isLong = Open(100, 10);
  isLong.nBuyOpenQtd = 30;
  isLong.nSellOpenQtd = 40;
  Account.Position->UpdateOpenPosition(isLong);
  // Open sales are taken off what can still be sold, 100 - 40 = 60. The 30 of the open purchase
  // are not added, since they are not bought yet.
  EXPECT_EQ(Stock().GetQtdAvailablePosition(TPositionType::ptUndefined), 60);
  const auto endList = [&](TReportEndType type) {
    Account.Position->EndPositionList({type, {}, {}, NextLogin()});
  };
  // The end of a replay says nothing about what is missing from it, so the position stays. The end
  // of a full list removes positions that the list did not contain.
  endList(TReportEndType::PositionReplayEnd);
  EXPECT_TRUE(Stock().HasOpenPosition(TPositionType::ptUndefined));
  endList(TReportEndType::PositionEnd);
  EXPECT_FALSE(Stock().HasOpenPosition(TPositionType::ptUndefined));
  EXPECT_FALSE(Account.Position->GetPositionAsset({"VALE3", 'B', 0}, 0));  // queries make nothing
}

}  // namespace
}  // namespace kestro::test
