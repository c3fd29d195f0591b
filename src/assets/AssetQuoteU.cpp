/*
 * Holds the current quote of one asset and passes its changes on. Each Add takes one kind of
 * signal, compares it with the stored values and, where something changed, stores it, and as the
 * kind requires publishes a copy with Share, recalculates the percentages and tells subscribers.
 * Quote and tiny book changes are told at once or, in one edition, handed to the data loader
 * first. Offer prices and quantities come from the price book while it is watched and usable,
 * otherwise from the tiny book. When the last quote subscriber leaves, the asset becomes a
 * candidate for unsubscribing.
 */
#include "assets/AssetQuoteU.h"

#include <fmt/format.h>

#include <array>

#include "assets/AssetU.h"
#include "assets/PriceBookU.h"
#include "calc/ICalcDaemon.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "dataload/IDataLoader.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "marketdata/IReplayManager.h"
#include "records/RecordText.h"
#include "reference/QuorvUtils.h"

namespace kestro {
namespace {

// Calls to quote subscribers are reported as slow from a lower limit, 16 ms, than the 30 ms of the
// other notifications.
constexpr int64_t kSlowQuoteCall = 16'000'000;  // ns
constexpr int64_t kSlowCall = 30'000'000;

// The order matches the names given to the subscriber collection in AddCotationSubscriber; a new
// kind has to be added at the same place in both.
enum TCotationStatistic : size_t { TinyBookChange, CotationChange, TheoreticalChange };

// The working day before today. Every quote of an exchange asks for it, and holidays come while the library
// runs: worked out once a minute.
TDateTime PreviousWorkingDay(uint8_t nBolsa, TDateTime dtNow) {
  struct TAnswer {
    int64_t nMinute = -1;
    TDateTime dtDay = 0;
  };
  // The index is a uint8_t, so 256 entries give every exchange code its own slot and no range
  // check is needed. There is no lock, which is why it must stay with one thread.
  static constinit std::array<TAnswer, 256> answers{};  // of the connector thread
  TAnswer& answer = answers[nBolsa];
  // A date counts in days, so times 1440 gives minutes: half a day is 720. The initial -1 matches
  // no present minute, so the first call for an exchange always calculates.
  const auto minute = static_cast<int64_t>(dtNow * 1440);
  if (answer.nMinute != minute) answer = {minute, IncWorkingDays(nBolsa, DatePartOf(dtNow), -1)};
  return answer.dtDay;
}

void LogSubscriber(std::string_view action, const TAssetQuote& quote, TSender subscriber,
                   std::string_view more = {}) {
  if (TRunModeSettings::bDelvaneEdition) return;
  LogPerformance(fmt::format("TAssetQuote.{} {} {}{}", action, quote.GetAssetID().ToString(),
                             DescribeObject(subscriber), more),
                 0, PerformanceLogType::pltKestro);
}

}  // namespace

TAssetQuote::TAssetQuote(TAsset& a_Parent) : m_Parent(a_Parent) {}

TAssetQuote::~TAssetQuote() {
  IDataLoader* const loader = g_DataLoader;
  // Without a data loader there is nobody to cancel with, and the quote just goes.
  if (!loader) return;
  const auto unsubscribe = [&](TIVRankSubscribeType kind, TDateTime dtMaturity) {
    loader->RequestIVRankSubscription(GetAssetID(), false, kind, dtMaturity);
  };
  unsubscribe(TIVRankSubscribeType::stTicker, 0);
  unsubscribe(TIVRankSubscribeType::stIVRank, 0);
  // The maturities cancelled are those in m_dctIVMaturity, which gets its entries when a signal
  // for a maturity arrives.
  for (const auto& [key, value] : m_dctIVMaturity) unsubscribe(key.stType, key.dtMaturity);
}

const TAssetIdentifier& TAssetQuote::GetAssetID() const { return m_Parent.GetAssetID(); }

// ---- What comes from the data loader

void TAssetQuote::Add(const FullQuoteAssetSignal& Quote) {
  // Both comparisons need the old day, so they come before it is overwritten.
  const bool isNewPrice =
      m_Day.curClose != Quote.curClose || m_Day.curAdjustedClose != Quote.curAdjustedClose;
  // The cast limits the comparison to the day's values; the ticker state and the reopening time in
  // the same signal are compared separately below.
  const bool isChanged = !(m_Day == static_cast<const TDayQuote&>(Quote));
  if (isChanged) m_Day = Quote;
  const bool isNewState = m_tsTickerState != Quote.AssetState || m_dtReinicio != Quote.dtReinicio;
  // The previous state is kept because subscribers are told after the new one is stored and could
  // not find it otherwise.
  const TTickerState previous = std::exchange(m_tsTickerState, Quote.AssetState);
  m_dtReinicio = Quote.dtReinicio;
  if (isChanged) m_dtLastQuoteUpdate = Now();
  // The copy is published before anyone is told, so a subscriber that reads the shared quote finds
  // the new day and state there.
  if (isChanged || isNewState) Share();

  if (isNewState) NotifyStateChange(previous);
  IReplayManager* const replays = m_Parent.IsReplay() ? g_ReplayManager.load() : nullptr;
  // A date without a time of day is not passed on as a replay signal.
  if (replays && MillisecondsOfDay(m_Day.dtDate) != 0) replays->NewReplaySignal(m_Day.dtDate);
  if (isNewPrice) UpdatePercentages();
  if (isChanged) NotifyCotationChange();
}

void TAssetQuote::Add(const FullLastCloseAssetSignal& AssetClose) {
  m_Closes.AssetID = AssetClose.AssetID;  // says nothing new, and neither does the day
  m_Closes.dtToday = AssetClose.dtToday;
  bool isChanged = !(m_Closes == AssetClose);
  // Stored even when nothing else differs, so that m_Closes carries the latest day.
  m_Closes = AssetClose;

  // The session is that of the day still stored, so it must be fetched before m_Day is replaced
  // below. The day starts over only when the signal's time has reached the session's end and also
  // lies after its market date.
  const TMarketSession session = m_Parent.GetMarketSession(m_Day.dtDate);
  // One that lasts until midnight ends when its own market date begins.
  if (CompareDateTimeMs(AssetClose.dtToday, session.dtEnd) >= 0 && AssetClose.dtToday > session.dtMarket) {
    // A new day: what was traded counts from 0 again.
    m_Day = {.dtDate = AssetClose.dtToday,
             .qidLastSession = m_Day.qidLastSession,
             .curAdjustedClose = m_Day.curAdjustedClose,
             .LastTradeType = m_Day.LastTradeType,
             .bQuoteToday = m_Day.bQuoteToday,
             .dBandaMax = m_Day.dBandaMax,
             .dBandaMin = m_Day.dBandaMin,
             .dReferencePrice = m_Day.dReferencePrice};
    // The reset is news in itself: even with the same closes as before, the copy, the percentages
    // and the subscribers must follow.
    isChanged = true;
  }
  if (!isChanged) return;
  m_dtLastQuoteUpdate = Now();
  Share();
  UpdatePercentages();
  NotifyCotationChange();
}

void TAssetQuote::Add(const TinyBookAggregatedData& TinyBookAgg) {
  if (TinyBookAgg.bLineLost) LineLost();
  const auto update = [](bool& isOld, double& price, int64_t& quantity, double& last, double newPrice,
                         int64_t newQuantity) {
    // The exchange clears the old mark whatever comes. With 10.0 and 100 stored, the same pair
    // arriving again is no change, but if the side was marked old it counts as one, and the last
    // price becomes 10.0 as well.
    if (!std::exchange(isOld, false) && price == newPrice && quantity == newQuantity) return false;
    last = std::exchange(price, newPrice);
    quantity = newQuantity;
    return true;
  };
  // A side missing from the signal is not passed to the update at all, so its price, quantity and
  // old mark stay.
  const bool buy =
      TinyBookAgg.bHasBuy && update(m_bBuyIsOld, m_TinyBook.dBuyPrice, m_TinyBook.nBuyQtd,
                                    m_dLastBuyOfferPrice, TinyBookAgg.dBuyPrice, TinyBookAgg.nBuyQtd);
  const bool sell =
      TinyBookAgg.bHasSell && update(m_bSellIsOld, m_TinyBook.dSellPrice, m_TinyBook.nSellQtd,
                                     m_dLastSellOfferPrice, TinyBookAgg.dSellPrice, TinyBookAgg.nSellQtd);
  m_bsLastUpdateSide = buy && sell ? TBookSide::Both
                       : buy       ? TBookSide::Buy
                       : sell      ? TBookSide::Sell
                                   : TBookSide::None;
  // A change in the price book is told even if neither side of the tiny book moved; the side is
  // then None.
  if (buy || sell || TinyBookAgg.bPriceBook) NotifyTinyBookChange(m_bsLastUpdateSide);
}

void TAssetQuote::Add(const TheoreticalPrice& Theoretical) {
  if (m_dTheoreticalPrice == Theoretical.sTheoreticalPrice &&
      m_nTheoreticalQtd == Theoretical.nTheoreticalQtd) {
    return;
  }
  // The price replaced here is kept because UpdatePercentages may fall back on it when the new one
  // is invalid.
  m_dLastTheoricalPrice = std::exchange(m_dTheoreticalPrice, Theoretical.sTheoreticalPrice);
  m_nTheoreticalQtd = Theoretical.nTheoreticalQtd;
  Share();
  UpdatePercentages();
  Tell("DoNotifyTheoreticalChange", TheoreticalChange, kSlowCall,
       [&](IAssetCotationNotifiable& subscriber) { subscriber.AssetTheoreticalChange(*this); });
}

void TAssetQuote::Add(const TIVRankSignal& Signal) {
  const TIVRankKey key = TIVRankKey::Create(Signal.stType, Signal.dtMaturity);
  double* value = nullptr;
  switch (Signal.stType) {
    case TIVRankSubscribeType::stTicker:
      value = &m_dAssetIV;
      break;
    case TIVRankSubscribeType::stMaturity:
      // The lookup creates a missing entry with 0, so a first signal of 0 counts as unchanged and
      // tells nobody. The entry also makes the destructor cancel this maturity.
      value = &m_dctIVMaturity[key];
      break;
    case TIVRankSubscribeType::stIVRank:
      value = &m_dIVRank;
      break;
    default:
      return;
  }
  if (*value == Signal.dValue) return;
  *value = Signal.dValue;

  // The value is stored before this search, so it can be read later even if nobody subscribes to
  // this key now.
  const auto subscribers = m_dctIVRankSubscribers.find(key);
  if (subscribers == m_dctIVRankSubscribers.end()) return;
  TNotification notification = Notification("NotifyIVRankChange", 0, kSlowCall);
  notification.evFailed = FailureReport("TAssetQuote.NotifyIVRankChange : ");
  subscribers->second.Notify(notification, [&](IAssetIVRankNotifiable& subscriber) {
    subscriber.AssetIVRankChange(*this, Signal.stType, Signal.dtMaturity);
  });
}

void TAssetQuote::Add(const TAssetParked&) {
  Forget();
  Share();
  UpdatePercentages();
}

TDateTime TAssetQuote::Now() const { return GetSynchronizedNow(m_Parent.IsReplay()); }

void TAssetQuote::Share() {
  // The shared quote is fetched at the first use and then kept for all later writes.
  if (!m_Shared) m_Shared = GetSharedQuote(GetAssetID());
  const TPriceBook* const book = m_Parent.FindPriceBook();
  m_bHasPriceBook = book && book->GetSubscriberCount() > 0;
  // The offer prices are replaced in the copy only. The own tiny book must keep what the loader
  // sent, because the next signal is compared with it and the getters return to it when the book
  // cannot be used.
  TQuoteValues values = *this;
  values.m_TinyBook.dBuyPrice = BuyOfferPrice();
  values.m_TinyBook.dSellPrice = SellOfferPrice();
  m_Shared->Write(std::move(values));
}

void TAssetQuote::UpdatePercentages() {
  const auto variations = [&](double price, double day, double week, double month, double year,
                              double year12) {
    // Without a close of the day before, the day's change counts from the opening price, and if
    // that is missing too it is 0.
    const double from = day != 0 ? day : m_Day.curOpen;
    return TVariations{.dDay = from != 0 ? PercentChange(from, price) : 0,
                       .dWeek = PercentChange(week, price),
                       .dMonth = PercentChange(month, price),
                       .dYear = PercentChange(year, price),
                       .d12Months = PercentChange(year12, price)};
  };
  // A price of 0 means missing, so the order of the list is the order of preference.
  const auto firstPrice = [](std::initializer_list<double> prices) {
    const auto* const price = std::ranges::find_if(prices, [](double value) { return value != 0; });
    return price != prices.end() ? *price : 0;
  };
  const FullLastCloseAssetSignal& c = m_Closes;
  // With no close yet today and 20 as the last day's close, the price is taken as 20 and the day's
  // change is 0 instead of a fall to nothing.
  m_Variations = variations(firstPrice({m_Day.curClose, c.dLastDayClose}), c.dLastDayClose, c.dLastWeekClose,
                            c.dLastMonthClose, c.dLastYearClose, c.dLast12MonthsClose);
  const double adjusted = firstPrice({m_Day.curAdjustedClose, m_Day.curClose, c.dAdjustedLastDayClose});
  m_AdjustedVariations =
      variations(adjusted, c.dAdjustedLastDayClose, c.dAdjustedLastWeekClose, c.dAdjustedLastMonthClose,
                 c.dAdjustedLastYearClose, c.dAdjustedLast12MonthsClose);

  // An invalid theoretical price is replaced by the sell offer, and that, if 0, by the theoretical
  // price before it. The result is measured against the adjusted price, and if either of the two
  // is missing the change is 0.
  const double auction =
      IsInvalidTheoricPrice() ? firstPrice({SellOfferPrice(), m_dLastTheoricalPrice}) : m_dTheoreticalPrice;
  m_dAdjustedVariacaoLeilao = auction != 0 && adjusted != 0 ? PercentChange(adjusted, auction) : 0;
}

// ---- Subscribers

void TAssetQuote::AddCotationSubscriber(IAssetCotationNotifiable* a_Notifiable, std::string_view a_strName,
                                        bool a_bSkipSubscribeTinyBook) {
  // Taken off the candidates before the subscriber is added, as LastCotationSubscriberLeft may
  // have put the asset there earlier.
  KeepSubscribed();
  const bool isNew = m_lstCotationSubscribers.Add(a_Notifiable, a_strName, [&] {
    return std::make_unique<TSubscriberCollection<IAssetCotationNotifiable>>(
        "TAssetQuote.m_lstCotationSubscribers [" + Key() + "]",
        std::vector<std::string>{"AssetTinyBookChange", "AssetCotationChange", "AssetTheoreticalChange"});
  });
  if (isNew) LogSubscriber("AddCotationSubscriber :", *this, a_Notifiable);
  // The tiny book is requested at every call that does not skip it, not just for a new subscriber,
  // but only for assets that need it done by hand.
  IDataLoader* const loader = g_DataLoader;
  if (loader && !a_bSkipSubscribeTinyBook && m_Parent.ManualTinyBookSubs())
    loader->SubscribeTinyBook(GetAssetID());
}

void TAssetQuote::RemoveCotationSubscriber(IAssetCotationNotifiable* a_Notifiable) {
  const auto left = m_lstCotationSubscribers.Remove(a_Notifiable);
  if (left.bLast) LastCotationSubscriberLeft();
  LogSubscriber("RemoveCotationSubscriber : HaslstCotSub=" + BoolToText(CotationSubscriberCount() > 0), *this,
                a_Notifiable);
}

void TAssetQuote::KeepSubscribed() {
  if (ICalcDaemon* const calcDaemon = g_CalcDaemonIntf)
    calcDaemon->RemoveFromUnsubscribeCandidates(GetAssetID());
}

void TAssetQuote::LastCotationSubscriberLeft() {
  ICalcDaemon* const calcDaemon = g_CalcDaemonIntf;
  if (!calcDaemon) return;
  // The asset must be among the candidates before they are processed in the last step, or that
  // pass would not consider it.
  calcDaemon->AddToUnsubscribeCandidates(GetAssetID(), false);
  LogKestro("TAssetQuote.RemoveCotationSubscriber: AddToUnsubscribeCandidates AssetID=" + Key() +
            " ListCount=0");
  calcDaemon->ProcessCalcUnsubcandidates();
}

void TAssetQuote::AddStateSubscriber(IAssetStateNotifiable* a_Notifiable, std::string_view a_strName) {
  const bool isNew = m_lstStateSubscribers.Add(a_Notifiable, a_strName, [&] {
    return std::make_unique<TSubscriberCollection<IAssetStateNotifiable>>(
        "TAssetQuote.m_lstStateSubscribers [" + Key() + "]", std::vector<std::string>{"AssetStateChange"});
  });
  if (isNew) LogSubscriber("AddStateSubscriber :", *this, a_Notifiable);
}

void TAssetQuote::RemoveStateSubscriber(IAssetStateNotifiable* a_Notifiable) {
  // An unknown subscriber ends here without a log entry, unlike in RemoveCotationSubscriber, which
  // logs in any case.
  if (!m_lstStateSubscribers.Remove(a_Notifiable).bFound) return;
  LogSubscriber("RemoveStateSubscriber :", *this, a_Notifiable,
                " Remainning=" + std::to_string(m_lstStateSubscribers.Count()));
}

void TAssetQuote::AddIVRankSubscriber(IAssetIVRankNotifiable* a_Notifiable, TIVRankSubscribeType kind,
                                      TDateTime dtMaturity) {
  auto& subscribers = m_dctIVRankSubscribers[TIVRankKey::Create(kind, dtMaturity)];
  // Has to be read before the subscriber is added. Only the first one for a kind and maturity
  // sends a request; those after it share the subscription.
  const bool isFirst = subscribers.Empty();
  subscribers.Add(a_Notifiable);
  IDataLoader* const loader = g_DataLoader;
  if (isFirst && loader) loader->RequestIVRankSubscription(GetAssetID(), true, kind, dtMaturity);
}

void TAssetQuote::RemoveIVRankSubscriber(IAssetIVRankNotifiable* a_Notifiable, TIVRankSubscribeType kind,
                                         TDateTime dtMaturity) {
  const auto subscribers = m_dctIVRankSubscribers.find(TIVRankKey::Create(kind, dtMaturity));
  // The loader is not told here, even if the list is now empty; cancelling is left to the
  // destructor.
  if (subscribers != m_dctIVRankSubscribers.end()) subscribers->second.Remove(a_Notifiable);
}

// ---- Telling them

TNotification TAssetQuote::Notification(const char* pass, size_t statistic, int64_t slowCall) const {
  // The handlers keep `this` and the bare pointer `pass`, so the result must not outlive the
  // quote, and the name has to be a literal or live as long. Callers may replace single handlers
  // before use, as NotifyStateChange does.
  return {.nSlowCall = slowCall,
          .nStatistic = statistic,
          .evFailed =
              [this, pass](const TFailedSubscriber& failed) {
                TExceptionObject::SilentException(
                    this,
                    fmt::format("TAssetQuote.{}: Class={}\r\nAssetID={}\r\nReopenDate={}\r\nException=\"{}\"",
                                pass, failed.strName, Key(), DateToLogString(m_dtReinicio), failed.strError));
              },
          .evSlow =
              [this, pass](std::string_view subscriber, int64_t elapsed) {
                LogPerformance(fmt::format("TAssetQuote.{}: {} | {}", pass, Key(), subscriber), elapsed,
                               PerformanceLogType::pltKestro);
              }};
}

template <class Call>
void TAssetQuote::Tell(const char* pass, size_t statistic, int64_t slowCall, Call&& call) {
  if (m_lstCotationSubscribers.Count() == 0) return;
  // Subscribers can also drop out during the pass itself. If Notify reports that, the same steps
  // follow as after a removal of the last one.
  if (m_lstCotationSubscribers.Notify(Notification(pass, statistic, slowCall), call))
    LastCotationSubscriberLeft();
}

// True means that the loader has taken the change over, and the caller must then not tell the
// subscribers itself. Without a loader, or outside that edition, the answer is false and they are
// told directly.
bool TAssetQuote::NotifyLater(bool bTiny) {
  IDataLoader* const loader = g_DataLoader;
  if (!TRunModeSettings::bDelvaneEdition || !loader) return false;
  loader->AddQuoteChangeToNotify(*this, bTiny);
  return true;
}

void TAssetQuote::NotifyCotationChange() {
  if (!NotifyLater(false)) DoNotifyCotationChange();
}

void TAssetQuote::NotifyTinyBookChange(TBookSide side) {
  // The times and the shared copy are brought up to date before the choice, so they are current
  // even if the subscribers hear of the change later.
  m_dtLastTinyUpdate = Now();
  m_nClockTinyUpdate = HighResNowNs();
  Share();
  if (!NotifyLater(true)) DoNotifyTinyBookChange(side);
}

void TAssetQuote::DoNotifyCotationChange() {
  // The count is tested first because IsFresh may need the working day calendar, which is wasted
  // if nobody listens.
  if (CotationSubscriberCount() == 0 || !IsFresh()) return;
  Tell("DoNotifyCotationChange", CotationChange, kSlowQuoteCall,
       [&](IAssetCotationNotifiable& subscriber) { subscriber.AssetCotationChange(*this); });
}

void TAssetQuote::DoNotifyTinyBookChange(TBookSide side) {
  // Subscribers receive only the quote, so the side has to be stored before they are called.
  m_bsNotifiedSide = side;
  Tell("DoNotifyTinyBookChange", TinyBookChange, kSlowCall,
       [&](IAssetCotationNotifiable& subscriber) { subscriber.AssetTinyBookChange(*this); });
}

void TAssetQuote::NotifyStateChange(TTickerState previous) {
  TNotification notification = Notification("NotifyStateChange", 0, kSlowCall);
  // The general handler for slow calls is replaced by one that also logs the state the ticker came
  // from.
  notification.evSlow = [this, previous](std::string_view subscriber, int64_t elapsed) {
    LogPerformance(fmt::format("TAssetQuote.NotifyStateChange: {} | {} | {}", Key(),
                               TickerStateToString(previous), subscriber),
                   elapsed, PerformanceLogType::pltKestro);
  };
  m_lstStateSubscribers.Notify(
      notification, [&](IAssetStateNotifiable& subscriber) { subscriber.AssetStateChange(*this, previous); });
}

// Quotes of an asset that was not traded since the working day before today are no news.
bool TAssetQuote::IsFresh() const {
  // On a Monday with no holiday near, a last session on Friday still counts as fresh and one on
  // Thursday does not. Replays, and assets that must always notify, skip the date test.
  const uint8_t exchange = m_Parent.Bolsa();
  return m_Parent.IsReplay() || m_Parent.MustNotify() ||
         m_Day.qidLastSession >=
             TQuoteIdentifier::FromDate(PreviousWorkingDay(exchange, GetSynchronizedNow()));
}

// ---- Values

const TPriceBook* TAssetQuote::WatchedPriceBook() const {
  const TPriceBook* const book = m_Parent.FindPriceBook();
  // A book counts only if it has subscribers and the asset's own setting allows it to stand for
  // the tiny book. Null tells the getters below to use the stored values.
  return book && book->GetSubscriberCount() > 0 && m_Parent.EqualsMinAndPriceBook() ? book : nullptr;
}

double TAssetQuote::BuyOfferPrice() const {
  const TPriceBook* const book = m_Parent.IsRerize() ? nullptr : WatchedPriceBook();
  // During an auction, or with a top price of 0, the tiny book answers. With 10.5 on top of the
  // book and 10.4 in the tiny book the result is 10.5, but 10.4 once the auction begins.
  const bool isInBook = book && !book->GetIsOnAuction() && book->GetTopBuyPrice() != 0;
  return isInBook ? book->GetTopBuyPrice() : m_TinyBook.dBuyPrice;
}

double TAssetQuote::SellOfferPrice() const {
  const TPriceBook* const book = m_Parent.IsRerize() ? nullptr : WatchedPriceBook();
  const bool isInBook = book && !book->GetIsOnAuction() && book->GetTopSellPrice() != 0;
  return isInBook ? book->GetTopSellPrice() : m_TinyBook.dSellPrice;
}

int64_t TAssetQuote::BuyOfferQtd() const {
  const TPriceBook* const book = WatchedPriceBook();
  // Index 0 is the best price group. An empty book side gives no group, and the quantity of the
  // tiny book is used.
  const auto best = book && !book->GetIsOnAuction() ? book->GetBuyGroupData(0) : std::nullopt;
  return best ? best->nQtd : m_TinyBook.nBuyQtd;
}

int64_t TAssetQuote::SellOfferQtd() const {
  const TPriceBook* const book = WatchedPriceBook();
  const auto best = book && !book->GetIsOnAuction() ? book->GetSellGroupData(0) : std::nullopt;
  return best ? best->nQtd : m_TinyBook.nSellQtd;
}

double TAssetQuote::LastBuyOfferPrice() const {
  const TPriceBook* const book = WatchedPriceBook();
  // Auctions make no difference here, unlike for the current offers: a watched book always
  // answers.
  return book ? book->GetLastBuyOfferPrice() : m_dLastBuyOfferPrice;
}

double TAssetQuote::LastSellOfferPrice() const {
  const TPriceBook* const book = WatchedPriceBook();
  return book ? book->GetLastSellOfferPrice() : m_dLastSellOfferPrice;
}

double TAssetQuote::MaturityIV(TDateTime dtMaturity) const {
  // Searched without creating an entry, so asking for an unknown maturity gives 0 and leaves
  // nothing behind for the destructor to cancel.
  const auto value = m_dctIVMaturity.find(TIVRankKey::Create(TIVRankSubscribeType::stMaturity, dtMaturity));
  return value != m_dctIVMaturity.end() ? value->second : 0;
}

double TAssetQuote::DisplayQtd() const {
  // The last quantity is scaled by the asset's increment: 3 with an increment of 100 shows as 300.
  return static_cast<double>(m_Day.nLastQtd) * m_Parent.QtdIncrement();
}
double TAssetQuote::DisplayPrice(double price) const {
  return RoundToDecimals(price, m_Parent.DisplayDigits());
}

}  // namespace kestro
