#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

// Codes and their names. The names are data: log lines, files and user texts show them as they stand here.
//
// Where the names are the enumerators, the enumeration is the table:
//
//   KESTRO_CODES(TBookSide, Buy, Sell, Both = 254, None);
//   inline std::string BookSideToString(TBookSide side) { return CodeToName(side); }
//
// Other texts get a table with one row a code:
//
//   constexpr TCodeName kLoginTypes[] = {{0, "User Email"}, {1, "Document"}, {255, "Unknown"}};
//   std::string LoginTypeToString(uint8_t type) { return CodeToName(kLoginTypes, type, ""); }
//
// Codes come from outside and may be none of the listed ones. The last argument says what these are called: a
// text of its own, kCodeNumber (the decimal number, unless told otherwise) or kLastCodeName.
namespace kestro {

struct TCodeName {
  int32_t nCode;
  std::string_view strName;
};

class TCodeFallback {
 public:
  enum class Kind : uint8_t { Text, Number, LastName };
  constexpr TCodeFallback(const char* text) : m_strText(text) {}  // NOLINT(google-explicit-constructor)
  constexpr explicit TCodeFallback(Kind kind) : m_Kind(kind) {}

  std::string NameOf(int32_t code, std::span<const TCodeName> names) const {
    if (m_Kind == Kind::Number) return std::to_string(code);
    return std::string(m_Kind == Kind::LastName ? names.back().strName : m_strText);
  }

 private:
  Kind m_Kind = Kind::Text;
  std::string_view m_strText;
};

inline constexpr TCodeFallback kCodeNumber{TCodeFallback::Kind::Number};
inline constexpr TCodeFallback kLastCodeName{TCodeFallback::Kind::LastName};

template <class Code>
concept EnumeratedCode = std::is_enum_v<Code>;
template <class Code>
concept AnyCode = sizeof(Code) <= 4 && (EnumeratedCode<Code> || std::integral<Code>);

template <AnyCode Code>
std::string CodeToName(std::span<const TCodeName> names, Code code, TCodeFallback fallback = kCodeNumber) {
  const auto number = static_cast<int32_t>(code);
  const auto row = std::ranges::find(names, number, &TCodeName::nCode);
  return row != names.end() ? std::string(row->strName) : fallback.NameOf(number, names);
}

// The code of a name, letter by letter; nothing for a name that the table does not list.
template <AnyCode Code>
std::optional<Code> NameToCode(std::span<const TCodeName> names, std::string_view name) {
  const auto row = std::ranges::find(names, name, &TCodeName::strName);
  if (row == names.end()) return std::nullopt;
  return static_cast<Code>(row->nCode);
}

namespace detail {

consteval std::string_view TrimBlanks(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

consteval int32_t ParseCode(std::string_view digits) {
  int32_t code = 0;
  for (const char digit : digits) {
    if (digit < '0' || digit > '9') throw "codes are decimal numbers";
    code = code * 10 + (digit - '0');
  }
  return digits.empty() ? throw "no code after the equals sign" : code;
}

consteval std::string_view CheckName(std::string_view name) {
  for (const char character : name) {
    const char letter = static_cast<char>(character | 0x20);
    if ((letter < 'a' || letter > 'z') && (character < '0' || character > '9') && character != '_') {
      throw "a name is no identifier";
    }
  }
  return name.empty() ? throw "no comma after the last code" : name;
}

// Reads the list of enumerators as it stands in the source: "Buy, Sell, Both = 254, None".
template <size_t Count>
consteval std::array<TCodeName, Count> ParseCodes(std::string_view list) {
  std::array<TCodeName, Count> names{};
  int32_t next = 0;
  for (TCodeName& name : names) {
    const std::string_view item = list.substr(0, list.find(','));
    list.remove_prefix(std::min(list.size(), item.size() + 1));
    const size_t equals = item.find('=');
    if (equals != item.npos) next = ParseCode(TrimBlanks(item.substr(equals + 1)));
    name = {next++, CheckName(TrimBlanks(item.substr(0, equals)))};
  }
  return names;
}

}  // namespace detail

// Stands in a namespace, never in a class. Codes are written as decimal numbers.
#define KESTRO_CODES(Type, ...) KESTRO_SIZED_CODES(uint8_t, Type, __VA_ARGS__)
// The same for those that need more than a byte.
#define KESTRO_SIZED_CODES(Size, Type, ...)                             \
  enum class Type : Size;                                               \
  constexpr std::string_view ListOfCodes(Type) { return #__VA_ARGS__; } \
  enum class Type : Size { __VA_ARGS__ }

template <class Code>
inline constexpr auto kCodeNames =
    detail::ParseCodes<1 + std::ranges::count(ListOfCodes(Code{}), ',')>(ListOfCodes(Code{}));

template <EnumeratedCode Code>
std::string CodeToName(Code code, TCodeFallback fallback = kCodeNumber) {
  return CodeToName(std::span<const TCodeName>(kCodeNames<Code>), code, fallback);
}

// For enumerators that carry a prefix which their names do not: csClosed is "Closed".
template <EnumeratedCode Code>
std::string CodeToShortName(Code code, std::string_view prefix, TCodeFallback fallback = kCodeNumber) {
  const std::string name = CodeToName(code, fallback);
  return name.starts_with(prefix) ? name.substr(prefix.size()) : name;
}

template <EnumeratedCode Code>
std::optional<Code> NameToCode(std::string_view name) {
  return NameToCode<Code>(std::span<const TCodeName>(kCodeNames<Code>), name);
}

}  // namespace kestro
