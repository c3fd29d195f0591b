#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

// The texts that users read, by module and key. Their tables are the files of resources/texts, one for each
// language and module, with lines like
//
//   0,SignalWallet,'Signal Wallet'
//
// The digit says how far a translation has got and is not used here; "\n" stands for a line break.
namespace kestro {

enum class TKestroLanguage : uint8_t { PT_BR, EN_US, ES_ES };
std::string_view LanguageToCode(TKestroLanguage language);  // "pt-BR"

// The texts of one language, and the English ones for those that it lacks.
class TTranslator final {
 public:
  explicit TTranslator(TKestroLanguage language);

  TKestroLanguage Language() const { return m_Language; }
  // Upper and lower case do not matter. "DUMMY" for a key that no table has: that is logged and, with
  // `bErrorWindow`, counted.
  std::string Find(std::string_view module, std::string_view key, bool bErrorWindow = true) const;

  // The same in the user's language, which the settings say at the first call of the process. From any
  // thread.
  static std::string Translate(std::string_view module, std::string_view key, bool bErrorWindow = true) {
    return Global().Find(module, key, bErrorWindow);
  }
  static TKestroLanguage CurrentLanguage() { return Global().Language(); }
  static TKestroLanguage GetLanguageFromRegistry();

 private:
  using TTexts = std::unordered_map<std::string, std::string>;  // by "module.key" in lower case
  static TTexts LoadLanguage(TKestroLanguage language);
  static const TTranslator& Global();

  const TKestroLanguage m_Language;
  const TTexts DictEN, DictOther;
};

}  // namespace kestro
