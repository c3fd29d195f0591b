/*
 * Checks which log files are zipped and which are deleted at what age, by filling the Logs folder
 * with dated files and looking at what a rotation leaves. Most tests run the rotation directly and
 * look at once. Two go through the files thread, and therefore wait for the result with a timeout.
 * The files are all written now, so a log's age has to come from the date in its name; dumps of
 * the host are dated by their modification time instead.
 */
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "background/FilesThreadU.h"
#include "background/LogHousekeepingU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/LogStartU.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "support/Support.h"

namespace kestro {
namespace {

using platform::FileExists;
using testing::IsEmpty;

// Creates the folder on each call, so a test can write its first file without any setup. The
// result ends in a slash and names can be appended directly.
std::string Folder() {
  platform::CreateFolders(GetModuleFolder() + "Logs");
  return GetModuleFolder() + "Logs/";
}

// "LogDesktop_2024_01_31.log" of that many days ago.
std::string LogPath(std::string_view name, int daysAgo, std::string_view extension = ".log") {
  // Dates count in days, so subtracting an integer goes back by whole days.
  return Folder() + std::string(name) + "_" + FormatDateTime("yyyy_mm_dd", CurrentDate() - daysAgo) +
         std::string(extension);
}

void RotateLogs() {
  // The callback answers true each time it is asked. With that answer the rotation is through when
  // the call returns, and the folder can be checked right away.
  HandleRotateLogs([] { return true; });
}

TEST(LogHousekeeping, PacksAndRemovesEachKindInItsTime) {
  // Larger than the greatest age tried below, so a comparison with it fails for each file.
  constexpr int kNever = 1000;
  const struct {
    std::string_view name, extension;
    int packed, removed;  // from which age on, in days
  } kKinds[] = {
      {"LogDesktop", ".log", 2, 60},
      {"LogMessages", ".log", 2, 60},
      {"LogRobot", ".log", 2, 60},
      {"LogRoteamento", ".log", 2, 60},
      {"LogConexao", ".log", 2, 60},
      {"LogError", ".log", 2, 60},
      {"LogPerformance", ".log", 1, 60},  // goes as a LogPerf, too
      {"LogAlgoritmos", ".log", 2, 60},
      {"LogAnalises", ".log", 2, 60},
      {"LogPostMessageError", ".log", 2, 60},
      {"LogPatcher", ".log", 2, 60},
      {"LogPerf", ".log", 1, 60},
      {"LogExceptionReport", ".log", kNever, 10},
      {"LogStackOverflow", ".log", 2, 10},
      {"LogStratDump", ".log", 2, 10},
      {"LogStructuredEnt", ".ent", 1, 10},
      {"LogStructuredBlb", ".blb", 1, 10},
      {"LogStructuredFmt", ".fmt", kNever, 10},
      {"LogPluginBookmap", ".log", 2, 10},
      {"SomethingElse", ".log", kNever, kNever},
  };
  // Both sides of each limit in the table: 1 and 2 for packing, 9 and 10 as well as 59 and 60 for
  // removal.
  const int ages[] = {0, 1, 2, 9, 10, 59, 60};
  for (const auto& kind : kKinds) {
    // All kinds lie in the folder together before the single rotation. Names that begin alike,
    // such as LogPerf and LogPerformance, must therefore not spoil each other's result.
    for (const int age : ages) platform::WriteWholeFile(LogPath(kind.name, age, kind.extension), "text");
  }
  RotateLogs();
  for (const auto& kind : kKinds) {
    for (const int age : ages) {
      // Removal goes before packing. A LogDesktop of 60 days has passed both limits, 2 and 60, and
      // must leave neither a log nor an archive; at 59 days it is an archive.
      const bool removed = age >= kind.removed, packed = !removed && age >= kind.packed;
      EXPECT_EQ(FileExists(LogPath(kind.name, age, kind.extension)), !removed && !packed) << kind.name << age;
      // The archive takes the place of the log's own extension, for .ent and .blb as well.
      EXPECT_EQ(FileExists(LogPath(kind.name, age, ".zip")), packed) << kind.name << age;
    }
  }
}

TEST(LogHousekeeping, RemovesOldArchivesAndKeepsASecondOfOneDay) {
  // An archive is removed at the same age as the log it was made from would be.
  platform::WriteWholeFile(LogPath("LogDesktop", 60, ".zip"), "old");
  platform::WriteWholeFile(LogPath("LogDesktop", 3, ".zip"), "first");
  platform::WriteWholeFile(LogPath("LogDesktop", 3), "second");
  RotateLogs();
  EXPECT_FALSE(FileExists(LogPath("LogDesktop", 60, ".zip")));
  EXPECT_EQ(platform::ReadWholeFile(LogPath("LogDesktop", 3, ".zip")), "first");
  // Two files remain for that day: the first archive with its old content, and one that holds the
  // second log. A single file would mean that one of the two was lost.
  EXPECT_EQ(platform::FindFiles(Folder(), "LogDesktop*").size(), 2u);
}

TEST(LogHousekeeping, LeavesALogThatAnotherProcessWrites) {
  // One file is old enough to be removed (30 days, limit 10), the other to be packed (3 days,
  // limit 2), so both ways of touching a file in use are tried.
  const std::string old = LogPath("LogStructuredEnt", 30, ".ent"), recent = LogPath("LogDesktop", 3);
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  // The files have to be held by another process than the one that rotates, hence a fork and not a
  // thread.
  const pid_t other = fork();
  if (other == 0) {
    // Opening for append also creates the file. Both objects stay open as long as the child lives,
    // because the loop below is not left.
    const platform::File first(old, platform::File::Access::Append, platform::File::Sharing::ReadOnly);
    const platform::File second(recent, platform::File::Access::Append, platform::File::Sharing::ReadOnly);
    // Sent after both files are open. The parent blocks on this byte, so it cannot rotate too
    // early.
    [[maybe_unused]] const ssize_t written = write(ready[1], "!", 1);
    // pause returns after a handled signal, so it needs the loop.
    for (;;) pause();
  }
  char sign;
  ASSERT_EQ(read(ready[0], &sign, 1), 1);
  RotateLogs();
  EXPECT_TRUE(FileExists(old));
  EXPECT_TRUE(FileExists(recent));
  kill(other, SIGKILL);
  // Waits until the child is really gone and its files are closed; after kill alone the second
  // rotation could still find them in use.
  waitpid(other, nullptr, 0);
  RotateLogs();
  EXPECT_FALSE(FileExists(old));
  EXPECT_FALSE(FileExists(recent));
}

// A host may run for weeks.
TEST(LogHousekeeping, ComesWithEachNewDay) {
  // Old enough to be removed, so its disappearance shows that a rotation took place. Nothing in
  // this test asks for one directly.
  const std::string old = LogPath("LogMessages", 60);
  platform::WriteWholeFile(old, "text");
  InitializeLogs();
  CreateFilesThread();
  // Moves the server clock a day ahead of the present moment, so that the line written next
  // belongs to a new day.
  PostClockToEventWriters(MakeServerTimeMarker(DateTimeToServerTime(Now() + 1), CaptureTimeMarker()));
  WriteDesktopLog("Good morning");
  // The removal happens on another thread, so the test polls for it and must not stop the thread
  // before.
  EXPECT_TRUE(test::WaitFor([&] { return !FileExists(old); }));
  StopFilesThread();
  DestroyFilesThread();
  FinalizeLogs();
}

// The end of the library must not wait until a huge log is packed: this one would take seconds.
TEST(LogHousekeeping, EndsInTheMiddleOfAFile) {
  const std::string log = LogPath("LogDesktop", 3), archive = LogPath("LogDesktop", 3, ".zip");
  // The temporary object closes the file at the end of the statement, so the log is free when the
  // thread comes to pack it. Its size is 1 GiB.
  platform::File(log, platform::File::Access::CreateNew).SetSize(int64_t{1} << 30);
  CreateFilesThread();
  g_FilesThread.load()->SafeRotateLogs();
  // The archive's name appears when packing begins, which makes this the moment to stop in the
  // middle.
  ASSERT_TRUE(test::WaitFor([&] { return FileExists(archive); }));
  StopFilesThread();
  // An interrupted log must survive, since its archive is not complete.
  EXPECT_TRUE(FileExists(log));
  // The second star also finds files whose names go on after .zip, so no half-written archive may
  // be left under such a name either.
  EXPECT_THAT(platform::FindFiles(Folder(), "*.zip*"), IsEmpty());
  DestroyFilesThread();
}

TEST(LogHousekeeping, TakesInDumpsOfTheHostAndPacksThemByDay) {
  const std::string source = test::HomeFolder() + "/dumps/";
  platform::CreateFolders(source);
  // The rotation learns from this setting where the host's dumps lie.
  RegWriteStringPath(RegistryPaths().strPreferencesKey, "CrashDumpFolder", source);
  // Dumps are chosen by the name of the executable, which is why other.dmp stays where it is.
  const std::string host = std::filesystem::path(platform::HostExecutable()).filename();
  const auto write = [&](const std::string& name, int daysAgo) {
    platform::WriteWholeFile(source + name, "dump");
    // The age is set on the file itself. The additional hour puts a dump of 3 days at 73 hours,
    // just past the full days.
    std::filesystem::last_write_time(
        source + name, std::filesystem::file_time_type::clock::now() - std::chrono::hours(24 * daysAgo + 1));
  };
  write(host + ".1.dmp", 0);
  write(host + ".2.dmp", 3);
  write(host + ".3.dmp", 40);
  write("other.dmp", 3);
  RotateLogs();
  // The source folder keeps the foreign dump and loses all three of the host.
  EXPECT_THAT(platform::FindFiles(source, "*"), testing::ElementsAre("other.dmp"));
  // The dump of today stays as it is, the one of 3 days becomes an archive, and the one of 40 days
  // is in neither count because it is gone.
  EXPECT_EQ(platform::FindFiles(Folder(), "Dump_*.dmp").size(), 1u);
  EXPECT_EQ(platform::FindFiles(Folder(), "Dump_*.zip").size(), 1u);
}

TEST(LogHousekeeping, ReportsAHugeLogOnceADay) {
  const std::string path =
      Folder() + "LogDesktop_" + FormatDateTime("yyyy_mm_dd", GetSynchronizedNow()) + ".log";
  platform::File log(path, platform::File::Access::CreateNew);
  // Exactly a thousand million bytes are still accepted; one byte more is reported.
  log.SetSize(1'000'000'000);
  EXPECT_FALSE(CheckSizeLog());
  log.SetSize(1'000'000'001);
  EXPECT_TRUE(CheckSizeLog());
  // The size has not changed since the call before, but the report for this day has been given.
  EXPECT_FALSE(CheckSizeLog());
}

}  // namespace
}  // namespace kestro
