#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <variant>
#include <vector>

#include "core/ListMapU.h"
#include "core/MessageUtilsU.h"
#include "records/WalletRecords.h"
#include "routing/accounts/PendingPositions.h"
#include "routing/manager/RoteamentoNotifiableU.h"
#include "wallets/CopyTradingManagerU.h"
#include "wallets/IWalletManager.h"
#include "wallets/MultiAccountManagementManagerU.h"
#include "wallets/WalletInstanceU.h"
#include "wallets/WalletNotifiableU.h"

namespace kestro {

class TRoteamentoWalletAsset;
class TWalletPosition;

// Owns all wallets: those of the user, which belong to accounts of the routing manager, and those of others
// that the user follows. It gives them the orders of their accounts, and what the wallet service reports of
// them.
//
// Part of the trading model: orders come on any thread, all else on the connector thread, always under the
// routing lock.
class TWalletManager final : public IWalletManager, public IRoteamentoNotifiable {
 public:
  TWalletManager();
  // Once the accounts are read: fetches the wallets of the last run, and sets g_WalletManager.
  void AfterCreate();
  void Save();  // for the next one; without the lock
  ~TWalletManager();

  TWalletSubscribers& Subscribers() { return m_Subscribers; }
  TCopyTradingManager& CopyTradings() { return m_CopyTradings; }
  TMultiAccountManagementManager& MultiAccounts() { return m_MultiAccounts; }

  // ---- Wallets. Null when there is none.

  TWalletPosition* FindWallet(int64_t nWalletID) const;     // also of others
  TWalletPosition* FindOwnWallet(int64_t nWalletID) const;  // of the user
  template <class Call>
  void ForEachWallet(Call&& call) const {
    for (const auto& wallet : m_dctWallets.Values()) call(*wallet);
  }
  template <class Call>
  void ForEachOwnWallet(Call&& call) const;
  size_t CountOwnWallets() const;

  TRoteamentoBasicPosition* GetWalletByDescription(const TAccountDescription& AccDesc) override;
  TRoteamentoBasicPosition* GetWalletDefault(const TAccountDescription& AccDesc) override;
  std::vector<TRoteamentoBasicPosition*> TryGetWallets(TBrokerID nBrokerID,
                                                       std::string_view strAccountID) override;
  TRoteamentoBasicAsset* GetPositionAsset(const TAccountDescription& AccDesc,
                                          const TAssetIdentifier& AssetID) override;
  TWalletType GetWalletType(const TAccountDescription& AccDesc) override;
  bool HasWalletFollowerActive(int64_t nWalletID) const override {
    return m_MultiAccounts.HasWalletFollowerActive(nWalletID);
  }
  bool IsAllowedAsset(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID,
                      std::string& strAllowed) override;
  std::string GetDisplayName(const TAccountDescription& AccDesc) override;
  std::vector<TWalletPosition*> GetGroup(std::string_view strGroupID) const;
  bool ShowWarningWallet(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID) const override;

  // ---- Copy instances

  const std::vector<int64_t>& AllowedInstances() const { return m_lstInstancesAllowed; }
  TWalletInstance* GetInstanceInfo(int64_t nInstanceID);
  TBrokerConnectionState GetInstanceConnectionState(int64_t nInstanceID);
  bool GetIsValidInstance(int64_t nInstanceID);
  std::string GetInstanceNameByID(int64_t nInstanceID);
  TBrokerConnectionState QuellarState() const { return m_QuellarServiceState; }

  // ---- Orders and trades (WalletOrdersU.cpp)

  void NewOrderFull(TRoteamentoOrder& Order, Currency curOldBrokerage, bool bUpdateFull) override;
  void DeleteOrder(TRoteamentoOrder& Order, bool bRemoveZeroOrder) override;
  void RefreshWalletTradeList(const TAccountDescription& AccDesc,
                              const std::vector<PositionTradeRec>& lstTrades) override;
  void ClearHistoryTrades(const TAccountDescription& AccDesc) override;
  void AddTradesHistory(const TAccountDescription& AccDesc,
                        const std::vector<PositionTradeRec>& lstTrades) override;
  void ClearZeroOrders(bool bPasswordError) override;
  // Hints at other wallets that still hold the asset, where there is a user interface.
  void AfterZeroWalletPosition(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID) override;

  // To another wallet of the same account, or between a wallet and what belongs to none.
  bool SendTransferWalletAsset(const TAccountDescription& AccDescFrom, const TAccountDescription& AccDescTo,
                               const TAssetIdentifier& AssetID, int64_t nQtd, TKrellOrderSide Side);
  bool RequestWalletAssetTransfer(const TAccountDescription& AccDescFrom,
                                  const TAccountDescription& AccDescTo, int64_t nQtd,
                                  const TAssetIdentifier& AssetID) override;

  // ---- What happens around them

  void OnDisconnect() override;
  void OnDestroyBroker(TBrokerID nBrokerID) override;
  void DateChanged(bool bUTC, int32_t nCustomTZone) override;
  void ProcessPendingFullHistory() override;
  void PositionChange() override;
  bool ChangeQuellarState(TBrokerConnectionState State) override;
  bool ChangeCopyState(int64_t nInstanceID, TBrokerConnectionState State) override;
  std::vector<int64_t> CopyInstances() const override;

  // ---- From the routing connection's thread

  platform::WindowId GetHandle() const override { return m_Window.Id(); }
  void SafeAddWalletOpenPosition(AccountOpenPositionRec Position) override;
  void SafeAddWalletDailyPosition(AccountTotalPositionRec Position) override;
  void SafeAddWalletPositionFull(WalletHistoryListRec PositionFull) override;
  void SafeAddWalletHistoryFull(WalletHistoryListRec PositionFull) override;
  void SafeAddWalletStrategyHistoryFull(WalletHistoryListRec PositionFull) override;
  void SafeAddWalletStrategySingle(WalletStrategyRec StrategyRec) override;
  void SafeAddWalletStrategyFull(WalletStrategyListRec TradeFollowList) override;
  void SafeAddRealTimeData(RealTimePacket RTPacket) override;

