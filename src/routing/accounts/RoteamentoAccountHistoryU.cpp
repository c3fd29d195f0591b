// The lists of orders and trades that an account asks for, and how it finds out that something is missing.

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "logging/StatisticWriterU.h"
#include "records/DataSerieRecords.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/client/DamagedLists.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/OrderSnapshotU.h"
#include "routing/orders/RoutingLock.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "wallets/IWalletManager.h"

namespace kestro {
namespace {

// Lower bound for a start date given to HasOrdersInInterval, so that a far too early one does not
// make m_Days load days before it.
constexpr TDateTime kFirstDay = 34'335;  // 1994

// The day is cut to the length of the target month, as not every year has a 29 February: 29
// February 2024 gives 28 February 2023.
TDateTime YearBefore(TDateTime date) {
  const int year = YearOfDate(date) - 1, month = MonthOfDate(date);
  return MakeDateTime(year, month, std::min(DayOfDate(date), DaysInMonthOf(year, month)));
}

// Takes a request off the list once its answer is applied, however that ends.
struct TAnswered {
  TOrderDays& Days;
  TMessageID nMessageID;
  ~TAnswered() { Days.Forget(nMessageID); }
};

// Both ends belong to the interval, and the comparison is made to the millisecond.
bool IsWithin(TDateTime date, TDateTime start, TDateTime end) {
  return CompareDateTimeMs(date, start) >= 0 && CompareDateTimeMs(date, end) <= 0;
}

}  // namespace

// ---- Requests

void TRoteamentoAccount::RequestReplayHistory() {
  m_Days.Ask({.bReplay = true, .bHistory = true});
  RequestOrders();
}

// Notes a request for the whole day of a_dtRef, whatever its time of day, under its message id, so
// that OrderHistory can tell the answer from a list nobody asked for.
void TRoteamentoAccount::RequestedOrderHistory(TDateTime a_dtRef, TMessageID nMessageID) {
  m_Days.SetAsked({.dtStart = DatePartOf(a_dtRef), .dtEnd = DayEndOfDate(a_dtRef)}, nMessageID);
}

// Each call draws a new message id, so a result serves for one request only. Sub-accounts, OCO
// strategies and order checksums are asked for with the same record.
KrellOrderHistoryRec TRoteamentoAccount::HistoryRequest() {
  return {.nBrokerID = m_nCorretoraID,
          .strAccountID = m_strAccountID,
          .nMessageID = m_Corretora.GetNewMessageID(m_strAccountID)};
}
KrellTradeHistoryRec TRoteamentoAccount::TradeRequest() {
  return {.nBrokerID = m_nCorretoraID,
          .strAccountID = m_strAccountID,
          .nMessageID = m_Corretora.GetNewMessageID(m_strAccountID)};
}

// Asks for what came after the last known trade or, while m_bRestoreTrades is set, for everything.
// The flag has to be set before the call and stays set until TradeHistory takes it back.
void TRoteamentoAccount::RequestTradeHistory() {
  // The global is read once, so that the null test and the call below use the same pointer.
  IDataFeedManager* const feed = g_DataFeeder;
  if (!feed) return;
  KrellTradeHistoryRec request = TradeRequest();
  // Date 0 goes with a restore: TradeHistory then throws the local trades away, and a list of only
  // the latest ones would leave a gap.
  request.dtDate = m_bRestoreTrades ? 0 : GetLastTradeUpdate();
  LogRoteamento(RecordText("TRoteamentoAccount.RequestTradeHistory : Corretora=", CorretoraName(),
                           " BrokerID=", m_nCorretoraID, " Conta=", m_strAccountID,
                           " Date=", DateToLogString(request.dtDate)));
  RoteamentoTradeHistory(*feed, std::move(request));
}

void TRoteamentoAccount::RequestSubAccounts() {
  IDataFeedManager* const feed = g_DataFeeder;
  // The record is built only when it is sent, so no message id is drawn for an account without
  // sub-accounts.
  if (feed && HasSubAccounts()) RoteamentoRequestSubAccounts(*feed, HistoryRequest());
}

void TRoteamentoAccount::RequestActiveOCOStrategies() {
  IDataFeedManager* const feed = g_DataFeeder;
  if (!feed || !m_bCanRequestData || !m_Corretora.HasOCOSupport()) return;
  LogRoteamento(RecordText("TRoteamentoAccount.RequestActiveOCOStrategies : Corretora=", CorretoraName(),
                           " BrokerID=", m_nCorretoraID, " Conta=", m_strAccountID));
  RoteamentoRequestActiveOCOStrategies(*feed, HistoryRequest());
}

// ---- Orders

bool TRoteamentoAccount::OrderHistory(const KrellOrderHistoryListRec& History) {
  // The result tells the caller whether there is anything new to show. A replay list fills only
  // the replay orders, an OrderHistoryEndAll brings no orders to merge but closes a span of days,
  // and other types go through both the list of today and that of older days.
  const bool isReplay = History.ResultType == TReportEndType::ReplayFinal;
  const bool isEndAll = History.ResultType == TReportEndType::OrderHistoryEndAll;
  const bool isDamaged = History.ResultType == kDamagedList;
  // The first call counts as news even with an empty list, since whoever waits for the account has
  // to hear that it answered.
  const bool isFirst = std::exchange(m_bFirstNotify, false);
  TellStoredFills();

  // Without a request the server speaks of today by itself, unless it answers an old one.
  const TOrderRequestRec* const asked = m_Days.Find(History);
  const auto today = static_cast<TDateTime>(m_Days.Today());
  TOrderRequestRec window{.dtStart = isEndAll ? m_Corretora.LastConsistent() : today, .dtEnd = today};
  // The request is copied because the entry is forgotten at the end of the block below, while its
  // dates and flags are still needed after it. The pointer must not be followed from there on.
  if (asked) window = *asked;
  // A list that has a message id but no known request answers an old one. Its orders are still
  // merged, but it proves nothing about today. Without an id the list speaks of today, so
  // coversToday holds.
  const bool isAnswer = asked, isLate = !asked && !isEndAll && History.nMessageID != TMessageID::None;
  const bool coversToday = !isReplay && !isLate && DayOf(window.dtEnd) >= m_Days.Today();
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText(
        "TRoteamentoAccount.OrderHistory: Corretora=\"", CorretoraName(), "\" BrokerID=", m_nCorretoraID,
        " Conta=", m_strAccountID, " SubConta=", m_strSubAccountID,
        " Start=", DateToLogString(window.dtStart), " End=", DateToLogString(window.dtEnd),
        " ResultType=", ReportEndTypeToString(History.ResultType), " WaitingHistory=", m_bWaitingHistory,
        " Roteamento.ServerClock=", DateToLogString(today), " FirstNotify=", isFirst));
  }

  bool isNews = isFirst || isAnswer;
  {
    // Until all orders are here, hosts that are let in and ask for these days have to wait.
    std::optional<TAnswered> answered;
    // The request leaves m_Days at the end of this block: after the orders are merged, and before
    // TodayReceived asks whether today is still awaited, so that this answer no longer counts as
    // pending.
    if (isAnswer) answered.emplace(m_Days, window.nMessageID);
    if (isReplay) {
      // The form with |= runs the call even if isNews is already true; a short-circuiting || would
      // skip the merge.
      isNews |= ProcessReplayOrders(History.lstOrderReplay);
    } else if (!isEndAll) {
      // A damaged list may lack orders, so it never counts as the whole day and nothing is removed
      // for being absent from it. Both methods read the same lists: this one takes the orders of
      // today, the next one the rest.
      isNews |= ProcessTodayOrders(History, coversToday && !isDamaged, window.bRestore);
      isNews |= ProcessHistoryOrders(History);
    }
  }
  if (!isReplay && window.bHistory) m_Days.SetReceived(DayOf(window.dtStart), DayOf(window.dtEnd), isDamaged);
  if (coversToday) isNews |= TodayReceived(window, History.ResultType);
  // Only a requested answer of type Final, with a message id and not meant for history, counts as
  // a whole list of its window.
  const bool isProof = isAnswer && History.nMessageID != TMessageID::None &&
                       History.ResultType == TReportEndType::Final && !window.bHistory;
  if (isProof) m_Days.TakeWhole(window);
  // Reports that are held back may tell of orders that a list lacks.
  if ((isProof || coversToday) && !m_Days.IsRestoring()) {
    // What a damaged list lacks may still exist, so it is no ground for telling that orders have
    // ended.
    if (!isDamaged) isNews |= TellWhatEnded();
    ForgetLostOrders();
  }
  if (coversToday && m_bFullUpdatedPosition && m_Position) m_Position->UpdateControlRisk();
  // Comes last, when the days received above are already marked in m_Days.
  RequestOrders();
  return isNews;
}

