/*
 * Drives a real wallet manager with lists, single changes, positions and orders, and compares its
 * wallets with what the test knows to be right. Run creates the manager on a thread with a message
 * queue. What a test hands over is handled there while WaitFor serves the queue, so the helpers
 * end with Settle, which returns once a marker position has come through. Settle needs the wallet
 * kLast, so a test calls List before anything else that settles. Orders come from the account of
 * the base class, whose m_Orders is the measure for what the wallets should hold.
 */
#include <atomic>
#include <map>
#include <optional>
#include <thread>

#include "api/Logs.h"
#include "core/RegistryUtilsU.h"
#include "logging/LogStartU.h"
#include "routing/accounts/AccountServer.h"
#include "routing/orders/RoutingLock.h"
#include "support/PositionAge.h"
#include "wallets/RoteamentoWalletAssetU.h"
#include "wallets/WalletFilesU.h"
#include "wallets/WalletManagerU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {
namespace {

using enum TWalletType;
using TCall = std::function<void()>;

const TAssetIdentifier kStock{"PETR4", 'B', 0};

// The market knows no asset here.
class Wallets : public test::AccountServer {
 protected:
  // Runs the test on the thread of the manager.
  void Run(const TCall& body) {
    // A failed ASSERT leaves only the body, so the manager is destroyed in that case as well. Each
    // Run has a manager of its own, which lets a test look at what one leaves to the next.
    test::RunOnThread([&] {
      CreateWalletManager();
      m_Manager = static_cast<TWalletManager*>(g_WalletManager.load());
      body();
      DestroyWalletManager();
    });
  }

  // All wallets made here share one broker and account; they differ by id and, where a test wants
  // it, by type.
  TNewWallet Wallet(int64_t id, TWalletType type = CreatedByUser) const {
    TNewWallet wallet;
    wallet.nWalletID = id;
    wallet.strWalletName = "W" + std::to_string(id);
    wallet.nBrokerID = TBrokerID{7};
    wallet.strAccountID = "4711";
    wallet.wtWallet = type;
    return wallet;
  }
  WalletHistoryListRec ListOf(std::vector<TNewWallet> wallets) const {
    return {.nBrokerID = TBrokerID{7}, .strAccountID = "4711", .lstWallets = std::move(wallets)};
  }
  AccountOpenPositionRec Open(int64_t wallet, int64_t quantity) const {
    AccountOpenPositionRec position;
    position.nBrokerID = TBrokerID{7};
    position.strAccountID = "4711";
    position.AssetID = kStock;
    position.nWalletID = wallet;
    position.apConsolidated = {TKrellOrderSide::Buy, quantity, 10};
    // Ages rise with each call, so positions have to be made in the order in which they are meant
    // to arrive.
    position.Age = test::NextPositionAge();
    return position;
  }

  template <class Record>
  void Post(uint32_t message, Record record) {
    // The manager handles this only when its thread serves the queue, so a test settles before it
    // looks at the result.
    SafePostMessage(m_Manager->GetHandle(), message, std::make_unique<Record>(std::move(record)));
  }
  // Until all has arrived that was posted before, the positions too, alone and in lists.
  void Settle() {
    // The quantity of kLast serves as a counter. The first round posts 1 and waits for 1, then
    // sends 2 inside a list and waits for 2; the next goes on with 3. No number is used twice, so
    // an earlier position cannot end the wait. Both ways are tried because a single position and a
    // list may not arrive together.
    m_Manager->SafeAddWalletOpenPosition(Open(kLast, ++m_nSettled));
    ASSERT_TRUE(test::WaitFor([&] { return QuantityOf(kLast) == m_nSettled; }));
    m_Manager->SafeAddWalletPositionFull({.lstOpen = {Open(kLast, ++m_nSettled)}});
    ASSERT_TRUE(test::WaitFor([&] { return QuantityOf(kLast) == m_nSettled; }));
  }
  void List(std::vector<TNewWallet> wallets) {
    // A list is complete: wallets that it lacks are removed. Without this one Settle would wait in
    // vain until its time is up.
    wallets.push_back(Wallet(kLast));
    m_Manager->SafeAddWalletHistoryFull(ListOf(std::move(wallets)));
    Settle();
  }
  int64_t QuantityOf(int64_t id) const {
    // Hosts may trade on another thread meanwhile, so the wallet and its asset are looked up and
    // read under one lock. The result is 0 for an unknown wallet, too; whether it exists has to be
    // asked separately.
    const TRoutingGuard guard(g_RoutingLock);
    const TWalletPosition* const wallet = m_Manager->FindOwnWallet(id);
    const TRoteamentoWalletAsset* const asset = wallet ? wallet->GetPositionAsset(kStock) : nullptr;
    return asset ? asset->GetQtdOpenPosition(TPositionType::ptConsolidated) : 0;
  }

