/*
 * Works out what futures positions have earned and what orders are worth, and finds the largest of
 * several values. Inverse contracts are reckoned by 1 / price, so their results arise in the coin
 * and are turned into the currency of the price on request.
 */
#include "routing/rules/ContractResults.h"

#include <algorithm>
#include <cmath>

#include "assets/CustomAssetU.h"
#include "routing/rules/RoutingAssets.h"

namespace kestro {
namespace {

double Inverse(double price) { return price != 0 ? 1 / price : 0; }

}  // namespace

double CalcRerizeContractResult(const TCustomAsset* Asset, int64_t nQtd, double dPriceOpen, double dPriceLast,
                                bool bPercent, double dFactor, bool bInQuote) {
  if (!Asset || (Asset->Bolsa() != 13 && Asset->Bolsa() != 14 && Asset->Bolsa() != '3')) return 0;
  const bool isInverse = Asset->Bolsa() == '3' || Asset->IsInverseContract();
  if (isInverse && (dPriceOpen == 0 || dPriceLast == 0)) return 0;

  const double multiplier = Asset->Bolsa() == 14 ? 1 : Asset->ContractMultiplier();
  const double contracts = multiplier * static_cast<double>(nQtd) * Asset->QtdRotIncrement();
  // 10,000 inverse units opened at 50,000 with the last price at 62,500 earn 10,000 * (0.00002 -
  // 0.000016) = 0.04 coins, or 2,500 once multiplied by the last price.
  double result = isInverse ? contracts * (Inverse(dPriceOpen) - Inverse(dPriceLast))
                            : contracts * (dPriceLast - dPriceOpen);
  if (isInverse && Asset->Bolsa() == 13) result *= dFactor;
  if (!bPercent) return isInverse && bInQuote ? result * dPriceLast : result;

  double margin = 0;
  if (Asset->Bolsa() == '3') {
    margin = std::fabs(contracts) * dFactor * Inverse(dPriceLast);
  } else if (dFactor != 0) {
    margin = std::fabs(contracts) / dFactor * (isInverse ? Inverse(dPriceOpen) : dPriceOpen);
  }
  return margin != 0 ? result * 100 / margin : 0;
}

double CalcOrderFinancialValue(const TCustomAsset* Asset, double dQtd, double dPrice) {
  if (!Asset) return dQtd * dPrice;
  // The multiplier of an inverse contract is already money, so the price plays no part.
  if (Asset->IsContractBased() && Asset->IsInverseContract()) return dQtd * Asset->ContractMultiplier();
  const bool hasMultiplier = Asset->IsContractBased() || IsForexAsset(Asset);
  return dQtd * (hasMultiplier ? Asset->ContractMultiplier() : 1) * dPrice;
}

std::vector<int32_t> GetIndexesOfMaxValue(const std::vector<int64_t>& Values, int64_t& nGap) {
  std::vector<int32_t> indexes;
  int64_t max = 0;
  nGap = 0;
  for (size_t i = 0; i < Values.size(); ++i) {
    const int64_t value = Values[i];
    if (value < max) {
      // {3, 5, 4} gives a gap of 3, then 2, then 1, with index 1 left. Equal maxima are all
      // listed, and nothing but negative values gives an empty list.
      nGap = std::min(nGap, max - value);
      continue;
    }
    if (value > max) {
      nGap = value - max;
      max = value;
      indexes.clear();
    }
    indexes.push_back(static_cast<int32_t>(i));
  }
  return indexes;
}

}  // namespace kestro
