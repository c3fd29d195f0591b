#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The text files of reference data: lines of fields, written by the Info server or by the library.
namespace kestro {

// The text of the file. The encoding is the one that its byte-order mark tells; without one, Windows-1252
// unless the file is known to be UTF-8.
std::string ReadDataFile(std::string_view path, bool isUtf8 = false);
// Its lines, blanks at their ends removed; some may be empty.
std::vector<std::string_view> SplitDataLines(std::string_view text);
// Empty lines and comments, which begin with "/", hold nothing.
inline bool HoldsData(std::string_view line) { return !line.empty() && line.front() != '/'; }

// "True" or "False" in any case, or a number: 0 is false. Nothing for any other text.
std::optional<bool> TryTextToBool(std::string_view text);

}  // namespace kestro
