#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/GlobalTimeUtilsU.h"

namespace kestro {

// Reads the fields of a frame, and never a byte beyond it. A field that does not lie wholly inside reads as
// zero or empty and leaves the position where it was; Failed() then stays true, so that a decoder checks
// once, at its end, whether all it read was there.
class TProtocolFieldDecoder {
 public:
  TProtocolFieldDecoder() = default;
  explicit TProtocolFieldDecoder(std::string_view payload) : m_Payload(payload) {}

  void Reset(std::string_view payload) { *this = TProtocolFieldDecoder(payload); }
  void ResetPos(int32_t nNewPos);
  void NextN(uint16_t nValueSize);
  int32_t Position() const { return static_cast<int32_t>(m_Position); }
  int32_t RemainingSize() const { return static_cast<int32_t>(m_Payload.size() - m_Position); }
  bool Failed() const { return m_Failed; }
  void Fail() { m_Failed = true; }  // for what only the caller can judge, such as an impossible count

  uint8_t GetByteFromBuffer();
  uint16_t GetSimpleWordFromBuffer();
  int32_t GetSimpleIntegerFromBuffer();
  int64_t GetInt64FromBuffer2();
  double GetDoubleFromBuffer();
  TDateTime GetDateTimeFromBuffer() { return GetDoubleFromBuffer(); }

  // Groups of seven bits, the least significant first; bit 7 marks the last byte and bit 6 of it is the sign.
  // One that does not end within its width reads as 0 and uses up the bytes looked at.
  int32_t GetIntegerFromBuffer();
  int64_t GetInt64FromBuffer() {
    const auto first = m_Position < m_Payload.size() ? static_cast<uint8_t>(m_Payload[m_Position]) : 0;
    if (first < 0x80) return StopBit(10);
    ++m_Position;  // most numbers take one byte
    return (first & 0x3F) - (first & 0x40);
  }
  // A number with so many decimals; negative infinity when the field is null.
  double GetFloatFromBuffer(int32_t nDigits);
  // A date as the difference from the last one of the sequence, both in the form DDMMYYYYhhmmssmmm. Throws
  // when the sum is no date; one that isn't there is 0, as other fields are.
  TDateTime GetDateFromBuffer(int64_t nLastDate, int64_t& nDateAsInt64);

  std::string GetStringFromBuffer();        // stop-bit length, one byte a character
  std::string GetStringFromBufferUTF8();    // 16-bit length, UTF-8
  std::string GetText8();                   // 16-bit length, one byte a character
  std::string GetTextAnsi();                // 16-bit length, Windows-1252
  std::string GetText1();                   // 8-bit length, one byte a character
  std::string GetCharacters(size_t count);  // one byte a character
  std::string_view GetBytes(size_t count);  // as they are; valid as long as the frame

  static TDateTime GetDateFromInt64(int64_t nValue);
  static int64_t DateTimeToInt64(TDateTime dtValue, TDateTime dtLastValue);

 private:
  template <class T>
  T Fixed();
  int64_t StopBit(size_t maxBytes);

  std::string_view m_Payload;
  size_t m_Position = 0;
  bool m_Failed = false;
};

constexpr size_t kMaxFrameSize = 4096;
constexpr char kFrameStart = 2;  // STX
constexpr char kFrameEnd = 3;    // ETX

// Whole length of the frame that begins there, on the market-data and replay links; -1 when there is no such
// message. Looks at the first four bytes.
int32_t MarketDataFrameLength(std::string_view data);
size_t MarketDataHeaderSize(uint8_t id);  // of such a message: what comes before its fields

// Builds a frame of the Info and routing links: start, id, 16-bit length, fields, end.
class TFrameWriter {
 public:
  explicit TFrameWriter(uint8_t id) : m_Frame{kFrameStart, static_cast<char>(id), 0, 0} {}

  TFrameWriter& Byte(uint8_t value) { return Fixed(value); }
  TFrameWriter& Count1(size_t count);  // 8 bits: how many entries follow
  TFrameWriter& Bool(bool value) { return Fixed(static_cast<uint8_t>(value)); }
  TFrameWriter& Word(uint16_t value) { return Fixed(value); }
  TFrameWriter& Integer(int32_t value) { return Fixed(value); }
  TFrameWriter& Int64(int64_t value) { return Fixed(value); }
  TFrameWriter& Double(double value) { return Fixed(value); }
  // Text with a length of 16 or 8 bits, one byte a character: of each character its low byte.
  TFrameWriter& Text8(std::string_view text);
  TFrameWriter& Text1(std::string_view text);
  TFrameWriter& TextUTF8(std::string_view text);  // 16-bit length in bytes
  // The same, but cut where the frame would become too long, the last ones first.
  TFrameWriter& CutTextUTF8(std::string_view text);
  TFrameWriter& TextAnsi(std::string_view text);  // 16-bit length, Windows-1252
  TFrameWriter& Bytes(std::string_view bytes);    // as they are

  // The whole frame; empty when it is longer than a frame may be or a text did not fit its length.
  std::string Finish(size_t limit = kMaxFrameSize);
  std::string FinishBigEndian();  // market-data and replay servers read the length so

 private:
  template <class T>
  TFrameWriter& Fixed(T value) {
    return Bytes({reinterpret_cast<const char*>(&value), sizeof value});
  }
  TFrameWriter& Counted(std::string_view bytes, size_t countSize);
  void CutText(size_t start, size_t excess);

  std::string m_Frame;
  std::vector<size_t> m_CutTexts;  // where they begin
  bool m_Overflow = false;
};

}  // namespace kestro
