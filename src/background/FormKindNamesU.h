#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <string>
#include <string_view>

namespace kestro {

inline constexpr size_t kFormKinds = 174;

// What a program around the library calls its kinds of windows, by their numbers. This library has no window.
using TFormKindNames = std::array<std::string_view, kFormKinds>;
inline constinit std::atomic<const TFormKindNames*> g_FormKindNames{nullptr};

// The number, for a kind without a name.
inline std::string FormKindName(size_t kind) {
  if (kind == 0) return "None";
  if (kind == 120) return "Unused";
  const TFormKindNames* const names = g_FormKindNames;
  const bool hasName = names && kind < kFormKinds && !(*names)[kind].empty();
  return hasName ? std::string((*names)[kind]) : std::to_string(kind);
}

}  // namespace kestro
