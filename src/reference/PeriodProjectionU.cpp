/*
 * Projects the final value of a running day, week or month by dividing the value so far by the
 * share of the period that has passed. IsInSession first decides whether to project at all.
 * ShareOfDay then measures the current day, by hourly weights where they exist for a day, and
 * evenly for weeks and months.
 */
#include "reference/PeriodProjectionU.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "core/KestroDateUtils.h"
#include "reference/CustomAfterDateManagerU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/TimeZoneManagerU.h"

namespace kestro {
namespace {

// The share of a day's trades that each hour of the session brings.
constexpr double kFutures8Hours[] = {0.13177, 0.1156, 0.13127, 0.1139, 0.12816, 0.12818, 0.13124, 0.11984};
constexpr double kFutures9Hours[] = {0.09945, 0.12943, 0.1492, 0.14552, 0.08267,
                                     0.11454, 0.12369, 0.1555, 0.1555};
constexpr double kDollarFutures[] = {0.09294, 0.11746, 0.13277, 0.13911, 0.07655,
                                     0.09065, 0.15782, 0.104,   0.0887};
constexpr double kOthers7Hours[] = {0.16019, 0.16745, 0.13799, 0.11, 0.11545, 0.1263, 0.18262};

// Empty for sessions of an unusual length: then all hours are alike.
std::span<const double> HourlyWeights(const TAssetIdentifier& asset, int32_t sessionHours) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const bool isFuture =
      exchanges && (exchanges->IsBMF(asset.nBolsa) || exchanges->BMFSynthetic(asset.nBolsa));
  // A table returned from here must have at least sessionHours entries, because ShareOfDay reads
  // it by hour without a check.
  if (isFuture ? sessionHours != 8 && sessionHours != 9 : sessionHours != 7) return {};
  if (asset.strTicker == "DOLFUT") return kDollarFutures;
  if (!isFuture) return kOthers7Hours;
  return sessionHours == 9 ? std::span<const double>(kFutures9Hours) : kFutures8Hours;
}

// How much of the day has passed, as its trades go.
double ShareOfDay(const platform::CalendarTime& time, int32_t start, int32_t end,
                  std::span<const double> weights) {
  // These two returns leave only hours within the session, and with them a length of at least 1 to
  // divide by.
  if (time.wHour >= end) return 1;
  if (time.wHour < start) return 0;
  const double partOfHour = (time.wMinute * 60 + time.wSecond) / 3600.0;
  const int32_t hour = time.wHour - start;
  if (weights.empty()) return (hour + partOfHour) / (end - start);
  // For a session from 10 to 17 with kOthers7Hours, 11:30 gives 0.16019 + 0.16745 * 0.5 = 0.2439,
  // so a value of 100 projects to about 410.
  return std::accumulate(weights.begin(), weights.begin() + hour, 0.0) + weights[hour] * partOfHour;
}

bool IsInSession(const TAssetIdentifier& asset, TDateTime time, const TCustomAfterDateManager* sessions) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const TQuorvTimeZoneManager* const zones = g_TimeZoneManager;
  if (exchanges && zones && exchanges->IsRerize(asset.nBolsa)) time = zones->ToLocalTime(asset.nBolsa, time);
  // Today counts whatever the hour; for another day the sessions have to be given and contain the
  // time.
  if (SameWholeDay(time, CurrentDate())) return true;
  TMarketSession session;
  if (!sessions || !sessions->GetSession(time, asset.nBolsa, session, asset.strTicker)) return false;
  return session.Contains(time);
}

}  // namespace

double ProjectPeriodValue(const TAssetIdentifier& AssetID, TDateTime dtTime, double dValue,
                          TDataSerieLevel Level, int32_t nStartHour, int32_t nEndHour,
                          const TCustomAfterDateManager* sessions) {
  if (!IsInSession(AssetID, dtTime, sessions)) return 0;
  const platform::CalendarTime time = SplitDateTime(dtTime);
  const auto shareOfDay = [&](std::span<const double> weights) {
    return ShareOfDay(time, nStartHour, nEndHour, weights);
  };
  double share = 0;
  if (Level == TDataSerieLevel::Day && nEndHour < 24 && MillisecondsOfDay(dtTime) != 0) {
    share = shareOfDay(HourlyWeights(AssetID, nEndHour - nStartHour));
  } else if (Level == TDataSerieLevel::Week && nEndHour < 24) {
    // DayOfWeek gives 2 for Monday, so a Wednesday with half its session gone makes (2 + 0.5) / 5
    // = 0.5. A Sunday comes to 0 or less, and so to no projection.
    share = (DayOfWeek(dtTime) - 2 + shareOfDay({})) / 5;
  } else if (Level == TDataSerieLevel::Month) {
    share = (time.wDay - 1 + shareOfDay({})) / DaysInMonthOf(time.wYear, time.wMonth);
  }
  // A share of 0 divides to something infinite or undefined, which the next line turns into 0.
  const double value = dValue / std::min(share, 1.0);  // weights can add up to more than the whole
  return share > 0 && std::isfinite(value) ? value : 0;
}

}  // namespace kestro
