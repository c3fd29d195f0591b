// Performance reports, the simulator and treasury bonds.
#include <string>
#include <utility>

#include "core/MathUtilsU.h"
#include "logging/LogU.h"
#include "records/BackOfficeRecords.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/ManagerMessages.h"
#include "routing/manager/ManagerParts.h"
#include "routing/manager/RoutingQueues.h"
#include "routing/manager/TesouroManagerU.h"

namespace kestro {
namespace {

// Of the sub-account when the record names one.
template <class Report>
TRoteamentoBasicAccount* FindReportAccount(TCorretora* broker, const Report& report) {
  // A missing broker gives a missing account, so callers can pass the result of their lookup
  // straight in and test only once.
  if (!broker) return nullptr;
  if (report.strSubAccountID.empty()) return broker->GetAccountByID(report.strAccountID);
  return broker->GetBasicAccountByID(report.strAccountID, report.strSubAccountID);
}

// Results of treasury requests that a user is told.
bool IsForUser(TOrderEventStatus result) {
  // Compared as plain numbers: 1 to 9 are told, 10, 11, 13 and 15 are not, and above 17 only 200
  // is.
  const auto code = static_cast<uint8_t>(result);
  return (code >= 1 && code <= 9) || code == 12 || code == 14 || code == 16 || code == 17 || code == 200;
}

// Performance reports

void ProcessPerformanceReportHistoryResult(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                           KrellReportPerformance report) {
  TCorretora* const broker = manager.GetCorretoraByID(nBrokerID);
  if (TRoteamentoBasicAccount* const account = FindReportAccount(broker, report)) {
    // The report is moved only on this path, which returns, so the log text further down can still
    // read its ids.
    account->HistoryResultReportPerformance(std::move(report));
    // The arguments tell the three kinds of update apart: 0 and false for a whole history, the id
    // of an operation for a single one, and 0 with true once the report was cleared.
    return manager.Subscribers().NotifyReportUpdate(*account, 0, false);
  }
  // Reached if either lookup failed. The text tells which: without a broker there is no agent id
  // to log and both are given as NIL.
  const std::string name = "TRoteamentoManager.ProcessPerformanceReportHistoryResult : ";
  LogRotOptional(broker ? RecordText(name, " Corretora=", nBrokerID, " AgentID=", broker->AgentID(),
                                     " Account=NIL PReport AccountID=", report.strAccountID,
                                     " PReport.SubAccountID=", report.strSubAccountID)
                        : name + " Corretora=NIL Account=NIL");
}

void ProcessPerformanceUpdateResult(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                    const KrellReportPerformance& report) {
  TRoteamentoBasicAccount* const account = FindReportAccount(manager.GetCorretoraByID(nBrokerID), report);
  // The operation is optional in the record; without one there is nothing to update. After that,
  // subscribers are told only if the account says that the report changed.
  if (!account || !report.FullOperation) return;
  if (account->UpdateReportPerformance(*report.FullOperation))
    manager.Subscribers().NotifyReportUpdate(*account, report.FullOperation->nOperationID, false);
}

void ProcessPerformanceHistoryClear(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                    const TAccountDescription& AccDesc) {
  TCorretora* const broker = manager.GetCorretoraByID(nBrokerID);
  TRoteamentoBasicAccount* const account =
      broker ? broker->GetBasicAccountByID(AccDesc.strAccountID, AccDesc.strSubAccountID) : nullptr;
  if (!account) return;
  // Cleared before subscribers are told, so that what they read in answer is already empty.
  account->ServerClearReportPerformance();
  manager.Subscribers().NotifyReportUpdate(*account, 0, true);
}

void ProcessPerformanceHistoryProgress(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                       const KrellReportPerformanceProgress& progress) {
  TRoteamentoBasicAccount* const account = FindReportAccount(manager.GetCorretoraByID(nBrokerID), progress);
  if (!account) return;
  // The end date comes from the last request kept by the account, since the progress record holds
  // only the first date and the last one received.
  const TDateTime end = account->LastEndRequestReport();
  const double days = end - progress.dtFirstDate;
  // With a first day of 100, an end of 110 and data received up to 105, this is 5 / 10 * 100 = 50.
  // With no end date, or an end equal to the first day, it is 100, which also avoids a division by
  // zero.
  const double percent =
      end != 0 && days != 0 ? (progress.dtLastDateRcvd - progress.dtFirstDate) / days * 100 : 100;
  // Clamped because data may reach past the requested end or lie before the first day: 12 days
  // received of 10 would give 120 and is told as 100.
  manager.Subscribers().NotifyReportProgressUpdate(
      progress.nMessageID, static_cast<int32_t>(Round(std::clamp(percent, 0.0, 100.0))));
}

void ProcessSimResetAccountResult(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                  const TSimResetAccount& reset) {
  TCorretora* const broker = manager.GetCorretoraByID(nBrokerID);
  if (!broker) return;
  // The orders go first, so that the update of the account that follows no longer finds them. The
  // update names the main account even if only a sub-account was reset.
  broker->CleanOrdersAccountByID(reset.strAccount, reset.strSubAccount);
  manager.UpdateAccount(broker->GetAccountByID(reset.strAccount));
}

// Treasury bonds

void ProcessTesouroResult(TRoteamentoManager& manager, TBrokerID, const TesouroResultMessage& result) {
  // Other results are dropped here without a log line.
  if (IsForUser(result.ResultCode)) manager.CallKrellResultCallback(result.strMessage);
}

// The content of the record is not read: its arrival alone makes the broker renew its definition,
// and subscribers are told after that.
void ProcessTesouroInfo(TRoteamentoManager& manager, TBrokerID nBrokerID, const TesouroInfoRec&) {
  TCorretora& broker = *manager.GetCorretoraByID(nBrokerID, true);
  broker.UpdateTesouroDefinition();
  manager.Subscribers().NotifyBrokerChanged(broker);
}

void ProcessTesouroUserOrder(TRoteamentoManager& manager, TBrokerID nBrokerID, TesouroUserOrderRec order) {
  TCorretora* const broker = manager.GetCorretoraByID(nBrokerID);
  // One lookup covers both, so a missing broker or account ends here quietly. The list handler
  // below logs a missing account instead.
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(order.strAccountID) : nullptr;
  if (!account) return;
  // The order is handed over to the account and must not be read after this line.
  account->AddTesouroUserOrder(std::move(order));
  manager.Subscribers().NotifyTesouroUserOrdersChange(*broker, *account);
}

void ProcessTesouroUserOrderList(TRoteamentoManager& manager, TBrokerID nBrokerID,
                                 TesouroUserOrderListRec list) {
  TCorretora* const broker = manager.GetCorretoraByID(nBrokerID);
  if (!broker) return;
  // Uses the shared lookup, so an unknown account is counted and logged before the list is
  // dropped.
  TRoteamentoAccount* const account =
      manager.FindReported(*broker, list.strAccountID, "ProcessTesouroUserOrderList");
  if (!account) return;
  account->UpdateTesouroUserOrders(std::move(list.lstData));
  manager.Subscribers().NotifyTesouroUserOrdersChange(*broker, *account);
}

void KeepTesouroMarkets(TRoteamentoManager&, TBrokerID, std::vector<TesouroMarketRec> lstMarkets) {
  // The treasury manager may not exist; the markets are then dropped, not kept for later. The
  // titles below are treated the same way.
  if (TTesouroManager* const treasury = g_TesouroManager) treasury->SetMarkets(std::move(lstMarkets));
}
void KeepTesouroTitles(TRoteamentoManager&, TBrokerID, std::vector<TesouroTitleRec> lstTitles) {
  if (TTesouroManager* const treasury = g_TesouroManager) treasury->SetAvailableTitles(std::move(lstTitles));
}

}  // namespace

// Ties each message id to its handler at compile time. The table is static, so the span stays
// valid after the return; a local array would be gone by then.
std::span<const TManagerMessage> ResultMessages() {
  static constexpr TManagerMessage kMessages[] = {
      ReportTo<WM_PERFORMANCE_HISTORY_RESULT, ProcessPerformanceReportHistoryResult>(),
      ReportTo<WM_PERFORMANCE_UPDATE_RESULT, ProcessPerformanceUpdateResult>(),
      ReportTo<WM_PERFORMANCE_HISTORY_CLEAR, ProcessPerformanceHistoryClear>(),
      ReportTo<WM_PERFORMANCE_HISTORY_PROGRESS, ProcessPerformanceHistoryProgress>(),
      ReportTo<WM_SIMRESETACCOUNT_RESULT, ProcessSimResetAccountResult>(),
      ReportTo<WM_TESOURO_RESULT_RETURN, ProcessTesouroResult>(),
      ReportTo<WM_TESOURO_INFO, ProcessTesouroInfo>(),
      ReportTo<WM_TESOURO_USERORDER, ProcessTesouroUserOrder>(),
      ReportTo<WM_TESOURO_USERORDER_LIST, ProcessTesouroUserOrderList>(),
      ReportTo<WM_TESOURO_MARKET_RETURN, KeepTesouroMarkets>(),
      ReportTo<WM_TESOURO_AVAILABLE_TITLES_RETURN, KeepTesouroTitles>(),
  };
  return kMessages;
}

// Titles may come before their account.
void TRoteamentoManager::ProcessTesouroUserTitles() {
  // The limit is the number waiting at the start, so one call works through the whole queue
  // instead of a fixed share of it.
  ApplyWaiting(m_Queues->TesouroTitles, m_Queues->TesouroTitles.GetCount(), 0,
               "TRoteamentoManager.ProcessTesouroUserTitles : Error=", [this](TesouroAccountListRec titles) {
                 if (ApplyTesouroTitles(titles)) return;
                 LogError(RecordText(
                     "TRoteamentoManager.ProcessTesouroUserTitles : AccountNotFound AddingToPending : "
                     "BrokerID=",
                     titles.nBrokerID, " Conta=", titles.strAccountID));
                 // The key is copied out before the titles are moved. A newer list for the same
                 // account replaces the one that waits.
                 auto key = std::pair(titles.nBrokerID, titles.strAccountID);
                 m_dctPendingTesouro.insert_or_assign(std::move(key), std::move(titles));
               });
}

// False means that broker or account is unknown and nothing was changed. The titles are only read,
// so the caller can still keep them for later.
bool TRoteamentoManager::ApplyTesouroTitles(const TesouroAccountListRec& titles) {
  TCorretora* const broker = GetCorretoraByID(titles.nBrokerID);
  TRoteamentoAccount* const account = broker ? broker->GetAccountByID(titles.strAccountID) : nullptr;
  if (!account) return false;
  account->UpdateTesouroTitles(titles.lstData);
  m_Subscribers.NotifyUserTitlesChange(*broker, *account);
  return true;
}

}  // namespace kestro
