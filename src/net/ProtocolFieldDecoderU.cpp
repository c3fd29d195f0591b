/*
 * Reads the fields of a payload and builds frames to send. Reads go through GetBytes or StopBit,
 * which move m_Position and set m_Failed instead of throwing; a failed read yields zero or an
 * empty text, so a caller can read a whole message and check once. Between the two, the frame
 * functions tell a frame's length from its id and first bytes. TFrameWriter collects fields and an
 * overflow flag, and Finish, called last, adds the end and the length or returns an empty string.
 */
#include "net/ProtocolFieldDecoderU.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <iterator>
#include <limits>
#include <utility>

#include "core/KestroDateUtils.h"
#include "core/Text.h"

namespace kestro {

namespace {

struct TShortNumber {
  size_t nBytes = 0;  // 0: it does not end within the next eight
  int64_t nValue = 0;
};

// Without a loop: the groups of seven bits are moved together.
TShortNumber ReadShortNumber(std::string_view bytes) {
  uint64_t bits = 0;
  // Eight bytes are loaded at once, so a number near the end of the payload is left to the loop in
  // StopBit.
  if (bytes.size() < sizeof bits) return {};
  std::memcpy(&bits, bytes.data(), sizeof bits);
  // The high bit marks the last byte of a number.
  const uint64_t ends = bits & 0x8080'8080'8080'8080;
  if (ends == 0) return {};
  // The first byte is the lowest one here. An end in the second byte is bit 15, and 15 / 8 + 1 =
  // 2.
  const int count = std::countr_zero(ends) / 8 + 1;
  bits &= 0x7F7F'7F7F'7F7F'7F7F;
  // Closes the gaps that the high bits left, first within pairs of bytes, then of two, then of
  // four. Bytes 05 81 load as 0x8105, become 0x0105 without the marks, and 0x05 | 0x100 >> 1 =
  // 0x85, which is 133.
  bits = (bits & 0x007F'007F'007F'007F) | (bits & 0x7F00'7F00'7F00'7F00) >> 1;
  bits = (bits & 0x0000'3FFF'0000'3FFF) | (bits & 0x3FFF'0000'3FFF'0000) >> 2;
  bits = (bits & 0x0000'0000'0FFF'FFFF) | (bits & 0x0FFF'FFFF'0000'0000) >> 4;
  const int above = 64 - 7 * count;  // the last group holds the sign
  // The left shift pushes out whatever follows the number, and the signed right shift copies the
  // sign down. A single byte FF holds 0x7F and gives -1.
  return {static_cast<size_t>(count), static_cast<int64_t>(bits << above) >> above};
}

}  // namespace

static_assert(std::endian::native == std::endian::little, "fields are copied as they stand on the wire");

void TProtocolFieldDecoder::ResetPos(int32_t nNewPos) {
  // The position just behind the last byte is allowed. One outside leaves the position as it was
  // and marks the failure.
  const bool inside = nNewPos >= 0 && static_cast<size_t>(nNewPos) <= m_Payload.size();
  if (inside) m_Position = static_cast<size_t>(nNewPos);
  if (!inside) m_Failed = true;
}

void TProtocolFieldDecoder::NextN(uint16_t nValueSize) { GetBytes(nValueSize); }

std::string_view TProtocolFieldDecoder::GetBytes(size_t count) {
  // Compared with what is left, not added to the position, so a huge count can't wrap around. This
  // relies on m_Position not going beyond the size, which each change of it keeps to.
  if (count > m_Payload.size() - m_Position) {
    m_Failed = true;
    return {};
  }
  const std::string_view bytes = m_Payload.substr(m_Position, count);
  m_Position += count;
  return bytes;
}

// Copied with memcpy because a field may start at any address. If too few bytes are left, the
// value is 0 and the position stays.
template <class T>
T TProtocolFieldDecoder::Fixed() {
  T value{};
  const std::string_view bytes = GetBytes(sizeof(T));
  if (!bytes.empty()) std::memcpy(&value, bytes.data(), sizeof(T));
  return value;
}

uint8_t TProtocolFieldDecoder::GetByteFromBuffer() { return Fixed<uint8_t>(); }
uint16_t TProtocolFieldDecoder::GetSimpleWordFromBuffer() { return Fixed<uint16_t>(); }
int32_t TProtocolFieldDecoder::GetSimpleIntegerFromBuffer() { return Fixed<int32_t>(); }
int64_t TProtocolFieldDecoder::GetInt64FromBuffer2() { return Fixed<int64_t>(); }
double TProtocolFieldDecoder::GetDoubleFromBuffer() { return Fixed<double>(); }

int64_t TProtocolFieldDecoder::StopBit(size_t maxBytes) {
  const TShortNumber number = ReadShortNumber(m_Payload.substr(m_Position));
  // A number longer than maxBytes is not accepted here; the loop then reads maxBytes bytes, finds
  // no end and fails.
  if (number.nBytes != 0 && number.nBytes <= maxBytes) {
    m_Position += number.nBytes;
    return number.nValue;
  }
  const std::string_view bytes = m_Payload.substr(m_Position, maxBytes);
  uint64_t value = 0;
  size_t shift = 0;
  for (const char character : bytes) {
    const auto byte = static_cast<uint8_t>(character);
    // The lowest seven bits come first.
    value |= uint64_t{byte & 0x7Fu} << shift;
    shift += 7;
    if ((byte & 0x80) == 0) continue;
    m_Position += shift / 7;
    const bool negative = (byte & 0x40) != 0;
    // Of a tenth byte only the sign counts; of a shorter number the sign fills what is above it.
    if (shift >= 64) {
      value = (value & ~(uint64_t{1} << 63)) | uint64_t{negative} << 63;
    } else if (negative) {
      // Byte FF as the last of the payload gives 0x7F with shift 7; setting all bits from 7 up
      // makes it -1. The test above comes first because a shift by 64 or more is undefined.
      value |= ~uint64_t{0} << shift;
    }
    return static_cast<int64_t>(value);
  }
  // No end was found: the bytes looked at are skipped, and the read counts as failed.
  m_Position += bytes.size();
  m_Failed = true;
  return 0;
}

int32_t TProtocolFieldDecoder::GetIntegerFromBuffer() { return static_cast<int32_t>(StopBit(5)); }

double TProtocolFieldDecoder::GetFloatFromBuffer(int32_t nDigits) {
  const int64_t mantissa = GetInt64FromBuffer();
  // The smallest integer stands for minus infinity and is not scaled.
  if (mantissa == std::numeric_limits<int64_t>::min()) return -std::numeric_limits<double>::infinity();
  // Prices have few digits, and std::pow() takes longer than all the rest.
  static constexpr double kPowers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8};
  const bool isUsual = nDigits >= 0 && nDigits < static_cast<int32_t>(std::size(kPowers));
  // 12345 with 2 digits is 123.45. A negative count works too: with -2 the divisor is 0.01, which
  // multiplies by 100.
  return static_cast<double>(mantissa) / (isUsual ? kPowers[nDigits] : std::pow(10.0, nDigits));
}

