// What the server reports of positions: one by one, all of an account, and what the back office holds in
// custody.
#include <algorithm>
#include <type_traits>
#include <utility>

#include "logging/LogU.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/client/IKrellSession.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"
#include "routing/positions/RoteamentoAccountAssetU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {
namespace {

// Brings the position reports waiting in the manager's queues into the accounts they name, a
// limited number per call. A single position goes through ProcessPositions, which sets it aside in
// m_dctPendingPositions while its account is unknown or a full list of the same owner is under
// way. A full list passes as steps through a second queue; its last step hands over what was set
// aside, and once that queue is empty the touched accounts have brokerage, maximum and risk worked
// out. Single positions and steps wait until no order report is left. Custody lists and financial
// results have queues of their own.
constexpr size_t kPositionsPerMessage = 1'000, kStepsPerMessage = 200;
constexpr size_t kListsPerMessage = 50, kCustodyListsPerMessage = 1'000, kResultsPerMessage = 100;
// This is 30 ms for a whole batch, not for one result; a batch that takes exactly as long is
// logged too.
constexpr int64_t kSlowBatch = 30'000'000;  // ns

// The result type is part of the key, so that a waiting list of one kind does not replace one of
// another kind for the same account and sub-account.
auto KeyOf(const KrellOrderHistoryListRec& list) {
  return std::pair(std::tuple(list.nBrokerID, list.strAccountID, list.strSubAccountID), list.ResultType);
}

}  // namespace

// ---- One by one: after the reports of the orders that caused them, and after the lists of their account
// that came before. Their order tells which fills they contain, where the server does not number these.

template <class Queue, class Update>
std::string TRoteamentoManager::ProcessPositions(Queue& queue, std::string_view strName, Update&& update) {
  // Grows by one entry for each position without an account, so an account with three such
  // positions is named three times.
  std::string missing;
  std::vector<std::pair<TAccountIds, TAssetHedgeIdentifier>> changed;  // each once, in their order
  std::set<std::tuple<TAccountIds, std::string, int32_t>> known;
  const std::string where = "TRoteamentoManager." + std::string(strName);
  // Full lists that came in meanwhile are taken first, which counts them in m_dctListsUnderWay.
  // Without that, a position newer than such a list would be applied at once and then be
  // overwritten by the list's older one.
  ApplyWaiting(queue, kPositionsPerMessage, 0, where + ": Exception=", [&](const auto& position) {
    while (m_Queues->PositionFull.GetCount() > 0) ProcessAccountPositionFull();
    TCorretora& broker = *GetCorretoraByID(position.nBrokerID, true);
    TRoteamentoAccount* const account =
        FindReported(broker, position.strAccountID, strName, kQueuedNotFound,
                     {" Conta=", position.strAccountID, " SubConta=", position.strSubAccountID});
    if (!account) missing += " AccountID=" + position.strAccountID;
    TAccountIds owner{position.nBrokerID, position.strAccountID, position.strSubAccountID};
    // The owner includes the sub-account: a list that covers one sub-account does not hold back
    // the positions of another. What is kept here is applied by ApplyFullPosition or handed over
    // by EndFullPosition.
    if (!account || m_dctListsUnderWay.contains(owner))
      return m_dctPendingPositions[std::move(owner)].Keep(position);
    if (update(*account, position) != TRotResultType::rrSucess) return;
    // Reports of assets A, B and A again are all applied, but only A and B enter the list, so
    // subscribers are told twice and not three times. A position that differs only in its hedge id
    // counts as another one.
    if (known.emplace(owner, position.AssetID.ToString(), position.nHedgeID).second)
      changed.push_back({std::move(owner), {position.AssetID, position.nHedgeID}});
  });
  // Subscribers are told after the batch, from the state it ended in. Broker and account are
  // looked up again by id in each round, because others may take the lock between two rounds and a
  // kept pointer might not outlive that.
  for (const auto& [ids, asset] : changed) {
    const auto& [id, accountID, subAccountID] = ids;
    TCorretora* const broker = GetCorretoraByID(id);
    TRoteamentoAccount* const account = broker ? broker->GetAccountByID(accountID) : nullptr;
    if (!account) continue;
    m_Subscribers.NotifyPositionChange(
        *broker, *account,
        subAccountID.empty() ? account->GetPositionAsset(asset.AssetID, asset.nHedgeID)
                             : account->GetSubPositionAsset(subAccountID, asset.AssetID, asset.nHedgeID));
    g_RoutingLock.LetOthersIn();
  }
  return missing;
}

