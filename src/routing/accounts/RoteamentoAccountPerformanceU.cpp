// The performance report of an account: its operations, as the server works them out.
#include <algorithm>
#include <utility>

#include "core/KestroDateUtils.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "marketdata/IReplayManager.h"
#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"
#include "routing/accounts/OperationFiling.h"
#include "routing/accounts/RoteamentoBasicAccountU.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/rules/RoutingAssets.h"

namespace kestro {
namespace {

// Subscribes to the operations of an account, asks for those of earlier days and files what
// arrives in one of three lists: today, history or replay. The subscription goes from not
// subscribed through requested and partially subscribed to full, and a period asked for before
// that waits in m_PendingRequestReport. m_nMsgWaitingResult names the answer that is awaited,
// which keeps a second request from overtaking the first. Each operation of an answer goes through
// UpdateReportPerformance to FileOperation. Days are judged by the server's clock, and by the
// computer's only when there are no routing events.
TDateTime ServerNow() {
  const IRoutingEvents* const events = g_RoutingEvents;
  return events ? events->ServerClock(false) : Now();
}

// Takes over what a change says of an operation that is known. Trades of crypto currencies can be corrected;
// all others come once.
void Merge(OperationPerformance& held, OperationPerformance& change) {
  // These fields are overwritten as they come, so a change must carry all of them and not just
  // what is different.
  held.dtOpen = change.dtOpen;
  held.dtClose = change.dtClose;
  held.Side = change.Side;
  held.nSellQtd = change.nSellQtd;
  held.nBuyQtd = change.nBuyQtd;
  held.dSellPrice = change.dSellPrice;
  held.dBuyPrice = change.dBuyPrice;
  held.dBrokerage = change.dBrokerage;
  held.nHedgeID = change.nHedgeID;
  // For assets that are not of a crypto exchange the search is skipped and each trade is appended.
  // If 7 and 8 are held and the change brings 8 and 9, a crypto operation ends with 7, the
  // corrected 8 and 9, any other with 7, 8, 8 and 9.
  for (TradesOperation& trade : change.lstTrades) {
    const auto known = held.AssetID.IsCryptoExchange()
                           ? std::ranges::find(held.lstTrades, trade.nTradeID, &TradesOperation::nTradeID)
                           : held.lstTrades.end();
    if (known != held.lstTrades.end()) {
      *known = std::move(trade);
    } else {
      held.lstTrades.push_back(std::move(trade));
    }
  }
}

}  // namespace

void TRoteamentoBasicAccount::SubscribeReport(TSender Sender, bool bFakeRequest) {
  const std::string sender = Sender.Type() ? DescribeObject(Sender) : "Sender = nil";
  const std::string who = RecordText(" Acc=", m_strAccountID, " SubAcc=", m_strSubAccountID);
  LogRoteamento(
      RecordText("TRoteamentoBasicAccount.SubscribeReport : ", sender, " FakeRequest=", bFakeRequest, who));
  const TBrokerConnectionState connection = m_Corretora.ConnectionState();
  // Needs an account that is not subscribed and a broker that is at least connected. Otherwise the
  // lists and the status stay as they are.
  if (m_ossSubscribeStatus != TOperationSubscribeStatus::ossNotSubscribed ||
      connection < TBrokerConnectionState::hcsConnected) {
    LogError(RecordText("TRoteamentoBasicAccount.SubscribeReport : Error : Status=",
                        OperationSubscribeStatusToString(m_ossSubscribeStatus),
                        " Connection=", BrokerConnectionStateToString(connection), who));
    return;
  }
  // Set before anything is sent, so that a second call is refused while the first is under way.
  m_ossSubscribeStatus = TOperationSubscribeStatus::ossSubscribeRequested;
  m_lstOperationReplayReport.clear();
  m_lstOperationTodayReport.clear();
  m_lstOperationHistoryReport.clear();
  // 0 means that no earlier period is covered. If the old dates stayed, RequestReport would take
  // the emptied history for complete and ask for nothing.
  m_dtLastStartRequestReport = m_dtLastEndRequestReport = 0;
  // A fake request goes through the same change of state but draws no message ID and sends
  // nothing.
  if (bFakeRequest) return;
  m_nMsgWaitingResult = m_Corretora.GetNewMessageID(m_strAccountID);
  if (IDataFeedManager* const feed = g_DataFeeder) {
    LogRoteamento("TRoteamentoBasicAccount.SubscribeReport : ENVIADO AO SERVER : " + sender + who);
    RoteamentoSubscribeReport(*feed, {.nBrokerID = m_nCorretoraID,
                                      .nMessageID = m_nMsgWaitingResult,
                                      .strAccount = m_strAccountID,
                                      .strSubAccount = m_strSubAccountID});
  }
}

void TRoteamentoBasicAccount::ServerClearReportPerformance() {
  LogRoteamento("TRoteamentoBasicAccount.ServerClearReportPerformance");
  // What was there is asked for again.
  if (m_dtLastStartRequestReport != 0)
    m_PendingRequestReport = {.dtStart = m_dtLastStartRequestReport, .dtEnd = m_dtLastEndRequestReport};
  // SubscribeReport refuses an account that is still subscribed, hence the reset. It also sets the
  // covered period to 0, so that had to be saved as the pending request before; it goes out again
  // when the new subscription is complete.
  m_ossSubscribeStatus = TOperationSubscribeStatus::ossNotSubscribed;
  SubscribeReport(nullptr, false);
}

// Moves the subscription on by one answer and then sends the period that had to wait for it. With
// message 12 awaited after SubscribeReport, the first answer 12 makes it partial and keeps the ID,
// the second makes it full and clears the ID. A later report request under 15 needs just one
// answer, as the account is subscribed by then.
void TRoteamentoBasicAccount::SubscribeResultReportPerformance(const KrellReportPerformance& History,
                                                               bool bFakeRequest) {
  using enum TOperationSubscribeStatus;
  const TMessageID answered = History.nMessageID;
  const bool isAwaited = m_nMsgWaitingResult == answered;
  const bool isSubscribed =
      m_ossSubscribeStatus == ossSubscribedPartially || m_ossSubscribeStatus == ossSubscribedFull;
  // Three answers complete it: one without a message ID, a fake one while nothing is awaited, and
  // the awaited one of an account that is already subscribed at least partially.
  if (answered == TMessageID::None || (bFakeRequest && m_nMsgWaitingResult == TMessageID::None) ||
      (isSubscribed && isAwaited)) {
    m_nMsgWaitingResult = {};
    m_ossSubscribeStatus = ossSubscribedFull;
    LogRotOptional("TRoteamentoBasicAccount.SubscribeResultReportPerformance : Report Subscribed");
  } else if (m_ossSubscribeStatus == ossSubscribeRequested && isAwaited) {
    m_ossSubscribeStatus = ossSubscribedPartially;  // a second answer completes it
  } else if (m_nMsgWaitingResult != TMessageID{}) {
    // An answer to something else leaves the status and the awaited ID alone. It is logged only
    // while another is awaited.
    LogError(RecordText("TRoteamentoBasicAccount.SubscribeResultReportPerformance : ", AnswerText(History),
                        " MessageIDWaiting=", m_nMsgWaitingResult, " bFakeRequest=", bFakeRequest,
                        OperationCountText(History)));
  }
  if (!m_PendingRequestReport) return;
  // The pending request stays where it is, to be tried again with the next answer.
  if (m_ossSubscribeStatus != ossSubscribedFull || IdValue(m_nMsgWaitingResult) > 0) {
    return LogError(RecordText(
        "TRoteamentoBasicAccount.SubscribeResultReportPerformance : MsgWaitingResult=", m_nMsgWaitingResult,
        " SubscribeStatus=", OperationSubscribeStatusToString(m_ossSubscribeStatus)));
  }
  // Taken out before it is sent; left there, each further answer would ask for the same period
  // again.
  const TOrderRequestRec request = *std::exchange(m_PendingRequestReport, std::nullopt);
  RequestReport(request.dtStart, request.dtEnd, bFakeRequest);
  if (g_bLogRotOptional) {
    LogRotOptional("TRoteamentoBasicAccount.SubscribeResultReportPerformance : Request: " +
                   request.ToString());
  }
}

void TRoteamentoBasicAccount::HistoryResultReportPerformance(KrellReportPerformance History) {
  // Comes before the operations are filed: it may send a pending request, and RequestReport then
  // clears the history list. The other way round that would hit the operations of this very
  // answer.
  SubscribeResultReportPerformance(History, false);
  if (History.lstOperation.empty()) {
    LogRoteamento("TRoteamentoBasicAccount.HistoryReportPerformance : " + AnswerText(History) +
                  OperationCountText(History));
  }
  for (OperationPerformance& operation : History.lstOperation) UpdateReportPerformance(std::move(operation));
}

// Earlier days only: what belongs to today comes with the subscription. The server is asked for the whole
// period that is covered then.
TMessageID TRoteamentoBasicAccount::RequestReport(TDateTime dtStart, TDateTime dtEnd, bool bFakeRequest) {
  const TDateTime today = DatePartOf(ServerNow());
  if (DatePartOf(dtStart) >= today) return m_nMsgWaitingResult;
  // Whole days, ending yesterday at the latest. If today is 10 March, a request for 1 to 10 March
  // runs from the start of 1 March to the end of 9 March.
  const TDateTime first = DatePartOf(dtStart), last = DayEndOfDate(std::min(DatePartOf(dtEnd), today - 1));
  const bool isCovered = m_dtLastStartRequestReport != 0 && m_dtLastStartRequestReport <= first &&
                         CompareTruncatedDays(m_dtLastEndRequestReport, last) >= 0;
  // Without a connection the period is neither sent nor kept as pending. The caller gets the ID
  // that is awaited at the moment, which may be none.
  if (isCovered || m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected)
    return m_nMsgWaitingResult;

  // Widens a period and never narrows it, gaps included: 5 to 9 March held and 1 to 3 March asked
  // for gives 1 to 9 March. A start of 0 means that there is no period yet, and min would keep
  // that 0 for good.
  const auto cover = [&](TDateTime& start, TDateTime& end) {
    start = start == 0 ? first : std::min(start, first);
    end = std::max(end, last);
  };
  // One request at a time. Further ones widen the same pending period, so that a single request
  // goes out in the end.
  if (m_ossSubscribeStatus != TOperationSubscribeStatus::ossSubscribedFull ||
      IdValue(m_nMsgWaitingResult) > 0) {
    const bool isFirst = !m_PendingRequestReport;
    if (isFirst) m_PendingRequestReport.emplace();
    cover(m_PendingRequestReport->dtStart, m_PendingRequestReport->dtEnd);
    if (isFirst && g_bLogRotOptional) {
      LogRotOptional("TRoteamentoBasicAccount.RequestReport : Start=" + DateTimeToStr(first) +
                     " End=" + DateTimeToStr(last));
    }
    return m_nMsgWaitingResult;
  }
  // The whole covered period is sent anew, so the operations held so far have to go. If they
  // stayed, Merge would append trades that are not of crypto exchanges a second time.
  ClearReportPerformance(m_lstOperationHistoryReport, true);
  cover(m_dtLastStartRequestReport, m_dtLastEndRequestReport);
  // A fake request leaves nothing awaited. A real ID is stored before sending, so that the answer
  // finds it.
  m_nMsgWaitingResult = bFakeRequest ? TMessageID{} : m_Corretora.GetNewMessageID(m_strAccountID);
  IDataFeedManager* const feed = g_DataFeeder;
  if (bFakeRequest || !feed) return m_nMsgWaitingResult;
  LogRoteamento(
      RecordText("TRoteamentoBasicAccount.RequestReport : ", DateTimeToStr(m_dtLastStartRequestReport),
                 " >> ", DateTimeToStr(m_dtLastEndRequestReport)));
  RoteamentoRequestPerformanceReport(*feed, {.nBrokerID = m_nCorretoraID,
                                             .nMessageID = m_nMsgWaitingResult,
                                             .strAccount = m_strAccountID,
                                             .strSubAccount = m_strSubAccountID,
                                             .dtStart = m_dtLastStartRequestReport,
                                             .dtEnd = m_dtLastEndRequestReport});
  return m_nMsgWaitingResult;
}

bool TRoteamentoBasicAccount::UpdateReportPerformance(OperationPerformance Performance) {
  // Has to come first, as FileOperation reads the exchange from the adjusted asset and a new
  // operation is stored with it.
  Performance.AssetID = GetPositionAssetIDAdjusted(Performance.AssetID, AccCurrencyStr());
  // Takes down the sizes before FileOperation can change them.
  const TOperationCounts counts(m_lstOperationTodayReport, m_lstOperationHistoryReport,
                                m_lstOperationReplayReport);
  const bool isFiled = FileOperation(std::move(Performance), m_lstOperationTodayReport,
                                     m_lstOperationHistoryReport, m_lstOperationReplayReport);
  // Filing fails in one case: the operation belongs to a replay that is not active.
  if (!isFiled) {
    LogRoteamento("TRoteamentoBasicAccount.UpdateReportPerformance: ERROR lstOperations=NIL");
  } else if (counts.HaveChanged()) {
    LogRoteamento("TRoteamentoBasicAccount.UpdateReportPerformance : " +
                  GetAccountDescription().ToLogString() + counts.ChangeText());
  }
  return isFiled;
}

bool FileOperation(OperationPerformance Performance, TOperationList& lstToday, TOperationList& lstHistory,
                   TOperationList& lstReplay) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const bool isReplay = exchanges && exchanges->IsReplay(Performance.AssetID.nBolsa);
  const IReplayManager* const replays = g_ReplayManager;
  if (isReplay && (!replays || !replays->HasActiveReplay(Performance.AssetID, false))) return false;
  // An operation without a closing date counts as today's, however long ago it was opened. With 5
  // March on the server, one closed on 4 March goes to the history, while one opened on 3 March
  // and still open stays with today's. Replays are kept apart whatever their dates.
  const bool isOver = !IsEmptyDate(Performance.dtClose) && !SameWholeDay(Performance.dtClose, ServerNow());
  TOperationList& list = isReplay ? lstReplay : isOver ? lstHistory : lstToday;
  // Looks in the chosen list alone, so the same ID in another list is not noticed.
  int32_t index = FindOperationPerformance(list, Performance.nOperationID);
  if (index < 0) {
    index = static_cast<int32_t>(list.size());
    list.push_back(std::move(Performance));
  } else if (OperationPerformance& held = list[static_cast<size_t>(index)]; Performance.bFull) {
    // A full operation replaces the held one with all its trades; a partial one is merged into it.
    held = std::move(Performance);
  } else {
    Merge(held, Performance);
  }
  // The index was found or set above, so nothing may be inserted or erased before this call.
  RepositionOperationPerformance(list, static_cast<size_t>(index));
  return true;
}

