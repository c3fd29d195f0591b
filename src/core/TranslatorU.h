#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/Resources.h"

// The texts that users read, by module and key. They lie in resources/texts/, one file for each module:
//
//   # Key|Português|English|Español
//   Days|Dia(s)|Day(s)|Día(s)
//
// Blanks count; one more "|" may end a line, to show those at its end. "\n" stands for a line break. What
// Spanish lacks is read in English, but logged at each use.
namespace kestro {

enum class TKestroLanguage : uint8_t { PT_BR, EN_US, ES_ES };
std::string_view LanguageToCode(TKestroLanguage language);  // "pt-BR"
std::string_view LanguageName(TKestroLanguage language);    // in itself: "Português (Brasil)"

class TTranslator final {
 public:
  // The tables must outlive the translator.
  explicit TTranslator(TKestroLanguage language, const TResource* tables = kResources);

  TKestroLanguage Language() const { return m_Language; }
  // Case does not matter. The English text when the language lacks it, "DUMMY" when both do. The latter is
  // also counted in the usage statistics if asked for.
  std::string Find(std::string_view module, std::string_view key, bool bErrorWindow = true) const;

  // The same in the language of the settings as they were at the first call. From any thread.
  static std::string Translate(std::string_view module, std::string_view key, bool bErrorWindow = true) {
    return Global().Find(module, key, bErrorWindow);
  }
  static TKestroLanguage CurrentLanguage() { return Global().Language(); }
  static TKestroLanguage GetLanguageFromRegistry();

  // The setting "FirstSyncLanguage" beside the language; true until it is set.
  static bool FirstSync();
  static void SetFirstSync(bool value);

 private:
  using TTexts = std::array<std::string_view, 3>;  // by language

  static const TTranslator& Global();
  void AddTable(std::string_view module, std::string_view table);

  TKestroLanguage m_Language;
  std::unordered_map<std::string, TTexts> m_dctTexts;  // by "module.key" in lower case
};

}  // namespace kestro
