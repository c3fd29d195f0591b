#pragma once

#include <optional>

#include "records/AssetDataTypesU.h"

namespace kestro {

// The close of an asset's session before, plain and adjusted for corporate events.
struct TDailyClose {
  double dLastClose = 0;
  double dAdjustedLastClose = 0;

  bool operator==(const TDailyClose&) const = default;
};

// From any thread. Nothing for an asset that is not held, has had no quote yet, or is parked: then the data
// loader has to be asked for the asset, and its quote to keep it subscribed.
std::optional<TDailyClose> GetDailyClose(const TAssetIdentifier& AssetID);

// For the quotes, on the connector thread.
void PublishDailyClose(const TAssetIdentifier& AssetID, const TDailyClose& close);
void WithdrawDailyClose(const TAssetIdentifier& AssetID);

}  // namespace kestro
