/*
 * Keeps the strategies that can be followed, keyed by user and wallet, and sends the user's
 * follow, start and stop requests to the broker. Incoming strategies and real-time packets go
 * through three lists tied to one window; the Process methods drain them, change the map and then
 * notify the subscribers. A new follow leaves an entry in m_lstWaitingCopy until its wallet
 * arrives in FollowerArrived, which may post a start and add the strategy to the favourites. Own
 * wallets belong to the parent manager and are looked up there each time.
 */
#include "wallets/CopyTradingManagerU.h"

#include <algorithm>

#include "core/TranslatorU.h"
#include "core/WindowMessages.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/RoutingLock.h"
#include "wallets/RoteamentoWalletAssetU.h"
#include "wallets/WalletManagerU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {
namespace {

constexpr int64_t kBetweenStarts = 200'000'000;  // ns

// The texts stand under the section WalletManagerU, not under the name of this class.
std::string UserText(std::string_view key) { return TTranslator::Translate("WalletManagerU", key); }

// Null both when there is no routing manager and when it does not find the broker; the senders
// answer both with the same ErrorCantComplete text.
TCorretora* FindBroker(const TAccountDescription& AccDesc) {
  TRoteamentoManager* const routing = g_RoteamentoManager;
  return routing ? routing->GetCorretoraByID(AccDesc.nCorretoraID) : nullptr;
}

std::string NameOf(const TCorretora* broker) { return broker ? broker->Nome() : std::string(); }

// These four ids alone make a favourite the same. The account and sub-account that FavoriteStrat
// also carries are not compared.
bool SameStrategy(const FavoriteStrat& a, const FavoriteStrat& b) {
  return a.nInstanceID == b.nInstanceID && a.nUserID == b.nUserID && a.nWalletID == b.nWalletID &&
         a.nBrokerID == b.nBrokerID;
}

void LogStrategy(std::string_view what, int64_t nUserID, int64_t nWalletID, std::string_view strName) {
  LogRotOptional(RecordText("TCopyTradingManager.", what, " : WalletID=", nWalletID, " nUserID=", nUserID,
                            " strStrategyName=", strName));
}

void LogRealTime(const RealTimePacket& packet) {
  const bool isEmpty = packet.nOpenQtd == 0 && packet.nDailyBuyQtd == 0 && packet.nDailySellQtd == 0;
  // Packets without any quantity are left out of the log. The flag is tested here so that the long
  // text below is not built when optional logging is off.
  if (isEmpty || !g_bLogRotOptional) return;
  LogRotOptional(RecordText(
      "TCopyTradingManager.UpdateStrategyRealTime : WalletID=", packet.nWalletID, " nUserID=", packet.nUserID,
      " AssetID", packet.AssetID.ToString(), " Side=", KrellOrderSideToString(packet.bosOpenSide), " nQtd=",
      packet.nOpenQtd, " nDailyBuyQtd=", packet.nDailyBuyQtd, " dDailyBuyAvgPrice=", packet.dDailyBuyAvgPrice,
      " nDailySellQtd=", packet.nDailySellQtd, " dDailySellAvgPrice=", packet.dDailySellAvgPrice));
}

}  // namespace

// The three lists share the window but have a message id each, so that each message leads to the
// Process method that drains its list.
TCopyTradingManager::TCopyTradingManager(TWalletManager& Parent, platform::WindowId Handle)
    : m_ParentManager(Parent),
      m_lstWalletStrategyFull(Handle, WM_WALLET_STRATEGY_FULL),
      m_lstWalletStrategySingle(Handle, WM_WALLET_STRATEGY_SINGLE),
      m_lstRealTimeData(Handle, WM_WALLET_STRATEGY_REALTIMEDATA) {}

TCopyTradingManager::~TCopyTradingManager() {
  // The map is cleared by hand because members are destroyed only after this body, when the guard
  // has already given the lock back.
  const TRoutingGuard guard(g_RoutingLock);  // they follow assets
  m_dctCopyTradings.clear();
}

// ---- Strategies

