// What the server reports of wallets: positions, performance, and the instances that copy them.
#include <algorithm>
#include <set>
#include <type_traits>
#include <utility>
#include <variant>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/manager/RoteamentoManagerU.h"
#include "routing/orders/RoutingLock.h"
#include "wallets/RoteamentoWalletAssetU.h"
#include "wallets/WalletManagerU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {
namespace {

// At most this many reports are handled in one go, so a flood of them is split up.
constexpr size_t kBatch = 50;
constexpr int32_t kRetry = 10;  // ms

// Positions say what the orders before them have led to, so those come first.
bool HasAllOrders() {
  // Without a routing manager there are no orders to wait for, and the answer is yes.
  TRoteamentoManager* const routing = g_RoteamentoManager;
  return !routing || routing->HasProcessAllPendingOrders();
}

}  // namespace

// ---- Positions

// In the order in which the server told them: a list replaces what came before it alone.
void TWalletManager::ProcessWalletPositions() {
  constexpr std::string_view kWhere = "TWalletManager.ProcessWalletPositions : ";
  // Nothing has been taken from the queue at this point, so the reports keep their order until the
  // next try, 10 ms later.
  if (!HasAllOrders()) {
    LogRotOptional(std::string(kWhere) + "Retry");
    m_mhPositions.Resend(kRetry);
    return;
  }
  LogRotOptional(std::string(kWhere) + "Processing");
  TChangedWallets changed;
  // The changes are gathered across the whole batch and told once at its end, not after each
  // report.
  m_mhPositions.Drain(kBatch, 0, std::string(kWhere) + "Error=", [&](const TPositionReport& report) {
    // The type held by the report picks the overload: single open and daily positions go through
    // the template, lists through the one for WalletHistoryListRec.
    std::visit([&](const auto& record) { ApplyPosition(record, changed); }, report);
    // A long batch would otherwise keep the lock throughout. As wallets may change in between, the
    // changes are kept by id and not by pointer.
    g_RoutingLock.LetOthersIn();
  });
  if (!changed.empty())
    LogRotOptional(std::string(kWhere) + "dctToNotify.Count=" + std::to_string(changed.size()));
  NotifyPositions(changed);
}

template <class Record>
void TWalletManager::ApplyPosition(const Record& position, TChangedWallets& changed) {
  constexpr std::string_view kWhere = std::is_same_v<Record, AccountOpenPositionRec>
                                          ? "TWalletManager.UpdateOpenPosition : "
                                          : "TWalletManager.UpdateDailyPosition : ";
  // A missing wallet is logged as an error, but its position is not lost: TakePosition has put it
  // by.
  if (const TWalletPosition* const wallet = TakePosition(position, changed)) {
    if (!g_bLogRotOptional) return;
    LogRotOptional(RecordText(kWhere, "WalletID=", position.nWalletID, " WalletName=", wallet->WalletName(),
                              " PositionAsset=", position.AssetID.ToString()));
  } else {
    LogError(RecordText(kWhere, "WALLET NOT FOUND : WalletID=", position.nWalletID,
                        " AssetID=", position.AssetID.ToString()));
  }
}

// Answers the wallet; null when it is still to come, and its position is kept for it.
template <class Record>
TWalletPosition* TWalletManager::TakePosition(const Record& position, TChangedWallets& changed) {
  const int64_t id = position.nWalletID;
  TWalletPosition* const wallet = FindOwnWallet(id);
  if (!wallet) {
    // Kept under the wallet id until ProcessPendingPosition finds the wallet, or until a
    // disconnect clears it.
    m_dctPendingPositions[id].Keep(position);
    return nullptr;
  }
  if constexpr (std::is_same_v<Record, AccountOpenPositionRec>) {
    // Just an open position marks the wallet as received; a daily one leaves the mark as it is.
    wallet->RcvdFromServer();
    wallet->UpdateOpenPosition(position);
  } else {
    wallet->UpdateDailyPosition(position);
  }
  changed.emplace(id, position.AssetID);
  return wallet;
}

// All positions of the wallets that the list names.
void TWalletManager::ApplyPosition(const WalletHistoryListRec& list, TChangedWallets& changed) {
  LogRoteamento(RecordText("TWalletManager.ProcessWalletPositionFull : BrokerID=", list.nBrokerID,
                           " Conta=", list.strAccountID, " SubConta=", list.strSubAccountID,
                           " ResultType=", ReportEndTypeToString(list.ResultType)));
  // Made before the positions are applied, as its beginning supplies the server date for each of
  // them.
  const TPositionListEnd end(list.ResultType, list.lstOpen, list.lstDaily, list.Age);
  std::set<int64_t> wallets;
  const auto apply = [&](const auto& positions, std::string_view kind) {
    if (positions.empty()) return;
    size_t updated = 0;
    const size_t before = wallets.size();
    // Taken by value on purpose: the date is changed on the copy, while the list itself is const.
    for (auto position : positions) {
      position.Age.dtServer = end.Begin.Age.dtServer;  // they are of the day on which the list began
      wallets.insert(position.nWalletID);
      // Counts positions whose wallet was found, not distinct wallets. The set gives the second
      // number in the log: open positions of wallets 1, 1 and 2 add two ids, and daily ones of 2
      // and 3 then add one.
      updated += TakePosition(position, changed) != nullptr;
      g_RoutingLock.LetOthersIn();
    }
    LogRotOptional(RecordText("TWalletManager.UpdateFullPosition (", kind, ") : BrokerID=", list.nBrokerID,
                              " Conta=", list.strAccountID, " SubConta=", list.strSubAccountID, " ", kind,
                              "Positions=", positions.size(), " UpdatedWallets= ", updated,
                              " CleanedWallets= ", wallets.size() - before));
  };
  apply(list.lstOpen, "Open");
  apply(list.lstDaily, "Daily");
  // The wallet that the list was asked for is added even if no position names it. Thus an empty
  // list still ends for wallet 7 and what it held before can be replaced.
  wallets.insert(list.nWalletID);
  for (const int64_t id : wallets) {
    if (id == 0) continue;
    // Overwrites the single asset noted by TakePosition: after a list the whole wallet may have
    // changed.
    changed[id] = TAssetIdentifier::Empty();
    if (TWalletPosition* const wallet = FindOwnWallet(id)) {
      wallet->EndPositionList(end);
    } else {
      // The end is put by along with the positions, so a wallet that comes later sees the list as
      // complete.
      m_dctPendingPositions[id].EndPositionList(end);
    }
  }
}

