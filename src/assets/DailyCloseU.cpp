/*
 * Holds the present and next close of each published asset in one table, under one lock, so the
 * calculation thread can write what any thread reads.
 */
#include "assets/DailyCloseU.h"

#include <mutex>
#include <unordered_map>

#include "core/NoDestroy.h"
#include "core/RuntimeInformationU.h"

namespace kestro {
namespace {

struct TTable {
  std::mutex Lock;
  std::unordered_map<TAssetIdentifier, TDailyCloses> dctCloses;
};

TTable& Table() {
  static NoDestroy<TTable> table;
  return *table;
}

}  // namespace

std::optional<TDailyClose> GetDailyClose(const TAssetIdentifier& AssetID) {
  const TDateTime now = GetSynchronizedNow();
  TTable& table = Table();
  std::lock_guard lock(table.Lock);
  const auto closes = table.dctCloses.find(AssetID);
  if (closes == table.dctCloses.end()) return std::nullopt;
  // From dtTomorrow on, that moment included, the next day's close counts; it is copied out while
  // the lock is held and may itself be empty.
  return now < closes->second.dtTomorrow ? closes->second.Today : closes->second.Tomorrow;
}

void PublishDailyCloses(const TAssetIdentifier& AssetID, const TDailyCloses& closes) {
  TTable& table = Table();
  std::lock_guard lock(table.Lock);
  table.dctCloses.insert_or_assign(AssetID, closes);
}

void WithdrawDailyCloses(const TAssetIdentifier& AssetID) {
  TTable& table = Table();
  std::lock_guard lock(table.Lock);
  table.dctCloses.erase(AssetID);
}

}  // namespace kestro
