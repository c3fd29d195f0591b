/*
 * Checks how routing positions, accounts, the server clock and the trading password behave when
 * messages arrive late, twice, in pieces or around a lost line. Most tests build a TManagerWorld
 * inside RunOnThread, queue records through the manager's SafeAdd calls or Report, let Settle
 * process them and then read the account or what the host was told. The helpers at the top build
 * the records, and ages are drawn while building, so the order in which records are built matters
 * as well as the order in which they are queued. Limits go into the stored settings before the
 * login that reads them.
 */
#include <random>

#include "net/NetInterfaces.h"
#include "platform/Files.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/positions/ControlRiskStoreU.h"
#include "routing/positions/RoteamentoAccountAssetU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "support/NoWaiting.h"
#include "support/PositionAge.h"

namespace kestro {
namespace {

using test::kBroker;
using test::TManagerWorld;

// Builds a bought position at 10 with the same quantity for the day and overall. The age is drawn
// here and not when the record is queued, so a position built early and added late counts as old.
// An event of -1 is used where events have no numbers.
AccountOpenPositionRec Position(int ticker, int64_t quantity, int64_t event) {
  AccountOpenPositionRec position;
  position.nBrokerID = kBroker;
  position.strAccountID = "ACC1";
  position.AssetID = {"TICK" + std::to_string(ticker), 'B', 0};
  position.apIntraday = position.apConsolidated = {TKrellOrderSide::Buy, quantity, 10};
  position.bHasYeasterdayCons = true;
  position.nLastEventID = event;
  position.dtPositionDate = 45'000;
  position.Age = test::NextPositionAge();
  return position;
}

// 100 were bought today at 10, and some of them sold again.
AccountTotalPositionRec Traded(int ticker, int64_t sold, double price) {
  // Leaves the age unset, so callers that need one fill it in. With all 100 sold the result is
  // fixed whatever the quote: sold at 1 gives (1 - 10) * 100 = -900, sold at 20 gives +1,000. With
  // none sold, 100 stay open and the result follows the market price.
  AccountTotalPositionRec day;
  day.nBrokerID = kBroker;
  day.strAccountID = "ACC1";
  day.AssetID = {"TICK" + std::to_string(ticker), 'B', 0};
  day.nIntradayBuyQtd = day.nConsolBuyQtd = 100;
  day.nIntradaySellQtd = day.nConsolSellQtd = sold;
  day.dIntradayBuyAvgPrice = day.dConsolBuyAvgPrice = 10;
  day.dIntradaySellAvgPrice = day.dConsolSellAvgPrice = price;
  return day;
}

// Before the account comes, which reads them
void SetLimits(const TControlRisk& limits) {
  WriteControlRisk(RegistryPaths().strRoteamentoKey + "ControlRisk\\1000\\ACC1", limits);
}

void BlockAfterLossOf100() {
  TControlRisk limits{.bBlockLossPosition = true, .dLossPosition = 100};
  limits.TypeEdit = TTypeEditRisk::terBlockUntilEndDay;
  SetLimits(limits);
}

// Looks the asset up anew on each call, as lists may add or remove it in between. A result of 0
// means either that the account has no such asset or that nothing of it is open.
int64_t Held(TManagerWorld& world, int ticker) {
  const TRoteamentoBasicAsset* const asset =
      world.Account()->GetPositionAsset({"TICK" + std::to_string(ticker), 'B', 0}, 0);
  return asset ? asset->GetQtdOpenPosition(TPositionType::ptConsolidated) : 0;
}

// Builds a complete list of TICK0 up to TICK(count - 1), so an asset missing from it counts as no
// longer held. A count of 0 says that nothing is held. The list draws its age after those of its
// positions. Tests that want an incomplete list or a replay change ResultType afterwards.
KrellOrderHistoryListRec AllPositions(int count, int64_t quantity, int64_t event) {
  KrellOrderHistoryListRec list;
  list.nBrokerID = kBroker;
  list.strAccountID = "ACC1";
  list.ResultType = TReportEndType::PositionEnd;
  for (int i = 0; i < count; ++i) list.lstOpen.push_back(Position(i, quantity, event));
  list.Age = test::NextPositionAge();
  return list;
}

// Whatever comes in between, the account holds what the server said last.
TEST(RoutingPositions, AreThoseOfTheLastList) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    world.Manager->SafeAddPositionFull(AllPositions(3'000, 1, 1));
    world.Settle();
    ASSERT_EQ(Held(world, 2'999), 1);
    // Draws its age before the second list is built but is queued behind everything else. Coming
    // last must not make it win: ticker 8 is expected to end at the list's 3, not at 80.
    const AccountOpenPositionRec late = Position(8, 80, 1);
    world.Manager->SafeAddOpenPosition(Position(5, 50, 2));  // older than the next list
    world.Manager->SafeAddPositionFull(AllPositions(1'000, 3, 3));
    world.Manager->SafeAddOpenPosition(Position(7, 70, 4));
    world.Manager->SafeAddOpenPosition(Position(2'000, 20, 4));
    world.Manager->SafeAddOpenPosition(late);
    // Messages are dispatched one at a time instead of with Settle, so that the state between two
    // steps of a long list can be looked at.
    platform::Message message;
    bool isKnownEarly = false;
    while (platform::PeekMessage(message)) {
      platform::DispatchMessage(message);
      // Ticker 999 is in both lists, with 1 and then 3, so it may change but must not be 0 at any
      // step.
      ASSERT_NE(Held(world, 999), 0) << "none is gone while the list is applied";
      // Ticker 7 already at 70 while 2,999, which the new list lacks, is still there shows that
      // the single position was applied before the list was finished. One such moment is enough,
      // hence the |=.
      isKnownEarly |= Held(world, 7) == 70 && Held(world, 2'999) != 0;
    }
    EXPECT_TRUE(isKnownEarly) << "what has changed waits for no list";
    EXPECT_EQ(Held(world, 7), 70);
    // The second list ends at ticker 999, so it would remove 2,000 like 1,000 and 2,999. It stays
    // because its own event 4 is newer than the list's 3.
    EXPECT_EQ(Held(world, 2'000), 20);
    EXPECT_EQ(Held(world, 8), 3);
    EXPECT_EQ(Held(world, 5), 3);
    EXPECT_EQ(Held(world, 999), 3);
    EXPECT_EQ(Held(world, 1'000), 0);
    EXPECT_EQ(Held(world, 2'999), 0);
    EXPECT_TRUE(world.Account()->GetFullUpdatedPosition());
    EXPECT_EQ(std::ranges::count(world.Host.Positions, "ACC1") > 0, true);

    // The line is cut in the middle of a list; the next login brings another one.
    world.Manager->SafeAddPositionFull(AllPositions(3'000, 9, 5));
    while (Held(world, 0) != 9 && platform::PeekMessage(message)) platform::DispatchMessage(message);
    // Makes sure that the list is cut in the middle: ticker 0 already has its 9, while ticker
    // 2,999 has not come yet.
    ASSERT_EQ(Held(world, 2'999), 0);
    world.Manager->Disconnect();
    EXPECT_FALSE(world.Account()->GetFullUpdatedPosition());
    // Queued while the line is down, so the following login has to apply it. It holds tickers 0
    // and 1 with 4 each, and what the cut list had brought beyond them must go, as ticker 2 shows.
    world.Manager->SafeAddPositionFull(AllPositions(2, 4, 6));
    world.LogIn();
    EXPECT_TRUE(world.Account()->GetFullUpdatedPosition());
    EXPECT_EQ(Held(world, 0), 4);
    EXPECT_EQ(Held(world, 2), 0);

    // A list that lacks some removes nothing.
    KrellOrderHistoryListRec partial = AllPositions(1, 5, 7);
    // Only ticker 0 is in this list. Marked as complete it would remove ticker 1, but as a partial
    // one it changes ticker 0 to 5 and leaves the 4 of ticker 1.
    partial.ResultType = TReportEndType::Partial;
    world.Manager->SafeAddPositionFull(partial);
    world.Settle([&] { return Held(world, 0) == 5; });
    EXPECT_EQ(Held(world, 1), 4);
  });
}

TEST(RoutingPositions, StayGoneWhenOnlyALaterListTellsOfIt) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    // Ticker 1 goes from 50 to 300 while two lists with ticker 0 alone are queued around that
    // change. The 300 with event 5 outdates the first list with event 4, but the second one with
    // event 6 is newer still and lacks ticker 1, so nothing may remain.
    world.Manager->SafeAddOpenPosition(Position(1, 50, 2));
    world.Settle();
    ASSERT_EQ(Held(world, 1), 50);
    world.Manager->SafeAddPositionFull(AllPositions(1, 10, 4));
    world.Manager->SafeAddOpenPosition(Position(1, 300, 5));
    world.Manager->SafeAddPositionFull(AllPositions(1, 10, 6));
    world.Settle();
    EXPECT_EQ(Held(world, 1), 0);
  });
}

// Which fills a position has shows in how it differs from the list before, where events have no numbers.
TEST(RoutingPositions, WaitForTheListBeforeThem) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    // These 500 are from before the broker goes away and must not serve for comparison later.
    // Against 500, the 200 told for ticker 0 would look like 300 sold, though the first fill is
    // 100.
    for (const int ticker : {0, 5}) world.Manager->SafeAddOpenPosition(Position(ticker, 500, -1));
    world.Settle();
    for (const auto state :
         {TBrokerConnectionState::hcsDisconnected, TBrokerConnectionState::hcsBrokerConnected})
      world.Report<WM_KRELL_CONNECTION_STATE>(kBroker, {kBroker, state, 3});
    world.Manager->SafeAddOrderHistory({.nBrokerID = kBroker, .strAccountID = "ACC1"});
    world.Settle();
    world.Manager->SafeAddOpenPosition(Position(9, 1, -1));  // the queue of these is looked at first
    world.Manager->SafeAddPositionFull(AllPositions(1, 300, -1));
    // Told is the position as the server saw it after the first fill of 100, though it is queued
    // behind the report that already has 150 traded.
    struct TCase {
      int Ticker;
      TKrellOrderSide Side;
      int64_t Told;  // of the position, before the second fill
    };
    // The list lacks the second one.
    const TCase cases[] = {{0, TKrellOrderSide::Sell, 200}, {5, TKrellOrderSide::Buy, 100}};
    for (const TCase& each : cases) {
      KrellNewOrderRec order;
      order.nBrokerID = kBroker;
      order.strAccountID = "ACC1";
      order.nKestroID = TLocalOrderID{each.Ticker + 1};
      order.AssetID = Position(each.Ticker, 0, -1).AssetID;
      order.nQtd = 300;
      order.Side = each.Side;
      // Traded is the running total of the order, so the fills are 100 and then 50.
      for (const int64_t traded : {0, 100, 150}) {
        KrellOrderRec report =
            TManagerWorld::ReportOf(order, TKrellOrderStatus::PartiallyFilled, traded, traded);
        // Without a number on reports and positions alike, nothing but quantities can tell which
        // fills a position already includes.
        report.nEventID = -1;
        report.Age = test::NextPositionAge();
        world.Manager->SafeAddFullOrder(report);
      }
      world.Manager->SafeAddOpenPosition(Position(each.Ticker, each.Told, -1));
    }
    world.Settle();
    const test::TNoWaiting forReports(TFillsAhead::ReportTime);
    for (const TCase& each : cases) {
      const TRoteamentoBasicAsset* const asset =
          world.Account()->GetPositionAsset(Position(each.Ticker, 0, -1).AssetID, 0);
      // The last 50 must be counted on top of the position told. Leaving them out would give 200
      // and 100, and counting the first fill again would give 50 and 200.
      EXPECT_EQ(asset->GetQtdHeld(TPositionType::ptConsolidated), 150) << each.Ticker;
    }
  });
}

// The line to the routing server stands, but not that to the broker. Only events of one asset can be
// compared.
TEST(RoutingPositions, AreGoneWhenTheBrokerComesBackWithoutThem) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    world.Manager->SafeAddPositionFull(AllPositions(1, 10, 20));
    // Event 500 is far above the 20 that the list after the broker's return carries. The position
    // must still go, since that list lacks ticker 1 and the broker was away in between.
    world.Manager->SafeAddOpenPosition(Position(1, 300, 500));
    world.Settle();
    ASSERT_EQ(Held(world, 1), 300);
    for (const auto state :
         {TBrokerConnectionState::hcsDisconnected, TBrokerConnectionState::hcsBrokerConnected})
      world.Report<WM_KRELL_CONNECTION_STATE>(kBroker, {kBroker, state, 3});
    world.Manager->SafeAddPositionFull(AllPositions(1, 10, 20));
    world.Settle();
    EXPECT_EQ(Held(world, 1), 0);
    // Event 3 is lower than the 20 of the list before, but that number belongs to ticker 0, so it
    // must not keep ticker 2 out.
    world.Manager->SafeAddOpenPosition(Position(2, 100, 3));
    world.Settle();
    EXPECT_EQ(Held(world, 2), 100);
  });
}

// Orders come first. A stop may have closed meanwhile what goes on losing.
TEST(RoutingPositions, BlockNobodyByWhatWasHeldBeforeTheBrokerWasAway) {
  test::RunOnThread([] {
    TManagerWorld world;
    BlockAfterLossOf100();
    world.LogIn();
    KrellOrderHistoryListRec list = AllPositions(0, 0, 1);
    // None of the 100 are sold, so the result depends on the quote: 0 at a price of 10.
    list.lstDaily = {Traded(1, 0, 0)};
    world.Market.SetPrice(list.lstDaily[0].AssetID, 10);
    world.Manager->SafeAddPositionFull(list);
    world.AnswerWithoutOrders();
    world.Settle([&] { return world.Account()->GetFullUpdatedPosition(); });
    for (const auto state :
         {TBrokerConnectionState::hcsDisconnected, TBrokerConnectionState::hcsBrokerConnected})
      world.Report<WM_KRELL_CONNECTION_STATE>(kBroker, {kBroker, state, 3});
    // At 8 the old position would show (8 - 10) * 100 = -200, beyond the limit of 100. The orders
    // are answered after this but no new list of positions has come, so that loss must not block.
    world.Market.SetPrice(list.lstDaily[0].AssetID, 8);
    world.Settle();
    world.AnswerWithoutOrders();
    EXPECT_FALSE(world.Account()->Position()->IsBlockedCountdown());
  });
}

// What is held until the server tells the positions: all, and in each of two sub-accounts.
TEST(RoutingPositions, FollowTheirOrderToAnotherSubAccountAndLoseWhatIsTakenBack) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    world.Account()->UpdateSubAccountDefinition(
        {{.strSubAccountID = "S1", .bValid = true}, {.strSubAccountID = "S2", .bValid = true}});
    world.Manager->SafeAddOrderHistory({.nBrokerID = kBroker, .strAccountID = "ACC1"});
    KrellNewOrderRec order;
    order.nBrokerID = kBroker;
    order.strAccountID = "ACC1";
    order.AssetID = test::kPetr;
    order.nQtd = 100;
    order.dPrice = 10;
    order.Side = TKrellOrderSide::Sell;
    int64_t events = 0;
    // Reports a new state of the same order and returns what is then held, as the account's total
    // followed by S1 and S2. The account's numbers should equal the sum of the two, wherever the
    // order has moved.
    const auto heldAfter = [&](const char* subAccount, int64_t traded, TKrellExecType type) {
      KrellOrderRec report = TManagerWorld::ReportOf(
          order, traded == 100 ? TKrellOrderStatus::Filled : TKrellOrderStatus::PartiallyFilled, traded,
          ++events);
      report.strSubAccountID = subAccount;
      report.ExecType = type;
      // The trade says 100 in each report, also where the order's total is 40 or 70. The
      // quantities expected below follow the total.
      report.lstTrade = {{.nQtd = 100}};
      report.Age = test::NextPositionAge();
      world.Manager->SafeAddFullOrder(report);
      world.Settle();
      std::vector<int64_t> held;
      for (const std::string id : {"", "S1", "S2"}) {
        const TRoteamentoBasicAsset* const asset =
            id.empty() ? world.Account()->GetPositionAsset(test::kPetr, 0)
                       : world.Account()->GetSubPositionAsset(id, test::kPetr, 0);
        // A sub-account without the asset counts as 0, the same as one whose quantity has gone
        // back to nothing.
        held.push_back(asset ? asset->GetQtdHeld(TPositionType::ptConsolidated) : 0);
      }
      return held;
    };
    using THeld = std::vector<int64_t>;
    // The order is a sale, so quantities are negative. S1 first gets all 100, then a mere status
    // report moves them to S2 and must clear S1. The cancelled trade brings the total down to 40,
    // and the next trade brings it up to 70.
    EXPECT_EQ(heldAfter("S1", 100, TKrellExecType::Fill), (THeld{-100, -100, 0}));
    EXPECT_EQ(heldAfter("S2", 100, TKrellExecType::OrderStatus), (THeld{-100, 0, -100}));
    EXPECT_EQ(heldAfter("S2", 40, TKrellExecType::TradeCancel), (THeld{-40, 0, -40}));
    EXPECT_EQ(heldAfter("S2", 70, TKrellExecType::Trade), (THeld{-70, 0, -70}));
  });
}

// One has earned 1,000 and the other has lost 900: there was never more than 100 to lose.
TEST(RoutingPositions, AreMeasuredAgainstTheLimitsTogether) {
  test::RunOnThread([] {
    TManagerWorld world;
    SetLimits({.bBlockDrawDown = true, .dDrawDown = 200});
    world.LogIn();
    KrellOrderHistoryListRec list = AllPositions(0, 0, 1);
    // The first has made (20 - 10) * 100 = 1,000 and the second (1 - 10) * 100 = -900, together
    // 100. Measured one after the other, the result would rise to 1,000 and fall to 100, a drop of
    // 900 against the limit of 200.
    list.lstDaily = {Traded(1, 100, 20), Traded(2, 100, 1)};
    for (const AccountTotalPositionRec& day : list.lstDaily) world.Market.SetPrice(day.AssetID, 10);
    // Returns the message of the risk check for a purchase of 100 at 10; an empty one stands for
    // no refusal.
    const auto refusal = [&] {
      std::string message;
      world.Account()->Position()->CanSendOrderControlRisk(test::kPetr, TKrellOrderSide::Buy, message,
                                                           TPositionType::ptUndefined, 10, 100);
      return message;
    };
    world.Manager->SafeAddDailyPosition(list.lstDaily[0]);  // it trades while the list is on its way
    world.Settle();
    world.Manager->SafeAddPositionFull(list);
    world.Settle([&] { return world.Account()->GetFullUpdatedPosition(); });
    EXPECT_EQ(refusal(), "");
    // At 18 the first has made 800, so together they are at -100. That is 200 below the earlier
    // 100 and reaches the limit, so an order must now be refused.
    list.lstDaily[0].dIntradaySellAvgPrice = list.lstDaily[0].dConsolSellAvgPrice = 18;
    world.Manager->SafeAddDailyPosition(list.lstDaily[0]);
    world.Settle([&] { return !refusal().empty(); });
  });
}

TEST(RoutingPositions, AreToldOnceWhenAllMayHaveChangedManyTimes) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn(kBroker, {"ACC1", "ACC2"});
    // Drops what the login itself has told, so that only the changes below are counted.
    world.Host.Positions.clear();
    {
      // Held over all three changes and released before Settle, so the notifications have to be
      // gathered until messages run again.
      const TRoutingGuard guard(g_RoutingLock);
      for (int change = 0; change < 3; ++change) world.Manager->PositionChange();
    }
    world.Settle();
    // The order in which the accounts are told is not part of the test.
    std::ranges::sort(world.Host.Positions);
    EXPECT_EQ(world.Host.Positions, (std::vector<std::string>{"ACC1", "ACC2"}));
  });
}

TEST(RoutingPositions, WaitForTheirAccount) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.Manager->SafeAddPositionFull(AllPositions(3, 1, 1));
    KrellOrderHistoryListRec replay = AllPositions(0, 1, 1);  // which says nothing of the others
    replay.ResultType = TReportEndType::PositionReplayEnd;
    world.Manager->SafeAddPositionFull(replay);
    // Newer than the first list but incomplete: it changes ticker 0 to 2 and must not remove
    // tickers 1 and 2.
    KrellOrderHistoryListRec damaged = AllPositions(1, 2, 2);
    damaged.ResultType = TReportEndType::Partial;
    world.Manager->SafeAddPositionFull(damaged);
    KrellAccountPositionReturnRec custody{.nBrokerID = kBroker, .strAccountID = "ACC1"};
    custody.lstPosition = {{.AssetID = {"TICK9", 'B', 0}, .nQtd = 90}};
    world.Manager->SafeAddAccountPositionList(custody);
    // Queued last and with the same account name, so if waiting records were matched by name
    // alone, its 80 would replace the 90.
    custody.nBrokerID = TBrokerID{1001};  // has an account of that name, too
    custody.lstPosition[0].nQtd = 80;
    world.Manager->SafeAddAccountPositionList(custody);
    world.Settle();
    EXPECT_FALSE(world.Account());
    world.LogIn();
    // Ticker 2 is in the first list alone. It shows that neither the replay nor the partial list,
    // both without it, has removed it.
    world.Settle([&] { return Held(world, 2) == 1; });
    EXPECT_EQ(Held(world, 0), 2);
    ASSERT_TRUE(world.Account()->GetPositionAsset({"TICK9", 'B', 0}, 0));
    EXPECT_EQ(world.Account()->GetPositionAsset({"TICK9", 'B', 0}, 0)->Custody().nQtd, 90);

    // Lists tell of sub-accounts, too.
    world.Account()->UpdateSubAccountDefinition({{.strSubAccountID = "S", .bValid = true}});
    KrellOrderHistoryListRec list = AllPositions(3, 1, 1);
    // Names the sub-account, so its 7 bought must show in the asset of S and not just in that of
    // the account.
    list.lstDaily = {{.nBrokerID = kBroker,
                      .strAccountID = "ACC1",
                      .strSubAccountID = "S",
                      .AssetID = {"TICK0", 'B', 0},
                      .nConsolBuyQtd = 7,
                      .Age = test::NextPositionAge()}};
    world.Manager->SafeAddPositionFull(list);
    world.Settle();
    const auto* const held = world.Account()->GetSubPositionAsset("S", {"TICK0", 'B', 0}, 0);
    ASSERT_TRUE(held);
    EXPECT_EQ(held->GetBuyQtdDaily(TPositionType::ptConsolidated), 7);
  });
}

