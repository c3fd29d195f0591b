#include "core/RegistryUtilsU.h"

#include "platform/Files.h"

namespace kestro {

const std::string& GetModuleFolder() { return platform::ModuleFolder(); }

TRegistryPaths BuildRegistryPaths(std::string_view hostFolder) {
  constexpr std::string_view kProduct = "TESSALDRO";
  constexpr std::string_view kSeparators = "/\\";
  const std::string_view folder = hostFolder.substr(0, hostFolder.find_last_not_of(kSeparators) + 1);
  const std::string_view name = folder.substr(folder.find_last_of(kSeparators) + 1);

  TRegistryPaths paths;
  paths.strProductName = name.starts_with("TESSALDRO_") ? name : kProduct;
  paths.strBaseKey = "Software\\Brevanti\\" + paths.strProductName + "\\1.0\\";
  paths.strUninstallKey =
      "Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\" + paths.strProductName + "\\";
  const std::string& base = paths.strBaseKey;
  paths.strMainFormKey = base + "MainForm\\";
  paths.strLayoutGraphicKey = base + "LayoutGraphic\\";
  paths.strMarketViewKey = base + "MarketView";
  paths.strUpdateKey = base + "update";
  paths.strImportKey = base + "Import";
  paths.strConsistencyKey = paths.strImportKey + "\\consistency2";
  paths.strDefaultKey = base + "Default";
  paths.strReplayKey = paths.strDefaultKey + "\\Replay\\";
  paths.strRoteamentoKey = base + "Roteamento\\";
  paths.strChartTradingSubkey = "ChartTrading\\";
  paths.strAlgoritmosKey = base + "Algoritmos\\";
  paths.strPreferencesKey = base + "Preferences\\";
  paths.strRoutingKey = base + "Routing\\";
  return paths;
}

const TRegistryPaths& RegistryPaths() {
  static const auto& paths = *new TRegistryPaths(BuildRegistryPaths(platform::HostExecutableFolder()));
  return paths;
}

const TFormatSettings& RegistryFormatSettings() {
  static const auto& settings = *new TFormatSettings;  // the defaults are the Brazilian ones
  return settings;
}

}  // namespace kestro
