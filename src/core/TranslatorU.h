#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

// The texts that users read. They lie below resources/texts, a folder for each language with a table for each
// module.
namespace kestro {

enum class TKestroLanguage : uint8_t { PT_BR, EN_US, ES_ES };
std::string_view LanguageToCode(TKestroLanguage language);  // "pt-BR"

// The tables of one language, and the English ones for what it lacks. Never changes once it is made.
class TTranslator final {
 public:
  explicit TTranslator(TKestroLanguage language);

  TKestroLanguage Language() const { return m_Language; }
  // "DUMMY" for a key that no table has; that is logged and, when asked for, counted. Case does not matter.
  std::string Find(std::string_view module, std::string_view key, bool bErrorWindow) const;

  // The text in the language of the settings, which is settled at the first call of the process. May be
  // called from any thread.
  static std::string Translate(std::string_view module, std::string_view key, bool bErrorWindow = true);
  static TKestroLanguage CurrentLanguage();
  static TKestroLanguage GetLanguageFromRegistry();

 private:
  using TTexts = std::unordered_map<std::string, std::string>;  // by "module.key" in lower case
  static TTexts LoadLanguage(TKestroLanguage language);
  static const TTranslator& Global();

  TKestroLanguage m_Language;
  TTexts DictEN, DictOther;
};

}  // namespace kestro
