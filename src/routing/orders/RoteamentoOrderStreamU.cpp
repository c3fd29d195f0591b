// An order as the files of accounts store it. The last version is written and all are read.

#include <algorithm>

#include "core/FileUtilsU.h"
#include "core/KestroDateUtils.h"
#include "core/Text.h"
#include "records/OrderDates.h"
#include "routing/orders/RoteamentoOrderU.h"
#include "routing/orders/ShortText.h"

namespace kestro {
namespace {

// A new field needs a higher number here, a place behind the last field in ToStream and the same
// place in ReadFields under a test of the version. Otherwise older files would be read out of
// step.
constexpr uint8_t kVersion = 13;
// Before this version a quantity is read with ReadInteger, after it with ReadInt64. The wrong one
// would shift whatever follows.
constexpr uint8_t kFirstWithLongQuantities = 9;  // of executions

// One byte, cast without a check: a value that the enumeration does not name is kept as it came.
template <class Code>
void ReadCode(TBinaryReader& reader, Code& code) {
  code = Code{reader.ReadByte()};
}
template <class Code>
void WriteCode(TBinaryWriter& writer, Code code) {
  writer.Write(static_cast<uint8_t>(code));
}

}  // namespace

// The bytes have no names or tags, so ReadFields must take them in this very order. Status and
// message are those of the last report, not m_Status and m_strMessage: a request still under way
// is not stored, and the order comes back as the server last told of it.
void TRoteamentoOrder::ToStream(TBinaryWriter& writer) const {
  const auto texts = [&](const auto&... values) { (WriteShortText(writer, values), ...); };
  // The comma folds run from left to right, so the order of the arguments is the order in the
  // file.
  const auto numbers = [&](auto... values) { (writer.Write(values), ...); };  // 8 bytes each
  const auto codes = [&](auto... values) { (WriteCode(writer, values), ...); };

  codes(kVersion);
  texts(AssetID().strTicker, ExchangeToStr(AssetID().nBolsa));
  codes(AssetID().ftFeed);
  texts(SubConta(), ClOrdID(), OrderID(), SecondaryOrderID());
  numbers(Price(), Qtd());
  codes(Validade());
  numbers(ValidityDate());
  codes(TipoOrdem(), Side(), TipoStop());
  numbers(StopPrice(), StopLossPrice(), LossPrice(), StopGainPrice(), GainPrice());
  codes(m_Rec.StopTriggeredSide);
  // Takes four bytes; reading narrows it to 16 bits again.
  writer.Write(static_cast<uint32_t>(TradeStrategy()));
  numbers(LeavesQtd(), TradedQtd(), AvgPrice());
  codes(m_Rec.Status);
  texts(m_Rec.strMessage);
  numbers(Date(), LastUpdate(), CloseDate(), IdValue(KestroID()), m_Rec.curBrokerage.raw, MaxFloor(),
          m_dtLastQueueEvent);
  codes(m_bQueueChanged);
  numbers(TaskID(), WalletID());
  codes(RejectReason(), m_Rec.bIsFinancial, m_otOCOType);
  // The hedge id is widened to the 8 bytes of its neighbours, and ReadFields narrows it back to 32
  // bits.
  numbers(StrategyID(), static_cast<int64_t>(HedgeID()), LastEventID());
  codes(Closing());
  texts(CrossID(), SenderName());
  codes(VellundSource());

  writer.Write(static_cast<int32_t>(ExecutionList().size()));
  for (const BrokerOrderTradeRec& trade : ExecutionList()) {
    numbers(trade.dtDate, trade.nQtd, trade.dPrice);
    codes(trade.TradeType);
    texts(trade.strExecID);
  }
}

// All but the executions; answers the version.
uint8_t TRoteamentoOrder::ReadFields(TBinaryReader& reader) {
  const auto texts = [&](auto&... values) { ((values = ReadShortText(reader)), ...); };
  const auto numbers = [&](auto&... values) {
    ((values = reader.Read<std::remove_reference_t<decltype(values)>>()), ...);
  };
  const auto codes = [&](auto&... values) { (ReadCode(reader, values), ...); };

  const uint8_t version = reader.ReadByte();
  // The exchange is stored as text and turned into its code here; an empty text gives 0.
  std::string exchange;
  texts(m_Rec.AssetID.strTicker, exchange);
  m_Rec.AssetID.nBolsa = exchange.empty() ? 0 : StrToExchange(exchange);
  codes(m_Rec.AssetID.ftFeed);
  texts(m_Rec.strSubAccountID, m_Rec.strClOrdID, m_Rec.strOrderID, m_Rec.strSecondaryOrderID);
  numbers(m_Rec.dPrice, m_Rec.nQtd);
  codes(m_Rec.Validade);
  numbers(m_Rec.dtValidityDate);
  codes(m_Rec.TipoOrdem, m_Rec.Side, m_Rec.TipoStop);
  numbers(m_Rec.sStopPrice, m_Rec.sStopLossPrice, m_Rec.sLossPrice, m_Rec.sStopGainPrice, m_Rec.sGainPrice);
  codes(m_Rec.StopTriggeredSide);
  m_Rec.TradeStrategy = TKrellTradeStrategy{static_cast<uint16_t>(reader.ReadCardinal())};
  numbers(m_Rec.nLeavesQtd, m_Rec.nCumQtd, m_Rec.sAvgPrice);
  codes(m_Rec.Status);
  texts(m_Rec.strMessage);
  numbers(m_Rec.dtCreationDate, m_Rec.dtLastUpdate, m_Rec.dtCloseDate);
  m_Rec.nKestroID = TLocalOrderID{reader.ReadInt64()};
  numbers(m_Rec.curBrokerage.raw, m_Rec.nMaxFloor);

  // Files of version 0 have no time of the last queue event, so the creation date takes its place.
  m_dtLastQueueEvent = Date();
  if (version >= 1) {
    numbers(m_dtLastQueueEvent);
    m_bQueueChanged = reader.ReadBoolean();
  }
  // Each test adds what came with that version, and a missing field keeps its value from the
  // constructor. A file of version 6 ends with the strategy id, so nEventID stays -1. Version 9
  // has no test here, since it changed the width of quantities in executions.
  if (version >= 2) numbers(m_Rec.nTaskID);
  if (version >= 3) numbers(m_Rec.nWalletID);
  if (version >= 4) {
    codes(m_Rec.brrRejectReason);
    m_Rec.bIsFinancial = reader.ReadBoolean();
  }
  if (version >= 5) codes(m_otOCOType);
  if (version >= 6) numbers(m_Rec.nStrategyID);
  if (version >= 7) m_Rec.nHedgeID = static_cast<int32_t>(reader.ReadInt64());
  if (version >= 8) numbers(m_Rec.nEventID);
  if (version >= 10) codes(m_Rec.octClosing);
  if (version >= 11) texts(m_Rec.strCrossID);
  if (version >= 12) texts(m_Rec.strSenderName);
  if (version >= 13) codes(m_Rec.cstVellundSource);
  return version;
}

// Runs once fields and executions are in. Dates are repaired first, because LastUpdate may replace
// a bad queue time, and the checksum comes last, because it covers dates and trades and depends on
// m_bReported. An order with an id of the server counts as reported.
void TRoteamentoOrder::FinishReading() {
  RepairDates(m_Rec);
  if (m_dtLastQueueEvent != 0 && !IsValidDateValue(m_dtLastQueueEvent)) m_dtLastQueueEvent = LastUpdate();
  m_Status = m_Rec.Status;
  m_strMessage = m_Rec.strMessage;
  m_bReported = !ClOrdID().empty();
  RefreshChecksum();
}

TRoteamentoOrder::TRoteamentoOrder(const IOrderAccount& Account, TBinaryReader& reader)
    : TRoteamentoOrder(Account) {
  const uint8_t version = ReadFields(reader);
  // A count of zero or less reads no executions.
  for (int32_t count = reader.ReadInteger(); count > 0; --count) {
    KrellTradeRec& trade = m_Rec.lstTrade.emplace_back();
    trade.dtDate = reader.ReadDouble();
    trade.nQtd = version >= kFirstWithLongQuantities ? reader.ReadInt64() : reader.ReadInteger();
    trade.dPrice = reader.ReadDouble();
    ReadCode(reader, trade.TradeType);
    trade.strExecID = ReadShortText(reader);
  }
  FinishReading();
}

// Here the fields are followed by executions in the layout of FromStreamExecution, which gets the
// rest of the packet from where the reader stopped.
TRoteamentoOrder::TRoteamentoOrder(const IOrderAccount& Account, std::string_view packet)
    : TRoteamentoOrder(Account) {
  TBinaryReader reader(packet);
  ReadFields(reader);
  FromStreamExecution(packet.substr(reader.Position()));
}

// A count of 0 empties the list; otherwise the trades are added behind those already there.
// Quantities have 64 bits whatever the version, and the ids carry a 16-bit length. Answers the
// number of bytes used, so that a caller can go on behind them.
size_t TRoteamentoOrder::FromStreamExecution(std::string_view packet) {
  TBinaryReader reader(packet);
  reader.ReadByte();  // says nothing
  const uint16_t count = reader.ReadWord();
  if (count == 0) m_Rec.lstTrade.clear();
  for (uint16_t i = 0; i < count; ++i) {
    KrellTradeRec trade;
    trade.dtDate = reader.ReadDouble();
    trade.nQtd = reader.ReadInt64();
    trade.dPrice = reader.ReadDouble();
    ReadCode(reader, trade.TradeType);
    trade.strExecID = TextFromBytes(reader.ReadBytes(reader.ReadWord()));
    m_Rec.lstTrade.push_back(std::move(trade));
  }
  FinishReading();
  return reader.Position();
}

}  // namespace kestro
