/*
 * Joins live trades and price actions with the history that the server sends. For trades,
 * TrimSerie drops old files and opens the series on the rest, AddQuotes takes in what arrives
 * live, and CreateSerieValues asks for the stretch before the first live quote. Answers come back
 * through AddHistory, whose shared part calls BeforeHistory and AfterWholeHistory around the base
 * class and may then ask for a checksum. m_qidLastConsistent marks the last quote before a gap,
 * and SaveWhole writes nothing while it is set.
 */
#include "series/TradeDataSerieU.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <map>
#include <string>
#include <utility>
#include <variant>

#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "dataload/SerieResultsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "pages/DataSerieFolderU.h"
#include "reference/CustomAfterDateManagerU.h"

namespace kestro {
namespace {

bool IsGiven(const TQuoteIdentifier& id) { return id.dtDate != kNoQuoteDate && !IsEmptyDate(id.dtDate); }

// What the log calls the way in which an answer joins the series.
std::string_view WayOf(TPageDataSerie& serie, TPageDataSerie& answer) {
  // The two empty cases come first, so that ids are compared only when both sides have quotes. For
  // a series that starts at 10:00, an answer from 09:00 to 10:00 is "Insert - AddBatch", one from
  // 09:00 to 10:30 is "Insert with Overlap", and one from 10:00 to 11:00 is "2".
  if (answer.Count() == 0) return "No History";
  if (serie.Count() == 0) return "Empty Serie";
  if (answer.LastQuoteID() <= serie.FirstQuoteID()) return "Insert - AddBatch";
  return answer.FirstQuoteID() < serie.FirstQuoteID() ? "Insert with Overlap" : "2";
}

}  // namespace

void TTradeLikeDataSerie::AddHistory(std::shared_ptr<TPageDataSerie> lstList,
                                     const DataSerieRequest& a_Request) {
  const int64_t start = HighResNowNs();
  // Sizes and way are taken now, since the base call below takes over lstList and changes the
  // series.
  const int32_t received = lstList->Count(), before = m_DataSerie->Count();
  const std::string_view way = WayOf(*m_DataSerie, *lstList);
  if (received > 0) {
    const TQuoteIdentifier first = lstList->FirstQuoteID();
    LogKestro(fmt::format("{}.AddHistory: {} |      Start | Count={} DateIni={} DateFim={} FirstTrade={}",
                          ClassName(this), ToString(), received, first.ToString(),
                          lstList->LastQuoteID().ToString(), m_qidFirstQuote.ToString()));
    // Runs before the quotes are joined, because an override may put another series in place of
    // m_DataSerie.
    BeforeHistory(first);
  }
  TCustomDataSerie::AddHistory(std::move(lstList), a_Request);
  LogPerformance(
      fmt::format("{}.AddHistory: {} |        End | Way={} Size={} Added={} New:{} | Last Consistent: {}",
                  ClassName(this), ToString(), way, m_DataSerie->Count(), m_DataSerie->Count() - before,
                  received, m_qidLastConsistent.ToString()),
      HighResNowNs() - start, PerformanceLogType::pltCalc);
  const bool isWhole = received > 0 && !a_Request.bPartial;
  if (isWhole) AfterWholeHistory();
  m_DataSerie->ReleaseMemory();
  // An answer that a checksum brought about does not ask for another one, which could go on
  // without end.
  if (isWhole && !a_Request.bFromChecksum) RequestCheckSum();
}

// ---- Trades

TTradeDataSerie::~TTradeDataSerie() {
  SaveWhole();  // a trade that was taken back since the last time is not to come again
}

// The series begins with the trades that earlier runs have left, as far as they are worth keeping.
void TTradeDataSerie::TrimSerie() {
  if (IsReplay()) return;
  CallReported(this, "TTradeDataSerie.TrimSerie: " + ToString() + " | ", [this] {
    const int64_t start = HighResNowNs();
    // The files go before the series is opened on the same path, so that it does not start from
    // days about to be deleted. GetFirstDayToKeep also sets m_DaysToRequest, logged at the end.
    const std::vector<TDateTime> deleted = DeleteSerieFiles(GetFirstDayToKeep());
    if (!deleted.empty()) {
      const std::string last = DateToLogString(deleted.back()), count = std::to_string(deleted.size());
      LogPerformance(
          fmt::format("TTradeDataSerie.TrimSerie: {} | Deleted {} files, up to {}", ToString(), count, last),
          HighResNowNs() - start, PerformanceLogType::pltCalc);
      SendStatistic(TStatisticType::stTrimSerie, ToString(), last, count);
    }
    m_DataSerie = std::make_shared<TPageDataSerie>(m_DataSerieID, GetFilePath());
    UpdateLastConsistent("TCustomDataSerie.Create", LastQuoteID());
    if (!IsEmptyDate(m_qidLastConsistent.dtDate)) return;
    SilentExceptionText(
        fmt::format("TTradeDataSerie: {} | Bad serie Create | DataSerie.Count={} LastConsistent={}",
                    ToString(), m_DataSerie->Count(), m_qidLastConsistent.ToString()));
    m_DataSerie->Clear();
    m_qidLastConsistent = TQuoteIdentifier::Empty();
  });
  if (m_DaysToRequest != 0)
    LogKestro(fmt::format("TTradeDataSerie.Create: {} | DaysToRequest={}", ToString(), m_DaysToRequest));
}

// What nobody reads any more goes two days at a time while the series is in use, and whole once it was left
// alone for longer than its readers looked back.
TDateTime TTradeDataSerie::GetFirstDayToKeep() {
  constexpr int32_t kFew = 5, kMostDays = 10;
  const auto files = TDataSerieFolder{.DataSerieID = m_DataSerieID, .strPathToFiles = GetFilePath()}.Files();
  if (files.empty()) return 0;
  const TDateTime oldest = files.front().first, newest = files.back().first, now = GetSynchronizedNow();
  const uint8_t exchange = m_DataSerieID.AssetID.nBolsa;
  const std::string& ticker = m_DataSerieID.AssetID.strTicker;
  TCustomAfterDateManager& days = m_Data.AfterDateManager();
  const std::optional<TDateTime> read = TPageDataSerie::EarliestAccessedDate(m_DataSerieID);
  const int32_t missed = days.WorkingDaysBetween(exchange, newest, now, ticker) - 1;
  bool isKept = newest >= DatePartOf(days.GetStartDateForTrades(m_DataSerieID.AssetID, now));
  // After two or more missed working days the depth of reading decides. Depth 8 and missed 3 give
  // min(8, 3, 10) = 3 days to request, and recent files stay. With missed 12 it is 8 days and all
  // files go. With depth 5 or less they go too, and m_DaysToRequest is left alone.
  if (missed >= 2 && read) {
    const int32_t depth = days.WorkingDaysBetween(exchange, *read, newest, ticker);
    if (depth > kFew) m_DaysToRequest = std::min({depth, missed, kMostDays});
    isKept &= depth > kFew && missed <= depth;
  }
  if (!isKept) return std::numeric_limits<TDateTime>::infinity();
  // Without a recorded read, 0 keeps all files; after missed days, whatever lies before the
  // earliest read goes at once.
  if (!read || missed >= 2) return read.value_or(0);
  // With files from Monday on and an earliest read on Friday, Wednesday is the first day kept. Had
  // that read been on Tuesday, only Monday would go.
  return std::min(*read, days.IncWorkingDays(exchange, oldest, 2, ticker));
}

// A gap would never be closed: the next run asks for what follows the last trade.
void TTradeDataSerie::SaveWhole() {
  // m_bStored needs a whole history outside a replay; any date but kNoQuoteDate in
  // m_qidLastConsistent tells of a gap.
  if (m_bStored && m_qidLastConsistent.dtDate == kNoQuoteDate) m_DataSerie->SaveToFile();
}

// After the night the server begins with the last trade of the day before.
bool TTradeDataSerie::IsTooEarly(TDateTime date) const {
  if (m_DataSerie->Count() > 0 || IsReplay()) return false;
  const TDateTime now = GetSynchronizedNow();
  const TMarketSession session = m_Data.Asset().GetMarketSession(now);
  if (CompareDateTimeMs(date, session.dtStart) >= 0) return false;
  LogPerformance(
      fmt::format("TTradeDataSerie.AddQuotes: IgnoreSubscribeTrade: {} Date: {} ServerClock:{} Session:{}",
                  ToString(), DateTimeMsToLogString(date), DateTimeMsToLogString(now), session.ToString()),
      0, PerformanceLogType::pltCalc);
  return true;
}

bool TTradeDataSerie::ShouldRequestOnFirstTrade() const {
  if (m_qidFirstQuote.dtDate != kNoQuoteDate) return false;
  return m_DataSerie->Count() == 0 || IsGiven(m_qidLastConsistent) ||
         (IsReplay() && m_bRequestFromReplayAction);
}

bool TTradeDataSerie::AddTrade(const IntraSignal& trade, bool bAtualiza) {
  // The count is read before AddQuote runs, as declarators are evaluated from left to right. With
  // 10 quotes, position 10 is an append and 9 with an unchanged count is "Edit Last"; position 4
  // is "Insert" if the count grew to 11, else "Edit Middle". A negative position counts as not
  // appended.
  const int32_t before = m_DataSerie->Count(), position = AddQuote(&trade, bAtualiza);
  if (position < 0 || position == before || m_nSendStatitic == 0) return position == before;
  --m_nSendStatitic;
  const std::string_view change = m_DataSerie->Count() > before ? "Insert"
                                  : position == before - 1      ? "Edit Last"
                                                                : "Edit Middle";
  SendStatistic(TStatisticType::stEditInsertTrade, change, m_DataSerieID.AssetID.ToString());
  return false;
}

void TTradeDataSerie::AddQuotes(const TSerieSignals& Signals) {
  constexpr int64_t kSlow = 500'000'000, kSlowHandOver = 1'000'000'000;  // ns
  const int64_t start = HighResNowNs();
  if (Signals.TimeStamp.bTracking && start - Signals.TimeStamp.nTimeStampLumeranSent > kSlowHandOver) {
    LogPerformance("DelayBetweenThreads Calc Quote : " + m_DataSerieID.AssetID.ToString(),
                   start - Signals.TimeStamp.nTimeStampLumeranSent, PerformanceLogType::pltThreads);
  }
  // In a burst AddQuote and DeleteQuote get false for each signal, and NotifyNeedRefresh runs once
  // after the loop.
  const bool isOne = Signals.lstSignals.size() == 1;
  int32_t appended = 0, merged = 0, deleted = 0;
  std::map<TQuoteType, int32_t> discarded;
  for (const TSerieSignal& signal : Signals.lstSignals) {
    const auto* const trade = std::get_if<IntraSignal>(&signal.Value);
    const auto* const cancel = std::get_if<TradeCancel>(&signal.Value);
    if (!trade && !cancel) {
      ++discarded[signal.QuoteType()];
      continue;
    }
    // True once, until the flag is cleared elsewhere. Signals of other types have left the loop
    // body before this and do not use it up, but a cancel does.
    const bool isFirst = !std::exchange(m_bFirstQuoteReceived, true);
    if (isFirst && ShouldRequestOnFirstTrade()) {
      LogKestro(fmt::format("TTradeDataSerie.AddQuotes: {} | First Trade Subscribe | Quote={}", ToString(),
                            signal.QuoteID().ToString()));
    }
    if (cancel) {
      ++deleted;
      DeleteQuote(signal.QuoteID(), isOne);
    } else if (!isFirst || !IsTooEarly(trade->dtDate)) {
      // Only a first trade is tested against the session, and one refused there is in neither
      // counter. The conditional yields the counter itself, so exactly one of the two grows.
      ++(AddTrade(*trade, isOne) ? appended : merged);
    }
  }
  const int64_t filled = HighResNowNs();
  RemoveSubscribeTimeout();
  NotifyNeedRefresh();
  for (const auto& [type, count] : discarded) {
    LogError(fmt::format("TTradeDataSerie.AddQuotes: {} | Type={} Discarded={}", ToString(),
                         QuoteTypeToString(type), count));
  }
  if (const int64_t elapsed = HighResNowNs() - start; elapsed >= kSlow) {
    LogPerformance(
        fmt::format("TTradeDataSerie.AddQuotes: {} | Count={} BurstCount={} NonBurstAddCount={} "
                    "NonBurstDelCount={} DelayFill={}",
                    ToString(), appended + merged + deleted, appended, merged, deleted, filled - start),
        elapsed, PerformanceLogType::pltCalc);
  }
}

void TTradeDataSerie::AddHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request) {
  SendStatistic(TStatisticType::stTradeHistoryRequest, m_DataSerieID.AssetID.ToString(),
                std::to_string(lstList->Count()));
  TTradeLikeDataSerie::AddHistory(std::move(lstList), a_Request);
}

