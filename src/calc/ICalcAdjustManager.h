#pragma once

#include <optional>
#include <vector>

#include "net/ClientDataTypesU.h"
#include "records/CorporateEventRecords.h"

namespace kestro {

// Which corporate events the prices of series are adjusted for.
struct TAdjustView {
  bool bAdjusts = false;  // dividends and the like
  bool bSplits = false;

  bool operator==(const TAdjustView&) const = default;
};

// The corporate events of the assets on the calculation thread.
class ICalcAdjustManager {
 public:
  virtual ~ICalcAdjustManager() = default;  // keeps them for the next run

  virtual void RequestAdjusts(const TAssetIdentifier& AssetID) = 0;
  virtual void AdjustHistory(AdjustMessageResultRec Adjusts) = 0;
  virtual void RemoveAsset(const TAssetIdentifier& AssetID) = 0;
  virtual void StartDataRequest(bool bReplay, const TServerExchanges& a_arExchanges) = 0;

  // Sets the view that the assets are to change to, and answers those that have another one. Each is changed
  // by a call of its own, since that can take long.
  virtual std::vector<TAssetIdentifier> ChangeAdjustView(const TAdjustView& view) = 0;
  virtual TAdjustView View() const = 0;
  virtual std::optional<TAdjustView> AssetView(const TAssetIdentifier& AssetID) const = 0;
  virtual void ChangeAssetView(const TAssetIdentifier& AssetID) = 0;
};

}  // namespace kestro
