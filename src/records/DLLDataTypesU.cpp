/*
 * Turns an asset's identity into the two record forms of the exported interface: one points into a
 * UTF-16 buffer that the caller keeps, the other holds its characters itself.
 */
#include "records/DLLDataTypesU.h"

#include "core/Text.h"
#include "records/ConnectorRecords.h"

namespace kestro {

TAssetIdentifierRec ToAssetIdentifierRec(const TAssetIdentifier& asset, std::u16string& ticker) {
  ticker = Utf16FromText(asset.strTicker);
  // Assigning to the buffer later can leave this pointer dangling, even while the buffer lives.
  return {ticker.c_str(), asset.nBolsa, asset.ftFeed};
}

void ToAssetIdentifierIn(const TAssetIdentifier& asset, TAssetIdentifierIn& record) {
  record.TickerLength = static_cast<uint8_t>(CopyStringToFixedArray(asset.strTicker, record.Ticker));
  record.Exchange = asset.nBolsa;
  record.FeedType = asset.ftFeed;
}

}  // namespace kestro
