// The days of an account: what a new one leaves as it is, from when on the server is asked for what has
// changed, and how orders ended while nobody listened.

#include <algorithm>
#include <limits>
#include <string_view>
#include <unordered_map>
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

constexpr int64_t kYear = 365;

// The last day on which an order can be open.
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
      return DayOf(order.Date());
    case GoodTillDate:
      if (order.ValidityDate() > 0) return DayOf(order.ValidityDate());
      [[fallthrough]];
    default:
      return std::numeric_limits<int64_t>::max();
  }
}

}  // namespace

// ---- A new day

// What is open stays, and so does what ended since midnight.
bool TRoteamentoAccount::BeginDay() {
  const int64_t day = DayOf(m_Corretora.Clock());
  if (day == m_nLiveDay) return false;
  const bool isUp = m_Corretora.ConnectionState() >= TBrokerConnectionState::hcsConnected;
  const bool hasHeardAll = isUp && !m_bWaitingHistory && m_lstChecksumsAsked.empty();
  if (m_nMissedSince == 0) m_nMissedSince = hasHeardAll ? day : std::min(day, m_nLiveDay);
  ClearRequests();
  m_bRestoreOrders = false;
  ApplyHeldReports();
  // The days since then are to be loaded as history.
  std::erase_if(m_lstDatesRequested, [&](int64_t loaded) { return loaded >= std::min(day, m_nLiveDay); });
  m_nLiveDay = day;
  ClearTodayOrders([&](const TRoteamentoOrder& order) { return DayOf(order.CloseDate()) >= day; },
                   [](TRoteamentoAccountPosition& position) { position.DateChanged(); });
  if (m_Position) {
    m_Position->ClearHistoryTrades("TRoteamentoAccount.DateChanged");
    m_Position->AddTradesHistory(m_lstTrades, "TRoteamentoAccount.DateChanged");
  }
  m_bFullUpdatedPosition = false;
  return true;
}

void TRoteamentoAccount::DateChanged() {
  if (!BeginDay() || m_Corretora.ConnectionState() < TBrokerConnectionState::hcsConnected) return;
  RequestOrderHistory();
  if (g_RoutingSettings.GraphicTrades) RequestTradeHistory();
}

// Of the orders that are over only those that the caller wants stay.
void TRoteamentoAccount::ClearTodayOrders(const std::function<bool(const TRoteamentoOrder&)>& isKept,
                                          const std::function<void(TRoteamentoAccountPosition&)>& clear) {
  std::vector<TRoteamentoOrder*> staying;
  for (TRoteamentoOrder& order : m_lstOrdersToday.Orders()) {
    if (!order.IsClosed() || isKept(order)) staying.push_back(&order);
  }
  std::vector<std::unique_ptr<TRoteamentoOrder>> kept;
  for (TRoteamentoOrder* const order : staying) kept.push_back(TOrderList::Remove(*order));
  m_lstOrdersToday.Clear();
  if (m_Position) clear(*m_Position);
  for (const auto& subAccount : m_dctSubAccounts.Values()) clear(*subAccount->Position());
  bool hasTraded = false;
  for (auto& order : kept) {
    if (order->IsRefused()) order->SetUnlisted();
    hasTraded |= order->TradedQtd() != 0;
    UpdatePositions(m_lstOrdersToday.Add(std::move(order)), {}, true);
  }
  if (hasTraded) RecountOrders();
}

// ---- What is asked for

// The whole day is asked for where something may have been missed: an order may have changed before others
// whose reports have come.
void TRoteamentoAccount::RequestOrderHistory() {
  const TDateTime now = m_Corretora.Clock();
  if (now <= 0) LogError("TRoteamentoAccount.RequestOrderHistory : ServerClock=0");
  const std::vector<TRoteamentoOrder*> unanswered = UnansweredOrders();
  const bool isWhole = m_bRestoreOrders || m_nMissedSince != 0 || !unanswered.empty();
  TDateTime start = isWhole ? static_cast<TDateTime>(m_nLiveDay) : GetLastOrderUpdate();
  if (m_nMissedSince != 0 && !m_lstOrdersToday.OpenOrders().empty())
    start = std::min(start, static_cast<TDateTime>(m_nMissedSince));
  for (const TRoteamentoOrder* const order : unanswered) {
    const int64_t age = (platform::BootNanoseconds() - order->ClockLastStatus()) / 1'000'000;
    const TDateTime sent = order->IsReported() ? AddMillisecondsTo(now, -age) : order->Date();
    start = std::min(start, DatePartOf(AddMinutesTo(sent, -1)));  // the server's clock may be another
  }
  start = std::max(start, DatePartOf(now) - kYear);

  m_bWaitingHistory = true;
  for (; DayOf(now) - DayOf(start) >= kMostDaysPerRequest; start = DatePartOf(start) + kMostDaysPerRequest)
    AddWindow({.dtStart = start, .dtEnd = DayEndOfDate(DatePartOf(start) + kMostDaysPerRequest - 1)});
  AddWindow({.dtStart = start, .dtEnd = DayEndOfDate(now), .bRestore = m_bRestoreOrders});
}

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
  if (std::erase_if(m_lstDatesPending, isLate) > 0) {
    m_bRestoreOrders = false;
    ApplyHeldReports();
  }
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

// What a list answers; null for one that nobody has asked for, or does not ask for any more.
const TOrderRequestRec* TRoteamentoAccount::FindWindow(const KrellOrderHistoryListRec& History) const {
  const bool isReplay = History.ResultType == TReportEndType::ReplayFinal;
  const auto found = std::ranges::find_if(m_lstDatesPending, [&](const TOrderRequestRec& window) {
    const bool isIt = History.nMessageID == TMessageID::None || History.nMessageID == window.nMessageID;
    return window.IsOnItsWay() && window.bReplay == isReplay && isIt;
  });
  return found != m_lstDatesPending.end() ? &*found : nullptr;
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
  return m_lstOrdersToday.Find(KrellOrder);
}

// Of open orders that were sent before today: as servers may leave these out of their lists, they may leave
// them out of the sum.
uint32_t TRoteamentoAccount::OlderChecksum() const {
  uint32_t sum = 0;
  for (const TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders())
    if (DayOf(order.Date()) < m_nLiveDay) sum += order.Checksum();
  return sum;
}

// What a list of the whole day lacks is over, unless it was sent before and may go on: servers may leave such
// an order out.
bool TRoteamentoAccount::TellExpiredOrders(const KrellOrderHistoryListRec& History, int64_t nClockAsked) {
  std::unordered_map<std::string_view, TRoteamentoOrder*> missing;
  for (TRoteamentoOrder& order : m_lstOrdersToday.OpenOrders()) {
    const bool isOver = DayOf(order.Date()) >= m_nLiveDay || LastDayOf(order) < m_nLiveDay;
    if (isOver && order.IsReported() && order.ClockLastStatus() < nClockAsked)
      missing.emplace(order.ClOrdID(), &order);
  }
  for (const auto* const list : {&History.lstOrderToday, &History.lstOrderHistory}) {
    if (missing.empty()) return false;
    for (const KrellOrderRec& report : *list) missing.erase(report.strClOrdID);
  }
  bool hasTraded = false;
  for (const auto& [id, order] : missing) {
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
  return !missing.empty();
}

}  // namespace kestro
