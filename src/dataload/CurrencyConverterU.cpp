// Which way leads from one currency to another.
#include "dataload/CurrencyConverterU.h"

#include <algorithm>

#include "assets/AssetU.h"
#include "assets/LumeranDataTypesU.h"
#include "core/KestroDateUtils.h"
#include "datafeed/IDataFeedManager.h"
#include "dataload/IDataLoader.h"
#include "logging/ExceptionObjectU.h"
#include "records/CurrencyTable.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

using enum TCurrencyConvertResult;

constexpr std::string_view kDollar = "USD", kReal = "BRL", kTether = "USDT";

// Coins with an asset of their own for what they are worth in dollars: "BTC/RR" on "K".
constexpr std::string_view kReferenceCoins[] = {
    "WTC",    "POWR", "XRP",  "GNO",   "ZRX",  "DRGN", "LOOM", "KNC",  "YFI",  "ETH",  "ALGO",  "QNT",
    "POLY",   "XLM",  "ELF",  "1INCH", "CRV",  "DGB",  "PERP", "USDC", "XMR",  "UNI",  "USDT",  "LPT",
    "MKR",    "BCH",  "CVC",  "GRIN",  "GUSD", "ETC",  "TRX",  "VTC",  "PAY",  "DCR",  "LINK",  "ADA",
    "RENBTC", "UMA",  "BAL",  "FTT",   "SOL",  "FUN",  "DAI",  "BUSD", "OMG",  "REN",  "ZEC",   "WNXM",
    "ICP",    "NEO",  "SRM",  "USDK",  "HT",   "BTC",  "SNT",  "REP",  "AAVE", "MAID", "MANA",  "ALPHA",
    "PAXG",   "DASH", "PAX",  "CRO",   "ANT",  "XVG",  "DOGE", "BAT",  "LTC",  "SWRV", "SUSHI", "HUSD",
    "WBTC",   "PPT",  "XAUT", "QASH",  "GAS",  "SNX",  "COMP", "XEM"};
// Compares exactly, so a code in lower case is no reference coin.
bool IsReferenceCoin(std::string_view code) {
  return std::ranges::find(kReferenceCoins, code) != std::end(kReferenceCoins);
}

// Null without a loader, and also when the loader refuses the id. The class text is for its log.
TAsset* MakeAsset(const TAssetIdentifier& AssetID, std::string_view strFromClass) {
  IDataLoader* const loader = g_DataLoader;
  return loader ? loader->GetAsset(AssetID, strFromClass) : nullptr;
}
bool IsValidAsset(const TAsset* asset) { return asset && asset->HasValidDataFromServer(); }

// Exchanges that share the prices of another one.
uint8_t PriceExchange(uint8_t nExchange) {
  // One step is enough, since no result is itself a case of the switch.
  switch (nExchange) {
    case '5':
    case 'U':
    case '3':
      return 'Q';
    case ';':
      return '[';
    case 12:
      return 'T';
    default:
      return nExchange;
  }
}

// The currency over which an exchange trades those that it has no pair for.
std::string_view MiddleCurrency(uint8_t nExchange, std::string_view strSource, std::string_view strDest) {
  // On 'Z', BTC to USD goes over BRL, but BTC to BRL goes over USD because the exchange's own
  // currency is already an end. Elsewhere USD to EUR yields USD again, which GetMarketRate
  // recognizes as no way at all.
  const std::string_view own = nExchange == 'Q' || nExchange == '4' ? kTether
                               : nExchange == 'Z'                   ? kReal
                                                                    : kDollar;
  return own == strSource || own == strDest ? kDollar : own;
}

}  // namespace

