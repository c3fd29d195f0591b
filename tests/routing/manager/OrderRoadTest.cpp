/*
 * Takes orders through the routing manager from sending to the server's reports, and checks what
 * reaches the server, the host, the log and the subscribers. Most tests log in first, since an
 * order needs a known broker and account. A request read from the feed is turned into a report by
 * ReportOf and given back through SafeAddFullOrder, while histories and checksums have entrances
 * of their own; Settle then lets the manager handle them before anything is checked. Reading the
 * feed empties it, so a check sees what has left since the last reading.
 */
#include <algorithm>
#include <array>
#include <functional>
#include <stdexcept>
#include <thread>

#include "logging/LogStartU.h"
#include "platform/Files.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {
namespace {

using test::kBroker;
using test::kPetr;
using test::TManagerWorld;

// The text stays until another replaces it, so a test that expects a certain refusal should clear
// it first or be sure that the call sets it.
std::string LastError() { return TKestroAPIPersistent::LastRoutingError(); }

// A host sends on a thread of its own; the server fills the order; the host hears of it in the end.
TEST(RoutingManagerOrders, LeaveAndComeBackAsReports) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    TLocalOrderID id = TLocalOrderID::None;
    std::thread([&] {
      // The manager owns the order, so its id is read while the lock is still held. The join then
      // makes the id visible to the test's thread.
      const TRoutingGuard guard(g_RoutingLock);
      const TRoteamentoOrder* const order = world.Manager->SendOrder(world.Order());
      // Inside the lambda this leaves the thread and not the test; the id then stays None.
      ASSERT_TRUE(order) << LastError();
      id = order->KestroID();
    }).join();
    const auto sent = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].nKestroID, id);
    EXPECT_EQ(sent[0].strSenha, test::kPassword);

    // Drops what the host heard about the sending, so that the rest comes from the two reports.
    world.Host.Orders.clear();
    world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(sent[0], TKrellOrderStatus::New, 0, 1));
    world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(sent[0], TKrellOrderStatus::Filled, 100, 2));
    world.Settle();
    ASSERT_FALSE(world.Host.Orders.empty());
    EXPECT_EQ(world.Host.Orders.back().nKestroID, id);
    EXPECT_EQ(world.Host.Orders.back().Status, TKrellOrderStatus::Filled);
    EXPECT_EQ(world.Host.Orders.back().strTitular, "Ana");
    // Found by the server's id alone, with no local id to help.
    EXPECT_EQ(world.Manager->GetOrder("S" + IdToStr(id), TLocalOrderID::None)->TradedQtd(), 100);
    EXPECT_EQ(world.Account()->OrdersToday().Count(), 1u);

    // A program around the library may have it told again.
    world.Host.Orders.clear();
    // The message names the order by the server's id and carries the broker as its parameter. One
    // request must bring exactly one notice, with the order otherwise unchanged.
    SafePostMessage(world.Manager->GetHandle(), WM_REFRESH_ORDER_STATUS,
                    std::make_unique<std::string>("S" + IdToStr(id)), IdValue(kBroker));
    world.Settle();
    ASSERT_EQ(world.Host.Orders.size(), 1u);
    EXPECT_EQ(world.Host.Orders[0].nKestroID, id);
  });
}

// With many accounts it is the only trace of that.
TEST(RoutingManagerOrders, AreNamedInTheLogWithTheirReports) {
  // The logs are opened before the thread starts and closed before the files are read, so that
  // nothing is still on its way to the disk.
  InitializeLogs();
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    KrellNewOrderRec order;
    order.nBrokerID = kBroker;
    order.strAccountID = "ACC1";
    order.AssetID = kPetr;
    order.nKestroID = TLocalOrderID{4711};
    world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(order, TKrellOrderStatus::New, 0, 1));
    world.Settle();
  });
  FinalizeLogs();
  const std::string folder = test::HomeFolder() + "/Logs/";
  const auto holds = [&](const char* files, const std::string& text) {
    // The names are matched by their beginning, and one file that holds the text is enough.
    return std::ranges::any_of(platform::FindFiles(folder, files), [&](const std::string& file) {
      return platform::ReadWholeFile(folder + file).find(text) != std::string::npos;
    });
  };
  EXPECT_TRUE(holds("LogStructuredFmt_*", "TRoteamentoManager.ProcessOrderFull : nBrokerID="));
  // Each argument stands behind its length: the local id, what the server calls it, and the order.
  EXPECT_TRUE(holds("LogStructuredBlb_*", "\4ACC1\0044711\5S4711\5S4711"));
}

