/*
 * Sorts wallets into signals and the followers that copy them, and sends the requests by which an
 * account starts to follow a signal or changes how it does. The manager sits in the wallet
 * manager's list of wallet subscribers for as long as it lives and turns what it hears there into
 * multi-account changes for other subscribers. The grouping is not stored but read from the
 * wallets at each call. What it does keep is the follow requests that wait for their signal's
 * wallet, sent when that wallet is created, and a memory of what was logged.
 */
#include "wallets/MultiAccountManagementManagerU.h"

#include <algorithm>
#include <utility>

#include "core/RuntimeInformationU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/broker/CorretoraU.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "wallets/WalletManagerU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {
namespace {

// AddToWaitingFollow and ProcessWaitingList have to build the same text, or a waiting follower is
// not found. The sub-account is not part of it.
std::string WaitingKey(const TAccountDescription& MasterDesc, std::string_view strWalletName) {
  return IdToStr(MasterDesc.nCorretoraID) + "-" + MasterDesc.strAccountID + "-" + std::string(strWalletName);
}

}  // namespace

TMultiAccountManagementManager::TMultiAccountManagementManager(TWalletManager& Wallets) : m_Wallets(Wallets) {
  m_Wallets.Subscribers().m_lstWallet.Add(this);
}
// The list was given a pointer to this object, so it has to go before the object does. The wallet
// manager must therefore outlive this one.
TMultiAccountManagementManager::~TMultiAccountManagementManager() {
  m_Wallets.Subscribers().m_lstWallet.Remove(this);
}

// ---- What changes. Each change is told once.

void TMultiAccountManagementManager::WalletListChange() {
  m_Wallets.Subscribers().NotifyMultiAccountChange(TMultiAccountChange::ListChanged);
}

// A follower is logged when it gets a signal, not at each other change.
void TMultiAccountManagementManager::LogWallet(const TWalletPosition& Wallet, bool bUpdated) {
  const int64_t signal = Wallet.Definition().nSignalWalletID;
  if (Wallet.WalletType() == TWalletType::FollowerMAM) {
    // A follower seen for the first time starts with -1, as if it had no signal. With signal 7 the
    // first call finds -1, stores 7 and logs; the next finds 7 and is silent. When the signal goes
    // back to -1, that is stored without a log line, so a later 7 is logged again.
    int64_t& logged = m_dctLoggedFollowers.try_emplace(Wallet.WalletID(), -1).first->second;
    if (std::exchange(logged, signal) == signal || signal == -1) return;
  }
  LogKestro(RecordText("TMultiAccountManagementManager.AddWallet - WalletID: ", Wallet.WalletID(),
                       " |WalletName: ", Wallet.WalletName(),
                       " |WalletType: ", WalletTypeToString(Wallet.WalletType()),
                       " |SignalWalletID: ", signal, " |bUpdated: ", bUpdated));
}

// The wallet may be null, and then it counts as not ours. Updates and removals are passed on for
// other wallets, too; only a creation depends on the kind: one of ours becomes Added, another one
// ListChanged.
void TMultiAccountManagementManager::WalletDefinitionChange(const TAccountDescription& AccDesc,
                                                            TWalletPosition* Wallet,
                                                            TWalletUpdateType wutType) {
  using enum TMultiAccountChange;
  using enum TWalletUpdateType;
  const bool isOurs = Wallet && Wallet->IsMAMWallet();
  const bool isNew = isOurs && wutType == wutCreated;
  if (isNew || (isOurs && wutType == wutUpdated)) LogWallet(*Wallet, !isNew);
  // Goes by the description because there may be no wallet object. If the entry stayed, a wallet
  // that returned with the same signal would not be logged.
  if (wutType == wutRemoved) m_dctLoggedFollowers.erase(AccDesc.nWalletID);
  // The waiting followers are requested before the subscribers hear of the new wallet.
  if (isNew) ProcessWaitingList(*Wallet);
  m_Wallets.Subscribers().NotifyMultiAccountChange(isNew                   ? Added
                                                   : wutType == wutUpdated ? Updated
                                                   : wutType == wutRemoved ? Removed
                                                                           : ListChanged);
}

