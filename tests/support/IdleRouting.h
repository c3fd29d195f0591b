/*
 * Supplies idle versions of four interfaces of the trading side: the receiver of routing messages,
 * the routing events, an account broker and the wallet manager. Messages are dropped and lookups
 * find nothing, while the broker says yes to orders so that code under test gets past its checks.
 * Only the broker has state, a name and a counter for message IDs. It is also the only one that
 * reaches out, as its clock asks the global g_RoutingEvents for the time. The classes do not know
 * each other otherwise, so a test that needs a broker found by its ID has to override the lookup.
 */
#pragma once

#include "records/AccountRecords.h"
#include "records/BrokerRecords.h"
#include "records/KrellOrderRecords.h"
#include "records/OrderRequestRecords.h"
#include "records/PositionRecords.h"
#include "records/RiskRecords.h"
#include "records/SpecialOrderDataTypesU.h"
#include "records/SubAccountRecords.h"
#include "records/WalletRecords.h"
#include "routing/accounts/IAccountBroker.h"
#include "routing/manager/IRoteamentoManager.h"
#include "routing/manager/IRoutingEvents.h"
#include "wallets/IWalletManager.h"

// The managers of the trading side that do nothing, for tests to override what they look at.
namespace kestro::test {

// Takes what the routing connection brings, and forgets it.
class TIdleRoteamento : public IRoteamentoManager {
 public:
  // Public and virtual, so an object of a derived class may be deleted through a TIdleRoteamento
  // pointer.
  virtual ~TIdleRoteamento() = default;

  platform::WindowId GetHandle() const override { return {}; }
  platform::WindowId GetAlgoritmosManagerHandle() const override { return {}; }
  platform::WindowId GetWalletManagerHandle() const override { return {}; }
  // The record is a copy of its own or moved in, and it ends with the call. To check it later, an
  // override stores it in the test's class. The same holds for the other methods here that take
  // records by value.
  void SafeAddFullOrder(KrellOrderRec) override {}
  void SafeAddOrderResult(KrellMessageResultRec) override {}
  void SafeAddOrderHistory(KrellOrderHistoryListRec) override {}
  void SafeAddOrderChecksum(KrellOrderHistoryChecksumRec) override {}
  void SafeAddFullStrategy(StrategyResultRec) override {}
  void SafeAddStrategyOrder(StrategyOrderRec) override {}
  void SafeAddOCOStrategyModification(StrategyReturnRec) override {}
  void SafeAddActiveStrategies(ActiveStrategiesRec, uint8_t) override {}
  void SafeAddOpenPosition(AccountOpenPositionRec) override {}
  void SafeAddDailyPosition(AccountTotalPositionRec) override {}
  void SafeAddPositionFull(KrellOrderHistoryListRec) override {}
  void SafeAddAccountPositionList(KrellAccountPositionReturnRec) override {}
  void SafeAddAccountDesc(TBrokerID, AccountDesc) override {}
  void SafeAddSubAccountResultCode(KrellMessageResultRec) override {}
  void SafeAddRealTimeMargin(TKrellExposureUpdate) override {}
  void SafeAddRealTimeBalance(TKrellExposureUpdate) override {}
  void SafeAddBackofficeAccountDescription(TBrokerID, BackOfficeAccountDesc) override {}
  void SafeAddBackOfficeAccountLeverages(TBrokerID, BackOfficeAccountLeverage) override {}
  void SafeAddBackOfficeAccountExposure(TBrokerID, TAccountExposure) override {}
  void SafeAddBackOfficeCindralExtrato(TBrokerID, std::vector<KrellCindralExtrato>) override {}
  void SafeAddBackOfficeTags(TBrokerID, TAccountBackOfficeTags) override {}
  void SafeAddPositionMode(TBrokerID, TPositionModeRequest) override {}
  void SafeAddAccountConfig(TBrokerID, TPositionAccoutConfig) override {}
  void SafeAddFinancialBalanceResult(KrellBalanceReturnMsgRec) override {}
  void SafeAddTesouroUserTitles(TesouroAccountListRec) override {}
  void Disconnect() override {}
  // The subscriber is not remembered, so it hears nothing about authentication from this class,
  // and removing it is not needed.
  void AddAuthSubscriber(IRotAuthNotifiable*) override {}
  void RemoveAuthSubscriber(IRotAuthNotifiable*) override {}
  bool HasOpenOrders(bool) const override { return {}; }
  // An empty optional: there is no request for a test broker to work on.
  std::optional<TTestBrokerRequest> NewTestBrokerRequest() override { return {}; }
};

// What orders, positions, accounts and brokers tell and ask.
class TIdleRoutingEvents : public IRoutingEvents {
 public:
  virtual ~TIdleRoutingEvents() = default;

