#include "assets/DailyCloseU.h"

#include <mutex>
#include <unordered_map>

#include "core/NoDestroy.h"

namespace kestro {
namespace {

struct TTable {
  std::mutex Lock;
  std::unordered_map<TAssetIdentifier, TDailyClose> dctCloses;
};

TTable& Table() {
  static NoDestroy<TTable> table;
  return *table;
}

}  // namespace

std::optional<TDailyClose> GetDailyClose(const TAssetIdentifier& AssetID) {
  TTable& table = Table();
  std::lock_guard lock(table.Lock);
  const auto close = table.dctCloses.find(AssetID);
  return close != table.dctCloses.end() ? std::optional(close->second) : std::nullopt;
}

void PublishDailyClose(const TAssetIdentifier& AssetID, const TDailyClose& close) {
  TTable& table = Table();
  std::lock_guard lock(table.Lock);
  table.dctCloses.insert_or_assign(AssetID, close);
}

void WithdrawDailyClose(const TAssetIdentifier& AssetID) {
  TTable& table = Table();
  std::lock_guard lock(table.Lock);
  table.dctCloses.erase(AssetID);
}

}  // namespace kestro
