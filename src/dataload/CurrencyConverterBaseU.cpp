/*
 * Works out the rate between two currencies from quoted pairs. The table of conversions is kept by
 * pair and then by exchange, and the constructor fills it with the common currencies.
 * GetConvertRate picks an entry, direct or reversed, and GetPairRate gets its quote through
 * GetQuote; pairs without a usable entry go through GetCrossRate, by way of the local currency.
 * KnownPrice and CurrentPrice help to get a price from a quote that may be incomplete.
 */
#include "dataload/CurrencyConverterBaseU.h"

#include "assets/CustomAssetQuoteU.h"
#include "indicators/IAssetIndicatorManager.h"

namespace kestro {
namespace {

constexpr std::string_view kLocalCurrency = "BRL";
constexpr std::string_view kCurrencies[] = {"AUD", "BRL", "CAD", "CHF", "CNH", "CZK", "DKK",
                                            "EUR", "GBP", "HKD", "HUF", "JPY", "MXN", "NOK",
                                            "NZD", "RUB", "SAR", "SGD", "TRY", "USD"};
constexpr TCodeName kResultTexts[] = {
    {0, "OK"}, {1, "Waiting"}, {2, "Error"}, {3, "FallBackMoment"}, {4, "FromFile"}};

}  // namespace

std::string CurrencyConvertResultText(TCurrencyConvertResult result) {
  return CodeToName(kResultTexts, result);
}

std::string CurrencyPair(std::string_view strSource, std::string_view strDest) {
  return std::string(strSource).append("/").append(strDest);
}

// The first price above 0 counts, in the order of the list: with no close and an adjusted last
// close of 5.2 the result is 5.2, whatever follows. 0 means that no price is known.
double KnownPrice(const TCustomAssetQuote& quote, double dAdjustPrice) {
  for (const double price : {quote.GetClose(), quote.Closes().dAdjustedLastDayClose, quote.Day().curAjuste,
                             dAdjustPrice, quote.Day().curAjusteAnterior}) {
    if (price > 0) return price;
  }
  return 0;
}

double CurrentPrice(TAsset& asset) {
  TAssetQuote& quote = asset.GetQuote();
  // Keeps the quote subscribed even if it has no price yet, so that a later call may find one.
  quote.KeepSubscribed();
  const IAssetIndicatorManager* const indicators = asset.Indicators();
  return KnownPrice(quote, indicators ? indicators->AdjustmentPrice() : 0);
}

TCurrencyConverterBase::TCurrencyConverterBase() {
  // Both directions are entered: 20 currencies give 20 * 19 = 380 pairs, all under kExchangeRates.
  for (const std::string_view source : kCurrencies) {
    for (const std::string_view dest : kCurrencies) {
      if (source != dest) AddConversion({CurrencyPair(source, dest), kExchangeRates, 0});
    }
  }
}

void TCurrencyConverterBase::AddConversion(const TAssetIdentifier& AssetID) {
  // A second conversion for the same pair and exchange replaces the first.
  m_dictConversions[AssetID.strTicker][AssetID.nBolsa] = AssetID;
}

auto TCurrencyConverterBase::FindTable(std::string_view strSource, std::string_view strDest) const
    -> const TExchangeTable* {
  const auto found = m_dictConversions.find(CurrencyPair(strSource, strDest));
  return found != m_dictConversions.end() ? &found->second : nullptr;
}

// Looks on the given exchange alone, first for the pair as asked and then for the opposite one,
// whose rate GetPairRate has to invert.
auto TCurrencyConverterBase::FindConversion(std::string_view strSource, std::string_view strDest,
                                            uint8_t nExchange) const -> std::optional<TConversion> {
  for (const bool reversed : {false, true}) {
    const TExchangeTable* const table =
        reversed ? FindTable(strDest, strSource) : FindTable(strSource, strDest);
    if (!table) continue;
    if (const auto found = table->find(nExchange); found != table->end())
      return TConversion{found->second, reversed};
  }
  return std::nullopt;
}

TConversionRate TCurrencyConverterBase::GetPairRate(const TConversion& conversion,
                                                    const TConversionMoment& moment) {
  TConversionRate rate = GetQuote(conversion.AssetID, moment);
  // A quote of 5 for the opposite pair becomes 0.2. Results that are not a market rate stay as
  // they are, as their dRate need not be a number to divide by.
  if (conversion.bReversed && rate.IsMarketRate()) rate.dRate = 1 / rate.dRate;
  return rate;
}

// Tries the given exchange in both directions, then the direct pair on another exchange, and last
// the way through the local currency. A result other than ccrFail, such as waiting, is returned as
// it is and starts no further search.
TConversionRate TCurrencyConverterBase::GetConvertRate(std::string_view strSource, std::string_view strDest,
                                                       uint8_t nExchange, const TConversionMoment& moment) {
  if (strSource == strDest) return {.ccrRes = TCurrencyConvertResult::ccrOK};

  std::optional<TConversion> conversion = FindConversion(strSource, strDest, nExchange);
  if (const TExchangeTable* const table = FindTable(strSource, strDest); !conversion && table) {
    const auto usual = table->find(kExchangeRates);
    // kExchangeRates is preferred; otherwise the first entry has to do. There is one, since
    // AddConversion creates a table together with its first entry.
    conversion = TConversion{usual != table->end() ? usual->second : table->begin()->second};
  }
  if (!conversion) return GetCrossRate(strSource, strDest, moment);

  TConversionRate rate = GetPairRate(*conversion, moment);
  if (rate.ccrRes != TCurrencyConvertResult::ccrFail) return rate;
  // The quote failed, so the pair is tried on kExchangeRates. If that has no entry either, the
  // failed rate is returned.
  conversion = FindConversion(strSource, strDest, kExchangeRates);
  return conversion ? GetPairRate(*conversion, moment) : rate;
}

// Multiplies two legs: 50 from the source to BRL and 0.2 from BRL to the target give 10. Both legs
// need a direct table and an OK rate; otherwise a default TConversionRate is returned, and the
// second quote is not asked for when the first is not OK.
TConversionRate TCurrencyConverterBase::GetCrossRate(std::string_view strSource, std::string_view strDest,
                                                     const TConversionMoment& moment) {
  const TExchangeTable* const first = FindTable(strSource, kLocalCurrency);
  const TExchangeTable* const second = FindTable(kLocalCurrency, strDest);
  if (!first || !second) return {};
  const TConversion firstLeg{first->begin()->second}, secondLeg{second->begin()->second};
  const TConversionRate toLocal = GetPairRate(firstLeg, moment);
  if (!toLocal.IsOK()) return {};
  const TConversionRate fromLocal = GetPairRate(secondLeg, moment);
  if (!fromLocal.IsOK()) return {};
  return {TCurrencyConvertResult::ccrOK, toLocal.dRate * fromLocal.dRate,
          toLocal.strPath + fromLocal.strPath};
}

}  // namespace kestro
