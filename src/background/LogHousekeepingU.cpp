#include "background/LogHousekeepingU.h"

#include <chrono>
#include <filesystem>
#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/RuntimeInformationU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/ImportExportUtilities.h"
#include "logging/LogU.h"
#include "logging/StatisticWriterU.h"
#include "logging/ZipArchive.h"
#include "platform/Files.h"
#include "records/DataSerieRecords.h"

namespace kestro {
namespace {

namespace fs = std::filesystem;

struct TLogRetention {
  std::string_view strLogName;
  int nDaysKeep;
  int nDaysCompress;
};
constexpr TLogRetention kRetention[] = {
    {"LogDesktop", 60, 2},          {"LogMessages", 60, 2},      {"LogRobot", 60, 2},
    {"LogRoteamento", 60, 2},       {"LogConexao", 60, 2},       {"LogError", 60, 2},
    {"LogPerformance", 60, 2},      {"LogAlgoritmos", 60, 2},    {"LogAnalises", 60, 2},
    {"LogPostMessageError", 60, 2}, {"LogPatcher", 60, 2},       {"LogPerf", 60, 1},
    {"LogExceptionReport", 10, 10}, {"LogStackOverflow", 10, 2}, {"LogStratDump", 10, 2},
    {"LogStructuredEnt", 10, 1},    {"LogStructuredBlb", 10, 1}, {"LogStructuredFmt", 10, 2},
    {"LogPluginBookmap", 10, 2},
};
constexpr int kDaysKeepDumps = 30, kDaysCompressDumps = 2;
constexpr int64_t kMaxLogSize = 1'000'000'000;

std::string LogFolder() { return GetModuleFolder() + "Logs/"; }

std::string MegaBytes(int64_t bytes) { return std::to_string(bytes / 1'048'576) + "MB"; }

bool IsDue(TDateTime now, TDateTime date, int days) {
  return now > date && WholeDaysBetween(now, date) >= days;
}

void Delete(const std::string& path) {
  if (!platform::DeleteFile(path)) throw std::runtime_error("Cannot delete the file");
}

// One run over the folder. Failures are gathered and reported together.
class TLogRotation final {
 public:
  explicit TLogRotation(const std::function<bool()>& isWanted) : m_IsWanted(isWanted) {}

  void ManagePreviousLogs();
  void CollectDumps();
  void ManageDumps();
  void ReportErrors();

 private:
  void ManageLog(const TLogRetention& retention, const std::string& name);
  void CompressPreviousLogs(const std::string& path);
  void CompressDumps(TDateTime date);
  void Pack(const std::string& archive, const std::vector<std::string>& paths);
  template <class Context, class Step>
  void CallGathered(const std::string& operation, const Context& context, Step&& step);

