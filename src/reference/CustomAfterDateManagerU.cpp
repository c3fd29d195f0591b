/*
 * Turns the market hours files into trading sessions and counts working days by them.
 * ParseMarketHoursFile keeps the records of each file, rebuilds the hours of every exchange
 * concerned and publishes them as a new snapshot, which the queries read. The session queries end
 * in FindSession, which lays out the matching record on a day or falls back to built-in hours. The
 * day queries combine a mask of weekdays with the holidays. Replay exchanges are first mapped to
 * their original one, whose hours and holidays then apply.
 */
#include "reference/CustomAfterDateManagerU.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <set>

#include "core/BufferUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "reference/DataFileU.h"
#include "reference/ExchangeManagerU.h"
#include "reference/HolidayManagerU.h"
#include "reference/MarketHours.h"
#include "reference/WorkingDaysU.h"

namespace kestro {
namespace {

constexpr int64_t kSecond = 1'000, kMinute = 60 * kSecond, kHour = 60 * kMinute, kDay = 24 * kHour;
constexpr int32_t kLongestBreak = 366;  // days without a session; more are a fault of the data

// An hour above 23 means the end of the day.
int64_t TimeOfDay(uint8_t hour, uint8_t minute) { return hour > 23 ? kDay : hour * kHour + minute * kMinute; }

// "09:30", seconds may follow.
std::pair<uint8_t, uint8_t> ParseClock(std::string_view text) {
  // Hour 24 is allowed because TimeOfDay turns it into the end of the day. Parts after the minutes
  // are ignored: "09:30:15" gives 9 and 30.
  const std::vector<std::string> parts = SplitText(Trim(text), ':');
  const auto part = [&](size_t index, int32_t highest) {
    const std::optional<int32_t> value = index < parts.size() ? TextToInt32(parts[index]) : std::nullopt;
    if (!value || *value < 0 || *value > highest)
      throw EConvertError("'" + std::string(text) + "' is not a valid time");
    return static_cast<uint8_t>(*value);
  };
  return {part(0, 24), part(1, 59)};
}

// The upper limit is what makes the casts to uint8_t in ParseAfterRecord lossless.
int32_t ParseNumber(const std::string& text, int32_t highest) {
  const std::optional<int32_t> value = TextToInt32(Trim(text));
  if (!value || *value < 0 || *value > highest)
    throw EConvertError("'" + text + "' is not a valid integer value");
  return *value;
}

// The times of a record on a day. `endsOnDay`: of the session that ends there, else of the one that starts.
void LayOut(const AfterRecord& record, TDateTime day, bool endsOnDay, TMarketSession& session) {
  // Take 18:00 to 17:00 with an offset of 1, laid out on a Tuesday. With endsOnDay the start moves
  // back and the session runs from Monday 18:00 to Tuesday 17:00; without it the end moves on,
  // giving Tuesday 18:00 to Wednesday 17:00.
  const int64_t offset = record.nOffsetDays * kDay;
  int64_t start = TimeOfDay(record.nHoraInicio, record.nMinutoInicio);
  int64_t end = TimeOfDay(record.nHoraFinal, record.nMinutoFinal);
  // The cap keeps an after-market start of 24:00 on the same day, at 23:59:59.999.
  int64_t after = std::min(TimeOfDay(record.nHoraAfter, record.nMinutoAfter), kDay - 1);
  if (endsOnDay) {
    start -= offset;
  } else {
    // A final minute of 59 is meant to the full: 17:59 becomes 17:59:59.999. Hour 24 is left out
    // because TimeOfDay has already made it the whole day, whatever the minute.
    if (record.nHoraFinal < 24 && record.nMinutoFinal == 59) end += kMinute - 1;
    end += offset;
    after += offset;
  }
  session.dtStart = AddMillisecondsTo(day, start);
  session.dtEnd = AddMillisecondsTo(day, end);
  // With a duration of 0 both after-market times equal dtEnd, an empty span. Otherwise a start at
  // 18:30 and a duration of 60 give 18:30 to 19:30.
  session.dtStartAfter = record.nAfterDuration != 0 ? AddMillisecondsTo(day, after) : session.dtEnd;
  session.dtEndAfter = AddMinutesTo(session.dtStartAfter, record.nAfterDuration);
}

// Only the seven weekday bits count. A mask without any of them means every day, so 31 stays 31
// and 0 becomes 127.
uint8_t DayMask(int32_t marketDays) { return marketDays & 127 ? marketDays & 127 : 127; }

}  // namespace

// The holiday manager may be null; each use checks for it, and without it no day counts as a
// holiday.
TCustomAfterDateManager::TCustomAfterDateManager(const TExchangeManager& a_ExchangeManager,
                                                 std::shared_ptr<const THolidayManager> a_HolidayManager)
    : m_ExchangeManager(a_ExchangeManager), m_HolidayManager(std::move(a_HolidayManager)) {}

TCustomAfterDateManager::~TCustomAfterDateManager() = default;

// ---- The files

void TCustomAfterDateManager::ParseMarketHoursFile(uint8_t nBolsa, std::string_view strData) {
  if (nBolsa == 0) return;
  std::vector<AfterRecord> records = ParseAfterRecords(strData);
  std::string changes;
  {
    // Held from the change of m_dctFiles until the new hours are published. Two loads at once
    // would otherwise copy the same snapshot, and the later one would undo the other's exchanges.
    std::lock_guard lock(m_ParseLock);
    std::set<uint8_t> changed{nBolsa, 'E'};  // a file can name other exchanges, too
    std::vector<AfterRecord>& file = m_dctFiles[nBolsa];
    // The exchanges of the old content count as well; one that the new file no longer names would
    // otherwise keep hours that have no records behind them.
    for (const AfterRecord& record : file) changed.insert(record.nBolsa);
    for (const AfterRecord& record : records) changed.insert(record.nBolsa);
    file = std::move(records);

    auto hours = std::make_shared<THours>(*m_Hours.Get());
    // The entry is cleared after this test, so the loop sees nBolsa as new and logs it as added
    // again. On a first load nothing is removed, `changes` stays empty and nothing is logged.
    if ((*hours)[nBolsa]) changes = "AfterArray.Remove : " + ExchangeToStr(nBolsa) + "; ";
    (*hours)[nBolsa] = nullptr;
    for (const uint8_t exchange : changed) {
      const bool isNew = !(*hours)[exchange];
      (*hours)[exchange] = BuildHours(exchange);
      if (isNew && (*hours)[exchange] && !changes.empty()) {
        changes += "AfterArray.Add : " + ExchangeToStr(exchange) + "; ";
      }
    }
    m_Hours.Set(std::move(hours));
  }
  if (!changes.empty()) LogKestro("TCustomAfterDateManager.ParseMarketHoursFile : " + changes);
}

// Of all files, with the lock held.
std::shared_ptr<const TMarketHours> TCustomAfterDateManager::BuildHours(uint8_t exchange) const {
  // An exchange can have records in several files, so one file alone is not enough. Without any
  // record the result is null, and FindSession then uses the default hours.
  std::vector<AfterRecord> records;
  for (const auto& [code, file] : m_dctFiles) {
    std::ranges::copy_if(file, std::back_inserter(records),
                         [&](const AfterRecord& record) { return record.nBolsa == exchange; });
  }
  if (!records.empty()) return std::make_shared<TMarketHours>(std::move(records));
  if (exchange != 'E') return nullptr;
  // Economic indicators come on any day.
  return std::make_shared<TMarketHours>(std::vector{AfterRecord{.nBolsa = 'E', .strTicker = "*"}}, false);
}

// A line that cannot be parsed costs only itself. The errors are gathered into one report and the
// good records are still returned.
std::vector<AfterRecord> TCustomAfterDateManager::ParseAfterRecords(std::string_view text) const {
  std::vector<AfterRecord> records;
  std::string errors;
  const std::vector<std::string_view> lines = SplitDataLines(text);
  for (size_t i = 1; i < lines.size(); ++i) {  // the first is the version
    if (lines[i].empty() || lines[i].front() == ',') continue;
    try {
      records.push_back(ParseAfterRecord(lines[i]));
    } catch (const std::exception& error) {
      errors.append(" ").append(error.what());
    }
  }
  if (!errors.empty()) SilentExceptionText("TCustomAfterDateManager.ParseMarketHoursFile : Error=" + errors);
  return records;
}

AfterRecord TCustomAfterDateManager::ParseAfterRecord(std::string_view line) const {
  // Each GetNextElement moves on by one field, so the order of these statements is the file
  // format. The market days come second but are judged last, since their default depends on the
  // exchange, which is read later.
  TTokenizer fields(line, ',');
  AfterRecord record;
  record.dtData = DatePartOf(StrToDateTime(fields.GetNextElement(), FixedFormatSettings()));
  const std::string marketDays = fields.GetNextElement();
  std::tie(record.nHoraInicio, record.nMinutoInicio) = ParseClock(fields.GetNextElement());
  std::tie(record.nHoraFinal, record.nMinutoFinal) = ParseClock(fields.GetNextElement());
  record.nOffsetDays = static_cast<uint8_t>(ParseNumber(fields.GetNextElement(), 255));
  std::tie(record.nHoraAfter, record.nMinutoAfter) = ParseClock(fields.GetNextElement());
  record.nAfterDuration = ParseNumber(fields.GetNextElement(), INT32_MAX);
  record.nAfterType = static_cast<uint8_t>(ParseNumber(fields.GetNextElement(), 255));
  record.nBolsa = StrToExchange(fields.GetNextElement());
  record.strTicker = Trim(fields.GetNextElement());
  if (!marketDays.empty() && Trim(marketDays) != "0") {
    record.nMarketDays = ParseNumber(marketDays, 255) & 127;
  } else if (m_ExchangeManager.IsBovespa(record.nBolsa) || m_ExchangeManager.IsBMF(record.nBolsa) ||
             m_ExchangeManager.BMFSynthetic(record.nBolsa) || record.nBolsa == 'Y') {
    record.nMarketDays = 31;  // Monday to Friday
  }
  return record;
}

// ---- Sessions

std::shared_ptr<const AfterRecord> TCustomAfterDateManager::FindAfterRecord(TDateTime day, uint8_t nBolsa,
                                                                            std::string_view strTicker,
                                                                            bool& bHoliday) const {
  const uint8_t exchange = m_ExchangeManager.GetReplayOrigExchange(nBolsa);
  const std::shared_ptr<const TMarketHours> hours = (*m_Hours.Get())[exchange];
  const AfterRecord* const record = hours ? hours->FindRecord(strTicker, static_cast<int32_t>(day)) : nullptr;
  // bHoliday is left untouched on this path, so callers have to start it as false.
  if (!record) return nullptr;
  // If the record is dated later than the day asked for, its own date is tested for a holiday
  // instead.
  bHoliday = m_HolidayManager && m_HolidayManager->IsHoliday(std::max(day, record->dtData), exchange);
  // The pointer leads to the record but shares ownership of the whole hours object. A plain
  // pointer could dangle once a new file replaces the snapshot.
  return bHoliday ? nullptr : std::shared_ptr<const AfterRecord>(hours, record);
}

// The ticker may be the session's own text.
bool TCustomAfterDateManager::FindSession(TDateTime day, uint8_t nBolsa, std::string_view strTicker,
                                          bool endsOnDay, TMarketSession& session, bool& bHoliday) const {
  // The new session copies the ticker before the old one is overwritten. From here on only
  // session.strTicker may be used, because strTicker may point into text that is gone.
  session = {.nBolsa = nBolsa, .strTicker = std::string(strTicker)};
  const auto record = FindAfterRecord(day, nBolsa, session.strTicker, bHoliday);
  if (record) {
    LayOut(*record, day, endsOnDay, session);
  } else {
    SetDefaultSession(session, day);
  }
  // A session belongs to the date on which it ends: Monday 18:00 to Tuesday 17:00 has Tuesday as
  // its market date. The session is filled in even when the result is false, then with default
  // hours.
  session.dtMarket = DatePartOf(session.dtEnd);
  return record != nullptr;
}

bool TCustomAfterDateManager::GetSessionForDay(TDateTime dtDate, uint8_t nBolsa, TMarketSession& session,
                                               std::string_view strTicker) const {
  TDateTime day = DatePartOf(dtDate);
  // The negated form also catches NaN, which fails both comparisons. Such a date is reported and
  // replaced by today, so the later conversion to int32_t stays in range.
  if (!(day >= -1 && day <= 116'334)) {
    TExceptionObject::SilentException(
        this,
        fmt::format("TCustomAfterDateManager.GetSessionForDay : dtDate={} DateInt={:.0f}",
                    DateToLogString(dtDate), day),
        TExceptionReportKind::rkInformation);
    day = CurrentDate();
  }
  bool isHoliday = false;
  return FindSession(day, nBolsa, strTicker, false, session, isHoliday);
}

// Here the date is the one on which the session ends; GetSessionForDay takes it as the one on
// which it starts.
bool TCustomAfterDateManager::GetSessionForDateMarket(TDateTime dtData, uint8_t nBolsa,
                                                      TMarketSession& a_msSession,
                                                      std::string_view strTicker) const {
  bool isHoliday = false;
  const bool found = FindSession(DatePartOf(dtData), nBolsa, strTicker, true, a_msSession, isHoliday);
  if (!found) LogMissingSession(a_msSession, DatePartOf(dtData), isHoliday);
  return found;
}

bool TCustomAfterDateManager::GetSession(TDateTime dtData, uint8_t nBolsa, TMarketSession& a_msSession,
                                         std::string_view strTicker) const {
  const bool found = GetSessionForDay(dtData, nBolsa, a_msSession, strTicker);
  // Before today's start the moment may still belong to the session that began yesterday. With
  // sessions from 18:00 to 17:00, Tuesday 10:00 lies before Tuesday's start and inside Monday's
  // session, which is then returned. If yesterday does not contain it either, today's session
  // stays as the answer.
  if (found && CompareDateTimeMs(dtData, a_msSession.dtStart) >= 0) return true;
  TMarketSession yesterday;
  // Takes the ticker from a_msSession because strTicker may be a view of the text that the first
  // call replaced.
  GetSessionForDay(AddHoursTo(dtData, -24), nBolsa, yesterday, a_msSession.strTicker);
  if (!yesterday.Contains(dtData)) return found;
  a_msSession = std::move(yesterday);
  return true;
}

TDateTime TCustomAfterDateManager::DateOfMarket(TDateTime dtDate, uint8_t nBolsa,
                                                std::string_view strTicker) const {
  if (dtDate == 0) return 0;
  TMarketSession session;
  GetSession(dtDate, nBolsa, session, strTicker);
  return session.dtMarket;
}

TMarketSession TCustomAfterDateManager::GetNextSession(const TMarketSession& a_MarketSession) const {
  const auto& [nBolsa, strTicker, dtStart, dtEnd, dtStartAfter, dtEndAfter, dtMarket] = a_MarketSession;
  const int32_t mask = GetMarketDays(dtStart, nBolsa, strTicker);
  // Moves on by at least a day, or by the session's own length if that is longer: 23 hours become
  // 24, while 48 stay 48.
  TDateTime next = AddHoursTo(dtStart, std::max<int64_t>(WholeHoursBetween(dtEnd, dtStart), 24));
  // The mask is fetched once and passed on, so no step looks it up again. If the limit is reached
  // without a working day, the session is built for the last day tried.
  for (int32_t i = 0; i < kLongestBreak && !IsWorkingDay(nBolsa, next, strTicker, mask); ++i)
    next = AddHoursTo(next, 24);
  TMarketSession session;
  GetSessionForDay(next, nBolsa, session, strTicker);
  return session;
}

bool TCustomAfterDateManager::HasSession(TDateTime dtDate, const TMarketSession& a_MarketSession) const {
  const auto& [nBolsa, strTicker, dtStart, dtEnd, dtStartAfter, dtEndAfter, dtMarket] = a_MarketSession;
  // The weekdays are those valid at the start of the given session, not those at dtDate.
  return IsWorkingDay(nBolsa, dtDate, strTicker, GetMarketDays(dtStart, nBolsa, strTicker));
}

// What is known of an exchange without its file.
void TCustomAfterDateManager::SetDefaultSession(TMarketSession& session, TDateTime day) const {
  constexpr int64_t endOfDay = kDay - kSecond;
  // All four times count in milliseconds from midnight of `day`; a value above kDay falls on the
  // next day.
  const auto set = [&](int64_t start, int64_t end, int64_t startAfter, int64_t endAfter) {
    session.dtStart = AddMillisecondsTo(day, start);
    session.dtEnd = AddMillisecondsTo(day, end);
    session.dtStartAfter = AddMillisecondsTo(day, startAfter);
    session.dtEndAfter = AddMillisecondsTo(day, endAfter);
  };
  const uint8_t exchange = session.nBolsa;
  if (exchange == 'F' || exchange == '#') {
    set(9 * kHour, 18 * kHour, 20 * kHour, endOfDay);
  } else if (m_ExchangeManager.IsRerize(exchange) ||
             (exchange != 'O' && kForexExchanges.find(static_cast<char>(exchange)) != kForexExchanges.npos)) {
    set(0, endOfDay, endOfDay, endOfDay);
  } else if (exchange == 'W') {
    // 24 h + 21 h less a second is 20:59:59 on the next day, which FindSession then takes as the
    // market date.
    constexpr int64_t end = kDay + 21 * kHour - kSecond;
    set(21 * kHour + 4 * kMinute, end, end, end);
  } else if (exchange == 'M') {
    constexpr int64_t end = kDay + 19 * kHour;
    set(20 * kHour, end, end, end);
  } else {
    set(10 * kHour, 18 * kHour, 20 * kHour, endOfDay);
  }
}

void TCustomAfterDateManager::LogMissingSession(const TMarketSession& session, TDateTime date,
                                                bool isHoliday) const {
  constexpr int32_t loggedMisses = 6;  // of each ticker
  {
    std::lock_guard lock(m_ErrorLock);
    // Counted by ticker alone, so the same ticker on two exchanges shares the six messages. The
    // lock covers only the counter and is released before anything is logged.
    int32_t& misses = m_dictSessionError[session.strTicker];
    if (misses >= loggedMisses) return;
    ++misses;
  }
  const std::string place =
      session.strTicker + "_" + ExchangeToStr(session.nBolsa) + " : " + DateToLogString(date);
  if (isHoliday) {
    return LogError(
        "TCustomAfterDateManager.GetSessionForDateMarket: Session not found (IsHoliday). Ticker=" + place);
  }
  const auto hours = m_Hours.Get();
  const auto isKnown = [](const auto& known) { return known != nullptr; };
  const auto hasTree = [](const auto& known) { return known && known->HasTree(); };
  const auto& own = (*hours)[m_ExchangeManager.GetReplayOrigExchange(session.nBolsa)];
  LogError(
      fmt::format("TCustomAfterDateManager.GetSessionForDateMarket: {} AfterArray.ContainsKey: {} "
                  "AfterArray.Count: {} AfterTree.Count : {} AfterTree.ContainsKey: {} | Session not found",
                  place, BoolToText(isKnown(own)), std::ranges::count_if(*hours, isKnown),
                  std::ranges::count_if(*hours, hasTree), BoolToText(hasTree(own))));
}

// ---- Days

int32_t TCustomAfterDateManager::GetMarketDays(TDateTime dtDate, uint8_t nBolsa,
                                               std::string_view strTicker) const {
  // An exchange without hours gives 0, which DayMask later reads as every day of the week.
  const auto hours = (*m_Hours.Get())[m_ExchangeManager.GetReplayOrigExchange(nBolsa)];
  return hours ? hours->GetMarketDays(strTicker, static_cast<int32_t>(dtDate)) : 0;
}

bool TCustomAfterDateManager::IsWorkingDay(uint8_t nBolsa, TDateTime dtDate, std::string_view strTicker,
                                           int32_t a_nMarketDays) const {
  const uint8_t exchange = m_ExchangeManager.GetReplayOrigExchange(nBolsa);
  // Only -1 asks for a lookup. A 0 is taken as a known mask without restriction, so loops can pass
  // on whatever GetMarketDays gave them.
  if (a_nMarketDays == -1) a_nMarketDays = GetMarketDays(dtDate, exchange, strTicker);
  return (DayMask(a_nMarketDays) & WeekdayBit(dtDate)) &&
         !(m_HolidayManager && m_HolidayManager->IsHoliday(dtDate, exchange));
}

int32_t TCustomAfterDateManager::SessionsBetween(uint8_t nBolsa, TDateTime dtFirst, TDateTime dtLast,
                                                 std::string_view strTicker, int32_t a_nMarketDays) const {
  const uint8_t exchange = m_ExchangeManager.GetReplayOrigExchange(nBolsa);
  if (a_nMarketDays == -1) a_nMarketDays = GetMarketDays(dtFirst, exchange, strTicker);
  const uint8_t mask = DayMask(a_nMarketDays);
  // The order of the dates does not matter for the count, but a looked-up mask is the one valid at
  // the date passed first.
  if (dtFirst > dtLast) std::swap(dtFirst, dtLast);
  const auto days = static_cast<int32_t>(DatePartOf(dtLast) - DatePartOf(dtFirst)) + 1;
  // Both ends count. Each full week holds every weekday once, so only the remainder is checked day
  // by day. With mask 31, Monday to Wednesday of the next week is 10 days: one week gives 5, the 3
  // left over are Monday to Wednesday, together 8 before holidays.
  int32_t count = days / 7 * std::popcount(mask);
  for (int32_t i = 0; i < days % 7; ++i) count += (mask & WeekdayBit(dtFirst + i)) != 0;
  return m_HolidayManager ? count - m_HolidayManager->CountHolidays(exchange, dtFirst, dtLast, true, true)
                          : count;
}

TDateTime TCustomAfterDateManager::IncSessions(uint8_t nBolsa, TDateTime dtDate, int32_t nInc,
                                               std::string_view strTicker) const {
  // A step of 0 returns the date as it is, even if it is not a working day.
  if (nInc == 0) return dtDate;
  const int32_t mask = GetMarketDays(dtDate, nBolsa, strTicker);
  // The search counts sessions with one fixed mask, that of dtDate. If it finds no day, nInc is
  // added as calendar days, so 3 sessions become 3 days.
  return FindWorkingDay(dtDate, nInc,
                        [&](TDateTime first, TDateTime last) {
                          return SessionsBetween(nBolsa, first, last, strTicker, mask);
                        })
      .value_or(dtDate + nInc);
}

}  // namespace kestro
