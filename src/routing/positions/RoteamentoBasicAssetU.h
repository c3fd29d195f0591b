#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/Currency.h"
#include "records/AccountRecords.h"
#include "records/OrderRequestRecords.h"
#include "records/PositionRecords.h"
#include "routing/positions/OpenOperationsU.h"
#include "routing/positions/RoteamentoBasicPositionU.h"
#include "routing/positions/TradeStatisticsU.h"

namespace kestro {

class TTradedAsset;

// What was bought and sold, with the average prices.
struct TSideTotals {
  int64_t nBuyQtd = 0, nSellQtd = 0;
  double dBuyAvgPrice = 0, dSellAvgPrice = 0;

  bool operator==(const TSideTotals&) const = default;
};

// The order that is to leave once the open orders of an asset have been cancelled.
using TPendingPositionOrder = std::variant<std::monostate, ZeroOrderRec, ReverseOrderRec>;

// The position in one asset. It knows three views of it: what is in custody, what was traded today, and both
// together; ptUndefined stands for the one of the settings.
class TRoteamentoBasicAsset {
 public:
  virtual ~TRoteamentoBasicAsset();
  TRoteamentoBasicAsset(const TRoteamentoBasicAsset&) = delete;
  TRoteamentoBasicAsset& operator=(const TRoteamentoBasicAsset&) = delete;

  // To be called by whoever made it.
  virtual void Init();

  const TAssetIdentifier& AssetID() const { return m_AssetID; }
  int32_t HedgeID() const { return m_nHedgeID; }
  TRoteamentoBasicPosition& ParentPosition() const { return m_Position; }
  TAccountDescription GetAccountDesc() const { return m_Position.GetAccDesc(); }

  // ---- Quantities. Short positions are negative.

  int64_t GetQtdOpenPosition(TPositionType ptPositionType) const;
  TKrellOrderSide GetSideOpenPosition(TPositionType ptPositionType) const;  // Unknown without a position
  bool HasOpenPosition(TPositionType ptPositionType) const { return GetQtdOpenPosition(ptPositionType) != 0; }
  int64_t GetQtdOpenOrders(TKrellOrderSide Side) const;  // Unknown: of both sides
  virtual int64_t GetQtdAvailablePosition(TPositionType ptPositionType);
  int64_t GetQtdDisp();  // what may be sold
  int64_t GetBuyQtdDaily(TPositionType ptPositionType) const;
  int64_t GetSellQtdDaily(TPositionType ptPositionType) const;
  bool ClosingSwing() const;  // today's trades don't exceed the position carried over from before
  const KrellAccountPositionRec& Custody() const { return m_Custody; }

  // ---- Prices. With a currency the price is converted into it.

  double GetAvgPriceOpenPosition(TPositionType ptPositionType, std::string_view strDest = {}) const;
  double GetBuyAvgPriceDaily(TPositionType ptPositionType, std::string_view strDest = {}) const;
  double GetSellAvgPriceDaily(TPositionType ptPositionType, std::string_view strDest = {}) const;

  // ---- What the server and the back office say. True when something has changed.

  virtual bool UpdateOpenPosition(const AccountOpenPositionRec& Position);
  virtual bool UpdateDailyPosition(const AccountTotalPositionRec& Position);
  void ClearAccountPosition();                                        // what the server has said
  virtual void AddPosition(const KrellAccountPositionRec& Position);  // one line of custody
  void ClearPosition() { m_Custody = {.AssetID = m_AssetID}; }
  virtual void DateChanged();

  // ---- Orders and their trades

  virtual void UpdateOrder(TRoteamentoOrder& Order, Currency curOldBrokerage, bool bUpdateFull);
  bool DeleteOrder(const TRoteamentoOrder& Order, bool bRemoveZeroOrder);  // true when it had trades
  void ClearOrders(bool bClearTrades);
  const std::vector<PositionTradeRec>& TodayTrades() const { return m_lstTradesToday; }
  const std::vector<PositionTradeRec>& TradesHistory() const { return m_lstTradesHistory; }
  void AddHistoryTrade(PositionTradeRec Trade) { m_lstTradesHistory.push_back(std::move(Trade)); }
  void ClearHistoryTrades() { m_lstTradesHistory.clear(); }
  const TTradeStatistics& Statistics() const { return m_Statistics; }
  void RecalcStatistics();
  const TOpenOperations& OpenOperations() const { return m_OpenOperations; }

  // ---- Closing the position. One order at a time may do so, until it is closed and the position knows of
  // it.

  bool CanZeroPosition(std::string& strMessage, TPositionType ptPositionType);
  bool HasZeroOrder(std::string& strMessage) const;      // an order that closes it is on its way
  bool HasPendingCancel(std::string& strMessage) const;  // so are cancellations
  // The ClOrdID of that order while it can be cancelled.
  std::optional<std::string> CanAbortZeroOrder() const;
  void AddZeroPositionOrder(const TRoteamentoOrder& Order);
  // The cancellation of this order was sent, and its answer is awaited.
  void AddToPendingCancelResponse(const std::string& strClOrdID);
  void SetPendingOrder(TPendingPositionOrder Order) { m_PendingOrder = std::move(Order); }
  void UpdateCancelOrders(const TRoteamentoOrder& Order);
  void ClearCancelThenZero();

  // ---- Results; nothing when they cannot be worked out

  std::optional<TPositionResult> GetOpenResult(TPositionType ptPositionType);
  std::optional<TPositionResult> GetDailyResult(TPositionType ptPositionType);
  // At the present price, of the whole position or of a part of it
  virtual std::optional<TPositionValue> GetActualValuePosition(TPositionType ptPositionType,
                                                               int64_t nCustomQtd = -1) = 0;
  bool IsVisible() const;     // as a position of its own, not as the currency of others
  bool IsCollateral() const;  // held as a guarantee
  bool IsReplay() const;
  void RefreshBrokerage();
  void ZeroDailyBrokerage() { m_curTodayBrokerage = {}; }
  Currency TodayBrokerage() const { return m_curTodayBrokerage; }
  Currency OpenBrokerage() const { return m_curOpenBrokerage; }

 protected:
  TRoteamentoBasicAsset(TRoteamentoBasicPosition& Position, TAssetIdentifier AssetID, int32_t nHedgeID);

  TRoteamentoBasicPosition& m_Position;
  const TAssetIdentifier m_AssetID;
  const int32_t m_nHedgeID;

  KrellAccountPositionRec m_Custody;
  std::optional<TOpenPositionState> m_OpenPosition;  // as the server knows it
  TSideTotals m_Intraday, m_Total;                   // today, and with what was carried over
  int64_t m_nLastPositionEventID = -1;
  TDateTime m_dtRefToday = 0;  // the day that is "today" for this asset

  std::vector<PositionTradeRec> m_lstTradesToday, m_lstTradesHistory;
  TTradeStatistics m_Statistics;
  TOpenOperations m_OpenOperations;
  Currency m_curTodayBrokerage, m_curOpenBrokerage;

 private:
  struct TZeroOrder {
    std::string strClOrdID;
    TLocalOrderID nKestroID = TLocalOrderID::None;
    TKrellOrderStatus Status{};
    int64_t nAwaitedEventID = -1;  // closed; the position has to reach this event
  };
  std::optional<TZeroOrder> m_ZeroOrder;
  std::vector<std::string> m_lstPendingCancelResponse;  // ClOrdIDs
  TPendingPositionOrder m_PendingOrder;
};

}  // namespace kestro
