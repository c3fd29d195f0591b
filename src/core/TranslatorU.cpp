#include "core/TranslatorU.h"

#include <stdexcept>

#include "core/ComponentStatisticWriterU.h"
#include "core/Resources.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"
#include "platform/Registry.h"

namespace kestro {
namespace {

struct TLanguageName {
  std::string_view strPrefix, strCode;
};
constexpr TLanguageName kLanguages[] = {{"PT_BR_", "pt-BR"}, {"EN_US_", "en-US"}, {"ES_ES_", "es-ES"}};

// Fixed, unlike the key of the other settings: all hosts of a user share one language.
constexpr std::string_view kRegistryKey = "Software\\Brevanti\\KestroDLL\\1.0\\";

int32_t ReadNumber(std::string_view subkey, std::string_view name, int32_t value) {
  const auto stored = platform::RegistryKey(kRegistryKey).Subkey(subkey).Read(name);
  if (!stored) return value;
  if (stored->kind != platform::RegistryValue::Kind::Text)
    throw std::runtime_error("no text: " + std::string(name));
  return TextToInt32(stored->data).value_or(value);
}

std::string LookupKey(std::string_view module, std::string_view key) {
  return LowerCase(std::string(module) + "." + std::string(key));
}

}  // namespace

std::string_view LanguageToCode(TKestroLanguage language) {
  const auto index = static_cast<size_t>(language);
  return index < std::size(kLanguages) ? kLanguages[index].strCode : "UNKNOWN";
}

TTranslator::TTranslator(TKestroLanguage language)
    : m_Language(language),
      DictEN(LoadLanguage(TKestroLanguage::EN_US)),
      DictOther(language == TKestroLanguage::EN_US ? TTexts() : LoadLanguage(language)) {}

TTranslator::TTexts TTranslator::LoadLanguage(TKestroLanguage language) {
  TTexts texts;
  const std::string folder = "texts/" + std::string(kLanguages[static_cast<size_t>(language)].strPrefix);
  for (const TResource* table = kResources; !table->strName.empty(); ++table) {
    if (!table->strName.starts_with(folder)) continue;
    const std::string_view module = table->strName.substr(folder.size());
    for (const std::string& line : SplitText(table->strText, '\n')) {
      const std::string_view entry = Trim(line);
      const size_t quote = entry.find(",'");
      if (quote == entry.npos || quote < 3 || entry[1] != ',' || !entry.ends_with('\'')) continue;
      const std::string_view text = entry.substr(quote + 2, entry.size() - quote - 3);
      texts.try_emplace(LookupKey(module, entry.substr(2, quote - 2)), ReplaceAll(text, "\\n", "\r\n"));
    }
  }
  return texts;
}

std::string TTranslator::Find(std::string_view module, std::string_view key, bool bErrorWindow) const {
  const std::string lookupKey = LookupKey(module, key);
  const std::string where = lookupKey + " Lang=" + std::to_string(static_cast<int>(m_Language));
  const TTexts* texts = &DictEN;
  if (m_Language != TKestroLanguage::EN_US) {
    if (DictOther.contains(lookupKey)) {
      texts = &DictOther;
    } else {
      LogError("Translator.Translate: " + where);
    }
  }
  if (const auto text = texts->find(lookupKey); text != texts->end() && !text->second.empty())
    return text->second;
  LogError("Translator.Translate: FAILED " + where);
  if (bErrorWindow) {
    ComponentSendStatistic(TStatisticType::stTranslationFail, std::string(module) + "." + std::string(key));
  }
  return "DUMMY";
}

const TTranslator& TTranslator::Global() {
  static const TTranslator* const translator =
      new TTranslator(GetLanguageFromRegistry());  // outlives all threads
  return *translator;
}

TKestroLanguage TTranslator::GetLanguageFromRegistry() {
  int32_t language = 0;
  try {
    language = ReadNumber("Default", "Language2", 0) & 0xFF;
  } catch (const std::exception& error) {
    LogError("TTranslator Initialization error Path=" + std::string(kRegistryKey) +
             " RegObjectNil=False Error=" + error.what());
    return TKestroLanguage::PT_BR;
  }
  try {
    language = ReadNumber("Preferences", "Language", language);
  } catch (const std::exception& error) {
    TExceptionObject::SilentException(
        nullptr,
        std::string("TTranslator.GetLanguageFromRegistry: Exception lendo registro: ") + error.what());
    return TKestroLanguage::EN_US;
  }
  if (language >= 0 && language < static_cast<int32_t>(std::size(kLanguages))) {
    return static_cast<TKestroLanguage>(language);
  }
  LogError("TTranslator.GetLanguageFromRegistry: Idioma do registro fora do range (" +
           std::to_string(language) + ")");
  return TKestroLanguage::EN_US;
}

}  // namespace kestro