void TTradeDataSerie::AfterWholeHistory() {
  // Must precede SaveWhole, which tests it; in a replay it stays false and nothing is written.
  m_bStored = !IsReplay();
  SaveWhole();
}

void TTradeDataSerie::ReloadSerie() {
  m_bStored = false;  // until the server has sent what is missing
  TCustomDataSerie::ReloadSerie();
}

void TTradeDataSerie::CreateSerieValues() {
  const TQuoteIdentifier begin = GetSerieRequestBeginDate();
  // An empty series whose first live quote came at 10:30 asks for the time from midnight of that
  // day up to that quote. When nothing lies between, the cursors are told at once.
  if (m_qidFirstQuote.dtDate != kNoQuoteDate && begin < m_qidFirstQuote) {
    RequestSerieValues(begin, m_qidFirstQuote, 0);
  } else {
    NotifyEmptyData();
  }
  // Cleared only now, because GetSerieRequestBeginDate reads it; an earlier start holds for one
  // call.
  m_qidQuoteStart = TQuoteIdentifier::Empty();
}

void TTradeDataSerie::CreateSerieValues(const TQuoteIdentifier& a_qidEnd) {
  m_qidFirstQuote = a_qidEnd;
  CreateSerieValues();
}

TQuoteIdentifier TTradeDataSerie::GetSerieRequestBeginDate() {
  const TDateTime now = GetSynchronizedNow(IsReplay());
  TQuoteIdentifier begin;
  // The first start that is given wins: the gap or the last quote of a filled series, then the day
  // of the first live quote, then m_DaysToRequest sessions back. In a replay the clock can stand
  // before the stored quotes, which are then no guide.
  if (m_DataSerie->Count() > 0 && now > FirstQuoteID().dtDate)
    begin = IsGiven(m_qidLastConsistent) ? m_qidLastConsistent : LastQuoteID();
  if (!IsGiven(begin) && IsGiven(m_qidFirstQuote))
    begin = TQuoteIdentifier::FromDate(DatePartOf(m_qidFirstQuote.dtDate));
  if (!IsGiven(begin)) {
    const TMarketSession session = m_Data.Asset().GetMarketSession(now);
    begin = TQuoteIdentifier::FromDate(DatePartOf(m_Data.AfterDateManager().IncSessions(
        m_Data.Asset().Bolsa(), session.dtStart, -m_DaysToRequest, m_Data.Asset().Ticker())));
  }
  return IsGiven(m_qidQuoteStart) && m_qidQuoteStart < begin ? m_qidQuoteStart : begin;
}

