#include "dataload/SerieResultsU.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <utility>

#include "assets/AssetU.h"
#include "assets/DataU.h"
#include "core/WindowMessages.h"
#include "indicators/IAssetIndicatorManager.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "pages/PageDataSerieU.h"

namespace kestro {
namespace {

constexpr int64_t kSlow = 30'000'000;  // ns
constexpr double kMissing = std::numeric_limits<double>::quiet_NaN();

std::string IndicatorKey(const TAssetIdentifier& asset, int32_t id) {
  return fmt::format("{}#{}", asset.ToString(), id);
}

// The series as it waits, up to where the run begins, and the run behind it.
void AppendToSerie(TPageDataSerie& serie, const SerieResultRec& run) {
  if (run.lstQuotes.empty() || serie.Count() < run.nStartQuote) return;  // found out by the next run
  while (serie.Count() > std::max(run.nStartQuote, 0)) serie.Delete(serie.Count() - 1);
  const TQuoteIdentifier first = ReadSerieItem(run.DataSerieID, run.lstQuotes.front().Data()).QuoteID();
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
  const int32_t start = next.nStartQuote;
  if (next.Serie) {
    waiting = std::move(next);
  } else if (waiting.Serie) {
    AppendToSerie(*waiting.Serie, next);
  } else if (start <= waiting.nStartQuote || start > waiting.nStartQuote + std::ssize(waiting.lstQuotes)) {
    waiting = std::move(next);  // behind a gap: the asset finds that out and asks for the whole series
  } else {
    waiting.lstQuotes.resize(static_cast<size_t>(start - waiting.nStartQuote));
    waiting.lstQuotes.insert(waiting.lstQuotes.end(), std::make_move_iterator(next.lstQuotes.begin()),
                             std::make_move_iterator(next.lstQuotes.end()));
  }
}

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
  a_Serie->SetParent(nullptr);
  m_Series.Send(SerieResultRec{a_DataSerieID, std::move(a_Serie), {}, -1, false, HighResNowNs()});
}
void TSerieResults::AddQuoteSerieItemSafe(const TDataSerieIdentifier& a_DataSerieID,
                                          std::vector<TSerieItem> a_lstQuotes, int32_t a_nItemIndex) {
  m_Series.Send(
      SerieResultRec{a_DataSerieID, nullptr, std::move(a_lstQuotes), a_nItemIndex, false, HighResNowNs()});
}
void TSerieResults::UnloadSerieQuotes(const TDataSerieIdentifier& a_DataSerieID) {
  const int64_t start = HighResNowNs();
  bool isFull = false;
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
  m_Progress.Send({a_DataSerieID, nProgress});
}
void TSerieResults::AddQuoteSerieConsistentSafe(const TDataSerieIdentifier& a_DataSerieID, bool bConsistent) {
  m_Consistent.Send({a_DataSerieID, bConsistent});
}
void TSerieResults::AddQuoteSerieMaxCandleSafe(const TDataSerieIdentifier& a_DataSerieID, bool bMaxCandle) {
  m_MaxCandle.Send({a_DataSerieID, bMaxCandle});
}

// ---- Indicators

std::string TIndicatorResultRule::Key(const IndicatorResultRec& result) {
  return IndicatorKey(result.AssetID, result.nID);
}
std::string TIndicatorProgressRule::Key(const IndicatorProgressRec& progress) {
  return IndicatorKey(progress.AssetID, progress.nID);
}

// One row comes to the lines, or to the rows, that wait. Rows that nobody has computed say nothing.
void TIndicatorResultRule::Merge(IndicatorResultRec& waiting, IndicatorResultRec&& next) {
  if (!next.Serie.empty()) {
    waiting = std::move(next);
    return;
  }
  TDoubleArray& row = next.arCotacao.front();
  if (waiting.Serie.empty()) {
    const auto kept = static_cast<size_t>(std::max(next.nValueIndex - waiting.nValueIndex, 0));
    waiting.nValueIndex = std::min(waiting.nValueIndex, next.nValueIndex);
    waiting.arCotacao.resize(kept, TDoubleArray(row.size(), kMissing));
    waiting.arCotacao.push_back(std::move(row));
    return;
  }
  if (waiting.Serie.size() < row.size()) {
    LogError(
        fmt::format("TBaseDataLoader.AddIndicatorSerieItemSafe: {} MainID={} | Serie Size Mismatch | "
                    "Expected={} Actual={}",
                    waiting.AssetID.ToString(), waiting.nID, row.size(), waiting.Serie.size()));
    waiting.Serie.resize(row.size());
  }
  const ptrdiff_t longest = std::ssize(waiting.Serie.front());
  for (size_t line = 0; line < row.size(); ++line) {
    TDoubleArray& values = waiting.Serie[line];
    const ptrdiff_t position = next.nValueIndex + std::ssize(values) - longest;
    if (values.empty() || position >= std::ssize(values)) {
      values.push_back(row[line]);
    } else if (position >= 0) {
      values[static_cast<size_t>(position)] = row[line];
    }
  }
}

void TSerieResults::AddIndicatorSerieSafe(const TAssetIdentifier& AssetID, int32_t a_nMainID,
                                          const TDoubleListArray& Serie, bool a_bLastOnly,
                                          int32_t a_nSGDBSize) {
  if (Serie.empty()) return;
  IndicatorResultRec result{AssetID, a_nMainID, {}, {}, -1, std::vector<int32_t>()};
  for (const TDoubleArray& line : Serie) {
    result.Serie.emplace_back(a_bLastOnly && !line.empty() ? line.end() - 1 : line.begin(), line.end());
    result.lstValidOffset->push_back(a_nSGDBSize - static_cast<int32_t>(line.size()));
  }
  m_Indicators.Send(std::move(result));
}

void TSerieResults::AddIndicatorSerieItemSafe(const TAssetIdentifier& AssetID, int32_t nID,
                                              const TDoubleListArray& Serie, int32_t nItemIndex,
                                              bool bLastOnly) {
  if (Serie.empty()) return;
  TDoubleArray row;
  for (const TDoubleArray& line : Serie) {
    const ptrdiff_t position = nItemIndex + std::ssize(line) - std::ssize(Serie.front());
    const bool exists = position >= 0 && position < std::ssize(line);
    row.push_back(exists ? line[static_cast<size_t>(position)] : kMissing);
  }
  m_Indicators.Send(IndicatorResultRec{AssetID, nID, {}, {std::move(row)}, bLastOnly ? 0 : nItemIndex, {}});
}

void TSerieResults::AddIndicatorProgressSafe(const TAssetIdentifier& AssetID, int32_t nID,
                                             int32_t nProgress) {
  m_IndicatorProgress.Send({AssetID, nID, nProgress});
}
void TSerieResults::AddAdjustmentDataSafe(const TAssetIdentifier& AssetID, double dPrice, bool bPreview) {
  m_AdjustmentData.Send({AssetID, dPrice, bPreview});
}

// ---- On the connector thread

// Series can be long: the thread does other things after a second of them.
void TSerieResults::ProcessQuoteSerie() {
  constexpr size_t kMaxPass = 200;
  constexpr int64_t kMaxTime = 1'000'000'000;
  const int64_t start = HighResNowNs();
  const size_t limit = std::min(m_Series.GetCount(), kMaxPass);
  for (size_t done = 0; done < limit && HighResNowNs() - start < kMaxTime; ++done) {
    std::optional<SerieResultRec> result = m_Series.Get();
    if (!result) return;
    CallReported(nullptr, "TBaseDataLoader.ProcessQuoteSerie : ", [&] {
      const std::string serie = result->DataSerieID.ToString();
      TAsset* const asset = m_FindAsset(result->DataSerieID.AssetID);
      if (!asset || !asset->Data())
        return LogError("TBaseDataLoader.ProcessQuoteSerie: " + serie + " not found");
      asset->Data()->AddQuoteSerie(std::move(*result), done == 0);
    });
  }
  m_Series.Resend();
}

template <class Queue, class Apply>
void TSerieResults::ApplyToData(Queue& queue, size_t limit, Apply&& apply) {
  queue.Drain(limit, 0, "TBaseDataLoader.ProcessMessage : ", [&](auto notice) {
    TAsset* const asset = m_FindAsset(notice.DataSerieID.AssetID);
    if (asset && asset->Data()) apply(*asset->Data(), notice);
  });
}
template <class Queue, class Apply>
void TSerieResults::ApplyToIndicators(Queue& queue, size_t limit, Apply&& apply) {
  queue.Drain(limit, 0, "TBaseDataLoader.ProcessMessage : ", [&](auto result) {
    TAsset* const asset = m_FindAsset(result.AssetID);
    if (!asset || !asset->Indicators()) return;
    CallTimed("TBaseDataLoader.ProcessIndicatorSerie (" + result.AssetID.ToString() + ")", kSlow,
              PerformanceLogType::pltKestro, [&] { apply(*asset->Indicators(), std::move(result)); });
  });
}

bool TSerieResults::ProcessMessage(uint32_t message) {
  constexpr size_t kStates = 20, kFewest = 5, kMost = 100;
  switch (message) {
    case WM_QUOTE_SERIE:
      ProcessQuoteSerie();
      return true;
    case WM_QUOTE_SERIE_PROGRESS:
      ApplyToData(m_Progress, std::clamp(m_Progress.GetCount(), kFewest, kMost),
                  [](TData& data, const QuoteSerieProgressRec& notice) {
                    data.AddQuoteSerieProgress(notice.DataSerieID, notice.nProgress);
                  });
      return true;
    case WM_QUOTE_SERIE_CONSISTENT:
      ApplyToData(m_Consistent, kStates, [](TData& data, const TDataSerieRefreshConsistent& notice) {
        data.AddSerieConsistent(notice.DataSerieID, notice.Consistent);
      });
      return true;
    case WM_QUOTE_SERIE_MAXCANDLE:
      ApplyToData(m_MaxCandle, kStates, [](TData& data, const TDataSerieRefreshMaxCandle& notice) {
        data.AddSerieMaxCandle(notice.DataSerieID, notice.MaxCandle);
      });
      return true;
    case WM_INDICATOR_SERIE:
      ApplyToIndicators(m_Indicators, std::clamp(m_Indicators.GetCount(), kFewest, kMost),
                        [](IAssetIndicatorManager& indicators, IndicatorResultRec result) {
                          indicators.AddIndicatorSerie(std::move(result));
                        });
      return true;
    case WM_INDICATOR_PROGRESS:
      ApplyToIndicators(m_IndicatorProgress, kMost,
                        [](IAssetIndicatorManager& indicators, const IndicatorProgressRec& progress) {
                          indicators.AddIndicatorProgress(progress.nID, progress.nProgress);
                        });
      return true;
    case WM_ADJUSTMENT_DATA:
      ApplyToIndicators(m_AdjustmentData, kStates,
                        [](IAssetIndicatorManager& indicators, const AdjustmentDataResultRec& result) {
                          indicators.AddAdjustmentData(result.dAdjust, result.bPreview);
                        });
      return true;
    default:
      return false;
  }
}

}  // namespace kestro
