#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "core/Snapshot.h"
#include "net/ClientDataTypesU.h"

namespace kestro {

// The holidays of all exchanges, as the Info server sends them. May be asked from any thread.
class THolidayManager final {
 public:
  THolidayManager() { ParseHolidayFile({}); }

  void ParseHolidayFile(std::string_view strData);  // replaces all holidays
  TDateTime Version() const { return m_Holidays.Get()->svVersion.dtVersion; }

  // Days of a shortened session are holidays, too. `bProcessAllKeys`: of any exchange.
  bool IsHoliday(TDateTime dtDate, uint8_t nBolsa, bool bProcessAllKeys = false) const;
  // Days without any session from the first to the last day, both included. `bAllowRegional`: also the
  // holidays of the exchange's city, on which it is open nowadays.
  int32_t CountHolidays(uint8_t nBolsa, TDateTime dtDate, TDateTime dtDateEnd, bool bBusinessDaysOnly,
                        bool bAllowRegional) const;

 private:
  struct TExchangeHolidays {
    std::vector<int32_t> arDays;  // all, in order
    // Those without a session, by what CountHolidays is told to leave out: 1: weekends, 2: regional ones.
    std::vector<int32_t> arClosed[4];
  };
  struct THolidays {
    TServerVersion svVersion;
    std::map<uint8_t, TExchangeHolidays> dctExchanges;
  };
  TSnapshot<THolidays> m_Holidays;
};

// The one of the whole program; null before the first login.
inline constinit std::atomic<THolidayManager*> g_HolidayManager{nullptr};
// The same, for those who outlive it.
std::shared_ptr<const THolidayManager> SharedHolidayManager();

void CreateHolidayManager();
void DestroyHolidayManager();

}  // namespace kestro
