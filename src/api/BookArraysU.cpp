/*
 * Packs one side of a book into a single malloc block for the host: the number of entries, the
 * size of the block in bytes, then the entries without padding. TArrayWriter only moves forward,
 * so the order of the Put calls is the layout.
 */
#include "api/BookArraysU.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>
#include <string_view>

#include "api/HostTextsU.h"

namespace kestro {
namespace {

// Writes values one after the other into a block of exactly the size that they need.
class TArrayWriter final {
 public:
  TArrayWriter(size_t count, size_t size) : m_Array(malloc(size)), m_At(static_cast<char*>(m_Array.get())) {
    if (!m_Array) throw std::bad_alloc();
    Put(static_cast<int32_t>(count));
    Put(static_cast<int32_t>(size));
  }
  template <class T>
  void Put(T value) {
    std::memcpy(m_At, &value, sizeof value);
    m_At += sizeof value;
  }
  void PutQuantity(int64_t quantity, TBookArrayVersion version) {
    version == TBookArrayVersion::V2 ? Put(quantity) : Put(static_cast<int32_t>(quantity));
  }
  void PutText(std::u16string_view text) {  // of plain characters
    Put(static_cast<uint16_t>(text.size()));
    m_At = std::ranges::copy(text, m_At).out;
  }
  TBookArray Take() { return std::move(m_Array); }

 private:
  TBookArray m_Array;
  char* m_At;
};

}  // namespace

TBookArray MakeOfferArray(std::span<const BookOffer> offers, bool last, TBookArrayVersion version) {
  // The sizes must match what the loop writes, date text included. V1 is 4 bytes shorter because
  // its quantity has 32 bits; the 12 are count, size and closing flag. Two V2 offers take 2 * 53 +
  // 12 = 118 bytes.
  const size_t entry = version == TBookArrayVersion::V2 ? 53 : 49;
  TArrayWriter array(offers.size(), offers.size() * entry + 12);
  THostDateText date;
  for (const BookOffer& offer : offers) {
    array.Put(offer.dPrice);
    array.PutQuantity(offer.nQtd, version);
    array.Put(offer.nAgent);
    array.Put(offer.nOfferID);
    array.PutText(date.Of(offer.dtOffer));
  }
  array.Put(static_cast<uint32_t>(last));
  return array.Take();
}

TBookArray MakePriceArray(std::span<const BookPriceGroup> levels, TBookArrayVersion version) {
  if (levels.empty()) return nullptr;
  // No closing flag here, so only 8 bytes are added: three V1 levels take 56.
  const size_t entry = version == TBookArrayVersion::V2 ? 20 : 16;
  TArrayWriter array(levels.size(), levels.size() * entry + 8);
  for (const BookPriceGroup& level : levels) {
    array.Put(level.dPrice);
    array.PutQuantity(level.nQtd, version);
    array.Put(static_cast<int32_t>(level.nCount));
  }
  return array.Take();
}

}  // namespace kestro
