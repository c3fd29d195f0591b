/*
 * Checks the helpers for candle series: which level, offset and factor go together, how unusable
 * ones are replaced, how long a candle still runs and how differing items are logged. The first
 * two tests compare direct results with values worked out by hand. The last goes through a real
 * log file, which is written and then read back as text.
 */
#include <gtest/gtest.h>

#include "core/KestroDateUtils.h"
#include "logging/EventWriterU.h"
#include "platform/Files.h"
#include "series/DataSerieUtilsU.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

TEST(DataSerieUtils, KnowsWhatParametersMayBe) {
  using enum TDataSerieLevel;
  const auto ok = [](TDataSerieLevel level, int offset, int factor) {
    return IsValidSerieParams(level, offset, factor);
  };
  EXPECT_TRUE(ok(Week, 1, 2) && ok(Renko, 2, 1) && ok(Second, 59, 1) && ok(Day, 100, 5) &&
              ok(Lot, 10'000, 1));
  // Joined with ||, so a single accepted set fails the check. A week is refused with factor 1
  // although factor 2 passes above.
  EXPECT_FALSE(ok(Week, 1, 1) || ok(Renko, 1, 1) || ok(Second, 60, 1) || ok(kNoSerieLevel, 1, 1));
  EXPECT_TRUE(ok(BookMap, 4, 1) && !ok(BookMap, 3, 1) && !ok(Volume, 1, 1) && ok(PointFigure, 1, 10'000));
  EXPECT_TRUE(ok(TDataSerieLevel{19}, 10'000, 1));
  const auto normalized = [](TDataSerieLevel level, int offset, int factor) {
    TDataSerieIdentifier id{{}, level, offset, factor};
    NormalizeSerieParams(id);
    return std::pair(id.Offset, id.Factor);
  };
  EXPECT_EQ(normalized(Day, 1, 3), std::pair(1, 1));  // the days themselves
  // Too large values come down to the limit, 101 to 100 and 9 to 5, instead of falling back to 1.
  EXPECT_EQ(normalized(Day, 101, 9), std::pair(100, 5));
  EXPECT_EQ(normalized(Renko, 1, 0), std::pair(2, 1));
}

TEST(DataSerieUtils, KnowsWhenCandlesEnd) {
  using enum TDataSerieLevel;
  TMarketSession session;
  session.dtStart = MakeDateTime(2023, 3, 15, 9);  // a Wednesday
  session.dtEnd = MakeDateTime(2023, 3, 15, 18);
  const auto left = [&](TDataSerieLevel level, int offset, int hour, int minute, int second) {
    const TDateTime now = MakeDateTime(2023, 3, 15, hour, minute, second);
    // The division turns milliseconds into seconds. The factor stays 1, even for weeks.
    return CandleTimeLeft({{}, level, offset, 1}, session, now, true) / 1'000;
  };
  EXPECT_EQ(left(Minute, 5, 10, 2, 30), 150);
  EXPECT_EQ(left(Day, 1, 11, 0, 0), 7 * 3'600);
  EXPECT_EQ(left(Minute, 5, 8, 58, 30), 90);  // until it opens
  // The session has just ended, so time runs to 18:00 of the next day; an hour later 23 hours
  // remain.
  EXPECT_EQ(left(Day, 1, 18, 0, 0), 24 * 3'600);
  EXPECT_EQ(left(Day, 1, 19, 0, 0), 23 * 3'600);
  // Weeks, months and years end at a calendar midnight, not with the session: Wednesday noon to
  // Monday 0:00 is 4.5 days, to April 1 it is 16.5.
  EXPECT_EQ(left(Week, 1, 12, 0, 0), 4.5 * 86'400);
  EXPECT_EQ(left(Month, 1, 12, 0, 0), 16.5 * 86'400);
  EXPECT_EQ(left(Year, 1, 12, 0, 0), 291.5 * 86'400);
  EXPECT_EQ(left(Renko, 1, 12, 0, 0), 0);
}

TEST(DataSerieUtils, TellsWhereItemsDiffer) {
  QuoteRec a, b;
  a.dtDate = b.dtDate = MakeDateTime(2023, 3, 15, 9);
  a.nQuoteNumber = b.nQuoteNumber = 7;
  a.dOpen = 1.5;
  b.dOpen = 2;
  a.nAgrNegBuy = 3;
  b.nAgrNegBuy = 5;
  a.sAjuste = 1;
  PriceActionRec c, d;
  c.dtDate = MakeDateTime(2023, 3, 15, 9);
  c.nQuoteNumber = 1;
  d.dtDate = MakeDateTime(2023, 3, 15, 10);
  c.dPrice = 0.5;
  d.nNegocios = 2;

  const std::string folder = HomeFolder() + "/Differences/";
  platform::CreateFolders(folder);
  {
    // The inner block destroys the writer before the folder is searched and the file is read.
    TEventWriter writer(g_DesktopLog, "Log", folder);
    writer.Start();
    WriteDifferenceBetweenQuotes(a, b, "server", "local");
    WriteDifferenceBetweenPriceActions(c, d, "RT", "Full");
  }
  const std::vector<std::string> names = platform::FindFiles(folder, "*");
  ASSERT_EQ(names.size(), 1);
  const std::string text = platform::ReadWholeFile(folder + names[0]);
  // Diff is the first item less the second: 1.5 - 2 = -0.5 and 3 - 5 = -2.
  for (const char* const line : {
           "  Quote: ",
           "    dOpen       : [server]     1.5000000000000000 <> 2.0000000000000000     [local] | Diff "
           "-0.5000000000000000",
           "    nAgrNegBuy  : [server]                      3 <> 5                      [local] | Diff -2",
           "    sAjuste     : [server]     1.0000000000000000 <> 0.0000000000000000     [local] ",
           "    nQuoteNumber: [RT]                      1 <> 0                      [Full]",
           "    dPrice       : [RT]     0.5000000000000000 <> 0.0000000000000000     [Full] | Diff ",
           "    nNegocios   : [RT]                      0 <> 2                      [Full] | Diff -2",
       }) {
    EXPECT_NE(text.find(line), std::string::npos) << line << "\n" << text;
  }
  // No item sets dMax, and fields that agree leave no line.
  EXPECT_EQ(text.find("dMax"), std::string::npos);
}

}  // namespace
}  // namespace kestro::test
