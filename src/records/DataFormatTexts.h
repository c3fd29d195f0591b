#pragma once

#include <string>
#include <string_view>

namespace kestro {

// The names and patterns that market-data texts are made of, by key.
// TODO read them from the translation tables, in the user's language.
std::string DataFormatText(std::string_view key);

}  // namespace kestro