// What the health log prints, and what slows down the news of quotes when there are many.
TEST(RoutingManagerOrders, AreCountedWithTheirAccountsAndPositionsWhileTheyLive) {
  test::RunOnThread([] {
    // The counters belong to the process and other tests may have left them above zero, so
    // differences are compared.
    const std::array before{RotOrderCount.load(), RotAccCount.load(), RotAccAssetCount.load()};
    {
      TManagerWorld world;
      world.LogIn();
      ASSERT_TRUE(world.Manager->SendOrder(world.Order())) << LastError();
      const auto sent = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
      world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(sent.at(0), TKrellOrderStatus::Filled, 100, 1));
      // Waits for the orders to be applied, since the position appears with the fill and not with
      // the sending.
      world.Settle([&] { return world.HasAppliedOrders(); });
      EXPECT_EQ(RotOrderCount, before[0] + 1);
      EXPECT_EQ(RotAccCount, before[1] + 1);
      EXPECT_EQ(RotAccAssetCount, before[2] + 1);
    }
    // The world and its manager are gone at this point, and the three counters must be back where
    // they began.
    EXPECT_EQ((std::array{RotOrderCount.load(), RotAccCount.load(), RotAccAssetCount.load()}), before);
  });
}

// Limits look at what is open in the account that is named, though another broker has one of the same name.
TEST(RoutingManagerOrders, CountForTheirOwnBroker) {
  test::RunOnThread([] {
    constexpr TBrokerID kOther{1001};
    TManagerWorld world;
    for (const TBrokerID broker : {kOther, test::kBroker}) {
      world.LogIn(broker);
      KrellNewOrderRec order;
      order.nBrokerID = broker;
      order.strAccountID = "ACC1";
      order.AssetID = test::kPetr;
      order.nKestroID = TLocalOrderID{IdValue(broker)};
      // The broker's id serves as the quantity, so the two open orders are 1001 and 1000. A sum
      // over both accounts of the same name would give 2001 and fail for either broker.
      order.nQtd = IdValue(broker);
      order.dPrice = 30;
      order.Side = TKrellOrderSide::Buy;
      order.TipoOrdem = TKrellOrderType::Limit;
      world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(order, TKrellOrderStatus::New, 0, 1));
    }
    world.Settle([&] { return world.HasAppliedOrders(); });
    for (const TBrokerID broker : {kOther, test::kBroker}) {
      EXPECT_EQ(world.Manager->GetAssetOrderNumber(test::kPetr, TAccountDescription::Create(broker, "ACC1"),
                                                   TKrellOrderSide::Buy),
                IdValue(broker));
    }
  });
}

TEST(RoutingManagerOrders, SayWhyTheyDoNotLeave) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    // Starts from an order that would pass, changes one field and empties the last error, so the
    // text returned belongs to this refusal.
    const auto refused = [&](auto&& change) {
      SendOrderRec order = world.Order();
      change(order);
      TKestroAPIPersistent::SetLastRoutingError("");
      EXPECT_FALSE(world.Manager->SendOrder(std::move(order)));
      return LastError();
    };
    EXPECT_EQ(refused([](auto& order) { order.AccDesc.nCorretoraID = TBrokerID{5}; }),
              "Unable to complete trade");
    EXPECT_EQ(refused([](auto& order) { order.nQtd = 0; }), "Invalid Qty");
    EXPECT_EQ(refused([](auto& order) { order.strPassword = {}; }), "Password must not be empty");
    EXPECT_EQ(refused([](auto& order) { order.AccDesc.strAccountID = "X"; }), "Can not find account");

    ChangeOrderRec change;
    change.AccDesc = TAccountDescription::Create(kBroker, "ACC1");
    change.strClOrdID = "unknown";
    change.strPassword = test::kPassword;
    // This one has a password and so gets as far as the search for the order. The two
    // cancellations below have none and are refused for that, although the order of the second is
    // unknown as well.
    EXPECT_FALSE(world.Manager->SendOrderChange(change, true));
    EXPECT_EQ(LastError(), "Order not found");
    EXPECT_FALSE(world.Manager->CancelAllOrders(change.AccDesc, {}, {}, nullptr));
    EXPECT_EQ(LastError(), "Password must not be empty");
    EXPECT_FALSE(world.Manager->SendCancel({.AccDesc = change.AccDesc, .strClOrdID = "unknown"}, true));
    EXPECT_EQ(LastError(), "Password must not be empty");
    // None of the refusals may have reached the server.
    EXPECT_TRUE(world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER).empty());
  });
}

