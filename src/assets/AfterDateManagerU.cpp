/*
 * Works out from which date on the trades of an asset are wanted. The date is first mapped to its
 * market session; from the start of that session it goes back a number of sessions, or one
 * calendar year if no number is known. The number comes from the table of ticker beginnings, or
 * else from the asset itself.
 */
#include "assets/AfterDateManagerU.h"

#include <algorithm>
#include <optional>

#include "assets/AssetU.h"
#include "core/KestroDateUtils.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

struct TDepth {
  std::string_view strTicker;  // beginning
  int32_t nSessions;
};
constexpr TDepth kDepths[] = {{"WIN", 8}, {"BTC/USDT", 8}, {"WDO", 30}, {"DOL", 180}, {"IND", 180}};

TDateTime OneYearBefore(TDateTime date) {
  const int year = YearOfDate(date) - 1, month = MonthOfDate(date);
  // The day is cut to the length of the month: 29 February 2024 becomes 28 February 2023. The time
  // of day stays.
  return ReplaceDateTimeParts(date, year, month, std::min(DayOfDate(date), DaysInMonthOf(year, month)),
                              kKeepPart, kKeepPart, kKeepPart, kKeepPart);
}

}  // namespace

std::optional<int32_t> TAfterDateManager::SessionsOfFamily(std::string_view strTicker) {
  const auto* const depth =
      std::ranges::find_if(kDepths, [&](const TDepth& row) { return strTicker.starts_with(row.strTicker); });
  return depth != std::end(kDepths) ? std::optional(depth->nSessions) : std::nullopt;
}

std::optional<int32_t> TAfterDateManager::SessionsForTrades(const TAssetIdentifier& AssetID) const {
  // The table wins over the asset's own number, so a ticker beginning with WIN gets 8 even when
  // the asset is not known.
  if (const std::optional<int32_t> ofFamily = SessionsOfFamily(AssetID.strTicker)) return ofFamily;
  TAsset* const asset = GetMainAsset(AssetID);
  return asset ? std::optional(asset->GetDaysForTrades()) : std::nullopt;
}

TDateTime TAfterDateManager::GetStartDateForTrades(const TAssetIdentifier& AssetID, TDateTime dtDate) {
  TMarketSession session;
  GetSession(dtDate, AssetID.nBolsa, session, AssetID.strTicker);
  const std::optional<int32_t> sessions = SessionsForTrades(AssetID);
  const TDateTime start = sessions
                              ? IncSessions(AssetID.nBolsa, session.dtStart, -*sessions, AssetID.strTicker)
                              : OneYearBefore(session.dtStart);
  LogKestro(std::string(ClassName(this)) + ".GetStartDateForTrades " + AssetID.strTicker + "_" +
            ExchangeToStr(AssetID.nBolsa) + " " + DateToLogString(start));
  return start;
}

}  // namespace kestro
