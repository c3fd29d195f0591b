#include "core/FileVersion.h"

#include <fmt/format.h>

#include <charconv>

#include "core/Text.h"

namespace kestro {

std::string TFileVersionRec::ToString() const {
  return fmt::format("{}.{}.{}.{}", Major, Minor, Release, Build);
}

TFileVersionRec StrToFileVersion(std::string_view text) {
  TFileVersionRec version;
  for (uint32_t* part : {&version.Major, &version.Minor, &version.Release, &version.Build}) {
    const std::string_view piece = TakeField(text, '.');
    const char* const end = piece.data() + piece.size();
    if (std::from_chars(piece.data(), end, *part).ptr != end) *part = 0;
  }
  return version;
}

}  // namespace kestro
