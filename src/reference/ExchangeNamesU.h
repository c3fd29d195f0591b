#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "records/AssetDataTypesU.h"

// How exchanges appear to users, by what the program's exchange manager knows.
namespace kestro {

std::string GetExchangeName(uint8_t nExchange, bool bLongName);  // in the user's language
inline std::string GetAssetExchangeName(const TAssetIdentifier& AssetID) {
  return GetExchangeName(AssetID.nBolsa, false);
}
std::string_view GetExchangeIconName(uint8_t nExchange);  // empty: it has none
// Whether a crypto exchange may give reference prices.
bool IsReferenceExchangeAllowed(uint8_t nExchange);

}  // namespace kestro
