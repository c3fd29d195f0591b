/*
 * Carries a change from the index where it starts to the connector thread, then to the cursors and
 * last to the derived series. NotificaNewData leads this path; a derived series turns the base
 * index into a change of its own items in OnNewData and then sends its own notice, so changes run
 * down from base to derived. m_bClonedToMain and m_nLastNotifiedIndex record what the connector
 * thread was given and decide whether it gets a few items or a whole copy. While m_bUpdating is
 * set, a series ignores changes of its base, so a build has to clear it and then announce the full
 * result.
 */
#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "calc/CalcAssetU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/MathUtilsU.h"
#include "dataload/SerieResultsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "series/CustomDataSerieU.h"

// How the changes of a series reach the connector thread, the cursors and the series built from it.
namespace kestro {
namespace {

constexpr int64_t kSlowNotice = 500'000'000;  // ns
constexpr int32_t kMaxRun = 10'000;           // more items go to the connector thread as a whole series

// What it throws is reported, and whoever is next gets its turn.
template <class Call>
void Attempt(const TCustomDataSerie& serie, std::string_view strWhere, Call&& call) {
  platform::Guard(call, [&] {
    TExceptionObject::SilentException(&serie, fmt::format("TCustomDataSerie.{}: {} | Error={}", strWhere,
                                                          serie.ToString(), CurrentExceptionText()));
  });
}

}  // namespace

// ---- Who is told

void TCustomDataSerie::AddNotifiable(TCustomDataSerie* a_Notifiable) {
  m_lstNotifiable.Add(a_Notifiable);
  // A series that was marked for release is taken back once somebody needs it again.
  if (m_nRelease != 0) Unrelease();
}
void TCustomDataSerie::RemoveNotifiable(TCustomDataSerie* a_Notifiable) {
  m_lstNotifiable.Remove(a_Notifiable);
}

void TCustomDataSerie::AddSGDB(ICalcPriceSGDB* SGDB) {
  // A cursor that the list refuses changes neither the count nor the frequency, so the count stays
  // in step with RemoveSGDB.
  if (!m_lstSGDB.Add(SGDB, false)) return;
  ++m_nSGDBs;
  // NotificaDataConsistent reaches only the cursors that are listed when it runs, so a new one is
  // told the present state here.
  SGDB->RefreshConsistency(m_bConsistent);
  if (m_nRelease != 0) Unrelease();
  RefreshFrequency();
}
void TCustomDataSerie::RemoveSGDB(ICalcPriceSGDB* SGDB) {
  if (!m_lstSGDB.Remove(SGDB)) return;
  --m_nSGDBs;
  // The list may still hold the cursor after one removal; it then goes on getting the ends of
  // candles.
  if (!m_lstSGDB.Contains(SGDB)) RemoveCandleCloseSGDB(SGDB);
  RefreshFrequency();
}

void TCustomDataSerie::AddCandleCloseSGDB(ICalcPriceSGDB* SGDB) {
  // The timer runs only while somebody listens. Starting it also marks the candles already there
  // as closed, so a new listener is not led through them.
  if (m_lstCloseSGDB.Empty() && IsTimeBasedLevel(m_DataSerieID.Level)) StartCandleCloseTimer();
  m_lstCloseSGDB.Add(SGDB);
}
void TCustomDataSerie::RemoveCandleCloseSGDB(ICalcPriceSGDB* SGDB) {
  // Both conditions are needed: removing a cursor that was not listed must not stop a timer again
  // that never ran for it.
  if (m_lstCloseSGDB.Remove(SGDB) && m_lstCloseSGDB.Empty()) StopCandleCloseTimer();
}

// The newest cursor first. One that fails stays: it is reported, and told of the next change.
void TCustomDataSerie::TellCursors(std::string_view strWhere,
                                   const std::function<void(ICalcPriceSGDB&)>& call) {
  m_lstSGDB.Notify({}, [&](ICalcPriceSGDB& cursor) { Attempt(*this, strWhere, [&] { call(cursor); }); });
}

// ---- Changes of items

void TCustomDataSerie::NotificaNewData(int32_t nIndex, TUpdateType UpdateType, const TSerieItem& OldQuote,
                                       bool bFromHistory) {
  const int64_t start = HighResNowNs();
  // Comes first, because the index it returns replaces the given one in all that follows.
  if (m_bExcludeAfter) nIndex = CopyQuotesToNoAfter(nIndex, UpdateType);
  // The candles of a history are marked as closed before anybody is told, or they would be
  // announced one by one.
  if (UpdateType == TUpdateType::Full) SkipClosedCandles();
  // Deleting the last of 10 items gives index 9, which becomes 8 here. An empty series gives 0.
  nIndex = std::clamp(nIndex, 0, std::max(Count() - 1, 0));
  const int64_t copied = HighResNowNs();
  // Guarded on its own, so that a failure here still lets the cursors and the derived series have
  // their notice.
  Attempt(*this, "NotifyMain", [&] { NotifyMain(nIndex, UpdateType); });
  RefreshCursors(nIndex, UpdateType);
  const int64_t told = HighResNowNs();
  NotificaDataSeries(nIndex, UpdateType, OldQuote, bFromHistory);

  const int64_t end = HighResNowNs();
  if (end - start < kSlowNotice) return;
  const auto microseconds = [](int64_t elapsed) { return static_cast<double>(elapsed / 1'000); };
  // The time shown as Main covers the connector thread and the cursors together. The values are
  // microseconds, while the total passed at the end is in nanoseconds.
  LogPerformance(Format("TCustomDataSerie.NotificaNewData: %s | %d/%d | After=%.0n Series=%.0n Main=%.0n",
                        ToString(), nIndex, Count(), microseconds(copied - start), microseconds(end - told),
                        microseconds(told - copied)),
                 end - start, PerformanceLogType::pltCalc);
}

void TCustomDataSerie::RefreshCursors(int32_t nIndex, TUpdateType UpdateType) {
  TellCursors("NotificaNewData", [&](ICalcPriceSGDB& cursor) {
    // A cursor of another asset is given the id of the item instead of a position in this series.
    // Index 0 goes out as it is, for it means everything from the start.
    if (nIndex == 0 || cursor.GetAssetID() == m_DataSerieID.AssetID) {
      cursor.RefreshData(nIndex, UpdateType);
    } else {
      cursor.RefreshData(GetQuoteID(nIndex), UpdateType);
    }
  });
}

void TCustomDataSerie::NotifyNeedRefresh() {
  // Type and index are reset before the notice goes out, so changes that come while it runs are
  // gathered for the next one.
  const TUpdateType type = std::exchange(m_NeedRefreshType, TUpdateType::Added);
  if (m_nNeedRefresh >= 0) NotificaNewData(std::exchange(m_nNeedRefresh, -1), type);
}

void TCustomDataSerie::RefreshData() {
  TellCursors("RefreshData", [](ICalcPriceSGDB& cursor) { cursor.RefreshData(); });
}

void TCustomDataSerie::RecomputeIndicators(bool bFull) {
  constexpr int32_t kPartStart = 18;
  // A series with 18 items or fewer starts at its last item, through the clamp in NotificaNewData.
  // Type Full makes NotifyMain send a whole copy even for the partial case.
  NotificaNewData(bFull ? 0 : kPartStart, TUpdateType::Full);
  LogError("TCustomDataSerie.RecomputeIndicator" + std::string(bFull ? ": " : " ") + ToString() +
           (bFull ? " | Full" : " | 18"));
}

// ---- The connector thread

// The server is to send everything again.
void TCustomDataSerie::SendRebuildRequest() {
  m_Data.SendRebuildRequest(m_DataSerieID, m_DataSerieID.IsTradeSerie()
                                               ? m_Data.Asset().GetQuote().LastQuoteID()
                                               : TQuoteIdentifier());
}

void TCustomDataSerie::SendCloneToMain() {
  const TPageDataSerie& serie = Serie();
  std::shared_ptr<TPageDataSerie> copy = Serie().Clone({}, serie.DataSerieID());
  // If no copy can be made, an empty series takes its place until the server's answer to the
  // rebuild request arrives.
  if (!copy) {
    SendRebuildRequest();
    copy = std::make_shared<TPageDataSerie>(serie.DataSerieID());
  }
  m_bClonedToMain = true;
  // Taken from the copy, not from the live series, and before it is moved away: after a failed
  // copy this must be -1, so that the next run of items starts at 0.
  m_nLastNotifiedIndex = copy->Count() - 1;
  m_qidLastNotified = copy->Count() > 0 ? copy->LastQuoteID() : TQuoteIdentifier::Empty();
  if (TSerieResults* const results = m_Data.SerieResults())
    results->AddQuoteSerieSafe(m_DataSerieID, std::move(copy));
}

// From the first item on that the connector thread lacks.
void TCustomDataSerie::SendItemsToMain(int32_t nIndex) {
  if (m_nLastNotifiedIndex + 1 < nIndex) {
    LogCalc(
        fmt::format("TCustomDataSerie.NotifyMain: {} | Descarrilhou | Last={} at index {} Current={} at "
                    "index {}",
                    ToString(), m_qidLastNotified.ToString(), m_nLastNotifiedIndex,
                    GetQuoteID(nIndex).ToString(), nIndex));
  }
  // If 9 was sent last, a change at 12 sends from 10 on, so no gap is left; a change at 7 sends
  // from 7 on.
  const int32_t first = std::min(m_nLastNotifiedIndex + 1, nIndex);
  std::vector<TSerieItem> items;
  for (int32_t index = first; index < Count(); ++index) {
    const void* const item = GetItem(index);
    if (!item) return;  // it can't be read now: all that is new comes with the next change
    items.emplace_back(item, m_DataSerieID.GetItemSize());
  }
  // Moved on only after the whole run has been read; the early return above leaves the mark as it
  // was, and the next call starts from there.
  m_nLastNotifiedIndex = Count() - 1;
  m_qidLastNotified = GetQuoteID(m_nLastNotifiedIndex);
  if (TSerieResults* const results = m_Data.SerieResults())
    results->AddQuoteSerieItemSafe(m_DataSerieID, std::move(items), first);
}

void TCustomDataSerie::NotifyMain(int32_t nIndex, TUpdateType UpdateType) {
  constexpr int32_t kShowWhileLoading = 1'000;  // items
  constexpr int64_t kLoadingTime = 3'000'000'000;
  constexpr int64_t kSlow = 30'000'000;
  const int32_t count = Count();
  const auto log = [&](const std::string& text) {
    LogCalc("TCustomDataSerie.NotifyMain: " + ToString() + " | " + text);
  };
  const bool isLive = m_DataSerieID.IsTradeSerie() || m_DataSerieID.Level == TDataSerieLevel::BookMap;
  // Other levels are held back while they load, unless they have more than 1,000 items and at
  // least 3 s have passed since m_nCreated.
  const bool isReady =
      !m_bUpdating || (count > kShowWhileLoading && HighResNowNs() - m_nCreated >= kLoadingTime);
  if (m_bInUseByMain && count > 0 && (isLive || isReady)) {
    // Of 50,000 items, a change at 49,999 goes out as a run of one, but a change at 30,000
    // concerns 20,000 items and takes a whole copy. Index 0 is a run only if there is at most one
    // item and nothing was deleted, since otherwise the whole series has changed.
    const bool isRun = UpdateType != TUpdateType::Full && m_bClonedToMain && count - nIndex <= kMaxRun &&
                       (nIndex > 0 || (count <= 1 && UpdateType != TUpdateType::Deleted));
    const int64_t start = HighResNowNs();
    isRun ? SendItemsToMain(nIndex) : SendCloneToMain();
    const int64_t elapsed = HighResNowNs() - start;
    if (!isRun) {
      log(m_nLastNotifiedIndex < 0 ? "AddQuoteSerieSafe1 | Length=0"
                                   : fmt::format("AddQuoteSerieSafe | Length={} Last={}",
                                                 m_nLastNotifiedIndex + 1, m_qidLastNotified.ToString()));
    }
    if (isRun && elapsed < kSlow) return;
    LogPerformance(fmt::format("TCustomDataSerie.NotifyMain: {} | {} | LastIndex={}", ToString(),
                               isRun ? "Items" : "Clone", m_nLastNotifiedIndex),
                   elapsed, PerformanceLogType::pltCalc);
  } else if (count == 0 &&
             (!m_bClonedToMain || (m_nLastNotifiedIndex >= 0 && UpdateType != TUpdateType::Full))) {
    // An empty series replaces what the connector thread was given. It leaves m_nLastNotifiedIndex
    // at -1, so further notices of an empty series send nothing. If a copy was sent before, a Full
    // notice does not empty it.
    SendCloneToMain();
    log("AddQuoteSerieSafe2 | Length=0");
  } else {
    if (count > 1 && (nIndex == 0 || UpdateType == TUpdateType::Full)) {
      LogError(
          fmt::format("TCustomDataSerie.NotifyMain: {} | Not Notified Full | InUseByMain={} "
                      "ClonedToMain={} Count={} Start={} AddedType={} Updating={}",
                      ToString(), BoolToText(m_bInUseByMain), BoolToText(m_bClonedToMain), count, nIndex,
                      UpdateTypeToString(UpdateType), BoolToText(m_bUpdating)));
    }
    // The next notice then takes the whole copy. A change behind the last sent item needs no such
    // mark: if 99 was sent last and 120 changed, the next run starts at 100 anyway.
    if (count > 0 && nIndex <= m_nLastNotifiedIndex) m_bClonedToMain = false;  // what it has is void
  }
}

void TCustomDataSerie::AddQuotesMainSafe() {
  TUpdateType kind = TUpdateType::Full;
  if (m_bExcludeAfter) CopyQuotesToNoAfter(0, kind);
  // An empty series is not sent, except for a trade series in a replay.
  if (Count() > 0 || (m_DataSerieID.IsTradeSerie() && IsReplay())) {
    SendCloneToMain();
    LogPerformance(
        "TCustomDataSerie.AddQuotesMainSafe : AddQuoteSerieSafe " + ToString() + QuoteRangeToString(), 0,
        PerformanceLogType::pltCalc);
  }
  // Set even if nothing was sent, since from here on NotifyMain may send items to the connector
  // thread.
  m_bInUseByMain = true;
}

// ---- Progress

void TCustomDataSerie::NotificaProgress(int32_t nProgress) {
  if (nProgress == 100) m_nDownloadProgress = 100;
  // The download weighs 80 percent and the loading 20: 50 and 40 give 48. The line above lifts the
  // download to 100 at the end, so that the sum reaches 100 too.
  const auto progress = static_cast<int32_t>(Round(0.8 * m_nDownloadProgress + 0.2 * nProgress));
  TSerieResults* const results = m_Data.SerieResults();
  if (m_bInUseByMain && results) {
    results->AddQuoteSerieProgressSafe(m_DataSerieID, progress);
    // The flag is cleared by the first call that gets here, so the log shows the first step and
    // the finished load but not the steps between.
    if (std::exchange(m_bFirstNotifyProgress, false) || progress >= 100) {
      LogPerformance(fmt::format("TCustomDataSerie.NotificaProgress: {} | Progress={}", ToString(), progress),
                     0, PerformanceLogType::pltCalc);
    }
  }
  TellCursors("NotificaProgress", [&](ICalcPriceSGDB& cursor) { cursor.OnNewProgress(progress); });
  m_nLoadingProgress = nProgress;
  // What the load brought is history, so its candles are not to be announced as closed.
  if (nProgress >= 100) SkipClosedCandles();
}

void TCustomDataSerie::NotificaStep(int32_t nDone, int32_t nCount) {
  // Takes 64 bits because 100 times the number of items can exceed 32. nCount must be above zero.
  const auto percent = [&](int64_t done) { return static_cast<int32_t>(done * 100 / nCount); };
  // Sends a notice only when the whole percent rises: of 1,000 items, the tenth gives 1 and the
  // next nine are silent.
  if (m_bUpdating && percent(nDone) > percent(nDone - 1)) NotificaProgress(percent(nDone));
}

void TCustomDataSerie::NotificaDataConsistent() {
  if (TSerieResults* const results = m_Data.SerieResults())
    results->AddQuoteSerieConsistentSafe(m_DataSerieID, true);
  TellCursors("NotificaDataConsistent", [](ICalcPriceSGDB& cursor) { cursor.RefreshConsistency(true); });
}

// ---- Derived series

void TCustomDataSerie::NotificaDataSeries(int32_t nIndex, TUpdateType UpdateType, const TSerieItem& OldQuote,
                                          bool bFromHistory) {
  const bool isGone = UpdateType == TUpdateType::Deleted;
  if (m_DataSerie->Count() == 0 && !isGone) return;  // all of it is on its way again
  nIndex = std::clamp(nIndex, 0, std::max(Count() - 1, 0));
  // The cursors hear of the closed candles of this series before a derived series starts to work
  // on the change.
  NotifyClosedCandles();
  const auto text = [&](const std::string& error, const TCustomDataSerie& derived) {
    return fmt::format("TCustomDataSerie.NotificaDataSeries: {} |{} Start={} Count={} Type={} | Notified={}",
                       ToString(), error, nIndex, Count(), UpdateTypeToString(UpdateType),
                       derived.ToString());
  };
  m_lstNotifiable.Notify({.Order = TNotifyOrder::FirstToLast}, [&](TCustomDataSerie& derived) {
    const int64_t start = HighResNowNs();
    const auto tell = [&] {
      // A history of the base rebuilds only those derived series that were made locally or are
      // empty. One with items of its own is left alone, unless it waits for the base to fill in
      // what follows its last trade.
      if (!bFromHistory || derived.m_bCreatedLocal || derived.m_DataSerie->Count() == 0) {
        derived.OnNewData(nIndex, UpdateType, OldQuote);
      } else if (derived.IsWaitingForBase()) {
        derived.BaseSerieReceived();
      }
    };
    // It stays in the list, since it needs this series as long as it lives.
    const auto drop = [&] {
      derived.m_bUpdating = true;  // it is told no more until it has been loaded again
      const std::string line = text(" Error=" + CurrentExceptionText() + " |", derived);
      LogError(line);
      TExceptionObject::SilentException(this, line);
    };
    platform::Guard(tell, drop);
    const int64_t elapsed = HighResNowNs() - start;
    if (nIndex == 0 || elapsed >= kSlowNotice)
      LogPerformance(text({}, derived), elapsed, PerformanceLogType::pltCalc);
  });
}

void TCustomDataSerie::OnNewData(int32_t nBaseIndex, TUpdateType UpdateType, const TSerieItem& OldQuote) {
  using enum TUpdateType;
  if (m_bUpdating) return;  // what ends the load covers this
  const int64_t start = HighResNowNs();
  const int32_t baseCount = BaseSerie()->Count();
  // Lost means that the series once had items and now has none, or that the change reaches too far
  // back in the base to be followed step by step.
  const bool isLost = m_bHasData && (m_DataSerie->Count() == 0 || IsFarBehind(baseCount - nBaseIndex));
  const bool isInBase = UpdateType == Full && nBaseIndex >= 0 && nBaseIndex < baseCount;
  // Nothing matches only the last branch below, so a lost series is loaded anew whatever the
  // change was.
  const TUpdateType kind = isLost ? Nothing : UpdateType;
  int full = 0;  // 1 to 3: why so much is made again, for the log
  int32_t changed = -1;
  if (kind == Added) {
    // Only the first result is kept, being the lowest own item touched; the notice covers
    // everything from there on.
    changed = CreateSerieValuesAddTrade(nBaseIndex);
    NotifyClosedCandles();
    // One notice may stand for several new items: index 100 with 103 items in the base leads
    // through 101 and 102 as well.
    for (int32_t index = nBaseIndex + 1; index < baseCount; ++index) CreateSerieValuesAddTrade(index);
  } else if (kind == Edited || kind == Inserted || kind == Deleted) {
    // The deleted item is gone from the base, so the work starts at the one before it: a deletion
    // at 5 starts at 4, one at 0 stays at 0.
    changed = UpdateFromChangedBaseItem(kind == Deleted ? std::max(nBaseIndex - 1, 0) : nBaseIndex);
  } else if (kind == Full && isInBase && (m_bCreatedLocal || PositionOfBaseItem(nBaseIndex) > 0)) {
    full = 3;
    changed = RecreateFromBaseIndex(nBaseIndex);
  } else {
    // For the log, 1 is a lost series, 3 a Full change within the base, and 2 any other type or an
    // index outside the base.
    full = isLost ? 1 : isInBase ? 3 : 2;
    m_DataSerie->Clear();
    // Keeps out further changes of the base until the load ends. Since changed stays -1 in this
    // branch, no second notice follows below.
    m_bUpdating = true;
    m_bCreatedLocal ? CreateSerieValuesLocally() : CreateSerieValues();  // and tell everybody
  }

  const auto where = [this] { return "TCustomDataSerie.OnNewData: " + ToString(); };
  if (full != 0) LogCalc(fmt::format("{} | Full {}", where(), full));
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed >= kSlowNotice || UpdateType == Deleted || UpdateType == Inserted || UpdateType == Full) {
    const bool isTrade = OldQuote.Size() == sizeof(IntraSignal);
    LogPerformance(
        fmt::format("{} | Full={} Type={} Base={}/{} Processed={} | Modified={}/{}{}", where(),
                    BoolToText(full != 0), UpdateTypeToString(UpdateType), nBaseIndex, baseCount,
                    baseCount - nBaseIndex, changed, m_DataSerie->Count(),
                    isTrade ? " | OldQuote=" + OldQuote.As<IntraSignal>().ToString() : std::string()),
        elapsed, PerformanceLogType::pltCalc);
  }
  if (changed < 0) return;
  // With 50 items the mark is 50, so the search for closed candles starts at 51 and finds none.
  if (full != 0) m_nLastClosedIndex = m_DataSerie->Count();  // it came with a history, and closes no more
  NotificaNewData(changed, Nothing);
  // Brings the mark back to 48 or 49 of those 50 items; left at 50, it would make the timer pass
  // over the candle that comes next.
  if (full != 0) SkipClosedCandles();
}

// Series built from trades are loaded anew rather than led through so many of them. A book map is not, since
// nobody knows the books that it has shown.
bool TCustomDataSerie::IsFarBehind(int32_t nItems) const {
  constexpr int32_t kFar = 20'000;
  const TDataSerieLevel level = m_DataSerieID.Level;
  // Depends on the order of TDataSerieLevel: a level placed between Aggressor and Second is
  // treated as built from trades.
  return nItems > kFar && (level == TDataSerieLevel::Trade ||
                           (level >= TDataSerieLevel::Aggressor && level <= TDataSerieLevel::Second));
}

// Where an own item holds the base item, or would.
int32_t TCustomDataSerie::PositionOfBaseItem(int32_t nBaseIndex) {
  const TQuoteIdentifier id = m_BaseDataSerie->GetQuoteID(nBaseIndex);
  int32_t position = -1;
  // Whether the id was found does not matter here. If it was not, the position is that of the own
  // item before it, or -1 if the id is older than the first.
  m_DataSerie->Find(id.dtDate, id.nQuoteNumber, position);
  return position;
}

int32_t TCustomDataSerie::RecreateFromBaseIndex(int32_t nBaseIndex) {
  if (!m_BaseDataSerie) return -1;
  // With no base items there is no id to look for; the series is then cleared like one whose
  // change falls in its first item.
  const int32_t position = m_BaseDataSerie->Count() > 0 ? PositionOfBaseItem(nBaseIndex) : -1;
  int32_t baseStart = 0;
  if (position > 0) {
    // The rebuild starts where the own item starts, not at the changed base item. If own item 12
    // starts at base item 240 and the change is at 250, starting at 250 would lose the part from
    // 240 to 249. If the start is not in the base, nothing is deleted.
    if (!m_BaseDataSerie->IndexOf(m_DataSerie->GetQuoteID(position), baseStart)) return -1;
    DeleteFrom(position);
  } else {
    m_DataSerie->Clear();
  }
  return CreateSerieValuesFrom(baseStart);
}

void TCustomDataSerie::BaseSerieReceived() {
  const int64_t start = HighResNowNs();
  int32_t index = 0;
  // m_qidLastTrade marks how far the own items reach, so only what follows from that base item is
  // made again. If the base does not hold it, the items stay as they are.
  if (m_BaseDataSerie->IndexOf(m_qidLastTrade, index)) {
    const int32_t changed = RecreateFromBaseIndex(index);
    NotificaNewData(changed, TUpdateType::Full);
    LogPerformance(fmt::format("TCustomDataSerie.BaseSerieReceived: {} | Base={} / {} Notify={} / {} | ",
                               ToString(), index, m_BaseDataSerie->Count(), changed, m_DataSerie->Count()),
                   HighResNowNs() - start, PerformanceLogType::pltCalc);
  }
  // Emptied in both cases, so the same id does not lead to a second rebuild.
  m_qidLastTrade = TQuoteIdentifier::Empty();
  NotificaDataConsistent();
}

void TCustomDataSerie::RecreateSerie(bool a_bUseRT) {
  if (!m_BaseDataSerie) return;
  m_bUpdating = true;
  CallReported(this, "TCustomDataSerie.RecreateSerie: " + ToString() + " | Error=", [&] {
    const int32_t count = m_DataSerie->Count();
    if (m_DataSerieID.Level == TDataSerieLevel::Week && count > 1) {  // older weeks do not change
      int32_t baseStart = 0;
      // Of 30 weeks, the items 28 and 29 are deleted and made again, starting at the base item
      // with which week 28 begins.
      m_BaseDataSerie->IndexOf(m_DataSerie->GetQuoteID(count - 2), baseStart);
      DeleteFrom(count - 2);
      CreateSerieValuesFrom(std::max(baseStart, 0));
      return;
    }
    m_DataSerie->Clear();
    ResetConfig();
    if (!a_bUseRT) {
      CreateSerieValuesFrom(0);
      return;
    }
    // Leads the base items one by one through the method that also serves live additions, instead
    // of building them in one go.
    for (int32_t index = 0; index < m_BaseDataSerie->Count(); ++index) CreateSerieValuesAddTrade(index);
  });
  EndLocalBuild(TUpdateType::Nothing);
}

void TCustomDataSerie::CreateSerieValuesLocally() {
  constexpr int32_t kMaxBaseItems = 100'000;
  const int64_t start = HighResNowNs();
  // Items that are already there are kept; then only the last id is recorded as consistent.
  const bool isBuilt = m_BaseDataSerie && m_DataSerie->Count() == 0;
  CallReported(this, "TCustomDataSerie.CreateSerieValuesLocally: " + ToString() + " | Error=", [&] {
    if (isBuilt) {
      // Only the newest 100,000 base items are used: a base of 250,000 starts at 150,000, a
      // shorter one at 0.
      CreateSerieValuesFrom(std::max(m_BaseDataSerie->Count() - kMaxBaseItems, 0));
    } else {
      UpdateLastConsistent("TCustomDataSerie.CreateSerieValuesLocally", LastQuoteID());
    }
    LogPerformance(fmt::format("TCustomDataSerie.CreateSerieValuesLocally: {} |{}{}", ToString(),
                               isBuilt ? " Created serie locally" : "", QuoteRangeToString()),
                   HighResNowNs() - start, PerformanceLogType::pltCalc);
    SendStatistic(TStatisticType::stCreateSerieLocal, ToString());
  });
  // A local build does not count as consistent, and AddSGDB tells this to cursors that join later.
  m_bConsistent = m_bRequesting = false;
  EndLocalBuild(TUpdateType::Full);
}

void TCustomDataSerie::EndLocalBuild(TUpdateType UpdateType) {
  // From now on, a Full change of the base rebuilds this series from the base instead of calling
  // CreateSerieValues.
  m_bCreatedLocal = true;
  // Has to come before the notices, because NotifyMain holds most levels back while the flag is
  // set.
  m_bUpdating = false;
  NotificaProgress(100);
  NotificaNewData(0, UpdateType);
  SkipClosedCandles();
}

}  // namespace kestro
