/*
 * Answers questions about indicator kinds from constant tables and the translator. Names and
 * descriptions first ask whether the kind is in the catalogue and then build a translation key
 * from its code name; groups and help paths are looked up directly, without that check. Library
 * indicators are found by text instead of by number. Start-up logging walks the table of code
 * names and uses the same check and name look-up.
 */
#include "records/IndicatorCatalogue.h"

#include <algorithm>
#include <span>

#include "core/Text.h"
#include "core/TranslatorU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

using enum IndicatorType;
using enum TIndicatorGroup;

// Those that belong to no other group are igOthers.
constexpr struct {
  // Both ends belong to the range, and every number between them gets the group. The row 13 to 17
  // makes itSlowStochastic, number 14, an oscillator. The ranges do not overlap, so the order of
  // the rows does not affect the result.
  uint16_t nFirst, nLast;
  TIndicatorGroup Group;
} kGroups[] = {
    {3, 3, igTrend},           {6, 7, igTrend},           {10, 10, igTrend},
    {18, 18, igTrend},         {21, 22, igTrend},         {27, 27, igTrend},
    {31, 32, igTrend},         {38, 38, igTrend},         {43, 43, igTrend},
    {48, 48, igTrend},         {51, 51, igTrend},         {56, 57, igTrend},
    {62, 63, igTrend},         {67, 67, igTrend},         {74, 74, igTrend},
    {89, 90, igTrend},         {113, 113, igTrend},       {118, 118, igTrend},
    {122, 122, igTrend},       {124, 124, igTrend},       {130, 131, igTrend},
    {262, 262, igTrend},       {267, 267, igTrend},       {1, 1, igOscillator},
    {5, 5, igOscillator},      {8, 9, igOscillator},      {13, 17, igOscillator},
    {19, 19, igOscillator},    {23, 24, igOscillator},    {29, 30, igOscillator},
    {34, 34, igOscillator},    {37, 37, igOscillator},    {49, 49, igOscillator},
    {53, 53, igOscillator},    {64, 64, igOscillator},    {66, 66, igOscillator},
    {68, 68, igOscillator},    {76, 76, igOscillator},    {84, 85, igOscillator},
    {88, 88, igOscillator},    {91, 95, igOscillator},    {97, 97, igOscillator},
    {116, 117, igOscillator},  {125, 125, igOscillator},  {187, 187, igOscillator},
    {2, 2, igVolume},          {4, 4, igVolume},          {35, 35, igVolume},
    {50, 50, igVolume},        {58, 58, igVolume},        {83, 83, igVolume},
    {112, 112, igVolume},      {121, 121, igVolume},      {185, 185, igVolume},
    {11, 12, igVolatility},    {20, 20, igVolatility},    {33, 33, igVolatility},
    {41, 42, igVolatility},    {45, 45, igVolatility},    {52, 52, igVolatility},
    {55, 55, igVolatility},    {73, 73, igVolatility},    {75, 75, igVolatility},
    {80, 81, igVolatility},    {120, 120, igVolatility},  {162, 162, igVolatility},
    {98, 100, igTapeReading},  {103, 111, igTapeReading}, {129, 129, igTapeReading},
    {132, 133, igTapeReading}, {184, 184, igTapeReading}, {198, 198, igTapeReading},
    {201, 201, igTapeReading}, {203, 203, igTapeReading}, {388, 389, igTapeReading},
    {400, 400, igTapeReading},
};

constexpr struct {
  std::string_view strPath;
  // Related kinds share one article. No kind is listed twice; if one were, the first row would
  // win.
  std::initializer_list<IndicatorType> Types;
} kHelpPaths[] = {
    {"/articles/360040975932", {itRSI, itIFR2}},
    {"/articles/360040975732", {itMACDHisto, itMACDLine, itMACDHistoAndLine, itMACDDifusor}},
    {"/articles/360050590691", {itFastStochastic, itSlowStochastic, itFullStochastic, itMomentumStochastic}},
    {"/articles/360049668751", {itVWAP, itVWAPWeekly, itVWAPMonthly, itVWAPBands, itVWAPDate}},
    {"/articles/360048693151", {itVolume, itVolumeComCor}},
    {"/articles/360038453831", {itAverage, itMM9Exp}},
    {"/articles/4402828187803", {itTRIX, itTrixM}},
};