// Closes the loading of today: marks the day, asks for the checksum to compare with and then
// applies the reports held back meanwhile. They come after the list, which would otherwise be
// merged over newer reports.
bool TRoteamentoAccount::TodayReceived(const TOrderRequestRec& window, TReportEndType type) {
  m_Days.SetReceived(m_Days.Today(), m_Days.Today(), type == kDamagedList);
  m_bHighPriority = false;
  // The flag can only fall here, never rise: it stays set as long as another request for today is
  // pending.
  m_bWaitingHistory = m_bWaitingHistory && m_Days.IsTodayAwaited();
  // A restore is not followed by another checksum; a sum that keeps differing would otherwise set
  // off one restore after another.
  if (!window.bRestore) {
    if (IDataFeedManager* const feed = g_DataFeeder) RoteamentoRequestOrderChecksum(*feed, HistoryRequest());
    LogStructured(
        TFmtBlock("TRoteamentoAccount.OrderHistory: BrokerID=%d AccountID=%s SubAccountID=%s DateStart=%s "
                  "DateEnd=%s Type=%s",
                  m_nCorretoraID, m_strAccountID, m_strSubAccountID, DateToLogString(window.dtStart),
                  DateToLogString(window.dtEnd), ReportEndTypeToString(type)),
        kAccountTag);
  }
  return ApplyHeldReports();
}

