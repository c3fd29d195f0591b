#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>

#include "core/Format.h"
#include "core/GlobalTimeUtilsU.h"
#include "core/Text.h"

// Calendar arithmetic, texts and time zone of date-times. Everything works in whole milliseconds.
namespace kestro {

int DaysInYearOf(int year);
int DaysInMonthOf(int year, int month);
TDateTime Now();  // the machine's local time
TDateTime CurrentDate();

platform::CalendarTime SplitDateTime(TDateTime dateTime);
inline int YearOfDate(TDateTime date) { return SplitDateTime(date).wYear; }
inline int MonthOfDate(TDateTime date) { return SplitDateTime(date).wMonth; }
inline int DayOfDate(TDateTime date) { return SplitDateTime(date).wDay; }
inline int HourOfTime(TDateTime time) { return SplitDateTime(time).wHour; }
inline int MinuteOfTime(TDateTime time) { return SplitDateTime(time).wMinute; }
inline int SecondOfTime(TDateTime time) { return SplitDateTime(time).wSecond; }
inline int MillisecondOfTime(TDateTime time) { return SplitDateTime(time).wMilliseconds; }
inline TDateTime DatePartOf(TDateTime dateTime) { return std::trunc(dateTime); }

// Throws EConvertError for a moment that does not exist; the Try form gives nothing then.
TDateTime MakeDateTime(int year, int month, int day, int hour = 0, int minute = 0, int second = 0,
                       int millisecond = 0);
std::optional<TDateTime> TryMakeDateTime(int year, int month, int day, int hour = 0, int minute = 0,
                                         int second = 0, int millisecond = 0);
// The same, with the date-time's own value for each part given as kKeepPart.
inline constexpr int kKeepPart = 65'535;
TDateTime ReplaceDateTimeParts(TDateTime dateTime, int year, int month, int day, int hour, int minute,
                               int second, int millisecond);
std::optional<TDateTime> TryReplaceDateTimeParts(TDateTime dateTime, int year, int month, int day, int hour,
                                                 int minute, int second, int millisecond);
TDateTime ReplaceTimeOfDay(TDateTime dateTime, int hour, int minute, int second, int millisecond);
TDateTime ReplaceMillisecond(TDateTime dateTime, int millisecond);

TDateTime YearStartOfDate(TDateTime date);
TDateTime MonthStartOfDate(TDateTime date);
TDateTime WeekStartOfDate(TDateTime date);  // Monday
TDateTime DayEndOfDate(TDateTime date);     // 23:59:59.999
TDateTime MonthStartFor(int year, int month);
TDateTime MonthEndFor(int year, int month);  // last day, 23:59:59.999

int64_t DateTimeToMs(TDateTime dateTime);  // since the last day before the year 1
int64_t MillisecondsOfDay(TDateTime dateTime);
int64_t TimeOfDayMs(TDateTime dateTime);  // the same, but 86,400,000 when the time rounds up to midnight

// Whole units between two moments, whichever is the later. A year has 365.25 days here.
int64_t AbsMillisecondsBetween(TDateTime a, TDateTime b);
inline int64_t WholeSecondsBetween(TDateTime a, TDateTime b) { return AbsMillisecondsBetween(a, b) / 1'000; }
inline int64_t WholeMinutesBetween(TDateTime a, TDateTime b) { return AbsMillisecondsBetween(a, b) / 60'000; }
inline int64_t WholeHoursBetween(TDateTime a, TDateTime b) {
  return AbsMillisecondsBetween(a, b) / 3'600'000;
}
inline int64_t WholeDaysBetween(TDateTime a, TDateTime b) {
  return AbsMillisecondsBetween(a, b) / 86'400'000;
}
inline int64_t WholeYearsBetween(TDateTime a, TDateTime b) {
  return AbsMillisecondsBetween(a, b) / 31'557'600'000;
}

TDateTime AddMillisecondsTo(TDateTime dateTime, int64_t count);
inline TDateTime AddSecondsTo(TDateTime time, int64_t count) {
  return AddMillisecondsTo(time, count * 1'000);
}
inline TDateTime AddMinutesTo(TDateTime time, int64_t count) {
  return AddMillisecondsTo(time, count * 60'000);
}
inline TDateTime AddHoursTo(TDateTime time, int64_t count) {
  return AddMillisecondsTo(time, count * 3'600'000);
}

// -1, 0 or 1. A value that is no number comes before all others.
int CompareDateTimeMs(TDateTime a, TDateTime b);
int CompareDateTimes(TDateTime a, TDateTime b);  // before 1900 by the calendar, too
int CompareTruncatedDays(TDateTime a, TDateTime b);
int CompareTimeOfDayMs(TDateTime a, TDateTime b);
inline bool SameDateTimeStamp(TDateTime a, TDateTime b) { return DateTimeToMs(a) == DateTimeToMs(b); }
inline bool SameWholeDay(TDateTime a, TDateTime b) { return CompareTruncatedDays(a, b) == 0; }
inline bool SameTimeOfDayMs(TDateTime a, TDateTime b) { return CompareTimeOfDayMs(a, b) == 0; }

// Compares whole days only.
bool DayInRange(TDateTime date, TDateTime first, TDateTime last, bool bInclusive);
// 31 December 1899 to 5 July 2218.
inline bool IsValidDateValue(TDateTime date) { return date >= 1 && date <= 116'334; }
// 30 and 31 December 1899 mark an empty date.
inline bool IsEmptyDate(TDateTime date) { return DatePartOf(date) == 0 || DatePartOf(date) == 1; }

// Weeks of ISO 8601: Monday is day 1, and a week belongs to the year of its Thursday.
struct TISOWeek {
  int nYear = 0, nWeek = 0, nDayOfWeek = 0;
  bool operator==(const TISOWeek&) const = default;
};
TISOWeek DecodeISOWeek(TDateTime date);
inline int ISODayOfWeek(TDateTime date) { return DecodeISOWeek(date).nDayOfWeek; }
// 1 for Sunday to 7 for Saturday, without a look at the calendar.
inline int DayOfWeek(TDateTime date) {
  const int64_t day = static_cast<int64_t>(DatePartOf(date)) % 7;
  return static_cast<int>((day + 13) % 7) + 1;
}
inline int ISOWeekOfDate(TDateTime date) { return DecodeISOWeek(date).nWeek; }

enum class TLocalTimeType : uint8_t {
  lttStandard,
  lttDaylight,
  lttAmbiguous,  // occurs twice, as clocks go back
  lttInvalid     // skipped, as clocks go forward
};

class ELocalTimeInvalid : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

// The machine's time zone. Of an ambiguous local time it means the one in standard time unless told
// otherwise; for a skipped one everything but GetLocalTimeType throws ELocalTimeInvalid.
struct TTimeZone {
  static TDateTime ToLocalTime(TDateTime universalTime);
  static TDateTime ToUniversalTime(TDateTime localTime, bool bForceDaylight = false);
  static TLocalTimeType GetLocalTimeType(TDateTime localTime);
  // Seconds to add to universal time to get local time.
  static int32_t UtcOffsetSeconds(TDateTime localTime, bool bForceDaylight = false);
  static int32_t GetUtcOffset();  // now
  static std::string GetDisplayName(TDateTime localTime = Now(), bool bForceDaylight = false);
  static std::string GetAbbreviation(TDateTime localTime = Now(), bool bForceDaylight = false);  // "GMT-03"
  static std::string GetZoneID();  // the zone's name in standard time
  // True once after the process was given another zone.
  static bool HasPendingChange();
};

int64_t DateTimeToUnixSeconds(TDateTime dateTime, bool bInputIsUTC);
TDateTime UnixSecondsToDateTime(int64_t seconds, bool bReturnUTC);
// "2024-12-31T18:05:09.042Z"; a local time ends in its offset, as "-03:00", unless that is 0.
std::string DateTimeToISO8601Text(TDateTime dateTime, bool bInputIsUTC);

// Patterns, whose letters may be large or small: d dd (day), m mm mmm (month; minutes after an hour),
// yy yyyy, h hh, n nn (minutes), s ss, z zzz (milliseconds), c (short date and, unless it is midnight, long
// time); "/" and ":" are the separators of the settings. Texts in quotes and all other characters stand as
// they are.
std::string FormatDateTime(std::string_view pattern, TDateTime dateTime,
                           const TFormatSettings& settings = GetFormatSettings());
inline std::string DateTimeToStr(TDateTime dateTime, const TFormatSettings& settings = GetFormatSettings()) {
  return FormatDateTime("c", dateTime, settings);
}
// A date in the order and with the separators of the settings' short format, a time (seconds and milliseconds
// may be missing), or both with a blank between. A year of two digits is the nearest one.
std::optional<TDateTime> TryStrToDateTime(std::string_view text, const TFormatSettings& settings);
TDateTime StrToDateTime(std::string_view text, const TFormatSettings& settings);  // throws EConvertError

}  // namespace kestro
