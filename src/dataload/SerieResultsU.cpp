/*
 * Carries series and notices about them from the threads that compute them to the assets of the
 * connector thread. The Add methods put each result into a queue of its kind, where series results
 * that still wait are merged; ProcessMessage then empties the queue that a window message belongs
 * to and gives each result to the data of its asset. A full serie replaces what waits, and runs of
 * items extend or correct it, so the order in which a producer sends them matters.
 */
#include "dataload/SerieResultsU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "assets/AssetU.h"
#include "assets/DataU.h"
#include "core/WindowMessages.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "pages/PageDataSerieU.h"

namespace kestro {
namespace {

constexpr int64_t kSlowStep = 30'000'000;  // ns

// One for each thread, as several producers may send at once. It works because merging happens
// inside Send, on the thread that sends.
thread_local size_t t_nDeleted = 0;  // waiting items that the last run has made void

// Producers wait while others are at the queue, and while what waits there is put together.
template <class Queue, class Text>
void SendTimed(Queue& queue, typename Queue::TJob job, Text&& text,
               PerformanceLogType type = PerformanceLogType::pltKestro) {
  constexpr size_t kManyDeleted = 100;
  const int64_t start = HighResNowNs();
  // Must come before Send, since AppendToSerie counts up from whatever is here.
  t_nDeleted = 0;
  queue.Send(std::move(job));
  const int64_t elapsed = HighResNowNs() - start;
  // The text is made only when it is logged, and after Send, so it can show the final t_nDeleted
  // and quick calls build no string.
  if (elapsed >= kSlowStep || t_nDeleted > kManyDeleted)
    LogPerformance("TBaseDataLoader." + text(), elapsed, type);
}

// The series as it waits, up to where the run begins, and the run behind it.
void AppendToSerie(TPageDataSerie& serie, const SerieResultRec& run) {
  if (run.lstQuotes.empty() || serie.Count() < run.nStartQuote) return;  // found out by the next run
  // Cuts the serie back to where the run starts. With 100 items and a run from 98, items 99 and 98
  // go and t_nDeleted grows by 2; a negative start empties the serie. A run from 102 has already
  // returned above.
  for (; serie.Count() > std::max(run.nStartQuote, 0); ++t_nDeleted) serie.Delete(serie.Count() - 1);
  const TQuoteIdentifier first = ReadSerieItem(run.DataSerieID, run.lstQuotes.front().Data()).QuoteID();
  // Identifiers must rise where the run joins the serie. If its first item is equal to or below
  // the last one kept, the whole run is reported and left out.
  if (serie.Count() > 0 && first <= serie.LastQuoteID()) {
    TExceptionObject::SilentException(
        nullptr,
        fmt::format("TBaseDataLoader.AddQuoteSerieItemSafe : Adicionando item menor no final {} NewItem={} "
                    "LastItem={}",
                    run.DataSerieID.ToString(), first.ToString(), serie.LastQuoteID().ToString()),
        TExceptionReportKind::rkInformation);
    return;
  }
  for (const TSerieItem& item : run.lstQuotes) serie.Add(item.Data());
}

}  // namespace

// ---- Series

void TSerieResultRule::Merge(SerieResultRec& waiting, SerieResultRec&& next) {
  // Take a waiting run of items 50 to 59. A next run from 48 replaces it, one from 55 keeps the
  // first five items and goes behind them, one from 60 is simply added, and one from 61 leaves a
  // gap. If a full serie waits, the run is worked into that serie instead.
  const int32_t start = next.nStartQuote;
  if (next.Serie || (!waiting.Serie && start <= waiting.nStartQuote)) {
    waiting = std::move(next);
  } else if (waiting.Serie) {
    AppendToSerie(*waiting.Serie, next);
  } else if (start > waiting.nStartQuote + std::ssize(waiting.lstQuotes)) {
    // This mark lasts: later runs from 0 upwards leave the start at -1, and only a full serie or a
    // run with a negative start replaces the record.
    waiting.nStartQuote = -1;  // a gap: the asset asks for the whole series
  } else {
    waiting.lstQuotes.resize(static_cast<size_t>(start - waiting.nStartQuote));
    waiting.lstQuotes.insert(waiting.lstQuotes.end(), std::make_move_iterator(next.lstQuotes.begin()),
                             std::make_move_iterator(next.lstQuotes.end()));
  }
}

// Each queue is tied to a window message of its own. A new queue needs a case in ProcessMessage or
// ProcessIndicators too, or nobody takes out what waits in it.
TSerieResults::TSerieResults(platform::WindowId receiver, TFindAsset findAsset)
    : m_FindAsset(std::move(findAsset)),
      m_Series(receiver, WM_QUOTE_SERIE),
      m_Progress(receiver, WM_QUOTE_SERIE_PROGRESS),
      m_Consistent(receiver, WM_QUOTE_SERIE_CONSISTENT),
      m_MaxCandle(receiver, WM_QUOTE_SERIE_MAXCANDLE),
      m_Indicators(receiver, WM_INDICATOR_SERIE),
      m_IndicatorProgress(receiver, WM_INDICATOR_PROGRESS),
      m_AdjustmentData(receiver, WM_ADJUSTMENT_DATA) {}

void TSerieResults::AddQuoteSerieSafe(const TDataSerieIdentifier& a_DataSerieID,
                                      std::shared_ptr<TPageDataSerie> a_Serie) {
  // The serie must not be null. It is cut loose from its parent before it is queued, and from then
  // on belongs to the queue: runs sent later are written into this same object, so the caller must
  // not go on changing it.
  a_Serie->SetParent(nullptr);
  SendTimed(
      m_Series, {a_DataSerieID, std::move(a_Serie), {}, -1, HighResNowNs()},
      [&] { return "AddQuoteSerieSafe: " + a_DataSerieID.ToString(); }, PerformanceLogType::pltCalc);
}
void TSerieResults::AddQuoteSerieItemSafe(const TDataSerieIdentifier& a_DataSerieID,
                                          std::vector<TSerieItem> a_lstQuotes, int32_t a_nItemIndex) {
  SendTimed(m_Series, {a_DataSerieID, nullptr, std::move(a_lstQuotes), a_nItemIndex, HighResNowNs()}, [&] {
    return fmt::format("AddQuoteSerieItemSafe {} Del:{}", a_DataSerieID.ToString(), t_nDeleted);
  });
}
void TSerieResults::UnloadSerieQuotes(const TDataSerieIdentifier& a_DataSerieID) {
  const int64_t start = HighResNowNs();
  bool isFull = false;
  // Reaches only results that still wait, not those already taken out. The test also notes on the
  // way whether the one removed held a full serie, which can no longer be asked afterwards.
  const size_t found = m_Series.RemoveIf([&](const SerieResultRec& result) {
    if (result.DataSerieID != a_DataSerieID) return false;
    isFull = result.Serie != nullptr;
    return true;
  });
  LogPerformance(fmt::format("TBaseDataLoader.UnloadSerieQuotes: {} | Found={} Full={}",
                             a_DataSerieID.ToString(), BoolToText(found > 0), BoolToText(isFull)),
                 HighResNowNs() - start, PerformanceLogType::pltKestro);
}

void TSerieResults::AddQuoteSerieProgressSafe(const TDataSerieIdentifier& a_DataSerieID, int32_t nProgress) {
  SendTimed(m_Progress, {a_DataSerieID, nProgress},
            [&] { return "AddQuoteSerieProgressSafe " + a_DataSerieID.ToString() + " : "; });
}
void TSerieResults::AddQuoteSerieConsistentSafe(const TDataSerieIdentifier& a_DataSerieID, bool bConsistent) {
  SendTimed(m_Consistent, {a_DataSerieID, bConsistent},
            [&] { return "AddQuoteSerieConsistentSafe " + a_DataSerieID.ToString() + " : "; });
}
void TSerieResults::AddQuoteSerieMaxCandleSafe(const TDataSerieIdentifier& a_DataSerieID, bool bMaxCandle) {
  SendTimed(m_MaxCandle, {a_DataSerieID, bMaxCandle},
            [&] { return "AddQuoteSerieMaxCandleSafe " + a_DataSerieID.ToString() + " : "; });
}

// ---- On the connector thread

// Series can be long: the thread does other things after a second of them.
void TSerieResults::ProcessQuoteSerie() {
  constexpr size_t kMaxPass = 200;
  constexpr int64_t kMaxTime = 1'000'000'000, kSlowPass = 500'000'000, kSlowSerie = 200'000'000;
  const int64_t start = HighResNowNs();
  // Fixed at the start, so that producers who keep adding cannot prolong the pass.
  const size_t limit = std::min(m_Series.GetCount(), kMaxPass);
  size_t done = 0;
  std::string last;
  for (; done < limit && HighResNowNs() - start < kMaxTime; ++done) {
    const int64_t step = HighResNowNs();
    std::optional<SerieResultRec> result = m_Series.Get();
    // The count was taken earlier, so the queue may hold fewer results than the limit says.
    if (!result) break;
    if (const int64_t waited = HighResNowNs() - step; waited > kSlowStep) {
      LogPerformance(
          fmt::format("TBaseDataLoader.ProcessQuoteSerie Aquire Item{} Aquire Time= {}segs Pending "
                      "List= {}",
                      result->DataSerieID.ToString(), static_cast<double>(waited) / 1e9,
                      m_Series.GetCount() + 1),
          waited, PerformanceLogType::pltKestro);
    }
    CallReported(nullptr, "TBaseDataLoader.ProcessQuoteSerie : ", [&] {
      // Set before the asset is looked up, so that both the error below and the line about the
      // whole pass can name the serie.
      last = result->DataSerieID.ToString();
      TAsset* const asset = m_FindAsset(result->DataSerieID.AssetID);
      if (!asset || !asset->Data())
        return LogError("TBaseDataLoader.ProcessQuoteSerie: " + last + " not found");
      // The text looks at the serie before the inner call moves the result away. The flag done ==
      // 0 is true for the first result of a pass only.
      CallTimed("TBaseDataLoader.ProcessQuoteSerie : AddQuoteSerie : " + last +
                    (result->Serie ? " : Full" : " : Item"),
                kSlowSerie, PerformanceLogType::pltKestro,
                [&] { asset->Data()->AddQuoteSerie(std::move(*result), done == 0); });
    });
  }
  const size_t pending = m_Series.GetCount();
  // The pass may end at its limit of 200 or after a second with results still waiting, and these
  // need another message to be taken up.
  m_Series.Resend();
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed < kSlowPass && done < kMaxPass) return;
  LogPerformance(fmt::format("TBaseDataLoader.ProcessQuoteSerie : AddQuoteSerie {} Loop: {} Pending List= {}",
                             last, done, pending),
                 elapsed, PerformanceLogType::pltKestro);
}

