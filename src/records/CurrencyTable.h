#pragma once

#include <cstdint>
#include <string_view>

// Currencies. Everywhere in the system a currency is one byte, its id.
namespace kestro {

// Every id has a code and a symbol: those that the table does not list are "BRL" and "R$".
std::string_view CurrencyIdToCode(uint8_t id);
std::string_view CurrencyIdToSymbol(uint8_t id);
// Whether the text is the code of a national currency or a metal; crypto currencies are not looked for.
bool IsCurrencyCode(std::string_view code);
// The id with that code, crypto currencies included; 0 when there is none.
uint8_t FindPriceCurrencyByName(std::string_view code);
constexpr uint8_t GetDefaultPriceCurrency() { return 1; }  // the local one

}  // namespace kestro
