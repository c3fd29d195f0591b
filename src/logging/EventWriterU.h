#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>

#include "core/GlobalTimeUtilsU.h"
#include "logging/LogTarget.h"

namespace kestro {

// Writes one text log: a thread that stamps the lines of its target and keeps them in a file a day, named
// RADICAL_yyyy_mm_dd.log by the server's date. While the file cannot be opened or written it tries again and
// again, and keeps the newest lines.
class TEventWriter final : public TLogThread {
 public:
  // The directory ends with a separator. With bCreateEventDirectory each day's file lies in a folder of its
  // own there.
  TEventWriter(TLogTarget& target, const std::string& strRadical, const std::string& strLogDirectory,
               bool bCreateEventDirectory = false,
               std::chrono::milliseconds pingInterval = std::chrono::seconds(5));
};

// Of every tag, in characters: the writer repeats them on the lines that continue the first.
inline constexpr size_t kLogTagLength = 17;

// Hands over a line: a tag and its text. Any thread, any time; never throws.
void PostLogLine(TLogTarget& target, std::string_view tag, std::string_view text) noexcept;
// The writer makes the text, on its thread.
void PostLogLine(TLogTarget& target, std::string_view tag, std::function<std::string()> text) noexcept;

// The server's date now as log files are named by it: "2026_12_18".
std::string LogDateText(const TServerTimeMarker& clock);

}  // namespace kestro
