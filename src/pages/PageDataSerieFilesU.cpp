#include <fmt/format.h>

#include <filesystem>

#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "pages/DataSerieFileU.h"
#include "pages/PageDataSerieU.h"

// What TPageDataSerie does with the files in its folder.
namespace kestro {
namespace {

constexpr const char* kAccessedName = "EarliestAccessedFileName";

RegistryKey AccessKeyOf(const TDataSerieIdentifier& serie) {
  const std::string name = BuildDataSerieFileName(serie, 0);
  return RegistryKey(RegistryPaths().strBaseKey + "DataSeries\\" + name.substr(0, name.rfind('_')));
}

}  // namespace

void TPageDataSerie::LoadFileList() {
  for (const auto& [date, name] : m_Folder.Files()) {
    const int64_t size = platform::FileSize(m_Folder.strPathToFiles + name).value_or(0);
    if (size == 0) DeleteFile(name);
    // The part of an item at the end is what an interrupted write left.
    const int64_t count = size / static_cast<int64_t>(ItemSize());
    if (count > 0) m_lstFiles.push_back(NewFile(RequireSlot(date), count));
  }
  Renumber(0);
}

void TPageDataSerie::SaveToFile() {
  try {
    if (HasFolder()) {
      if (!platform::FolderExists(m_Folder.strPathToFiles)) return;
      if (m_bStaleFiles) DeleteStaleFiles();
    }
    for (const auto& file : m_lstFiles) file->Save();
  } catch (...) {
    TExceptionObject::SilentException(
        this, "TPageDataSerie.SaveToFile: " + Text() + " | " + CurrentExceptionText());
  }
}

void TPageDataSerie::DeleteStaleFiles() {
  for (const auto& [date, name] : m_Folder.Files()) {
    const bool isOfOurDays = date >= m_dtEarliestDate && date <= m_dtLatestDate;
    if (m_lstFiles.empty() || (isOfOurDays && !FileAt(RequireSlot(date)))) DeleteFile(name);
  }
  m_bStaleFiles = false;
}

void TPageDataSerie::DeleteFile(const std::string& strName) {
  using namespace std::chrono_literals;
  const std::filesystem::path path = platform::NativePath(m_Folder.strPathToFiles + strName);
  const auto failed = [&](int attempt, const char* error) {
    LogError(fmt::format("TPageDataSerie.DeleteFile({}): {} | Erro ao tentar deletar arquivo : {}: {}",
                         attempt, Text(), strName, error));
  };
  try {
    const int failures = KeepTrying(
        m_Folder, 10, 50ms, [&] { std::filesystem::remove(path); }, failed);
    LogKestro(
        fmt::format("TPageDataSerie.DeleteFile({}): {} | arquivo deletado : {}", failures, Text(), strName));
  } catch (const std::system_error& error) {
    TExceptionObject::SilentException(this,
                                      "TPageDataSerie.DeleteFile: " + Text() +
                                          " | Erro ao tentar deletar arquivo da DataSerie: " + error.what());
  }
}

std::optional<TDateTime> TPageDataSerie::EarliestAccessedDate(const TDataSerieIdentifier& serie) {
  return GetDateFromDataSerieFileName(serie, RegReadStringDefault(AccessKeyOf(serie), kAccessedName, ""));
}

// Notes the earliest file read today, for those who delete old files.
void TPageDataSerie::SetEarliestAccessedFile(int32_t slot) {
  if (m_bTemporarySerie || !HasFolder()) return;
  m_nEarliestAccessedSlot = slot;
  constexpr const char* kAccess = "EarliestAccessedFileAccessDate";
  const RegistryKey key = AccessKeyOf(DataSerieID());
  const std::optional<TDateTime> noted = EarliestAccessedDate(DataSerieID());
  const TDateTime access = RegReadDoubleDefault(key, kAccess, 0);
  if (!noted || *noted > m_Folder.DateOf(slot) || DatePartOf(access) < CurrentDate()) {
    RegWriteString(key, kAccessedName, m_Folder.FileName(slot));
    RegWriteDouble(key, kAccess, Now());
  }
}

}  // namespace kestro
