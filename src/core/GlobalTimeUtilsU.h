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

// The moment at which the message now being handled was posted.
struct TMessageTimeMarker : TTimeMarker {
  TMillisecond m_nQueueDelay = 0;
};

TDateTime UTCTimeToDateTime(const TUTCTime& time);
TDateTime LocalTimeToDateTime(const TLocalTime& time);
TDateTime ServerTimeToDateTime(const TServerTime& time);
TServerTime DateTimeToServerTime(TDateTime dateTime);

TTimeMarker CaptureTimeMarker();
TTimeMarker ShiftTimeMarker(const TTimeMarker& marker, TMillisecond milliseconds);
TMessageTimeMarker CaptureMessageTimeMarker();
TServerTimeMarker MakeServerTimeMarker(const TServerTime& serverTime, const TTimeMarker& marker);
TServerTimeMarker UnsyncServerTimeMarker();
TServerTimeMarker OffsetServerTimeMarker(double offsetInDays);
TLocalTime LocalTimeAtTick(TWindowsTick tick);
TMillisecond TicksSinceStart(TWindowsTick tick);

// The clock of every duration, time-out and measurement.
inline int64_t HighResNowNs() { return platform::MonotonicNanoseconds(); }
uint64_t ReadTimeStampCounter();

}  // namespace kestro
