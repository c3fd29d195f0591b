/*
 * Writes times as text with milliseconds and moves dates by working days, leaving the counting to
 * GetWorkingDays and the search to FindWorkingDay.
 */
#include "reference/QuorvUtils.h"

#include "logging/ExceptionObjectU.h"
#include "reference/WorkingDaysU.h"

namespace kestro {

std::string DateTimeToTextWithMs(TDateTime x) {
  return DateToLogString(x) + "." + std::to_string(MillisecondOfTime(x));
}

TDateTime IncWorkingDays(uint8_t nBolsa, TDateTime dtDate, int32_t nInc, bool bAllowRegional) {
  const auto found = FindWorkingDay(dtDate, nInc, [&](TDateTime first, TDateTime last) {
    return GetWorkingDays(nBolsa, first, last, bAllowRegional);
  });
  if (found) return *found;
  // Without a result, calendar days stand in and the case is reported: 10 March plus 3 becomes 13
  // March.
  const TDateTime result = dtDate + nInc;
  SilentExceptionText("QuorvUtils.IncWorkingDays Date=" + DateToLogString(dtDate) +
                      " Bolsa=" + ExchangeToStr(nBolsa) + " Inc=" + std::to_string(nInc) +
                      " Result=" + DateToLogString(result));
  return result;
}

}  // namespace kestro
