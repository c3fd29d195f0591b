#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"

// Working days by the program's exchange and holiday managers, and the rates of DI1 contracts, which are
// quoted over them. From any thread.
namespace kestro {

// From the first to the last day, both included: every day of a crypto exchange, the weekdays without
// holidays of all others. Not above 0 when the last day comes first.
int32_t GetWorkingDays(uint8_t nBolsa, TDateTime dtFirst, TDateTime dtLast, bool bAllowRegional);

// The day on which so many working days have passed since the date, or before it: with the date itself, which
// counts even when it is none. `workingDays` counts those of a range, both ends included. Nothing when more
// than a year goes by without any.
std::optional<TDateTime> FindWorkingDay(TDateTime date, int32_t count,
                                        const std::function<int32_t(TDateTime, TDateTime)>& workingDays);

bool IsDI1Ticker(std::string_view strTicker);  // "DI1F27"
// Between the unit price and the annual rate in percent, over the working days until the maturity. A
// reference date of 0 means now. 0 when there is no rate: on the last day.
double DI1PriceToRate(uint8_t nBolsa, double dPrice, TDateTime dtMaturity, TDateTime dtReference = 0);
double DI1RateToPrice(uint8_t nBolsa, double dRate, TDateTime dtMaturity, TDateTime dtReference = 0);

}  // namespace kestro
