// What a wallet holds is closed once, as an account's is.
#include <numeric>

#include "routing/positions/RoteamentoAccountPositionU.h"
#include "support/NoWaiting.h"
#include "wallets/WalletWorld.h"

namespace kestro::test {
namespace {

using enum TKrellOrderStatus;

std::string LastError() { return TKestroAPIPersistent::LastRoutingError(); }

class WalletClosing : public TWalletWorld {
 protected:
  // What the order sells that leaves when the wallet is closed; 0: none does.
  int64_t Close(int64_t wallet) {
    World->Feed.Take();
    TRoteamentoOrder* order = nullptr;
    World->Manager->ZeroPosition(ToClose(wallet), order);
    return TakeSold();
  }
  int64_t TakeSold() {
    int64_t sold = 0;
    for (const KrellNewOrderRec& order : World->Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER))
      sold += order.Side == TKrellOrderSide::Sell ? order.nQtd : -order.nQtd;
    return sold;
  }

  void Add(int64_t wallet) {
    TNewWallet definition{.nWalletID = wallet, .nBrokerID = kBroker, .strAccountID = "ACC1"};
    SafePostMessage(Manager->GetHandle(), WM_WALLET_HISTORY_UPDATE,
                    std::make_unique<TNewWallet>(std::move(definition)));
    World->Settle();
  }
  // The broker, or its wallet service alone, was away.
  void Reconnect(bool isServiceAlone) {
    using enum TBrokerConnectionState;
    for (const auto state : {hcsDisconnected, hcsBrokerConnected}) {
      if (isServiceAlone) {
        SafePostMessage(World->Manager->GetHandle(), WM_WALLET_CONNECTION_STATE, IdValue(kBroker),
                        static_cast<int64_t>(state));
      } else {
        World->Report<WM_KRELL_CONNECTION_STATE>(kBroker, {kBroker, state, 3});
      }
      World->Settle();
    }
  }
  // All positions of a wallet
  void List(int64_t wallet, std::vector<AccountOpenPositionRec> positions) {
    WalletHistoryListRec list{
        .nBrokerID = kBroker, .strAccountID = "ACC1", .ResultType = TReportEndType::PositionEnd};
    list.nWalletID = wallet;
    list.lstOpen = std::move(positions);
    list.Age = Age();
    Manager->SafeAddWalletPositionFull(std::move(list));
  }

  // An order over 100 shares of a wallet, as the server reports it without numbers of events.
  static KrellOrderRec Sale(int64_t wallet, TKrellOrderStatus status, std::vector<int64_t> trades,
                            int64_t id = 1) {
    KrellNewOrderRec order;
    order.nBrokerID = kBroker;
    order.strAccountID = "ACC1";
    order.AssetID = kPetr;
    order.nKestroID = TLocalOrderID{id};
    order.nQtd = 100;
    order.Side = TKrellOrderSide::Sell;
    const int64_t traded = std::accumulate(trades.begin(), trades.end(), int64_t{0});
    KrellOrderRec report = TManagerWorld::ReportOf(order, status, traded, ++s_nReports);
    for (const int64_t quantity : trades)
      report.lstTrade.push_back({.dtDate = report.dtLastUpdate, .dPrice = 10, .nQtd = quantity});
    report.nWalletID = wallet;
    report.nEventID = -1;
    report.Age = Age();
    return report;
  }
  void Report(KrellOrderRec report) {
    World->Manager->SafeAddFullOrder(std::move(report));
    World->Settle();
  }

