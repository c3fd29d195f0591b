#pragma once

#include <cstdint>
#include <optional>

namespace kestro::platform {

// Milliseconds since the machine started; runs on while it sleeps.
int64_t MillisecondTicks();
// Nanoseconds of a clock that never goes back.
int64_t MonotonicNanoseconds();

// A calendar moment. All zero: not known.
struct CalendarTime {
  uint16_t wYear = 0, wMonth = 0, wDayOfWeek = 0, wDay = 0;  // month 1 to 12, Sunday 0
  uint16_t wHour = 0, wMinute = 0, wSecond = 0, wMilliseconds = 0;
  bool operator==(const CalendarTime&) const = default;
};

int64_t UnixMilliseconds();  // now, universal time
CalendarTime CalendarFromMilliseconds(int64_t millisecondsSince1970);
// Nothing for a moment that no calendar has, as 31 April or 24:00. Does not read the day of the week.
std::optional<int64_t> MillisecondsFromCalendar(const CalendarTime& time);
// Seconds to add to universal time to get the machine's local time at that moment.
int32_t LocalOffsetSeconds(int64_t unixSeconds);

}  // namespace kestro::platform
