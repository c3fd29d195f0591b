/*
 * Drives one account through what a server tells it: its definition, risk rules, sub-accounts,
 * plans, positions, trades, statements and the change of day. The fixture hands it records
 * directly; the tests then look at the return value, which mostly tells whether anything has
 * changed, at the state of the account and at the messages it put into the feed. Reading the feed
 * empties it, so each check counts only what was sent since the last one. Orders that are refused
 * come back as null with the reason in m_strError. Limits have to be stored before the account is
 * made that is to obey them.
 */
#include <array>
#include <thread>

#include "AccountWorld.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "platform/Thread.h"
#include "records/KestroAPIRoutingDataTypesU.h"
#include "records/NoticeRecords.h"
#include "routing/client/IKrellSession.h"
#include "routing/positions/ControlRiskStoreU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "support/PositionAge.h"

namespace kestro {
namespace {

const TAssetIdentifier kStock{"PETR4", 'B', 0};

class AccountDefinition : public test::AccountWorld {
 protected:
  // Repeats what the fixture's account already has, so with utOwner it counts as no change. Tests
  // alter single fields of it to see what is noticed.
  AccountDesc Definition(TUserType type) const {
    return {.strContaID = "4711", .strTitular = "Ana", .utUserType = type, .pcCurrency = 1};
  }
  // Replaces the account, so pointers into the former one are dead after this call. With an empty
  // list the office knows no sub-account yet, and what arrives for one has to wait.
  void NewOffice(std::vector<SubAccountDesc> subAccounts) {
    NewAccount(TUserType::utPropOffice);
    m_Account->UpdateSubAccountDefinition(subAccounts);
  }
  // Asks to turn the consolidated position of a trader, or of the whole account if none is named.
  // A quantity of -1 sets no limit. Returns null if it is refused. Message and local IDs are new
  // on each call, so that no refusal comes from a repeated ID.
  TRoteamentoOrder* Reverse(std::string trader = {}) {
    TAccountDescription who = m_Account->GetAccountDescription();
    who.strSubAccountID = std::move(trader);
    return m_Account->AddReversePositionMessage(m_Broker.GetNewMessageID({}, 0),
                                                TLocalOrderID{++m_nLastLocal},
                                                {.AccDesc = std::move(who),
                                                 .AssetID = kStock,
                                                 .nParcQtd = -1,
                                                 .ptPositionType = TPositionType::ptConsolidated},
                                                m_strError);
  }
};

// Brokers make them on several threads, then complete them on one.
TEST_F(AccountDefinition, MakesAccountsSideBySide) {
  const int64_t before = RotAccCount;
  std::array<std::vector<std::unique_ptr<TRoteamentoAccount>>, 4> parts;
  std::vector<std::thread> threads;
  for (auto& part : parts) {
    // Each thread fills a vector of its own, so the accounts share nothing here but what their
    // constructor touches, above all the global count. 4 threads with 50 accounts each must add
    // exactly 200; an increment lost between threads would show.
    threads.emplace_back([&] {
      for (int i = 0; i < 50; ++i) {
        part.push_back(std::make_unique<TRoteamentoAccount>(
            m_Broker, std::to_string(i), "", TUserType::utOwner, uint8_t{1}, std::vector<uint8_t>{}));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(RotAccCount, before + 200);
  EXPECT_FALSE(g_bLogRotOptional);
  for (auto& part : parts) {
    // Init comes after all threads are joined and runs on this one alone. Destroying the accounts
    // must bring the count back to where it was.
    for (const auto& account : part) account->Init();
    part.clear();
  }
  EXPECT_EQ(RotAccCount, before);
}

TEST_F(AccountDefinition, TellsWhetherAnythingHasChanged) {
  m_Account->SetIsPending(true);
  m_Account->SetCanSave(false);
  // An equal definition reports no change and sends nothing, yet it still has an effect: the
  // account may be saved again.
  EXPECT_FALSE(m_Account->UpdateDefinition(Definition(TUserType::utOwner)));
  EXPECT_TRUE(m_Account->CanSave()) << "the server knows it";
  EXPECT_TRUE(m_Feed.Take().empty());

  AccountDesc changed = Definition(TUserType::utPropOffice);
  changed.lstAllowExchange = {'B', 'F'};
  // Becoming an office makes the account ask for its sub-accounts.
  EXPECT_TRUE(m_Account->UpdateDefinition(changed));
  EXPECT_EQ(Sent<KrellOrderHistoryRec>(WM_KRELL_REQUEST_ACCOUNT_SUBACCOUNTS).size(), 1U);
  EXPECT_EQ(m_Account->GetAccountDescription().utUserType, TUserType::utPropOffice);
  std::swap(changed.lstAllowExchange[0], changed.lstAllowExchange[1]);
  EXPECT_TRUE(m_Account->UpdateDefinition(changed)) << "the order counts";
  m_Account->UpdateSubAccountDefinition({{.strSubAccountID = "A", .bValid = true}});
  // An owner has no sub-accounts, so the change back from an office drops those it had.
  EXPECT_TRUE(m_Account->UpdateDefinition(Definition(TUserType::utOwner)));
  EXPECT_EQ(m_Account->SubAccountItems().Count(), 0U);
}

// Somebody has asked for it, and waits to see it.
TEST_F(AccountDefinition, TellsOfANewHolderWhoeverHasAskedForIt) {
  // The window and the messages sent to it belong to one thread, so everything that uses them runs
  // together on a thread made for this.
  test::RunOnThread([this] {
    std::vector<std::string> notices;
    int64_t status = 0;
    const platform::Window window([&](platform::Message& message) {
      if (message.id == WM_API_ROUTING_UPDATE_ACCOUNT_NAME_RETURN) status = message.wParam;
      if (const auto notice = message.Take<GenericPopUp>())
        notices.push_back(notice->strTitle + ": " + notice->strMessage);
    });
    // Both handles point to this window, so that the status and the notice arrive at the same
    // handler.
    g_MainWindowHandle = g_AccountManagerHandle = window.Id();
    AccountDesc changed = Definition(TUserType::utOwner);
    for (const char* const holder : {"Bia", "Cleo", "Dora"}) {
      changed.strTitular = holder;
      m_Account->UpdateDefinition(changed);
      // The request is made after the change to Bia and before the one to Cleo. It covers one
      // change only: Bia comes too early and Dora too late, so there is a single notice.
      if (changed.strTitular == "Bia") m_Account->SetRequestedNameChange();
    }
    EXPECT_TRUE(test::WaitFor([&] { return status == 200; }));
    // Cleared while the window still exists, so that later tests send nothing to a handle that is
    // gone.
    g_MainWindowHandle = g_AccountManagerHandle = 0;
    EXPECT_EQ(notices, std::vector<std::string>{"Account name updated: 4711 - Cleo"});
  });
}

TEST_F(AccountDefinition, TakesTheRiskRulesOfTheServer) {
  KrellRiskAccountRec risk;
  risk.tmUpdate = TTypeMargem::tmThreshold;
  risk.dtLastUpdate = 5;
  risk.lstPrefixRisk.resize(1);
  // More than 32 bits can hold; the quantity has to come through whole.
  risk.lstPrefixRisk[0].nQtdPerOrder = 5'000'000'000;
  m_Account->UpdateRiskDefinition(&risk);
  // The date came with a threshold update, so the date kept for the zero margin must stay 0.
  EXPECT_EQ(m_Account->AccountRisk()->dtZeroLastUpdate, 0);
  EXPECT_EQ(m_Account->AccountRisk()->lstPrefixRisk[0].nQtdPerOrder, 5'000'000'000);
  m_Account->UpdateInfoMargem({.tmUpdate = TTypeMargem::tmZeroFail, .dtLastUpdate = 6});
  EXPECT_EQ(m_Account->AccountRisk()->tmZeroType, TTypeMargem::tmZeroFail);
  // No record means that there are no rules any more, not that the old ones stay.
  m_Account->UpdateRiskDefinition(nullptr);
  EXPECT_FALSE(m_Account->AccountRisk());
}

TEST_F(AccountDefinition, MergesListsOfSubAccounts) {
  NewOffice({{.strSubAccountID = "A", .bValid = true}, {.strSubAccountID = "B", .bValid = true}});
  EXPECT_FALSE(m_Account->UpdateSubAccountDefinition({{.strSubAccountID = "A", .bValid = true}}));
  EXPECT_TRUE(m_Account->GetSubAccountByID("B")) << "later lists name only what has changed";
  // bValid is left false, which removes the sub-account.
  EXPECT_TRUE(m_Account->UpdateSubAccountDefinition({{.strSubAccountID = "A"}}));
  EXPECT_FALSE(m_Account->GetSubAccountByID("A"));
  // From here on the next list is complete again and replaces the old one: B, which it does not
  // name, is gone and only C is left.
  m_Account->ExpectNewLists();
  EXPECT_TRUE(m_Account->UpdateSubAccountDefinition(
      {{.strAccountID = "ACC1", .strSubAccountID = "C", .bValid = true}}));
  EXPECT_EQ(m_Account->SubAccountItems().Count(), 1U);
}

TEST_F(AccountDefinition, KeepsWhatAPlanDoesNotSend) {
  SubAccountPlanListRequest waiting;
  waiting.lstAssetsAllowed = {{"PETR4", 'B', true}};
  // The assets were chosen before the server gave the plan its number, so they wait under its
  // name. Once the definition arrives, they are sent with profile 3.
  m_Account->Plans().SetPendingPlanAssetList("Plan", waiting);
  SubAccountPlanDesc plan;
  plan.strAccountID = "ACC1";
  plan.strNome = "Plan";
  plan.nProfileID = 3;
  plan.bValid = true;
  EXPECT_TRUE(m_Account->Plans().UpdateSubAccountPlanDefinition({plan}));
  ASSERT_EQ(m_Broker.m_lstPlanAssets.size(), 1U);
  EXPECT_EQ(m_Broker.m_lstPlanAssets[0].nProfileID, 3);
  EXPECT_FALSE(m_Account->Plans().UpdateSubAccountPlanDefinition({plan}));

  // No plan has number 4, so nothing changes.
  EXPECT_FALSE(m_Account->Plans().UpdateSubAccountPlanAssetList(4, {{"PETR4", 'B', true}}));
  EXPECT_TRUE(m_Account->Plans().UpdateSubAccountPlanAssetList(3, {{"PETR4", 'B', false}}));
  SubAccountAsset futures;
  futures.nProfileID = 3;
  futures.acAssetClass = TAssetClass::acFutures;
  futures.bAllow = true;
  EXPECT_TRUE(m_Account->Plans().UpdateSubAccountAssetClass({futures}));
  EXPECT_FALSE(m_Account->Plans().UpdateSubAccountAssetClass({futures}));
  SubAssetRisk risk;
  risk.nProfileID = 3;
  risk.acAssetClass = TAssetClass::acFutures;
  EXPECT_TRUE(m_Account->Plans().UpdateAssetRiskRerize({risk}));
  AssetPrefix prefix;
  prefix.nPlanoID = 3;
  prefix.strPrefix = "WIN";
  // A disabled prefix that the plan does not have leaves nothing to remove, hence no change.
  EXPECT_FALSE(m_Account->Plans().UpdateSubAccountPlanPrefix({prefix})) << "it is disabled";
  prefix.bHabilitado = true;
  EXPECT_TRUE(m_Account->Plans().UpdateSubAccountPlanPrefix({prefix}));
  // Read again after the next update, which works only as long as the plan is updated where it
  // lies in the list.
  const SubAccountPlanDesc& stored = m_Account->Plans().Items()[0];
  EXPECT_TRUE(stored.lstAssetClass[1].bAllow);
  EXPECT_EQ(stored.lstAssetClass[1].lstAssetRisk.size(), 1U);
  EXPECT_EQ(stored.lstPrefix.size(), 1U);

  // The changed plan is sent without assets or prefixes. The asset stays and turns from disabled
  // to enabled, while the prefixes are emptied.
  plan.curLimitePerdaDiaria = {5};
  EXPECT_TRUE(m_Account->Plans().UpdateSubAccountPlanDefinition({plan}));
  EXPECT_TRUE(stored.lstAssetsAllowed[0].bEnabled) << "what the list names is allowed";
  EXPECT_TRUE(stored.lstPrefix.empty());
  // Deleting this asset class takes the plan itself out of the list.
  futures.bDelete = true;
  EXPECT_TRUE(m_Account->Plans().UpdateSubAccountAssetClass({futures}));
  EXPECT_EQ(m_Account->Plans().Items().size(), 0U);
}

TEST_F(AccountDefinition, SortsTheMembersOfGroups) {
  SubAccountGroupDesc group;
  group.strAccountID = "ACC1";
  group.bValid = true;
  // Members are compared in sorted order: "B", "A" and then "A", "B" are the same group, so the
  // second list is no change.
  group.lstSubAccounts = {"B", "A"};
  EXPECT_TRUE(m_Account->UpdateSubAccountGroupDefinition({group}));
  group.lstSubAccounts = {"A", "B"};
  EXPECT_FALSE(m_Account->UpdateSubAccountGroupDefinition({group}));
  group.bValid = false;
  EXPECT_TRUE(m_Account->UpdateSubAccountGroupDefinition({group}));
  EXPECT_EQ(m_Account->GroupsCount(), 0U);
}

// ---- Positions

TEST_F(AccountDefinition, KeepsPositionsUntilTheirSubAccountIsKnown) {
  NewOffice({});
  AccountOpenPositionRec open;
  open.strSubAccountID = "A";
  open.AssetID = kStock;
  open.apConsolidated = open.apIntraday = {TKrellOrderSide::Buy, 100, 30};
  EXPECT_EQ(m_Account->UpdateOpenPosition(open), TRotResultType::rrPending);
  // Positions waiting for a sub-account replace each other and are not summed: once A is known it
  // has 200, neither 100 nor 300. The whole account gets none of it.
  open.apConsolidated.nQtd = open.apIntraday.nQtd = 200;  // the newer one counts
  m_Account->UpdateOpenPosition(open);
  EXPECT_FALSE(m_Account->GetSubPositionAsset("A", kStock, 0));
  m_Account->UpdateSubAccountDefinition({{.strSubAccountID = "A", .bValid = true}});
  TRoteamentoAccountAsset* const asset = m_Account->GetSubPositionAsset("A", kStock, 0);
  ASSERT_TRUE(asset);
  EXPECT_EQ(asset->GetQtdOpenPosition(TPositionType::ptConsolidated), 200);
  EXPECT_FALSE(m_Account->GetPositionAsset(kStock, 0));
}

// It may be empty, and what the sub-account buys can be closed at once.
TEST_F(AccountDefinition, HasTheListOfASubAccountThatCameBeforeIt) {
  NewOffice({});
  // The end of A's list arrives before A itself and has to be remembered. B has had no such end,
  // so its positions are still awaited.
  m_Account->EndPositionList("A", {TReportEndType::PositionEnd, {}, {}, test::NextPositionAge()});
  m_Account->UpdateSubAccountDefinition({{.strSubAccountID = "A", .bValid = true},  //
                                         {.strSubAccountID = "B", .bValid = true}});
  EXPECT_FALSE(m_Account->GetSubAccountByID("A")->Position()->ArePositionsAwaited());
  EXPECT_TRUE(m_Account->GetSubAccountByID("B")->Position()->ArePositionsAwaited());
}

TEST_F(AccountDefinition, ClosesAndTurnsPositions) {
  AccountOpenPositionRec open;
  open.AssetID = kStock;
  open.apConsolidated = open.apIntraday = {TKrellOrderSide::Sell, 100, 30};
  m_Account->UpdateOpenPosition(open);
  const TAccountDescription whole = m_Account->GetAccountDescription();
  // Asks to close a position of the whole account. A quantity of -1 means all of it; a larger one
  // than is held is cut down.
  const auto zero = [&](const TAssetIdentifier& asset, int64_t quantity, double price) {
    return m_Account->AddZeroPositionMessage(m_Broker.GetNewMessageID({}, 0), TLocalOrderID{++m_nLastLocal},
                                             {.AccDesc = whole,
                                              .AssetID = asset,
                                              .nParcQtd = quantity,
                                              .dPrice = price,
                                              .ptPositionType = TPositionType::ptConsolidated},
                                             m_strError);
  };
  // Until the positions of this login have come, a missing position may just not have arrived, so
  // the refusal blames the new connection. After PositionsCame the same request is told that there
  // is no position.
  EXPECT_FALSE(zero({"VALE3", 'B', 0}, -1, 30));
  EXPECT_EQ(m_strError.find("The connection is new"), 0u) << m_strError;
  m_Account->Position()->PositionsCame(g_nRoutingLogin);
  EXPECT_FALSE(zero({"VALE3", 'B', 0}, -1, 30));
  EXPECT_EQ(m_strError, "There is no position for this asset");
  // The position is short, so closing it means buying, and a price of 0 cannot be a limit for
  // that.
  EXPECT_FALSE(zero(kStock, -1, 0)) << "nobody buys for nothing";
  TRoteamentoOrder* const order = zero(kStock, 500, 31);
  ASSERT_TRUE(order) << m_strError;
  EXPECT_EQ(order->Side(), TKrellOrderSide::Buy);
  EXPECT_EQ(order->Qtd(), 100) << "no more than there is";
  EXPECT_EQ(order->Price(), 31);
  EXPECT_EQ(order->TipoOrdem(), TKrellOrderType::Limit);
  // The first closing order is still pending; a second one could close the same 100 twice. The
  // rejection below frees the position again.
  EXPECT_FALSE(zero(kStock, -1, 31)) << "one is on its way";

  m_Account->NewMessageResult(
      {.nMessageID = order->MessageID(), .ResultCode = TOrderEventStatus::RejectedBroker});
  TRoteamentoOrder* const reverse = Reverse();
  ASSERT_TRUE(reverse) << m_strError;
  // 100 to close the short position and 100 to open the long one.
  EXPECT_EQ(reverse->Qtd(), 200);
  EXPECT_EQ(reverse->Side(), TKrellOrderSide::Buy);
}

TEST_F(AccountDefinition, TurnsNoOldPositionNorWhatIsBeingClosed) {
  AccountOpenPositionRec open;
  open.AssetID = kStock;
  open.apConsolidated = {TKrellOrderSide::Sell, 100, 30};
  m_Account->UpdateOpenPosition(open);
  // What is held now dates from before the awaiting and may be outdated, so it must not be turned
  // until the positions have come again.
  m_Account->AwaitPositions();
  EXPECT_FALSE(Reverse());
  EXPECT_EQ(m_strError.find("The connection is new"), 0u) << m_strError;
  m_Account->Position()->PositionsCame(g_nRoutingLogin);

  // An order for 40 is already closing part of the position. Turning 100 takes 200, less those 40:
  // 160. Once both are filled, the account is long 100.
  KrellOrderRec closing = Report(Request(30, 40), TKrellOrderStatus::New);
  closing.octClosing = TKrellClosingType::PartialClosing;
  m_Account->NewOrderFull(closing);
  const TRoteamentoOrder* const reverse = Reverse();
  ASSERT_TRUE(reverse) << m_strError;
  EXPECT_EQ(reverse->Qtd(), 160);
}

// Turning a position ends one operation and begins another.
TEST_F(AccountDefinition, TurnsNoPositionAtTheLimitOfOperations) {
  // The position held is one operation and turning it begins a second. A limit of 1 refuses this,
  // a limit of 2 allows it.
  for (const int limit : {1, 2}) {
    TControlRisk limits;
    limits.bBlockOperationLimit = true;
    limits.nOperationLimit = limit;
    // Stored before the account is made, so that the account finds the limits when it loads.
    WriteControlRisk(RegistryPaths().strRoteamentoKey + "ControlRisk\\7\\Limited", limits);
    m_Account = std::make_unique<TRoteamentoAccount>(m_Broker, "Limited", "Ana", TUserType::utOwner,
                                                     uint8_t{1}, std::vector<uint8_t>{});
    m_Account->Init();
    AccountOpenPositionRec open;
    open.AssetID = kStock;
    open.apConsolidated = {TKrellOrderSide::Sell, 100, 30};
    m_Account->UpdateOpenPosition(open);
    EXPECT_EQ(Reverse() != nullptr, limit > 1) << m_strError;
  }
}

// A trader has traded: that counts for all who share the account, whatever they hold and it holds as a whole.
TEST_F(AccountDefinition, TurnsNoPositionOfATraderAtTheLimitOfTheAccount) {
  TControlRisk limits;
  limits.bBlockOperationLimit = true;
  limits.nOperationLimit = 2;
  WriteControlRisk(RegistryPaths().strRoteamentoKey + "ControlRisk\\7\\4711", limits);
  // A holds one operation and turning it makes two, which the limit of 2 allows. If B has bought
  // and sold 100 before, that makes a third, and A is refused. The side of the whole position must
  // not matter, so both are tried. The rounds without trades come first, so no message left by a
  // refusal can spoil their check of m_strError.
  for (const bool hasTraded : {false, true}) {
    for (const TKrellOrderSide whole : {TKrellOrderSide::Buy, TKrellOrderSide::Sell}) {
      SCOPED_TRACE(testing::Message() << hasTraded << ' ' << static_cast<int>(whole));
      NewOffice({{.strSubAccountID = "A", .bValid = true}, {.strSubAccountID = "B", .bValid = true}});
      // Buying and then selling the same quantity leaves B with a finished operation and no
      // position.
      for (const TKrellOrderSide side : {TKrellOrderSide::Buy, TKrellOrderSide::Sell}) {
        KrellNewOrderRec request = Request();
        request.strSubAccountID = "B";
        request.Side = side;
        KrellOrderRec report = Report(request, TKrellOrderStatus::Filled, 100);
        report.lstTrade = {{.dtDate = m_Events.m_dtNow, .dPrice = 30, .nQtd = 100}};
        if (hasTraded) m_Account->NewOrderFull(report);
      }
      AccountOpenPositionRec open;
      open.AssetID = kStock;
      open.apConsolidated = {whole, 300, 30};
      open.nLastEventID = m_nLastEvent;
      m_Account->UpdateOpenPosition(open);
      open.strSubAccountID = "A";
      open.apConsolidated = {TKrellOrderSide::Sell, 100, 30};
      m_Account->UpdateOpenPosition(open);
      EXPECT_EQ(Reverse("A") == nullptr, hasTraded);
      EXPECT_EQ(m_strError.starts_with("Reversal blocked"), hasTraded) << m_strError;
    }
  }
}

TEST_F(AccountDefinition, FillsRecordsOfEveryVersion) {
  AccountOpenPositionRec open;
  open.AssetID = kStock;
  open.apConsolidated = open.apIntraday = {TKrellOrderSide::Buy, 100, 30};
  m_Account->UpdateOpenPosition(open);
  KrellAccountPositionReturnRec custody;
  custody.lstPosition = {{.AssetID = kStock, .nQtdD1 = 5}};
  // Custody figures come in a separate list; the record below has to join them with the open
  // position: 100 from one, 5 from the other.
  m_Account->PositionList(custody);

  TOpenPositionRec record{
      .Version = 1, .AssetID = {u"PETR4", 'B', 0}, .PositionType = TPositionType::ptConsolidated};
  EXPECT_TRUE(m_Account->PopulateOpenPositionAPI(record));
  EXPECT_EQ(record.Quantity, 100);
  EXPECT_EQ(record.QuantityD1, 5);
  TDailyPositionRec daily{.Version = 4, .AssetID = {u"PETR4", 'B', 0}};
  EXPECT_FALSE(m_Account->PopulateDailyPositionAPI(daily));
  TAccountRec account;
  m_Account->FillAccountRec(account);
  // The length of "Ana"; the record reports the length of the name.
  EXPECT_EQ(account.OwnerNameLength, 3);
  EXPECT_EQ(account.PositionCount, 1);
}

// ---- Trades, statements, midnight

TEST_F(AccountDefinition, RepairsItsTradesOnce) {
  // Builds trades that differ in nothing, as only their number matters here.
  const auto history = [](int count) {
    KrellTradeHistoryListRec trades;
    trades.lstTrades.resize(static_cast<size_t>(count));
    for (PositionTradeRec& trade : trades.lstTrades) trade.AssetID = kStock;
    return trades;
  };
  EXPECT_TRUE(m_Account->TradeHistory(history(8)));
  EXPECT_EQ(Sent<KrellTradeHistoryRec>(WM_KRELL_TRADE_CHECKSUM).size(), 1U);
  // The server has 5 trades and another checksum. The account cuts its 8 down to the first 5 and,
  // as the sums still differ, asks for the history once.
  m_Account->TradeChecksum({.nChecksum = 1, .nCount = 5});
  EXPECT_EQ(m_Account->AccountTrades().size(), 5U);
  EXPECT_EQ(Sent<KrellTradeHistoryRec>(WM_KRELL_TRADE_HISTORY).size(), 1U);
  // The history sent for the repair replaces the 5 trades instead of adding to them, and it
  // prompts no new checksum.
  EXPECT_TRUE(m_Account->TradeHistory(history(2)));
  EXPECT_EQ(m_Account->AccountTrades().size(), 2U);
  EXPECT_TRUE(m_Feed.Take().empty()) << "a second mismatch would go on for ever";
  // A sum over more trades than there are is 0. The call is no mere query: it cuts the list to the
  // number given, so asking for 0 leaves it empty.
  EXPECT_EQ(m_Account->TradesChecksum(3), 0U);
  EXPECT_EQ(m_Account->TradesChecksum(0), 0U);
  EXPECT_TRUE(m_Account->AccountTrades().empty());
}

// All that tells one trade from another counts, and whose it is.
TEST_F(AccountDefinition, FindsThatATradeHasChanged) {
  PositionTradeRec trade{.strClOrdID = "S1",
                         .AssetID = kStock,
                         .dtDate = test::kToday,
                         .Side = TKrellOrderSide::Buy,
                         .nQtd = 100,
                         .dPrice = 30.5};
  // Makes a new account each time, so that the sum covers this one trade and nothing from an
  // earlier round.
  const auto sum = [&] {
    NewAccount();
    KrellTradeHistoryListRec history;
    history.lstTrades = {trade};
    m_Account->TradeHistory(history);
    return m_Account->TradesChecksum(1);
  };
  uint32_t before = sum();
  // 0 stands for no trades or too few, so a real trade must not yield it.
  EXPECT_NE(before, 0U);
  void (*const changes[])(PositionTradeRec&) = {
      [](PositionTradeRec& t) { t.strClOrdID = "S2"; },
      [](PositionTradeRec& t) { t.AssetID.strTicker = "PETR3"; },
      [](PositionTradeRec& t) { t.AssetID.nBolsa = 'F'; },
      [](PositionTradeRec& t) { t.dtDate += 1; },
      [](PositionTradeRec& t) { t.Side = TKrellOrderSide::Sell; },
      [](PositionTradeRec& t) { t.nQtd = 200; },
      [](PositionTradeRec& t) { t.dPrice = 31; },
      [](PositionTradeRec& t) { t.nWalletID = 7; },
  };
  // The changes pile up in the same trade, and each sum is compared with the one just before it. A
  // field that the checksum leaves out therefore shows as two equal sums; the number printed is
  // the position of the change in the list.
  for (const auto& change : changes) {
    change(trade);
    const uint32_t after = sum();
    EXPECT_NE(after, before) << &change - changes;
    before = after;
  }
}

TEST_F(AccountDefinition, DescribesItselfAsItIsNow) {
  // This first reading is part of the test: a description that was kept from it would still say
  // "Ana" below.
  ASSERT_EQ(m_Account->GetAccountDescription().strTitular, "Ana");
  m_Account->SetNomeTitular("Eva");
  EXPECT_EQ(m_Account->GetAccountDescription().strTitular, "Eva");
  m_Account->SetAccVisible(false);
  EXPECT_FALSE(m_Account->GetAccountDescription().bVisible);
}

TEST_F(AccountDefinition, FindsOrdersOfTheMasterForItsSubAccounts) {
  m_Account->UpdateSubAccountDefinition({{.strSubAccountID = "A", .bValid = true}});
  const TRoteamentoOrder* const order = Send(Request());
  ASSERT_TRUE(order);
  // The order was sent for the whole account, without a sub-account, and is found here through A
  // by its local number alone.
  EXPECT_EQ(m_Account->GetSubAccountByID("A")->TryQueryOrder("", order->KestroID()), order);
}

TEST_F(AccountDefinition, AsksForOneStatementAtATime) {
  m_Account->RequestCindralExtratoInfo(test::kToday, test::kToday, 1);
  // Waits behind the first request. The answer to that one, even an empty one, sends it off; after
  // the second answer nothing is left to send.
  m_Account->RequestCindralExtratoInfo(test::kToday, test::kToday, 2);
  EXPECT_EQ(Sent<KrellExtratoRequest>(WM_KRELL_BACKOFFICE_CINDRAL_EXTRATO).size(), 1U);
  m_Account->UpdateCindralExtrato({});
  const auto second = Sent<KrellExtratoRequest>(WM_KRELL_BACKOFFICE_CINDRAL_EXTRATO);
  ASSERT_EQ(second.size(), 1U);
  EXPECT_EQ(second[0].nRequestID, 2);
  m_Account->UpdateCindralExtrato({});
  EXPECT_TRUE(m_Feed.Take().empty());
}

TEST_F(AccountDefinition, BeginsANewDay) {
  TakeFirstLists();
  m_Account->NewOrderFull(Report(Request(), TKrellOrderStatus::Filled, 100));
  const KrellOrderRec open = Report(Request(), TKrellOrderStatus::New);
  m_Account->NewOrderFull(open);
  m_Account->RequestOrderHistory();
  Answer();
  m_Account->SetFullUpdatedPosition(true);
  // Empties the feed, so that the count below sees only what the change of day sends.
  m_Feed.Take();
  // The clock has to move first, as DateChanged works out the new day from it. The filled order
  // goes, the open one stays and can still be found by its ID.
  m_Events.m_dtNow += 1;
  m_Account->DateChanged();
  EXPECT_EQ(m_Account->GetOrderCount(false), 1U);
  EXPECT_TRUE(m_Account->GetOrder(open.strClOrdID, TLocalOrderID::None));
  // The position was complete for yesterday only, so the mark is taken back and the order history
  // is asked for again.
  EXPECT_FALSE(m_Account->GetFullUpdatedPosition());
  EXPECT_EQ(Sent<KrellOrderHistoryRec>(WM_KRELL_ORDER_HISTORY).size(), 1U);
  EXPECT_FALSE(m_Account->HasOrdersInInterval(test::kToday, test::kToday, "Test"))
      << "yesterday is history now";
}

}  // namespace
}  // namespace kestro
