#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "platform/Proxy.h"

namespace kestro::platform {

// Private to src/platform: the talk with a proxy that opens the way to a target. It reads and writes nothing
// itself: the caller sends what Request() holds, then feeds the answer byte by byte, so that nothing of what
// follows it is taken.
class ProxyHandshake final {
 public:
  enum class Result { More, Open, Refused };

  // Whether the host and the credentials can be said in the proxy's language.
  static bool CanAsk(const Proxy& proxy, const std::string& host);
  // For Socks4 the host has to be an IPv4 address.
  ProxyHandshake(Proxy proxy, std::string host, uint16_t port);

  // The bytes to send next; empty when there are none. Taken by the call.
  std::string Request() { return std::exchange(m_Request, {}); }
  Result Feed(char byte);

  int Code() const { return m_Code; }  // the HTTP status or the SOCKS reply
  // What was wrong, for logs. Never the proxy's own words, which may repeat the password that it was sent.
  const std::string& Text() const { return m_Text; }
  int Error() const { return m_Error; }  // why it was refused, as a socket error

 private:
  enum class Step { Http, Socks4, SocksMethod, SocksLogin, SocksConnect };

  Result FeedHttp();
  Result FeedSocks();
  void AskSocks5ToConnect();
  Result Refuse(int code, std::string text, int error);

  const Proxy m_Proxy;
  const std::string m_Host;
  const uint16_t m_Port;
  Step m_Step;
  std::string m_Request;
  std::string m_Answer;
  int m_Code = 0;
  std::string m_Text;
  int m_Error = 0;
};

}  // namespace kestro::platform
