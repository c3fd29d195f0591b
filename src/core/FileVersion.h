#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

namespace kestro {

struct TFileVersionRec {
  uint32_t Major = 0, Minor = 0, Release = 0, Build = 0;

  auto operator<=>(const TFileVersionRec&) const = default;
  std::string ToString() const;  // "4.0.0.20"
};
// Parts that are missing or no numbers are 0.
TFileVersionRec StrToFileVersion(std::string_view text);

}  // namespace kestro