// Reports that came while all orders of today were on their way. Positions know of their fills.
bool TRoteamentoAccount::ApplyHeldReports() {
  // The member is emptied before the loop, so a report that is held back meanwhile lands in a
  // fresh list and does not disturb this iteration.
  const std::vector<KrellOrderRec> reports = std::exchange(m_lstPendingOrderFull, {});
  for (const KrellOrderRec& report : reports) {
    const bool isWanted = IsWanted(report.AssetID);
    // A report on an unwanted asset is not applied; its empty update is only logged as removed,
    // and TellOrder passes over a null order.
    const TOrderUpdate update = isWanted ? ApplyReport(report) : TOrderUpdate{};
    if (g_bLogRotOptional) {
      const bool isNew = update.Type == TOrderUpdateType::outNew;
      LogRotOptional(RecordText("TRoteamentoAccount.OrderHistory : RestoreOrders - ",
                                !isWanted ? "Ordem removida"
                                : isNew   ? "Nova ordem"
                                          : "Ordem atualizada",
                                " : ClOrdID=", report.strClOrdID));
    }
    TellOrder(update.Order);
  }
  return !reports.empty();
}

// Between two orders hosts are let in. Those that are open come first and at once, since who cancels all
// orders means each of them.
bool TRoteamentoAccount::ProcessTodayOrders(const KrellOrderHistoryListRec& History, bool bReplaceToday,
                                            bool bRestore) {
  // Orders may be distrusted or removed only if a restore was asked for and the list is whole for
  // today. In other cases the list only adds and updates.
  const bool isRepair = bReplaceToday && bRestore;
  const TOrderRequestRec* const asked = m_Days.Find(History);
  // The time is copied before the loops, as the request should not be reached through the pointer
  // once others have been let in.
  const platform::BootTime clock = asked ? asked->ClockAsked : platform::kNever;
  bool isNews = bRestore, hasOrders = false;
  // Goes through both lists at each call and takes only the open or only the closed orders, told
  // apart by a close date of 0. The lock is yielded only in the pass over closed ones, so all open
  // orders are in before a host gets its turn.
  const auto apply = [&](bool areOpen) {
    for (const auto* const list : {&History.lstOrderToday, &History.lstOrderHistory}) {
      for (const KrellOrderRec& report : *list) {
        if ((report.dtCloseDate == 0) != areOpen || !IsOfToday(report)) continue;
        if (!areOpen) g_RoutingLock.LetOthersIn();
        hasOrders = true;
        // The local order is already ahead of this report. It is only marked as named by the
        // server, and merging is skipped so that it does not fall back.
        if (IsOvertaken(History, report)) {
          FindListed(report)->SetNamed();
          continue;
        }
        // Has to come before the merge, which would otherwise keep the local state where the
        // report seems older.
        if (isRepair) Distrust(report, clock);
        TellFills(report, true);
        const TMerged merged = MergeReport(m_lstOrdersToday, report);
        if (merged.bChanged) {
          isNews = true;
          if (IRoutingEvents* const events = g_RoutingEvents) events->AddPendingStrategies(*merged.Order);
          UpdatePositions(merged);
        }
        // Asked even if the merge changed nothing, since a cancel may be waiting for an order that
        // was already known.
        if (VerifyWaitingToCancel(*merged.Order)) TellOrder(merged.Order);
      }
    }
  };
  apply(true);
  apply(false);
  // Runs after both passes, so that only orders the whole list left out are looked at.
  if (isRepair) RemoveUnlisted(History, clock);
  // The trades are cleared and added again as a whole; adding them without clearing would count
  // them twice.
  if (bRestore && m_Position && hasOrders) {
    m_Position->ClearHistoryTrades("TRoteamentoAccount.ProcessTodayOrders");
    m_Position->AddTradesHistory(m_lstTrades, "TRoteamentoAccount.ProcessTodayOrders");
    RefreshAccountBrokerage();
    RequestActiveOCOStrategies();
  }
  return isNews;
}

