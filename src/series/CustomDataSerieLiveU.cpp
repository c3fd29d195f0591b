/*
 * Applies incoming items to a live series, watches over its server subscription and finds out when
 * its candles end. AddQuote and DeleteQuote pass a change to Changed, which announces it at once
 * or keeps the lowest index for NotifyNeedRefresh. The first item of a series without a base ends
 * the wait that AddSubscribeTimeout began; m_nSubscribe holds the start of that wait, and zero
 * means that none is running. Candle ends come from m_tmrClose for time-based levels and from the
 * next candle for the others, and both ways move m_nLastClosedIndex, the last candle that counts
 * as closed.
 */
#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "calc/CalcAssetU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/ReleaseWatch.h"
#include "dataload/SerieResultsU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "series/CustomDataSerieU.h"
#include "series/DataSerieUtilsU.h"

// What happens to a series now: items that come, its subscription, and the clock that closes its candles.
namespace kestro {
namespace {

// The largest uint32_t, about 49.7 days. An interval that was cut to this value is not taken for
// the end of a candle.
constexpr uint32_t kMaxInterval = 4'294'967'295;  // ms, of a timer

}  // namespace

// ---- Items

int32_t TCustomDataSerie::AddQuote(TSerieItemView Quote, bool bAtualiza) {
  // The result is the position of the stored item, or -1 if nothing was stored: wrong size, an
  // identical item, or neighbours that can't be read and lead to a reload.
  if (Quote.Size() != m_DataSerieID.GetItemSize()) return -1;
  m_bHasData = true;
  const TQuoteIdentifier id = ReadSerieItem(m_DataSerieID, Quote.Data()).QuoteID();
  // This runs before the item is stored, so the notices sent from it still show the series without
  // it.
  if (!m_bFirstQuoteReceived && !m_BaseDataSerie) ReceiveFirstQuote(id, Quote);

  TPageDataSerie& serie = *m_DataSerie;
  TSerieItem old;
  TUpdateType kind = TUpdateType::Added;
  int32_t position = -1;
  // Only a strictly newer id is appended without a search; one equal to the last goes through Find
  // and becomes an edit.
  if (serie.Count() == 0 || serie.LastQuoteID() < id) {
    LogDelay(id);
    position = serie.Add(Quote.Data());
  } else if (serie.Find(id.dtDate, id.nQuoteNumber, position)) {
    const void* const item = serie.GetItem(position);
    if (!item) {  // all items are read again, this one with them
      m_Data.SetSerieToReload(*this);
      return -1;
    }
    // Taken before PutItem writes to this position, because Changed hands the former content on to
    // the listeners.
    old = TSerieItem(item, Quote.Size());
    if (m_DataSerieID.ItemsEqual(old, Quote)) return -1;
    const int64_t newCount = m_DataSerieID.GetItemTradeCount(Quote);
    const int64_t oldCount = m_DataSerieID.GetItemTradeCount(old);
    if (newCount < oldCount) {
      LogError(fmt::format("TCustomDataSerie.AddQuote: {} | Quote={} New={} Old={}", ToString(),
                           id.ToString(), newCount, oldCount));
    }
    serie.PutItem(position, Quote.Data());
    kind = TUpdateType::Edited;
  } else if (position < 0 && serie.FirstQuoteID() < id) {  // those around it could not be read
    m_Data.SetSerieToReload(*this);
    return -1;
  } else {
    // Find leaves the position before the gap. With items numbered 10, 20 and 30, a new 25 gets
    // position 1 and is inserted at 2; an item older than the first gets -1 and is inserted at 0.
    serie.Insert(++position, Quote.Data());
    kind = TUpdateType::Inserted;
  }
  Changed(position, kind, old, bAtualiza);
  return position;
}

void TCustomDataSerie::DeleteQuote(const TQuoteIdentifier& qidQuoteID, bool bAtualiza) {
  int32_t position = -1;
  if (!m_DataSerie->Find(qidQuoteID.dtDate, qidQuoteID.nQuoteNumber, position)) return;
  LogCalc("TCustomDataSerie.DeleteQuote: " + ToString() + " | " + qidQuoteID.ToString());
  m_DataSerie->Delete(position);
  // The position now belongs to the item that followed, or lies one past the end if the last was
  // deleted; NotificaNewData clamps it.
  Changed(position, TUpdateType::Deleted, {}, bAtualiza);
}

void TCustomDataSerie::Changed(int32_t nIndex, TUpdateType kind, const TSerieItem& OldQuote, bool bAtualiza) {
  if (nIndex < 0) return;
  if (bAtualiza) return NotificaNewData(nIndex, kind, OldQuote);
  if (kind != TUpdateType::Added) m_NeedRefreshType = TUpdateType::Deleted;  // which covers all
  // A negative value means that nothing is pending. An item added at 50 and then an edit at 47
  // leave index 47 with type Deleted, for a single notice.
  m_nNeedRefresh = m_nNeedRefresh < 0 ? nIndex : std::min(m_nNeedRefresh, nIndex);
}

void TCustomDataSerie::ReceiveFirstQuote(const TQuoteIdentifier& id, TSerieItemView Quote) {
  // Read first, since RemoveSubscribeTimeout sets m_nSubscribe to zero.
  const int64_t waited = m_nSubscribe == 0 ? 0 : HighResNowNs() - m_nSubscribe;
  RemoveSubscribeTimeout();
  m_bFirstQuoteReceived = true;
  m_qidFirstQuote = TQuoteIdentifier::Empty();
  LogServerDownload(
      fmt::format("TCustomDataSerie.AddQuote: {} | First Quote Subscribe | Received={} Close={}", ToString(),
                  id.ToString(), m_DataSerieID.GetItemClose(Quote)),
      waited);
  m_bUpdating = false;
  NotificaProgress(100);
  m_bConsistent = true;
  NotificaDataConsistent();
  RequestCheckSum();
}

// One series of one asset tells how late the server's items are.
void TCustomDataSerie::LogDelay(const TQuoteIdentifier& id) {
  if (m_DataSerieID.Level != TDataSerieLevel::Renko || m_DataSerieID.AssetID.strTicker != "PETR4" ||
      IsReplay() || m_nQuoteDelayCnt > 100)
    return;
  // The distance has no sign, so an id ahead of the clock counts as a delay too. Only delays that
  // reach the log raise the counter.
  const int64_t delay = AbsMillisecondsBetween(GetSynchronizedNow(), id.dtDate);
  if (delay < 2'000) return;
  LogError(Format("TCustomDataSerie.AddQuote: Delay at Serie %s of %.0nms - Quote: %s", ToString(),
                  static_cast<double>(delay), id.ToString()));
  ++m_nQuoteDelayCnt;
}

// ---- Subscription

bool TCustomDataSerie::IsSubscribable() const {
  // A series with a base gets its items from there, so it neither waits for the server nor asks
  // the data feed for a frequency.
  const TDataSerieLevel level = m_DataSerieID.Level;
  return !m_BaseDataSerie && level != TDataSerieLevel::Volume && level != TDataSerieLevel::BookMap &&
         level != kNoSerieLevel;
}

void TCustomDataSerie::AddSubscribeTimeout() {
  if (!IsSubscribable()) return;
  m_nSubscribe = HighResNowNs();
  m_Data.SubscribeTimeouts().Add(this, m_DataSerieID.AssetID);
}
void TCustomDataSerie::RemoveSubscribeTimeout() {
  m_nSubscribe = 0;
  m_Data.SubscribeTimeouts().Remove(this);
}

bool TCustomDataSerie::ReleaseObjects() {
  constexpr int64_t kFirstQuoteTimeout = 30'000'000'000;
  if (m_nSubscribe == 0) return true;
  // False means that the wait goes on. After 30 s it counts as failed, and the reason tells which
  // event had started it.
  if (HighResNowNs() - m_nSubscribe < kFirstQuoteTimeout) return false;
  const std::string_view reason = m_srSubscribeReason == TSubscribeReason::srCreate       ? "Create"
                                  : m_srSubscribeReason == TSubscribeReason::srDisconnect ? "Disconnect"
                                                                                          : "None";
  SendStatistic(TStatisticType::stSubscribeDataSerieTimeout, ToString(), reason);
  LogError(fmt::format("TCustomDataSerie.SubscribeTimeout: {} | {} | First Quote Subscribe Timeout",
                       ToString(), reason));
  const TCalcAssetQuote& quote = m_Data.Asset().GetQuote();
  if (IsEmptyDate(quote.LastQuoteID().dtDate) || !quote.IsQuoted()) RequestCheckSum();
  // Ends the progress for the cursors although no item came. m_bFirstQuoteReceived stays false, so
  // a late item still passes through ReceiveFirstQuote.
  NotificaProgress(100);
  return true;
}

void TCustomDataSerie::SubscribeFail() {
  if (m_bFirstQuoteReceived) return;
  RemoveSubscribeTimeout();
  SendStatistic(TStatisticType::stSubscribeDataSerieFail, ToString());
  LogCalc("TCustomDataSerie.SubscribeFail: " + ToString());
  NotificaProgress(100);
}

void TCustomDataSerie::Connect() {
  if (!IsSubscribable()) return;
  // Makes the next item count as the first one again, which is what ends the new wait.
  m_bFirstQuoteReceived = false;
  AddSubscribeTimeout();
  LogCalc("TCustomDataSerie.Connect: " + ToString());
}

void TCustomDataSerie::Disconnect() {
  m_bUpdating = m_bFirstQuoteReceived = m_bMaxCandleRequested = false;
  m_qidLastTrade = m_qidFirstQuote = TQuoteIdentifier::Empty();
  if (TSerieResults* const results = m_Data.SerieResults())
    results->AddQuoteSerieMaxCandleSafe(m_DataSerieID, false);
  UpdateLastConsistent("TCustomDataSerie.Disconnect", LastQuoteID());
  m_srSubscribeReason = TSubscribeReason::srDisconnect;
  LogCalc("TCustomDataSerie.Disconnect: " + ToString() + " |" + QuoteRangeToString());
}

void TCustomDataSerie::UpdateMainFrequency(TFrequencySerieUpdate a_fsuFrequency) {
  const TFrequencySerieUpdate old = std::exchange(m_fsuMainFrequency, a_fsuFrequency);
  if (old == a_fsuFrequency) return;
  LogCalc(fmt::format("TCustomDataSerie.UpdateMainFrequency: {} | OldFrequency={} NewFrequency={}",
                      ToString(), FrequencySerieUpdateToString(old),
                      FrequencySerieUpdateToString(a_fsuFrequency)));
  RefreshFrequency();
}

void TCustomDataSerie::RefreshFrequency() {
  // The lowest value in the order of the enum wins among the main frequency and those of the
  // cursors. The feed hears of it only if the result differs from the current one.
  TFrequencySerieUpdate wanted = m_fsuMainFrequency;
  TellCursors("RefreshFrequency",
              [&](ICalcPriceSGDB& cursor) { wanted = std::min(wanted, cursor.GetCurrentFrequency()); });
  const TFrequencySerieUpdate old = std::exchange(m_fsuCurrentFrequency, wanted);
  if (old == wanted) return;
  LogCalc(
      fmt::format("TCustomDataSerie.RefreshFrequency: {} | [Change] | OldFrequency={} NewFrequency={} | "
                  "IsSerieSubscribe={}",
                  ToString(), FrequencySerieUpdateToString(old), FrequencySerieUpdateToString(wanted),
                  BoolToText(m_bIsSerieSubscribe)));
  IDataFeedManager* const dataFeed = g_DataFeeder;
  if (IsSubscribable() && dataFeed) dataFeed->SubscribeDataSerie(m_DataSerieID, wanted);
}

// ---- Candles that end

void TCustomDataSerie::NotificaCandleClose(int32_t nIndexClosed) {
  m_nLastClosedIndex = nIndexClosed;
  m_lstCloseSGDB.Notify(
      {.strWhere = "TCustomDataSerie.NotificaCandleClose: ", .Order = TNotifyOrder::FirstToLast},
      [&](ICalcPriceSGDB& cursor) { cursor.NotifyCandleClose(nIndexClosed); });
}

void TCustomDataSerie::CloseCandlesBeforeLast() {
  // With 10 items and 6 closed last, this announces 7 and 8 and leaves the mark at 8, as item 9
  // may still grow. The lower bound of 0 covers the negative marks of a series with fewer than two
  // items.
  for (int32_t next = std::max(m_nLastClosedIndex + 1, 0); next < Count() - 1; ++next)
    NotificaCandleClose(next);
  m_nLastClosedIndex = Count() - 2;
}

// Those of a history were closed long ago, and the clock may have closed the last one.
void TCustomDataSerie::SkipClosedCandles() {
  // Of 10 items the mark becomes 8, or 9 if the timer has closed the last one; without that case
  // the same candle would be closed twice.
  m_nLastClosedIndex = Count() - (Serie().LastQuoteID() == m_qidClosed ? 1 : 2);
}

// Candles of a length of time are closed by the timer, all others by the next one.
void TCustomDataSerie::NotifyClosedCandles() {
  if (!IsTimeBasedLevel(m_DataSerieID.Level)) CloseCandlesBeforeLast();
}

void TCustomDataSerie::StartCandleCloseTimer() {
  if (IsReplay()) m_Data.FollowReplayClock(*this, true);
  // The interval has to be known before the next line, which enables the timer outside a replay
  // only if it is above zero.
  UpdateCandleCloseTimer(true);
  m_tmrClose.SetEnabled(IsReplay() ? GetReplayClock().bIsPlaying : m_tmrClose.Interval() > 0);
  if (m_tmrClose.Enabled()) m_Data.Asset().GetQuote().AddStateSubscriber(this);
  SkipClosedCandles();
}

void TCustomDataSerie::StopCandleCloseTimer() {
  m_tmrClose.SetEnabled(false);
  m_Data.Asset().GetQuote().RemoveStateSubscriber(this);
  m_Data.FollowReplayClock(*this, false);
}

void TCustomDataSerie::OnCandleCloseTimer() {
  // Has to be read before the next line replaces the interval that has just run out.
  const bool isEnd = m_tmrClose.Interval() < kMaxInterval;  // a year takes longer than a timer can
  UpdateCandleCloseTimer(!IsReplay());
  const int32_t next = std::max(m_nLastClosedIndex + 1, 0);
  if (isEnd && next < Count()) {  // in a quiet time there is none
    // Remembered by id for SkipClosedCandles, which works out the mark anew from the count.
    m_qidClosed = GetQuoteID(next);
    NotificaCandleClose(next);
  }
  if (m_lstCloseSGDB.Empty()) StopCandleCloseTimer();  // the last one has left in there
}

void TCustomDataSerie::OnReplaySync(bool bPlaying) {
  m_tmrClose.SetEnabled(false);
  if (!bPlaying) return;
  CloseCandlesBeforeLast();
  // CloseCandlesBeforeLast has put the mark at the last but one, even if the timer had closed the
  // last; this moves it on again in that case.
  SkipClosedCandles();
  UpdateCandleCloseTimer(true);
  m_tmrClose.SetEnabled(true);
}

void TCustomDataSerie::ResetCandleCloseTimerInterval() {
  if (m_tmrClose.Enabled()) UpdateCandleCloseTimer(true);
}

void TCustomDataSerie::AssetStateChange(IAssetSender&, TTickerState previousState) {
  const TTickerState state = m_Data.Asset().GetQuote().TickerState();
  const bool isTrading = state == TTickerState::tsOpened || state == TTickerState::tsAuctioned ||
                         state == TTickerState::tsAfterMarket;
  // The time left depends on the market session, so the interval is worked out again when the
  // asset enters a trading state.
  if (!m_tmrClose.Enabled() || state == previousState || !isTrading) return;
  LogCalc("TCustomDataSerie.AssetStateChange: " + ToString());
  UpdateCandleCloseTimer(true);
}

void TCustomDataSerie::UpdateCandleCloseTimer(bool bAlign) {
  const TReplayClock replay = IsReplay() ? GetReplayClock() : TReplayClock();
  const TDateTime now = GetSynchronizedNow(IsReplay());
  double interval =
      static_cast<double>(CandleTimeLeft(m_DataSerieID, m_Data.Asset().GetMarketSession(now), now, bAlign));
  // 60,000 ms left at speed 4 give 15,000 ms. A speed of zero gives zero instead of a division by
  // it.
  interval = replay.dSpeed > 0 ? interval / replay.dSpeed : 0;
  // The limit is applied in 64 bits, before the cast: 365 days are 31,536,000,000 ms, which would
  // wrap to 1,471,228,928, about 17 days.
  m_tmrClose.SetInterval(static_cast<uint32_t>(std::min<int64_t>(Round(interval), kMaxInterval)));
}

}  // namespace kestro
