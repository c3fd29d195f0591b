/*
 * Keeps conversion rates in a map during a run, filled from a text file at construction and
 * written back at destruction. Rates from the file start as unused; setting or asking for one
 * marks it, and only marked ones are written, so the file sheds what a run never touched. Reading,
 * setting and asking build their keys the same way, with the date in whole milliseconds, while the
 * file holds it in days.
 */
#include "dataload/StoredRates.h"

#include <fmt/format.h>

#include <vector>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "platform/Files.h"
#include "records/AssetDataTypesU.h"
#include "records/ItemTime.h"
#include "reference/DataFileU.h"

namespace kestro {
namespace {

constexpr double kMillisecondsPerDay = 86'400'000;

std::string RateFolder() { return GetModuleFolder() + "database"; }
std::string RateFile() { return RateFolder() + "/ConvertionCurrency.dat"; }

std::string NumberText(double value) { return FloatToStr(value, FixedFormatSettings()); }
// Dots are dropped before parsing, so "1.234,5" is read as "1234,5". The result is empty when the
// rest is no number.
std::optional<double> ReadNumber(std::string_view text) {
  return TryStrToFloat(ReplaceAll(Trim(text), ".", ""), FixedFormatSettings());
}

// Whether the text can stand between the colons of a line.
bool IsField(std::string_view text) { return text.find_first_of(":\r\n") == text.npos; }

}  // namespace

TStoredRates::TStoredRates() {
  if (!platform::FileExists(RateFile())) return;
  CallReported(nullptr, "TCurrencyConverter.LoadConversionRateFromFile : Error=", [&] {
    const std::string text = ReadDataFile(RateFile());
    for (const std::string_view line : SplitDataLines(text)) {
      if (HoldsData(line)) ReadLine(line);
    }
  });
}

TStoredRates::~TStoredRates() {
  std::string text;
  for (const auto& [key, rate] : m_dctRateFromFile) {
    const auto& [source, dest, exchange, date] = key;
    if (!rate.bIsUsed || !IsField(source) || !IsField(dest)) continue;
    // The date goes back from milliseconds to days: 129,600,000 becomes 1.5, in the same number
    // format that ReadNumber() parses.
    text += fmt::format("{}:{}:{}:{}:{}\r\n", source, dest, ExchangeToStr(exchange),
                        NumberText(static_cast<double>(date) / kMillisecondsPerDay), NumberText(rate.dValue));
  }
  CallReported(nullptr, "TCurrencyConverter.SaveConversionRateFromFile : Error=", [&] {
    platform::CreateFolders(RateFolder());
    platform::WriteWholeFile(RateFile(), AnsiFromText(text));
  });
}

// "USD:BRL:O:0:5,1"
void TStoredRates::ReadLine(std::string_view line) {
  const std::vector<std::string> fields = SplitText(line, ':');
  if (fields.size() < 5) return;
  const TRateDate key{Trim(fields[0]), Trim(fields[1]), StrToExchange(Trim(fields[2])),
                      ReadNumber(fields[3]).value_or(Now())};
  // The first line with a given key wins. An unreadable rate is stored as 0, which
  // GetConversionRate() answers as no rate.
  m_dctRateFromFile.try_emplace(MakeKey(key), TRateValue{ReadNumber(fields[4]).value_or(0)});
}

TStoredRates::TKey TStoredRates::MakeKey(const TRateDate& key) {
  return {std::string(key.strSource), std::string(key.strDest), key.nExchange,
          TItemTime(key.dtDate).WholeMilliseconds()};
}

void TStoredRates::SetConversionRate(const TRateDate& key, double dRate) {
  m_dctRateFromFile[MakeKey(key)] = {dRate, true};
}

std::optional<double> TStoredRates::GetConversionRate(const TRateDate& key) {
  const auto found = m_dctRateFromFile.find(MakeKey(key));
  if (found == m_dctRateFromFile.end()) return std::nullopt;
  // Marked even if the value is 0, so the entry stays in the file although the caller gets
  // nothing.
  found->second.bIsUsed = true;
  return found->second.dValue != 0 ? std::optional(found->second.dValue) : std::nullopt;
}

}  // namespace kestro
