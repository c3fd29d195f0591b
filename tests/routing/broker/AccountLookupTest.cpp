/*
 * Checks how an account description is built from partial data, how an alarm finds its order in a
 * list, and which changed settings make the broker ask the server again. Each test builds its own
 * TBrokerWorld inside RunOnThread, logs in and looks at return values or at what has reached the
 * feed. g_RoutingSettings and g_WalletManager outlive a test, so what a test sets there it also
 * puts back.
 */
#include <gtest/gtest.h>

#include "BrokerWorld.h"
#include "routing/broker/AccountLookup.h"
#include "routing/broker/RoteamentoAlarmU.h"
#include "routing/broker/SettingChanges.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro::test {
namespace {

TEST(AccountLookup, CompletesWhatIsKnown) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn({"4711", "4712"});
    const TAccountDescription account = BuildAccountDescription(kBroker, "4711");
    EXPECT_EQ(account.strTitular, "Ana");
    EXPECT_EQ(GetAccountDisplayName(account, true), "Ana");
    EXPECT_EQ(GetAccountDisplayName(account, false), "Ana (Açores)");
    EXPECT_TRUE(BuildAccountDescription(kBroker, "1").IsEmpty());
    EXPECT_TRUE(BuildAccountDescription(TBrokerID{5}, "4711").IsEmpty());
    const TAccountDescription all = BuildAccountDescription(kBroker, "All Accounts");
    EXPECT_EQ(all.strAccountID, "All Accounts");
    EXPECT_EQ(all.adType, 3);
    // The same call found 4711 above, so the mode alone makes the difference. It has to be off
    // again before the wallet checks, which expect the real broker's accounts.
    g_RoutingSettings.SimulationMode = true;
    EXPECT_TRUE(BuildAccountDescription(kBroker, "4711").IsEmpty()) << "of a real broker";
    g_RoutingSettings.SimulationMode = false;

    // A wallet belongs to one account. Asked for with another one it is none, and no order may go to that.
    struct TWallets final : TIdleWalletManager {
      // Hands out the same wallet whatever it is asked for, so a mismatch of accounts has to be
      // noticed by BuildAccountDescription itself.
      TRoteamentoBasicPosition* GetWalletByDescription(const TAccountDescription&) override { return Wallet; }
      TRoteamentoBasicPosition* Wallet = nullptr;
    } wallets;
    wallets.Wallet = world.Broker->GetAccountByID("4711")->Position();
    g_WalletManager = &wallets;
    EXPECT_EQ(BuildAccountDescription(kBroker, "", {}, 5).strAccountID, "4711");
    EXPECT_EQ(BuildAccountDescription(TBrokerID::None, "4711", {}, 5).strAccountID, "4711");
    EXPECT_TRUE(BuildAccountDescription(kBroker, "4712", {}, 5).IsEmpty());
    // The manager is a local object, so the global pointer must not outlive this block.
    g_WalletManager = nullptr;
  });
}

TEST(RoteamentoAlarm, FindsAnOrderByItsIds) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    const TRoteamentoOrder& order = world.OpenOrder("S1");
    std::vector<RecLocalOrder> orders{{.nMessageID = TMessageID::None, .nKestroID = TLocalOrderID{1}},
                                      {.nMessageID = TMessageID::None, .nKestroID = order.KestroID()}};
    EXPECT_EQ(TRoteamentoAlarm::FindOrder(order, orders), &orders[1]);
    EXPECT_EQ(orders[1].strClOrdID, "S1");
    // The first search matched by nKestroID and filled in S1. With that id now wrong, the entry is
    // still found by strClOrdID.
    orders[1].nKestroID = TLocalOrderID{2};
    EXPECT_EQ(TRoteamentoAlarm::FindOrder(order, orders), &orders[1]);
    orders.clear();
    EXPECT_EQ(TRoteamentoAlarm::FindOrder(order, orders), nullptr);
  });
}

TEST(SettingChanges, AskTheServerAnew) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    TListMap<TBrokerID, std::unique_ptr<TCorretora>> brokers;
    brokers.Add(kBroker, std::move(world.Broker));
    g_RoutingSettings.UpdateAvgPositionPrice = true;
    ApplySettingChange("UpdateAvgPositionPrice", brokers);
    const auto requests = world.Sent<KrellPositionRequest>(WM_KRELL_POSITION_SUBSCRIBE);
    ASSERT_EQ(requests.size(), 1U);
    g_RoutingSettings.UpdateAvgPositionPrice = false;
    ApplySettingChange("HideTotalResult", brokers);
    EXPECT_TRUE(world.Feed.Take().empty());
  });
}

}  // namespace
}  // namespace kestro::test
