#include "core/RegistryUtilsU.h"

#include <cstring>
#include <exception>
#include <optional>
#include <utility>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/Text.h"
#include "logging/LogU.h"
#include "platform/Files.h"
#include "platform/Thread.h"

namespace kestro {
namespace {

using platform::RegistryValue;
using Kind = RegistryValue::Kind;

RegistryValue NumberValue(int32_t value) { return {Kind::Text, std::to_string(value)}; }

RegistryValue DoubleValue(double value) {
  return {Kind::Binary, std::string(reinterpret_cast<const char*>(&value), sizeof value)};
}

std::optional<double> DoubleFrom(const RegistryValue& value) {
  if (value.kind != Kind::Binary || value.data.empty() || value.data.size() > sizeof(double))
    return std::nullopt;
  double number = 0;
  std::memcpy(&number, value.data.data(), value.data.size());
  return number;
}

template <class Action>
void IgnoreFailure(Action action) {
  try {
    action();
  } catch (const std::exception&) {
  }
}

void LogFailedSearch(const std::exception& error) {
  LogError(std::string("KestroConfigUtils.RegistryEntryExists Exception Error=") + error.what());
}

// The value as `decode` understands it. One that is missing, or that `decode` refuses, is written with the
// default. A store that fails is another matter: the user's value may be there all the same, so it is left
// alone.
template <class T, class Decode>
T ReadDefault(const RegistryKey& key, std::string_view ident, T value, const RegistryValue& stored,
              Decode decode) {
  std::optional<T> found;
  try {
    if (const auto current = key.Read(ident)) found = decode(*current);
  } catch (const std::exception& error) {
    LogFailedSearch(error);
    return value;
  }
  if (found) return *found;
  IgnoreFailure([&] {
    key.Update(ident, [&](const RegistryValue* current) -> std::optional<RegistryValue> {
      if (current) found = decode(*current);
      if (found) return std::nullopt;
      return stored;
    });
  });
  return found.value_or(std::move(value));
}

}  // namespace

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

const TFormatSettings& RegistryFormatSettings() { return FixedFormatSettings(); }

bool RegistryEntryExists(const RegistryKey& key, std::string_view ident) {
  try {
    return ident.empty() ? key.Exists() : key.Read(ident).has_value();
  } catch (const std::exception& error) {
    LogFailedSearch(error);
    return false;
  }
}

bool RegistryEntryExists(const RegistryKey& key, std::string_view section, std::string_view ident) {
  return RegistryEntryExists(key.Subkey(section), ident);
}

bool RegReadBoolDefault(const RegistryKey& key, std::string_view ident, bool value,
                        std::string_view section) {
  return RegReadIntegerDefault(key, ident, value ? 1 : 0, section) != 0;
}

int32_t RegReadIntegerDefault(const RegistryKey& key, std::string_view ident, int32_t value,
                              std::string_view section) {
  return ReadDefault(key.Subkey(section), ident, value, NumberValue(value), [&](const RegistryValue& stored) {
    return stored.kind == Kind::Text ? std::optional(TextToInt32(stored.data).value_or(value)) : std::nullopt;
  });
}

std::string RegReadStringDefault(const RegistryKey& key, std::string_view ident, std::string_view value,
                                 std::string_view section) {
  const std::string text(value);
  return ReadDefault(key.Subkey(section), ident, text, {Kind::Text, text}, [](const RegistryValue& stored) {
    return stored.kind == Kind::Text ? std::optional(stored.data) : std::nullopt;
  });
}

void RegWriteBool(const RegistryKey& key, std::string_view ident, bool value, std::string_view section) {
  RegWriteInteger(key, ident, value ? 1 : 0, section);
}

void RegWriteInteger(const RegistryKey& key, std::string_view ident, int32_t value,
                     std::string_view section) {
  RegWriteString(key, ident, std::to_string(value), section);
}

void RegWriteString(const RegistryKey& key, std::string_view ident, std::string_view value,
                    std::string_view section) {
  IgnoreFailure([&] { key.Subkey(section).Write(ident, {Kind::Text, std::string(value)}); });
}

double RegReadDoubleDefault(const RegistryKey& key, std::string_view name, double value,
                            std::string_view prefix) {
  return ReadDefault(key, std::string(prefix) + std::string(name), value, DoubleValue(value), DoubleFrom);
}

void RegWriteDouble(const RegistryKey& key, std::string_view name, double value, std::string_view prefix) {
  IgnoreFailure([&] { key.Write(std::string(prefix) + std::string(name), DoubleValue(value)); });
}

std::string RegReadBytes(const RegistryKey& key, std::string_view name) {
  std::optional<RegistryValue> value;
  IgnoreFailure([&] { value = key.Read(name); });
  return value && value->kind == Kind::Binary ? value->data : "";
}

void RegWriteBytes(const RegistryKey& key, std::string_view name, std::string_view bytes) {
  if (bytes.empty()) return DeleteRegistryValue(key, name);
  IgnoreFailure([&] { key.Write(name, {Kind::Binary, std::string(bytes)}); });
}

void DeleteRegistryValue(const RegistryKey& key, std::string_view name) {
  IgnoreFailure([&] { key.DeleteValue(name); });
}

std::vector<std::string> RegReadSubkeys(const RegistryKey& key) {
  std::vector<std::string> names;
  IgnoreFailure([&] { names = key.Subkeys(); });
  return names;
}

double SettingToNumber(std::string_view text) {
  const TFormatSettings& settings = RegistryFormatSettings();
  return TryStrToFloat(ReplaceAll(text, settings.ThousandSeparator, ""), settings).value_or(0);
}

void ChangeSettingsLater(std::string path, std::function<void(const RegistryKey&)> change) {
  if (path.empty()) return;
  platform::PostTask(platform::ServiceThread(), [path = std::move(path), change = std::move(change)] {
    CallReported(nullptr, "ChangeSettingsLater : Path=" + path + " Error=", [&] {
      const platform::GatheredChanges gathered;
      change(RegistryKey(path));
    });
  });
}

std::string ResolveAccountRegistryKey(std::string_view account, std::string_view base) {
  return ResolveAccountRegistryKeyAt(account, "", base);
}

std::string ResolveAccountRegistryKeyAt(std::string_view account, std::string_view subPath,
                                        std::string_view base) {
  const auto join = [&](std::string_view name, std::string_view end) {
    return std::string(base) + "\\" + std::string(name) + std::string(end);
  };
  try {
    if (RegistryKey(join(account, subPath)).Exists()) return join(account, subPath);
    const size_t dash = account.find('-');
    const std::string_view first = account.substr(0, dash);
    if (dash != std::string_view::npos && RegistryKey(join(first, "")).Exists()) return join(first, subPath);
    for (const std::string& name : RegistryKey(base).Subkeys()) {
      if (name.starts_with(std::string(account) + "-")) return join(name, subPath);
    }
  } catch (const std::exception&) {
  }
  return join(account, "");  // without the sub-path: settings are stored there
}

void IncrementLoginCount() {
  const std::string& path = RegistryPaths().strBaseKey;
  try {
    int32_t count = 0;
    RegistryKey(path).Update("LoginCount", [&](const RegistryValue* value) {
      if (value) count = TextToInt32(value->data).value_or(0);
      return NumberValue(count + 1);
    });
    LogKestro("LoginCount=" + std::to_string(count));
  } catch (const std::exception& error) {
    LogError("QuorvUtils.IncrementLoginCount  Path=" + path + " Error=" + error.what());
  }
}

double GetLumeranOffsetToLocalUTCReference() {
  constexpr double kThreeHours = 0.125;
  std::optional<RegistryValue> value;
  IgnoreFailure(
      [&] { value = RegistryKey(RegistryPaths().strBaseKey).Read("LUMERAN_OFFSET_TO_LOCAL_UTC_REFERENCE"); });
  const double offset = value ? DoubleFrom(*value).value_or(kThreeHours) : kThreeHours;
  LogKestro("GetLumeranOffsetToLocalUTCReference: Result=" + Format("%g", offset));
  return offset;
}

void WriteCorruptTicker(std::string_view assetKey) {
  bool isNew = false;
  IgnoreFailure([&] {
    const RegistryKey list(RegistryPaths().strBaseKey + "DataReload");
    list.Update(assetKey, [&](const RegistryValue* entry) -> std::optional<RegistryValue> {
      isNew = !entry;
      if (entry) return std::nullopt;
      return RegistryValue{};
    });
  });
  if (isNew) LogError("QuorvUtils.WriteCorruptTicker (" + std::string(assetKey) + ")");
}

std::string ZeroPadNumber(int32_t value, std::string_view suffix, int32_t width) {
  const size_t zeros = (value < 10 ? 1 : 0) + (width > 2 && value < 100 ? 1 : 0);
  return std::string(zeros, '0') + std::to_string(value) + std::string(suffix);
}

}  // namespace kestro
