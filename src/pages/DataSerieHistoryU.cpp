/*
 * Hands out the items of a history, one by one or as a single store, and uses up what it holds on
 * the way. Batches are taken from the back of their list, where the oldest lies; DataSerie serves
 * when there are none.
 */
#include "pages/DataSerieHistoryU.h"

#include <stdexcept>
#include <utility>

#include "core/RuntimeInformationU.h"
#include "platform/Thread.h"

namespace kestro {

const void* DataSerieHistorySignal::TakeNext() {
  constexpr int32_t kReleased = 10'000;  // after so many those before are given back
  for (;; nTaken = 0) {
    const bool isBatched = Request.lstBatches && !Request.lstBatches->empty();
    std::shared_ptr<TPageDataSerie>& store = isBatched ? Request.lstBatches->back() : DataSerie;
    if (!store) return nullptr;
    if (nTaken < store->Count()) {
      if (nTaken % kReleased == 0) store->ReleaseMemory();
      if (const void* const item = store->GetItem(nTaken++)) return item;
      throw std::runtime_error("An item of " + Request.DataSerieID.ToString() + " can't be read");
    }
    // Giving a file back takes a while.
    platform::PostTask(g_nFilesThreadID, [old = std::exchange(store, nullptr)] {});
    if (isBatched) Request.lstBatches->pop_back();
  }
}

std::shared_ptr<TPageDataSerie> DataSerieHistorySignal::TakeWhole() {
  constexpr size_t kBatchesInMemory = 2;
  if (!Request.lstBatches) return std::move(DataSerie);
  auto whole = std::make_shared<TPageDataSerie>(Request.DataSerieID);
  auto batches = *std::exchange(Request.lstBatches, std::nullopt);
  const bool isLong = batches.size() > kBatchesInMemory;
  for (; !batches.empty(); batches.pop_back()) {
    whole->AddBatch(*batches.back(), 0, -1, true);
    if (!isLong) continue;
    // Unsaved frames cannot be released, so the save has to come first. With more than two batches
    // this keeps the growing store from staying in memory as a whole.
    whole->SaveToFile();
    whole->ReleaseMemory();
  }
  return whole;
}

}  // namespace kestro
