#include "core/KestroDateUtils.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdlib>
#include <utility>
#include <vector>

#include "core/MathUtilsU.h"
#include "core/Text.h"

namespace kestro {
namespace {

constexpr int64_t kMsPerDay = 86'400'000;
constexpr int64_t kMsToUnixEpoch = 719'163 * kMsPerDay;  // from the last day before the year 1

int64_t FloorTo(int64_t value, int64_t unit) { return value - (value % unit + unit) % unit; }

enum TPart : size_t { kYear, kMonth, kDay, kHour, kMinute, kSecond, kMillisecond, kPartCount };
using DateTimeParts = std::array<int, kPartCount>;

DateTimeParts PartsOf(TDateTime dateTime) {
  const platform::CalendarTime time = SplitDateTime(dateTime);
  return {time.wYear, time.wMonth, time.wDay, time.wHour, time.wMinute, time.wSecond, time.wMilliseconds};
}

std::optional<TDateTime> FromParts(const DateTimeParts& parts) {
  if (std::ranges::any_of(parts, [](int part) { return part < 0 || part > 9'999; })) return std::nullopt;
  const auto part = [&](size_t index) { return static_cast<uint16_t>(parts[index]); };
  const auto moment =
      platform::MillisecondsFromCalendar({part(0), part(1), 0, part(2), part(3), part(4), part(5), part(6)});
  return moment ? std::optional(UnixMsToDateTime(*moment)) : std::nullopt;
}

[[noreturn]] void ThrowInvalidDateTime(std::string_view text) {
  throw EConvertError("'" + std::string(text) + "' is not a valid date and time");
}

// A part below 0 is not known.
[[noreturn]] void ThrowInvalidDateTime(const DateTimeParts& parts) {
  const TFormatSettings& settings = GetFormatSettings();
  const std::string_view separators[] = {
      settings.DateSeparator, settings.DateSeparator,    " ", settings.TimeSeparator,
      settings.TimeSeparator, settings.DecimalSeparator, ""};
  std::string text;
  for (size_t i = 0; i < parts.size(); ++i) {
    text.append(parts[i] < 0 ? "?" : std::to_string(parts[i])).append(separators[i]);
  }
  ThrowInvalidDateTime(text);
}

void ReplaceKept(DateTimeParts& parts, const DateTimeParts& own) {
  for (size_t i = 0; i < parts.size(); ++i) {
    if (parts[i] == kKeepPart) parts[i] = own[i];
  }
}

char LowerLetter(char character) {
  return character >= 'A' && character <= 'Z' ? static_cast<char>(character + 0x20) : character;
}

// Appends one part as a pattern with that many of its letters has it.
void AppendPart(std::string& text, const DateTimeParts& parts, size_t part, size_t letters) {
  constexpr std::string_view months[] = {"jan", "fev", "mar", "abr", "mai", "jun",
                                         "jul", "ago", "set", "out", "nov", "dez"};
  int value = parts[part];
  size_t width = part == kMillisecond ? letters : std::min<size_t>(letters, 2);
  if (part == kMonth && letters > 2) {
    text += months[value - 1];
    return;
  }
  if (part == kYear) {
    width = letters > 2 ? 4 : 2;
    if (letters <= 2) value %= 100;
  }
  const std::string digits = std::to_string(value);
  text.append(width > digits.size() ? width - digits.size() : 0, '0').append(digits);
}

// The numbers of "12/31/2024"; none when anything else stands between the separators.
std::vector<int> NumbersBetween(std::string_view text, std::string_view separator) {
  std::vector<int> numbers;
  for (const std::string& part : SplitText(ReplaceAll(text, separator, "/"), '/')) {
    const std::optional<int32_t> number = TextToInt32(part);
    if (!number || part.front() < '0' || part.front() > '9') return {};
    numbers.push_back(*number);
  }
  return numbers;
}

bool ReadDate(std::string_view text, const TFormatSettings& settings, DateTimeParts& parts) {
  const std::vector<int> numbers = NumbersBetween(text, settings.DateSeparator);
  if (numbers.size() != 3) return false;
  const std::string order = LowerCase(settings.ShortDateFormat);
  const size_t places[] = {order.find('y'), order.find('m'), order.find('d')};
  for (const size_t part : {kYear, kMonth, kDay}) {
    parts[part] = numbers[std::ranges::count_if(places, [&](size_t place) { return place < places[part]; })];
  }
  if (parts[kYear] < 100) {
    const int earliest = YearOfDate(CurrentDate()) - 50;
    parts[kYear] += (earliest - parts[kYear] + 99) / 100 * 100;
  }
  return true;
}

bool ReadTime(std::string_view text, const TFormatSettings& settings, DateTimeParts& parts) {
  const size_t secondsEnd = std::min(text.find_first_of(".,"), text.size());
  std::vector<int> numbers = NumbersBetween(text.substr(0, secondsEnd), settings.TimeSeparator);
  if (secondsEnd < text.size()) {
    if (numbers.size() != 3) return false;
    numbers.push_back(TextToInt32(text.substr(secondsEnd + 1)).value_or(-1));
  }
  if (numbers.size() < 2 || numbers.size() > 4) return false;
  std::ranges::copy(numbers, parts.begin() + kHour);
  return true;
}

// What the zone's clock shows: which of the rules around a local time gives it, if any.
struct LocalMoment {
  TLocalTimeType type;
  platform::ZoneRule rule;
};

LocalMoment FindLocalMoment(TDateTime localTime, bool bForceDaylight) {
  constexpr int64_t day = 86'400;
  const int64_t seconds = FloorTo(DateTimeToUnixMs(localTime), 1'000) / 1'000;
  const platform::ZoneRule before = platform::LocalZoneRule(seconds - day);
  const platform::ZoneRule after = platform::LocalZoneRule(seconds + day);
  const auto applies = [&](const platform::ZoneRule& rule) {
    return platform::LocalOffsetSeconds(seconds - rule.offsetSeconds) == rule.offsetSeconds;
  };
  const bool isBefore = applies(before), isAfter = applies(after);
  if (!isBefore && !isAfter) return {TLocalTimeType::lttInvalid, {}};
  if (isBefore && isAfter && before.offsetSeconds != after.offsetSeconds) {
    return {TLocalTimeType::lttAmbiguous, before.isDaylight == bForceDaylight ? before : after};
  }
  const platform::ZoneRule& rule = isBefore ? before : after;
  return {rule.isDaylight ? TLocalTimeType::lttDaylight : TLocalTimeType::lttStandard, rule};
}

platform::ZoneRule LocalRule(TDateTime localTime, bool bForceDaylight) {
  LocalMoment moment = FindLocalMoment(localTime, bForceDaylight);
  if (moment.type == TLocalTimeType::lttInvalid) {
    throw ELocalTimeInvalid("The given \"" + DateTimeToStr(localTime) +
                            "\" local time is invalid (situated within the missing period prior to DST).");
  }
  return std::move(moment.rule);
}

}  // namespace

int DaysInYearOf(int year) { return DaysInMonthOf(year, 2) == 29 ? 366 : 365; }

int DaysInMonthOf(int year, int month) {
  const auto last = std::chrono::year(year) / std::chrono::month(month) / std::chrono::last;
  return last.ok() ? static_cast<int>(static_cast<unsigned>(last.day())) : 0;
}

TDateTime Now() { return LocalTimeToDateTime(CaptureTimeMarker().m_stLocalTime); }
TDateTime CurrentDate() { return DatePartOf(Now()); }

platform::CalendarTime SplitDateTime(TDateTime dateTime) {
  return platform::CalendarFromMilliseconds(DateTimeToUnixMs(dateTime));
}

std::optional<TDateTime> TryMakeDateTime(int year, int month, int day, int hour, int minute, int second,
                                         int millisecond) {
  return FromParts({year, month, day, hour, minute, second, millisecond});
}

TDateTime MakeDateTime(int year, int month, int day, int hour, int minute, int second, int millisecond) {
  const DateTimeParts parts{year, month, day, hour, minute, second, millisecond};
  const std::optional<TDateTime> dateTime = FromParts(parts);
  if (!dateTime) ThrowInvalidDateTime(parts);
  return *dateTime;
}

std::optional<TDateTime> TryReplaceDateTimeParts(TDateTime dateTime, int year, int month, int day, int hour,
                                                 int minute, int second, int millisecond) {
  DateTimeParts parts{year, month, day, hour, minute, second, millisecond};
  ReplaceKept(parts, PartsOf(dateTime));
  return FromParts(parts);
}

TDateTime ReplaceDateTimeParts(TDateTime dateTime, int year, int month, int day, int hour, int minute,
                               int second, int millisecond) {
  const auto replaced =
      TryReplaceDateTimeParts(dateTime, year, month, day, hour, minute, second, millisecond);
  if (replaced) return *replaced;
  DateTimeParts parts{year, month, day, hour, minute, second, millisecond};
  ReplaceKept(parts, dateTime == 0 ? DateTimeParts{-1, -1, -1, -1, -1, -1, -1} : PartsOf(dateTime));
  ThrowInvalidDateTime(parts);
}

TDateTime ReplaceTimeOfDay(TDateTime dateTime, int hour, int minute, int second, int millisecond) {
  return ReplaceDateTimeParts(dateTime, kKeepPart, kKeepPart, kKeepPart, hour, minute, second, millisecond);
}

TDateTime ReplaceMillisecond(TDateTime dateTime, int millisecond) {
  return ReplaceTimeOfDay(dateTime, kKeepPart, kKeepPart, kKeepPart, millisecond);
}

TDateTime YearStartOfDate(TDateTime date) { return MakeDateTime(YearOfDate(date), 1, 1); }

TDateTime MonthStartOfDate(TDateTime date) {
  const platform::CalendarTime time = SplitDateTime(date);
  return MonthStartFor(time.wYear, time.wMonth);
}

TDateTime WeekStartOfDate(TDateTime date) { return DatePartOf(date) - (ISODayOfWeek(date) - 1); }
TDateTime DayEndOfDate(TDateTime date) { return ReplaceTimeOfDay(date, 23, 59, 59, 999); }
TDateTime MonthStartFor(int year, int month) { return MakeDateTime(year, month, 1); }
TDateTime MonthEndFor(int year, int month) {
  return MakeDateTime(year, month, DaysInMonthOf(year, month), 23, 59, 59, 999);
}

int64_t DateTimeToMs(TDateTime dateTime) { return DateTimeToUnixMs(dateTime) + kMsToUnixEpoch; }
int64_t MillisecondsOfDay(TDateTime dateTime) { return DateTimeToMs(dateTime) % kMsPerDay; }
int64_t TimeOfDayMs(TDateTime dateTime) {
  return Round(std::abs(dateTime - std::trunc(dateTime)) * kMsPerDay);
}

int64_t AbsMillisecondsBetween(TDateTime a, TDateTime b) {
  return std::abs(DateTimeToUnixMs(a) - DateTimeToUnixMs(b));
}

TDateTime AddMillisecondsTo(TDateTime dateTime, int64_t count) {
  return UnixMsToDateTime(DateTimeToUnixMs(dateTime) + count);
}

int CompareDateTimeMs(TDateTime a, TDateTime b) {
  return CompareInt64s(Round(a * kMsPerDay), Round(b * kMsPerDay));
}

int CompareDateTimes(TDateTime a, TDateTime b) {
  if (SameWholeDay(a, b)) return CompareTimeOfDayMs(a, b);
  return SameDateTimeStamp(a, b) ? 0 : CompareDateTimeMs(a, b);
}

int CompareTruncatedDays(TDateTime a, TDateTime b) { return CompareInt64s(Trunc(a), Trunc(b)); }
int CompareTimeOfDayMs(TDateTime a, TDateTime b) { return CompareInt64s(TimeOfDayMs(a), TimeOfDayMs(b)); }

bool DayInRange(TDateTime date, TDateTime first, TDateTime last, bool bInclusive) {
  const int afterFirst = CompareTruncatedDays(date, first), beforeLast = CompareTruncatedDays(last, date);
  return bInclusive ? afterFirst >= 0 && beforeLast >= 0 : afterFirst > 0 && beforeLast > 0;
}

TISOWeek DecodeISOWeek(TDateTime date) {
  const int64_t day = FloorTo(DateTimeToMs(date), kMsPerDay) / kMsPerDay;
  const int dayOfWeek = static_cast<int>((day + 6) % 7) + 1;
  const TDateTime thursday = AddMillisecondsTo(date, (4 - dayOfWeek) * kMsPerDay);
  const int64_t daysInYear = WholeDaysBetween(thursday, YearStartOfDate(thursday));
  return {YearOfDate(thursday), static_cast<int>(daysInYear / 7) + 1, dayOfWeek};
}

TDateTime TTimeZone::ToLocalTime(TDateTime universalTime) {
  const int64_t moment = DateTimeToUnixMs(universalTime);
  return UnixMsToDateTime(moment +
                          platform::LocalOffsetSeconds(FloorTo(moment, 1'000) / 1'000) * int64_t{1'000});
}

TDateTime TTimeZone::ToUniversalTime(TDateTime localTime, bool bForceDaylight) {
  return AddSecondsTo(localTime, -UtcOffsetSeconds(localTime, bForceDaylight));
}

TLocalTimeType TTimeZone::GetLocalTimeType(TDateTime localTime) {
  return FindLocalMoment(localTime, false).type;
}

int32_t TTimeZone::UtcOffsetSeconds(TDateTime localTime, bool bForceDaylight) {
  return LocalRule(localTime, bForceDaylight).offsetSeconds;
}

int32_t TTimeZone::GetUtcOffset() {
  return platform::LocalOffsetSeconds(platform::UnixMilliseconds() / 1'000);
}

std::string TTimeZone::GetDisplayName(TDateTime localTime, bool bForceDaylight) {
  return LocalRule(localTime, bForceDaylight).name;
}

std::string TTimeZone::GetAbbreviation(TDateTime localTime, bool bForceDaylight) {
  const int minutes = UtcOffsetSeconds(localTime, bForceDaylight) / 60;
  if (minutes == 0) return "GMT";
  const std::string hours = Format("GMT%s%.2d", minutes < 0 ? "-" : "+", std::abs(minutes) / 60);
  return minutes % 60 == 0 ? hours : hours + Format(":%.2d", std::abs(minutes) % 60);
}

std::string TTimeZone::GetZoneID() {
  constexpr int64_t kMonth = 30 * 86'400;
  int64_t moment = platform::UnixMilliseconds() / 1'000;
  platform::ZoneRule rule = platform::LocalZoneRule(moment);
  for (int month = 0; rule.isDaylight && month < 12; ++month) {
    rule = platform::LocalZoneRule(moment += kMonth);
  }
  return rule.name;
}

bool TTimeZone::HasPendingChange() { return platform::RefreshZone(); }

int64_t DateTimeToUnixSeconds(TDateTime dateTime, bool bInputIsUTC) {
  return DateTimeToUnixMs(bInputIsUTC ? dateTime : TTimeZone::ToUniversalTime(dateTime)) / 1'000;
}

TDateTime UnixSecondsToDateTime(int64_t seconds, bool bReturnUTC) {
  constexpr int64_t end = 253'402'300'799;  // of the year 9999: the number may come from a server
  const TDateTime universal = UnixMsToDateTime(std::clamp(seconds, -end, end) * 1'000);
  return bReturnUTC ? universal : TTimeZone::ToLocalTime(universal);
}

std::string DateTimeToISO8601Text(TDateTime dateTime, bool bInputIsUTC) {
  const platform::CalendarTime time = SplitDateTime(dateTime);
  const std::string text = Format("%.4d-%.2d-%.2dT%.2d:%.2d:%.2d.%.3d", time.wYear, time.wMonth, time.wDay,
                                  time.wHour, time.wMinute, time.wSecond, time.wMilliseconds);
  const int minutes = bInputIsUTC ? 0 : TTimeZone::UtcOffsetSeconds(dateTime) / 60;
  if (minutes == 0) return text + "Z";
  return text +
         Format("%s%.2d:%.2d", minutes < 0 ? "-" : "+", std::abs(minutes) / 60, std::abs(minutes) % 60);
}

std::string FormatDateTime(std::string_view pattern, TDateTime dateTime, const TFormatSettings& settings) {
  const DateTimeParts parts = PartsOf(dateTime);
  std::string text;
  bool isAfterHour = false;
  while (!pattern.empty()) {
    const char letter = LowerLetter(pattern.front());
    size_t length = 1;
    if (const size_t part = std::string_view("ymdhnsz").find(letter); part != std::string_view::npos) {
      while (length < pattern.size() && LowerLetter(pattern[length]) == letter) ++length;
      const bool isMinute = letter == 'm' && isAfterHour;
      AppendPart(text, parts, isMinute ? kMinute : part, length);
      isAfterHour = part == kHour;
    } else if (letter == 'c') {
      text += FormatDateTime(settings.ShortDateFormat, dateTime, settings);
      if (MillisecondsOfDay(dateTime) != 0) {
        text += " " + FormatDateTime(settings.LongTimeFormat, dateTime, settings);
      }
    } else if (letter == '/' || letter == ':') {
      text += letter == '/' ? settings.DateSeparator : settings.TimeSeparator;
    } else if (letter == '"' || letter == '\'') {
      const size_t end = std::min(pattern.find(letter, 1), pattern.size());
      text += pattern.substr(1, end - 1);
      length = std::min(end + 1, pattern.size());
    } else {
      text += pattern.front();
    }
    pattern.remove_prefix(length);
  }
  return text;
}

std::optional<TDateTime> TryStrToDateTime(std::string_view text, const TFormatSettings& settings) {
  text = Trim(text);
  const size_t dateLength = std::min(text.find(' '), text.size());
  std::string_view date = text.substr(0, dateLength), time = Trim(text.substr(dateLength));
  if (time.empty() && date.find(settings.TimeSeparator) != date.npos) std::swap(date, time);

  DateTimeParts parts{1899, 12, 30};
  if (!date.empty() && !ReadDate(date, settings, parts)) return std::nullopt;
  if (!time.empty() && !ReadTime(time, settings, parts)) return std::nullopt;
  return text.empty() ? std::nullopt : FromParts(parts);
}

TDateTime StrToDateTime(std::string_view text, const TFormatSettings& settings) {
  const std::optional<TDateTime> dateTime = TryStrToDateTime(text, settings);
  if (!dateTime) ThrowInvalidDateTime(text);
  return *dateTime;
}

}  // namespace kestro
