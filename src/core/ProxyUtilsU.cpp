#include "core/ProxyUtilsU.h"

#include <cstdlib>
#include <optional>
#include <string>

#include "core/RegistryUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "core/Text.h"
#include "logging/LogU.h"

namespace kestro {
namespace {

enum TSelection { kSystem = 1, kHttp = 2, kSocks = 3 };

const std::string& Key() { return RegistryPaths().strPreferencesKey; }
int32_t ReadNumber(std::string_view name, int32_t absent) { return RegReadIntegerPath(Key(), name, absent); }
std::string ReadText(std::string_view name) { return RegReadStringPath(Key(), name, ""); }
uint16_t Port(int32_t port) { return port > 0 && port <= 65'535 ? static_cast<uint16_t>(port) : 0; }

void StoreProtected(std::string_view name, std::string_view text) {
  if (const auto bytes = ProtectText(text)) RegWriteBytes(Key(), name, *bytes);
}

// Earlier versions stored credentials in the clear; such a one is given up only when its protected form is
// safe.
std::string ReadCredential(std::string_view plainName, std::string_view protectedName) {
  std::string text;
  if (RegistryEntryExists(Key(), plainName)) text = ReadText(plainName);
  if (!text.empty()) StoreProtected(protectedName, text);
  const std::string stored = UnprotectText(RegReadBytes(Key(), protectedName)).value_or("");
  if (text.empty()) return stored;
  if (stored == text) DeleteRegistryValue(Key(), plainName);
  return text;
}

void AddCredentials(platform::Proxy& proxy) {
  if (ReadNumber("ProxyAuthentication", 0) != 1) return;
  proxy.user = ReadCredential("ProxyUserName", "p2");
  proxy.password = ReadCredential("ProxyPassword", "p1");
}

// The system's proxy: "http://user:password@host:port/" in https_proxy, else in http_proxy.
std::optional<platform::Proxy> SystemProxy() {
  for (const char* const name : {"https_proxy", "http_proxy"}) {
    const char* const value = std::getenv(name);
    if (!value) continue;
    std::string_view text = value;
    if (const size_t scheme = text.find("://"); scheme != text.npos) text.remove_prefix(scheme + 3);
    text = text.substr(0, text.find('/'));
    text.remove_prefix(text.rfind('@') + 1);  // nothing without an "@"
    const size_t colon = text.rfind(':');
    if (colon == text.npos || colon == 0) continue;
    const uint16_t port = Port(TextToInt32(text.substr(colon + 1)).value_or(0));
    if (port == 0) continue;
    LogKestro("QuorvUtils.GetIEProxyData : " + std::string(text));
    return platform::Proxy{.kind = platform::ProxyKind::Http,
                           .host = std::string(text.substr(0, colon)),
                           .port = port,
                           .user = {},
                           .password = {}};
  }
  return std::nullopt;
}

platform::Proxy HttpProxy() {
  platform::Proxy proxy{.kind = platform::ProxyKind::Http,
                        .host = std::string(Trim(ReadText("ProxyServer"))),
                        .port = Port(ReadNumber("ProxyPort", -1)),
                        .user = {},
                        .password = {}};
  AddCredentials(proxy);
  return proxy;
}

}  // namespace

platform::Proxy ReadProxySettings(const std::function<void(std::string_view)>& log) {
  switch (ReadNumber("ProxySelection", 0)) {
    case kSystem: {
      log("TCustomClient.ReadProxySettings : HTTP configurado no IE");
      const auto proxy = SystemProxy();
      if (!proxy) log("TCustomClient.ReadProxySettings : HTTP configurado no IE: 2");
      return proxy.value_or(platform::Proxy{});
    }
    case kHttp:
      log("TCustomClient.ReadProxySettings : Proxy HTTP");
      return HttpProxy();
    case kSocks: {
      log("TCustomClient.ReadProxySettings : Proxy Socks");
      platform::Proxy proxy{.kind = platform::ProxyKind::Socks5,
                            .host = ReadText("ProxySocksServer"),
                            .port = Port(ReadNumber("ProxySocksPort", -1)),
                            .user = {},
                            .password = {}};
      AddCredentials(proxy);
      return proxy;
    }
    default:
      log("TCustomClient.ReadProxySettings : Sem Proxy");
      return {};
  }
}

platform::Proxy ReadHttpProxySettings() {
  switch (ReadNumber("ProxySelection", 0)) {
    case kSystem: {
      platform::Proxy proxy = SystemProxy().value_or(platform::Proxy{});
      if (proxy.kind != platform::ProxyKind::None) AddCredentials(proxy);
      return proxy;
    }
    case kHttp:
      return HttpProxy();
    default:
      return {};
  }
}

void StoreProxyUserName(std::string_view text) { StoreProtected("p2", text); }
void StoreProxyPassword(std::string_view text) { StoreProtected("p1", text); }

}  // namespace kestro
