#pragma once

#include <variant>
#include <vector>

#include "records/AgentTradeRecords.h"
#include "records/DataSerieRecords.h"
#include "records/MarketDataRecords.h"
#include "records/SerieItems.h"

namespace kestro {

// One change of a series as the server sends it: an item, or one that was taken back.
struct TSerieSignal {
  std::variant<IntraSignal, TradeCancel, QuoteRec, QuoteUpdateRec, PriceActionRec, VolumeQuoteRec,
               TQuoteIdentifier>
      Value;

  TQuoteType QuoteType() const;
  TQuoteIdentifier QuoteID() const;
};

// Changes of one series that wait together, the oldest first.
struct TSerieSignals {
  TDataSerieIdentifier DataSerieID;
  std::vector<TSerieSignal> lstSignals;
  QuoteTimeStampTrack TimeStamp;  // of the first one
};

}  // namespace kestro
