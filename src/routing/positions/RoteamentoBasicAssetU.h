#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/Currency.h"
#include "records/AccountRecords.h"
#include "records/OrderRequestRecords.h"
#include "records/PositionRecords.h"
#include "routing/positions/DayTradesU.h"
#include "routing/positions/FillsAheadU.h"
#include "routing/positions/OpenOperationsU.h"
#include "routing/positions/RoteamentoAccountOCOPreviewU.h"
#include "routing/positions/RoteamentoBasicPositionU.h"
#include "routing/rules/TradedAssets.h"

namespace kestro {

class TOrderList;
struct TDayTrading;
struct TPriceOf;
struct TResultTerms;

// What was bought and sold, with the average prices.
struct TSideTotals {
  int64_t nBuyQtd = 0, nSellQtd = 0;
  double dBuyAvgPrice = 0, dSellAvgPrice = 0;

  bool operator==(const TSideTotals&) const = default;
};

// What is shown beside a position.
struct RotAssetInfo {
  TAssetIdentifier AssetID;
  int32_t nHedgeID = 0;
  bool bBrokerIsSimulator = false, bBrokerIsMocked = false;
  std::string strCorretoraName;  // empty while the broker is unknown
};

// The position in one asset. There are three views of it: what is in custody, what was traded today, and both
// together; ptUndefined stands for the one of the settings.
class TRoteamentoBasicAsset : private ITradedAssetNotifiable {
 public:
  virtual ~TRoteamentoBasicAsset();
  TRoteamentoBasicAsset(const TRoteamentoBasicAsset&) = delete;
  TRoteamentoBasicAsset& operator=(const TRoteamentoBasicAsset&) = delete;
  virtual void Init(TAssetIdentifier Name);  // to be called by whoever made it

  const TAssetIdentifier& AssetID() const { return m_AssetID; }
  const TAssetIdentifier& Name() const { return m_Name; }  // by which the server or an order first named it
  int32_t HedgeID() const { return m_nHedgeID; }
  TRoteamentoBasicPosition& ParentPosition() const { return m_Position; }
  const TAccountDescription& GetAccountDesc() const { return m_Position.GetAccDesc(); }
  TTradedAsset* Asset() const { return FindTradedAsset(m_AssetID); }  // null until it is known
  bool IsReplay() const;
  bool IsRerize() const;      // a crypto currency
  bool IsCollateral() const;  // held as a guarantee
  bool IsVisible() const;     // a position of its own, not the currency in which others are shown
  RotAssetInfo GetRotAssetInfo() const;

  // ---- Quantities. Short positions are negative.

  // What is held: the position and the fills that it does not contain yet. While the server leaves that in
  // doubt, there are several readings. This is what may be closed or reversed: the smallest one, nothing when
  // one is long and another short.
  int64_t GetQtdHeld(TPositionType ptPositionType) const;
  bool IsInDoubt(TPositionType ptPositionType) const;
  // What an order of the user's own may reduce by buying or selling: the largest one. He can always get out.
  int64_t GetQtdReducible(TPositionType ptPositionType, bool bBuying) const;
  // What the server has said, which hosts are told.
  int64_t GetQtdOpenPosition(TPositionType ptPositionType) const;
  TKrellOrderSide GetSideOpenPosition(TPositionType ptPositionType) const;  // Unknown without a position
  bool HasOpenPosition(TPositionType ptPositionType) const { return GetQtdOpenPosition(ptPositionType) != 0; }
  bool HasAnyPosition() const;                           // in one of the three views
  int64_t GetQtdOpenOrders(TKrellOrderSide Side) const;  // Unknown: of both sides
  virtual int64_t GetQtdAvailablePosition(TPositionType ptPositionType) const;
  int64_t GetQtdDisp() const;                                   // what may be sold
  bool HasGarbagePosition(const TTradedAsset* AssetRef) const;  // of a coin, and too small to be sold there
  int64_t GetBuyQtdDaily(TPositionType ptPositionType) const;
  int64_t GetSellQtdDaily(TPositionType ptPositionType) const;
  bool ClosingSwing() const;  // today's trades don't exceed the position carried over from before
  const KrellAccountPositionRec& Custody() const { return m_Custody; }

