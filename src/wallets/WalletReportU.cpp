/*
 * Keeps the operations of a wallet's performance report in lists for today, earlier days and
 * replay, and asks the server for earlier days with one request at a time. RequestReport widens
 * the period asked for, or sets the days aside while there is no subscription or an answer is
 * awaited. SubscribeResultReportPerformance accepts the answer and then sends what was set aside.
 * ClearRequests turns an unanswered request back into days to ask for, and DateChanged also files
 * the operations of today anew.
 */
#include "wallets/WalletReportU.h"

#include <algorithm>
#include <utility>

#include "core/KestroDateUtils.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "records/WalletRecords.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/accounts/OperationFiling.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/IRoutingEvents.h"

namespace kestro {
namespace {

// The server's day counts; the local date only stands in while there are no routing events.
TDateTime Today() {
  const IRoutingEvents* const events = g_RoutingEvents;
  return events ? DatePartOf(events->ServerClock(false)) : CurrentDate();
}

// Widens a period of whole days, which may be none yet.
void Cover(TDateTime& dtStart, TDateTime& dtEnd, TDateTime dtFirst, TDateTime dtLast) {
  // A start of 0 means no period yet. The result is one unbroken span: days 10 to 12 widened by 5
  // to 7 give 5 to 12, with 8 and 9 included.
  dtStart = dtStart == 0 ? dtFirst : std::min(dtStart, dtFirst);
  dtEnd = std::max(dtEnd, dtLast);
}

}  // namespace

void TWalletReport::HistoryResultReportPerformance(KrellReportPerformance History) {
  // Must come before the filing below: it may send a pending request, which clears the history
  // list and would take the new operations with it.
  SubscribeResultReportPerformance(History, false);
  if (History.lstOperation.empty()) {
    LogRoteamento("TWalletPosition.HistoryReportPerformance : " + AnswerText(History) +
                  OperationCountText(History));
  }
  for (OperationPerformance& operation : History.lstOperation)
    UpdateReportPerformance(std::move(operation), true);
}

void TWalletReport::SubscribeResultReportPerformance(const KrellReportPerformance& History,
                                                     bool bFakeRequest) {
  using enum TOperationSubscribeStatus;
  // An answer is accepted if it has no id, if it has the awaited one, or if it is fake and nothing
  // is awaited. While 10002 is awaited, an answer with 10001 is logged as an error and the wait
  // goes on.
  const bool isAwaited =
      m_ossSubscribeStatus != ossNotSubscribed && m_nMsgWaitingResult == History.nMessageID;
  if (History.nMessageID == TMessageID::None || isAwaited ||
      (bFakeRequest && m_nMsgWaitingResult == TMessageID::None)) {
    m_nMsgWaitingResult = {};
    m_ossSubscribeStatus = ossSubscribedFull;
  } else if (m_nMsgWaitingResult != TMessageID{}) {
    LogError(RecordText("TWalletPosition.SubscribeResultReportPerformance : ", AnswerText(History),
                        " MessageIDWaiting=", m_nMsgWaitingResult, OperationCountText(History)));
  }
  if (m_ossSubscribeStatus != ossSubscribedFull || IdValue(m_nMsgWaitingResult) > 0) return;
  // Taken out before the call, so the pending days are asked for once.
  if (const auto request = std::exchange(m_PendingRequestReport, std::nullopt))
    RequestReport(request->dtStart, request->dtEnd, bFakeRequest);
}

void TWalletReport::RequestReport(TDateTime dtStart, TDateTime dtEnd, bool bFakeRequest) {
  const TDateTime yesterday = Today() - 1;
  if (DatePartOf(dtStart) > yesterday) return;  // comes with the subscription
  // The end is cut to yesterday, as today comes with the subscription. If today is day 100, a
  // request for 95 to 100 becomes 95 to the end of 99.
  const TDateTime first = DatePartOf(dtStart), last = DayEndOfDate(std::min(DatePartOf(dtEnd), yesterday));
  // Days within the period already asked for are skipped, even if their answer is still on its
  // way.
  if (m_dtLastStartRequestReport != 0 && m_dtLastStartRequestReport <= first &&
      m_dtLastEndRequestReport >= last)
    return;
  if (m_ossSubscribeStatus != TOperationSubscribeStatus::ossSubscribedFull ||
      IdValue(m_nMsgWaitingResult) > 0) {
    if (!m_PendingRequestReport) m_PendingRequestReport.emplace();
    // Several requests made during the wait merge into one period.
    return Cover(m_PendingRequestReport->dtStart, m_PendingRequestReport->dtEnd, first, last);
  }
  // The list is emptied because the request below covers the whole widened period, so its answer
  // brings the days already held once more.
  ClearReportPerformance(m_lstOperationHistoryReport, true);
  Cover(m_dtLastStartRequestReport, m_dtLastEndRequestReport, first, last);
  m_nMsgWaitingResult = bFakeRequest ? TMessageID{} : GetNewMessageID();
  IDataFeedManager* const feed = g_DataFeeder;
  // A fake request records the period but sends nothing and leaves no id to wait for.
  if (bFakeRequest || !feed) return;
  WalletRequestPerformanceReport(*feed, {.nBrokerID = m_Wallet.nBrokerID,
                                         .nMessageID = m_nMsgWaitingResult,
                                         .dtStart = m_dtLastStartRequestReport,
                                         .dtEnd = m_dtLastEndRequestReport,
                                         .nUserID = m_Wallet.nUserID,
                                         .nWalletID = m_Wallet.nWalletID,
                                         .wtWallet = m_Wallet.wtWallet});
  LogRoteamento("TWalletPosition.RequestReport : " + DateToLogString(m_dtLastStartRequestReport) + " >> " +
                DateToLogString(m_dtLastEndRequestReport));
}

TMessageID TWalletReport::GetNewMessageID() {
  IRoutingEvents* const events = g_RoutingEvents;
  IAccountBroker* const broker = events ? events->FindBroker(m_Wallet.nBrokerID) : nullptr;
  // Without a broker the wallet counts by itself; the first id is 10002, as the counter is raised
  // before use.
  return broker ? broker->GetNewMessageID(m_Wallet.strAccountID) : TMessageID{++m_nLastMessageID};
}

bool TWalletReport::UpdateReportPerformance(OperationPerformance Performance, bool bFromFull) {
  // Counted before the filing, so that the log can tell which list has grown.
  const TOperationCounts counts(m_lstOperationTodayReport, m_lstOperationHistoryReport,
                                m_lstOperationReplayReport);
  if (!FileOperation(std::move(Performance), m_lstOperationTodayReport, m_lstOperationHistoryReport,
                     m_lstOperationReplayReport)) {
    LogRoteamento("TWalletPosition.UpdateReportPerformance: ERROR lstOperations=NIL");
    return false;
  }
  if (!bFromFull && counts.HaveChanged()) {
    LogRoteamento(RecordText("TWalletPosition.UpdateReportPerformance : WalletID=", m_Wallet.nWalletID,
                             counts.ChangeText()));
  }
  return true;
}

// An answer that is still awaited won't come any more: its days are asked for again.
void TWalletReport::ClearRequests() {
  m_ossSubscribeStatus = TOperationSubscribeStatus::ossNotSubscribed;
  // With nothing awaited, the period asked for stays valid and only the subscription is dropped.
  if (IdValue(m_nMsgWaitingResult) <= 0) return;
  m_nMsgWaitingResult = TMessageID::None;
  if (!m_PendingRequestReport) m_PendingRequestReport.emplace();
  // The period is set back to 0 as it moves to the pending days. If it stayed, RequestReport would
  // take those days as already asked for and never send them.
  Cover(m_PendingRequestReport->dtStart, m_PendingRequestReport->dtEnd,
        std::exchange(m_dtLastStartRequestReport, 0), std::exchange(m_dtLastEndRequestReport, 0));
}

void TWalletReport::DateChanged() {
  // The list is taken out first, because filing may add to that same list during the loop.
  TOperationList today = std::exchange(m_lstOperationTodayReport, {});
  for (OperationPerformance& operation : today) UpdateReportPerformance(std::move(operation), true);
  ClearRequests();
}

}  // namespace kestro
