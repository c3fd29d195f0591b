/*
 * Holds one table of the choices that indicator options offer and picks from it the texts of one
 * group. Texts are looked up when asked for, so the table itself keeps only keys.
 */
#include "indicators/IndicatorDataTypesU.h"

#include "core/TranslatorU.h"

namespace kestro {
namespace {

struct TOption {
  TIndicatorOptions Options;
  std::string_view strModule, strKey;  // without a module the key is the text
};

using enum TIndicatorOptions;
// Within a group the order of the rows is the order of the returned texts, so moving a row moves
// its choice in the list.
constexpr TOption kOptions[] = {
    {Volumes, "VolumeAgressorAccCalcU", "Finantial"},
    {Volumes, "VolumeAgressorAccCalcU", "Quantity"},
    {Volumes, "VolumeAgressorAccCalcU", "Negocios"},
    {Prices, "PriorCoteCalcSGDBU", "Close"},
    {Prices, "PriorCoteCalcSGDBU", "Open"},
    {Prices, "PriorCoteCalcSGDBU", "Max"},
    {Prices, "PriorCoteCalcSGDBU", "Min"},
    {Prices, "ScreeningFormU", "tr_Close"},
    {Prices, "ScreeningFormU", "tr_Open"},
    {Prices, "ScreeningFormU", "tr_Max"},
    {Prices, "ScreeningFormU", "tr_Min"},
    {Prices, "ScreeningFormU", "tr_Vol"},
    {Prices, "ScreeningFormU", "tr_Qtd"},
    {Prices, "", "HLC3"},
    {Prices, "", "OHCL4"},
    {Settlement, "PriorCoteCalcSGDBU", "Ajuste"},
    {Periods, "PriorCoteCalcSGDBU", "Automatic"},
    {Periods, "PriorCoteCalcSGDBU", "Daily"},
    {Periods, "PriorCoteCalcSGDBU", "Weekly"},
    {Periods, "PriorCoteCalcSGDBU", "Monthly"},
    {Periods, "PriorCoteCalcSGDBU", "Yearly"},
    {Averages, "AverageVisualSGDBU", "Weighted"},
    {Averages, "AverageVisualSGDBU", "Arithmetic"},
    {Averages, "AverageVisualSGDBU", "Exponential"},
    {Averages, "AverageVisualSGDBU", "WellesWilder"},
};

}  // namespace

// Translates keys that have a module and returns others, such as "HLC3", as they stand. A group
// without rows gives an empty list.
std::vector<std::string> GetIndicatorOptionTexts(TIndicatorOptions options) {
  std::vector<std::string> texts;
  for (const auto& [owner, module, key] : kOptions) {
    if (owner == options)
      texts.push_back(module.empty() ? std::string(key) : TTranslator::Translate(module, key));
  }
  return texts;
}

}  // namespace kestro
