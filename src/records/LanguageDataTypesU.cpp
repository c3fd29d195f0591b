#include "records/LanguageDataTypesU.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "records/StudyRecords.h"

namespace kestro {
namespace {

bool IsGridMode(int64_t mode) {
  return mode == static_cast<int64_t>(TIndicatorMode::imGrid) ||
         mode == static_cast<int64_t>(TIndicatorMode::imGridFromReg);
}

bool IsChartMode(int64_t mode) {
  return mode == static_cast<int64_t>(TIndicatorMode::imNormal) ||
         mode == static_cast<int64_t>(TIndicatorMode::imFromReg) ||
         mode == static_cast<int64_t>(TIndicatorMode::imPreview);
}

bool SameDescription(const ParamRec& a, const ParamRec& b) {
  return a.Description && b.Description ? a.Description->Equals(*b.Description)
                                        : !a.Description && !b.Description;
}

// Of parameters that bear the name more than once, any may match for the few that are looked at more closely;
// for all others the first counts.
bool HasMatch(const ParamRec& parameter, std::span<const ParamRec> list) {
  const auto any = [&](auto&& matches) {
    return std::ranges::any_of(
        list, [&](const ParamRec& other) { return other.Name == parameter.Name && matches(other); });
  };
  constexpr std::string_view texts[] = {"CrossAssetID", "CustomAssetID", "AccountDescription"};
  if (std::ranges::find(texts, parameter.Name) != std::end(texts)) {
    return any([&](const ParamRec& other) { return other.ValueStr == parameter.ValueStr; });
  }
  if (parameter.Name == "StrategyDescription") {
    return any([&](const ParamRec& other) { return SameDescription(parameter, other); });
  }
  if (parameter.Name == "IndicatorMode") {
    return any([&](const ParamRec& other) {
      return other.Value == parameter.Value || (IsChartMode(other.Value) && IsChartMode(parameter.Value)) ||
             (IsGridMode(other.Value) && IsGridMode(parameter.Value));
    });
  }
  const auto first = std::ranges::find(list, parameter.Name, &ParamRec::Name);
  return first != list.end() && first->Value == parameter.Value;
}

}  // namespace

bool ParamListsEqual(std::span<const ParamRec> List1, std::span<const ParamRec> List2, bool bTolerant) {
  return std::ranges::all_of(List1, [&](const ParamRec& parameter) {
    const bool mayDiffer =
        bTolerant && (parameter.Name == "IndicatorMode" || parameter.Name == "BaseIndicatorID");
    return mayDiffer || HasMatch(parameter, List2);
  });
}

}  // namespace kestro
