#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// Small text helpers on top of core/Text.h.
namespace kestro {

// Texts in byte buffers. A range that reaches beyond the buffer, or bytes that are no UTF-8, throw
// EConvertError.
std::string ReadUTF8FromBuffer(std::string_view buffer, size_t offset, size_t count);
std::string SetStringFromBytes(std::string_view buffer, size_t count);  // one byte a character
// From the first to the last byte, both included, without blanks at both ends.
std::string TrimmedStringFromBytes(std::string_view buffer, size_t first, size_t last);
// Writes as much of the text as fits behind the offset and returns that number of bytes.
size_t WriteUTF8ToBuffer(std::string_view text, std::span<char> buffer, size_t offset);

std::string StringArrayToText(std::span<const std::string> items, bool bQuote);  // "[a, b]"
std::string JoinIntegers(std::span<const int32_t> numbers, char separator);
// The name without its folder, cut before the extension so that it has `width` characters.
std::string ShortenFileName(std::string_view fileName, int32_t width);
// The text of an account or user as a file or a settings key may be named: letters, digits, "-", "_" and, but
// at the start, "." stay; every other byte becomes "%" and two digits.
std::string NameForStorage(std::string_view id);
bool IsValidTickerText(std::string_view ticker, char exchange);

// For documents that machines read: "." for decimals.
std::string InvariantFloatToStr(double value);
std::string InvariantFloatToStrF(double value, int32_t decimals);
// Whether the text may stand in a JSON document as a number. Exponents are not used here.
bool IsJSONNumberText(std::string_view text);
// The text, reduced to ASCII and trimmed, as it stands between the quotes of a JSON document.
std::string EscapeJSONText(std::string_view text);

}  // namespace kestro
