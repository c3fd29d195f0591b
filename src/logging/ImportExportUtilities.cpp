/*
 * Packs the logs of a range of days into one zip file, together with dumps, graphics information
 * and the profile history. GenerateLogsFile drives a TLogPackage, whose steps each add entries to
 * m_Files; the final Pack turns that list into the package. Log files are first copied to the
 * temporary folder, where the inner archives are built too. A file or step that fails is logged
 * and left out, while a caller who no longer wants the package ends the work with an exception
 * that GenerateLogsFile turns into an empty result.
 */
#include "logging/ImportExportUtilities.h"

#include <filesystem>
#include <initializer_list>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

#include "core/FileUtilsU.h"
#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "logging/ZipArchive.h"
#include "platform/Files.h"

namespace kestro {
namespace {

namespace fs = std::filesystem;

constexpr int64_t kMaxDumpArchive = 50'000'000;

// Dumps of crashes go into an archive of their own, those of strategies do not.
bool IsDump(std::string_view name) {
  // "Dump_1.zip" counts as a dump, "StratDump_1.zip" does not. The comparison is case-sensitive.
  return name.find("Dump") != name.npos && name.find("StratDump") == name.npos;
}

// Keeps an optional part from stopping the package. It also swallows an exception raised because
// the caller gave up, so the caller's wish has to be asked again afterwards.
template <class Step>
void CallLogged(std::string_view context, Step&& step) {
  try {
    step();
  } catch (const std::exception& error) {
    LogError(std::string(context) + error.what());
  }
}

// Gathers what belongs to some days and packs it.
class TLogPackage final {
 public:
  TLogPackage(TDateTime dtFrom, TDateTime dtTo, const std::function<bool()>& isWanted)
      : m_dtFrom(dtFrom), m_dtTo(dtTo), m_IsWanted(isWanted) {}

  void ZipPlatformlogs(const std::string& package);

 private:
  // Compares whole days, with both ends included. A limit of 0 leaves that side open.
  bool IsInRange(TDateTime day) const {
    return (m_dtFrom == 0 || CompareTruncatedDays(day, m_dtFrom) >= 0) &&
           (m_dtTo == 0 || CompareTruncatedDays(day, m_dtTo) <= 0);
  }
  void AddFiles(std::initializer_list<const char*> patterns, bool withDumps = true);
  void CopyFile(const std::string& from, const std::string& to) const;
  void AddFileIfNeeded(const std::string& name, bool& isFirst);
  void GenerateDumpsFile();
  void ZipProfileHistory();
  void Pack(const std::string& archive, const std::vector<TZipEntry>& files) const;