TWalletStrategy* TCopyTradingManager::GetStrategyByID(int64_t nUserID, int64_t nWalletID) {
  // The pointer leads into m_dctCopyTradings and is valid only until that entry is erased, as a
  // removal in ProcessWalletStrategySingle does. Do not keep it beyond that.
  const auto found = m_dctCopyTradings.find({nUserID, nWalletID});
  return found != m_dctCopyTradings.end() ? &found->second : nullptr;
}

// Inserts an unknown strategy or updates the known one in place, so an update does not replace the
// object that others may point to. The result refers to the entry in the map.
TWalletStrategy& TCopyTradingManager::AddStrategy(WalletStrategyRec Entry, std::string_view strOperation) {
  TWalletStrategy* const known = GetStrategyByID(Entry.nUserID, Entry.nWalletID);
  LogStrategy(std::string(strOperation) + (known ? " : UPDATE" : " : NEW"), Entry.nUserID, Entry.nWalletID,
              Entry.strStrategyName);
  // Copied before Entry is moved away in the call that also needs the key.
  const TStrategyKey key{Entry.nUserID, Entry.nWalletID};
  if (!known) {
    return m_dctCopyTradings.try_emplace(key, m_ParentManager.Subscribers(), std::move(Entry)).first->second;
  }
  known->UpdateWalletStrategyFull(std::move(Entry));
  return *known;
}

void TCopyTradingManager::SafeAddWalletStrategyFull(WalletStrategyListRec TradeFollowList) {
  // An empty list is logged as nil but still sent on, so that the subscribers get an answer to its
  // nRequestID.
  const size_t count = TradeFollowList.lstWallets.size();
  LogRotOptional("TCopyTradingManager.SafeAddWalletStrategyFull : PTradeFollowList.Count=" +
                 (count > 0 ? std::to_string(count) : "nil"));
  m_lstWalletStrategyFull.Send(std::move(TradeFollowList));
}

// Adds and updates only: strategies that are absent from the list stay in the map. The result
// follows the order of the list, and a wallet that stands in it twice gives the same pointer
// twice, with the later entry winning.
std::vector<TWalletStrategy*> TCopyTradingManager::UpdateWalletStrategy(
    std::vector<WalletStrategyRec> lstWallets) {
  const std::string where = "TCopyTradingManager.UpdateWalletStrategy : ";
  std::vector<TWalletStrategy*> strategies;
  if (lstWallets.empty()) {
    LogRotOptional(where + "lstWallets=nil");
    return strategies;
  }
  LogRotOptional(where + "Beginning updating wallets : WalletCount=" + std::to_string(lstWallets.size()));
  for (WalletStrategyRec& entry : lstWallets)
    strategies.push_back(&AddStrategy(std::move(entry), "UpdateWalletStrategy"));
  LogRotOptional(where + "Finished updating wallets : TradeFollowTotal= " + std::to_string(Count()));
  return strategies;
}

void TCopyTradingManager::ProcessCopyTradingFull() {
  m_lstWalletStrategyFull.Drain(
      1, 0, "TCopyTradingManager.ProcessCopyTradingFull : Error=", [this](WalletStrategyListRec list) {
        // UpdateWalletStrategy returns no strategies for an empty list, and the notification goes
        // out all the same with the request id.
        const auto strategies = UpdateWalletStrategy(std::move(list.lstWallets));
        m_ParentManager.Subscribers().NotifyTradeFollowListChange(strategies, list.nRequestID);
      });
}

void TCopyTradingManager::ProcessWalletStrategySingle() {
  const auto process = [this](WalletStrategyRec entry) {
    // Copied first, because entry may be moved into the map before the notification needs the ids.
    const int64_t user = entry.nUserID, wallet = entry.nWalletID;
    // Stays null for a removal, which is how the subscribers learn that the strategy is gone. The
    // entry is erased before they are told, so a lookup from there no longer finds it.
    TWalletStrategy* strategy = nullptr;
    if (entry.bRemove) {
      LogStrategy("UpdateSingleStrategy : REMOVE", user, wallet, entry.strStrategyName);
      m_dctCopyTradings.erase({user, wallet});
    } else {
      strategy = &AddStrategy(std::move(entry), "UpdateSingleStrategy");
    }
    m_ParentManager.Subscribers().NotifyTradeFollowChange(user, wallet, strategy);
    // Stands after the last use of strategy, so that no pointer into the map is carried across the
    // moment when others may take the lock.
    g_RoutingLock.LetOthersIn();
  };
  m_lstWalletStrategySingle.Drain(50, 0, "TCopyTradingManager.ProcessWalletStrategySingle : Error=", process);
}

