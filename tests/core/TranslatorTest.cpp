#include <gtest/gtest.h>

#include "core/TranslatorU.h"
#include "platform/Registry.h"

namespace kestro {
namespace {

TEST(Translator, FindsTextsInTheLanguageOrInEnglish) {
  const TTranslator english(TKestroLanguage::EN_US), spanish(TKestroLanguage::ES_ES);
  EXPECT_EQ(english.Find("RoteamentoUtilsU", "SignalWallet"), "Signal Wallet");
  EXPECT_EQ(spanish.Find("ROTEAMENTOUTILSU", "signalwallet"), "Cartera Señal");
  EXPECT_EQ(spanish.Find("WalletDataTypesU", "tr_wssUnknonwn"), "Unknown") << "the Spanish table lacks it";
  EXPECT_EQ(spanish.Find("WalletDataTypesU", "SignalWallet"), "DUMMY") << "of another module";
  EXPECT_NE(english.Find("RoteamentoConstantsU", "PositionHint").find("broker''s system."),
            std::string::npos);
}

TEST(Translator, TakesTheLanguageOfTheSettings) {
  using platform::RegistryKey;
  using platform::RegistryValue;
  const RegistryKey root("Software\\Brevanti\\KestroDLL\\1.0\\");
  const auto language = [&](const char* subkey, const char* name, RegistryValue value) {
    root.Subkey(subkey).Write(name, std::move(value));
    return TTranslator::GetLanguageFromRegistry();
  };
  EXPECT_EQ(TTranslator::GetLanguageFromRegistry(), TKestroLanguage::PT_BR);
  EXPECT_EQ(language("Default", "Language2", {.data = "258"}), TKestroLanguage::ES_ES)
      << "only the low byte counts";
  EXPECT_EQ(language("Preferences", "Language", {.data = "1"}), TKestroLanguage::EN_US);
  EXPECT_EQ(language("Preferences", "Language", {.data = "0"}), TKestroLanguage::PT_BR);
  EXPECT_EQ(language("Preferences", "Language", {.data = "7"}), TKestroLanguage::EN_US);
  EXPECT_EQ(language("Preferences", "Language", {.data = "none"}), TKestroLanguage::ES_ES);
  EXPECT_EQ(language("Preferences", "Language", {RegistryValue::Kind::Binary, "0"}), TKestroLanguage::EN_US);
}

}  // namespace
}  // namespace kestro
