#pragma once

#include "routing/positions/RoteamentoBasicAssetU.h"

namespace kestro {

class IPositionAccount;
class TRoteamentoAccountPosition;

// The position of an account or sub-account in one asset.
class TRoteamentoAccountAsset final : public TRoteamentoBasicAsset {
 public:
  TRoteamentoAccountAsset(TRoteamentoAccountPosition& Position, TAssetIdentifier AssetID, int32_t nHedgeID);

  std::optional<TPositionValue> GetActualValuePosition(TPositionType ptPositionType,
                                                       int64_t nCustomQtd = -1) override;
  // Tells the routing manager's subscribers of results, which it was asked to do.
  void UpdateFinancialResult();
};

// The position that a description and an asset name; null when there is none.
TRoteamentoAccountAsset* GetAccountAsset(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID,
                                         int32_t nHedgeID);

}  // namespace kestro
