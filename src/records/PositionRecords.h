#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/Currency.h"
#include "core/GlobalTimeUtilsU.h"
#include "records/AccountDescription.h"
#include "records/AssetDataTypesU.h"
#include "records/RoutingCodes.h"
#include "records/WalletCodes.h"

// Positions of accounts, the trades behind them and the operations of performance reports.
namespace kestro {

struct TFmtBlock;

// Which asset of an account or a wallet is to work out its results again.
struct RotBasicAssetInfo {
  TAssetIdentifier AssetID;
  TAccountDescription AccDesc;
  int32_t nHedgeID = 0;
};

// One side of a position.
struct TAccPosRec {
  TKrellOrderSide Side{};
  int64_t nQtd = 0;
  double dAvgPrice = 0;

  std::string ToString() const;
};

// What is known of an open position, whoever holds it.
struct TOpenPositionState {
  uint8_t ftFeed = 0;
  TAccPosRec apIntraday, apConsolidated;
  bool bHasYeasterdayCons = false;  // the consolidated position of the day before is known
  TAccPosRec apYeasterdayCons;
  TPriceStatus tpPriceStatus{};
  TSwingQtdStatus sqsQtdStatus{};
  TDateTime dtPositionDate = 0;
  bool bIsCollateral = false;
  int64_t nBuyOpenQtd = 0, nSellOpenQtd = 0;  // of the orders still open
  int64_t nLastEventID = 0;                   // the last event that is part of it
};

// When the routing server told of a position, or of the fill that changes it.
struct TPositionAge {
  uint64_t nArrival = 0;   // its place among all that came
  uint64_t nLogin = 0;     // that of the login; events are numbered anew with each
  int64_t nDay = 0;        // and each day
  TDateTime dtServer = 0;  // the server's time then; 0 before it had told any

  bool IsOlderThan(const TPositionAge& Other) const { return nArrival < Other.nArrival; }
  bool HasNumbersOf(const TPositionAge& Other) const { return nLogin == Other.nLogin && nDay == Other.nDay; }
};

// As it is kept for each asset.
struct AccOpenPositionRec : TOpenPositionState {
  std::string strAccount, strSubAccount, strName;
  TBrokerID nCorretora{};
};

// As the routing server reports it.
struct AccountOpenPositionRec : TOpenPositionState {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  TAssetIdentifier AssetID;
  int64_t nWalletID = 0;
  std::string strWalletName;
  int32_t nHedgeID = 0;
  TDateTime dtLastEventDate = 0;
  double dPrice = 0, dAvgPrice = 0;
  double dOpenServerBrokerage = 0;  // -1 when the server did not work it out
  TPositionAge Age;

  TFmtBlock ToFmtBlock() const;
};

// What tells of two open positions in an asset which one is newer: their events, where both have one. Late
// ones and those of long lists come behind newer ones.
struct TToldPosition {
  TToldPosition() = default;
  explicit TToldPosition(const AccountOpenPositionRec& Position)
      : ID{Position.AssetID, Position.nHedgeID}, Age(Position.Age), nEventID(Position.nLastEventID) {}

  bool IsOlderThan(const TToldPosition& Other) const;
  bool HasEarlierEventThan(const TToldPosition& Other) const {
    return nEventID > 0 && nEventID < Other.nEventID && Age.HasNumbersOf(Other.Age);
  }

  TAssetHedgeIdentifier ID;  // as the server names it
  TPositionAge Age;
  int64_t nEventID = -1;  // -1: not numbered
};

// The totals of a day.
struct AccountTotalPositionRec {
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  uint8_t ftFeed = 0;
  TAssetIdentifier AssetID;
  int64_t nIntradayBuyQtd = 0, nIntradaySellQtd = 0;
  double dIntradayBuyAvgPrice = 0, dIntradaySellAvgPrice = 0;
  TPriceStatus tpPriceStatus{};
  TSwingQtdStatus sqsQtdStatus{};
  int64_t nConsolBuyQtd = 0, nConsolSellQtd = 0;
  double dConsolBuyAvgPrice = 0, dConsolSellAvgPrice = 0;
  int64_t nWalletID = 0;
  std::string strWalletName;
  TDateTime dtLastTrade = 0;
  int32_t nHedgeID = 0;
  int64_t nBuyToday = 0, nSellToday = 0;
  double dAvgBuy = 0, dAvgSell = 0;
  double curTodayServerBrokerage = 0;  // -1 when the server did not work it out
  TPositionAge Age;

  TFmtBlock ToFmtBlock() const;
};

// The end of a list of all positions. There are none that it lacks, unless the server has told of them since
// the list began, or of a later event than any in it.
struct TPositionListEnd {
  // `Age`: of the end itself.
  TPositionListEnd(TReportEndType EndType, const std::vector<AccountOpenPositionRec>& lstOpen,
                   const std::vector<AccountTotalPositionRec>& lstDaily, const TPositionAge& Age);

