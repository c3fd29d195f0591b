#pragma once

#include <string_view>

#include "core/Text.h"

namespace kestro {

// Orders the keys of a map or set without regard to case.
struct TIgnoreCase {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const {
    return CompareOrdinal(LowerCase(a), LowerCase(b)) < 0;
  }
};

}  // namespace kestro
