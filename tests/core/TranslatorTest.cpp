#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "core/ComponentStatisticWriterU.h"
#include "core/RegistryUtilsU.h"
#include "core/Text.h"
#include "core/TranslateUtilsU.h"
#include "core/TranslatorU.h"

namespace kestro {
namespace {

constexpr char kKey[] = "Software\\Brevanti\\KestroDLL\\1.0\\";

std::vector<std::string>& Statistics() {
  static std::vector<std::string> statistics;
  return statistics;
}

TEST(TranslatorTest, FindsTextsByLanguage) {
  const TResource tables[] = {{"servers/ModuleU", "Key|no text|no text|no text\n"},
                              {"texts/ModuleU",
                               "# Key|Português|English|Español\n"
                               "Full|um|one\\nline|uno \n"
                               "\n"
                               "Blanks| um | one | uno |\n"
                               "English||only|\n"
                               "Short|um\n"
                               "Full|dois|two|dos\n"},
                              {}};
  const TTranslator portuguese(TKestroLanguage::PT_BR, tables);
  const TTranslator english(TKestroLanguage::EN_US, tables);
  const TTranslator spanish(TKestroLanguage::ES_ES, tables);
  SetComponentStatisticWriter(
      [](TStatisticType type, std::string_view message, std::string_view, std::string_view) {
        EXPECT_EQ(type, TStatisticType::stTranslationFail);
        Statistics().emplace_back(message);
      });

  EXPECT_EQ(english.Find("MODULEu", "fULL"), "one\r\nline");
  EXPECT_EQ(portuguese.Find("ModuleU", "Full"), "um");
  EXPECT_EQ(spanish.Find("ModuleU", "Full"), "uno ");
  EXPECT_EQ(spanish.Find("ModuleU", "Blanks"), " uno ");
  EXPECT_EQ(spanish.Find("ModuleU", "English"), "only");
  EXPECT_TRUE(Statistics().empty());

  EXPECT_EQ(english.Find("ModuleU", "Short"), "DUMMY");
  EXPECT_EQ(spanish.Find("ModuleU", "Key"), "DUMMY");
  EXPECT_EQ(spanish.Find("OtherU", "Full", false), "DUMMY");
  EXPECT_EQ(Statistics(), (std::vector<std::string>{"ModuleU.Short", "ModuleU.Key"}));
  SetComponentStatisticWriter(nullptr);
}

// A key that stands twice hides a text, and one without its text shows "DUMMY" or fills the log.
TEST(TranslatorTest, TheTablesAreInOrder) {
  std::set<std::string> keys;
  for (const TResource* table = kResources; !table->strName.empty(); ++table) {
    if (!table->strName.starts_with("texts/")) continue;
    for (const std::string& line : SplitText(table->strText, '\n')) {
      if (line.empty() || line.starts_with('#')) continue;
      const std::string place = std::string(table->strName) + ": " + line;
      std::vector<std::string> fields = SplitText(line, '|');
      if (fields.size() == 5 && fields[4].empty()) fields.pop_back();
      EXPECT_TRUE(fields.size() == 3 || fields.size() == 4)
          << place << "\nis not: Key|Português|English|Español";
      EXPECT_EQ(std::ranges::count(fields, ""), 0) << place;
      EXPECT_TRUE(keys.insert(LowerCase(std::string(table->strName) + "." + fields[0])).second) << place;
    }
  }
  EXPECT_FALSE(keys.empty());
}

TEST(TranslatorTest, TheSettingsNameTheLanguage) {
  using enum TKestroLanguage;
  const RegistryKey preferences = RegistryKey(kKey).Subkey("Preferences");
  const RegistryKey defaults = RegistryKey(kKey).Subkey("Default");
  struct {
    const char *chosen, *standard;  // null: no such value
    TKestroLanguage language;
  } const kCases[] = {{nullptr, nullptr, PT_BR}, {"0", "1", PT_BR},     {"1", nullptr, EN_US},
                      {"2", "0", ES_ES},         {"7", "0", EN_US},     {nullptr, "2", ES_ES},
                      {nullptr, "258", ES_ES},   {nullptr, "7", EN_US}, {"x", "2", ES_ES},
                      {"-1", nullptr, EN_US}};
  for (const auto& [chosen, standard, language] : kCases) {
    preferences.DeleteValue("Language");
    defaults.DeleteValue("Language2");
    if (chosen) RegWriteString(preferences, "Language", chosen);
    if (standard) RegWriteString(defaults, "Language2", standard);
    EXPECT_EQ(TTranslator::GetLanguageFromRegistry(), language)
        << (chosen ? chosen : "-") << " " << (standard ? standard : "-");
  }
  const platform::RegistryValue binary{platform::RegistryValue::Kind::Binary, "2"};
  preferences.Write("Language", binary);
  EXPECT_EQ(TTranslator::GetLanguageFromRegistry(), EN_US);
  defaults.Write("Language2", binary);
  EXPECT_EQ(TTranslator::GetLanguageFromRegistry(), PT_BR);
  defaults.DeleteValue("Language2");
  preferences.DeleteValue("Language");
}

TEST(TranslateUtilsTest, TranslatesSectorNames) {
  RegWriteInteger(RegistryKey(kKey).Subkey("Preferences"), "Language", 1);
  struct {
    const char *name, *english, *portuguese;
  } const kCases[] = {
      {"Bancos", "Banks", "Bancos"},
      {"Setor: Exploração, Refino e Distribuição (B3)", "Exploration, Refining and Distribution",
       "Setor: Exploração, Refino e Distribuição (B3)"},
      {"Financial", "Financial", "Financeiro"},
      {"Wireless Communications", "Wireless Communications", "Telefonia móvel"},
      {"Telefonia Móvel", "Wireless Communications", "Telefonia Móvel"},
      {"Diversified Retailers", "Diversified Retailers", "Produtos Diversos"},
      {"Xyz", "Xyz", "Xyz"},
      {"", "", ""},
  };
  for (const auto& [name, english, portuguese] : kCases) {
    EXPECT_EQ(TranslateSectorName(name), english);
    EXPECT_EQ(TranslateSectorName(name, true), portuguese);
  }
}

}  // namespace
}  // namespace kestro