  // ---- Prices. With a currency the price is converted into it, at the rate of its day.

  double GetAvgPriceOpenPosition(TPositionType ptPositionType, std::string_view strDest = {}) const;
  double GetBuyAvgPriceDaily(TPositionType ptPositionType, std::string_view strDest = {}) const;
  double GetSellAvgPriceDaily(TPositionType ptPositionType, std::string_view strDest = {}) const;
  TPriceStatus GetAvgPriceStatus() const;
  // The best offer for whoever closes the position, else the last price. `bUseBuyOffer`: as if it was long.
  double GetOppositePrice(TPositionType ptPositionType, bool bUseBuyOffer = false,
                          const TAssetIdentifier* AssetIDRef = nullptr, std::string_view strDest = {}) const;

  // ---- What the server and the back office say. The first two answer whether something has changed; what is
  // older than the last word is left out.

  // Whether hosts can be told what is held.
  bool IsKnown() const;
  // The three of TRoteamentoBasicPosition, for this asset.
  void AwaitPosition() { m_FillsAhead.AwaitPosition(); }
  void PositionsCame() {
    m_FillsAhead.PositionsCame();
    m_bTold |= m_bDayTold;  // so nothing is held
  }
  bool WasToldIn(uint64_t nLogin) const { return m_LastTold.Age.nLogin == nLogin; }
  bool IsPositionAwaited() const { return m_FillsAhead.IsPositionAwaited(); }
  virtual bool UpdateOpenPosition(const AccountOpenPositionRec& Position);
  virtual bool UpdateDailyPosition(const AccountTotalPositionRec& Position);
  // The server has told all positions. Where they lack this one there is none.
  void EndPositionList(const TPositionListEnd& End);
  void AddPosition(const KrellAccountPositionRec& Line);  // of custody
  void ClearPosition();
  virtual void DateChanged();

  // ---- What is known of its ticker has changed its balance line (RoteamentoBasicAssetMoveU.cpp)

  virtual void MoveTo(TAssetIdentifier AssetID);
  // Another position turns out to be in this asset, too. The newest word of the server holds for both.
  void TakeOver(TRoteamentoBasicAsset& Other);

  // ---- Orders and their trades

  void AddFills(const std::vector<TFill>& lstFills);  // as live reports tell of them
  void UpdateOrder(const TRoteamentoOrder& Order, Currency curOldBrokerage, bool bUpdateFull);
  bool DeleteOrder(const TRoteamentoOrder& Order, bool bRemoveZeroOrder);  // whether it had trades
  virtual void ClearOrders(bool bClearTrades);                             // with the earlier trades?
  const TDayTrades& TodayTrades() const { return m_TradesToday; }
  const std::deque<PositionTradeRec>& TradesHistory() const { return m_lstTradesHistory; }
  void AddHistoryTrade(PositionTradeRec Trade) { m_lstTradesHistory.push_back(std::move(Trade)); }
  void RemoveHistoryTrade(const PositionTradeRec& Trade);
  void ClearHistoryTrades() { m_lstTradesHistory.clear(); }
  const TTradeStatistics& Statistics() const { return m_TradesToday.Statistics(); }

  // ---- Closing the position. One order at a time may do so, until it is over. Those of earlier sessions and
  // of other programs leave what they don't close.

