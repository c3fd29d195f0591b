// The days of an account: what a new one leaves as it is, from when on the server is asked for what has
// changed, and how orders ended while nobody listened.

#include <algorithm>
#include <bit>
#include <limits>
#include <ranges>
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

constexpr int64_t kYear = 365, kDaysKept = 7;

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
  const int64_t day = DayOf(m_Corretora.Clock());
  if (day == m_nLiveDay) return false;
  if (m_nMissedSince == 0) m_nMissedSince = std::min(day, m_nLiveDay);
  ClearRequests();
  m_nFirstOfDay = m_Corretora.GetNewMessageID({});
  if (day < m_nLiveDay) GoBackTo(day);
  // The days since then are to be loaded as history.
  std::erase_if(m_lstDatesRequested, [&](int64_t loaded) { return loaded >= std::min(day, m_nLiveDay); });
  m_nLiveDay = day;
  m_nClockBegun = platform::BootNanoseconds();
  ClearOrdersBefore(day);
  if (m_Position) {
    m_Position->ClearHistoryTrades("TRoteamentoAccount.DateChanged");
    m_Position->AddTradesHistory(m_lstTrades, "TRoteamentoAccount.DateChanged");
  }
  m_bFullUpdatedPosition = false;
  return true;
}

// This machine's date was ahead: what was over was taken for older, and what was sent bears a date to come.
void TRoteamentoAccount::GoBackTo(int64_t nDay) {
  std::vector<TRoteamentoOrder*> over, sent;
  for (TRoteamentoOrder& order : m_lstOrdersHistory.Orders()) {
    if (DayOf(order.CloseDate()) >= nDay) over.push_back(&order);
  }
  for (TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    if (!order.IsReported() && DayOf(order.Date()) > nDay) sent.push_back(&order);
  }
  for (TRoteamentoOrder* const order : over) m_lstOrdersToday.Add(TOrderList::Remove(*order));
  for (TRoteamentoOrder* const order : sent)
    TOrderList::Update(*order, [&] { order->SetDate(TimeOf(order->ClockLastStatus())); });
}

// By the broker's clock, of a moment of platform::BootNanoseconds()
TDateTime TRoteamentoAccount::TimeOf(int64_t nClock) const {
  return AddMillisecondsTo(m_Corretora.Clock(), (nClock - platform::BootNanoseconds()) / 1'000'000);
}

void TRoteamentoAccount::DateChanged() {
  if (BeginDay()) RequestDay();
}

