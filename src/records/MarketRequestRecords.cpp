/*
 * Sorts security-list entries by asset identifier, so two entries that differ in name, strike or
 * validity alone count as equivalent.
 */
#include "records/MarketRequestRecords.h"

namespace kestro {

bool TSecurityAssetIDComparer::operator()(const TSecurityAssetID& left, const TSecurityAssetID& right) const {
  return CompareAssetIdentifiers(left.AssetID, right.AssetID) < 0;
}

}  // namespace kestro