void TCopyTradingManager::ProcessRealTimeData() {
  const auto process = [this](const RealTimePacket& packet) {
    // A packet for an unknown strategy is logged and dropped. It does not create one, unlike the
    // details in ProcessCopyTradingWalletDetails.
    if (TWalletStrategy* const strategy = GetStrategyByID(packet.nUserID, packet.nWalletID)) {
      // The result decides only whether the packet is logged; the subscribers are notified in both
      // cases.
      if (strategy->UpdateStrategyRealTime(packet)) LogRealTime(packet);
      m_ParentManager.Subscribers().NotifyTradeFollowPositionChange(*strategy);
    } else {
      LogRotOptional(RecordText("TCopyTradingManager.UpdateStrategyRealTime : NOT FOUND : WalletID=",
                                packet.nWalletID, " nUserID=", packet.nUserID));
    }
    g_RoutingLock.LetOthersIn();
  };
  m_lstRealTimeData.Drain(50, 0, "TCopyTradingManager.ProcessRealTimeData : Error=", process);
}

// Only logs the status. Strategies and waiting copies stay as they are and no subscriber is told;
// the message result below is treated alike.
void TCopyTradingManager::ProcessCopyTradingResult(const CopyMessageResultRec& Result) const {
  LogRotOptional("TCopyTradingManager.ProcessCopyTradingResult : ResultCode=" +
                 OrderEventStatusToString(Result.ResultCode));
}

void TCopyTradingManager::ProcessCopyTradingMessageResult(const CopyResultRec& Result) const {
  LogRotOptional("TCopyTradingManager.ProcessCopyTradingMessageResult : ResultCode=" +
                 RequestResultToString(Result.ResultCode));
}

void TCopyTradingManager::ProcessCopyTradingWalletDetails(StrategyInfoResultRec Info) {
  // The ids are copied because Info is moved into the strategy, while the notification at the end
  // still needs them.
  const int64_t user = Info.nUserID, wallet = Info.nWalletID;
  TWalletStrategy* strategy = GetStrategyByID(user, wallet);
  LogRotOptional(RecordText("TCopyTradingManager.ProcessCopyTradingWalletDetails : ",
                            strategy ? "UPDATED" : "CREATED", " : nUserID=", user, " nWalletID=", wallet));
  if (strategy) {
    strategy->UpdateWalletStrategyAdminInfo(std::move(Info));
  } else {
    // Details may come before the strategy itself. The entry made here is later found by
    // AddStrategy, which then updates it instead of adding a second one.
    strategy = &m_dctCopyTradings.try_emplace({user, wallet}, m_ParentManager.Subscribers(), std::move(Info))
                    .first->second;
  }
  m_ParentManager.Subscribers().NotifyTradeFollowChange(user, wallet, strategy);
}

void TCopyTradingManager::ProcessCopyTradingChartResult(ChartInfoResultRec ChartInfo) {
  TWalletStrategy* const strategy = GetStrategyByID(ChartInfo.nUserID, ChartInfo.nWalletID);
  // A chart cannot create a strategy, so one without an entry in the map is reported as an error
  // and dropped.
  if (!strategy) {
    return LogError(RecordText("TCopyTradingManager.ProcessCopyTradingChartResult : NOT FOUND : nUserID=",
                               ChartInfo.nUserID, " nWalletID=", ChartInfo.nWalletID));
  }
  strategy->UpdateWalletStrategyChartInfo(std::move(ChartInfo));
  m_ParentManager.Subscribers().NotifyTradeFollowChartChange(*strategy);
}

// ---- Following

