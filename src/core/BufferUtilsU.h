#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace kestro {

// Values in a packet buffer of fixed size. One that does not fit between the position and the end is not
// written, or reads as 0 or empty, and moves the position to the end, so that all later ones fail too.
// Numbers are little-endian but for BufPutWordBE; texts have one byte a character.
void BufPutByte(std::span<char> buffer, size_t& position, uint8_t value);
void BufPutWord(std::span<char> buffer, size_t& position, uint16_t value);
void BufPutWordBE(std::span<char> buffer, size_t& position, uint16_t value);
void BufPutLongWord(std::span<char> buffer, size_t& position, uint32_t value);
void BufPutChars(std::span<char> buffer, size_t& position, std::string_view text);
void BufPutShortString(std::span<char> buffer, size_t& position,
                       std::string_view text);  // length in 16 bits first

uint8_t BufGetByte(std::string_view buffer, size_t& position);
uint16_t BufGetWord(std::string_view buffer, size_t& position);
int32_t BufGetLongWord(std::string_view buffer, size_t& position);
std::string BufGetString(std::string_view buffer, size_t& position, size_t count);
std::string BufGetShortString(std::string_view buffer, size_t& position);

// Sums of bytes, wrapping, that tell whether data changed. For texts see StringCharSum in core/Text.h.
uint32_t BufferByteSum(std::string_view bytes);
uint32_t FileByteSum(std::string_view path);  // throws when the file cannot be read
uint32_t DoubleByteSum(double value);
uint32_t Int64ByteSum(int64_t value);

// Splits a line at a delimiter. A delimiter at the end adds no empty element.
class TTokenizer final {
 public:
  TTokenizer(std::string_view text, char delimiter) { Reload(text, delimiter); }
  void Reload(std::string_view text, char delimiter);
  std::string GetNextElement();  // empty after the last
  size_t GetItemCount() const { return m_Elements.size(); }

 private:
  std::vector<std::string> m_Elements;
  size_t m_Next = 0;
};

// Text files whose bytes are inverted: unreadable at a glance, no protection. These log what fails.
void EncryptStringToFile(std::string_view path, std::string_view text);
std::string DecryptStringFromFile(std::string_view path);

}  // namespace kestro
