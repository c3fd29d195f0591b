/*
 * Checks which orders and cancellations leave the routing manager when it is asked to close or
 * turn a position, to trade for an amount of money, or to act for a wallet. The tests log in, feed
 * positions and order reports into the manager, call Settle so that these are worked off, and then
 * read the messages collected by the feed. Reading takes messages away, so a count covers what was
 * sent since the last reading. A closing that has to wait for cancellations is kept with the
 * position and goes out when a later report ends the orders. The last error, the wallet manager
 * and the answer time are shared by the whole process.
 */
#include <filesystem>

#include "records/WalletCodes.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/positions/RoteamentoAccountAssetU.h"
#include "support/IdleRouting.h"
#include "support/PositionAge.h"
#include "support/Support.h"

// Orders for whole positions, for amounts of money and for wallets, as the routing manager sends them.
namespace kestro {
namespace {

using test::kBroker;
using test::kPetr;
using test::TManagerWorld;
using enum TKrellOrderStatus;

std::string LastError() { return TKestroAPIPersistent::LastRoutingError(); }

// Asks for everything held: with a quantity of -1, 300 shares give an order for 300. The side is
// left Unknown because it follows from the position, so that what was bought is sold.
ZeroOrderRec Zero(const TAssetIdentifier& asset = kPetr) {
  ZeroOrderRec zero;
  zero.AccDesc = TAccountDescription::Create(kBroker, "ACC1");
  zero.AssetID = asset;
  zero.strPassword = test::kPassword;
  zero.nParcQtd = zero.dPrice = -1;
  zero.bosSide = TKrellOrderSide::Unknown;
  zero.ptPositionType = TPositionType::ptUndefined;
  return zero;
}

// Tells the manager of a bought position as the server would. Each call draws a new Age, by which
// a later position or report can be told from an earlier one. A quantity of 0 stands for an
// account that holds nothing.
void Hold(TManagerWorld& world, const TAssetIdentifier& asset, int64_t quantity) {
  AccountOpenPositionRec position;
  position.nBrokerID = kBroker;
  position.strAccountID = "ACC1";
  position.AssetID = asset;
  // Both views get the same figure, so a test needn't care which of them an order goes by.
  position.apIntraday = position.apConsolidated = {TKrellOrderSide::Buy, quantity, 10};
  position.bHasYeasterdayCons = true;
  position.dtPositionDate = 45'000;
  position.Age = test::NextPositionAge();
  world.AnswerWithoutOrders();
  world.Manager->SafeAddOpenPosition(position);
  world.Settle();
}

// An account that holds shares, and an order of it that works.
struct TTrader final : TManagerWorld {
  // The position comes before the order. Reading the order here also takes it out of the feed, so
  // that NewOrders later shows just what followed it.
  explicit TTrader(int64_t held = 300) {
    LogIn();
    Hold(*this, kPetr, held);
    EXPECT_TRUE(Manager->SendOrder(Order())) << LastError();
    Working = NewOrders().at(0);
  }
  std::vector<KrellNewOrderRec> NewOrders() { return Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER); }
  // Reports on the order in Working and returns the report, from which tests take the server's
  // name for the order. The event number grows with each call, so no two reports of one trader
  // share it.
  KrellOrderRec Tell(TKrellOrderStatus status, int64_t traded = 0) {
    KrellOrderRec report = ReportOf(Working, status, traded, ++m_nEvent);
    Manager->SafeAddFullOrder(report);
    Settle();
    return report;
  }
  // True means that the wish was accepted, not that a closing order exists. That one goes out
  // after the cancellation, so no order is handed back in either case.
  bool CancelThenClose() {
    TRoteamentoOrder* order = nullptr;
    const bool isDone = Manager->CancelThenZeroPosition(Zero(), order);
    EXPECT_FALSE(order);
    return isDone;
  }

  // The order as it was sent, from which Tell makes its reports.
  KrellNewOrderRec Working;

