#include "core/BufferUtilsU.h"

#include <exception>
#include <optional>
#include <utility>

#include "core/Text.h"
#include "logging/LogU.h"
#include "platform/Files.h"

namespace kestro {
namespace {

// Where the next `count` bytes lie. When there are not as many, the position goes to the end.
std::optional<size_t> Take(size_t length, size_t& position, size_t count) {
  if (position <= length && count <= length - position) return std::exchange(position, position + count);
  position = length;
  return std::nullopt;
}

void PutBytes(std::span<char> buffer, size_t& position, std::string_view bytes) {
  if (const auto start = Take(buffer.size(), position, bytes.size()))
    bytes.copy(buffer.data() + *start, bytes.size());
}

std::string_view GetBytes(std::string_view buffer, size_t& position, size_t count) {
  const auto start = Take(buffer.size(), position, count);
  return start ? buffer.substr(*start, count) : std::string_view();
}

template <class T>
std::string_view Image(const T& value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

template <class T>
T GetNumber(std::string_view buffer, size_t& position) {
  T value = 0;
  const std::string_view bytes = GetBytes(buffer, position, sizeof value);
  bytes.copy(reinterpret_cast<char*>(&value), bytes.size());
  return value;
}

std::string InvertBytes(std::string bytes) {
  for (char& byte : bytes) byte = static_cast<char>(~byte);
  return bytes;
}

}  // namespace

void BufPutByte(std::span<char> buffer, size_t& position, uint8_t value) {
  PutBytes(buffer, position, Image(value));
}

void BufPutWord(std::span<char> buffer, size_t& position, uint16_t value) {
  PutBytes(buffer, position, Image(value));
}

void BufPutWordBE(std::span<char> buffer, size_t& position, uint16_t value) {
  BufPutWord(buffer, position, static_cast<uint16_t>(value << 8 | value >> 8));
}

void BufPutLongWord(std::span<char> buffer, size_t& position, uint32_t value) {
  PutBytes(buffer, position, Image(value));
}

void BufPutChars(std::span<char> buffer, size_t& position, std::string_view text) {
  PutBytes(buffer, position, BytesFromText(text, '?'));
}

void BufPutShortString(std::span<char> buffer, size_t& position, std::string_view text) {
  const std::string bytes = BytesFromText(text, '?');
  const auto length = static_cast<uint16_t>(bytes.size());
  if (length != bytes.size()) {
    position = buffer.size();
  } else {
    PutBytes(buffer, position, std::string(Image(length)) + bytes);
  }
}

uint8_t BufGetByte(std::string_view buffer, size_t& position) { return GetNumber<uint8_t>(buffer, position); }
uint16_t BufGetWord(std::string_view buffer, size_t& position) {
  return GetNumber<uint16_t>(buffer, position);
}
int32_t BufGetLongWord(std::string_view buffer, size_t& position) {
  return GetNumber<int32_t>(buffer, position);
}

std::string BufGetString(std::string_view buffer, size_t& position, size_t count) {
  return TextFromBytes(GetBytes(buffer, position, count));
}

std::string BufGetShortString(std::string_view buffer, size_t& position) {
  const uint16_t length = BufGetWord(buffer, position);
  return BufGetString(buffer, position, length);
}

uint32_t BufferByteSum(std::string_view bytes) {
  uint32_t sum = 0;
  for (const char byte : bytes) sum += static_cast<uint8_t>(byte);
  return sum;
}

uint32_t FileByteSum(std::string_view path) {
  constexpr size_t kBlock = 16 * 1024;
  platform::File file(path, platform::File::Access::Read);
  uint32_t sum = 0;
  for (std::string block = file.Read(kBlock); !block.empty(); block = file.Read(kBlock))
    sum += BufferByteSum(block);
  return sum;
}

uint32_t DoubleByteSum(double value) { return BufferByteSum(Image(value)); }
uint32_t Int64ByteSum(int64_t value) { return BufferByteSum(Image(value)); }

void TTokenizer::Reload(std::string_view text, char delimiter) {
  m_Next = 0;
  m_Elements = SplitText(Trim(text), delimiter);
  if (m_Elements.back().empty()) m_Elements.pop_back();
}

std::string TTokenizer::GetNextElement() { return m_Next < m_Elements.size() ? m_Elements[m_Next++] : ""; }

void EncryptStringToFile(std::string_view path, std::string_view text) {
  try {
    platform::WriteWholeFile(path, InvertBytes(std::string(text)));
  } catch (const std::exception& error) {
    LogError("EncryptStringToFile: Error writing bytes to file + " + std::string(path) +
             ". E=" + error.what());
  }
}

std::string DecryptStringFromFile(std::string_view path) {
  try {
    return InvertBytes(platform::ReadWholeFile(path));
  } catch (const std::exception& error) {
    LogError("DecryptStringFromFile: Error reading bytes from file " + std::string(path) +
             ". E=" + error.what());
    return "";
  }
}

}  // namespace kestro