// Starts the log's memory afresh from the full list, and tells the subscribers once for the whole
// list instead of once per wallet.
void TMultiAccountManagementManager::ListCame() {
  const std::map<int64_t, TSignal> structure = BuildStructure();
  // An entry may exist through its followers alone. With signal 10 present and 20 known only from
  // a follower, the structure has two entries but one signal is counted.
  const auto signals = static_cast<size_t>(
      std::ranges::count_if(structure, [](const auto& entry) { return entry.second.Wallet != nullptr; }));
  std::string alone;
  m_dctLoggedFollowers.clear();
  m_Wallets.ForEachWallet([&](const TWalletPosition& wallet) {
    if (wallet.WalletType() != TWalletType::FollowerMAM) return;
    const int64_t id = wallet.Definition().nSignalWalletID;
    const auto signal = structure.find(id);
    // Two kinds fail here: a follower without a signal (-1), which BuildStructure does not enter,
    // and one whose signal has an entry but no wallet. Neither is remembered as logged, so
    // LogWallet reports it once it is updated with a signal.
    if (signal != structure.end() && signal->second.Wallet) {
      m_dctLoggedFollowers[wallet.WalletID()] = id;
    } else {
      alone += RecordText(" | ", wallet.WalletID(), "(Signal: ", id, ")-", wallet.WalletName(), "-",
                          WalletTypeToString(wallet.WalletType()));
    }
  });
  LogKestro(RecordText("TMultiAccountManagementManager.ClearStructure - nOldCount:",
                       std::exchange(m_nLoggedSignals, signals), " Called From: UpdateFullHistoryStrategy"));
  LogKestro(RecordText("TMultiAccountManagementManager.BuildStructure - Nova contagem: ", signals));
  if (!alone.empty())
    LogError("TMultiAccountManagementManager.BuildStructure - Carteiras não processadas: " + alone);
  m_Wallets.Subscribers().NotifyMultiAccountChange(TMultiAccountChange::Added);
}

// ---- Who belongs together

std::map<int64_t, TMultiAccountManagementManager::TSignal> TMultiAccountManagementManager::BuildStructure()
    const {
  // Either side may come first, since both branches create the entry on demand. The pointers are
  // borrowed from the wallet manager, so the result should not be kept beyond the call that needs
  // it.
  std::map<int64_t, TSignal> structure;
  m_Wallets.ForEachWallet([&](TWalletPosition& wallet) {
    const int64_t signal = wallet.Definition().nSignalWalletID;
    if (wallet.WalletType() == TWalletType::SignalMAM) structure[wallet.WalletID()].Wallet = &wallet;
    if (wallet.WalletType() == TWalletType::FollowerMAM && signal != -1)
      structure[signal].Followers.push_back(&wallet);
  });
  return structure;
}

bool TMultiAccountManagementManager::HasWalletFollowerActive(int64_t nWalletId) const {
  bool isActive = false;
  m_Wallets.ForEachWallet([&](const TWalletPosition& wallet) {
    // A copy that is pausing no longer counts, whatever IsRunningCopy says of that status.
    const TSignalStatus status = wallet.Definition().wssStatus;
    isActive |= wallet.WalletType() == TWalletType::FollowerMAM &&
                wallet.Definition().nSignalWalletID == nWalletId && IsRunningCopy(status) &&
                status != TSignalStatus::wssPausing;
  });
  return isActive;
}

// The settings that new followers and edits have in common. The signal's wallet is left at -1, and
// the caller has to fill in the wallets, the account and the multiplier.
FollowStrategyRequestRec TMultiAccountManagementManager::CreateSimpleStrategy() {
  constexpr double kNoLimit = -1, kNoMargin = 1'000'000'000;
  FollowStrategyRequestRec request;
  request.nSignalWalletID = -1;
  request.pcCurrency = 1;
  request.dDailyLossLimit = request.dMonthlyLossLimit = request.dDailyGainLimit = kNoLimit;
  request.dDailyDrawdown = request.dMonthlyDrawdown = kNoLimit;
  request.dFinancialTotal = request.dMarginFutures = request.dMarginSpot = request.dOptionsLimit = kNoMargin;
  request.bAllowSpot = request.bAllowFuture = request.bAllowOptions = request.bAllowOptionSell = true;
  request.bCopyWhenFollow = true;
  return request;
}

