// The days of an account: what a new one leaves as it is, from when on the server is asked for what has
// changed, and how orders ended while nobody listened.

#include <algorithm>
#include <bit>
#include <limits>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "core/KestroDateUtils.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/client/RoutingRequests.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/orders/RoutingLock.h"
#include "routing/positions/RoteamentoAccountPositionU.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {
namespace {

constexpr int64_t kDaysKept = 7;

bool HasServerTime() {
  const IRoutingEvents* const events = g_RoutingEvents;
  return events && events->HasServerTime();
}

// The last day on which an order can be open. A session may begin on the day before, or end on the day after.
int64_t LastDayOf(const TRoteamentoOrder& order) {
  using enum TOrderValidity;
  switch (order.Validade()) {
    case Day:
    case AtTheOpening:
    case ImmediateOrCancel:
    case FillOrKill:
    case GoodTillCrossing:
    case AtTheClose:
    case GoodForAuction:
      return DayOf(order.LastUpdate());
    case GoodTillDate:
      if (order.ValidityDate() > 0) return DayOf(order.ValidityDate());
      [[fallthrough]];
    default:
      return std::numeric_limits<int64_t>::max();
  }
}

}  // namespace

// ---- A new day

// What is open stays, and so does what ended since midnight. The line may have been dead for a while, as
// after the machine has slept: until the server has told how the old day ended, nobody knows.
bool TRoteamentoAccount::BeginDay() {
  const int64_t day = DayOf(m_Corretora.Clock()), last = m_Days.Today();
  if (day == last) return false;
  ClearRequests();
  m_Days.Begin(day, m_Corretora.GetNewMessageID({}));
  if (day < last) GoBackTo(day);
  ClearOrdersBefore(day);
  if (m_Position) {
    m_Position->ClearHistoryTrades("TRoteamentoAccount.DateChanged");
    m_Position->AddTradesHistory(m_lstTrades, "TRoteamentoAccount.DateChanged");
  }
  m_bFullUpdatedPosition = false;
  return true;
}

// The clock was ahead: what was over was taken for older.
void TRoteamentoAccount::GoBackTo(int64_t nDay) {
  std::vector<TRoteamentoOrder*> over;
  for (TRoteamentoOrder& order : m_lstOrdersHistory.Orders()) {
    if (DayOf(order.CloseDate()) >= nDay) over.push_back(&order);
  }
  for (TRoteamentoOrder* const order : over) m_lstOrdersToday.Add(TOrderList::Remove(*order));
}

// What was sent by a clock that was ahead bears a date to come. Of an order of an earlier run nobody knows
// the true one.
void TRoteamentoAccount::CorrectDates() {
  if (!HasServerTime()) return;
  std::vector<TRoteamentoOrder*> sent;
  for (TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    if (!order.IsReported() && DayOf(order.Date()) > m_Days.Today()) sent.push_back(&order);
  }
  const auto earliest = static_cast<TDateTime>(m_Days.Today() - TOrderDays::kMostPerRequest);
  for (TRoteamentoOrder* const order : sent) {
    const TDateTime date = order->ClockSent() != 0 ? TimeOf(order->ClockLastStatus()) : earliest;
    TOrderList::Update(*order, [&] { order->SetDate(date); });
  }
}

// By the broker's clock.
TDateTime TRoteamentoAccount::TimeOf(platform::BootTime Clock) const {
  return AddMillisecondsTo(m_Corretora.Clock(),
                           (Clock - platform::BootClock::now()) / std::chrono::milliseconds(1));
}

void TRoteamentoAccount::DateChanged() {
  if (BeginDay()) RequestDay();
}

// What was asked for before went by another clock, which may have shown another day.
bool TRoteamentoAccount::ServerTimeTold() {
  const bool isNewDay = BeginDay();
  if (HasHistory()) TellStoredFills();  // else that waits for the first list
  if (!isNewDay) return !m_Days.IsRestoring() && TellWhatEnded();
  RequestDay();
  return true;
}

void TRoteamentoAccount::RequestDay() {
  if (m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected) return;
  RequestOrderHistory();
  if (g_RoutingSettings.GraphicTrades) RequestTradeHistory();
}

