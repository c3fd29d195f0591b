/*
 * Turns format arguments into owned copies and back into views, so that a text can be formatted
 * later than it was made, and takes format texts apart into their specifiers.
 */
#include "logging/FmtBlock.h"

#include <algorithm>
#include <iterator>

namespace kestro {

namespace {

template <class To, class Owned, class Given>
To Convert(const Given& argument) {
  return std::visit(
      [](const auto& value) -> To {
        // Texts go through Owned, which decides between a copy and a view; numbers pass unchanged.
        if constexpr (std::is_convertible_v<decltype(value), std::string_view>) {
          return Owned(value);
        } else {
          return value;
        }
      },
      argument);
}

}  // namespace

TVarRecByCopy CopyArgument(const FormatArgument& argument) {
  return Convert<TVarRecByCopy, std::string>(argument);
}

FormatArgument ViewArgument(const TVarRecByCopy& argument) {
  return Convert<FormatArgument, std::string_view>(argument);
}

std::string TFmtBlock::ToString() const {
  std::vector<FormatArgument> arguments;
  std::ranges::transform(arArgs, std::back_inserter(arguments), ViewArgument);
  return FormatArguments(strFmtText, arguments, GetFormatSettings());
}

TFmtBlock& TFmtBlock::operator+=(const TFmtBlock& other) {
  strFmtText += other.strFmtText;
  arArgs.insert(arArgs.end(), other.arArgs.begin(), other.arArgs.end());
  return *this;
}

// Traced with "%.2d of %*d": the text becomes "%s of %s", and the specifiers are "%.2d" with one
// argument and "%*d" with two. "%%" is copied whole and yields no specifier.
TFormat::TFormat(std::string_view fmtText) {
  constexpr std::string_view kConversions = "defgmnpsux";
  size_t start = 0;
  size_t argumentCount = 0;  // 0: outside a specifier
  for (size_t position = 0; position < fmtText.size(); ++position) {
    const char character = fmtText[position];
    // The count doubles as the state, so a second "%" sets it back to 0.
    if (character == '%') {  // the second of "%%" ends what the first began
      strFmtText += character;
      argumentCount = argumentCount == 0 ? 1 : 0;
      start = position;
    } else if (argumentCount == 0) {
      strFmtText += character;
    } else if (character == '*') {
      ++argumentCount;
    } else if (kConversions.find(character) != std::string_view::npos) {
      strFmtText += 's';
      arArgs.push_back({std::string(fmtText.substr(start, position + 1 - start)), argumentCount});
      argumentCount = 0;
    }
  }
}

}  // namespace kestro