void TTradeDataSerie::NotifyEmptyData() {
  m_bConsistent = !m_bRequesting;
  m_bUpdating = false;
  NotificaProgress(100);
  TellCursors("NotifyEmptyData", [](ICalcPriceSGDB& cursor) { cursor.NotifyEmptyData(false); });
  LogKestro("TTradeDataSerie.NotifyEmptyData: " + ToString());
}

void TTradeDataSerie::PrepareReplayAction() {
  TCustomDataSerie::PrepareReplayAction();
  // A first quote left from before would make ShouldRequestOnFirstTrade answer no, whatever the
  // flag below says.
  m_qidFirstQuote = TQuoteIdentifier::Empty();
  m_bRequestFromReplayAction = true;
}

void TTradeDataSerie::ResetDataSerieState() {
  TCustomDataSerie::ResetDataSerieState();
  m_bRequestFromReplayAction = false;
}

// ---- Price actions

bool TPriceActionDataSerie::IsHistoryExpected(const DataSerieRequest& a_Request) const {
  // With a begin, the request must reach back before the series; without one, an end or a number
  // of candles will do.
  if (!IsEmptyDate(a_Request.qidBegin.dtDate)) return a_Request.qidBegin < FirstQuoteID();
  return !IsEmptyDate(a_Request.qidEnd.dtDate) || a_Request.nCandles > 0;
}