// What a change leaves as it is counts for its worth too.
TEST(RoutingManagerOrders, AreWorthAsMuchAfterAChangeAsTheyMayBe) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    const TRoteamentoOrder* const order = world.Manager->SendOrder(world.Order());
    ASSERT_TRUE(order) << LastError();
    const auto sent = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(sent.at(0), TKrellOrderStatus::New, 0, 1));
    world.Settle([&] { return world.HasAppliedOrders(); });

    // A new price of -2 leaves the old 30 in place. The worth is still taken with it: 100,000,000
    // times 30 is 3,000,000,000, which is refused, while 200 times 30 is 6,000 and passes.
    ChangeOrderRec change{.AccDesc = TAccountDescription::Create(kBroker, "ACC1"),
                          .strPassword = test::kPassword,
                          .strClOrdID = order->ClOrdID(),
                          .dNewPrice = -2,
                          .dNewStopPrice = -1,
                          .nNewQtd = 100'000'000};
    EXPECT_FALSE(world.Manager->SendOrderChange(change, true)) << "three billion";
    change.nNewQtd = 200;
    EXPECT_TRUE(world.Manager->SendOrderChange(change, true)) << LastError();
    const auto changes = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_ORDER_CHANGE);
    // One request means that the refused change did not leave; its price shows that the kept 30 is
    // filled in for the server.
    ASSERT_EQ(changes.size(), 1u);
    EXPECT_EQ(changes[0].dPrice, 30);
    EXPECT_EQ(changes[0].nQtd, 200);
  });
}

// The server asks whether an order is meant; before the start after the login is done the question waits.
TEST(RoutingManagerOrders, AreConfirmedWithoutAsking) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    // Set after LogIn, which itself runs with the start done; from here on the question has to
    // wait.
    g_bLoginDone = false;
    const ConfirmationRec question{.nBrokerID = kBroker, .strAccount = "ACC1", .strResultID = "Q1"};
    world.Report<WM_KRELL_ORDER_CONFIRMATION>(kBroker, question);
    world.Settle();
    EXPECT_TRUE(world.Feed.Sent<ConfirmationRec>(WM_KRELL_CONFIRMATION_RESPONSE).empty());
    g_bLoginDone = true;
    // Setting the flag sends nothing by itself. The next message from the server makes the manager
    // look at the question that waits.
    world.Report<WM_KRELL_ALIVE>(kBroker, {});
    world.Settle();
    const auto answers = world.Feed.Sent<ConfirmationRec>(WM_KRELL_CONFIRMATION_RESPONSE);
    ASSERT_EQ(answers.size(), 1u);
    EXPECT_EQ(answers[0].strResultID, "Q1");
    EXPECT_TRUE(answers[0].bConfirm);

    // One of a connection that is gone needs no answer.
    g_bLoginDone = false;
    world.Report<WM_KRELL_ORDER_CONFIRMATION>(kBroker, question);
    world.Settle();
    // The question is still unanswered when the connection goes. The new login and the sign of
    // life below would bring the answer out if it had been kept.
    world.Manager->Disconnect();
    g_bLoginDone = true;
    world.LogIn();
    world.Report<WM_KRELL_ALIVE>(kBroker, {});
    world.Settle();
    EXPECT_TRUE(world.Feed.Sent<ConfirmationRec>(WM_KRELL_CONFIRMATION_RESPONSE).empty());
  });
}

