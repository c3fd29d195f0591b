#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/KestroTimerU.h"
#include "core/ListMapU.h"
#include "core/SecurityUtilsU.h"
#include "records/BrokerRecords.h"
#include "records/KrellOrderRecords.h"
#include "records/RiskRecords.h"
#include "records/RoutingRequestRecords.h"
#include "records/SubAccountRecords.h"
#include "routing/accounts/OrderDaysU.h"
#include "routing/accounts/PendingPositions.h"
#include "routing/accounts/RoteamentoBasicAccountU.h"
#include "routing/accounts/RoteamentoSubAccountU.h"
#include "routing/accounts/SubAccountPlansU.h"

namespace kestro {

class IDataFeedManager;
class TBinaryReader;
class TRoteamentoAccountAsset;
class TRoteamentoBasicAsset;
class TRoteamentoBasicPosition;
class TSectionedBinaryWriter;
struct TDailyPositionRec;
struct TFill;
struct TOpenPositionRec;
struct TOrderSelection;

// One trading account at one broker: everything that only a real account has. Requests of the user and
// reports of the server meet here.
class TRoteamentoAccount final : public TRoteamentoBasicAccount {
 public:
  // See TRoteamentoBasicAccount for what follows: Init() and Close().
  TRoteamentoAccount(IAccountBroker& Corretora, std::string strAccountID, std::string strTitular,
                     TUserType utUserType, uint8_t pcCurrency, std::vector<uint8_t> lstAllowExchanges);
  ~TRoteamentoAccount() override;
  void Init() override;
  void Close() override;

  bool CanSave() const { return m_bCanSave; }
  void SetCanSave(bool value) { m_bCanSave = value; }
  void ClearRequests() override;
  void FillAccountRec(TAccountRec& a_Account) const override;

  // ---- Requests of the user (RoteamentoAccountRequestsU.cpp)
  //
  // The broker calls these before it sends anything: the order is in its account before the server can
  // answer. Null or false is a refusal, with a text for the user unless there is nothing to say.

  // Of the record: ids, sub-account, wallet, asset, hedge id, prices, quantities, validity, type, side, stop,
  // strategy and origin.
  TRoteamentoOrder* AddOrderMessage(const KrellNewOrderRec& Order, std::string& strMessage);
  // -1 leaves a value as it is.
  TRoteamentoOrder* AddOrderChange(std::string_view strClOrdID, TMessageID nMessageID, double dNewPrice,
                                   double dNewStopPrice, int64_t nNewQtd, std::string& strMessage,
                                   TOrderSourceType Origin);
  bool AddOrderCancel(std::string_view strClOrdID, TMessageID nMessageID, std::string& strMessage,
                      TOrderSourceType Origin);
  // Cancels these as soon as their next report allows it.
  void AddPendingCancelOrders(const std::vector<TRoteamentoOrder*>& lstOrders, TOrderSourceType Origin,
                              const TSecretText& strSenha, std::string_view strSubAccountID);
  // Closes a position, or turns it round. A quantity of -1 means all of it, a price of -1 the market's.
  TRoteamentoOrder* AddZeroPositionMessage(TMessageID nMessageID, TLocalOrderID nKestroID,
                                           const ZeroOrderRec& Zero, std::string& strMessage);
  TRoteamentoOrder* AddReversePositionMessage(TMessageID nMessageID, TLocalOrderID nKestroID,
                                              const ReverseOrderRec& Reverse, std::string& strMessage);
  TRoteamentoOrder* NewOrderOCO(const KrellNewOrderRec& Order);  // an order of a special-order strategy
  void LogControlRisk(const TRoteamentoOrder& Order) const;      // against the limits, once it has left

  // ---- What the server reports (RoteamentoAccountReportsU.cpp)

