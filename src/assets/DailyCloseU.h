#pragma once

#include <optional>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"

namespace kestro {

// The close of a session, plain and adjusted for corporate events.
struct TDailyClose {
  double dLastClose = 0;
  double dAdjustedLastClose = 0;

  bool operator==(const TDailyClose&) const = default;
};

// The last close on an asset's present day and, since a day ends by the servers' clock while nothing comes,
// on the next one. Nothing: the server has yet to tell it.
struct TDailyCloses {
  std::optional<TDailyClose> Today;
  TDateTime dtTomorrow = 0;  // when the next day begins
  std::optional<TDailyClose> Tomorrow;

  bool operator==(const TDailyCloses&) const = default;
};

// The last one now, from any thread. Nothing for an asset that is not held, too, or was parked on an
// earlier day: then the data loader has to be asked for the asset, and its quote to keep it subscribed.
std::optional<TDailyClose> GetDailyClose(const TAssetIdentifier& AssetID);

// For the quotes of the calculation thread.
void PublishDailyCloses(const TAssetIdentifier& AssetID, const TDailyCloses& closes);
void WithdrawDailyCloses(const TAssetIdentifier& AssetID);

}  // namespace kestro
