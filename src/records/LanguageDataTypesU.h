#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "core/GlobalTimeUtilsU.h"

// What indicators and strategies have in common with the language in which users write their own. The
// language itself is not part of the library.
namespace kestro {

// A function written in that language.
class ILanguageFunctionDescription {
 public:
  virtual ~ILanguageFunctionDescription() = default;
  virtual bool Equals(const ILanguageFunctionDescription& other) const = 0;
};

// A parameter of an indicator or strategy.
struct ParamRec {
  std::string Name;
  uint8_t ParamType = 0;
  int64_t DefaultValue = 0;
  int64_t Value = 0;  // a number, or the code of an enumeration
  std::string DefaultStr;
  std::string ValueStr;
  bool IsVarParam = false;
  std::shared_ptr<const ILanguageFunctionDescription> Description;  // the value of "StrategyDescription"
};

// A point of an output series.
struct SeriesRec {
  TDateTime dtDate = 0;
  double dValue = 0;
};

// Whether the second list has all parameters of the first, with values that make the same indicator. Where it
// is shown and on which other indicator it builds need not be the same when tolerant.
bool ParamListsEqual(std::span<const ParamRec> List1, std::span<const ParamRec> List2, bool bTolerant);

}  // namespace kestro
