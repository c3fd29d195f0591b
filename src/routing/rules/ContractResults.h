#pragma once

#include <cstdint>
#include <vector>

namespace kestro {

class TCustomAsset;

// What a position in futures of crypto currencies has earned, short ones with a negative quantity: money, or
// percent of the margin, which `dFactor` divides. `bInQuote`: inverse contracts, which earn their own coin,
// are worked out in the currency of the price. 0 without an asset, and on exchanges that trade no such
// futures.
double CalcRerizeContractResult(const TCustomAsset* Asset, int64_t nQtd, double dPriceOpen, double dPriceLast,
                                bool bPercent, double dFactor, bool bInQuote);

// What a quantity of units is worth at the price.
double CalcOrderFinancialValue(const TCustomAsset* Asset, double dQtd, double dPrice);

// Where the largest value stands that is not negative. `nGap`: how far it is above the next one, or above 0.
std::vector<int32_t> GetIndexesOfMaxValue(const std::vector<int64_t>& Values, int64_t& nGap);

}  // namespace kestro
