#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "core/Currency.h"
#include "core/Format.h"

namespace kestro {

// One argument of a format text, held by value.
using TVarRecByCopy = std::variant<int64_t, uint64_t, double, Currency, std::string>;
TVarRecByCopy CopyArgument(const FormatArgument& argument);
FormatArgument ViewArgument(const TVarRecByCopy& argument);  // refers to the text of a text argument

// A format text (see core/Format.h) with copies of its arguments. Whoever writes it out formats it, not its
// maker.
struct TFmtBlock {
  std::string strFmtText;
  std::vector<TVarRecByCopy> arArgs;

  TFmtBlock() = default;
  // A text alone converts by itself.
  template <std::convertible_to<std::string_view> Text, class... Arguments>
  explicit(sizeof...(Arguments) > 0) TFmtBlock(const Text& fmtText, const Arguments&... arguments)
      : strFmtText(std::string_view(fmtText)) {
    arArgs.reserve(sizeof...(arguments));
    (arArgs.push_back(CopyArgument(detail::ToFormatArgument(arguments))), ...);
  }

  std::string ToString() const;  // the formatted text

  // Joins the texts and the arguments.
  TFmtBlock& operator+=(const TFmtBlock& other);
  friend TFmtBlock operator+(TFmtBlock left, const TFmtBlock& right) { return std::move(left += right); }
};

// One specifier of a format text: "%.2d", "%*d".
struct TFormatArg {
  std::string strFmtText;
  size_t nArgCount = 1;  // one more for each "*"
};

// A format text taken apart: the text with every specifier reduced to "%s", and the specifiers in order.
struct TFormat {
  std::string strFmtText;
  std::vector<TFormatArg> arArgs;

  explicit TFormat(std::string_view fmtText);
};

}  // namespace kestro
