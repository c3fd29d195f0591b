#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "records/StudyRecords.h"

// The file with the studies of an asset's chart: a sequence of blocks of 32 bytes that hold one frame a
// study.
namespace kestro {

// Frames begin with 2 and end with 3; before a 2, 3 or 16 inside stands a 16.
class TByteStuffer final {
 public:
  static ByteArray Codifica(const ByteArray& a_BA);
  // Appends a study for each frame that is complete, and goes on with the last one at the next call. False
  // when the bytes make no sense.
  bool Decodifica(std::span<const uint8_t> a_BA, std::vector<RecStudy>& ListaDest);

 private:
  enum class TState { Outside, Inside, Escaped };

  TState m_State = TState::Outside;
  ByteArray m_Frame;
};

// Nothing when there is no file. What follows a damaged study is left out, and the whole file kept under
// another name.
std::optional<std::vector<RecStudy>> ReadStudiesFile(std::string_view strPath);
// True when the file was written. Without any study the file stays or, unless it is to be kept, goes.
bool WriteStudies(std::string_view strPath, const std::vector<RecStudy>& lstStudies, bool bKeepWhenEmpty);

}  // namespace kestro
