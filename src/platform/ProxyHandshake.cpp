#include "platform/ProxyHandshake.h"

#include <openssl/evp.h>

#include <algorithm>
#include <asio/ip/address.hpp>
#include <cctype>
#include <cstdlib>

#include "platform/Socket.h"

namespace kestro::platform {
namespace {

constexpr size_t kLongestHttpAnswer = 16 * 1024;
constexpr size_t kLongestSocksText = 255;

std::string Base64(const std::string& text) {
  std::string result((text.size() + 2) / 3 * 4 + 1, '\0');
  const int size =
      EVP_EncodeBlock(reinterpret_cast<unsigned char*>(result.data()),
                      reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
  result.resize(static_cast<size_t>(size));
  return result;
}

std::string PortBytes(uint16_t port) {
  return {static_cast<char>(port >> 8), static_cast<char>(port & 0xFF)};
}

std::string Counted(std::string_view text) { return static_cast<char>(text.size()) + std::string(text); }

template <class Bytes>
std::string BytesOf(const Bytes& bytes) {
  return {bytes.begin(), bytes.end()};
}

std::string HttpRequest(const Proxy& proxy, const std::string& host, uint16_t port) {
  const std::string name = host.find(':') == std::string::npos ? host : '[' + host + ']';
  const std::string target = name + ':' + std::to_string(port);
  std::string request = "CONNECT " + target + " HTTP/1.1\r\nHost: " + target + "\r\n";
  if (!proxy.user.empty()) {
    request += "Proxy-Authorization: Basic " +
               Base64(proxy.user + ':' + std::string(proxy.password.Reveal())) + "\r\n";
  }
  return request + "\r\n";
}

std::string Socks4Request(const Proxy& proxy, const std::string& host, uint16_t port) {
  asio::error_code notAnAddress;
  const auto address = asio::ip::make_address_v4(host, notAnAddress);
  const std::string start = std::string("\x04\x01") + PortBytes(port);
  if (!notAnAddress) return start + BytesOf(address.to_bytes()) + proxy.user + '\0';
  return start + std::string("\0\0\0\x01", 4) + proxy.user + '\0' + host + '\0';  // 4a: the proxy looks it up
}

struct SocksReply {
  const char* text;
  int error;
};
constexpr SocksReply kSocks5Replies[] = {
    {"succeeded", 0},
    {"general SOCKS server failure", kSocketRefused},
    {"connection not allowed by ruleset", kSocketNotPermitted},
    {"Network unreachable", 10051},
    {"Host unreachable", 10065},
    {"Connection refused", kSocketRefused},
    {"TTL expired", kSocketTimedOut},
    {"Command not supported", kSocketRefused},
    {"Address type not supported", kSocketRefused},
};

}  // namespace

bool ProxyHandshake::CanAsk(const Proxy& proxy, const std::string& host) {
  const auto isControl = [](unsigned char c) { return c <= ' ' || c == 0x7F; };
  if (std::any_of(host.begin(), host.end(), isControl)) return false;
  switch (proxy.kind) {
    case ProxyKind::Socks4:
    case ProxyKind::Socks4a:
      return proxy.user.find('\0') == std::string::npos;
    case ProxyKind::Socks5:
      return std::max({host.size(), proxy.user.size(), proxy.password.Reveal().size()}) <= kLongestSocksText;
    default:
      return true;
  }
}

ProxyHandshake::ProxyHandshake(Proxy proxy, std::string host, uint16_t port)
    : m_Proxy(std::move(proxy)), m_Host(std::move(host)), m_Port(port) {
  if (m_Proxy.kind == ProxyKind::Http) {
    m_Step = Step::Http;
    m_Request = HttpRequest(m_Proxy, m_Host, m_Port);
  } else if (m_Proxy.kind == ProxyKind::Socks5) {
    m_Step = Step::SocksMethod;
    m_Request = m_Proxy.user.empty() ? std::string("\x05\x01\x00", 3) : std::string("\x05\x02\x00\x02", 4);
  } else {
    m_Step = Step::Socks4;
    m_Request = Socks4Request(m_Proxy, m_Host, m_Port);
  }
}

ProxyHandshake::Result ProxyHandshake::Feed(char byte) {
  m_Answer += byte;
  return m_Step == Step::Http ? FeedHttp() : FeedSocks();
}

ProxyHandshake::Result ProxyHandshake::FeedHttp() {
  if (m_Answer.size() > kLongestHttpAnswer) return Refuse(0, "answer too long", kSocketRefused);
  if (!m_Answer.ends_with("\r\n\r\n")) return Result::More;
  const std::string status = m_Answer.substr(0, m_Answer.find("\r\n"));
  const size_t blank = status.find(' ');
  m_Code = status.starts_with("HTTP/") && blank != std::string::npos ? std::atoi(&status[blank]) : 0;
  if (m_Code / 100 == 2) return Result::Open;
  return Refuse(m_Code, "", m_Code == 407 || m_Code == 403 ? kSocketNotPermitted : kSocketRefused);
}

ProxyHandshake::Result ProxyHandshake::FeedSocks() {
  const auto at = [this](size_t i) { return static_cast<uint8_t>(m_Answer[i]); };
  size_t size = m_Step == Step::Socks4 ? 8 : 2;
  if (m_Step == Step::SocksConnect) {  // version, reply, 0, kind of address, address, port
    if (m_Answer.size() < 5) return Result::More;
    size = 6u + (at(3) == 1 ? 4u : at(3) == 4 ? 16u : 1u + at(4));
  }
  if (m_Answer.size() < size) return Result::More;
  const std::string answer = std::exchange(m_Answer, {});
  const auto code = static_cast<uint8_t>(answer[1]);

  switch (m_Step) {
    case Step::Socks4:
      m_Code = code;
      if (code == 0x5A) return Result::Open;
      return Refuse(code, "request rejected", code == 0x5B ? kSocketRefused : kSocketNotPermitted);
    case Step::SocksMethod:
      if (answer[0] != 5 || (code != 0 && (code != 2 || m_Proxy.user.empty()))) {
        return Refuse(code, "no acceptable way to log in", kSocketNotPermitted);
      }
      if (code == 0) {
        AskSocks5ToConnect();
      } else {
        m_Step = Step::SocksLogin;
        m_Request = '\x01' + Counted(m_Proxy.user) + Counted(m_Proxy.password.Reveal());
      }
      return Result::More;
    case Step::SocksLogin:
      if (code != 0) return Refuse(code, "user name or password refused", kSocketNotPermitted);
      AskSocks5ToConnect();
      return Result::More;
    default:
      m_Code = code;
      if (code == 0) return Result::Open;
      if (code >= std::size(kSocks5Replies)) return Refuse(code, "unknown reply", kSocketRefused);
      return Refuse(code, kSocks5Replies[code].text, kSocks5Replies[code].error);
  }
}

void ProxyHandshake::AskSocks5ToConnect() {
  m_Step = Step::SocksConnect;
  m_Request = std::string("\x05\x01\x00", 3);
  asio::error_code notAnAddress;
  const auto address = asio::ip::make_address(m_Host, notAnAddress);
  if (notAnAddress) {
    m_Request += '\x03' + Counted(m_Host);
  } else if (address.is_v4()) {
    m_Request += '\x01' + BytesOf(address.to_v4().to_bytes());
  } else {
    m_Request += '\x04' + BytesOf(address.to_v6().to_bytes());
  }
  m_Request += PortBytes(m_Port);
}

ProxyHandshake::Result ProxyHandshake::Refuse(int code, std::string text, int error) {
  m_Code = code;
  m_Text = std::move(text);
  m_Error = error;
  return Result::Refused;
}

}  // namespace kestro::platform
