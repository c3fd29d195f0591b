#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <utility>

#include "core/GlobalTimeUtilsU.h"
#include "records/ItemTime.h"
#include "records/MarketCodes.h"

// The items of data series: single trades, candles, the trades at one price. The files hold them as they lie
// in memory, so their layout is fixed, and the same in every build.
namespace kestro {

// Fills a gap in front of an aligned field, so that equal items are equal bytes. What old files hold there
// does not count.
template <size_t Size>
struct TGap {
  std::array<std::byte, Size> zero{};
  constexpr bool operator==(const TGap&) const { return true; }
};

// A trade. Packed: take no reference to a field.
struct [[gnu::packed]] IntraSignal {
  TDateTime dtDate = 0;
  uint32_t nTradeNumber = 0;  // of the day
  double dPrice = 0;
  int64_t nQtd = 0;
  double sVol = 0;  // in money
  int32_t nBuyAgent = 0;
  int32_t nSellAgent = 0;
  TTradeType TradeType{};

  bool operator==(const IntraSignal& other) const;
  std::string ToString() const;
  std::string ToStringShort() const;
};

// A candle.
struct alignas(8) QuoteRec {
  TItemTime dtDate;
  uint32_t nQuoteNumber = 0;  // within its time
  TGap<4> Gap12;
  double dOpen = 0;
  double dMax = 0;
  double dMin = 0;
  double dClose = 0;
  double sVolume = 0;  // in money
  int64_t nQtd = 0;
  uint32_t nNegocios = 0;  // number of trades
  TGap<4> Gap68;
  double sAgrVolBuy = 0;  // started by buyers, by sellers
  double sAgrVolSell = 0;
  int64_t nAgrQtdBuy = 0;
  int64_t nAgrQtdSell = 0;
  uint32_t nAgrNegBuy = 0;
  uint32_t nAgrNegSell = 0;
  double sAjuste = 0;  // settlement price
  int64_t nContOpen = 0;

  bool operator==(const QuoteRec&) const = default;
  std::string ToString() const;
  std::string ToStringShort() const;
};

// A candle of a day, a week, a month or a year.
struct QuoteMarkRec : QuoteRec {
  double dMarkPrice = 0;

  bool operator==(const QuoteMarkRec&) const = default;
  std::string ToString() const;
};

// The trades of a day at one price.
struct alignas(8) VolumeQuoteRec {
  struct Group {
    int64_t nFirst = 0;
    int64_t nSecond = 0;
    uint32_t nNegocios = 0;
    TGap<4> Gap20;

    bool operator==(const Group&) const = default;
  };

  TItemTime dtDate;
  uint32_t nQuoteNumber = 0;
  TGap<4> Gap12;
  double dPrice = 0;
  std::array<Group, 3> arGroups;
  std::array<double, 4> arValues{};
  std::array<int32_t, 2> arCounts{};

  bool operator==(const VolumeQuoteRec&) const = default;
};
std::string VolumeQuoteItemToStringShort(const VolumeQuoteRec& item);

// The trades at one price within a stretch of time.
struct alignas(8) PriceActionRec {
  TItemTime dtDate;
  uint32_t nQuoteNumber = 0;
  TGap<4> Gap12;
  double dPrice = 0;
  double sVolume = 0;
  int64_t nQtd = 0;
  uint16_t nNegocios = 0;
  TGap<6> Gap42;
  double sAgrVolBuy = 0;
  double sAgrVolSell = 0;
  int64_t nAgrQtdBuy = 0;
  int64_t nAgrQtdSell = 0;
  uint16_t nAgrNegBuy = 0;
  uint16_t nAgrNegSell = 0;
  TGap<4> Gap84;

