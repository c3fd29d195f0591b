#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"
#include "records/SerieItems.h"

namespace kestro {

class TPageDataSerie;

// The period kind of a data series.
KESTRO_CODES(TDataSerieLevel, Trade, Minute, Day, Week, Month, Year, Aggressor, Lot, Tick, Inversion, Qtd,
             Renko, Range, PointFigure, Kagi, PriceAction, VarInv, Second, Volume, BookMap = 200);
inline constexpr TDataSerieLevel kNoSerieLevel{255};

inline std::string DataSerieLevelToString(TDataSerieLevel level) { return CodeToName(level, "NONE"); }
std::string DataSerieLevelToDisplayString(TDataSerieLevel level);
bool IsDayOrLongerLevel(TDataSerieLevel level);
bool IsTimeBasedLevel(TDataSerieLevel level);
bool IsIntradayLevel(TDataSerieLevel level);

// A data series: one asset seen at one period kind. Series are equal when asset, level, offset and factor
// are; the two flags do not count.
struct TDataSerieIdentifier {
  TAssetIdentifier AssetID;
  TDataSerieLevel Level = TDataSerieLevel::Trade;
  int32_t Offset = 0;  // length in units of the level: 5 minutes. Trades by 1 are the single trades
  int32_t Factor = 0;
  bool HasAfterMarket = true;
  bool Adjusted = false;

  static TDataSerieIdentifier CreateTrade(TAssetIdentifier asset) {
    return {std::move(asset), TDataSerieLevel::Trade, 1, 1};
  }

  bool operator==(const TDataSerieIdentifier& other) const;
  uint32_t GetHashCode() const;
  std::string ToString() const;  // "[PETR4_B_0][1, 1 Trade AF NA]"

  bool IsTradeSerie() const { return Level == TDataSerieLevel::Trade && Offset == 1; }
  bool IsVolumeSerie() const { return Level == TDataSerieLevel::Volume && Offset == 1; }
  bool IsDailySerie() const { return Level == TDataSerieLevel::Day && Offset == 1; }
  bool HasCandleItems() const;
  std::string_view GetFileExtension() const;

  // The items of the series: records of one kind and size, described in SerieItems.h. An item of another size
  // counts as none; none has no copy and the close and the trade count 0.
  size_t GetItemSize() const;
  TSerieItem NewItem() const { return TSerieItem(GetItemSize()); }  // all bytes zero
  TSerieItem CloneItem(TSerieItemView item) const;
  double GetItemClose(TSerieItemView item) const;
  int64_t GetItemTradeCount(TSerieItemView item) const;
  bool ItemsEqual(TSerieItemView a, TSerieItemView b) const;  // false unless there are two
};

// Also for series that may be absent.
bool DataSerieIdentifiersEqual(const TDataSerieIdentifier* a, const TDataSerieIdentifier* b);

inline constexpr TDateTime kNoQuoteDate = -35560.0;
inline constexpr uint32_t kLastQuoteNumber = 0xFFFFFFFF;

// The place of an item in its series: its time, rounded to whole milliseconds, then its number.
struct TQuoteIdentifier {
  TDateTime dtDate = 0;
  uint32_t nQuoteNumber = 0;

  static TQuoteIdentifier Empty() { return {kNoQuoteDate, kLastQuoteNumber}; }
  static TQuoteIdentifier FromDate(TDateTime date) { return {date, 0}; }

  std::weak_ordering operator<=>(const TQuoteIdentifier& other) const;
  bool operator==(const TQuoteIdentifier& other) const { return (*this <=> other) == 0; }
  TQuoteIdentifier Next() const;
  TQuoteIdentifier Prior() const;
  std::string ToString() const;
};

int CompareQuoteIdentifiers(const TQuoteIdentifier& a, const TQuoteIdentifier& b);
int CompareQuoteIdentifierThenAsset(const TQuoteIdentifier& quoteA, const TQuoteIdentifier& quoteB,
                                    const TAssetIdentifier& assetA, const TAssetIdentifier& assetB);

// One item of one series on its way between threads. Whoever holds the record owns the item.
struct TDataSerieQuote {
  TDataSerieIdentifier DataSerieID;
  TSerieItem pQuote;
  bool bIsLast = false;  // the last item of a history
};

// What the calculation has made of a series: all of it, or a run of items that belongs at a position.
struct SerieResultRec {
  TDataSerieIdentifier DataSerieID;
  std::shared_ptr<TPageDataSerie> Serie;
  std::vector<TSerieItem> lstQuotes;
  int32_t nStartQuote = 0;
  int64_t dtDelay = 0;  // when it was queued (HighResNowNs)
};

struct TDataSerieProgress {
  TDataSerieIdentifier DataSerieID;
  int32_t nProgress = 0;  // percent
};
using QuoteSerieProgressRec = TDataSerieProgress;

struct TDataSerieRefreshConsistent {
  TDataSerieIdentifier DataSerieID;
  bool Consistent = false;
};

struct TDataSerieRefreshMaxCandle {
  TDataSerieIdentifier DataSerieID;
  bool MaxCandle = false;
};

struct TIntervalTicker {
  TDataSerieLevel Interval = TDataSerieLevel::Trade;
  int32_t nOffset = 0;
  int32_t nFactor = 0;

  bool operator==(const TIntervalTicker&) const = default;
};

// A request for the history of a series.
struct DataSerieRequest {
  TDataSerieIdentifier DataSerieID;
  TQuoteIdentifier qidBegin;
  TQuoteIdentifier qidEnd;
  int32_t nCandles = 0;
  TDateTime dtLastTrade = 0;  // the last trade known
  uint32_t nLastTrade = 0;
  uint32_t ThreadID = 0;  // who asked
  int32_t nProgress = 0;  // percent
  bool bPartial = false;
  int64_t nBatchesTotalProgress = 0;
  std::optional<std::vector<std::shared_ptr<TPageDataSerie>>> lstBatches;  // present: fetched in batches
  bool bFromChecksum = false;
  bool bWaitOthers = false;
  bool bLocallySent = false;
  TQuoteIdentifier qidOriginalEnd;
  uint32_t nPriority = 0;

  std::string ToString() const;
};

// Dates as log lines show them, in the pattern of the user's language; dates that mean "none" have fixed
// texts.
std::string DateToLogString(TDateTime date);
std::string DateTimeMsToLogString(TDateTime date);

}  // namespace kestro

template <>
struct std::hash<kestro::TDataSerieIdentifier> {
  size_t operator()(const kestro::TDataSerieIdentifier& serie) const { return serie.GetHashCode(); }
};
