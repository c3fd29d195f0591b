/*
 * Counts working days between two dates, walks from a date to the day a given number of working
 * days away, and converts DI1 prices to rates and back over such counts. The weekday arithmetic
 * ignores holidays, and GetWorkingDays corrects it with the holiday manager. The DI1 conversions
 * turn its result into an exponent in years, while FindWorkingDay takes its counter from the
 * caller.
 */
#include "reference/WorkingDaysU.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/KestroDateUtils.h"
#include "core/RuntimeInformationU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/HolidayManagerU.h"

namespace kestro {
namespace {

constexpr double kDaysInYear = 252;  // of interest-rate contracts
constexpr double kDI1FaceValue = 100'000;

bool IsWeekday(TDateTime date) { return DayOfWeek(date) > 1 && DayOfWeek(date) < 7; }

// Monday to Friday, as if all weeks were whole, then corrected at both ends.
int32_t CountWeekdays(TDateTime first, TDateTime last) {
  // Sunday is day 1 and Saturday day 7. The weeks of both ends are counted apart, and the Sundays
  // around the whole weeks between them are a multiple of 7 apart. Wednesday to Friday of one week
  // gives 3 + 5 - 5 = 3, as the distance is then -7.
  const int restOfWeek = 7 - DayOfWeek(first), startOfWeek = DayOfWeek(last) - 1;
  const auto between = static_cast<int32_t>((last - startOfWeek) - (first + restOfWeek + 1));
  const int32_t count = std::min(restOfWeek, 5) + std::min(startOfWeek, 5) + between / 7 * 5;
  // A reversed range leaves minus the weekdays strictly between its ends, so the ends are taken
  // off, too: Friday back to Wednesday gives -1, then -3.
  return count < 0 ? count - IsWeekday(first) - IsWeekday(last) : count;
}

// In years, over the working days that are left. 0 on the last day.
double YearsUntil(uint8_t exchange, TDateTime maturity, TDateTime reference) {
  if (reference == 0) reference = GetSynchronizedNow();
  return GetWorkingDays(exchange, reference, maturity, true) / kDaysInYear;
}

double FiniteOrZero(double value) { return std::isfinite(value) ? value : 0; }

}  // namespace

int32_t GetWorkingDays(uint8_t nBolsa, TDateTime dtFirst, TDateTime dtLast, bool bAllowRegional) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const THolidayManager* const holidays = g_HolidayManager;
  const TDateTime first = DatePartOf(dtFirst), last = DatePartOf(dtLast);
  if (exchanges && exchanges->IsRerize(nBolsa))
    return static_cast<int32_t>(WholeDaysBetween(first, last)) + 1;

  // Either manager may be null: without exchanges weekdays are counted, without holidays nothing
  // is deducted.
  int32_t count = CountWeekdays(first, last);
  if (holidays) {
    const uint8_t exchange = exchanges ? exchanges->GetReplayOrigExchange(nBolsa) : nBolsa;
    // Holidays bring the count closer to 0 from either side, so a reversed range swaps its ends
    // and adds them: with one holiday 5 becomes 4, and -3 becomes -2.
    count += count < 1 ? holidays->CountHolidays(exchange, last, first, true, bAllowRegional)
                       : -holidays->CountHolidays(exchange, first, last, true, bAllowRegional);
  }
  return count;
}

std::optional<TDateTime> FindWorkingDay(TDateTime date, int32_t count,
                                        const std::function<int32_t(TDateTime, TDateTime)>& workingDays) {
  constexpr int32_t longestBreak = 366;
  const int direction = count < 0 ? -1 : 1;
  int32_t missing = std::abs(count) + 1, daysWithout = 0;
  // Every day adds one at most: going on by as many as are missing never goes too far.
  for (TDateTime next = date; IsValidDateValue(next);) {
    // The stretch is as long as the number of days missing, so finding them all means that each of
    // its days counts and its end is the answer. From a Friday with a count of 1, Friday and
    // Saturday yield one of two, Sunday none, and Monday the last.
    const TDateTime end = next + (missing - 1) * direction;
    const int32_t found = workingDays(std::min(next, end), std::max(next, end));
    if (found == missing) return end;
    daysWithout = found > 0 ? 0 : daysWithout + missing;
    if (daysWithout > longestBreak) return std::nullopt;
    missing -= found;
    next = end + direction;
  }
  return std::nullopt;
}

bool IsDI1Ticker(std::string_view strTicker) { return strTicker.starts_with("DI1") && strTicker.size() == 6; }

double DI1PriceToRate(uint8_t nBolsa, double dPrice, TDateTime dtMaturity, TDateTime dtReference) {
  const double years = YearsUntil(nBolsa, dtMaturity, dtReference);
  // A price of 80,000 over 252 working days gives 1.25 to the power of 1, hence 25 percent.
  return FiniteOrZero((std::pow(kDI1FaceValue / dPrice, 1 / years) - 1) * 100);
}

double DI1RateToPrice(uint8_t nBolsa, double dRate, TDateTime dtMaturity, TDateTime dtReference) {
  const double factor = std::pow(dRate / 100 + 1, YearsUntil(nBolsa, dtMaturity, dtReference));
  return factor == 0 ? 1 : FiniteOrZero(kDI1FaceValue / factor);
}

}  // namespace kestro
