#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/BrevantiComponentsExceptionU.h"
#include "core/Currency.h"
#include "core/GlobalTimeUtilsU.h"
#include "core/SecurityUtilsU.h"
#include "records/AssetDataTypesU.h"
#include "records/PositionRecords.h"
#include "records/RoutingCodes.h"
#include "records/SpecialOrderDataTypesU.h"

// Orders, executions, order events and order histories, as the routing link carries them.
//
// In all of them nMessageID pairs a request with its answer, nKestroID is the id that this library gave the
// order and strClOrdID the one that the routing server gave it. strSenha and strPassword hold the digest of
// the trading password and belong in no text.
namespace kestro {

struct TFmtBlock;

struct KrellTradeRec {
  TDateTime dtDate = 0;
  double dPrice = 0;
  int64_t nQtd = 0;
  TExecutionType TradeType{};
  std::string strExecID;

  TFmtBlock ToFmtBlock() const;
};
using BrokerOrderTradeRec = KrellTradeRec;

// The exchange has cancelled or corrected a trade.
constexpr bool IsTakenBack(TKrellExecType type) {
  return type == TKrellExecType::TradeCancel || type == TKrellExecType::TradeCorrect;
}

struct KrellFillRec {
  int64_t nCumQtd = 0;  // executed by then
  int64_t nEventID = 0;
  TPositionAge Age;
};

// An order report: one state of one order, with its executions.
struct KrellOrderRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  std::vector<KrellTradeRec> lstTrade;
  std::vector<KrellFillRec> lstReplaced;  // earlier reports that this one stands for
  TPositionAge Age;                       // of a live report
  TAssetIdentifier AssetID;
  std::string strClOrdID;
  std::string strOrderID, strSecondaryOrderID;  // at the exchange
  TMessageID nMessageID{};
  TLocalOrderID nKestroID{};
  std::string strMessage;
  double dPrice = 0;
  int64_t nQtd = 0;
  int64_t nMaxFloor = 0;  // visible quantity of an iceberg order, 0 for all
  TOrderValidity Validade{};
  TDateTime dtValidityDate = 0;
  TKrellOrderType TipoOrdem{};
  TKrellOrderSide Side{};
  TKrellOrderStatus Status{};
  double sAvgPrice = 0;
  int64_t nCumQtd = 0, nLeavesQtd = 0;  // executed and still open
  TDateTime dtCreationDate = 0, dtLastUpdate = 0, dtCloseDate = 0;
  TKrellStopType TipoStop{};
  double sStopPrice = 0;
  double sStopLossPrice = 0, sLossPrice = 0;  // the price that triggers the order and its limit
  double sStopGainPrice = 0, sGainPrice = 0;
  uint8_t StopTriggeredSide = 0;
  TKrellExecType ExecType{};
  TKrellTradeStrategy TradeStrategy{};
  Currency curBrokerage;
  int64_t nTaskID = 0;  // algorithmic order
  TOrderSourceType ostOrigin{};
  bool bIsFinancial = false;  // the quantity is an amount of money
  int64_t nWalletID = 0;
  TDateTime dtSchedule = 0;  // when it is to be sent, 0 for at once
  uint8_t brrRejectReason = 0;
  TKrellClosingType octClosing{};
  int64_t nStrategyID = 0;
  int32_t nHedgeID = 0;
  int64_t nEventID = 0;
  std::string strOperatorID, strDeskID, strMEMO;
  int64_t nCallID = 0;
  std::string strCrossID, strSenderName;
  TVellundSourceType cstVellundSource{};

  // Fees or ids that no sound report has. Such a report is logged and used all the same.
  bool IsCorrupt() const;
  std::string ToString() const;
  TFmtBlock ToFmtBlock() const;
};

struct KrellOrderEventRec {
  std::string strLogin;  // who caused it
  TDateTime dtDate = 0;
  TMessageID nMessageID{};
  std::string strClOrdID;
  std::string strExecID, strExecRefID;  // this execution and the one it refers to
  TKrellExecType ExecType{};
  TKrellOrderStatus OrdStatus{};
  uint8_t RejectReason = 0;
  std::string strText;
  double sAvgPrice = 0;
  int64_t nCumQtd = 0;
  double sLastPrice = 0;  // of the last execution
  int64_t nLastQtd = 0;
  int64_t nOrderQtd = 0, nOrderMaxFloor = 0;
  TKrellOrderType OrdType{};
  double dPrice = 0;
  TKrellOrderSide Side{};
  TOrderValidity TimeInForce{};
  TDateTime dtExpireDate = 0;
  int64_t nLeavesQtd = 0;
  TKrellStopType TipoStop{};
  double sStopPrice = 0, sStopLossPrice = 0, sLossPrice = 0, sStopGainPrice = 0, sGainPrice = 0;
  uint8_t StopTriggeredSide = 0;
  TOrderSourceType ostOrigin{};
  std::string strSenderName;

  TFmtBlock ToFmtBlock() const;
};

// ---- Requests and the server's answers

