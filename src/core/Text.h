#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

// Text is UTF-8 in std::string. Rules that count or cut characters mean UTF-16 units: they use the functions
// of this header, never size() or substr(), on anything that can hold an accent.
namespace kestro {

// A text that cannot be turned into what it should name.
class EConvertError : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

bool IsUtf8(std::string_view bytes);  // well-formed
// Ill-formed input becomes U+FFFD, one for each bad byte or lone surrogate.
std::u16string Utf16FromText(std::string_view text);
std::string TextFromUtf16(std::u16string_view text);
// A host's text; null counts as empty.
std::string TextFromHost(const char16_t* text);

size_t TextLength(std::string_view text);                   // in UTF-16 units
std::string TextLeft(std::string_view text, size_t count);  // the first `count` units; a pair is never cut
uint32_t StringCharSum(std::string_view text);              // sum of the UTF-16 units, wrapping

// One byte a character, 0 to 255, as most texts travel on the wire. Of a character above 255 only the low
// byte goes out, unless a replacement is given.
std::string TextFromBytes(std::string_view bytes);
std::string BytesFromText(std::string_view text, std::optional<char> replacement = std::nullopt);
// Windows-1252; characters it does not have become "?".
std::string TextFromAnsi(std::string_view bytes);
std::string AnsiFromText(std::string_view text);
// ASCII: Latin letters without their accents, the plain form of quotes, dashes and blanks, "?" for the rest.
std::string FoldToASCII(std::string_view text);

// Case rules of the simple Unicode mapping for Latin letters, whatever the locale.
std::string UpperCase(std::string_view text);
std::string LowerCase(std::string_view text);
bool SameText(std::string_view a, std::string_view b);       // ignores case
int CompareOrdinal(std::string_view a, std::string_view b);  // by UTF-16 units: -1, 0, 1

std::string_view Trim(std::string_view text);  // blanks and control characters at both ends
std::vector<std::string> SplitText(std::string_view text,
                                   char delimiter);  // "a,,b" gives three; "" gives one
// Takes off and returns what stands before the delimiter, which goes too; the whole text without one.
std::string_view TakeField(std::string_view& text, char delimiter);
std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to);

// Whole decimal numbers, with blanks in front allowed; nothing for any other text or outside the range.
std::optional<int32_t> TextToInt32(std::string_view text);
std::optional<int64_t> TextToInt64(std::string_view text);

}  // namespace kestro
