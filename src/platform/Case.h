#pragma once

#include <string>
#include <string_view>

namespace kestro::platform {

// The text with its Latin letters, accented ones included, in upper case: equal for texts that differ in case
// only.
std::string FoldCase(std::string_view text);

// Orders texts by that form.
struct LessIgnoringCase {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const;
};

}  // namespace kestro::platform
