#pragma once

#include <string>
#include <string_view>

#include "core/TranslatorU.h"

// The texts beside the Zeredi figures, for programs that show them.
namespace kestro {

inline std::string ZerediText(std::string_view key) {
  return TTranslator::Translate("ZerediQuantSystemFormU", key);
}
// Of an axis: "Direction(X)".
inline std::string ZerediLegend(char axis) {
  return ZerediText(std::string("Legend") + axis) + "(" + axis + ")";
}
// Of a button, by the keys of its title and its body.
inline std::string ZerediHint(std::string_view title, std::string_view body) {
  return "#" + ZerediText(title) + "##" + ZerediText(body);
}

}  // namespace kestro
