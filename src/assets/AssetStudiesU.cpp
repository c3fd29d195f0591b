/*
 * Keeps the studies of one asset in memory and carries their changes to the file. Lookups and
 * changes go through List(), which reads the file on first use; a change then goes through
 * Changed(), which marks the list and saves it if asked. Saving is refused unless the last read
 * succeeded.
 */
#include "assets/AssetStudiesU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "assets/PriceDiskRWU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "logging/LogU.h"

namespace kestro {

void TAssetStudies::ReadFile(std::string_view where) {
  // Set before the read, so List() does not try a failing file again and again; only
  // RefreshStudyList() does.
  m_bStudiesLoaded = true;
  m_bCanSave = CallReported(nullptr, fmt::format("TData.{} : {}  Error=", where, m_strPathToFile), [&] {
    // Read into a local list first: when this throws, the studies in memory stay as they were.
    std::vector<RecStudy> studies = ReadStudiesFile(m_strPathToFile).value_or(std::vector<RecStudy>());
    ClearStudies();
    m_StudyList = std::move(studies);
    if (m_StudyList.empty()) return;
    LogKestro(fmt::format("TData.{}: Path={} Studies={}", where, m_strPathToFile, m_StudyList.size()));
  });
  // Only ever raised, so that a refresh hands out no ID twice: 5 studies read while the index is 7
  // leave it at 7.
  m_StudyIndex = std::max(m_StudyIndex, static_cast<int32_t>(m_StudyList.size()));
}

void TAssetStudies::ClearStudies() {
  if (m_StudyList.empty()) return;
  LogKestro(fmt::format("TData.ClearStudies: Path={} Studies={}", m_strPathToFile, m_StudyList.size()));
  m_StudyList.clear();
}

void TAssetStudies::RefreshStudyList() { ReadFile("RefreshStudyList"); }

std::vector<RecStudy>& TAssetStudies::List() {
  if (!m_bStudiesLoaded) ReadFile("LoadStudy");
  return m_StudyList;
}

RecStudy* TAssetStudies::Find(int32_t ID) {
  // List() may load the file here. The pointer returned holds only until the list changes.
  const auto study = std::ranges::find(List(), ID, &RecStudy::ID);
  return study != m_StudyList.end() ? &*study : nullptr;
}

int32_t TAssetStudies::AddStudy(ByteArray a_ByteStream, bool bShouldSave) {
  // Must come before the ID is taken, because loading raises m_StudyIndex.
  std::vector<RecStudy>& studies = List();
  const int32_t id = m_StudyIndex++;
  studies.push_back({id, std::move(a_ByteStream), TStudyAction::saAdded});
  Changed(bShouldSave);
  return id;
}

void TAssetStudies::Remove(int32_t ID, bool bShouldSave) {
  if (std::erase_if(List(), [&](const RecStudy& study) { return study.ID == ID; }) > 0) Changed(bShouldSave);
}

void TAssetStudies::Modified(int32_t ID, ByteArray a_ByteStream, bool bShouldSave) {
  RecStudy* const study = Find(ID);
  if (!study) return;
  *study = {ID, std::move(a_ByteStream), TStudyAction::saModified};
  Changed(bShouldSave);
}

void TAssetStudies::EndOfModification(int32_t ID) {
  // Not marked as a change, so this alone causes no save.
  if (RecStudy* const study = Find(ID)) study->StudyAction = TStudyAction::saNormal;
}

void TAssetStudies::Changed(bool bShouldSave) {
  m_bStudysChanged = true;
  if (bShouldSave) SaveStudies(false);
}

bool TAssetStudies::SaveStudies(bool a_bForce) {
  // Even a forced save skips studies that nobody has loaded, as the file already holds them.
  if (!m_bStudysChanged && !(a_bForce && m_bStudiesLoaded)) return true;
  const bool isSaved = SaveStudies(m_strPathToFile);
  // After a failure the mark stays, and the next unforced save tries again.
  m_bStudysChanged = !isSaved;
  return isSaved;
}

// An empty list is written, too: what was removed must not come back.
bool TAssetStudies::SaveStudies(const std::string& filepath) {
  const std::vector<RecStudy>& studies = List();
  if (!m_bCanSave) return false;  // or what cannot be read would be lost
  const bool isSaved = WriteStudies(filepath, studies, false) || studies.empty();
  LogKestro(fmt::format("TData.SaveStudies: Path={} Studies={}", filepath, studies.size()));
  return isSaved;
}

}  // namespace kestro
