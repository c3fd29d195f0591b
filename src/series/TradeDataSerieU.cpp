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

// ---- Trades

TTradeDataSerie::~TTradeDataSerie() {
  SaveWhole();  // a trade that was taken back since the last time is not to come again
}

// The series begins with the trades that earlier runs have left, as far as they are worth keeping.
void TTradeDataSerie::TrimSerie() {
  if (IsReplay()) return;
  CallReported(this, "TTradeDataSerie.TrimSerie: " + ToString() + " | ", [this] {
    const int64_t start = HighResNowNs();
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
  if (missed >= 2 && read) {
    const int32_t depth = days.WorkingDaysBetween(exchange, *read, newest, ticker);
    if (depth > kFew) m_DaysToRequest = std::min({depth, missed, kMostDays});
    isKept &= depth > kFew && missed <= depth;
  }
  if (!isKept) return std::numeric_limits<TDateTime>::infinity();
  if (!read || missed >= 2) return read.value_or(0);
  return std::min(*read, days.IncWorkingDays(exchange, oldest, 2, ticker));
}

// A gap would never be closed: the next run asks for what follows the last trade.
void TTradeDataSerie::SaveWhole() {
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

void TTradeDataSerie::AddTrade(const IntraSignal& trade, bool bAtualiza) {
  const int32_t before = m_DataSerie->Count(), position = AddQuote(&trade, bAtualiza);
  if (position < 0 || position == before || m_nSendStatitic == 0) return;
  --m_nSendStatitic;
  const std::string_view change = m_DataSerie->Count() > before ? "Insert"
                                  : position == before - 1      ? "Edit Last"
                                                                : "Edit Middle";
  SendStatistic(TStatisticType::stEditInsertTrade, change, m_DataSerieID.AssetID.ToString());
}

void TTradeDataSerie::AddQuotes(const TSerieSignals& Signals) {
  constexpr int64_t kSlow = 500'000'000, kSlowHandOver = 1'000'000'000;  // ns
  const int64_t start = HighResNowNs();
  if (Signals.TimeStamp.bTracking && start - Signals.TimeStamp.nTimeStampLumeranSent > kSlowHandOver) {
    LogPerformance("DelayBetweenThreads Calc Quote : " + m_DataSerieID.AssetID.ToString(),
                   start - Signals.TimeStamp.nTimeStampLumeranSent, PerformanceLogType::pltThreads);
  }
  const bool isOne = Signals.lstSignals.size() == 1;
  std::map<TQuoteType, int32_t> discarded;
  for (const TSerieSignal& signal : Signals.lstSignals) {
    const auto* const trade = std::get_if<IntraSignal>(&signal.Value);
    const auto* const cancel = std::get_if<TradeCancel>(&signal.Value);
    if (!trade && !cancel) {
      ++discarded[signal.QuoteType()];
      continue;
    }
    const bool isFirst = !std::exchange(m_bFirstQuoteReceived, true);
    if (isFirst) {
      LogKestro(fmt::format("TTradeDataSerie.AddQuotes: {} | First Trade Subscribe | Quote={}", ToString(),
                            signal.QuoteID().ToString()));
    }
    if (cancel) {
      DeleteQuote(signal.QuoteID(), isOne);
    } else if (!isFirst || !IsTooEarly(trade->dtDate)) {
      AddTrade(*trade, isOne);
    }
  }
  RemoveSubscribeTimeout();
  NotifyNeedRefresh();
  for (const auto& [type, count] : discarded) {
    LogError(fmt::format("TTradeDataSerie.AddQuotes: {} | Type={} Discarded={}", ToString(),
                         QuoteTypeToString(type), count));
  }
  if (const int64_t elapsed = HighResNowNs() - start; elapsed >= kSlow) {
    LogPerformance(
        fmt::format("TTradeDataSerie.AddQuotes: {} | Count={}", ToString(), Signals.lstSignals.size()),
        elapsed, PerformanceLogType::pltCalc);
  }
}

void TTradeDataSerie::AddHistory(std::shared_ptr<TPageDataSerie> lstList, const DataSerieRequest& a_Request) {
  const int32_t received = lstList->Count();
  SendStatistic(TStatisticType::stTradeHistoryRequest, m_DataSerieID.AssetID.ToString(),
                std::to_string(received));
  if (received > 0) {
    LogKestro(
        fmt::format("TTradeDataSerie.AddHistory: {} |      Start | Count={} DateIni={} DateFim={} "
                    "FirstTrade={}",
                    ToString(), received, lstList->FirstQuoteID().ToString(),
                    lstList->LastQuoteID().ToString(), m_qidFirstQuote.ToString()));
  }
  TCustomDataSerie::AddHistory(std::move(lstList), a_Request);
  if (received == 0 || a_Request.bPartial) return;
  m_bStored = !IsReplay();
  SaveWhole();
  m_DataSerie->ReleaseMemory();
  if (!a_Request.bFromChecksum) RequestCheckSum();
}

void TTradeDataSerie::ReloadSerie() {
  m_bStored = false;  // until the server has sent what is missing
  TCustomDataSerie::ReloadSerie();
}

void TTradeDataSerie::CreateSerieValues() {
  const TQuoteIdentifier begin = GetSerieRequestBeginDate();
  if (m_qidFirstQuote.dtDate != kNoQuoteDate && begin < m_qidFirstQuote) {
    RequestSerieValues(begin, m_qidFirstQuote, 0);
  } else {
    NotifyEmptyData();
  }
  m_qidQuoteStart = TQuoteIdentifier::Empty();
}

void TTradeDataSerie::CreateSerieValues(const TQuoteIdentifier& a_qidEnd) {
  m_qidFirstQuote = a_qidEnd;
  CreateSerieValues();
}

TQuoteIdentifier TTradeDataSerie::GetSerieRequestBeginDate() {
  const auto isGiven = [](const TQuoteIdentifier& id) {
    return id.dtDate != kNoQuoteDate && !IsEmptyDate(id.dtDate);
  };
  const TDateTime now = GetSynchronizedNow(IsReplay());
  TQuoteIdentifier begin;
  if (m_DataSerie->Count() > 0 && now > FirstQuoteID().dtDate)
    begin = isGiven(m_qidLastConsistent) ? m_qidLastConsistent : LastQuoteID();
  if (!isGiven(begin) && isGiven(m_qidFirstQuote))
    begin = TQuoteIdentifier::FromDate(DatePartOf(m_qidFirstQuote.dtDate));
  if (!isGiven(begin)) {
    const TMarketSession session = m_Data.Asset().GetMarketSession(now);
    begin = TQuoteIdentifier::FromDate(DatePartOf(m_Data.AfterDateManager().IncSessions(
        m_Data.Asset().Bolsa(), session.dtStart, -m_DaysToRequest, m_Data.Asset().Ticker())));
  }
  return isGiven(m_qidQuoteStart) && m_qidQuoteStart < begin ? m_qidQuoteStart : begin;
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
  m_qidFirstQuote = TQuoteIdentifier::Empty();
  m_bRequestFromReplayAction = true;
}

void TTradeDataSerie::ResetDataSerieState() {
  TCustomDataSerie::ResetDataSerieState();
  m_bRequestFromReplayAction = false;
}

// ---- Price actions

bool TPriceActionDataSerie::IsHistoryExpected(const DataSerieRequest& a_Request) const {
  if (!IsEmptyDate(a_Request.qidBegin.dtDate)) return a_Request.qidBegin < FirstQuoteID();
  return !IsEmptyDate(a_Request.qidEnd.dtDate) || a_Request.nCandles > 0;
}

void TPriceActionDataSerie::AddHistory(std::shared_ptr<TPageDataSerie> lstList,
                                       const DataSerieRequest& a_Request) {
  constexpr int64_t kGap = 2;  // days
  const bool isToday = DatePartOf(a_Request.qidBegin.dtDate) >= DatePartOf(GetSynchronizedNow(IsReplay()));
  const TQuoteIdentifier first = lstList->FirstQuoteID();
  const bool isAll = !a_Request.bPartial &&
                     ((m_DataSerie->Count() == 0 && !isToday) || IsHistoryExpected(a_Request)) &&
                     (lstList->Count() == 0 || (lstList->Count() == 1 && first == FirstQuoteID()));
  if (lstList->Count() > 0 && m_qidLastConsistent.dtDate != kNoQuoteDate && m_qidLastConsistent < first &&
      first > FirstQuoteID() && WholeDaysBetween(m_qidLastConsistent.dtDate, first.dtDate) >= kGap) {
    // What is older would stay behind a gap.
    LogCalc(
        fmt::format("TPriceActionDataSerie.AddHistory: {} |    Replace | LastConsistent={} StartRemote={}",
                    ToString(), m_qidLastConsistent.ToString(), first.ToString()));
    int32_t position = -1;
    const bool found = m_DataSerie->Find(first.dtDate, first.nQuoteNumber, position);
    auto later = std::make_shared<TPageDataSerie>(m_DataSerieID, GetFilePath(), nullptr, true);
    later->AddBatch(*m_DataSerie, found ? position : position + 1);
    m_DataSerie = std::move(later);
  }
  TCustomDataSerie::AddHistory(std::move(lstList), a_Request);
  m_DataSerie->ReleaseMemory();
  TSerieResults* const results = m_Data.SerieResults();
  if (isAll && results) results->NotifyNoMoreHistory(m_DataSerieID);
}

}  // namespace kestro