// Of an unknown account nothing is made; of a history the host hears, with its orders.
TEST(RoutingManagerOrders, AreKnownFromHistories) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    KrellNewOrderRec order;
    order.nBrokerID = kBroker;
    order.strAccountID = "ACC1";
    order.AssetID = kPetr;
    order.nKestroID = TLocalOrderID{5};
    order.nQtd = 100;
    KrellOrderHistoryListRec history;
    history.nBrokerID = kBroker;
    history.strAccountID = "ACC1";
    history.lstOrderToday = {TManagerWorld::ReportOf(order, TKrellOrderStatus::New, 0, 1)};
    // Passed as a copy, so the same record can be sent again under another account name.
    world.Manager->SafeAddOrderHistory(history);
    history.strAccountID = "unknown";
    world.Manager->SafeAddOrderHistory(history);
    world.Settle();
    // The host hears of both histories, though the second account is unknown; the manager makes no
    // account for it, as checked below.
    ASSERT_EQ(world.Host.Histories.size(), 2u);
    EXPECT_EQ(world.Host.Histories[0].at(0).strClOrdID, "S5");
    EXPECT_EQ(world.Host.Histories[0].at(0).strTitular, "Ana");
    EXPECT_TRUE(world.Manager->GetOrder("S5", TLocalOrderID::None));
    EXPECT_FALSE(world.Account("unknown"));
    EXPECT_TRUE(world.Manager->HasOpenOrders(false));
  });
}

// While the orders of the day come anew, an order is filled: its host hears of it, behind the older history.
TEST(RoutingManagerOrders, AreToldThoughTheirReportsWaitForAHistory) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    const auto answer = [&](std::vector<KrellOrderRec> orders, TReportEndType type) {
      KrellOrderHistoryListRec history;
      history.nBrokerID = kBroker;
      history.strAccountID = "ACC1";
      history.lstOrderToday = std::move(orders);
      history.ResultType = type;
      world.Manager->SafeAddOrderHistory(std::move(history));
      world.Settle();
    };
    // Two empty histories come before any order exists, so that the report of the order sent next
    // is not held up by the start.
    answer({}, TReportEndType::Final);
    answer({}, TReportEndType::ReplayFinal);
    ASSERT_TRUE(world.Manager->SendOrder(world.Order()));
    const auto sent = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    const KrellOrderRec accepted = TManagerWorld::ReportOf(sent.at(0), TKrellOrderStatus::New, 0, 1);
    world.Manager->SafeAddFullOrder(accepted);
    // This checksum does not fit the one order that the manager knows, so the orders of the day
    // are asked for anew and later reports have to wait.
    world.Manager->SafeAddOrderChecksum(
        {.nBrokerID = kBroker, .strAccount = "ACC1", .nChecksum = 1, .nOrderCount = 1});
    world.Settle();
    world.Host.All.clear();
    world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(sent[0], TKrellOrderStatus::Filled, 100, 2));
    world.Settle();
    EXPECT_EQ(world.Host.All, std::vector<std::string>()) << "held back";
    // The history still shows the order as New, older than the fill that waits. The fill must be
    // applied after it, or the order would fall back to New.
    answer({accepted}, TReportEndType::Final);
    // Notices of the position may come in between and are not the point here, so they are taken
    // out before the first and the last entry are compared.
    std::erase(world.Host.All, "position ACC1");
    EXPECT_EQ(world.Host.All.front(), "history ACC1");
    EXPECT_EQ(world.Host.All.back(), accepted.strClOrdID);
    EXPECT_EQ(world.Host.Orders.back().Status, TKrellOrderStatus::Filled);
  });
}

// Its end comes for all accounts of a broker at once. From then on the library knows until when it has heard
// of all orders.
TEST(RoutingManagerOrders, AreCompleteAtTheEndOfTheHistoryOfAll) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    const auto lastConsistent = [&] {
      // Each call moves the server's clock on by 0.01 of a day, a good 14 minutes, before the
      // broker is asked. The first call shows that the passing of time alone does not make the
      // orders complete.
      const auto now = MakeServerTimeMarker(DateTimeToServerTime(world.Manager->GetLastServerClock() + 0.01),
                                            CaptureTimeMarker());
      world.Report<WM_KRELL_ALIVE>(kBroker, now);
      world.Settle();
      return world.Manager->GetCorretoraByID(kBroker)->LastConsistent();
    };
    EXPECT_EQ(lastConsistent(), 0);
    // No account is named, since this end is meant for the whole broker.
    world.Manager->SafeAddOrderHistory(
        {.nBrokerID = kBroker, .ResultType = TReportEndType::OrderHistoryEndAll});
    world.Settle();
    EXPECT_GT(lastConsistent(), 0);
  });
}