// The sums have differed: an order that is over is as the server has it, though that may seem older. But what
// was told since the list was asked for is newer.
void TRoteamentoAccount::Distrust(const KrellOrderRec& KrellOrder, platform::BootTime ClockAsked) {
  // An order that is open, already equal to the report, or named after the request went out is
  // left alone. If it was named at 500 and the list asked for at 400, the local state is the newer
  // one.
  TRoteamentoOrder* const order = m_lstOrdersToday.Find(KrellOrder);
  if (order && order->IsClosed() && order->ClockNamed() <= ClockAsked && !order->IsAsReported(KrellOrder))
    TOrderList::Update(*order, [&] { order->Distrust(); });
}

// What is over and not in the list of the whole day either was refused, which the server lists nowhere, or is
// no order of today.
void TRoteamentoAccount::RemoveUnlisted(const KrellOrderHistoryListRec& History,
                                        platform::BootTime ClockAsked) {
  // The set holds views into the strings of History, which must stay unchanged until the search
  // below is over.
  std::unordered_set<std::string_view> listed;
  for (const auto* const list : {&History.lstOrderToday, &History.lstOrderHistory}) {
    for (const KrellOrderRec& report : *list) {
      listed.insert(report.strClOrdID);
      g_RoutingLock.LetOthersIn();
    }
  }
  // Candidates are collected first, because DeleteOrder would change the list while it is being
  // walked. The lock is not yielded between here and the deletion, so the pointers stay good.
  std::vector<TRoteamentoOrder*> others;
  for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
    // Open orders, those the server has not reported yet and those named after the request are
    // kept: their absence from the list proves nothing.
    if (order.IsClosed() && order.IsReported() && order.ClockNamed() <= ClockAsked &&
        !listed.contains(order.ClOrdID()))
      others.push_back(&order);
  }
  bool hasTraded = false;
  for (TRoteamentoOrder* const order : others) {
    if (order->IsRefused()) {
      TOrderList::Update(*order, [&] { order->SetUnlisted(); });
    } else {
      // The quantity is read before the order is deleted. One recount after the loop then does for
      // all removed orders.
      hasTraded |= order->TradedQtd() != 0;
      DeleteOrder(*order);
    }
  }
  if (hasTraded) RecountOrders();
}

