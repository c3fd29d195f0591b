#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "records/DataSerieRecords.h"

namespace kestro {

// Single trades have a file for each day, all other series one for each year.
bool HasFileForEachDay(const TDataSerieIdentifier& serie);
// "PETR4_B_0_1_5_1_1_0_2024.min"; throws for a ticker too long for a file name.
std::string BuildDataSerieFileName(const TDataSerieIdentifier& serie, TDateTime date);
// The day, or the first of January; nothing when the file is none of the series.
std::optional<TDateTime> GetDateFromDataSerieFileName(const TDataSerieIdentifier& serie,
                                                      std::string_view name);

// What the files of one store share. A slot is the number of a day, or a year.
struct TDataSerieFolder {
  TDataSerieIdentifier DataSerieID;
  std::string strPathToFiles;  // ends with a separator. Empty: what is saved goes to scratch pages
  size_t nItemSize = DataSerieID.GetItemSize();
  int32_t nRetryCount = 0;  // how often a file was missing
  bool bOpenFails = false;  // the last file that was to be read is there, but could not be opened

  bool MayRetry() const { return nRetryCount < 300; }
  std::optional<int32_t> SlotOf(TDateTime date) const;  // nothing for what is no date
  TDateTime DateOf(int32_t slot) const;                 // its first day
  std::string FileName(int32_t slot) const { return BuildDataSerieFileName(DataSerieID, DateOf(slot)); }
  // The files of the series that lie there, with their first days, oldest first.
  std::vector<std::pair<TDateTime, std::string>> Files() const;
};

}  // namespace kestro
