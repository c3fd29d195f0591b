/*
 * Checks that the leak tracker lists the memory still held when it finishes, and that it writes no
 * report unless the host's arguments ask for one. The report is binary: a count and a record size
 * of four bytes each, then the records. The test reads these by offset and looks for blocks by
 * their unusual sizes.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

#include "logging/LeakTrackerU.h"
#include "logging/StackTextU.h"
#include "platform/Files.h"
#include "platform/HostArguments.h"

namespace kestro {
namespace {

constexpr size_t kRecordSize = 82;

std::string ReportPath() { return platform::ModuleFolder() + "KestroLeakReport.leak"; }

template <class T>
T Field(const std::string& bytes, size_t offset) {
  // Copied because the fields are not aligned: the size in the first record starts at byte 18.
  T value;
  std::memcpy(&value, bytes.data() + offset, sizeof value);
  return value;
}

__attribute__((noinline)) std::unique_ptr<char[]> Leak(size_t size) {
  std::unique_ptr<char[]> memory(new char[size]);
  asm volatile("" : : "r"(memory.get()) : "memory");  // keeps the call
  return memory;
}

TEST(LeakTracker, ListsWhatWasNotGivenBack) {
  platform::DeleteFile(ReportPath());
  platform::SetHostArguments({{"--dev-enable-leak-detection"}});
  StartLeakTracker();
  // The result is dropped, so the block is freed at the end of this statement and must not be
  // listed.
  Leak(54'321);
  // Held until after FinishLeakTracker, so it counts as a leak although it is freed when the test
  // ends.
  const auto leak = Leak(12'345);
  FinishLeakTracker();

  const std::string report = platform::ReadWholeFile(ReportPath());
  platform::DeleteFile(ReportPath());
  const auto count = Field<int32_t>(report, 0);
  EXPECT_EQ(Field<int32_t>(report, 4), static_cast<int32_t>(kRecordSize));
  ASSERT_EQ(report.size(), 8 + count * kRecordSize);
  int found = 0;
  // The second record starts at byte 90, and its size is at byte 100.
  for (size_t record = 8; record < report.size(); record += kRecordSize) {
    const auto size = Field<int64_t>(report, record + 10);
    EXPECT_NE(size, 54'321);
    if (size != 12'345) continue;
    ++found;
    EXPECT_GT(Field<uint8_t>(report, record + 1), 0);
    const auto caller = static_cast<CodeAddress>(Field<uint64_t>(report, record + 18));
    EXPECT_NE(LocationText(caller).find("Leak"), std::string::npos) << LocationText(caller);
  }
  EXPECT_EQ(found, 1);
}

TEST(LeakTracker, StaysOffUnlessAskedFor) {
  // The tracker stays off without the switch, with its opposite beside it, and with the switch
  // only in third place.
  for (const auto& arguments : std::vector<std::vector<std::string>>{
           {},
           {"--dev-enable-leak-detection", "--no-leak-detection"},
           {"a", "b", "--dev-enable-leak-detection"},
       }) {
    platform::SetHostArguments(arguments);
    StartLeakTracker();
    FinishLeakTracker();
    EXPECT_FALSE(platform::FileExists(ReportPath()));
  }
}

}  // namespace
}  // namespace kestro
