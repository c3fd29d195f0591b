/*
 * Turns what a series lacks into server requests and merges the answers into its pages. A request
 * gets its bounds and candle count, is narrowed for trades and goes out through the owner; in a
 * replay, trades are first looked for locally. Each answer enters at AddHistory, which replaces
 * the overlapping items, rebuilds what depends on a base series and notifies from the first
 * changed index. When an answer leaves a gap, m_qidLastConsistent or m_bCreatedLocal records it,
 * and the next request takes its beginning from them. Days replaced after a checksum come in by a
 * path of their own.
 */
#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "core/MessageUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/WindowMessages.h"
#include "dataload/SerieResultsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "marketdata/ReplayManagerHandle.h"
#include "pages/DataSerieFolderU.h"
#include "reference/CustomAfterDateManagerU.h"
#include "series/CustomDataSerieU.h"

// What a series asks of the server, and how the answers become part of it.
namespace kestro {
namespace {

constexpr int32_t kMaxHistory = 100'000;  // candles that one request may ask for
constexpr int32_t kFirstLoad = 10'000;    // what a series starts with
constexpr int32_t kMaxTrades = 102'400;

// An open bound sets no limit on its side of a request. It differs from the "none" below, which
// marks an identifier that was not set and is left out of requests.
bool IsOpen(const TQuoteIdentifier& id) { return IsEmptyDate(id.dtDate); }
bool IsNone(const TQuoteIdentifier& id) { return id.dtDate == kNoQuoteDate; }

// Of the first item that is not earlier.
int32_t PositionFrom(TPageDataSerie& serie, const TQuoteIdentifier& id) {
  // Without a match, position is taken as that of the last earlier item, so one is added. If it is
  // still -1, nothing is earlier and the result is 0.
  int32_t position = -1;
  return serie.Find(id.dtDate, id.nQuoteNumber, position) ? position : position + 1;
}

// Whether the answer is all that the server has, or leaves a gap that no request can close.
bool IsEverything(TPageDataSerie& answer, const DataSerieRequest& request, const TQuoteIdentifier& newest) {
  const int32_t received = answer.Count();
  const TQuoteIdentifier first = answer.FirstQuoteID();
  // Three cases count. An unbound request for 10,000 candles that brings 7,000 has them all. An
  // answer that hit its candle limit and begins after the requested start was cut, so older items
  // here would not connect to it. The same holds for 100,000 candles that all lie behind the
  // newest item here. An empty answer to an unbound request falls under the first case, and
  // AddHistory then clears the series.
  const bool isUnbound = IsOpen(request.qidBegin) && IsOpen(request.qidOriginalEnd);
  const bool isCut = request.qidBegin != TQuoteIdentifier() && request.qidBegin < first;
  return (isUnbound && request.nCandles != -1 && request.nCandles >= received) ||
         (isCut && received >= request.nCandles) || (received >= kMaxHistory && first > newest);
}

}  // namespace

// ---- Requests

// Trades, and what is kept of them at each price. Their history comes in batches.
bool TCustomDataSerie::IsTradeLike() const {
  return m_DataSerieID.IsTradeSerie() ||
         (m_DataSerieID.Level == TDataSerieLevel::PriceAction && m_DataSerieID.Offset == 1);
}

// Daily bars can begin on another date than trades, so the level decides which of the two limits
// the requests.
TDateTime TCustomDataSerie::FirstTradeDate() const {
  const TNewTickerInfo& info = m_Data.Asset().Info();
  return IsDayOrLongerLevel(m_DataSerieID.Level) ? info.dtFirstDaily : info.dtFirstTrade;
}

// An open result asks for the series from scratch, as is needed when nothing is here or what is
// here only came live. Otherwise the request begins at the last consistent item, or the last item
// if none is recorded, and goes further back if SetQuoteStart() left an earlier start.
TQuoteIdentifier TCustomDataSerie::GetSerieRequestBeginDate() {
  if (m_bCreatedLocal || m_DataSerie->Count() == 0) return {};
  const TQuoteIdentifier begin = IsNone(m_qidLastConsistent) ? LastQuoteID() : m_qidLastConsistent;
  return !IsOpen(begin) && !IsNone(m_qidQuoteStart) && m_qidQuoteStart < begin ? m_qidQuoteStart : begin;
}

void TCustomDataSerie::CreateSerieValues() {
  RequestSerieValues(GetSerieRequestBeginDate(), m_qidFirstQuote, 0);
  // The wanted start serves one request only. Cleared after it is used, it cannot pull later ones
  // back again.
  m_qidQuoteStart = TQuoteIdentifier::Empty();
}

// Subscribes the series at its first quote, once. Series with a base are refused, as they are
// built from that base.
void TCustomDataSerie::CreateSerieValues(const TQuoteIdentifier& a_qidEnd) {
  const std::string where = "TCustomDataSerie.CreateSerieValues: " + ToString();
  if (m_bFirstQuoteReceived || m_BaseDataSerie) {
    return LogError(fmt::format("{} | Invalid Serie Request | End={} FirstQuoteReceived={}", where,
                                a_qidEnd.ToString(), BoolToText(m_bFirstQuoteReceived)));
  }
  LogCalc(where + " | First Quote Subscribe/Request | " + a_qidEnd.ToString());
  const int32_t count = m_DataSerie->Count();
  const TDateTime firstTrade = FirstTradeDate();
  // Few items with older ones to be had: the front is filled by a request of its own. With 4,000
  // candles here, the 6,000 before the first are asked for, ending just before it so that nothing
  // overlaps. The request for the newest part follows below.
  if (count > 0 && count < kFirstLoad && firstTrade > 0 &&
      FirstQuoteID() > TQuoteIdentifier::FromDate(firstTrade)) {
    LogCalc(fmt::format("{} | Request to {} | FirstTrade={} Count={} FirstQuoteID={}", where, kFirstLoad,
                        DateToLogString(firstTrade), count, FirstQuoteID().ToString()));
    RequestSerieValues({}, FirstQuoteID().Prior(), kFirstLoad - count);
  }
  m_bFirstQuoteReceived = true;
  m_qidFirstQuote = a_qidEnd;
  CreateSerieValues();
}

// Brings bounds and count into the allowed range before anything is sent. Each early exit goes
// through EndRequest(), so that progress and listeners are still told that nothing more is coming.
void TCustomDataSerie::RequestSerieValues(TQuoteIdentifier a_qidBegin, TQuoteIdentifier a_qidEnd,
                                          int32_t a_nRequestCandles) {
  if (!m_bHasData) return EndRequest(TUpdateType::Nothing);
  DataSerieRequest request;
  request.DataSerieID = m_DataSerieID;
  if (!IsNone(a_qidBegin)) request.qidBegin = a_qidBegin;
  if (!IsNone(a_qidEnd)) request.qidEnd = a_qidEnd;
  // Without a begin, no more than 10,000 candles are asked for; with one, up to 100,000. A wish
  // for 50,000 therefore stays 50,000 from a given begin and becomes 10,000 without one. Zero or
  // less means the default of 10,000.
  request.nCandles = a_nRequestCandles <= 0
                         ? kFirstLoad
                         : std::min(a_nRequestCandles, IsOpen(request.qidBegin) ? kFirstLoad : kMaxHistory);
  if (IsTradeLike()) LimitTradeRequest(request);
  const TDateTime firstTrade = FirstTradeDate();
  // Checked after the limits for trades, which may have moved the end. Nothing can exist before
  // the first trade, so the server is not asked.
  if (!IsOpen(request.qidEnd) && request.qidEnd < TQuoteIdentifier::FromDate(firstTrade)) {
    LogError(fmt::format(
        "TCustomDataSerie.RequestSerieValues: {} | Request before FirstTrade | "
        "FirstTrade={} RequestStart={} RequestEnd={}",
        ToString(), DateToLogString(firstTrade), request.qidBegin.ToString(), request.qidEnd.ToString()));
    return EndRequest(TUpdateType::Nothing);
  }
  SendRequest(std::move(request));
}

void TCustomDataSerie::LimitTradeRequest(DataSerieRequest& request) {
  constexpr int64_t kPriceActionDays = 4;
  const TDateTime now = GetSynchronizedNow(IsReplay());
  const TDateTime start = m_Data.AfterDateManager().GetStartDateForTrades(m_DataSerieID.AssetID, now);
  // Trades never begin before the allowed start. Price action keeps its begin while the two are no
  // more than four whole days apart, so one three days earlier stays.
  const bool isFar =
      m_DataSerieID.IsTradeSerie() || WholeDaysBetween(start, request.qidBegin.dtDate) > kPriceActionDays;
  if (isFar && CompareDateTimeMs(start, request.qidBegin.dtDate) > 0)
    request.qidBegin = TQuoteIdentifier::FromDate(start);
  // A replay action must not fetch what lies ahead of the replay clock, so an open or later end
  // becomes now.
  if (m_bRequestFromReplayAction &&
      (IsOpen(request.qidEnd) || CompareDateTimeMs(request.qidEnd.dtDate, now) > 0)) {
    request.qidEnd = TQuoteIdentifier::FromDate(now);
  }
  // With the begin still open there is no span to measure, so the request stays a single one with
  // the candle count it had.
  if (request.qidBegin == TQuoteIdentifier()) return;
  request.nCandles = kMaxTrades;
  // The span in milliseconds against which the progress of the batches is measured: one hour gives
  // 3,600,000. An open end counts as the present moment.
  request.nBatchesTotalProgress = AbsMillisecondsBetween(
      request.qidEnd.dtDate == 0 ? Now() : request.qidEnd.dtDate, request.qidBegin.dtDate);
  request.lstBatches.emplace();
}

// Nobody is to wait for what does not come.
void TCustomDataSerie::EndRequest(TUpdateType UpdateType) {
  // While another request is on its way, the series stays marked as updating; AddHistory() clears
  // both flags when that answer comes.
  if (!m_bRequesting) m_bUpdating = false;
  NotificaProgress(100);
  if (!m_DataSerieID.IsTradeSerie()) return NotificaNewData(0, UpdateType);
  NotifyMain(0, UpdateType);  // series built from trades would begin anew
  RefreshCursors(0, UpdateType);
}

// The one way out to the server. A reversed range, or a series whose whole history has already
// come, ends here without a request.
void TCustomDataSerie::SendRequest(DataSerieRequest Request) {
  const bool isInOrder =
      IsOpen(Request.qidBegin) || IsOpen(Request.qidEnd) || Request.qidBegin <= Request.qidEnd;
  if (!isInOrder || m_bMaxCandleRequested) return EndRequest(TUpdateType::Nothing);
  // A series that the main thread already has is not shown as updating again; its data stays
  // usable during the request.
  if (!m_bClonedToMain) m_bUpdating = true;
  m_bConsistent = false;
  m_bRequesting = true;
  // Batches give the request other ends, so the one that was asked for is kept here. AddHistory()
  // and AskAgain() judge the gap by it.
  Request.qidOriginalEnd = Request.qidEnd;
  Request.nPriority = m_nRequestPriority;

  const std::string where = "TCustomDataSerie.RequestQuoteSerieFromServer: " + Request.ToString();
  if (IsReplay() && m_DataSerieID.IsTradeSerie()) {
    const int64_t start = HighResNowNs();
    // Local trades are added before this call returns, by the same path as an answer of the
    // server. The replay manager is then told 100 percent here, since no download will report it.
    if (std::shared_ptr<TPageDataSerie> local = m_Data.RequestLocalReplay(Request)) {
      m_nDownloadProgress = 100;
      AddHistory(std::move(local), Request);
      LogPerformance(fmt::format("{} | Added Locally | Size={} |", where, m_DataSerie->Count()),
                     HighResNowNs() - start, PerformanceLogType::pltCalc);
      SafePostMessage(g_ReplayManagerHandle, WM_DOWNLOADED_INTRA_REPLAY_PROGRESS,
                      std::make_unique<TAssetIdentifier>(m_DataSerieID.AssetID), 100);
      return;
    }
  }
  if (m_Data.RequestQuoteSerieFromServer(Request)) return LogCalc(where);
  LogCalc(where + " | Not Requested");
  EndRequest(TUpdateType::Full);
}

void TCustomDataSerie::IncreaseRequestPriority(uint32_t a_nRequestPriority) {
  // Lower numbers win, and the value only goes down. It is copied into a request when that is
  // sent, so one already on its way keeps its old priority.
  m_nRequestPriority = std::min(m_nRequestPriority, a_nRequestPriority);
}

void TCustomDataSerie::SetQuoteStart(std::string_view strSender, const TQuoteIdentifier& a_qidStart) {
  if (IsOpen(a_qidStart) || IsNone(a_qidStart)) return;
  // Of several wanted starts the earliest is kept, so that one request covers them all, until
  // CreateSerieValues() uses it up.
  if (!IsNone(m_qidQuoteStart) && m_qidQuoteStart <= a_qidStart) return;
  LogCalc(fmt::format("TCustomDataSerie.SetQuoteStart: {} | {} | Old={} New={}", ToString(), strSender,
                      m_qidQuoteStart.ToString(), a_qidStart.ToString()));
  m_qidQuoteStart = a_qidStart;
}

void TCustomDataSerie::PrepareReplayAction() {
  // The next request then begins no later than the present last item, even if more items come live
  // before it is sent.
  UpdateLastConsistent("TCustomDataSerie.PrepareReplayAction", LastQuoteID());
}

// Only goes back, until the next history; the next request begins there.
void TCustomDataSerie::UpdateLastConsistent(std::string_view strCaller, const TQuoteIdentifier& a_qid) {
  TQuoteIdentifier next = m_qidLastConsistent;
  if (Count() == 0) {
    // An empty series has nothing to connect to, so no begin is kept for it.
    next = TQuoteIdentifier::Empty();
  } else if (IsNone(next) || IsOpen(next) || (!IsOpen(a_qid) && !IsNone(a_qid) && next > a_qid)) {
    // Taken when there is no usable value yet, or when the new one is earlier. With 10:05
    // recorded, 10:02 replaces it and 10:09 does not.
    next = a_qid;
  }
  if (next == m_qidLastConsistent) return;
  LogCalc(fmt::format("TCustomDataSerie.UpdateLastConsistent: {} | {} | {}Old={} New={}", ToString(),
                      strCaller, Count() == 0 ? "Count=0 " : "", m_qidLastConsistent.ToString(),
                      next.ToString()));
  m_qidLastConsistent = next;
}

// ---- Answers

void TCustomDataSerie::AddHistory(std::shared_ptr<TPageDataSerie> lstList,
                                  const DataSerieRequest& a_Request) {
  // Counts and the last identifier are read now, because the list is moved away in the merge. The
  // judgement whether the answer is everything likewise needs the newest item from before it.
  const int32_t received = lstList->Count(), before = m_DataSerie->Count();
  const TQuoteIdentifier last = lstList->LastQuoteID();
  const TQuoteIdentifier& end = a_Request.qidOriginalEnd;  // that of a batch is another one
  const bool isPartial = a_Request.bPartial;
  // Trades come in batches, none of which is everything.
  const bool isEverything = !isPartial && !IsTradeLike() && IsEverything(*lstList, a_Request, LastQuoteID());

  // The request reached across the recorded gap, so the record is dropped. This has to come before
  // AskAgain(), which could otherwise only move the old value back and not set a later one.
  const bool isAboutMissing =
      a_Request.qidBegin <= m_qidLastConsistent && (IsOpen(end) || end >= m_qidLastConsistent);
  LogHistory(fmt::format(" | {} | NewCount={} | Start ", QuoteRangeToString(), received));
  if (isAboutMissing) {
    m_qidLastConsistent = TQuoteIdentifier::Empty();
    LogCalc("TCustomDataSerie.ClearLastConsistent: " + ToString() + " | From=TCustomDataSerie.AddHistory");
  }
  m_qidLastTrade = m_BaseDataSerie ? TQuoteIdentifier::Empty()
                                   : TQuoteIdentifier{a_Request.dtLastTrade, a_Request.nLastTrade};
  // Only a complete answer moves the update date on, and never backwards. An open end counts as up
  // to now, by the replay clock in a replay.
  if (!isPartial) {
    const TQuoteIdentifier now = TQuoteIdentifier::FromDate(GetSynchronizedNow(IsReplay()));
    m_dtLastUpdateDate = std::max(m_dtLastUpdateDate, IsOpen(end) ? now : end);
  }
  // An empty answer also confirms the series if its items came from the server. Items that only
  // came live remain unconfirmed.
  m_bConsistent = received > 0 || (before > 0 && !m_bCreatedLocal);
  m_bUpdating = m_bRequesting = false;
  // Whatever follows now comes live, so the next request will ask with an open begin.
  if (received == 0 && before == 0) m_bCreatedLocal = true;
  // Asking for 100,000 and getting 62,000 shows that the server has no more. SendRequest() sends
  // nothing while this is set.
  m_bMaxCandleRequested = !isPartial && a_Request.nCandles == kMaxHistory && received < kMaxHistory;
  if (m_bMaxCandleRequested) {
    if (TSerieResults* const results = m_Data.SerieResults())
      results->AddQuoteSerieMaxCandleSafe(m_DataSerieID, true);
    LogPerformance(fmt::format("TCustomDataSerie.AddHistory: MaxCandleRequested=True nCandlesRequested={} "
                               "CandlesReceived={}",
                               a_Request.nCandles, received),
                   0, PerformanceLogType::pltCalc);
  }

  bool isMerged = true;
  if (received > 0) {
    isMerged = MergeHistory(std::move(lstList), a_Request, isEverything);
  } else {
    AddEmptyHistory(a_Request, isEverything);
  }
  // After a failed merge the last item of the answer cannot be relied on, so an open identifier is
  // passed and the gap starts at the begin of the request.
  if (isPartial || !isMerged) return AskAgain(a_Request, isMerged ? last : TQuoteIdentifier());
  NotificaDataConsistent();
  // A complete answer without a single day: while m_bHasData is false, RequestSerieValues() ends
  // each request at once.
  if (m_DataSerie->Count() == 0 && m_DataSerieID.Level == TDataSerieLevel::Day) {
    m_bHasData = false;
    LogCalc(fmt::format("TCustomDataSerie.AddHistory: {} | IPO={} HasData=False", ToString(),
                        BoolToText(m_DataSerieID.AssetID.nBolsa == 'B')));
  }
}

// The next request closes the gap that this one has left. Trades come from the newest on, all else from the
// oldest on.
void TCustomDataSerie::AskAgain(const DataSerieRequest& a_Request, const TQuoteIdentifier& last) {
  // Sends nothing itself, but sets where the next request begins. If 9:00 to 17:00 was asked and
  // candles came up to 12:00, it begins at 12:00. Trades came from the 17:00 side, so what is
  // missing begins at 9:00 again.
  const bool hasStart = !IsOpen(last) && !IsTradeLike();
  const TQuoteIdentifier& missing = hasStart ? last : a_Request.qidBegin;
  const TQuoteIdentifier& end = a_Request.qidOriginalEnd;
  if (!IsOpen(missing)) {
    UpdateLastConsistent("TCustomDataSerie.AddHistory", missing);
  } else if (IsOpen(end) || end > FirstQuoteID()) {
    // There is no date to begin from, so the series is treated as local, which makes the next
    // request an open one.
    m_bCreatedLocal = true;  // what is here came live
  }
}

void TCustomDataSerie::LogHistory(const std::string& strStep, int64_t nElapsed) const {
  LogPerformance("TCustomDataSerie.AddHistory: " + ToString() + strStep, nElapsed,
                 PerformanceLogType::pltCalc);
}

void TCustomDataSerie::AddEmptyHistory(const DataSerieRequest& a_Request, bool bClear) {
  // Index of the first changed item. It stays at -1 when nothing changed, and then no full update
  // is sent.
  int32_t changed = -1;
  if (bClear) {
    m_DataSerie->Clear();
    // The copy on the main thread no longer matches an emptied series and has to be made anew.
    m_bClonedToMain = false;
    changed = 0;
  } else if (m_BaseDataSerie && IsDayOrLongerLevel(m_DataSerieID.Level)) {
    changed = RebuildLastCandle();
  }
  NotificaProgress(100);
  if (IsTradeLike())
    TellCursors("NotifyEmptyData", [](ICalcPriceSGDB& cursor) { cursor.NotifyEmptyData(true); });
  if (changed >= 0) {
    NotificaNewData(changed, TUpdateType::Full);
  } else if (m_bInUseByMain && Count() > 0) {
    NotifyMain(Count() - 1, TUpdateType::Added);  // what was held back while this was on its way
  }
  LogCalc(
      fmt::format("TCustomDataSerie.AddHistory: {} | Size={} Added=0{} Save=False Partial={} "
                  "FromChecksum={}",
                  ToString(), m_DataSerie->Count(), QuoteRangeToString(), BoolToText(a_Request.bPartial),
                  BoolToText(a_Request.bFromChecksum)));
}

// From the base item on at which the last candle begins. A period of which the base has nothing stays.
int32_t TCustomDataSerie::RebuildLastCandle() {
  int32_t baseStart = 0;
  if (m_DataSerie->Count() > 0) {
    // Looked up before anything is deleted, so that a failed search leaves the candle in place. If
    // the last candle begins at base item 240, it is dropped and built again from item 240 on. An
    // empty series is built from base item 0.
    if (!m_BaseDataSerie->IndexOf(LastQuoteID(), baseStart)) {
      LogError(
          fmt::format("TCustomDataSerie.AddHistory: {} | Rebuild from from Daily | Could not find "
                      "LastDailyQuote nIndexUpdate= {} Count={}",
                      ToString(), baseStart, m_DataSerie->Count()));
      return -1;
    }
    LogHistory(" | Rebuild from from Daily | Quote=" + LastQuoteID().ToString());
    DeleteFrom(m_DataSerie->Count() - 1);
  }
  return CreateSerieValuesFrom(baseStart);
}

// The answer takes the place of all items of its time. Later ones came live behind it. Older ones stay unless
// it stands alone. False when an item could not be read.
bool TCustomDataSerie::MergeHistory(std::shared_ptr<TPageDataSerie> lstList,
                                    const DataSerieRequest& a_Request, bool bAlone) {
  const int64_t start = HighResNowNs();
  const int32_t received = lstList->Count();
  const TQuoteIdentifier first = lstList->FirstQuoteID(), last = lstList->LastQuoteID();
  // Has to come before the counts and positions below, which deleting would make wrong.
  DeleteFutureItems();
  const int32_t before = m_DataSerie->Count();
  // The first "older" items stay in front, and those from "later" on go behind the answer. With
  // 100 items here and an answer covering positions 60 to 89, older is 60 and later is 90: 30
  // items are replaced and 10 are put back.
  const int32_t older = bAlone ? 0 : PositionFrom(*m_DataSerie, first);
  const int32_t later = EndsSeries(first, last) ? before : PositionFrom(*m_DataSerie, last.Next());
  const auto attempt = [this](const auto& step) {
    return platform::Guard(step, [this] {
      TExceptionObject::SilentException(
          this, fmt::format("TCustomDataSerie.AddHistory {} Count={} | Error={}", ToString(),
                            m_DataSerie->Count(), CurrentExceptionText()));
    });
  };
  const bool isWhole = attempt([&] {
    if (older > 0) {
      // The live items are set aside first, because DeleteFrom() removes everything from the
      // overlap to the end.
      TPageDataSerie live(m_DataSerieID);
      live.AddBatch(*m_DataSerie, later);
      if (older < later)
        LogHistory(
            fmt::format(" | Clear overlap until {0} | Delete={1} = {1}", first.ToString(), later - older));
      DeleteFrom(older);
      m_DataSerie->AddBatch(*lstList, 0, -1, true);
      m_DataSerie->AddBatch(live);
    } else {
      // Nothing stays in front, so the answer itself becomes the series and lstList now holds the
      // old items. The new pages must be given the file path of this series before the later old
      // items are added behind them.
      std::swap(m_DataSerie, lstList);
      m_DataSerie->SetParent(nullptr);
      m_DataSerie->SetPathToFiles(GetFilePath());
      m_DataSerie->AddBatch(*lstList, later, -1, true);
    }
  });
  const std::string period = fmt::format(" | Start={} End={}", first.ToString(), last.ToString());
  LogHistory(older == 0 && later == before ? " | Replace serie | FullHistory=" + BoolToText(bAlone)
             : older == 0 && later == 0    ? " | AddBatch begining"
             : older == 0                  ? " | AddBatch begining partial" + period
             : later == before ? fmt::format(" | AddBatch end{} Count={}={}", period, m_DataSerie->Count(),
                                             older + received)
                               : fmt::format(" | Add new quotes | Count={}", received),
             HighResNowNs() - start);
  m_bCreatedLocal = false;
  const TQuoteIdentifier lastTrade{a_Request.dtLastTrade, a_Request.nLastTrade};
  // Guarded on its own: an error here is logged but does not change the result, which speaks only
  // of the merge itself.
  attempt([&] { RebuildFromBase(lastTrade, last); });

  m_nNeedRefresh = -1;
  NotificaProgress(100);
  // Everything before "older" is unchanged, so listeners can start there.
  NotificaNewData(older, TUpdateType::Full, {}, IsTradeLike());
  LogHistory(fmt::format(" | SizeBefore={} SizeAfter={} Notify={} LastTrade={}{} Save=False Partial={} "
                         "FromChecksum={} FullServer={}",
                         before, m_DataSerie->Count(), older, lastTrade.ToString(), QuoteRangeToString(),
                         BoolToText(a_Request.bPartial), BoolToText(a_Request.bFromChecksum),
                         BoolToText(older == 0 && later == before)),
             HighResNowNs() - start);
  return isWhole;
}

// A replay has gone back behind them. What it plays can be a little ahead of its clock.
void TCustomDataSerie::DeleteFutureItems() {
  constexpr int64_t kAhead = 5;  // s
  const TDateTime now = IsReplay() ? GetSynchronizedNow(true) : 0;
  if (now == 0) return;
  // With the replay clock at 10:00:00, items from 10:00:05 on are deleted. The margin keeps those
  // that were played slightly early.
  DeleteFrom(PositionFrom(*m_DataSerie, TQuoteIdentifier::FromDate(AddSecondsTo(now, kAhead))));
}

// Whether no item here can be later than an answer from the one to the other.
bool TCustomDataSerie::EndsSeries(const TQuoteIdentifier& first, const TQuoteIdentifier& last) {
  // The order of the tests matters: an answer that reaches the newest item ends the series, and
  // one wholly before the first item does not. For trades, later items are then always kept, since
  // they cannot be built again.
  const TQuoteIdentifier newest = LastQuoteID();
  if (last >= newest) return true;
  if (last <= FirstQuoteID()) return false;
  if (IsTradeLike()) return false;
  if (m_BaseDataSerie && first > FirstQuoteID()) return true;  // what follows is built again
  // Numbers count through a session, however the times of bars were rounded.
  const auto sessionStart = [&](TDateTime date) { return m_Data.Asset().GetMarketSession(date).dtStart; };
  // Within one session the number decides even if the time says otherwise. An answer ending at
  // number 812 covers a newest item numbered 810, though its rounded time may be earlier.
  return !IsTimeBasedLevel(m_DataSerieID.Level) && last.nQuoteNumber >= newest.nQuoteNumber &&
         sessionStart(last.dtDate) == sessionStart(newest.dtDate);
}

// What the base series got after the server had answered.
void TCustomDataSerie::RebuildFromBase(const TQuoteIdentifier& lastTrade, const TQuoteIdentifier& last) {
  const int32_t baseCount = m_BaseDataSerie ? m_BaseDataSerie->Count() : 0;
  // Trades are added only if the answer forms the end of the series; with live items behind it
  // they would be appended in the wrong place.
  if (baseCount > 0 && lastTrade.dtDate > 0 && last == LastQuoteID()) {
    // The base is continued after the last trade that the server counted. If that is item 497 of
    // 500, items 498 and 499 are added, and none is counted twice.
    int32_t index = -1;
    if (!m_BaseDataSerie->IndexOf(lastTrade, index)) m_qidLastTrade = lastTrade;
    LogHistory(fmt::format(" | Rebuild from from Trade | Index={}/{}", index + 1, baseCount));
    while (++index < baseCount) CreateSerieValuesAddTrade(index);
  } else if (m_BaseDataSerie && IsDayOrLongerLevel(m_DataSerieID.Level)) {
    RebuildLastCandle();
  } else {
    m_qidLastTrade = lastTrade;
    LogHistory(" | Rebuild config only");
  }
}

// ---- Checksums

// No series has itself checked: ComputeChecksum() of its owner does that. The log says whether it could be.
void TCustomDataSerie::RequestCheckSum() const {
  const TCalcAsset& asset = m_Data.Asset();
  const uint8_t exchange = m_DataSerieID.AssetID.nBolsa;
  const TDataSerieLevel level = m_DataSerieID.Level;
  const bool isChecked = level != TDataSerieLevel::Volume && level != TDataSerieLevel::BookMap &&
                         level != kNoSerieLevel && !m_DataSerieID.IsTradeSerie();
  LogCalc(fmt::format(
      "TCustomDataSerie.RequestCheckSum: {} | Not Requested | HasItems={} IsReplay={} "
      "IsValidAsset={} IsValidExchange={} IsValidSerie={}",
      ToString(), BoolToText(m_DataSerie->Count() > 0), BoolToText(IsReplay()), BoolToText(asset.IsValid()),
      BoolToText(exchange != 'O' && exchange != 'K'), BoolToText(isChecked)));
}

void TCustomDataSerie::AddSerieChecksum(const std::vector<std::shared_ptr<TPageDataSerie>>& lstQuotes,
                                        const std::vector<TQuoteIdentifier>& lstDates) {
  const int64_t start = HighResNowNs();
  // Pages and dates belong together by index, so days without a partner are left out.
  const size_t days = std::min(lstQuotes.size(), lstDates.size());
  int32_t first = -1;
  if (HasFileForEachDay(m_DataSerieID) || IsDayOrLongerLevel(m_DataSerieID.Level)) {
    first = m_DataSerie->ReloadFile(lstQuotes, lstDates);
  } else {
    for (size_t day = 0; day < days; ++day) {
      const auto midnight = TQuoteIdentifier::FromDate(DatePartOf(lstDates[day].dtDate));
      // Taken before the day is replaced, since replacing it can shift the items. The days need
      // not be in order: if they start at 400 and 250, the update is sent from 250.
      const int32_t position = PositionFrom(*m_DataSerie, midnight);
      m_DataSerie->ReplaceDay(*lstQuotes[day], lstDates[day]);
      first = first < 0 ? position : std::min(first, position);
    }
  }
  if (m_DataSerie->Count() == 0) m_bClonedToMain = false;
  m_bConsistent = true;
  if (first >= 0) NotificaNewData(first, TUpdateType::Full);
  LogPerformance(fmt::format("TCustomDataSerie.AddSerieChecksum: {} | Notify={}/{}", ToString(), first,
                             m_DataSerie->Count()),
                 HighResNowNs() - start, PerformanceLogType::pltCalc);
  // Counts one failure per call, however many days were replaced; their number goes into the
  // statistic.
  ++DataserieChecksumFAIL;
  SendStatistic(TStatisticType::stChecksum, ToString(), "incorrect", std::to_string(days));
  if (m_DataSerieID.IsDailySerie()) m_Data.Asset().GetQuote().UpdateHistory();
}

}  // namespace kestro
