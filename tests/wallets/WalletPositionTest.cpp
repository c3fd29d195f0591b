/*
 * Drives wallet positions through definitions, open and daily positions and price changes, and
 * checks the results, values, limits and market times that come out. Nearly each test builds its
 * wallet from the fixture's definition, feeds it through UpdateOpenPosition or
 * UpdateDailyPosition, sets prices or rates on the shared Assets, and then reads the wallet or the
 * asset it made for the position. A result depends on both sides, so it is missing while a needed
 * price or rate is. Several tests also change process-wide settings or pointers and have to put
 * them back.
 */
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "marketdata/IReplayManager.h"
#include "reference/TimeZoneManagerU.h"
#include "routing/positions/PositionScene.h"
#include "routing/rules/RoutingSettings.h"
#include "support/IdleDataLoader.h"
#include "wallets/RoteamentoWalletAssetU.h"
#include "wallets/WalletGroupU.h"
#include "wallets/WalletNotifiableU.h"
#include "wallets/WalletPositionU.h"

namespace kestro::test {
namespace {

using enum TWalletType;

class WalletPosition : public TPositionTest {
 protected:
  // The values differ from what the position is expected to make of them: the limit strategy
  // becomes a market one, and Running is not taken over in every case. Tests change single fields
  // of the returned copy.
  static TNewWallet Definition(TWalletType type = CreatedByUser) {
    TNewWallet wallet;
    wallet.nWalletID = 5;
    wallet.strWalletName = "Copy of Ana";
    wallet.nBrokerID = TBrokerID{7};
    wallet.strAccountID = "123";
    wallet.wtWallet = type;
    wallet.nInstanceID = 3;
    wallet.wsStatus = TWalletStatus::Running;
    wallet.cosOutStrategy = TCopyOrderStrategy::cosLimit;
    return wallet;
  }
  // Handed to each wallet when it is built, so it has to outlive them. As a member of the fixture
  // it outlasts the locals of a test.
  TWalletSubscribers Subscribers;
};

TEST_F(WalletPosition, KeepsHowItIsCopied) {
  for (const TWalletType type : {CreatedByUser, SignalFollower}) {
    TWalletPosition wallet(Subscribers, Definition(type), true);
    // The definition asks for cosLimit, yet both types of wallet come out with cosMarket.
    EXPECT_EQ(wallet.Definition().cosOutStrategy, TCopyOrderStrategy::cosMarket);
    TNewWallet ordinary = Definition(type);
    ordinary.nInstanceID = 4;
    ordinary.strWalletName = "New";
    // With false the new name is taken but the instance 4 is not: a signal follower keeps its 3,
    // and a wallet created by the user has none, which reads as -1. With true, as in the next
    // update, the instance is taken for both.
    wallet.Update(ordinary, false);
    EXPECT_EQ(wallet.InstanceID(), type == SignalFollower ? 3 : -1);
    EXPECT_EQ(wallet.WalletName(), "New");
    wallet.Update(ordinary, true);
    EXPECT_EQ(wallet.InstanceID(), 4);
  }
}

TEST_F(WalletPosition, WaitsForItsUserAfterAStart) {
  // False as the last argument leaves the wallet stopped although its definition says Running. The
  // first full update does not start it either; only the second one brings the Running of the
  // definition through.
  TWalletPosition stored(Subscribers, Definition(SignalAdmin), false);
  EXPECT_EQ(stored.Definition().wsStatus, TWalletStatus::Stopped);
  stored.UpdateFromFull(Definition(SignalAdmin), false);
  EXPECT_EQ(stored.Definition().wsStatus, TWalletStatus::Stopped);
  stored.UpdateFromFull(Definition(SignalAdmin), false);
  EXPECT_EQ(stored.Definition().wsStatus, TWalletStatus::Running);
}

// No list at all allows everything, and an entry without a ticker allows its whole exchange.
// Futures match by their series, so WINZ26 also allows WING27, but only on exchange 'F'. DI1
// contracts are told apart by maturity: DI1F30 does not allow DI1F31.
TEST_F(WalletPosition, KnowsWhatItMayTrade) {
  struct {
    std::vector<TradedAssetRec> lstAllowed;
    TAssetIdentifier AssetID;
    bool bAllowed;
  } const cases[] = {
      {{}, kStock, true},
      {{{'B', "", {}}}, kStock, true},
      {{{'B', "PETR4", {}}}, kStock, true},
      {{{'B', "PETR3", {}}}, kStock, false},
      {{{'F', "PETR4", {}}}, kStock, false},
      {{{'F', "WINZ26", {}}}, {"WING27", 'F', 0}, true},
      {{{'F', "WINZ26", {}}}, {"WING27", 'B', 0}, false},
      {{{'F', "DI1F30", {}}}, {"DI1F31", 'F', 0}, false},
  };
  for (const auto& row : cases) {
    TNewWallet definition = Definition();
    // An empty list stays out of the map, so the first row tests a definition without any entry,
    // not one with an empty entry.
    if (!row.lstAllowed.empty()) definition.dctAssets[{}] = row.lstAllowed;
    const TWalletPosition wallet(Subscribers, definition, true);
    EXPECT_EQ(wallet.IsAllowedAsset(row.AssetID), row.bAllowed) << row.AssetID.strTicker;
  }
  TNewWallet definition = Definition(SignalFollower);
  // Four spot assets are one more than is shown of a class: three tickers and an ellipsis stand
  // for them, and the list of futures begins anew after it. "D" is therefore missing from the
  // expected text while "E" is there.
  definition.dctAssets[TAssetClassType::actSpot] = {{1, "A", {}}, {1, "B", {}}, {1, "C", {}}, {1, "D", {}}};
  definition.dctAssets[TAssetClassType::actFutures] = {{1, "E", {}}};
  const TWalletPosition wallet(Subscribers, definition, true);
  EXPECT_EQ(wallet.AllowedAssetsTickers(), "A, B, C..., E");
  EXPECT_EQ(wallet.WalletNamePretty(), "of Ana");
}

// Worth what the same position of an account is; only pips, ticks and percents of interest rates follow the
// money.
TEST_F(WalletPosition, HasTheResultsOfItsAccount) {
  g_RoutingSettings.UseBrokerageValues = false;
  const TAssetIdentifier rate{"DI1F30", 'F', 0};
  TNewTickerInfo info;
  info.AssetID = rate;
  info.dtMaturity = CurrentDate() + 1'000;
  info.sMinPriceIncrement = 0.01;
  TWalletPosition wallet(Subscribers, Definition(), true);
  for (const TAssetIdentifier& id : {kStock, rate}) {
    SCOPED_TRACE(id.strTicker);
    // Only the rate needs details of its own, with a maturity 1,000 days ahead and steps of 0.01;
    // the stock does with what is already known of it.
    Assets.SetPrice(id, 11, id == rate ? &info : nullptr);
    // Sold 100 at 10 with the price now at 11. The day's sale has the same quantity and price, so
    // both kinds of update describe one position.
    AccountOpenPositionRec open = Open(-100, 10);
    AccountTotalPositionRec daily = Daily(0, 0, 100, 10);
    open.AssetID = daily.AssetID = id;
    // The wallet and the account get the very same records through their common base, so a
    // difference in the results can only come from how each of them calculates.
    for (TRoteamentoBasicPosition* const position :
         {static_cast<TRoteamentoBasicPosition*>(&wallet),
          static_cast<TRoteamentoBasicPosition*>(&*Account.Position)}) {
      position->UpdateOpenPosition(open);
      position->UpdateDailyPosition(daily);
    }
    const auto ours = wallet.GetPositionAsset(id)->GetOpenResult(TPositionType::ptConsolidated);
    const auto theirs = Account.Position->GetBasicAsset(id, 0)->GetOpenResult(TPositionType::ptConsolidated);
    ASSERT_TRUE(ours && theirs);
    // For the rate the wallet's ticks and pips have the opposite sign of the account's, while
    // money, points and percent are equal.
    const double sign = id == rate ? -1 : 1;
    // Without this, two results of zero would pass all the comparisons below, even those with the
    // sign turned.
    EXPECT_NE(ours->dResult, 0);
    EXPECT_EQ(ours->dResult, theirs->dResult);
    EXPECT_EQ(ours->dResultPt, theirs->dResultPt);
    EXPECT_EQ(ours->dResultPerc, theirs->dResultPerc);
    EXPECT_EQ(ours->dResultTick, sign * theirs->dResultTick);
    EXPECT_EQ(ours->dResultPip, sign * theirs->dResultPip);
  }
}

// Which trade in dollars and were paid for in the local currency
TEST_F(WalletPosition, HasTheResultsOfItsCoins) {
  g_RoutingSettings.UseBrokerageValues = false;
  const TAssetIdentifier coin = AddCoin(20'000);
  const TDateTime lastWeek = CurrentDate() - 7;
  TWalletPosition wallet(Subscribers, Definition(), true);
  // Ten units of a tenth are one coin, paid for with 90,000 in the local currency.
  AccountOpenPositionRec open = Open(10, 90'000);
  AccountTotalPositionRec daily = Daily(10, 90'000, 0, 0);
  open.AssetID = daily.AssetID = coin;
  open.dtPositionDate = lastWeek;
  wallet.UpdateOpenPosition(open);
  wallet.UpdateDailyPosition(daily);
  EXPECT_FALSE(wallet.GetOpenResult()) << "nobody knows what that was in dollars";
  EXPECT_FALSE(wallet.GetDailyResult());

  Assets.Rates = {{"BRL/USDT", 0.2}, {"USDT/BRL", 5}};
  // The open position is converted at the rate of its own date: 90,000 * 0.25 = 22,500 dollars.
  // The daily one uses the present rate: 90,000 * 0.2 = 18,000.
  Assets.PastRates = {{{"BRL/USDT", lastWeek}, 0.25}};
  const auto result = wallet.GetOpenResult(), today = wallet.GetDailyResult();
  ASSERT_TRUE(result && today);
  EXPECT_DOUBLE_EQ(result->dResult, 20'000 - 22'500);  // ten tenths
  // The result in dollars is converted at the present rate: -2,500 * 5 = -12,500. It is not the
  // difference of the two values below, as the start value stays at the 90,000 that were paid.
  EXPECT_DOUBLE_EQ(result->dResultRS, -12'500);
  EXPECT_DOUBLE_EQ(today->dResult, 20'000 - 18'000);
  const TRoteamentoWalletAsset& asset = *wallet.GetPositionAsset(coin);
  EXPECT_DOUBLE_EQ(asset.GetActualValuePosition(TPositionType::ptConsolidated)->dResultRS, 100'000);
  EXPECT_DOUBLE_EQ(asset.GetStartValuePosition(TPositionType::ptConsolidated)->dResultRS, 90'000);
}

TEST_F(WalletPosition, ValuesACoinByAnotherPairWhileItsOwnIsNotTraded) {
  g_RoutingSettings.UseBrokerageValues = false;
  Assets.Rates = {{"BRL/USDT", 0.2}, {"USDT/BRL", 5}};
  const TAssetIdentifier traded = AddCoin(0), held{"BTC/BRL", '4', 0};
  // Gives a pair of the same base asset a price and its details. The increment of 0.1 is what
  // makes one coin of ten units.
  const auto trade = [&](const TAssetIdentifier& id, const char* currency, double price) {
    TNewTickerInfo info;
    info.AssetID = id;
    info.strCurrency = currency;
    info.strBaseAsset = "BTC";
    info.dQtdIncrement = 0.1;
    info.sContractMultiplier = 1;
    info.bFromServer = true;
    Assets.SetPrice(id, price, &info);
  };
  // A price of zero makes the held pair known but not traded, so there is no result until another
  // pair of BTC has a price.
  Assets.SetPrice(held, 0);
  TWalletPosition wallet(Subscribers, Definition(), true);
  AccountOpenPositionRec open = Open(10, 90'000);
  open.AssetID = held;
  wallet.UpdateOpenPosition(open);
  const TRoteamentoWalletAsset& asset = *wallet.GetPositionAsset(held);
  EXPECT_FALSE(wallet.GetOpenResult());
  trade(traded, "USDT", 20'000);
  ASSERT_TRUE(wallet.GetOpenResult());
  // One coin is worth 20,000 dollars, or 100,000 at the rate of 5, less the 90,000 paid.
  EXPECT_DOUBLE_EQ(wallet.GetOpenResult()->dResultRS, 10'000);  // ten tenths
  EXPECT_DOUBLE_EQ(asset.GetActualValuePosition(TPositionType::ptConsolidated)->dResultRS, 100'000);
  trade(held, "BRL", 95'000);
  // Once the held pair has a price of its own, that one wins over the detour through dollars:
  // 95,000 - 90,000.
  EXPECT_DOUBLE_EQ(wallet.GetOpenResult()->dResultRS, 5'000);

  // Money is what coins are traded in: its pairs are read the other way round.
  const TAssetIdentifier money{"EUR/BRL", '4', 0};
  Assets.SetPrice(money, 0);
  TNewTickerInfo info;
  info.AssetID = {"USDT/EUR", 'Q', 0};
  info.strCurrency = "EUR";
  info.strBaseAsset = "USDT";
  info.dQtdIncrement = 0.1;
  info.sContractMultiplier = 1;
  info.bFromServer = true;
  Assets.SetPrice(info.AssetID, 0.8, &info);
  open.AssetID = money;
  wallet.UpdateOpenPosition(open);
  const auto value = wallet.GetPositionAsset(money)->GetActualValuePosition(TPositionType::ptConsolidated);
  ASSERT_TRUE(value);
  // One euro is held. A dollar costs 0.8 euros, so the euro is worth 1 / 0.8 = 1.25 dollars, and
  // 1.25 * 5 = 6.25 in the local currency.
  EXPECT_DOUBLE_EQ(value->dResultRS, 5 / 0.8);
}

// 2,000 dollars lost are 10,000 of the wallet's own currency, however results are shown.
TEST_F(WalletPosition, ComparesResultsWithItsLimitsInItsOwnCurrency) {
  g_RoutingSettings.UseBrokerageValues = false;
  Assets.Rates = {{"BRL/USDT", 0.2}, {"USDT/BRL", 5}, {"USDT/USD", 1}};
  TNewWallet definition = Definition(SignalFollower);
  // The status alone does not block the wallet: with the limit of 11,000 it is expected to be free
  // in spite of it.
  definition.wssStatus = TSignalStatus::wssPausedByRisk;
  definition.pcCurrency = 1;
  // One coin bought at 110,000 * 0.2 = 22,000 dollars and now worth 20,000. Compared in dollars,
  // the loss of 2,000 would stay below each limit; as 10,000 it exceeds the first two.
  AccountTotalPositionRec daily = Daily(10, 110'000, 0, 0);
  daily.AssetID = AddCoin(20'000);
  // The settings are global, so the currency and view that the loop changes are put back at the
  // end. The loop uses EXPECT, which does not return early and skip that.
  const TRoutingSettings shown = g_RoutingSettings;
  using enum TPositionType;
  for (const auto& [currency, view] : {std::pair(1, ptConsolidated), {2, ptConsolidated}, {1, ptCustody}}) {
    g_RoutingSettings.nCurrency = static_cast<uint8_t>(currency);
    g_RoutingSettings.PositionType = view;
    for (const double limit : {5'000, 9'000, 11'000}) {
      definition.dDailyLossLimit = limit;
      TWalletPosition wallet(Subscribers, definition, true);
      wallet.UpdateDailyPosition(daily);
      EXPECT_EQ(wallet.IsBlockedByRisk(), limit < 10'000) << limit;
    }
  }
  g_RoutingSettings = shown;
}

// Its own money, of which no market has a price
TEST_F(WalletPosition, IsWorthTheMoneyThatItHolds) {
  // Starts from the details of a coin to inherit its increment of a tenth, then makes the asset
  // its own currency. With a price of 0, the 300 tenths still count as 30, now and at the start.
  TNewTickerInfo info = Assets.Find(AddCoin(20'000))->Info();
  info.AssetID.strTicker = "BRL/BRL";
  info.strBaseAsset = info.strCurrency = "BRL";
  Assets.SetPrice(info.AssetID, 0, &info);
  TWalletPosition wallet(Subscribers, Definition(), true);
  AccountOpenPositionRec open = Open(300, 0);  // tenths
  open.AssetID = info.AssetID;
  wallet.UpdateOpenPosition(open);
  const TRoteamentoWalletAsset& asset = *wallet.GetPositionAsset(info.AssetID);
  EXPECT_DOUBLE_EQ(asset.GetActualValuePosition(TPositionType::ptConsolidated)->dResultRS, 30);
  EXPECT_DOUBLE_EQ(asset.GetStartValuePosition(TPositionType::ptConsolidated)->dResultRS, 30);
}

TEST_F(WalletPosition, TellsItsDayAnewOnceItHasBegun) {
  // Does nothing when told; it is there so that the wallet has a financial subscriber.
  struct TWatcher final : IWalletFinancialNotifiable {
    void NotifyWalletFinancialResultChange(TWalletPosition&, TRoteamentoWalletAsset*,
                                           TFinancialResultChangeType) override {}
    void NotifyWalletStrategyFinancialResultChange(TWalletStrategy&, TWalletStrategyAsset&,
                                                   TFinancialResultChangeType) override {}
  } watcher;
  Subscribers.m_lstFinancial.Add(&watcher);
  TWalletPosition wallet(Subscribers, Definition(), true);
  // Bought 100 at 10 and sold 100 at 11, so the day has a result that no later price can move.
  wallet.UpdateDailyPosition(Daily(100, 10, 100, 11));  // nothing is held
  Events.nOpenOrders = 100;
  // The first price causes one refresh. After UpdateFinancialResult the same price causes none.
  for (const int expected : {1, 0}) {
    Events.nRefreshes = 0;
    Assets.SetPrice(kStock, 11);
    EXPECT_EQ(Events.nRefreshes, expected);
    wallet.GetPositionAsset(kStock)->UpdateFinancialResult();
  }
  // The watcher is a local of this test and the list belongs to the fixture, so it must leave the
  // list before it ends.
  Subscribers.m_lstFinancial.Remove(&watcher);
}

// Five hours late: the first ones of today come at 15:00.
TEST_F(WalletPosition, HasNoResultOfADayBeforeItsFirstPrices) {
  // Created before and destroyed after everything that asks for the day's result. The same wallet
  // has a result until its exchange is registered as late, and none from then on.
  CreateTimeZoneManager();
  Assets.SetPrice(kStock, 11);
  TWalletPosition wallet(Subscribers, Definition(), true);
  wallet.UpdateDailyPosition(Daily(100, 10, 0, 0));
  EXPECT_TRUE(wallet.GetDailyResult());
  ExchangeInfoRec late;
  late.nExchange = 'B';
  late.bIsDeferred = true;
  late.nDeferringSeconds = 5 * 3'600;
  Scene.Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(late));
  EXPECT_FALSE(wallet.GetDailyResult());
  DestroyTimeZoneManager();
}

TEST_F(WalletPosition, ValuesCustodyAsOfTheDayBefore) {
  TWalletPosition wallet(Subscribers, Definition(), true);
  wallet.UpdateOpenPosition(Open(100, 10));
  // The last argument is the price of the day before. Custody uses it, 100 * 9 = 900, and the
  // consolidated position uses the current one, 100 * 11 = 1,100.
  Assets.SetPrice(kStock, 11, nullptr, 9);
  const TRoteamentoWalletAsset& asset = *wallet.GetPositionAsset(kStock);
  EXPECT_EQ(asset.GetActualValuePosition(TPositionType::ptCustody, 100)->dResult, 900);
  EXPECT_EQ(asset.GetActualValuePosition(TPositionType::ptConsolidated)->dResult, 1'100);
}

TEST_F(WalletPosition, AddsUpInAGroup) {
  TWalletPosition first(Subscribers, Definition(), true), second(Subscribers, Definition(), true);
  first.UpdateOpenPosition(Open(100, 10));
  second.UpdateOpenPosition(Open(-40, 12));
  TWalletPosition* const both[] = {&first, &second};
  // The group's asset points to an asset of the first wallet, so the wallets have to outlive the
  // group.
  const TWalletGroupPosition group(first.GroupID(), both);
  EXPECT_EQ(group.strGroupID, "7_123_CreatedByUser");
  ASSERT_EQ(group.lstGroupAsset.size(), 1u);
  const TWalletGroupAsset& asset = group.lstGroupAsset[0];
  EXPECT_EQ(asset.ConsolidatedPosition.nOpenQtd, 60);
  // Quantities add up with their sign, 100 - 40 = 60, but the average weighs them without it: (100
  // * 10 + 40 * 12) / 140, about 10.57.
  EXPECT_DOUBLE_EQ(asset.ConsolidatedPosition.dOpenAvgPrice, 1480.0 / 140);
  EXPECT_EQ(asset.Member, first.GetPositionAsset(kStock));
  EXPECT_EQ(asset.nQtdAssets, 2);
  EXPECT_EQ(asset.nQtdAssetsOpen, 2);
}

TEST_F(WalletPosition, KnowsWhenItsFirstMarketOpens) {
  // Registers itself as the global loader for its lifetime and clears the pointer afterwards, so
  // that later tests do not meet a dead object. It only lends out the sessions of the scene.
  struct TLoader final : TIdleDataLoader {
    explicit TLoader(const TCustomAfterDateManager& sessions) : m_Sessions(sessions) { g_DataLoader = this; }
    ~TLoader() { g_DataLoader = nullptr; }
    const TCustomAfterDateManager* Sessions() const override { return &m_Sessions; }
    const TCustomAfterDateManager& m_Sessions;
  } const loader(Scene.Sessions);
  TWalletPosition wallet(Subscribers, Definition(), true);
  EXPECT_DOUBLE_EQ(wallet.GetLimitMarketTime(), CurrentDate() + 9.0 / 24) << "of futures";
  AccountOpenPositionRec open = Open(100, 10);
  wallet.UpdateOpenPosition(open);
  EXPECT_DOUBLE_EQ(wallet.GetLimitMarketTime(), CurrentDate() + 9.0 / 24) << "futures, before the stock";
  open.AssetID = AddCoin(20'000);
  wallet.UpdateOpenPosition(open);
  // Coins trade around the clock, so holding one moves the earliest opening back to midnight.
  EXPECT_EQ(wallet.GetLimitMarketTime(), CurrentDate());

  struct TReplays final : IReplayManager {
    TReplays() { g_ReplayManager = this; }
    ~TReplays() { g_ReplayManager = nullptr; }
    bool HasActiveReplay() const override { return true; }
    bool HasActiveReplay(const TAssetIdentifier&, bool) const override { return true; }
    void NewReplaySignal(TDateTime) override {}
  } const replays;
  // An active replay overrides the midnight of the coin: the time is now past 13:00.
  EXPECT_GT(wallet.GetLimitMarketTime(), CurrentDate() + 13.0 / 24);
}

TEST_F(WalletPosition, HasNoReplays) {
  TWalletPosition wallet(Subscribers, Definition(), true);
  AccountOpenPositionRec open = Open(100, 10);
  open.AssetID.nBolsa = 'r';
  // The exchange 'r' marks a replay. The position is refused before an asset is made for it, so
  // the wallet stays empty.
  EXPECT_EQ(wallet.UpdateOpenPosition(open), TRotResultType::rrFail);
  EXPECT_EQ(wallet.AssetCount(), 0u);
}

}  // namespace
}  // namespace kestro::test
