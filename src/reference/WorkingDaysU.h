#pragma once

#include <cstdint>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"

// Working days by the program's exchange and holiday managers, and the rates of DI1 contracts, which are
// quoted over them. From any thread.
namespace kestro {

// From the first to the last day, both included: every day of a crypto exchange, the weekdays without
// holidays of all others. Not above 0 when the last day comes first.
int32_t GetWorkingDays(uint8_t nBolsa, TDateTime dtFirst, TDateTime dtLast, bool bAllowRegional);

bool IsDI1Ticker(std::string_view strTicker);  // "DI1F27"
// Between the unit price and the annual rate in percent, over the working days until the maturity. A
// reference date of 0 means now. 0 when there is no rate: on the last day.
double DI1PriceToRate(uint8_t nBolsa, double dPrice, TDateTime dtMaturity, TDateTime dtReference = 0);
double DI1RateToPrice(uint8_t nBolsa, double dRate, TDateTime dtMaturity, TDateTime dtReference = 0);

}  // namespace kestro
