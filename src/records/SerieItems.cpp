/*
 * Compares trades and writes trades, candles and price items as text. The long texts name their
 * fields and build on each other, a derived record adding its own fields to the text of QuoteRec.
 * The short ones give a bracketed selection of values, so items that differ only in an omitted
 * field look the same there.
 */
#include "records/SerieItems.h"

#include <fmt/format.h>

#include "core/Format.h"
#include "core/KestroDateUtils.h"
#include "records/DataSerieRecords.h"
#include "records/Layout.h"
#include "records/RecordText.h"

namespace kestro {
namespace {

// "date.millisecond", as the short texts begin.
std::string ShortTime(TDateTime time) {
  return fmt::format("{}.{}", DateToLogString(time), MillisecondOfTime(time));
}

}  // namespace

// Times are compared as TItemTime, the type in which the candles hold theirs; a defaulted
// comparison would use the raw TDateTime. Prices and volumes must match exactly, and a NaN in
// either makes a trade unequal even to itself.
bool IntraSignal::operator==(const IntraSignal& other) const {
  return TItemTime(dtDate) == TItemTime(other.dtDate) && nTradeNumber == other.nTradeNumber &&
         dPrice == other.dPrice && nQtd == other.nQtd && sVol == other.sVol && nBuyAgent == other.nBuyAgent &&
         nSellAgent == other.nSellAgent && TradeType == other.TradeType;
}

std::string IntraSignal::ToString() const {
  const IntraSignal& t = *this;
  // The braces copy each number out of the packed record, so that RecordText gets temporaries and
  // no reference to a field. dPrice directly follows a four-byte number and need not be aligned.
  return RecordText(" dtDate=", DateToLogString(t.dtDate), " nTradeNumber=", uint32_t{t.nTradeNumber},
                    " dPrice=", double{t.dPrice}, " nQtd=", int64_t{t.nQtd}, " sVol=", double{t.sVol},
                    " nBuyAgent=", int32_t{t.nBuyAgent}, " nSellAgent=", int32_t{t.nSellAgent},
                    " TradeType=", TradeTypeToString(t.TradeType));
}

std::string IntraSignal::ToStringShort() const {
  return RecordText("[Trade: (", ShortTime(dtDate), " | ", uint32_t{nTradeNumber}, " | ", double{dPrice},
                    " | ", int64_t{nQtd}, " | ", double{sVol}, ")]");
}

std::string QuoteRec::ToString() const {
  return RecordText(" dtDate=", DateToLogString(dtDate), " nQuoteNumber=", nQuoteNumber, " dOpen=", dOpen,
                    " dMax=", dMax, " dMin=", dMin, " dClose=", dClose, " sVolume=", sVolume, " nQtd=", nQtd,
                    " nNegocios=", nNegocios, " sAgrVolBuy=", sAgrVolBuy, " sAgrVolSell=", sAgrVolSell,
                    " nAgrQtdBuy=", nAgrQtdBuy, " nAgrQtdSell=", nAgrQtdSell, " nAgrNegBuy=", nAgrNegBuy,
                    " nAgrNegSell=", nAgrNegSell, " sAjuste=", sAjuste, " nContOpen=", nContOpen);
}

std::string QuoteRec::ToStringShort() const {
  // The number in parentheses tells apart candles of the same time.
  return RecordText("[Quote: (", ShortTime(dtDate), "(", nQuoteNumber, ") ", dOpen, " | ", dMax, " | ", dMin,
                    " | ", dClose, " | ", sVolume, " | ", nQtd, " | ", nNegocios, ")]");
}

std::string QuoteMarkRec::ToString() const {
  // The qualified call is needed: a plain ToString() would call this method again without end.
  return RecordText(QuoteRec::ToString(), " dMarkPrice=", dMarkPrice);
}

std::string QuoteUpdateToString(const QuoteUpdateRec& update) {
  // Takes the text of QuoteRec, not that of QuoteMarkRec, which would write dMarkPrice a second
  // time.
  return RecordText(update.QuoteRec::ToString(), " TradeType=", TradeTypeToString(update.TradeType),
                    " nLastTradeQnt=", update.nLastTradeQnt, " bIsUpdate=", update.bIsUpdate,
                    " dMarkPrice=", update.dMarkPrice);
}

std::string PriceActionItemToStringShort(const PriceActionRec& item) {
  return RecordText("[PriceAction: (", ShortTime(item.dtDate), "(", item.nQuoteNumber, ") ", item.dPrice,
                    " | ", item.sVolume, " | ", item.nQtd, " | ", item.nNegocios, ")]");
}

std::string VolumeQuoteItemToStringShort(const VolumeQuoteRec& item) {
  // Shows only time, number and price; arGroups, arValues and arCounts do not appear.
  return RecordText("[VolumeQuote: ", DateTimeMsToLogString(item.dtDate), "(", item.nQuoteNumber, ") | ",
                    item.dPrice, "]");
}

}  // namespace kestro
