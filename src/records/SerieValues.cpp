/*
 * Turns one untyped series item into the common TSerieValues record. ReadSerieItem chooses the
 * concrete type from the series identifier alone, casts the pointer to it and copies the fields,
 * with ReadTrade for single trades and ReadTotals for the fields that two other kinds share. The
 * identifier must describe the item truly, because nothing in the item itself is checked.
 */
#include "records/SerieValues.h"

namespace kestro {
namespace {

// A trade becomes a candle with one price and one deal, its whole quantity and volume booked to
// the side in TradeType: a Buyer trade of 300 gives nAgrQtdBuy 300, nAgrQtdSell 0 and nAgrNegBuy
// 1. Any other type leaves both sides at zero.
TSerieValues ReadTrade(const IntraSignal& trade) {
  const bool isBuyer = trade.TradeType == TTradeType::Buyer, isSeller = trade.TradeType == TTradeType::Seller;
  TSerieValues values;
  values.dtDate = TDateTime{trade.dtDate};
  values.nQuoteNumber = trade.nTradeNumber;
  values.dOpen = values.dMax = values.dMin = values.dClose = trade.dPrice;
  values.sVolume = trade.sVol;
  values.nQtd = trade.nQtd;
  values.nNegocios = 1;
  values.sAgrVolBuy = isBuyer ? values.sVolume : 0;
  values.sAgrVolSell = isSeller ? values.sVolume : 0;
  values.nAgrQtdBuy = isBuyer ? values.nQtd : 0;
  values.nAgrQtdSell = isSeller ? values.nQtd : 0;
  values.nAgrNegBuy = isBuyer;
  values.nAgrNegSell = isSeller;
  values.nBuyAgent = trade.nBuyAgent;
  values.nSellAgent = trade.nSellAgent;
  values.TradeType = trade.TradeType;
  return values;
}

// Price actions and candles of the book have the fields of a candle, in an order of their own.
template <class Item>
void ReadTotals(const Item& item, TSerieValues& values) {
  // Prices are left to the caller, since one item type has a single price and the other has four.
  values.dtDate = item.dtDate;
  values.sVolume = item.sVolume;
  values.nQtd = item.nQtd;
  values.nNegocios = item.nNegocios;
  values.sAgrVolBuy = item.sAgrVolBuy;
  values.sAgrVolSell = item.sAgrVolSell;
  values.nAgrQtdBuy = item.nAgrQtdBuy;
  values.nAgrQtdSell = item.nAgrQtdSell;
  values.nAgrNegBuy = item.nAgrNegBuy;
  values.nAgrNegSell = item.nAgrNegSell;
}

}  // namespace

TSerieValues ReadSerieItem(const TDataSerieIdentifier& id, const void* item) {
  TSerieValues values;
  if (id.IsTradeSerie()) return ReadTrade(*static_cast<const IntraSignal*>(item));
  // A price-action series with another offset goes on to the tests below.
  if (id.Level == TDataSerieLevel::PriceAction && id.Offset == 1) {
    const auto& action = *static_cast<const PriceActionRec*>(item);
    ReadTotals(action, values);
    values.nQuoteNumber = action.nQuoteNumber;
    values.dOpen = values.dMax = values.dMin = values.dClose = action.dPrice;
  } else if (id.Level == TDataSerieLevel::BookMap) {
    const auto& candle = *static_cast<const BMCotacao*>(item);
    ReadTotals(candle, values);
    values.dOpen = candle.dOpen;
    values.dMax = candle.dMax;
    values.dMin = candle.dMin;
    values.dClose = candle.dClose;
  } else if (id.IsVolumeSerie()) {
    const auto& volume = *static_cast<const VolumeQuoteRec*>(item);
    values.dtDate = volume.dtDate;
    values.nQuoteNumber = volume.nQuoteNumber;
    values.dOpen = values.dMax = values.dMin = values.dClose = volume.dPrice;
  } else {
    // Assigns just the QuoteRec base, so the agents and TradeType keep their defaults.
    static_cast<QuoteRec&>(values) = *static_cast<const QuoteRec*>(item);
  }
  return values;
}

}  // namespace kestro
