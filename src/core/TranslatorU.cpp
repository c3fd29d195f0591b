/*
 * Looks up user texts by module and key in the language that the registry names. The constructor
 * reads the resource tables into one map, whose texts still point into those tables, and Find()
 * falls back from the chosen language to English and then to a fixed word. The static calls go
 * through Global(), which makes one shared translator at the first use and keeps it for the rest
 * of the process. A language changed in the registry later therefore does not reach it.
 */
#include "core/TranslatorU.h"

#include <atomic>
#include <iterator>
#include <memory>
#include <stdexcept>
#include <utility>

#include "core/BrevantiComponentsTranslateUtilsU.h"
#include "core/ComponentStatisticWriterU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "logging/ExceptionObjectU.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

// One for all hosts, unlike the settings of RegistryPaths().
constexpr std::string_view kTranslatorKey = "Software\\Brevanti\\KestroDLL\\1.0\\";

// Set once by Global() and not deleted here, so references to the translator stay valid on all
// threads.
constinit std::atomic<const TTranslator*> g_Translator = nullptr;
constinit std::atomic<bool> g_bLanguageReported = false;

// A missing value, or a text that is no number, gives `absent`. A value of another kind throws,
// and GetLanguageFromRegistry() turns that into a report and a fixed language.
int32_t ReadLanguageNumber(std::string_view section, std::string_view name, int32_t absent) {
  const auto value = RegistryKey(kTranslatorKey).Subkey(section).Read(name);
  if (!value) return absent;
  if (value->kind != platform::RegistryValue::Kind::Text) throw std::runtime_error("Invalid data type");
  return TextToInt32(value->data).value_or(absent);
}

// AddTable() and Find() must both build their keys here, or texts would not be found when the case
// differs.
std::string EntryName(std::string_view module, std::string_view key) {
  return LowerCase(module) + "." + LowerCase(key);
}

}  // namespace

std::string_view LanguageToCode(TKestroLanguage language) {
  constexpr std::string_view kCodes[] = {"pt-BR", "en-US", "es-ES"};
  // The codes follow the order of TKestroLanguage. A new language needs an entry here, in
  // LanguageName() and in TTexts.
  const auto index = static_cast<size_t>(language);
  return index < std::size(kCodes) ? kCodes[index] : "UNKNOWN";
}

std::string_view LanguageName(TKestroLanguage language) {
  constexpr std::string_view kNames[] = {"Português (Brasil)", "English (United States)", "Español (España)"};
  const auto index = static_cast<size_t>(language);
  return index < std::size(kNames) ? kNames[index] : std::string_view();
}

TTranslator::TTranslator(TKestroLanguage language, const TResource* tables) : m_Language(language) {
  constexpr std::string_view kFolder = "texts/";
  // An entry with an empty name ends the tables, so an array without one would be read past its
  // end.
  for (; !tables->strName.empty(); ++tables) {
    if (tables->strName.starts_with(kFolder))
      AddTable(tables->strName.substr(kFolder.size()), tables->strText);
  }
}

void TTranslator::AddTable(std::string_view module, std::string_view table) {
  while (!table.empty()) {
    std::string_view line = TakeField(table, '\n');
    if (line.empty() || line.starts_with('#')) continue;
    std::string entry = EntryName(module, TakeField(line, '|'));
    TTexts texts;
    // Takes the columns in the order of TKestroLanguage. "Days|Dia(s)|Day(s)|Día(s)" fills slots 0
    // to 2, and a text left empty counts as missing in Find().
    for (std::string_view& text : texts) text = TakeField(line, '|');
    m_dctTexts.emplace(std::move(entry), texts);  // of two alike the first holds
  }
}

std::string TTranslator::Find(std::string_view module, std::string_view key, bool bErrorWindow) const {
  const std::string entry = EntryName(module, key);
  const auto found = m_dctTexts.find(entry);
  // An unknown key gives three empty texts and so takes the same path as a key without
  // translations.
  const TTexts texts = found != m_dctTexts.end() ? found->second : TTexts();
  const auto logMissing = [&](std::string_view prefix) {
    LogError(std::string(prefix) + entry + " Lang=" + std::to_string(static_cast<int>(m_Language)));
  };

  std::string_view text = texts[static_cast<size_t>(m_Language)];
  // In English there is nothing to fall back to, so a missing text is logged just once, as FAILED.
  // In the other languages both lines appear if English lacks it too.
  if (text.empty() && m_Language != TKestroLanguage::EN_US) {
    logMissing("Translator.Translate: ");
    text = texts[static_cast<size_t>(TKestroLanguage::EN_US)];
  }
  if (!text.empty()) return ReplaceAll(text, "\\n", "\r\n");

  logMissing("Translator.Translate: FAILED ");
  if (bErrorWindow)
    ComponentSendStatistic(TStatisticType::stTranslationFail, std::string(module) + "." + std::string(key));
  return "DUMMY";
}

// Two threads may both make it, and one of them throws its own away. A lock would not do: what fails here is
// reported, and reports name the language.
const TTranslator& TTranslator::Global() {
  if (const TTranslator* translator = g_Translator) return *translator;
  auto made = std::make_unique<const TTranslator>(GetLanguageFromRegistry());
  const TTranslator* first = nullptr;
  // The loser finds the winner's translator in `first` and returns that, while `made` deletes its
  // own. The handler is set after the exchange, so calls through it find the translator in place.
  if (!g_Translator.compare_exchange_strong(first, made.get())) return *first;
  SetComponentsTranslateHandler(&Translate);
  return *made.release();
}

bool TTranslator::FirstSync() { return RegReadBoolDefault(kTranslatorKey, "FirstSyncLanguage", true); }
void TTranslator::SetFirstSync(bool value) { RegWriteBool(kTranslatorKey, "FirstSyncLanguage", value); }

TKestroLanguage TTranslator::GetLanguageFromRegistry() {
  int32_t language = 0;
  try {
    // Just the low byte counts, so 258 is read as 2. If this read fails, the language is
    // Portuguese and "Preferences" is not consulted.
    language = static_cast<uint8_t>(ReadLanguageNumber("Default", "Language2", 0));
  } catch (const std::exception& error) {
    LogError("TTranslator Initialization error Path=" + std::string(kTranslatorKey) +
             " RegObjectNil=False Error=" + error.what());
    return TKestroLanguage::PT_BR;
  }
  try {
    // The user's choice goes before the default, which is used where the choice is missing or no
    // number. With neither, 0 gives PT_BR.
    language = ReadLanguageNumber("Preferences", "Language", language);
    if (language >= 0 && language <= 2) return static_cast<TKestroLanguage>(language);
    // The flag is raised before the report goes out. If reporting asks for the language and comes
    // back here, the second pass reports nothing and returns English, which ends the recursion.
    if (!g_bLanguageReported.exchange(true)) {
      LogError("TTranslator.GetLanguageFromRegistry: Idioma do registro fora do range (" +
               std::to_string(language) + ")");
    }
  } catch (const std::exception& error) {
    if (!g_bLanguageReported.exchange(true)) {
      TExceptionObject::SilentException(
          nullptr,
          std::string("TTranslator.GetLanguageFromRegistry: Exception lendo registro: ") + error.what());
    }
  }
  return TKestroLanguage::EN_US;
}

}  // namespace kestro