  struct TOrderUpdate {
    TRoteamentoOrder* Order = nullptr;  // null: held back until the history has come, not wanted, or told
    TOrderUpdateType Type{};
  };
  TOrderUpdate NewOrderFull(const KrellOrderRec& KrellOrder);
  // Null when the result belongs to no order of this account.
  TRoteamentoOrder* NewMessageResult(const KrellMessageResultRec& MessageResult);

  // ---- Days (RoteamentoAccountDaysU.cpp)

  void DateChanged() override;
  bool ServerTimeTold();  // for the first time since the login; whether orders have changed
  // Begins the day that it is for the broker, without asking the server; false when that was done.
  bool BeginDay();
  // Of today, and of the days before on which open orders may have changed unheard. The answer of a repair
  // replaces all orders of today.
  void RequestOrderHistory(bool bRestore = false);
  // Whether an order of a list is open or has ended today, and which order of today that is; null for none.
  bool IsOfToday(const KrellOrderRec& KrellOrder) const;
  TRoteamentoOrder* FindListed(const KrellOrderRec& KrellOrder) const;
  // Whether more was told or asked of that order while the list was on its way.
  bool IsOvertaken(const KrellOrderHistoryListRec& History, const KrellOrderRec& KrellOrder) const;

  // ---- Histories and checksums (RoteamentoAccountHistoryU.cpp)

  // How long the server may take to tell of an order before that counts as lost, to answer for one history
  // before others are asked for, and to list all orders of today while reports wait for that. Changed by
  // tests alone.
  static inline constinit std::atomic<std::chrono::milliseconds> ConfirmationTime{std::chrono::minutes(1)},
      HistoryPatience{std::chrono::minutes(1)}, RestoringPatience{std::chrono::seconds(10)};

  void RequestReplayHistory();
  // Somebody else has asked for the orders of that day, by that message.
  void RequestedOrderHistory(TDateTime a_dtRef, TMessageID nMessageID);
  void RequestTradeHistory();
  void RequestSubAccounts();
  void RequestActiveOCOStrategies();
  bool HasHistory() const { return !m_bFirstNotify; }
  const TOrderDays& OrderDays() const { return m_Days; }
  bool HasPendingHistOrders() const { return m_Days.RequestCount() > 0; }
  // These answer whether subscribers have to be told.
  bool OrderHistory(const KrellOrderHistoryListRec& History);
  // Reports wait no longer for lists that were asked for until then.
  void EndRestoring(platform::BootTime Clock);
  bool TradeHistory(KrellTradeHistoryListRec History);

  void OrderChecksum(const KrellOrderHistoryChecksumRec& Checksum);
  void TradeChecksum(const KrellTradeHistoryChecksumRec& Checksum);
  void UpdateProtocolVersion(uint8_t nProtocolVersion);

  // Whether all orders of these days are there; what is missing is asked for.
  bool HasOrdersInInterval(TDateTime dtStart, TDateTime dtEnd, std::string_view strOrigem);
  // Nothing while they are not there. An order that stands in several lists counts as it does in the first.
  // With the id of an algorithmic order those alone that it has sent.
  std::optional<std::vector<TOrderSelection>> GetOrdersInInterval(TDateTime a_dtStart, TDateTime a_dtEnd,
                                                                  std::string_view a_strOrigem,
                                                                  int64_t a_nTaskID = -1);

  // ---- Open orders and cancelling before closing (RoteamentoAccountOpenOrdersU.cpp). Side Unknown: both.

