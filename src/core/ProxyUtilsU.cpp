#include "core/ProxyUtilsU.h"

#include <algorithm>
#include <charconv>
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

std::string_view Environment(std::string_view name) {
  for (const std::string& spelling : {LowerCase(name), std::string(name)}) {
    const char* const value = std::getenv(spelling.c_str());
    if (value && *value) return value;
  }
  return {};
}

std::string PercentDecode(std::string_view text) {
  std::string decoded;
  for (size_t index = 0; index < text.size(); ++index) {
    uint8_t byte = 0;
    const char* const digits = text.data() + index + 1;
    const bool isCode = text[index] == '%' && index + 2 < text.size() &&
                        std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2;
    decoded += isCode ? static_cast<char>(byte) : text[index];
    if (isCode) index += 2;
  }
  return decoded;
}

// NO_PROXY lists hosts, and domains whose hosts are meant: "localhost,example.com"; "*" is all.
bool NeedsNoProxy(std::string_view host) {
  const std::string name = "." + LowerCase(host);
  return std::ranges::any_of(SplitText(Environment("NO_PROXY"), ','), [&](std::string_view item) {
    item = Trim(item);
    if (item.starts_with('.')) item.remove_prefix(1);
    return item == "*" || (!item.empty() && name.ends_with("." + LowerCase(item)));
  });
}

// "http://user:password@host:port/"
std::optional<platform::Proxy> ProxyOfAddress(std::string_view text) {
  const size_t scheme = text.find("://");
  if (scheme != text.npos) text.remove_prefix(scheme + 3);
  text = text.substr(0, text.find('/'));
  const size_t at = text.rfind('@');
  const std::string_view credentials = at == text.npos ? "" : text.substr(0, at);
  text.remove_prefix(at + 1);  // nothing without an "@"
  const size_t colon = text.rfind(':');
  const bool hasPort = colon != text.npos;
  if (text.empty() || colon == 0 || (!hasPort && scheme == text.npos)) return std::nullopt;
  LogKestro("QuorvUtils.GetIEProxyData : 2");
  LogKestro("QuorvUtils.GetIEProxyData : 3");
  const uint16_t port = hasPort ? Port(TextToInt32(text.substr(colon + 1)).value_or(0)) : 80;
  if (port == 0) return std::nullopt;
  LogKestro("QuorvUtils.GetIEProxyData : " + std::string(text));
  const size_t end = std::min(credentials.find(':'), credentials.size());
  return platform::Proxy{
      .kind = platform::ProxyKind::Http,
      .host = std::string(text.substr(0, colon)),
      .port = port,
      .user = PercentDecode(credentials.substr(0, end)),
      .password = end < credentials.size() ? PercentDecode(credentials.substr(end + 1)) : ""};
}

std::string_view PlainProxyAddress() {
  const char* const address = std::getenv("http_proxy");  // in capitals it can come from a web request
  return address ? address : "";
}

bool GetIEProxyEnabled() { return !Environment("HTTPS_PROXY").empty() || !PlainProxyAddress().empty(); }

std::optional<platform::Proxy> SystemProxy(std::string_view host) {
  if (!GetIEProxyEnabled()) return std::nullopt;
  LogKestro("QuorvUtils.GetIEProxyData : 1");
  std::optional<platform::Proxy> proxy;
  if (!NeedsNoProxy(host)) {
    proxy = ProxyOfAddress(Environment("HTTPS_PROXY"));
    if (!proxy) proxy = ProxyOfAddress(PlainProxyAddress());
  }
  if (!proxy) LogKestro("QuorvUtils.GetIEProxyData : 5");
  return proxy;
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

platform::Proxy ReadProxySettings(std::string_view host, const std::function<void(std::string_view)>& log,
                                  std::string_view state) {
  const auto tell = [&](std::string_view found, std::string_view more = {}) {
    log("TCustomClient.ReadProxySettings : " + std::string(found).append(state).append(more));
  };
  switch (ReadNumber("ProxySelection", 0)) {
    case kSystem: {
      tell("HTTP configurado no IE");
      const std::string enabled = GetIEProxyEnabled() ? " ProxyEnabled=1" : " ProxyEnabled=0";
      const auto proxy = SystemProxy(host);
      if (!proxy) tell("HTTP configurado no IE: 2", enabled);
      tell("HTTP configurado no IE: 3", enabled);
      return proxy.value_or(platform::Proxy{});
    }
    case kHttp:
      tell("Proxy HTTP");
      return HttpProxy();
    case kSocks: {
      tell("Proxy Socks");
      platform::Proxy proxy{.kind = platform::ProxyKind::Socks5,
                            .host = ReadText("ProxySocksServer"),
                            .port = Port(ReadNumber("ProxySocksPort", -1)),
                            .user = {},
                            .password = {}};
      AddCredentials(proxy);
      return proxy;
    }
    default:
      tell("Sem Proxy");
      return {};
  }
}

std::string_view HostOfUrl(std::string_view url) {
  if (const size_t scheme = url.find("://"); scheme != url.npos) url.remove_prefix(scheme + 3);
  url = url.substr(0, url.find_first_of("/?#"));
  url.remove_prefix(url.rfind('@') + 1);  // behind the user's name, or the start
  if (url.starts_with('[')) return url.substr(1, url.find(']') - 1);
  return url.substr(0, url.find(':'));
}

platform::Proxy ReadHttpProxySettings(std::string_view host) {
  switch (ReadNumber("ProxySelection", 0)) {
    case kSystem: {
      platform::Proxy proxy = SystemProxy(host).value_or(platform::Proxy{});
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
