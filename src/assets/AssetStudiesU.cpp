#include "assets/AssetStudiesU.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "assets/PriceDiskRWU.h"
#include "core/BrevantiComponentsExceptionU.h"
#include "logging/LogU.h"

namespace kestro {

bool TAssetStudies::ReadFile(std::string_view where) {
  return CallReported(nullptr, fmt::format("TData.{} : {}  Error=", where, m_strPathToFile), [&] {
    m_StudyList = ReadStudiesFile(m_strPathToFile).value_or(std::vector<RecStudy>());
    if (m_StudyList.empty()) return;
    LogKestro(fmt::format("TData.{}: Path={} Studies={}", where, m_strPathToFile, m_StudyList.size()));
  });
}

void TAssetStudies::LoadStudy() {
  if (!ReadFile("LoadStudy")) return;
  m_StudyIndex = static_cast<int32_t>(m_StudyList.size());
  m_bStudiesLoaded = true;
}

void TAssetStudies::RefreshStudyList() {
  if (ReadFile("RefreshStudyList"))
    m_StudyIndex = std::max(m_StudyIndex, static_cast<int32_t>(m_StudyList.size()));
}

RecStudy* TAssetStudies::Find(int32_t ID) {
  const auto study = std::ranges::find(m_StudyList, ID, &RecStudy::ID);
  return study != m_StudyList.end() ? &*study : nullptr;
}

int32_t TAssetStudies::AddStudy(ByteArray a_ByteStream, bool bShouldSave) {
  if (!m_bStudiesLoaded) LoadStudy();  // or saving would lose those in the file
  const int32_t id = m_StudyIndex++;
  m_StudyList.push_back({id, std::move(a_ByteStream), TStudyAction::saAdded});
  Changed(bShouldSave);
  return id;
}

void TAssetStudies::Remove(int32_t ID, bool bShouldSave) {
  if (std::erase_if(m_StudyList, [&](const RecStudy& study) { return study.ID == ID; }) > 0)
    Changed(bShouldSave);
}

void TAssetStudies::Modified(int32_t ID, ByteArray a_ByteStream, bool bShouldSave) {
  RecStudy* const study = Find(ID);
  if (!study) return;
  *study = {ID, std::move(a_ByteStream), TStudyAction::saModified};
  Changed(bShouldSave);
}

void TAssetStudies::EndOfModification(int32_t ID) {
  if (RecStudy* const study = Find(ID)) study->StudyAction = TStudyAction::saNormal;
}

void TAssetStudies::Changed(bool bShouldSave) {
  m_bStudysChanged = true;
  if (bShouldSave) SaveStudies(false);
}

// An empty list is written, too: what was removed must not come back.
bool TAssetStudies::SaveStudies(bool a_bForce) {
  if (!m_bStudiesLoaded || (!m_bStudysChanged && !a_bForce)) return true;
  const bool isSaved = WriteStudies(m_strPathToFile, m_StudyList, false) || m_StudyList.empty();
  m_bStudysChanged = !isSaved;
  LogKestro(fmt::format("TData.SaveStudies: Path={} Studies={}", m_strPathToFile, m_StudyList.size()));
  return isSaved;
}

}  // namespace kestro
