#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "records/StudyRecords.h"

namespace kestro {

// The studies on an asset's chart, which are bytes to everybody but the chart, and their file. A change with
// `bShouldSave` is written at once.
class TAssetStudies final {
 public:
  explicit TAssetStudies(std::string strPathToFile) : m_strPathToFile(std::move(strPathToFile)) {}

  void LoadStudy();         // in place of what is here
  void RefreshStudyList();  // the same, after somebody else has changed the file
  bool StudiesLoaded() const { return m_bStudiesLoaded; }

  int32_t AddStudy(ByteArray a_ByteStream, bool bShouldSave);  // its ID, which no later one gets
  void Remove(int32_t ID, bool bShouldSave);
  void Modified(int32_t ID, ByteArray a_ByteStream, bool bShouldSave);
  void EndOfModification(int32_t ID);

  bool HasStudy(int32_t ID) { return Find(ID) != nullptr; }
  const std::vector<RecStudy>& Studies() const { return m_StudyList; }

  bool SaveStudies(bool a_bForce);  // only what changed unless forced; false when that failed

 private:
  RecStudy* Find(int32_t ID);
  bool ReadFile(std::string_view where);
  void Changed(bool bShouldSave);

  const std::string m_strPathToFile;
  std::vector<RecStudy> m_StudyList;
  int32_t m_StudyIndex = 0;  // the next ID
  bool m_bStudysChanged = false;
  bool m_bStudiesLoaded = false;
};

}  // namespace kestro