template <class Queue, class Apply>
void TSerieResults::ApplyToData(Queue& queue, size_t limit, std::string_view error, std::string_view where,
                                Apply&& apply) {
  // Notices for an asset that is not there, or that has no data, are dropped in silence, whereas
  // ProcessQuoteSerie logs an error for them.
  queue.Drain(limit, 0, error, [&](auto notice) {
    TAsset* const asset = m_FindAsset(notice.DataSerieID.AssetID);
    if (!asset || !asset->Data()) return;
    CallTimed(fmt::format("TBaseDataLoader.{} {}", where, notice.DataSerieID.ToString()), kSlowStep,
              PerformanceLogType::pltKestro, [&] { apply(*asset->Data(), notice); });
  });
}

// Returns whether the message was one of these queues' own, so that the caller can treat it
// otherwise if not.
bool TSerieResults::ProcessMessage(uint32_t message, std::string_view error) {
  constexpr size_t kStates = 20, kFewest = 5, kMost = 100;
  switch (message) {
    case WM_QUOTE_SERIE:
      ProcessQuoteSerie();
      return true;
    case WM_QUOTE_SERIE_PROGRESS:
      // The limit follows the number waiting, within bounds: 2 give 5, 60 give 60 and 300 give
      // 100. The two state notices below use a fixed 20.
      ApplyToData(m_Progress, std::clamp(m_Progress.GetCount(), kFewest, kMost), error,
                  "ProcessQuoteSerieProgress", [](TData& data, const QuoteSerieProgressRec& notice) {
                    data.AddQuoteSerieProgress(notice.DataSerieID, notice.nProgress);
                  });
      return true;
    case WM_QUOTE_SERIE_CONSISTENT:
      ApplyToData(m_Consistent, kStates, error, "ProcessSerieConsistent",
                  [](TData& data, const TDataSerieRefreshConsistent& notice) {
                    data.AddSerieConsistent(notice.DataSerieID, notice.Consistent);
                  });
      return true;
    case WM_QUOTE_SERIE_MAXCANDLE:
      ApplyToData(m_MaxCandle, kStates, error, "ProcessSerieMaxCandle",
                  [](TData& data, const TDataSerieRefreshMaxCandle& notice) {
                    data.AddSerieMaxCandle(notice.DataSerieID, notice.MaxCandle);
                  });
      return true;
    default:
      return ProcessIndicators(message, error);
  }
}

}  // namespace kestro
