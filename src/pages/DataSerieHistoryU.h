#pragma once

#include <memory>
#include <utility>

#include "pages/PageDataSerieU.h"
#include "records/DataSerieRecords.h"

namespace kestro {

// A history with the request that it answers. One that was fetched in batches travels as these, in the
// request: they are many, and whoever receives them should not wait for a copy.
struct DataSerieHistorySignal {
  DataSerieRequest Request;
  std::shared_ptr<TPageDataSerie> DataSerie;  // of a history that came in one piece

  // Hands every item to the function, oldest first, and frees them meanwhile. Throws when one cannot be read.
  template <class Function>
  void TakeItems(Function&& function) {
    if (DataSerie) DataSerie->TakeItems(function);
    if (!Request.lstBatches) return;
    for (auto& batches = *Request.lstBatches; !batches.empty(); batches.pop_back())
      batches.back()->TakeItems(function);
  }
  // All items in one store, which may take a while. Throws when one cannot be read.
  std::shared_ptr<TPageDataSerie> TakeWhole();
};

}  // namespace kestro
