/*
 * Fills the log folders and checks what GenerateLogsFile packs into LOGS_Temp.zip, who may read
 * the result and how the work is given up. The function passed to it is asked repeatedly during
 * the packing: true lets the work go on, while false ends it with no result and no package left
 * behind.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <random>
#include <string>
#include <vector>

#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "logging/ImportExportUtilities.h"
#include "logging/LogFiles.h"
#include "platform/Files.h"

namespace kestro {
namespace {

TEST(ImportExportUtilitiesTest, PacksTheLogsOfADateRange) {
  const std::string home = GetModuleFolder();
  // Logs already in the folder could otherwise get into the package.
  std::filesystem::remove_all(home + "Logs");
  for (const char* folder : {"Logs", "Temp", "ProfileHistory/deep"}) platform::CreateFolders(home + folder);
  const std::vector<std::string> wanted = {
      "LogDesktop_2024_01_31.log",       "LogMessages_2024_02_01_B.log",    "LogStructuredEnt_2024_01_31.ent",
      "LogStructuredFmt_2024_01_31.fmt", "LogStructuredBlb_2024_01_31.blb", "StratDump_2024_02_01.zip",
      "Profile_2024_02_01.profrun",      "Strat_2024_02_01.stdmp",
  };
  const std::vector<std::string> unwanted = {
      "LogDesktop_2024_01_30.log", "LogDesktop_2024_02_02.log", "PostMessageError.log",
      "Other_2024_02_01.txt",      "Dump_2024_02_02.zip",
  };
  for (const auto* names : {&wanted, &unwanted}) {
    for (const std::string& name : *names)
      platform::WriteWholeFile(home + "Logs/" + name, std::string(100'000, 'x'));
  }
  // Expected inside Dumps.zip and not under its own name, just as the profile below goes into
  // ProfileHistory.zip.
  platform::WriteWholeFile(home + "Logs/Dump_2024_02_01.zip", "dump");
  platform::WriteWholeFile(home + "ProfileHistory/deep/er.txt", "profile");
  // Its date fits the range, but a leftover in Temp must not be packed.
  platform::WriteWholeFile(home + "Temp/Log_2024_01_31.ent", "left over");

  // The range begins at 23:00, yet all files of 31 January are wanted: only the date counts.
  const auto package =
      GenerateLogsFile(MakeDateTime(2024, 1, 31, 23), MakeDateTime(2024, 2, 1), [] { return true; });
  ASSERT_EQ(package, home + "LOGS_Temp.zip");
  std::vector<std::string> expected = wanted;
  expected.insert(expected.end(), {"Dumps.zip", "ProfileHistory.zip"});
  EXPECT_THAT(test::NamesInZip(*package), testing::UnorderedElementsAreArray(expected));
  EXPECT_EQ(std::filesystem::status(*package).permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
}

TEST(LogPackage, IsGivenUpAtAnyPoint) {
  const std::string home = GetModuleFolder();
  platform::CreateFolders(home + "Logs");
  // Random bytes hardly shrink when packed, so there is enough work for many questions.
  std::string noise(1'000'000, '\0');
  std::ranges::generate(noise, std::mt19937(1));
  platform::WriteWholeFile(home + "Logs/LogDesktop_2024_01_31.log", noise);
  int questions = 0;
  // Always answers true, and so counts the questions of a complete run.
  ASSERT_TRUE(GenerateLogsFile(0, 0, [&] { return ++questions > 0; }));
  EXPECT_GT(questions, 10);
  for (const int last : {1, questions / 2}) {
    // Answers true this many times and then false, which stops the work once near its start and
    // once about halfway.
    int left = last;
    EXPECT_FALSE(GenerateLogsFile(0, 0, [&] { return left-- > 0; })) << last;
    EXPECT_FALSE(platform::FileExists(home + "LOGS_Temp.zip"));
  }
}

}  // namespace
}  // namespace kestro
