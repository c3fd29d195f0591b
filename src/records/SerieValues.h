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

  // To what they are worth now, with the corporate events of an asset that has AjustaPreco and its like.
  template <class Adjuster>
  void Adjust(Adjuster& events, bool bPrices = true) {
    for (double* const price : {&dOpen, &dMax, &dMin, &dClose})
      if (bPrices) *price = events.AjustaPreco(*price, dtDate);
    for (double* const volume : {&sVolume, &sAgrVolBuy, &sAgrVolSell})
      *volume = events.AjustaVolume(*volume, dtDate);
    for (int64_t* const quantity : {&nQtd, &nAgrQtdBuy, &nAgrQtdSell})
      *quantity = events.AjustaQuantidade(*quantity, dtDate);
  }
};
TSerieValues ReadSerieItem(const TDataSerieIdentifier& id, const void* item);

}  // namespace kestro