// Orders that were over before that day go: the server has them. Positions begin it.
void TRoteamentoAccount::ClearOrdersBefore(int64_t nDay) {
  std::vector<TRoteamentoOrder*> staying, expired;
  for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
    if (!order.IsClosed() || DayOf(order.CloseDate()) >= nDay) {
      staying.push_back(&order);
    } else if (IsKept(order)) {
      expired.push_back(&order);
    }
  }
  for (TRoteamentoOrder* const order : expired) m_lstOrdersHistory.Add(TOrderList::Remove(*order));
  std::vector<std::unique_ptr<TRoteamentoOrder>> kept;
  for (TRoteamentoOrder* const order : staying) kept.push_back(TOrderList::Remove(*order));
  m_lstOrdersToday.Clear();
  if (m_Position) m_Position->DateChanged();
  for (const auto& subAccount : m_dctSubAccounts.Values()) subAccount->Position()->DateChanged();
  bool hasTraded = false;
  for (auto& order : kept) {
    if (order->IsRefused()) order->SetUnlisted();
    hasTraded |= order->TradedQtd() != 0;
    UpdatePositions(m_lstOrdersToday.Add(std::move(order)), {}, true);
  }
  if (hasTraded) RecountOrders();
}

// It has expired in the last days, which hosts were told because no list of the server had it any more. Or it
// has just traded: positions may lack that when the program starts again.
bool TRoteamentoAccount::IsKept(const TRoteamentoOrder& Order) const {
  constexpr TDateTime kMinute = 1 / 1'440.0;
  if (Order.TradedQtd() != 0 && m_Corretora.Clock() - Order.LastUpdate() < kMinute) return true;
  return Order.IsClosed() && !Order.IsReported() && !Order.IsRefused() &&
         DayOf(Order.CloseDate()) >= m_Days.Today() - kDaysKept;
}

// ---- What is asked for

// Whole days are asked for where something may have been missed: an order may have changed before others
// whose reports have come.
void TRoteamentoAccount::RequestOrderHistory(bool bRestore) {
  CorrectDates();
  const TDateTime now = m_Corretora.Clock();
  if (now <= 0) LogError("TRoteamentoAccount.RequestOrderHistory : ServerClock=0");
  const std::vector<TUnanswered> unanswered = UnansweredOrders();
  const int64_t today = m_Days.Today(), missed = m_Days.MissedSince();
  int64_t first = today, known = today;
  bool isDoubted = false;
  for (const TUnanswered& order : unanswered) first = std::min(first, order.nDay);
  for (const TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    const int64_t last = DayOf(order.LastUpdate());
    known = std::min(known, std::max(missed, last));  // nothing before its last change
    const bool mayHaveEnded = order.IsClosing() && MayHaveEnded(order);
    if (mayHaveEnded || LastDayOf(order) < today) first = std::min(first, last);
    isDoubted |= mayHaveEnded;
  }
  if (missed != 0) {
    first = std::min(first, known);
    m_Days.SetMissedSince(std::min(known, std::max(missed, today - TOrderDays::kMostPerRequest)));
  }
  const bool isMissing = !unanswered.empty() || first < today || m_Days.IsDayMissing();
  if (isMissing) WatchRequests(unanswered);  // answers get lost, too
  const bool isWhole = bRestore || isDoubted || isMissing;
  m_Days.AskSince(isWhole ? static_cast<TDateTime>(first) : GetLastOrderUpdate(), now, bRestore);
  RequestOrders();
}

// While nobody listened: the server has not told of it in this session, nor since the day began.
bool TRoteamentoAccount::MayHaveEnded(const TRoteamentoOrder& Order) const {
  return Order.IsReported() && !Order.IsClosed() && Order.ClockNamed() < m_Days.ClockBegun();
}

// Behind an answer that stays out the others wait only for a while.
void TRoteamentoAccount::RequestOrders() {
  IDataFeedManager* const feed = g_DataFeeder;
  if (!feed) return;
  while (TOrderRequestRec* const window = m_Days.Next(HistoryPatience.load())) SendWindow(*feed, *window);
  if (m_Days.HasUnsent() && !m_tmrHistory) {
    m_tmrHistory = std::make_unique<TKestroTimer>(
        "TRoteamentoAccount.m_tmrHistory", static_cast<uint32_t>(HistoryPatience.load().count()) + 1, [this] {
          TRoutingGuard guard(g_RoutingLock);
          m_tmrHistory.reset();
          RequestOrders();
        });
  }
  LimitRestoring();
  if (m_bHighPriority) RoteamentoIncreaseHistoryPriority(*feed, HistoryRequest());
}

// Reports wait for the list that replaces all orders of today, but hosts wait for their fills.
void TRoteamentoAccount::LimitRestoring() {
  if (m_tmrRestoring || !m_Days.IsRestoring()) return;
  const std::chrono::nanoseconds left =
      m_Days.ClockRestoring() + RestoringPatience.load() - platform::BootClock::now();
  if (left.count() <= 0) return EndRestoring(platform::BootClock::now());
  m_tmrRestoring =
      std::make_unique<TKestroTimer>("TRoteamentoAccount.m_tmrRestoring",
                                     static_cast<uint32_t>(left / std::chrono::milliseconds(1)) + 1, [this] {
                                       TRoutingGuard guard(g_RoutingLock);
                                       m_tmrRestoring.reset();
                                       LimitRestoring();
                                     });
}

