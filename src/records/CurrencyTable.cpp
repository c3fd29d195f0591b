/*
 * Looks up currencies in one constant table, by id for codes and symbols and by code for ids. The
 * two directions treat a miss differently: an unknown id falls back to the first row, while an
 * unknown code gives 0 or false. The returned views point at string literals and stay valid for
 * the whole run.
 */
#include "records/CurrencyTable.h"

#include <algorithm>
#include <iterator>

namespace kestro {
namespace {

struct TCurrency {
  uint8_t nID;
  std::string_view strCode, strSymbol;
};

// Ids from here on are no ordinary currencies to IsCurrencyCode, so a new row's id also decides on
// which side it falls.
constexpr uint8_t kFirstCryptoID = 200;

// In the order of their ids. The symbols are what logs and users are shown, odd ones included.
constexpr TCurrency kCurrencies[] = {
    {1, "BRL", "R$"},    {2, "USD", "$"},       {3, "ZAR", "R"},       {4, "CAD", "$"},
    {5, "CLP", "R$"},    {6, "CNY", "$"},       {7, "JPY", "¥"},       {8, "MXN", "$"},
    {9, "NOK", "kr"},    {10, "RUB", "₽"},    {11, "SEK", "kr"},     {12, "CHF", "CHF"},
    {13, "TRY", "₺"},    {14, "AUD", "$"},      {15, "GBP", "£"},      {16, "EUR", "€"},
    {17, "CNH", "R$"},   {18, "SGD", "$"},      {19, "PLN", "$"},      {20, "HUF", "Ft"},
    {21, "NZD", "$"},    {22, "DKK", "kr"},     {23, "SAR", "R$"},     {24, "HKD", "$"},
    {25, "ILS", "R$"},   {26, "AED", "R$"},     {27, "THB", "R$"},     {28, "CZK", "Kč"},
    {29, "RON", "R$"},   {30, "XAG", ""},       {31, "XAU", ""},       {32, "INR", "R$"},
    {33, "HRK", "R$"},   {34, "ARS", "R$"},     {200, "USDT", "$"},    {201, "BTC", "BTC"},
    {202, "ETH", "ETH"}, {203, "XRP", "XRP"},   {204, "ADA", "ADA"},   {205, "DOGE", "DOGE"},
    {206, "XLM", "XLM"}, {207, "USDC", "USDC"}, {208, "LINK", "LINK"}, {209, "UNI", "UNI"},
    {210, "DOT", "DOT"},
};
// Bound to the first row, so putting another row before BRL would change the answer for unknown
// ids.
constexpr const TCurrency& kDefault = kCurrencies[0];

const TCurrency& FindCurrency(uint8_t id) {
  const auto* const currency = std::ranges::find(kCurrencies, id, &TCurrency::nID);
  // No row has id 0, so 0 also ends at the default and shows as "BRL" with "R$".
  return currency != std::end(kCurrencies) ? *currency : kDefault;
}

}  // namespace

std::string_view CurrencyIdToCode(uint8_t id) { return FindCurrency(id).strCode; }

std::string_view CurrencyIdToSymbol(uint8_t id) { return FindCurrency(id).strSymbol; }

bool IsCurrencyCode(std::string_view code) {
  const auto* const currency = std::ranges::find(kCurrencies, code, &TCurrency::strCode);
  // "XAU" with id 31 passes, "USDT" with id 200 does not. Codes must match exactly, in upper case.
  return currency != std::end(kCurrencies) && currency->nID < kFirstCryptoID;
}

uint8_t FindPriceCurrencyByName(std::string_view code) {
  const auto* const currency = std::ranges::find(kCurrencies, code, &TCurrency::strCode);
  // Crypto codes are found here too: "USDT" gives 200. Callers must test for 0 themselves, since
  // CurrencyIdToCode(0) would turn a miss into "BRL".
  return currency != std::end(kCurrencies) ? currency->nID : 0;
}

}  // namespace kestro
