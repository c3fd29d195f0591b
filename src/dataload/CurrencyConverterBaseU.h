#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "assets/AssetU.h"
#include "core/GlobalTimeUtilsU.h"
#include "dataload/ConversionWatchers.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"

namespace kestro {

class TCustomAssetQuote;

KESTRO_CODES(TCurrencyConvertResult,
             ccrOK,              // the rate of the market
             ccrWait,            // its asset has no price yet
             ccrFail,            // there is no rate
             ccrFallBackMoment,  // today's price in place of the one of that moment
             ccrFromFile);       // the last rate that was known
inline std::string CurrencyConvertResultToStr(TCurrencyConvertResult result) { return CodeToName(result); }
std::string CurrencyConvertResultText(TCurrencyConvertResult result);  // "Waiting"

// How many units of one currency a unit of another is worth.
struct TConversionRate {
  TCurrencyConvertResult ccrRes = TCurrencyConvertResult::ccrFail;
  double dRate = 1;     // 1 while no rate is known
  std::string strPath;  // the assets that gave it

  bool IsOK() const { return ccrRes == TCurrencyConvertResult::ccrOK; }
  bool IsMarketRate() const { return IsOK() || ccrRes == TCurrencyConvertResult::ccrFallBackMoment; }
};

// Which price of an asset is wanted, and who wants to hear when there may be another one.
struct TConversionMoment {
  static constexpr uint8_t kNoSide = 200;

  TDateTime dtDate = 0;  // 0: now
  uint8_t bosSide = kNoSide;
  ICurrencyConverterNotifiable* iNotifiable = nullptr;
  TSourceConvType sctSource = TSourceConvType::sctNone;
};

// Finds the asset whose price is the rate of two currencies: "USD/BRL" on the exchange "O" has the reals for
// a dollar. Belongs to one thread, whose assets its descendant reads.
class TCurrencyConverterBase {
 public:
  virtual ~TCurrencyConverterBase() = default;
  TCurrencyConverterBase(const TCurrencyConverterBase&) = delete;
  TCurrencyConverterBase& operator=(const TCurrencyConverterBase&) = delete;

  // The price of this asset, whose ticker names two currencies, is their rate on its exchange.
  void AddConversion(const TAssetIdentifier& AssetID);
  TConversionRate GetConvertRate(std::string_view strSource, std::string_view strDest, uint8_t nExchange,
                                 const TConversionMoment& moment);

 protected:
  static constexpr uint8_t kExchangeRates = 'O';

  TCurrencyConverterBase();  // with the national currencies

  virtual TConversionRate GetQuote(const TAssetIdentifier& AssetID, const TConversionMoment& moment) = 0;

 private:
  using TExchangeTable = std::map<uint8_t, TAssetIdentifier>;
  struct TConversion {
    TAssetIdentifier AssetID;
    bool bReversed = false;
  };

  const TExchangeTable* FindTable(std::string_view strSource, std::string_view strDest) const;
  std::optional<TConversion> FindConversion(std::string_view strSource, std::string_view strDest,
                                            uint8_t nExchange) const;
  TConversionRate GetPairRate(const TConversion& conversion, const TConversionMoment& moment);
  TConversionRate GetCrossRate(std::string_view strSource, std::string_view strDest,
                               const TConversionMoment& moment);

  std::unordered_map<std::string, TExchangeTable> m_dictConversions;  // by pair
};

std::string CurrencyPair(std::string_view strSource, std::string_view strDest);  // "USD/BRL"

// The last price, else the best that is known in place of it; 0 when there is none. `dAdjustPrice` is what is
// known of the settlement price before the exchange publishes it.
double KnownPrice(const TCustomAssetQuote& quote, double dAdjustPrice = 0);
// The same of an asset that nobody else may follow: its quote is kept up to date from now on. 0 until it is.
double CurrentPrice(TAsset& asset);

}  // namespace kestro