  // The part of what is held that no order closes that may still rest.
  int64_t GetQtdToClose(TPositionType ptPositionType) const;
  bool CanZeroPosition(std::string& strMessage, TPositionType ptPositionType, double dPrice) const;
  // Why GetQtdHeld is 0, for whoever has asked for this; nothing when he need not hear of it.
  std::string NothingToCloseText(TPositionType ptPositionType, const ZeroOrderRec& Zero = {}) const;
  // Orders that close all of it are on their way.
  bool HasZeroOrder(std::string& strMessage, TPositionType ptPositionType) const;
  bool IsZeroOrder(const TRoteamentoOrder& Order) const;  // is it this one?
  bool HasPendingCancel(std::string& strMessage) const;   // so are cancellations
  // The ClOrdID of that order while it can be cancelled.
  std::optional<std::string> CanAbortZeroOrder() const;
  void AddZeroPositionOrder(const TRoteamentoOrder& Order);
  // The cancellation of this order was sent, and its answer is awaited.
  void AddToPendingCancelResponse(const std::string& strClOrdID);
  // This one is to leave once the open orders of the asset have been cancelled.
  void SetPendingOrder(ZeroOrderRec Order) { m_PendingOrder = std::move(Order); }
  void SetPendingOrder(ReverseOrderRec Order);
  void UpdateCancelOrders(const TRoteamentoOrder& Order);
  // What waits for cancellations. An order that closes the position is at the server all the same: it goes on
  // to stand for the position. False when nothing did.
  bool ClearCancelThenZero();
  // Unless the account, whose orders have come anew, does not have that order any more.
  void KeepZeroOrder(const TOrderList& Orders);

  // ---- Results; nothing when they cannot be worked out. `AssetIDRef`: another pair by which a coin is
  // valued

  std::string GetCurrencyCode() const;  // in which they are shown
  std::optional<TPositionResult> GetOpenResult(TPositionType ptPositionType,
                                               const TAssetIdentifier* AssetIDRef = nullptr) const;
  std::optional<TPositionResult> GetDailyResult(TPositionType ptPositionType,
                                                std::string_view strConversionCoin = {},
                                                const TAssetIdentifier* AssetIDRef = nullptr) const;
  bool LacksPrice() const;  // some of what was traded today is open, and nobody knows its price yet
  // For limits, in a given currency: all that was traded counts. `ccrRes` tells whether its rate is known.
  virtual std::optional<TPositionResult> CalculateDailyResult(
      TPositionType ptPositionType, std::string_view strConversionCoin, TCurrencyConvertResult& ccrRes,
      const TAssetIdentifier* AssetIDRef = nullptr) const;
  // What a part of the position has earned, or all of it at other prices; -1 means its own. Gross for
  // accounts. The points of these two are percents for all but futures.
  std::optional<TPositionResult> CalculateCustomOpenResult(TPositionType ptPositionType, int64_t nCustomQtd,
                                                           double dCustomClose = -1,
                                                           double dCustomAvgPrice = -1) const;
  // `Day`: as if that was bought and sold; all 0: what really was. Today's brokerage is taken off whole.
  std::optional<TPositionResult> CalculateCustomDailyResult(TPositionType ptPositionType, int64_t nCustomQtd,
                                                            const TSideTotals& Day = {}) const;
  // In percent of the money engaged, with which brokerage counts for open positions and not for the day's.
  std::optional<double> GetOpenPercentegeResult(TPositionType ptPositionType) const;
  std::optional<double> GetDailyPercentegeResult(TPositionType ptPositionType) const;
  // The part of a result that is shown in this way; rmAuto: as the kind of asset is measured.
  double SelectResultByMode(const TPositionResult& Result, TResultMode rmMode) const;
  // What the position, or a part of it, is worth now, and was when it was opened.
  std::optional<TPositionValue> GetActualValuePosition(TPositionType ptPositionType, int64_t nCustomQtd = -1,
                                                       const TAssetIdentifier* AssetIDRef = nullptr) const;
  std::optional<TPositionValue> GetStartValuePosition(TPositionType ptPositionType,
                                                      int64_t nCustomQtd = -1) const;
  // The same for any quantity, also a negative one. `bAllowOpposite`: at the best offer, if the user wants
  // it.
  std::optional<TPositionValue> GetActualValuePositionCustom(int64_t nCustomQtd, TPositionType ptPositionType,
                                                             bool bAllowOpposite) const;
  std::optional<TPositionValue> GetStartValuePositionCustom(int64_t nCustomQtd,
                                                            TPositionType ptPositionType) const;
  virtual double AdjustValueCurrency(double dValue) const { return dValue; }  // into that of the account
  // Tells those who follow the results, as the routing manager was asked to.
  virtual void UpdateFinancialResult() = 0;

