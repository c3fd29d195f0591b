#include "records/MarketRequestRecords.h"

#include "core/Text.h"

namespace kestro {

bool TSecurityAssetIDComparer::operator()(const TSecurityAssetID& left, const TSecurityAssetID& right) const {
  return CompareOrdinal(left.AssetID.ToString(), right.AssetID.ToString()) < 0;
}

}  // namespace kestro