// A new order; for a change strClOrdID names the order.
struct KrellNewOrderRec {
  TMessageID nMessageID{};
  TLocalOrderID nKestroID{};
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID, strOperatorID;
  TAssetIdentifier AssetID;
  double dPrice = 0;
  int64_t nQtd = 0, nMaxFloor = 0;
  TOrderValidity Validade{};
  TDateTime dtValidityDate = 0;
  TKrellOrderType TipoOrdem{};
  TKrellOrderSide Side{};
  TSecretText strSenha;
  std::string strClOrdID;
  TKrellStopType TipoStop{};
  double dStopPrice = 0, dStopLossPrice = 0, dLossPrice = 0, dStopGainPrice = 0, dGainPrice = 0;
  TKrellTradeStrategy TradeStrategy{};
  TOrderSourceType ostOrigin{};
  TKrellClosingType octZero{};
  bool bBrokerIsTest = false, bIsFinancial = false;
  int64_t nWalletID = 0;
  TDateTime dtSchedule = 0;
  int32_t nHedgeID = 0;
  std::string strDeskID, strMEMO;
  int64_t nCallID = 0;
};

struct KrellOrderCancelRec {
  TMessageID nMessageID{};
  TBrokerID nBrokerID{};
  std::string strAccountID, strClOrdID;
  TSecretText strSenha;
  std::string strOperatorID;
  TOrderSourceType ostOrigin{};
  int64_t nStrategyID = 0, nWalletID = 0;
};

struct KrellMessageResultRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  TOrderEventStatus ResultCode{};
  std::string strMessage, strClOrdID;
  TLocalOrderID nKestroID{};

  TFmtBlock ToFmtBlock() const;
};

// These two pair the ids of an order while an answer is awaited.
struct PendingOrderRec {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strClOrdID;
  TLocalOrderID nKestroID{};
  int64_t nLastEditTime = 0;  // HighResNowNs
  bool bDelay = false;
};

struct RecLocalOrder {
  TMessageID nMessageID{};
  TLocalOrderID nKestroID{};
  std::string strClOrdID;
};

// A text that the server wants shown.
struct KrellTextMessageRec {
  TBrokerID nBrokerID{};
  uint8_t nMessageType = 0, nSeverity = 0;
  std::string strMessage;
};

struct TBasicAccDesc {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccID;
  int64_t nWalletID = 0;
  int32_t nHedge = 0;
};

// A direct order between two accounts.
struct TSendBoletaDireta {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  TLocalOrderID nKestroID{};
  TSecretText strPassword;
  TAssetIdentifier AssetID;
  double dPrice = 0;
  int64_t nQtd = 0;
  std::string strInvestorID, strDeskID, strMemoID;
  TBasicAccDesc BuyAccDesc, SellAccDesc;
  int32_t nCrossedIndicator = 0;
  std::string strOperatorID;
  TOrderSourceType ostOrderSource{};
  TSender Sender = nullptr;
};

struct KrellReplayRequest {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  TAssetIdentifier AssetID;
  TDateTime dtDate = 0;
};

// ---- Histories

struct KrellOrderHistoryRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  TMessageID nMessageID{};
  TDateTime dtStart = 0, dtEnd = 0;
  bool bReplay = false, bHistory = false, bPriority = false;

  TFmtBlock ToFmtBlock() const;
};

struct KrellOrderHistoryListRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  int64_t nWalletID = 0;
  std::vector<KrellOrderRec> lstOrderToday, lstOrderHistory, lstOrderReplay;
  std::vector<AccountOpenPositionRec> lstOpen;
  std::vector<AccountTotalPositionRec> lstDaily;
  TPositionAge Age;             // of the end of a list of positions
  TReportEndType ResultType{};  // the part of the history that this is
  bool bHistory = false;
  TMessageID nMessageID = TMessageID::None;  // of the request that it answers
};

struct KrellTradeHistoryRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  int64_t nWalletID = 0;
  TMessageID nMessageID{};
  TDateTime dtDate = 0;
};

struct KrellTradeHistoryListRec {
  TBrokerID nBrokerID{};
  std::string strAccount;
  int64_t nWalletID = 0;
  std::vector<PositionTradeRec> lstTrades;
};

// The server's checksums of an account's orders and trades: they tell whether the stored history is complete.
struct KrellOrderHistoryChecksumRec {
  TBrokerID nBrokerID{};
  std::string strAccount;
  uint32_t nChecksum = 0;
  std::string strSubAccount;
  int32_t nOrderCount = 0;  // -1 when it was not sent
};

struct KrellTradeHistoryChecksumRec {
  TBrokerID nBrokerID{};
  std::string strAccount;
  uint32_t nChecksum = 0, nCount = 0;
};

struct KrellOrderEventHistoryRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strClOrdID;
  TMessageID nMessageID{};
};

struct KrellOrderEventHistoryReturnRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strClOrdID;
  std::vector<KrellOrderEventRec> lstEvent;
};

// ---- Special-order strategies that the server runs

struct StrategyResultRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID, strClOrdID;
  TLocalOrderID nKestroID{};
  int64_t nStrategyID = 0;
  TMessageID nMessageID{};
  StrategyRequestStatus srStatus{};
  std::string strMsg;

  TFmtBlock ToFmtBlock() const;
};

struct ActiveStrategiesRec {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  TMessageID nMessageID{};
  std::vector<ActiveStrategyRec> lstActiveStrategies;
};

struct StrategyOrderRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  int64_t nStrategyID = 0;
  std::string strClOrdID;
  TLocalOrderID nKestroID{};
  TMessageID nMessageID{};
  TOCOOrderType ooType{};
  TOrderExecType oetExecType{};
  int32_t nRuleIndex = 0, nRuleCompIndex = 0;  // the rule and the order within it

  TFmtBlock ToFmtBlock() const;
};

}  // namespace kestro
