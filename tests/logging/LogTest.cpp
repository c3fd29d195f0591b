/*
 * Runs the text log and the structured log through real files and reads them back with the test
 * helpers. Most tests start both logs with InitializeLogs, write, and call FinalizeLogs before
 * they read, so that everything has reached the files. Others make the writers themselves to give
 * them short intervals. Clocks posted to the writers choose the day, and with it the file, without
 * waiting for midnight.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <barrier>
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "core/BrevantiComponentsLogUtilsU.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "core/Text.h"
#include "logging/EventWriterU.h"
#include "logging/LogFiles.h"
#include "logging/LogStartU.h"
#include "logging/LogU.h"
#include "logging/SemiStructuredLogU.h"
#include "platform/Files.h"
#include "support/FileSizeLimit.h"
#include "support/Support.h"

namespace kestro {
namespace {

using enum BrevantiServiceType;
using enum PerformanceLogType;

class LogTest : public testing::Test {
 protected:
  // Leaves no lines of an earlier test behind. It is no error when the folder doesn't exist.
  void SetUp() override { std::filesystem::remove_all(folder); }
  std::string DesktopLog() const {
    return folder + "/LogDesktop_" + LogDateText(UnsyncServerTimeMarker()) + ".log";
  }

  // Tags, level and text of each.
  std::vector<std::string> StructuredMessages() const {
    std::vector<std::string> messages;
    for (const std::string& line : test::CheckLogs(folder)) {
      const std::vector<std::string> fields = SplitText(line, '\t');
      // A message has six fields, with the file name in field 0, the tags in 2, the level in 3 and
      // the text in 5. Whatever else the script prints is passed over.
      if (fields.size() == 6) messages.push_back(fields[2] + " " + fields[3] + " " + fields[5]);
    }
    return messages;
  }

  // Has no slash at the end, unlike what NewLogFolder returns, so users add one.
  const std::string folder = GetModuleFolder() + "Logs";
};

TEST_F(LogTest, EachLoggerWritesItsTag) {
  struct Case {
    std::function<void()> log;
    std::string line;  // empty: none
  };
  // Tags are padded to 17 characters: "#Log#Kestro" has 11 and gets 6 blanks, "#Log#Components"
  // has 15 and gets 2. Durations go in as nanoseconds and come out as microseconds with a dot
  // before each group of three digits, so 500'000'000 reads 500.000 and 1'500 is rounded to 2.
  // Exactly 500 ms isn't marked as exceeded, 600 ms is.
  const Case cases[] = {
      {[] { LogKestro("text"); }, "#Log#Kestro      text"},
      {[] { LogComponents("text"); }, "#Log#Components  text"},
      {[] { WriteDesktopLog("text"); }, "text"},
      {[] { WriteMessagesLog("text"); }, ""},
      {[] { LogServiceError("text", Replay); }, "#Error#Replay    text"},
      {[] { LogServiceError("text", Unknown); }, ""},
      {[] { LogConnection("text", Lumeran, 1); }, "#Con#Lumeran1    text"},
      {[] { LogConnection("text", Replay, 0); }, "#Con#Replay0     text"},
      {[] { LogConnection("text", Info, 3); }, "#Con#Info        text"},
      {[] { LogConnection("text", Unknown); }, "#Con#Unknown     text"},
      {[] { LogConnection("text", BrevantiServiceType(7)); }, ""},
      {[] { LogPerformance("text", 0, pltKestro); }, "#Per#Main        text"},
      {[] { LogPerformance("text", 500'000'000, pltException); }, "#Per#Exception   text | Time=500.000"},
      {[] { LogPerformance("text", 600'000'000, pltCalc); },
       "#Per#Calc        text | Time=600.000 (EXCEEDED)"},
      {[] { LogPerformance("text |", 1'500, pltLumeranReplay, false, 2); }, "#Per#Replay2     text | Time=2"},
      {[] { LogPerformance("text", 1'000, PerformanceLogType(99)); }, "#Per#Unmapped    text | Time=1"},
      {[] { LogServerPerformance("text", 1'000'000, 2'000, Krell); },
       "#Per#Krell       text | ResponseTime=1.000 CreationTime=2"},
      {[] { LogServerDownload("text", 500'000'001); }, "#Serv#Download   text Time=500.000 (DOWNLOAD DELAY)"},
      {[] { LogServerDelay("text", 1'000'000'000); }, "#Serv#Delay      text Time=1.000.000"},
      {[] { LogServerDelay("text", 0); }, "#Serv#Delay      text"},
      {[] {
         // Each case that changes a global setting puts it back, because the later cases run in
         // the same process.
         g_bLogRotOptional = false;
         LogRotOptional("text");
         g_bLogRotOptional = true;
       },
       ""},
      {[] {
         SetRunModeSettings({.bQuietLog = true, .strMachineID = ""});
         LogAnalise("text");
         LogAlgoritmos("text");
         SetRunModeSettings({});
       },
       ""},
      {[] { LogPerformance("one\r\ntwo", 600'000'000, pltInfo, true); },
       "#Per#Info        one | Time=600.000 (AGGREGATED)"},
  };
  std::vector<std::string> expected;
  InitializeLogs();
  for (const Case& each : cases) {
    each.log();
    if (!each.line.empty()) expected.push_back(each.line);
  }
  FinalizeLogs();
  // The last case logs a text of two lines. The second gets the tag again and four more blanks,
  // but no time. It is added here since it must be the last line of all.
  expected.push_back("#Per#Info            two");

  std::vector<std::string> texts = test::LogTexts(DesktopLog());
  texts.erase(texts.begin(), texts.begin() + 3);  // what the writer says at its start
  EXPECT_EQ(texts, expected);
}

// Takes the number off the end of a text.
int TakeNumber(std::string& text) {
  // "thread 3 17" becomes "thread 3" and gives 17. The text must end with a blank and a number, or
  // stoi throws.
  const size_t blank = text.rfind(' ');
  const int number = std::stoi(text.substr(blank + 1));
  text.erase(blank);
  return number;
}

TEST_F(LogTest, EightThreadsLogAcrossMidnight) {
  constexpr int kThreads = 8, kLines = 2'000;
  InitializeLogs();
  PostClockToEventWriters(test::ServerClock(2031, 12, 31, 23));
  PostClockToStructuredLog(test::ServerClock(2031, 12, 31, 23));
  std::barrier midnight(kThreads, []() noexcept {
    PostClockToEventWriters(test::ServerClock(2032, 1, 1, 0));
    PostClockToStructuredLog(test::ServerClock(2032, 1, 1, 0));
  });
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread] {
      for (int i = 0; i < kLines; ++i) {
        if (i == kLines / 2) midnight.arrive_and_wait();
        LogCalc("thread " + std::to_string(thread) + " " + std::to_string(i));
        LogStructured(TFmtBlock("thread %d %s", thread, i == 7 ? "7" : std::to_string(i)), {6});
      }
    });
  }
  // Destroying a jthread joins it, so every line has been handed over before the logs are closed.
  threads.clear();
  FinalizeLogs();

  // Every line is there once, in the order of its thread, and some of them on either day.
  std::map<std::string, int> next;
  // The files are read in the order of the days, so the numbers of a thread go on from the first
  // file to the second.
  for (const char* day : {"2031_12_31", "2032_01_01"}) {
    const size_t before = next.size();
    for (std::string text : test::LogTexts(folder + "/LogDesktop_" + day + ".log")) {
      if (!text.starts_with("#Log#Calc ")) continue;
      const int number = TakeNumber(text);
      // The map holds the number expected next for each text and starts a new one at 0. A line
      // that is lost, doubled or out of order breaks the equality.
      ASSERT_EQ(number, next[text]++) << text;
    }
    EXPECT_GE(next.size(), std::max<size_t>(before, 1));
  }
  for (const std::string& line : test::CheckLogs(folder)) {
    const std::vector<std::string> fields = SplitText(line, '\t');
    if (fields.size() < 6 || !fields[5].starts_with("thread ")) continue;
    std::string text = fields[5];
    const int number = TakeNumber(text);
    // The prefix keeps these counters apart from those of the text log. That makes 2 * 8 = 16
    // entries, each of which must end at 2000.
    ASSERT_EQ(number, next["structured " + text]++) << line;
    // The structured log has to change files exactly at the barrier, while the loop above doesn't
    // check where the text log changes.
    ASSERT_EQ(fields[0],
              number < kLines / 2 ? "LogStructuredEnt_2031_12_31.ent" : "LogStructuredEnt_2032_01_01.ent");
  }
  EXPECT_EQ(next.size(), 2u * kThreads);
  for (const auto& [text, count] : next) EXPECT_EQ(count, kLines) << text;
}

TEST_F(LogTest, MayBeCalledWhileTheLogsComeAndGo) {
  std::atomic<bool> isDone = false;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&] {
      while (!isDone) {
        LogKestro("text");
        LogComponents("text");
        LogStructured("text");
        PostClockToEventWriters(UnsyncServerTimeMarker());
        std::this_thread::sleep_for(std::chrono::microseconds(10));  // let the writers keep up
      }
    });
  }
  for (int i = 0; i < 20; ++i) {
    InitializeLogs();
    // A second start without an end in between must do no harm, and one FinalizeLogs is enough for
    // both.
    InitializeLogs();
    // Written between start and end, so it has to arrive. Lines of the other threads may fall
    // between two rounds and aren't counted.
    LogKestro("round " + std::to_string(i));
    FinalizeLogs();
  }
  // Must come before the join below, which would otherwise wait forever.
  isDone = true;
  threads.clear();
  const std::vector<std::string> texts = test::LogTexts(DesktopLog());
  for (int i = 0; i < 20; ++i) {
    EXPECT_THAT(texts, testing::Contains("#Log#Kestro      round " + std::to_string(i)));
  }
  // Called for its own expectation; the lines it returns don't matter here.
  test::CheckLogs(folder);
}

TEST_F(LogTest, DescribesTheMachine) {
  InitializeLogs();
  AppendLogSystem();
  FinalizeLogs();
  const std::vector<std::string> texts = test::LogTexts(DesktopLog());
  EXPECT_THAT(texts, testing::Contains(testing::MatchesRegex("Memory          : [1-9][0-9]+ MB")));
  // The size of a pointer gives the width: 8 bytes make "64 bits".
  EXPECT_THAT(texts, testing::Contains("Version arch    : " + std::to_string(8 * sizeof(void*)) + " bits"));
}

TEST_F(LogTest, RebuildsStructuredMessages) {
  struct Case {
    TFmtBlock block;
    std::string text;
  };
  // In the third case * takes the width 5 from the arguments, so 42 gets three blanks. %.2n and %m
  // write numbers in the Brazilian way, and Currency counts ten-thousandths: 15'000 is 1,50. %x
  // gives capital letters.
  const Case cases[] = {
      {"no arguments, 100%% sure", "no arguments, 100% sure"},
      {TFmtBlock("%d of %s", 5, "abc"), "5 of abc"},
      {TFmtBlock("[%*d] %.2n %m %x", 5, 42, 1234.5, Currency{15'000}, 255u), "[   42] 1.234,50 R$ 1,50 FF"},
      {TFmtBlock("açúcar %s", std::string(300, 'x')), "açúcar " + std::string(300, 'x')},
      {TFmtBlock("a %d", 1) + TFmtBlock(" b %d", 2), "a 1 b 2"},
  };
  InitializeLogs();
  // The tags 1, 2, 3 read back as "010203" and the warning as level 4. Entries without either have
  // "000000" and 3.
  for (const Case& each : cases) LogStructured(each.block, {1, 2, 3}, TLogLevel::llWarning);
  // The text doesn't fit %d and nothing is left for %s. Both faults are described in their places,
  // and the words between them survive.
  LogStructured(TFmtBlock("%d then %s", "text"));
  FinalizeLogs();

  const std::vector<std::string> messages = StructuredMessages();
  // Three more than the cases: the first and last entries, which the log writes itself, and the
  // one with the formatting errors.
  ASSERT_EQ(messages.size(), std::size(cases) + 3);
  EXPECT_EQ(messages.front(), "000000 3 ===================== Initialization =====================");
  for (size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(messages[i + 1], "010203 4 " + cases[i].text);
  EXPECT_THAT(
      messages[messages.size() - 2],
      testing::MatchesRegex("000000 3 <formatting error .* 0 to 1 .*> then <formatting error .* 1 to 2 .*>"));
  EXPECT_EQ(messages.back(), "000000 3 =====================  Finalization  =====================");
}

TEST_F(LogTest, KeepsStructuredEntriesWhileTheDiskTakesOnlyPartOfThem) {
  constexpr int kEntries = 10'000;
  InitializeLogs();
  {
    // While this object lives, the file can't grow beyond 100'001 bytes, so the writer must keep
    // what the disk didn't take.
    const test::FileSizeLimit limit(100'001);
    for (int i = 0; i < kEntries; ++i) LogStructured(TFmtBlock("%d", i));
    const std::string path = folder + "/LogStructuredEnt_" + LogDateText(UnsyncServerTimeMarker()) + ".ent";
    // Waits until the file is exactly full, which shows that the writer has met the limit. After
    // the block FinalizeLogs can write the rest.
    EXPECT_TRUE(test::WaitFor([&] { return platform::FileSize(path) == 100'001; }));
  }
  FinalizeLogs();
  const std::vector<std::string> messages = StructuredMessages();
  ASSERT_EQ(messages.size(), kEntries + 2u);
  for (int i = 0; i < kEntries; ++i) ASSERT_EQ(messages[i + 1], "000000 3 " + std::to_string(i));
}

TEST_F(LogTest, StartsFilesAnewThatSomebodyTookAway) {
  const std::string structured =
      folder + "/LogStructuredEnt_" + LogDateText(UnsyncServerTimeMarker()) + ".ent";
  // SetUp has removed the folder, and this test doesn't call InitializeLogs.
  platform::CreateFolders(folder);
  {
    TEventWriter text(g_DesktopLog, "LogDesktop", folder + "/", false, std::chrono::milliseconds(1));
    TSemiStructuredLogWriter entries(folder, std::chrono::milliseconds(1));
    text.Start();
    entries.Start();
    ASSERT_TRUE(test::WaitFor(
        [&] { return platform::FileExists(DesktopLog()) && platform::FileExists(structured); }));
    // One file is renamed and the others are deleted, so both ways of losing a file are tried. The
    // wait below ends when each writer has made a new one.
    std::filesystem::rename(DesktopLog(), DesktopLog() + ".old");
    for (const std::string& file : platform::FindFiles(folder, "LogStructured*")) {
      std::filesystem::remove(folder + "/" + file);
    }
    ASSERT_TRUE(test::WaitFor(
        [&] { return platform::FileExists(DesktopLog()) && platform::FileExists(structured); }));
    LogKestro("after the change");
    LogStructured("after the change");
  }
  EXPECT_THAT(test::LogTexts(DesktopLog()), testing::Contains("#Log#Kestro      after the change"));
  // Goes first, so that the script, which looks at the whole folder, doesn't find the renamed
  // file.
  std::filesystem::remove(DesktopLog() + ".old");
  EXPECT_THAT(StructuredMessages(), testing::Contains("000000 3 after the change"));
}

TEST_F(LogTest, OpensTheStructuredLogOnTheNextDayAtTheLatest) {
  const std::string inTheWay = folder + "/LogStructuredEnt_" + LogDateText(UnsyncServerTimeMarker()) + ".ent";
  // A folder with the name of today's file keeps the log from being opened.
  std::filesystem::create_directories(inTheWay);
  InitializeLogs();
  LogStructured("dropped");
  // A new day brings a new file name, which is free, and the log opens there. It first notes how
  // many entries were lost.
  PostClockToStructuredLog(test::ServerClock(2031, 2, 1));
  LogStructured("kept");
  FinalizeLogs();
  // The obstacle has to go before the script examines the folder.
  std::filesystem::remove(inTheWay);
  EXPECT_THAT(StructuredMessages(),
              testing::ElementsAre(testing::_, "000000 3 1 entries lost", "000000 3 kept", testing::_));
}

}  // namespace
}  // namespace kestro