 private:
  struct TMessage;
  struct TPendingCopyUpdate {  // how a wallet that is still to come follows
    TNewWallet Follower;
    bool bFromList = false;
  };
  using TPositionReport = std::variant<AccountOpenPositionRec, AccountTotalPositionRec, WalletHistoryListRec>;
  using TChangedWallets = std::map<int64_t, TAssetIdentifier>;  // the empty one: several
  using TAccountKey = std::tuple<TBrokerID, std::string, std::string>;

  void ProcessMessage(platform::Message& message);
  static const TMessage* FindMessage(uint32_t nMessage);

  // ---- Lists of wallets (WalletListsU.cpp)
  TWalletPosition* CreateNewWallet(const TNewWallet& PWallet, bool bFromServer);
  void ChangeWallet(TWalletPosition& Wallet, const std::function<void()>& change);
  // The only way out. `strWhere` begins its line in the log; empty: there is another one.
  void RemoveWallet(int64_t nWalletID, std::string_view strWhere = {});
  void Index(TWalletPosition& Wallet);
  void Unindex(const TWalletPosition& Wallet);
  std::vector<TWalletPosition*> WalletsOfAccount(TBrokerID nBrokerID, std::string_view strAccountID) const;
  TWalletPosition* FindGeneralWallet(TBrokerID nBrokerID, std::string_view strAccountID,
                                     std::string_view strSubAccountID) const;
  void KeepPending(TNewWallet PWallet);
  void ForgetPending(int64_t nWalletID);
  void ApplyPendingCopyUpdate(TWalletPosition& Wallet);
  void ProcessWalletResult(WalletResultRec Result);
  void ProcessWalletHistoryFull();
  void ProcessWalletStrategyHistoryFull();
  void UpdateFullHistory(WalletHistoryListRec List);
  void UpdateFullHistoryStrategy(WalletHistoryListRec List);
  void ProcessWalletHistoryUpdate(TNewWallet PWallet);
  void ProcessWalletStrategyHistoryUpdate(TNewWallet PWallet);

  // ---- Positions, reports and instances (WalletPositionReportsU.cpp)
  template <class Record>
  void ApplyPosition(const Record& position, TChangedWallets& changed);
  template <class Record>
  TWalletPosition* TakePosition(const Record& position, TChangedWallets& changed);
  void ApplyPosition(const WalletHistoryListRec& list, TChangedWallets& changed);
  void ProcessPendingPosition();
  void NotifyPositions(const TChangedWallets& changed);
  void ProcessWalletPositions();
  void ProcessPerformanceReportUpdateResult(KrellReportPerformance Report);
  void ProcessPerformanceReportHistoryResult(KrellReportPerformance Report);
  void ProcessAllowedCopyInstanceList(std::vector<int64_t> lstInstances);
  void ProcessInstanceInfo(InstanceCopyRec Info);

  TWalletPosition* FindOrderWallet(const TRoteamentoOrder& Order) const;

  // ---- IRoteamentoNotifiable
  void OnConnectionStateChange(TCorretora&, TBrokerConnectionState, TBrokerConnectionService) override {}
  void OnAccountChange(TCorretora* Corretora, TRoteamentoAccount* Account) override;
  void OnOrderChange(TCorretora*, TRoteamentoAccount*, TRoteamentoOrder&, TOrderUpdateType) override {}
  void OnOrderListChange(TCorretora&, TRoteamentoAccount*) override {}
  void OnOrderEventListChange(TCorretora&, TRoteamentoAccount&, TRoteamentoOrder*,
                              const std::vector<KrellOrderEventRec>&) override {}
  void OnPasswordChange(TRoutingLoginResult, bool, std::string_view) override {}
  void OnGHPInfoChange(TCorretora&) override {}

  platform::Window m_Window;
  TWalletSubscribers m_Subscribers;
  TListMap<int64_t, std::unique_ptr<TWalletPosition>> m_dctWallets;
  std::map<TAccountKey, std::vector<TWalletPosition*>, std::less<>> m_dctByAccount;  // those of the user

  std::vector<TNewWallet> m_lstPendingFullHistory;  // whose account is not known yet
  std::unordered_map<int64_t, TPendingCopyUpdate> m_dctPendingCopyUpdate;
  TMessageID m_nMsgIDWaitingToCreate = TMessageID::None;  // accepted, and its wallet is still to come
  std::unordered_map<int64_t, TPendingPositions> m_dctPendingPositions;  // of such wallets

  std::vector<int64_t> m_lstInstancesAllowed;
  std::map<int64_t, TWalletInstance> m_dctInstancesInfo;
  TBrokerConnectionState m_QuellarServiceState = TBrokerConnectionState::hcsDisconnected;

  TMessageQueueHandler<TPositionReport> m_mhPositions;
  TMessageQueueHandler<WalletHistoryListRec> m_lstWalletFull, m_lstWalletStrategyFull;

  TCopyTradingManager m_CopyTradings;
  TMultiAccountManagementManager m_MultiAccounts;
};

// On the connector thread, once the routing manager is there, and before it goes.
void CreateWalletManager();
void DestroyWalletManager();

template <class Call>
void TWalletManager::ForEachOwnWallet(Call&& call) const {
  for (const auto& [account, wallets] : m_dctByAccount) {
    for (TWalletPosition* const wallet : wallets) call(*wallet);
  }
}

}  // namespace kestro
