#pragma once

#include <string>
#include <string_view>

// Through this slot the user-interface components of programs built around the library get their texts
// without knowing the translator, which fills it with its first text.
namespace kestro {

using TComponentsTranslateHandler = std::string (*)(std::string_view module, std::string_view key,
                                                    bool bErrorWindow);
void SetComponentsTranslateHandler(TComponentsTranslateHandler handler);
std::string TranslateComponents(std::string_view module, std::string_view key, bool bErrorWindow = true);

}  // namespace kestro
