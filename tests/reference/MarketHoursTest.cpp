/*
 * Checks how a ticker and a day lead to one record of market hours. The pattern is chosen first,
 * by the longest fit, and then the record of that pattern by date and weekday. The first test
 * compares the search with a plain scan over random tables, and the others use small tables with
 * known answers.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "reference/MarketHours.h"

namespace kestro {
namespace {

// The length of the pattern's fixed part when it fits, and one more when it has no "*".
int FitOf(const std::string& pattern, const std::string& ticker) {
  // An exact match scores one more than its length, so for "AB" the pattern "AB" gets 3 and "AB*"
  // gets 2. The pattern must not be empty, as its last letter is read below.
  if (pattern == ticker) return static_cast<int>(pattern.size()) + 1;
  const size_t fixed = pattern.size() - 1;
  return pattern.back() == '*' && ticker.starts_with(pattern.substr(0, fixed)) ? static_cast<int>(fixed) : -1;
}

TEST(MarketHours, GiveATickerTheLongestPatternThatFits) {
  // The fixed seed makes a failure repeatable, and three letters are few enough for patterns to
  // overlap often.
  std::mt19937 random(11);
  const auto letters = [&](size_t longest) {
    std::string text(random() % (longest + 1), ' ');
    for (char& letter : text) letter = static_cast<char>('A' + random() % 3);
    return text;
  };
  for (int round = 0; round < 50'000; ++round) {
    std::vector<AfterRecord> records;
    for (size_t i = random() % 12 + 1; i > 0; --i) {
      const std::string start = letters(5);
      records.push_back({.dtData = 100, .strTicker = start.empty() || random() % 2 ? start + "*" : start});
    }
    const TMarketHours hours(records);
    // The leading letter keeps the ticker from being empty. FitOf would let "*" fit an empty
    // ticker, while FindRecord finds nothing for it.
    const std::string ticker = "A" + letters(5);
    const AfterRecord* best = nullptr;
    for (const AfterRecord& record : records) {
      const int fit = FitOf(record.strTicker, ticker);
      if (fit >= 0 && (!best || fit > FitOf(best->strTicker, ticker))) best = &record;
    }
    const AfterRecord* const found = hours.FindRecord(ticker, 200);
    std::string table;
    for (const AfterRecord& record : records) table += record.strTicker + " ";
    ASSERT_EQ(found ? found->strTicker : "none", best ? best->strTicker : "none")
        << ticker << " in " << table;
  }
}

TEST(MarketHours, FindTheEndOfAPattern) {
  // A star in the middle may stand for nothing, as in PETRF, but the end must fit: PETRF4 falls
  // back to "PETR*".
  const TMarketHours hours({{.strTicker = "*"}, {.strTicker = "PETR*"}, {.strTicker = "PETR*F"}});
  for (const auto& [ticker, pattern] : std::map<std::string, std::string>{
           {"PETRF", "PETR*F"}, {"PETR44F", "PETR*F"}, {"PETRF4", "PETR*"}, {"PETF", "*"}}) {
    EXPECT_EQ(hours.FindRecord(ticker, 200)->strTicker, pattern) << ticker;
  }
}

TEST(MarketHours, TakeTheLatestRecordOfTheWeekday) {
  constexpr int32_t monday = 45'446, friday = monday + 4, sunday = monday + 6;
  // Bit 0 of nMarketDays is Monday, so 16 is Friday alone and 31 is Monday to Friday. The records
  // are out of date order and differ in case on purpose of the test.
  const TMarketHours hours({{.dtData = 200, .nHoraInicio = 2, .strTicker = "WIN*", .nMarketDays = 16},
                            {.dtData = 100, .nHoraInicio = 1, .strTicker = "win*", .nMarketDays = 31},
                            {.dtData = monday + 7, .nHoraInicio = 3, .strTicker = "WIN*", .nMarketDays = 31},
                            {.dtData = 100, .nHoraInicio = 9, .strTicker = "*"},
                            {.dtData = monday + 7, .nHoraInicio = 4, .strTicker = "WINZ"}});
  // On Monday the record of day 200 does not apply, so that of day 100 gives hour 1. On Sunday
  // WINQ24 gets nothing, as a fitting pattern does not give way to "*". On day 1, before "WIN*"
  // begins, "*" does answer.
  const struct {
    std::string_view ticker;
    int32_t day;
    int hour;  // 0: none
  } cases[] = {{"WINQ24", monday, 1},    {"winq24", friday, 2}, {"WINQ24", monday + 7, 3},
               {"WINQ24", sunday, 0},    {"WIN", monday, 1},    {"WI", sunday, 9},
               {"PETR4", sunday, 9},     {"", monday, 0},       {"WINZ4", monday, 1},
               {"WINZ4", monday + 7, 3}, {"WINQ24", 1, 9}};
  for (const auto& [ticker, day, hour] : cases) {
    const AfterRecord* const record = hours.FindRecord(ticker, day);
    EXPECT_EQ(record ? record->nHoraInicio : 0, hour) << ticker << " " << day;
  }
  EXPECT_EQ(hours.GetMarketDays("WINQ24", monday), 31);
  EXPECT_EQ(hours.GetMarketDays("PETR4", monday), 0);
}

}  // namespace
}  // namespace kestro
