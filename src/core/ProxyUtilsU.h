#pragma once

#include <functional>
#include <string_view>

#include "platform/Proxy.h"

// The user's choice of a proxy, kept in the settings below "Preferences\": "ProxySelection" is 0 none, 1 the
// system's (https_proxy, unless no_proxy names the host), 2 an HTTP proxy ("ProxyServer", "ProxyPort"), 3 a
// SOCKS proxy ("ProxySocksServer", "ProxySocksPort"). With "ProxyAuthentication" 1 the user name and the
// password that were stored are sent.
namespace kestro {

// For connections to the host, and for requests of the updater and the usage statistics. Tells the log which
// kind it found, and the state behind it. The system's proxy never gets the stored credentials.
platform::Proxy ReadProxySettings(
    std::string_view host, const std::function<void(std::string_view)>& log = [](std::string_view) {},
    std::string_view state = {});
// For all other HTTPS requests, which never take the SOCKS proxy, and send the credentials to the system's.
platform::Proxy ReadHttpProxySettings(std::string_view host);
std::string_view HostOfUrl(std::string_view url);

void StoreProxyUserName(std::string_view text);
void StoreProxyPassword(std::string_view text);

}  // namespace kestro
