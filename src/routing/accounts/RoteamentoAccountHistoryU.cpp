// Which days of orders and trades an account has, how it asks for the others, and how it finds out that
// something is missing.

#include <algorithm>
#include <ranges>
#include <unordered_map>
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

constexpr int64_t kMostDaysPerRequest = 8;
constexpr TDateTime kFirstDay = 34'335;     // 1994
constexpr int64_t kSecond = 1'000'000'000;  // ns

int64_t DayOf(TDateTime date) { return static_cast<int64_t>(DatePartOf(date)); }

// 0 before the server has told its time.
TDateTime ServerClock() {
  const IRoutingEvents* const events = g_RoutingEvents;
  return events ? events->ServerClock(false) : 0;
}
int64_t Today() {
  const TDateTime clock = ServerClock();
  return DayOf(clock > 0 ? clock : GetSynchronizedNow());
}

TDateTime YearBefore(TDateTime date) {
  const int year = YearOfDate(date) - 1, month = MonthOfDate(date);
  return MakeDateTime(year, month, std::min(DayOfDate(date), DaysInMonthOf(year, month)));
}

bool IsWithin(TDateTime date, TDateTime start, TDateTime end) {
  return CompareDateTimeMs(date, start) >= 0 && CompareDateTimeMs(date, end) <= 0;
}

// Takes the first request off the list once its answer is applied, however that ends.
struct TAnswered {
  std::vector<TOrderRequestRec>* pRequests;  // null: nobody has asked
  ~TAnswered() {
    if (pRequests && !pRequests->empty()) pRequests->erase(pRequests->begin());
  }
};

}  // namespace

// ---- Requests

void TRoteamentoAccount::AddWindow(const TOrderRequestRec& window) {
  // What repairs the orders of today comes first, behind the one that is on its way.
  const bool isBusy =
      !m_lstDatesPending.empty() && m_lstDatesPending.front().orsStatus == TOrderRequestStatus::orsRequested;
  m_lstDatesPending.insert(window.bRestore ? m_lstDatesPending.begin() + isBusy : m_lstDatesPending.end(),
                           window);
  RequestOrders();
}

void TRoteamentoAccount::RequestOrderHistory() {
  const TDateTime clock = ServerClock(), now = clock > 0 ? clock : GetSynchronizedNow();
  if (clock <= 0) LogError("TRoteamentoAccount.RequestOrderHistory : ServerClock=0");
  // What became of a request is known for sure only when the answer has the whole day: the order may have
  // been changed before others whose reports have come. It may also have been sent before midnight.
  const std::vector<TRoteamentoOrder*> unanswered = UnansweredOrders();
  const bool isWhole = m_bRestoreOrders || clock <= 0 || !unanswered.empty();
  TDateTime first = now;
  for (const TRoteamentoOrder* const order : unanswered)
    first = std::min(first, AddSecondsTo(now, -(HighResNowNs() - order->ClockLastStatus()) / kSecond));
  first = std::max(first, now - 1);
  m_bWaitingHistory = true;
  AddWindow({.dtStart = isWhole ? DatePartOf(first) : GetLastOrderUpdate(),
             .dtEnd = DayEndOfDate(now),
             .bRestore = m_bRestoreOrders});
}

void TRoteamentoAccount::RequestedOrderHistory(TDateTime a_dtRef) {
  m_lstDatesPending.push_back({.dtStart = DatePartOf(a_dtRef),
                               .dtEnd = DayEndOfDate(a_dtRef),
                               .orsStatus = TOrderRequestStatus::orsRequested});
}

void TRoteamentoAccount::RequestReplayHistory() { AddWindow({.bReplay = true, .bHistory = true}); }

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

