#pragma once

#include <cstdint>
#include <string>

#include "core/KestroDateUtils.h"
#include "records/DataSerieRecords.h"

// Small helpers of everything that handles quotes and series.
namespace kestro {

inline const TQuoteIdentifier& LaterQuoteIdentifier(const TQuoteIdentifier& a, const TQuoteIdentifier& b) {
  return a > b ? a : b;
}
inline TDateTime EarlierDate(TDateTime a, TDateTime b) { return CompareDateTimeMs(a, b) < 0 ? a : b; }
std::string DateTimeToTextWithMs(TDateTime x);

// The date so many working days later, or earlier (see GetWorkingDays). The start counts even when it is
// none: from a Sunday one day back it is Thursday. Calendar days when there are no working days.
TDateTime IncWorkingDays(uint8_t nBolsa, TDateTime dtDate, int32_t nInc, bool bAllowRegional = true);

}  // namespace kestro
