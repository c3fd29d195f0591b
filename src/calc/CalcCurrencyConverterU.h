#pragma once

#include "calc/CalcAssetU.h"
#include "calc/CalcDataLoaderU.h"
#include "dataload/CurrencyConverterBaseU.h"
#include "indicators/ICalcIndicatorManager.h"

namespace kestro {

// Rates by the latest prices that the calculation thread knows, whatever date and side are asked for.
class TCalcCurrencyConverter final : public TCurrencyConverterBase {
 public:
  explicit TCalcCurrencyConverter(TCalcDataLoader& loader) : m_Loader(loader) {}

 private:
  TConversionRate GetQuote(const TAssetIdentifier& AssetID, const TConversionMoment&) override {
    TCalcAsset* const asset = m_Loader.GetAsset(AssetID);
    if (!asset) return {};
    ICalcData* const data = asset->Data();
    const ICalcIndicatorManager* const indicators = data ? data->Indicators() : nullptr;
    const double price = KnownPrice(asset->GetQuote(), indicators ? indicators->AdjustmentPrice() : 0);
    if (price == 0) return {.ccrRes = TCurrencyConvertResult::ccrWait};
    return {TCurrencyConvertResult::ccrOK, price};
  }

  TCalcDataLoader& m_Loader;
};

}  // namespace kestro