  // Stays at the zero value, whatever the flag. TIdleAccountBroker::Clock reads this method, so
  // one override here moves the broker's time as well.
  TDateTime ServerClock(bool) const override { return {}; }
  TDateTime KrellClock(bool) const override { return {}; }
  bool ClockSynchronizedWithServer() const override { return {}; }
  // True although ServerClock gives no real time and ClockSynchronizedWithServer says false. Code
  // that waits for a server time thus goes on, and a test in which the hour matters overrides
  // ServerClock.
  bool HasServerTime() const override { return true; }
  void LoadGroupAccounts() override {}
  // Gives the zero value and not the time passed in, in both directions. A test that compares
  // converted times has to override the pair.
  TDateTime ConvertKrellToLocalTime(TDateTime) const override { return {}; }
  TDateTime ConvertLocalToKrellTime(TDateTime) const override { return {}; }
  // Null for every ID, even for the 7 that TIdleAccountBroker reports, because brokers are not
  // registered here.
  IAccountBroker* FindBroker(TBrokerID) override { return {}; }
  TRoteamentoBasicAccount* FindAccount(const TAccountDescription&) override { return {}; }
  // Zero for every asset, account and side, so it tells no two of them apart.
  int64_t GetAssetOrderNumber(const TAssetIdentifier&, const TAccountDescription&, TKrellOrderSide) override {
    return {};
  }
  bool IsAccountUsed(const TAccountDescription&) const override { return {}; }
  bool IsHeavyLoading() const override { return {}; }
  bool HasFinancialSubscribers() const override { return {}; }
  void RefreshOrderStatus(IAccountBroker*, TRoteamentoBasicAccount*, TRoteamentoOrder*) override {}
  void UpdateFinancialResult(IAccountBroker*, TRoteamentoBasicAccount*, TRoteamentoBasicAsset*,
                             TFinancialResultChangeType, bool) override {}
  void SafeAddUpdateFinancialResult(RotBasicAssetInfo) override {}
  void MovePosition(RotBasicAssetInfo) override {}
  void PositionChange() override {}
  void PositionChange(const TAccountDescription&) override {}
  void AddPendingStrategies(TRoteamentoOrder&) override {}
  void ZeroAfterCancels(ZeroOrderRec) override {}
  void ReverseAfterCancels(ReverseOrderRec) override {}
  void CheckPendingExposure(TRoteamentoBasicAccount&) override {}
  void ForgetAccount(TRoteamentoBasicAccount&) override {}
  void UpdateAccountCountByBrokerID(TBrokerID, int32_t) override {}
  void CallKrellResultCallback(std::string_view) override {}
  void SetConnectorRoutingError(std::string_view) override {}
};

// A broker that is connected, takes every order and knows no accounts.
class TIdleAccountBroker : public IAccountBroker {
 public:
  virtual ~TIdleAccountBroker() = default;

