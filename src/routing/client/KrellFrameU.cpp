/*
 * Finishes the bytes of outgoing frames and reads the text fields that need conversion. Texts are
 * encoded, checked against their length field and appended; Finish() then closes the frame or
 * empties it if anything was refused.
 */
#include "routing/client/KrellFrameU.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <utility>

#include "core/Text.h"

namespace kestro {

TKrellFrame::~TKrellFrame() { OPENSSL_cleanse(m_Bytes.data(), m_nSize); }

void TKrellFrame::Put(const krell::LowBytesText& field) { PutCounted(BytesFromText(field.strText), 2); }

void TKrellFrame::PutText(std::string_view text, int lengthSize) {
  // ASCII is the same in Windows-1252 and needs no conversion.
  const bool isPlain =
      std::ranges::all_of(text, [](char letter) { return static_cast<uint8_t>(letter) < 0x80; });
  if (isPlain) return PutCounted(text, lengthSize);
  PutCounted(AnsiFromText(text), lengthSize);
}

void TKrellFrame::PutCounted(std::string_view bytes, int lengthSize) {
  if (bytes.size() > (lengthSize == 1 ? 0xFF : 0xFFFF)) return Refuse(bytes.size());
  auto length = static_cast<uint16_t>(bytes.size());
  // Swapped for names: a length of 5 becomes 0x0500, which little-endian memory holds as 00 05.
  if (lengthSize == -2) length = static_cast<uint16_t>(length << 8 | length >> 8);
  Append(&length, lengthSize == 1 ? 1 : 2);
  Append(bytes.data(), bytes.size());
}

void TKrellFrame::Finish() {
  // Append() has kept this byte free.
  m_Bytes[m_nSize++] = kFrameEnd;
  const auto length = static_cast<uint16_t>(m_nSize);
  std::memcpy(&m_Bytes[2], &length, sizeof length);
  if (!m_bRefused) return;
  OPENSSL_cleanse(m_Bytes.data(), m_nSize);
  // The size moves to the lost bytes, so Length() still counts it.
  m_nLost += std::exchange(m_nSize, 0);
}

size_t TKrellFields::BigLength() {
  const uint16_t length = GetSimpleWordFromBuffer();
  return static_cast<uint16_t>(length << 8 | length >> 8);
}

void TKrellFields::Get(const krell::Ansi& field) {
  field.strText = TextFromAnsi(GetBytes(GetByteFromBuffer()));
}
void TKrellFields::Get(const krell::NameAnsi& field) { field.strText = TextFromAnsi(GetBytes(BigLength())); }

}  // namespace kestro
