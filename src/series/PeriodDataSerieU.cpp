/*
 * Builds candles of time from the items of a base series, one AddBaseItem() call per item. Each
 * call reads the last candle, decides whether the item still belongs to it, merges the item and
 * writes the candle back, as a new one or over the last. Items have to come in order of time, as
 * only the last candle can still change.
 */
#include "series/PeriodDataSerieU.h"

#include <fmt/format.h>

#include <algorithm>

#include "calc/CalcAssetU.h"
#include "core/KestroDateUtils.h"
#include "logging/LogU.h"

namespace kestro {

// ---- Minutes and seconds

TMinuteDataSerie::TStart TMinuteDataSerie::GetCandleDate(TDateTime date, const TMarketSession& session,
                                                         TDateTime previous) const {
  const int64_t period =
      (m_DataSerieID.Level == TDataSerieLevel::Second ? 1'000 : 60'000) * int64_t{m_DataSerieID.Offset};
  if (session.IsInAfterMarket(date)) return {session.dtStartAfter, false};
  // Periods are counted from the full hour before the opening.
  const bool goesOn = previous != 0 && session.Contains(previous);
  const TDateTime anchor =
      goesOn ? previous : ReplaceTimeOfDay(session.dtStart, HourOfTime(session.dtStart), 0, 0, 0);
  const auto milliseconds = [](TDateTime from, TDateTime to) {
    return DateTimeToMs(to) - DateTimeToMs(from);
  };
  const int64_t passed = std::max<int64_t>(milliseconds(anchor, date), 0);
  const TDateTime start = AddMillisecondsTo(anchor, passed / period * period);
  // Steps back from the close by whole periods. Five minutes, close at 17:00, trade at 17:07: the
  // start is 17:05, 5 minutes late, so 5 / 5 + 1 = 2 periods lead back to 16:55, the last start
  // before the close.
  const int64_t late = milliseconds(session.dtEnd, start);
  if (late < 0) return {start, false};
  return {AddMillisecondsTo(start, -(late / period + 1) * period), true};
}

void TMinuteDataSerie::AddBaseItem(int32_t nBaseIndex) {
  const IntraSignal trade = BaseSerie()->RequireItem<IntraSignal>(nBaseIndex);
  const TMarketSession session = m_Data.Asset().GetMarketSession(trade.dtDate);
  QuoteRec candle;
  const bool hasCandle = ReadLast(candle);
  const TStart start = GetCandleDate(trade.dtDate, session, hasCandle ? TDateTime{candle.dtDate} : 0);
  const int order = hasCandle ? CompareDateTimeMs(start.dtDate, candle.dtDate) : 1;
  // Older than the last candle: logged and left out, since earlier candles are not opened again.
  if (order < 0) {
    return LogError(fmt::format("TMinuteDataSerie.CreateSerieValuesAddTrade : Trade:{} dtNew:{}",
                                DateTimeMsToLogString(trade.dtDate), DateTimeMsToLogString(start.dtDate)));
  }
  // A late trade joins the last candle of its session even when that began earlier: with nothing
  // since 16:40 it goes there, not into a new candle at 16:55.
  const bool isNew = order > 0 && !(hasCandle && start.bLate && session.Contains(candle.dtDate));
  if (isNew) {
    candle = {};
    candle.dtDate = start.dtDate;
    candle.dOpen = candle.dMax = candle.dMin = RoundPrice(trade.dPrice);
  }
  AddTradeToCandle(candle, trade);
  WriteLast(candle, isNew);
}

// ---- Days and more

bool TDailyDataSerie::IsNextPeriod(int32_t nBaseIndex, TDateTime day, TDateTime first) const {
  constexpr int64_t kWeek = 7;
  switch (m_DataSerieID.Level) {
    case TDataSerieLevel::Week: {
      // The server's weeks can be older than all days that are here.
      const TDateTime previous = nBaseIndex > 0 ? BaseSerie()->GetQuoteID(nBaseIndex - 1).dtDate : first;
      // From Friday to Monday the day of the week falls, which begins a new candle. The first test
      // catches long gaps after which it is higher, as from a Monday to a Wednesday two weeks
      // later.
      return WholeDaysBetween(first, day) > kWeek || DayOfWeek(day) <= DayOfWeek(previous);
    }
    case TDataSerieLevel::Month:
      return MonthStartOfDate(day) != MonthStartOfDate(first);
    case TDataSerieLevel::Year:
      return YearOfDate(day) != YearOfDate(first);
    default:
      // Counts positions, not dates: with an offset of 3 the base items 0, 3 and 6 begin candles.
      return nBaseIndex % m_DataSerieID.Offset == 0;
  }
}

void TDailyDataSerie::AddBaseItem(int32_t nBaseIndex) {
  // Adjusted before merging, so that days before and after a corporate event are compared on one
  // scale.
  const QuoteMarkRec day = GetAdjustedItem(BaseSerie()->RequireItem<QuoteMarkRec>(nBaseIndex));
  QuoteMarkRec candle;
  const bool isNew = !ReadLast(candle) || IsNextPeriod(nBaseIndex, day.dtDate, candle.dtDate);
  if (isNew) {
    candle = {};
    candle.dtDate = day.dtDate;
    candle.nQuoteNumber = m_DataSerieID.Level == TDataSerieLevel::Day ? 0 : day.nQuoteNumber;
    candle.dOpen = day.dOpen;
    candle.dMax = day.dMax;
    candle.dMin = day.dMin;
  }
  MergeCandle(candle, day);
  WriteLast(candle, isNew);
}

}  // namespace kestro