// Without them the host would not see what its orders have done to its positions.
TEST(RoutingManagerOrders, BringPositionsAlongAfterARefusedLogin) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    // The login has sent requests of its own, which must not be counted below.
    world.Feed.Take();
    const auto asked = [&] {
      const auto letters = world.Feed.Take();
      // Counts the subscriptions since the last reading, because Take empties the feed.
      return std::ranges::count(letters, uint32_t{WM_KRELL_POSITION_SUBSCRIBE},
                                [](const auto& letter) { return letter.Message.id; });
    };
    KrellNewOrderRec order;
    order.nBrokerID = kBroker;
    order.strAccountID = "ACC1";
    order.nKestroID = TLocalOrderID{7};
    order.nQtd = 100;
    const auto report = [&](int64_t event) {
      world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(order, TKrellOrderStatus::New, 0, event));
      world.Settle();
    };
    report(1);
    EXPECT_EQ(asked(), 0);
    // The refusal comes after the accounts are known, so reports still find their account. The
    // next one asks for the position once, and the one after that must not ask again.
    world.Report<WM_KRELL_AUTH_RESULT>(kBroker,
                                       {TRoutingLoginType::WalletLogin, TRoutingLoginResult::LoginInvalid});
    report(2);
    EXPECT_EQ(asked(), 1);
    report(3);
    EXPECT_EQ(asked(), 0);
  });
}

// Closing a position that is not there, and cancelling: what leaves names the right order.
TEST(RoutingManagerOrders, AreCancelledByTheirId) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    ASSERT_TRUE(world.Manager->SendOrder(world.Order()));
    const auto sent = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(sent.at(0), TKrellOrderStatus::New, 0, 1));
    world.Settle();

    ZeroOrderRec zero;
    zero.AccDesc = TAccountDescription::Create(kBroker, "ACC1");
    zero.AssetID = kPetr;
    zero.strPassword = test::kPassword;
    zero.nParcQtd = -1;
    zero.dPrice = -1;
    TRoteamentoOrder* order = nullptr;
    // The order is accepted but not filled, so there is no position to close, and the refusal has
    // to give a reason.
    EXPECT_FALSE(world.Manager->ZeroPosition(zero, order));
    EXPECT_FALSE(LastError().empty());

    // With a change refused and a cancellation asked for twice, one leaves.
    g_RoutingSettings.ConfirmCancel = true;
    CancelOrderRec cancel{.AccDesc = zero.AccDesc,
                          .strClOrdID = "S" + IdToStr(sent[0].nKestroID),
                          .strPassword = test::kPassword};
    EXPECT_FALSE(world.Manager->SendCancel(cancel, false));
    EXPECT_EQ(LastError(), "Trade canceled by user");
    // The setting is shared by the whole process, so it is put back for the calls below and for
    // later tests.
    g_RoutingSettings.ConfirmCancel = false;
    EXPECT_TRUE(world.Manager->SendCancel(cancel, false));
    // Refused because the first cancellation is still on its way to the server.
    EXPECT_FALSE(world.Manager->SendCancel(cancel, true));
    const auto cancelled = world.Feed.Sent<KrellOrderCancelRec>(WM_KRELL_ORDER_CANCEL);
    ASSERT_EQ(cancelled.size(), 1u);
    EXPECT_EQ(cancelled[0].strClOrdID, cancel.strClOrdID);
  });
}

