#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

#include "core/Currency.h"
#include "core/SecurityUtilsU.h"
#include "net/ProtocolFieldDecoderU.h"
#include "records/RoutingCodes.h"

// Frames of the routing link, written and read as lists of fields. The type of a field says how it travels:
// numbers, codes, flags and ids in their own width, amounts as Currency keeps them, the trade strategy in
// four bytes, texts behind a length of one byte. The names below stand for every other form.
//
//   return BrokerRequest(cancel, 2, cancel.strAccountID, cancel.strSenha, cancel.strClOrdID,
//   cancel.ostOrigin); fields.Read(trade.dtDate, trade.nQtd, trade.dPrice, trade.TradeType, trade.strExecID);
namespace kestro {

template <class T>
concept KrellFixedField = (std::is_arithmetic_v<T> ||
                           std::is_enum_v<T>)&&!std::is_same_v<T, TKrellTradeStrategy>;

namespace krell {

// To write: texts, in Windows-1252 like all others, behind a length of two bytes.
struct LongText {
  std::string_view strText;
};
struct NameText {  // the high byte of the length first
  std::string_view strText;
};
struct LowBytesText {  // of each character its low byte
  std::string_view strText;
};
inline int32_t Low32(int64_t value) { return static_cast<int32_t>(value); }
// A blank where there is none.
inline uint8_t ExchangeOrBlank(uint8_t exchange) { return exchange == 0 ? uint8_t{' '} : exchange; }

// To read: texts in Windows-1252. A plain std::string has one character a byte.
struct Ansi {
  std::string& strText;
};
struct LongAnsi {  // length of two bytes
  std::string& strText;
};
struct LongBytes {  // the same, one character a byte
  std::string& strText;
};
struct NameBytes {  // the high byte of the length first, one character a byte
  std::string& strText;
};
struct NameAnsi {
  std::string& strText;
};
struct Widened {  // four bytes
  int64_t& nValue;
};
struct Unused {
  size_t nBytes;
};

}  // namespace krell

// A frame for the routing server. It may hold a password, and wipes itself; on the road of an order it takes
// no memory from the heap.
class TKrellFrame final {
 public:
  template <class... Fields>
  explicit TKrellFrame(uint8_t nType, const Fields&... fields) {
    m_Bytes[0] = kFrameStart;
    m_Bytes[1] = static_cast<char>(nType);
    (Put(fields), ...);
    Finish();
  }
  ~TKrellFrame();
  TKrellFrame(const TKrellFrame&) = delete;
  TKrellFrame& operator=(const TKrellFrame&) = delete;

  // Empty when a text did not fit its length, the whole is longer than a frame may be, or Refuse() was
  // called.
  std::string_view Bytes() const { return {m_Bytes.data(), m_nSize}; }
  size_t Length() const { return m_nSize + m_nLost; }  // what it has, or would have if it were not too long

  // For the fields of records, which add themselves piece by piece: void AddTo(TKrellFrame&) const.
  template <class... Fields>
  void Add(const Fields&... fields) {
    (Put(fields), ...);
  }
  void Refuse(size_t nLost = 0) {  // there is no right way to send this
    m_bRefused = true;
    m_nLost += nLost;
  }

 private:
  template <class T>
  void Put(const T& field) {
    if constexpr (std::is_same_v<T, TKrellTradeStrategy>) {
      Put(static_cast<uint32_t>(field));
    } else if constexpr (KrellFixedField<T>) {
      Append(&field, sizeof field);
    } else if constexpr (std::is_same_v<T, Currency>) {
      Put(field.raw);
    } else if constexpr (std::is_same_v<T, TSecretText>) {
      PutText(field.Reveal(), 1);
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
      PutText(field, 1);
    } else {
      field.AddTo(*this);
    }
  }
  void Put(const krell::LongText& field) { PutText(field.strText, 2); }
  void Put(const krell::NameText& field) { PutText(field.strText, -2); }
  void Put(const krell::LowBytesText& field);

  void PutText(std::string_view text, int lengthSize);
  void PutCounted(std::string_view bytes, int lengthSize);
  void Append(const void* data, size_t size) {
    if (size > m_Bytes.size() - 1 - m_nSize) return Refuse(size);      // the end mark follows
    if (size != 0) std::memcpy(m_Bytes.data() + m_nSize, data, size);  // `data` may be null
    m_nSize += size;
  }
  void Finish();

