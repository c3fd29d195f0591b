// Performance reports, the simulator and treasury bonds.
#include <string>
#include <utility>

#include "core/MathUtilsU.h"
#include "logging/LogU.h"
#include "records/BackOfficeRecords.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"

namespace kestro {
namespace {

// Of the sub-account when the record names one.
template <class Report>
TRoteamentoBasicAccount* FindReportAccount(TCorretora* broker, const Report& report) {
  if (!broker) return nullptr;
  if (report.strSubAccountID.empty()) return broker->GetAccountByID(report.strAccountID);
  return broker->GetBasicAccountByID(report.strAccountID, report.strSubAccountID);
}

// Results of treasury requests that a user is told.
bool IsForUser(TOrderEventStatus result) {
  const auto code = static_cast<uint8_t>(result);
  return (code >= 1 && code <= 9) || code == 12 || code == 14 || code == 16 || code == 17 || code == 200;
}

}  // namespace

// Performance reports

void TRoteamentoManager::ProcessPerformanceReportHistoryResult(TBrokerID nBrokerID,
                                                               KrellReportPerformance report) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  if (TRoteamentoBasicAccount* const account = FindReportAccount(broker, report)) {
    account->HistoryResultReportPerformance(std::move(report));
    return m_Subscribers.NotifyReportUpdate(*account, 0, false);
  }
  const std::string name = "TRoteamentoManager.ProcessPerformanceReportHistoryResult : ";
  LogRotOptional(broker ? RecordText(name, " Corretora=", nBrokerID, " AgentID=", broker->AgentID(),
                                     " Account=NIL PReport AccountID=", report.strAccountID,
                                     " PReport.SubAccountID=", report.strSubAccountID)
                        : name + " Corretora=NIL Account=NIL");
}

void TRoteamentoManager::ProcessPerformanceUpdateResult(TBrokerID nBrokerID,
                                                        const KrellReportPerformance& report) {
  TRoteamentoBasicAccount* const account = FindReportAccount(GetCorretoraByID(nBrokerID), report);
  if (!account || !report.FullOperation) return;
  if (account->UpdateReportPerformance(*report.FullOperation))
    m_Subscribers.NotifyReportUpdate(*account, report.FullOperation->nOperationID, false);
}

void TRoteamentoManager::ProcessPerformanceHistoryClear(TBrokerID nBrokerID,
                                                        const TAccountDescription& AccDesc) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  TRoteamentoBasicAccount* const account =
      broker ? broker->GetBasicAccountByID(AccDesc.strAccountID, AccDesc.strSubAccountID) : nullptr;
  if (!account) return;
  account->ServerClearReportPerformance();
  m_Subscribers.NotifyReportUpdate(*account, 0, true);
}

void TRoteamentoManager::ProcessPerformanceHistoryProgress(TBrokerID nBrokerID,
                                                           const KrellReportPerformanceProgress& progress) {
  TRoteamentoBasicAccount* const account = FindReportAccount(GetCorretoraByID(nBrokerID), progress);
  if (!account) return;
  const TDateTime end = account->LastEndRequestReport();
  const double days = end - progress.dtFirstDate;
  const double percent =
      end != 0 && days != 0 ? (progress.dtLastDateRcvd - progress.dtFirstDate) / days * 100 : 100;
  m_Subscribers.NotifyReportProgressUpdate(progress.nMessageID,
                                           static_cast<int32_t>(Round(std::clamp(percent, 0.0, 100.0))));
}

void TRoteamentoManager::ProcessSimResetAccountResult(TBrokerID nBrokerID, const TSimResetAccount& reset) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  if (!broker) return;
  broker->CleanOrdersAccountByID(reset.strAccount, reset.strSubAccount);
  UpdateAccount(broker->GetAccountByID(reset.strAccount));
}

// Treasury bonds

void TRoteamentoManager::ProcessTesouroResult(TBrokerID, const TesouroResultMessage& result) {
  if (IsForUser(result.ResultCode)) CallKrellResultCallback(result.strMessage);
}

void TRoteamentoManager::ProcessTesouroInfo(TBrokerID nBrokerID, const TesouroInfoRec&) {
  TCorretora& broker = *GetCorretoraByID(nBrokerID, true);
  broker.UpdateTesouroDefinition();
  m_Subscribers.NotifyBrokerChanged(broker);
}

void TRoteamentoManager::ProcessTesouroState(TBrokerID, const KrellServiceStateRec& state) {
  ProcessServiceState(TBrokerConnectionService::csTesouro, state.nBrokerID, state.State);
}

// Titles may come before their account.
void TRoteamentoManager::ProcessTesouroUserTitles() {
  ApplyWaiting(m_Queues->TesouroTitles, m_Queues->TesouroTitles.GetCount(), 0,
               "TRoteamentoManager.ProcessTesouroUserTitles : Error=", [this](TesouroAccountListRec titles) {
                 if (ApplyTesouroTitles(titles)) return;
                 LogError(RecordText(
                     "TRoteamentoManager.ProcessTesouroUserTitles : AccountNotFound AddingToPending : "
                     "BrokerID=",
                     titles.nBrokerID, " Conta=", titles.strAccountID));
                 auto key = std::pair(titles.nBrokerID, titles.strAccountID);
                 m_dctPendingTesouro.insert_or_assign(std::move(key), std::move(titles));
               });
}

bool TRoteamentoManager::ApplyTesouroTitles(const TesouroAccountListRec& titles) {
  TCorretora* const broker = GetCorretoraByID(titles.nBrokerID);
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(titles.strAccountID) : nullptr;
  if (!account) return false;
  account->UpdateTesouroTitles(titles.lstData);
  m_Subscribers.NotifyUserTitlesChange(*broker, *account);
  return true;
}

void TRoteamentoManager::ProcessTesouroUserOrder(TBrokerID nBrokerID, TesouroUserOrderRec order) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(order.strAccountID) : nullptr;
  if (!account) return;
  account->AddTesouroUserOrder(std::move(order));
  m_Subscribers.NotifyTesouroUserOrdersChange(*broker, *account);
}

void TRoteamentoManager::ProcessTesouroUserOrderList(TBrokerID nBrokerID, TesouroUserOrderListRec list) {
  TCorretora* const broker = GetCorretoraByID(nBrokerID);
  if (!broker) return;
  TRoteamentoAccount* const account = FindReported(*broker, list.strAccountID, "ProcessTesouroUserOrderList");
  if (!account) return;
  account->UpdateTesouroUserOrders(std::move(list.lstData));
  m_Subscribers.NotifyTesouroUserOrdersChange(*broker, *account);
}

}  // namespace kestro