  // ---- A strategy that its user is about to send

  TRoteamentoAccountOCOPreview& AccountOCOPreview() { return m_AccountOCOPreview; }
  const std::vector<TOCOPreviewInfo>& GetLstPendingOCO() const { return m_AccountOCOPreview.List(); }
  void ClearPendingOCO() { m_AccountOCOPreview = {}; }

  // ---- Brokerage: of today's orders, and of those that opened the position

  Currency TodayBrokerage() const { return m_curTodayBrokerage; }
  Currency GetDailyBrokerage(TPositionType ptPositionType) const;  // custody has none
  Currency OpenBrokerage() const { return m_curOpenBrokerage; }
  const TOpenOperations& OpenOperations() const { return m_OpenOperations; }
  // The position counts the orders of all its assets anew: first this, then each order, then the end.
  // `bOperations`: also which of them opened the position.
  void BeginRecount(bool bOperations);
  void Recount(const TRoteamentoOrder& Order, bool bOperations);
  void EndRecount(bool bOperations);

 protected:
  TRoteamentoBasicAsset(TRoteamentoBasicPosition& Position, TAssetIdentifier AssetID, int32_t nHedgeID);

  virtual std::optional<TPositionResult> CalculateOpenResult(TPositionType ptPositionType,
                                                             const TAssetIdentifier* AssetIDRef) const;
  // Whether brokerage is worked out here, from the orders; else the server tells it.
  virtual bool ComputesBrokerage() const { return true; }
  virtual void TakeServerBrokerage() {}
  // With the brokerage that the server has told.
  void LogDailyResult(Currency curTodayServer, Currency curOpenServer) const;
  virtual bool AreResultsFollowed() const;  // by a subscriber who is to hear of each change
  // And of this price. What has open orders alone is shown, too, unless the user wants positions only.
  virtual bool IsPriceTold(const TTradedAsset& Quoted, bool bHeld);
  void RequestFinancialResultUpdate();                  // once for all changes until it is carried out
  TFinancialResultChangeType ResultChangeType() const;  // by which quantity the results go

  // The server has said something newer.
  bool IsOutdated(const AccountOpenPositionRec& Position) const;
  bool IsOutdated(const AccountTotalPositionRec& Position) const {
    return Position.Age.IsOlderThan(m_LastDailyTold);
  }

  // ---- For prices and results

  // So that the rate of its day is known when a host asks.
  void FetchAvgPrice() const {
    if (IsCollateral()) GetAvgPriceOpenPosition(TPositionType::ptUndefined);
  }
  static TPositionType ResolvePositionType(TPositionType ptPositionType);
  // Whose price values the position: the odd-lot market of a position below one lot, the share of a forward.
  virtual TTradedAsset* GetAssetRef(TPositionType ptPositionType) const;
  // Whose quote is followed beside its own, since it is that asset, or soon may be.
  virtual std::optional<TAssetIdentifier> ReferenceToFollow() const;
  TTradedAsset* GetShareOfForward(const TTradedAsset& asset) const;  // null for any other asset
  bool IsFutureCollateral() const;
  double AveragePrice(TPositionType ptPositionType) const;  // of the open position, in its own currency
  TSideTotals DayTotals(TPositionType ptPositionType) const;
  virtual std::string GetCurrencyOrigin() const;  // in which the server tells what was paid
  virtual std::string AccountCurrency() const { return GetAccountDesc().strCurrency; }
  // The price at which the position is valued.
  virtual double ValuePrice(const TTradedAsset& ref, TPositionType ptPositionType, bool bAllowOpposite) const;
  TDateTime GetAvgDate() const { return m_OpenPosition ? m_OpenPosition->dtPositionDate : 0; }
  double GetRateToVisual(std::string_view strDest, double dPrice) const;  // as of now
  static std::string ViewCurrency();
  double GetClose(const TTradedAsset& ref) const;  // the best price that is known; 0 when there is none
  double GetLastClose(const TTradedAsset& ref) const;
  bool IsOfWallet() const { return GetAccountDesc().nWalletID != 0; }