// Only the sizes are fixed here. HaveChanged and ChangeText compare them with the lists as they
// are later, so the lists must outlive this object.
TOperationCounts::TOperationCounts(const TOperationList& lstToday, const TOperationList& lstHistory,
                                   const TOperationList& lstReplay)
    : m_lstToday(lstToday),
      m_lstHistory(lstHistory),
      m_lstReplay(lstReplay),
      m_nToday(lstToday.size()),
      m_nHistory(lstHistory.size()),
      m_nReplay(lstReplay.size()) {}

// Sees growing and shrinking, but not an operation that was replaced or merged, as that leaves the
// size alone. Going from 4 to 5 operations today gives LastToday=4 Today=5 in the log, while an
// update of one of the 5 writes nothing.
bool TOperationCounts::HaveChanged() const {
  return m_lstToday.size() != m_nToday || m_lstHistory.size() != m_nHistory ||
         m_lstReplay.size() != m_nReplay;
}

std::string TOperationCounts::ChangeText() const {
  return RecordText(" LastReplay=", m_nReplay, " Replay=", m_lstReplay.size(), " LastToday=", m_nToday,
                    " Today=", m_lstToday.size(), " LastHistory=", m_nHistory,
                    " History=", m_lstHistory.size());
}

std::string AnswerText(const KrellReportPerformance& History) {
  return RecordText("BrokerID=", History.nBrokerID, " AccountID=", History.strAccountID,
                    " SubAccountID=", History.strSubAccountID, " MessageID=", History.nMessageID);
}

std::string OperationCountText(const KrellReportPerformance& History) {
  return History.lstOperation.empty() ? " lstOperation=NIL"
                                      : RecordText(" lstOperation.Count=", History.lstOperation.size());
}

}  // namespace kestro