void TRoteamentoAccount::EndRestoring(platform::BootTime Clock) {
  m_Days.EndRestoring(Clock);
  ApplyHeldReports();
}

void TRoteamentoAccount::SendWindow(IDataFeedManager& feed, TOrderRequestRec& window) {
  KrellOrderHistoryRec request = HistoryRequest();
  m_Days.SetSent(window, request.nMessageID);
  request.dtStart = window.bHistory ? DatePartOf(window.dtStart) : window.dtStart;
  request.dtEnd = window.bHistory ? DayEndOfDate(window.dtEnd) : window.dtEnd;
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
  RoteamentoOrderHistory(feed, std::move(request));
}

// ---- What a list says

bool TRoteamentoAccount::IsOfToday(const KrellOrderRec& KrellOrder) const {
  return KrellOrder.dtCloseDate == 0 || DayOf(KrellOrder.dtCloseDate) >= m_Days.Today();
}

TRoteamentoOrder* TRoteamentoAccount::FindListed(const KrellOrderRec& KrellOrder) const {
  return FindReported(m_lstOrdersToday, KrellOrder);
}

// Reports are told at once, while the orders of a list wait for its end. A list that nobody waits for is
// taken for older than all reports. But what the server sends by itself ends requests, as reports do.
bool TRoteamentoAccount::IsOvertaken(const KrellOrderHistoryListRec& History,
                                     const KrellOrderRec& KrellOrder) const {
  const TRoteamentoOrder* const order = FindListed(KrellOrder);
  if (!order || !order->IsReported() || KrellOrder.dtCloseDate != 0 ||
      KrellOrder.nCumQtd > order->TradedQtd())
    return false;
  const TOrderRequestRec* const window = m_Days.Find(History);
  const platform::BootTime asked = window ? window->ClockAsked : platform::kNever;
  const bool isAnswer = window || History.nMessageID != TMessageID::None;
  const int age = CompareDateTimeMs(order->LastUpdate(), KrellOrder.dtLastUpdate);
  return (age > 0 && order->ClockNamed() > asked) ||
         (age >= 0 && isAnswer && order->IsRequestPending() && order->ClockLastStatus() > asked);
}

// Of open orders that were sent before today: as servers may leave these out of their lists, they may leave
// them out of the sum.
uint32_t TRoteamentoAccount::OlderChecksum() const {
  uint32_t sum = 0;
  for (const TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders())
    if (DayOf(order.Date()) < m_Days.Today()) sum += order.Checksum();
  return sum;
}

// ---- What answers prove

bool TRoteamentoAccount::TellWhatEnded() {
  if (!HasServerTime()) return false;
  m_Days.EndMissed();
  const bool hasExpired = TellExpiredOrders();
  return TellLostOrders() || hasExpired;
}

// One that was sent before today and may go on stays: servers may leave such an order out. But it does not
// keep a position from being closed for ever.
bool TRoteamentoAccount::TellExpiredOrders() {
  std::vector<TRoteamentoOrder*> expired;
  for (TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    if (!order.IsReported() || order.IsScheduled() ||
        !m_Days.HasAnswersSince(DayOf(order.LastUpdate()), order.ClockNamed())) {
      continue;
    }
    const bool mayGoOn = DayOf(order.Date()) < m_Days.Today() && LastDayOf(order) >= m_Days.Today();
    mayGoOn ? order.SetMissing() : expired.push_back(&order);
  }
  bool hasTraded = false;
  for (TRoteamentoOrder* const order : expired) {
    const int64_t last = LastDayOf(*order);
    const bool isOld = last < m_Days.Today();
    TOrderList::Update(*order, [&] {
      order->SetExpired(isOld ? DayEndOfDate(static_cast<TDateTime>(last)) : m_Corretora.Clock());
    });
    UpdatePositions(*order, {}, true);
    VerifyWaitingToCancel(*order);
    LogRoteamento("TRoteamentoAccount.TellExpiredOrders : " + order->ToStringShort());
    hasTraded |= isOld && order->TradedQtd() != 0;
    if (isOld) m_lstOrdersHistory.Add(TOrderList::Remove(*order));
    TellOrder(order);
  }
  if (hasTraded) RecountOrders();
  return !expired.empty();
}

