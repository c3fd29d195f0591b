/*
 * Drives one broker through logins, lists, service states, permissions, sends and strategies, and
 * checks both its answers and the messages it sends. Each test builds its world inside
 * RunOnThread, as the broker needs a thread with messages. Most then log in, change a state or a
 * definition, and read the feed, which is emptied by reading. Many checks therefore depend on the
 * order of the lines: a repeated call must return false or send nothing, and a changed link must
 * start things anew.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>

#include "BrokerWorld.h"
#include "routing/broker/CorretoraU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingTexts.h"

namespace kestro::test {
namespace {

using enum TBrokerConnectionState;
using enum TBrokerConnectionService;

// Sorted, so that comparisons don't depend on the order in which the broker keeps its accounts.
std::vector<std::string> Accounts(const TCorretora& broker) {
  std::vector<std::string> ids;
  for (const auto& account : broker.AccountItems().Values()) ids.push_back(account->AccountID());
  std::ranges::sort(ids);
  return ids;
}
using TIds = std::vector<std::string>;

TEST(Corretora, PermissionsAloneChangeNothingElse) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn({"1", "2"});
    const TCorretora::TDefinition before = world.Broker->Definition();
    EXPECT_FALSE(world.Broker->UpdateBrokerDefinition(world.Definition())) << "the same again";

    // As the connection makes it of a message with nothing but permissions
    const BrokerDesc permissions{
        .nAgenteID = -1,
        .lstPermission = {world.Permission(), world.Permission(TBrokerPermissionGroup::bpgBMF)},
        .bOnlyPermiss = true,
        .mtMarginAllowed = TMarginType::mtNone,
        .pmPositionAllowed = TPositionMode{255}};
    // The agent, the margin and the position mode here all differ from those of the login. With
    // bOnlyPermiss set, none of them may reach the definition, yet the call returns true because
    // the permissions are new.
    EXPECT_TRUE(world.Broker->UpdateBrokerDefinition(permissions));
    EXPECT_EQ(world.Broker->Definition(), before);
    EXPECT_EQ(world.Broker->Nome(), "Açores");
    // The login gave a permission for bpgBovespa alone, so orders for 'F' show that the new list
    // was taken.
    EXPECT_TRUE(world.Broker->CanSendOrder('F', TKrellOrderType::Limit));
    EXPECT_EQ(Accounts(*world.Broker), (TIds{"1", "2"}));
    EXPECT_FALSE(world.Broker->UpdateBrokerDefinition(permissions));
  });
}

// The accounts may come first.
TEST(Corretora, AccountsAreOfTheKindThatItIsDescribedAs) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    // The reference is taken before the broker is described anew and is read again afterwards, so
    // the kind must change in the account that already exists.
    const TRoteamentoAccount& account = *world.Broker->GetAccountByID("4711");
    EXPECT_FALSE(account.GetAccountDescription().bCorretoraIsTest);
    BrokerDesc simulator = world.Definition();
    simulator.batAccessType = TBrokerAccessType::batSimulator;
    EXPECT_TRUE(world.Broker->UpdateBrokerDefinition(simulator));
    EXPECT_TRUE(account.GetAccountDescription().bCorretoraIsTest);
  });
}

TEST(Corretora, OnlyAWholeListSinceTheLoginRemovesAccounts) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn({"1", "2", "3"});
    EXPECT_FALSE(world.Broker->UpdateAccountDefinition(world.Account("2"))) << "says nothing of the others";
    EXPECT_EQ(Accounts(*world.Broker), (TIds{"1", "2", "3"}));

    // The line is lost in the middle of a list.
    world.Broker->BeginAccountList();
    // The list names account 1 and is then cut off. Ending it after the line was lost must not
    // remove 2 and 3, which it never got to.
    world.Broker->UpdateAccountList({world.Account("1")});
    world.Broker->ChangeConnectionState(hcsDisconnected, 0);
    world.Broker->EndAccountList();
    EXPECT_EQ(Accounts(*world.Broker), (TIds{"1", "2", "3"}));

    world.Broker->ChangeConnectionState(hcsBrokerConnected, 3);
    // Account 4 is new and 2 is missing, so one whole list both adds and removes.
    EXPECT_TRUE(world.List({"1", "3", "4"}));
    EXPECT_EQ(Accounts(*world.Broker), (TIds{"1", "3", "4"}));
    // Filled by ForgetAccount, which the broker calls for an account that it removes.
    EXPECT_EQ(world.Events.m_lstForgotten, TIds{"2"}) << "nobody may keep one that is freed";
    EXPECT_FALSE(world.List({"1", "3", "4"}));

    AccountDesc closed = world.Account("4");
    closed.bValid = false;
    // A single account can be removed without a list, when it is itself marked as not valid.
    EXPECT_TRUE(world.Broker->UpdateAccountDefinition(closed));
    EXPECT_EQ(Accounts(*world.Broker), (TIds{"1", "3"}));
  });
}

TEST(Corretora, AccountsAskForTheirDataAtEachLogin) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn({"1", "2"});
    // Each call empties the feed, so it counts the requests since the call before.
    const auto histories = [&] { return world.Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).size(); };
    // This state means that the broker is away while the server can still be reached. Coming back
    // from it is no new login.
    world.Broker->ChangeConnectionState(hcsBrokerDisconnected, 0);
    world.Broker->ChangeConnectionState(hcsBrokerConnected, 0);
    EXPECT_EQ(histories(), 0U) << "the link to the server was there all the time";
    world.Broker->ChangeConnectionState(hcsDisconnected, 0);
    EXPECT_EQ(histories(), 0U);
    // The link to the server is enough: the requests go out at hcsConnected, before the broker
    // itself is connected. Two accounts make two requests.
    world.Broker->ChangeConnectionState(hcsConnected, 0);
    EXPECT_EQ(histories(), 2U);
  });
}

// The server may tell of a login step by step.
TEST(Corretora, AsksOnceMoreForPositionsThatDoNotCome) {
  RunOnThread([] {
    // AnswerTime is shared by all positions. One millisecond makes the second request come
    // quickly.
    TRoteamentoBasicPosition::AnswerTime = std::chrono::milliseconds(1);
    TBrokerWorld world;
    world.LogIn();
    world.OpenOrder("S1");
    world.Broker->ChangeConnectionState(hcsDisconnected, 0);
    size_t asked = 0;
    // Three steps of one login must lead to one first request, not to three.
    for (const auto state : {hcsConnected, hcsBrokerConnecting, hcsBrokerConnected})
      world.Broker->ChangeConnectionState(state, 0);
    EXPECT_TRUE(WaitFor([&] {
      // Sent empties the feed, so the counts are added up: one request at the login and one more
      // when no answer comes. Three at once would jump past 2, and the wait would fail.
      asked += world.Sent<KrellPositionRequest>(WM_KRELL_POSITION_SUBSCRIBE).size();
      return asked == 2;
    }));
  });
}

// By it the server compares what both know.
TEST(Corretora, SumsUpItsOrdersAsItsServerDoes) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    // The price has a fifth decimal, so that rounding to four makes a difference.
    world.OpenOrder("S1", world.Order(30.00001));
    const TOrderList& orders = world.Broker->GetAccountByID("4711")->OrdersToday();
    const uint32_t sum = orders.Checksum();
    // With version 2 the price counts as 30.0000 in the sum, with version 3 as 30.00001. The list
    // is the same, but the sum must follow the version that the server speaks.
    EXPECT_TRUE(world.Broker->ChangeConnectionState(hcsBrokerConnected, 2)) << "knows four decimals";
    EXPECT_NE(orders.Checksum(), sum);
    // Going back gives the first sum again, so the rounding touches the sum and not the stored
    // price.
    world.Broker->ChangeConnectionState(hcsBrokerConnected, 3);
    EXPECT_EQ(orders.Checksum(), sum);
  });
}

// What is asked for after a lost line begins where the orders were last known to be complete.
TEST(Corretora, KnowsSinceWhenItsOrdersMayLack) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    // Sets the clock to an hour of the same day, lets the broker note it and reads the result. Ten
    // o'clock is 45,000 + 10/24.
    const auto lastAfter = [&](double hours) {
      world.Events.m_dtNow = 45'000 + hours / 24;
      world.Broker->UpdateLastConsistent();
      return world.Broker->LastConsistent();
    };
    EXPECT_EQ(lastAfter(10), 0) << "no history has come";
    // From here on the orders count as complete, so the next update moves the mark to the clock,
    // which then says eleven.
    world.Broker->OrderHistoryReceived();
    const TDateTime last = lastAfter(11);
    EXPECT_EQ(last, 45'000 + 11. / 24);
    world.Broker->ChangeConnectionState(hcsDisconnected, 0);
    // While the line is down the clock goes on to twelve, but the mark has to stay at eleven.
    // Moving it would leave a gap that no later request covers.
    EXPECT_EQ(lastAfter(12), last);
    world.Broker->ChangeConnectionState(hcsBrokerConnected, 0);
    EXPECT_EQ(lastAfter(13), last) << "the history of that time is on its way";
  });
}

TEST(Corretora, BackOfficeIsFollowedOncePerLoginAndDay) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    const auto asked = [&] {
      const auto letters = world.Feed.Take();
      // Counts the subscriptions alone and passes over other messages, though Take removes those
      // as well.
      return std::ranges::count(letters, uint32_t{WM_BACKOFFICE_SUB_NEW_POSITION},
                                [](const auto& letter) { return letter.Message.id; });
    };
    // The definition alone starts the subscription; no service state has been told yet.
    EXPECT_TRUE(world.Broker->UpdateBackOfficeDefinition({.bHasBackOffice = true}));
    EXPECT_EQ(asked(), 1);
    // The back office is followed already, so hearing that it is connected must not subscribe a
    // second time.
    world.Broker->ChangeServiceState(csBackOffice, hcsBrokerConnected);
    EXPECT_EQ(asked(), 0);
    world.Broker->ChangeServiceState(csBackOffice, hcsBrokerDisconnected);
    EXPECT_EQ(asked(), 0);
    world.Broker->ChangeServiceState(csBackOffice, hcsBrokerConnected);
    EXPECT_EQ(asked(), 1) << "it was away";
    // A new day needs a new subscription even though no connection has changed.
    world.Broker->DateChanged();
    EXPECT_EQ(asked(), 1);
    // A lost line ends the subscription too, so the next login has to ask again.
    world.Broker->ChangeConnectionState(hcsDisconnected, 0);
    world.Broker->ChangeConnectionState(hcsBrokerConnected, 0);
    EXPECT_EQ(asked(), 1);
  });
}

TEST(Corretora, StatesOfItsServices) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    TCorretora& broker = *world.Broker;
    // The definition says that OCO is supported, but the service must be connected as well.
    EXPECT_FALSE(broker.HasOCOSupport());
    // The state changes, so the call returns true, but the service's own broker link is still
    // missing and nothing is requested.
    EXPECT_TRUE(broker.ChangeServiceState(csOstrel, hcsConnected));
    EXPECT_EQ(world.Sent<KrellOrderHistoryRec>(WM_OCO_STRATEGY_REQUEST_ACTIVE).size(), 0U);
    EXPECT_TRUE(broker.ChangeServiceState(csOstrel, hcsBrokerConnected));
    EXPECT_EQ(world.Sent<KrellOrderHistoryRec>(WM_OCO_STRATEGY_REQUEST_ACTIVE).size(), 1U);
    // The same state again is no change, and so brings no second request.
    EXPECT_FALSE(broker.ChangeServiceState(csOstrel, hcsBrokerConnected));
    EXPECT_TRUE(broker.GetAssetHasOCOSupport(kStock));
    EXPECT_FALSE(broker.GetAssetHasOCOSupport({"XYZ", 'c', 0}));
    // Until this service has told its state, the general text is given; afterwards it has one of
    // its own.
    EXPECT_EQ(broker.GetMsgErrorConnection(csTesouro), "No server connection");
    broker.ChangeServiceState(csTesouro, hcsBrokerDisconnected);
    EXPECT_EQ(broker.GetMsgErrorConnection(csTesouro), "No treasure server connection");
    // Services are separate from the main connection: the lost one doesn't stop ordinary requests.
    EXPECT_TRUE(broker.CanSendKrellRequest());
  });
}

TEST(Corretora, AnswersAboutSimulatedAccountsAreShownOnce) {
  RunOnThread([] {
    TBrokerWorld world;
    world.Broker->SetLastSimResetAccount(TMessageID{7});
    // An answer that merely says the request went on is not shown, and it leaves the id awaited.
    // The final one is shown and uses the id up, so the same answer a third time is refused.
    KrellMessageResultRec result{.nMessageID = TMessageID{7}, .ResultCode = TOrderEventStatus::SentToKrell};
    EXPECT_FALSE(world.Broker->CanShowMessageResultSimulador(result));
    result.ResultCode = TOrderEventStatus::Accepted;
    EXPECT_TRUE(world.Broker->CanShowMessageResultSimulador(result));
    EXPECT_FALSE(world.Broker->CanShowMessageResultSimulador(result));
    // Once no reset is awaited, an answer without an id must not pass for the awaited one.
    result.nMessageID = TMessageID::None;
    EXPECT_FALSE(world.Broker->CanShowMessageResultSimulador(result));
  });
}

TEST(Corretora, RiskGroups) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    const auto group = [](int32_t id, bool isValid = true) {
      KrellRiskGroupRec rec;
      rec.nGroupID = id;
      rec.bValid = isValid;
      return rec;
    };
    const auto count = [&] { return world.Broker->RiskGroups().size(); };
    // Group 3 is not valid, so two of the three are kept.
    EXPECT_TRUE(world.Broker->UpdateRiskGroupsList({group(1), group(2), group(3, false)}));
    EXPECT_EQ(count(), 2U);
    EXPECT_TRUE(world.Broker->UpdateRiskGroupsList({group(1)}));
    EXPECT_EQ(count(), 2U) << "a later list tells what has changed";
    // In a later list, a group goes when it is sent as not valid, not when it is left out.
    EXPECT_TRUE(world.Broker->UpdateRiskGroupsList({group(1, false)}));
    EXPECT_EQ(count(), 1U);
    // After this change the next list replaces what is there: group 4 takes the place of group 2,
    // so the count stays at 1.
    world.Broker->ChangeConnectionState(hcsBrokerDisconnected, 0);
    EXPECT_TRUE(world.Broker->UpdateRiskGroupsList({group(4)}));
    EXPECT_EQ(count(), 1U) << "the first after a change is whole";
  });
}

TEST(Corretora, TheServersRiskControlEndsForAllAccounts) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn({"1", "2", "3"});
    const auto item = [](const char* account, TKestroRiskState state, const char* text) {
      TKestroRiskInnerSummaryItem summary;
      summary.strAccount = account;
      summary.State = state;
      summary.strMessage = text;
      return summary;
    };
    TKestroRiskInnerSummary summary;
    // The broker has no account 7, so its item has to be passed over without harm.
    summary.lstItems = {item("1", TKestroRiskState::Block, "blocked"),
                        item("7", TKestroRiskState::Block, "")};
    world.Broker->UpdateKestroRiskInnerSummary(summary);
    const auto message = [&](const char* account) {
      return world.Broker->GetAccountByID(account)->Position()->ServerRiskMessage();
    };
    EXPECT_EQ(message("1"), "blocked");
    EXPECT_EQ(message("2"), "");
    // One item with Inoperative ends the control for the whole broker. Its text goes to accounts
    // 1, 2 and 3 alike, and the block that follows it in the same list no longer counts.
    summary.lstItems = {item("1", TKestroRiskState::Inoperative, "off"),
                        item("3", TKestroRiskState::Block, "too late")};
    world.Broker->UpdateKestroRiskInnerSummary(summary);
    for (const char* const account : {"1", "2", "3"}) EXPECT_EQ(message(account), "off");
  });
}

// ---- What brokers accept

TEST(CorretoraRules, WithoutPermissionsGoByTheAgent) {
  RunOnThread([] {
    TBrokerWorld world;
    // Describes the broker anew under the given agent, without permissions, and returns the same
    // object each time. A result must therefore be used before the next call.
    const auto as = [&](int32_t agent) -> const TCorretora& {
      BrokerDesc definition = world.Definition();
      definition.nAgenteID = agent;
      definition.lstPermission.clear();
      world.Broker->UpdateBrokerDefinition(definition);
      return *world.Broker;
    };
    EXPECT_TRUE(as(3).HasMarketOrder('B'));
    EXPECT_FALSE(as(3).HasMarketOrder('F'));
    EXPECT_TRUE(as(3).CanEditStop('B'));
    EXPECT_FALSE(as(37).CanEditStop('B'));
    EXPECT_FALSE(as(15).HasMarketOrder('B'));
    EXPECT_TRUE(as(1).HasMarketOrder('F'));
    // Some rules have no answer by agent: without a permission, these three refuse.
    EXPECT_FALSE(as(3).HasIceberg('B') || as(3).HasValidity('B', TOrderValidity::Day) ||
                 as(3).CanSendOrder('B', TKrellOrderType::Limit));
    EXPECT_EQ(as(3).GetListValidity('B'), (TIds{"Today", "Until", "Fill or Kill", "Good till cancelled"}));
    // The agent decides the choices here: four for agent 3, but two for agent 308.
    EXPECT_EQ(as(308).GetListValidity('B'), (TIds{"Today", "Until"}));
    EXPECT_TRUE(as(308).HasDayTrade('B'));
    EXPECT_FALSE(as(3).HasDayTrade('B'));
  });
}

TEST(CorretoraRules, OfSeveralPermissions) {
  RunOnThread([] {
    TBrokerWorld world;
    BrokerDesc definition = world.Definition();
    // The second is copied before the first is changed, so it keeps the right to edit stops and
    // the day trade strategy.
    BrokerPermissionRec first = world.Permission(), second = first;
    first.bEditStop = false;
    first.arOrderType = {TKrellOrderType::Market};
    first.arStrategyType.clear();
    second.arOrderType = {TKrellOrderType::Limit};
    definition.lstPermission = {first, second};
    const auto broker = [&]() -> const TCorretora& {
      // Definition is captured by reference, so each call sends it as it stands by then, including
      // the agent that is changed at the end.
      world.Broker->UpdateBrokerDefinition(definition);
      return *world.Broker;
    };
    EXPECT_FALSE(broker().CanEditStop('B')) << "the first decides";
    EXPECT_FALSE(broker().HasMarketOrder('B')) << "the last decides";
    // Both permissions list this validity, and neither lists the next one.
    EXPECT_TRUE(broker().HasValidity('B', TOrderValidity::GoodTillCancel));
    EXPECT_FALSE(broker().HasValidity('B', TOrderValidity::FillOrKill));
    EXPECT_FALSE(broker().BrokerUseUTC());
    // Market stands in the first permission and Limit in the second, so no single permission
    // allows both.
    EXPECT_TRUE(broker().CanSendOrder('B', TKrellOrderType::Market)) << "any decides";
    EXPECT_TRUE(broker().CanSendOrder('r', TKrellOrderType::Limit)) << "replays of it";
    // Only the second permission has the strategy, as that of the first was cleared.
    EXPECT_TRUE(broker().HasDayTrade('B'));
    // The types of both permissions are joined: one from each makes two.
    EXPECT_EQ(broker().GetListOrderTypes('B').size(), 2U);
    // For this agent day trades are refused although a permission grants them, so the agent goes
    // first.
    definition.nAgenteID = 85;
    EXPECT_FALSE(broker().HasDayTrade('B'));
  });
}

// ---- Sends

TEST(CorretoraSends, AskOnlyWhatCanBeAsked) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    TCorretora& broker = *world.Broker;
    const auto account = TAccountDescription::Create(kBroker, "4711");
    TMessageID id{};
    EXPECT_TRUE(broker.SendPasswordValidate("digest", id, world.strMessage));
    const auto checks = world.Sent<KrellPasswordValidateRec>(WM_KRELL_PASSWORD_VALIDATE);
    ASSERT_EQ(checks.size(), 1U);
    // The id handed back to the caller must be the one in the message, or the answer could not be
    // matched to the request.
    EXPECT_EQ(checks[0].nMessageID, id);
    BrokerDesc trusting = world.Definition();
    trusting.bAuthenticatePasswd = false;
    broker.UpdateBrokerDefinition(trusting);
    // False means here that no check was sent. Callers have to look at the text to tell that from
    // a failure.
    EXPECT_FALSE(broker.SendPasswordValidate("digest", id, world.strMessage));
    EXPECT_EQ(world.strMessage, "") << "nothing is wrong";
    broker.SendKestroRiskInnerAction(account, TKestroRiskActionType::praDelete);
    broker.SendKestroRiskInnerAction(account, TKestroRiskActionType::praInfo);
    const auto asked = world.Sent<TKestroRiskInnerAction>(WM_KRELL_RISK_ACTION);
    ASSERT_EQ(asked.size(), 1U) << "users don't take their limits off the server";
    EXPECT_EQ(asked[0].Action, TKestroRiskActionType::praInfo);

    EXPECT_FALSE(broker.SendStartTrading(account, 5, 6, world.strMessage)) << "no wallets";
    // These requests depend on the wallet service, not on the broker connection alone.
    broker.ChangeServiceState(csWallet, hcsBrokerConnected);
    EXPECT_TRUE(broker.SendStartTrading(account, 5, 6, world.strMessage));
    const auto actions = world.Sent<CopyTradeActionRec>(WM_WALLET_STRATEGY_ACTION);
    ASSERT_EQ(actions.size(), 1U);
    EXPECT_EQ(actions[0].caAction, TCopyAction::caPlay);
    EXPECT_EQ(actions[0].nWalletID, 6);
    const auto wallet = [](int64_t nWalletID) {
      return TAccountDescription::Create(kBroker, "4711", {}, nWalletID);
    };
    // The order of the accounts counts: the first gives and the second receives. The different ids
    // 6 and 7 would show a swap.
    EXPECT_TRUE(broker.SendTransferWalletAsset(wallet(6), wallet(7), kStock, 100, TKrellOrderSide::Buy, 30,
                                               world.strMessage));
    const auto transfers = world.Sent<TransferWalletAssetRec>(WM_WALLET_TRANSFER_ASSET);
    ASSERT_EQ(transfers.size(), 1U);
    EXPECT_EQ(transfers[0].nWalletSenderID, 6);
    EXPECT_EQ(transfers[0].nWalletReceiverID, 7);
    EXPECT_EQ(transfers[0].nQtd, 100);

    SubAccountAsset futures;
    futures.acAssetClass = TAssetClass::acFutures;
    futures.rpPermission = TAssetClassPermissions::acpFutOnlyPerp;
    futures.lstAssetRisk.resize(2);
    futures.lstAssetRisk[0].strAssetName = "BTCUSDT-PERP";
    futures.lstAssetRisk[1].strAssetName = "BTCUSDT";
    // Each asset goes out in a message of its own, in the order of the list. Whether it is enabled
    // follows from the permission and the asset's name, not from what the caller filled in.
    EXPECT_TRUE(broker.ConfigureAndSendAssetClassPacote("4711", {}, futures, world.strMessage));
    const auto risks = world.Sent<SubAssetRisk>(WM_KRELL_SUBACCOUNT_ASSETRISK);
    ASSERT_EQ(risks.size(), 2U);
    EXPECT_FALSE(risks[0].bEnabled);
    EXPECT_TRUE(risks[1].bEnabled);

    SubAccountPlanDesc plan;
    plan.nProfileID = -1;
    plan.lstAssetsAllowed = {{kStock, true}};
    // True doesn't prove that something was sent: with -1 as its id the plan is accepted, but no
    // message goes out.
    EXPECT_TRUE(broker.SendSubAccountPlanAssetList("4711", plan, world.strMessage));
    EXPECT_TRUE(world.Feed.Take().empty()) << "the plan has no id yet";
    plan.nProfileID = 3;
    EXPECT_TRUE(broker.SendSubAccountPlanAssetList("4711", plan, world.strMessage));
    EXPECT_EQ(world.Feed.Take().size(), 1U);

    broker.ChangeConnectionState(hcsBrokerDisconnected, 0);
    EXPECT_FALSE(broker.SendSubAccountPlanPrefix("4711", {}, world.strMessage));
    EXPECT_EQ(world.strMessage, "No broker connection");
    // This call has no bool to return, so a refusal shows as the id None.
    EXPECT_EQ(broker.SendOrderConfirmation("4711", "R1", true, world.strMessage), TMessageID::None);
  });
}

// ---- Strategies

TEST(CorretoraStrategies, KeepOneOrderForEachRule) {
  RunOnThread([] {
    TBrokerWorld world;
    world.LogIn();
    TRoteamentoOrder& order = world.OpenOrder("S1");
    // A day has 2,880 half minutes, so the closing time lies 30 seconds ahead.
    StrategyDefinitionRec definition{
        .bEnabledGain = true, .bEnableHour = true, .dtHourClose = Now() + 1. / 2880};
    definition.lstProfitRules.resize(2);
    definition.lstLossRules.resize(1);
    order.SetOCOStrategy(definition);
    TCorretora& broker = *world.Broker;
    // The same strategy is added twice, and the account must still hold one.
    for (int i = 0; i < 2; ++i) broker.AddStrategy("4711", "", "S1", 9, order);
    ASSERT_EQ(broker.GetAccountByID("4711")->OCOStrategies().size(), 1U);
    // The id 9 is enough to find it, with the order's id left blank.
    OrderStrategyRecord* const strategy = broker.GetStrategy("4711", "", "", 9, TMessageID::None);
    ASSERT_NE(strategy, nullptr);
    EXPECT_FALSE(strategy->bEnableHour) << "half a minute ahead is too late";
    // There is one entry for each rule, two for profit and one for loss, before any order has
    // come.
    EXPECT_EQ(strategy->arProfitOrders.size(), 2U);
    EXPECT_EQ(strategy->arLossOrders.size(), 1U);

    // Indexes count from 0, so rule index 1 means the second profit rule. The component index is
    // left at its default and the order lands in the first place.
    StrategyOrderRec update{.nKestroID = TLocalOrderID{5}, .ooType = TOCOOrderType::ooGain, .nRuleIndex = 1};
    EXPECT_TRUE(broker.UpdateStrategy(strategy, update, "G1"));
    EXPECT_EQ(strategy->arProfitOrders[1][0].strClOrdID, "G1");
    // Each rule has a single place here, so 0 is the one valid index. The largest number is tried
    // because adding one to it would overflow.
    for (const int32_t index : {-1, 1, 2, INT32_MAX}) {
      update.nRuleCompIndex = index;
      EXPECT_FALSE(broker.UpdateStrategy(strategy, update, "G2")) << index;
    }
    // A lookup may find nothing, so a null strategy has to be refused rather than followed.
    EXPECT_FALSE(broker.UpdateStrategy(nullptr, update, "G2"));
    // This time the order's id finds it, while -1 stands for no strategy id.
    broker.RemoveStrategy("4711", "", "S1", -1, TMessageID::None);
    EXPECT_TRUE(broker.GetAccountByID("4711")->OCOStrategies().empty());
    // Nothing is left to remove, and the second call must do no harm.
    broker.RemoveStrategy("4711", "", "S1", -1, TMessageID::None);
  });
}

}  // namespace
}  // namespace kestro::test
