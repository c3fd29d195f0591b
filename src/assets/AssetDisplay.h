#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "records/AssetDataTypesU.h"

// How an asset is shown: its icon and its colour.
namespace kestro {

// The name of the icon. With the prefix it names the set that holds the icon as well.
std::string GetAssetIconName(std::string_view baseAsset, const TAssetIdentifier& asset,
                             std::string_view underlyingTicker, bool withPrefix, bool isCrypto,
                             bool isOption);

// The colour of the currency that the text names first, as 0x00BBGGRR.
uint32_t GetCryptoCurrencyColor(std::string_view baseAsset);

// The text without the suffix, unless the suffix also stands further in front.
std::string_view RemoveTrailingText(std::string_view text, std::string_view suffix);

}  // namespace kestro