// Orders that were over before today. One that is open here has ended while nobody listened; all others are
// kept for who has asked for their day.
bool TRoteamentoAccount::ProcessHistoryOrders(const KrellOrderHistoryListRec& History) {
  const bool isWanted = m_Days.WantsHistory();
  bool isNews = false, hasTraded = false;
  for (const auto* const list : {&History.lstOrderToday, &History.lstOrderHistory}) {
    for (const KrellOrderRec& report : *list) {
      if (IsOfToday(report)) continue;
      g_RoutingLock.LetOthersIn();
      // A listed order is brought up to date in place, positions included, and moves to the
      // history list only if it is now closed. One that is still open stays where it is.
      if (TRoteamentoOrder* const order = FindListed(report)) {
        TellFills(report, true);
        UpdatePositions(MergeReport(*order, report));
        if (VerifyWaitingToCancel(*order)) TellOrder(order);
        hasTraded |= order->TradedQtd() != 0;
        // Must be the last use of the order here, as Remove takes it out of its list; the traded
        // quantity is read before.
        if (order->IsClosed()) m_lstOrdersHistory.Add(TOrderList::Remove(*order));
      } else if (isWanted) {
        MergeReport(m_lstOrdersHistory, report);
      } else {
        // Neither listed nor wanted: the report is dropped and does not count as news.
        continue;
      }
      isNews = true;
    }
  }
  if (hasTraded) RecountOrders();
  return isNews;
}

bool TRoteamentoAccount::ProcessReplayOrders(const std::vector<KrellOrderRec>& lstOrders) {
  // Worked out before the list is cleared: an empty answer is news too if it wipes out replay
  // orders that were shown.
  const bool isNews = !lstOrders.empty() || !m_lstOrdersReplay.Empty();
  m_lstOrdersReplay.Clear();
  // Replay positions of the account and its sub-accounts are emptied first, as the loop below
  // builds them up again from the orders.
  if (m_Position) m_Position->ClearReplay();
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->ClearReplay();
  for (const KrellOrderRec& report : lstOrders) {
    if (!IsWanted(report.AssetID)) continue;
    UpdatePositions(MergeReport(m_lstOrdersReplay, report));
  }
  return isNews;
}

// ---- Checksums

// Whether all orders of today are known. It says of none that it is over.
void TRoteamentoAccount::OrderChecksum(const KrellOrderHistoryChecksumRec& Checksum) {
  const int64_t day = m_Days.Today();
  DateChanged();
  if (m_Days.Today() != day) return;  // it may be the sum of either day, and the new one is asked for
  const uint32_t local = m_lstOrdersToday.Checksum();
  // The server may count the older orders or leave them out, so both sums are accepted. With a
  // local sum of 1000, of which 300 come from older orders, 1000 and 700 both match.
  if (Checksum.nChecksum == local || Checksum.nChecksum == local - OlderChecksum()) {
    // An equal sum speaks for today only, so the mark is not reset while some day is still
    // missing.
    if (!m_Days.IsDayMissing()) m_Days.SetMissedSince(0);
    return;
  }
  RequestOrderHistory(true);
  LogRoteamento(
      RecordText("TRoteamentoAccount.OrderChecksum : Checksum error - REQUEST Corretora=", CorretoraName(),
                 " BrokerID=", m_nCorretoraID, " Conta=", m_strAccountID, " Local=", local,
                 " CheckSrv=", Checksum.nChecksum, " CountSrv=", Checksum.nOrderCount));
}