  const TDateTime m_dtFrom, m_dtTo;
  // Only a reference: the caller's function must outlive this object.
  const std::function<bool()>& m_IsWanted;
  const std::string m_Logs = GetModuleFolder() + "Logs/";
  const std::string m_Temporary = GetModuleFolder() + "Temp/";
  std::vector<TZipEntry> m_Files;
};

void TLogPackage::ZipPlatformlogs(const std::string& package) {
  // Comes first, since the archives and copies of all later steps are put into this folder.
  MakeEmptyFolder(m_Temporary, "ImportExportUtilities.CreateCleanDir");
  CallLogged("ImportExportUtilities.ZipPlatformlogs : GenerateDumpsFile ERROR=",
             [&] { GenerateDumpsFile(); });
  if (const std::string graphics = m_Logs + "dx/dxdiag.txt"; platform::FileExists(graphics)) {
    m_Files.push_back({graphics, "dxdiag.txt"});
  }
  AddFiles({"*.log", "*.ent", "*.fmt", "*.blb"});
  // Dumps among these files are passed over here; GenerateDumpsFile has its own archive for them.
  AddFiles({"*.zip"}, false);
  AddFiles({"*.profrun"}, false);
  AddFiles({"*.stdmp"});
  CallLogged("ImportExportUtilities.ZipPlatformlogs: Unable to save ProfileHistory.zip Error=",
             [&] { ZipProfileHistory(); });

  // Asked once more because giving up inside the steps above may have ended as a mere log line.
  if (!m_IsWanted()) throw std::runtime_error("Given up");
  Pack(package, m_Files);
  for (const char* pattern : {"*.log", "*.zip"}) {
    for (const std::string& name : platform::FindFiles(m_Temporary, pattern))
      platform::DeleteFile(m_Temporary + name);
  }
  const auto size = platform::FileSize(package);
  LogKestro("ImportExportUtilities.ZipPlatformlogs : " +
            (size ? std::to_string(*size / 1024) + "Kb" : "Except size"));
}

void TLogPackage::AddFiles(std::initializer_list<const char*> patterns, bool withDumps) {
  bool isFirst = true;
  for (const char* pattern : patterns) {
    for (const std::string& name : platform::FindFiles(m_Logs, pattern)) {
      if (!m_IsWanted()) throw std::runtime_error("Given up");
      if (withDumps || !IsDump(name)) AddFileIfNeeded(name, isFirst);
    }
  }
}

// The logs go on growing, so it is a copy that is packed.
void TLogPackage::CopyFile(const std::string& from, const std::string& to) const {
  constexpr size_t kBlock = 1 << 20;
  platform::DeleteFile(to);  // never written through a link
  platform::File source(from, platform::File::Access::Read);
  platform::File copy(to, platform::File::Access::CreateNew);
  // Works in blocks of 1 MiB and asks before writing each one, so giving up does not have to wait
  // for the end of a large log. An empty block marks the end of the file.
  for (std::string block = source.Read(kBlock); !block.empty(); block = source.Read(kBlock)) {
    if (!m_IsWanted()) throw std::runtime_error("Given up");
    copy.Write(block);
  }
}

void TLogPackage::AddFileIfNeeded(const std::string& name, bool& isFirst) {
  try {
    // A name without a date throws here, so the file is logged as an error and not packed. The
    // "FirstFile" line therefore names the first file whose date could be read.
    const TDateTime day = DateInLogName(name);
    if (std::exchange(isFirst, false)) {
      LogKestro(Format("ImportExportUtilities.AddFileIfNeeded : FirstFile=%s Date=%d/%d/%d", name,
                       DayOfDate(day), MonthOfDate(day), YearOfDate(day)));
    }
    const std::string copy = m_Temporary + name;
    if (!IsInRange(day)) {
      LogKestro("ImportExportUtilities.AddFileIfNeeded : Skipped " + copy);
      return;
    }
    CopyFile(m_Logs + name, copy);
    // Listed only after the copy succeeded, so Pack is not given a half-copied file.
    m_Files.push_back({copy, name});
    LogKestro("ImportExportUtilities.AddFileIfNeeded : Added " + copy);
  } catch (const std::exception& error) {
    LogError("ImportExportUtilities.AddFileIfNeeded : Filename=" + m_Logs + name + " Error=" + error.what());
  }
}

void TLogPackage::GenerateDumpsFile() {
  if (!platform::FolderExists(m_Logs)) {
    LogError("ImportExportUtilioties.GenerateDumpsFile Source=" + m_Logs + " does not exist");
    return;
  }
  std::vector<TZipEntry> dumps;
  for (const std::string& name : platform::FindFiles(m_Logs, "Dump_*")) {
    if (IsInRange(GetDateFromFileName(m_Logs + name, "Dump_"))) dumps.push_back({m_Logs + name, name});
  }
  if (dumps.empty()) return;
  const std::string archive = m_Temporary + "Dumps.zip";
  try {
    // Dumps are packed straight from the log folder, without a copy.
    Pack(archive, dumps);
  } catch (const std::exception& error) {
    LogError("ImportExportUtilities.GenerateDumpsFile Unable toinitialize ZipFile : " + archive);
    TExceptionObject::SilentException(
        nullptr, std::string("ImportExportUtilities.GenerateDumpsFile - Erro: ") + error.what());
    return;
  }
  const int64_t size = platform::FileSize(archive).value_or(0);
  // Exactly 50,000,000 bytes still go in. A larger archive, say 62,500,000 bytes, is logged as
  // 62.5, deleted and left out, and the package is made without dumps.
  if (size <= kMaxDumpArchive) {
    m_Files.push_back({archive, "Dumps.zip"});
    return;
  }
  LogError(Format(
      "ImportExportUtilities.GenerateDumpsFile Compressed Dump File Size Exceeded %g MB. Total size => %g",
      kMaxDumpArchive / 1e6, size / 1e6));
  CallLogged("ImportExportUtilities.GenerateDumpsFile Failed to delete file. Error Message: ",
             [&] { fs::remove(platform::NativePath(archive)); });
}

void TLogPackage::ZipProfileHistory() {
  const fs::path folder = platform::NativePath(GetModuleFolder() + "ProfileHistory");
  if (!fs::is_directory(folder)) return;
  std::vector<TZipEntry> files;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    // Names are kept relative to the folder, so "ProfileHistory/a/b.txt" is stored as "a/b.txt"
    // and subfolders survive. The range of days plays no part here.
    if (entry.is_regular_file()) files.push_back({entry.path(), entry.path().lexically_relative(folder)});
  }
  const std::string archive = m_Temporary + "ProfileHistory.zip";
  Pack(archive, files);
  m_Files.push_back({archive, "ProfileHistory.zip"});
}

void TLogPackage::Pack(const std::string& archive, const std::vector<TZipEntry>& files) const {
  // Called for a file that is skipped, with the reason; the log then tells what the archive lacks.
  PackFiles(archive, files, m_IsWanted, [](const TZipEntry& file, const std::string& reason) {
    LogError("ImportExportUtilities.ZipPlatformlogs : ZIP Skipped  Filename=" + file.path +
             " Error=" + reason);
  });
}

}  // namespace

TDateTime DateInLogName(const std::string& name) {
  // "LogStackOverflow_2024_03_07.log" splits into four parts, the last being "07.log", of which
  // two characters give the day. The date must follow the first underscore directly, and a part
  // that is no number counts as 0.
  const std::vector<std::string> parts = SplitText(name, '_');
  if (parts.size() < 4) throw std::runtime_error("No date in the name");
  const auto number = [](std::string_view text, size_t digits) {
    return TextToInt32(text.substr(0, digits)).value_or(0);
  };
  return MakeDateTime(number(parts[1], 4), number(parts[2], 2), number(parts[3], 2));
}

std::optional<std::string> GenerateLogsFile(TDateTime dtFrom, TDateTime dtTo,
                                            const std::function<bool()>& isWanted) {
  const std::string package = GetModuleFolder() + "LOGS_Temp.zip";
  try {
    // Removes the package of an earlier call, so that an old one cannot pass for the new.
    platform::DeleteFile(package);
    TLogPackage(dtFrom, dtTo, isWanted).ZipPlatformlogs(package);
    return package;
  } catch (const std::exception& error) {
    LogConnection(std::string("ImportExportUtilities.ZipPlatformlogs : ") + error.what(),
                  BrevantiServiceType::Info);
    // What was written before the failure is removed, so a package is left only when its name is
    // returned.
    platform::DeleteFile(package);
    return std::nullopt;
  }
}

}  // namespace kestro
