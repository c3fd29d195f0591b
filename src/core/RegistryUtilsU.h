#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/Format.h"
#include "platform/Registry.h"

// The library's settings and its folder. Nothing here throws: a read that fails gives the default, a write
// that fails is lost.
namespace kestro {

// The library's data folder, with "/" at its end.
const std::string& GetModuleFolder();

// Where the settings of each area lie. Hosts in folders named "TESSALDRO_..." have settings of their own.
struct TRegistryPaths {
  std::string strProductName;
  std::string strBaseKey;
  std::string strUninstallKey;
  std::string strMainFormKey;
  std::string strLayoutGraphicKey;
  std::string strMarketViewKey;
  std::string strUpdateKey;
  std::string strImportKey;
  std::string strConsistencyKey;
  std::string strDefaultKey;
  std::string strReplayKey;
  std::string strRoteamentoKey;
  std::string strChartTradingSubkey;  // below the routing key
  std::string strAlgoritmosKey;
  std::string strPreferencesKey;
  std::string strRoutingKey;
};
const TRegistryPaths& RegistryPaths();
TRegistryPaths BuildRegistryPaths(std::string_view hostFolder);

// Numbers and dates inside setting texts, whatever the user's language.
const TFormatSettings& RegistryFormatSettings();

using platform::RegistryKey;

// A section is a key below the given one.
bool RegistryEntryExists(const RegistryKey& key, std::string_view ident = {});
bool RegistryEntryExists(const RegistryKey& key, std::string_view section, std::string_view ident);

// Booleans and integers are stored as decimal text. A value that is missing or of another kind is written
// with the default; one that is text but no number gives the default and stays.
bool RegReadBoolDefault(const RegistryKey& key, std::string_view ident, bool value,
                        std::string_view section = {});
int32_t RegReadIntegerDefault(const RegistryKey& key, std::string_view ident, int32_t value,
                              std::string_view section = {});
std::string RegReadStringDefault(const RegistryKey& key, std::string_view ident, std::string_view value,
                                 std::string_view section = {});
void RegWriteBool(const RegistryKey& key, std::string_view ident, bool value, std::string_view section = {});
void RegWriteInteger(const RegistryKey& key, std::string_view ident, int32_t value,
                     std::string_view section = {});
void RegWriteString(const RegistryKey& key, std::string_view ident, std::string_view value,
                    std::string_view section = {});

// Doubles and date-times are stored as their 8 bytes, under prefix + name.
double RegReadDoubleDefault(const RegistryKey& key, std::string_view name, double value,
                            std::string_view prefix = {});
void RegWriteDouble(const RegistryKey& key, std::string_view name, double value,
                    std::string_view prefix = {});

std::string RegReadBytes(const RegistryKey& key, std::string_view name);  // empty when missing
void RegWriteBytes(const RegistryKey& key, std::string_view name,
                   std::string_view bytes);  // none: deletes the value
void DeleteRegistryValue(const RegistryKey& key, std::string_view name);
std::vector<std::string> RegReadSubkeys(const RegistryKey& key);  // names, sorted as text

inline int32_t RegReadIntegerPath(std::string_view path, std::string_view ident, int32_t value) {
  return RegReadIntegerDefault(path, ident, value);
}
inline std::string RegReadStringPath(std::string_view path, std::string_view ident, std::string_view value) {
  return RegReadStringDefault(path, ident, value);
}
inline void RegWriteBoolPath(std::string_view path, std::string_view ident, bool value) {
  RegWriteBool(path, ident, value);
}
inline void RegWriteIntegerPath(std::string_view path, std::string_view ident, int32_t value) {
  RegWriteInteger(path, ident, value);
}
inline void RegWriteStringPath(std::string_view path, std::string_view ident, std::string_view value) {
  RegWriteString(path, ident, value);
}

// The number in a setting's text, where "." only groups digits; 0 when there is none.
double SettingToNumber(std::string_view text);
// Runs the change on the service thread, in order with earlier ones, for those who must not wait for the
// disk. Does nothing for an empty path.
void ChangeSettingsLater(std::string path, std::function<void(const RegistryKey&)> change);

// The key of an account's settings below a base key. Accounts "1234" and "1234-5" find each other's.
std::string ResolveAccountRegistryKey(std::string_view account, std::string_view base);
std::string ResolveAccountRegistryKeyAt(std::string_view account, std::string_view subPath,
                                        std::string_view base);

void IncrementLoginCount();
// By how many days the market-data server's clock is behind universal time.
double GetLumeranOffsetToLocalUTCReference();
// Has the asset's data loaded anew at the next start.
void WriteCorruptTicker(std::string_view assetKey);

std::string ZeroPadNumber(int32_t value, std::string_view suffix, int32_t width);

}  // namespace kestro
