/*
 * Turns texts into other texts and checks them: strings cut from byte buffers, lists joined into
 * one line, names for storage, and the numbers and strings of JSON. The three functions that read
 * buffers share RangeOf(), which checks the range before a byte is read. No state is kept between
 * calls, so what matters is the order of steps inside a function, above all in EscapeJSONText().
 */
#include "core/TextUtilsU.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/Format.h"
#include "core/Text.h"

namespace kestro {
namespace {

// The count is compared with what is left behind the offset, since offset + count could wrap
// around. In 10 bytes, offset 8 with count 3 throws because 3 > 2, while offset 10 with count 0 is
// an empty text.
std::string_view RangeOf(std::string_view buffer, size_t offset, size_t count) {
  if (offset > buffer.size() || count > buffer.size() - offset) {
    throw EConvertError("A text reaches beyond the end of its buffer");
  }
  return buffer.substr(offset, count);
}

bool IsDigit(char character) { return character >= '0' && character <= '9'; }

}  // namespace

std::string ReadUTF8FromBuffer(std::string_view buffer, size_t offset, size_t count) {
  const std::string_view bytes = RangeOf(buffer, offset, count);
  if (!IsUtf8(bytes)) throw EConvertError("A text is not well-formed UTF-8");
  return std::string(bytes);
}

std::string SetStringFromBytes(std::string_view buffer, size_t count) {
  return TextFromBytes(RangeOf(buffer, 0, count));
}

std::string TrimmedStringFromBytes(std::string_view buffer, size_t first, size_t last) {
  // Both ends count, so 2 to 4 are three bytes. If `last` lies before `first`, the text is empty,
  // but `first` is still checked.
  return TextFromBytes(Trim(RangeOf(buffer, first, last < first ? 0 : last - first + 1)));
}

size_t WriteUTF8ToBuffer(std::string_view text, std::span<char> buffer, size_t offset) {
  // No zero is added behind the text, so callers must go by the returned count.
  if (offset >= buffer.size()) return 0;
  return text.copy(buffer.data() + offset, buffer.size() - offset);
}

std::string StringArrayToText(std::span<const std::string> items, bool bQuote) {
  const char* quote = bQuote ? "\"" : "";
  std::string text;
  for (const std::string& item : items) text += (&item == items.data() ? "" : ", ") + (quote + item + quote);
  return "[" + text + "]";
}

std::string JoinIntegers(std::span<const int32_t> numbers, char separator) {
  std::string text;
  for (const int32_t number : numbers) text += std::to_string(number) + separator;
  // Drops the separator behind the last number. Without numbers it subtracts 0, as 0 - 1 would
  // wrap.
  return text.substr(0, text.size() - !text.empty());
}

std::string ShortenFileName(std::string_view fileName, int32_t width) {
  if (width <= 0) return "";
  // Without a folder, npos + 1 wraps to 0 and nothing is removed.
  fileName.remove_prefix(fileName.find_last_of("/\\") + 1);
  const size_t dot = std::min(fileName.rfind('.'), fileName.size());
  const std::string_view extension = fileName.substr(dot);
  const size_t extensionLength = TextLength(extension), length = static_cast<size_t>(width);
  // The extension stays whole and the name gets the rest: "report.csv" with width 7 becomes
  // "rep.csv". std::min keeps the subtraction from wrapping when the extension alone is longer
  // than the width.
  return TextLeft(fileName.substr(0, dot), length - std::min(length, extensionLength)).append(extension);
}

std::string NameForStorage(std::string_view id) {
  constexpr std::string_view kPlain = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_.";
  std::string name;
  for (const char character : id) {
    const bool isHidden = character == '.' && name.empty();  // or the way out of a folder
    // "%" is not plain either and becomes "%25", so two different ids cannot end up with the same
    // name. ".." becomes "%2E.", as the name is no longer empty at the second dot.
    if (!isHidden && kPlain.find(character) != std::string_view::npos) {
      name += character;
    } else {
      name += fmt::format("%{:02X}", static_cast<uint8_t>(character));
    }
  }
  return name;
}

bool IsValidTickerText(std::string_view ticker, char exchange) {
  if (ticker.empty() || exchange == '\0' || exchange == ' ' || exchange == '0') return false;
  return std::ranges::all_of(ticker, [](char character) {
    return IsDigit(character) || (character >= '@' && character <= 'Z') ||
           (character >= 'a' && character <= 'z') ||
           std::string_view("#*+-./").find(character) != std::string_view::npos;
  });
}

std::string InvariantFloatToStr(double value) { return FloatToStr(value, InvariantFormatSettings()); }

std::string InvariantFloatToStrF(double value, int32_t decimals) {
  // The "*" takes its precision from the first argument, so the decimals must come before the
  // value.
  const FormatArgument arguments[] = {int64_t{decimals}, value};
  return FormatArguments("%.*f", arguments, InvariantFormatSettings());
}

bool IsJSONNumberText(std::string_view text) {
  if (text.starts_with('-')) text.remove_prefix(1);
  const size_t dot = text.find('.');
  const std::string_view whole = text.substr(0, dot);
  // all_of() holds for an empty text, hence the separate checks. "-0.5" and "10" pass; "01", ".5"
  // and "1." do not.
  const bool isWhole =
      !whole.empty() && std::ranges::all_of(whole, IsDigit) && (whole == "0" || whole[0] != '0');
  if (dot == text.npos) return isWhole;
  const std::string_view fraction = text.substr(dot + 1);
  return isWhole && !fraction.empty() && std::ranges::all_of(fraction, IsDigit);
}

std::string EscapeJSONText(std::string_view text) {
  // The order counts. Backslashes go first, or those that the later rules add would be doubled;
  // "\r\n" goes before its two halves, or one line break would become two.
  constexpr std::pair<const char*, const char*> rules[] = {{"\\", "\\\\"}, {"\r\n", "\\n"}, {"\r", "\\n"},
                                                           {"\n", "\\n"},  {"\t", "\\t"},   {"\f", "\\f"},
                                                           {"\"", "\\\""}};
  std::string escaped = FoldToASCII(text);  // first: it can bring quotes
  for (const auto& [character, escape] : rules) escaped = ReplaceAll(escaped, character, escape);

  std::string result;
  for (const char character : Trim(escaped)) {
    result +=
        character < ' ' ? Format("\\u%.4x", static_cast<uint8_t>(character)) : std::string(1, character);
  }
  return result;
}

}  // namespace kestro