// What is older would stay behind a gap.
void TPriceActionDataSerie::BeforeHistory(const TQuoteIdentifier& qidFirst) {
  constexpr int64_t kGap = 2;  // days
  // The series stays as it is when there is no gap, when the answer reaches back to the last
  // consistent quote, when it begins no later than the series, or when the gap is under two whole
  // days. From Monday 10:00 to Thursday 11:00 is three, so the older part goes.
  if (m_qidLastConsistent.dtDate == kNoQuoteDate || m_qidLastConsistent >= qidFirst ||
      qidFirst <= FirstQuoteID() || WholeDaysBetween(m_qidLastConsistent.dtDate, qidFirst.dtDate) < kGap)
    return;
  LogCalc(fmt::format("TPriceActionDataSerie.AddHistory: {} |    Replace | LastConsistent={} StartRemote={}",
                      ToString(), m_qidLastConsistent.ToString(), qidFirst.ToString()));
  int32_t position = -1;
  // On a miss, position is that of the last quote before qidFirst, so the copy starts one further:
  // at 41 if that quote is 40.
  const bool found = m_DataSerie->Find(qidFirst.dtDate, qidFirst.nQuoteNumber, position);
  auto later = std::make_shared<TPageDataSerie>(m_DataSerieID, GetFilePath(), nullptr, true);
  later->AddBatch(*m_DataSerie, found ? position : position + 1);
  m_DataSerie = std::move(later);
}

void TPriceActionDataSerie::AddHistory(std::shared_ptr<TPageDataSerie> lstList,
                                       const DataSerieRequest& a_Request) {
  // For an empty series, an empty answer about today may only mean that nothing has been traded
  // yet.
  const bool isToday = DatePartOf(a_Request.qidBegin.dtDate) >= DatePartOf(GetSynchronizedNow(IsReplay()));
  // Worked out before the base call, which takes lstList and fills the series. History has ended
  // when older quotes were asked for and the answer holds none, or just the one with which the
  // series already starts.
  const bool isAll =
      !a_Request.bPartial && ((m_DataSerie->Count() == 0 && !isToday) || IsHistoryExpected(a_Request)) &&
      (lstList->Count() == 0 || (lstList->Count() == 1 && lstList->FirstQuoteID() == FirstQuoteID()));
  TTradeLikeDataSerie::AddHistory(std::move(lstList), a_Request);
  TSerieResults* const results = m_Data.SerieResults();
  if (isAll && results) results->NotifyNoMoreHistory(m_DataSerieID);
}

}  // namespace kestro