  // Whether it ends a whole list of those in replays, or of the others.
  bool IsOf(bool bReplay) const {
    return Type == (bReplay ? TReportEndType::PositionReplayEnd : TReportEndType::PositionEnd);
  }
  TReportEndType Type;
  TToldPosition Begin;  // with the last event in the list
};

struct PositionTradeRec {
  std::string strClOrdID, strAccID;
  TAssetIdentifier AssetID;
  TDateTime dtDate = 0, dtDateLocal = 0;
  TKrellOrderSide Side{};
  int64_t nQtd = 0;
  double dPrice = 0;
  int32_t nPos = 0;
  int64_t nWalletID = 0;
  bool bIsTransfer = false;  // between wallets, not a trade

  bool operator==(const PositionTradeRec&) const = default;

  TFmtBlock ToFmtBlock() const;
};

// ---- Performance reports: operations, each opened and perhaps closed by its trades

struct TradesOperation {
  int64_t nTradeID = 0;
  std::string strClOrdID, strTicker;
  int64_t nQtd = 0;
  double dPrice = 0;
  TPriceStatus psPriceStatus{};
  TPriceOrigem poPriceOrigem{};
  TDateTime dtExecDate = 0;
};

struct OperationPerformance {
  uint64_t nOperationID = 0;
  std::string strSubAccID;
  bool bFull = false;  // opened and closed
  TAssetIdentifier AssetID;
  TDateTime dtOpen = 0;
  TDateTime dtClose = 0;     // 0 while it is open
  TDateTime dtCloseVis = 0;  // as the user sees it
  TKrellOrderSide Side{};
  int64_t nSellQtd = 0, nBuyQtd = 0;
  double dSellPrice = 0, dBuyPrice = 0, dBrokerage = 0;
  std::vector<TradesOperation> lstTrades;
  int32_t nHedgeID = 0;

  TAssetHedgeIdentifier GetAssetHedgeID() const { return {AssetID, nHedgeID}; }
  TFmtBlock ToFmtBlock() const;
};

// Closed operations in the order of their close time, then the open ones.
using TOperationList = std::vector<OperationPerformance>;

// The operation that closed last, the first of several in the same millisecond; 0 when none is closed.
uint64_t GetLastClosedOperationID(const TOperationList& operations);
// The last operation with that id; -1 when there is none.
int32_t FindOperationPerformance(const TOperationList& operations, uint64_t operationID);
// Moves one operation, whose close time may have changed, to where it belongs.
void RepositionOperationPerformance(TOperationList& operations, size_t index);
// Empties the list, but for the operations whose price the server confirmed when those are to stay.
void ClearReportPerformance(TOperationList& operations, bool keepConfirmed);

struct KrellReportPerformance {
  int64_t nInstanceID = 0;
  int64_t nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  TMessageID nMessageID{};
  std::optional<OperationPerformance> FullOperation;  // the one still being received
  TOperationList lstOperation;
  int64_t nUserID = 0;
  TDateTime dtLastDateRcvd = 0;
};

struct KrellReportPerformanceProgress {
  TMessageID nMessageID{};
  int64_t nWalletID = 0;
  TBrokerID nBrokerID{};
  std::string strAccountID, strSubAccountID;
  TDateTime dtFirstDate = 0, dtLastDateRcvd = 0;
};

struct RequestPerformance {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccount, strSubAccount;
  uint64_t nIDLast = 0;  // the last operation already held: only newer ones come
  bool bSubscribe = false;
  TDateTime dtStart = 0, dtEnd = 0;
  TAssetIdentifier AssetID;
  int64_t nUserID = 0, nWalletID = 0;
  TWalletType wtWallet{};
};

// ---- Requests to the simulator. Their broker ids have 64 bits on the wire.

struct SimulatedTradeToKrell {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccount, strSubAccount;
  TAssetIdentifier AssetID;
  double dPrice = 0;
  int64_t nQtd = 0;
  int32_t nHedgeID = 0;
};

struct TSimBalanceVariation {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccount, strSubAccount;
  uint8_t nBolsa = 0;
  std::string strTicker;
  TBVOperationType bvOpType{};
  int64_t nQtd = 0;
};

struct TSimResetAccount {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccount, strSubAccount;
};

struct ChangeTradePrice {
  TBrokerID nBrokerID{};
  TMessageID nMessageID{};
  std::string strAccount, strSubAccount;
  TAssetIdentifier AssetID;
  bool bHistory = false;  // a trade of an earlier day
  int32_t nTradeID = 0;
  uint64_t nOperationID = 0;
  double dPrice = 0;
  int32_t nHedgeID = 0;
};

// Moves a quantity of an asset from one exchange to another.
struct TAccountTransfer {
  TBrokerID nBrokerID{};
  std::string strAccountID;
  uint8_t SourceExchange = 0, DestExchange = 0;
  std::string strTicker;
  int64_t nQtd = 0;
  TMessageID nMessageID{};
};

}  // namespace kestro
