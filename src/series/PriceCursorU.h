#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "records/MarketDataRecords.h"
#include "records/SerieValues.h"

// What the price cursors of both threads have in common.
namespace kestro {

class TCustomAsset;

// The dollar of the central bank. Prices in terms of it are "dollarized".
inline constexpr std::string_view kDollarTicker = "DOLPT";

// Whether the asset is of a segment by the key of its text: "Currencies", "Inflation", "Interest".
bool IsOfSegment(const TCustomAsset& asset, std::string_view key);

// Shows the prices of an item in terms of another asset.
struct TPriceIndexing {
  TAssetIndexer Indexer;
  double dIndex = 0;  // the price of that asset then; 0: there is none
  double dNow = 1;    // what it is worth now

  double operator()(double dValue) const;
};
// The quantity is that of the volume; of a volume the mean price is what changes.
void ApplyIndexing(TSerieValues& values, double dQuantity, const TPriceIndexing& indexing);

// As the user reads it, in terms of another asset if there is one.
std::string GetPriceSerieName(const TCustomAsset& asset, TDataSerieLevel level, const TCustomAsset* index);
uint64_t GetPriceSerieHash(const TAssetIdentifier& AssetID,
                           const std::string& strName);  // the same in every run

// What ILanguageDataSerie has under the keys 0 to 5. False, and nothing in the value, for others.
bool GetBasicValue(const TSerieValues& item, double dQtdIncrement, double& dValue, int32_t nKey);

// Values that strategies keep with the items, by a key of theirs.
class TStrategyCalcs final {
 public:
  static constexpr bool IsKey(int32_t nKey) { return nKey >= 6 && nKey <= 13; }
  bool Get(int32_t nPos, double& dValue, int32_t nKey) const;  // false and 0 when there is none
  void Set(int32_t nPos, double dValue, int32_t nKey, int32_t nSize);
  void Clear() { m_Values.clear(); }

 private:
  std::unordered_map<int32_t, std::vector<double>> m_Values;
};

}  // namespace kestro
