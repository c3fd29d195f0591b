#pragma once

#include <functional>
#include <optional>
#include <string>

#include "core/GlobalTimeUtilsU.h"

namespace kestro {

// The day of "LogDesktop_2024_01_31.log" and the like. Throws when the name holds none.
TDateTime DateInLogName(const std::string& name);

// Packs the log files of these days (0: no bound) for the support into one zip archive beside the library and
// gives its path, or nothing when that failed. This takes long: `isWanted` is asked again and again
// meanwhile, and gives the package up by false. One call at a time.
std::optional<std::string> GenerateLogsFile(TDateTime dtFrom, TDateTime dtTo,
                                            const std::function<bool()>& isWanted);

}  // namespace kestro
