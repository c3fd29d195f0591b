#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <type_traits>
#include <vector>

#include "records/StudyRecords.h"

namespace kestro {

// Puts one value into each line of an indicator. The item is counted by the first line. Lines end together; a
// shorter one begins later.
template <class T>
void PutIndicatorRow(std::vector<std::vector<T>>& lines, int32_t index, const std::vector<T>& row) {
  if (lines.empty() || index < 0) return;
  const ptrdiff_t count = std::ssize(lines.front());
  for (size_t line = 0; line < std::min(lines.size(), row.size()); ++line) {
    T none{};
    if constexpr (std::is_floating_point_v<T>) {
      if (std::isnan(row[line])) continue;
      none = EmptyValueMarker;
    }
    std::vector<T>& values = lines[line];
    ptrdiff_t position = index + std::ssize(values) - count;
    if (position < 0) {  // it begins earlier now
      values.insert(values.begin(), static_cast<size_t>(-position), none);
      position = 0;
    }
    if (position < std::ssize(values)) {
      values[static_cast<size_t>(position)] = row[line];
    } else {
      values.push_back(row[line]);
    }
  }
}

}  // namespace kestro