 private:
  int64_t m_nEvent = 0;
};

// What is closed must not be bought or sold by an order that still works.
TEST(RoutingPositionOrders, CloseOnceTheOrdersOfTheAssetAreCancelled) {
  test::RunOnThread([] {
    TTrader trader;
    const KrellOrderRec working = trader.Tell(New);
    // Same asset and account, but another hedge. It gets its own name and IDs so that it counts as
    // a second order instead of an update of the first.
    KrellOrderRec ofAnotherHedge = working;
    ofAnotherHedge.nHedgeID = 1;
    ofAnotherHedge.strClOrdID = "HEDGE";
    ofAnotherHedge.nKestroID = TLocalOrderID{5};
    ofAnotherHedge.nMessageID = TMessageID::None;
    trader.Manager->SafeAddFullOrder(ofAnotherHedge);
    trader.Settle();

    EXPECT_TRUE(trader.CancelThenClose()) << LastError();
    // The first wish still waits for its cancellation. A second one accepted now could sell the
    // 300 shares twice.
    EXPECT_FALSE(trader.CancelThenClose()) << "it is under way";
    const auto cancels = trader.Feed.Sent<KrellOrderCancelRec>(WM_KRELL_ORDER_CANCEL);
    // One cancellation for two working orders: the one of hedge 1 is left alone.
    ASSERT_EQ(cancels.size(), 1u);
    EXPECT_EQ(cancels[0].strClOrdID, working.strClOrdID);

    trader.Tell(Canceled);
    // The report of the cancellation sets off the closing. 300 bought shares become a sale of 300,
    // marked as a full closing because nothing stays behind.
    const auto closing = trader.NewOrders();
    ASSERT_EQ(closing.size(), 1u) << LastError();
    EXPECT_EQ(closing[0].Side, TKrellOrderSide::Sell);
    EXPECT_EQ(closing[0].nQtd, 300);
    EXPECT_EQ(closing[0].octZero, TKrellClosingType::FullClosing);
  });
}

// Nobody hears that there is nothing to close when there were orders to cancel.
TEST(RoutingPositionOrders, SayWhatThereWasToDoWhenNothingIsHeld) {
  test::RunOnThread([] {
    // Nothing held, but one order at work, so there is something to cancel and nothing to close.
    TTrader trader(0);
    trader.Tell(New);
    // A mark that any later error would overwrite. It has to be still there after the cancellation
    // has come in.
    TKestroAPIPersistent::SetLastRoutingError("none");
    EXPECT_TRUE(trader.CancelThenClose()) << LastError();
    trader.Tell(Canceled);
    EXPECT_EQ(LastError(), "none");
    // Now neither orders nor a position are left, and the caller is told at once. ZeroPosition,
    // which doesn't look for orders to cancel, words it differently.
    EXPECT_FALSE(trader.CancelThenClose());
    EXPECT_EQ(LastError(), "There are no open orders or positions for this asset");
    TRoteamentoOrder* order = nullptr;
    EXPECT_FALSE(trader.Manager->ZeroPosition(Zero(), order));
    EXPECT_EQ(LastError(), "There is no position for this asset");
  });
}

// When the server refuses to cancel one of them, nothing follows, even if it ends later.
TEST(RoutingPositionOrders, TurnOnceTheOrdersOfTheAssetAreCancelled) {
  test::RunOnThread([] {
    for (const bool isRefused : {false, true}) {
      SCOPED_TRACE(isRefused);
      // Both rounds use the same account and order, so nothing that the first left on disk may
      // reach the second.
      std::filesystem::remove_all(test::HomeFolder() + "/roteamento");
      TTrader trader;
      const std::string id = trader.Tell(New).strClOrdID;
      ASSERT_TRUE(trader.Manager->SendCancel(
          {.AccDesc = Zero().AccDesc, .strClOrdID = id, .strPassword = test::kPassword}, true));
      // Kept for its message ID, by which the refusal further down is matched to this
      // cancellation.
      const auto cancel = trader.Feed.Sent<KrellOrderCancelRec>(WM_KRELL_ORDER_CANCEL).at(0);
      TRoteamentoAccountAsset* const position = trader.Account()->GetPositionAsset(kPetr, 0);
      // Sets up by hand what a cancel-then-turn needs: first the order whose end is awaited, then
      // the order to send after it.
      position->AddToPendingCancelResponse(id);
      position->SetPendingOrder(ReverseOrderRec{.AccDesc = Zero().AccDesc,
                                                .strSenha = test::kPassword,
                                                .AssetID = kPetr,
                                                .nParcQtd = -1,
                                                .ptPositionType = TPositionType::ptUndefined});
      if (isRefused) {
        // The refusal drops the waiting order for good, so the Canceled reports that follow find
        // nothing to send.
        trader.Account()->NewMessageResult({.nBrokerID = kBroker,
                                            .nMessageID = cancel.nMessageID,
                                            .ResultCode = TOrderEventStatus::RejectedMarket,
                                            .strClOrdID = id});
      }
      trader.Tell(Canceled);
      // The same end told twice must not turn the position twice.
      trader.Tell(Canceled);
      const auto turning = trader.NewOrders();
      ASSERT_EQ(turning.size(), isRefused ? 0u : 1u) << LastError();
      if (isRefused) continue;
      EXPECT_EQ(turning[0].Side, TKrellOrderSide::Sell);
      // 300 to close what is held and 300 more to hold as much on the other side.
      EXPECT_EQ(turning[0].nQtd, 600);
    }
  });
}

// It is cancelled as soon as the server has named it, which is no answer yet.
TEST(RoutingPositionOrders, CloseOnceAnOrderIsCancelledThatHadNoNameYet) {
  test::RunOnThread([] {
    TTrader trader;
    // Accepted although no report has come yet, so there is no server's name to cancel the order
    // by.
    ASSERT_TRUE(trader.CancelThenClose()) << LastError();
    trader.Tell(New);
    // The New report supplies the name and lets the cancellation go. Were it taken for the awaited
    // answer, the closing would leave while the order still works.
    EXPECT_TRUE(trader.NewOrders().empty());
    trader.Tell(Canceled);
    EXPECT_EQ(trader.NewOrders().size(), 1u) << LastError();
  });
}

// The broker is away. What was refused doesn't happen later either.
TEST(RoutingPositionOrders, LeaveNoWishBehindWhenTheyAreRefused) {
  test::RunOnThread([] {
    TTrader trader;
    const auto connect = [&](TBrokerConnectionState state) {
      trader.Report<WM_KRELL_CONNECTION_STATE>(kBroker, {kBroker, state, 3});
      trader.Settle();
    };
    // Partly filled, so the order still works and there would be something to cancel.
    trader.Tell(PartiallyFilled, 10);
    connect(TBrokerConnectionState::hcsBrokerDisconnected);
    EXPECT_FALSE(trader.CancelThenClose());
    EXPECT_EQ(LastError(), "No broker connection");
    connect(TBrokerConnectionState::hcsBrokerConnected);
    // With a position and a connection again, a wish left over from the refusal would have all it
    // needs to be carried out.
    Hold(trader, kPetr, 300);
    // Drops whatever the new connection caused to be sent, so that the check below sees just the
    // effect of the next report.
    trader.Feed.Take();
    trader.Tell(PartiallyFilled, 20);
    EXPECT_TRUE(trader.NewOrders().empty());
  });
}

// Its cancellation got lost with the line, and no list says what became of it. The order ends much later.
TEST(RoutingPositionOrders, CloseNothingForWhatWasWantedBeforeTheLineWasLost) {
  test::RunOnThread([] {
    TTrader trader;
    trader.Tell(New);
    ASSERT_TRUE(trader.CancelThenClose()) << LastError();
    // With no time allowed for an answer, the cancellation counts as overdue at once and the test
    // needn't wait.
    TRoteamentoBasicPosition::AnswerTime = std::chrono::milliseconds(0);
    // The line goes and comes back. In between, the wish to close has to be given up.
    for (const auto state :
         {TBrokerConnectionState::hcsDisconnected, TBrokerConnectionState::hcsBrokerConnected}) {
      trader.Report<WM_KRELL_CONNECTION_STATE>(kBroker, {kBroker, state, 3});
      trader.Settle();
    }
    trader.Feed.Take();
    // The late end of the order would have set off the closing, had the wish outlived the line.
    trader.Tell(Canceled);
    EXPECT_TRUE(trader.NewOrders().empty());
    TRoteamentoOrder* order = nullptr;
    // A forgotten wish doesn't block a new one either. Had it still been pending, this would be
    // refused as under way.
    EXPECT_TRUE(trader.Manager->ZeroPosition(Zero(), order)) << LastError();
  });
}

// The server holds odd lots with the whole ones.
TEST(RoutingPositionOrders, CloseAndTurnOddLotsUnderTheNameOfTheWholeOnes) {
  test::RunOnThread([] {
    TManagerWorld world;
    const TAssetIdentifier odd{"PETR4F", 'B', 0};
    // The subtype makes PETR4F the odd lot of PETR4. It is described before the position comes, so
    // both names lead to one position from the start.
    world.Market.Describe({.AssetID = odd, .ssSecuritySubType = TSecuritySubType::Fractionary});
    world.LogIn();
    Hold(world, kPetr, 7);
    TRoteamentoOrder* order = nullptr;
    EXPECT_TRUE(world.Manager->ZeroPosition(Zero(odd), order)) << LastError();
    const auto sent = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(sent.size(), 1u);
    // Asked for as PETR4F, held and sent as PETR4, with the odd quantity of 7 unchanged.
    EXPECT_EQ(sent[0].AssetID, kPetr);
    EXPECT_EQ(sent[0].nQtd, 7);

    // A fresh pair, since the order that closes PETR4 is still at work and would get in the way.
    const TAssetIdentifier whole{"VALE3", 'B', 0}, part{"VALE3F", 'B', 0};
    world.Market.Describe({.AssetID = part, .ssSecuritySubType = TSecuritySubType::Fractionary});
    Hold(world, whole, 7);
    ReverseOrderRec reverse;
    reverse.AccDesc = Zero().AccDesc;
    reverse.AssetID = part;
    reverse.strSenha = test::kPassword;
    reverse.nParcQtd = -1;
    reverse.ptPositionType = TPositionType::ptUndefined;
    EXPECT_TRUE(world.Manager->ReversePosition(reverse)) << LastError();
    const auto turned = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(turned.size(), 1u);
    EXPECT_EQ(turned[0].AssetID, whole);
    // 7 to close and 7 to sell anew.
    EXPECT_EQ(turned[0].nQtd, 14);
  });
}

// The order that closes either of them closes what they have in common.
TEST(RoutingPositionOrders, CloseOnceWhatTurnsOutToBeOnePosition) {
  test::RunOnThread([] {
    for (const bool isOddNewer : {false, true}) {
      SCOPED_TRACE(isOddNewer);
      std::filesystem::remove_all(test::HomeFolder() + "/roteamento");
      TManagerWorld world;
      const TAssetIdentifier odd{isOddNewer ? "VALE3F" : "PETR4F", 'B', 0},
          whole{isOddNewer ? "VALE3" : "PETR4", 'B', 0};
      world.LogIn();
      // Nothing says yet that the two names belong together, so two positions arise: an older one
      // of 7 and a newer one of 5. The rounds differ in which name has the newer.
      Hold(world, isOddNewer ? whole : odd, 7);
      Hold(world, isOddNewer ? odd : whole, 5);
      TRoteamentoOrder* order = nullptr;
      // Closes the odd lot alone, for 7 in the first round and 5 in the second.
      ASSERT_TRUE(world.Manager->ZeroPosition(Zero(odd), order)) << LastError();
      const auto closing = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER).at(0);
      KrellOrderRec report = TManagerWorld::ReportOf(closing, TKrellOrderStatus::PartiallyFilled, 2, 1);
      // Newer than both positions, so the 2 traded are contained in neither and must still be
      // taken off.
      report.Age = test::NextPositionAge();
      world.Manager->SafeAddFullOrder(report);
      world.Settle();

      // From here on the names mean one asset, and the two positions have to be merged while the
      // order works.
      world.Market.Describe({.AssetID = odd, .ssSecuritySubType = TSecuritySubType::Fractionary});
      world.Settle();
      const TRoteamentoBasicAsset* const held = world.Account()->GetPositionAsset(whole, 0);
      ASSERT_TRUE(held);
      EXPECT_EQ(world.Account()->GetPositionAsset(odd, 0), held);
      // The newer position wins and the two aren't added up: 5, not 12. Less the 2 traded since, 3
      // are held.
      EXPECT_EQ(held->GetQtdOpenPosition(TPositionType::ptConsolidated), 5) << "the last word";
      EXPECT_EQ(held->GetQtdHeld(TPositionType::ptConsolidated), 3);
      // The order was sent for the odd lot, yet it has to block a closing under the whole name as
      // well.
      EXPECT_FALSE(world.Manager->ZeroPosition(Zero(whole), order)) << "it is being closed";
    }
  });
}

