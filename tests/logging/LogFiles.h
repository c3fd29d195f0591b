#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"

namespace kestro::test {

// A new, empty folder. Ends with "/".
std::string NewLogFolder();

// The texts of a log's lines, without stamps and codes.
std::vector<std::string> LogTexts(const std::string& path);

// What check_logs.py prints about the folder. Fails the test when it finds anything wrong.
std::vector<std::string> CheckLogs(const std::string& folder);
bool AreLogsIntact(const std::string& folder);

// The files in a zip archive, as another program reads it.
std::vector<std::string> NamesInZip(const std::string& path);

// A server clock that shows this moment now.
TServerTimeMarker ServerClock(uint16_t year, uint16_t month, uint16_t day, uint16_t hour = 12);

}  // namespace kestro::test