void TRoteamentoManager::ProcessAccountOpenPosition() {
  // A position already contains the fills of the orders that caused it, so it may not overtake
  // their reports. While any are left the message is sent again and the queue stays as it is;
  // m_bNeededRetry remembers this, so that the first run that gets through logs it once.
  if (!HasProcessAllPendingOrders()) {
    m_bNeededRetry = m_Queues->OpenPosition.Resend();
    return;
  }
  if (std::exchange(m_bNeededRetry, false))
    LogRoteamento("TRoteamentoManager.ProcessAccountOpenPosition : Processing after resend");
  const std::string missing =
      ProcessPositions(m_Queues->OpenPosition, "ProcessAccountOpenPosition",
                       [](TRoteamentoAccount& account, const AccountOpenPositionRec& position) {
                         return account.UpdateOpenPosition(position);
                       });
  if (!missing.empty()) LogError("TRoteamentoManager.ProcessAccountOpenPosition: Error= Missing=" + missing);
}

// Waits for the orders as open positions do, but keeps no note of the retry and adds no summary of
// missing accounts; FindReported has logged each of them by then.
void TRoteamentoManager::ProcessAccountDailyPosition() {
  if (!HasProcessAllPendingOrders()) {
    m_Queues->DailyPosition.Resend();
    return;
  }
  ProcessPositions(m_Queues->DailyPosition, "ProcessAccountDailyPosition",
                   [this](TRoteamentoAccount& account, const AccountTotalPositionRec& position) {
                     return UpdateDailyPosition(account, position);
                   });
}

// Limits go by the result of all positions, which a part of a list does not tell, nor what comes before it.
TRotResultType TRoteamentoManager::UpdateDailyPosition(TRoteamentoAccount& Account,
                                                       const AccountTotalPositionRec& Position) {
  // An account stays in m_dctToRecalcAndNotify from the first applied step of its list until the
  // recalculation after the last one, so in that time its positions are a mixture of old and new.
  // The update then goes straight to the position object and passes by the account.
  const bool isPartial = m_dctToRecalcAndNotify.contains({Account.CorretoraID(), Account.AccountID()}) ||
                         (Account.Position() && Account.Position()->ArePositionsAwaited());
  const TRoteamentoBasicAccount* owner = &Account;
  // If the sub-account is unknown the owner becomes null, and the update goes to the account's own
  // method even while a list is under way.
  if (!Position.strSubAccountID.empty()) owner = Account.GetSubAccountByID(Position.strSubAccountID);
  return isPartial && owner && owner->Position() ? owner->Position()->UpdateDailyPosition(Position)
                                                 : Account.UpdateDailyPosition(Position);
}

// ---- All positions of an account. Each replaces what was known in one step, and what the list lacks goes at
// its end: hosts, which are let in between, never see one that is held as gone.

void TRoteamentoManager::ProcessAccountPositionFull() {
  ApplyWaiting(
      m_Queues->PositionFull, kListsPerMessage, 0, "TRoteamentoManager.ProcessAccountPositionFull : Error=",
      [this](std::unique_ptr<TFullPositionList> arrived) {
        // This reference and the text below are taken before the list is moved into the pending
        // map, and must not be used after that.
        const KrellOrderHistoryListRec& list = arrived->List->Positions;
        const std::string text = RecordText("BrokerID=", list.nBrokerID, " Conta=", list.strAccountID,
                                            " SubConta=", list.strSubAccountID);
        TRoteamentoAccount* const account =
            GetCorretoraByID(list.nBrokerID, true)->GetAccountByID(list.strAccountID);
        if (account) {
          LogRoteamento("TRoteamentoManager.ProcessAccountPositionFull: " + text);
          return AddToUpdateAccountPositionFull(*account, *arrived);
        }
        LogError("TRoteamentoManager.ProcessAccountPositionFull: AccountNotFound AddingToPending | " + text);
        // A later list with the same key replaces the one that waits, since each list is complete
        // in itself.
        m_dctPendingPositionHistory[KeyOf(list)] = std::move(arrived);
      });
}

