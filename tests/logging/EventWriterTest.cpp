/*
 * Runs log writers on files in a fresh folder and reads back what they wrote. Lines go through
 * PostLogLine to a log target, which a TEventWriter serves from its Start until it is destroyed,
 * so the tests read a file's lines only after the scope of its writer has ended. The server's date
 * names the file, and tests move it with PostClock. The cases cover splitting, checks for changes,
 * a change of day, repeated lines, and disks or files that cannot be written.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "logging/EventWriterU.h"
#include "logging/LogFiles.h"
#include "platform/Files.h"
#include "support/FileSizeLimit.h"
#include "support/Support.h"

namespace kestro {
namespace {

using testing::_;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Shared by the tests of this fixture. Lines posted while no writer serves it are dropped, so none
// pass from one test to the next.
constinit TLogTarget g_TestLog;

void Log(std::string_view text) { PostLogLine(g_TestLog, "#Log#Test        ", text); }

class EventWriterTest : public testing::Test {
 protected:
  // For the date 2031_02_01 this gives Test_2031_02_01.log in the test's folder, and with the
  // suffix _B it gives Test_2031_02_01_B.log.
  std::string Path(std::string_view date, std::string_view suffix = "") const {
    return folder + "Test_" + std::string(date) + std::string(suffix) + ".log";
  }
  std::string TodaysPath() const { return Path(LogDateText(UnsyncServerTimeMarker())); }

  const std::string folder = test::NewLogFolder();
};

TEST_F(EventWriterTest, StampsAndSplitsLines) {
  {
    TEventWriter writer(g_TestLog, "Test", folder);
    Log("dropped: the writer does not run yet");
    writer.Start();
    // Both kinds of line break split the text, and the empty line between second and third leaves
    // no entry. Each part gets the tag, and the parts after the first are indented by four more
    // spaces.
    Log("first\r\nsecond\n\nthird");
    PostLogLine(g_TestLog, "", "no tag\nsecond");
    PostLogLine(g_TestLog, "#Log#Test        ", [] { return std::string("made later"); });
    // Nothing but a line break, so the expected list has no entry for it.
    PostLogLine(g_TestLog, "", "\r\n");
  }
  Log("dropped: the writer has gone");
  // The first three entries come from the writer itself. Later tests count them as the 3 they add
  // or skip.
  EXPECT_THAT(test::LogTexts(TodaysPath()),
              ElementsAre("********** FirstEntry **********", StartsWith("Session Uptime (64-bit)="),
                          StartsWith("TEventWriter.Execute Started | ThreadID="), "#Log#Test        first",
                          "#Log#Test            second", "#Log#Test            third", "no tag", "    second",
                          "#Log#Test        made later"));
  EXPECT_EQ(std::filesystem::status(TodaysPath()).permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
}

TEST_F(EventWriterTest, ChecksShowEveryChange) {
  for (const char* run : {"one", "two"}) {  // two runs share a file
    TEventWriter writer(g_TestLog, "Test", folder);
    writer.Start();
    Log(run);
    Log("the same");
    Log("the same");
  }
  EXPECT_THAT(test::CheckLogs(folder), ElementsAre(HasSubstr(".log\t12\t2")));

  const std::string content = platform::ReadWholeFile(TodaysPath());
  std::string changed = content;
  // Changes a single letter and leaves the length of the file as it was.
  changed[content.find("same")] = 'S';
  platform::WriteWholeFile(TodaysPath(), changed);
  EXPECT_FALSE(test::AreLogsIntact(folder));
  std::string shortened = content;
  // Finds the line break before the first "the same", so that the erasure takes this break and the
  // text up to the next one. From "a\nthe same\nb" it leaves "a\nb": a whole line is gone and the
  // others are still well formed.
  const size_t line = content.rfind('\n', content.find("same"));
  platform::WriteWholeFile(TodaysPath(), shortened.erase(line, content.find('\n', line + 1) - line));
  EXPECT_FALSE(test::AreLogsIntact(folder));
}

TEST_F(EventWriterTest, FollowsTheServersDay) {
  {
    TEventWriter writer(g_TestLog, "Test", folder);
    writer.Start();
    g_TestLog.PostClock(test::ServerClock(2031, 1, 31));
    Log("january");
    g_TestLog.PostClock(test::ServerClock(2031, 2, 1));
    Log("february");
  }
  // Each new date puts such a line ahead of what was logged under it. The seven entries are thus
  // three from the start, this line and january, then this line and february.
  const auto newDay = StartsWith("********** KestroVersion");
  EXPECT_THAT(test::LogTexts(Path("2031_02_01")),  // with what was not yet written
              ElementsAre(_, _, _, newDay, "#Log#Test        january", newDay, "#Log#Test        february"));
  test::CheckLogs(folder);
}

TEST_F(EventWriterTest, CountsWhatComesAgainAndAgain) {
  constexpr int kLines = 10'000;
  {
    TEventWriter writer(g_TestLog, "Test", folder, false, std::chrono::milliseconds(1));
    writer.Start();
    for (int i = 0; i < kLines; ++i) {
      // The repeated line alternates with one that is new each time, so repeats must be recognised
      // even when they do not follow each other directly.
      Log("no server");
      Log(std::to_string(i));
    }
  }
  // A line such as "no server | Repeated=40" stands for 40 lines left out, and the loop below adds
  // up these numbers.
  const std::string repeated = "#Log#Test        no server", count = repeated + " | Repeated=";
  int written = 0, leftOut = 0, others = 0;
  for (const std::string& line : test::LogTexts(TodaysPath())) {
    written += line == repeated;
    leftOut += line.starts_with(count) ? std::stoi(line.substr(count.size())) : 0;
    others += !line.starts_with(repeated);
  }
  EXPECT_LT(written, 100);
  // Each of the 10,000 repeats was either written or counted, so none may vanish without a trace.
  EXPECT_EQ(written + leftOut, kLines);
  EXPECT_EQ(others, kLines + 3);
}

TEST_F(EventWriterTest, CountsMeasurementsWhateverTheyTook) {
  {
    TEventWriter writer(g_TestLog, "Test", folder);
    writer.Start();
    for (int i = 0; i < 1'000; ++i) {
      const std::string number = std::to_string(i);
      PostLogLine(g_TestLog, "#Per#Main        ", "Step | Time=1," + number);
      PostLogLine(g_TestLog, "#Per#Krell       ",
                  "Step | ResponseTime=" + number + " CreationTime=1." + number);
      // The remainder makes two kinds of line, 500 of each, which must be counted apart because
      // they differ before the time.
      PostLogLine(g_TestLog, "#Serv#Download   ", "Candles=" + std::to_string(i % 2) + " Time=" + number);
    }
  }
  std::map<std::string, int> counts;
  // Cuts each line at its first "Time=", so that lines differing only in their measurements share
  // a key. This is why the key of the Krell lines ends in "Response".
  for (const std::string& line : test::LogTexts(TodaysPath())) ++counts[line.substr(0, line.find("Time="))];
  EXPECT_EQ(counts["#Per#Main        Step | "], 11);  // the last one tells of the rest
  EXPECT_EQ(counts["#Per#Krell       Step | Response"], 11);
  EXPECT_EQ(counts["#Serv#Download   Candles=0 "], 11);
  EXPECT_EQ(counts["#Serv#Download   Candles=1 "], 11);
}

TEST_F(EventWriterTest, KeepsLinesWhileTheDiskTakesOnlyPartOfThem) {
  constexpr int kLines = 5'000;
  {
    TEventWriter writer(g_TestLog, "Test", folder);
    writer.Start();
    // Declared after the writer and so destroyed before it: the limit is lifted by the time the
    // writer ends, and the remaining lines can still reach the file.
    const test::FileSizeLimit limit(100'001);
    for (int i = 0; i < kLines; ++i) Log(std::to_string(i));
    EXPECT_TRUE(test::WaitFor([&] { return platform::FileSize(TodaysPath()) == 100'001; }));
  }
  test::CheckLogs(folder);
  const std::vector<std::string> texts = test::LogTexts(TodaysPath());
  ASSERT_EQ(texts.size(), kLines + 3);
  for (int i = 0; i < kLines; ++i) ASSERT_EQ(texts[i + 3], "#Log#Test        " + std::to_string(i));
}

TEST_F(EventWriterTest, TellsWhatAFullDiskCost) {
  constexpr int kLines = 100'000;  // more than the writer may hold
  {
    // Set before the writer starts, so that not even its opening lines can be written. Being
    // optional, it can be lifted while the writer still lives.
    std::optional<test::FileSizeLimit> fullDisk(0);
    TEventWriter writer(g_TestLog, "Test", folder);
    writer.Start();
    for (int i = 0; i < kLines; ++i) Log(std::to_string(i));
    g_TestLog.PostClock(test::ServerClock(2031, 2, 1));
    Log("end");
    // The new day's file can be created though it takes no bytes. Its appearance shows that the
    // writer has reached the change of date.
    ASSERT_TRUE(test::WaitFor([&] { return platform::FileExists(Path("2031_02_01")); }));
    fullDisk.reset();
  }
  // The first day's file took no bytes, and CheckLogs looks at the whole folder.
  std::filesystem::remove(TodaysPath());
  test::CheckLogs(folder);
  const std::vector<std::string> texts = test::LogTexts(Path("2031_02_01"));
  // The notice must come first and give the exact loss. If 60,000 lines were lost, the file would
  // have 3 + 100,000 - 60,000 + 3 = 40,006 lines, the last three being the notice, the new day's
  // line and "end".
  int lost = 0;
  ASSERT_EQ(sscanf(texts.at(0).c_str(), "TEventWriter: %d lines lost", &lost), 1) << texts.at(0);
  // Lost, the notice, the rest, and the new day's first line.
  EXPECT_EQ(texts.size(), static_cast<size_t>(3 + kLines - lost + 1 + 1 + 1));
  EXPECT_GT(texts.size(), 10'000u);
  EXPECT_EQ(texts.back(), "#Log#Test        end");
}

TEST_F(EventWriterTest, TriesAgainToOpenItsFile) {
  const std::string place = folder + "Later";
  // A plain file of this name keeps the folder from being created until it is deleted below.
  platform::WriteWholeFile(place, "in the way of the folder");
  const std::string path = place + "/" + std::filesystem::path(TodaysPath()).filename().string();
  {
    TEventWriter writer(g_TestLog, "Test", place + "/", false, std::chrono::milliseconds(5));
    writer.Start();
    Log("early");
    platform::DeleteFile(place);
    // No line is posted after the deletion, so the file can appear only if the writer tries again
    // by itself.
    EXPECT_TRUE(test::WaitFor([&] { return platform::FileExists(path); }));
  }
  EXPECT_THAT(test::LogTexts(path), Contains("#Log#Test        early"));
}

TEST_F(EventWriterTest, TakesASecondFileWhileAnotherWriterHoldsTheFirst) {
  static constinit TLogTarget other;
  TEventWriter first(other, "Test", folder);
  first.Start();
  PostLogLine(other, "", "first");
  // The first writer must have its file open before the second starts, or the second could take
  // the plain name.
  ASSERT_TRUE(test::WaitFor([&] { return platform::FileSize(TodaysPath()).value_or(0) > 0; }));
  {
    TEventWriter second(g_TestLog, "Test", folder);
    second.Start();
    Log("second");
  }
  const std::string path = Path(LogDateText(UnsyncServerTimeMarker()), "_B");
  EXPECT_THAT(test::LogTexts(path), Contains("#Log#Test        second"));
}

}  // namespace
}  // namespace kestro
