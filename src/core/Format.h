#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>

#include "core/Currency.h"

namespace kestro {

// How numbers, dates and amounts are written and read.
struct TFormatSettings {
  std::string DecimalSeparator = ",";
  std::string ThousandSeparator = ".";
  std::string DateSeparator = "/";
  std::string TimeSeparator = ":";
  std::string ShortDateFormat = "dd/mm/yyyy";
  std::string LongTimeFormat = "hh:mm:ss";
  std::string CurrencyString = "R$";

  bool operator==(const TFormatSettings&) const = default;
};

// The process-wide settings. Texts for log and user follow them; what hosts, files and servers exchange does
// not: it uses settings of its own. The reference stays valid and unchanged, also after a later change.
const TFormatSettings& GetFormatSettings();
void SetFormatSettings(const TFormatSettings& settings);
// The defaults above, whatever the language: for hosts, files and stored settings.
const TFormatSettings& FixedFormatSettings();
const TFormatSettings& InvariantFormatSettings();  // "." for decimals, "," for thousands

// One argument of a format text. Refers to texts, does not own them.
using FormatArgument = std::variant<int64_t, uint64_t, double, Currency, std::string_view>;

class EFormatError : public std::runtime_error {
  using std::runtime_error::runtime_error;
};

// The system's own format texts: %[index:][-][width][.precision]type with the types
//   d u  whole number (a precision fills up with zeros)      x  upper-case hexadecimal
//   s    text (a precision cuts it)                          m  amount of money
//   f n  fixed point, n with thousands (2 decimals unless given)   e g  scientific, shortest
//   p    address
// "%%" is a percent sign; a "*" for width or precision takes it from the arguments. The last digit is rounded
// as people do it, halves away from zero. Whole numbers serve as numbers and amounts too. Any other argument
// of the wrong kind, a missing one or an unknown type throws EFormatError. Texts that come from a table or a
// file go through here and never through printf or fmt.
std::string FormatArguments(std::string_view format, std::span<const FormatArgument> arguments,
                            const TFormatSettings& settings);

namespace detail {
template <class T>
FormatArgument ToFormatArgument(const T& value) {
  if constexpr (std::is_same_v<T, Currency>) {
    return value;
  } else if constexpr (std::is_enum_v<T>) {
    return ToFormatArgument(static_cast<std::underlying_type_t<T>>(value));
  } else if constexpr (std::is_same_v<T, char>) {
    return std::string_view(&value, 1);
  } else if constexpr (std::is_floating_point_v<T>) {
    return static_cast<double>(value);
  } else if constexpr (std::unsigned_integral<T>) {
    return static_cast<uint64_t>(value);
  } else if constexpr (std::signed_integral<T>) {
    return static_cast<int64_t>(value);
  } else {
    return std::string_view(value);
  }
}
}  // namespace detail

template <class... Arguments>
std::string Format(std::string_view format, const Arguments&... arguments) {
  const FormatArgument list[] = {detail::ToFormatArgument(arguments)..., FormatArgument{}};
  return FormatArguments(format, std::span(list, sizeof...(arguments)), GetFormatSettings());
}

// The shortest text of a number, of 15 digits at most: "0.1", "-12", "1E20".
std::string FloatToStr(double value, const TFormatSettings& settings = GetFormatSettings());
// The reverse, blanks around the number allowed, thousand separators not.
std::optional<double> TryStrToFloat(std::string_view text,
                                    const TFormatSettings& settings = GetFormatSettings());

}  // namespace kestro
