/*
 * Writes four-part version numbers as text and reads them back.
 */
#include "records/FileRecords.h"

#include <fmt/format.h>

#include <charconv>

namespace kestro {

std::string TFileVersionRec::ToString() const {
  return fmt::format("{}.{}.{}.{}", Major, Minor, Release, Build);
}

TFileVersionRec StrToFileVersion(std::string_view text) {
  TFileVersionRec version;
  for (uint32_t* part : {&version.Major, &version.Minor, &version.Release, &version.Build}) {
    const std::string_view piece = text.substr(0, text.find('.'));
    // After the last piece the text is empty, so missing parts stay 0.
    text.remove_prefix(std::min(text.size(), piece.size() + 1));
    const char* end = piece.data() + piece.size();
    if (std::from_chars(piece.data(), end, *part).ptr != end) *part = 0;
  }
  return version;
}

}  // namespace kestro
