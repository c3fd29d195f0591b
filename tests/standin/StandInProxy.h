#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace kestro::standin {

// A proxy on loopback that speaks HTTP CONNECT, SOCKS4, SOCKS4a and SOCKS5, whichever it is asked in. With a
// user name it lets only that user through.
class ProxyServer final {
 public:
  explicit ProxyServer(std::string user = {}, std::string password = {});
  // Speaks nothing: a long line to the server at that port, on which everything takes so long each way.
  ProxyServer(uint16_t port, std::chrono::milliseconds delay);
  ~ProxyServer();
  ProxyServer(const ProxyServer&) = delete;
  ProxyServer& operator=(const ProxyServer&) = delete;

  uint16_t Port() const;
  std::vector<std::string> Targets() const;  // "host:port" of each way that was opened

 private:
  struct Impl;
  std::unique_ptr<Impl> m_Impl;
};

}  // namespace kestro::standin
