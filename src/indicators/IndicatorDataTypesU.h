#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "records/StudyRecords.h"  // EmptyValueMarker

namespace kestro {

enum class QuorvAverageType : uint8_t {
  kaArithmetic,
  kaExponential,  // weight 2 / (n + 1)
  kaWelles,       // weight 1 / n
  kaWeighted,     // 1 to n, the latest most
  kaADX,          // as kaWelles
  kaTovrel        // none: values stay as they are
};

// What users choose between in the settings of indicators.
enum class TIndicatorOptions : uint8_t { Volumes, Prices, Settlement, Periods, Averages };
std::vector<std::string> GetIndicatorOptionTexts(TIndicatorOptions options);  // in the user's language

}  // namespace kestro
