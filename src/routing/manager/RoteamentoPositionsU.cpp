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
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"
#include "routing/positions/RoteamentoAccountAssetU.h"
#include "routing/positions/RoteamentoAccountPositionU.h"

namespace kestro {
namespace {

constexpr size_t kPositionsPerMessage = 1'000;
constexpr size_t kListsPerMessage = 50, kCustodyListsPerMessage = 1'000, kResultsPerMessage = 100;
constexpr int32_t kPause = 100;             // ms between two batches, for everything else
constexpr int64_t kSlowBatch = 30'000'000;  // ns

bool IsReplay(uint8_t exchange) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  return exchanges && exchanges->IsReplay(exchange);
}

auto KeyOf(const KrellOrderHistoryListRec& list) {
  return std::pair(std::tuple(list.nBrokerID, list.strAccountID, list.strSubAccountID),
                   list.ResultType == TReportEndType::PositionReplayEnd);
}

}  // namespace

// ---- One by one: after the reports of the orders that caused them, and never in the middle of a whole list

bool TRoteamentoManager::ArePositionsBlocked() {
  return m_Queues->PositionFull.GetCount() > 0 || m_Queues->AddFullPosition.GetCount() > 0 ||
         !HasProcessAllPendingOrders();
}

template <class Queue, class Update>
void TRoteamentoManager::ProcessPositions(Queue& queue, std::string_view strName, Update&& update) {
  if (ArePositionsBlocked()) {
    queue.Resend(kPause);
    return;
  }
  std::vector<std::pair<TAccountIds, TAssetHedgeIdentifier>> changed;  // each once, in their order
  std::set<std::tuple<TAccountIds, std::string, int32_t>> known;
  const std::string where = "TRoteamentoManager." + std::string(strName);
  ApplyWaiting(queue, kPositionsPerMessage, 0, where + ": Exception=", [&](const auto& arrived) {
    const auto& position = arrived.Record;
    TAccountIds ids{position.nBrokerID, position.strAccountID, position.strSubAccountID};
    const auto last = m_dctLastPositionFull.find({ids, IsReplay(position.AssetID.nBolsa)});
    if (last != m_dctLastPositionFull.end() && arrived.nArrival < last->second) return;  // the list had it
    TCorretora& broker = *GetCorretoraByID(position.nBrokerID, true);
    TRoteamentoAccount* const account = FindReported(broker, position.strAccountID, strName);
    if (!account || update(*account, position) != TRotResultType::rrSucess) return;
    if (known.emplace(ids, position.AssetID.ToString(), position.nHedgeID).second)
      changed.push_back({std::move(ids), {position.AssetID, position.nHedgeID}});
  });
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
}

void TRoteamentoManager::ProcessAccountOpenPosition() {
  ProcessPositions(m_Queues->OpenPosition, "ProcessAccountOpenPosition",
                   [](TRoteamentoAccount& account, const AccountOpenPositionRec& position) {
                     return account.UpdateOpenPosition(position);
                   });
}

void TRoteamentoManager::ProcessAccountDailyPosition() {
  ProcessPositions(m_Queues->DailyPosition, "ProcessAccountDailyPosition",
                   [](TRoteamentoAccount& account, const AccountTotalPositionRec& position) {
                     return account.UpdateDailyPosition(position);
                   });
}

// ---- All positions of an account. They are applied in batches; what the list lacks is gone.

void TRoteamentoManager::ProcessAccountPositionFull() {
  ApplyWaiting(
      m_Queues->PositionFull, kListsPerMessage, 0, "TRoteamentoManager.ProcessAccountPositionFull : Error=",
      [this](std::unique_ptr<TFullPositionList> arrived) {
        const KrellOrderHistoryListRec& list = *arrived->List;
        const std::string text = RecordText("BrokerID=", list.nBrokerID, " Conta=", list.strAccountID,
                                            " SubConta=", list.strSubAccountID);
        TRoteamentoAccount* const account =
            GetCorretoraByID(list.nBrokerID, true)->GetAccountByID(list.strAccountID);
        if (account) {
          LogRoteamento("TRoteamentoManager.ProcessAccountPositionFull: " + text);
          return AddToUpdateAccountPositionFull(*account, *arrived);
        }
        LogError("TRoteamentoManager.ProcessAccountPositionFull: AccountNotFound AddingToPending | " + text);
        m_dctPendingPositionHistory[KeyOf(list)] = std::move(arrived);
      });
}

