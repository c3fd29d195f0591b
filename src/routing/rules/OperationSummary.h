#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "core/IgnoreCase.h"
#include "core/KestroTimerU.h"
#include "records/OrderRequestRecords.h"

namespace kestro {

// Quantity and validity of the last order for each asset, for programs that offer them again. Stored every
// hour in which an order was sent, and at the end.
class TOperationSummary final {
 public:
  TOperationSummary();  // on the connector thread

  // Under the routing lock. Orders at simulated brokers don't count.
  void UpdateOperationSummary(const TAssetIdentifier& AssetID, int64_t nQtd, TOrderValidity Validity,
                              const TAccountDescription& AccDesc);
  const AssetOperationSummaryRec* Find(const TAssetIdentifier& AssetID) const;  // null for none
  // Adds what was stored, and answers whether passwords were to be kept then; nothing without a file.
  std::optional<bool> LoadOperationSummary();

  // Takes the lock itself, and writes without it.
  void SaveOperationSummary();

 private:
  std::string ToBytes() const;
  void OnSaveSummaryTimer();

  std::map<std::string, AssetOperationSummaryRec, TIgnoreCase> m_lstAssets;  // by asset key text
  bool m_bUpdateSummary = false;                                             // since it was stored
  TKestroTimer m_SaveSummaryTimer;
};

}  // namespace kestro
