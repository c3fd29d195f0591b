#include "core/Text.h"

#include <algorithm>
#include <charconv>
#include <iterator>

namespace kestro {
namespace {

constexpr char32_t kReplacement = 0xFFFD;

// The characters of Windows-1252 from 0x80 to 0x9F; all others have their own number.
constexpr char16_t kAnsi80To9F[] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

// Takes the next character off the front of a text that is not empty; of an ill-formed one only its first
// byte.
char32_t TakeCharacter(std::string_view& text) {
  const auto first = static_cast<unsigned char>(text.front());
  if (first < 0x80) {
    text.remove_prefix(1);
    return first;
  }
  constexpr char32_t least[] = {0, 0x80, 0x800, 0x10000};
  const size_t following = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : first >= 0xC0 ? 1 : 0;
  char32_t character = first & (0x3Fu >> following);
  bool isValid = following > 0 && first < 0xF8 && text.size() > following;
  for (size_t i = 1; isValid && i <= following; ++i) {
    const auto byte = static_cast<unsigned char>(text[i]);
    isValid = (byte & 0xC0) == 0x80;
    character = character << 6 | (byte & 0x3F);
  }
  isValid = isValid && character >= least[following] && character <= 0x10FFFF &&
            !(character >= 0xD800 && character < 0xE000);
  text.remove_prefix(isValid ? following + 1 : 1);
  return isValid ? character : kReplacement;
}

void AppendCharacter(std::string& text, char32_t character) {
  if (character < 0x80) {
    text += static_cast<char>(character);
    return;
  }
  const int following = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
  text += static_cast<char>((0xFF00u >> (following + 1) & 0xFF) | character >> 6 * following);
  for (int shift = 6 * (following - 1); shift >= 0; shift -= 6) {
    text += static_cast<char>(0x80 | (character >> shift & 0x3F));
  }
}

// Calls `take` with each UTF-16 unit of the text.
template <class Take>
void ForEachUnit(std::string_view text, Take take) {
  while (!text.empty()) {
    const char32_t character = TakeCharacter(text);
    if (character < 0x10000) {
      take(static_cast<char16_t>(character));
    } else {
      take(static_cast<char16_t>(0xD7C0 + (character >> 10)));
      take(static_cast<char16_t>(0xDC00 | (character & 0x3FF)));
    }
  }
}

template <class Map>
std::string MapCharacters(std::string_view text, Map map) {
  std::string mapped;
  mapped.reserve(text.size());
  while (!text.empty()) AppendCharacter(mapped, map(TakeCharacter(text)));
  return mapped;
}

// From U+0100 to U+017E capital and small letter are neighbours, the capital first.
bool IsSmallNeighbour(char32_t letter) {
  if (letter < 0x100 || letter > 0x17E) return false;
  if (letter == 0x130 || letter == 0x131 || letter == 0x138 || letter == 0x149 || letter == 0x178)
    return false;
  const bool isCapitalOdd = (letter >= 0x139 && letter <= 0x148) || letter >= 0x179;
  return (letter % 2 == 0) == isCapitalOdd;
}

char32_t UpperLetter(char32_t letter) {
  if (letter < 0x80) return letter >= 'a' && letter <= 'z' ? letter - 0x20 : letter;
  if (letter >= 0xE0 && letter <= 0xFE && letter != 0xF7) return letter - 0x20;
  if (letter == 0xFF) return 0x178;
  return IsSmallNeighbour(letter) ? letter - 1 : letter;
}

char32_t LowerLetter(char32_t letter) {
  if (letter < 0x80) return letter >= 'A' && letter <= 'Z' ? letter + 0x20 : letter;
  if (letter >= 0xC0 && letter <= 0xDE && letter != 0xD7) return letter + 0x20;
  if (letter == 0x178) return 0xFF;
  return IsSmallNeighbour(letter + 1) ? letter + 1 : letter;
}

template <class Integer>
std::optional<Integer> TextToInteger(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  Integer value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return value;
}

}  // namespace

bool IsUtf8(std::string_view bytes) {
  while (!bytes.empty()) {
    const bool isMark = bytes.starts_with("\xEF\xBF\xBD");  // U+FFFD itself
    if (TakeCharacter(bytes) == kReplacement && !isMark) return false;
  }
  return true;
}

std::u16string Utf16FromText(std::string_view text) {
  std::u16string units;
  units.reserve(text.size());
  ForEachUnit(text, [&](char16_t unit) { units += unit; });
  return units;
}

std::string TextFromUtf16(std::u16string_view text) {
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    const char32_t unit = text[i];
    const bool isPair = (unit & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
    if (isPair) {
      AppendCharacter(result, 0x10000 + ((unit & 0x3FF) << 10) + (text[++i] & 0x3FFu));
    } else {
      AppendCharacter(result, (unit & 0xF800) == 0xD800 ? kReplacement : unit);
    }
  }
  return result;
}

std::string TextFromHost(const char16_t* text) { return text ? TextFromUtf16(text) : std::string(); }

size_t TextLength(std::string_view text) {
  size_t length = 0;
  ForEachUnit(text, [&](char16_t) { ++length; });
  return length;
}

std::string TextLeft(std::string_view text, size_t count) {
  std::string_view rest = text;
  while (!rest.empty()) {
    std::string_view next = rest;
    const size_t units = TakeCharacter(next) < 0x10000 ? 1 : 2;
    if (units > count) break;
    count -= units;
    rest = next;
  }
  return std::string(text.substr(0, text.size() - rest.size()));
}

uint32_t StringCharSum(std::string_view text) {
  uint32_t sum = 0;
  ForEachUnit(text, [&](char16_t unit) { sum += unit; });
  return sum;
}

std::string TextFromBytes(std::string_view bytes) {
  std::string text;
  text.reserve(bytes.size());
  for (const char byte : bytes) AppendCharacter(text, static_cast<unsigned char>(byte));
  return text;
}

std::string BytesFromText(std::string_view text, std::optional<char> replacement) {
  std::string bytes;
  bytes.reserve(text.size());
  ForEachUnit(text, [&](char16_t unit) {
    bytes += unit > 0xFF && replacement ? *replacement : static_cast<char>(unit);
  });
  return bytes;
}

std::string TextFromAnsi(std::string_view bytes) {
  std::string text;
  text.reserve(bytes.size());
  for (const char character : bytes) {
    const auto byte = static_cast<unsigned char>(character);
    AppendCharacter(text, byte >= 0x80 && byte < 0xA0 ? kAnsi80To9F[byte - 0x80] : byte);
  }
  return text;
}

std::string AnsiFromText(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  ForEachUnit(text, [&](char16_t unit) {
    if (unit < 0x80 || (unit >= 0xA0 && unit <= 0xFF)) {
      bytes += static_cast<char>(unit);
      return;
    }
    const auto found = std::ranges::find(kAnsi80To9F, unit);
    bytes += found == std::end(kAnsi80To9F) ? '?' : static_cast<char>(0x80 + (found - kAnsi80To9F));
  });
  return bytes;
}

std::string FoldToASCII(std::string_view text) {
  constexpr std::string_view letters =  // U+00A0 to U+017F
      " !c??Y|??Ca<?-R???23'u?.,1o>????AAAAAAACEEEEIIIIDNOOOOOxOUUUUYTsaaaaaaaceeeeiiiidnooooo?ouuuuyty"
      "AaAaAaCcCcCcCcDdDdEeEeEeEeEeGgGgGgGgHhHhIiIiIiIiIiIiJjKkkLlLlLlLlLlNnNnNnnNnOoOoOoOoRrRrRrSsSsSsSs"
      "TtTtTtUuUuUuUuUuUuWwYyYZzZzZzs";
  static_assert(letters.size() == 0x180 - 0xA0);
  constexpr std::u16string_view marks =
      u"\x2010\x2011\x2012\x2013\x2014\x2015\x2018\x2019\x201A\x201C\x201D\x201E\x2022\x2026\x2039\x203A";
  constexpr std::string_view plainMarks = "------'',\"\"\"..<>";
  static_assert(marks.size() == plainMarks.size());
  std::string folded;
  folded.reserve(text.size());
  ForEachUnit(text, [&](char16_t unit) {
    if (unit < 0x80) {
      folded += static_cast<char>(unit);
    } else if (unit >= 0xA0 && unit < 0x180) {
      folded += letters[unit - 0xA0];
    } else {
      const size_t mark = marks.find(unit);
      folded += mark == marks.npos ? '?' : plainMarks[mark];
    }
  });
  return folded;
}

std::string UpperCase(std::string_view text) { return MapCharacters(text, UpperLetter); }
std::string LowerCase(std::string_view text) { return MapCharacters(text, LowerLetter); }

bool SameText(std::string_view a, std::string_view b) {
  while (!a.empty() && !b.empty()) {
    if (UpperLetter(TakeCharacter(a)) != UpperLetter(TakeCharacter(b))) return false;
  }
  return a.empty() && b.empty();
}

int CompareOrdinal(std::string_view a, std::string_view b) {
  // UTF-8 sorts like UTF-16 but for the characters above U+FFFF, whose units come before U+E000.
  const auto rank = [](char character) {
    const auto byte = static_cast<unsigned char>(character);
    return byte == 0xEE || byte == 0xEF ? byte + 0x10 : +byte;
  };
  const auto [left, right] = std::ranges::mismatch(a, b);
  if (left == a.end() || right == b.end()) return (left != a.end()) - (right != b.end());
  return rank(*left) < rank(*right) ? -1 : 1;
}

std::string_view Trim(std::string_view text) {
  const auto isBlank = [](char character) { return static_cast<unsigned char>(character) <= ' '; };
  while (!text.empty() && isBlank(text.front())) text.remove_prefix(1);
  while (!text.empty() && isBlank(text.back())) text.remove_suffix(1);
  return text;
}

std::vector<std::string> SplitText(std::string_view text, char delimiter) {
  std::vector<std::string> parts;
  for (size_t end; (end = text.find(delimiter)) != text.npos; text.remove_prefix(end + 1)) {
    parts.emplace_back(text.substr(0, end));
  }
  parts.emplace_back(text);
  return parts;
}

std::string_view TakeField(std::string_view& text, char delimiter) {
  const std::string_view field = text.substr(0, text.find(delimiter));
  text.remove_prefix(std::min(text.size(), field.size() + 1));
  return field;
}

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to) {
  std::string result;
  for (size_t found; !from.empty() && (found = text.find(from)) != text.npos;
       text.remove_prefix(found + from.size())) {
    result.append(text.substr(0, found)).append(to);
  }
  return result.append(text);
}

std::optional<int32_t> TextToInt32(std::string_view text) { return TextToInteger<int32_t>(text); }
std::optional<int64_t> TextToInt64(std::string_view text) { return TextToInteger<int64_t>(text); }

}  // namespace kestro