void TRoteamentoManager::AddToUpdateAccountPositionFull(TRoteamentoAccount& Account,
                                                        TFullPositionList& History) {
  const KrellOrderHistoryListRec& list = History.List->Positions;
  // Stays false until HandleUpdateProcessFullPosition has worked out the account again after the
  // last step.
  Account.SetFullUpdatedPosition(false);
  LogRotOptional(RecordText("TRoteamentoManager.AddToUpdateAccountPositionFull : BrokerID=", list.nBrokerID,
                            " Conta=", list.strAccountID, " SubConta=", list.strSubAccountID,
                            " Open=", list.lstOpen.size(), " Daily=", list.lstDaily.size()));
  // A count and not a flag, because a second list of the same owner may arrive before the first
  // has ended. It must go up before the steps are sent: from here on ProcessPositions holds back
  // the single positions of these owners, and EndFullPosition takes the count down again.
  for (const std::string& subAccount : History.List->lstOwners)
    ++m_dctListsUnderWay[{list.nBrokerID, list.strAccountID, subAccount}];
  m_Queues->AddFullPosition.Send(std::move(History.lstSteps));
}

void TRoteamentoManager::HandleUpdateProcessFullPosition() {
  if (!HasProcessAllPendingOrders()) {
    m_Queues->AddFullPosition.Resend();
    return;
  }
  const size_t count = m_Queues->AddFullPosition.GetCount();
  // An empty map means that no earlier batch has left accounts to finish, so the start is logged
  // once for a run of several batches.
  if (m_dctToRecalcAndNotify.empty())
    LogRoteamento("TRoteamentoManager.HandleUpdateProcessFullPosition Start=" + std::to_string(count));
  const bool isMore = ApplyWaiting(m_Queues->AddFullPosition, kStepsPerMessage, 0,
                                   "TRoteamentoManager.HandleUpdateProcessFullPosition : ",
                                   [this](const TFullPositionJob& job) { ApplyFullPosition(job); });
  // The costly recalculation waits until no step is left, so an account whose list spans many
  // batches is worked out once and not after each batch.
  if (isMore) return;
  LogRoteamento("TRoteamentoManager.HandleUpdateProcessFullPosition: [End] | AccountCount=" +
                std::to_string(m_dctToRecalcAndNotify.size()));
  // The map is emptied before the loop, which lets others take the lock. Steps that are applied in
  // between enter a fresh map and are not lost, and daily positions no longer count their account
  // as partial.
  for (const auto& [ids, login] : std::exchange(m_dctToRecalcAndNotify, {})) {
    const auto& [id, accountID] = ids;
    TCorretora* const broker = GetCorretoraByID(id);
    if (TRoteamentoAccount* const account = broker ? broker->GetAccountByID(accountID) : nullptr) {
      RecalcOpenBrokerage(*broker, *account);
      g_RoutingLock.LetOthersIn();
      if (TRoteamentoAccountPosition* const position = account->Position()) {
        position->UpdateMaxPositionValue();
        position->EvaluateControlRiskProximit();
      }
      // A list that was asked for under an earlier login leaves the flag false, as it does not
      // show how the account stands in the present session.
      account->SetFullUpdatedPosition(login == g_nRoutingLogin);
    }
    g_RoutingLock.LetOthersIn();
  }
}

void TRoteamentoManager::ApplyFullPosition(const TFullPositionJob& job) {
  const KrellOrderHistoryListRec& list = job.List->Positions;
  const size_t open = list.lstOpen.size(), daily = list.lstDaily.size();
  // The steps run one past the longer of the two lists. With 3 open and 5 daily positions, steps 0
  // to 2 apply one of each, 3 and 4 a daily one only, and 5 is the end. Two empty lists have their
  // end at step 0.
  const bool isEnd = job.nStep == std::max(open, daily);
  if (isEnd) m_Notices.Tell([kept = job.List] {});  // and freed when no host waits for it
  TCorretora* const broker = GetCorretoraByID(list.nBrokerID);
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(list.strAccountID) : nullptr;
  // Comes before the test for a missing account, so that the count of lists under way goes down
  // even if the account has gone since the list arrived.
  if (isEnd) EndFullPosition(*job.List, account);
  if (!account) return;
  // Set by the end step too, so an account whose list is empty is also worked out again.
  m_dctToRecalcAndNotify[{list.nBrokerID, list.strAccountID}] = list.Age.nLogin;
  // With what was held back: no host sees the older one.
  const auto update = [&](const auto& position, auto&& call) {
    // The order matters: the position of the list comes first, and the one held back, which
    // arrived later, is laid over it. Extract takes the record type from its argument, so open and
    // daily positions are matched apart.
    call(position);
    const auto pending =
        m_dctPendingPositions.find({list.nBrokerID, list.strAccountID, position.strSubAccountID});
    const auto heldBack =
        pending != m_dctPendingPositions.end() ? pending->second.Extract(position) : std::nullopt;
    if (heldBack) call(*heldBack);
  };
  if (job.nStep < open)
    update(list.lstOpen[job.nStep], [&](const auto& position) { account->UpdateOpenPosition(position); });
  if (job.nStep < daily)
    update(list.lstDaily[job.nStep], [&](const auto& position) { UpdateDailyPosition(*account, position); });
}

