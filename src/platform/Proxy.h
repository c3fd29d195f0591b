#pragma once

#include <cstdint>
#include <string>

#include "platform/Secrets.h"

namespace kestro::platform {

enum class ProxyKind : uint8_t { None, Http, Socks4, Socks4a, Socks5 };

// The proxy that a connection goes through. Without a user name it is asked without credentials.
struct Proxy {
  ProxyKind kind = ProxyKind::None;
  std::string host;
  uint16_t port = 0;
  std::string user;
  SecretText password;
};

}  // namespace kestro::platform