  // All wallets of a copy instance.
  void Strategies(std::vector<TNewWallet> wallets) {
    // The wallets and their list carry the same instance. kLast is not added here, because such a
    // list leaves the user's own wallets that it does not mention, and Settle still finds it.
    for (TNewWallet& wallet : wallets) wallet.nInstanceID = 5;
    WalletHistoryListRec list = ListOf(std::move(wallets));
    list.nInstanceID = 5;
    m_Manager->SafeAddWalletStrategyHistoryFull(std::move(list));
    Settle();
  }

  // The wallet has each trade of its orders once, and what it cost. Orders of no wallet are the general
  // one's.
  void ExpectItsOrdersIn(int64_t id) {
    SCOPED_TRACE(id);
    const TWalletPosition* const wallet = m_Manager->FindOwnWallet(id);
    ASSERT_TRUE(wallet);
    int64_t traded = 0, brokerage = 0, held = 0;
    for (const KrellOrderRec& order : m_Orders) {
      // An order without a wallet has the id 0. With wallet 1 as the general one it counts for 1
      // and is skipped for 2.
      if (order.nWalletID != id && (order.nWalletID != 0 || wallet->WalletType() != GeneralWallet)) continue;
      traded += order.nCumQtd;
      brokerage += order.curBrokerage.raw;
    }
    // A wallet in which nothing was traded need not know the asset at all.
    const TRoteamentoWalletAsset* const asset = wallet->GetPositionAsset(kStock);
    ASSERT_TRUE(asset || traded == 0);
    if (!asset) return;
    for (const PositionTradeRec& trade : asset->TodayTrades().All()) held += trade.nQtd;
    EXPECT_EQ(held, traded);
    EXPECT_EQ(asset->TodayBrokerage().raw, brokerage);
    // All of them buy, so all make up the position.
    EXPECT_EQ(asset->OpenBrokerage().raw, brokerage);
    int64_t open = 0;
    for (size_t i = 0; i < asset->OpenOperations().Count(); ++i) open += asset->OpenOperations()[i].nQtd;
    EXPECT_EQ(open, traded);
  }

