/*
 * Drives the wallet manager, the routing manager and copy trading together and checks what they
 * send to the server and whom they tell. A test puts positions, wallets or prices in place, lets
 * the posted messages be handled with Settle, empties the feed with Take, acts, and reads the
 * records sent since. Most state belongs to the world of the test, but the handles and the routing
 * lock are global. Without Settle a check may run before the message it depends on, and without
 * Take it would count records of an earlier step.
 */
#include <thread>

#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "records/NoticeRecords.h"
#include "records/WalletRecords.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "wallets/RoteamentoWalletAssetU.h"
#include "wallets/WalletWorld.h"

namespace kestro {
namespace {

using namespace test;
using enum TWalletType;
using WalletTransfers = TWalletWorld;

// Shares go from one part of an account to another without an order, and never more than there are.
TEST(WalletTransfer, MovesOnlyWhatIsThere) {
  test::RunOnThread([] {
    test::TManagerWorld world;
    CreateWalletManager();
    auto& manager = *static_cast<TWalletManager*>(g_WalletManager.load());
    world.LogIn();
    SafePostMessage(world.Manager->GetHandle(), WM_WALLET_CONNECTION_STATE, IdValue(kBroker),
                    static_cast<int64_t>(TBrokerConnectionState::hcsBrokerConnected));
    const SubAccountDesc sub{.strAccountID = "ACC1", .strSubAccountID = "S", .bValid = true};
    world.Report<WM_KRELL_SUBACCOUNT_LIST_RETURN>(kBroker, {kBroker, "ACC1", {sub}});
    WalletHistoryListRec list{.nBrokerID = kBroker, .strAccountID = "ACC1"};
    // Wallets 1 and 2 lie in the account itself, wallet 3 in its sub-account S. This decides whose
    // shares count against the account further down.
    for (const int64_t id : {1, 2, 3}) {
      TNewWallet& wallet = list.lstWallets.emplace_back();
      wallet.nWalletID = id;
      wallet.nBrokerID = kBroker;
      wallet.strAccountID = "ACC1";
      if (id == 3) wallet.strSubAccountID = "S";
    }
    manager.SafeAddWalletHistoryFull(std::move(list));
    world.Settle();
    {
      // Held while the positions are filled in directly and the transfers are asked for, and
      // released at the end of this block, before the manager is destroyed.
      const TRoutingGuard guard(g_RoutingLock);
      const auto hold = [](TRoteamentoBasicPosition& position, int64_t quantity) {
        AccountOpenPositionRec open{.AssetID = kPetr};
        // Both views of the position get the same 38.5, which must come back as the price of the
        // first transfer.
        open.apConsolidated = open.apIntraday = {TKrellOrderSide::Buy, quantity, 38.5};
        position.UpdateOpenPosition(open);
      };
      hold(*world.Account()->Position(), 150);
      hold(*manager.FindOwnWallet(1), 50);
      hold(*manager.FindOwnWallet(2), 30);
      hold(*manager.FindOwnWallet(3), 40);  // of what the sub-account has

      const auto part = [](int64_t id) { return TAccountDescription::Create(kBroker, "ACC1", "", id); };
      const auto move = [&](const TAccountDescription& from, const TAccountDescription& to,
                            int64_t quantity) {
        return manager.SendTransferWalletAsset(from, to, kPetr, quantity, TKrellOrderSide::Buy);
      };
      // The account has 150, wallets 1 and 2 hold 50 and 30, so 150 - 50 - 30 = 70 belong to none.
      // The 40 of wallet 3 are not taken off, or only 30 would be left.
      EXPECT_TRUE(move(part(0), part(1), 70)) << "what belongs to no wallet";
      EXPECT_FALSE(move(part(0), part(1), 71));
      EXPECT_TRUE(move(part(1), part(2), 50));
      // The 70 just sent to wallet 1 do not count yet. If they did, it would have 120 and 51 would
      // pass.
      EXPECT_FALSE(move(part(1), part(2), 51));
      EXPECT_FALSE(move(part(1), part(2), 0));
      EXPECT_FALSE(move(part(1), part(2), -5));
      // A transfer needs two different wallets, and the next line shows that both must be of the
      // same account.
      EXPECT_FALSE(move(part(1), part(1), 5));
      EXPECT_FALSE(move(part(1), TAccountDescription::Create(kBroker, "ACC2", "", 2), 5));
    }
    // Only the two accepted moves may have left a record; a refusal must send nothing at all.
    const auto sent = world.Feed.Sent<TransferWalletAssetRec>(WM_WALLET_TRANSFER_ASSET);
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_EQ(sent[0].nWalletReceiverID, 1);
    EXPECT_EQ(sent[0].nQtd, 70);
    EXPECT_EQ(sent[0].dPrice, 38.5);
    EXPECT_EQ(sent[1].nWalletSenderID, 1);
    EXPECT_EQ(sent[1].nWalletReceiverID, 2);
    DestroyWalletManager();
  });
}

TEST_F(WalletTransfers, TellLongFromShort) {
  // Quantities are signed, negative for short. From wallet 0 only the rest may go that no wallet
  // holds: -150 - (-80) = -70 lets 70 pass and 71 not, while 50 - 80 = -30 is short and gives
  // nothing to a buy of 30. From a wallet of its own the limit is what it holds, here 80. The last
  // row differs from an accepted one just in the sub-account of the receiver, and that is enough
  // to refuse it.
  struct {
    int64_t nAccount, nGeneral, nOwn;
    TAccountDescription From, To;
    int64_t nQtd;
    bool bSent;
  } const cases[] = {
      {50, 0, 80, Wallet(0), Wallet(kGeneral), 30, false},  // the wallets have more than the account
      {-150, 0, -80, Wallet(0), Wallet(kGeneral), 70, true},
      {-150, 0, -80, Wallet(0), Wallet(kGeneral), 71, false},
      {0, 0, -80, Wallet(kOwn), Wallet(kGeneral), 80, true},
      {0, 0, -80, Wallet(kOwn), Wallet(kGeneral), 81, false},
      {0, 0, -80, Wallet(kOwn), TAccountDescription::Create(kBroker, "ACC1", "S", kGeneral), 80, false},
  };
  Run([&] {
    for (const auto& row : cases) {
      // The difference of the pointers is the index of the row, so a failure names the case it
      // belongs to.
      SCOPED_TRACE(&row - cases);
      Hold(0, row.nAccount);
      Hold(kGeneral, row.nGeneral);
      // The price differs from the 10 expected of the account, so the check below can tell from
      // whose position the price of the transfer was taken.
      Hold(kOwn, row.nOwn, 12.5);
      World->Feed.Take();
      // The side follows the position that is moved, so a short one moves as Sell. In the first
      // row both are long, and the refusal comes from the quantity.
      const bool isShort = row.nAccount < 0 || row.nOwn < 0;
      const TKrellOrderSide side = isShort ? TKrellOrderSide::Sell : TKrellOrderSide::Buy;
      EXPECT_EQ(Manager->SendTransferWalletAsset(row.From, row.To, kPetr, row.nQtd, side), row.bSent);
      const auto sent = World->Feed.Sent<TransferWalletAssetRec>(WM_WALLET_TRANSFER_ASSET);
      ASSERT_EQ(sent.size(), row.bSent ? 1u : 0u);
      // A refused row has sent nothing, so there is no sent[0] to look at.
      if (!row.bSent) continue;
      EXPECT_EQ(sent[0].nQtd, row.nQtd);
      EXPECT_EQ(sent[0].Side, side);
      EXPECT_EQ(sent[0].dPrice, row.From.nWalletID == 0 ? 10 : 12.5);
      EXPECT_EQ(sent[0].nWalletSenderID, row.From.nWalletID);
      EXPECT_EQ(sent[0].nWalletReceiverID, row.To.nWalletID);
    }
  });
}

// A wallet whose position is the opposite of the general one's is closed without a trade. Only accounts that
// copy its orders need one.
TEST_F(WalletTransfers, CloseAPositionWithoutAnOrder) {
  Run([&] {
    // Sets the general wallet to 100 short and the given one to 100 long, so that moving 100
    // leaves both at zero. Returns whether closing needed an order, which ZeroPosition hands back
    // through its second argument.
    const auto close = [&](int64_t wallet) {
      Hold(kGeneral, -100);
      Hold(wallet, 100, 12.5);
      World->Feed.Take();
      TRoteamentoOrder* order = nullptr;
      World->Manager->ZeroPosition(ToClose(wallet), order);
      return order != nullptr;
    };
    // No copies are involved, so a plain transfer to the general wallet is enough, at the price of
    // the wallet that is closed.
    EXPECT_FALSE(close(kOwn));
    const auto moved = World->Feed.Sent<TransferWalletAssetRec>(WM_WALLET_TRANSFER_ASSET);
    ASSERT_EQ(moved.size(), 1u);
    EXPECT_EQ(moved[0].nWalletSenderID, kOwn);
    EXPECT_EQ(moved[0].nWalletReceiverID, kGeneral);
    EXPECT_EQ(moved[0].nQtd, 100);
    EXPECT_EQ(moved[0].dPrice, 12.5);

    // The signal wallet is closed by an action of copy trading rather than by the transfer record
    // used above. Still no order comes out, since no follower is running.
    EXPECT_FALSE(close(kSignal));
    const auto actions = World->Feed.Sent<CopyTradeActionRec>(WM_WALLET_STRATEGY_ACTION);
    ASSERT_EQ(actions.size(), 1u);
    EXPECT_EQ(actions[0].nWalletID, kSignal);
    EXPECT_EQ(actions[0].caAction, TCopyAction::caTransfer);

    // A running follower repeats the orders of the signal wallet and would not notice a transfer.
    // The same position as before now has to be closed by an order.
    Follow([](TNewWallet& follower) { follower.wssStatus = TSignalStatus::wssRunning; });
    EXPECT_TRUE(close(kSignal));
  });
}

// Of the brokers that a login no longer names, those of the user go. Somebody else who copies them does not.
TEST_F(WalletTransfers, KnowWhoCopiesThemWithoutABroker) {
  constexpr TBrokerID kOther{2'000};
  Run([&] {
    // Starts from the definition of the user's own follower, so the copy follows the same signal
    // wallet. The changed broker and bFromThisLicense make it somebody else's.
    auto copy = std::make_unique<TNewWallet>(Manager->FindWallet(kFollower)->Definition());
    copy->nWalletID = 20;
    copy->nBrokerID = kOther;
    copy->bFromThisLicense = false;
    copy->wssStatus = TSignalStatus::wssRunning;
    SafePostMessage(Manager->GetHandle(), WM_WALLET_STRATEGY_HISTORY_UPDATE, std::move(copy));
    World->Settle();
    Manager->OnDestroyBroker(kOther);
    // The broker of the copy is gone, yet the copy still counts as an active follower. Were it
    // dropped, the signal wallet could be closed by a transfer that its follower never sees.
    EXPECT_TRUE(Manager->HasWalletFollowerActive(kSignal));
    Manager->OnDestroyBroker(kBroker);
    EXPECT_FALSE(Manager->FindWallet(kSignal));
  });
}

// As long as the order is under way, what the wallet held would be sold a second time.
TEST_F(WalletTransfers, AreClosedByOneOrder) {
  Run([&] {
    // The account has more than the wallet, so the 100 checked below show that the order takes the
    // quantity of the wallet and not the 150 of the account.
    Hold(0, 150);
    Hold(kOwn, 100);
    const TRoutingGuard guard(g_RoutingLock);
    TRoteamentoOrder* order = nullptr;
    EXPECT_TRUE(World->Manager->ZeroPosition(ToClose(kOwn), order))
        << TKestroAPIPersistent::LastRoutingError();
    // Nothing has been filled yet and the wallet still shows 100. The refusal rests on the order
    // under way, and it must leave no second record in the feed.
    EXPECT_FALSE(World->Manager->ZeroPosition(ToClose(kOwn), order));
    const auto sent = World->Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0].nWalletID, kOwn);
    EXPECT_EQ(sent[0].Side, TKrellOrderSide::Sell);
    EXPECT_EQ(sent[0].nQtd, 100);
  });
}

TEST_F(WalletTransfers, RemindOfOthersThatHoldTheAssetWhenOneIsClosed) {
  Run([&] {
    std::vector<std::string> told;
    // Stands in for the main window and gathers the texts of the notices posted to it.
    const platform::Window window([&](platform::Message& message) {
      if (const auto notice = message.Take<GenericPopUp>()) told.push_back(notice->strMessage);
    });
    // The handle is global, so it is set back to 0 at the end, before the window goes with this
    // scope.
    g_MainWindowHandle = window.Id();
    for (const int64_t id : {8, 9}) {
      SafePostMessage(Manager->GetHandle(), WM_WALLET_HISTORY_UPDATE,
                      std::make_unique<TNewWallet>(TNewWallet{.strWalletName = "W" + std::to_string(id),
                                                              .nWalletID = id,
                                                              .nBrokerID = kBroker,
                                                              .strAccountID = "ACC1",
                                                              .wtWallet = CreatedByUser}));
    }
    Hold(0, 500);
    // The follower holds the asset as well, but no expected text names it. Only the wallets 8 and
    // 9, created by the user, are reminded of.
    for (const int64_t id : {kOwn, int64_t{8}, int64_t{9}, kFollower}) Hold(id, 100);
    TRoteamentoOrder* order = nullptr;
    // Closing the first wallet is when both W8 and W9 still hold 100, and so the first notice
    // names the two of them.
    EXPECT_TRUE(World->Manager->ZeroPosition(ToClose(kOwn), order));
    // From here on W8 alone is left to be named. The three calls below add a single notice between
    // them, not one each.
    Hold(9, 0);
    Hold(kOwn, 0);
    for (const int64_t id : {0, 8, 9}) Manager->AfterZeroWalletPosition(Wallet(id), kPetr);
    EXPECT_TRUE(World->Manager->CheckWalletWarning(Wallet(0), kPetr)) << "the general wallet holds none";
    // Wallet 8 is itself the one that holds the asset, and with 9 and the closed wallet at zero
    // there is no other to warn about.
    EXPECT_FALSE(World->Manager->CheckWalletWarning(Wallet(8), kPetr));
    World->Settle();
    EXPECT_EQ(told, (std::vector<std::string>{
                        "You has open position at PETR4 in \"W8\", \"W9\" wallets of account Ana.",
                        "You has open position at PETR4 in \"W8\" wallet of account Ana."}));
    g_MainWindowHandle = 0;
  });
}

TEST_F(WalletTransfers, KnowThatTheServicesOfTheirCopiesAreDown) {
  using enum TBrokerConnectionState;
  constexpr int64_t kInstance = 5, kUnknown = 6;
  Run([&] {
    const auto report = [&](int64_t instance, TBrokerConnectionState state) {
      SafePostMessage(World->Manager->GetHandle(), WM_COPY_CONNECTION_STATE, instance,
                      static_cast<int64_t>(state));
      World->Settle();
    };
    report(kInstance, hcsBrokerConnected);
    EXPECT_EQ(Manager->GetInstanceConnectionState(kInstance), hcsBrokerConnected);
    // No service reports anything here. Losing the connection must by itself turn the state of an
    // instance that was connected to disconnected.
    World->Manager->Disconnect();
    EXPECT_EQ(Manager->GetInstanceConnectionState(kInstance), hcsDisconnected);
    // That an instance never heard of is down must not create an entry for it.
    report(kUnknown, hcsDisconnected);
    EXPECT_FALSE(Manager->GetInstanceInfo(kUnknown));
  });
}

// Copies go on buying and selling by themselves.
TEST_F(WalletTransfers, StopTheCopiesThatHoldAnAsset) {
  using enum TSignalStatus;
  // A copy is stopped only if it is running or starting, its instance is known, it belongs to the
  // account asked for and it holds the asset. Short counts as holding, so -100 is stopped just as
  // 100 is. Each refused row breaks one of these conditions.
  struct {
    TSignalStatus Status;
    int64_t nInstance, nHeld;
    const char* Account;
    bool bStopped;
  } const cases[] = {
      {wssRunning, 9, 100, "ACC1", true}, {wssStarting, 9, -100, "ACC1", true},
      {wssPaused, 9, 100, "ACC1", false}, {wssRunning, 8, 100, "ACC1", false},  // whose service is unknown
      {wssRunning, 9, 0, "ACC1", false},  {wssRunning, 9, 100, "ACC2", false},
  };
  Run([&] {
    // Makes instance 9 known. The row with instance 8 stays without such a record, and so no
    // action goes out for it.
    SafePostMessage(Manager->GetHandle(), WM_WALLET_INSTANCE_INFO,
                    std::make_unique<InstanceCopyRec>(InstanceCopyRec{.nInstanceID = 9}));
    for (const auto& row : cases) {
      SCOPED_TRACE(&row - cases);
      Follow([&](TNewWallet& follower) {
        follower.nInstanceID = row.nInstance;
        follower.wssStatus = row.Status;
      });
      Hold(kFollower, row.nHeld);
      World->Feed.Take();
      // The description names an account without a wallet, so the manager has to find the copies
      // in it by itself.
      Manager->CopyTradings().SendStopTradingWithParam(TAccountDescription::Create(kBroker, row.Account),
                                                       kPetr);
      const auto actions = World->Feed.Sent<CopyTradeActionRec>(WM_WALLET_STRATEGY_ACTION);
      ASSERT_EQ(actions.size(), row.bStopped ? 1u : 0u);
      if (!row.bStopped) continue;
      // Stopping is sent as a pause, to the instance and the wallet of the copy.
      EXPECT_EQ(actions[0].caAction, TCopyAction::caPause);
      EXPECT_EQ(actions[0].nWalletID, kFollower);
      EXPECT_EQ(actions[0].nInstanceID, 9);
    }
  });
}

// One that losses have stopped stays so for the day.
TEST_F(WalletTransfers, StartOnlyCopiesThatMayTrade) {
  using enum TSignalStatus;
  // The follower has lost 100 today. One paused by risk may start with a limit of 150 but not with
  // 50, while one paused in the ordinary way starts even though its limit of 50 is passed. Without
  // bSignalEnabled nothing starts.
  struct {
    TSignalStatus Status;
    bool bSignalEnabled;
    double dLossLimit;
    bool bStarted;
  } const cases[] = {{wssPaused, true, 50, true},
                     {wssPaused, false, 50, false},
                     {wssPausedByRisk, true, 50, false},
                     {wssPausedByRisk, true, 150, true}};
  Run([&] {
    World->Market.SetPrice(kPetr, 10);
    Manager->SafeAddWalletDailyPosition(Day(kFollower, 10, 9));  // 100 lost
    World->Settle();
    // Leaves out the confirmation unless told otherwise, as there is nobody in a test to answer
    // it.
    const auto start = [&](bool skipConfirmation = true) {
      return Manager->CopyTradings().SendStartTrading(Wallet(kFollower), 5, 9, skipConfirmation);
    };
    constexpr std::chrono::milliseconds kBetweenStarts(201);
    for (const auto& row : cases) {
      SCOPED_TRACE(&row - cases);
      Follow([&](TNewWallet& follower) {
        follower.wssStatus = row.Status;
        follower.bSignalEnabled = row.bSignalEnabled;
        follower.dDailyLossLimit = row.dLossLimit;
      });
      World->Feed.Take();
      EXPECT_FALSE(start(false)) << "nobody can agree";
      // Starts that follow each other too quickly are refused. The pause makes sure that a refusal
      // in the next line comes from the row and not from the attempt before it.
      std::this_thread::sleep_for(kBetweenStarts);
      EXPECT_EQ(start(), row.bStarted);
      const auto actions = World->Feed.Sent<CopyTradeActionRec>(WM_WALLET_STRATEGY_ACTION);
      ASSERT_EQ(actions.size(), row.bStarted ? 1u : 0u);
      // The first half is true for a refused row and keeps actions[0] from being read when the
      // list is empty.
      EXPECT_TRUE(!row.bStarted || actions[0].caAction == TCopyAction::caPlay);
    }
    int started = 0;
    // The calls come without a pause, so some must be refused. How many pass depends on the speed
    // of the machine, which is why the check only asks for fewer than 20.
    for (int i = 0; i < 20; ++i) started += start();
    EXPECT_LT(started, 20) << "one after the other";
  });
}

// Whoever shows wallets knows the new one before it trades.
TEST_F(WalletTransfers, StartACopyOnceItsWalletHasBeenTold) {
  using enum TWalletUpdateType;
  // Looks into the feed at the moment it is told of the follower. Any record there would mean that
  // the copy was started before its watchers knew of it.
  struct TWatcher final : IWalletNotifiable {
    void WalletListChange() override {}
    void WalletDefinitionChange(const TAccountDescription& AccDesc, TWalletPosition*,
                                TWalletUpdateType wutType) override {
      if (AccDesc.nWalletID != kFollower) return;
      m_lstTold.push_back(wutType);
      EXPECT_TRUE(m_Feed.Take().empty());
    }
    void WalletPositionChange(const TAccountDescription&, TWalletPosition&,
                              TRoteamentoWalletAsset*) override {}

    explicit TWatcher(TRecordingFeed& feed) : m_Feed(feed) {}
    TRecordingFeed& m_Feed;
    std::vector<TWalletUpdateType> m_lstTold;
  };
  Run([&] {
    Manager->SafeAddWalletStrategySingle(
        {.nInstanceID = 9, .nUserID = 5, .nWalletID = 77, .nBrokerID = kBroker});
    World->Settle();
    TCopyTradingManager& copies = Manager->CopyTradings();
    // Asks that the next wallet to follow this strategy be started at once. The wish is used up by
    // the first start, so it has to be set again for another wallet.
    copies.GetStrategyByID(5, 77)->SetPlayOnFollow(true);
    World->Feed.Take();
    TWatcher watcher(World->Feed);
    Manager->Subscribers().m_lstWallet.Add(&watcher);
    const auto update = [](TNewWallet& follower) {
      follower.nInstanceID = 9;
      follower.nSignalUserID = 5;
      follower.nSignalWalletID = 77;
      follower.bSignalEnabled = true;
    };
    // A list names those, too, that have been there for long, and may come before their wallets.
    WalletHistoryListRec list{.nInstanceID = 9};
    // The list holds the follower that exists already and a wallet 20 that has not come yet.
    // Neither may take the wish to play, so the feed has to stay empty even after wallet 20
    // arrives.
    TNewWallet follower = Manager->FindWallet(kFollower)->Definition();
    update(follower);
    list.lstWallets.push_back(follower);
    follower.nWalletID = 20;
    list.lstWallets.push_back(follower);
    Manager->SafeAddWalletStrategyHistoryFull(std::move(list));
    SafePostMessage(Manager->GetHandle(), WM_WALLET_HISTORY_UPDATE, std::make_unique<TNewWallet>(follower));
    World->Settle();
    EXPECT_TRUE(Manager->FindWallet(20)->Definition().bSignalEnabled);
    EXPECT_TRUE(World->Feed.Take().empty());
    // A single update, unlike the list, means that the wallet begins to follow now, and this is
    // what starts it.
    Follow(update);
    const auto actions = World->Feed.Sent<CopyTradeActionRec>(WM_WALLET_STRATEGY_ACTION);
    ASSERT_EQ(actions.size(), 1u);
    EXPECT_EQ(actions[0].caAction, TCopyAction::caPlay);
    EXPECT_EQ(actions[0].nWalletID, kFollower);
    EXPECT_EQ(watcher.m_lstTold, (std::vector{wutCreated, wutUpdated}));
    EXPECT_EQ(copies.Favorites().size(), 1u);
    // The same update again must not send a second start.
    Follow(update);
    EXPECT_TRUE(World->Feed.Take().empty()) << "once";

    // One that follows from now on, though a list names it, too, before its wallet comes
    copies.GetStrategyByID(5, 77)->SetPlayOnFollow(true);
    // Longer than the spacing between starts, so the start of wallet 21 is not refused for coming
    // too soon after the last one.
    std::this_thread::sleep_for(std::chrono::milliseconds(201));
    follower.nWalletID = 21;
    // Wallet 21 is told of in three steps: as a follower, then in a list, then as a wallet. The
    // list in the middle must not make it pass for an old one, and the three together must lead to
    // exactly one start.
    SafePostMessage(Manager->GetHandle(), WM_WALLET_STRATEGY_HISTORY_UPDATE,
                    std::make_unique<TNewWallet>(follower));
    World->Settle();
    Manager->SafeAddWalletStrategyHistoryFull({.nInstanceID = 9, .lstWallets = {follower}});
    World->Settle();
    SafePostMessage(Manager->GetHandle(), WM_WALLET_HISTORY_UPDATE, std::make_unique<TNewWallet>(follower));
    World->Settle();
    EXPECT_EQ(World->Feed.Sent<CopyTradeActionRec>(WM_WALLET_STRATEGY_ACTION).size(), 1u);
  });
}

TEST_F(WalletTransfers, BeginADayWithTheirBroker) {
  Run([&] {
    Manager->SafeAddWalletDailyPosition(Day(kOwn, 10, 9));
    World->Settle();
    const auto bought = [&] {
      return Manager->FindOwnWallet(kOwn)->GetPositionAsset(kPetr)->GetBuyQtdDaily(
          TPositionType::ptConsolidated);
    };
    // The day changes for others only, so the 100 bought today stay. The second call, with false,
    // is the one that sets them to zero.
    Manager->DateChanged(true, -100);  // of brokers elsewhere
    EXPECT_EQ(bought(), 100);
    Manager->DateChanged(false, -100);
    EXPECT_EQ(bought(), 0);
  });
}

// ---- Who is told

// The results of wallets, and of strategies that others follow
struct TResultWatcher final : IWalletFinancialNotifiable {
  void NotifyWalletFinancialResultChange(TWalletPosition& Wallet, TRoteamentoWalletAsset* WalletAsset,
                                         TFinancialResultChangeType) override {
    // Changes that come without an asset concern the wallet as a whole and are left out.
    if (WalletAsset) m_lstTold.push_back(Wallet.WalletID());
  }
  void NotifyWalletStrategyFinancialResultChange(TWalletStrategy& Strat, TWalletStrategyAsset& StratAsset,
                                                 TFinancialResultChangeType frcType) override {
    EXPECT_EQ(frcType, TFinancialResultChangeType::frcBoth);
    EXPECT_EQ(StratAsset.AssetID(), kPetr);
    m_lstTold.push_back(Strat.WalletID());
  }
  // Hands over the list and leaves an empty one, so each call sees only what came since the last.
  std::vector<int64_t> Take() { return std::exchange(m_lstTold, {}); }

