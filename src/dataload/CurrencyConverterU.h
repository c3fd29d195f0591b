#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "dataload/ConversionWatchers.h"
#include "dataload/CurrencyConverterBaseU.h"
#include "dataload/StoredRates.h"
#include "platform/Thread.h"
#include "records/DataSerieRecords.h"
#include "records/MarketRequestRecords.h"

namespace kestro {

class TAsset;

// Converts amounts for accounts, positions and orders. A rate comes from an asset of the pair, a way over
// another currency, the reference price of a coin, the future of a currency, or at last from the run before.
// On the connector thread.
class TCurrencyConverter final : public TCurrencyConverterBase {
 public:
  TCurrencyConverter();
  ~TCurrencyConverter() override;

  // How many units of the second currency a unit of the first is worth for an asset of that exchange; 1 when
  // one of them is empty or both are the same. Where the amount decides about something, look at `ccrRes`: it
  // tells when there is no rate.
  TConversionRate GetConversionRate(std::string_view strCurrencySource, std::string_view strCurrencyDest,
                                    uint8_t nExchange, const TConversionMoment& moment = {});
  void RemoveNotifiable(const ICurrencyConverterNotifiable* a_iNotifiable) {
    m_Watchers.RemoveNotifiable(a_iNotifiable);
  }

  // The price of an asset at a moment; 0 when there is none.
  struct TClose {
    TCurrencyConvertResult ccrRes = TCurrencyConvertResult::ccrFail;
    double dPrice = 0;
  };
  TClose GetClose(const TAssetIdentifier& AssetID, const TConversionMoment& moment);
  void AddAssetMomentPrice(const TAssetMomentPrice& price);  // as the server answers

 private:
  class TCloseReader;

  // Ways to a rate
  TConversionRate GetMarketRate(std::string_view strSource, std::string_view strDest, uint8_t nExchange,
                                const TConversionMoment& moment);
  TConversionRate GetNewConvertRate(std::string_view strSource, std::string_view strDest, uint8_t nExchange,
                                    const TConversionMoment& moment);
  TConversionRate SimpleConversionRate(std::string_view strSource, std::string_view strDest,
                                       const TConversionMoment& moment);
  TConversionRate GetReferenceRate(std::string_view strSource, std::string_view strDest,
                                   const TConversionMoment& moment);
  std::optional<double> NormalConversion(std::string_view strSource, const TConversionMoment& moment);

  // Prices of assets
  void Watch(TAsset* asset, const TConversionMoment& moment) {
    m_Watchers.AddNotify(moment.iNotifiable, asset, moment.dtDate, moment.sctSource);
  }
  TConversionRate GetQuote(const TAssetIdentifier& AssetID, const TConversionMoment& moment) override;
  void LoadExchangeValidAssets(uint8_t nExchange);
  TClose GetAssetMomentPrice(const TAssetIdentifier& AssetID, const TConversionMoment& moment);
  double GetSerieClose(const TAsset& asset, TDataSerieLevel Interval, TDateTime dtDate);

  TConversionWatchers m_Watchers;
  TStoredRates m_StoredRates;
  std::map<std::pair<const TAsset*, TDataSerieLevel>, std::unique_ptr<TCloseReader>> m_dctSGDBs;
  struct TMomentPrice {
    double dPrice = 0;   // 0: not here yet
    int64_t nAsked = 0;  // HighResNowNs()
  };
  std::unordered_map<TAssetDate, TMomentPrice> m_dctAssetMomentPrice;
  std::unordered_set<uint8_t> m_LoadedExchanges;  // whose usual pairs are registered
  platform::Window m_Window;                      // for the server's answers
};

inline constinit std::atomic<TCurrencyConverter*> g_CurrencyConverter{nullptr};

void CreateCurrencyConverter();
void DestroyCurrencyConverter();

}  // namespace kestro
