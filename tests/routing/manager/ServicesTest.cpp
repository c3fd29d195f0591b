/*
 * Feeds the routing manager with what outside services report, then checks what its accounts,
 * groups, treasury subscribers and host show. Each test runs inside RunOnThread and builds its own
 * TManagerWorld. Input enters as a service message through Report or directly through a SafeAdd
 * method of the manager, and it is looked at only once Settle or LogIn has returned. LogIn makes
 * accounts known, so its place decides what is tested: data sent before it has to wait for its
 * account, data sent after it finds the account there.
 */
#include "api/Logs.h"
#include "logging/ListSubscriberU.h"
#include "logging/LogStartU.h"
#include "records/BackOfficeRecords.h"
#include "records/RiskRecords.h"
#include "records/SubAccountRecords.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/manager/TesouroManagerU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

// What the services around trading tell of accounts.
namespace kestro {
namespace {

using test::kBroker;
using test::kPetr;
using test::TManagerWorld;

// Sets just the broker and client code, which say whose balance it is, and the available amount,
// which tells two balances of one account apart.
KrellBalanceReturnMsgRec Balance(std::string account, double available) {
  KrellBalanceReturnMsgRec message{.nBrokerID = kBroker};
  message.Balance.strClientCode = std::move(account);
  message.Balance.curAvailable = available;
  return message;
}

// There is no LogIn here, so ACC9 can come into being only through the list of its sub accounts.
TEST(RoutingServices, SubAccountsMakeTheirAccount) {
  test::RunOnThread([] {
    TManagerWorld world;
    const SubAccountDesc sub{.strAccountID = "ACC9",
                             .strSubAccountID = "S1",
                             .strNomeTitular = "Rui",
                             .bValid = true,
                             .bHabilitado = true};
    world.Report<WM_KRELL_SUBACCOUNT_LIST_RETURN>(kBroker, {kBroker, "ACC9", {sub}});
    world.Report<WM_KRELL_SUBACCOUNT_ASSETRISK>(kBroker, {});  // an empty list is nobody's
    world.Settle();
    ASSERT_TRUE(world.Account("ACC9"));
    // Asking with both ids shows that the sub account was entered too, and not merely the account
    // above it.
    EXPECT_TRUE(world.Manager->GetCorretoraByID(kBroker)->GetBasicAccountByID("ACC9", "S1"));
  });
}

// What arrives for an unknown account is held back until the account appears, and a later arrival
// replaces an earlier one of the same kind. Of the balances 10 and 20 the account must get 20.
TEST(RoutingServices, LastBalanceWaitsForItsAccount) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.Manager->SafeAddFinancialBalanceResult(Balance("ACC1", 10));
    world.Manager->SafeAddFinancialBalanceResult(Balance("ACC1", 20));
    // Two titles come first and one afterwards. A final size of 1 shows replacement: keeping the
    // first list would give 2, appending would give 3.
    world.Manager->SafeAddTesouroUserTitles({kBroker, "ACC1", {{}, {}}});
    world.Manager->SafeAddTesouroUserTitles({kBroker, "ACC1", {{}}});
    world.Settle();
    // The account must still be missing here, or the test would show nothing about waiting.
    ASSERT_FALSE(world.Account());
    // No Settle follows, so the held balance and titles have to be with the account by the time
    // LogIn returns.
    world.LogIn();
    ASSERT_TRUE(world.Account()->Position()->AccountBalance());
    EXPECT_EQ(world.Account()->Position()->AccountBalance()->curAvailable, 20);
    EXPECT_EQ(world.Account()->TesouroTitles().size(), 1u);
  });
}

// ACC9 never logs in, so its one balance and its one list of titles are still pending at the end.
// No strategy was sent, which gives the counts 1, 1 and 0 in the log line.
TEST(RoutingServices, WhatNeverFoundItsAccountIsInTheLog) {
  InitializeLogs();
  test::RunOnThread([] {
    TManagerWorld world;
    world.Manager->SafeAddFinancialBalanceResult(Balance("ACC9", 10));
    world.Manager->SafeAddTesouroUserTitles({kBroker, "ACC9", {{}}});
    world.Settle();
  });
  // The world has been destroyed with the end of the lambda above. Closing the logs after that and
  // reading them last lets the search see whatever was written up to its end.
  FinalizeLogs();
  EXPECT_NE(test::ReadLogs().find("PendingTesouro=1 PendingFinancialBalance=1 PendingStrategy=0"),
            std::string::npos);
}

