#include <strings.h>

#include <algorithm>
#include <cstdlib>

#include "standin/StandInServer.h"

namespace kestro::standin {
namespace {

size_t ByteAt(std::string_view bytes, size_t at) { return static_cast<uint8_t>(bytes[at]); }
size_t LittleWordAt(std::string_view bytes, size_t at) {
  return ByteAt(bytes, at) | ByteAt(bytes, at + 1) << 8;
}
size_t BigWordAt(std::string_view bytes, size_t at) { return ByteAt(bytes, at) << 8 | ByteAt(bytes, at + 1); }

size_t WhenComplete(std::string_view bytes, size_t length) { return length <= bytes.size() ? length : 0; }

size_t FixedMarketDataLength(size_t id) {
  switch (id) {
    case 0x1F:  // keep-alive
      return 11;
    case 24:
      return 22;
    case 26:
      return 20;
    case 25:
    case 37:
    case 38:
      return 6;
    case 27:
    case 33:
    case 36:
    case 64:
    case 65:
    case 89:
      return 4;
    default:
      return 0;
  }
}

bool HasOneByteLength(size_t id) {
  constexpr uint8_t kIds[] = {18, 34, 40, '0', '1', '4', '5', ':', 'T'};
  return std::find(std::begin(kIds), std::end(kIds), id) != std::end(kIds);
}

// The login has its length one way or the other, by what it holds.
size_t CutLogin(std::string_view bytes) {
  const auto [shorter, longer] = std::minmax({LittleWordAt(bytes, 2), BigWordAt(bytes, 2)});
  if (shorter > 4 && (shorter > bytes.size() || bytes[shorter - 1] == '\x03'))
    return WhenComplete(bytes, shorter);
  return WhenComplete(bytes, longer);
}

}  // namespace

size_t CutNothing(std::string_view bytes) { return bytes.size(); }

size_t CutInfo(std::string_view bytes) {
  return bytes.size() < 4 ? 0 : WhenComplete(bytes, std::max<size_t>(LittleWordAt(bytes, 2), 1));
}

size_t CutMarketData(std::string_view bytes) {
  if (bytes.size() < 4) return 0;
  const size_t id = ByteAt(bytes, 1);
  if (id == 'B') return CutLogin(bytes);
  size_t length = FixedMarketDataLength(id);
  if (length == 0) length = HasOneByteLength(id) ? ByteAt(bytes, 2) : BigWordAt(bytes, 2);
  return WhenComplete(bytes, std::max<size_t>(length, 1));
}

size_t CutHttp(std::string_view bytes) {
  const size_t headEnd = bytes.find("\r\n\r\n");
  if (headEnd == std::string_view::npos) return 0;
  constexpr std::string_view kLength = "\r\ncontent-length:";
  const auto sameLetter = [](char a, char b) { return strncasecmp(&a, &b, 1) == 0; };
  const auto head = bytes.substr(0, headEnd);
  const auto found = std::search(head.begin(), head.end(), kLength.begin(), kLength.end(), sameLetter);
  const size_t body = found == head.end() ? 0 : std::strtoul(&*found + kLength.size(), nullptr, 10);
  return WhenComplete(bytes, headEnd + 4 + body);
}

}  // namespace kestro::standin
