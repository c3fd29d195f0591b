#include "core/Format.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cmath>
#include <memory>
#include <mutex>
#include <vector>

#include "core/NoDestroy.h"
#include "core/Text.h"

namespace kestro {
namespace {

// A number as its decimal digits: 0.DIGITS x 10^point.
struct Decimal {
  bool isNegative = false;
  std::string digits;  // without zeros at the front; none: zero
  int point = 0;
};

// The fewest digits that name exactly this number.
Decimal DecimalOf(double value) {
  if (value == 0) return {};
  char text[32];
  const char* end = std::to_chars(text, std::end(text), std::fabs(value), std::chars_format::scientific).ptr;
  const std::string_view scientific(text, end);
  const char* exponent = text + scientific.find('e');
  Decimal decimal;
  decimal.isNegative = value < 0;
  for (const char* digit = text; digit < exponent; ++digit) {
    if (*digit != '.') decimal.digits += *digit;
  }
  std::from_chars(exponent + (exponent[1] == '+' ? 2 : 1), end, decimal.point);
  ++decimal.point;
  return decimal;
}

Decimal DecimalOf(int64_t value, int decimals) {
  if (value == 0) return {};
  Decimal decimal;
  decimal.isNegative = value < 0;
  decimal.digits = std::to_string(value).substr(decimal.isNegative);
  decimal.point = static_cast<int>(decimal.digits.size()) - decimals;
  return decimal;
}

// Keeps that many digits and drops zeros at the end.
void RoundDigits(Decimal& decimal, int count) {
  std::string& digits = decimal.digits;
  if (count < static_cast<int>(digits.size())) {
    const bool isUp = count >= 0 && digits[count] >= '5';
    digits.resize(std::max(count, 0));
    if (isUp) {
      while (!digits.empty() && digits.back() == '9') digits.pop_back();
      if (digits.empty()) {
        digits = "1";
        ++decimal.point;
      } else {
        ++digits.back();
      }
    }
  }
  digits.erase(digits.find_last_not_of('0') + 1);
  if (digits.empty()) decimal = {};
}

std::string FixedText(Decimal decimal, int decimals, std::string_view thousandSeparator,
                      const TFormatSettings& settings) {
  RoundDigits(decimal, decimal.point + decimals);
  const auto digitAt = [&](int place) {  // counted from the decimal point
    const int index = decimal.point + place;
    return index >= 0 && index < static_cast<int>(decimal.digits.size()) ? decimal.digits[index] : '0';
  };
  std::string text = decimal.isNegative ? "-" : "";
  for (int left = std::max(decimal.point, 1); left > 0; --left) {
    text += digitAt(-left);
    if (left > 1 && left % 3 == 1) text += thousandSeparator;
  }
  if (decimals > 0) text += settings.DecimalSeparator;
  for (int place = 0; place < decimals; ++place) text += digitAt(place);
  return text;
}

std::string ZeroPadded(std::string digits, int width) {
  if (width > static_cast<int>(digits.size())) digits.insert(0, width - digits.size(), '0');
  return digits;
}

std::string ScientificText(Decimal decimal, int digitCount, const TFormatSettings& settings) {
  RoundDigits(decimal, digitCount);
  const int exponent = decimal.digits.empty() ? 0 : decimal.point - 1;
  decimal.point -= exponent;
  return FixedText(decimal, digitCount - 1, "", settings) + (exponent < 0 ? "E-" : "E+") +
         ZeroPadded(std::to_string(std::abs(exponent)), 3);
}

std::string ShortestText(Decimal decimal, int digitCount, const TFormatSettings& settings) {
  RoundDigits(decimal, digitCount);
  const bool isFixed = decimal.point >= -4 && decimal.point <= digitCount;
  const int exponent = isFixed ? 0 : decimal.point - 1;
  decimal.point -= exponent;
  const int decimals = std::max(static_cast<int>(decimal.digits.size()) - decimal.point, 0);
  return FixedText(decimal, decimals, "", settings) + (isFixed ? "" : "E" + std::to_string(exponent));
}

std::string AmountText(Decimal decimal, int decimals, const TFormatSettings& settings) {
  const std::string text = FixedText(decimal, decimals, settings.ThousandSeparator, settings);
  const bool isNegative = text.starts_with('-');
  return (isNegative ? "-" : "") + settings.CurrencyString + " " + text.substr(isNegative);
}

// Reads one format text from front to back.
class Formatter {
 public:
  Formatter(std::string_view format, std::span<const FormatArgument> arguments,
            const TFormatSettings& settings)
      : m_Format(format), m_Rest(format), m_Arguments(arguments), m_Settings(settings) {}

