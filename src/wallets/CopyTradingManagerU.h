#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "core/MessageUtilsU.h"
#include "records/AccountDescription.h"
#include "records/WalletRecords.h"
#include "wallets/WalletStrategyU.h"

namespace kestro {

class TWalletManager;

struct TPlayOnFollowRec {       // a copy that is to start as soon as it has its wallet
  TAccountDescription AccDesc;  // of the follower's wallet
  int64_t nUserID = -1;         // who is followed
  int64_t nInstanceID = -1;
};

// Strategies that can be followed, and what the user does with them: mark, follow, start and stop. Part of
// the wallet manager, by whose window it is woken.
class TCopyTradingManager final {
 public:
  TCopyTradingManager(TWalletManager& Parent, platform::WindowId Handle);
  ~TCopyTradingManager();

  // ---- Strategies, by user and wallet

  TWalletStrategy* GetStrategyByID(int64_t nUserID, int64_t nWalletID);  // null when unknown
  size_t Count() const { return m_dctCopyTradings.size(); }

  // ---- Following. Refusals go to the log.

  // `bPrivateWallet`: the strategy need not be in the store.
  bool SendFollowStrategy(const TAccountDescription& AccDesc, int64_t nUserID, int64_t nWalletID,
                          FollowStrategyRequestRec Request, bool bPrivateWallet);
  // Of the follower's wallet that the description names; the user is for the log. `bSkipConfirmation`: else
  // somebody would have to agree, and nobody can be asked here.
  bool SendStopTrading(const TAccountDescription& AccDesc, int64_t nUserID, int64_t nInstanceID,
                       bool bSkipConfirmation);
  bool SendStartTrading(const TAccountDescription& AccDesc, int64_t nUserID, int64_t nInstanceID,
                        bool bSkipConfirmation);
  // All that the account copies and that holds the asset
  void SendStopTradingWithParam(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID);
  int32_t GetCopytradingQtdRunningWithParam(const TAccountDescription& AccDesc,
                                            const TAssetIdentifier& AssetID) const;
  int32_t CopytradingQtdRunning();
  // The follower's wallet has come. Whether its copy is about to start, behind the messages that wait. A list
  // starts none: it has all followers of a strategy, those that the user has paused, too.
  bool FollowerArrived(const TNewWallet& Follower, bool bFromList);
  bool IsWaitingCopy(const TWalletStrategy& Strategy) const;

  // ---- Favourites

  const std::vector<FavoriteStrat>& Favorites() const { return m_lstFavorites; }
  bool IsFavorite(const FavoriteStrat& Strategy) const;    // whatever its account
  bool SendFavoriteWallet(const FavoriteStrat& Strategy);  // marks it, or takes the mark away
  void SetFavorites(std::vector<FavoriteStrat> lstFavorites) { m_lstFavorites = std::move(lstFavorites); }
  bool TakeFavoritesChanged() { return std::exchange(m_bFavoritesChanged, false); }  // and are to be stored

  // ---- What the server says

  void SafeAddWalletStrategyFull(WalletStrategyListRec TradeFollowList);  // these three on any thread
  void SafeAddWalletStrategySingle(WalletStrategyRec Entry) {
    m_lstWalletStrategySingle.Send(std::move(Entry));
  }
  void SafeAddRealTimeData(RealTimePacket RTPacket) { m_lstRealTimeData.Send(std::move(RTPacket)); }
  void ProcessCopyTradingFull();
  void ProcessWalletStrategySingle();
  void ProcessRealTimeData();
  void ProcessCopyTradingResult(const CopyMessageResultRec& Result) const;
  void ProcessCopyTradingMessageResult(const CopyResultRec& Result) const;
  void ProcessCopyTradingWalletDetails(StrategyInfoResultRec Info);
  void ProcessCopyTradingChartResult(ChartInfoResultRec ChartInfo);
  void ProcessRemoveWaitingCopy(const FavoriteStrat& Strategy);  // the server has refused

  // ---- Behind what has led to them

  void ProcessPlayOnFollow(const TPlayOnFollowRec& Copy);
  void ProcessWalletUpdateFavorites(const FavoriteStrat& Strategy);

 private:
  using TStrategyKey = std::pair<int64_t, int64_t>;

  std::vector<TWalletStrategy*> UpdateWalletStrategy(std::vector<WalletStrategyRec> lstWallets);
  TWalletStrategy& AddStrategy(WalletStrategyRec Entry, std::string_view strOperation);
  bool RemoveWaitingCopy(int64_t nUserID, int64_t nWalletID, int64_t nInstanceID);
  void LogCopyAction(std::string_view strAction, int64_t nUserID, int64_t nInstanceID,
                     const TAccountDescription& AccDesc) const;
  bool IsWalletBlockedByRisk(const TAccountDescription& AccDesc) const;
  template <class Call>
  void ForEachRunningCopy(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID,
                          Call&& call) const;

  TWalletManager& m_ParentManager;
  std::map<TStrategyKey, TWalletStrategy> m_dctCopyTradings;
  std::vector<FavoriteStrat> m_lstFavorites;
  bool m_bFavoritesChanged = false;
  std::vector<FavoriteStrat> m_lstWaitingCopy;  // followed, but the follower's wallet has not come yet
  int64_t m_nLastSendAction = 0;                // HighResNowNs() of the last attempt to start
  TMessageQueueHandler<WalletStrategyListRec> m_lstWalletStrategyFull;
  TMessageQueueHandler<WalletStrategyRec> m_lstWalletStrategySingle;
  TMessageQueueHandler<RealTimePacket> m_lstRealTimeData;
};

}  // namespace kestro
