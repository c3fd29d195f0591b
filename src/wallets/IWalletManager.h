#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/Currency.h"
#include "platform/Thread.h"
#include "records/RoutingIds.h"

namespace kestro {

class TRoteamentoBasicAccount;
class TRoteamentoBasicAsset;
class TRoteamentoBasicPosition;
class TRoteamentoOrder;
enum class TBrokerConnectionState : uint8_t;
enum class TWalletType : uint8_t;
struct AccountOpenPositionRec;
struct AccountTotalPositionRec;
struct PositionTradeRec;
struct RealTimePacket;
struct TAccountDescription;
struct TAssetIdentifier;
struct WalletHistoryListRec;
struct WalletStrategyListRec;
struct WalletStrategyRec;

// The manager of wallets, as accounts, brokers and the routing manager see it. Without one nothing belongs to
// a wallet. All but the operations named SafeAdd are called under the routing lock, and none of them throws:
// they run inside every order.
class IWalletManager {
 public:
  virtual platform::WindowId GetHandle() const = 0;

  // Orders and their trades
  virtual void NewOrderFull(TRoteamentoOrder& Order, Currency curOldBrokerage, bool bUpdateFull) = 0;
  virtual void DeleteOrder(TRoteamentoOrder& Order, bool bRemoveZeroOrder) = 0;
  virtual void RefreshWalletTradeList(const TAccountDescription& AccDesc,
                                      const std::vector<PositionTradeRec>& lstTrades) = 0;
  virtual void ClearHistoryTrades(const TAccountDescription& AccDesc) = 0;
  virtual void AddTradesHistory(const TAccountDescription& AccDesc,
                                const std::vector<PositionTradeRec>& lstTrades) = 0;

  // Wallets, as positions. Null or none when there is no such wallet.
  virtual TRoteamentoBasicPosition* GetWalletByDescription(const TAccountDescription& AccDesc) = 0;
  virtual TRoteamentoBasicPosition* GetWalletDefault(const TAccountDescription& AccDesc) = 0;
  // Those of its sub-accounts, too
  virtual std::vector<TRoteamentoBasicPosition*> TryGetWallets(TBrokerID nBrokerID,
                                                               std::string_view strAccountID) = 0;
  virtual TRoteamentoBasicAsset* GetPositionAsset(const TAccountDescription& AccDesc,
                                                  const TAssetIdentifier& AssetID) = 0;
  virtual void AfterZeroWalletPosition(const TAccountDescription& AccDesc,
                                       const TAssetIdentifier& AssetID) = 0;
  // Moves a quantity from one wallet of an account to another; no order leaves for it. Whether the request
  // did.
  virtual bool RequestWalletAssetTransfer(const TAccountDescription& AccDescFrom,
                                          const TAccountDescription& AccDescTo, int64_t nQtd,
                                          const TAssetIdentifier& AssetID) = 0;
  virtual bool HasWalletFollowerActive(int64_t nWalletID) const = 0;  // other accounts copy its orders
  virtual TWalletType GetWalletType(const TAccountDescription& AccDesc) = 0;  // Unknown: no such wallet
  // The general wallet of the account is flat while another one holds the asset.
  virtual bool ShowWarningWallet(const TAccountDescription& AccDesc,
                                 const TAssetIdentifier& AssetID) const = 0;
  // Whether it may trade the asset; else `strAllowed` names those that it may.
  virtual bool IsAllowedAsset(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID,
                              std::string& strAllowed) = 0;
  // The name of a wallet, or of the group of wallets that the description names; empty when there is none.
  virtual std::string GetDisplayName(const TAccountDescription& AccDesc) = 0;

  // What happens around them
  virtual void OnDisconnect() = 0;
  virtual void OnDestroyBroker(TBrokerID nBrokerID) = 0;
  virtual void DateChanged(bool bUTC, int32_t nCustomTZone) = 0;
  virtual void ClearZeroOrders(bool bPasswordError) = 0;
  virtual void ProcessPendingFullHistory() = 0;  // wallets that came before their account or sub-account
  virtual void PositionChange() = 0;
  // True when the state has changed.
  virtual bool ChangeQuellarState(TBrokerConnectionState State) = 0;
  virtual bool ChangeCopyState(int64_t nInstanceID, TBrokerConnectionState State) = 0;
  virtual std::vector<int64_t> CopyInstances() const = 0;  // all that are known

  // From the routing connection's thread
  virtual void SafeAddWalletOpenPosition(AccountOpenPositionRec Position) = 0;
  virtual void SafeAddWalletDailyPosition(AccountTotalPositionRec Position) = 0;
  virtual void SafeAddWalletPositionFull(WalletHistoryListRec PositionFull) = 0;
  virtual void SafeAddWalletHistoryFull(WalletHistoryListRec PositionFull) = 0;
  virtual void SafeAddWalletStrategyHistoryFull(WalletHistoryListRec PositionFull) = 0;
  virtual void SafeAddWalletStrategySingle(WalletStrategyRec StrategyRec) = 0;
  virtual void SafeAddWalletStrategyFull(WalletStrategyListRec TradeFollowList) = 0;
  virtual void SafeAddRealTimeData(RealTimePacket RTPacket) = 0;

 protected:
  ~IWalletManager() = default;
};

inline constinit std::atomic<IWalletManager*> g_WalletManager{nullptr};

}  // namespace kestro
