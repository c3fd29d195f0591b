#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "records/AccountDescription.h"
#include "records/WalletRecords.h"
#include "wallets/WalletNotifiableU.h"

namespace kestro {

class TWalletManager;
class TWalletPosition;

// An account that is to follow a signal as soon as that one has a wallet.
struct TMAMFollowConfig {
  TAccountDescription AccountDesc;
  double dQuantity = 0;  // multiplies the copied quantities
  bool bRunning = false;
};

// One leading account that drives several others: the wallet that gives the signals, and those that follow
// it. Which belong together is read from the wallets themselves.
class TMultiAccountManagementManager final : private IWalletNotifiable {
 public:
  explicit TMultiAccountManagementManager(TWalletManager& Wallets);
  ~TMultiAccountManagementManager();

  struct TSignal {
    TWalletPosition* Wallet = nullptr;  // null while only followers are known
    std::vector<TWalletPosition*> Followers;
  };
  std::map<int64_t, TSignal> BuildStructure() const;  // by the signal's wallet
  void ListCame();                                    // of all wallets that take part in a copy instance
  bool HasWalletFollowerActive(int64_t nWalletId) const;

  // Of a signal's wallet a new follower, of a follower's wallet other settings
  bool FollowAccount(const TWalletPosition& Wallet, const TMAMFollowConfig& FollowConfig, bool bEdit);
  bool FollowEdit(FollowStrategyRequestRec WalletFollow, const TAccountDescription& AccDesc);
  static FollowStrategyRequestRec CreateSimpleStrategy();
  // By the account and the name that the signal's wallet will have
  void AddToWaitingFollow(const TAccountDescription& MasterDesc, std::string_view strWalletName,
                          TMAMFollowConfig FollowConfig);

 private:
  void ProcessWaitingList(const TWalletPosition& Wallet);  // it has come
  void LogWallet(const TWalletPosition& Wallet, bool bUpdated);
  void WalletListChange() override;
  void WalletDefinitionChange(const TAccountDescription&, TWalletPosition* Wallet,
                              TWalletUpdateType wutType) override;
  void WalletPositionChange(const TAccountDescription&, TWalletPosition&, TRoteamentoWalletAsset*) override {}

  TWalletManager& m_Wallets;
  std::map<std::string, std::vector<TMAMFollowConfig>> m_dctWaitingFollow;
  size_t m_nLoggedSignals = 0;
  std::map<int64_t, int64_t> m_dctLoggedFollowers;  // and their signals
};

}  // namespace kestro
