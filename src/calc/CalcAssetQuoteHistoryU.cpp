// What the quote of an asset takes from the daily series, where the library keeps series.
#include <utility>

#include "calc/CalcAssetQuoteU.h"
#include "calc/CalcAssetU.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogU.h"
#include "records/RecordText.h"
#include "reference/TimeZoneManagerU.h"

namespace kestro {
namespace {

// The close of the day, or of the last one before it.
double DailyCloseAt(const ICalcData& data, TDateTime date) {
  // Walks back from the newest bar, so the first one dated on or before the date is the nearest.
  // With bars of the 3rd, 4th and 7th, the 6th gives the close of the 4th.
  for (int32_t index = data.DailyCount() - 1; index >= 0; --index) {
    const QuoteMarkRec quote = data.GetDailyQuote(index).Quote;
    if (quote.dtDate <= date) return quote.dClose;
    // The date lies before the whole series: the open of the oldest bar stands in for a close. An
    // empty series never gets here and gives 0.
    if (index == 0) return quote.dOpen;
  }
  return 0;
}

}  // namespace

void TCalcAssetQuote::InitializeData() {
  if (const ICalcData* const data = m_Parent.Data()) {
    // TakeLastDay fills these only when there are two bars or more, so with fewer they must not
    // keep values from an earlier call.
    m_Closes.dLastDayClose = m_Closes.dAdjustedLastDayClose = m_Day.curAjusteAnterior = 0;
    if (data->DailyCount() > 0) TakeLastDay(*data);
  }
  SendQuote();
  SendCloses();
}

// Needs at least one bar, which InitializeData checks. It leaves the sending to the caller.
void TCalcAssetQuote::TakeLastDay(const ICalcData& data) {
  const int32_t count = data.DailyCount();
  const ICalcData::TDailyBar last = data.GetDailyQuote(count - 1);
  const TMarketSession session = m_Parent.GetMarketSession(last.Quote.dtDate);
  const TQuoteIdentifier trade = data.LastTradeID(), day = TQuoteIdentifier::FromDate(last.Quote.dtDate);
  // The last trade gives the exact time within the day of the last bar. Without one in that
  // session the date of the bar has to do, unless the current quote is already later.
  if (trade.dtDate != 0 && session.Contains(trade.dtDate)) {
    RefreshMarketTime(trade);
  } else {
    RefreshMarketTime(std::max(m_qidQuoteID, day));
  }
  TakeDay(last.Quote);
  m_Day.curAjuste = last.Quote.sAjuste;

  if (count > 1) {
    const TDateTime lastSession = m_Day.qidLastSession.dtDate;
    // ApplyLastClose can move qidLastSession past the session of the quote, which tells that the
    // day of the last bar has ended. Its own close is then the last one; otherwise it is that of
    // the bar before. A replay that stands at or before the start of its session counts the last
    // bar as ended too.
    const bool isOver = CompareDateTimeMs(lastSession, m_MarketSession.dtEndAfter) >= 0 ||
                        (m_Parent.IsReplay() && CompareDateTimeMs(lastSession, m_MarketSession.dtStart) <= 0);
    const ICalcData::TDailyBar before = isOver ? last : data.GetDailyQuote(count - 2);
    m_Closes.dLastDayClose = before.Raw.dClose;
    m_Closes.dAdjustedLastDayClose = before.Quote.dClose;
    m_Day.curAjusteAnterior = before.Quote.sAjuste;
    const std::string when =
        isOver ? " " + DateToLogString(lastSession) + " " + DateToLogString(m_MarketSession.dtEndAfter) : "";
    LogPerformance(RecordText("TCalcAssetQuote.InitializeData", isOver ? 1 : 2, ": ", Key(),
                              " LastClose:", before.Raw.dClose, " ALastClose:", before.Quote.dClose, when),
                   0, PerformanceLogType::pltCalc);
  }
  // Comes after the day closes are set, because TakeClosesFromSerie copies them into m_LastClose.
  UpdateAverages();
  TakeClosesFromSerie();
}

void TCalcAssetQuote::UpdateHistory() {
  if (m_Parent.IsReplay()) return InitializeData();
  ICalcData* const data = m_Parent.Data();
  if (!data) return;
  const int32_t count = data->DailyCount();
  const TDateTime today = MarketDate(m_qidQuoteID.dtDate);
  // The live day is written back only if a daily quote came on this connection and the last bar is
  // of the same day, so an older day is not put over another bar.
  if (count > 0 && today != 0 && m_nUpdateDaily > 0 &&
      SameDateTimeStamp(today, data->GetDailyQuote(count - 1).Raw.dtDate)) {
    WriteDay(*data, today);
    LogPerformance(RecordText("TCalcAssetQuote.UpdateHistory ", Key(), " : ", DateToLogString(today),
                              " Open:", m_Day.curOpen, " Max:", m_Day.curMax, " Min:", m_Day.curMin,
                              " Close:", m_Day.curClose),
                   0, PerformanceLogType::pltCalc);
  }
  // With fewer than two bars there is no day before in the series. Zeros would wipe out closes
  // that ApplyLastClose took from the server, hence the second test.
  if (count < 2 && m_nUpdateLastClose == 0) {  // nor has the server told them
    m_Closes.dLastDayClose = m_Closes.dAdjustedLastDayClose = m_Day.curAjusteAnterior = 0;
  } else if (count >= 2 && m_MarketSession.dtStart == 0) {
    // No session has been taken yet, so the last two bars are replayed as if they came live. The
    // older goes first, so that the newer one ends up as the current day.
    for (const int32_t index : {count - 2, count - 1})
      UpdateDaily(data->GetDailyQuote(index).Raw, kNoTradeType, 0);
  }
  SendCloses();
  SendQuote();
}

// What came live counts more than what the server had when it was asked.
void TCalcAssetQuote::WriteDay(ICalcData& data, TDateTime dtMarket) const {
  // The counterpart of TakeDay, with curAjuste added: a field that is taken there and left out
  // here would be lost from the series.
  QuoteMarkRec day;
  day.dtDate = dtMarket;
  day.dOpen = m_Day.curOpen;
  day.dMax = m_Day.curMax;
  day.dMin = m_Day.curMin;
  day.dClose = m_Day.curClose;
  day.sVolume = m_Day.curVol;
  day.sAgrVolBuy = m_Day.curVolBuyer;
  day.sAgrVolSell = m_Day.curVolSeller;
  day.nQtd = m_Day.nQtd;
  day.nAgrQtdBuy = m_Day.nQtdBuyer;
  day.nAgrQtdSell = m_Day.nQtdSeller;
  day.nNegocios = m_Day.nNegocios;
  day.nAgrNegBuy = m_Day.nNegociosBuyer;
  day.nAgrNegSell = m_Day.nNegociosSeller;
  day.sAjuste = m_Day.curAjuste;
  day.nContOpen = m_Day.nContratosOpen;
  day.dMarkPrice = m_Day.curMarkPrice;
  data.AddQuoteDaily(day);
}

// The closes before this week, month, quarter, half-year and year, and those some months back.
void TCalcAssetQuote::TakeClosesFromSerie() {
  const ICalcData* const data = m_Parent.Data();
  if (!data) return;
  const TQuorvTimeZoneManager* const zones = g_TimeZoneManager;
  const TDateTime now = zones ? zones->GetExchangeDate(GetAssetID().nBolsa) : GetSynchronizedNow();
  const int year = YearOfDate(now), month = MonthOfDate(now);
  // The length of the year before, from which the spans below are cut. In May 2025 that is 366 for
  // 2024, so they reach back 366 + 1 = 367, 183 + 1 = 184 and 91 + 1 = 92 days.
  const int days = DaysInYearOf(YearOfDate(now - DaysInYearOf(year)));
  const auto closeAt = [&](TDateTime date) { return DailyCloseAt(*data, date); };
  // One day before the period begins, so that a bar of its first day is not taken for the close
  // before it.
  m_Closes.dLastWeekClose = m_Closes.dAdjustedLastWeekClose = closeAt(WeekStartOfDate(now) - 1);
  m_Closes.dLastMonthClose = m_Closes.dAdjustedLastMonthClose = closeAt(MonthStartOfDate(now) - 1);
  m_Closes.dLastYearClose = m_Closes.dAdjustedLastYearClose = closeAt(YearStartOfDate(now) - 1);
  m_Closes.dLast12MonthsClose = m_Closes.dAdjustedLast12MonthsClose = closeAt(now - days - 1);
  // Integer division finds the first month of the quarter: August gives 7 / 3 * 3 + 1 = 7, July.
  m_Closes.dLastTrim = closeAt(MonthStartFor(year, (month - 1) / 3 * 3 + 1));
  m_Closes.dLastSem = closeAt(MonthStartFor(year, month > 6 ? 7 : 1));
  m_Closes.dLast3Months = closeAt(now - days / 4 - 1);
  m_Closes.dLast6Months = closeAt(now - days / 2 - 1);
  // The pair is only as good as the day closes at this moment, so callers set those first. The
  // date beside it says which session the closes come before.
  m_LastClose = {m_Closes.dLastDayClose, m_Closes.dAdjustedLastDayClose};
  m_dtClosesBefore = m_MarketSession.dtMarket;
}

}  // namespace kestro