// One window at a time is at the server; the next one leaves when its answer has come.
void TRoteamentoAccount::RequestOrders() {
  IDataFeedManager* const feed = g_DataFeeder;
  if (!feed) return;
  if (!m_lstDatesPending.empty() && m_lstDatesPending.front().orsStatus == TOrderRequestStatus::orsPending) {
    TOrderRequestRec& window = m_lstDatesPending.front();
    window.orsStatus = TOrderRequestStatus::orsRequested;
    if (!window.bReplay && DayOf(window.dtEnd) >= Today()) m_nClockHistoryAsked = HighResNowNs();
    KrellOrderHistoryRec request = HistoryRequest();
    request.dtStart = window.bHistory ? DatePartOf(window.dtStart) : window.dtStart;
    request.dtEnd = window.bHistory && !window.bReplay ? DayEndOfDate(window.dtEnd) : window.dtEnd;
    request.bReplay = window.bReplay;
    request.bHistory = window.bHistory;
    const IRoutingEvents* const events = g_RoutingEvents;
    request.bPriority = events && events->IsAccountUsed(GetAccountDescription());
    if (g_bLogRotOptional) {
      LogRotOptional(RecordText(
          "TRoteamentoAccount.RequestOrders : Corretora=", CorretoraName(), " BrokerID=", m_nCorretoraID,
          " Conta=", m_strAccountID, " Start=", DateToLogString(request.dtStart),
          " End=", DateToLogString(request.dtEnd), " History=", window.bHistory, " Replay=", window.bReplay));
    }
    RoteamentoOrderHistory(*feed, std::move(request));
  }
  if (m_bHighPriority) RoteamentoIncreaseHistoryPriority(*feed, HistoryRequest());
}

void TRoteamentoAccount::RequestTradeHistory() {
  IDataFeedManager* const feed = g_DataFeeder;
  if (!feed) return;
  KrellTradeHistoryRec request = TradeRequest();
  request.dtDate = m_bRestoreTrades ? 0 : GetLastTradeUpdate();
  LogRoteamento(RecordText("TRoteamentoAccount.RequestTradeHistory : Corretora=", CorretoraName(),
                           " BrokerID=", m_nCorretoraID, " Conta=", m_strAccountID,
                           " Date=", DateToLogString(request.dtDate)));
  RoteamentoTradeHistory(*feed, std::move(request));
}

void TRoteamentoAccount::RequestSubAccounts() {
  IDataFeedManager* const feed = g_DataFeeder;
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

bool TRoteamentoAccount::IsRestoring() const {
  return !m_lstDatesPending.empty() && m_lstDatesPending.front().bRestore &&
         m_lstDatesPending.front().orsStatus == TOrderRequestStatus::orsRequested;
}

bool TRoteamentoAccount::OrderHistory(const KrellOrderHistoryListRec& History) {
  const int64_t today = Today();
  const bool isReplay = History.ResultType == TReportEndType::ReplayFinal;
  const bool isEndAll = History.ResultType == TReportEndType::OrderHistoryEndAll;
  const bool isDamaged = History.ResultType == kDamagedList;
  const bool isFirst = std::exchange(m_bFirstNotify, false);
  bool isNews = isFirst;

  // Without a window that is on its way the server speaks of today by itself.
  TOrderRequestRec window{.dtStart = static_cast<TDateTime>(today), .dtEnd = static_cast<TDateTime>(today)};
  const bool isAnswer =
      !m_lstDatesPending.empty() && m_lstDatesPending.front().orsStatus == TOrderRequestStatus::orsRequested;
  if (isAnswer) {
    window = m_lstDatesPending.front();
    isNews = true;
  } else if (isEndAll) {
    window.dtStart = m_Corretora.LastConsistent();
  }
  // An answer to what was asked before the line was lost shifts the others: a replay's may be that of today.
  const bool coversToday =
      !isReplay && (window.bReplay ? m_bWaitingHistory : !window.bHistory || DayOf(window.dtEnd) >= today);
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText(
        "TRoteamentoAccount.OrderHistory: Corretora=\"", CorretoraName(), "\" BrokerID=", m_nCorretoraID,
        " Conta=", m_strAccountID, " SubConta=", m_strSubAccountID,
        " Start=", DateToLogString(window.dtStart), " End=", DateToLogString(window.dtEnd),
        " ResultType=", ReportEndTypeToString(History.ResultType), " WaitingHistory=", m_bWaitingHistory,
        " Roteamento.ServerClock=", DateToLogString(static_cast<TDateTime>(today)),
        " FirstNotify=", isFirst));
  }

  const std::vector<KrellOrderRec> none;
  const int64_t asked = m_nClockHistoryAsked;  // hosts may ask for other days meanwhile
  {
    // Until all orders are here, hosts that are let in and ask for these days have to wait.
    const TAnswered answered{isAnswer ? &m_lstDatesPending : nullptr};
    if (isReplay) {
      isNews |= ProcessReplayOrders(History.lstOrderReplay);
    } else {
      isNews |= ProcessTodayOrders(isEndAll ? none : History.lstOrderToday,
                                   coversToday && !isEndAll && !isDamaged, window.bRestore);
      isNews |= ProcessHistoryOrders(isEndAll ? none : History.lstOrderHistory);
    }
  }
  if (!isReplay && window.bHistory && !window.bReplay) {
    for (int64_t day = DayOf(window.dtStart); day <= DayOf(window.dtEnd); ++day)
      m_lstDatesRequested.insert(day);
  }
  if (coversToday) {
    m_lstDatesRequested.insert(m_nLiveDay = today);
    m_bWaitingHistory = m_bHighPriority = false;
    if (window.bRestore) {
      m_bRestoreOrders = false;
    } else {
      IDataFeedManager* const feed = g_DataFeeder;
      if (feed) RequestOrderChecksum(*feed);
      LogStructured(
          TFmtBlock("TRoteamentoAccount.OrderHistory: BrokerID=%d AccountID=%s SubAccountID=%s DateStart=%s "
                    "DateEnd=%s Type=%s",
                    m_nCorretoraID, m_strAccountID, m_strSubAccountID, DateToLogString(window.dtStart),
                    DateToLogString(window.dtEnd), ReportEndTypeToString(History.ResultType)));
    }
    for (const KrellOrderRec& report : std::exchange(m_lstPendingOrderFull, {})) {
      LogRotOptional("TRoteamentoAccount.OrderHistory : RestoreOrders - Ordem atualizada : ClOrdID=" +
                     report.strClOrdID);
      TellOrder(NewOrderFull(report).Order);
      isNews = true;
    }
    const int64_t askedAgain = std::exchange(m_nClockHistoryAsked, asked);
    if (!isDamaged) isNews |= TellLostOrders();
    m_nClockHistoryAsked = askedAgain;
    ForgetLostOrders();
    if (m_bFullUpdatedPosition && m_Position) m_Position->UpdateControlRisk();
  }
  RequestOrders();
  return isNews;
}

