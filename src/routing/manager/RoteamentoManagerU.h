#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/KestroTimerU.h"
#include "core/ListMapU.h"
#include "records/AccountRecords.h"
#include "records/BrokerRecords.h"
#include "records/KrellOrderRecords.h"
#include "records/OrderRequestRecords.h"
#include "records/RecordText.h"
#include "routing/accounts/PendingPositions.h"
#include "routing/accounts/RoteamentoGroupAccountU.h"
#include "routing/broker/RoteamentoAlarmU.h"
#include "routing/client/KrellReports.h"
#include "routing/manager/BrokerSecurityListsU.h"
#include "routing/manager/IRoteamentoManager.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/manager/RoutingNotices.h"
#include "routing/manager/RoutingSubscribers.h"
#include "routing/manager/SpecialOrderManagerU.h"
#include "routing/rules/RotConfigManagerU.h"

namespace kestro {

class TCorretora;
class TOrderBasketManager;
class TRoteamentoAccount;
class TRoteamentoBasicAsset;
struct KrellDisableLanguageRobotsMessageRec;
struct TFullPositionJob;
struct TFullPositionList;
struct TOrdersToCancel;
struct TPositionList;
struct TKestroRiskInner;
struct TKestroRiskInnerSummary;
struct TManagerMessage;
struct TRoutingQueues;

// How the log says that the account of a report is not known.
struct TNotFoundText {
  std::string_view strText = " : Error : AccountNotFound BrokerID=";  // behind the handler
  std::string_view strHandler = {};  // where that is not the one of the statistics
  bool bOptional = false;            // in the optional log
};
inline constexpr TNotFoundText kQueuedNotFound{" : AccountNotFound : BrokerID="};

// The one way of all orders: every request leaves through it, and every report comes in. It owns the brokers,
// with their accounts, orders and positions.
//
// It lives on the connector thread, which brings in what the server reports. Hosts send and ask on their own
// threads: exports take the routing lock around their call, and copy out what it returns.
class TRoteamentoManager final : public IRoteamentoManager,
                                 public IRoutingEvents,
                                 private IRotConfigNotifiable {
 public:
  using TBrokers = TListMap<TBrokerID, std::unique_ptr<TCorretora>>;

  TRoteamentoManager();
  ~TRoteamentoManager();  // stores the brokers
  void AfterCreate();     // reads them; g_Roteamento is set by then
  void Disconnect() override;

  // ---- Orders. A refusal gives null or false, and the user's text as the last routing error.

  TRoteamentoOrder* SendOrder(SendOrderRec soOrderRec);
  bool SendOrderChange(ChangeOrderRec coOrderRec, bool bIgnoreConfirmation);
  bool SendCancel(CancelOrderRec coOrderRec, bool bIgnoreConfirmation);
  bool SendOrderConfirmation(TBrokerID nCorretora, std::string_view strAccountID,
                             std::string_view strResultID, bool bConfirm);
  bool SendRLPConfirmation(TBrokerID nCorretora, std::string_view strAccountID, std::string_view strResultID,
                           bool bConfirm);
  void SetStrategyStopOrderType(StrategyDefinitionRec& Strategy, const TAccountDescription& AccDesc,
                                const TAssetIdentifier& AssetID) const;

  // ---- Whole positions, and many orders at once

  // True when an order that closes the position was sent: `Order`.
  bool ZeroPosition(ZeroOrderRec zorZeroRec, TRoteamentoOrder*& Order);
  TRoteamentoOrder* ReversePosition(ReverseOrderRec Reverse);
  bool CancelOrders(const CancelOrdersRec& corParam);
  bool CancelAllOrders(const TAccountDescription& AccDesc, const TSecretText& strPassword,
                       TOrderSourceType ostOrderSource, TSender Sender);
  // Closes the position once the open orders of the asset are cancelled: later, unless there are none.
  bool CancelThenZeroPosition(ZeroOrderRec zoZero, TRoteamentoOrder*& Order);
  bool AddOCOToPosition(OCOToPositionRec& opOCO);

  // ---- Brokers, accounts and orders. Null, or the empty description, when there is none.

  const TBrokers& Brokers() const { return m_dctCorretora; }
  TCorretora* GetCorretoraByID(TBrokerID nCorretoraID, bool bCreate = false);
  bool TryGetBrokerByID(TBrokerID a_BrokerID, TCorretora*& a_Result);
  // Of several accounts that have such an order, `First` comes first.
  TRoteamentoOrder* GetOrder(std::string_view strClOrdID, TLocalOrderID nKestroID,
                             const TRoteamentoAccount* First = nullptr) const;
  TAccountDescription TryGetAccDescByAccountID(std::string_view a_AccountID) const;
  TAccountDescription TryGetAccDescBySubAccountID(std::string_view a_AccountID,
                                                  std::string_view a_SubAccountID) const;
  TAccountDescription TryGetAccDescByWalletID(int64_t a_WalletID) const;
  bool GetSingleBroker() const { return m_dctCorretora.Count() == 1; }
  bool GetSingleAccount() const;  // counting sub-accounts
  bool HasOpenOrders(bool bReplay) const override;
  // The open orders of an account that tie up a crypto currency, as itself or as part of a pair. Side
  // Unknown: both.
  TOrdersToCancel HasOrdersRerizeSpot(const TAssetIdentifier& AssetID, const TRoteamentoAccount& Account,
                                      std::string_view strSubAccountID, TKrellOrderSide Side, bool bOnlyOCO,
                                      bool bAnySideOnSameAsset) const;
  int64_t GetAccountCountByBrokerID(TBrokerID nBrokerID) const;  // with sub-accounts
  void UpdateShowBackoffice();
  bool ShowBackoffice() const { return m_bShowBackoffice; }
  bool GetHasFutures() const;  // some account may trade them
  bool GetHasOptions() const;
  std::optional<TTestBrokerRequest> NewTestBrokerRequest() override;

  // Whether the user may mean another wallet: he is about to trade outside of the one that holds the asset.
  // For programs around the library that ask before an order leaves.
  bool CheckWalletWarning(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID) const;

  // An account has changed. One that is hidden tells the subscribers to look at all of them again.
  void UpdateAccount(TRoteamentoBasicAccount* BasicAccount);
  // Null when the account is not known, which the statistics and the log are told. There the details stand
  // behind the broker; without any the account does.
  TRoteamentoAccount* FindReported(TCorretora& broker, const std::string& strAccountID,
                                   std::string_view strWhat, const TNotFoundText& text = {},
                                   std::initializer_list<TRecordTextPart> lstDetails = {});
  // What could not be applied before the accounts of these brokers were known.
  void ProcessPendingList(std::span<const TBrokerID> lstBrokers);
  // True when no order report waits. Otherwise some are applied now.
  bool HasProcessAllPendingOrders();
  // All of them, while the session ends: hosts hear of them, too.
  void ApplyLastReports();
  // From then on reports count without the lists that would hold them back.
  void EndRestoring();
  // How many reports are worth waiting for then: cancellations that were accepted can't leave before, or the
  // server has not decided yet about a request that was made since.
  size_t AnswersOwed(platform::BootTime Clock) const;
  // Cancellations leave without a report, or the host hears that they can't.
  void EndWaitingCancellations();

  // ---- Groups of accounts, which the user has put together

  TRoteamentoGroupAccount* GetGroupAccountName(std::string_view strGroupName);  // null: none of that name
  void LoadGroupAccounts() override;
  // Makes the group, or gives it these accounts. With `bEdit` it is the one of the old name.
  bool AddOrUpdateGroup(const std::string& strGroupName,
                        const TRoteamentoGroupAccount::TAccounts& lstAccounts, bool bSave, bool bEdit,
                        const std::string& strOldGroupName);
  bool RenameGroupAccount(const std::string& strGroupID, const std::string& strNewName);

  // ---- The trading password, as its digest

  // The last one that a request brought, while it is to be kept
  const TSecretText& Password() const { return m_strSenha; }
  void SetPassword(const TSecretText& strPassword);  // an empty one clears it
  bool SavePassword() const { return m_bSavePassword; }
  void SetSavePassword(bool Value);
  // The message id of the request; None when no broker could be asked.
  TMessageID ValidatePassword(const TSecretText& strPassword, bool bSavePassword);

  // ---- Settings

  // Whether orders go to a simulated broker: what the user wishes, once there is an account at one.
  bool SimulationMode() const { return m_bSimulationMode; }
  void SetSimulationMode(bool Value);
  bool HasSimulationMode() const;
  // What an order is there unless the user chooses, for programs around the library.
  TKrellTradeStrategy GetDefaultStrategyType(TBrokerID nBrokerID) const;
  // Made on first use. On the connector thread, without the lock.
  TOrderBasketManager& GetOrderBasket();
  bool HasOrderBasket() const { return m_OrderBasket != nullptr; }

  TRoutingQueues& Queues() { return *m_Queues; }  // reports that wait to be applied

  // ---- Whom it tells

  TRoutingSubscribers& Subscribers() { return m_Subscribers; }
  TRoutingNotices& Notices() { return m_Notices; }
  void AddAuthSubscriber(IRotAuthNotifiable* subscriber) override;
  void RemoveAuthSubscriber(IRotAuthNotifiable* subscriber) override;

  // ---- IRoutingEvents

  TDateTime ServerClock(bool a_bReplay) const override;
  TDateTime KrellClock(bool a_bReplay) const override;
  bool ClockSynchronizedWithServer() const override;
  bool HasServerTime() const override { return m_bHasServerTime; }
  TDateTime ServerToExchangeTime(uint8_t nBolsa, bool bReplay) const;
  TDateTime GetLastServerClock() const;  // as the server last told it
  TDateTime ConvertKrellToLocalTime(TDateTime dtTime) const override;
  TDateTime ConvertLocalToKrellTime(TDateTime dtTime) const override;
  IAccountBroker* FindBroker(TBrokerID nBrokerID) override;
  TRoteamentoBasicAccount* FindAccount(const TAccountDescription& AccDesc) override;
  int64_t GetAssetOrderNumber(const TAssetIdentifier& AssetID, const TAccountDescription& AccDesc,
                              TKrellOrderSide Side) override;
  bool IsAccountUsed(const TAccountDescription& AccDesc) const override;
  bool IsHeavyLoading() const override { return m_bHeavyLoading; }
  bool HasFinancialSubscribers() const override;
  void RefreshOrderStatus(IAccountBroker* Corretora, TRoteamentoBasicAccount* Account,
                          TRoteamentoOrder* Order) override;
  void UpdateFinancialResult(IAccountBroker* Corretora, TRoteamentoBasicAccount* Account,
                             TRoteamentoBasicAsset* Asset, TFinancialResultChangeType ChangeType,
                             bool bBrokerage) override;
  void SafeAddUpdateFinancialResult(RotBasicAssetInfo Info) override;
  void MovePosition(RotBasicAssetInfo Info) override;
  void PositionChange() override;
  void PositionChange(const TAccountDescription& AccDesc) override;
  void AddPendingStrategies(TRoteamentoOrder& Order) override;
  void CheckPendingExposure(TRoteamentoBasicAccount& Account) override;
  void ForgetAccount(TRoteamentoBasicAccount& Account) override;
  void UpdateAccountCountByBrokerID(TBrokerID nBrokerID, int32_t nAddOrRemove) override;
  void ZeroAfterCancels(ZeroOrderRec Zero) override;
  void ReverseAfterCancels(ReverseOrderRec Reverse) override;
  void CallKrellResultCallback(std::string_view strText) override;
  void SetConnectorRoutingError(std::string_view strText) override;

  // ---- IRoteamentoManager: what the routing connection brings

  platform::WindowId GetHandle() const override { return m_Window.Id(); }
  platform::WindowId GetAlgoritmosManagerHandle() const override;
  platform::WindowId GetWalletManagerHandle() const override;
  void SafeAddFullOrder(KrellOrderRec KrellOrder) override;
  void SafeAddOrderResult(KrellMessageResultRec KrellMessage) override;
  void SafeAddOrderHistory(KrellOrderHistoryListRec KrellHistory) override;
  void SafeAddOrderChecksum(KrellOrderHistoryChecksumRec Checksum) override;
  void SafeAddFullStrategy(StrategyResultRec StrategyResult) override;
  void SafeAddStrategyOrder(StrategyOrderRec Strategies) override;
  void SafeAddOCOStrategyModification(StrategyReturnRec StrategyReturn) override;
  void SafeAddActiveStrategies(ActiveStrategiesRec Strategies, uint8_t nResultCode) override;
  void SafeAddOpenPosition(AccountOpenPositionRec Position) override;
  void SafeAddDailyPosition(AccountTotalPositionRec Position) override;
  void SafeAddPositionFull(KrellOrderHistoryListRec Positions) override;
  void SafeAddAccountPositionList(KrellAccountPositionReturnRec ReceivingPosition) override;
  void SafeAddAccountDesc(TBrokerID nBrokerID, AccountDesc Account) override;
  void SafeAddSubAccountResultCode(KrellMessageResultRec MessageCode) override;
  void SafeAddRealTimeMargin(TKrellExposureUpdate hmbUpdate) override;
  void SafeAddRealTimeBalance(TKrellExposureUpdate hmbUpdate) override;
  void SafeAddBackofficeAccountDescription(TBrokerID nBrokerID, BackOfficeAccountDesc Account) override;
  void SafeAddBackOfficeAccountLeverages(TBrokerID nBrokerID,
                                         BackOfficeAccountLeverage AccountLeverage) override;
  void SafeAddBackOfficeAccountExposure(TBrokerID nBrokerID, TAccountExposure Exposure) override;
  void SafeAddBackOfficeCindralExtrato(TBrokerID nBrokerID,
                                       std::vector<KrellCindralExtrato> lstCindralExtrato) override;
  void SafeAddBackOfficeTags(TBrokerID nBrokerID, TAccountBackOfficeTags AbTags) override;
  void SafeAddPositionMode(TBrokerID nBrokerID, TPositionModeRequest PositionMode) override;
  void SafeAddAccountConfig(TBrokerID nBrokerID, TPositionAccoutConfig AccountConfig) override;
  void SafeAddFinancialBalanceResult(KrellBalanceReturnMsgRec Balance) override;
  void SafeAddTesouroUserTitles(TesouroAccountListRec ReceivingAccountTitles) override;

 private:
  // An account, or a sub-account, by the ids that name it in reports.
  using TAccountIds = std::tuple<TBrokerID, std::string, std::string>;
  struct TAccountList {
    std::vector<AccountDesc> lstAccounts;
    size_t nApplied = 0;  // of them
    bool bBegun = false, bChanged = false;
  };
  using TAnswerOperation = TMessageID (TCorretora::*)(std::string_view, std::string_view, bool, std::string&);

  // The only way into the model on the connector thread: takes the lock, and afterwards tells the others.
  template <class Call>
  void InModel(Call&& call);
  void ProcessMessage(platform::Message& message);
  static const TManagerMessage* FindMessage(uint32_t nMessage);
  template <auto Queue>
  void Forget();  // what waits there: nobody in this library wants it

  // ---- Reports of orders (RoteamentoReportsU.cpp)
  void ProcessOrderFull();
  void ProcessSignal(const KrellMessageResultRec& result);
  void ProcessSignal(const KrellOrderRec& report);
  void ProcessSignal(const KrellNewOrderRec& order);
  void ProcessSignal(const KrellOrderHistoryListRec& history);
  void ProcessSignal(const KrellOrderHistoryChecksumRec& checksum);
  void TellHostHistory(const KrellOrderHistoryListRec& history, const TRoteamentoAccount* account);
  void ProcessTradeHistory(TBrokerID nBrokerID, KrellTradeHistoryListRec history);
  void ProcessTradeChecksum(TBrokerID nBrokerID, const KrellTradeHistoryChecksumRec& checksum);
  void ProcessEventHistoryReturn(TBrokerID nBrokerID, const KrellOrderEventHistoryReturnRec& events);

  // ---- States and passwords (RoteamentoStatesU.cpp)
  void ProcessServiceState(TBrokerConnectionService service, TBrokerID nBrokerID,
                           TBrokerConnectionState State);
  void ProcessBrokerState(TBrokerID nBrokerID, const KrellServiceStateRec& state);
  void ProcessBrokerStrategyState(TBrokerID nBrokerID, const KrellServiceStateRec& state);
  void ProcessBrokerCopyState(int64_t nInstanceID, TBrokerConnectionState State);
  void ProcessBrokerQuellarState(TBrokerConnectionState State);
  void ProcessTesouroState(TBrokerID nBrokerID, const KrellServiceStateRec& state);
  void ProcessAuthResult(TBrokerID nBrokerID, const KrellAuthResultRec& result);
  void AuthLogin(TCorretora& broker, TRoutingLoginResult Result);
  void ProcessPasswordResult(TCorretora& broker, TRoutingLoginResult Result);
  void ProcessChangePasswordResult(TBrokerID nBrokerID, const ChangePasswordResultDesc& result);
  void IgnoreResult(TBrokerID nBrokerID, const KrellMessageResultRec& result);

  // ---- Brokers and accounts (RoteamentoAccountsU.cpp)
  void ProcessBrokerDescription(TBrokerID nBrokerID, const BrokerDesc& description);
  void UpdateBrokersList(TBrokerID nBrokerID, const std::vector<TBrokerID>& lstBrokers);
  void RemoveBroker(TBrokerID nBrokerID);
  void ProcessAccountList(TBrokerID nBrokerID, std::vector<AccountDesc> lstAccounts);
  void ProcessAccounts();
  void EndAccountList(TCorretora& broker, bool isChanged);
  void ProcessAccountDescription();
  static void RefreshTickerConfig();
  void ProcessGHPList(TBrokerID nBrokerID, const std::vector<OperatorRec>& lstOperators);
  void ProcessGHPUpdate(TBrokerID nBrokerID, const OperatorRec& Operator);
  void ProcessKestroRiskInnerInfo(TBrokerID nBrokerID, const TKestroRiskInner& info);
  void ProcessKestroRiskInnerSummary(TBrokerID nBrokerID,
                                     const std::vector<TKestroRiskInnerSummary>& lstSummary);
  void ProcessTextMessage(TBrokerID nBrokerID, const KrellTextMessageRec& text);
  void IgnoreRobots(TBrokerID nBrokerID, const KrellDisableLanguageRobotsMessageRec& message);
  void ProcessRealTimeBalance();
  void ProcessRealTimeMargin();
  void ProcessExposure(const TKrellExposureUpdate& update, bool bBalance);
  void ApplyExposure(TCorretora& broker, TRoteamentoAccount& account, const TKrellExposureUpdate& update,
                     bool bBalance);
  TCorretora* FindDescribed(TBrokerID nBrokerID, std::string_view strHandler);

  // ---- Positions (RoteamentoPositionsU.cpp)
  // Answers the accounts that are not known, for the log.
  template <class Queue, class Update>
  std::string ProcessPositions(Queue& queue, std::string_view strName, Update&& update);
  void ProcessAccountOpenPosition();
  void ProcessAccountDailyPosition();
  TRotResultType UpdateDailyPosition(TRoteamentoAccount& Account, const AccountTotalPositionRec& Position);
  void ProcessAccountPositionFull();
  void AddToUpdateAccountPositionFull(TRoteamentoAccount& Account, TFullPositionList& History);
  void HandleUpdateProcessFullPosition();
  void ApplyFullPosition(const TFullPositionJob& job);
  void EndFullPosition(const TPositionList& list, TRoteamentoAccount* Account);
  void RecalcOpenBrokerage(TCorretora& broker, TRoteamentoAccount& Account);
  void ProcessAccountPositionList();
  void ProcessUpdateFinancialResult();

  void SaveGroupAccounts() const;

  // ---- Special-order strategies (RoteamentoStrategiesU.cpp)
  void RemoveStrategy(TCorretora& broker, std::string_view strAccountID, std::string_view strSubAccountID,
                      std::string_view strClOrdID, int64_t nStrategyID, TMessageID nMessageID);
  void ControlStrategy(TCorretora& broker, const TRoteamentoOrder& Order, int64_t nStrategyID,
                       TMessageID nMessageID, std::string_view strHandler);
  void ProcessOCOStrategyResult(TBrokerID nBrokerID, StrategyResultRec result);
  void ProcessOCOStrategyModification();
  void ProcessOCOStrategyActive();
  void ApplyActiveStrategies(TCorretora& broker, TRoteamentoAccount& account, ActiveStrategiesRec list);
  void ProcessOCOStrategyUpdate(TBrokerID nBrokerID, const StrategyOrderRec& update);
  void ProcessOCOStrategyPosition(TBrokerID nBrokerID, const StrategyPositionRec& position);

  // ---- What may come before its account (RoteamentoBackOfficeU.cpp, RoteamentoResultsU.cpp)
  void ProcessBackOfficeBalanceReturn();
  bool ApplyBalance(const KrellBalanceReturnMsgRec& message);  // false without its account
  void ProcessTesouroUserTitles();
  bool ApplyTesouroTitles(const TesouroAccountListRec& titles);  // false without their account

  // ---- Clock, day change and settings (RoteamentoClockU.cpp)
  void ProcessAlive(TBrokerID nBrokerID, const TServerTimeMarker& marker);
  static void AssumeClock(TServerTimeMarker marker);
  void ServerClockMessage(TDateTime dtLastClock, TDateTime dtServerClock);
  void DateChanged(bool bUTC);
  void LoadFromReg();
  void RefreshSimulationMode();
  void OnRotConfigChange(TRotSetting Setting) override;

  // ---- Files (RoteamentoFilesU.cpp)
  void LoadCorretorasFromFile();
  void SaveCorretorasToFile() const;
  void ProcessInvalidBrokersFiles() const;

  // ---- Orders (RoteamentoOrderEntryU.cpp, RoteamentoPositionOrdersU.cpp)
  void ProcessOrderConfirmation(platform::Message& message);
  void ProcessRLPConfirmation(platform::Message& message);
  void ProcessLoadedForm() { ReplayPendingConfirmation(); }
  void ReplayPendingConfirmation();
  void KeepPassword(const TSecretText& strPassword);
  void TellMissingStrategy();  // one that an order names; it has left without
  TRoteamentoOrder* FindOrderOf(const TAccountDescription& AccDesc, std::string_view strClOrdID);
  bool HoldConfirmation(platform::Message& message);
  bool Answer(std::string_view strName, TAnswerOperation operation, TBrokerID nCorretora,
              std::string_view strAccountID, std::string_view strResultID, bool bConfirm);
  void ReportRefusal(const std::string& strText) {
    if (!strText.empty()) SetConnectorRoutingError(strText);
  }
  // What can keep an operation from being tried, with the user's text for it; the broker when nothing does.
  TCorretora* FindTradingBroker(const TAccountDescription& AccDesc, const TSecretText& strPassword,
                                std::string_view strNoBroker, std::string& strMessage);
  void ProcessRefreshOrderStatus(TBrokerID nBrokerID, const std::string& strClOrdID);
  void ProcessGraphicZeroCancel(TBrokerID nBrokerID, ZeroOrderRec Zero);
  void ProcessGraphicChange(TBrokerID nBrokerID, std::vector<ChangeOrderRec> lstChanges);
  void ProcessGraphicCancel(TBrokerID nBrokerID, std::vector<CancelOrderRec> lstCancels);
  bool TryZeroByWalletTransfer(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID);
  // Null when nothing is held.
  TRoteamentoBasicAsset* FindPosition(const TAccountDescription& AccDesc, const TAssetIdentifier& AssetID,
                                      int32_t nHedgeID);
  bool IsZeroOrder(const TRoteamentoOrder& Order);
  bool IsInSession(const TAssetIdentifier& AssetID, bool bReplay) const;

  platform::Window m_Window;
  const std::unique_ptr<TRoutingQueues> m_Queues;
  TRoutingNotices m_Notices;
  TRoutingSubscribers m_Subscribers{m_Notices};
  TListSubscriber<IRotAuthNotifiable> m_lstAuthSubscribers;

  TRoteamentoAlarm m_RoteamentoAlarm;
  TSpecialOrderManager m_OrderStrategyManager;

  TBrokers m_dctCorretora;
  TBrokerSecurityLists m_BrokerSecurityLists;
  std::unordered_map<TBrokerID, int64_t> m_dctAccountCountByBrokerID;
  bool m_bShowBackoffice = false;
  bool m_bHasFutures = false, m_bHasOptions = false;
  bool m_bInOrderSignals = false;  // reports of orders are being applied
  bool m_bTellsPositions = false;  // all of them, soon
  bool m_bNeededRetry = false;     // open positions had to wait for reports of orders

  std::vector<std::unique_ptr<TRoteamentoGroupAccount>> m_lstGroups;  // as the settings list them

  // Account lists
  std::map<TBrokerID, TAccountList> m_dctAccountHistory;
  int64_t m_nAccountListProcessed = 0, m_nAccountListTotal = 0;
  bool m_bShowAccountsProgress = false, m_bHeavyLoading = false;

  // What came before its account
  // A damaged list takes no place of a whole one.
  using TPositionListKey = std::pair<TAccountIds, TReportEndType>;
  std::map<TPositionListKey, std::unique_ptr<TFullPositionList>> m_dctPendingPositionHistory;
  std::map<TAccountIds, TPendingPositions> m_dctPendingPositions;
  std::map<std::pair<TBrokerID, std::string>, KrellAccountPositionReturnRec> m_lstPendingPositionList;
  std::map<std::pair<TBrokerID, std::string>, TKrellExposureUpdate> m_lstPendingMargins, m_lstPendingBalances;
  std::map<std::pair<TBrokerID, std::string>, KrellBalanceReturnMsgRec> m_dctPendingFinancialBalance;
  std::map<std::pair<TBrokerID, std::string>, TesouroAccountListRec> m_dctPendingTesouro;

  std::map<std::pair<TBrokerID, std::string>, ActiveStrategyRec> m_dctPendingStrategy;  // by ClOrdID
  std::set<int64_t> m_RemovedOCOs;  // strategies that have ended

  // How many lists of all positions of an account or a sub-account are still to be applied
  std::map<TAccountIds, size_t> m_dctListsUnderWay;
  // Accounts to which a list of all positions is being applied, with the login that has brought it
  std::map<std::pair<TBrokerID, std::string>, uint64_t> m_dctToRecalcAndNotify;

  TSecretText m_strSenha;
  bool m_bSavePassword = true, m_bPendingValidPass = false;
  bool m_bShowLoginMessage = false;  // a wrong password is told once after each request
  TKestroTimer m_tmrTimeoutValidatePassword;
  std::deque<platform::Message>
      m_lstMsgFromKrellPending;  // confirmations asked for before the start was done

  std::optional<TServerTimeMarker> m_stmServerTime;  // the routing server's last word
  TServerTimeMarker m_stmLastServerTime;             // the one by which days were changed last
  int32_t m_nTimeZoneServer = -180;                  // minutes
  bool m_bHasServerTime = false;
  bool m_bWantsSimulation = false, m_bSimulationMode = false;

  std::unique_ptr<TOrderBasketManager> m_OrderBasket;
};

// Set while the manager exists, with g_Roteamento and g_RoutingEvents. Exports reach it here, under the lock.
inline constinit std::atomic<TRoteamentoManager*> g_RoteamentoManager{nullptr};

}  // namespace kestro
