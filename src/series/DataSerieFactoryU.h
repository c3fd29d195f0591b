#pragma once

#include <memory>

#include "series/CustomDataSerieU.h"

namespace kestro {

// The series of the kind, subscribed; null when there is no such kind or its parameters cannot be. With a
// base series it is built from that.
std::unique_ptr<TCustomDataSerie> CreateDataSerieOfKind(ISerieOwner& a_Data, const TDataSerieIdentifier& id,
                                                        TCustomDataSerie* a_BaseDataSerie);

}  // namespace kestro
