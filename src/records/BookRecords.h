#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <string>
#include <vector>

#include "core/GlobalTimeUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/CodeTable.h"
#include "records/DataSerieRecords.h"

// Offer books and price books, and the changes that the market-data server sends for them.
namespace kestro {

KESTRO_CODES(TBookSide, Buy, Sell, Both = 254, None);
inline std::string BookSideToString(TBookSide side) { return CodeToName(side); }

// No price: of an empty level, of the theoretical price while there is no auction, and of an offer that
// stands at the theoretical price.
inline constexpr double kInvalidPrice = -std::numeric_limits<double>::infinity();

struct BookOffer {
  TDateTime dtOffer = 0;
  double dPrice = 0;
  int64_t nQtd = 0;
  int32_t nAgent = 0;
  int64_t nOfferID = 0;
};

// All offers at one price.
struct BookPriceGroup {
  double dPrice = 0;
  int64_t nQtd = 0;
  uint32_t nCount = 0;
};

// What an update does. Books tell their subscribers with a TBookChangeKind, which counts differently.
enum class TActionType : uint8_t { atAdd, atEdit, atDelete, atDeleteFrom, atFullBook };

// The best offer of one side.
struct NewTinyBookSignal {
  TAssetIdentifier AssetID;
  double dPrice = 0;
  int64_t nQtd = 0;
  TBookSide Side{};
  bool bPriceBook = false;  // of the price book, not of the offer book
};

// The best offers of both sides, as far as they are known.
struct TinyBookAggregatedData {
  TAssetIdentifier AssetID;
  double dBuyPrice = 0;
  int64_t nBuyQtd = 0;
  bool bHasBuy = false;
  double dSellPrice = 0;
  int64_t nSellQtd = 0;
  bool bHasSell = false;
  bool bPriceBook = false;
  bool bLineLost = false;  // what was told before is old

  // One side as the server tells it.
  static TinyBookAggregatedData Of(const NewTinyBookSignal& signal) {
    const bool buy = signal.Side == TBookSide::Buy, sell = signal.Side == TBookSide::Sell;
    return {.AssetID = signal.AssetID,
            .dBuyPrice = buy ? signal.dPrice : 0,
            .nBuyQtd = buy ? signal.nQtd : 0,
            .bHasBuy = buy,
            .dSellPrice = sell ? signal.dPrice : 0,
            .nSellQtd = sell ? signal.nQtd : 0,
            .bHasSell = sell,
            .bPriceBook = signal.bPriceBook};
  }
  void Merge(const TinyBookAggregatedData& next) {
    if (next.bLineLost) *this = {.AssetID = next.AssetID, .bLineLost = true};
    if (next.bHasBuy) {
      dBuyPrice = next.dBuyPrice;
      nBuyQtd = next.nBuyQtd;
      bHasBuy = true;
    }
    if (next.bHasSell) {
      dSellPrice = next.dSellPrice;
      nSellQtd = next.nSellQtd;
      bHasSell = true;
    }
    bPriceBook |= next.bPriceBook;
  }
};

// One change of an offer book. In an edit, quantity and offer id are differences: the book adds them to what
// it holds.
struct BookOfferUpdateSignal {
  TAssetIdentifier AssetID;
  TActionType Action{};
  int32_t nPosition = 0;  // as the server counts: 0 is the first of the side
  TBookSide Side{};
  double dPrice = 0;
  bool bHasPrice = false;
  int64_t nQtd = 0;
  bool bHasQtd = false;
  TDateTime dtDate = 0;
  bool bHasDate = false;
  int64_t nOfferID = 0;
  bool bHasOfferID = false;
  uint32_t nAgent = 0;
  bool bHasAgent = false;
  std::vector<BookOffer> lstBuy;  // of a full book
  std::vector<BookOffer> lstSell;
  int64_t nDelay = 0;  // when it was made (HighResNowNs)
};

// One change of a price book. In an edit, quantity and count are differences.
struct BookPriceDepthUpdateSignal {
  TAssetIdentifier AssetID;
  TActionType Action{};
  int32_t nPosition = 0;
  TBookSide Side{};
  double dPrice = 0;
  int64_t nQtd = 0;
  int64_t nCount = 0;
  std::vector<BookPriceGroup> lstBuy;  // of a full book
  std::vector<BookPriceGroup> lstSell;
};

// The positions of a side that an update changed.
struct TBookUpdateRange {
  static constexpr int32_t kEnd = std::numeric_limits<int32_t>::max();

  int32_t nFirst = kEnd;  // nothing changed, or the update could not be applied
  int32_t nLast = std::numeric_limits<int32_t>::min();

  static constexpr TBookUpdateRange Create(int32_t position) { return {position, position}; }
  bool operator==(const TBookUpdateRange&) const = default;
};
inline constexpr TBookUpdateRange BookRangeNone{};
inline constexpr TBookUpdateRange BookRangeAll{0, TBookUpdateRange::kEnd};

}  // namespace kestro