void TRoteamentoManager::EndFullPosition(const TPositionList& list, TRoteamentoAccount* Account) {
  for (const std::string& subAccount : list.lstOwners) {
    const TAccountIds owner{list.Positions.nBrokerID, list.Positions.strAccountID, subAccount};
    const auto heldBack = m_dctPendingPositions.find(owner);
    // What was held back learns where the list ends as well, whether or not it is handed over now.
    if (heldBack != m_dctPendingPositions.end()) heldBack->second.EndPositionList(list.End);
    const auto underWay = m_dctListsUnderWay.find(owner);
    // With two lists under way the first end takes the count from 2 to 1 and leaves the positions
    // held back; the second takes it to 0, and only then are they handed over.
    const bool isLast = underWay != m_dctListsUnderWay.end() && --underWay->second == 0;
    if (isLast) m_dctListsUnderWay.erase(underWay);
    // Without an account the held-back positions stay in the map.
    if (!Account) continue;
    if (isLast && heldBack != m_dctPendingPositions.end()) {
      Account->TakePositions(subAccount, heldBack->second);
      m_dctPendingPositions.erase(heldBack);
    } else {
      Account->EndPositionList(subAccount, list.End);
    }
  }
}

void TRoteamentoManager::RecalcOpenBrokerage(TCorretora& broker, TRoteamentoAccount& Account) {
  LogRotOptional(RecordText("TRoteamentoManager.RecalcOpenBrokerage : BrokerID=", broker.CorretoraID(),
                            " Conta=", Account.AccountID()));
  Account.RecalcOpenBrokerage();
  // No asset is named, unlike in ProcessPositions, so the change concerns the account as a whole.
  m_Subscribers.NotifyPositionChange(broker, Account);
}

void TRoteamentoManager::MovePosition(RotBasicAssetInfo Info) {
  // Runs later as a notice, outside this call, so it owns its copy of Info, takes the lock itself
  // and looks the position up only then. If the position is gone by that time nothing is moved.
  m_Notices.Tell([this, Info = std::move(Info)] {
    const TRoutingGuard guard(g_RoutingLock);
    if (TRoteamentoBasicAsset* const asset = FindPosition(Info.AccDesc, Info.AssetID, 0))
      asset->ParentPosition().MoveAsset(Info.AssetID);
  });
}

// ---- Custody

void TRoteamentoManager::ProcessAccountPositionList() {
  ApplyWaiting(
      m_Queues->AccountPositionList, kCustodyListsPerMessage, 0,
      "TRoteamentoManager.ProcessAccountPositionList : Error=", [this](KrellAccountPositionReturnRec list) {
        TCorretora& broker = *GetCorretoraByID(list.nBrokerID, true);
        if (TRoteamentoAccount* const account = broker.GetAccountByID(list.strAccountID)) {
          account->PositionList(list);
          return m_Subscribers.NotifyPositionChange(broker, *account);
        }
        LogError(RecordText(
            "TRoteamentoManager.ProcessAccountPositionList : AccountNotFound AddingToPending : BrokerID=",
            list.nBrokerID, " Conta=", list.strAccountID));
        // The key copies the account id before the list is moved away. Only the newest list of an
        // account is kept.
        auto key = std::pair(list.nBrokerID, list.strAccountID);
        m_lstPendingPositionList.insert_or_assign(std::move(key), std::move(list));
      });
}

// ---- Results that are to be worked out again

void TRoteamentoManager::ProcessUpdateFinancialResult() {
  const int64_t start = HighResNowNs();
  int64_t count = 0;
  ApplyWaiting(
      m_Queues->UpdateFinancial, kResultsPerMessage, 0,
      "TRoteamentoManager.ProcessUpdateFinancialResult : Error=", [&](const RotBasicAssetInfo& info) {
        // Counts requests, also those whose position no longer exists, so the logged total may
        // exceed the results worked out.
        ++count;
        TRoteamentoBasicAsset* const asset = FindPosition(info.AccDesc, info.AssetID, info.nHedgeID);
        if (asset) asset->UpdateFinancialResult();
      });
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed < kSlowBatch) return;
  LogPerformance(RecordText("TRoteamentoManager.ProcessUpdateFinancialResult : TotalProcess=", count,
                            " Message=WM_ROT_UPDATE_FINANCIAL TimeInsideModal=0"),
                 elapsed, PerformanceLogType::pltRoteamento);
}

}  // namespace kestro