// The host is told of refusals and not of acceptances: of the texts "a" and "b" only the rejected
// "b" may arrive.
TEST(RoutingServices, RefusalsReachTheHost) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    world.Report<WM_TESOURO_RESULT_RETURN>(kBroker,
                                           {.ResultCode = TOrderEventStatus::Accepted, .strMessage = "a"});
    world.Report<WM_TESOURO_RESULT_RETURN>(
        kBroker, {.ResultCode = TOrderEventStatus::RejectedKrell, .strMessage = "b"});
    world.Settle();
    EXPECT_EQ(world.Host.Texts, std::vector<std::string>{"b"});
    // The id noted here is the one that the order result below carries. That makes the result an
    // answer to the reset of a simulated account, although no order with this id is known.
    world.Manager->GetCorretoraByID(kBroker)->SetLastSimResetAccount(TMessageID{9});
    world.Manager->SafeAddOrderResult({.nBrokerID = kBroker,
                                       .nMessageID = TMessageID{9},
                                       .ResultCode = TOrderEventStatus::RejectedKrell,
                                       .strMessage = "c"});
    world.Settle();
    // Only the last text is compared, because "b" from the first half is still in the list.
    EXPECT_EQ(world.Host.Texts.back(), "c");
  });
}

// Trades of a wallet are none of its account.
TEST(RoutingServices, TradesGoToTheirAccount) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    // Reports one trade for ACC1 under the given wallet and returns how many trades the account
    // then has. The account is shared by both calls, so their results build on each other.
    const auto trades = [&](int64_t nWalletID) {
      PositionTradeRec trade;
      trade.AssetID = kPetr;
      trade.dtDate = 45'000.4;
      trade.nQtd = 100;
      world.Report<WM_KRELL_TRADE_HISTORY_RETURN>(
          kBroker,
          {.nBrokerID = kBroker, .strAccount = "ACC1", .nWalletID = nWalletID, .lstTrades = {trade}});
      world.Settle();
      return world.Account()->AccountTrades().size();
    };
    // The wallet has to come first. Its trade leaves the count at 0, and the next call gives
    // exactly 1, which also shows that the wallet's trade was not kept for later.
    EXPECT_EQ(trades(5), 0u);
    EXPECT_EQ(trades(0), 1u);
  });
}

// A reset of a simulated account takes its orders away.
TEST(RoutingServices, SimulatedAccountsBeginAnew) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn(kBroker, {"ACC1", "ACC2"});
    for (const char* const account : {"ACC1", "ACC2"}) {
      KrellNewOrderRec order;
      order.nBrokerID = kBroker;
      order.strAccountID = account;
      order.AssetID = kPetr;
      // The fourth character, '1' or '2', becomes the id, 49 or 50 in ASCII, so the two orders do
      // not share one.
      order.nKestroID = TLocalOrderID{account[3]};
      order.nQtd = 100;
      world.Manager->SafeAddFullOrder(world.ReportOf(order, TKrellOrderStatus::New, 0, 1));
    }
    world.Settle();
    // Only ACC1 is named. ACC2 has an order as well, so that a reset reaching beyond its account
    // would be noticed below.
    world.Report<WM_SIMRESETACCOUNT_RESULT>(kBroker, {.strAccount = "ACC1"});
    world.Settle();
    EXPECT_TRUE(world.Account("ACC1")->OrdersToday().Empty());
    EXPECT_EQ(world.Account("ACC2")->OrdersToday().Count(), 1u);
  });
}

// A change of leverage takes effect when the back office has accepted it, and the host hears of a refusal.
TEST(RoutingServices, LeverageChangesWhenItWasAccepted) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    TCorretora& broker = *world.Manager->GetCorretoraByID(kBroker);
    // The request is put straight into the broker's map under the key 7, as if it had been sent
    // and were waiting for its answer.
    broker.LeverageRequests()[7] = {.AssetID = kPetr,
                                    .nBrokerID = kBroker,
                                    .strAccountID = "ACC1",
                                    .pmPosition = TPositionMode{1},
                                    .dLeverBuy = 5,
                                    .dLeverSell = -1};
    const auto answer = [&](TOrderEventStatus code) {
      // The id of the answer is 4294967303, which is 2^32 + 7. Its low 32 bits are the key 7, and
      // the request has to be found by them.
      world.Report<WM_KRELL_BACKOFFICE_MESSAGE_RESULT>(
          kBroker, {kBroker, "", code, "No margin", TMessageID{(int64_t{1} << 32) + 7}});
      world.Settle();
    };
    answer(TOrderEventStatus::RejectedBroker);
    EXPECT_EQ(world.Host.Texts, std::vector<std::string>{"No margin"});
    // A refusal leaves the request in the map, so the second answer with the same id can still
    // find it. Acceptance applies the leverage and removes the request.
    EXPECT_EQ(broker.LeverageRequests().size(), 1u);
    answer(TOrderEventStatus::Accepted);
    EXPECT_TRUE(broker.LeverageRequests().empty());
    EXPECT_EQ(world.Account()->GetLeverage(kPetr, 1).dLeverage, 5);
    // The single entry stems from the acceptance. Had the refusal reported a changed position too,
    // there would be two.
    EXPECT_EQ(world.Host.Positions, std::vector<std::string>{"ACC1"});
  });
}

