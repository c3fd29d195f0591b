#include "records/MarketDataRecords.h"

#include <fmt/format.h>

#include "core/KestroDateUtils.h"
#include "core/Lookup3.h"

namespace kestro {

bool TMarketSession::IsInAfterMarket(TDateTime time) const {
  return CompareDateTimeMs(dtStartAfter, time) <= 0 && CompareDateTimeMs(time, dtEndAfter) < 0;
}

bool TMarketSession::Contains(TDateTime time) const {
  return (CompareDateTimeMs(dtStart, time) <= 0 && CompareDateTimeMs(time, dtStartAfter) < 0) ||
         IsInAfterMarket(time);
}

std::string TMarketSession::ToString() const {
  return fmt::format("[{} {} {} {}]", DateToLogString(dtStart), DateToLogString(dtEnd),
                     DateToLogString(dtStartAfter), DateToLogString(dtEndAfter));
}

bool TIVRankRequest::SameAssetAndPeriod(const TIVRankRequest& a, const TIVRankRequest& b) {
  return a.AssetID == b.AssetID && a.dtStart == b.dtStart && TItemTime(a.dtEnd) == TItemTime(b.dtEnd);
}

}  // namespace kestro

size_t std::hash<kestro::TIVRankKey>::operator()(const kestro::TIVRankKey& key) const {
  const int64_t milliseconds = key.dtMaturity.WholeMilliseconds();
  return kestro::Lookup3(&milliseconds, sizeof milliseconds, static_cast<uint32_t>(key.stType));
}
