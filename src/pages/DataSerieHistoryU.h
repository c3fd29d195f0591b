#pragma once

#include <cstdint>
#include <memory>

#include "pages/PageDataSerieU.h"
#include "records/DataSerieRecords.h"

namespace kestro {

// A history with the request that it answers. One that was fetched in batches travels as these, in the
// request: they are many, and whoever receives them should not wait for a copy.
struct DataSerieHistorySignal {
  DataSerieRequest Request;
  std::shared_ptr<TPageDataSerie> DataSerie;  // of a history that came in one piece

  // All items one by one, the oldest first; null behind the last one. Each stays until the next call. Throws
  // when one cannot be read.
  const void* TakeNext();
  // All items in one store, which may take a while. Throws when one cannot be read.
  std::shared_ptr<TPageDataSerie> TakeWhole();

  int32_t nTaken = 0;  // from the store that holds the next one
};

}  // namespace kestro
