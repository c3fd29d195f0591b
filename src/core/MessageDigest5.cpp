/*
 * Turns the digest of the collected bytes into raw bytes, hexadecimal text or a GUID; both text
 * forms of the class go through Final() and so end the message.
 */
#include "core/MessageDigest5.h"

#include <fmt/format.h>

#include <algorithm>

#include "core/Text.h"

namespace kestro {
std::array<uint8_t, 16> TMD5::Final() {
  std::array<uint8_t, 16> digest;
  std::ranges::copy_n(m_Digest.Final().begin(), digest.size(), digest.begin());
  return digest;
}

std::string TMD5::AsString() { return fmt::format("{:02X}", fmt::join(Final(), "")); }

std::string TMD5::AsGUID() {
  std::string guid = AsString();
  // From the back, so that the positions still to come do not shift.
  for (const size_t position : {20, 16, 12, 8}) guid.insert(position, 1, '-');
  return '{' + guid + '}';
}

std::string MD5HexLower(std::string_view text) {
  TMD5 md5;
  md5.Update(AnsiFromText(text));
  return fmt::format("{:02x}", fmt::join(md5.Final(), ""));
}

}  // namespace kestro
