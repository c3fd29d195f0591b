#include "pages/DataSerieHistoryU.h"

namespace kestro {

std::shared_ptr<TPageDataSerie> DataSerieHistorySignal::TakeWhole() {
  constexpr size_t kBatchesInMemory = 2;
  if (!Request.lstBatches) return std::move(DataSerie);
  auto whole = std::make_shared<TPageDataSerie>(Request.DataSerieID);
  auto batches = *std::exchange(Request.lstBatches, std::nullopt);
  const bool isLong = batches.size() > kBatchesInMemory;
  for (; !batches.empty(); batches.pop_back()) {
    whole->AddBatch(*batches.back(), 0, -1, true);
    if (!isLong) continue;
    whole->SaveToFile();
    whole->ReleaseMemory();
  }
  return whole;
}

}  // namespace kestro