  int64_t GetQtdOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                            int64_t WalletID) const override;
  int64_t GetTotalOpensOrders(const TAssetIdentifier& AssetID, TKrellOrderSide Side,
                              int64_t WalletID) const override;
  bool HasOpensOrders(const TAssetIdentifier& AssetID, bool bOnlyOCO, TKrellOrderSide Side,
                      int64_t WalletID) const override;
  bool GetHasOpensOrders(const TAssetIdentifier& AssetID) const;  // with a quantity that is left
  bool HasPendingCancelOrders() const override { return !m_lstWaitingToCancelOrders.empty(); }
  // How many answers the server owes: to requests made since, and those with which orders can be cancelled.
  size_t AnswersOwed(platform::BootTime Clock) const;
  // The report that they wait for won't come. They leave without it where the line stands and the server has
  // named the order; else that stays as it is, and whoever wanted to cancel it hears of it.
  void EndWaitingCancellations(bool bSend);
  bool HasPendingCancelOrders(const TAssetIdentifier& AssetID, int64_t nWalletID) const override;
  bool AreOrdersAwaited() const override;
  bool IsDayOver() const override { return m_Days.Today() != DayOf(m_Corretora.Clock()); }
  void ClearCancelThenZero();
  void AbortCancelThenZero(const TRoteamentoOrder& Order);
  void ClearZeroOrders(bool bPasswordError);
  void ForgetLostOrders();  // that were to be cancelled or to close a position, and are not there any more
  std::vector<OrderStrategyRecord>& OCOStrategies() { return m_lstOCOStrategies; }
  OrderStrategyRecord* GetStrategy(std::string_view strSubAccountID, std::string_view strClOrdID,
                                   int64_t nStrategyID, TMessageID nMessageID);  // null for none
  // The server has reset the account, or one of its sub-accounts.
  void ClearAccountReset(std::string_view strSubAccountID);

  // ---- Definitions (RoteamentoAccountDefinitionU.cpp). These answer whether something has changed.

  bool UpdateDefinition(const AccountDesc& AccountDef);
  void ForgetDescription() override;
  void SetRequestedNameChange() { m_bRequestedNameChange = true; }  // the user hears of the next new holder
  bool UpdateBackOfficeDefinition(const BackOfficeAccountDesc& AccountDef);
  bool UpdateRiskDefinition(const KrellRiskAccountRec* Risk);         // null removes it
  bool UpdateRiskLimits(const KrellRiskLimitsUpdateRec* RiskLimits);  // null removes them
  bool UpdateAccountBalance(const KrellBalanceReturnRec& Balance);
  void UpdateInfoMargem(const KrellRiskMargemRec& MargemRisk);
  const BackOfficeAccountDesc* AccountInfo() const { return m_AccountInfo ? &*m_AccountInfo : nullptr; }
  const RiskAccountDesc* AccountRisk() const { return m_AccountRisk ? &*m_AccountRisk : nullptr; }
  const RiskAccountLimits* AccountRiskLimits() const {
    return m_AccountRiskLimits ? &*m_AccountRiskLimits : nullptr;
  }
  int32_t LimitSubscribeCount() const { return m_nRiskLimitsSubscribed; }
  void SetLimitSubscribeCount(int32_t value) { m_nRiskLimitsSubscribed = value; }

  // ---- Sub-accounts, their plans and groups (RoteamentoAccountSubAccountsU.cpp)

