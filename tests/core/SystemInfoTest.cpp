/*
 * Checks processor use, file sizes and the text of the call stack on the running test process
 * itself.
 */
#include <gtest/gtest.h>

#include "core/GlobalTimeUtilsU.h"
#include "core/SystemInfoU.h"

namespace kestro {
namespace {

TEST(SystemInfo, MeasuresProcessorUseSinceTheLastSample) {
  const double sinceStart = GetOwnProcessCpuUsage();
  EXPECT_GE(sinceStart, 0);
  EXPECT_LE(sinceStart, 100);

  // Spinning for 200 ms gives the next sample some processor time to measure.
  const int64_t end = HighResNowNs() + 200'000'000;
  while (HighResNowNs() < end) {
  }
  const TCpuUsages usages = GetCpuUsages();
  EXPECT_GT(usages.dOwn, 0);
  EXPECT_GE(usages.dTotal, 1);
  // Linux gives no process an id this high.
  EXPECT_EQ(GetProcessCpuUsage(0x7FFFFFFF), 0);
}

TEST(SystemInfo, TellsFileSizes) {
  EXPECT_EQ(GetFileSizeByName("/nowhere"), -1);
  EXPECT_GT(GetFileSizeByName("/proc/self/exe"), 0);
}

TEST(SystemInfo, WritesTheStackInLinesOfSixteenDigits) {
  const std::string text = GetCurrentStackText(0);
  // A line is 16 digits and a line break, 18 characters in all.
  ASSERT_GE(text.size(), 18u);
  EXPECT_EQ(text.size() % 18, 0u);
  EXPECT_EQ(text.substr(16, 2), "\r\n");
  // Skipping one more frame drops exactly one line.
  EXPECT_EQ(GetCurrentStackText(1).size(), text.size() - 18);
}

}  // namespace
}  // namespace kestro