// Dates are sent as the difference from the last one, so a last date of 0 means that the full
// number is sent. After a failure, of this or an earlier field, nDateAsInt64 is left alone.
TDateTime TProtocolFieldDecoder::GetDateFromBuffer(int64_t nLastDate, int64_t& nDateAsInt64) {
  const int64_t difference = GetInt64FromBuffer();
  if (m_Failed) return 0;
  // Added as unsigned, since a wild difference could overflow, which is undefined for signed
  // numbers.
  nDateAsInt64 = static_cast<int64_t>(static_cast<uint64_t>(nLastDate) + static_cast<uint64_t>(difference));
  return GetDateFromInt64(nDateAsInt64);
}

std::string TProtocolFieldDecoder::GetCharacters(size_t count) { return TextFromBytes(GetBytes(count)); }

std::string TProtocolFieldDecoder::GetStringFromBuffer() {
  const int32_t length = GetIntegerFromBuffer();
  // A negative length is a failure, whereas 0 is a valid empty text.
  if (length < 0) m_Failed = true;
  return length > 0 ? GetCharacters(static_cast<size_t>(length)) : std::string();
}

std::string TProtocolFieldDecoder::GetStringFromBufferUTF8() {
  const std::string_view bytes = GetBytes(GetSimpleWordFromBuffer());
  return TextFromUtf16(Utf16FromText(bytes));  // ill-formed bytes become replacement characters
}

