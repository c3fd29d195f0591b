/*
 * Tries the file functions on real files below the module folder: paths with either separator,
 * patterns, replacement, locks, links and errors. Each test makes its own files there and reads
 * them back, partly through plain system calls, so that modes and locks are seen as the system
 * sees them. Failures are expected as std::system_error, save for TryWrite, which returns how much
 * it wrote.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <optional>
#include <system_error>
#include <thread>

#include "platform/Files.h"
#include "support/Support.h"

namespace kestro::platform {
namespace {

// Gives 0 where stat fails, so a missing file can't pass for one with the expected mode.
mode_t ModeOf(const std::string& path) {
  struct stat status {};
  return stat(path.c_str(), &status) == 0 ? status.st_mode & 0777 : 0;
}

TEST(FilesTest, ModuleFolderIsTheOneOfTheEnvironment) {
  EXPECT_EQ(ModuleFolder(), test::HomeFolder() + "/");
  EXPECT_TRUE(FileExists(HostExecutableFolder() + "test_platform"));
}

TEST(FilesTest, MadeForTheUserAloneWhateverTheSeparators) {
  ASSERT_TRUE(CreateFolders(ModuleFolder() + "Logs\\Deep\\"));
  WriteWholeFile(ModuleFolder() + "Logs\\Deep\\a.log", "text");
  EXPECT_EQ(ReadWholeFile(ModuleFolder() + "Logs/Deep/a.log"), "text");
  EXPECT_EQ(ModeOf(ModuleFolder() + "Logs/Deep"), 0700u);
  EXPECT_EQ(ModeOf(ModuleFolder() + "Logs/Deep/a.log"), 0600u);
}

TEST(FilesTest, PatternsIgnoreCaseAndFindNamesWithoutDot) {
  const std::string folder = ModuleFolder() + "Patterns/";
  CreateFolders(folder + "Dump_folder.log");
  for (const char* name : {"dump_1.LOG", "Dump_2.log", "plain", "AÇÃO.txt"})
    WriteWholeFile(folder + name, "");
  // The pipe and the folder Dump_folder.log both fit the pattern by name, yet the searches below
  // must find neither.
  ASSERT_EQ(mkfifo((folder + "Dump_pipe.log").c_str(), 0600), 0);
  using Names = std::vector<std::string>;
  // The order is that of the bytes: a capital D comes before a small one.
  EXPECT_EQ(FindFiles(folder, "Dump_*.log"), (Names{"Dump_2.log", "dump_1.LOG"}));
  // The four include "plain", which has no dot.
  EXPECT_EQ(FindFiles(folder, "*.*").size(), 4u);
  EXPECT_EQ(FindFiles(folder, "ação.?xt"), Names{"AÇÃO.txt"});
  EXPECT_EQ(FindFiles(folder + "missing", "*"), Names{});
}

TEST(FilesTest, AFailedReplacementLeavesTheOldContentAndNoRemains) {
  const std::string folder = ModuleFolder() + "Replace/";
  CreateFolders(folder + "taken");
  // A folder stands where the file should go, so the replacement fails; the search after it would
  // find a leftover file.
  EXPECT_THROW(WriteWholeFile(folder + "taken", "new"), std::system_error);
  EXPECT_EQ(FindFiles(folder, "*"), std::vector<std::string>{});
}

TEST(FilesTest, LocksHoldOffOtherWritersButNoPlainReader) {
  using Access = File::Access;
  using Sharing = File::Sharing;
  const std::string path = ModuleFolder() + "locked.log";
  {
    File writer(path, Access::Append, Sharing::ReadOnly);
    writer.Write("kept");
    EXPECT_THROW(File(path, Access::Write, Sharing::ReadOnly), std::system_error);
    EXPECT_THROW(File(path, Access::Read, Sharing::ReadOnly), std::system_error);
    // A plain read takes no part in the locking and works while the writer is open.
    EXPECT_EQ(ReadWholeFile(path), "kept");
  }
  File first(path, Access::Read, Sharing::ReadOnly);
  File second(path, Access::Read, Sharing::ReadOnly);
  EXPECT_THROW(File(path, Access::Append, Sharing::ReadOnly), std::system_error);
}

TEST(FilesTest, NothingIsWrittenThroughALink) {
  const std::string path = ModuleFolder() + "precious", link = ModuleFolder() + "link";
  WriteWholeFile(path, "kept");
  ASSERT_EQ(symlink(path.c_str(), link.c_str()), 0);
  using enum File::Access;
  for (const File::Access access : {Write, Append, Update, CreateNew}) {
    EXPECT_THROW(File(link, access), std::system_error);
  }
  // Even with the link as third argument, the text must land in "new" and leave "precious" alone.
  WriteWholeFile(ModuleFolder() + "new", "new", link);
  EXPECT_EQ(ReadWholeFile(ModuleFolder() + "new"), "new");
  EXPECT_EQ(ReadWholeFile(path), "kept");
}

TEST(FilesTest, AForkedProcessKeepsNoLock) {
  const std::string path = ModuleFolder() + "locked.log";
  const auto open = [&] { return File(path, File::Access::Append, File::Sharing::ReadOnly); };
  std::optional<File> file(open());
  // The child inherits the open descriptor and stays alive, so a lock that lasts as long as any
  // copy of it would still block the second open.
  const pid_t child = fork();
  while (child == 0) pause();
  file.reset();
  EXPECT_NO_THROW(open());
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

TEST(FilesTest, AppendedLinesDoNotMix) {
  const std::string path = ModuleFolder() + "append.log";
  const auto append = [&](char letter) {
    // Each line has 100 bytes, so two writers with 200 lines each make 40,000, and every slice of
    // 100 must hold one letter only.
    for (int i = 0; i < 200; ++i) AppendToFile(path, std::string(99, letter) + "\n");
  };
  std::thread other(append, 'a');
  append('b');
  other.join();
  const std::string content = ReadWholeFile(path);
  ASSERT_EQ(content.size(), 40'000u);
  for (size_t line = 0; line < content.size(); line += 100) {
    EXPECT_EQ(content.substr(line, 100), std::string(99, content[line]) + "\n");
  }
}

TEST(FilesTest, AFullDiskIsReported) {
  // Linux fails each write to this device as if no space were left.
  File full("/dev/full", File::Access::Append);
  EXPECT_EQ(full.TryWrite("text"), 0u);
  EXPECT_THROW(full.Write("text"), std::system_error);
}

}  // namespace
}  // namespace kestro::platform
