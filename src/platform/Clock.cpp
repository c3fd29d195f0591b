#define _TIME_BITS 64  // dates after 2038 on x86 too

#include "platform/Clock.h"

#include <stdlib.h>
#include <time.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <vector>

#include "platform/BootClock.h"

namespace kestro::platform {
namespace {

int64_t Nanoseconds(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return int64_t{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
}

}  // namespace

BootTime BootClock::now() { return BootTime(duration(Nanoseconds(CLOCK_BOOTTIME))); }
int64_t MillisecondTicks() { return BootClock::now().time_since_epoch() / std::chrono::milliseconds(1); }
int64_t MonotonicNanoseconds() { return Nanoseconds(CLOCK_MONOTONIC); }
int64_t CoarseNanoseconds() { return Nanoseconds(CLOCK_MONOTONIC_COARSE); }
int64_t ThreadCpuNanoseconds() { return Nanoseconds(CLOCK_THREAD_CPUTIME_ID); }
int64_t UnixMilliseconds() { return Nanoseconds(CLOCK_REALTIME) / 1'000'000; }

CalendarTime CalendarFromMilliseconds(int64_t millisecondsSince1970) {
  using namespace std::chrono;
  const sys_time<milliseconds> moment{milliseconds(millisecondsSince1970)};
  const auto day = floor<days>(moment);
  const year_month_day date(day);
  const hh_mm_ss time(moment - day);
  return {.wYear = static_cast<uint16_t>(static_cast<int>(date.year())),
          .wMonth = static_cast<uint16_t>(static_cast<unsigned>(date.month())),
          .wDayOfWeek = static_cast<uint16_t>(weekday(day).c_encoding()),
          .wDay = static_cast<uint16_t>(static_cast<unsigned>(date.day())),
          .wHour = static_cast<uint16_t>(time.hours().count()),
          .wMinute = static_cast<uint16_t>(time.minutes().count()),
          .wSecond = static_cast<uint16_t>(time.seconds().count()),
          .wMilliseconds = static_cast<uint16_t>(time.subseconds().count())};
}

std::optional<int64_t> MillisecondsFromCalendar(const CalendarTime& time) {
  using namespace std::chrono;
  const year_month_day date(year(time.wYear), month(time.wMonth), day(time.wDay));
  const bool isTime = time.wHour < 24 && time.wMinute < 60 && time.wSecond < 60 && time.wMilliseconds < 1000;
  if (!date.ok() || time.wYear == 0 || !isTime) return std::nullopt;
  const auto moment = sys_days(date) + hours(time.wHour) + minutes(time.wMinute) + seconds(time.wSecond) +
                      milliseconds(time.wMilliseconds);
  return moment.time_since_epoch().count();
}

namespace {

// The C library keeps the zone as it was at first. The machine may get another one while the program runs.
void ReadZoneNowAndThen() {
  constexpr int64_t kPause = 60'000'000'000;
  static constinit std::atomic<int64_t> next{0};
  const int64_t now = Nanoseconds(CLOCK_MONOTONIC_COARSE);
  int64_t due = next;
  if (now >= due && next.compare_exchange_strong(due, now + kPause)) tzset();
}

// What the zone does to the time, one day in each month. Different names may mean the same.
std::vector<int32_t> ZoneOffsets() {
  constexpr int64_t kMonth = 2'629'746, kFirst = 946'684'800;  // from the year 2000
  std::vector<int32_t> offsets(50 * 12);
  for (int64_t month = 0; int32_t & offset : offsets) offset = LocalOffsetSeconds(kFirst + kMonth * month++);
  return offsets;
}

}  // namespace

ZoneRule LocalZoneRule(int64_t unixSeconds) {
  ReadZoneNowAndThen();
  const time_t moment = static_cast<time_t>(unixSeconds);
  tm local{};
  if (!localtime_r(&moment, &local)) return {};
  return {static_cast<int32_t>(local.tm_gmtoff), local.tm_isdst > 0, local.tm_zone};
}

bool RefreshZone() {
  static constinit std::mutex lock;
  std::lock_guard guard(lock);
  static auto& last = *new std::vector<int32_t>(ZoneOffsets());
  tzset();
  std::vector<int32_t> current = ZoneOffsets();
  last.swap(current);
  return last != current;
}

}  // namespace kestro::platform
