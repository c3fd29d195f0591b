/*
 * Ties a book's subscriber list to one subscription at the data manager. The step from no
 * subscriber to one subscribes through the member pointers of m_Kind; the step back either marks
 * the asset for deletion at the calculation daemon or, on the calculation thread, unsubscribes if
 * the daemon allows it. Updates that do not fit end in RequestRefresh, which sends one request
 * until FullBookArrived clears its flag. The rest builds the handlers and texts with which
 * NotifySubscribers reports failed and slow subscribers.
 */
#include "assets/CustomBookU.h"

#include <cmath>

#include "calc/ICalcDaemon.h"
#include "calc/IDataManager.h"
#include "datafeed/IDataFeedManager.h"
#include "logging/AllocationTrackingU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

constexpr int64_t kSlowSubscriber = 30'000'000;  // ns

}  // namespace

// The kind is kept by reference as well, so it must outlive the book like the asset's description.
TCustomBook::TCustomBook(const TBookKind& kind, const TNewTickerInfo& a_Asset, bool a_bCalc)
    : m_Kind(kind), m_Asset(a_Asset), m_bCalc(a_bCalc) {
  AllocationTrackingPush(this);
}

TCustomBook::~TCustomBook() {
  AllocationTrackingPop(this);
  if (m_bSubscribed) Unsubscribe();
}

std::string TCustomBook::Where(std::string_view text) const {
  return std::string(m_Kind.strClass).append(1, '.').append(text);
}

bool TCustomBook::ChangeTheoricPrice(double price) {
  if (price == m_sTheoricPrice) return false;
  // With 10.5 set, kInvalidPrice ends the auction and 10.5 moves to m_sLastTheoricPrice, from
  // where ShownTheoricPrice still gives it.
  m_sLastTheoricPrice = std::exchange(m_sTheoricPrice, price);
  return true;
}

double TCustomBook::PriceTolerance() const {
  // Two digits give 0.5 * 10^-2, about 0.005; only about, because the power is taken in float.
  return 0.5 * std::pow(10.0F, static_cast<float>(-FloatDigits()));
}

// ---- Subscribers

void TCustomBook::AddBookSubscriber(IAssetBookNotifiable* a_Notifiable) {
  if (!g_DataFeeder) {
    return TExceptionObject::SilentException(this, Where("AddBookSubscriber : g_DataFeeder = nil"));
  }
  if (!a_Notifiable) return LogError(Where("AddBookSubscriber : Tried adding nil subscriber"));
  if (m_lstBookSubscribers.Add(a_Notifiable) && m_lstBookSubscribers.Count() == 1) FirstSubscriberCame();
}

void TCustomBook::RemoveBookSubscriber(IAssetBookNotifiable* a_Notifiable) {
  if (m_lstBookSubscribers.Remove(a_Notifiable) && m_lstBookSubscribers.Empty()) LastSubscriberLeft();
}

// The books of both threads share one subscription. That of the calculation thread gives it back, when the
// other one does not need it.
void TCustomBook::FirstSubscriberCame() {
  ICalcDaemon* const daemon = g_CalcDaemonIntf;
  if (daemon && !m_bCalc) (daemon->*m_Kind.UpdateDeletion)(GetAssetID(), false);
  m_bWaitingToRemove = false;
  // Still true when the main book had only marked its subscription for removal: that one is taken
  // up again without a new request.
  if (std::exchange(m_bSubscribed, true)) return;
  m_bWaitingForData = true;
  m_bRefreshRequested = false;
  if (IDataManager* const manager = g_DataManager) (manager->*m_Kind.Subscribe)(GetAssetID());
}

void TCustomBook::LastSubscriberLeft() {
  ICalcDaemon* const daemon = g_CalcDaemonIntf;
  if (!daemon || !m_bSubscribed) return;
  if (!m_bCalc) {
    // The subscription stays, so m_bSubscribed does too; the exchange tells the daemon once until
    // FirstSubscriberCame withdraws the mark.
    if (!std::exchange(m_bWaitingToRemove, true)) (daemon->*m_Kind.UpdateDeletion)(GetAssetID(), true);
  } else if ((daemon->*m_Kind.IsAllowedToUnsubscribe)(GetAssetID())) {
    // Without this the destructor would unsubscribe a second time.
    m_bSubscribed = false;
    (daemon->*m_Kind.RemoveFromDeletionList)(GetAssetID());
    Unsubscribe();
  }
}

void TCustomBook::Unsubscribe() {
  m_bWaitingForData = true;
  m_bRefreshRequested = false;
  if (IDataManager* const manager = g_DataManager) (manager->*m_Kind.Unsubscribe)(GetAssetID());
}

// ---- Updates that do not fit

void TCustomBook::RequestRefresh(const std::string& line) {
  // The flag is set before the request goes out, so the statistic and the log line too are written
  // once per refresh, however many updates fail meanwhile.
  if (std::exchange(m_bRefreshRequested, true)) return;
  if (IDataFeedManager* const dataFeed = g_DataFeeder) (dataFeed->*m_Kind.RefreshSubscribe)(GetAssetID());
  SendStatistic(TStatisticType::stInvalidBook, m_Kind.strStatistic, Key());
  LogError(line);
}

void TCustomBook::UpdateFailed(TActionType action, double price, TBookSide side, int64_t quantity) {
  if (m_bRefreshRequested) return;
  RequestRefresh(RecordText(Where("AddUpdateList: "), Key(), " Action=", action, " Range=(",
                            BookRangeNone.nFirst, ", ", BookRangeNone.nLast, ") Price=", price,
                            " Side=", BookSideToString(side), " Qtd=", quantity));
}

// ---- Notifications

std::string TCustomBook::TNotice::Describe(std::string_view subscriber) const {
  return Book.Where("NotifyBookSubscribers: ") + Book.Key() + " | " + BookSideToString(Side) + " / " +
         std::to_string(nPosition) + " / " + BookActionToString(Kind) + " | " + std::string(subscriber) +
         " |";
}

// The slow handler holds notice by reference, so the result must not outlive it: NotifySubscribers
// keeps both within one call.
TNotification TCustomBook::Notification(const TNotice& notice) const {
  return {.Order = TNotifyOrder::FirstToLast,
          .nSlowCall = kSlowSubscriber,
          .evFailed =
              [this](const TFailedSubscriber& failed) {
                const std::string where = Where("NotifyBookSubscribers: "), error(failed.strError);
                LogError(where + "nIndex=" + std::to_string(failed.nIndex) +
                         " Class=" + std::string(failed.strName) + " Exception=\"" + error + "\"");
                TExceptionObject::SilentException(this, where + "Exception=" + error);
              },
          .evSlow =
              [&notice](std::string_view subscriber, int64_t elapsed) {
                LogPerformance(notice.Describe(subscriber), elapsed, notice.Book.PerformanceArea());
              }};
}

}  // namespace kestro
