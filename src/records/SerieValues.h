#pragma once

#include <cstdint>

#include "records/DataSerieRecords.h"
#include "records/MarketCodes.h"
#include "records/SerieItems.h"

namespace kestro {

// One item of a series, whatever its kind.
struct TSerieValues : QuoteRec {
  int32_t nBuyAgent = 0;  // of a single trade, as are the next two
  int32_t nSellAgent = 0;
  TTradeType TradeType = kNoTradeType;

  TQuoteIdentifier QuoteID() const { return {dtDate, nQuoteNumber}; }
};
TSerieValues ReadSerieItem(const TDataSerieIdentifier& id, const void* item);

}  // namespace kestro