  std::array<char, kMaxFrameSize> m_Bytes;
  size_t m_nSize = 4, m_nLost = 0;
  bool m_bRefused = false;
};

// A request about a broker. Its message id stands in front of the code and again behind it.
template <class... Fields>
TKrellFrame BrokerRequest(TBrokerID nBrokerID, TMessageID nMessageID, uint8_t nCode,
                          const Fields&... fields) {
  constexpr uint8_t kBrokerRequest = 4;
  return TKrellFrame(kBrokerRequest, static_cast<uint16_t>(IdValue(nBrokerID)), nMessageID, nCode, nMessageID,
                     fields...);
}
template <class Record, class... Fields>
TKrellFrame BrokerRequest(const Record& request, uint8_t nCode, const Fields&... fields) {
  return BrokerRequest(request.nBrokerID, request.nMessageID, nCode, fields...);
}

// Reads a message. As all readers of frames it never leaves it, and remembers that it tried.
class TKrellFields final : public TProtocolFieldDecoder {
 public:
  using TProtocolFieldDecoder::TProtocolFieldDecoder;

  // False when something was missing, now or before.
  template <class... Fields>
  bool Read(Fields&&... fields) {
    (Get(fields), ...);
    return !Failed();
  }
  template <class T>
  T Take() {
    T value{};
    Get(value);
    return value;
  }

  // What older servers leave out at the end of a message. From the first field on that does not lie wholly
  // inside, all keep their values and take no bytes.
  template <class... Fields>
  void ReadIfThere(Fields&&... fields) {
    static_cast<void>(
        ((RemainingSize() >= kLeast<std::remove_cvref_t<Fields>> && (Get(fields), true)) && ...));
  }
  // The same for fixed fields that come together or not at all.
  template <class... Fields>
  bool ReadAllIfThere(Fields&&... fields) {
    if (RemainingSize() < (kLeast<std::remove_cvref_t<Fields>> + ...)) return false;
    return Read(fields...);
  }
  void SkipIfThere(int32_t nBytes) { ResetPos(Position() + std::min(nBytes, RemainingSize())); }

  // How many items follow, each of so many bytes at least; more than can be there is a bad message.
  int32_t ReadCount(int32_t nLeastItem) {
    const auto count = Take<int32_t>();
    if (count >= 0 && count <= RemainingSize() / nLeastItem) return count;
    Fail();
    return 0;
  }

 private:
  template <class T>
  static constexpr int32_t FieldSize() {
    if constexpr (std::is_same_v<T, TKrellTradeStrategy> || std::is_same_v<T, krell::Widened>) return 4;
    if constexpr (std::is_same_v<T, Currency>) return 8;
    if constexpr (KrellFixedField<T>) return static_cast<int32_t>(sizeof(T));
    return 1;
  }
  template <class T>
  static constexpr int32_t kLeast = FieldSize<T>();

  template <class T>
  requires KrellFixedField<T> || std::is_same_v<T, TKrellTradeStrategy> || std::is_same_v<T, Currency>
  void Get(T& field) {
    if constexpr (std::is_same_v<T, bool>) {
      field = GetByteFromBuffer() != 0;
    } else if constexpr (std::is_same_v<T, TKrellTradeStrategy>) {
      field = static_cast<TKrellTradeStrategy>(Take<uint32_t>());
    } else if constexpr (std::is_same_v<T, Currency>) {
      field.raw = GetInt64FromBuffer2();
    } else {
      const std::string_view bytes = GetBytes(sizeof field);
      field = {};
      if (!bytes.empty()) std::memcpy(&field, bytes.data(), sizeof field);
    }
  }
  void Get(std::string& field) { field = GetText1(); }
  void Get(const krell::Ansi& field);
  void Get(const krell::LongAnsi& field) { field.strText = GetTextAnsi(); }
  void Get(const krell::LongBytes& field) { field.strText = GetText8(); }
  void Get(const krell::NameBytes& field) { field.strText = GetCharacters(BigLength()); }
  void Get(const krell::NameAnsi& field);
  void Get(const krell::Widened& field) { field.nValue = Take<int32_t>(); }
  void Get(const krell::Unused& field) { GetBytes(field.nBytes); }
  size_t BigLength();
};

}  // namespace kestro
