#include "core/GlobalTimeUtilsU.h"

#include <atomic>
#include <cmath>
#include <cstdlib>

#include "platform/Thread.h"

namespace kestro {
namespace {

constexpr int64_t kMsPerDay = 86'400'000;
constexpr int64_t kUnixEpochDay = 25'569;  // 1 January 1970 as a date-time
constexpr TDateTime kFirstDate = -693'593, kEndOfDates = 2'958'466;

constinit std::atomic<TWindowsTick> g_nStartTick = 0;

template <class Time>
Time TimeFromMs(int64_t milliseconds) {
  return {platform::CalendarFromMilliseconds(milliseconds)};
}

template <class Time>
Time Shifted(const Time& time, TMillisecond milliseconds) {
  const std::optional<int64_t> moment = platform::MillisecondsFromCalendar(time);
  return moment ? TimeFromMs<Time>(*moment + milliseconds) : Time();
}

TDateTime ToDateTime(const platform::CalendarTime& time) {
  const std::optional<int64_t> moment = platform::MillisecondsFromCalendar(time);
  return moment ? UnixMsToDateTime(*moment) : 0;
}

TServerTimeMarker AssumedServerTime(const TServerTime& serverTime, const TTimeMarker& marker) {
  return {serverTime, marker, false};
}

}  // namespace

// Before 30 December 1899 the whole part of a date-time counts backwards, its fraction still forwards.

int64_t DateTimeToUnixMs(TDateTime dateTime) {
  if (!(dateTime >= kFirstDate && dateTime < kEndOfDates)) dateTime = 0;
  const int64_t milliseconds = std::llrint(dateTime * kMsPerDay);
  return (milliseconds / kMsPerDay - kUnixEpochDay) * kMsPerDay + std::abs(milliseconds % kMsPerDay);
}

TDateTime UnixMsToDateTime(int64_t milliseconds) {
  const int64_t timeOfDay = ((milliseconds % kMsPerDay) + kMsPerDay) % kMsPerDay;
  const int64_t day = (milliseconds - timeOfDay) / kMsPerDay + kUnixEpochDay;
  const double fraction = static_cast<double>(timeOfDay) / kMsPerDay;
  return static_cast<double>(day) + (day < 0 ? -fraction : fraction);
}

TDateTime UTCTimeToDateTime(const TUTCTime& time) { return ToDateTime(time); }
TDateTime LocalTimeToDateTime(const TLocalTime& time) { return ToDateTime(time); }
TDateTime ServerTimeToDateTime(const TServerTime& time) { return ToDateTime(time); }
TServerTime DateTimeToServerTime(TDateTime dateTime) {
  return TimeFromMs<TServerTime>(DateTimeToUnixMs(dateTime));
}

TTimeMarker CaptureTimeMarker() {
  // The tick comes first: the two times are never earlier.
  const TWindowsTick tick = platform::MillisecondTicks();
  const int64_t now = platform::UnixMilliseconds();
  const int64_t offset = int64_t{platform::LocalOffsetSeconds(now / 1000)} * 1000;
  return {TimeFromMs<TUTCTime>(now), TimeFromMs<TLocalTime>(now + offset), tick};
}

TTimeMarker ShiftTimeMarker(const TTimeMarker& marker, TMillisecond milliseconds) {
  return {Shifted(marker.m_utUTCTime, milliseconds), Shifted(marker.m_stLocalTime, milliseconds),
          marker.m_nTicks + milliseconds};
}

TMessageTimeMarker CaptureMessageTimeMarker() {
  const TTimeMarker now = CaptureTimeMarker();
  const TWindowsTick posted = platform::CurrentMessageTick();
  const TMillisecond delay = posted > 0 ? now.m_nTicks - posted : 0;
  return {ShiftTimeMarker(now, -delay), delay};
}

TServerTimeMarker MakeServerTimeMarker(const TServerTime& serverTime, const TTimeMarker& marker) {
  return {serverTime, marker, true};
}

TServerTimeMarker UnsyncServerTimeMarker() {
  const TTimeMarker now = CaptureTimeMarker();
  return AssumedServerTime({now.m_stLocalTime}, now);
}

TServerTimeMarker OffsetServerTimeMarker(double offsetInDays) {
  const TTimeMarker now = CaptureTimeMarker();
  const TServerTime universal{now.m_utUTCTime};
  return AssumedServerTime(Shifted(universal, -std::llrint(offsetInDays * kMsPerDay)), now);
}

TServerTime TServerTimeMarker::ServerTimeAt(TWindowsTick tick) const {
  return Shifted(m_stReportedServerTime, tick - m_tmMachineTime.m_nTicks);
}

TLocalTime LocalTimeAtTick(TWindowsTick tick) {
  const TTimeMarker now = CaptureTimeMarker();
  return Shifted(now.m_stLocalTime, tick - now.m_nTicks);
}

TMillisecond TicksSinceStart(TWindowsTick tick) {
  const TWindowsTick start = g_nStartTick;
  return start > 0 && start < tick ? tick - start : 0;
}

void StartGlobalTimeUtilsU() { g_nStartTick = platform::MillisecondTicks(); }

}  // namespace kestro