  std::vector<int64_t> m_lstTold;
};

TEST_F(WalletTransfers, TellOfResultsAsPricesMove) {
  constexpr int64_t kStrategy = 77;
  Run([&] {
    TResultWatcher watcher;
    Manager->Subscribers().m_lstFinancial.Add(&watcher);
    // Reads the watcher right after the price is set, without Settle. Only what is told within
    // SetPrice itself shows up here.
    const auto move = [&](double price) {
      World->Market.SetPrice(kPetr, price);
      return watcher.Take();
    };
    // A strategy is told at once, and only while it holds something.
    Manager->SafeAddWalletStrategySingle({.nUserID = 5, .nWalletID = kStrategy});
    RealTimePacket packet{.nUserID = 5, .nWalletID = kStrategy, .AssetID = kPetr};
    Manager->SafeAddRealTimeData(packet);
    World->Settle();
    // The packet has no open quantity yet, so a price has nothing to change.
    EXPECT_EQ(move(10), std::vector<int64_t>());
    packet.nOpenQtd = 100;
    packet.bosOpenSide = TKrellOrderSide::Sell;
    Manager->SafeAddRealTimeData(packet);
    World->Settle();
    EXPECT_EQ(move(11), std::vector{kStrategy});
    EXPECT_EQ(move(11), std::vector<int64_t>()) << "nothing has moved";
    const TWalletStrategy* const strategy = Manager->CopyTradings().GetStrategyByID(5, kStrategy);
    ASSERT_EQ(strategy->StratPosition().size(), 1u);
    // The packet carries 100 and a side; sold, it is kept as -100.
    EXPECT_EQ(strategy->StratPosition()[0].GetQtdOpenPosition(), -100);
    Manager->SafeAddWalletStrategySingle({.nUserID = 5, .nWalletID = kStrategy, .bRemove = true});
    World->Settle();
    // Once the strategy has been removed, a new price must not reach it any more.
    EXPECT_EQ(move(12), std::vector<int64_t>());

    // Those of the user gather for a moment.
    Hold(kOwn, 100);
    World->Market.SetPrice(kPetr, 13);
    // Unlike strategies, wallets are not told within SetPrice, so the test has to wait until the
    // watcher has something.
    World->Settle([&] { return !watcher.m_lstTold.empty(); });
    EXPECT_EQ(watcher.Take(), std::vector{kOwn});
  });
}

// Which pairs are traded turns out only after the position has come.
TEST_F(WalletTransfers, TellOfACoinAsThePairMovesByWhichItIsValued) {
  Run([&] {
    TResultWatcher watcher;
    Manager->Subscribers().m_lstFinancial.Add(&watcher);
    AccountOpenPositionRec position = Position(kOwn, 100);
    // The wallet holds BTC/BRL, but only the price of BTC/USDT moves below. The two are linked by
    // the base asset BTC.
    position.AssetID = {"BTC/BRL", '4', 0};
    Manager->SafeAddWalletOpenPosition(position);
    World->Settle();
    // The pair is described on two exchanges after the position is in place. Only the one on '4',
    // the exchange of the position, gets a price, and this must be enough.
    for (const char exchange : {'4', 'Q'}) {
      World->Market.Describe({.AssetID = {"BTC/USDT", static_cast<uint8_t>(exchange), 0},
                              .strCurrency = "USDT",
                              .strBaseAsset = "BTC"});
    }
    World->Settle();
    // Drops what the position and the descriptions have caused, so the wait below ends only with
    // the price.
    watcher.Take();
    World->Market.SetPrice({"BTC/USDT", '4', 0}, 20'000);
    World->Settle([&] { return !watcher.m_lstTold.empty(); });
    EXPECT_EQ(watcher.Take(), std::vector{kOwn});
  });
}

// Accounts that trade as one, and those that are to join them
TEST_F(WalletTransfers, TellOfAccountsThatTradeAsOne) {
  using enum TMultiAccountChange;
  struct TWatcher final : IMultiAccountManagementNotifiable {
    void MultiAccountManagementWalletListChange(TMultiAccountChange Change) override {
      m_lstChanges.push_back(Change);
    }
    std::vector<TMultiAccountChange> Take() { return std::exchange(m_lstChanges, {}); }
    std::vector<TMultiAccountChange> m_lstChanges;
  } watcher;
  using TChanges = std::vector<TMultiAccountChange>;
  Run([&] {
    Manager->Subscribers().m_lstMultiAccount.Add(&watcher);
    const auto report = [&](TNewWallet wallet) {
      SafePostMessage(Manager->GetHandle(), WM_WALLET_HISTORY_UPDATE,
                      std::make_unique<TNewWallet>(std::move(wallet)));
      World->Settle();
      return watcher.Take();
    };
    // The account is to follow a wallet called Lead that does not exist yet, with a quantity of 2.
    // Nothing can be sent before that wallet has an ID.
    Manager->MultiAccounts().AddToWaitingFollow(
        Wallet(0), "Lead", {.AccountDesc = TAccountDescription::Create(kBroker, "ACC1"), .dQuantity = 2});
    World->Feed.Take();
    TNewWallet lead{.strWalletName = "Lead",
                    .nWalletID = 8,
                    .nBrokerID = kBroker,
                    .strAccountID = "ACC1",
                    .wtWallet = SignalMAM};
    // The arrival of Lead is told as Added and also releases the waiting request, now with its ID
    // 8 and the quantity of 2 as multiplier.
    EXPECT_EQ(report(lead), TChanges{Added});
    const auto follows = World->Feed.Sent<FollowStrategyRequestRec>(WM_WALLET_STRATEGY_FOLLOW);
    ASSERT_EQ(follows.size(), 1u);
    EXPECT_EQ(follows[0].nSignalWalletID, 8);
    EXPECT_EQ(follows[0].dMultiplier, 2);
    // The same wallet again is an update, and with bDelete a removal.
    EXPECT_EQ(report(lead), TChanges{Updated});
    lead.bDelete = true;
    EXPECT_EQ(report(lead), TChanges{Removed});
    lead = {.nWalletID = 9, .nBrokerID = kBroker, .strAccountID = "ACC1", .wtWallet = CreatedByUser};
    // A wallet that the user created is no signal for others, so it changes the list without being
    // added as one.
    EXPECT_EQ(report(lead), TChanges{ListChanged});
    Manager->SafeAddWalletStrategyHistoryFull({.nInstanceID = 5});
    World->Settle();
    EXPECT_EQ(watcher.Take(), (TChanges{Added, ListChanged}));
  });
}

// They say what the orders before them have led to.
TEST_F(WalletTransfers, TakePositionsAfterTheOrdersBeforeThem) {
  Run([&] {
    KrellNewOrderRec request;
    request.nBrokerID = kBroker;
    request.strAccountID = "ACC1";
    request.AssetID = kPetr;
    request.nQtd = 100;
    // So many orders are queued that the position arrives while they are still being worked
    // through. With a few, the order of the two could come out right by chance.
    for (int64_t i = 1; i <= 3'000; ++i) {
      request.nKestroID = TLocalOrderID{i};
      World->Manager->SafeAddFullOrder(test::TManagerWorld::ReportOf(request, TKrellOrderStatus::New, 0, i));
    }
    AccountOpenPositionRec position{.AssetID = kPetr, .nWalletID = kOwn};
    position.apConsolidated = {TKrellOrderSide::Buy, 100, 10};
    Manager->SafeAddWalletOpenPosition(position);
    // Waits for the position alone, not for the orders. GetPositionAsset gives null until the
    // wallet has the asset, so that is tested first.
    World->Settle([&] {
      const auto* const asset = Manager->FindOwnWallet(kOwn)->GetPositionAsset(kPetr);
      return asset && asset->GetQtdOpenPosition(TPositionType::ptConsolidated) == 100;
    });
    // Checked as soon as the position shows, without another wait: by then all the orders queued
    // before it must have been applied.
    EXPECT_TRUE(World->HasAppliedOrders());
  });
}

}  // namespace
}  // namespace kestro
