#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "records/DataSerieRecords.h"
#include "records/MarketDataRecords.h"

namespace kestro {

// What the parameters of a series may be, both ends included.
struct TSerieRange {
  int32_t nMin = 1;
  int32_t nMax = 1;

  bool Contains(int32_t value) const { return value >= nMin && value <= nMax; }
};
TSerieRange GetSerieOffsetRange(TDataSerieLevel level);
TSerieRange GetSerieFactorRange(TDataSerieLevel level);
void NormalizeSerieParams(TDataSerieIdentifier& id);  // to the nearest that can be
bool IsValidSerieParams(TDataSerieLevel level, int32_t offset, int32_t factor);

// Whether its items are adjusted for corporate events when they are read. Weeks, months and years are built
// from adjusted days.
inline bool IsAdjustedWhenRead(const TDataSerieIdentifier& id) {
  return IsIntradayLevel(id.Level) || id.IsDailySerie();
}

// Where the series of an asset keep their files; ends with a separator.
std::string GetSerieFolder(const TAssetIdentifier& AssetID);
void DeleteSerieFiles(const TAssetIdentifier& AssetID);  // all of them; the user's studies lie there, too

// In milliseconds how long a candle of a length of time takes; aligned, only what is left of the current one.
// 0 for all other series.
int64_t CandleTimeLeft(const TDataSerieIdentifier& id, const TMarketSession& session, TDateTime now,
                       bool bAlign);

// Log what differs between two items. The labels say where each comes from: "server", "local".
void WriteDifferenceBetweenQuotes(const QuoteRec& a, const QuoteRec& b, std::string_view labelA,
                                  std::string_view labelB);
void WriteDifferenceBetweenPriceActions(const PriceActionRec& a, const PriceActionRec& b,
                                        std::string_view labelA, std::string_view labelB);

}  // namespace kestro
