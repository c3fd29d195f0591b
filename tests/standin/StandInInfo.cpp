#include "standin/StandInInfo.h"

#include "standin/RoutingFields.h"

namespace kestro::standin {

using namespace std::string_literals;

std::string LoginAccepted(std::string_view exchanges) {
  std::string frame = "\x02\x01\0\0"s + std::string(25, '\0') + "\x09\0TESTTOKEN\x01"s;
  frame += static_cast<char>(exchanges.size());
  frame += '\0';
  for (const char exchange : exchanges) frame += "\x06\0\0\0"s + exchange + '\x01';
  frame += '\x03';
  frame[2] = static_cast<char>(frame.size());
  return frame;
}

std::string LoginRefused(uint8_t result, std::string_view message) {
  std::string frame = "\x02\x01\0\0"s + static_cast<char>(result) + static_cast<char>(message.size()) + '\0';
  frame += std::string(message) + std::string(6, '\0') + '\x03';
  frame[2] = static_cast<char>(frame.size());
  return frame;
}

std::string InfoClock() { return "\x02\0\x0D\0"s + Date(Now()) + '\x03'; }

Script InfoServer(std::string answer) {
  constexpr char kLogin = 13, kCreateToken = 35;
  return {.certificate = Certificate::Good,
          .answer = [reply = std::move(answer)](Line& line, const std::string& frame) {
            if (frame[1] == kLogin) line.Send(reply);
            if (frame[1] == kCreateToken) line.Send("\x02\x21\x10\0\0\0\0\0\x05\0TOKEN\x03"s);
          }};
}

}  // namespace kestro::standin
