#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "records/StudyRecords.h"

namespace kestro {

// The studies on an asset's chart, which are bytes to everybody but the chart, and their file, which is read
// when somebody first asks for one. A change with `bShouldSave` is written at once.
class TAssetStudies final {
 public:
  explicit TAssetStudies(std::string strPathToFile) : m_strPathToFile(std::move(strPathToFile)) {}

  void RefreshStudyList();  // after somebody else has changed the file
  void ClearStudies();      // here; they stay in the file

  int32_t AddStudy(ByteArray a_ByteStream, bool bShouldSave);  // its ID, which no later one gets
  void Remove(int32_t ID, bool bShouldSave);
  void Modified(int32_t ID, ByteArray a_ByteStream, bool bShouldSave);
  void EndOfModification(int32_t ID);

  bool HasStudy(int32_t ID) { return Find(ID) != nullptr; }
  const std::vector<RecStudy>& Studies() { return List(); }

  bool SaveStudies(bool a_bForce);                // only what changed unless forced; false when that failed
  bool SaveStudies(const std::string& filepath);  // all, to any file
  bool SaveStudies(const char*) = delete;         // would be taken for a flag

 private:
  std::vector<RecStudy>& List();
  RecStudy* Find(int32_t ID);
  void ReadFile(std::string_view where);
  void Changed(bool bShouldSave);

  const std::string m_strPathToFile;
  std::vector<RecStudy> m_StudyList;
  int32_t m_StudyIndex = 0;  // the next ID
  bool m_bStudysChanged = false;
  bool m_bStudiesLoaded = false;
  bool m_bCanSave = false;  // the file could be read
};

}  // namespace kestro
