/*
 * Keeps the window of a price cursor in step with its series and asks for older items when more
 * are needed. A change in the series first moves the window through FollowEnd and then goes to the
 * watchers, so they see the window already in place. Requests start from a caller or from
 * RequestCandlesNeeded, pass the test in NeedsHistory, and go to the series with an end just
 * before its first item unless one was given.
 */
#include <fmt/format.h>

#include <algorithm>

#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "indicators/CustomCalcPriceSGDBU.h"
#include "logging/LogU.h"
#include "reference/QuorvUtils.h"
#include "series/CalcDataU.h"
#include "series/VolumeProfileDataSerieU.h"

// How a price cursor follows its series, and what it asks for.
namespace kestro {
namespace {

constexpr int32_t kMaxHistory = 100'000;    // items that a series may have at once
constexpr int32_t kQuotesDefault = 10'000;  // items in a window
constexpr int32_t kMargin = 5;              // so near to the end, a window follows it

}  // namespace

// ---- The window

void TCustomCalcPriceSGDB::SetRange(int32_t nRange) {
  if (m_Interval.Interval == TDataSerieLevel::BookMap) nRange = std::clamp(nRange, 2, 5'000);
  // At least 1, even for an empty series.
  nRange = std::max(std::min(nRange, Size()), 1);
  // Keeps the right edge where it was, and needs the old range for that. First 100 with range 50
  // becomes first 130 when the range shrinks to 20, so the window still ends at 150. Growing past
  // the start stops at 0.
  m_nFirst = std::max(m_nFirst + m_nRange - nRange, 0);
  m_nRange = nRange;
  const int32_t behind = Size() - (m_nFirst + m_nRange);
  // With 153 items and a window that ends at 150, three are behind, so the window moves on to the
  // end.
  if (behind > 0 && behind <= kMargin) m_nFirst = Size() - m_nRange;
  RefreshIndexMultiply();
}

void TCustomCalcPriceSGDB::SetFirstIndex(int32_t nIndex) {
  // A position that does not fit is ignored, not moved to the nearest one that does.
  if (nIndex < 0 || nIndex + m_nRange > Size()) return;
  m_nFirst = nIndex;
  RefreshIndexMultiply();
}

void TCustomCalcPriceSGDB::FollowEnd(int32_t nLimit) {
  const int32_t size = Size();
  const int32_t margin = m_Interval.Interval == TDataSerieLevel::BookMap ? 8 * kMargin : kMargin;
  if (m_nRange == 0) m_nRange = std::min(kQuotesDefault, size);
  // nLimit is where the change begins. A window from 900 with range 100 and a change at 1000
  // follows the end, as 1005 reaches it. One from 500 stays put, so a user who has scrolled back
  // is not carried away.
  if (m_nFirst + m_nRange + margin >= nLimit) m_nFirst = size - m_nRange;
  m_nFirst = std::max(m_nFirst, 0);
  // A series shorter than its window shrinks it: with 40 items and range 100, first becomes 0 and
  // the range 40.
  if (size < m_nRange) m_nRange = std::min(kQuotesDefault, size);
  First();
  RefreshIndexMultiply();
}

void TCustomCalcPriceSGDB::SetInterval(const TIntervalTicker& a_Interval) {
  if (!m_Dados || Normalized(a_Interval) == m_Interval) return;
  // The old series must be left before the new one is taken, or DataSerieID() would still name the
  // old one.
  LeaveSerie();
  // The strategy values are stored by position, and positions mean other times in the new series.
  Reset();
  TakeSerie(a_Interval, 0, 0);
  // The series holds this registration, not the cursor, so it has to be made again on the new one.
  if (HasCandleCloseNotifiable()) m_DataSerie->AddCandleCloseSGDB(this);
  // The indexer may depend on the interval and is built anew. It gets a copy, since SetIndex
  // writes to the member that would otherwise be its own argument.
  if (m_Index) SetIndex(TAssetIndexer(*m_AssetIndexer));
  // A range of 0 makes FollowEnd choose the default window.
  m_nRange = m_nFirst = 0;
  FollowEnd(0);
  NotificaNewData(0, TUpdateType::Nothing);
}

// ---- Changes of the series

void TCustomCalcPriceSGDB::RefreshData() {
  FollowEnd(Size());
  NotificaNewData(0, TUpdateType::Nothing);
}

void TCustomCalcPriceSGDB::RefreshData(int32_t nFromIndex, TUpdateType kind) {
  const int64_t start = HighResNowNs();
  // With an indexer, a change may start at an early item while the end stays the same. Taking the
  // size as the limit keeps such a change from pulling a window that was scrolled back to the end.
  FollowEnd(m_Index ? Size() : nFromIndex);
  // After a deletion the index may lie behind the last item. An empty series gives -1, which
  // NotificaNewData raises to 0.
  nFromIndex = std::min(nFromIndex, Size() - 1);
  NotificaNewData(nFromIndex, kind);
  LogSlowRefresh(start, "", nFromIndex, kind);
}

void TCustomCalcPriceSGDB::RefreshData(const TQuoteIdentifier& QuoteID, TUpdateType kind) {
  const int64_t start = HighResNowNs();
  int32_t index = 0;
  IndexOf(QuoteID, index);
  // A time that gives a negative index refreshes from the start.
  RefreshData(std::max(index, 0), kind);
  LogSlowRefresh(start, " | " + QuoteID.ToString(), std::max(index, 0), kind);
}

void TCustomCalcPriceSGDB::LogSlowRefresh(int64_t start, std::string_view strFrom, int32_t nFromIndex,
                                          TUpdateType kind) const {
  constexpr int64_t kSlow = 200'000'000;  // ns
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed < kSlow) return;
  // Processed is what lies from the changed item to the end: 10 for a change at 990 of 1000.
  LogPerformance(
      fmt::format("TCustomCalcPriceSGDB.RefreshData: {}{} | {} | {}/{} Processed:{} Notifiables:{}",
                  DataSerieID().ToString(), strFrom, UpdateTypeToString(kind), nFromIndex, Size(),
                  Size() - nFromIndex, NotifiableCount()),
      elapsed, PerformanceLogType::pltCalc);
}

void TCustomCalcPriceSGDB::AddCandleCloseNotifiable(ICandleCloseNotifiable* a_Notifiable) {
  // Tested before the newcomer joins, so the series is told about the first one and not again for
  // those after it.
  if (m_DataSerie && !HasCandleCloseNotifiable()) m_DataSerie->AddCandleCloseSGDB(this);
  TCustomCalcSGDB::AddCandleCloseNotifiable(a_Notifiable);
}
void TCustomCalcPriceSGDB::RemoveCandleCloseNotifiable(ICandleCloseNotifiable* a_Notifiable) {
  TCustomCalcSGDB::RemoveCandleCloseNotifiable(a_Notifiable);
  LeaveCandleClose();
}
void TCustomCalcPriceSGDB::NotifyCandleClose(int32_t nClosedIndex) {
  NotificaCandleClose(nClosedIndex);
  LeaveCandleClose();  // the last one may have left meanwhile
}
void TCustomCalcPriceSGDB::LeaveCandleClose() {
  if (m_DataSerie && !HasCandleCloseNotifiable()) m_DataSerie->RemoveCandleCloseSGDB(this);
}

// ---- Requests for history

bool TCustomCalcPriceSGDB::NeedsHistory(const TQuoteIdentifier& begin, const TQuoteIdentifier& start,
                                        const TQuoteIdentifier& end) const {
  if (const auto* const profile = dynamic_cast<const TVolumeProfileDataSerie*>(m_DataSerie)) {
    // A profile covers fixed dates, so it asks for exactly those, and no more once it has items.
    return profile->StartDate() == begin.dtDate && profile->EndDate() == end.dtDate && Size() == 0;
  }
  // Without a start the request is for anything older, and waits until the series is complete so
  // far and below the limit of items.
  if (IsEmptyDate(begin.dtDate)) return ConsistentData() && Size() < kMaxHistory;
  // Whole days count: if the first item is of the 5th at 10:00, a start on the 4th needs history,
  // while one on the 5th does not.
  const bool isBefore = Size() == 0 || DatePartOf(m_DataSerie->FirstQuoteID().dtDate) > start.dtDate;
  if (!isBefore) return false;
  TCalcAsset& asset = m_Dados->Asset();
  const TDateTime today = asset.GetMarketSession(GetSynchronizedNow(asset.IsReplay())).dtStart;
  // Once the server has said there is no data, it is asked again just for a start before the
  // current session.
  return HasData() || today > asset.GetMarketSession(begin.dtDate).dtStart;
}

bool TCustomCalcPriceSGDB::RequestSerieValues(const TQuoteIdentifier& a_qidBegin, TQuoteIdentifier a_qidEnd,
                                              std::string_view strSender, int32_t a_nRequestCandles) {
  if (!m_DataSerie) return false;
  // Holds the end by reference, so the last log shows the one filled in below.
  const auto log = [&](const TQuoteIdentifier& start) {
    LogPerformance(fmt::format("TCustomCalcPriceSGDB.RequestSerieValues: {} | Sender={} Start={} End={}",
                               DataSerieID().ToString(), strSender, start.ToString(), a_qidEnd.ToString()),
                   0, PerformanceLogType::pltCalc);
  };
  const bool isTrades = DataSerieID().IsTradeSerie();
  // Trades are loaded from a given date on, so a request without one is logged and refused.
  if (isTrades && IsEmptyDate(a_qidBegin.dtDate)) {
    log(a_qidBegin);
    return false;
  }
  // A cursor with a series also has its asset, as ReleaseSerie drops the two together.
  TCalcAsset& asset = m_Dados->Asset();
  const TQuoteIdentifier start =
      isTrades ? TQuoteIdentifier::FromDate(asset.GetMarketSession(a_qidBegin.dtDate).dtMarket) : a_qidBegin;
  if (!NeedsHistory(a_qidBegin, start, a_qidEnd)) return false;
  // Ends right before the first item held, so the request does not overlap what is there.
  if (IsEmptyDate(a_qidEnd.dtDate) && Size() > 0) a_qidEnd = m_DataSerie->FirstQuoteID().Prior();
  // The end is still open here just for an empty series. Live trades then get a start alone, while
  // a replay and other series get a request with both ends.
  if (IsEmptyDate(a_qidEnd.dtDate) && isTrades && !asset.IsReplay()) {
    m_DataSerie->SetQuoteStart(strSender, start);
  } else {
    m_DataSerie->RequestSerieValues(start, a_qidEnd, a_nRequestCandles);
  }
  log(start);
  return true;
}

void TCustomCalcPriceSGDB::SetMinCandlesNeeded(int32_t nValue) {
  m_nMinCandlesNeeded = nValue;
  RequestCandlesNeeded();
}

void TCustomCalcPriceSGDB::RefreshConsistency(bool bConsistent) {
  // This stores the state that RequestCandlesNeeded reads, so it has to come first.
  NotificaDataConsistent(bConsistent);
  RequestCandlesNeeded();
}

void TCustomCalcPriceSGDB::RequestCandlesNeeded() {
  // A need of 0 always stops here, since no size is below it. Trade series are left out because
  // the request below names no start, which they require.
  if (!m_DataSerie || !ConsistentData() || Size() >= m_nMinCandlesNeeded || DataSerieID().IsTradeSerie())
    return;
  const bool isComplete = EarliestAssetQuoteIsLoaded();
  // Put together before the need is set to 0, so the log shows what was asked for.
  const std::string line =
      fmt::format("TCustomCalcPriceSGDB.RequestCandlesNeeded : {} : {} {}/{} Date={}/{}",
                  isComplete ? "Serie is complete" : "Request", DataSerieID().ToString(), m_nMinCandlesNeeded,
                  Size(), DateToLogString(FirstQuoteOfAsset()), DateToLogString(GetBasicQuoteID(0).dtDate));
  if (!isComplete) {
    // Cleared before the request, so a call that comes back here during it does not ask a second
    // time.
    m_nMinCandlesNeeded = 0;
    RequestSerieValues({}, {}, "TCustomCalcPriceSGDB", 0);
  }
  LogPerformance(line, 0, PerformanceLogType::pltCalc);
}

// ---- Times

int32_t TCustomCalcPriceSGDB::Duration() {
  if (m_nIndex < 0 || m_nIndex >= Size()) return 0;
  const TDateTime date = Date(), close = MarketSession().dtEndAfter;
  TDateTime end = close;
  if (HasNext()) {
    const TDateTime next = GetBasicQuoteID(m_nIndex + 1).dtDate;
    // An item at 17:55 with a close at 18:00 lasts 60 seconds if the next is at 17:56, but 300 if
    // the next is on the following day.
    if (CompareDateTimeMs(close, date) > 0 && CompareDateTimeMs(close, next) > 0) end = next;
  } else {
    // The last item lasts until now, by the clock of the replay if there is one, but not past the
    // close.
    end = EarlierDate(GetSynchronizedNow(m_Dados->Asset().IsReplay()), close);
  }
  // Two items 400 ms apart have no whole second between them and count as 1.
  return std::max(static_cast<int32_t>(WholeSecondsBetween(date, end)), 1);
}

TDateTime TCustomCalcPriceSGDB::FirstQuoteOfAsset() const {
  const TNewTickerInfo& info = m_Dados->Asset().Info();
  return IsDayOrLongerLevel(m_Interval.Interval) ? info.dtFirstDaily : info.dtFirstTrade;
}

bool TCustomCalcPriceSGDB::EarliestAssetQuoteIsLoaded() const {
  // The size is tested first: an item implies a series, and with it the asset that
  // FirstQuoteOfAsset reads.
  return Size() > 0 && m_Interval.Interval != kNoSerieLevel &&
         FirstQuoteOfAsset() >= GetBasicQuoteID(0).dtDate;
}

}  // namespace kestro