// Wallet has two meanings: the signal's wallet for a new follower, the follower's own for an edit.
// An edit starts from the same default limits, so it sends those again, along with the new
// multiplier.
bool TMultiAccountManagementManager::FollowAccount(const TWalletPosition& Wallet,
                                                   const TMAMFollowConfig& FollowConfig, bool bEdit) {
  const TNewWallet& wallet = Wallet.Definition();
  const TAccountDescription& account = FollowConfig.AccountDesc;
  FollowStrategyRequestRec request = CreateSimpleStrategy();
  request.dMultiplier = FollowConfig.dQuantity;
  request.bCreate = !bEdit;
  request.nInstanceID = wallet.nInstanceID;
  // Say wallet 10 of user 3 gives the signal. A new follower takes 3 and 10 from that wallet's own
  // IDs and has no wallet yet, hence -1. An edit of follower wallet 25 takes 3 and 10 from its
  // signal fields and names 25 as the follower.
  request.nSignalUserID = bEdit ? wallet.nSignalUserID : wallet.nUserID;
  request.nSignalWalletID = bEdit ? wallet.nSignalWalletID : wallet.nWalletID;
  request.nFollowWalletID = bEdit ? wallet.nWalletID : -1;
  request.nFollowBrokerID = account.nCorretoraID;
  request.strFollowAccountID = account.strAccountID;
  request.strFollowSubAccountID = account.strSubAccountID;
  return bEdit ? FollowEdit(std::move(request), account)
               : m_Wallets.CopyTradings().SendFollowStrategy(account, wallet.nUserID, wallet.nWalletID,
                                                             std::move(request), true);
}

// Tries the broker first, then the data feed. True means that the request was handed over, not
// that the server has accepted it.
bool TMultiAccountManagementManager::FollowEdit(FollowStrategyRequestRec WalletFollow,
                                                const TAccountDescription& AccDesc) {
  LogRoteamento(
      RecordText("TMultiAccountManagementManager.FollowEdit :  BrokerID=", WalletFollow.nFollowBrokerID,
                 " Conta=", AccDesc.strAccountID, " WalletID", WalletFollow.nSignalWalletID));
  TRoteamentoManager* const routing = g_RoteamentoManager;
  TCorretora* const broker = routing ? routing->GetCorretoraByID(AccDesc.nCorretoraID) : nullptr;
  std::string text;
  if (broker && broker->SendFollowEdit(AccDesc, WalletFollow, text)) return true;
  // Its broker is away, but the service of the copies need not be.
  IDataFeedManager* const feed = g_DataFeeder;
  if (!feed) return false;
  // Only the way over the feed sets the message ID here. It has to be set before the request is
  // moved away.
  WalletFollow.nMessageID = TMessageID{NextSequenceNumber()};
  SendFollowEdit(*feed, std::move(WalletFollow));
  return true;
}

void TMultiAccountManagementManager::AddToWaitingFollow(const TAccountDescription& MasterDesc,
                                                        std::string_view strWalletName,
                                                        TMAMFollowConfig FollowConfig) {
  // Several followers may wait under one key and keep their order. Only the creation of a wallet
  // reads the entry, so one that exists already does not set it off.
  m_dctWaitingFollow[WaitingKey(MasterDesc, strWalletName)].push_back(std::move(FollowConfig));
}

void TMultiAccountManagementManager::ProcessWaitingList(const TWalletPosition& Wallet) {
  // The entry leaves the map before the first request, so each follower is tried once, whatever
  // the outcome, and the loop does not depend on the map while requests are sent.
  const auto waiting = m_dctWaitingFollow.extract(WaitingKey(Wallet.MasterDesc(), Wallet.WalletName()));
  if (!waiting) return;
  for (const TMAMFollowConfig& follower : waiting.mapped()) FollowAccount(Wallet, follower, false);
}

}  // namespace kestro
