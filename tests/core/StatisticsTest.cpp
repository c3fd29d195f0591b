/*
 * Checks running statistics, their split into unusually low and high samples, and the delay log
 * built on such figures. Both the split and the log stay quiet for the first 2,046 samples, so the
 * tests feed that many before they expect anything.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <stdexcept>

#include "core/ComponentsLog.h"
#include "core/StatisticsU.h"

namespace kestro {
namespace {

using test::ComponentsLog;
constexpr auto kLows = THiLoStatisticsType::hlsLows;
constexpr auto kHighs = THiLoStatisticsType::hlsHighs;

TEST(Statistics, DescribeTheSamplesSoFar) {
  TBasicStatistics statistics;
  EXPECT_EQ(statistics.Sum(), 0);
  // With no samples these have no value, whereas the sum is zero.
  EXPECT_TRUE(std::isnan(statistics.Mean()) && std::isnan(statistics.Max()) &&
              std::isnan(statistics.Variance()));
  statistics.Update(1);
  EXPECT_EQ(statistics.StandardDeviation(), 0);
  // The sample variant divides by the count less one, which is zero here.
  EXPECT_TRUE(std::isnan(statistics.SampleStandardDeviation()));
  for (const double sample : {2, 3, 4}) statistics.Update(sample);
  EXPECT_DOUBLE_EQ(statistics.Mean(), 2.5);
  // The squared distances from 2.5 add up to 5: divided by 4 they give 1.25, divided by 3 the
  // sample variance.
  EXPECT_DOUBLE_EQ(statistics.Variance(), 1.25);
  EXPECT_DOUBLE_EQ(statistics.SampleVariance(), 5.0 / 3);
  EXPECT_EQ(statistics.Min(), 1);
  EXPECT_EQ(statistics.Max(), 4);
}

TEST(Statistics, KeepUnusualSamplesApartOnceTheMeanHasSettled) {
  THiLoStatistics statistics(3.0, 0.125);
  // Equal shares of 110 and 90 give a mean of 100 and a deviation of 10. Later 50 and 200 lie five
  // and ten deviations away and are kept apart, while 95 is ordinary.
  for (int sample = 0; sample < 2'046; ++sample) statistics.Update(sample % 2 ? 90 : 110);
  EXPECT_FALSE(statistics.IsStationary());
  statistics.Update(110);
  EXPECT_TRUE(statistics.IsStationary());
  for (const double sample : {50, 95, 200}) statistics.Update(sample);
  EXPECT_EQ(statistics.Of(kLows).Max(), 50);
  EXPECT_EQ(statistics.Of(kHighs).Min(), 200);
  EXPECT_EQ(statistics.Of(kLows).Count() + statistics.Of(kHighs).Count(), 2);
  EXPECT_THROW(statistics.Of(static_cast<THiLoStatisticsType>(3)), std::invalid_argument);
}

TEST(Statistics, PerformanceLogsPeaksAndHighAverages) {
  // Times are passed in nanoseconds and logged in milliseconds.
  constexpr int64_t kMs = 1'000'000;
  ComponentsLog log;
  TPerfStatistics statistics("Ping", 1'000 * kMs);
  const auto update = [&](int64_t time, int64_t delay, int64_t interval) {
    statistics.UpdateAndLog(time * kMs, delay * kMs, interval * kMs);
    return log.Take();
  };
  for (int sample = 1; sample < 2'047; ++sample) EXPECT_TRUE(update(sample, 10, 1).empty());
  using Lines = std::vector<std::string>;
  const std::string line = "#Per#Components  TPerfStatistics.Log : ";
  EXPECT_EQ(update(5'500, 10, 9), Lines{line + "High avg delay | Name='Ping' Avg=10.000"});
  EXPECT_EQ(update(5'900, 10, 9), Lines{}) << "once in each interval";
  // This is just 600 ms after the first line, so the interval does not run from the last line
  // written.
  EXPECT_EQ(update(6'100, 10, 9).size(), 1U);
  // The average takes in the peak: 2,049 delays of 10 and one of 40 give 20,530 / 2,050 = 10.015.
  EXPECT_EQ(update(6'100, 40, 10),
            Lines{line + "Delay peak | Name='Ping' Avg=10.015 AvgPeak=40.000 Peak=40.000"});
  // The average is now below the interval of 20, but the average peak of 40 is above it.
  EXPECT_EQ(update(7'100, 10, 20),
            Lines{line + "High avg delay peak | Name='Ping' Avg=10.015 AvgPeak=40.000"});
}

}  // namespace
}  // namespace kestro