  TRoteamentoBasicPosition& m_Position;
  TAssetIdentifier m_AssetID, m_Name;
  const int32_t m_nHedgeID;
  bool m_bIsDI1;  // an interest-rate future

  KrellAccountPositionRec m_Custody;
  std::pair<int64_t, int64_t> m_CustodyTold;         // the least and the most that it was, and 0
  std::optional<TOpenPositionState> m_OpenPosition;  // as the server knows it
  TToldPosition m_LastTold;                          // when it said so, or that there is none
  TPositionAge m_LastDailyTold;                      // the same for the day
  TSideTotals m_Intraday, m_Total;                   // today, and with what was carried over
  TPriceStatus m_psPriceStatus{};
  TSwingQtdStatus m_sqsQtdStatus{};
  TDateTime m_dtLastTrade = 0;
  TDateTime m_dtRefToday = 0;  // the day that is "today" for this asset

  TDayTrades m_TradesToday;
  std::deque<PositionTradeRec> m_lstTradesHistory;
  TOpenOperations m_OpenOperations;
  Currency m_curTodayBrokerage, m_curOpenBrokerage;
  Currency m_curTodayOrdersServer;  // the part of today's that the server has worked out
  bool m_bHasSendUpdate = false;    // a refresh of the results is on its way

 private:
  struct TZeroOrder {
    std::string strClOrdID;
    TLocalOrderID nKestroID = TLocalOrderID::None;
    TKrellOrderStatus Status{};
    platform::BootTime ClockAsked;  // of a request without an answer

    explicit TZeroOrder(const TRoteamentoOrder& Order);
    bool Is(const TRoteamentoOrder& Order) const;
  };

  struct TPendingReverse {
    ReverseOrderRec Order;
    int64_t nQtdHeld = 0;  // when it was asked for
  };

  // What is earned with a coin is worth what it was when the position was closed; 0 while it is open.
  TDateTime GetDateLastTrade() const;
  double GetLeverage() const;  // of futures of crypto currencies
  TConversionRate GetRateAt(std::string_view strSource, std::string_view strDest,
                            TDateTime dtDate) const;  // 0: now
  // 0 while it is not known.
  double KnownRateAt(std::string_view strSource, std::string_view strDest, TDateTime dtDate) const;
  bool GetBrokerIsVirtual() const;
  double ConvertAvgPrice(std::string_view strDest, double dPrice) const;
  double ConvertDayPrice(std::string_view strDest, double dPrice) const;
  double UntoldBuyPrice() const;

  // The pair that was asked for, when the position is one in a coin; else that of GetAssetRef.
  TTradedAsset* FindReference(TPositionType ptPositionType, const TAssetIdentifier* AssetIDRef) const;
  // A pair that has the coin as its currency, such as "USDT/ETH" for ETH, is read the other way round.
  bool IsInverse(const TTradedAsset& ref) const;
  double ReadPrice(const TTradedAsset& ref, double dPrice) const;
  const std::string& PriceCurrency(const TTradedAsset& ref) const;

  // Makes what was paid comparable with the price of the asset; 0 while there is no rate.
  double PaidRate(const TTradedAsset& ref, TDateTime dtDate) const;
  double PaidPrice(const TTradedAsset& ref, TPositionType ptPositionType) const;  // the average price