bool TCopyTradingManager::SendFollowStrategy(const TAccountDescription& AccDesc, int64_t nUserID,
                                             int64_t nWalletID, FollowStrategyRequestRec Request,
                                             bool bPrivateWallet) {
  LogRoteamento(RecordText("TWalletManager.SendFollowStrategy : InstanceID=", Request.nInstanceID,
                           " UserID=", nUserID, " WalletID=", nWalletID,
                           " RiskWalletID=", Request.nSignalWalletID, " bPrivate=", bPrivateWallet));
  // A public strategy has to be in the map before it can be followed. A private wallet is exempt
  // from this and goes to the broker without an entry.
  const bool isKnown = GetStrategyByID(nUserID, nWalletID) != nullptr;
  // Worked out before Request is moved. Only a new follow of a public strategy waits for its
  // wallet; an unfollow or a private wallet leaves no waiting entry.
  const bool isNew = Request.bCreate && isKnown && !bPrivateWallet;
  const int64_t instance = Request.nInstanceID;
  TCorretora* const broker = FindBroker(AccDesc);
  // This text stands when the broker or the strategy is missing and the broker is not asked.
  // Otherwise the broker gets it to fill in its own reason.
  std::string text = UserText("ErrorCantComplete");
  if (broker && (bPrivateWallet || isKnown) &&
      broker->SendFollowStrategy(AccDesc, nUserID, nWalletID, std::move(Request), text)) {
    if (isNew) {
      // Added only after the broker has accepted the request. The broker id can stay None because
      // waiting copies are compared by instance, user and wallet alone. Sending the same follow
      // twice adds two entries, which RemoveWaitingCopy erases together.
      m_lstWaitingCopy.push_back({.nInstanceID = instance,
                                  .nUserID = nUserID,
                                  .nWalletID = nWalletID,
                                  .nBrokerID = TBrokerID::None});
    }
    return true;
  }
  LogRoteamento(RecordText("TWalletManager.SendFollowStrategy : Corretora=", NameOf(broker),
                           " WalletID=", AccDesc.nWalletID, " ERROR=", text));
  return false;
}

void TCopyTradingManager::LogCopyAction(std::string_view strAction, int64_t nUserID, int64_t nInstanceID,
                                        const TAccountDescription& AccDesc) const {
  // Looked up only for the log: the signal wallet is written as -1 when the own wallet is not
  // known, and the action goes on.
  const TWalletPosition* const wallet = m_ParentManager.FindOwnWallet(AccDesc.nWalletID);
  LogRoteamento(RecordText("TWalletManager.", strAction, " : InstanceID=", nInstanceID, " UserID=", nUserID,
                           " nSignalWalletID=", wallet ? wallet->Definition().nSignalWalletID : -1,
                           " nFollowWalletID=", AccDesc.nWalletID));
}

// Without bSkipConfirmation nothing is sent and the call ends with the abort text, so callers that
// mean to stop must pass true. Unlike a start, a stop is not held back by risk, by the pause
// between starts or by a disabled signal.
bool TCopyTradingManager::SendStopTrading(const TAccountDescription& AccDesc, int64_t nUserID,
                                          int64_t nInstanceID, bool bSkipConfirmation) {
  LogCopyAction("SendStopTrading", nUserID, nInstanceID, AccDesc);
  TCorretora* const broker = FindBroker(AccDesc);
  std::string text;
  if (!broker) {
    text = UserText("ErrorCantComplete");
  } else if (!bSkipConfirmation) {
    text = UserText("ErrorUserAbort");
  } else if (broker->SendStopTrading(AccDesc, nInstanceID, AccDesc.nWalletID, text)) {
    return true;
  }
  LogRoteamento(RecordText("TWalletManager.SendStopTrading : Corretora=", NameOf(broker),
                           " BrokerID=", AccDesc.nCorretoraID, " ERROR=", text));
  return false;
}

