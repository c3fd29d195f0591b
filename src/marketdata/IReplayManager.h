#pragma once

#include <atomic>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"

namespace kestro {

// What the rest of the library asks of the replays of past days. On the connector thread.
class IReplayManager {
 public:
  virtual bool HasActiveReplay() const = 0;
  virtual bool HasActiveReplay(const TAssetIdentifier& AssetID, bool bReference) const = 0;
  virtual void NewReplaySignal(TDateTime dtSignal) = 0;  // data of that moment was replayed

 protected:
  ~IReplayManager() = default;
};

inline constinit std::atomic<IReplayManager*> g_ReplayManager{nullptr};

}  // namespace kestro
