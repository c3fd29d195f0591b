/*
 * Interns asset identifiers in one mutex-guarded set that is never emptied.
 */
#include "records/KeptAssets.h"

#include <mutex>
#include <unordered_set>

#include "core/NoDestroy.h"

namespace kestro {

const TAssetIdentifier* KeepAssetID(const TAssetIdentifier& asset) {
  static constinit std::mutex lock;
  static NoDestroy<std::unordered_set<TAssetIdentifier>> assets;  // its elements never move
  std::lock_guard guard(lock);
  // For a duplicate, insert yields the element already stored.
  return &*assets->insert(asset).first;
}

}  // namespace kestro