void TRoteamentoAccount::ClearTodayOrders(bool bNewDay,
                                          const std::function<void(TRoteamentoAccountPosition&)>& clear) {
  // The server cannot know yet what was sent a moment ago, and its lists leave out what was refused.
  std::vector<TRoteamentoOrder*> own = UnansweredOrders();
  std::erase_if(own, [](const TRoteamentoOrder* order) { return order->IsReported(); });
  if (!bNewDay) {
    for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
      if (order.IsRefused()) own.push_back(&order);
    }
  }
  std::vector<std::unique_ptr<TRoteamentoOrder>> kept;
  for (TRoteamentoOrder* const order : own) {
    kept.push_back(TOrderList::Remove(*order));
    kept.back()->SetUnlisted();
  }
  m_lstOrdersToday.Clear();
  if (m_Position) clear(*m_Position);
  for (const auto& subAccount : m_dctSubAccounts.Values()) clear(*subAccount->Position());
  for (auto& order : kept) UpdatePositions(m_lstOrdersToday.Add(std::move(order)), {}, true);
}

// Between two orders hosts are let in, but not while the orders of today are replaced: some would be missing.
// Those that are open come first and at once, since who cancels all orders means each of them.
bool TRoteamentoAccount::ProcessTodayOrders(const std::vector<KrellOrderRec>& lstOrders, bool bReplaceToday,
                                            bool bRestore) {
  if (bReplaceToday) {
    if (bRestore) {
      if (IWalletManager* const wallets = g_WalletManager)
        wallets->RestoreTradesByAccID(m_nCorretoraID, m_strAccountID);
      ClearTodayOrders(false, [](TRoteamentoAccountPosition& position) { position.ClearOrders(false); });
    } else {
      ClearZeroOrders(false);
    }
  }
  bool isNews = bRestore;
  const auto apply = [&](const KrellOrderRec& report) {
    const TMerged merged = MergeReport(m_lstOrdersToday, report, true);
    if (merged.bChanged) {
      isNews = true;
      if (IRoutingEvents* const events = g_RoutingEvents) events->AddPendingStrategies(*merged.Order);
      UpdatePositions(merged);
    }
    VerifyWaitingToCancel(*merged.Order);
  };
  const auto isUrgent = [&](const KrellOrderRec& report) { return !bRestore && report.dtCloseDate == 0; };
  std::ranges::for_each(lstOrders | std::views::filter(isUrgent), apply);
  for (const KrellOrderRec& report : lstOrders) {
    if (isUrgent(report)) continue;
    if (!bRestore) g_RoutingLock.LetOthersIn();
    apply(report);
  }
  if (bRestore && m_Position && !lstOrders.empty()) {
    m_Position->ClearHistoryTrades("TRoteamentoAccount.ProcessTodayOrders");
    m_Position->AddTradesHistory(m_lstTrades, "TRoteamentoAccount.ProcessTodayOrders");
    RefreshAccountBrokerage();
    RequestActiveOCOStrategies();
  }
  return isNews;
}

