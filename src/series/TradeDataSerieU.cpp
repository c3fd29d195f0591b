#include "series/TradeDataSerieU.h"

#include <fmt/format.h>

#include <map>
#include <string>
#include <utility>
#include <variant>

#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "dataload/SerieResultsU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"

namespace kestro {

// ---- Trades

void TTradeDataSerie::ClearSerieFiles() {
  const int64_t start = HighResNowNs();
  const std::vector<TDateTime> deleted = DeleteSerieFiles();
  if (deleted.empty()) return;
  const std::string last = DateToLogString(deleted.back()), count = std::to_string(deleted.size());
  LogPerformance(
      fmt::format("TTradeDataSerie.TrimSerie: {} | Deleted {} files, up to {}", ToString(), count, last),
      HighResNowNs() - start, PerformanceLogType::pltCalc);
  SendStatistic(TStatisticType::stTrimSerie, ToString(), last, count);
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
  if (received > 0 && !a_Request.bPartial && !a_Request.bFromChecksum) RequestCheckSum();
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
  if (!isGiven(begin))
    begin = TQuoteIdentifier::FromDate(DatePartOf(m_Data.Asset().GetMarketSession(now).dtStart));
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