// Of a change that no report brings to the routing manager just now.
void TRoteamentoAccount::TellOrder(TRoteamentoOrder* Order) {
  IRoutingEvents* const events = g_RoutingEvents;
  if (!Order || !events) return;
  events->AddPendingStrategies(*Order);
  events->RefreshOrderStatus(&m_Corretora, this, Order);
}

void TRoteamentoAccount::TradeChecksum(const KrellTradeHistoryChecksumRec& Checksum) {
  // The local sum is made for the number of trades the server counted, not for the local size; the
  // two counts are logged side by side.
  const uint32_t local = TradesChecksum(Checksum.nCount);
  const bool isSame = local == Checksum.nChecksum;
  LogRoteamento(RecordText("TRoteamentoAccount.TradeChecksum : Checksum ", isSame ? "OK" : "error",
                           " - Corretora=", CorretoraName(), " BrokerID=", m_nCorretoraID,
                           " Conta=", m_strAccountID, " Local=", local, " Server=", Checksum.nChecksum,
                           " CountLocal=", m_lstTrades.size(), " CountServ=", Checksum.nCount));
  if (isSame) {
    if (IWalletManager* const wallets = g_WalletManager)
      wallets->RefreshWalletTradeList(GetAccountDescription(), m_lstTrades);
    return;
  }
  // Set before the request, which then asks from date 0, and read again by TradeHistory, which
  // then replaces the list instead of adding to it.
  m_bRestoreTrades = true;
  RequestTradeHistory();
  SendStatistic(TStatisticType::stKrellTradesChecksum, m_strAccountID + "_" + IdToStr(m_nCorretoraID),
                std::to_string(local) + "_" + std::to_string(Checksum.nChecksum),
                std::to_string(m_lstTrades.size()) + "_" + std::to_string(Checksum.nCount));
}

void TRoteamentoAccount::UpdateProtocolVersion(uint8_t nProtocolVersion) {
  for (TOrderList* const list : {&m_lstOrdersToday, &m_lstOrdersHistory, &m_lstOrdersReplay})
    list->UpdateProtocolVersion(nProtocolVersion);
}

// ---- Trades

bool TRoteamentoAccount::TradeHistory(KrellTradeHistoryListRec History) {
  // Adds the received trades to the local ones or, after a restore, replaces them: 10 local and 3
  // received make 13, but only 3 if restored.
  const size_t before = m_lstTrades.size();
  const bool isRestored = std::exchange(m_bRestoreTrades, false);
  if (isRestored) m_lstTrades.clear();
  // Looked at after the clearing, so an empty answer to a restore does not count as keeping local
  // trades.
  const bool isNew = !History.lstTrades.empty(), isLocal = !isNew && !m_lstTrades.empty();
  std::ranges::move(History.lstTrades, std::back_inserter(m_lstTrades));
  // Even an empty answer is news if the position holds another number of trades than the list; the
  // position is then filled again from the local trades.
  const bool isNews = isRestored || isNew || (m_Position && m_Position->TradesCount() != m_lstTrades.size());
  if (isLocal) {
    LogRotOptional(isNews
                       ? "TRoteamentoAccount.TradeHistory : Empty history list received | Use Local - Start"
                       : "TRoteamentoAccount.TradeHistory : Empty history | Local correct");
  }
  if (isNews && m_Position) {
    m_Position->ClearHistoryTrades("TRoteamentoAccount.TradeHistory1");
    m_Position->AddTradesHistory(m_lstTrades, "TRoteamentoAccount.TradeHistory1");
  }
  if (isLocal && isNews)
    LogRotOptional("TRoteamentoAccount.TradeHistory : Empty history list received | Use Local - End");
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TRoteamentoAccount.TradeHistory : BrokerID=", History.nBrokerID,
                              " Conta=", History.strAccount, " TotalCountBeforeAdd=", before,
                              " TotalCountAfterAdd=", m_lstTrades.size(), " Restored=", isRestored));
  }
  if (IWalletManager* const wallets = g_WalletManager)
    wallets->RefreshWalletTradeList(GetAccountDescription(), m_lstTrades);
  IDataFeedManager* const feed = g_DataFeeder;
  // No sum is asked for after a restore. This ends the cycle in which TradeChecksum finds a
  // difference and asks for all trades again.
  if (feed && !isRestored) RoteamentoRequestTradeChecksum(*feed, TradeRequest());
  return isNews;
}

