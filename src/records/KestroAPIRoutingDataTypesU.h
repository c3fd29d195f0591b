/*
 * Lays out plain records for brokers, accounts, positions, orders, order events, trades and
 * commission rules; it holds no functions. Each starts with Version, and numbers default to 0.
 * Text pointers go two ways: one to const char16_t leads to text that the record does not own,
 * while one without const is a buffer that the caller brings to be written. The length field of
 * such a buffer must give its room before the call, since it is then replaced by the length of the
 * text.
 */
#pragma once

#include <cstdint>

#include "KestroDLL.h"
#include "records/DLLDataTypesU.h"
#include "records/RoutingCodes.h"

// Brokers, accounts, positions and orders as the account objects of the exported interface fill them in.
namespace kestro {

// One broker, with both names as pointers to text held elsewhere; a copy of the record shares that
// text.
struct TBrokerRec {
  uint8_t Version = 0;
  int32_t BrokerID = 0;
  const char16_t* ShortName = nullptr;
  int32_t ShortNameLength = 0;
  const char16_t* FullName = nullptr;
  int32_t FullNameLength = 0, AgentID = 0;
  uint8_t ProtocolVersion = 0;
  uint32_t BrokerFlags = 0;
  int32_t AccountCount = 0, KrellAgentID = 0;
  // Twelve states of one byte each, all zero in a new record.
  uint8_t ConnectionState[12]{};  // of its services
  TBrokerAccessType AccessType{};
};

// One account and its owner. The caller prepares OwnerName and OwnerNameLength before the record
// is filled.
struct TAccountRec {
  uint8_t Version = 0;
  TAccountIdentifier AccountID;
  char16_t* OwnerName = nullptr;  // the caller's buffer; OwnerNameLength is its room, then the length
  // With a buffer of 100 and a name of 12 this goes in as 100 and comes out as 12, so a record
  // that is used again needs the room set anew.
  int32_t OwnerNameLength = 0;
  TUserType UserType{};
  uint8_t Currency = 0;
  // Counts alone: the record has no pointer to the positions, orders or trades themselves.
  int32_t PositionCount = 0, OrderTodayCount = 0, OrderHistoryCount = 0, OrderReplayCount = 0,
          TradesCount = 0, OrderRequestCount = 0, CommissionCount = 0, RerizeCommissionCount = 0;
};

// An account's position in one asset, given as one side, one average price and one quantity.
// TDailyPositionRec keeps buys and sells apart instead.
struct TOpenPositionRec {
  uint8_t Version = 0;
  TAccountIdentifier AccountID;
  TAssetIdentifierRec AssetID;
  int32_t HedgeID = 0;
  TPositionType PositionType{};
  KestroDouble Result = 0, ResultConverted = 0, ResultPoints = 0, ResultPerc = 0, ResultPip = 0;
  TKrellOrderSide PositionSide{};
  KestroDouble AveragePrice = 0;
  KestroInt64 Quantity = 0;
  KestroInt64 QuantityDisp = 0;  // available
  KestroInt64 QuantityD1 = 0;    // settling in one day, two, three
  KestroInt64 QuantityD2 = 0, QuantityD3 = 0, QuantityBlocked = 0, QuantityPending = 0, QuantityAlloc = 0,
              QuantityProvision = 0;
  int32_t BackOfficeWalletCode = 0;
  char16_t* BackOfficeWalletDescription = nullptr;  // as OwnerName above
  int32_t BackOfficeWalletDescriptionLength = 0;
  KestroDouble ResultTick = 0, Brokerage = 0, ServerBrokerage = 0;
};

// Has no PositionSide, since buys and sells each come with their own average price and quantity.
struct TDailyPositionRec {
  uint8_t Version = 0;
  TAccountIdentifier AccountID;
  TAssetIdentifierRec AssetID;
  int32_t HedgeID = 0;
  TPositionType PositionType{};
  KestroDouble Result = 0, ResultConverted = 0, ResultPoints = 0, ResultPerc = 0, ResultPip = 0,
               AverageBuyPrice = 0, AverageSellPrice = 0;
  // The net of the two is a subtraction: 300 bought and 100 sold leave 200.
  KestroInt64 QuantityBuy = 0, QuantitySell = 0;
  KestroInt64 QuantityDisp = 0;  // available
  KestroInt64 QuantityD1 = 0;    // settling in one day, two, three
  KestroInt64 QuantityD2 = 0, QuantityD3 = 0, QuantityBlocked = 0, QuantityPending = 0, QuantityAlloc = 0,
              QuantityProvision = 0;
  int32_t BackOfficeWalletCode = 0;
  char16_t* BackOfficeWalletDescription = nullptr;  // as OwnerName above
  int32_t BackOfficeWalletDescriptionLength = 0;
  KestroDouble ResultTick = 0, Brokerage = 0, ServerBrokerage = 0;
};

// One execution of an order. TOrderIn has no field of this type, just TradesLength.
struct TOrderTradeIn {
  uint8_t Version = 0;
  SYSTEMTIME Date{};
  KestroDouble Price = 0;
  KestroInt64 Quantity = 0;
  TExecutionType TradeType{};
  TString0In ExecID{};
  // A single byte, so an ExecID is described up to a length of 255.
  uint8_t ExecIDLength = 0;
};

// One state of one order: its ids, its terms, its stop prices and how far it has been executed.
struct TOrderIn {
  uint8_t Version = 0;
  TOrderIdentifier LocalOrderID;
  TAccountIdentifierIn AccountID;
  TAssetIdentifierIn AssetID;
  const char16_t* OrderID = nullptr;
  int32_t OrderIDLength = 0;
  const char16_t* ExchangeOrderID = nullptr;
  int32_t ExchangeOrderIDLength = 0;
  KestroInt64 MessageID = 0;
  const char16_t* Message = nullptr;
  int32_t MessageLength = 0;
  KestroDouble Price = 0;
  KestroInt64 Quantity = 0;
  KestroInt64 MaxFloor = 0;  // visible quantity
  TOrderValidity ValidityType{};
  SYSTEMTIME ValidityDate{};
  TKrellOrderType OrderType{};
  TKrellOrderSide OrderSide{};
  TKrellOrderStatus OrderStatus{};
  KestroDouble AvgPrice = 0;
  // Executed and still open: a live order for 500 of which 200 are done has 200 and 300 here.
  KestroInt64 CumQtd = 0, LeavesQtd = 0;
  SYSTEMTIME CreationDate{}, LastUpdate{}, CloseDate{};
  TKrellStopType StopType{};
  // StopLossPrice triggers the order and LossPrice is its limit; StopGainPrice and GainPrice form
  // the same kind of pair.
  KestroDouble StopPrice = 0, StopLossPrice = 0, LossPrice = 0, StopGainPrice = 0, GainPrice = 0;
  uint8_t StopTriggeredSide = 0;
  TKrellExecType ExecType{};
  TKrellTradeStrategy TradeStrategy{};
  KestroDouble Brokerage = 0;
  KestroInt64 TaskID = 0;
  TOrderSourceType OrderSource{};
  SYSTEMTIME Reserved{};
  uint8_t RejectReason = 0;
  TKrellClosingType ClosingType{};
  KestroInt64 StrategyID = 0;
  int32_t HedgeID = 0;
  KestroInt64 EventID = 0;
  const char16_t* OperatorID = nullptr;
  int32_t OperatorIDLength = 0;
  // The reserved fields hold their places in the layout; removing one would shift the fields after
  // it, CrossID and OrderFlags among them.
  const void* Reserved1 = nullptr;
  int32_t Reserved2 = 0;
  const void* Reserved3 = nullptr;
  int32_t Reserved4 = 0;
  KestroInt64 Reserved5 = 0;
  const char16_t* CrossID = nullptr;
  int32_t CrossIDLength = 0;
  const void* Reserved6 = nullptr;
  int32_t Reserved7 = 0, TradesLength = 0;
  uint32_t OrderFlags = 0;
};

// One event in the life of an order, with the order's terms and status repeated, so that it can be
// read without the order itself.
struct TOrderEventIn {
  uint8_t Version = 0;
  TOrderIdentifierIn OrderID;
  const char16_t* Login = nullptr;
  int32_t LoginLength = 0;
  SYSTEMTIME Date{};
  KestroInt64 MessageID = 0;
  const char16_t* ExecID = nullptr;
  int32_t ExecIDLength = 0;
  // The execution that this one refers to, whereas ExecID is its own.
  const char16_t* ExecRefID = nullptr;
  int32_t ExecRefIDLength = 0;
  TKrellExecType ExecType{};
  TKrellOrderStatus OrderStatus{};
  uint8_t RejectReason = 0;
  const char16_t* Text = nullptr;
  int32_t TextLength = 0;
  KestroDouble AvgPrice = 0;
  KestroInt64 CumQtd = 0;
  // Of the last execution, while AvgPrice and CumQtd cover all so far: 100 at 10 and then 300 at
  // 12 give LastPrice 12, LastQtd 300, CumQtd 400 and AvgPrice 11.5.
  KestroDouble LastPrice = 0;
  KestroInt64 LastQtd = 0, OrderQtd = 0, OrderMaxFloor = 0;
  TKrellOrderType OrderType{};
  KestroDouble Price = 0;
  TKrellOrderSide OrderSide{};
  TOrderValidity ValidityType{};
  SYSTEMTIME ValidityDate{};
  KestroInt64 LeavesQtd = 0;
  TKrellStopType StopType{};
  KestroDouble StopPrice = 0, StopLossPrice = 0, LossPrice = 0, StopGainPrice = 0, GainPrice = 0;
  uint8_t StopTriggeredSide = 0;
  TOrderSourceType OrderSource{};
  const char16_t* SenderName = nullptr;
  int32_t SenderNameLength = 0;
};

// A trade that stands alone: it names its account, order and asset, which TOrderTradeIn does not.
struct TAccountTradeIn {
  uint8_t Version = 0;
  TAccountIdentifierIn AccountID;
  TOrderIdentifierIn OrderID;
  TAssetIdentifierIn AssetID;
  SYSTEMTIME Date{};
  TKrellOrderSide OrderSide{};
  KestroInt64 Quantity = 0;
  KestroDouble Price = 0;
  int32_t OrderTradeIndex = 0;  // within its order
  uint32_t AccountTradeFlags = 0;
};

// The state of a request for orders, told apart by its date. Status is a bare byte, so the
// compiler does not check it against a list of codes.
struct TAccountOrderRequest {
  uint8_t Version = 0;
  SYSTEMTIME ReferenceDate{};
  uint8_t Status = 0;
  uint32_t OrderRequestFlags = 0;
};

// A commission rule for one exchange, asset type and ticker prefix.
struct TAccountBrokerage {
  uint8_t Version = 0, Exchange = 0;
  TTipoAtivo AssetType{};
  // Has no length field, unlike the other text pointers here, so the end must be found in the text
  // itself.
  const char16_t* AssetPrefix = nullptr;  // of the tickers that the rule is for
  KestroDouble OrderCommission = 0, ContractCommission = 0, OrderPercentage = 0, TaxPercentage = 0;
  SYSTEMTIME StartDate{};
};

// The same rule with the prefix held as a TTicker and its length given. The other fields match
// TAccountBrokerage, but the layouts differ, so one cannot be passed for the other.
struct TAccountBrokerageIn {
  uint8_t Version = 0, Exchange = 0;
  TTipoAtivo AssetType{};
  TTicker AssetPrefix{};  // of the tickers that the rule is for
  int32_t AssetPrefixLength = 0;
  KestroDouble OrderCommission = 0, ContractCommission = 0, OrderPercentage = 0, TaxPercentage = 0;
  SYSTEMTIME StartDate{};
};

}  // namespace kestro
