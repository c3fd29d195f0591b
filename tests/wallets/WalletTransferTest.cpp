#include "core/WindowMessages.h"
#include "records/WalletRecords.h"
#include "routing/manager/ManagerWorld.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "wallets/WalletManagerU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {
namespace {

using test::kBroker;
using test::kPetr;

// Shares go from one part of an account to another without an order, and never more than there are.
TEST(WalletTransfer, MovesOnlyWhatIsThere) {
  test::RunOnThread([] {
    test::TManagerWorld world;
    CreateWalletManager();
    auto& manager = *static_cast<TWalletManager*>(g_WalletManager.load());
    world.LogIn();
    SafePostMessage(world.Manager->GetHandle(), WM_WALLET_CONNECTION_STATE, IdValue(kBroker),
                    static_cast<int64_t>(TBrokerConnectionState::hcsBrokerConnected));
    WalletHistoryListRec list{.nBrokerID = kBroker, .strAccountID = "ACC1"};
    for (const int64_t id : {1, 2}) {
      TNewWallet& wallet = list.lstWallets.emplace_back();
      wallet.nWalletID = id;
      wallet.nBrokerID = kBroker;
      wallet.strAccountID = "ACC1";
    }
    manager.SafeAddWalletHistoryFull(std::move(list));
    world.Settle();
    {
      const TRoutingGuard guard(g_RoutingLock);
      const auto hold = [](TRoteamentoBasicPosition& position, int64_t quantity) {
        AccountOpenPositionRec open{.AssetID = kPetr};
        open.apConsolidated = open.apIntraday = {TKrellOrderSide::Buy, quantity, 38.5};
        position.UpdateOpenPosition(open);
      };
      hold(*world.Account()->Position(), 150);
      hold(*manager.FindOwnWallet(1), 50);
      hold(*manager.FindOwnWallet(2), 30);

      const auto part = [](int64_t id) { return TAccountDescription::Create(kBroker, "ACC1", "", id); };
      const auto move = [&](const TAccountDescription& from, const TAccountDescription& to,
                            int64_t quantity) {
        return manager.SendTransferWalletAsset(from, to, kPetr, quantity, TKrellOrderSide::Buy);
      };
      EXPECT_TRUE(move(part(0), part(1), 70)) << "what belongs to no wallet";
      EXPECT_FALSE(move(part(0), part(1), 71));
      EXPECT_TRUE(move(part(1), part(2), 50));
      EXPECT_FALSE(move(part(1), part(2), 51));
      EXPECT_FALSE(move(part(1), part(2), 0));
      EXPECT_FALSE(move(part(1), part(2), -5));
      EXPECT_FALSE(move(part(1), part(1), 5));
      EXPECT_FALSE(move(part(1), TAccountDescription::Create(kBroker, "ACC2", "", 2), 5));
    }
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

}  // namespace
}  // namespace kestro
