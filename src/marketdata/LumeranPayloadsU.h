#pragma once

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "core/FileUtilsU.h"
#include "records/AgentTradeRecords.h"
#include "records/SerieItems.h"

// The parts of market-data messages that are plain numbers in a row.
namespace kestro {

// One item of a history, by the kind of its data (TDataSerieDataType). They throw EStreamError when the
// message ends within the item.
inline IntraSignal ReadTradeHistoryItem(TBinaryReader& reader) {
  constexpr int32_t kMostAgents = 1'000'000;
  IntraSignal trade;
  std::memcpy(&trade, reader.ReadBytes(sizeof trade).data(), sizeof trade);  // as series hold them
  if (std::abs(int64_t{trade.nBuyAgent}) > kMostAgents) trade.nBuyAgent = 0;
  if (std::abs(int64_t{trade.nSellAgent}) > kMostAgents) trade.nSellAgent = 0;
  return trade;
}
QuoteMarkRec ReadDailyHistoryItem(TBinaryReader& reader);
QuoteMarkRec ReadQuoteHistoryItem(TBinaryReader& reader);
PriceActionRec ReadPriceActionHistoryItem(TBinaryReader& reader);
VolumeQuoteRec ReadVolumeQuoteHistoryItem(TBinaryReader& reader);  // without a date

// As many items as the payload holds whole, whatever it announces.
AgentsSummaryRec DecodeAgentsSummary(std::string_view payload);

}  // namespace kestro
