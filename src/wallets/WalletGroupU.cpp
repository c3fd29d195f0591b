/*
 * Adds up what several wallets hold of the same asset. The constructor first sorts the assets of
 * the wallets by their id, then SumOf works out one consolidated and one intraday position for
 * each id. The result is a snapshot: later changes in the wallets do not reach it.
 */
#include "wallets/WalletGroupU.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "wallets/RoteamentoWalletAssetU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {
namespace {

// Adds a quantity at an average price to the ones before.
void Average(double& dAverage, int64_t& nWeight, int64_t nQtd, double dPrice) {
  // The size counts, not the direction, so a short position of -10 weighs 10. Starting with 10 at
  // 5.0 and adding 30 at 7.0 gives (50 + 210) / 40 = 6.5 and a weight of 40.
  const int64_t added = std::abs(nQtd);
  // Also keeps the division below from being 0 / 0 while nothing has been added.
  if (added == 0) return;
  dAverage = (dAverage * static_cast<double>(nWeight) + dPrice * static_cast<double>(added)) /
             static_cast<double>(nWeight + added);
  nWeight += added;
}

TAccPositionRec SumOf(std::span<const TRoteamentoBasicAsset* const> assets, TPositionType type) {
  TAccPositionRec sum;
  int64_t open = 0, bought = 0, sold = 0;
  for (const TRoteamentoBasicAsset* const asset : assets) {
    const int64_t quantity = asset->GetQtdOpenPosition(type);
    Average(sum.dOpenAvgPrice, open, quantity, asset->GetAvgPriceOpenPosition(type));
    Average(sum.dBuyAvgDaily, bought, asset->GetBuyQtdDaily(type), asset->GetBuyAvgPriceDaily(type));
    Average(sum.dSellAvgDaily, sold, asset->GetSellQtdDaily(type), asset->GetSellAvgPriceDaily(type));
    // Summed with its sign, unlike the weight: +10 and -10 give an open quantity of 0, though both
    // went into the average price.
    sum.nOpenQtd += quantity;
    sum.nBuyQtdDaily += asset->GetBuyQtdDaily(type);
    sum.nSellQtdDaily += asset->GetSellQtdDaily(type);
    sum.dCurBrokerage +=
        (type == TPositionType::ptIntraday ? asset->TodayBrokerage() : asset->OpenBrokerage()).ToDouble();
  }
  return sum;
}

}  // namespace

TWalletGroupPosition::TWalletGroupPosition(std::string GroupID, std::span<TWalletPosition* const> Wallets)
    : strGroupID(std::move(GroupID)) {
  std::vector<std::vector<const TRoteamentoBasicAsset*>> members;
  for (const TWalletPosition* const wallet : Wallets) {
    wallet->ForEachAsset([&](const TRoteamentoBasicAsset& asset) {
      const auto known = std::ranges::find(lstGroupAsset, asset.AssetID(), &TWalletGroupAsset::AssetID);
      // Worked out before push_back, which may invalidate the iterator. For a new asset it is the
      // old size, the very place where both lists get their new entry.
      const auto index = static_cast<size_t>(known - lstGroupAsset.begin());
      if (known == lstGroupAsset.end()) {
        // Member points into a wallet and is not owned, so the group must not be used after that
        // wallet has dropped the asset.
        lstGroupAsset.push_back({.AssetID = asset.AssetID(), .Member = &asset});
        members.emplace_back();
      }
      members[index].push_back(&asset);
    });
  }
  for (size_t i = 0; i < members.size(); ++i) {
    TWalletGroupAsset& asset = lstGroupAsset[i];
    asset.ConsolidatedPosition = SumOf(members[i], TPositionType::ptConsolidated);
    asset.IntradayPosition = SumOf(members[i], TPositionType::ptIntraday);
    asset.nQtdAssets = static_cast<int32_t>(members[i].size());
    asset.nQtdAssetsOpen =
        static_cast<int32_t>(std::ranges::count_if(members[i], [](const TRoteamentoBasicAsset* member) {
          return member->HasOpenPosition(TPositionType::ptUndefined);
        }));
  }
}

}  // namespace kestro
