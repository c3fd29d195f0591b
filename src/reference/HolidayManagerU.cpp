/*
 * Turns the holiday text into sorted lists of whole day numbers per exchange, so that queries need
 * only binary searches. Parsing builds a complete new set before it replaces the old one, and each
 * query takes the snapshot once and works on that. The shared manager is reached by a plain
 * pointer, cleared on destruction, and by a counted one behind a lock, which keeps the object
 * alive for its holders.
 */
#include "reference/HolidayManagerU.h"

#include <algorithm>

#include "core/BufferUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/NoDestroy.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "reference/DataFileU.h"

namespace kestro {
namespace {

// Bits that add up to an index into arClosed: 0 leaves out nothing, 3 both weekends and regional
// days.
constexpr size_t kNoWeekends = 1, kNoRegional = 2;

constexpr TDateTime kUnlistedHoliday =
    45'289;  // 29 December 2023, which the file of these exchanges leaves out

// "20240125" and the time in seven digits, of which the last is milliseconds. 0 when there is no such moment.
TDateTime ParseHolidayDate(std::string_view text) {
  constexpr size_t length = 15;
  if (text.size() < length || text.find_first_not_of("0123456789") < length) return 0;
  // The dereference relies on the digit check above. "202401251030457" splits into 2024, 1, 25,
  // 10, 30, 45 and 7.
  const auto part = [&](size_t first, size_t count) { return *TextToInt32(text.substr(first, count)); };
  return TryMakeDateTime(part(0, 4), part(4, 2), part(6, 2), part(8, 2), part(10, 2), part(12, 2),
                         part(14, 1))
      .value_or(0);
}

// The founding day of São Paulo and the day of its state, on which its exchange used to be closed.
bool IsRegional(TDateTime date) {
  const platform::CalendarTime day = SplitDateTime(date);
  return (day.wMonth == 1 && day.wDay == 25) || (day.wMonth == 7 && day.wDay == 9);
}

constinit std::mutex g_Lock;
constinit NoDestroy<std::shared_ptr<const THolidayManager>> g_Shared;

}  // namespace

void THolidayManager::ParseHolidayFile(std::string_view strData) {
  const std::vector<std::string_view> lines = SplitDataLines(strData);
  auto holidays = std::make_shared<THolidays>();
  if (!lines.empty()) TServerVersion::TryParse(lines.front(), holidays->svVersion);

  std::map<uint8_t, std::map<TDateTime, bool>> exchanges;  // by day: whether there is no session at all
  for (size_t i = 1; i < lines.size(); ++i) {
    TTokenizer fields(lines[i], ':');
    if (!HoldsData(lines[i]) || fields.GetItemCount() < 3) continue;
    const auto exchange = static_cast<uint8_t>(TextToInt32(Trim(fields.GetNextElement())).value_or(0));
    const auto date = [&] { return ParseHolidayDate(Trim(fields.GetNextElement())); };
    const TDateTime holiday = date(), open = date(), close = date();
    // A time that cannot be read is 0 as well. A later line for the same exchange and date
    // replaces the earlier one.
    exchanges[exchange][holiday] = open == 0 && close == 0;
  }

  // try_emplace keeps what the file itself says about this day.
  for (const uint8_t exchange : {'B', 'F'}) exchanges[exchange].try_emplace(kUnlistedHoliday, true);

  for (const auto& [exchange, days] : exchanges) {
    TExchangeHolidays& result = holidays->dctExchanges[exchange];
    // The map hands out dates in ascending order, which leaves the lists sorted as the binary
    // searches need.
    for (const auto& [date, isClosed] : days) {
      const auto day = static_cast<int32_t>(date);
      if (day == date) result.arDays.push_back(day);
      if (!isClosed) continue;
      const bool isWeekend = DayOfWeek(date) == 1 || DayOfWeek(date) == 7;
      const bool isRegional = (exchange == 'B' || exchange == 'F') && IsRegional(date);
      // A closed Monday 25 January of 'B' goes into lists 0 and 1 but not 2 and 3; an ordinary
      // closed Saturday goes into 0 and 2.
      for (const size_t without : {0, 1, 2, 3}) {
        if ((isWeekend && (without & kNoWeekends)) || (isRegional && (without & kNoRegional))) continue;
        result.arClosed[without].push_back(day);
      }
    }
  }
  m_Holidays.Set(std::move(holidays));
}

bool THolidayManager::IsHoliday(TDateTime dtDate, uint8_t nBolsa, bool bProcessAllKeys) const {
  const auto holidays = m_Holidays.Get();
  const auto isHoliday = [day = static_cast<int32_t>(dtDate)](const auto& exchange) {
    return std::ranges::binary_search(exchange.second.arDays, day);
  };
  const auto own = holidays->dctExchanges.find(nBolsa);
  return (own != holidays->dctExchanges.end() && isHoliday(*own)) ||
         (bProcessAllKeys && std::ranges::any_of(holidays->dctExchanges, isHoliday));
}

int32_t THolidayManager::CountHolidays(uint8_t nBolsa, TDateTime dtDate, TDateTime dtDateEnd,
                                       bool bBusinessDaysOnly, bool bAllowRegional) const {
  const auto holidays = m_Holidays.Get();
  const auto exchange = holidays->dctExchanges.find(nBolsa);
  if (exchange == holidays->dctExchanges.end()) return 0;
  const std::vector<int32_t>& days =
      exchange->second.arClosed[(bBusinessDaysOnly ? kNoWeekends : 0) | (bAllowRegional ? 0 : kNoRegional)];
  const auto first = std::ranges::lower_bound(days, static_cast<int32_t>(dtDate));
  const auto end = std::ranges::upper_bound(days, static_cast<int32_t>(dtDateEnd));
  // With days 10, 20 and 30, the span from 10 to 20 gives positions 0 and 2, so 2 days. An end
  // before the start can make the difference negative, which counts as 0.
  return std::max(0, static_cast<int32_t>(end - first));
}

std::shared_ptr<const THolidayManager> SharedHolidayManager() {
  std::lock_guard lock(g_Lock);
  return *g_Shared;
}

void CreateHolidayManager() {
  const auto manager = std::make_shared<THolidayManager>();
  g_HolidayManager = manager.get();
  std::lock_guard lock(g_Lock);
  *g_Shared = manager;
  WriteMessagesLog("THolidayManager        Creation Completed");
}

void DestroyHolidayManager() {
  // Only the plain pointer ends here at once; the object goes when the last holder of a
  // SharedHolidayManager result lets go.
  g_HolidayManager = nullptr;
  std::lock_guard lock(g_Lock);
  g_Shared->reset();
}

}  // namespace kestro
