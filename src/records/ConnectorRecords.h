#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "KestroDLL.h"
#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"

// Between the records of the public header and the library's own. Host texts are UTF-16; a null buffer has
// room for nothing.
namespace kestro {

// The asset that two texts of a host name. What they don't say is empty, or "0" for the exchange.
TAssetIdentifier MakeAssetIDFromStrings(const char16_t* ticker, const char16_t* exchange);
// Whether they are no longer than most functions take them: 10 characters and one.
bool FitAssetID(const char16_t* ticker, const char16_t* exchange);
TAssetIdentifier ConnectorAssetToAssetIdentifier(const TConnectorAssetIdentifier& asset);

// The codes of version 0 of TConnectorSendOrder.
enum class TConnectorOrderSide : uint8_t { Buy, Sell };
enum class TConnectorOrderType : uint8_t { Limit, StopLimit, Market };
// Store the low byte in any case; false when the value is none of the codes.
bool TryToConnectorOrderSide(int32_t value, TConnectorOrderSide& side);
bool TryToConnectorOrderType(int32_t value, TConnectorOrderType& type);

SYSTEMTIME DateTimeToSystemTime(TDateTime dateTime);
TDateTime SystemTimeToDateTime(const SYSTEMTIME& time);  // all zero gives 0

// These write no terminating zero.
//
// Copies the whole text or, where it does not fit, nothing. Returns its length.
int32_t CopyStringToBuffer(std::string_view text, char16_t* buffer, int32_t capacity);
// Writes over the characters that the host put there, up to their terminating zero.
void CopyStringOverBuffer(std::string_view text, char16_t* buffer);
// Copies what fits and returns how much that was.
int32_t CopyStringToFixedArray(std::string_view text, std::span<char16_t> array);

}  // namespace kestro