// What was asked for before went by this machine's day, and its answers have proved nothing.
void TRoteamentoAccount::ServerTimeTold() {
  BeginDay();
  RequestDay();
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
    } else if (IsKeptHereAlone(order)) {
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

// It has expired in the last days, which hosts were told because no list of the server had it any more.
bool TRoteamentoAccount::IsKeptHereAlone(const TRoteamentoOrder& Order) const {
  return Order.IsClosed() && !Order.IsReported() && !Order.IsRefused() &&
         DayOf(Order.CloseDate()) >= m_nLiveDay - kDaysKept;
}

// ---- What is asked for

// Whole days are asked for where something may have been missed: an order may have changed before others
// whose reports have come.
void TRoteamentoAccount::RequestOrderHistory(bool bRestore) {
  const TDateTime now = m_Corretora.Clock();
  if (now <= 0) LogError("TRoteamentoAccount.RequestOrderHistory : ServerClock=0");
  const std::vector<TUnanswered> unanswered = UnansweredOrders();
  int64_t first = m_nLiveDay, known = m_nLiveDay;
  bool isWhole = bRestore || !unanswered.empty();
  for (const TUnanswered& order : unanswered) first = std::min(first, order.nDay);
  for (const TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    const int64_t last = DayOf(order.LastUpdate());
    known = std::min(known, std::max(m_nMissedSince, last));  // nothing before its last change
    const bool isDoubted = order.IsClosing() && MayHaveEnded(order);
    if (isDoubted || LastDayOf(order) < m_nLiveDay) first = std::min(first, last);
    isWhole |= isDoubted;
  }
  if (m_nMissedSince != 0) {
    first = std::min(first, known);
    m_nMissedSince = std::min(known, std::max(m_nMissedSince, m_nLiveDay - kMostDaysPerRequest));
  }
  isWhole |= first < m_nLiveDay || IsDayMissing();
  TDateTime start = isWhole ? static_cast<TDateTime>(first) : GetLastOrderUpdate();
  const TDateTime today = DatePartOf(now);
  start = DayOf(start) > DayOf(today) ? today : std::max(start, today - kYear);

  if (!unanswered.empty() || first < m_nLiveDay || IsDayMissing())
    WatchRequests(unanswered);  // answers get lost, too
  for (; DayOf(now) - DayOf(start) >= kMostDaysPerRequest; start = DatePartOf(start) + kMostDaysPerRequest)
    AddWindow({.dtStart = start, .dtEnd = DayEndOfDate(DatePartOf(start) + kMostDaysPerRequest - 1)});
  AddWindow({.dtStart = start, .dtEnd = DayEndOfDate(now), .bRestore = bRestore});
  if (!IsDayMissing() || m_nMissedSince >= first) return;
  // Behind these, since hosts wait for them: what other programs have sent unheard may be open, too.
  const TDateTime end = DayEndOfDate(static_cast<TDateTime>(first - 1));
  std::erase_if(m_lstDatesPending, [&](const TOrderRequestRec& window) {
    return window.IsForOpenOrders() && window.dtEnd == end;
  });
  AddWindow({.dtStart = static_cast<TDateTime>(m_nMissedSince), .dtEnd = end});
}

// While nobody listened: the server has not told of it in this session, nor since the day began.
bool TRoteamentoAccount::MayHaveEnded(const TRoteamentoOrder& Order) const {
  return Order.IsReported() && !Order.IsClosed() && Order.ClockNamed() < m_nClockBegun;
}

bool TRoteamentoAccount::IsDayMissing() const { return m_nMissedSince != 0 && m_nMissedSince < m_nLiveDay; }

void TRoteamentoAccount::AddWindow(const TOrderRequestRec& window) {
  // What repairs the orders of today comes first, behind what is on its way.
  const auto next =
      std::ranges::find(m_lstDatesPending, TOrderRequestStatus::orsPending, &TOrderRequestRec::orsStatus);
  m_lstDatesPending.insert(window.bRestore ? next : m_lstDatesPending.end(), window);
  RequestOrders();
}

// One window at a time is at the server, and one of replays beside it; the next one leaves when its answer
// has come. Behind one that gets none the others wait only for a while.
void TRoteamentoAccount::RequestOrders() {
  IDataFeedManager* const feed = g_DataFeeder;
  if (!feed) return;
  const int64_t now = platform::BootNanoseconds(),
                patience = std::chrono::nanoseconds(HistoryPatience.load()).count();
  const auto isBusy = [&](const TOrderRequestRec& window) {
    return window.IsOnItsWay() && !window.bReplay && now - window.nClockAsked < patience;
  };
  for (TOrderRequestRec& window : m_lstDatesPending) {
    if (window.orsStatus != TOrderRequestStatus::orsPending) continue;
    if (window.bReplay || std::ranges::none_of(m_lstDatesPending, isBusy)) SendWindow(*feed, window);
  }
  const bool isWaiting =
      IsRestoring() || std::ranges::any_of(m_lstDatesPending, [](const TOrderRequestRec& window) {
        return !window.IsOnItsWay();
      });
  if (isWaiting && !m_tmrHistory) {
    m_tmrHistory = std::make_unique<TKestroTimer>(
        "TRoteamentoAccount.m_tmrHistory", static_cast<uint32_t>(HistoryPatience.load().count()) + 1, [this] {
          TRoutingGuard guard(g_RoutingLock);
          m_tmrHistory.reset();
          GoOnWithoutAnswer();
        });
  }
  if (m_bHighPriority) RoteamentoIncreaseHistoryPriority(*feed, HistoryRequest());
}

// Reports wait for the list that replaces all orders of today. When that doesn't come either, they wait no
// longer: the next sum tells again what is missing.
void TRoteamentoAccount::GoOnWithoutAnswer() {
  const int64_t last = platform::BootNanoseconds() - std::chrono::nanoseconds(HistoryPatience.load()).count();
  const auto isLate = [&](const TOrderRequestRec& window) {
    return window.bRestore && window.IsOnItsWay() && window.nClockAsked <= last;
  };
  if (std::erase_if(m_lstDatesPending, isLate) > 0) ApplyHeldReports();
  RequestOrders();
}

void TRoteamentoAccount::SendWindow(IDataFeedManager& feed, TOrderRequestRec& window) {
  KrellOrderHistoryRec request = HistoryRequest();
  window.orsStatus = TOrderRequestStatus::orsRequested;
  window.nMessageID = request.nMessageID;
  window.nClockAsked = platform::BootNanoseconds();
  if (!window.bReplay && DayOf(window.dtEnd) >= m_nLiveDay) m_nClockHistoryAsked = window.nClockAsked;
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
  RoteamentoOrderHistory(feed, std::move(request));
}

bool TRoteamentoAccount::IsRestoring() const {
  return std::ranges::any_of(m_lstDatesPending, [](const TOrderRequestRec& window) {
    return window.bRestore && window.IsOnItsWay();
  });
}

// An answer that another one has overtaken got lost, unless the connection still gets it.
bool TRoteamentoAccount::IsTodayAwaited() const {
  const auto last = m_dctDaysAsked.find(m_nLiveDay);
  const int64_t clock = last != m_dctDaysAsked.end() ? last->second : 0;
  return std::ranges::any_of(m_lstDatesPending, [&](const TOrderRequestRec& window) {
    return window.IsForOpenOrders() && DayOf(window.dtEnd) >= m_nLiveDay &&
           (!window.IsOnItsWay() || window.nClockAsked > clock);
  });
}

// What a list answers; null for one that nobody has asked for, or does not ask for any more. One that names
// no request is the server's own, of today.
const TOrderRequestRec* TRoteamentoAccount::FindWindow(const KrellOrderHistoryListRec& History) const {
  const bool isReplay = History.ResultType == TReportEndType::ReplayFinal;
  const auto found = std::ranges::find_if(m_lstDatesPending, [&](const TOrderRequestRec& window) {
    const bool isIt = History.nMessageID == TMessageID::None ? isReplay || DayOf(window.dtStart) >= m_nLiveDay
                                                             : History.nMessageID == window.nMessageID;
    return window.IsOnItsWay() && window.bReplay == isReplay && isIt;
  });
  return found != m_lstDatesPending.end() ? &*found : nullptr;
}

// Its open orders may have ended on the day before, and would seem new. All of them are asked for anew.
bool TRoteamentoAccount::IsOfDayBefore(const KrellOrderHistoryListRec& History) const {
  return History.ResultType != TReportEndType::ReplayFinal && History.nMessageID != TMessageID::None &&
         History.nMessageID < m_nFirstOfDay;
}

bool TRoteamentoAccount::WantsHistory() const {
  return std::ranges::any_of(m_lstDatesPending, [](const TOrderRequestRec& window) {
    return window.bHistory && !window.bReplay && window.IsOnItsWay();
  });
}

// ---- What a list says

bool TRoteamentoAccount::IsOfToday(const KrellOrderRec& KrellOrder) const {
  return KrellOrder.dtCloseDate == 0 || DayOf(KrellOrder.dtCloseDate) >= m_nLiveDay;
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
  const TOrderRequestRec* const window = FindWindow(History);
  const int64_t asked = window ? window->nClockAsked : 0;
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
    if (DayOf(order.Date()) < m_nLiveDay) sum += order.Checksum();
  return sum;
}

// ---- What an answer proves
//
// An answer names the orders that were changed last on the days for which it was asked. So the server has no
// such order any more only if it was asked for each day since its last change, after it was last heard of,
// and all these answers have come whole. Nothing else proves that an order is over: no sum, no list that the
// server sends by itself, no answer for some of the days, and none before the server has told its time, since
// nobody knows then which day is its last.

void TRoteamentoAccount::TakeAnswer(const TOrderRequestRec& window) {
  const IRoutingEvents* const events = g_RoutingEvents;
  if (!events || !events->HasServerTime()) return;
  const int64_t first = DayOf(window.dtStart) + (window.dtStart > DatePartOf(window.dtStart));
  for (int64_t day = first; day <= DayOf(window.dtEnd); ++day)
    m_dctDaysAsked[day] = std::max(m_dctDaysAsked[day], window.nClockAsked);
  if (m_nMissedSince != 0 && HasAnswersSince(m_nMissedSince, 0)) m_nMissedSince = 0;
}

bool TRoteamentoAccount::HasAnswersSince(int64_t nDay, int64_t nClock) const {
  nDay = std::max(nDay, m_nLiveDay - kYear);
  return nDay <= m_nLiveDay && std::ranges::all_of(std::views::iota(nDay, m_nLiveDay + 1), [&](int64_t day) {
           const auto asked = m_dctDaysAsked.find(day);
           return asked != m_dctDaysAsked.end() && asked->second > nClock;
         });
}

// One that was sent before today and may go on stays: servers may leave such an order out. But it does not
// keep a position from being closed for ever.
bool TRoteamentoAccount::TellExpiredOrders() {
  std::vector<TRoteamentoOrder*> expired;
  for (TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    if (!order.IsReported() || order.IsScheduled() ||
        !HasAnswersSince(DayOf(order.LastUpdate()), order.ClockNamed())) {
      continue;
    }
    const bool mayGoOn = DayOf(order.Date()) < m_nLiveDay && LastDayOf(order) >= m_nLiveDay;
    mayGoOn ? order.SetMissing() : expired.push_back(&order);
  }
  bool hasTraded = false;
  for (TRoteamentoOrder* const order : expired) {
    const int64_t last = LastDayOf(*order);
    const bool isOld = last < m_nLiveDay;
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
  std::unordered_map<const TRoteamentoOrder*, int64_t> asked;  // when for the last time
  for (const auto& [id, request] : m_dctRequestedOrders) {
    int64_t& clock = asked[m_lstOrdersToday.Find(request.strClOrdID, TMessageID::None, TLocalOrderID::None)];
    clock = std::max(clock, request.nClock);
  }
  std::vector<TUnanswered> orders;
  for (TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    const auto found = asked.find(&order);
    if (found == asked.end() && !order.IsUnanswered()) continue;
    const int64_t clock = found != asked.end() ? found->second : order.ClockLastStatus();
    const TDateTime sent = order.IsReported() ? TimeOf(clock) : order.Date();
    orders.push_back({&order, clock, DayOf(AddMinutesTo(sent, -1))});  // the server's clock may be another
  }
  return orders;
}

// On a line that stands nobody says that a request got lost: the server is asked when the first one is due,
// but not anew for each of many, nor while an answer is on its way.
void TRoteamentoAccount::WatchRequests(const std::vector<TUnanswered>& lstWaiting) {
  if (m_tmrConfirmation) return;
  const int64_t limit = std::chrono::nanoseconds(ConfirmationTime.load()).count(),
                now = platform::BootNanoseconds();
  const bool isAwaited = IsTodayAwaited();
  int64_t wait = limit;
  for (const TUnanswered& order : lstWaiting) {
    const int64_t left = order.nClock + limit - now;
    if (left > 0 || isAwaited) wait = std::min(wait, std::max(left, limit / 20));
  }
  const auto ask = [this] {
    TRoutingGuard guard(g_RoutingLock);
    m_tmrConfirmation.reset();
    AskAgain();
  };
  m_tmrConfirmation = std::make_unique<TKestroTimer>("TRoteamentoAccount.m_tmrConfirmation",
                                                     static_cast<uint32_t>(wait / 1'000'000) + 1, ask);
}

// Also for days whose orders could not be read. Where whole answers stay out, less and less often.
void TRoteamentoAccount::AskAgain() {
  // After the next login all of it is asked for.
  if (m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected) return;
  const std::vector<TUnanswered> orders = UnansweredOrders();
  const int64_t limit = std::chrono::nanoseconds(ConfirmationTime.load()).count(),
                now = platform::BootNanoseconds();
  bool isDue = IsDayMissing(), isNew = false;
  for (const TUnanswered& order : orders) {
    const int64_t due = order.nClock + limit;
    isDue |= due < now;
    isNew |= due < now && due >= m_nClockHistoryAsked;
  }
  if (!isDue) m_nTimesDue = 0;
  if (orders.empty() && !IsDayMissing()) return;
  if (!isDue || IsTodayAwaited()) return WatchRequests(orders);
  const bool isTurn = std::has_single_bit(++m_nTimesDue);
  isNew || isTurn ? RequestOrderHistory() : WatchRequests(orders);
}

// What the server knows nothing of a minute after it was sent got lost on its way: the order, or the request
// to change or cancel it. It is never sent again: whether to do so is up to the user.
bool TRoteamentoAccount::TellLostOrders() {
  const int64_t limit = std::chrono::nanoseconds(ConfirmationTime.load()).count();
  std::vector<TUnanswered> orders = UnansweredOrders();
  if (!orders.empty()) WatchRequests(orders);
  std::erase_if(orders,
                [&](const TUnanswered& order) { return !HasAnswersSince(order.nDay, order.nClock + limit); });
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