bool TRoteamentoAccount::ProcessHistoryOrders(const std::vector<KrellOrderRec>& lstOrders) {
  for (const KrellOrderRec& report : lstOrders) {
    g_RoutingLock.LetOthersIn();
    const bool isToday = m_lstOrdersToday.Find(report.strClOrdID, TMessageID::None, TLocalOrderID::None);
    const TMerged merged = MergeReport(isToday ? m_lstOrdersToday : m_lstOrdersHistory, report, true);
    if (isToday && merged.bChanged) UpdatePositions(merged);
  }
  return !lstOrders.empty();
}

bool TRoteamentoAccount::ProcessReplayOrders(const std::vector<KrellOrderRec>& lstOrders) {
  const bool isNews = !lstOrders.empty() || !m_lstOrdersReplay.Empty();
  m_lstOrdersReplay.Clear();
  if (m_Position) m_Position->ClearReplay();
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->ClearReplay();
  for (const KrellOrderRec& report : lstOrders) {
    if (!IsWanted(report.AssetID)) continue;
    UpdatePositions(MergeReport(m_lstOrdersReplay, report, true));
  }
  return isNews;
}

// ---- Checksums

void TRoteamentoAccount::RequestOrderChecksum(IDataFeedManager& feed) {
  m_nClockChecksumAsked = HighResNowNs();
  RoteamentoRequestOrderChecksum(feed, HistoryRequest());
}

bool TRoteamentoAccount::OrderChecksum(const KrellOrderHistoryChecksumRec& Checksum) {
  const uint32_t local = m_lstOrdersToday.Checksum();
  if (Checksum.nChecksum == local) return false;
  // What was reported since the question may be missing in the answer: it must not be thrown away.
  const bool hasNews = std::ranges::any_of(m_lstOrdersToday.Orders(), [this](const TRoteamentoOrder& order) {
    return order.IsReported() && order.ClockLastStatus() > m_nClockChecksumAsked;
  });
  const bool hasOrders = Checksum.nChecksum != 0 || Checksum.nOrderCount > 0 || hasNews;
  if (hasOrders) {
    m_bRestoreOrders = true;
    RequestOrderHistory();
  } else {
    ProcessTodayOrders({}, true, true);
    ForgetLostOrders();
    m_bWaitingHistory = false;
  }
  LogRoteamento(RecordText("TRoteamentoAccount.OrderChecksum : Checksum error - ",
                           hasOrders ? "REQUEST" : "CLEAR", " Corretora=", CorretoraName(),
                           " BrokerID=", m_nCorretoraID, " Conta=", m_strAccountID, " Local=", local,
                           " CheckSrv=", Checksum.nChecksum, " CountSrv=", Checksum.nOrderCount));
  return !hasOrders;
}

std::vector<TRoteamentoOrder*> TRoteamentoAccount::UnansweredOrders() const {
  std::vector<TRoteamentoOrder*> orders;
  for (const TOrderList* const list : {&m_lstOrdersToday, &m_lstOrdersHistory}) {
    for (TRoteamentoOrder& order : list->OpenOrders()) {
      if (!order.IsReported() || order.IsRequestPending()) orders.push_back(&order);
    }
  }
  if (m_dctRequestedOrders.empty()) return orders;
  std::unordered_set<const TRoteamentoOrder*> known(orders.begin(), orders.end());
  for (const auto& [id, asked] : m_dctRequestedOrders) {
    TRoteamentoOrder* const order = GetOrder(asked.strClOrdID, TLocalOrderID::None);
    const bool isOpen = order && !order->IsClosed() && &ListOf(order->AssetID()) != &m_lstOrdersReplay;
    if (isOpen && known.insert(order).second) orders.push_back(order);
  }
  return orders;
}

