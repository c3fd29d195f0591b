#pragma once

#include <functional>
#include <string_view>

#include "platform/Proxy.h"

// The user's choice of a proxy, kept in the settings below "Preferences\": "ProxySelection" is 0 none, 1 the
// system's, 2 an HTTP proxy ("ProxyServer", "ProxyPort"), 3 a SOCKS proxy ("ProxySocksServer",
// "ProxySocksPort"). With "ProxyAuthentication" 1 the user name and the password that were
// stored are sent.
namespace kestro {

// For server connections. Tells the log which kind it found.
platform::Proxy ReadProxySettings(const std::function<void(std::string_view)>& log);
// For HTTPS requests, which never take the SOCKS proxy.
platform::Proxy ReadHttpProxySettings();

void StoreProxyUserName(std::string_view text);
void StoreProxyPassword(std::string_view text);

}  // namespace kestro
