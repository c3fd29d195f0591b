#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <vector>

#include "platform/Thread.h"
#include "records/RoutingIds.h"

namespace kestro {

class IRotAuthNotifiable;
struct AccountDesc;
struct AccountOpenPositionRec;
struct AccountTotalPositionRec;
struct ActiveStrategiesRec;
struct BackOfficeAccountDesc;
struct BackOfficeAccountLeverage;
struct KrellAccountPositionReturnRec;
struct KrellBalanceReturnMsgRec;
struct KrellCindralExtrato;
struct KrellMessageResultRec;
struct KrellOrderHistoryChecksumRec;
struct KrellOrderHistoryListRec;
struct KrellOrderRec;
struct StrategyOrderRec;
struct StrategyResultRec;
struct StrategyReturnRec;
struct TAccountBackOfficeTags;
struct TAccountExposure;
struct TesouroAccountListRec;
struct TKrellExposureUpdate;
struct TPositionAccoutConfig;
struct TPositionModeRequest;

// The routing manager, as the connection to the routing server and other floors see it.
//
// The operations named SafeAdd take what the decoders make of the server's answers, on any thread. They queue
// it and wake the manager; brokers, accounts and orders change on the connector thread only. What has no
// queue of its own is posted to the manager's window as the payload of its message.
class IRoteamentoManager {
 public:
  virtual platform::WindowId GetHandle() const = 0;
  virtual platform::WindowId GetAlgoritmosManagerHandle() const = 0;  // 0 when there is none
  virtual platform::WindowId GetWalletManagerHandle() const = 0;      // 0 when there is none

  // Orders
  virtual void SafeAddFullOrder(KrellOrderRec KrellOrder) = 0;
  virtual void SafeAddOrderResult(KrellMessageResultRec KrellMessage) = 0;
  virtual void SafeAddOrderHistory(KrellOrderHistoryListRec KrellHistory) = 0;
  virtual void SafeAddOrderChecksum(KrellOrderHistoryChecksumRec Checksum) = 0;
  // Special-order strategies
  virtual void SafeAddFullStrategy(StrategyResultRec StrategyResult) = 0;
  virtual void SafeAddStrategyOrder(StrategyOrderRec Strategies) = 0;
  virtual void SafeAddOCOStrategyModification(StrategyReturnRec StrategyReturn) = 0;
  virtual void SafeAddActiveStrategies(ActiveStrategiesRec Strategies, uint8_t nResultCode) = 0;
  // Positions
  virtual void SafeAddOpenPosition(AccountOpenPositionRec Position) = 0;
  virtual void SafeAddDailyPosition(AccountTotalPositionRec Position) = 0;
  virtual void SafeAddPositionFull(KrellOrderHistoryListRec Positions) = 0;
  virtual void SafeAddAccountPositionList(KrellAccountPositionReturnRec ReceivingPosition) = 0;
  // Accounts
  virtual void SafeAddAccountDesc(TBrokerID nBrokerID, AccountDesc Account) = 0;
  virtual void SafeAddSubAccountResultCode(KrellMessageResultRec MessageCode) = 0;
  virtual void SafeAddRealTimeMargin(TKrellExposureUpdate hmbUpdate) = 0;
  virtual void SafeAddRealTimeBalance(TKrellExposureUpdate hmbUpdate) = 0;
  // Back office and treasury
  virtual void SafeAddBackofficeAccountDescription(TBrokerID nBrokerID, BackOfficeAccountDesc Account) = 0;
  virtual void SafeAddBackOfficeAccountLeverages(TBrokerID nBrokerID,
                                                 BackOfficeAccountLeverage AccountLeverage) = 0;
  virtual void SafeAddBackOfficeAccountExposure(TBrokerID nBrokerID, TAccountExposure Exposure) = 0;
  virtual void SafeAddBackOfficeCindralExtrato(TBrokerID nBrokerID,
                                               std::vector<KrellCindralExtrato> lstCindralExtrato) = 0;
  virtual void SafeAddBackOfficeTags(TBrokerID nBrokerID, TAccountBackOfficeTags AbTags) = 0;
  virtual void SafeAddPositionMode(TBrokerID nBrokerID, TPositionModeRequest PositionMode) = 0;
  virtual void SafeAddAccountConfig(TBrokerID nBrokerID, TPositionAccoutConfig AccountConfig) = 0;
  virtual void SafeAddFinancialBalanceResult(KrellBalanceReturnMsgRec Balance) = 0;
  virtual void SafeAddTesouroUserTitles(TesouroAccountListRec ReceivingAccountTitles) = 0;

  virtual void Disconnect() = 0;  // the routing server is lost; on the connector thread

  // Who is told when a routing password was checked. One that is listed already is not added again.
  virtual void AddAuthSubscriber(IRotAuthNotifiable* subscriber) = 0;
  virtual void RemoveAuthSubscriber(IRotAuthNotifiable* subscriber) = 0;

  // For replays, whose prices fill the orders of the simulator
  virtual bool HasOpenOrders(bool bReplay) const = 0;
  struct TTestBrokerRequest {
    TBrokerID nBrokerID{};
    TMessageID nMessageID{};  // a new one
  };
  virtual std::optional<TTestBrokerRequest> NewTestBrokerRequest() = 0;  // nothing without a simulator

 protected:
  ~IRoteamentoManager() = default;
};

// Set by the start-up sequencer while the manager exists.
inline constinit std::atomic<IRoteamentoManager*> g_Roteamento{nullptr};

}  // namespace kestro