std::string TProtocolFieldDecoder::GetText8() { return GetCharacters(GetSimpleWordFromBuffer()); }
std::string TProtocolFieldDecoder::GetTextAnsi() { return TextFromAnsi(GetBytes(GetSimpleWordFromBuffer())); }
std::string TProtocolFieldDecoder::GetText1() { return GetCharacters(GetByteFromBuffer()); }

// The decimal digits are day, month, four of the year, hour, minute, second and three of
// milliseconds: 15032024103045123 is 15 March 2024, 10:30:45.123.
TDateTime TProtocolFieldDecoder::GetDateFromInt64(int64_t nValue) {
  const auto part = [nValue](int64_t divisor, int64_t size) {
    return static_cast<uint16_t>(nValue / divisor % size);
  };
  // The day is the topmost part, with no modulo to bound it. The clamp turns what is out of range
  // into 0 or 100, neither of which is a day.
  const auto day = static_cast<uint16_t>(std::clamp<int64_t>(nValue / 1'000'000'000'000'000, 0, 100));
  return MakeDateTime(part(1'000'000'000, 10'000), part(10'000'000'000'000, 100), day, part(10'000'000, 100),
                      part(100'000, 100), part(1'000, 100), part(1, 1'000));
}

// The reverse of GetDateFromInt64. The numbers are subtracted, not the times: from 10:30:59 to
// 10:31:00 it gives 100,000 - 59,000 = 41,000, so only adding it to the same last number gives the
// date back.
int64_t TProtocolFieldDecoder::DateTimeToInt64(TDateTime dtValue, TDateTime dtLastValue) {
  const auto number = [](TDateTime value) {
    const platform::CalendarTime time = SplitDateTime(value);
    return int64_t{time.wDay} * 1'000'000'000'000'000 + int64_t{time.wMonth} * 10'000'000'000'000 +
           int64_t{time.wYear} * 1'000'000'000 + int64_t{time.wHour} * 10'000'000 +
           int64_t{time.wMinute} * 100'000 + int64_t{time.wSecond} * 1'000 + time.wMilliseconds;
  };
  return number(dtValue) - (dtLastValue == 0.0 ? 0 : number(dtLastValue));
}

// Frames

namespace {

// By message id: the length is in one byte behind the id, in two (the high one first), or always the same.
constexpr std::string_view kLengthKinds =
    "111FFFF1221122221211"  // 0
    "11122111211222211111"  // 20
    "211122122-2221212-22"  // 40
    "----2122--22222---22"  // 60
    "-22222---222---221-2"  // 80
    "--222222222";          // 100
// Ids beyond the table are treated like those marked '-', which have no known length.
char LengthKind(uint8_t id) { return id < kLengthKinds.size() ? kLengthKinds[id] : '-'; }

}  // namespace

// Two bytes up to the id, plus the one or two length bytes. That many must be there before
// MarketDataFrameLength is called, which reads them without checking.
size_t MarketDataHeaderSize(uint8_t id) {
  const char kind = LengthKind(id);
  return kind == '1' ? 3 : kind == '2' ? 4 : 2;
}

int32_t MarketDataFrameLength(std::string_view data) {
  constexpr int32_t kFixed[] = {11, 3, 3, 4};  // from id 3 on
  const auto byte = [data](size_t at) { return static_cast<uint8_t>(data[at]); };
  const uint8_t id = byte(1);
  const char kind = LengthKind(id);
  // 'F' stands only at ids 3 to 6, so the index stays within 0 to 3.
  if (kind == 'F') return kFixed[id - 3];
  // Bytes 01 2C give 1 << 8 | 0x2C = 300. An unknown id gets 0 and so ends as -1 below, as does a
  // length that leaves nothing behind the header.
  const int32_t length = kind == '1' ? byte(2) : kind == '2' ? byte(2) << 8 | byte(3) : 0;
  const int32_t smallest = kind == '1' ? 4 : 5;
  return length < smallest ? -1 : length;
}

// Writes the count, then the bytes. 300 bytes do not fit a one-byte count, so the overflow flag is
// set; from then on no counted field is added, and Finish returns nothing.
TFrameWriter& TFrameWriter::Counted(std::string_view bytes, size_t countSize) {
  const size_t limit = countSize == 1 ? 0xFF : 0xFFFF;
  if (bytes.size() > limit) m_Overflow = true;
  if (m_Overflow) return *this;
  countSize == 1 ? Byte(static_cast<uint8_t>(bytes.size())) : Word(static_cast<uint16_t>(bytes.size()));
  return Bytes(bytes);
}

TFrameWriter& TFrameWriter::Count1(size_t count) {
  if (count > 0xFF) m_Overflow = true;
  // A count that is too big is written cut off, but the flag keeps such a frame from being
  // returned.
  return Byte(static_cast<uint8_t>(count));
}

TFrameWriter& TFrameWriter::Text8(std::string_view text) { return Counted(BytesFromText(text), 2); }
TFrameWriter& TFrameWriter::Text1(std::string_view text) { return Counted(BytesFromText(text), 1); }
TFrameWriter& TFrameWriter::TextAnsi(std::string_view text) { return Counted(AnsiFromText(text), 2); }
TFrameWriter& TFrameWriter::TextUTF8(std::string_view text) { return Counted(text, 2); }

TFrameWriter& TFrameWriter::Bytes(std::string_view bytes) {
  m_Frame += bytes;
  return *this;
}

TFrameWriter& TFrameWriter::CutTextUTF8(std::string_view text) {
  // Remembers where the count starts, not the text, because CutText has to rewrite both.
  m_CutTexts.push_back(m_Frame.size());
  return TextUTF8(text.substr(0, kMaxFrameSize));
}

void TFrameWriter::CutText(size_t start, size_t excess) {
  uint16_t length;
  std::memcpy(&length, &m_Frame[start], sizeof length);
  const std::string_view text = std::string_view(m_Frame).substr(start + sizeof length, length);
  // An excess larger than the text empties it. With 10 bytes and an excess of 3, 7 are kept, or
  // fewer if a character would be split there.
  size_t kept = length - std::min<size_t>(length, excess);
  while (kept > 0 && kept < length && (text[kept] & 0xC0) == 0x80) --kept;  // never inside a character
  m_Frame.erase(start + sizeof length + kept, length - kept);
  length = static_cast<uint16_t>(kept);
  std::memcpy(&m_Frame[start], &length, sizeof length);
}

std::string TFrameWriter::Finish(size_t limit) {
  // Added before the cutting, so that the end counts towards the limit.
  m_Frame += kFrameEnd;
  // Goes from the last text back to the first: erasing bytes in a later text does not move the
  // positions remembered for earlier ones.
  for (; m_Frame.size() > limit && !m_CutTexts.empty() && !m_Overflow; m_CutTexts.pop_back()) {
    CutText(m_CutTexts.back(), m_Frame.size() - limit);
  }
  if (m_Overflow || m_Frame.size() > limit) return {};
  const auto length = static_cast<uint16_t>(m_Frame.size());
  // The length covers the whole frame, end included, and goes into bytes 2 and 3 with the low one
  // first. The frame is then moved out, so the writer is used up.
  std::memcpy(&m_Frame[2], &length, sizeof length);
  return std::move(m_Frame);
}

std::string TFrameWriter::FinishBigEndian() {
  std::string frame = Finish();
  // Finish wrote the low byte first, and here the high one has to lead. An empty result has no
  // such bytes to swap.
  if (!frame.empty()) std::swap(frame[2], frame[3]);
  return frame;
}

}  // namespace kestro