  using TSubAccounts = TListMap<std::string, std::unique_ptr<TRoteamentoSubAccount>>;
  const TSubAccounts& SubAccountItems() const { return m_dctSubAccounts; }
  TRoteamentoSubAccount* GetSubAccountByID(std::string_view strSubAccountID) const;  // null when unknown
  std::string GetSubTitular(std::string_view strSubAccountID) const override;
  void DeleteAllSubAccounts();
  bool UpdateSubAccountDefinition(const std::vector<SubAccountDesc>& lstSubAccounts);
  bool UpdateSubAccountLosses(const std::vector<KrellSubAccountLosses>& lstLosses);
  bool UpdateSubAccountGroupDefinition(std::vector<SubAccountGroupDesc> lstGroups);
  bool UpdateSubAccountDisable(bool bDisabled);
  bool UpdateSubAccountBrokerage(const std::vector<KrellSubAccountBrokerageRec>& lstBrokerage,
                                 const std::vector<KrellSubAccountBrokeragePrefixRec>& lstPrefix,
                                 const std::vector<KrellSubAccountRerizeBrokerageRec>& lstRerize);
  TSubAccountPlans& Plans() { return m_Plans; }
  const std::vector<SubAccountGroupDesc>& SubAccountGroups() const { return m_lstSubAccountsGroups; }
  size_t GroupsCount() const { return m_lstSubAccountsGroups.size(); }
  // The server tells of no plans for copying: they are kept for programs around the library.
  std::vector<SubAccountPlanDesc>& SubAccountCopyPlans() { return m_lstSubAccountsCopyPlans; }
  size_t SubAccountCopyCount() const { return m_lstSubAccountsCopyPlans.size(); }
  // The link has changed: lists of sub-accounts, plans and groups come anew and replace those that are known.
  void ExpectNewLists() {
    m_bCanEraseSubAccount = m_bCanEraseOffice = true;
    m_Plans.ExpectNewList();
    m_bValidSubAccounts = false;
  }
  bool SubAccountDisabled() const { return m_bSubAccountsDisabled; }
  bool ValidSubAccounts() const { return m_bValidSubAccounts; }
  const std::vector<SubAccountBrokerageDesc>& SubAccountBrokerage() const { return m_lstSubAccountBrokerage; }
  const std::vector<SubAccountBrokeragePrefixDesc>& SubAccountBrokeragePrefix() const {
    return m_lstSubAccountBrokeragePrefix;
  }
  const std::vector<SubAccountRerizeBrokerage>& SubAccountRerizeBrokerageList() const {
    return m_lstSubAccountRerizeBrokerage;
  }

  // ---- Positions (RoteamentoAccountPositionsU.cpp)

  TRotResultType UpdateOpenPosition(const AccountOpenPositionRec& Position);
  TRotResultType UpdateDailyPosition(const AccountTotalPositionRec& Position);
  void ProcessPendingList();  // positions that came before their sub-account
  void AwaitPositions();      // the line was lost, or is there again
  void AwaitWalletPositions();
  // That came before the account, or while a list was gone through.
  void TakePositions(const std::string& strSubAccountID, const TPendingPositions& Pending);
  // After all positions of the account, or of a sub-account, have come.
  void EndPositionList(const std::string& strSubAccountID, const TPositionListEnd& End);
  void SetFullUpdatedPosition(bool Value);
  bool GetFullUpdatedPosition() const override { return m_bFullUpdatedPosition; }
  void PositionList(const KrellAccountPositionReturnRec& AccountPosition);
  // Null when there is no position.
  TRoteamentoAccountAsset* GetPositionAsset(const TAssetIdentifier& AssetID, int32_t nHedgeID) const;
  TRoteamentoAccountAsset* GetSubPositionAsset(std::string_view strSubAccountID,
                                               const TAssetIdentifier& AssetID, int32_t nHedgeID) const;
  // By asset, hedge id and kind of position that the record names; it stays as it is without one. False for a
  // version that is not known.
  bool PopulateOpenPositionAPI(TOpenPositionRec& a_Position) const;
  bool PopulateDailyPositionAPI(TDailyPositionRec& a_Position) const;
  // The account of a description, whatever its sub-account; null when unknown.
  static TRoteamentoAccount* GetAccountOfDescription(const TAccountDescription& AccDesc);

  // ---- Brokerage: tables in the registry (RoteamentoAccountBrokerageU.cpp) and what is worked out by them
  // (RoteamentoAccountBrokerageRecalcU.cpp)

  const TBrokerageTables& Brokerage() const override { return m_Brokerage; }
  void LoadFromReg();
  void SaveToReg();
  void CleanEmptyRegistryOnce();
  void ClearBrokerage() { m_Brokerage = {}; }
  void LogBrokerage() const;
  void RefreshLastClosing();
  void RefreshAccountBrokerage();
  void RecalcOpenBrokerage();

  // ---- Statements and reports (RoteamentoAccountStatementsU.cpp)