// Of a change that no report brings to the routing manager just now.
void TRoteamentoAccount::TellOrder(TRoteamentoOrder* Order) {
  IRoutingEvents* const events = g_RoutingEvents;
  if (!Order || !events) return;
  events->AddPendingStrategies(*Order);
  events->RefreshOrderStatus(&m_Corretora, this, Order);
}

// What the server knows nothing of a minute after it was sent got lost on its way: the order, or the request
// to change or cancel it. It is never sent again: whether to do so is up to the user.
bool TRoteamentoAccount::TellLostOrders() {
  std::unordered_map<const TRoteamentoOrder*, int64_t> asked;  // when for the last time
  std::erase_if(m_dctRequestedOrders, [&](const auto& request) {
    const TRoteamentoOrder* const order = GetOrder(request.second.strClOrdID, TLocalOrderID::None);
    if (!order || order->IsClosed()) return true;
    int64_t& clock = asked[order];
    clock = std::max(clock, request.second.nClock);
    return false;
  });
  std::vector<TRoteamentoOrder*> orders = UnansweredOrders();
  const int64_t limit = std::chrono::nanoseconds(ConfirmationTime).count(), now = HighResNowNs();
  int64_t oldest = now;  // of those that the server may still tell of
  const size_t young = std::erase_if(orders, [&](const TRoteamentoOrder* order) {
    const auto found = asked.find(order);
    const int64_t clock = found != asked.end() ? found->second : order->ClockLastStatus();
    const bool isYoung = m_nClockHistoryAsked - clock < limit;
    if (isYoung) oldest = std::min(oldest, clock);
    return isYoung;
  });
  const std::unordered_set<const TRoteamentoOrder*> lost(orders.begin(), orders.end());
  std::erase_if(m_dctRequestedOrders, [&](const auto& request) {
    return lost.contains(GetOrder(request.second.strClOrdID, TLocalOrderID::None));
  });
  for (TRoteamentoOrder* const order : orders) {
    TOrderList::Update(*order,
                       [&] { order->IsReported() ? order->ForgetRequest() : order->SetNotCreated(); });
    UpdatePositions(*order, {}, true);
    VerifyWaitingToCancel(*order);
    LogRoteamento(RecordText("TRoteamentoAccount.TellLostOrders : BrokerID=", m_nCorretoraID,
                             " Conta=", m_strAccountID, " ClOrdID=", order->ClOrdID(),
                             " MessageID=", order->MessageID(), " KestroID=", order->KestroID(),
                             " Status=", KrellOrderStatusToString(order->Status())));
    TellOrder(order);
  }
  if (young > 0 && !m_tmrConfirmation) {
    // When the first of them is due, but not anew for each of many
    const int64_t wait = std::max(oldest + limit - now, limit / 20) / 1'000'000 + 1;
    const auto ask = [this] {
      TRoutingGuard guard(g_RoutingLock);
      m_tmrConfirmation.reset();
      if (!UnansweredOrders().empty()) RequestOrderHistory();
    };
    m_tmrConfirmation = std::make_unique<TKestroTimer>("TRoteamentoAccount.m_tmrConfirmation",
                                                       static_cast<uint32_t>(wait), ask);
  }
  return !orders.empty();
}

void TRoteamentoAccount::TradeChecksum(const KrellTradeHistoryChecksumRec& Checksum) {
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
  const size_t before = m_lstTrades.size();
  const bool isRestored = std::exchange(m_bRestoreTrades, false);
  if (isRestored) m_lstTrades.clear();
  const bool isNew = !History.lstTrades.empty();
  std::ranges::move(History.lstTrades, std::back_inserter(m_lstTrades));
  const bool isNews = isRestored || isNew || (m_Position && m_Position->TradesCount() != m_lstTrades.size());
  if (isNews && m_Position) {
    m_Position->ClearHistoryTrades("TRoteamentoAccount.TradeHistory1");
    m_Position->AddTradesHistory(m_lstTrades, "TRoteamentoAccount.TradeHistory1");
  }
  if (g_bLogRotOptional) {
    LogRotOptional(RecordText("TRoteamentoAccount.TradeHistory : BrokerID=", History.nBrokerID,
                              " Conta=", History.strAccount, " TotalCountBeforeAdd=", before,
                              " TotalCountAfterAdd=", m_lstTrades.size(), " Restored=", isRestored));
  }
  if (IWalletManager* const wallets = g_WalletManager)
    wallets->RefreshWalletTradeList(GetAccountDescription(), m_lstTrades);
  IDataFeedManager* const feed = g_DataFeeder;
  if (feed && !isRestored) RoteamentoRequestTradeChecksum(*feed, TradeRequest());
  return isNews;
}

