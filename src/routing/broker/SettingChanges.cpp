/*
 * Turns a changed setting into the requests and refreshes that follow from it, over the accounts
 * of all brokers. A setting that no branch names leads to nothing.
 */
#include "routing/broker/SettingChanges.h"

#include "routing/accounts/RoteamentoAccountU.h"
#include "routing/broker/CorretoraU.h"
#include "routing/manager/IRoutingEvents.h"
#include "routing/rules/RoutingSettings.h"

namespace kestro {

void ApplySettingChange(TRotSetting Setting,
                        const TListMap<TBrokerID, std::unique_ptr<TCorretora>>& Corretoras) {
  const auto forEachAccount = [&](void (TRoteamentoAccount::*call)()) {
    for (const auto& broker : Corretoras.Values()) {
      for (const auto& account : broker->AccountItems().Values()) ((*account).*call)();
    }
  };
  // Trades are requested when the setting is now on; switching it off asks for nothing.
  if (Setting == TRotSetting("GraphicTrades") && g_RoutingSettings.GraphicTrades)
    forEachAccount(&TRoteamentoAccount::RequestTradeHistory);
  if (Setting == TRotSetting("UseBrokerageValues") || Setting == TRotSetting("ShowOnlyPercResult") ||
      Setting == TRotSetting("UpdateAvgPositionPrice")) {
    for (const auto& broker : Corretoras.Values()) broker->SubscribePositions();
    forEachAccount(&TRoteamentoAccount::RefreshAccountBrokerage);
  }
  // Read once, so that the test and the call see the same pointer.
  IRoutingEvents* const routing = g_RoutingEvents;
  if (Setting == TRotSetting("UseResultPtsAvg") && routing) routing->PositionChange();
}

}  // namespace kestro
