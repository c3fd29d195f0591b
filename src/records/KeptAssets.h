#pragma once

#include "records/AssetDataTypesU.h"

namespace kestro {

// The one copy of an identifier that stays until the program ends, for data that come too often to carry
// texts. Equal identifiers have the same address. From any thread; look it up once, not for each value.
const TAssetIdentifier* KeepAssetID(const TAssetIdentifier& asset);

}  // namespace kestro