  bool CanCalculateResult(const TTradedAsset& ref) const;
  TResultTerms ResultTerms(const TTradedAsset& ref, Currency curBrokerage) const;
  TPriceOf PriceOf(const TTradedAsset& ref, double dPrice) const;
  // At which the position could be closed; MarketPrice is that or the last price, as the user wants it.
  double OppositePrice(const TTradedAsset& ref, bool bIsLong) const;
  double MarketPrice(const TTradedAsset& ref, bool bIsLong) const;
  bool HasDay(TPositionType ptPositionType) const;
  TDayTrading DayTrading(const TTradedAsset& ref, const TSideTotals& Day) const;
  TSideTotals TradedTotals(TPositionType ptPositionType, const TTradedAsset& ref) const;
  std::optional<TPositionResult> DayResult(const TTradedAsset& ref, const TSideTotals& Day,
                                           std::string_view strConversionCoin, Currency curBrokerage,
                                           TCurrencyConvertResult& ccrRes) const;
  TPositionResult PartResult(const TTradedAsset& ref, double dMoney, double dPoints,
                             Currency curBrokerage) const;
  TPositionValue ValueOf(const TTradedAsset& ref, int64_t nQtd, double dPrice,
                         const std::string& strCurrency) const;
  void AddLeverage(const TTradedAsset& ref, TPositionResult& Result) const;
  std::string DailyResultText(Currency curTodayServer, Currency curOpenServer) const;
  TConversionRate ResultRate(const TTradedAsset& ref, std::string_view strConversionCoin) const;
  // Works out what the money of a result is in another currency, the user's without one.
  TCurrencyConvertResult Convert(const TTradedAsset& ref, std::string_view strConversionCoin,
                                 Currency curBrokerage, TPositionResult& Result) const;

  void AssetInfoChange(const TTradedAsset&) override {
    FetchAvgPrice();
    FollowReference();
    m_Position.CheckBalanceAsset(*this);
  }
  void AssetCotationChange(const TTradedAsset&) override;
  void PastRateChange(const TTradedAsset&) override;
  bool IsOddLot(const TTradedAsset& asset, TPositionType ptPositionType) const;  // less than one lot
  void FollowReference();
  const TAccPosRec* OpenSide(TPositionType ptPositionType) const;  // as the server knows it; or null
  bool IsOfEarlierDay(const TPositionAge& Told) const;
  TSideTotals CarriedTotals() const;  // what is held, as if nothing had been traded today
  bool TakeOpenPosition(const AccountOpenPositionRec& Position);
  bool HasLaterEventThan(const TToldPosition& List) const;  // so the list does not say that it is gone
  void EndOpenPosition(const TToldPosition& List);          // which lacks it
  // The lowest and the highest reading of what is held.
  std::pair<int64_t, int64_t> HeldReadings(TPositionType ptPositionType) const;
  bool SameOpenPosition(const TOpenPositionState& Position) const;
  void SetDayTotals(const TSideTotals& Intraday, const TSideTotals& Total);
  void LogBrokerageChange(const TRoteamentoOrder& Order, Currency curOldBrokerage) const;
  void UpdateTradesToday(const TRoteamentoOrder& Order);
  std::optional<TTradeStatistics> LoggedStatistics() const;
  // With those from before the change that has called for it.
  void RecalcStatistics(const std::optional<TTradeStatistics>& Before);
  // All orders that close it and may still rest, whoever has sent them.
  std::vector<const TRoteamentoOrder*> FindZeroOrders(TPositionType ptPositionType) const;
  std::optional<TZeroOrder> ZeroOrder(TPositionType ptPositionType) const;
  void UpdateZeroOrder(const TRoteamentoOrder& Order);
  void ReverseAfterCancels(TPendingReverse Pending) const;
  int64_t CarriedOver() const;
  void AddCustodyOperation();
  void LogUnknownCustody() const;      // the back office knows another one
  std::string_view ClassName() const;  // as the log knows it: wallets have assets of their own

  mutable std::map<std::string, double> m_dctAvgConversions;  // the last one by currency, for the log
  mutable int64_t m_LastQtdAvailable = 0;                     // the same
  TFillsAhead m_FillsAhead;
  bool m_bTold = false, m_bDayTold = false;  // by the routing server
  bool m_bInCustody = false;                 // by the back office
  TRoteamentoAccountOCOPreview m_AccountOCOPreview;
  std::optional<TZeroOrder> m_ZeroOrder;
  int64_t m_nAwaitedEventID = -1;  // of the last order that closed it, while the position lacks that
  std::optional<TAssetIdentifier> m_ReferenceID;        // that is followed
  std::vector<std::string> m_lstPendingCancelResponse;  // ClOrdIDs
  std::variant<std::monostate, ZeroOrderRec, TPendingReverse> m_PendingOrder;
};

}  // namespace kestro