// Tries the sources in a fixed order: for a past moment the stored rate, then the market, the
// reference coins, the stored rate for what failed, and last the future. The exchange is settled
// before any of them, because the key of the stored rates contains it.
TConversionRate TCurrencyConverter::GetConversionRate(std::string_view strCurrencySource,
                                                      std::string_view strCurrencyDest, uint8_t nExchange,
                                                      const TConversionMoment& moment) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  // The default rate of 1 goes out as ccrOK, even without an exchange manager.
  if (strCurrencySource.empty() || strCurrencyDest.empty() || strCurrencySource == strCurrencyDest)
    return {.ccrRes = ccrOK};
  if (!exchanges) return {};

  nExchange = PriceExchange(nExchange);
  bool hasMarket = true;
  // Other exchanges take their rates from 'O'. If the data feed does not have it, the market is
  // skipped, which leaves the stored rates and, for reals, the future.
  if (!exchanges->IsRerize(nExchange) && !exchanges->IsTallowmere(nExchange) && nExchange != kExchangeRates) {
    const IDataFeedManager* const dataFeed = g_DataFeeder;
    hasMarket = dataFeed && dataFeed->HasExchange(kExchangeRates);
    if (hasMarket) nExchange = kExchangeRates;
  }
  nExchange = exchanges->GetReplayOrigExchange(nExchange);

  // Built from the exchange found above, so exchanges that lead to the same one share their stored
  // rates.
  const TStoredRates::TRateDate key{strCurrencySource, strCurrencyDest, nExchange, moment.dtDate};
  if (!IsEmptyDate(moment.dtDate)) {  // what a rate was does not change any more
    // Returns before anything is watched, as no better rate is awaited.
    if (const std::optional<double> stored = m_StoredRates.GetConversionRate(key))
      return {ccrFromFile, *stored, std::string(strCurrencySource).append("->").append(strCurrencyDest)};
  }
  TConversionRate rate;
  if (hasMarket) {
    rate = GetMarketRate(strCurrencySource, strCurrencyDest, nExchange, moment);
    // The reference replaces the market's answer only when it is ccrOK. Otherwise the ccrWait or
    // ccrFail of the market stays, which tells the caller whether waiting makes sense.
    if (!rate.IsMarketRate()) {
      if (TConversionRate reference = GetReferenceRate(strCurrencySource, strCurrencyDest, moment);
          reference.IsOK())
        rate = std::move(reference);
    }
    // Outside the branch above, so the pair is watched whichever way gave the rate.
    Watch(GetMainAsset({CurrencyPair(strCurrencySource, strCurrencyDest), kExchangeRates, 0}), moment);
  }

  // Only ccrOK is stored: a ccrFallBackMoment price kept under this key would later pass for the
  // rate of that moment. With nothing stored, the result stays as it was.
  if (rate.IsOK()) {
    m_StoredRates.SetConversionRate(key, rate.dRate);
  } else if (const std::optional<double> stored = m_StoredRates.GetConversionRate(key)) {
    rate.ccrRes = ccrFromFile;
    rate.dRate = *stored;
  }
  // Comes last and so takes precedence over a stored rate. It is the present price of the future,
  // also for a past moment, and it is not stored.
  if (!hasMarket && strCurrencyDest == kReal) {
    if (const std::optional<double> future = NormalConversion(strCurrencySource, moment)) {
      rate.ccrRes = ccrOK;
      rate.dRate = *future;
    }
  }
  // An asset path "X|" from BTC to BRL gives "BTC->X|->BRL", and an empty one "BTC->BRL".
  const std::string way = rate.strPath.empty() ? "" : rate.strPath + "->";
  rate.strPath = std::string(strCurrencySource).append("->").append(way).append(strCurrencyDest);
  return rate;
}

TConversionRate TCurrencyConverter::GetMarketRate(std::string_view strSource, std::string_view strDest,
                                                  uint8_t nExchange, const TConversionMoment& moment) {
  TConversionRate rate = GetNewConvertRate(strSource, strDest, nExchange, moment);
  if (rate.IsMarketRate()) return rate;
  rate = GetNewConvertRate(strDest, strSource, nExchange, moment);
  if (rate.IsMarketRate()) {
    // With 5 reals for a dollar, BRL to USD is 1 / 5 = 0.2.
    rate.dRate = 1 / rate.dRate;
    return rate;
  }

  // What is left is the failed answer of the second attempt. It serves as the result of the
  // failures below, and its path must not name assets that gave no rate.
  rate.strPath.clear();
  const std::string_view middle = MiddleCurrency(nExchange, strSource, strDest);
  if (middle == strSource || middle == strDest) return rate;
  const TConversionRate first = GetNewConvertRate(strSource, middle, nExchange, moment);
  // Both legs must be ccrOK, which is stricter than above: a product that contains a fallback
  // price could not be told from a true one.
  if (!first.IsOK()) return rate;
  const TConversionRate second = GetNewConvertRate(middle, strDest, nExchange, moment);
  if (!second.IsOK()) return rate;
  // BTC to EUR over USD, at 60000 and 0.9, is 54000.
  return {ccrOK, first.dRate * second.dRate, first.strPath + second.strPath};
}

// The exchange's own asset of the pair comes first, where it has one.
TConversionRate TCurrencyConverter::GetNewConvertRate(std::string_view strSource, std::string_view strDest,
                                                      uint8_t nExchange, const TConversionMoment& moment) {
  // Registers at most one asset for the pair in the base class, which then finds the rate by
  // itself.
  const TAssetIdentifier direct{CurrencyPair(strSource, strDest), nExchange, 0};
  const TAssetIdentifier reversed{CurrencyPair(strDest, strSource), nExchange, 0};
  const TAssetIdentifier usual{direct.strTicker, kExchangeRates, 0};
  // Watches as a side effect. The reversed pair is looked at, and so watched, only when the direct
  // one is not valid.
  const auto isValid = [&](const TAssetIdentifier& id, std::string_view strFromClass) {
    TAsset* const asset = MakeAsset(id, strFromClass);
    Watch(asset, moment);  // it may get valid later
    return IsValidAsset(asset);
  };
  if (isValid(direct, "TCurrencyConverter.GetNewConvertRate1")) {
    AddConversion(direct);
  } else if (isValid(reversed, "TCurrencyConverter.GetNewConvertRate2")) {
    AddConversion(reversed);
  } else if (IsCurrencyCode(strSource) && IsCurrencyCode(strDest) &&
             MakeAsset(usual, "TCurrencyConverter.GetNewConvertRate3")) {
    // Taken without a look at its data, unlike the two above, so the price may still have to
    // arrive.
    AddConversion(usual);
  }
  // Also when nothing was added now, as an earlier call may have registered the pair.
  return GetConvertRate(strSource, strDest, nExchange, moment);
}

