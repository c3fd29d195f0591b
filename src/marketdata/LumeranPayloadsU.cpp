#include "marketdata/LumeranPayloadsU.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/RuntimeInformationU.h"

namespace kestro {
namespace {

template <class... Fields>
void ReadFields(TBinaryReader& reader, Fields&... fields) {
  ((fields = reader.Read<Fields>()), ...);
}

int32_t ReadAgent(TBinaryReader& reader) {
  constexpr int32_t kLast = 1'000'000;
  const int32_t agent = reader.ReadInteger();
  return agent >= -kLast && agent <= kLast ? agent : 0;
}

}  // namespace

IntraSignal ReadTradeHistoryItem(TBinaryReader& reader) {
  IntraSignal item;
  item.dtDate = reader.ReadDouble();
  item.nTradeNumber = reader.ReadCardinal();
  item.dPrice = reader.ReadDouble();
  item.nQtd = reader.ReadInt64();
  item.sVol = reader.ReadDouble();
  item.nBuyAgent = ReadAgent(reader);
  item.nSellAgent = ReadAgent(reader);
  item.TradeType = static_cast<TTradeType>(reader.ReadByte());
  return item;
}

QuoteMarkRec ReadDailyHistoryItem(TBinaryReader& reader) {
  QuoteMarkRec item;
  ReadFields(reader, item.dtDate.value, item.dOpen, item.dMax, item.dMin, item.dClose, item.sVolume,
             item.nQtd, item.nNegocios, item.sAjuste, item.nContOpen, item.sAgrVolBuy, item.sAgrVolSell,
             item.nAgrQtdBuy, item.nAgrQtdSell, item.nAgrNegBuy, item.nAgrNegSell, item.dMarkPrice);
  return item;
}

QuoteRec ReadQuoteHistoryItem(TBinaryReader& reader) {
  QuoteRec item;
  ReadFields(reader, item.dtDate.value, item.nQuoteNumber, item.dOpen, item.dMax, item.dMin, item.dClose,
             item.sVolume, item.nQtd, item.nNegocios, item.sAgrVolBuy, item.sAgrVolSell, item.nAgrQtdBuy,
             item.nAgrQtdSell, item.nAgrNegBuy, item.nAgrNegSell);
  return item;
}

PriceActionRec ReadPriceActionHistoryItem(TBinaryReader& reader) {
  PriceActionRec item;
  ReadFields(reader, item.dtDate.value, item.nQuoteNumber, item.dPrice, item.sVolume, item.nQtd,
             item.nNegocios, item.sAgrVolBuy, item.sAgrVolSell, item.nAgrQtdBuy, item.nAgrQtdSell,
             item.nAgrNegBuy, item.nAgrNegSell);
  return item;
}

VolumeQuoteRec ReadVolumeQuoteHistoryItem(TBinaryReader& reader) {
  VolumeQuoteRec item;
  item.dtDate = std::trunc(GetSynchronizedNow());
  ReadFields(reader, item.nQuoteNumber, item.dPrice);
  for (VolumeQuoteRec::Group& group : item.arGroups)
    ReadFields(reader, group.nFirst, group.nSecond, group.nNegocios);
  for (double& value : item.arValues) ReadFields(reader, value);
  for (int32_t& count : item.arCounts) ReadFields(reader, count);
  return item;
}

TDateTime ReadImAliveServerTime(std::string_view message) {
  TBinaryReader reader(message);
  return reader.Seek(2) && reader.Remaining() >= sizeof(TDateTime) ? reader.ReadDouble() : 0;
}

AgentsSummaryRec DecodeAgentsSummary(std::string_view payload) {
  constexpr size_t kHeaderSize = 13, kItemSize = 36;
  constexpr double kMoney = 10'000;
  AgentsSummaryRec summary;
  if (payload.size() < kHeaderSize) return summary;

  TBinaryReader reader(payload);
  const int32_t announced = reader.ReadInteger();
  ReadFields(reader, summary.nBolsa, summary.nHeader);
  summary.lstItems.resize(std::min<size_t>(std::max(announced, 0), reader.Remaining() / kItemSize));
  for (AgentsSummaryItemRec& item : summary.lstItems) {
    item.nAgentID = reader.ReadInteger();
    item.dFirstValue = static_cast<double>(reader.ReadInt64()) / kMoney;
    item.nFirstQtd = reader.ReadInt64();
    item.dSecondValue = static_cast<double>(reader.ReadInt64()) / kMoney;
    item.nSecondQtd = reader.ReadInt64();
  }
  return summary;
}

}  // namespace kestro
