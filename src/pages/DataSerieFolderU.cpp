/*
 * Turns dates into slots and file names, and names back into dates, for the files of one series.
 * Building and parsing a name share BaseName and HasFileForEachDay, so what one writes the other
 * can read. SlotOf and DateOf make the same choice between days and years, and Files uses both
 * name functions to pick the files that belong to the series.
 */
#include "pages/DataSerieFolderU.h"

#include <fmt/format.h>

#include <charconv>

#include "core/KestroDateUtils.h"
#include "logging/LogU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

std::string BaseName(const TDataSerieIdentifier& serie) {
  return fmt::format("{}_{}_{}_{}_{:d}_{:d}", AssetIdentifierToFileName(serie.AssetID),
                     static_cast<int>(serie.Level), serie.Offset, serie.Factor, serie.HasAfterMarket,
                     serie.Adjusted);
}

}  // namespace

bool HasFileForEachDay(const TDataSerieIdentifier& serie) {
  return serie.IsTradeSerie() || serie.Level == kNoSerieLevel;
}

std::string BuildDataSerieFileName(const TDataSerieIdentifier& serie, TDateTime date) {
  const platform::CalendarTime day = SplitDateTime(date);
  const std::string dateText = HasFileForEachDay(serie)
                                   ? fmt::format("{:04}{:02}{:02}", day.wYear, day.wMonth, day.wDay)
                                   : fmt::format("{}", day.wYear);
  return fmt::format("{}_{}{}", BaseName(serie), dateText, serie.GetFileExtension());
}

std::optional<TDateTime> GetDateFromDataSerieFileName(const TDataSerieIdentifier& serie,
                                                      std::string_view name) {
  const std::string file = platform::NativePath(name).stem().string();
  const std::string start = BaseName(serie) + "_";
  const size_t digits = HasFileForEachDay(serie) ? 8 : 4;
  if (!file.starts_with(start) || file.size() != start.size() + digits) return std::nullopt;
  int number = 0;
  const auto [end, error] = std::from_chars(file.data() + start.size(), file.data() + file.size(), number);
  // std::from_chars stops at the first character that is no digit and accepts a minus sign, so
  // "20a4" and "-123" each need a check of their own.
  if (error != std::errc() || end != file.data() + file.size() || number < 0) return std::nullopt;
  // 20240315 is split into 2024, 3 and 15; four digits stand for the first of January.
  const std::optional<TDateTime> date =
      digits == 4 ? TryMakeDateTime(number, 1, 1)
                  : TryMakeDateTime(number / 10'000, number / 100 % 100, number % 100);
  if (!date) LogError("GetDateFromDataSerieFileName: " + serie.ToString() + " : " + file + " | Invalid date");
  return date;
}

std::optional<int32_t> TDataSerieFolder::SlotOf(TDateTime date) const {
  constexpr TDateTime kFirstDay = -693'593, kLastDay = 2'958'465;  // of the years 1 to 9999
  // Written as a negated range so that a NaN, which fails both comparisons, gives nothing as well.
  // Times on the last day still pass. For daily files the cast then drops the time: 45000.75
  // becomes slot 45000.
  if (!(date >= kFirstDay && date < kLastDay + 1)) return std::nullopt;
  return HasFileForEachDay(DataSerieID) ? static_cast<int32_t>(date) : YearOfDate(date);
}

TDateTime TDataSerieFolder::DateOf(int32_t slot) const {
  return HasFileForEachDay(DataSerieID) ? slot : MakeDateTime(slot, 1, 1);
}

std::vector<std::pair<TDateTime, std::string>> TDataSerieFolder::Files() const {
  std::vector<std::pair<TDateTime, std::string>> files;
  for (std::string& name : platform::FindFiles(strPathToFiles, "*")) {
    const std::optional<TDateTime> date = GetDateFromDataSerieFileName(DataSerieID, name);
    // Building the name anew also checks the extension, which the parser leaves out.
    if (date && name == BuildDataSerieFileName(DataSerieID, *date))
      files.emplace_back(*date, std::move(name));
  }
  return files;  // in the order of their dates, as the names are
}

}  // namespace kestro
