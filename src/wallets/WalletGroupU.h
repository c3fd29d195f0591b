#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "records/AssetDataTypesU.h"

namespace kestro {

class TRoteamentoBasicAsset;
class TWalletPosition;

struct TAccPositionRec {
  int64_t nOpenQtd = 0;
  double dOpenAvgPrice = 0;
  int64_t nBuyQtdDaily = 0, nSellQtdDaily = 0;
  double dBuyAvgDaily = 0, dSellAvgDaily = 0;
  double dCurBrokerage = 0;
};

// What several wallets hold of one asset, at average prices.
struct TWalletGroupAsset {
  TAssetIdentifier AssetID;
  const TRoteamentoBasicAsset* Member = nullptr;  // of one wallet, for all that is the same in each
  TAccPositionRec ConsolidatedPosition, IntradayPosition;
  int32_t nQtdAssets = 0, nQtdAssetsOpen = 0;  // in how many wallets, and of these with an open position
};

// All wallets of one type in one account, seen as one, for programs around the library. It is worked out when
// somebody asks.
struct TWalletGroupPosition {
  std::string strGroupID;  // also its name
  std::vector<TWalletGroupAsset> lstGroupAsset;

  TWalletGroupPosition(std::string GroupID, std::span<TWalletPosition* const> Wallets);
};

}  // namespace kestro
