#pragma once

#include <string>
#include <string_view>

#include "records/AssetDataTypesU.h"

// The two currencies in the ticker of a crypto asset: "ETH/USDT", "BTCUSDT-PERP", "EURUSD-CFD".
namespace kestro {

std::string_view GetCryptoBaseAsset(std::string_view ticker);   // the ticker itself when nothing splits it
std::string_view GetCryptoQuoteAsset(std::string_view ticker);  // the same
std::string_view GetCryptoBaseRoot(std::string_view ticker);    // the base without what follows a "-"
inline std::string_view GetAssetCryptoBase(const TAssetIdentifier& AssetID) {
  return GetCryptoBaseAsset(AssetID.strTicker);
}
inline std::string_view GetAssetCryptoQuote(const TAssetIdentifier& AssetID) {
  return GetCryptoQuoteAsset(AssetID.strTicker);
}

bool IsInverseCryptoPair(const TAssetIdentifier& A, const TAssetIdentifier& B);  // "ETH/USDT" and "USDT/ETH"

}  // namespace kestro