// By national currencies alone.
TConversionRate TCurrencyConverter::SimpleConversionRate(std::string_view strSource, std::string_view strDest,
                                                         const TConversionMoment& moment) {
  TConversionRate rate = GetConvertRate(strSource, strDest, 0, moment);
  if (rate.IsOK()) return rate;
  const TAssetIdentifier pair{CurrencyPair(strSource, strDest), kExchangeRates, 0};
  const TAsset* const asset = MakeAsset(pair, "TCurrencyConverter.SimpleConversionRate");
  // ccrWait means that the pair has an asset already, so only ccrFail adds one. The caller still
  // gets the failed rate this time.
  if (rate.ccrRes == ccrFail && IsValidAsset(asset)) AddConversion(pair);  // for the next time
  return rate;
}

// Over the dollar, which the reference price of a coin is in.
TConversionRate TCurrencyConverter::GetReferenceRate(std::string_view strSource, std::string_view strDest,
                                                     const TConversionMoment& moment) {
  const bool fromCoin = IsReferenceCoin(strSource), toCoin = IsReferenceCoin(strDest);
  if (!fromCoin && !toCoin) return {};

  // nCall ends the caller's name in the log, and '2', the target of two coins, also closes the
  // path with an arrow in place of a bar.
  const auto coinInDollars = [&](std::string_view code, char nCall) {
    const TAssetIdentifier id{std::string(code) + "/RR", 'K', 0};
    TAsset* const asset = MakeAsset(id, std::string("TCurrencyConverter.GetConversionRate") + nCall);
    if (!asset) return TConversionRate();
    Watch(asset, moment);
    const TClose close = GetClose(id, moment);
    return TConversionRate{close.ccrRes, close.dPrice,
                           id.ToTickerAndExchange() + (nCall == '2' ? "->" : "|")};
  };
  // Dollars for one unit of the source, whether it is a coin or not.
  const TConversionRate source = fromCoin ? coinInDollars(strSource, toCoin ? '1' : '3')
                                          : SimpleConversionRate(strSource, kDollar, moment);
  // The unit depends on the case: a coin gives dollars for one of it, another currency gives its
  // units for a dollar. That decides between dividing and multiplying below.
  const TConversionRate dest =
      toCoin ? coinInDollars(strDest, fromCoin ? '2' : '4') : SimpleConversionRate(kDollar, strDest, moment);
  if (!source.IsOK() || !dest.IsOK()) return {};
  // A coin at 60000 dollars, with 5 reals for a dollar, is worth 300000 reals.
  if (!toCoin) return {ccrOK, source.dRate * dest.dRate, source.strPath + dest.strPath};
  const std::string path = fromCoin ? source.strPath + dest.strPath : dest.strPath + source.strPath;
  // A coin at 60000 dollars is worth 20 of one at 3000. The divisor is not 0, because GetClose
  // gives ccrOK only together with a price.
  return {ccrOK, source.dRate / dest.dRate, path};
}

// In reals, by the price of the currency's future.
std::optional<double> TCurrencyConverter::NormalConversion(std::string_view strSource,
                                                           const TConversionMoment& moment) {
  const uint8_t currency = FindPriceCurrencyByName(strSource);
  const TAssetIdentifier future = GetCurrencyFuture(currency);
  TAsset* const asset = MakeAsset(future, "TCurrencyConverter.NormalConversion");
  if (!asset) return std::nullopt;
  // Without the date and source of the moment, since the present price is what is used.
  Watch(asset, {.iNotifiable = moment.iNotifiable});
  const double price = CurrentPrice(*asset);
  // With a multiplier of 1000, a price of 5400 gives 5.4. Without a price the caller keeps the
  // rate it has.
  return price > 0 ? std::optional(price / GetCurrencyFutureMultiplier(currency)) : std::nullopt;
}

void CreateCurrencyConverter() {
  // The object is complete before the pointer is set, so a constructor that throws leaves the
  // global unchanged. A second call needs DestroyCurrencyConverter first, as the old pointer is
  // simply overwritten.
  CallReported(nullptr, "CreateCurrencyConverter Failed | ",
               [] { g_CurrencyConverter = new TCurrencyConverter; });
}

// The global is null before the deletion begins, and a second call deletes nothing.
void DestroyCurrencyConverter() { delete g_CurrencyConverter.exchange(nullptr); }

}  // namespace kestro