TEST(RoutingServices, GroupsHoldTheAccountsThatAreKnown) {
  test::RunOnThread([] {
    // The settings have to exist before the world, since groups are stored through them, and they
    // must outlast the manager's use of them.
    CreateRotConfigManager();
    TManagerWorld world;
    const std::string& key = RegistryPaths().strRoteamentoKey;
    const TAccountDescription account = TAccountDescription::Create(kBroker, "ACC1");
    // The groups are numbered from 0 up to GroupCount - 1. A value holds the group's name and,
    // after a semicolon, the key of its account; B has none.
    RegWriteIntegerPath(key, "GroupCount", 2);
    RegWriteStringPath(key, "Group_0", "A;" + account.ToKey());
    RegWriteStringPath(key, "Group_1", "B");
    world.Manager->LoadGroupAccounts();
    ASSERT_TRUE(world.Manager->GetGroupAccountName("A"));
    // ACC1 has not logged in yet, so the group exists but shows no account.
    EXPECT_TRUE(world.Manager->GetGroupAccountName("A")->Accounts().empty());
    // The new name differs from the old only in case, and the group must not be taken for a rival
    // of itself. ACC1 is still unknown at this point, yet its place in group A has to survive the
    // storing, as the check after LogIn shows.
    EXPECT_TRUE(world.Manager->RenameGroupAccount("B", "b"));  // stores them all
    world.LogIn();
    EXPECT_EQ(world.Manager->GetGroupAccountName("A")->Accounts().size(), 1u);

    EXPECT_FALSE(world.Manager->RenameGroupAccount("A", "b"));  // which would lose one
    TRotConfigManager& settings = *g_RotConfigManager.load();
    // The default destination refers to a group by name in its account id. Renaming A to C
    // therefore has to change this setting too, or it would point to a group that is gone.
    settings.SetAccountDesc(TAccountDescription::Create(TBrokerID{-2}, "A"));  // where orders go by default
    EXPECT_TRUE(world.Manager->RenameGroupAccount("A", "C"));
    EXPECT_EQ(settings.AccountDesc().strAccountID, "C");
    const auto stored = settings.LoadGroupList();
    ASSERT_EQ(stored.size(), 2u);
    // A was read first, but as C it is stored behind b, with its account still in it.
    EXPECT_EQ(stored[0].strName, "b");
    EXPECT_EQ(stored[1].strName, "C");
    EXPECT_EQ(stored[1].lstAccounts.size(), 1u);
    // The fourth argument decides what happens to the group named last. With false, D is added and
    // C stays; with true, E takes the place of C.
    world.Manager->AddOrUpdateGroup("D", {}, false, false, "C");
    EXPECT_TRUE(world.Manager->GetGroupAccountName("C")) << "a new one beside it";
    world.Manager->AddOrUpdateGroup("E", {account}, false, true, "C");
    EXPECT_FALSE(world.Manager->GetGroupAccountName("C"));
    EXPECT_EQ(world.Manager->GetGroupAccountName("E")->Accounts().size(), 1u);
    // The manager is stopped while the settings still exist, and only then are they destroyed.
    // Starting it again leaves the world running at the end, as in the other tests.
    world.Stop();
    DestroyRotConfigManager();
    world.Start();
  });
}