bool TCopyTradingManager::SendStartTrading(const TAccountDescription& AccDesc, int64_t nUserID,
                                           int64_t nInstanceID, bool bSkipConfirmation) {
  // Tested before m_nLastSendAction is touched, so a start blocked by risk does not delay the next
  // one.
  if (IsWalletBlockedByRisk(AccDesc)) {
    LogRoteamento("TWalletManager.SendStartTrading : BlockByRisk : " + AccDesc.ToLogString());
    return false;
  }
  LogCopyAction("SendStartTrading", nUserID, nInstanceID, AccDesc);
  const int64_t now = HighResNowNs();
  // The time is stored even if this attempt is then refused, so each attempt begins the pause
  // anew. With starts at 1000, 1150 and 1300 ms the second is refused, and so is the third, being
  // 150 ms after the second. A last of 0 means no earlier attempt and passes.
  const int64_t last = std::exchange(m_nLastSendAction, now);
  const TWalletPosition* const wallet = m_ParentManager.FindOwnWallet(AccDesc.nWalletID);
  TCorretora* const broker = FindBroker(AccDesc);
  std::string text;
  if (!broker) {
    text = UserText("ErrorCantComplete");
  } else if (!bSkipConfirmation) {
    text = UserText("ErrorUserAbort");
  } else if (last != 0 && now - last < kBetweenStarts) {
    text = UserText("tr_FloodProtect");
  } else if (!wallet || !wallet->Definition().bSignalEnabled) {
    // An unknown wallet and a disabled signal end with the same text. The broker is asked only
    // when all the tests before have passed.
    text = UserText("SignalIsDisabled");
  } else if (broker->SendStartTrading(AccDesc, nInstanceID, AccDesc.nWalletID, text)) {
    return true;
  }
  LogRoteamento(RecordText("TWalletManager.SendStartTrading : Corretora=", NameOf(broker),
                           " BrokerID=", AccDesc.nCorretoraID, " ERROR=", text));
  return false;
}

bool TCopyTradingManager::IsWalletBlockedByRisk(const TAccountDescription& AccDesc) const {
  // An unknown wallet counts as not blocked. SendStartTrading still refuses it later, where it
  // needs the wallet's definition.
  const TWalletPosition* const wallet = m_ParentManager.FindOwnWallet(AccDesc.nWalletID);
  return wallet && wallet->IsBlockedByRisk();
}

template <class Call>
void TCopyTradingManager::ForEachRunningCopy(const TAccountDescription& AccDesc,
                                             const TAssetIdentifier& AssetID, Call&& call) const {
  // Calls back for the own wallets of the given broker and account whose copy is running in a
  // valid instance and which hold an open position in the asset. The return inside leaves only the
  // current wallet; the loop goes on with the next. The sub-account is not compared, so several
  // wallets of one account can match.
  m_ParentManager.ForEachOwnWallet([&](TWalletPosition& wallet) {
    if (wallet.InstanceID() == -1 || !m_ParentManager.GetIsValidInstance(wallet.InstanceID()) ||
        wallet.BrokerID() != AccDesc.nCorretoraID || wallet.Account() != AccDesc.strAccountID ||
        !IsRunningCopy(wallet.Definition().wssStatus) || !wallet.IsAllowedAsset(AssetID))
      return;
    // The wallet may not have this asset at all, hence the null test before its position is asked
    // for.
    const TRoteamentoWalletAsset* const asset = wallet.GetPositionAsset(AssetID);
    if (asset && asset->HasOpenPosition(TPositionType::ptUndefined)) call(wallet);
  });
}

void TCopyTradingManager::SendStopTradingWithParam(const TAccountDescription& AccDesc,
                                                   const TAssetIdentifier& AssetID) {
  ForEachRunningCopy(AccDesc, AssetID, [this](const TWalletPosition& wallet) {
    // Followers of both types are stopped, whereas GetCopytradingQtdRunningWithParam counts
    // SignalFollower only. The number it gives can thus be smaller than the number of copies
    // stopped here.
    const TWalletType type = wallet.WalletType();
    if (type == TWalletType::SignalFollower || type == TWalletType::FollowerMAM)
      SendStopTrading(wallet.GetAccDesc(), wallet.Definition().nUserID, wallet.InstanceID(), true);
  });
}

