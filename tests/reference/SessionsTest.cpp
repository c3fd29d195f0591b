/*
 * Checks the trading sessions worked out from market hours, holidays and the defaults of an
 * exchange. Records are parsed into the calendar, and the calendar then lays out a session for a
 * day, finds the one around a moment, or steps and counts over working days. Fixed cases cover
 * nights, damaged lines and replaced files. The counting is compared with a simple model that
 * walks day by day over random calendars.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "reference/Calendar.h"

namespace kestro {
namespace {

using test::TCalendar;
using test::TimeText;

const TDateTime kMonday = MakeDateTime(2024, 6, 3);

std::string Day(TDateTime day) { return FormatDateTime("dd/mm/yyyy", day); }

TEST(Sessions, AreLaidOutByTheRecordOfTheTicker) {
  TCalendar calendar;
  // The times are start, end and start of the after session, followed by its length in minutes.
  // The 1 after the end of NIGHT puts that end on the next day. The line with "9h" is dropped, so
  // VALE3 gets the hours of "*".
  calendar.Sessions.ParseMarketHoursFile('B',
                                         "//01/01/2024 00:00:00.000\r\n"
                                         "01/01/2020,,09:00,18:25:00,0,19:00,90,1,B,*\r\n"
                                         "01/01/2020,0, 10:00 ,17:59,0,18:30,0,1,B,PETR*\r\n"
                                         "01/01/2020,,18:00,06:00,1,06:30,30,1,B,NIGHT\r\n"
                                         ",,what,ever\r\n"
                                         "01/01/2020,,9h,18:00,0,19:00,0,1,B,VALE3\r\n"
                                         "01/01/2020,,09:00,24:00,0,18:30,0,1,B,LONG\r\n"
                                         "01/01/2020,,09:00,18:00,0,24:00,1,1,B,LATE");
  // An end at 17:59 runs to the last millisecond of that minute, while 18:25 stays as it is. With
  // 0 minutes the after session shrinks to the end of the main one. In LATE, 24:00 becomes
  // 23:59:59.999, and one minute more leads into the next day. A session that ends at or past
  // midnight belongs to the market day of its end.
  const struct {
    std::string_view ticker;
    TDateTime moment;
    std::string start, end, startAfter, endAfter, market;
  } cases[] = {
      {"VALE3", kMonday + 0.5, "03/06/2024 09:00:00.000", "03/06/2024 18:25:00.000",
       "03/06/2024 19:00:00.000", "03/06/2024 20:30:00.000", "03/06/2024"},
      {"PETR4", kMonday, "03/06/2024 10:00:00.000", "03/06/2024 17:59:59.999", "03/06/2024 17:59:59.999",
       "03/06/2024 17:59:59.999", "03/06/2024"},
      {"NIGHT", kMonday, "03/06/2024 18:00:00.000", "04/06/2024 06:00:00.000", "04/06/2024 06:30:00.000",
       "04/06/2024 07:00:00.000", "04/06/2024"},
      {"LATE", kMonday, "03/06/2024 09:00:00.000", "03/06/2024 18:00:00.000", "03/06/2024 23:59:59.999",
       "04/06/2024 00:00:59.999", "03/06/2024"},
      {"LONG", kMonday, "03/06/2024 09:00:00.000", "04/06/2024 00:00:00.000", "04/06/2024 00:00:00.000",
       "04/06/2024 00:00:00.000", "04/06/2024"},
  };
  for (const auto& expected : cases) {
    TMarketSession session;
    EXPECT_TRUE(calendar.Sessions.GetSessionForDay(expected.moment, 'B', session, expected.ticker));
    EXPECT_EQ(TimeText(session.dtStart), expected.start) << expected.ticker;
    EXPECT_EQ(TimeText(session.dtEnd), expected.end) << expected.ticker;
    EXPECT_EQ(TimeText(session.dtStartAfter), expected.startAfter) << expected.ticker;
    EXPECT_EQ(TimeText(session.dtEndAfter), expected.endAfter) << expected.ticker;
    EXPECT_EQ(Day(session.dtMarket), expected.market) << expected.ticker;
  }

  TMarketSession session;
  // Asked by market day, not by start: the NIGHT session of Tuesday begins on Monday evening.
  EXPECT_TRUE(calendar.Sessions.GetSessionForDateMarket(kMonday + 1, 'B', session, "NIGHT"));
  EXPECT_EQ(TimeText(session.dtStart), "03/06/2024 18:00:00.000");
  EXPECT_EQ(TimeText(session.dtEnd), "04/06/2024 06:00:00.000");
  EXPECT_TRUE(calendar.Sessions.GetSessionForDateMarket(kMonday, 'B', session, "PETR4"));
  // Here the end stays at 17:59:00.000, unlike the one from GetSessionForDay above.
  EXPECT_EQ(TimeText(session.dtEnd), "03/06/2024 17:59:00.000");

  EXPECT_TRUE(calendar.Sessions.GetSession(kMonday + 1 + 2 / 24.0, 'B', session, "NIGHT"));
  EXPECT_EQ(TimeText(session.dtStart), "03/06/2024 18:00:00.000") << "the night belongs to the day before";
  EXPECT_EQ(Day(calendar.Sessions.DateOfMarket(kMonday + 20 / 24.0, 'B', "NIGHT")), "04/06/2024");
  EXPECT_TRUE(calendar.Sessions.GetSession(kMonday + 12 / 24.0, 'B', session, "NIGHT"));
  EXPECT_EQ(TimeText(session.dtStart), "03/06/2024 18:00:00.000") << "between two sessions: the next";

  // The ticker argument points into the very session that the call fills. A long text lies outside
  // the string object, so a method that overwrote the session before it was done with the ticker
  // would read freed memory.
  session.strTicker = "A TICKER TOO LONG TO STAND IN THE TEXT ITSELF";
  EXPECT_TRUE(calendar.Sessions.GetSession(kMonday + 4 + 0.5, 'B', session, session.strTicker));  // Friday
  // The record names no weekdays, which means Monday to Friday, so the session after Friday is on
  // Monday.
  EXPECT_EQ(TimeText(calendar.Sessions.GetNextSession(session).dtStart), "10/06/2024 09:00:00.000");
}

TEST(Sessions, HaveTheUsualHoursWhereNothingIsKnown) {
  TCalendar calendar;
  calendar.Exchanges.AddExchangeInfo(std::make_unique<ExchangeInfoRec>(
      ExchangeInfoRec{.nExchange = 1, .bReplay = true, .nReplayOriginalExchange = 'Q'}));
  // The result is false, but the session is still filled with the usual hours of the exchange.
  // Code 1 gets those of 'Q', which it replays, and 'W' and 'M' run past midnight.
  const struct {
    uint8_t exchange;
    std::string start, end;
  } cases[] = {{'F', "03/06/2024 09:00:00.000", "03/06/2024 18:00:00.000"},
               {'Q', "03/06/2024 00:00:00.000", "03/06/2024 23:59:59.000"},
               {1, "03/06/2024 00:00:00.000", "03/06/2024 23:59:59.000"},
               {'W', "03/06/2024 21:04:00.000", "04/06/2024 20:59:59.000"},
               {'M', "03/06/2024 20:00:00.000", "04/06/2024 19:00:00.000"},
               {'e', "03/06/2024 00:00:00.000", "03/06/2024 23:59:59.000"},
               {'O', "03/06/2024 10:00:00.000", "03/06/2024 18:00:00.000"}};
  for (const auto& [exchange, start, end] : cases) {
    TMarketSession session;
    EXPECT_FALSE(calendar.Sessions.GetSessionForDay(kMonday, exchange, session, "X")) << exchange;
    EXPECT_EQ(TimeText(session.dtStart), start) << exchange;
    EXPECT_EQ(TimeText(session.dtEnd), end) << exchange;
  }
  TMarketSession session;
  // A day far outside the range of dates is answered with the current day.
  EXPECT_FALSE(calendar.Sessions.GetSessionForDay(1e9, 'B', session, "X"));
  EXPECT_EQ(DatePartOf(session.dtStart), CurrentDate());
}

// A file may also hold hours of other exchanges; when it comes anew, they are not there twice.
TEST(Sessions, ReplaceWhatCameInTheSameFile) {
  TCalendar calendar;
  // The first argument says whose file it is, and ofExchange whose hours stand in it. Records are
  // replaced by file, so the two may differ.
  const auto parse = [&](uint8_t exchange, std::string_view hour, std::string_view ofExchange,
                         std::string_view days) {
    calendar.Sessions.ParseMarketHoursFile(
        exchange, fmt::format("//\n01/01/2020,{},{}:00,18:00,0,18:00,0,0,{},LONGERTHANTWELVE*", days, hour,
                              ofExchange));
  };
  // Gives 0 when no record is found, whatever default hours were filled in.
  const auto startOf = [&](uint8_t exchange) {
    TMarketSession session;
    const bool found =
        calendar.Sessions.GetSessionForDay(kMonday, exchange, session, "LONGERTHANTWELVELETTERS");
    return found ? HourOfTime(session.dtStart) : 0;
  };
  parse('B', "08", "B", "");
  parse('F', "07", "B", "64");  // Sundays
  EXPECT_EQ(startOf('B'), 8);
  // Both files give days for 'B': 31 for Monday to Friday from its own, and 64 for Sunday from the
  // file of 'F'. When the file of 'F' comes again without that line, only 31 is left.
  EXPECT_EQ(calendar.Sessions.GetMarketDays(kMonday, 'B', ""), 31 + 64);
  parse('F', "07", "F", "");
  EXPECT_EQ(calendar.Sessions.GetMarketDays(kMonday, 'B', ""), 31);
  parse('B', "06", "B", "");
  EXPECT_EQ(startOf('B'), 6);
  EXPECT_EQ(startOf('F'), 7);
  // An empty file still replaces the earlier one, so the hours of 'F' are gone.
  calendar.Sessions.ParseMarketHoursFile('F', "");
  EXPECT_EQ(startOf('F'), 0);
  EXPECT_EQ(calendar.Sessions.GetMarketDays(kMonday, 'E', "ANY"), 0);
}

// Feeds random market days and holidays to the real calendar and keeps the same facts in a plain
// mask and a set. Its own IsWorkingDay answers from those, independent of the code under test.
struct TRandomCalendar : TCalendar {
  explicit TRandomCalendar(std::mt19937& random) {
    // Goes up to 255, so bit 7, which is no weekday, is sometimes set and has to be ignored.
    Mask = static_cast<int32_t>(random() % 256);
    Sessions.ParseMarketHoursFile('M', fmt::format("//\n01/01/2000,{},09:00,18:00,0,18:00,0,0,M,*", Mask));
    std::string file = "//\n";
    for (size_t i = random() % 30; i > 0; --i) {
      const TDateTime day = kMonday + static_cast<int>(random() % 200) - 100;
      // Holidays are placed only on market days from Monday to Friday. A day drawn twice appears
      // twice in the file but once in the set.
      if (!IsMarketDay(day) || DayOfWeek(day) == 1 || DayOfWeek(day) == 7) continue;
      FreeDays.insert(static_cast<int>(day));
      file += test::HolidayLine('M', day);
    }
    Holidays->ParseHolidayFile(file);
  }
  bool IsMarketDay(TDateTime day) const {
    // DayOfWeek counts from Sunday as 1, so Monday gives (2 + 5) % 7 = 0 and Sunday gives 6. A
    // mask without any weekday allows every day, unlike an empty field in the file.
    return (Mask & 127) == 0 || (Mask >> ((DayOfWeek(day) + 5) % 7) & 1) != 0;
  }
  bool IsWorkingDay(TDateTime day) const {
    return IsMarketDay(day) && !FreeDays.contains(static_cast<int>(day));
  }

  int32_t Mask;
  std::set<int> FreeDays;
};

TEST(Sessions, AreCountedAsIfDayByDay) {
  std::mt19937 random(7);
  for (int round = 0; round < 3000; ++round) {
    const TRandomCalendar calendar(random);
    // The time of day must neither change the count nor get lost when stepping.
    const TDateTime first = kMonday + static_cast<int>(random() % 200) - 100 + 0.4;
    const int length = static_cast<int>(random() % 60);
    int count = 0;
    // Both ends of the range count.
    for (int i = 0; i <= length; ++i) {
      ASSERT_EQ(calendar.Sessions.IsWorkingDay('M', first + i, "X"), calendar.IsWorkingDay(first + i));
      count += calendar.IsWorkingDay(first + i);
    }
    ASSERT_EQ(calendar.Sessions.SessionsBetween('M', first, first + length, "X"), count)
        << calendar.Mask << " " << length;

    const int steps = static_cast<int>(random() % 41) - 20, direction = steps < 0 ? -1 : 1;
    TDateTime expected = first;  // the start counts, whatever day it is
    // A start on a day off costs one working day more: with weekdays only, one step from Friday
    // leads to Monday, but one step from Saturday leads to Tuesday. Zero steps stay where they
    // are, even on a day off.
    for (int missing = std::abs(steps) + 1 - calendar.IsWorkingDay(first); missing > 0 && steps != 0;) {
      expected += direction;
      missing -= calendar.IsWorkingDay(expected);
    }
    ASSERT_EQ(calendar.Sessions.IncSessions('M', first, steps, "X"), expected)
        << calendar.Mask << " " << steps;
  }
}

TEST(Sessions, EndWhereThereIsNoWorkingDay) {
  TCalendar calendar;
  std::string file = "//\n";
  // Covers every day from 750 before the Monday to 749 after it, so a search in either direction
  // meets nothing but holidays.
  for (int i = 0; i < 1500; ++i) file += test::HolidayLine('M', kMonday - 750 + i);
  calendar.Holidays->ParseHolidayFile(file);
  calendar.Sessions.ParseMarketHoursFile('M', "//\n01/01/2000,31,09:00,18:00,0,18:00,0,0,M,*");
  // With no working day in reach, plain calendar days are counted instead.
  EXPECT_EQ(calendar.Sessions.IncSessions('M', kMonday, -3, "X"), kMonday - 3);
  // Nothing is expected of the result, only that the search comes to an end.
  calendar.Sessions.GetNextSession(
      {.nBolsa = 'M', .strTicker = "X", .dtStart = kMonday, .dtEnd = kMonday + 0.5});
}

}  // namespace
}  // namespace kestro