// ---- Orders of an interval

bool TRoteamentoAccount::HasOrdersInInterval(TDateTime dtStart, TDateTime dtEnd, std::string_view strOrigem) {
  // Without a start date the interval begins one year before the broker's current day.
  if (IsEmptyDate(dtStart)) {
    dtStart = YearBefore(DatePartOf(m_Corretora.Clock()));
  } else {
    dtStart = std::max(dtStart, kFirstDay);
  }
  // There are none of tomorrow.
  const int64_t first = std::min(DayOf(dtStart), m_Days.Today()),
                last = std::min(DayOf(dtEnd), m_Days.Today());
  // Both ends were cut to today: with today at 45000, a wish for 44990 to 45010 looks at 44990 to
  // 45000. The priority stays high until the days are loaded or today's list arrives.
  m_bHighPriority = !m_Days.AreLoaded(first, last);
  if (!m_bHighPriority) return true;
  // Nothing is loaded before the broker is connected; the caller gets false and has to ask again
  // later.
  if (m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected) return false;
  m_Days.Load(first, last, HistoryPatience.load());
  SendStatistic(TStatisticType::stRequestOrdersHistory, strOrigem, std::to_string(DayOf(dtEnd) - first));
  RequestOrders();
  return false;
}

std::optional<std::vector<TOrderSelection>> TRoteamentoAccount::GetOrdersInInterval(
    TDateTime a_dtStart, TDateTime a_dtEnd, std::string_view a_strOrigem, int64_t a_nTaskID) {
  // Loading goes by whole days, while the filters below keep the exact times. No value means that
  // days are still missing, which differs from a selection that matches no order.
  if (!HasOrdersInInterval(DatePartOf(a_dtStart), DayEndOfDate(a_dtEnd), a_strOrigem)) return std::nullopt;
  const auto isMeant = [=](const TRoteamentoOrder& order) {
    // Task -1 stands for orders of any task.
    return a_nTaskID == -1 || order.TaskID() == a_nTaskID;
  };
  // An order belongs to the interval if it was either placed or closed within it.
  const auto isWithin = [=](const TRoteamentoOrder& order) {
    return isMeant(order) &&
           (IsWithin(order.Date(), a_dtStart, a_dtEnd) || IsWithin(order.CloseDate(), a_dtStart, a_dtEnd));
  };
  // An open order placed before the interval is taken too, since it is still alive during it; one
  // placed after the end is not.
  const auto isWithinOrOpen = [=](const TRoteamentoOrder& order) {
    return isWithin(order) ||
           (isMeant(order) && !order.IsClosed() && CompareDateTimeMs(order.Date(), a_dtEnd) <= 0);
  };
  // The result holds pointers to the account's own lists and filters to be run on them later, so
  // the account must outlive it. The filters capture by value because they outlast this call.
  std::vector<TOrderSelection> selected;
  if (CompareDateTimeMs(a_dtStart, m_Corretora.Clock()) < 0)
    selected.push_back({&m_lstOrdersHistory, isWithin});
  // Replay orders are chosen by task alone, whatever their dates.
  selected.push_back({&m_lstOrdersReplay, isMeant});
  selected.push_back({&m_lstOrdersToday, isWithinOrOpen});
  return selected;
}

}  // namespace kestro