  int32_t RequestCindralExtratoInfo(TDateTime dtStartDate, TDateTime dtFinalDate, int32_t nRequestID);
  void RequestPendingExtrato();
  void UpdateCindralExtrato(std::vector<KrellCindralExtrato> lstCindralExtrato) override;
  void HistoryResultReportPerformance(KrellReportPerformance History) override;
  TLeverageInfo GetLeverage(const TAssetIdentifier& AssetID, int32_t nHedgeID) const override;
  void AddTesouroUserOrder(TesouroUserOrderRec Order) { m_lstTesouroOrders.push_back(std::move(Order)); }
  void UpdateTesouroUserOrders(std::vector<TesouroUserOrderRec> lst) { m_lstTesouroOrders = std::move(lst); }
  void UpdateTesouroTitles(std::vector<TesouroUserTitleRec> lst) { m_lstTesouroTitles = std::move(lst); }
  const std::vector<TesouroUserOrderRec>& TesouroOrders() const { return m_lstTesouroOrders; }
  const std::vector<TesouroUserTitleRec>& TesouroTitles() const { return m_lstTesouroTitles; }

  // ---- Files (RoteamentoAccountFilesU.cpp)

  // Writes its section of the broker's file, which holds the orders of today. For the files of its own it
  // adds what writes them, to be called once the routing lock is released.
  void SaveAccount(TSectionedBinaryWriter& writer, std::vector<std::function<void()>>& lstWrites) const;
  // Sub-accounts and trades; with bLoadOrders also the orders of older files.
  void LoadFromFile(bool bLoadOrders);
  // What SaveAccount wrote, from the version on. Of a damaged section the orders before the damage are kept.
  bool LoadOrdersFromStreamV2(std::string_view section);  // false for a damaged one
  // Orders that close a position have a file of their own while they may rest: the program may be killed.
  // To be called after each change that begins or ends one, or brings its id.
  void KeepClosingOrders();
  void LoadClosingOrders();

 private:
  friend class TRoteamentoSubAccount;

  // What a report has done to an order.
  struct TMerged {
    TRoteamentoOrder* Order;
    TOrderUpdateType Type;
    Currency curOldBrokerage;
    std::string strOldSubAccountID;
    int64_t nOldWalletID;
    bool bChanged;
    bool bTold = false;  // hosts know already all that it says
  };
  struct TOpenPosition {
    TRoteamentoBasicPosition* Position;
    TRoteamentoBasicAsset* Asset;  // null when it holds none
  };
  struct TOrderIDs {
    std::string strClOrdID;
    TLocalOrderID nKestroID{};
    TAssetIdentifier AssetID;
    int64_t nWalletID = 0;
  };
  struct TRequestedOrder {
    std::string strClOrdID;
    bool bCancel = false;
    platform::BootTime Clock = platform::BootClock::now();
  };
  // An order whose last request has no answer yet.
  struct TUnanswered {
    TRoteamentoOrder* Order;
    platform::BootTime Clock;  // of that request
    int64_t nDay;              // on which it was made
  };

  static void NotifyAccountNameChanged(const AccountDesc& AccountDef);
  std::string IdentityText(bool bFeed) const;
  std::string AllowedText() const;
  TRoteamentoAccountPosition* SubPosition(std::string_view strSubAccountID) const;  // null when unknown
  TRoteamentoAccountPosition* PositionOf(std::string_view strSubAccountID) const;   // empty: of the account

