/*
 * Test fixture that builds a logged-in routing world with four wallets on one account, then runs a
 * test body inside it. Run does the setup and teardown around the body. The static builders make
 * the records a body needs, while Hold and Follow hand such records to the managers and call
 * Settle before returning. They reach the managers through World and Manager, which Run sets, so
 * they belong inside a body.
 */
#pragma once

#include <cstdlib>
#include <functional>
#include <memory>
#include <utility>

#include "records/WalletRecords.h"
#include "routing/manager/ManagerWorld.h"
#include "support/PositionAge.h"
#include "wallets/WalletManagerU.h"
#include "wallets/WalletPositionU.h"

namespace kestro::test {

inline constexpr int64_t kGeneral = 1, kOwn = 2, kSignal = 3, kFollower = 4;

// An account with a general wallet, one of the user, one that leads and one that follows it.
class TWalletWorld : public testing::Test {
 protected:
  using enum TWalletType;
  void Run(const std::function<void()>& body) {
    RunOnThread([&] {
      TManagerWorld world;
      // Points at a local of this lambda, so it is usable only until the body and the teardown
      // have finished.
      World = &world;
      world.LogIn();
      CreateWalletManager();
      Manager = static_cast<TWalletManager*>(g_WalletManager.load());
      world.Manager->GetCorretoraByID(kBroker)->ChangeServiceState(
          TBrokerConnectionService::csWallet, TBrokerConnectionState::hcsBrokerConnected);
      WalletHistoryListRec list{.nBrokerID = kBroker};
      const std::pair<int64_t, TWalletType> wallets[] = {
          {kGeneral, GeneralWallet}, {kOwn, CreatedByUser}, {kSignal, SignalMAM}, {kFollower, FollowerMAM}};
      for (const auto& [id, type] : wallets) {
        TNewWallet& wallet = list.lstWallets.emplace_back();
        wallet.nWalletID = id;
        wallet.nBrokerID = kBroker;
        wallet.strAccountID = "ACC1";
        wallet.wtWallet = type;
        // Only the follower names a wallet to copy, kSignal; the other three carry -1.
        wallet.nSignalWalletID = type == FollowerMAM ? kSignal : -1;
      }
      Manager->SafeAddWalletHistoryFull(std::move(list));
      world.Settle();
      world.AnswerWithoutOrders();
      body();
      // Runs while the local world still exists, since that is destroyed only when the lambda
      // ends.
      DestroyWalletManager();
    });
  }
  static TAccountDescription Wallet(int64_t id) {
    return TAccountDescription::Create(kBroker, "ACC1", {}, id);
  }

  // Closes what the wallet holds at the market's price.
  static ZeroOrderRec ToClose(int64_t wallet) {
    ZeroOrderRec zero;
    zero.AccDesc = Wallet(wallet);
    zero.AssetID = kPetr;
    zero.strPassword = kPassword;
    zero.nParcQtd = zero.dPrice = -1;
    zero.bosSide = TKrellOrderSide::Unknown;
    zero.ptPositionType = TPositionType::ptUndefined;
    return zero;
  }

  static TPositionAge Age() {
    TPositionAge age = NextPositionAge();
    // Replaces the login in the generated age with the routing login current at the time of the
    // call, so build positions after LogIn.
    age.nLogin = g_nRoutingLogin;
    return age;
  }
  static AccountOpenPositionRec Position(int64_t wallet, int64_t quantity, double price = 10) {
    AccountOpenPositionRec position;
    position.nBrokerID = kBroker;
    position.strAccountID = "ACC1";
    position.AssetID = kPetr;
    position.nWalletID = wallet;
    // The sign of quantity picks the side and its magnitude the size: -300 becomes Sell 300, and 0
    // becomes Buy 0. Intraday and consolidated get the same values.
    position.apIntraday = position.apConsolidated = {
        quantity < 0 ? TKrellOrderSide::Sell : TKrellOrderSide::Buy, std::abs(quantity), price};
    position.Age = Age();
    return position;
  }
  // Wallet 0 is the account itself.
  void Hold(int64_t wallet, int64_t quantity, double price = 10) {
    const AccountOpenPositionRec position = Position(wallet, quantity, price);
    wallet == 0 ? World->Manager->SafeAddOpenPosition(position)
                : Manager->SafeAddWalletOpenPosition(position);
    World->Settle();
  }

  static AccountTotalPositionRec Day(int64_t wallet, double bought, double sold) {
    AccountTotalPositionRec day{.nBrokerID = kBroker, .strAccountID = "ACC1", .AssetID = kPetr};
    day.nWalletID = wallet;
    // Equal amounts bought and sold leave the day flat, so only the prices differ: bought at 10
    // and sold at 12 is a gain of 2 on each of 100.
    day.nConsolBuyQtd = day.nConsolSellQtd = day.nIntradayBuyQtd = day.nIntradaySellQtd = 100;
    day.dConsolBuyAvgPrice = day.dIntradayBuyAvgPrice = bought;
    day.dConsolSellAvgPrice = day.dIntradaySellAvgPrice = sold;
    return day;
  }

  // What copy trading says of the wallet that follows
  void Follow(const std::function<void(TNewWallet&)>& change) {
    // Starts from the follower's current definition, so change needs to set only the fields that
    // differ. The wallet must already be registered, as the lookup is dereferenced directly.
    auto follower = std::make_unique<TNewWallet>(Manager->FindWallet(kFollower)->Definition());
    change(*follower);
    // Ownership of the copy moves into the message, so follower must not be used after this.
    SafePostMessage(Manager->GetHandle(), WM_WALLET_STRATEGY_HISTORY_UPDATE, std::move(follower));
    World->Settle();
  }

  TManagerWorld* World = nullptr;
  TWalletManager* Manager = nullptr;
};

}  // namespace kestro::test
