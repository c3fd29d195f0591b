#pragma once

#include <cstdint>

#include "platform/Clock.h"

namespace kestro {

using TDateTime = double;      // days since 30 December 1899, time of day as the fraction
using TMillisecond = int64_t;  // a number of milliseconds
using TWindowsTick = int64_t;  // milliseconds since the machine started

// Calendar moments that differ only in whose clock they show. All zero: no valid time.
struct TUTCTime : platform::CalendarTime {};
struct TLocalTime : platform::CalendarTime {};
struct TServerTime : platform::CalendarTime {};

struct TTimeMarker {
  TUTCTime m_utUTCTime;
  TLocalTime m_stLocalTime;
  alignas(8) TWindowsTick m_nTicks = 0;
};

struct TServerTimeMarker {
  TServerTime m_stReportedServerTime;
  TTimeMarker m_tmMachineTime;
  bool m_bIsSynchronized = false;

  TServerTime ServerTimeAt(TWindowsTick tick) const;
};
static_assert(sizeof(TServerTimeMarker) == 64);

// The moment at which the message being handled was posted.
struct TMessageTimeMarker : TTimeMarker {
  TMillisecond m_nQueueDelay = 0;
};

// A date-time in whole milliseconds since 1 January 1970 of the same clock, rounded, and back. All arithmetic
// on date-times goes this way. A number that is no date of the years 1 to 9999 counts as 0.
int64_t DateTimeToUnixMs(TDateTime dateTime);
TDateTime UnixMsToDateTime(int64_t milliseconds);

// An unknown or impossible calendar moment gives 0.
TDateTime UTCTimeToDateTime(const TUTCTime& time);
TDateTime LocalTimeToDateTime(const TLocalTime& time);
TDateTime ServerTimeToDateTime(const TServerTime& time);
TServerTime DateTimeToServerTime(TDateTime dateTime);

TTimeMarker CaptureTimeMarker();  // now
TTimeMarker ShiftTimeMarker(const TTimeMarker& marker, TMillisecond milliseconds);
TMessageTimeMarker CaptureMessageTimeMarker();  // for message handlers
TServerTimeMarker MakeServerTimeMarker(const TServerTime& serverTime, const TTimeMarker& marker);
// Assumed server times, for as long as no server has told its own: the machine's local time, and universal
// time minus the offset.
TServerTimeMarker UnsyncServerTimeMarker();
TServerTimeMarker OffsetServerTimeMarker(double offsetInDays);
TLocalTime LocalTimeAtTick(TWindowsTick tick);
TMillisecond TicksSinceStart(TWindowsTick tick);  // 0 for a tick before the library was loaded

// The clock of every duration, time-out and measurement.
inline int64_t HighResNowNs() { return platform::MonotonicNanoseconds(); }

void StartGlobalTimeUtilsU();

}  // namespace kestro
