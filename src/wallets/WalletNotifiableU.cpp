/*
 * Passes news of wallets, followed trades, reports and copy instances on to those who have
 * subscribed to it. The Notify methods hand a subscriber list, the texts for the log and a pointer
 * to an interface method to Tell, which builds the notification and has the list call its
 * subscribers. What a subscriber throws is logged with its position and class, and calls slower
 * than a limit can be logged too. Financial results also pass through a timer of rounds, and
 * multi-account changes go to their list without Tell.
 */
#include "wallets/WalletNotifiableU.h"

#include <string>
#include <string_view>

#include "logging/ExceptionObjectU.h"
#include "wallets/WalletPositionU.h"

namespace kestro {
namespace {

// In milliseconds these are 30, 50 and 200: a report may take longer than a change of result
// before it is logged as slow.
constexpr int64_t kSlowResult = 30'000'000, kSlowWallet = 50'000'000, kSlowReport = 200'000'000;  // ns

// How a kind of notification stands in the logs.
struct TNoticeText {
  // The texts are views and own nothing. Literals are passed here; a text built at run time would
  // have to outlive the call.
  std::string_view strWhere;      // begins the report of a subscriber that threw
  std::string_view strSlow = {};  // begins the line of a slow one
  // Compared with the time of a single subscriber, in nanoseconds. Callers that leave it at 0 may
  // leave strSlow out as well, as the copy trading ones do.
  int64_t nSlowCall = 0;          // 0: there is none
  TNotifyOrder Order = TNotifyOrder::LastToFirst;
  PerformanceLogType pltArea = PerformanceLogType::pltRoteamento;
};

// The parameters of the method and the arguments of the call are deduced apart, so an argument may
// convert to the parameter type, as a TWalletPosition& does to a const reference.
template <class Interface, class... Parameters, class... Arguments>
void Tell(TListSubscriber<Interface>& subscribers, const TNoticeText& text,
          void (Interface::*operation)(Parameters...), Arguments&&... arguments) {
  // Spares the two callbacks and their captures when nobody listens.
  if (subscribers.Empty()) return;
  TNotification notification{.Order = text.Order, .nSlowCall = text.nSlowCall, .pltArea = text.pltArea};
  // Both callbacks hold the text by reference. That holds good because the caller's braces make a
  // temporary that lives until Tell returns, so the notification must not be kept beyond the
  // Notify call.
  notification.evFailed = [&text](const TFailedSubscriber& failed) {
    TExceptionObject::SilentException(
        nullptr, std::string(text.strWhere) + " : nIndex=" + std::to_string(failed.nIndex) +
                     " Class=" + std::string(failed.strName) + " ERROR=" + std::string(failed.strError));
  };
  // The name of the subscriber goes straight behind strSlow, which is why those texts end in a
  // separator such as " : " or "Form=".
  notification.evSlow = [&text](std::string_view subscriber, int64_t elapsed) {
    LogPerformance(std::string(text.strSlow) + std::string(subscriber), elapsed, text.pltArea);
  };
  // The arguments are passed as they are and not forwarded: moving them would leave the second
  // subscriber with emptied values.
  subscribers.Notify(notification, [&](Interface& subscriber) { (subscriber.*operation)(arguments...); });
}

}  // namespace

void TWalletSubscribers::NotifyWalletListChange() {
  Tell(m_lstWallet, {"TWalletManager.NotifyWalletListChange", "NotifyWalletListChange : ", kSlowWallet},
       &IWalletNotifiable::WalletListChange);
}

void TWalletSubscribers::NotifyWalletDefinitionChange(const TAccountDescription& AccDesc,
                                                      TWalletPosition* Wallet, TWalletUpdateType wutType) {
  // Told from first to last, against the default of last to first, and without a limit for slow
  // calls.
  Tell(m_lstWallet,
       {.strWhere = "TWalletManager.NotifyWalletDefinitionChange", .Order = TNotifyOrder::FirstToLast},
       &IWalletNotifiable::WalletDefinitionChange, AccDesc, Wallet, wutType);
}

void TWalletSubscribers::NotifyWalletPositionChange(TWalletPosition& Wallet,
                                                    TRoteamentoWalletAsset* WalletAsset) {
  // The account description comes from the wallet itself, so subscribers see the one it holds at
  // this moment.
  Tell(m_lstWallet,
       {"TWalletManager.NotifyWalletPositionChange", "NotifyWalletPositionChange : ", kSlowWallet},
       &IWalletNotifiable::WalletPositionChange, Wallet.GetAccDesc(), Wallet, WalletAsset);
}

void TWalletSubscribers::NotifyWalletFinancialResultChange(TWalletPosition& Wallet,
                                                           TRoteamentoWalletAsset* WalletAsset,
                                                           TFinancialResultChangeType frcType) {
  // The round covers the calls to all subscribers together and is given their number, while
  // kSlowResult still measures them one by one inside Tell.
  m_FinancialRounds.Run(
      "IWalletFinancialNotifiable.NotifyWalletFinancialResultChange", m_lstFinancial.Count(), [&] {
        Tell(m_lstFinancial,
             {"TWalletManager.NotifyWalletFinancialResultChange",
              "IWalletFinancialNotifiable.NotifyWalletFinancialResultChange : Form=", kSlowResult},
             &IWalletFinancialNotifiable::NotifyWalletFinancialResultChange, Wallet, WalletAsset, frcType);
      });
}

void TWalletSubscribers::NotifyWalletStrategyFinancialResultChange(TWalletStrategy& Strat,
                                                                   TWalletStrategyAsset& StratAsset,
                                                                   TFinancialResultChangeType frcType) {
  Tell(m_lstFinancial,
       {"TWalletManager.NotifyWalletStrategyFinancialResultChange",
        "IWalletFinancialNotifiable.NotifyWalletStrategyFinancialResultChange : Form=", kSlowResult},
       &IWalletFinancialNotifiable::NotifyWalletStrategyFinancialResultChange, Strat, StratAsset, frcType);
}

void TWalletSubscribers::NotifyTradeFollowChange(int64_t nUserID, int64_t nWalletID,
                                                 TWalletStrategy* WalletStrategy) {
  // With just the first text given, nSlowCall stays 0 and a slow subscriber of copy trading leaves
  // no line.
  Tell(m_lstCopyTrading, {"TCopyTradingManager.NotifyTradeFollowChange"},
       &ITradeFollowNotifiable::TradeFollowChange, nUserID, nWalletID, WalletStrategy);
}

void TWalletSubscribers::NotifyTradeFollowChartChange(TWalletStrategy& WalletStrategy) {
  Tell(m_lstCopyTrading, {"TCopyTradingManager.NotifyTradeFollowChartChange"},
       &ITradeFollowNotifiable::TradeFollowChartChange, WalletStrategy);
}

void TWalletSubscribers::NotifyTradeFollowListChange(const std::vector<TWalletStrategy*>& List,
                                                     int32_t nRequestID) {
  Tell(m_lstCopyTrading, {"TCopyTradingManager.NotifyTradeFollowListChange"},
       &ITradeFollowNotifiable::TradeFollowListChange, List, nRequestID);
}

void TWalletSubscribers::NotifyTradeFollowPositionChange(TWalletStrategy& WalletStrategy) {
  Tell(m_lstCopyTrading, {"TCopyTradingManager.NotifyTradeFollowPositionChange"},
       &ITradeFollowNotifiable::TradeFollowPositionChange, WalletStrategy);
}

void TWalletSubscribers::NotifyWalletReportUpdate(TWalletPosition& Wallet, uint64_t nOperationID) {
  // Slow reports are logged under pltKestro, where the other notices keep the default area.
  Tell(m_lstReport,
       {.strWhere = "TWalletManager.NotifyWalletReportUpdate",
        .strSlow = "RoteamentoManager.NotifyWalletReportUpdate Class=",
        .nSlowCall = kSlowReport,
        .pltArea = PerformanceLogType::pltKestro},
       &IWalletReportNotifiable::WalletReportUpdate, Wallet, nOperationID);
}

void TWalletSubscribers::NotifyAllowedInstancesChange() {
  Tell(m_lstInstances,
       {"IWalletInstancesNotifiable.NotifyAllowedInstancesChange",
        "IWalletInstancesNotifiable.NotifyAllowedInstancesChange : Form=", kSlowResult},
       &IWalletInstancesNotifiable::NotifyAllowedInstancesChange);
}

void TWalletSubscribers::NotifyInstanceInfoChange() {
  Tell(m_lstInstances,
       {"IWalletInstancesNotifiable.NotifyInstanceInfoChange",
        "IWalletInstancesNotifiable.NotifyInstanceInfoChange : Form=", kSlowResult},
       &IWalletInstancesNotifiable::NotifyInstanceInfoChange);
}

void TWalletSubscribers::NotifyMultiAccountChange(TMultiAccountChange Change) {
  // Fills the notification directly: strWhere names the source, and neither evFailed nor evSlow is
  // set here, so what Tell writes does not apply to this list.
  m_lstMultiAccount.Notify(
      {.strWhere = "TMultiAccountManagementManager.OnMultiAccountManagementWalletListChange:",
       .Order = TNotifyOrder::FirstToLast},
      [&](IMultiAccountManagementNotifiable& subscriber) {
        subscriber.MultiAccountManagementWalletListChange(Change);
      });
}

}  // namespace kestro
