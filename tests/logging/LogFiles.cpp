/*
 * Reads back what the logging tests have written. Text logs are read here and freed of their
 * stamps, while structured logs and zip archives are judged by Python programs, whose exit status
 * and output come back through a pipe.
 */
#include "logging/LogFiles.h"

#include <gtest/gtest.h>
#include <stdio.h>
#include <stdlib.h>

#include "core/Text.h"
#include "platform/Files.h"
#include "support/Support.h"

namespace kestro::test {
namespace {

// Only the length of this sample counts, 52 characters without the terminating zero.
constexpr size_t kStampLength = sizeof("#1A2B #12345678 18/12 02:52:37.123 | 02:52:36.981 : ") - 1;

struct Result {
  int status;
  std::string output;
};

Result Run(const std::string& command) {
  FILE* pipe = popen(command.c_str(), "r");
  std::string output;
  char part[4096];
  while (const size_t size = fread(part, 1, sizeof part, pipe)) output.append(part, size);
  // pclose waits for the command to end; its status is 0 only after a normal exit with code 0.
  return {pclose(pipe), output};
}

Result RunCheck(const std::string& folder) {
  // The script also needs the pointer size of this build, 8 for 64 bits.
  return Run(test::SourceFolder() + "/logging/check_logs.py " + folder + " " + std::to_string(sizeof(void*)));
}

std::vector<std::string> Lines(std::string_view text, char end) {
  std::vector<std::string> lines = SplitText(text, end);
  // A text that ends with the separator leaves an empty last piece: "a\nb\n" gives two lines, not
  // three.
  if (!lines.empty() && lines.back().empty()) lines.pop_back();
  return lines;
}

}  // namespace

std::string NewLogFolder() {
  std::string pattern = HomeFolder() + "/LogsXXXXXX";
  // mkdtemp replaces the six X in place, so it needs a string that it may change.
  return std::string(mkdtemp(pattern.data())) + "/";
}

std::vector<std::string> LogTexts(const std::string& path) {
  std::vector<std::string> texts;
  for (const std::string& line : Lines(platform::ReadWholeFile(path), '\n')) {
    // Takes off the stamp in front and one character at the end. A line shorter than the stamp
    // makes substr throw.
    texts.push_back(line.substr(kStampLength, line.size() - kStampLength - 1));
  }
  return texts;
}

std::vector<std::string> CheckLogs(const std::string& folder) {
  const Result result = RunCheck(folder);
  EXPECT_EQ(result.status, 0);
  return Lines(result.output, '\n');
}

bool AreLogsIntact(const std::string& folder) { return RunCheck(folder).status == 0; }

std::vector<std::string> NamesInZip(const std::string& path) {
  // testzip names the first damaged member, so the assertion turns damage into a failing exit
  // status.
  const Result result =
      Run("python3 -c 'import sys, zipfile; archive = zipfile.ZipFile(sys.argv[1]); "
          "assert not archive.testzip(); print(*archive.namelist(), sep=\"\\n\")' " +
          path);
  EXPECT_EQ(result.status, 0);
  return Lines(result.output, '\n');
}

TServerTimeMarker ServerClock(uint16_t year, uint16_t month, uint16_t day, uint16_t hour) {
  TServerTime time;
  time.wYear = year;
  time.wMonth = month;
  time.wDay = day;
  time.wHour = hour;
  return MakeServerTimeMarker(time, CaptureTimeMarker());
}

}  // namespace kestro::test