  // Reserved for Settle; a test that gave this wallet positions of its own would disturb the
  // counter.
  static constexpr int64_t kLast = 99;
  int64_t m_nSettled = 0;
  // Set by Run and valid only inside its body.
  TWalletManager* m_Manager = nullptr;
};

// However often the line drops and the lists come again, and orders and wallets change hands.
TEST_F(Wallets, CountEachOrderOnce) {
  Run([&] {
    // The first seed that fails ends the loop, and the trace names it, so the same course of
    // events can be run again.
    for (unsigned seed = 0; seed < 60 && !HasFailure(); ++seed) {
      SCOPED_TRACE(seed);
      m_Random.seed(seed);
      m_Orders.clear();
      // Set anew for each seed, since the end of the loop leaves it at zero.
      TRoteamentoAccount::ConfirmationTime = std::chrono::minutes(1);
      // Removes wallets 1 and 2 of the seed before, so that the new account starts with fresh
      // ones.
      List({});
      NewAccount();
      List({Wallet(1, GeneralWallet), Wallet(2)});
      for (int step = 0; step < 300; ++step) {
        // The bounds add up: 0 to 11 sends an order, 12 to 19 changes or cancels one, 20 to 39
        // trades, 40 and 41 reconnect, 42 takes wallet 1 away, 43 to 45 move an order, and the
        // rest delivers. While there are no orders, 43 to 45 deliver as well.
        const int action = Pick(100);
        if (action < 12) {
          SendOrder();
        } else if (action < 20) {
          ChangeOrCancel();
        } else if (action < 40) {
          Trade();
        } else if (action < 42) {
          // The account and the manager lose the connection together, and the wallets are then
          // listed again, as after a real login.
          Reconnect();
          m_Manager->OnDisconnect();
          List({Wallet(1, GeneralWallet), Wallet(2)});
        } else if (action < 43) {
          // For a while there is no such wallet, or it is another user's.
          TNewWallet lent = Wallet(1, GeneralWallet);
          // Either wallet 1 is missing from the list or it is reported as another user's.
          // Everything is delivered in this state, so trades arrive that the wallet cannot take,
          // and it must have them once it is back.
          lent.bFromThisLicense = false;
          Pick(2) == 0 ? List({Wallet(2)}) : Strategies({lent});
          Trade();
          while (Deliver()) continue;
          List({Wallet(1, GeneralWallet), Wallet(2)});
        } else if (action < 46 && !m_Orders.empty()) {
          // 0, 1 or 2: the order goes to no wallet, to the general one or to the other. Its trades
          // have to leave the old wallet when they appear in the new one.
          Change(m_Orders[static_cast<size_t>(Pick(static_cast<int>(m_Orders.size())))],
                 [&](KrellOrderRec& order) { order.nWalletID = Pick(3); });
        } else {
          Deliver();
        }
      }
      while (Deliver()) continue;
      // What is still on its way is delivered first, then the whole history is asked for and
      // delivered, too. Only then do the account and m_Orders have to agree.
      TRoteamentoAccount::ConfirmationTime = std::chrono::milliseconds(0);
      m_Account->RequestOrderHistory();
      while (Deliver()) continue;
      ExpectItsOrdersIn(1);
      ExpectItsOrdersIn(2);
    }
  });
}

// Those of sub-accounts, too.
TEST_F(Wallets, KeepTheirBrokerageOverReconnects) {
  Run([&] {
    // Two general wallets, one of the sub-account and one of the account itself. The test names no
    // wallet for the order, so the sub-account has to decide that it belongs to wallet 1.
    TNewWallet wallet = Wallet(1, GeneralWallet);
    wallet.strSubAccountID = "S1";
    List({wallet, Wallet(2, GeneralWallet)});
    KrellNewOrderRec request = Request();
    request.strSubAccountID = "S1";
    KrellOrderRec report = Report(request, TKrellOrderStatus::Filled, 100);
    report.curBrokerage.raw = 500;
    report.lstTrade = {{m_Events.m_dtNow, 30, 100, TExecutionType::extTrade, "0"}};
    m_Account->NewOrderFull(report);
    // Each round checks first and then reconnects with the same order in the history. Were the
    // history added to what is there, the second round would find a brokerage of 1,000 and two
    // trades.
    for (int reconnect = 0; reconnect < 3; ++reconnect) {
      const TRoteamentoWalletAsset* const asset = m_Manager->FindOwnWallet(1)->GetPositionAsset(kStock);
      ASSERT_TRUE(asset);
      EXPECT_EQ(asset->TodayBrokerage().raw, 500);
      EXPECT_EQ(asset->OpenBrokerage().raw, 500);
      EXPECT_EQ(asset->TodayTrades().All().size(), 1u);
      ASSERT_EQ(asset->OpenOperations().Count(), 1u);
      EXPECT_EQ(asset->OpenOperations()[0].nQtd, 100);
      EXPECT_EQ(m_Manager->FindOwnWallet(2)->AssetCount(), 0u);

      m_Manager->OnDisconnect();
      m_Account->ClearRequests();
      m_Account->OrderChecksum({.nChecksum = 1, .nOrderCount = 1});
      KrellOrderHistoryListRec history;
      history.lstOrderToday = {report};
      m_Account->OrderHistory(history);
      List({wallet, Wallet(2, GeneralWallet)});
    }
    // Wallet 2 goes and comes again. As a new general wallet it must not pick up the order of the
    // sub-account either.
    List({wallet});
    List({wallet, Wallet(2, GeneralWallet)});
    EXPECT_EQ(m_Manager->FindOwnWallet(2)->AssetCount(), 0u);
  });
}

// Else the wallet could not be closed any more.
TEST_F(Wallets, LoseTheOrderThatClosesThemWhenItMoves) {
  Run([&] {
    List({Wallet(1), Wallet(2)});
    m_Manager->SafeAddWalletOpenPosition(Open(1, 100));
    Settle();
    KrellOrderRec report = Report(Request(), TKrellOrderStatus::New, 0);
    report.nWalletID = 1;
    // The pointer stays usable below because wallet 1 remains; only its order moves away.
    TRoteamentoWalletAsset* const asset = m_Manager->FindOwnWallet(1)->GetPositionAsset(kStock);
    ASSERT_TRUE(asset);
    asset->AddZeroPositionOrder(*m_Account->NewOrderFull(report).Order);
    std::string message;
    // Shows that the order was known as the closing one before it moves, or the last check would
    // prove nothing.
    ASSERT_TRUE(asset->HasZeroOrder(message, TPositionType::ptUndefined));
    report.nWalletID = 2;
    m_Account->NewOrderFull(report);
    EXPECT_FALSE(asset->HasZeroOrder(message, TPositionType::ptUndefined));
  });
}

// A host trades on its own thread while positions and lists of the wallets arrive.
TEST_F(Wallets, ServeHostsMeanwhile) {
  Run([&] {
    constexpr int kOrders = 400;
    List({Wallet(1, GeneralWallet)});
    // Written by the host's thread and read by this one without the lock.
    std::atomic<bool> isDone = false;
    std::thread host([&] {
      for (int i = 0; i < kOrders; ++i) {
        // Held for one whole round, so the order and its deliveries are not mixed with the
        // manager's work, and released between rounds, so that the manager gets its turn.
        TRoutingGuard guard(g_RoutingLock);
        SendOrder();
        ChangeOrCancel();
        Trade();
        for (int delivery = 0; delivery < 4; ++delivery) Deliver();
      }
      isDone = true;
    });
    for (int64_t i = 1; !isDone; ++i) {
      m_Manager->SafeAddWalletOpenPosition(Open(1, i));
      // Positions pile up in the meantime and are served when a list settles, in every sixteenth
      // round. Wallet 3 comes with the first of these lists.
      if (i % 16 == 0) List({Wallet(1, GeneralWallet), Wallet(3)});
    }
    // Runs even after a failure in List, since a failed ASSERT there leaves only Settle. From here
    // on this thread alone touches the account and may deliver the rest.
    host.join();
    while (Deliver()) continue;
    EXPECT_EQ(m_Account->GetOrderCount(false), static_cast<size_t>(kOrders));
    ExpectItsOrdersIn(1);
  });
}

// Lists, changes, removals and positions in random order, against the rules in a few lines.
TEST_F(Wallets, FollowTheServer) {
  Run([&] {
    constexpr int kIds = 6;
    // If 500 arrives for wallet 3 before the wallet does, it waits in the second map. Creating the
    // wallet moves it over and leaves 0 behind, so a wallet that is removed and created again
    // starts with nothing.
    std::map<int64_t, int64_t> known;    // wallets and what they hold
    std::map<int64_t, int64_t> arrived;  // what came for wallets that are still to come
    const auto create = [&](int64_t id) {
      if (!known.contains(id)) known[id] = std::exchange(arrived[id], 0);
    };
    // A position replaces the quantity before it; it is not added.
    const auto hold = [&](int64_t id, int64_t quantity) {
      (known.contains(id) ? known : arrived)[id] = quantity;
    };
    m_Random.seed(1);
    List({});
    for (int step = 0; step < 1'000 && !HasFailure(); ++step) {
      // Ids run from 1 to 6 and quantities from 1 to 1,000, so 0 always means that nothing is
      // held.
      const int64_t id = 1 + Pick(kIds), quantity = 1 + Pick(1'000);
      switch (Pick(6)) {
        case 0: {
          std::vector<TNewWallet> list;
          for (int64_t i = 1; i <= kIds; ++i) {
            if (Pick(3) > 0) list.push_back(Wallet(i));
            // Marks only a wallet that was listed in this very step; the last entry may belong to
            // an earlier id.
            if (!list.empty() && list.back().nWalletID == i) list.back().bDelete = Pick(6) == 0;
          }
          // The rules are applied before List, which takes the vector away. A wallet marked as
          // deleted counts like one that is not listed.
          for (int64_t i = 1; i <= kIds; ++i) {
            const bool isListed = std::ranges::any_of(
                list, [&](const TNewWallet& wallet) { return wallet.nWalletID == i && !wallet.bDelete; });
            isListed ? create(i) : void(known.erase(i));
          }
          List(std::move(list));
          break;
        }
        case 1:
          Post(WM_WALLET_HISTORY_UPDATE, Wallet(id));
          create(id);
          Settle();
          break;
        case 2: {
          TNewWallet gone = Wallet(id);
          gone.bDelete = true;
          Post(WM_WALLET_HISTORY_UPDATE, std::move(gone));
          known.erase(id);
          Settle();
          break;
        }
        // With a quantity of 500, a single position of 501 comes first, then the full list with
        // 500 or with nothing, and perhaps a single 502. The result is 500, 0 or 502: the list
        // overrides what came before it, and an empty one means that the wallet is flat.
        case 3: {  // all positions of a wallet, perhaps none, between single ones
          m_Manager->SafeAddWalletOpenPosition(Open(id, quantity + 1));
          WalletHistoryListRec full{.nWalletID = id, .ResultType = TReportEndType::PositionEnd};
          const bool isFlat = Pick(3) == 0;
          if (!isFlat) full.lstOpen.push_back(Open(id, quantity));
          // Drawn after the positions and with a new login, so that the list counts as later than
          // everything the wallet had before.
          full.Age = test::NextLogin();
          m_Manager->SafeAddWalletPositionFull(std::move(full));
          hold(id, isFlat ? 0 : quantity);
          if (Pick(2) == 0) {
            m_Manager->SafeAddWalletOpenPosition(Open(id, quantity + 2));
            hold(id, quantity + 2);
          }
          Settle();
          break;
        }
        default:
          m_Manager->SafeAddWalletOpenPosition(Open(id, quantity));
          hold(id, quantity);
          Settle();
      }
      for (int64_t i = 1; i <= kIds; ++i) {
        // All wallets are compared after each step, so a change that reaches the wrong one is
        // noticed at once.
        ASSERT_EQ(m_Manager->FindOwnWallet(i) != nullptr, known.contains(i)) << step << " wallet " << i;
        ASSERT_EQ(QuantityOf(i), known.contains(i) ? known[i] : 0) << step << " wallet " << i;
      }
    }
  });
}

TEST_F(Wallets, WaitForTheirAccount) {
  Run([&] {
    List({});
    // The broker finds no account now, though the object itself lives on in m_Account and still
    // takes calls. Changes to wallets have to wait.
    m_Broker.m_Account = nullptr;
    Post(WM_WALLET_HISTORY_UPDATE, Wallet(1));
    Post(WM_WALLET_HISTORY_UPDATE, Wallet(2));
    TNewWallet gone = Wallet(2);
    gone.bDelete = true;
    Post(WM_WALLET_HISTORY_UPDATE, gone);
    Settle();
    EXPECT_FALSE(m_Manager->FindOwnWallet(1));
    Post(WM_WALLET_HISTORY_UPDATE, Wallet(3));
    Settle();
    // Replaces everything that waits: wallet 3 was announced before and is not in this list, so it
    // must not appear later.
    List({Wallet(1)});  // which has all that there are
    m_Manager->SafeAddWalletOpenPosition(Open(1, 100));
    Settle();
    KrellTradeHistoryListRec trades;
    trades.lstTrades = {{.AssetID = kStock, .nQtd = 100, .nWalletID = 1}};
    // The trade arrives while its wallet is still unknown and has to be found there once the
    // wallet exists.
    m_Account->TradeHistory(trades);
    m_Broker.m_Account = m_Account.get();
    // With the account back, the waiting list is applied, together with the position and the trade
    // that came before the wallet.
    m_Manager->ProcessPendingFullHistory();
    ASSERT_TRUE(m_Manager->FindOwnWallet(1));
    EXPECT_FALSE(m_Manager->FindOwnWallet(2));
    EXPECT_FALSE(m_Manager->FindOwnWallet(3));
    const TRoteamentoWalletAsset* const asset = m_Manager->FindOwnWallet(1)->GetPositionAsset(kStock);
    ASSERT_TRUE(asset);
    EXPECT_EQ(asset->TradesHistory().size(), 1u);
    EXPECT_EQ(QuantityOf(1), 100);
  });
}

TEST_F(Wallets, KeepTheirTradesWhenADayEnds) {
  Run([&] {
    List({Wallet(1)});
    KrellOrderRec report = Report(Request(), TKrellOrderStatus::Filled, 100);
    report.nWalletID = 1;
    report.lstTrade = {{m_Events.m_dtNow, 30, 100, TExecutionType::extTrade, "0"}};
    m_Account->NewOrderFull(report);
    TWalletPosition& wallet = *m_Manager->FindOwnWallet(1);
    const TRoteamentoWalletAsset* const asset = wallet.GetPositionAsset(kStock);
    ASSERT_TRUE(asset);
    EXPECT_EQ(asset->TradesHistory().size(), 0u);
    // A TDateTime counts in days, so this is the next day at the same time. The account is told
    // first and the wallet after it.
    m_Events.m_dtNow += 1;
    m_Account->DateChanged();
    wallet.DateChanged();
    EXPECT_EQ(asset->TodayTrades().All().size(), 0u);
    ASSERT_EQ(asset->TradesHistory().size(), 1u);
    EXPECT_EQ(asset->TradesHistory()[0].nQtd, 100);
  });
}

// Midnight came while the list did.
TEST_F(Wallets, HoldWhatAListOfYesterdayHasButHaveNotTradedItToday) {
  Run([&] {
    List({Wallet(1), Wallet(2)});
    const auto today = static_cast<int64_t>(m_Events.m_dtNow);
    WalletHistoryListRec list{.ResultType = TReportEndType::PositionEnd};
    for (const int64_t id : {1, 2}) {
      list.lstOpen.push_back(Open(id, 100));
      // The server's record does have an intraday position, so the 0 below comes from the day and
      // not from an empty field.
      list.lstOpen.back().apIntraday = list.lstOpen.back().apConsolidated;
      // For wallet 1 this gives yesterday, today - 2 + 1, and for wallet 2 today. The end of the
      // list arrives today, and neither may show an intraday position.
      list.lstOpen.back().Age = test::NextPositionAge(today - 2 + id);
    }
    list.Age = test::NextPositionAge(today);
    m_Manager->SafeAddWalletPositionFull(std::move(list));
    Settle();
    for (const int64_t id : {1, 2}) {
      const TRoteamentoWalletAsset* const asset = m_Manager->FindOwnWallet(id)->GetPositionAsset(kStock);
      EXPECT_EQ(asset->GetQtdOpenPosition(TPositionType::ptConsolidated), 100) << id;
      EXPECT_EQ(asset->GetQtdOpenPosition(TPositionType::ptIntraday), 0) << id;
    }
  });
}

TEST_F(Wallets, HaveTheLimitsThatTheUserHasSet) {
  // Written before the manager exists. Wallet 2 has no entry under its own id and must stay
  // without the limit of wallet 1.
  const std::string key = RegistryPaths().strBaseKey + "ControlRisk\\Wallets\\-1\\1";
  RegWriteBoolPath(key, "BlockLossPosition", true);
  RegWriteStringPath(key, "LossPosition", "250");
  Run([&] {
    List({Wallet(1), Wallet(2)});
    EXPECT_EQ(m_Manager->FindOwnWallet(1)->ControlRisk().dLossPosition, 250);
    EXPECT_FALSE(m_Manager->FindOwnWallet(2)->ControlRisk().bBlockLossPosition);
  });
}

// Support finds out by it where a position has gone.
TEST_F(Wallets, AreFollowedInTheLog) {
  InitializeLogs();
  Run([&] {
    List({});
    // Comes before its wallet, so the log first has it as not found and later as a pending
    // position that was applied.
    m_Manager->SafeAddWalletOpenPosition(Open(1, 100));
    Settle();
    TNewWallet gone = Wallet(5);
    gone.bDelete = true;
    // With kLast the list has three entries: 1 is new, 5 is to be deleted but unknown, and 99 is
    // updated. That makes the two wallets in total that the closing line reports. The empty list
    // after it removes wallet 1 again.
    List({Wallet(1), gone});
    List({});
  });
  // Logging ends before the files are read, so the last lines are looked for only when it is
  // complete.
  FinalizeLogs();
  const std::string log = test::ReadLogs(), list = "TWalletManager.UpdateFullHistory : ";
  for (const std::string& line :
       {std::string("TWalletManager.UpdateOpenPosition : WALLET NOT FOUND : WalletID=1 AssetID=PETR4_B_0"),
        list + "Beginning updating wallets : BrokerID=7 Conta=4711 SubConta= WalletCount=3",
        list + "NEW : WalletID=1 WalletName=W1 WalletType=CreatedByUser Conta=4711 SubConta=",
        list + "NOT FOUND : WalletID=5", list + "UPDATED : WalletID=99",
        list + "Finished updating wallets : BrokerID=7 Conta=4711 SubConta= TotalWallets=2 nNew=1 nRemoved=0 "
               "nUpdated=1 nPending=0",
        std::string("TWalletManager.ProcessPendingPosition : Begin"),
        std::string("TWalletManager.UpdateOpenPosition : WalletID=1 WalletName=W1 PositionAsset=PETR4_B_0"),
        list + "INVALID : WalletID=1 WalletName=W1 WalletType=CreatedByUser"}) {
    EXPECT_NE(log.find(line), std::string::npos) << line;
  }
}

TEST_F(Wallets, OutlastARun) {
  KrellTradeHistoryListRec trades;
  trades.lstTrades = {{.AssetID = kStock, .nQtd = 100, .nWalletID = 1}};
  Run([&] {
    List({Wallet(1, GeneralWallet)});
    m_Account->TradeHistory(trades);
  });
  Run([&] {
    // No list is sent in this run, so the wallet and its trade must have outlasted the first
    // manager.
    ASSERT_TRUE(m_Manager->FindOwnWallet(1));
    const TRoteamentoWalletAsset* const asset = m_Manager->FindOwnWallet(1)->GetPositionAsset(kStock);
    ASSERT_TRUE(asset);
    EXPECT_EQ(asset->TradesHistory().size(), 1u);
    EXPECT_EQ(m_Manager->GetWalletDefault(m_Account->GetAccountDescription()), m_Manager->FindWallet(1));
    EXPECT_EQ(m_Manager->GetDisplayName(m_Manager->FindWallet(1)->GetAccDesc()), "Default");
  });
}

// Wallets of others are known beside those of the user, and may turn out to be theirs.
TEST_F(Wallets, TellWhoseTheyAre) {
  Run([&] {
    List({Wallet(1, SignalMAM)});
    TNewWallet follower = Wallet(2, FollowerMAM);
    follower.bFromThisLicense = false;
    follower.nSignalWalletID = 1;
    follower.wssStatus = TSignalStatus::wssRunning;
    Strategies({Wallet(1, SignalMAM), follower});
    EXPECT_TRUE(m_Manager->FindWallet(2));
    EXPECT_FALSE(m_Manager->FindOwnWallet(2));
    EXPECT_TRUE(m_Manager->MultiAccounts().HasWalletFollowerActive(1));
    EXPECT_EQ(m_Manager->MultiAccounts().BuildStructure().at(1).Followers.size(), 1u);

    TNewWallet sold = Wallet(1, SignalMAM);
    sold.bFromThisLicense = false;
    // This list lacks wallet 2, which belongs to another user and is therefore forgotten. Wallet 1
    // is no longer the user's own but keeps its place in the structure, now without followers.
    Strategies({sold});
    EXPECT_FALSE(m_Manager->FindOwnWallet(1));
    EXPECT_FALSE(m_Manager->FindWallet(2));
    EXPECT_TRUE(m_Manager->MultiAccounts().BuildStructure().at(1).Followers.empty());
  });
}

// Strategies of different users, whose ids look the same when written one after the other.
TEST_F(Wallets, KeepStrategiesAndFavourites) {
  // User 1 with wallet 23 and, further down, user 12 with wallet 3 both read 123 when joined, so a
  // key made that way would confuse them.
  WalletStrategyRec entry{.nInstanceID = 5, .nUserID = 1, .nWalletID = 23, .nBrokerID = TBrokerID{7}};
  const FavoriteStrat favorite{5, 1, 23, TBrokerID{7}, "4711", ""};
  Run([&] {
    List({});
    entry.strStrategyName = "A";
    m_Manager->SafeAddWalletStrategySingle(entry);
    entry.nUserID = 12;
    entry.nWalletID = 3;
    entry.strStrategyName = "B";
    m_Manager->SafeAddWalletStrategyFull({.lstWallets = {entry}});
    TCopyTradingManager& copies = m_Manager->CopyTradings();
    ASSERT_TRUE(test::WaitFor([&] { return copies.Count() == 2; }));
    EXPECT_EQ(copies.GetStrategyByID(1, 23)->Entry().strStrategyName, "A");
    EXPECT_EQ(copies.GetStrategyByID(12, 3)->Entry().strStrategyName, "B");
    // The entry still describes strategy B, so only that one may go.
    entry.bRemove = true;
    m_Manager->SafeAddWalletStrategySingle(entry);
    ASSERT_TRUE(test::WaitFor([&] { return copies.Count() == 1; }));
    EXPECT_TRUE(copies.GetStrategyByID(1, 23));

    EXPECT_FALSE(copies.SendFavoriteWallet({.nWalletID = 0}));
    EXPECT_TRUE(copies.SendFavoriteWallet(favorite));
    // Looked for while the manager still runs, so the file cannot owe its existence to the
    // shutdown.
    EXPECT_TRUE(test::WaitFor([] { return LoadFavoritesFromFile().size() == 1; })) << "at once";
    EXPECT_FALSE(copies.SendStartTrading(TAccountDescription::Create(TBrokerID{7}, "4711"), 1, 5, true));
  });
  // In the next run, before the store has told of the strategies: its wallet is not gone, it has changed.
  struct TWatcher final : IWalletNotifiable {
    void WalletListChange() override {}
    void WalletDefinitionChange(const TAccountDescription& AccDesc, TWalletPosition*,
                                TWalletUpdateType wutType) override {
      m_Changes.emplace_back(AccDesc.nWalletID, wutType);
    }
    void WalletPositionChange(const TAccountDescription&, TWalletPosition&,
                              TRoteamentoWalletAsset*) override {}
    std::vector<std::pair<int64_t, TWalletUpdateType>> m_Changes;
  } watcher;
  Run([&] {
    // The watcher is declared outside the body and so outlives the manager that keeps a pointer to
    // it.
    m_Manager->Subscribers().m_lstWallet.Add(&watcher);
    TCopyTradingManager& copies = m_Manager->CopyTradings();
    EXPECT_TRUE(copies.IsFavorite(favorite));
    // Sending a favourite a second time takes it back. The flag changes at once, while the
    // subscribers may hear of it only when messages are served, hence the wait.
    copies.SendFavoriteWallet(favorite);
    EXPECT_FALSE(copies.IsFavorite(favorite));
    ASSERT_TRUE(test::WaitFor([&] { return !watcher.m_Changes.empty(); }));
    // Compares the whole list, so a second notification or one for another wallet would fail, too.
    EXPECT_EQ(watcher.m_Changes, (decltype(watcher.m_Changes){{23, TWalletUpdateType::wutUpdated}}));
  });
}

}  // namespace
}  // namespace kestro