// Two brokers have given the same id. A change is checked against the order of the account that it names.
TEST(RoutingManagerOrders, AreThoseOfTheAccountThatIsNamed) {
  test::RunOnThread([] {
    TManagerWorld world;
    constexpr TBrokerID kOther{1001};
    for (const TBrokerID id : {kBroker, kOther}) {
      world.LogIn(id);
      KrellNewOrderRec order;
      order.nBrokerID = id;
      order.strAccountID = "ACC1";
      order.AssetID = kPetr;
      // The same local id makes both orders "S7" for the server. They differ in type: a stop order
      // at kBroker and a limit order at kOther.
      order.nKestroID = TLocalOrderID{7};
      order.nMessageID = TMessageID::None;
      order.TipoOrdem = id == kBroker ? TKrellOrderType::Stop : TKrellOrderType::Limit;
      order.dPrice = 30;
      order.nQtd = 100;
      world.Manager->SafeAddFullOrder(TManagerWorld::ReportOf(order, TKrellOrderStatus::New, 0, 1));
    }
    // Just kBroker forbids changes of stop orders. If the wrong one of the two were looked up, the
    // outcomes below would be exchanged.
    world.Report<WM_KRELL_BROKER_DESC>(kBroker,
                                       {.lstPermission = {{.bEditStop = false}}, .bOnlyPermiss = true});
    world.Settle();
    const auto change = [&](TBrokerID id, double price = 31) {
      const TRoutingGuard guard(g_RoutingLock);
      ChangeOrderRec request;
      request.AccDesc = TAccountDescription::Create(id, "ACC1");
      request.strClOrdID = "S7";
      request.strPassword = test::kPassword;
      request.dNewPrice = price;
      // Apart from the price, -1 leaves the values of the order as they are.
      request.dNewStopPrice = request.dtNewDate = -1;
      request.nNewQtd = request.nNewMaxFloor = -1;
      return world.Manager->SendOrderChange(request, true);
    };
    // A price of 3,000,000,000 for 100 pieces is far above what an order may be worth; at 31 the
    // worth is 3,100 and the change passes.
    EXPECT_FALSE(change(kOther, 3e9)) << "for 100 of them";
    EXPECT_TRUE(change(kOther)) << LastError();
    EXPECT_FALSE(change(kBroker));
    EXPECT_EQ(LastError(), "Changes in this order are not supported by the broker");
  });
}

// ---- Subscribers

struct TSubscriber final : IBackOfficeNotifiable {
  using TRunner = std::function<void(TSubscriber&)>;
  // The string is shared by reference, so subscribers that write to the same one show the order in
  // which they were told.
  TSubscriber(std::string name, std::string& told, TRunner run = {})
      : strName(std::move(name)), strTold(told), Run(std::move(run)) {}
  void PositionChange(TCorretora&, TRoteamentoAccount&, TRoteamentoBasicAsset*) override {
    // The name is written before Run, so a subscriber that throws or leaves is still seen in that
    // round.
    strTold += strName;
    if (Run) Run(*this);
  }
  void BackOfficeMsgResult(TCorretora&, TRoteamentoAccount*, const KrellBackOfficeMsgResultRec&) override {}
  void AccountInfoChange(TCorretora&, TRoteamentoAccount&) override {}
  void NotaCorretagem(TCorretora&, TRoteamentoAccount&, const KrellNotasReturnRec&) override {}
  void NotasList(TCorretora&, TRoteamentoAccount&, const KrellNotasListReturnRec&) override {}
  void ExtratoCC(TCorretora&, TRoteamentoAccount&, const KrellExtratoCCReturnRec&) override {}
  void FinancialBalance(TCorretora&, TRoteamentoAccount&, const KrellBalanceReturnRec&) override {}
  void PrevisaoProventos(TCorretora&, TRoteamentoAccount&, const KrellProventosReturnRec&) override {}
  void RelatorioCorretagem(TCorretora&, const KrellCorretagemReturnRec&) override {}

  std::string strName;
  std::string& strTold;
  TRunner Run;
};

// The last to come is told first; one that throws is told no more, and one that leaves hides nobody.
TEST(RoutingSubscribers, MayThrowAndLeaveWhileTheyAreTold) {
  test::RunOnThread([] {
    TManagerWorld world;
    world.LogIn();
    TRoutingSubscribers& subscribers = world.Manager->Subscribers();
    std::string told;
    // The two in the middle cause the trouble: b throws and c removes itself during its own call,
    // while a and d on either side show whether the round goes on.
    TSubscriber a("a", told), b("b", told, [](TSubscriber&) { throw std::runtime_error("b"); }),
        c("c", told, [&](TSubscriber&self) { subscribers.RemoveBackOfficeSubscriber(&self); }), d("d", told);
    for (TSubscriber* const each : {&a, &b, &c, &d}) subscribers.AddBackOfficeSubscriber(each);
    const auto tell = [&] {
      told.clear();
      subscribers.NotifyPositionChange(*world.Manager->GetCorretoraByID(kBroker), *world.Account());
      return told;
    };
    // They were added from a to d and are told from d to a. After c has left and b has thrown, a
    // must still get its turn; in the second round both are gone and "da" remains.
    EXPECT_EQ(tell(), "dcba");
    EXPECT_EQ(tell(), "da");
  });
}

}  // namespace
}  // namespace kestro
