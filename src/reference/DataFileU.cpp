#include "reference/DataFileU.h"

#include "core/Text.h"
#include "platform/Files.h"

namespace kestro {

std::string ReadDataFile(std::string_view path, bool isUtf8) {
  std::string bytes = platform::ReadWholeFile(path);
  if (bytes.starts_with("\xEF\xBB\xBF")) return bytes.substr(3);
  return isUtf8 ? bytes : TextFromAnsi(bytes);
}

std::vector<std::string_view> SplitDataLines(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    const size_t end = text.find_first_of("\r\n");
    lines.push_back(Trim(text.substr(0, end)));
    if (end == text.npos) break;
    text.remove_prefix(text.substr(end).starts_with("\r\n") ? end + 2 : end + 1);
  }
  return lines;
}

std::optional<bool> TryTextToBool(std::string_view text) {
  if (SameText(text, "True")) return true;
  if (SameText(text, "False")) return false;
  const std::optional<int32_t> number = TextToInt32(text);
  return number ? std::optional(*number != 0) : std::nullopt;
}

}  // namespace kestro
