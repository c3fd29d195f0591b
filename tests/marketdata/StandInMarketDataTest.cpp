#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>

#include "standin/StandInMarketData.h"

namespace kestro {
namespace {

using namespace std::string_literals;

std::string ToHex(const std::string& bytes) {
  std::string text;
  for (const char byte : bytes) {
    char two[4];
    snprintf(two, sizeof two, "%02X ", static_cast<uint8_t>(byte));
    text += two;
  }
  return text;
}

class RawClient final {
 public:
  explicit RawClient(uint16_t port) : m_Socket(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    EXPECT_EQ(connect(m_Socket, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  }
  ~RawClient() { close(m_Socket); }

  void Send(const std::string& bytes) const {
    EXPECT_EQ(send(m_Socket, bytes.data(), bytes.size(), 0), static_cast<ssize_t>(bytes.size()));
  }
  // As hexadecimal text.
  std::string Receive(size_t count) const {
    std::string bytes(count, '\0');
    EXPECT_EQ(recv(m_Socket, bytes.data(), count, MSG_WAITALL), static_cast<ssize_t>(count));
    return ToHex(bytes);
  }
  void Expect(const std::string& hex) const { EXPECT_EQ(Receive((hex.size() + 1) / 3), hex + ' '); }

 private:
  const int m_Socket;
};

// What real servers send for the same values, byte by byte.
TEST(StandInMarketData, SpeaksAsServersDo) {
  using namespace standin;
  const Moment time = At(2024, 3, 15, 10, 30, 45, 123);
  MarketDataServer server;
  server.Answer({.buyOffers = {{3849, 100, 8, time, 1002}, {3848, 300, 8, time, 1002}},
                 .sellOffers = {},
                 .buyLevels = {{3849, 100, 1}, {3848, 300, 2}},
                 .sellLevels = {{3851, 200, 1}},
                 .information = {{1, "\0"s}, {9, "\x81"}, {11, "\x02"}}});
  const RawClient client(server.Port());

  client.Send("\x02M\x00\x21\x01"s + "B\x05\x00PETR4"s + std::string(1, 0) + "\1\0\0\0\1\0\0\0\0"s +
              "\x2C\x01\0\0\0\0\0\0\1\3"s);
  client.Expect("02 28 00 0F 87 85 50 45 54 52 34 42 81 82 03");
  client.Expect("02 6B 00 0B 00 2C 82 00 00 00 03");
  EXPECT_TRUE(server.Subscribed("trades PETR4:B"));

  server.PushTrades("PETR4:B", {{time, 1, 3850, 100, 38500000}, {time + 1000, 2, 3849, 100, 38500000}});
  client.Expect(
      "02 6C 00 1F 87 00 00 00 00 01 03 10 2B 47 3D 71 59 9A 81 0A 9E 20 6D 2D 92 64 80 88 83 01 03");
  client.Expect("02 6C 00 0F 87 E0 00 00 00 00 68 87 81 FF 03");

  client.Send("\x02O\x00\x15"s + "B\x05\x00PETR4"s + "\x2C\x01\0\0\0\0\0\0\3"s);
  client.Expect("02 6B 00 0B 00 2C 82 00 00 00 03");
  client.Expect("02 2E 0B 87 01 09 9E 64 80 01 03");
  client.Expect("02 2E 0B 87 00 0B 9E 48 81 01 03");

  client.Send("\x02T\x13\x2D\x01\0\0\0\0\0\0"s + "B\x05PETR4\x03"s);
  client.Expect(
      "02 5A 00 21 2D 82 01 05 00 50 45 54 52 34 42 03 00 01 00 01 00 00 09 00 01 00 81 0B 00 01 00 02 03");

  client.Send("\x02\x30\x0B"s + "B\x05PETR4\x03"s);
  client.Expect("02 0F 00 08 87 00 00 03");
  client.Expect("02 0F 00 1C 87 01 01 1F 08 9E 2C 82 88 03 10 2B 47 3D 71 59 9A 6A 87 18 81 38 FE 03");
  client.Send("\x02\x34\x0B"s + "B\x05PETR4\x03"s);
  client.Expect("02 2C 00 0D 87 00 00 0B 9E 48 81 81 03");
  client.Expect("02 2C 00 11 87 01 01 08 9E 2C 82 82 81 38 FE FF 03");
}

}  // namespace
}  // namespace kestro