  static inline int64_t s_nReports = 0;
};

// What happened while nobody listened shows in the positions that come anew. Those may also never come.
TEST_F(WalletClosing, WaitsForThePositionsOfANewConnection) {
  struct {
    int64_t nWallet;
    bool bServiceAlone, bListed;
  } const cases[] = {{11, false, true}, {12, false, false}, {13, true, true}, {14, true, false}};
  Run([&] {
    const auto patience = TRoteamentoBasicPosition::AnswerTime.load();
    for (const auto& row : cases) {
      SCOPED_TRACE(row.nWallet);
      Add(row.nWallet);
      Hold(row.nWallet, 100);
      Reconnect(row.bServiceAlone);
      World->AnswerWithoutOrders();
      EXPECT_EQ(Close(row.nWallet), 0);
      if (row.bListed) {
        List(row.nWallet, {Position(row.nWallet, 60)});
        World->Settle();
      } else {
        TRoteamentoBasicPosition::AnswerTime = std::chrono::milliseconds(0);
      }
      EXPECT_EQ(Close(row.nWallet), row.bListed ? 60 : 100) << LastError();
      TRoteamentoBasicPosition::AnswerTime = patience;
    }
  });
}

// Which fills a position has shows in how it differs from the one before.
TEST_F(WalletClosing, TakesPositionsInTheirOrder) {
  Run([&] {
    Hold(kOwn, 500);
    Reconnect(true);
    Manager->SafeAddWalletOpenPosition(Position(kGeneral, 1));
    List(kOwn, {Position(kOwn, 300)});
    World->Manager->SafeAddFullOrder(Sale(kOwn, PartiallyFilled, {40}));
    World->Manager->SafeAddFullOrder(Sale(kOwn, PartiallyFilled, {40, 10}));
    Manager->SafeAddWalletOpenPosition(Position(kOwn, 260));
    World->Settle();
    const test::TNoWaiting forReports(TFillsAhead::ReportTime);
    EXPECT_EQ(Close(kOwn), 250) << LastError();
  });
}

// It holds nothing else, so what it buys now is all.
TEST_F(WalletClosing, KnowsOfTheListThatCameBeforeTheWallet) {
  constexpr int64_t kLate = 11;
  Run([&] {
    g_nRoutingLogin = NextLogin().nLogin;
    g_ClockRoutingLogin = platform::BootClock::now();
    List(kLate, {});
    World->Settle();
    Add(kLate);
    KrellOrderRec purchase = Sale(kLate, Filled, {100});
    purchase.Side = TKrellOrderSide::Buy;
    Report(purchase);
    EXPECT_EQ(Close(kLate), 100) << LastError();
  });
}

// An earlier run has sent it, or another program.
TEST_F(WalletClosing, LeavesWhatAnOrderClosesThatRests) {
  Run([&] {
    Reconnect(false);
    List(kOwn, {Position(kOwn, 300)});
    World->Settle();
    EXPECT_EQ(Close(kOwn), 0) << "such orders may still come";
    World->AnswerWithoutOrders();
    for (const int64_t wallet : {int64_t{0}, kGeneral, kOwn}) {
      KrellOrderRec closing = Sale(wallet, New, {}, wallet + 1);
      closing.octClosing = TKrellClosingType::FullClosing;
      Report(closing);
    }
    EXPECT_EQ(Close(kOwn), 100) << LastError() << "; that for the whole account may sell it, too";
  });
}

// The position comes later than the report of what changes it.
TEST_F(WalletClosing, KnowsWhatBelongsToTheWallet) {
  Run([&] {
    for (const int64_t wallet : {int64_t{0}, kGeneral, kOwn}) Hold(wallet, 100);
    KrellOrderRec transfer = Sale(kOwn, Filled, {100});
    transfer.TipoOrdem = TKrellOrderType::WalletTransfer;
    Report(transfer);
    EXPECT_EQ(Close(kOwn), 0);
    const TRoteamentoBasicAsset* const whole = World->Account()->Position()->GetBasicAsset(kPetr, 0);
    EXPECT_EQ(whole->GetQtdHeld(TPositionType::ptUndefined), 100);

    Add(11);
    Hold(11, 100);
    Report(Sale(0, Filled, {100}, 2));
    EXPECT_EQ(Close(kGeneral), 0) << "it has the orders of no wallet";
    Report(Sale(11, Filled, {100}, 2));  // the server gives it to another one
    EXPECT_EQ(Close(11), 0);
    EXPECT_EQ(Close(kGeneral), 100) << LastError();
  });
}

// A transfer closes a wallet without an order when the general one holds the opposite.
TEST_F(WalletClosing, TransfersNothingThatIsSoldAlready) {
  Run([&] {
    Hold(kGeneral, -100);
    Hold(kOwn, 100);
    Report(Sale(kOwn, Filled, {100}));
    EXPECT_EQ(Close(kOwn), 0);
    World->Feed.Take();
    TRoteamentoOrder* order = nullptr;
    EXPECT_FALSE(World->Manager->ZeroPosition(ToClose(kOwn), order));
    EXPECT_TRUE(World->Feed.Sent<TransferWalletAssetRec>(WM_WALLET_TRANSFER_ASSET).empty());
  });
}

// The order that has to be cancelled before may stay, and end much later. An account, wallet 0, waits as
// well.
TEST_F(WalletClosing, FollowsTheCancellationOnly) {
  Run([&] {
    for (const int64_t wallet : {11, 12}) {
      SCOPED_TRACE(wallet);
      const bool isRefused = wallet == 12;
      Add(wallet);
      Hold(wallet, 300);
      SendOrderRec request = World->Order();
      request.AccDesc = Wallet(wallet);
      ASSERT_TRUE(World->Manager->SendOrder(request)) << LastError();
      const auto sent = World->Feed.Sent<KrellNewOrderRec>(WM_KRELL_NEW_ORDER).at(0);
      const auto report = [&](TKrellOrderStatus status) {
        KrellOrderRec order = TManagerWorld::ReportOf(sent, status, 0, ++s_nReports);
        order.nWalletID = wallet;
        Report(order);
      };
      // Nothing can be cancelled before the server has named it.
      TRoteamentoOrder* order = nullptr;
      ASSERT_TRUE(World->Manager->CancelThenZeroPosition(ToClose(wallet), order)) << LastError();
      report(New);
      std::vector<KrellOrderCancelRec> cancels;
      for (auto& letter : World->Feed.Take()) {
        EXPECT_NE(letter.Message.id, uint32_t{WM_KRELL_NEW_ORDER}) << "its cancellation is not answered yet";
        if (auto cancel = letter.Message.Take<KrellOrderCancelRec>()) cancels.push_back(*cancel);
      }
      ASSERT_EQ(cancels.size(), 1u);
      if (isRefused) {
        World->Manager->SafeAddOrderResult({.nBrokerID = kBroker,
                                            .nMessageID = cancels[0].nMessageID,
                                            .ResultCode = TOrderEventStatus::RejectedMarket,
                                            .strClOrdID = cancels[0].strClOrdID});
        World->Settle();
      }
      report(Canceled);
      EXPECT_EQ(TakeSold(), isRefused ? 0 : 300);
    }
  });
}

}  // namespace
}  // namespace kestro::test
