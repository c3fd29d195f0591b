/*
 * Splits crypto and CFD tickers into base and quote currency by searching for separators and known
 * currency codes. A slash decides the base first; without one, a hyphen leads to the currency
 * lists, one for CFDs and others for contracts. Results are views into the ticker or into the
 * constant tables, so the ticker must outlive them. The inverse test builds on these functions and
 * compares the parts of two assets crosswise.
 */
#include "records/CryptoTickerU.h"

namespace kestro {
namespace {

constexpr std::string_view kCFDCurrencies[] = {
    "ARS", "BRL", "USD", "EUR", "GBP", "JPY", "ZAR", "CAD", "CLP", "CNY", "MXN", "NOK", "RUB", "SEK", "CHF",
    "TRY", "AUD", "CNH", "SGD", "PNL", "HUF", "UAH", "INR", "NZD", "CZK", "HKD", "DKK", "HRK", "SAR"};
// BUSD must stand before USD: in "BTCBUSD" a search for USD would hit first at 4 and leave "BTCB".
constexpr std::string_view kPairCurrencies[] = {"USDT", "BUSD", "USD"};
constexpr std::string_view kContractCurrencies[] = {"USDT", "USD", "BNB", "BUSD"};

bool Contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

// Cuts the second currency off "BTCUSDT". What stands before `start` belongs to the first one.
template <size_t Count>
std::string_view BaseOfPair(std::string_view pair, const std::string_view (&currencies)[Count],
                            size_t start) {
  // The order of the list decides, not the leftmost hit. `start` keeps a leading currency from
  // being taken for the second: in "USDJPY" with start 1, USD is passed over and JPY at 3 leaves
  // "USD".
  for (const std::string_view currency : currencies) {
    if (const size_t position = pair.find(currency, start); position != pair.npos) {
      return pair.substr(0, position);
    }
  }
  return pair;
}

// The first one of "BTCUSDT" has three characters or more, that of "OPBNB" any number.
std::string_view BaseOfContract(std::string_view pair) {
  const std::string_view base = BaseOfPair(pair, kPairCurrencies, 3);
  // An unchanged pair means that no listed currency was found. Searching for BNB from 1 leaves a
  // plain "BNB" whole.
  return base == pair ? pair.substr(0, pair.find("BNB", 1)) : base;
}

}  // namespace

std::string_view GetCryptoBaseAsset(std::string_view ticker) {
  std::string_view base = ticker.substr(0, ticker.find('/'));
  // Equal sizes mean that there was no slash, as substr then took the whole ticker.
  if (base.size() == ticker.size() && Contains(ticker, "-")) {
    base = ticker.substr(0, ticker.find('-'));
    base = Contains(ticker, "-CFD") ? BaseOfPair(base, kCFDCurrencies, 1) : BaseOfContract(base);
  }
  // A ticker that starts with its separator, such as "/USDT", has no base and is returned whole.
  return base.empty() ? ticker : base;
}

std::string_view GetCryptoQuoteAsset(std::string_view ticker) {
  for (const std::string_view currency : kContractCurrencies) {
    // The hyphen ties the match to the end of the pair: "BTCUSDT-PERP" holds "USDT-" but not
    // "USD-".
    if (Contains(ticker, std::string(currency) + "-")) return currency;
  }
  std::string_view quote = ticker.substr(ticker.find('/') + 1);  // npos + 1 is the start
  if (quote.ends_with('@')) quote.remove_suffix(1);
  return quote;
}

std::string_view GetCryptoBaseRoot(std::string_view ticker) {
  const std::string_view base = GetCryptoBaseAsset(ticker);
  return base.substr(0, base.find('-'));
}

bool IsInverseCryptoPair(const TAssetIdentifier& A, const TAssetIdentifier& B) {
  // Searching from 1 demands at least one character before the slash.
  if (!A.IsCryptoExchange() || A.strTicker.find('/', 1) == std::string::npos) return false;
  const std::string_view base = GetCryptoBaseRoot(A.strTicker), quote = GetAssetCryptoQuote(A);
  // Without the first test "USDT/USDT" would be its own inverse.
  return base != quote && base == GetAssetCryptoQuote(B) && quote == GetCryptoBaseRoot(B.strTicker);
}

}  // namespace kestro
