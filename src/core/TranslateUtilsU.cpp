#include "core/TranslateUtilsU.h"

#include "core/RegistryUtilsU.h"
#include "core/Resources.h"
#include "core/Text.h"
#include "core/TranslatorU.h"

namespace kestro {
namespace {

bool IsEnglish() { return TTranslator::CurrentLanguage() == TKestroLanguage::EN_US; }

// Each line of the table is a part of the names it stands for, "|" and their translation. The first one that
// fits holds, so that "Gás" is found after "Petróleo, Gás e Biocombustíveis".
std::string FindSectorName(std::string_view table, std::string_view name) {
  while (!table.empty()) {
    std::string_view line = TakeField(table, '\n');
    if (name.find(TakeField(line, '|')) != name.npos) return std::string(line);
  }
  return std::string(name);
}

}  // namespace

std::string BoolToYesNo(bool value) { return TTranslator::Translate("QuorvUtils", value ? "Yes" : "No"); }

std::string_view GetDateFormatText() { return IsEnglish() ? "MM/dd/yyyy" : "dd/MM/yyyy"; }
std::string_view GetDateTimeFormatText() { return IsEnglish() ? "mm/dd/yyyy hh:nn" : "dd/mm/yyyy hh:nn"; }

std::string HelpArticlesBaseURL() {
  const std::string host = RegReadStringPath(RegistryPaths().strPreferencesKey, "HelpHost", "");
  return host.empty() ? "" : "https://" + host + "/hc/pt-br/articles/";
}

std::string TranslateSectorName(std::string_view name, bool bToPortuguese) {
  if (name.empty()) return {};
  if (bToPortuguese || TTranslator::CurrentLanguage() == TKestroLanguage::PT_BR)
    return FindSectorName(GetResource("sectors/EnglishToPortuguese"), name);
  if (IsEnglish()) return FindSectorName(GetResource("sectors/PortugueseToEnglish"), name);
  return std::string(name);
}

}  // namespace kestro
