/*
 * Decodes history items and the agents summary from payloads whose values lie one after another at
 * fixed widths. The item readers share small helpers and move one reader forward, so the order of
 * the calls is the layout of the message. DecodeAgentsSummary makes a reader of its own and checks
 * sizes first.
 */
#include "marketdata/LumeranPayloadsU.h"

#include <algorithm>

namespace kestro {
namespace {

// The fold runs from left to right, so arguments must stand in message order. Each is read as the
// type of its member: changing that type changes what is taken from the reader.
template <class... Fields>
void ReadFields(TBinaryReader& reader, Fields&... fields) {
  ((fields = reader.Read<Fields>()), ...);
}
void ReadPrices(TBinaryReader& reader, QuoteRec& c) {
  ReadFields(reader, c.dOpen, c.dMax, c.dMin, c.dClose, c.sVolume, c.nQtd, c.nNegocios);
}
template <class Item>
void ReadAggressors(TBinaryReader& reader, Item& c) {
  ReadFields(reader, c.sAgrVolBuy, c.sAgrVolSell, c.nAgrQtdBuy, c.nAgrQtdSell, c.nAgrNegBuy, c.nAgrNegSell);
}

}  // namespace

QuoteMarkRec ReadDailyHistoryItem(TBinaryReader& reader) {
  QuoteMarkRec item;
  item.dtDate = reader.ReadDouble();
  ReadPrices(reader, item);
  ReadFields(reader, item.sAjuste, item.nContOpen);
  ReadAggressors(reader, item);
  ReadFields(reader, item.dMarkPrice);
  return item;
}

QuoteMarkRec ReadQuoteHistoryItem(TBinaryReader& reader) {
  QuoteMarkRec item;
  item.dtDate = reader.ReadDouble();
  ReadFields(reader, item.nQuoteNumber);
  ReadPrices(reader, item);
  ReadAggressors(reader, item);
  return item;
}

PriceActionRec ReadPriceActionHistoryItem(TBinaryReader& reader) {
  PriceActionRec item;
  item.dtDate = reader.ReadDouble();
  ReadFields(reader, item.nQuoteNumber, item.dPrice, item.sVolume, item.nQtd, item.nNegocios);
  ReadAggressors(reader, item);
  return item;
}

VolumeQuoteRec ReadVolumeQuoteHistoryItem(TBinaryReader& reader) {
  VolumeQuoteRec item;
  ReadFields(reader, item.nQuoteNumber, item.dPrice);
  for (VolumeQuoteRec::Group& group : item.arGroups)
    ReadFields(reader, group.nFirst, group.nSecond, group.nNegocios);
  for (double& value : item.arValues) ReadFields(reader, value);
  for (int32_t& count : item.arCounts) ReadFields(reader, count);
  return item;
}

// A payload shorter than the header gives an empty summary, and bytes after the last whole item
// are ignored.
AgentsSummaryRec DecodeAgentsSummary(std::string_view payload) {
  // An item is one 4-byte integer and four 8-byte ones, 36 bytes.
  constexpr size_t kHeaderSize = 13, kItemSize = 36;
  constexpr double kMoney = 10'000;
  AgentsSummaryRec summary;
  if (payload.size() < kHeaderSize) return summary;

  TBinaryReader reader(payload);
  const int32_t announced = reader.ReadInteger();
  ReadFields(reader, summary.nBolsa, summary.nHeader);
  // A negative count becomes 0. A payload of 85 bytes that announces 5 items has 72 after the
  // header and gives 2.
  summary.lstItems.resize(std::min<size_t>(std::max(announced, 0), reader.Remaining() / kItemSize));
  for (AgentsSummaryItemRec& item : summary.lstItems) {
    item.nAgentID = reader.ReadInteger();
    // Money travels in ten-thousandths: 12500 is 1.25.
    item.dFirstValue = static_cast<double>(reader.ReadInt64()) / kMoney;
    item.nFirstQtd = reader.ReadInt64();
    item.dSecondValue = static_cast<double>(reader.ReadInt64()) / kMoney;
    item.nSecondQtd = reader.ReadInt64();
  }
  return summary;
}

}  // namespace kestro
