#include <gtest/gtest.h>

#include "core/KestroDateUtils.h"
#include "series/DataSerieUtilsU.h"

namespace kestro::test {
namespace {

TEST(DataSerieUtils, KnowsWhatParametersMayBe) {
  using enum TDataSerieLevel;
  const auto ok = [](TDataSerieLevel level, int offset, int factor) {
    return IsValidSerieParams(level, offset, factor);
  };
  EXPECT_TRUE(ok(Week, 1, 2) && ok(Renko, 2, 1) && ok(Second, 59, 1) && ok(Day, 100, 5) &&
              ok(Lot, 10'000, 1));
  EXPECT_FALSE(ok(Week, 1, 1) || ok(Renko, 1, 1) || ok(Second, 60, 1) || ok(kNoSerieLevel, 1, 1));
  EXPECT_TRUE(ok(TDataSerieLevel{19}, 10'000, 1));
}

TEST(DataSerieUtils, KnowsWhenCandlesEnd) {
  using enum TDataSerieLevel;
  TMarketSession session;
  session.dtStart = MakeDateTime(2023, 3, 15, 9);  // a Wednesday
  session.dtEnd = MakeDateTime(2023, 3, 15, 18);
  const auto left = [&](TDataSerieLevel level, int offset, int hour, int minute, int second) {
    const TDateTime now = MakeDateTime(2023, 3, 15, hour, minute, second);
    return CandleTimeLeft({{}, level, offset, 1}, session, now, true) / 1'000;
  };
  EXPECT_EQ(left(Minute, 5, 10, 2, 30), 150);
  EXPECT_EQ(left(Day, 1, 11, 0, 0), 7 * 3'600);
  EXPECT_EQ(left(Day, 1, 19, 0, 0), 23 * 3'600);
  EXPECT_EQ(left(Week, 1, 12, 0, 0), 4.5 * 86'400);
  EXPECT_EQ(left(Renko, 1, 12, 0, 0), 0);
}

}  // namespace
}  // namespace kestro::test
