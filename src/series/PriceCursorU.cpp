/*
 * Computes what price cursors show beyond the stored items: prices in terms of another asset,
 * names and hashes, and values by key. TStrategyCalcs is the one part that keeps state, a row of
 * values per key.
 */
#include "series/PriceCursorU.h"

#include "assets/CustomAssetU.h"
#include "core/Text.h"
#include "core/TranslatorU.h"

namespace kestro {

bool IsOfSegment(const TCustomAsset& asset, std::string_view key) {
  // Compares texts, so the segment of the asset has to be in the language that the translator
  // gives.
  return asset.Info().strSegmento == TTranslator::Translate("CustomPriceSGDBU", key);
}

double TPriceIndexing::operator()(double dValue) const {
  // The multiplier counts even without an index. Price 10, multiplier 2, index 4 and 3 now:
  // division gives 20 / 4 * 3 = 15.
  dValue *= Indexer.nAssetMultiplier;
  if (dIndex == 0) return dValue;
  switch (Indexer.itIndexingType) {
    case TIndexingType::itDivision:
      return dValue / dIndex * dNow;
    case TIndexingType::itSum:
      return (dValue + dIndex) * dNow;
    case TIndexingType::itMultiplication:
      return dValue * dIndex * dNow;
    default:
      return (dValue - dIndex) * dNow;
  }
}

void ApplyIndexing(TSerieValues& values, double dQuantity, const TPriceIndexing& indexing) {
  for (double* const value :
       {&values.dOpen, &values.dMax, &values.dMin, &values.dClose, &values.sAgrVolBuy, &values.sAgrVolSell}) {
    *value = indexing(*value);
  }
  // A volume of 1,000 for a quantity of 100 has a mean of 10; adding an index of 4 makes 14 and
  // thus 1,400, not 1,004. Without a quantity there is no mean and the volume stays.
  if (dQuantity != 0) values.sVolume = indexing(values.sVolume / dQuantity) * dQuantity;
}

std::string GetPriceSerieName(const TCustomAsset& asset, TDataSerieLevel level, const TCustomAsset* index) {
  if (level == TDataSerieLevel::BookMap) return DataSerieLevelToDisplayString(level) + " - " + asset.Ticker();
  const std::string& name = asset.Info().strDescription;
  if (!index) return name;
  if (index->Ticker() == kDollarTicker)
    return name + TTranslator::Translate("CustomPriceSGDBU", "Dollarized");
  return name + "/" + index->Info().strDescription;
}

uint64_t GetPriceSerieHash(const TAssetIdentifier& AssetID, const std::string& strName) {
  // std::hash may differ from run to run, so the mixing is written out. Each unit goes through it
  // in turn, so the order of the characters counts.
  uint64_t hash = 0;
  for (const char16_t unit : Utf16FromText(AssetID.ToString() + "_" + strName + "__")) {
    hash += unit;  // and the finalizer of MurmurHash3
    hash = (hash ^ (hash >> 33)) * 0xff51afd7ed558ccd;
    hash = (hash ^ (hash >> 33)) * 0xc4ceb9fe1a85ec53;
    hash ^= hash >> 33;
  }
  return hash;
}

bool GetBasicValue(const TSerieValues& item, double dQtdIncrement, double& dValue, int32_t nKey) {
  const double quantity = static_cast<double>(item.nQtd) * dQtdIncrement;
  // The key is the position in this array, so its order must stay.
  const double values[] = {item.dClose, item.sVolume, quantity, item.dOpen, item.dMax, item.dMin};
  if (nKey < 0 || nKey >= std::ssize(values)) return false;
  dValue = values[nKey];
  return true;
}

bool TStrategyCalcs::Get(int32_t nPos, double& dValue, int32_t nKey) const {
  const auto found = m_Values.find(nKey);
  const bool exists = found != m_Values.end() && nPos >= 0 && nPos < std::ssize(found->second);
  dValue = exists ? found->second[static_cast<size_t>(nPos)] : 0;
  return exists;
}

void TStrategyCalcs::Set(int32_t nPos, double dValue, int32_t nKey, int32_t nSize) {
  std::vector<double>& values = m_Values[nKey];
  // Set(2, 5, 6, 4) on an empty row leaves 0, 0, 5, 0, and Get() then finds all four. A smaller
  // size cuts off the end; a negative one is not allowed, as the cast would make it huge.
  values.resize(static_cast<size_t>(nSize));
  if (nPos >= 0 && nPos < nSize) values[static_cast<size_t>(nPos)] = dValue;
}

}  // namespace kestro