// A strategy may come before its order, and one that has ended is not taken up again by a late answer.
TEST(RoutingServices, StrategiesFollowTheirOrders) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    StrategyDefinitionRec definition{.nStrategyID = 77, .strName = "Gain", .bEnabledGain = true};
    definition.lstProfitRules.emplace_back();
    const ActiveStrategyRec active{.strClOrdID = "S1", .nStrategyID = 77, .StrategyRec = definition};
    // The strategy names S1 as its order, which has not been reported yet, so it has to be kept
    // aside and must not show in the account.
    world.Manager->SafeAddActiveStrategies({kBroker, "ACC1", TMessageID{1}, {active}}, 1);
    world.Settle();
    EXPECT_TRUE(world.Account()->OCOStrategies().empty());

    KrellNewOrderRec order;
    order.nBrokerID = kBroker;
    order.strAccountID = "ACC1";
    order.AssetID = kPetr;
    order.nKestroID = TLocalOrderID{1};
    order.nQtd = 100;
    order.dPrice = 30;
    order.Side = TKrellOrderSide::Buy;
    order.TipoOrdem = TKrellOrderType::Limit;
    world.Manager->SafeAddFullOrder(world.ReportOf(order, TKrellOrderStatus::New, 0, 1));
    // Waits for the order itself to be applied, because the strategy can join it only then.
    world.Settle([&] { return world.HasAppliedOrders(); });
    ASSERT_EQ(world.Account()->OCOStrategies().size(), 1u);
    EXPECT_EQ(world.Account()->OCOStrategies()[0].nStrategyID, 77);

    StrategyOrderRec closed{
        .nBrokerID = kBroker, .strAccountID = "ACC1", .nStrategyID = 77, .strClOrdID = "S1"};
    closed.oetExecType = TOrderExecType::oetClosedStrategy;
    world.Manager->SafeAddStrategyOrder(closed);
    // This change of strategy 77 must come after the closing. The other way round it would change
    // a living strategy and show nothing about late answers.
    world.Manager->SafeAddOCOStrategyModification(
        {.nBrokerID = kBroker, .strAccountID = "ACC1", .strClOrdID = "S1", .Strategy = definition});
    world.Settle();
    EXPECT_TRUE(world.Account()->OCOStrategies().empty());
  });
}

// The position stands for the order that would have opened it: what its strategy sends has to close it.
TEST(RoutingServices, StrategyOfAPositionBeginsWithWhatIsHeld) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    AccountOpenPositionRec position{.nBrokerID = kBroker, .strAccountID = "ACC1", .AssetID = kPetr};
    // Both positions get the same values, so the result does not depend on which of them the
    // strategy begins with.
    position.apIntraday = position.apConsolidated = {TKrellOrderSide::Sell, 30, 12.5};
    position.dtPositionDate = 45'000;
    world.Manager->SafeAddOpenPosition(position);
    // The position has to be applied before the strategy is reported, since the start order is
    // made from it.
    world.Settle();
    StrategyPositionRec strategy{.nBrokerID = kBroker, .strAccountID = "ACC1", .AssetID = kPetr};
    strategy.Strategy.emplace().nStrategyID = 78;
    strategy.Strategy->bEnabledLoss = true;
    strategy.Strategy->lstLossRules.resize(2);
    world.Report<WM_OCO_STRATEGY_POSITION_RETURN>(kBroker, strategy);
    world.Settle();
    ASSERT_EQ(world.Account()->OCOStrategies().size(), 1u);
    const OrderStrategyRecord& known = world.Account()->OCOStrategies()[0];
    EXPECT_EQ(known.nStrategyID, 78);
    EXPECT_EQ(known.arLossOrders.size(), 2u);
    // The start order has the side of the position and not the opposite one: 30 held short at 12.5
    // become a sale of 30 at 12.5, already filled in full.
    EXPECT_EQ(known.StartOrder.Side, TKrellOrderSide::Sell);
    EXPECT_EQ(known.StartOrder.nQtd, 30);
    EXPECT_EQ(known.StartOrder.nQtdFilled, 30);
    EXPECT_EQ(known.StartOrder.dPrice, 12.5);
    EXPECT_EQ(known.StartOrder.Status, TKrellOrderStatus::Filled);
  });
}