std::vector<TRoteamentoAccount::TUnanswered> TRoteamentoAccount::UnansweredOrders() const {
  if (m_lstOrdersToday.UnansweredCount() == 0 && m_dctRequestedOrders.empty()) return {};
  std::unordered_map<const TRoteamentoOrder*, platform::BootTime> asked;  // when for the last time
  for (const auto& [id, request] : m_dctRequestedOrders) {
    platform::BootTime& clock =
        asked[m_lstOrdersToday.Find(request.strClOrdID, TMessageID::None, TLocalOrderID::None)];
    clock = std::max(clock, request.Clock);
  }
  std::vector<TUnanswered> orders;
  for (TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    const auto found = asked.find(&order);
    if (found == asked.end() && !order.IsUnanswered()) continue;
    const platform::BootTime clock = found != asked.end() ? found->second : order.ClockLastStatus();
    const TDateTime sent = order.IsReported() ? TimeOf(clock) : order.Date();
    orders.push_back({&order, clock, DayOf(AddMinutesTo(sent, -1))});  // the server's clock may be another
  }
  return orders;
}

// On a line that stands nobody says that a request got lost: the server is asked when the first one is due,
// but not anew for each of many, nor while an answer is on its way.
void TRoteamentoAccount::WatchRequests(const std::vector<TUnanswered>& lstWaiting) {
  if (m_tmrConfirmation) return;
  const std::chrono::nanoseconds limit = ConfirmationTime.load();
  const platform::BootTime now = platform::BootClock::now();
  const bool isAwaited = m_Days.IsTodayDue(HistoryPatience.load());
  std::chrono::nanoseconds wait = limit;
  for (const TUnanswered& order : lstWaiting) {
    const std::chrono::nanoseconds left = order.Clock + limit - now;
    if (left.count() > 0 || isAwaited) wait = std::min(wait, std::max(left, limit / 20));
  }
  const auto ask = [this] {
    TRoutingGuard guard(g_RoutingLock);
    m_tmrConfirmation.reset();
    AskAgain();
  };
  m_tmrConfirmation =
      std::make_unique<TKestroTimer>("TRoteamentoAccount.m_tmrConfirmation",
                                     static_cast<uint32_t>(wait / std::chrono::milliseconds(1)) + 1, ask);
}

// Also for days whose orders could not be read. Where whole answers stay out, less and less often.
void TRoteamentoAccount::AskAgain() {
  // After the next login all of it is asked for.
  if (m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected) return;
  const std::vector<TUnanswered> orders = UnansweredOrders();
  const std::chrono::nanoseconds limit = ConfirmationTime.load();
  const platform::BootTime now = platform::BootClock::now();
  bool isDue = m_Days.IsDayMissing(), isNew = false;
  for (const TUnanswered& order : orders) {
    const platform::BootTime due = order.Clock + limit;
    isDue |= due < now;
    isNew |= due < now && due >= m_Days.ClockAsked();
  }
  if (!isDue) m_nTimesDue = 0;
  if (orders.empty() && !m_Days.IsDayMissing()) return;
  if (!isDue || m_Days.IsTodayDue(HistoryPatience.load())) return WatchRequests(orders);
  const bool isTurn = std::has_single_bit(++m_nTimesDue);
  isNew || isTurn ? RequestOrderHistory() : WatchRequests(orders);
}

// What the server knows nothing of a minute after it was sent got lost on its way: the order, or the request
// to change or cancel it. It is never sent again: whether to do so is up to the user.
bool TRoteamentoAccount::TellLostOrders() {
  const std::chrono::nanoseconds limit = ConfirmationTime.load();
  std::vector<TUnanswered> orders = UnansweredOrders();
  if (!orders.empty()) WatchRequests(orders);
  std::erase_if(orders, [&](const TUnanswered& order) {
    return !m_Days.HasAnswersSince(order.nDay, order.Clock + limit);
  });
  std::unordered_set<const TRoteamentoOrder*> lost;
  for (const TUnanswered& unanswered : orders) {
    TRoteamentoOrder* const order = unanswered.Order;
    lost.insert(order);
    TOrderList::Update(*order,
                       [&] { order->IsReported() ? order->ForgetRequest() : order->SetNotCreated(); });
    UpdatePositions(*order, {}, true);
    AbortCancelThenZero(*order);
    VerifyWaitingToCancel(*order);
    LogRoteamento(RecordText("TRoteamentoAccount.TellLostOrders : BrokerID=", m_nCorretoraID,
                             " Conta=", m_strAccountID, " ClOrdID=", order->ClOrdID(),
                             " MessageID=", order->MessageID(), " KestroID=", order->KestroID(),
                             " Status=", KrellOrderStatusToString(order->Status())));
    TellOrder(order);
  }
  std::erase_if(m_dctRequestedOrders, [&](const auto& request) {
    const TRoteamentoOrder* const order = GetOrder(request.second.strClOrdID, TLocalOrderID::None);
    return !order || order->IsClosed() || lost.contains(order);
  });
  return !orders.empty();
}

}  // namespace kestro