  // The same ID for each object of this class. A test with two brokers overrides it in at least
  // one, or lookups by ID cannot tell them apart.
  TBrokerID CorretoraID() const override { return TBrokerID{7}; }
  // Returns a reference to the member, so it is valid only as long as the broker lives. The full
  // name below is the same string.
  const std::string& Nome() const override { return m_strNome; }
  const std::string& NomeCompleto() const override { return m_strNome; }
  uint8_t FeedID() const override { return {}; }
  int32_t AgentID() const override { return {}; }
  // A fixed 3; a test for code that branches on the version overrides it.
  uint8_t ProtocolVersion() const override { return 3; }
  TBrokerConnectionState ConnectionState() const override {
    return TBrokerConnectionState::hcsBrokerConnected;
  }
  bool IsTest() const override { return {}; }
  bool IsSimulator() const override { return {}; }
  bool IsMocked() const override { return {}; }
  bool GetIsNewTest(std::string_view) const override { return {}; }
  bool IsDayTrade() const override { return {}; }
  bool HasDayTrade(uint8_t) const override { return {}; }
  bool HasOCOSupport() const override { return {}; }
  bool HasBackOffice() const override { return {}; }
  bool HasRealTimeBalance() const override { return {}; }
  bool HasRealTimeMargin() const override { return {}; }
  TMarginType MarginAllowed() const override { return {}; }
  TPositionMode PositionAllowed() const override { return {}; }
  TDateTime LastConsistent() const override { return {}; }
  TDateTime Clock() const override {
    // The global is read once into a local, so the null check and the call use the same pointer
    // even if the global changes in between. The object behind it still has to outlive the call.
    // Without events the clock is 0; with events that answer 45000.5 it is 45000.5.
    const IRoutingEvents* const events = g_RoutingEvents;
    return events ? events->ServerClock(false) : 0;
  }
  // Passes the server's time through without an offset: 45000.5 in gives 45000.5 out.
  TDateTime ClockAt(TDateTime dtServer) const override { return dtServer; }
  // Says yes for every feed and order type, so the code under test goes on to its own rules. To
  // see an order refused, a test overrides this.
  bool CanSendOrder(uint8_t, TKrellOrderType) const override { return true; }
  bool CanEditStop(uint8_t) const override { return true; }
  bool HasMarketOrder(uint8_t) const override { return true; }
  bool HasValidity(uint8_t, TOrderValidity) const override { return true; }
  // Empty although HasValidity accepts every validity. Code that picks from the list finds nothing
  // to pick; the list of order types is empty in the same way.
  std::vector<std::string> GetListValidity(uint8_t) const override { return {}; }
  std::vector<std::string> GetListOrderTypes(uint8_t) const override { return {}; }
  // Counts up before it returns, so the first ID is 1 and the second 2, whatever the arguments.
  // IDs are unique within one broker but not between two, as each has its own counter. That
  // counter is a plain integer, so calls must not overlap on several threads.
  TMessageID GetNewMessageID(std::string_view, int64_t) override { return TMessageID{++m_nMessageID}; }
  // Null for every account, so the accounts a test works with have to come from an override.
  TRoteamentoAccount* GetAccountByID(std::string_view) override { return {}; }
  TRoteamentoBasicAccount* GetBasicAccountByID(std::string_view, std::string_view) override { return {}; }
  // Claims success without sending or recording anything, and leaves the string passed by
  // reference unchanged. A test that counts cancels overrides this method.
  bool SendCancel(std::string_view, std::string_view, const TSecretText&, TOrderSourceType, std::string_view,
                  int64_t, std::string&) override {
    return true;
  }
  bool SendAccountPositionConfigRequest(std::string_view, uint8_t, std::string_view) override { return true; }
  bool SendSubAccountPlanAssetList(std::string_view, const SubAccountPlanDesc&, std::string&,
                                   SubAccountPlanListRequest) override {
    return true;
  }
  // Says the request went out, but no position follows from it; a test that needs the reply
  // delivers it itself.
  bool RequestPairPosition(std::string_view, std::string_view, std::string_view, uint8_t, bool) override {
    return true;
  }
  void SendKestroRiskInnerAction(const TAccountDescription&, TKestroRiskActionType) override {}
  void SendKestroRiskInnerCreate(TKestroRiskInner) override {}