int32_t TCopyTradingManager::GetCopytradingQtdRunningWithParam(const TAccountDescription& AccDesc,
                                                               const TAssetIdentifier& AssetID) const {
  int32_t count = 0;
  ForEachRunningCopy(AccDesc, AssetID, [&](const TWalletPosition& wallet) {
    // The comparison adds 1 or 0.
    count += wallet.WalletType() == TWalletType::SignalFollower;
  });
  return count;
}

// Adds two groups: own follower wallets whose copy is running, and favourites whose follow was
// sent but whose wallet has not arrived. Two running wallets and one such favourite give 3. A
// waiting copy that is not a favourite is not counted.
int32_t TCopyTradingManager::CopytradingQtdRunning() {
  int32_t count = 0;
  m_ParentManager.ForEachOwnWallet([&](const TWalletPosition& wallet) {
    count += wallet.WalletType() == TWalletType::SignalFollower && wallet.InstanceID() != -1 &&
             m_ParentManager.GetIsValidInstance(wallet.InstanceID()) &&
             IsRunningCopy(wallet.Definition().wssStatus);
  });
  for (const FavoriteStrat& favorite : m_lstFavorites) {
    const TWalletStrategy* const strategy = GetStrategyByID(favorite.nUserID, favorite.nWalletID);
    // The null test has to come first: a favourite can outlive its strategy in the map and then
    // adds nothing.
    count +=
        strategy && m_ParentManager.GetIsValidInstance(strategy->InstanceID()) && IsWaitingCopy(*strategy);
  }
  return count;
}

bool TCopyTradingManager::IsWaitingCopy(const TWalletStrategy& Strategy) const {
  // The broker is left out, as waiting entries are stored with None and a comparison by
  // SameStrategy would miss them.
  return std::ranges::any_of(m_lstWaitingCopy, [&](const FavoriteStrat& waiting) {
    return waiting.nInstanceID == Strategy.InstanceID() && waiting.nUserID == Strategy.UserID() &&
           waiting.nWalletID == Strategy.WalletID();
  });
}

// Erases all entries for the copy and tells whether there was at least one.
bool TCopyTradingManager::RemoveWaitingCopy(int64_t nUserID, int64_t nWalletID, int64_t nInstanceID) {
  return std::erase_if(m_lstWaitingCopy, [&](const FavoriteStrat& waiting) {
           return waiting.nInstanceID == nInstanceID && waiting.nUserID == nUserID &&
                  waiting.nWalletID == nWalletID;
         }) > 0;
}

void TCopyTradingManager::ProcessRemoveWaitingCopy(const FavoriteStrat& Strategy) {
  // The subscribers are told only if an entry was really erased, since only then the list of
  // waiting copies has changed.
  if (RemoveWaitingCopy(Strategy.nUserID, Strategy.nWalletID, Strategy.nInstanceID))
    m_ParentManager.Subscribers().NotifyWalletListChange();
}

bool TCopyTradingManager::FollowerArrived(const TNewWallet& Follower, bool bFromList) {
  // The wait is over however the wallet became known, so this comes before the early returns. True
  // is returned only when a start has been posted.
  RemoveWaitingCopy(Follower.nSignalUserID, Follower.nSignalWalletID, Follower.nInstanceID);
  // A wallet that comes with a list does not trigger a start, and the strategy keeps its
  // PlayOnFollow mark.
  if (bFromList) return false;
  TWalletStrategy* const strategy = GetStrategyByID(Follower.nSignalUserID, Follower.nSignalWalletID);
  const TWalletPosition* const wallet = m_ParentManager.FindOwnWallet(Follower.nWalletID);
  if (!strategy || !wallet || !strategy->PlayOnFollow()) return false;
  // Cleared before the start is posted, so that a further arrival for the same strategy does not
  // post another.
  strategy->SetPlayOnFollow(false);
  LogRotOptional("TWalletManager.UpdateCopyWithStrategy : WalletName=" + Follower.strWalletName + " Created");
  // The start is posted and not called here; ProcessPlayOnFollow carries it out when the message
  // is handled. The record holds its own account description and ids, so it does not depend on the
  // wallet pointer by then.
  SafePostMessage(m_ParentManager.GetHandle(), WM_WALLET_PLAYONFOLLOW,
                  std::make_unique<TPlayOnFollowRec>(TPlayOnFollowRec{.AccDesc = wallet->GetAccDesc(),
                                                                      .nUserID = Follower.nSignalUserID,
                                                                      .nInstanceID = Follower.nInstanceID}));
  const WalletStrategyRec& entry = strategy->Entry();
  const FavoriteStrat favorite{.nInstanceID = entry.nInstanceID,
                               .nUserID = entry.nUserID,
                               .nWalletID = entry.nWalletID,
                               .nBrokerID = entry.nBrokerID,
                               .strAccountID = entry.strAccount,
                               .strSubAccountID = entry.strSubAccount};
  // The test is needed because SendFavoriteWallet toggles: without it, following a strategy that
  // is already a favourite would take it off the list.
  if (!IsFavorite(favorite)) SendFavoriteWallet(favorite);
  return true;
}