TEST(RoutingServices, StrategiesAreThoseThatTheServerRuns) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    KrellNewOrderRec order{.nKestroID = TLocalOrderID{1}, .nBrokerID = kBroker, .strAccountID = "ACC1"};
    order.AssetID = kPetr;
    order.nQtd = 100;
    order.dPrice = 30;
    world.Manager->SafeAddFullOrder(world.ReportOf(order, TKrellOrderStatus::New, 0, 1));
    world.Settle([&] { return world.HasAppliedOrders(); });
    // Settles before it reads, so that list and answer below return the strategies as they are
    // after their own message.
    const auto ids = [&] {
      world.Settle();
      std::vector<int64_t> found;
      for (const OrderStrategyRecord& strategy : world.Account()->OCOStrategies())
        found.push_back(strategy.nStrategyID);
      return found;
    };
    // Sends the active strategies of the account, each for order S1. The code decides whether the
    // list counts: in the calls below 1 and 4 replace what is known, while 0 changes nothing.
    const auto list = [&](std::vector<int64_t> strategies, uint8_t code) {
      ActiveStrategiesRec active{kBroker, "ACC1", TMessageID{1}, {}};
      for (const int64_t id : strategies) {
        active.lstActiveStrategies.push_back({.strClOrdID = "S1", .nStrategyID = id});
        active.lstActiveStrategies.back().StrategyRec.emplace().bEnabledGain = true;
      }
      world.Manager->SafeAddActiveStrategies(std::move(active), code);
      return ids();
    };
    const auto answer = [&](StrategyRequestStatus status, int64_t id, const char* strClOrdID) {
      StrategyResultRec result{.nBrokerID = kBroker, .strAccountID = "ACC1"};
      result.strClOrdID = strClOrdID;
      result.nStrategyID = id;
      // Without a message id the answer belongs to no particular request and has to be placed by
      // its strategy and order ids.
      result.nMessageID = TMessageID::None;
      result.srStatus = status;
      world.Manager->SafeAddFullStrategy(std::move(result));
      return ids();
    };
    using TIds = std::vector<int64_t>;
    EXPECT_EQ(list({7}, 0), TIds{}) << "a list that failed";
    EXPECT_EQ(list({7}, 1), TIds{7});
    // An empty list that failed must not be mistaken for news that no strategy runs, so 7 stays.
    EXPECT_EQ(list({}, 0), TIds{7});
    EXPECT_EQ(answer(StrategyRequestStatus::srExecuted, 7, "unknown"), TIds{7});
    // The strategy id alone is enough to end 7, even though the order id fits nothing. Afterwards
    // 7 stays ended when it is reported as executed for S1, while 8, not seen before, is taken up.
    EXPECT_EQ(answer(StrategyRequestStatus::srRejected, 7, "unknown"), TIds{});
    EXPECT_EQ(answer(StrategyRequestStatus::srExecuted, 7, "S1"), TIds{}) << "it has ended";
    EXPECT_EQ(answer(StrategyRequestStatus::srExecuted, 8, "S1"), TIds{8});
    EXPECT_EQ(list({}, 4), TIds{});

    // An order that is gone has no strategy any more.
    EXPECT_EQ(list({9}, 1), TIds{9});
    world.Manager->SafeAddFullOrder(world.ReportOf(order, TKrellOrderStatus::Canceled, 0, 2));
    world.Settle([&] { return world.HasAppliedOrders(); });
    EXPECT_EQ(answer(StrategyRequestStatus::srExecuted, 9, "S1"), TIds{});
  });
}

TEST(RoutingServices, TreasuryStateReachesItsSubscribers) {
  struct TSubscriber final : IMarketTesouroNotifiable {
    void OnTesouroStateChange(TBrokerConnectionState State) override { States.push_back(State); }
    std::vector<TBrokerConnectionState> States;
  };
  test::RunOnThread([] {
    TManagerWorld world;
    TSubscriber subscriber;
    CreateTesouroManager();
    // The manager is given the address of a local object. It is therefore destroyed at the end of
    // the lambda, before the subscriber goes out of scope.
    g_TesouroManager.load()->m_lstSubscribers.Add(&subscriber);
    world.LogIn();
    world.Report<WM_TESOURO_CONNECTION_STATE>(kBroker,
                                              {kBroker, TBrokerConnectionState::hcsBrokerConnected, 1});
    world.Report<WM_TESOURO_MARKET_RETURN>(kBroker, {{.nCode = 3}});
    world.Settle();
    // No Settle follows: subscribers have heard of the disconnection when this call returns. The
    // market received before stays listed.
    world.Manager->Disconnect();
    EXPECT_EQ(subscriber.States, (std::vector{TBrokerConnectionState::hcsBrokerConnected,
                                              TBrokerConnectionState::hcsDisconnected}));
    EXPECT_EQ(g_TesouroManager.load()->Markets().size(), 1u);
    DestroyTesouroManager();
  });
}

}  // namespace
}  // namespace kestro
