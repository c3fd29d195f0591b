/*
 * Keeps the hours of the exchanges in the MarketHours2 folder, one .dat file for each, and clears
 * registry values whose names give no exchange. Loading takes the exchange from the file name
 * alone, so the content need not name it.
 */
#include "dataload/LoaderFilesU.h"

#include <string>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/RegistryUtilsU.h"
#include "platform/Files.h"
#include "reference/DataFileU.h"

namespace kestro {
namespace {

constexpr std::string_view kExtension = ".dat";

std::string Folder() { return GetModuleFolder() + "MarketHours2/"; }

}  // namespace

std::vector<TMarketHoursData> LoadMarketHoursFiles() {
  std::vector<TMarketHoursData> files;
  for (const std::string& name : platform::FindFiles(Folder(), "*.dat")) {
    // Cuts off the four characters of the extension, which the search pattern guarantees: "12.dat"
    // gives "12".
    const std::string_view code = std::string_view(name).substr(0, name.size() - kExtension.size());
    CallReported(nullptr, "LoadMarketHoursFiles: " + name + " Error=", [&] {
      files.push_back({StrToExchange(code), ReadDataFile(Folder() + name, true)});
    });
  }
  return files;
}

void SaveMarketHoursFile(uint8_t nExchange, std::string_view strData) {
  platform::CreateFolders(Folder());
  platform::WriteWholeFile(Folder() + std::to_string(nExchange) + std::string(kExtension), strData);
}

void CleanConsistencyRegistry() {
  CallReported(nullptr, "CleanConsistencyRegistry: ", [] {
    const RegistryKey key = RegistryPaths().strConsistencyKey;
    for (const std::string& name : key.ValueNames()) {
      // Both 0 and a blank count as no exchange.
      const uint8_t exchange = ParseAssetIdentifierKey(name).nBolsa;
      if (exchange == 0 || exchange == ' ') key.DeleteValue(name);
    }
  });
}

}  // namespace kestro