// Gives wallets that have come in the meantime what was kept for them. Entries whose wallet is
// still missing stay in the map.
void TWalletManager::ProcessPendingPosition() {
  if (m_dctPendingPositions.empty()) return;
  LogRoteamento("TWalletManager.ProcessPendingPosition : Begin");
  TChangedWallets changed;
  ForEachOwnWallet([&](TWalletPosition& wallet) {
    // Extracting takes the entry out of the map before it is applied, so it is used once.
    const auto pending = m_dctPendingPositions.extract(wallet.WalletID());
    if (!pending) return;
    // Positions first and list ends after them, the same order as when a list meets a wallet that
    // is already there.
    pending.mapped().ForEach([&](const auto& position) { ApplyPosition(position, changed); });
    for (const TPositionListEnd& end : pending.mapped().Ends()) wallet.EndPositionList(end);
  });
  LogRoteamento("TWalletManager.ProcessPendingPosition : End");
  NotifyPositions(changed);
}

void TWalletManager::NotifyPositions(const TChangedWallets& changed) {
  for (const auto& [id, asset] : changed) {
    // Looked up anew by id, as the wallet may have gone since its position was applied; then there
    // is nobody to tell of it.
    if (TWalletPosition* const wallet = FindOwnWallet(id))
      m_Subscribers.NotifyWalletPositionChange(*wallet, wallet->GetPositionAsset(asset));
  }
}

void TWalletManager::PositionChange() {
  ForEachOwnWallet(
      [this](TWalletPosition& wallet) { m_Subscribers.NotifyWalletPositionChange(wallet, nullptr); });
}

// ---- Performance

void TWalletManager::ProcessPerformanceReportUpdateResult(KrellReportPerformance Report) {
  TWalletPosition* const wallet = FindOwnWallet(Report.nWalletID);
  if (!wallet || !Report.FullOperation) return;
  // Read before the operation is moved away on the next line, since the notice below still needs
  // it.
  const uint64_t id = Report.FullOperation->nOperationID;
  // Subscribers hear of it just when the report answers that it took the update.
  if (wallet->Report().UpdateReportPerformance(std::move(*Report.FullOperation), false))
    m_Subscribers.NotifyWalletReportUpdate(*wallet, id);
}

void TWalletManager::ProcessPerformanceReportHistoryResult(KrellReportPerformance Report) {
  TWalletPosition* const wallet = FindOwnWallet(Report.nWalletID);
  if (!wallet) {
    return LogRotOptional(
        RecordText("TWalletManager.ProcessPerformanceReportHistoryResult : WalletID=", Report.nWalletID));
  }
  wallet->Report().HistoryResultReportPerformance(std::move(Report));
  // With 0 the subscribers are told that any operation may have changed, as the history brings
  // many at once.
  m_Subscribers.NotifyWalletReportUpdate(*wallet, 0);
}

// ---- Copy instances

void TWalletManager::ProcessAllowedCopyInstanceList(std::vector<int64_t> lstInstances) {
  // The new list replaces the old one; nothing is merged.
  m_lstInstancesAllowed.clear();
  std::string text = "[";
  for (const int64_t id : lstInstances) {
    // Repeated ids are dropped and the first place is kept: 5, 3, 5 becomes 5, 3. The search is
    // linear.
    if (std::ranges::count(m_lstInstancesAllowed, id) > 0) continue;
    m_lstInstancesAllowed.push_back(id);
    text += std::to_string(id) + ",";
  }
  LogRoteamento("TWalletManager.ProcessAllowedCopyInstanceList : " + text + "]");
  m_Subscribers.NotifyAllowedInstancesChange();
}

void TWalletManager::ProcessInstanceInfo(InstanceCopyRec Info) {
  // Kept aside because Info is moved in both branches.
  const int64_t id = Info.nInstanceID;
  TWalletInstance* instance = GetInstanceInfo(id);
  if (instance) {
    instance->UpdateInfo(std::move(Info));
  } else {
    // Points at the entry inside the map, which the log line below then reads.
    instance = &m_dctInstancesInfo.try_emplace(id, std::move(Info)).first->second;
  }
  LogRoteamento("TWalletManager.ProcessInstanceInfo : " + instance->LogString());
  m_Subscribers.NotifyInstanceInfoChange();
}

}  // namespace kestro