void TRoteamentoManager::AddToUpdateAccountPositionFull(TRoteamentoAccount& Account,
                                                        TFullPositionList& History) {
  const KrellOrderHistoryListRec& list = *History.List;
  Account.SetFullUpdatedPosition(false);
  m_dctLastPositionFull[KeyOf(list)] = History.nArrival;
  LogRotOptional(RecordText("TRoteamentoManager.AddToUpdateAccountPositionFull : BrokerID=", list.nBrokerID,
                            " Conta=", list.strAccountID, " SubConta=", list.strSubAccountID,
                            " Open=", list.lstOpen.size(), " Daily=", list.lstDaily.size()));
  // The old positions go when their turn comes, behind what is left of an earlier list.
  m_Queues->AddFullPosition.Send(std::move(History.lstSteps));
}

void TRoteamentoManager::HandleUpdateProcessFullPosition() {
  const size_t count = m_Queues->AddFullPosition.GetCount();
  if (m_dctToRecalcAndNotify.empty())
    LogRoteamento("TRoteamentoManager.HandleUpdateProcessFullPosition Start=" + std::to_string(count));
  const bool isMore = ApplyWaiting(m_Queues->AddFullPosition, std::max<size_t>(100, count / 100), kPause,
                                   "TRoteamentoManager.HandleUpdateProcessFullPosition : ",
                                   [this](const TFullPositionJob& job) { ApplyFullPosition(job); });
  if (isMore) return;
  LogRoteamento("TRoteamentoManager.HandleUpdateProcessFullPosition: [End] | AccountCount=" +
                std::to_string(m_dctToRecalcAndNotify.size()));
  for (const auto& [id, accountID] : std::exchange(m_dctToRecalcAndNotify, {})) {
    TCorretora* const broker = GetCorretoraByID(id);
    if (TRoteamentoAccount* const account = broker ? broker->GetAccountByID(accountID) : nullptr) {
      RecalcOpenBrokerage(*broker, *account);
      if (TRoteamentoAccountPosition* const position = account->Position()) {
        position->UpdateMaxPositionValue();
        position->EvaluateControlRiskProximit();
      }
      account->SetFullUpdatedPosition(true);
    }
    g_RoutingLock.LetOthersIn();
  }
}

void TRoteamentoManager::ApplyFullPosition(const TFullPositionJob& job) {
  const KrellOrderHistoryListRec& list = *job.List;
  const bool isLast = job.nStep == std::max(list.lstOpen.size(), list.lstDaily.size());
  if (isLast) m_Notices.Tell([kept = job.List] {});  // and freed when no host waits for it
  TCorretora* const broker = GetCorretoraByID(list.nBrokerID);
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(list.strAccountID) : nullptr;
  if (!account) return;
  m_dctToRecalcAndNotify.emplace(list.nBrokerID, list.strAccountID);
  ApplyFullPositionStep(*broker, *account, job);
  if (isLast && list.ResultType == TReportEndType::PositionEnd) account->PositionsCame(list.strSubAccountID);
}

void TRoteamentoManager::ApplyFullPositionStep(TCorretora& broker, TRoteamentoAccount& Account,
                                               const TFullPositionJob& job) {
  const KrellOrderHistoryListRec& list = *job.List;
  if (job.nStep == 0) return Account.ClearAccountPositions(list.strSubAccountID, list.ResultType);
  const size_t place = job.nStep - 1;
  if (place < list.lstOpen.size()) Account.UpdateOpenPosition(list.lstOpen[place]);
  if (place >= list.lstDaily.size()) return;
  // Limits go by the result of all positions, which a part of the list does not tell.
  const AccountTotalPositionRec& day = list.lstDaily[place];
  const TRoteamentoBasicAccount* const owner =
      day.strSubAccountID.empty() ? &Account
                                  : broker.GetBasicAccountByID(list.strAccountID, day.strSubAccountID);
  if (owner && owner->Position()) {
    owner->Position()->UpdateDailyPosition(day);
  } else {
    Account.UpdateDailyPosition(day);  // which keeps it for later
  }
}

void TRoteamentoManager::RecalcOpenBrokerage(TCorretora& broker, TRoteamentoAccount& Account) {
  LogRotOptional(RecordText("TRoteamentoManager.RecalcOpenBrokerage : BrokerID=", broker.CorretoraID(),
                            " Conta=", Account.AccountID()));
  Account.RecalcOpenBrokerage();
  m_Subscribers.NotifyPositionChange(broker, Account);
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
