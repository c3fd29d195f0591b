/*
 * Builds a complete session calendar for the tests, and writes the holiday lines and readable
 * times that they feed in and compare.
 */
#pragma once

#include <fmt/format.h>

#include <string>

#include "core/KestroDateUtils.h"
#include "reference/CustomAfterDateManagerU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/HolidayManagerU.h"

namespace kestro::test {

class TAfterDateManager final : public TCustomAfterDateManager {
 public:
  using TCustomAfterDateManager::TCustomAfterDateManager;
  TDateTime GetStartDateForTrades(const TAssetIdentifier&, TDateTime) override { return 0; }
};

// Everything that a session depends on.
struct TCalendar {
  TExchangeManager Exchanges;
  std::shared_ptr<THolidayManager> Holidays = std::make_shared<THolidayManager>();
  // Built from the two members above, so it has to stay last.
  TAfterDateManager Sessions{Exchanges, Holidays};
};

// The exchange is printed as a number: 'B' on 25 January 2024 starts with 66:202401250000000. The
// hours may hold a colon and so fill two fields.
inline std::string HolidayLine(uint8_t exchange, TDateTime day, std::string_view hours = "") {
  return fmt::format("{}:{}0000000:{}:Feriado\r\n", exchange, FormatDateTime("yyyymmdd", day), hours);
}

inline std::string TimeText(TDateTime time) { return FormatDateTime("dd/mm/yyyy hh:nn:ss.zzz", time); }

}  // namespace kestro::test
