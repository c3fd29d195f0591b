/*
 * Measures four lookups in the exchange, holiday, time zone and session data, picked by an
 * argument from 0 to 3. The managers are created and filled from short texts before the timed loop
 * and destroyed in reverse order after it.
 */
#include <benchmark/benchmark.h>

#include "BenchHome.h"
#include "core/KestroDateUtils.h"
#include "reference/CustomAfterDateManagerU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/HolidayManagerU.h"
#include "reference/QuorvUtils.h"
#include "reference/TimeZoneManagerU.h"

namespace {

using namespace kestro;

struct TCalendar final : TCustomAfterDateManager {
  using TCustomAfterDateManager::TCustomAfterDateManager;
  TDateTime GetStartDateForTrades(const TAssetIdentifier&, TDateTime) override { return 0; }
};

// What quotes ask of the reference data.
void ReferenceLookUps(benchmark::State& state) {
  UseTemporaryHome();
  CreateExchangeManager();
  CreateHolidayManager();
  CreateTimeZoneManager();
  g_HolidayManager.load()->ParseHolidayFile("//\n66:202412250000000::\n66:202501010000000::");
  g_TimeZoneManager.load()->ReloadTimeZones("//\nB:01/01/2000:-3", false);
  TCalendar calendar(*g_ExchangeManager, SharedHolidayManager());
  // Two rules that differ in their hours and in the last field, * and PETR*, so the lookup for
  // PETR4 has to choose between them.
  calendar.ParseMarketHoursFile(
      'B', "//\n01/01/2000,,10:00,17:00,0,17:30,30,0,B,*\n01/01/2000,,10:00,18:00,0,18:30,30,0,B,PETR*");
  // A Monday, so one working day back has a weekend to cross.
  const TDateTime now = MakeDateTime(2024, 12, 30, 12);
  // The branches of the lambda must return one type, hence the casts; a date is a double already.
  const auto look = [&] {
    switch (state.range(0)) {
      case 0:
        return static_cast<double>(g_ExchangeManager.load()->IsBMF('B'));
      case 1:
        return IncWorkingDays('B', now, -1);
      case 2:
        return static_cast<double>(g_TimeZoneManager.load()->FindTimeZoneOffset(now, 'B'));
      default:
        TMarketSession session;
        calendar.GetSession(now, 'B', session, "PETR4");
        return session.dtStart;
    }
  };
  for (auto _ : state) benchmark::DoNotOptimize(look());
  DestroyTimeZoneManager();
  DestroyHolidayManager();
  DestroyExchangeManager();
}
BENCHMARK(ReferenceLookUps)->ArgName("exchange/day/zone/session")->DenseRange(0, 3);

}  // namespace