void TRoteamentoAccount::RefreshWallet(const TAccountDescription& AccDesc) const {
  IWalletManager* const wallets = g_WalletManager;
  if (wallets && AccDesc.nWalletID != 0) wallets->RefreshWalletTradeList(AccDesc, m_lstTrades);
}

// ---- Orders of an interval

bool TRoteamentoAccount::HasOrdersInInterval(TDateTime dtStart, TDateTime dtEnd, std::string_view strOrigem) {
  if (IsEmptyDate(dtStart)) {
    dtStart = YearBefore(CurrentDate());
  } else {
    dtStart = std::max(dtStart, kFirstDay);
  }
  // The orders of today come by themselves once they were asked for, and there are none of tomorrow.
  const int64_t today = Today(), first = DayOf(dtStart), last = std::min(DayOf(dtEnd), today);
  std::vector<int64_t> missing;
  for (int64_t day = first; day <= last; ++day) {
    if (!m_lstDatesRequested.contains(day) && (day < today || day == first)) missing.push_back(day);
  }
  m_bHighPriority = !missing.empty();
  if (missing.empty()) return true;
  if (m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected) return false;

  if (missing.back() != last && !m_lstDatesRequested.contains(last)) missing.push_back(last);
  for (const int64_t day : missing) {
    const auto isIn = [&](const TOrderRequestRec& window) {
      return !window.bReplay && DayOf(window.dtStart) <= day && day <= DayOf(window.dtEnd);
    };
    if (std::ranges::any_of(m_lstDatesPending, isIn)) continue;
    TOrderRequestRec* const previous = m_lstDatesPending.empty() ? nullptr : &m_lstDatesPending.back();
    const bool goesOn = previous && previous->bHistory && !previous->bReplay &&
                        previous->orsStatus == TOrderRequestStatus::orsPending &&
                        DayOf(previous->dtEnd) + 1 == day &&
                        day - DayOf(previous->dtStart) < kMostDaysPerRequest;
    if (goesOn) {
      previous->dtEnd = static_cast<TDateTime>(day);
    } else {
      const auto date = static_cast<TDateTime>(day);
      m_lstDatesPending.push_back({.dtStart = date, .dtEnd = date, .bHistory = true});
    }
  }
  SendStatistic(TStatisticType::stRequestOrdersHistory, strOrigem, std::to_string(DayOf(dtEnd) - first));
  RequestOrders();
  return false;
}

std::optional<std::vector<TOrderSelection>> TRoteamentoAccount::GetOrdersInInterval(
    TDateTime a_dtStart, TDateTime a_dtEnd, std::string_view a_strOrigem) {
  if (!HasOrdersInInterval(DatePartOf(a_dtStart), DayEndOfDate(a_dtEnd), a_strOrigem)) return std::nullopt;
  const auto isWithin = [=](const TRoteamentoOrder& order) {
    return IsWithin(order.Date(), a_dtStart, a_dtEnd) || IsWithin(order.CloseDate(), a_dtStart, a_dtEnd);
  };
  const auto isWithinOrOpen = [=](const TRoteamentoOrder& order) {
    return isWithin(order) || (!order.IsClosed() && CompareDateTimeMs(order.Date(), a_dtEnd) <= 0);
  };
  std::vector<TOrderSelection> selected;
  if (CompareDateTimeMs(a_dtStart, ServerClock()) < 0) selected.push_back({&m_lstOrdersHistory, isWithin});
  selected.push_back({&m_lstOrdersReplay});
  selected.push_back({&m_lstOrdersToday, isWithinOrOpen});
  return selected;
}

}  // namespace kestro