  // ---- Orders
  TOrderList& ListOf(const TAssetIdentifier& AssetID);  // of today or of a replay
  const TOrderList& ListOf(const TAssetIdentifier& AssetID) const;
  void UpdatePositions(TRoteamentoOrder& Order, Currency curOldBrokerage, bool bWalletFirst);
  void UpdatePositions(const TMerged& Merged);
  void RecountOrders();
  void DeleteOrder(TRoteamentoOrder& Order);  // with all that is known of it
  TRoteamentoOrder& AddLocalOrder(const KrellNewOrderRec& Order, bool bOCOExit);
  // The wallet that orders of these belong to, or null.
  TRoteamentoBasicPosition* WalletPosition(std::string_view strSubAccountID, int64_t nWalletID) const;
  TOpenPosition FindOpenPosition(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID,
                                 int32_t nHedgeID) const;
  TRoteamentoOrder* AddPositionOrder(const TOpenPosition& position, KrellNewOrderRec order, double dPrice,
                                     std::string& strMessage);
  std::string NoPositionText() const;
  bool IsWanted(const TAssetIdentifier& AssetID) const;
  // The order that a report is about, in a list or among those that were taken for expired. Or null.
  TRoteamentoOrder* FindReported(const TOrderList& list, const KrellOrderRec& KrellOrder) const;
  void TellFills(const KrellOrderRec& KrellOrder, bool bListed);  // in a list of orders
  void AddFills(const KrellOrderRec& KrellOrder, const std::vector<TFill>& lstFills);
  void TellStoredFills();
  int64_t ClockBefore(TDateTime dtServer) const;
  void MoveFills(const TMerged& Merged, const KrellOrderRec& KrellOrder);
  TMerged MergeReport(TOrderList& list, const KrellOrderRec& KrellOrder);
  TMerged MergeReport(TRoteamentoOrder& Order, const KrellOrderRec& KrellOrder);
  TOrderUpdate ApplyReport(const KrellOrderRec& KrellOrder);
  void ExplainRejection(TRoteamentoOrder& Order, std::string_view strText) const;

  // ---- Histories
  KrellOrderHistoryRec HistoryRequest();
  KrellTradeHistoryRec TradeRequest();
  void RequestDay();
  void RequestOrders();
  void LimitRestoring();
  void SendWindow(IDataFeedManager& feed, TOrderRequestRec& window);
  void Distrust(const KrellOrderRec& KrellOrder, platform::BootTime ClockAsked);
  void RemoveUnlisted(const KrellOrderHistoryListRec& History, platform::BootTime ClockAsked);
  void ClearOrdersBefore(int64_t nDay);
  bool IsKept(const TRoteamentoOrder& Order) const;
  void GoBackTo(int64_t nDay);
  void CorrectDates();
  TDateTime TimeOf(platform::BootTime Clock) const;
  bool TodayReceived(const TOrderRequestRec& window, TReportEndType type);
  bool ApplyHeldReports();
  bool ProcessTodayOrders(const KrellOrderHistoryListRec& History, bool bReplaceToday, bool bRestore);
  bool ProcessHistoryOrders(const KrellOrderHistoryListRec& History);
  bool ProcessReplayOrders(const std::vector<KrellOrderRec>& lstOrders);
  std::vector<TUnanswered> UnansweredOrders() const;
  void TellOrder(TRoteamentoOrder* Order);  // null: nothing to tell
  bool MayHaveEnded(const TRoteamentoOrder& Order) const;
  bool TellWhatEnded();  // whether anything has
  bool TellExpiredOrders();
  void WatchRequests(const std::vector<TUnanswered>& lstWaiting);
  void AskAgain();
  bool TellLostOrders();
  uint32_t OlderChecksum() const;

  // ---- Cancelling before closing
  static bool IsOrder(const TOrderIDs& waiting, const TRoteamentoOrder& Order);
  // Of the account, and of the order's sub-account and wallet; null where there is none.
  std::array<TRoteamentoBasicAsset*, 3> PositionsOf(const TRoteamentoOrder& Order) const;
  // After each change that the server has told. True when the order should be cancelled now and can't be: its
  // user has to hear that.
  bool VerifyWaitingToCancel(TRoteamentoOrder& Order);
  bool SendPendingCancel(const TRoteamentoOrder& Order);
  void RemovePendingCancelOrder(const TRoteamentoOrder& Order);
  void UpdateAssetCancelOrders(const TRoteamentoOrder& Order);

