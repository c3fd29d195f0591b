#include "wallets/WalletNotifiableU.h"

#include <string>
#include <string_view>

#include "logging/ExceptionObjectU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {
namespace {

constexpr int64_t kSlowResult = 30'000'000, kSlowWallet = 50'000'000;  // ns

template <class Interface, class... Parameters, class... Arguments>
void Tell(TListSubscriber<Interface>& subscribers, std::string_view name, int64_t slow,
          void (Interface::*operation)(Parameters...), Arguments&&... arguments) {
  if (subscribers.Empty()) return;
  TNotification notification{.nSlowCall = slow, .pltArea = PerformanceLogType::pltRoteamento};
  if (slow == 0) notification.Order = TNotifyOrder::FirstToLast;
  notification.evFailed = [name](const TFailedSubscriber& failed) {
    TExceptionObject::SilentException(
        nullptr, "TWalletManager." + std::string(name) + " : nIndex=" + std::to_string(failed.nIndex) +
                     " Class=" + std::string(failed.strName) + " ERROR=" + std::string(failed.strError));
  };
  notification.evSlow = [name](std::string_view subscriber, int64_t elapsed) {
    LogPerformance(std::string(name) + " : " + std::string(subscriber), elapsed,
                   PerformanceLogType::pltRoteamento);
  };
  subscribers.Notify(notification, [&](Interface& subscriber) { (subscriber.*operation)(arguments...); });
}

}  // namespace

void TWalletSubscribers::NotifyWalletListChange() {
  Tell(m_lstWallet, "NotifyWalletListChange", kSlowWallet, &IWalletNotifiable::WalletListChange);
}

void TWalletSubscribers::NotifyWalletDefinitionChange(const TAccountDescription& AccDesc,
                                                      TWalletPosition* Wallet, TWalletUpdateType wutType) {
  Tell(m_lstWallet, "NotifyWalletDefinitionChange", 0, &IWalletNotifiable::WalletDefinitionChange, AccDesc,
       Wallet, wutType);
}

void TWalletSubscribers::NotifyWalletPositionChange(TWalletPosition& Wallet,
                                                    TRoteamentoWalletAsset* WalletAsset) {
  Tell(m_lstWallet, "NotifyWalletPositionChange", kSlowWallet, &IWalletNotifiable::WalletPositionChange,
       Wallet.GetAccDesc(), Wallet, WalletAsset);
}

void TWalletSubscribers::NotifyWalletFinancialResultChange(TWalletPosition& Wallet,
                                                           TRoteamentoWalletAsset* WalletAsset,
                                                           TFinancialResultChangeType frcType) {
  Tell(m_lstFinancial, "NotifyWalletFinancialResultChange", kSlowResult,
       &IWalletFinancialNotifiable::NotifyWalletFinancialResultChange, Wallet, WalletAsset, frcType);
}

void TWalletSubscribers::NotifyWalletStrategyFinancialResultChange(TWalletStrategy& Strat,
                                                                   TWalletStrategyAsset& StratAsset,
                                                                   TFinancialResultChangeType frcType) {
  Tell(m_lstFinancial, "NotifyWalletStrategyFinancialResultChange", kSlowResult,
       &IWalletFinancialNotifiable::NotifyWalletStrategyFinancialResultChange, Strat, StratAsset, frcType);
}

void TWalletSubscribers::NotifyTradeFollowChange(int64_t nUserID, int64_t nWalletID,
                                                 TWalletStrategy* WalletStrategy) {
  Tell(m_lstCopyTrading, "NotifyTradeFollowChange", kSlowResult, &ITradeFollowNotifiable::TradeFollowChange,
       nUserID, nWalletID, WalletStrategy);
}

void TWalletSubscribers::NotifyTradeFollowChartChange(TWalletStrategy& WalletStrategy) {
  Tell(m_lstCopyTrading, "NotifyTradeFollowChartChange", kSlowResult,
       &ITradeFollowNotifiable::TradeFollowChartChange, WalletStrategy);
}

void TWalletSubscribers::NotifyTradeFollowListChange(const std::vector<TWalletStrategy*>& List,
                                                     int32_t nRequestID) {
  Tell(m_lstCopyTrading, "NotifyTradeFollowListChange", kSlowResult,
       &ITradeFollowNotifiable::TradeFollowListChange, List, nRequestID);
}

void TWalletSubscribers::NotifyTradeFollowPositionChange(TWalletStrategy& WalletStrategy) {
  Tell(m_lstCopyTrading, "NotifyTradeFollowPositionChange", kSlowResult,
       &ITradeFollowNotifiable::TradeFollowPositionChange, WalletStrategy);
}

void TWalletSubscribers::NotifyWalletReportUpdate(TWalletPosition& Wallet, uint64_t nOperationID) {
  Tell(m_lstReport, "NotifyWalletReportUpdate", kSlowResult, &IWalletReportNotifiable::WalletReportUpdate,
       Wallet, nOperationID);
}

void TWalletSubscribers::NotifyAllowedInstancesChange() {
  Tell(m_lstInstances, "NotifyAllowedInstancesChange", kSlowResult,
       &IWalletInstancesNotifiable::NotifyAllowedInstancesChange);
}

void TWalletSubscribers::NotifyInstanceInfoChange() {
  Tell(m_lstInstances, "NotifyInstanceInfoChange", kSlowResult,
       &IWalletInstancesNotifiable::NotifyInstanceInfoChange);
}

void TWalletSubscribers::NotifyMultiAccountChange(TMultiAccountChange Change) {
  m_lstMultiAccount.Notify(
      {.strWhere = "TMultiAccountManagementManager.OnMultiAccountManagementWalletListChange:",
       .Order = TNotifyOrder::FirstToLast},
      [&](IMultiAccountManagementNotifiable& subscriber) {
        subscriber.MultiAccountManagementWalletListChange(Change);
      });
}

}  // namespace kestro