void TCopyTradingManager::ProcessPlayOnFollow(const TPlayOnFollowRec& Copy) {
  // Passes true because a start without it ends with the abort text. Risk, the pause between
  // starts and the signal are still checked, and a refusal is only logged.
  SendStartTrading(Copy.AccDesc, Copy.nUserID, Copy.nInstanceID, true);
}

// ---- Favourites

bool TCopyTradingManager::IsFavorite(const FavoriteStrat& Strategy) const {
  return std::ranges::any_of(m_lstFavorites,
                             [&](const FavoriteStrat& favorite) { return SameStrategy(favorite, Strategy); });
}

bool TCopyTradingManager::SendFavoriteWallet(const FavoriteStrat& Strategy) {
  // Each id is tested against its unset value, but a wallet id must be above 0. Instance 0 passes,
  // for example, while wallet 0 is refused.
  if (Strategy.nInstanceID == -1 || Strategy.nUserID == -1 || Strategy.nWalletID <= 0 ||
      Strategy.nBrokerID == TBrokerID::None) {
    LogError(RecordText("TWalletManager.SendFavoriteWallet : ID inválido : Instance=", Strategy.nInstanceID,
                        " UserID=", Strategy.nUserID, " WalletID=", Strategy.nWalletID,
                        " BrokerID=", Strategy.nBrokerID));
    return false;
  }
  // Works as a switch: a strategy that is on the list is taken off, any other is added. Two calls
  // in a row leave the membership as it was, and both return true.
  const auto known = std::ranges::find_if(
      m_lstFavorites, [&](const FavoriteStrat& favorite) { return SameStrategy(favorite, Strategy); });
  if (known != m_lstFavorites.end()) {
    m_lstFavorites.erase(known);
  } else {
    m_lstFavorites.push_back(Strategy);
  }
  m_bFavoritesChanged = true;
  // The message carries a copy, so it stays valid even if the favourite was just erased from the
  // list.
  SafePostMessage(m_ParentManager.GetHandle(), WM_WALLET_UPDATE_FAVORITES,
                  std::make_unique<FavoriteStrat>(Strategy));
  return true;
}

void TCopyTradingManager::ProcessWalletUpdateFavorites(const FavoriteStrat& Strategy) {
  TWalletSubscribers& subscribers = m_ParentManager.Subscribers();
  // Runs for an added and a removed favourite alike; the notification does not say which, so a
  // subscriber has to ask IsFavorite.
  if (TWalletStrategy* const strategy = GetStrategyByID(Strategy.nUserID, Strategy.nWalletID)) {
    subscribers.NotifyTradeFollowChange(Strategy.nUserID, Strategy.nWalletID, strategy);
  } else {  // as a wallet, it may be known
    const auto description = TAccountDescription::Create(Strategy.nBrokerID, Strategy.strAccountID,
                                                         Strategy.strSubAccountID, Strategy.nWalletID);
    // The wallet is passed on as found, which may be null; the description built from the
    // favourite's own fields still names it.
    subscribers.NotifyWalletDefinitionChange(description, m_ParentManager.FindOwnWallet(Strategy.nWalletID),
                                             TWalletUpdateType::wutUpdated);
  }
}

}  // namespace kestro