 private:
  // A member and not a literal in Nome(), because that method returns a reference and a temporary
  // would be gone by the time the caller reads it.
  const std::string m_strNome = "Broker";
  int64_t m_nMessageID = 0;
};

// No wallets.
class TIdleWalletManager : public IWalletManager {
 public:
  virtual ~TIdleWalletManager() = default;

  platform::WindowId GetHandle() const override { return {}; }
  void NewOrderFull(TRoteamentoOrder&, Currency, bool) override {}
  void DeleteOrder(TRoteamentoOrder&, bool) override {}
  void RefreshWalletTradeList(const TAccountDescription&, const std::vector<PositionTradeRec>&) override {}
  void ClearHistoryTrades(const TAccountDescription&) override {}
  void AddTradesHistory(const TAccountDescription&, const std::vector<PositionTradeRec>&) override {}
  // Null for every account, as is the default wallet below, so callers take their path without a
  // wallet.
  TRoteamentoBasicPosition* GetWalletByDescription(const TAccountDescription&) override { return {}; }
  TRoteamentoBasicPosition* GetWalletDefault(const TAccountDescription&) override { return {}; }
  std::vector<TRoteamentoBasicPosition*> TryGetWallets(TBrokerID, std::string_view) override { return {}; }
  TRoteamentoBasicAsset* GetPositionAsset(const TAccountDescription&, const TAssetIdentifier&) override {
    return {};
  }
  void AfterZeroWalletPosition(const TAccountDescription&, const TAssetIdentifier&) override {}
  // Refuses the transfer, unlike the broker's send methods, which report success.
  bool RequestWalletAssetTransfer(const TAccountDescription&, const TAccountDescription&, int64_t,
                                  const TAssetIdentifier&) override {
    return false;
  }
  bool HasWalletFollowerActive(int64_t) const override { return false; }
  // The value is spelled out as 255 because {} would give 0, a different type of wallet to any
  // code that compares the two.
  TWalletType GetWalletType(const TAccountDescription&) override { return TWalletType{255}; }
  bool ShowWarningWallet(const TAccountDescription&, const TAssetIdentifier&) const override { return {}; }
  // Allows every asset and does not write to the string passed by reference, so it keeps what the
  // caller put in.
  bool IsAllowedAsset(const TAccountDescription&, const TAssetIdentifier&, std::string&) override {
    return true;
  }
  std::string GetDisplayName(const TAccountDescription&) override { return {}; }
  void OnDisconnect() override {}
  void OnDestroyBroker(TBrokerID) override {}
  void DateChanged(bool, int32_t) override {}
  void ClearZeroOrders(bool) override {}
  void ProcessPendingFullHistory() override {}
  void PositionChange() override {}
  // False whatever state is passed, and the state is not kept; ChangeCopyState treats its
  // instances the same way, and CopyInstances lists none.
  bool ChangeQuellarState(TBrokerConnectionState) override { return {}; }
  bool ChangeCopyState(int64_t, TBrokerConnectionState) override { return {}; }
  std::vector<int64_t> CopyInstances() const override { return {}; }
  // From here on the records arrive by value and end with the call, so no wallet changes and no
  // later query shows them.
  void SafeAddWalletOpenPosition(AccountOpenPositionRec) override {}
  void SafeAddWalletDailyPosition(AccountTotalPositionRec) override {}
  void SafeAddWalletPositionFull(WalletHistoryListRec) override {}
  void SafeAddWalletHistoryFull(WalletHistoryListRec) override {}
  void SafeAddWalletStrategyHistoryFull(WalletHistoryListRec) override {}
  void SafeAddWalletStrategySingle(WalletStrategyRec) override {}
  void SafeAddWalletStrategyFull(WalletStrategyListRec) override {}
  void SafeAddRealTimeData(RealTimePacket) override {}
};

}  // namespace kestro::test