  bool operator==(const PriceActionRec&) const = default;
};
std::string PriceActionItemToStringShort(const PriceActionRec& item);

using THeatMapArray = std::array<uint8_t, 35>;
using TPriceMapArray = std::array<double, 35>;

// A candle with the heat of the book around its price.
struct alignas(8) BMCotacao {
  TItemTime dtDate;
  double dOpen = 0;
  double dMax = 0;
  double dMin = 0;
  double dClose = 0;
  double sVolume = 0;
  int64_t nQtd = 0;
  uint32_t nNegocios = 0;
  TGap<4> Gap60;
  double sAgrVolBuy = 0;
  double sAgrVolSell = 0;
  int64_t nAgrQtdBuy = 0;
  int64_t nAgrQtdSell = 0;
  uint32_t nAgrNegBuy = 0;
  uint32_t nAgrNegSell = 0;
  double sBuyPrice = 0;
  double sSellPrice = 0;
  THeatMapArray arBuyHeat{};
  THeatMapArray arSellHeat{};
  TGap<2> Gap190;
  TPriceMapArray arBuyPrice{};
  TPriceMapArray arSellPrice{};

  bool operator==(const BMCotacao&) const = default;
};

// A candle as the market-data server updates it. Not stored.
struct QuoteUpdateRec : QuoteMarkRec {
  TTradeType TradeType{};
  int64_t nLastTradeQnt = 0;
  bool bIsUpdate = false;
};
std::string QuoteUpdateToString(const QuoteUpdateRec& update);

// Owns the bytes of one item; which record they are, its series tells. Trades need no memory of their own, so
// that millions of them can travel between threads.
class TSerieItem {
 public:
  TSerieItem() = default;                             // none
  explicit TSerieItem(size_t size) : m_nSize(size) {  // all bytes zero
    if (size > sizeof m_Small) m_pLarge = std::make_unique<std::byte[]>(size);
  }
  TSerieItem(const void* bytes, size_t size) : TSerieItem(size) { std::memcpy(Data(), bytes, size); }
  template <class Record>
  requires std::is_class_v<Record>
  explicit TSerieItem(const Record& record) : TSerieItem(&record, sizeof record) {}
  TSerieItem(const TSerieItem& other) : TSerieItem(other.Data(), other.m_nSize) {}
  TSerieItem(TSerieItem&& other) noexcept { swap(other); }
  TSerieItem& operator=(TSerieItem other) noexcept {
    swap(other);
    return *this;
  }

  explicit operator bool() const { return m_nSize > 0; }
  size_t Size() const { return m_nSize; }
  void* Data() { return m_pLarge ? m_pLarge.get() : m_Small.data(); }
  const void* Data() const { return const_cast<TSerieItem*>(this)->Data(); }
  // The item as a record of its series. Throws when it is smaller.
  template <class Record>
  Record& As() {
    if (m_nSize < sizeof(Record)) throw std::length_error("The item is of another series");
    return *static_cast<Record*>(Data());
  }
  template <class Record>
  const Record& As() const {
    return const_cast<TSerieItem*>(this)->As<Record>();
  }

 private:
  void swap(TSerieItem& other) noexcept {
    std::swap(m_nSize, other.m_nSize);
    std::swap(m_pLarge, other.m_pLarge);
    std::swap(m_Small, other.m_Small);
  }

  size_t m_nSize = 0;
  std::unique_ptr<std::byte[]> m_pLarge;
  std::array<std::byte, 48> m_Small{};
};

// An item that somebody else owns, or none. It brings its size, so that a series never reads past the end of
// an item of another one.
class TSerieItemView {
 public:
  constexpr TSerieItemView(std::nullptr_t = nullptr) {}  // NOLINT(google-explicit-constructor)
  constexpr TSerieItemView(const void* bytes, size_t size) : m_pData(bytes), m_nSize(bytes ? size : 0) {}
  TSerieItemView(const TSerieItem& item)  // NOLINT(google-explicit-constructor)
      : TSerieItemView(item.Data(), item.Size()) {}
  template <class Record>
  requires std::is_trivially_copyable_v<Record>
  constexpr TSerieItemView(const Record* record)  // NOLINT(google-explicit-constructor)
      : TSerieItemView(record, sizeof(Record)) {}

  const void* Data() const { return m_pData; }
  size_t Size() const { return m_nSize; }

 private:
  const void* m_pData = nullptr;
  size_t m_nSize = 0;
};

}  // namespace kestro