// ---- Brokers and accounts

std::vector<std::string> Names(int count) {
  std::vector<std::string> names;
  for (int i = 0; i < count; ++i) names.push_back("A" + std::to_string(i));
  return names;
}

// Pairs the given server time with the machine's present one, so the clock runs on from there.
// Times count in days: 45'000.5 is noon and 45'001.01 is 14 minutes and 24 seconds past the next
// midnight.
TServerTimeMarker ClockAt(TDateTime time) {
  return MakeServerTimeMarker(DateTimeToServerTime(time), CaptureTimeMarker());
}

// No result follows its quote while a long list is applied.
TEST(RoutingAccounts, LetQuotesBeToldAgainAfterALongList) {
  struct TQuoteWatcher final : IAssetCotationNotifiable {
    void AssetTinyBookChange(IAssetSender&) override {}
    void AssetCotationChange(IAssetSender&) override { ++nTold; }
    void AssetTheoreticalChange(IAssetSender&) override {}
    int nTold = 0;
  };
  test::RunOnThread([] {
    TManagerWorld world;
    TQuoteWatcher watcher;
    TAssetQuote& quote = world.Market.Asset(test::kPetr).GetQuote();
    FullQuoteAssetSignal price;
    price.dtDate = 45'000;
    price.qidLastSession = TQuoteIdentifier::FromDate(price.dtDate);
    price.curClose = 30;
    quote.Add(price);
    // Subscribed after the price was added, so that this first quote is not counted.
    quote.AddCotationSubscriber(&watcher);
    world.LogIn(kBroker, Names(10));
    // Ten accounts are a short list, after which no quote needs repeating. The thousand below
    // bring no new price either, so anything counted then is the repetition.
    EXPECT_EQ(watcher.nTold, 0);
    world.LogIn(kBroker, Names(1'000));
    world.Settle([&] { return !world.Manager->IsHeavyLoading(); });
    world.Settle([&] { return watcher.nTold > 0; });
    // The watcher is declared after the world and so is destroyed first; left subscribed, the
    // quote would keep a pointer to it.
    quote.RemoveCotationSubscriber(&watcher);
  });
}

TEST(RoutingAccounts, LastThroughADayALostLineAndMidnight) {
  test::RunOnThread([] {
    constexpr int kAccounts = 2'500;
    constexpr TBrokerID kOther{1001};
    TManagerWorld world;
    const auto count = [&](TBrokerID id) {
      return world.Manager->GetCorretoraByID(id)->AccountItems().Count();
    };
    for (const TBrokerID id : {kBroker, kOther}) world.LogIn(id, Names(kAccounts));
    world.Settle([&] { return !world.Manager->IsHeavyLoading(); });
    ASSERT_EQ(count(kBroker), size_t{kAccounts});
    ASSERT_EQ(count(kOther), size_t{kAccounts});

    // The fixed seed gives the same sequence of orders on each run.
    std::mt19937 random(7);
    for (int64_t event = 1; event <= 20'000; ++event) {
      // There are 5,000 order numbers for 20,000 reports, so most orders are reported several
      // times. Both divisors below are even-numbered, so orders 2,500 apart share broker and
      // account: 1 and 2,501 both belong to A1 of kBroker.
      const auto order = static_cast<int64_t>(random() % 5'000);
      KrellNewOrderRec request;
      request.nBrokerID = order % 2 ? kBroker : kOther;
      request.strAccountID = "A" + std::to_string(order % kAccounts);
      request.AssetID = test::kPetr;
      request.nKestroID = TLocalOrderID{order};
      request.nMessageID = TMessageID::None;
      request.nQtd = 100;
      world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(request, TKrellOrderStatus::New, 0, event));
      // The line is lost with reports still queued. Report 10,001 is queued before the brokers log
      // in again, so it arrives while the line is down.
      if (event == 10'000) world.Manager->Disconnect();
      if (event == 10'001) {
        for (const TBrokerID id : {kBroker, kOther}) world.LogIn(id, Names(kAccounts));
      }
    }
    world.Settle([&] { return world.HasAppliedOrders() && !world.Manager->IsHeavyLoading(); });
    const auto orders = [&] {
      size_t total = 0;
      for (const auto& broker : world.Manager->Brokers().Values()) {
        for (const auto& account : broker->AccountItems().Values()) total += account->OrdersToday().Count();
      }
      return total;
    };
    const size_t before = orders();
    // Drawing 20,000 times from 5,000 numbers leaves roughly 90 of them out, so a total above
    // 4,000 shows that the lost line did not cost many orders.
    EXPECT_GT(before, 4'000u);

    // Only the permissions change: nothing else does.
    world.Report<WM_KRELL_BROKER_DESC>(kBroker,
                                       {.lstPermission = {{.bEnabled = true}}, .bOnlyPermiss = true});
    world.Settle();
    // The description above leaves agent and name at their defaults, which must not overwrite
    // those from the login.
    EXPECT_EQ(world.Manager->GetCorretoraByID(kBroker)->AgentID(), 7);
    EXPECT_EQ(world.Manager->GetCorretoraByID(kBroker)->Nome(), "Broker");

    // What is open outlives the day.
    world.Report<WM_KRELL_ALIVE>({}, ClockAt(45'000.5));
    world.Report<WM_KRELL_ALIVE>({}, ClockAt(45'001.01));
    world.Settle();
    EXPECT_EQ(orders(), before);
    EXPECT_EQ(count(kBroker), size_t{kAccounts});
    EXPECT_EQ(count(kOther), size_t{kAccounts});

    // A complete list without an account removes it; a single description removes nothing.
    world.Manager->SafeAddAccountDesc(kBroker, {.strContaID = "A1", .bValid = true});
    world.Settle();
    EXPECT_EQ(count(kBroker), size_t{kAccounts});
    // These are the first five of the accounts already known, A0 to A4, so the rest must go.
    world.LogIn(kBroker, Names(5));
    EXPECT_EQ(count(kBroker), 5u);
  });
}

TEST(RoutingAccounts, AreThereAtTheNextStart) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    world.LogIn(TBrokerID{262});
    world.Report<WM_KRELL_CONNECTION_STATE>({}, {TBrokerID{11}, TBrokerConnectionState::hcsConnected, 3});
    world.Settle();  // nobody has said what 11 is
    world.Stop();
    const std::string folder = GetModuleFolder() + "roteamento/";
    // The length is given because the text contains zero bytes; without it the string would end at
    // the first one.
    EXPECT_EQ(platform::ReadWholeFile(folder + "Brokers.dat"), std::string("\0\x03\xE8\x01\x06\0\x0B", 7));
    // Three files are planted before the start. Broker 9 is not known, and x.accd belongs to no
    // broker here, so both must be deleted. The one of broker 262 must still exist, and its
    // account must come back although this file now holds just "old".
    platform::WriteWholeFile(folder + "Broker_9.brkd", "old");
    platform::WriteWholeFile(folder + "Broker_262.brkd", "old");
    platform::WriteWholeFile(folder + "x.accd", "old");
    world.Start();
    EXPECT_TRUE(world.Account());
    EXPECT_TRUE(world.Account("ACC1", TBrokerID{262}));
    EXPECT_FALSE(world.Manager->GetCorretoraByID(TBrokerID{11}));
    EXPECT_FALSE(platform::FileExists(folder + "Broker_9.brkd"));
    EXPECT_TRUE(platform::FileExists(folder + "Broker_262.brkd"));
    EXPECT_FALSE(platform::FileExists(folder + "x.accd"));

    // The next login names one broker only: the other goes for good, but for orders that may close a
    // position.
    for (const char* const name : {"262_ACC2.trades", "262_ACC2.closing"})
      platform::WriteWholeFile(folder + name, "");
    world.Report<WM_LOGIN_BROKER_LIST>({}, {kBroker});
    world.Settle();
    EXPECT_TRUE(world.Account());
    EXPECT_FALSE(world.Manager->GetCorretoraByID(TBrokerID{262}));
    EXPECT_TRUE(platform::FindFiles(folder, "Broker_262*").empty());
    // Both files were written for the same account of the departed broker; the .trades one goes
    // and the .closing one stays.
    EXPECT_EQ(platform::FindFiles(folder, "262_*"), std::vector<std::string>{"262_ACC2.closing"});
    EXPECT_EQ(platform::FindFiles(folder, "Broker_1000*").size(), 1u);
  });
}

// What was held before is held on the new day, until its list lacks it.
TEST(RoutingClock, TakesNoPositionAway) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    const auto tell = [&](TDateTime time) {
      world.Report<WM_KRELL_ALIVE>({}, ClockAt(time));
      world.Settle();
    };
    // This is 22:48, so the position and the custody still belong to the old day.
    tell(45'000.95);
    world.Manager->SafeAddOpenPosition(Position(0, 100, 1));
    world.Manager->SafeAddAccountPositionList({.nBrokerID = kBroker,
                                               .strAccountID = "ACC1",
                                               .lstPosition = {{.AssetID = {"TICK0", 'B', 0}, .nQtd = 90}}});
    tell(45'001.01);
    const TRoteamentoBasicAsset* const held = world.Account()->GetPositionAsset({"TICK0", 'B', 0}, 0);
    ASSERT_TRUE(held);
    // Past midnight the overall quantity and custody stay, while the day's own quantity starts
    // again at 0.
    EXPECT_EQ(held->GetQtdOpenPosition(TPositionType::ptConsolidated), 100);
    EXPECT_EQ(held->GetBuyQtdDaily(TPositionType::ptConsolidated), 100);
    EXPECT_EQ(held->GetQtdOpenPosition(TPositionType::ptIntraday), 0);
    EXPECT_EQ(held->Custody().nQtd, 90);
    KrellOrderHistoryListRec none = AllPositions(0, 0, 0);
    // Replaces the age drawn by AllPositions with one of the new day, to which this list belongs.
    none.Age = test::NextPositionAge(45'001);
    world.Manager->SafeAddPositionFull(std::move(none));
    world.Settle();
    // The pointer taken before the list is read again here, so this relies on the asset staying in
    // the account with its quantities cleared.
    EXPECT_EQ(held->GetQtdOpenPosition(TPositionType::ptConsolidated), 0);
    EXPECT_EQ(held->GetBuyQtdDaily(TPositionType::ptConsolidated), 0);
  });
}

// Some assets never get one.
TEST(RoutingClock, EndsTheWaitForPrices) {
  test::RunOnThread([] {
    TManagerWorld world;
    BlockAfterLossOf100();
    SetServerTimeMarker(ClockAt(45'001.5));  // it was started on the day before
    world.LogIn();
    KrellOrderHistoryListRec list = AllPositions(0, 0, 1);
    // The first has lost 900, which is beyond the limit of 100. The second still has 100 open and
    // gets no price, so the total cannot be known yet and nothing is blocked at first.
    list.lstDaily = {Traded(1, 100, 1), Traded(2, 0, 1)};
    world.Market.SetPrice(list.lstDaily[0].AssetID, 10);
    world.Manager->SafeAddPositionFull(list);
    world.Settle([&] { return world.Account()->GetFullUpdatedPosition(); });
    const TRoteamentoAccountPosition& position = *world.Account()->Position();
    EXPECT_FALSE(position.IsBlockedCountdown());
    const test::TNoWaiting forPrices(TRoteamentoBasicPosition::AnswerTime);
    // With the waiting time for prices cut short, the next sign of the server is enough to block
    // by the 900 that are certain.
    world.Report<WM_KRELL_ALIVE>({}, ClockAt(45'001.6));
    world.Settle();
    EXPECT_TRUE(position.IsBlockedCountdown());
  });
}

// The server's sign of the new day may come behind its first positions. At brokers that go by universal time
// the day goes on.
void TestBlocksAtMidnight(bool bUTC) {
  test::RunOnThread([bUTC] {
    TManagerWorld world;
    BlockAfterLossOf100();
    world.LogIn();
    if (bUTC) {
      // Exchange 'W' makes it one of them. This world knows no exchange, so its group is the unknown one.
      constexpr auto kGroup = TBrokerPermissionGroup::bpgUnknown;
      world.Report<WM_KRELL_BROKER_DESC>(
          kBroker, {.lstPermission = {{.PermissionGroup = kGroup}}, .bOnlyPermiss = true});
    }
    constexpr double kSecond = 1.0 / 86'400;
    // Reports the ticker as bought at 10 and fully sold at the given price, then says whether the
    // account is blocked. The age takes the manager's own server clock, since that decides to
    // which day the result belongs.
    const auto tell = [&](int ticker, double price) {
      AccountTotalPositionRec position = Traded(ticker, 100, price);
      position.Age = test::NextPositionAge();
      position.Age.dtServer = world.Manager->ServerClock(false);
      world.Market.SetPrice(position.AssetID, 10);
      world.Manager->SafeAddDailyPosition(position);
      world.Settle();
      return world.Account()->Position()->IsBlockedCountdown();
    };
    // Goes through what precedes any judgement of results: the clock, the answer about orders and
    // a complete, empty list of positions.
    const auto beginAt = [&](TDateTime time) {
      world.Report<WM_KRELL_ALIVE>({}, ClockAt(time));
      world.Settle();
      world.AnswerWithoutOrders();
      world.Manager->SafeAddPositionFull(AllPositions(0, 0, 1));
      world.Settle([&] { return world.Account()->GetFullUpdatedPosition(); });
    };
    beginAt(45'001 - 20 * kSecond);
    EXPECT_TRUE(tell(0, 1));
    // A fifth of a second before midnight. The clock then runs past it by itself, so the new day
    // is reached without any message from the server saying so.
    world.Report<WM_KRELL_ALIVE>({}, ClockAt(45'001 - kSecond / 5));
    world.Settle([&] { return world.Manager->ServerClock(false) > 45'001; });
    // Sold at 9.99, the loss is just 1. If a new day has begun, the 900 lost before no longer
    // count; where the day goes on, the block stays.
    EXPECT_EQ(tell(1, 9.99), bUTC);
    beginAt(45'001 + 15 * kSecond);
    EXPECT_EQ(tell(1, 9.98), bUTC);
    // A loss of 900 within the new day blocks in both cases, so the change of day has not switched
    // the limit off.
    EXPECT_TRUE(tell(1, 1));
  });
}

TEST(RoutingClock, BlocksNoDayByTheResultsOfTheOneBefore) { TestBlocksAtMidnight(false); }
TEST(RoutingClock, BlocksADayThatGoesOnBehindMidnight) { TestBlocksAtMidnight(true); }

// Where the server is, not by universal time.
TEST(RoutingClock, BeginsTheDayOfABrokerAtItsMidnight) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    const auto askedAt = [&](TDateTime time) {
      // Empties what was sent earlier, so that the count covers this one step.
      world.Feed.Take();
      world.Report<WM_KRELL_ALIVE>({}, ClockAt(time));
      world.Settle();
      const auto letters = world.Feed.Take();
      return std::ranges::count(letters, uint32_t{WM_KRELL_POSITION_SUBSCRIBE},
                                [](const auto& letter) { return letter.Message.id; });
    };
    EXPECT_EQ(askedAt(45'000.95), 0);
    // The first sign after midnight asks for the positions once; the later one on the same day
    // must not ask again.
    EXPECT_EQ(askedAt(45'001.01), 1);
    EXPECT_EQ(askedAt(45'001.05), 0);
  });
}

// The machine and the market data may be on another day.
TEST(RoutingClock, IsThatOfTheRoutingServer) {
  test::RunOnThread([] {
    TManagerWorld world;
    const auto tell = [&](TDateTime time) {
      world.Report<WM_KRELL_ALIVE>({}, ClockAt(time));
      world.Settle();
      return world.Manager->ServerClock(false);
    };
    SetServerTimeMarker(UnsyncServerTimeMarker());
    EXPECT_NEAR(tell(45'000.9), 45'000.9, 1e-3);
    // Earlier than the time before: the clock follows the server backwards, too.
    EXPECT_NEAR(tell(45'000.8), 45'000.8, 1e-3);
    world.Stop();
    // Cleared again so that the restarted manager cannot take the time from this shared marker.
    // The tolerance of 1e-3 days is 86.4 seconds, which leaves room for the clock running on
    // meanwhile.
    SetServerTimeMarker(UnsyncServerTimeMarker());
    world.Start();
    EXPECT_NEAR(world.Manager->ServerClock(false), 45'000.8, 1e-3) << "as the last run has found out";
    SetServerTimeMarker(ClockAt(45'007.5));
    EXPECT_NEAR(tell(45'000.9), 45'000.9, 1e-3);
    EXPECT_NEAR(GetSynchronizedNow(), 45'007.5, 1e-3) << "which quotes go by";
  });
}

TEST(RoutingClock, ConvertsBetweenTheServersTimeAndThatOfTheMachine) {
  test::RunOnThread([] {
    TManagerWorld world;
    // The offset in seconds becomes minutes, and the 180 are the three hours by which the server
    // is behind universal time. On a machine at universal time, 06:00 at the server, 45'000.25, is
    // 09:00 locally, 45'000.375.
    const TDateTime server = 45'000.25, local = server + (TTimeZone::GetUtcOffset() / 60. + 180) / 1'440;
    EXPECT_NEAR(world.Manager->ConvertKrellToLocalTime(server), local, 1e-8);
    EXPECT_NEAR(world.Manager->ConvertLocalToKrellTime(local), server, 1e-8);
  });
}

// One that is known from the last run may be the account that could not be read.
TEST(RoutingAccounts, AskForTheirOrdersThoughWhatTheServerSaysOfThemIsDamaged) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    world.Stop();
    world.Start();
    world.Report<WM_KRELL_CONNECTION_STATE>(kBroker,
                                            {kBroker, TBrokerConnectionState::hcsBrokerConnected, 3});
    world.Settle();
    EXPECT_EQ(world.Feed.Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).size(), 1u) << "of the first run";
    // The description is left at its defaults and names no account. ACC1, known from the last run,
    // must remain all the same.
    world.Manager->SafeAddAccountDesc(kBroker, {});
    world.Settle();
    EXPECT_EQ(world.Feed.Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).size(), 1u);
    EXPECT_TRUE(world.Account());
  });
}

// Each service's state counts as that of order routing for the host; the same state is told once.
TEST(RoutingAccounts, TellTheStatesOfTheirBroker) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    EXPECT_EQ(world.Host.States, std::vector<int32_t>{5});
    for (int i = 0; i < 2; ++i)
      SafePostMessage(world.Manager->GetHandle(), WM_BACKOFFICE_CONNECTION_STATE, 1000, 2);
    // No broker 4321 is known. Its state must neither reach the host nor create the broker.
    SafePostMessage(world.Manager->GetHandle(), WM_VELLUND_CONNECTION_STATE, 4321, 0);
    world.Settle();
    EXPECT_EQ(world.Host.States, (std::vector<int32_t>{5, 2}));
    EXPECT_FALSE(world.Manager->GetCorretoraByID(TBrokerID{4321}));
    world.Manager->Disconnect();
    // No Settle comes before this, so Disconnect has to tell the host before it returns.
    EXPECT_EQ(world.Host.States, (std::vector<int32_t>{5, 2, 0}));
  });
}

// What came before its account is applied to it, the newest of each kind.
TEST(RoutingAccounts, GetTheLastBalanceThatCameBeforeThem) {
  test::RunOnThread([] {
    TManagerWorld world;
    TKrellExposureUpdate update;
    update.nBrokerId = kBroker;
    update.strAccountId = "ACC1";
    // Each record goes in both as balance and as margin, with margins of 11 and 21. Keeping just
    // the newest record overall would lose one of the two kinds, so the last of each must wait for
    // the account.
    for (const double amount : {10.0, 20.0}) {
      update.curBalanceValue = Currency::FromDouble(amount);
      update.dMarginValue = amount + 1;
      world.Manager->SafeAddRealTimeBalance(update);
      world.Manager->SafeAddRealTimeMargin(update);
    }
    world.Settle();
    world.LogIn();
    EXPECT_EQ(world.Account()->AccountMarginBalance().curBalanceValue, Currency::FromDouble(20));
    EXPECT_EQ(world.Account()->AccountMarginBalance().dMarginValue, 21);
  });
}

// Brokers behind one agent share their accounts.
TEST(RoutingAccounts, AreCountedForAllBrokersOfTheirAgent) {
  test::RunOnThread([] {
    TManagerWorld world;
    constexpr TBrokerID kFirst{32001}, kSecond{32002};
    world.LogIn(kFirst, {"A1", "A2"});
    world.LogIn(kSecond, {"B1"});
    world.Account("B1", kSecond)->UpdateSubAccountDefinition({{.strSubAccountID = "S", .bValid = true}});
    // A1, A2, B1 and the sub-account S make 4, whichever of the two brokers is asked. Once the
    // second is gone, A1 and A2 remain.
    EXPECT_EQ(world.Manager->GetAccountCountByBrokerID(kFirst), 4);
    EXPECT_EQ(world.Manager->GetAccountCountByBrokerID(kSecond), 4);
    EXPECT_EQ(world.Manager->GetAccountCountByBrokerID(kBroker), 0);
    EXPECT_FALSE(world.Manager->ShowBackoffice());
    BackOfficeDesc offer;
    offer.bHasNotas = true;
    // The offer of a single broker is enough to show the back office.
    world.Report<WM_KRELL_BACKOFFICE_DESC>(kSecond, offer);
    world.Settle();
    EXPECT_TRUE(world.Manager->ShowBackoffice());

    world.Report<WM_LOGIN_BROKER_LIST>({}, {kFirst});
    world.Settle();
    EXPECT_FALSE(world.Manager->GetCorretoraByID(kSecond));
    EXPECT_EQ(world.Manager->GetAccountCountByBrokerID(kFirst), 2);
  });
}

// ---- The trading password

struct TListener final : IRotAuthNotifiable {
  void AuthResult(int32_t result, std::string_view) override {
    // Results have to be delivered after the routing lock is released, or a listener that calls
    // back into routing would do so while holding it.
    EXPECT_FALSE(g_RoutingLock.IsHeldHere());
    Results.push_back(result);
  }
  std::vector<int32_t> Results;
};

TEST(RoutingPassword, IsKeptUntilTheServerRefusesIt) {
  test::RunOnThread([] {
    TManagerWorld world;
    TListener listener;
    world.LogIn();
    world.Manager->AddAuthSubscriber(&listener);
    {
      // The manager is called directly here, so the lock is taken by hand. The block ends before
      // messages run, as the listener expects not to be called under the lock.
      const TRoutingGuard guard(g_RoutingLock);
      ASSERT_TRUE(world.Manager->SendOrder(world.Order()));
      EXPECT_EQ(world.Manager->Password(), test::kPassword);
      // An empty password gets no message ID and sends nothing, which is why exactly one request
      // is counted below.
      EXPECT_EQ(world.Manager->ValidatePassword({}, true), TMessageID::None);
      EXPECT_NE(world.Manager->ValidatePassword(test::kPassword, true), TMessageID::None);
    }
    EXPECT_EQ(world.Feed.Sent<KrellPasswordValidateRec>(WM_KRELL_PASSWORD_VALIDATE).size(), 1u);
    world.Report<WM_KRELL_AUTH_RESULT>(kBroker, {TRoutingLoginType::RotPass, TRoutingLoginResult::Success});
    world.Settle();
    EXPECT_EQ(world.Manager->Password(), test::kPassword);
    // A refusal clears the password that the success before had left in place, and only the
    // refusal offers the host the text about a new one.
    world.Report<WM_KRELL_AUTH_RESULT>(kBroker,
                                       {TRoutingLoginType::RotPass, TRoutingLoginResult::PasswordInvalid});
    world.Settle();
    EXPECT_TRUE(world.Manager->Password().empty());
    EXPECT_EQ(listener.Results, (std::vector<int32_t>{0, 2}));
    EXPECT_EQ(world.Host.Texts,
              std::vector<std::string>{"Forgot your password?\r\nTo create a new password, click here."});

    world.Manager->SetSavePassword(false);
    world.Manager->SetPassword(test::kPassword);
    EXPECT_TRUE(world.Manager->Password().empty());
    // The listener is destroyed before the world, which is declared first, so it has to be taken
    // off the list here.
    world.Manager->RemoveAuthSubscriber(&listener);
  });
}

}  // namespace
}  // namespace kestro