  // ---- Sub-accounts and positions
  bool HasSubAccounts() const;  // by the kind of its user
  TRoteamentoSubAccount& AddSubAccount(std::unique_ptr<TRoteamentoSubAccount> subAccount);
  void RemoveSubAccount(const std::string& strSubAccountID);
  template <class Record>
  TRotResultType AddToPendingList(const Record& Position);

  // ---- Files
  void LoadSubAccountsFromFile();
  void LoadTradesFromFile();
  void LoadTradesFromFileV1(const std::string& strPath);
  void LoadTradesFromFileV2(const std::string& strPath);
  void LoadOrdersFromFile();
  void LoadOrdersFromFileV1(const std::string& strPath);
  void LoadOrdersFromFileV2(const std::string& strPath);
  void LoadOrdersFromBlock(std::string_view block);
  void TakeHolder(std::string_view strReader, std::string strTitular);
  void KeepLastTraded();
  void ClearOldOrdersAfterLoad(std::string_view strReader);

  TBrokerageTables m_Brokerage;
  TDateTime m_dtLastClosing = 0;
  bool m_bCanSave = true;
  bool m_bFirstNotify = true;  // the first history is always news
  bool m_bRequestedNameChange = false;
  bool m_bFullUpdatedPosition = false;

  std::vector<KrellOrderRec> m_lstPendingOrderFull;  // reports that came while all orders are on their way
  std::vector<KrellOrderRec> m_lstLastTraded;        // of the files, until their last fills are told
  TOrderDays m_Days;
  std::unique_ptr<TKestroTimer> m_tmrConfirmation;  // asks again for orders that the server never told of
  uint32_t m_nTimesDue = 0;                         // how often that had to go on
  std::unique_ptr<TKestroTimer> m_tmrHistory;       // goes on behind a request without an answer
  std::unique_ptr<TKestroTimer> m_tmrRestoring;     // applies reports that wait for such an answer

  // By the id of the request, the orders whose change or cancellation was not answered yet. Fills may come in
  // between, and a history may replace the order.
  std::unordered_map<TMessageID, TRequestedOrder> m_dctRequestedOrders;

  std::optional<std::string> m_strClosingIDs;  // of the orders in that file; nothing before it was read

  std::vector<TOrderIDs> m_lstWaitingToCancelOrders;  // to be cancelled at their next report
  TOrderSourceType m_ostOrderSourceToCancel{};
  TSecretText m_strPasswordToCancel;

  TSubAccounts m_dctSubAccounts;
  TSubAccountPlans m_Plans{m_Corretora};
  std::vector<SubAccountGroupDesc> m_lstSubAccountsGroups;
  std::vector<SubAccountPlanDesc> m_lstSubAccountsCopyPlans;
  std::vector<SubAccountBrokerageDesc> m_lstSubAccountBrokerage;
  std::vector<SubAccountBrokeragePrefixDesc> m_lstSubAccountBrokeragePrefix;
  std::vector<SubAccountRerizeBrokerage> m_lstSubAccountRerizeBrokerage;
  bool m_bSubAccountsDisabled = false;
  bool m_bValidSubAccounts = false;
  // The next list replaces what was read from files.
  bool m_bCanEraseSubAccount = true, m_bCanEraseOffice = true;

  std::optional<BackOfficeAccountDesc> m_AccountInfo;
  std::optional<RiskAccountDesc> m_AccountRisk;
  std::optional<RiskAccountLimits> m_AccountRiskLimits;
  int32_t m_nRiskLimitsSubscribed = 0;
  std::map<std::string, TPendingPositions> m_lstPendingListPosition;  // of sub-accounts not known yet
  std::vector<OrderStrategyRecord> m_lstOCOStrategies;
  std::vector<TesouroUserTitleRec> m_lstTesouroTitles;
  std::vector<TesouroUserOrderRec> m_lstTesouroOrders;
  std::vector<KrellExtratoRequest> m_lstPendingExtratoRequest;
  bool m_bWaitingExtrato = false;
};

}  // namespace kestro