// Each key is also the start of its translation keys: "SampleRSI" leads to "SampleRSI.Name" and
// "SampleRSI.PrettyName".
constexpr std::string_view kLibraryIndicators[] = {"SampleAverage", "SampleBollinger",  "SampleMACD",
                                                   "SampleRSI",     "SampleStochastic", "SampleVWAP"};

}  // namespace

bool IsInCatalogue(IndicatorType type) {
  // These three have code names but are kept out of the catalogue. The search that follows turns
  // away numbers that no kind uses, such as 40, which a cast from a plain number can produce.
  return type != itGarch && type != itCotation && type != itIndicatorStrategy &&
         std::ranges::find(kCodeNames<IndicatorType>, static_cast<int32_t>(type), &TCodeName::nCode) !=
             kCodeNames<IndicatorType>.end();
}

// The catalogue is not asked here, so itGarch still gives "Garch".
std::string IndicatorTypeHelper::ToString(IndicatorType type) { return CodeToShortName(type, "it"); }

std::string GetIndicatorName(IndicatorType type) {
  if (!IsInCatalogue(type)) return std::to_string(static_cast<int32_t>(type));
  // The key is the code name with a suffix, itRSIName for itRSI. Renaming an enumerator therefore
  // also changes the translation keys for its name and description.
  return TTranslator::Translate("VisualGraphicU", CodeToName(type) + "Name");
}

std::string GetIndicatorDescription(IndicatorType type) {
  if (!IsInCatalogue(type)) return {};
  return TTranslator::Translate("VisualGraphicU", CodeToName(type) + "Description");
}

TIndicatorGroup GetIndicatorGroup(IndicatorType type) {
  const auto number = static_cast<uint16_t>(type);
  const auto group = std::ranges::find_if(
      kGroups, [&](const auto& row) { return row.nFirst <= number && number <= row.nLast; });
  // A kind without a row is no error: itPivot, number 36, lies in no range and gets igOthers.
  return group != std::end(kGroups) ? group->Group : igOthers;
}

std::string_view GetIndicatorHelpPath(IndicatorType type) {
  for (const auto& [path, types] : kHelpPaths) {
    if (std::ranges::find(types, type) != types.end()) return path;
  }
  return {};
}

std::optional<TLibraryIndicator> FindLibraryIndicator(std::string_view strName) {
  const auto text = [](std::string key) { return TTranslator::Translate("LanguageIndicatorsLibraryU", key); };
  for (const std::string_view key : kLibraryIndicators) {
    const std::string id(key);
    // The names are translated again in each call, so matching follows the language in use at that
    // moment.
    TLibraryIndicator indicator{id, text(id + ".Name"), text(id + ".PrettyName")};
    // The first match in table order is returned, with its full key whichever text matched:
    // "samplersi" gives a record whose key is "SampleRSI".
    if (SameText(strName, id) || SameText(strName, indicator.strName) ||
        SameText(strName, indicator.strPrettyName))
      return indicator;
  }
  return std::nullopt;
}

void RegisterIndicatorCatalogue() {
  for (const auto& [number, name] : kCodeNames<IndicatorType>) {
    const auto type = static_cast<IndicatorType>(number);
    if (!IsInCatalogue(type)) continue;
    // One line per kind, with number, code name and translated name separated by semicolons,
    // starting "1;itRSI;" for the RSI.
    LogKestro("PushInfoIndicator: " + std::to_string(number) + ";" + std::string(name) + ";" +
              GetIndicatorName(type));
  }
}

}  // namespace kestro