  std::string Run() {
    std::string text;
    for (size_t percent; (percent = m_Rest.find('%')) != m_Rest.npos;) {
      text += m_Rest.substr(0, percent);
      m_Rest.remove_prefix(percent + 1);
      if (TakeCharacter('%')) {
        text += '%';
      } else {
        AppendSpecifier(text);
      }
    }
    return text.append(m_Rest);
  }

 private:
  [[noreturn]] void Fail(const char* reason) const {
    throw EFormatError("Format '" + std::string(m_Format) + "' " + reason);
  }

  bool TakeCharacter(char character) {
    const bool isNext = m_Rest.starts_with(character);
    if (isNext) m_Rest.remove_prefix(1);
    return isNext;
  }

  const FormatArgument& NextArgument() {
    if (m_nNextArgument >= m_Arguments.size()) Fail("has no argument for each of its fields");
    return m_Arguments[m_nNextArgument++];
  }

  std::optional<int> TakeNumber() {
    if (TakeCharacter('*')) return CheckedWidth(Integer(NextArgument()));
    int64_t number = 0;
    const auto [end, error] = std::from_chars(m_Rest.data(), m_Rest.data() + m_Rest.size(), number);
    if (error == std::errc::result_out_of_range) return CheckedWidth(INT64_MAX);
    if (error != std::errc()) return std::nullopt;
    m_Rest.remove_prefix(end - m_Rest.data());
    return CheckedWidth(number);
  }

  int CheckedWidth(int64_t width) const {
    if (width < -kWidest || width > kWidest) Fail("has a field that is too wide");
    return static_cast<int>(width);
  }

  void AppendSpecifier(std::string& text) {
    std::optional<int> width;
    if (!m_Rest.starts_with('-')) {
      width = TakeNumber();
      if (TakeCharacter(':')) {
        m_nNextArgument = static_cast<size_t>(width.value_or(0));
        width.reset();
      }
    }
    const bool isLeft = !width && TakeCharacter('-');
    if (!width) width = TakeNumber();
    const std::optional<int> precision = TakeCharacter('.') ? TakeNumber().value_or(0) : std::optional<int>();
    if (m_Rest.empty()) Fail("ends within a field");
    const char type = m_Rest.front();
    m_Rest.remove_prefix(1);

    const std::string value = ValueText(type, precision);
    const size_t length = TextLength(value);
    const size_t wanted = static_cast<size_t>(std::max(width.value_or(0), 0));
    const std::string padding(wanted > length ? wanted - length : 0, ' ');
    text += isLeft ? value + padding : padding + value;
  }

  std::string ValueText(char type, std::optional<int> precision) {
    const FormatArgument& argument = NextArgument();
    switch (type | 0x20) {
      case 'd':
        if (const auto* number = std::get_if<uint64_t>(&argument))
          return WholeText(*number, false, precision);
        return WholeText(Magnitude(Integer(argument)), Integer(argument) < 0, precision);
      case 'u':
        return WholeText(static_cast<uint64_t>(Integer(argument)), false, precision);
      case 'x':
        return HexText(argument, precision.value_or(0));
      case 'p':
        return HexText(argument, 2 * sizeof(void*));
      case 's':
        if (const auto* value = std::get_if<std::string_view>(&argument)) {
          return precision ? TextLeft(*value, std::max(*precision, 0)) : std::string(*value);
        }
        Fail("meets an argument that is no text");
      default:
        return NumberText(type | 0x20, argument, precision);
    }
  }

