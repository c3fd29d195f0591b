#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/MergedJobs.h"
#include "records/DataSerieRecords.h"
#include "records/StudyRecords.h"

namespace kestro {

class TAsset;
class TData;
enum class IndicatorType : uint16_t;

// How results that wait for the connector thread are put together.
struct TSerieResultRule {
  static const TDataSerieIdentifier& Key(const SerieResultRec& result) { return result.DataSerieID; }
  static void Merge(SerieResultRec& waiting, SerieResultRec&& next);
};
struct TIndicatorResultsRule {
  static std::string Key(const TIndicatorResults& results);  // asset, indicator and kind
  static void Merge(TIndicatorResults& waiting, TIndicatorResults&& next);
};
struct TIndicatorProgressRule {
  static std::string Key(const IndicatorProgressRec& progress);
  static void Merge(IndicatorProgressRec& waiting, IndicatorProgressRec&& next) { waiting = std::move(next); }
};

// What the calculation thread makes of series and indicators, on its way to the assets of the connector
// thread. When that one falls behind, it gets the latest state of each.
class TSerieResults final {
 public:
  using TFindAsset = std::function<TAsset*(const TAssetIdentifier&)>;  // null when there is none

  // The window belongs to the connector thread and hands its messages to ProcessMessage().
  TSerieResults(platform::WindowId receiver, TFindAsset findAsset);

  // ---- From any thread

  void AddQuoteSerieSafe(const TDataSerieIdentifier& a_DataSerieID, std::shared_ptr<TPageDataSerie> a_Serie);
  // The items of the series from that position on; what it had there is void.
  void AddQuoteSerieItemSafe(const TDataSerieIdentifier& a_DataSerieID, std::vector<TSerieItem> a_lstQuotes,
                             int32_t a_nItemIndex);
  void UnloadSerieQuotes(const TDataSerieIdentifier& a_DataSerieID);  // nobody wants it any more
  void AddQuoteSerieProgressSafe(const TDataSerieIdentifier& a_DataSerieID, int32_t nProgress);
  void AddQuoteSerieConsistentSafe(const TDataSerieIdentifier& a_DataSerieID, bool bConsistent);
  void AddQuoteSerieMaxCandleSafe(const TDataSerieIdentifier& a_DataSerieID, bool bMaxCandle);
  void NotifyNoMoreHistory(const TDataSerieIdentifier& a_DataSerieID) {
    AddQuoteSerieMaxCandleSafe(a_DataSerieID, true);
  }

  // Lines of values end together, at the last of `a_nSGDBSize` items; a shorter one begins later. With
  // `a_bLastOnly` only their last values count.
  void AddIndicatorSerieSafe(const TDataSerieIdentifier& a_DataSerieID, int32_t a_nMainID,
                             const TDoubleListArray& Serie, IndicatorType itIndType, bool a_bLastOnly,
                             int32_t a_nSGDBSize);
  // One item of each line.
  void AddIndicatorSerieItemSafe(const TAssetIdentifier& AssetID, int32_t nID, const TDoubleListArray& Serie,
                                 int32_t nItemIndex, bool bLastOnly);
  // Everything else that can be shown: colours, trades, profiles.
  void AddIndicatorResultsSafe(TIndicatorResults Results);
  void AddIndicatorProgressSafe(const TAssetIdentifier& AssetID, int32_t nID, int32_t nProgress);
  void AddAdjustmentDataSafe(const TAssetIdentifier& AssetID, double dPrice, bool bPreview);

  // ---- On the connector thread

  // False when it is not for these. What a single result throws is reported behind `error`.
  bool ProcessMessage(uint32_t message, std::string_view error);

 private:
  void ProcessQuoteSerie();
  template <class Queue, class Apply>
  void ApplyToData(Queue& queue, size_t limit, std::string_view error, std::string_view where, Apply&& apply);
  void ProcessIndicatorSerie(std::string_view error);
  bool ProcessIndicators(uint32_t message, std::string_view error);
  template <class Queue, class Apply>
  void ApplyToIndicators(Queue& queue, size_t limit, std::string_view error, std::string_view where,
                         Apply&& apply);

  const TFindAsset m_FindAsset;
  TMergingQueue<SerieResultRec, TSerieResultRule> m_Series;
  TMessageQueueDictionaryHandler<QuoteSerieProgressRec, &QuoteSerieProgressRec::DataSerieID> m_Progress;
  TMessageQueueDictionaryHandler<TDataSerieRefreshConsistent, &TDataSerieRefreshConsistent::DataSerieID>
      m_Consistent;
  TMessageQueueDictionaryHandler<TDataSerieRefreshMaxCandle, &TDataSerieRefreshMaxCandle::DataSerieID>
      m_MaxCandle;
  TMergingQueue<TIndicatorResults, TIndicatorResultsRule> m_Indicators;
  TMergingQueue<IndicatorProgressRec, TIndicatorProgressRule> m_IndicatorProgress;
  TMessageQueueDictionaryHandler<AdjustmentDataResultRec, &AdjustmentDataResultRec::AssetID> m_AdjustmentData;
};

}  // namespace kestro
