#pragma once

#include <string_view>

#include "core/FileUtilsU.h"
#include "records/AgentTradeRecords.h"
#include "records/SerieItems.h"

// The parts of market-data messages that are plain numbers in a row.
namespace kestro {

// One item of a history, by the kind of its data (TDataSerieDataType). They throw EStreamError when the
// message ends within the item.
IntraSignal ReadTradeHistoryItem(TBinaryReader& reader);
QuoteMarkRec ReadDailyHistoryItem(TBinaryReader& reader);
QuoteRec ReadQuoteHistoryItem(TBinaryReader& reader);
PriceActionRec ReadPriceActionHistoryItem(TBinaryReader& reader);
VolumeQuoteRec ReadVolumeQuoteHistoryItem(TBinaryReader& reader);

// Of the message by which a server says that it is alive; 0 when it is too short.
TDateTime ReadImAliveServerTime(std::string_view message);
// As many items as the payload holds whole, whatever it announces.
AgentsSummaryRec DecodeAgentsSummary(std::string_view payload);

}  // namespace kestro