  const std::function<bool()>& m_IsWanted;
  const std::string m_strFolder = LogFolder();
  std::string m_strPacking;                        // the file in hand; empty while that is the archive
  std::map<std::string, std::string> m_dctErrors;  // by operation
};

template <class Context, class Step>
void TLogRotation::CallGathered(const std::string& operation, const Context& context, Step&& step) {
  platform::Guard(step, [&] {
    if (!m_IsWanted()) return;  // given up
    const std::string text =
        "FilesThreadU." + operation + " : " + context() + " Error=" + CurrentExceptionText();
    LogError(text);
    m_dctErrors[operation] += text;
  });
}

void TLogRotation::ReportErrors() {
  for (const auto& [operation, errors] : m_dctErrors)
    TExceptionObject::SilentException(nullptr, "FilesThreadU." + operation + " : " + errors);
}

void TLogRotation::ManagePreviousLogs() {
  for (const TLogRetention& retention : kRetention) {
    for (const std::string& name : platform::FindFiles(m_strFolder, "*")) {
      if (!m_IsWanted()) return;
      if (name.starts_with('.') || name.find(retention.strLogName) == name.npos) continue;
      CallGathered(
          "ManagePreviousLogs", [&] { return "Filename=" + m_strFolder + name; },
          [&] { ManageLog(retention, name); });
    }
  }
}

// The file, when nobody writes to it: neither this process nor another one that shares the folder. Nobody
// else takes it while the result lives.
std::optional<platform::File> TakeOver(const std::string& path) {
  if (!platform::FileExists(path)) return std::nullopt;  // another process was faster
  platform::File file(path, platform::File::Access::Read);
  try {
    file.Lock(std::chrono::milliseconds(0));
  } catch (const std::exception&) {
    return std::nullopt;
  }
  if (!file.IsAt(path)) return std::nullopt;
  return file;
}

void TLogRotation::ManageLog(const TLogRetention& retention, const std::string& name) {
  const std::string path = m_strFolder + name;
  const TDateTime today = CurrentDate(), date = DateInLogName(name);
  const bool isPacked = name.find(".zip") != name.npos;  // also one that was not finished
  const bool deletes = IsDue(today, date, retention.nDaysKeep);
  const bool compresses = IsDue(today, date, retention.nDaysCompress) && !isPacked && !name.ends_with(".fmt");
  LogKestro("FilesThreadU.ManagePreviousLogs : FileName=" + name + " dtToday=" + DateToLogString(today) +
            " dtFile=" + DateToLogString(date) + " DeleteFile=" + BoolToText(deletes) + " CompressFile=" +
            BoolToText(compresses) + " DaysBetween=" + std::to_string(WholeDaysBetween(today, date)) +
            " DaysKeep=" + std::to_string(retention.nDaysKeep) +
            " DaysCompress=" + std::to_string(retention.nDaysCompress));
  if (!deletes && !compresses) return;
  const std::optional<platform::File> file = TakeOver(path);
  if (!file) return;
  if (deletes) return Delete(path);
  if (&retention == kRetention) {
    SendStatistic(TStatisticType::stLogSize, "PreviousDay", DateToLogString(date), MegaBytes(file->Size()));
  }
  CompressPreviousLogs(path);
}

// The name of an archive for these logs or dumps: a second one of the same day gets the time into its name.
std::string FreeArchiveName(const std::string& base) {
  if (platform::FileSize(base + ".zip").value_or(0) == 0) return base + ".zip";  // empty: was given up
  return base + "_" + FormatDateTime("yyyymmddhhnnsszzz", Now()) + ".zip";
}

// Throws when it fails or is given up. A file goes only once its archive is complete.
void TLogRotation::Pack(const std::string& archive, const std::vector<std::string>& paths) {
  m_strPacking.clear();
  std::vector<TZipEntry> entries;
  for (const std::string& path : paths) entries.push_back({path, fs::path(path).filename().string()});
  try {
    PackFiles(archive, entries, m_IsWanted, [&](const TZipEntry& entry, const std::string& reason) {
      m_strPacking = entry.path;
      throw std::runtime_error(reason);
    });
  } catch (const std::exception&) {
    platform::DeleteFile(archive);
    throw;
  }
  for (const std::string& path : paths) {
    m_strPacking = path;
    Delete(path);
  }
}

void TLogRotation::CompressPreviousLogs(const std::string& path) {
  const std::string archive = FreeArchiveName(fs::path(path).replace_extension().string());
  CallGathered(
      "CompressPreviousLogs", [&] { return "Filename=" + path + " ZipFilename=" + archive; },
      [&] { Pack(archive, {path}); });
}

void Move(const fs::path& from, const fs::path& to) {
  std::error_code error;
  fs::rename(from, to, error);
  if (!error) return;
  fs::copy_file(from, to);  // from another disk
  fs::remove(from);
}

void TLogRotation::CollectDumps() {
  const std::string source = RegReadStringPath(RegistryPaths().strPreferencesKey, "CrashDumpFolder", "");
  if (source.empty()) return;
  platform::CreateFolders(m_strFolder);
  const std::string host = fs::path(platform::HostExecutable()).filename().string();
  for (const std::string& name : platform::FindFiles(source, "*.dmp")) {
    if (!m_IsWanted()) return;
    if (name.find(host) == name.npos) continue;
    const auto context = [&] { return "Filename=" + name; };
    CallGathered("CollectDumps", context, [&] {
      const std::string path = source + "/" + name;
      const auto times = platform::GetFileTimes(path);
      if (!times) return;  // another process was faster
      const TDateTime date = TTimeZone::ToLocalTime(UnixMsToDateTime(times->write));
      const std::string target =
          m_strFolder + "Dump_" + FormatDateTime("yyyy_mm_dd_hh_nn_ss_zzz", date) + ".dmp";
      platform::FileExists(target) ? Delete(path)
                                   : Move(platform::NativePath(path), platform::NativePath(target));
      SendStatistic(TStatisticType::stDumpFile, "FileFound", "", FormatDateTime("yyyy_mm_dd", date));
    });
  }
}

void TLogRotation::ManageDumps() {
  const TDateTime now = Now();
  const auto forEachDue = [&](std::string_view pattern, int days, auto&& handle) {
    for (const std::string& name : platform::FindFiles(m_strFolder, pattern)) {
      if (!m_IsWanted()) return;
      const std::string path = m_strFolder + name;
      if (!platform::FileExists(path)) continue;  // gone with others of its day
      const TDateTime date = GetDateFromFileName(path, "Dump_");
      if (IsDue(now, date, days)) {
        CallGathered(
            "ManageDumps", [&] { return "Filename=" + path; }, [&] { handle(path, date); });
      }
    }
  };
  forEachDue("Dump*", kDaysKeepDumps, [](const std::string& path, TDateTime) { Delete(path); });
  forEachDue("Dump*.dmp", kDaysCompressDumps,
             [this](const std::string&, TDateTime date) { CompressDumps(date); });
}

void TLogRotation::CompressDumps(TDateTime date) {
  const std::string base = "Dump_" + FormatDateTime("yyyy_mm_dd", date);
  std::vector<std::string> paths;
  for (const std::string& name : platform::FindFiles(m_strFolder, base + "*.dmp"))
    paths.push_back(m_strFolder + name);
  if (paths.empty()) return;  // the day was that of a file without one in its name
  const std::string archive = FreeArchiveName(m_strFolder + base);
  CallGathered(
      "CompressDumps",
      [&] {
        return (m_strPacking.empty() ? "Filename=" : "File=" + m_strPacking) + " ZipFilename=" + archive;
      },
      [&] { Pack(archive, paths); });
}

}  // namespace

void HandleRotateLogs(const std::function<bool()>& isWanted) {
  const int64_t start = HighResNowNs();
  TLogRotation rotation(isWanted);
  rotation.ManagePreviousLogs();
  rotation.CollectDumps();
  rotation.ManageDumps();
  rotation.ReportErrors();
  const int64_t elapsed = HighResNowNs() - start;
  LogPerformance("TFilesThread.HandleRotateLogs", elapsed, PerformanceLogType::pltFiles);
  if (elapsed < 1'000'000'000) return;
  SendDelayStatistic(TStatisticType::stDelayFiles, "TFilesThread.HandleRotateLogs", elapsed,
                     std::chrono::minutes(1));
}

bool CheckSizeLog() {
  constexpr int64_t kSlow = 30'000'000;  // ns
  bool reported = false;
  CallTimed("TMainProcessor.CheckSizeLog :", kSlow, PerformanceLogType::pltKestro, [&] {
    const TDateTime today = GetSynchronizedNow();  // as the log's own name has it
    const std::string path = LogFolder() + "LogDesktop_" + FormatDateTime("yyyy_mm_dd", today) + ".log";
    const int64_t size = platform::FileSize(path).value_or(0);
    if (size <= kMaxLogSize) return;
    const std::string& key = RegistryPaths().strMainFormKey;
    const std::string day = FormatDateTime("yyyymmdd", today);
    if (RegReadStringPath(key, "LogSize", "0") == day) return;
    SendStatistic(TStatisticType::stLogSize, "Today",
                  FormatDateTime("dd/mm/yyyy", today, FixedFormatSettings()), MegaBytes(size));
    RegWriteStringPath(key, "LogSize", day);
    reported = true;
  });
  return reported;
}

void HandleDirHousekeeping() {
  for (const char* name : {"data", "Cef3279"}) {
    const fs::path folder = platform::NativePath(GetModuleFolder() + name);
    std::error_code ignored;  // it is not empty
    if (fs::is_directory(fs::symlink_status(folder, ignored))) fs::remove(folder, ignored);
  }
}

}  // namespace kestro
