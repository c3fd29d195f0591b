// Indicators on their way to those who show them.
#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>
#include <utility>

#include "assets/AssetU.h"
#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/WindowMessages.h"
#include "dataload/SerieResultsU.h"
#include "indicators/IAssetIndicatorManager.h"
#include "logging/LogU.h"
#include "records/IndicatorCatalogue.h"
#include "records/IndicatorLines.h"

namespace kestro {
namespace {

constexpr int64_t kSlowCall = 30'000'000;  // ns
// NaN stands for a place no value was given for. It stays distinct from a computed item without a
// value, because ShownValue has turned that one's NaN into EmptyValueMarker before the row is
// queued.
constexpr double kMissing = std::numeric_limits<double>::quiet_NaN();

// A value that could not be computed is none, but the item is there.
double ShownValue(double value) { return std::isnan(value) ? EmptyValueMarker : value; }

// Without a copy.
std::vector<IndicatorResultRec> ListOf(IndicatorResultRec result) {
  // Filling a vector from an initializer list would copy its elements, so the result is moved in
  // with push_back and its lines and rows change hands.
  std::vector<IndicatorResultRec> list;
  list.push_back(std::move(result));
  return list;
}

// The list must hold at least one result, since front() of an empty one is undefined;
// AddIndicatorResultsSafe drops empty lists before they reach the queue. The first result's asset
// stands for the whole list.
const TAssetIdentifier& AssetOf(const TIndicatorResults& results) {
  return std::visit([](const auto& list) -> const TAssetIdentifier& { return list.front().AssetID; },
                    results);
}

// To be called once the work is over, with the time taken before it. Calls under 30 ms leave no
// line.
void LogSlowCall(int64_t start, std::string_view where, const TAssetIdentifier& AssetID) {
  const int64_t elapsed = HighResNowNs() - start;
  if (elapsed < kSlowCall) return;
  LogPerformance(
      fmt::format("TBaseDataLoader.{} ({}:{}) : ", where, AssetID.strTicker, ExchangeToStr(AssetID.nBolsa)),
      elapsed, PerformanceLogType::pltKestro);
}

// Whether it makes everything before it void.
bool IsComplete(const auto& result) {
  // The branch is picked at compile time by the fields that the record type has. A serie is
  // complete when it brings lines and not only rows, an update when its index is negative, the
  // others when their optional list is set, even to an empty one. A type with none of these fields
  // counts as partial, so its results pile up behind each other.
  if constexpr (requires { result.arCotacao; })
    return !result.Serie.empty();
  else if constexpr (requires { result.nUpdateIndex; })
    return result.nUpdateIndex < 0;
  else if constexpr (requires { result.lstVolume; })
    return result.lstVolume.has_value();
  else if constexpr (requires { result.lstProfiles; })
    return result.lstProfiles.has_value();
  else if constexpr (requires { result.lstBoletada; })
    return result.lstBoletada.has_value();
  else if constexpr (requires { result.lstCandles; })
    return result.lstCandles.has_value();
  else if constexpr (requires { result.lstAgents; })
    return result.lstAgents.has_value();
  else
    return false;
}

// Rows come to the lines, or to the rows, that wait. Rows that nobody has computed say nothing.
void MergeRows(IndicatorResultRec& waiting, IndicatorResultRec&& next) {
  // The first row tells how many lines there are; without rows there would be none to read.
  if (next.arCotacao.empty()) return;
  const size_t lines = next.arCotacao.front().size();
  if (waiting.Serie.empty()) {
    // Counted before nValueIndex changes. With rows 10 to 12 waiting, a next one from 12 keeps two
    // rows and replaces the third; one from 15 keeps all three and gets rows 13 and 14 filled with
    // kMissing; one from 8 keeps none, and the waiting rows then start at 8.
    const auto kept = static_cast<size_t>(std::max(next.nValueIndex - waiting.nValueIndex, 0));
    waiting.nValueIndex = std::min(waiting.nValueIndex, next.nValueIndex);
    waiting.arCotacao.resize(kept, TDoubleArray(lines, kMissing));
    std::ranges::move(next.arCotacao, std::back_inserter(waiting.arCotacao));
    return;
  }
  // A row may have more values than there are lines waiting, for example three values for two
  // lines. The mismatch is logged and empty lines are added, so that each value has a line to go
  // to.
  if (waiting.Serie.size() < lines) {
    LogError(
        fmt::format("TBaseDataLoader.AddIndicatorSerieItemSafe: {} MainID={} | Serie Size Mismatch | "
                    "Expected={} Actual={}",
                    waiting.AssetID.ToString(), waiting.nID, lines, waiting.Serie.size()));
    waiting.Serie.resize(lines);
  }
  // The index moves along with the rows: those of a result that starts at 40 go to 40, 41, 42 and
  // so on.
  for (const TDoubleArray& row : next.arCotacao) PutIndicatorRow(waiting.Serie, next.nValueIndex++, row);
}

// Adds one result to the list that waits. The clearing must come before the look for something to
// merge with: a complete serie then finds an empty list and is stored as it is, while MergeRows
// would take only its rows and lose its lines. Rows go into the last waiting result; other record
// types are put behind the ones there.
template <class Result>
void Append(std::vector<Result>& waiting, Result&& next) {
  if (IsComplete(next)) waiting.clear();
  if constexpr (std::is_same_v<Result, IndicatorResultRec>) {
    if (!waiting.empty()) return MergeRows(waiting.back(), std::move(next));
  }
  waiting.push_back(std::move(next));
}

}  // namespace

// The index of the variant is part of the key because Merge takes from the next results the list
// type that the waiting ones have, and std::get throws if they hold another. Two kinds of results
// for one indicator thus get different keys, such as those ending in "#7#0" and "#7#2".
std::string TIndicatorResultsRule::Key(const TIndicatorResults& results) {
  const int32_t id = std::visit([](const auto& list) { return IndicatorID(list.front()); }, results);
  return fmt::format("{}#{}#{}", AssetOf(results).ToString(), id, results.index());
}
void TIndicatorResultsRule::Merge(TIndicatorResults& waiting, TIndicatorResults&& next) {
  std::visit(
      [&]<class Result>(std::vector<Result>& list) {
        // In their order, since a complete result voids those before it and the ones after it
        // build on it.
        for (Result& result : std::get<std::vector<Result>>(next)) Append(list, std::move(result));
      },
      waiting);
}
std::string TIndicatorProgressRule::Key(const IndicatorProgressRec& progress) {
  return fmt::format("{}#{}", progress.AssetID.ToString(), progress.nID);
}

void TSerieResults::AddIndicatorResultsSafe(TIndicatorResults Results) {
  // Key and AssetOf read the first result, so an empty list must not get into the queue.
  if (std::visit([](const auto& list) { return list.empty(); }, Results)) return;
  m_Indicators.Send(std::move(Results));
}

void TSerieResults::AddIndicatorSerieSafe(const TDataSerieIdentifier& a_DataSerieID, int32_t a_nMainID,
                                          const TDoubleListArray& Serie, IndicatorType itIndType,
                                          bool a_bLastOnly, int32_t a_nSGDBSize) {
  if (Serie.empty()) return;
  const int64_t start = HighResNowNs();
  // The list of offsets is set here, though still empty, because the loop below writes through it.
  IndicatorResultRec result{a_DataSerieID.AssetID, a_nMainID, {}, {}, -1, std::vector<int32_t>()};
  for (const TDoubleArray& line : Serie) {
    // With a_bLastOnly a line of 1, 2, 3 becomes just 3. An empty line is taken whole, as it has
    // no last value to point at.
    TDoubleArray& shown =
        result.Serie.emplace_back(a_bLastOnly && !line.empty() ? line.end() - 1 : line.begin(), line.end());
    std::ranges::transform(shown, shown.begin(), ShownValue);
    // Counted from the full line even if only its last value is sent: with a_nSGDBSize 100 and a
    // line of 97 values the offset is 3.
    result.lstValidOffset->push_back(a_nSGDBSize - static_cast<int32_t>(line.size()));
  }
  AddIndicatorResultsSafe(ListOf(std::move(result)));
  if (const int64_t elapsed = HighResNowNs() - start; elapsed >= kSlowCall) {
    LogPerformance(
        fmt::format("TBaseDataLoader.AddIndicatorSerieSafe: {} | [Full] | Indicator=\"{}\" MainID={}",
                    a_DataSerieID.ToString(), GetIndicatorName(itIndType), a_nMainID),
        elapsed, PerformanceLogType::pltKestro);
  }
}

void TSerieResults::AddIndicatorSerieItemSafe(const TAssetIdentifier& AssetID, int32_t nID,
                                              const TDoubleListArray& Serie, int32_t nItemIndex,
                                              bool bLastOnly) {
  if (Serie.empty() || nItemIndex < 0) return;
  const int64_t start = HighResNowNs();
  TDoubleArray row;
  for (const TDoubleArray& line : Serie) {
    // Lines can differ in length and are aligned at their ends; nItemIndex counts in the first
    // one. With lines of 100 and 90 values, item 95 is at 95 in the first and at 85 in the second.
    // Item 5 would be at -5 in the second, which gives kMissing, so the row still has one value
    // for each line.
    const ptrdiff_t position = nItemIndex + std::ssize(line) - std::ssize(Serie.front());
    const bool exists = position >= 0 && position < std::ssize(line);
    row.push_back(exists ? ShownValue(line[static_cast<size_t>(position)]) : kMissing);
  }
  // With bLastOnly the row goes to index 0, the one place that a line cut down to its last value
  // has.
  AddIndicatorResultsSafe(
      ListOf(IndicatorResultRec{AssetID, nID, {}, {std::move(row)}, bLastOnly ? 0 : nItemIndex, {}}));
  LogSlowCall(start, "AddIndicatorSerieItemSafe", AssetID);
}

void TSerieResults::AddIndicatorProgressSafe(const TAssetIdentifier& AssetID, int32_t nID,
                                             int32_t nProgress) {
  const int64_t start = HighResNowNs();
  m_IndicatorProgress.Send({AssetID, nID, nProgress});
  LogSlowCall(start, "AddIndicatorProgressSafe", AssetID);
}
void TSerieResults::AddAdjustmentDataSafe(const TAssetIdentifier& AssetID, double dPrice, bool bPreview) {
  const int64_t start = HighResNowNs();
  m_AdjustmentData.Send({AssetID, dPrice, bPreview});
  LogSlowCall(start, "AddAdjustmentDataSafe", AssetID);
}

// ---- On the connector thread

template <class Queue, class Apply>
void TSerieResults::ApplyToIndicators(Queue& queue, size_t limit, std::string_view error,
                                      std::string_view where, Apply&& apply) {
  // The asset is looked up only now, on delivery. If there is none, or it has no indicators, the
  // result is dropped without a log line.
  queue.Drain(limit, 0, error, [&](const auto& result) {
    const int64_t start = HighResNowNs();
    TAsset* const asset = m_FindAsset(result.AssetID);
    if (asset && asset->Indicators()) apply(*asset->Indicators(), result);
    LogSlowCall(start, where, result.AssetID);
  });
}

void TSerieResults::ProcessIndicatorSerie(std::string_view error) {
  constexpr size_t kFewest = 5, kMost = 100;
  // Carries the end of one delivery to the next, so that the time spent between two of them is
  // measured as well.
  int64_t last = HighResNowNs();
  m_Indicators.Drain(
      std::clamp(m_Indicators.GetCount(), kFewest, kMost), 0, error, [&](TIndicatorResults results) {
        TAsset* const asset = m_FindAsset(AssetOf(results));
        IAssetIndicatorManager* const indicators = asset ? asset->Indicators() : nullptr;
        if (!indicators) return;
        // Read before AddResults, which is given the results by move; afterwards the list can no
        // longer be relied on for the log line.
        const auto [id, count, isFull] = std::visit(
            [](const auto& list) {
              return std::tuple(IndicatorID(list.front()), list.size(), IsComplete(list.front()));
            },
            results);
        const int64_t start = HighResNowNs();
        indicators->AddResults(std::move(results));
        // The span from before to start is the time it took to get at the results, the one from
        // start to end is AddResults. Results without an asset return above and leave last alone,
        // so their time counts towards the next delivery.
        const int64_t end = HighResNowNs(), before = std::exchange(last, end);
        // The name is looked up only for steps of 30 ms or more. An empty one therefore means a
        // quick step or an indicator without a name, and neither is logged.
        const std::string name = end - before >= kSlowCall ? indicators->IndicatorName(id) : "";
        if (name.empty()) return;
        const TAssetIdentifier& AssetID = asset->GetAssetID();
        LogPerformance(
            fmt::format("TBaseDataLoader.ProcessIndicatorSerie ({}:{}) {} | lstPending: {} | QuotesCount: {} "
                        "| lstQuotes: {}",
                        AssetID.strTicker, ExchangeToStr(AssetID.nBolsa),
                        isFull ? "Full: " + name + " +" : name, MicrosecondsText(start - before), count,
                        MicrosecondsText(end - start)),
            end - before, PerformanceLogType::pltKestro);
      });
}

// ProcessMessage hands on the messages it has no case for. False means that the message belongs to
// none of the queues here either.
bool TSerieResults::ProcessIndicators(uint32_t message, std::string_view error) {
  constexpr size_t kMost = 100, kAdjusts = 20;
  switch (message) {
    case WM_INDICATOR_SERIE:
      ProcessIndicatorSerie(error);
      return true;
    case WM_INDICATOR_PROGRESS:
      ApplyToIndicators(m_IndicatorProgress, kMost, error, "ProcessIndicatorProgress",
                        [](IAssetIndicatorManager& indicators, const IndicatorProgressRec& progress) {
                          indicators.AddIndicatorProgress(progress.nID, progress.nProgress);
                        });
      return true;
    case WM_ADJUSTMENT_DATA:
      ApplyToIndicators(m_AdjustmentData, kAdjusts, error, "ProcessAdjustmentData",
                        [](IAssetIndicatorManager& indicators, const AdjustmentDataResultRec& result) {
                          indicators.AddAdjustmentData(result.dAdjust, result.bPreview);
                        });
      return true;
    default:
      return false;
  }
}

}  // namespace kestro