  std::string NumberText(int type, const FormatArgument& argument, std::optional<int> precision) {
    if (const auto* number = std::get_if<double>(&argument); number && !std::isfinite(*number)) {
      return std::isnan(*number) ? "NAN" : *number < 0 ? "-INF" : "INF";
    }
    const Decimal decimal = ToDecimal(argument);
    const int decimals = std::max(precision.value_or(2), 0), digits = std::max(precision.value_or(15), 1);
    switch (type) {
      case 'f':
        return FixedText(decimal, decimals, "", m_Settings);
      case 'n':
        return FixedText(decimal, decimals, m_Settings.ThousandSeparator, m_Settings);
      case 'm':
        return AmountText(decimal, decimals, m_Settings);
      case 'e':
        return ScientificText(decimal, digits, m_Settings);
      case 'g':
        return ShortestText(decimal, digits, m_Settings);
      default:
        Fail("has a field of an unknown type");
    }
  }

  int64_t Integer(const FormatArgument& argument) const {
    if (const auto* number = std::get_if<int64_t>(&argument)) return *number;
    if (const auto* number = std::get_if<uint64_t>(&argument)) return static_cast<int64_t>(*number);
    Fail("meets an argument that is no whole number");
  }

  Decimal ToDecimal(const FormatArgument& argument) const {
    if (const auto* number = std::get_if<double>(&argument)) return DecimalOf(*number);
    if (const auto* amount = std::get_if<Currency>(&argument)) return DecimalOf(amount->raw, 4);
    return DecimalOf(Integer(argument), 0);
  }

  static uint64_t Magnitude(int64_t number) {
    return number < 0 ? 0 - static_cast<uint64_t>(number) : static_cast<uint64_t>(number);
  }

  static std::string WholeText(uint64_t magnitude, bool isNegative, std::optional<int> precision) {
    return (isNegative ? "-" : "") + ZeroPadded(std::to_string(magnitude), precision.value_or(0));
  }

  std::string HexText(const FormatArgument& argument, int digits) const {
    char text[16];
    const char* end = std::to_chars(text, std::end(text), static_cast<uint64_t>(Integer(argument)), 16).ptr;
    return ZeroPadded(UpperCase(std::string_view(text, end)), digits);
  }

  static constexpr int64_t kWidest = 1'000;
  const std::string_view m_Format;
  std::string_view m_Rest;
  const std::span<const FormatArgument> m_Arguments;
  const TFormatSettings& m_Settings;
  size_t m_nNextArgument = 0;
};

constinit std::mutex g_SettingsLock;
constinit NoDestroy<std::vector<std::unique_ptr<const TFormatSettings>>>
    g_KnownSettings;  // all that ever held
constinit std::atomic<const TFormatSettings*> g_Settings = nullptr;

}  // namespace

const TFormatSettings& FixedFormatSettings() {
  static const auto& settings = *new TFormatSettings;
  return settings;
}

const TFormatSettings& GetFormatSettings() {
  const TFormatSettings* settings = g_Settings;
  return settings ? *settings : FixedFormatSettings();
}

void SetFormatSettings(const TFormatSettings& settings) {
  std::lock_guard lock(g_SettingsLock);
  for (const auto& known : *g_KnownSettings) {
    if (*known == settings) {
      g_Settings = known.get();
      return;
    }
  }
  g_Settings = g_KnownSettings->emplace_back(std::make_unique<const TFormatSettings>(settings)).get();
}

const TFormatSettings& InvariantFormatSettings() {
  static const auto& settings = *new TFormatSettings{.DecimalSeparator = ".", .ThousandSeparator = ","};
  return settings;
}

std::string FormatArguments(std::string_view format, std::span<const FormatArgument> arguments,
                            const TFormatSettings& settings) {
  return Formatter(format, arguments, settings).Run();
}

std::string FloatToStr(double value, const TFormatSettings& settings) {
  const FormatArgument argument = value;
  return FormatArguments("%g", {&argument, 1}, settings);
}

std::optional<double> TryStrToFloat(std::string_view text, const TFormatSettings& settings) {
  std::string number(Trim(text));
  if (settings.DecimalSeparator != ".") {
    if (number.find('.') != number.npos) return std::nullopt;
    number = ReplaceAll(number, settings.DecimalSeparator, ".");
  }
  const char* start = number.data() + (number.starts_with('+') && !number.starts_with("+-"));
  double value = 0;
  const auto [end, error] = std::from_chars(start, number.data() + number.size(), value);
  if (error != std::errc() || end != number.data() + number.size() || !std::isfinite(value))
    return std::nullopt;
  return value;
}

}  // namespace kestro
