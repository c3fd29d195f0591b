#pragma once

#include <string>
#include <string_view>

// Texts in the user's language that many parts of the library need.
namespace kestro {

std::string BoolToYesNo(bool value);

// For FormatDateTime(): the month comes first in US English, else the day.
std::string_view GetDateFormatText();
std::string_view GetDateTimeFormatText();

// What the addresses of help articles begin with, on the host of the setting "HelpHost". Empty while that
// names none: then there are no articles.
std::string HelpArticlesBaseURL();

// The name of an economic sector in the user's language. Exchanges send it in Portuguese, sometimes in
// English; a name that is not known stays as it is, and so do all for Spanish users. `bToPortuguese` asks for
// Portuguese whatever the language.
std::string TranslateSectorName(std::string_view name, bool bToPortuguese = false);

}  // namespace kestro
