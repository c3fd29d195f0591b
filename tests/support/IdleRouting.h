#pragma once

#include "records/AccountRecords.h"
#include "records/BrokerRecords.h"
#include "records/KrellOrderRecords.h"
#include "records/OrderRequestRecords.h"
#include "records/PositionRecords.h"
#include "records/SpecialOrderDataTypesU.h"
#include "records/WalletRecords.h"
#include "routing/manager/IRoteamentoManager.h"
#include "routing/manager/IRoutingEvents.h"
#include "wallets/IWalletManager.h"

// The managers of the trading side that do nothing, for tests to override what they look at.
namespace kestro::test {

// Takes what the routing connection brings, and forgets it.
class TIdleRoteamento : public IRoteamentoManager {
 public:
  virtual ~TIdleRoteamento() = default;

  platform::WindowId GetHandle() const override { return {}; }
  platform::WindowId GetAlgoritmosManagerHandle() const override { return {}; }
  platform::WindowId GetWalletManagerHandle() const override { return {}; }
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
  void AddAuthSubscriber(IRotAuthNotifiable*) override {}
  void RemoveAuthSubscriber(IRotAuthNotifiable*) override {}
  bool HasOpenOrders(bool) const override { return {}; }
  std::optional<TTestBrokerRequest> NewTestBrokerRequest() override { return {}; }
};

// What orders, positions, accounts and brokers tell and ask.
class TIdleRoutingEvents : public IRoutingEvents {
 public:
  virtual ~TIdleRoutingEvents() = default;

  TDateTime ServerClock(bool) const override { return {}; }
  TDateTime KrellClock(bool) const override { return {}; }
  bool ClockSynchronizedWithServer() const override { return {}; }
  TDateTime ConvertKrellToLocalTime(TDateTime) const override { return {}; }
  TDateTime ConvertLocalToKrellTime(TDateTime) const override { return {}; }
  IAccountBroker* FindBroker(TBrokerID) override { return {}; }
  TRoteamentoBasicAccount* FindAccount(const TAccountDescription&) override { return {}; }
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
  void PositionChange() override {}
  void AddAssetReference(const TAssetIdentifier&, const TAssetIdentifier&) override {}
  void RemoveAssetReference(const TAssetIdentifier&) override {}
  void AddPendingStrategies(TRoteamentoOrder&) override {}
  void ZeroAfterCancels(ZeroOrderRec) override {}
  void ReverseAfterCancels(ReverseOrderRec) override {}
  void CheckPendingExposure(TRoteamentoBasicAccount&) override {}
  void ForgetAccount(TRoteamentoBasicAccount&) override {}
  void CallKrellResultCallback(std::string_view) override {}
};

// No wallets.
class TIdleWalletManager : public IWalletManager {
 public:
  virtual ~TIdleWalletManager() = default;

  platform::WindowId GetHandle() const override { return {}; }
  void NewOrderFull(TRoteamentoOrder&, Currency, bool) override {}
  void DeleteOrder(TRoteamentoOrder&, bool) override {}
  void RestoreTradesByAccID(std::string_view) override {}
  void RefreshWalletTradeList(const TAccountDescription&, const std::vector<PositionTradeRec>&) override {}
  void ClearHistoryTrades(const TAccountDescription&) override {}
  void AddTradesHistory(const TAccountDescription&, const std::vector<PositionTradeRec>&) override {}
  TRoteamentoBasicPosition* GetWalletByDescription(const TAccountDescription&) override { return {}; }
  TRoteamentoBasicPosition* GetWalletDefault(const TAccountDescription&) override { return {}; }
  std::vector<TRoteamentoBasicPosition*> TryGetWallets(TBrokerID, std::string_view,
                                                       std::string_view) override {
    return {};
  }
  TRoteamentoBasicAsset* GetPositionAsset(const TAccountDescription&, const TAssetIdentifier&) override {
    return {};
  }
  void AfterZeroWalletPosition(const TAccountDescription&, const TAssetIdentifier&) override {}
  bool IsFollowerWallet(int64_t) override { return {}; }
  TWalletType GetWalletType(const TAccountDescription&) override { return TWalletType{255}; }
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
  bool ChangeQuellarState(TBrokerConnectionState) override { return {}; }
  bool ChangeCopyState(int64_t, TBrokerConnectionState) override { return {}; }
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
