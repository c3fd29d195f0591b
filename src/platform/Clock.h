#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace kestro::platform {

// Milliseconds since the machine started; runs on while it sleeps.
int64_t MillisecondTicks();
// Nanoseconds of a clock that never goes back, and stands while the machine sleeps.
int64_t MonotonicNanoseconds();
// The monotonic clock as it stood a few milliseconds ago at most. Costs next to nothing.
int64_t CoarseNanoseconds();
// Nanoseconds that the calling thread has run on a processor.
int64_t ThreadCpuNanoseconds();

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

// What holds in the machine's time zone at a moment.
struct ZoneRule {
  int32_t offsetSeconds = 0;  // to add to universal time
  bool isDaylight = false;
  std::string name;  // short: "CEST", "-03"
};
ZoneRule LocalZoneRule(int64_t unixSeconds);
inline int32_t LocalOffsetSeconds(int64_t unixSeconds) { return LocalZoneRule(unixSeconds).offsetSeconds; }
// Reads the machine's zone (or the TZ variable) anew, as LocalZoneRule() does once a minute. True when it
// gives other times than at the last call.
bool RefreshZone();

}  // namespace kestro::platform