// ---- Crypto currencies, whose server tells the least amount and the lot

const TAssetIdentifier kCoin{"BTC/USDT", 'Q', 0};

// Logs in, allows market and limit orders, and describes the coin. Quantities are whole numbers of
// 0.0001 coin, so at a price of 50,000 one unit is worth 5 USDT and the least amount of 10 takes
// two. A lot is 10 units.
void TradeCoins(TManagerWorld& world) {
  world.LogIn();
  world.Report<WM_KRELL_BROKER_DESC>(
      kBroker, {.lstPermission = {{.arOrderType = {TKrellOrderType::Market, TKrellOrderType::Limit},
                                   .PermissionGroup = TBrokerPermissionGroup::bpgOthers}},
                .bOnlyPermiss = true});
  world.Settle();
  world.Market.Describe({.AssetID = kCoin,
                         .nLote = 10,
                         .nTickSizeDenominator = 2,
                         .dMinOrderIncrement = 0.01,
                         .nQtdDigits = 4,
                         .dQtdIncrement = 0.0001,
                         .dMinNotional = 10});
  world.Market.SetPrice(kCoin, 50'000);
}

// Until its ticker is known it is taken for a coin.
TEST(RoutingPositionOrders, CloseADatedFutureOnceThoughItBecomesKnownMeanwhile) {
  test::RunOnThread([] {
    TManagerWorld world;
    TradeCoins(world);
    const TAssetIdentifier future{"BTCUSD-240628", 'Q', 0};
    Hold(world, future, 5'000);
    ZeroOrderRec zero = Zero(future);
    zero.dPrice = 50'000;
    TRoteamentoOrder* order = nullptr;
    ASSERT_TRUE(world.Manager->ZeroPosition(zero, order)) << LastError();
    // Shows that the position is kept under another name than the one asked for, which makes the
    // renaming below matter.
    ASSERT_NE(world.Account()->GetPositionAsset(future, 0)->AssetID(), future);

    // The description gives the position its own name. Quantity and closing order have to move
    // along with it, or a second closing would be let through.
    world.Market.Describe({.AssetID = future, .ctCryptoType = TCryptoType::ctFutures});
    world.Settle();
    const TRoteamentoBasicAsset* const held = world.Account()->GetPositionAsset(future, 0);
    ASSERT_TRUE(held);
    EXPECT_EQ(held->AssetID(), future);
    EXPECT_EQ(held->GetQtdHeld(TPositionType::ptConsolidated), 5'000);
    EXPECT_FALSE(world.Manager->ZeroPosition(zero, order)) << "it is being closed";
  });
}

TEST(RoutingPositionOrders, MarketOrdersForCoinsAreWorthEnough) {
  test::RunOnThread([] {
    TManagerWorld world;
    TradeCoins(world);
    // Returns the quantity that went out, or 0 if the order was refused. A financial order carries
    // a price, from which its amount of money follows; a plain one has -1.
    const auto send = [&](int64_t quantity, bool isFinancial = false) {
      SendOrderRec order = world.Order(quantity);
      order.AssetID = kCoin;
      order.TipoOrdem = TKrellOrderType::Market;
      order.dPrice = isFinancial ? 50'000 : -1;
      order.bIsFinancial = isFinancial;
      world.Manager->SendOrder(std::move(order));
      const auto sent = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
      return sent.empty() ? 0 : sent[0].nQtd;
    };
    EXPECT_EQ(send(1), 0) << "5 USDT";
    EXPECT_NE(LastError().find("10"), std::string::npos) << LastError();
    // Exactly 10 USDT is enough: the limit itself is allowed.
    EXPECT_EQ(send(2), 2);
    // 20 units at 50,000 are 100 USDT, but without a sell price in the book the amount can't be
    // turned into a quantity.
    EXPECT_EQ(send(20, true), 0) << "nobody sells";
    EXPECT_EQ(LastError(), "Unable to complete trade");
    // Twice as dear, half as many
    world.Market.Asset(kCoin).GetQuote().Add(TinyBookAggregatedData{
        .dBuyPrice = 25'000, .bHasBuy = true, .dSellPrice = 100'000, .bHasSell = true});
    world.Settle();
    // 100 USDT at the sell price of 100,000 buy 0.001 coin, which is 10 units. The buy price of
    // 25,000 would have given 40.
    EXPECT_EQ(send(20, true), 10);
  });
}

TEST(RoutingPositionOrders, CoinsAreClosedInWholeLots) {
  test::RunOnThread([] {
    TManagerWorld world;
    TradeCoins(world);
    Hold(world, kCoin, 27);
    TRoteamentoOrder* order = nullptr;
    EXPECT_TRUE(world.Manager->ZeroPosition(Zero(kCoin), order)) << LastError();
    const auto sent = world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(sent.size(), 1u);
    // 27 units hold two whole lots of 10. The other 7 stay, which is why the closing is marked as
    // partial.
    EXPECT_EQ(sent[0].nQtd, 20);
    EXPECT_EQ(sent[0].octZero, TKrellClosingType::SwingPartialClosing);
  });
}

// ---- Wallets. One that follows another sends nothing of its own.

struct TFollowers final : test::TIdleWalletManager {
  TWalletType GetWalletType(const TAccountDescription& AccDesc) override {
    return AccDesc.nWalletID == 5 ? TWalletType::SignalFollower : TWalletType::UnknownWallet;
  }
};

TEST(RoutingPositionOrders, WalletsThatFollowOthersSendNothing) {
  test::RunOnThread([] {
    TManagerWorld world;
    TFollowers wallets;
    g_WalletManager = &wallets;
    world.LogIn();
    // An order the manager didn't send itself and learns of from a report. It is needed so that
    // there is something to change and to cancel.
    KrellNewOrderRec copied;
    copied.nBrokerID = kBroker;
    copied.strAccountID = "ACC1";
    copied.AssetID = kPetr;
    copied.nKestroID = TLocalOrderID{7};
    copied.dPrice = 30;
    copied.nQtd = 100;
    KrellOrderRec report = TManagerWorld::ReportOf(copied, TKrellOrderStatus::New, 0, 1);
    report.nWalletID = 5;
    world.Manager->SafeAddFullOrder(report);
    world.Settle();
    // Empties the feed, so that the check at the end speaks of the refused requests alone.
    world.Feed.Take();

    const TAccountDescription follower = TAccountDescription::Create(kBroker, "ACC1", {}, 5);
    SendOrderRec order = world.Order();
    order.AccDesc = follower;
    ZeroOrderRec zero = Zero();
    zero.AccDesc = follower;
    // Neither this nor the cancellation names wallet 5. It is the order S7 that belongs to it, so
    // the refusal has to go by the order and not by the account given.
    ChangeOrderRec change{.AccDesc = TAccountDescription::Create(kBroker, "ACC1"),
                          .strPassword = test::kPassword,
                          .strClOrdID = "S7",
                          .dNewPrice = 31,
                          .dNewStopPrice = -1,
                          .nNewQtd = -1,
                          .nNewMaxFloor = -1,
                          .dtNewDate = -1};
    const CancelOrderRec cancel{
        .AccDesc = change.AccDesc, .strClOrdID = "S7", .strPassword = test::kPassword};
    TRoteamentoOrder* closing = nullptr;
    EXPECT_FALSE(world.Manager->SendOrder(order));
    // Position 0 means that the error begins with this text; more may follow it.
    EXPECT_EQ(LastError().find("This wallet doesnt allow you to send orders."), 0u) << LastError();
    EXPECT_FALSE(world.Manager->ZeroPosition(zero, closing));
    EXPECT_FALSE(world.Manager->SendCancel(cancel, true));
    EXPECT_FALSE(world.Manager->SendOrderChange(change, true));
    EXPECT_FALSE(world.Manager->CancelAllOrders(follower, test::kPassword, {}, nullptr));
    EXPECT_TRUE(world.Feed.Take().empty());
    // The wallet manager is a local of this test, so the global pointer must not outlive it.
    g_WalletManager = nullptr;
  });
}

// Others copy what these do: only what their strategy names.
struct TLeaders final : test::TIdleWalletManager {
  TWalletType GetWalletType(const TAccountDescription&) override { return TWalletType::SignalMAM; }
  bool IsAllowedAsset(const TAccountDescription&, const TAssetIdentifier& AssetID, std::string&) override {
    return AssetID == kPetr;
  }
};

TEST(RoutingPositionOrders, WalletsThatLeadOthersTradeWhatTheyAreMeantFor) {
  test::RunOnThread([] {
    TManagerWorld world;
    TLeaders wallets;
    g_WalletManager = &wallets;
    world.LogIn();
    // Wallets have a service of their own at the broker, with its own connection state, which is
    // set to connected before the first order.
    world.Manager->GetCorretoraByID(kBroker)->ChangeServiceState(TBrokerConnectionService::csWallet,
                                                                 TBrokerConnectionState::hcsBrokerConnected);
    SendOrderRec order = world.Order();
    order.AccDesc = TAccountDescription::Create(kBroker, "ACC1", {}, 5);
    EXPECT_TRUE(world.Manager->SendOrder(order)) << LastError();
    // Nothing but the ticker changes, so the refusal is due to the asset.
    order.AssetID.strTicker = "VALE3";
    EXPECT_FALSE(world.Manager->SendOrder(order));
    EXPECT_EQ(world.Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER).size(), 1u);
    g_WalletManager = nullptr;
  });
}

}  // namespace
}  // namespace kestro
