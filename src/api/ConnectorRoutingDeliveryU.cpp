// What the host's callbacks are told of accounts, orders and the routing server.
#include <string>

#include "api/ConnectorCallbackManagerU.h"
#include "api/HostCallU.h"
#include "api/HostOrderU.h"
#include "core/Text.h"
#include "records/KrellOrderRecords.h"

namespace kestro {

void TConnectorCallbackManager::OnOrderChange(const TOrderValues& Order) {
  THostOrderCallbacks(*this).TellOrderChange(Order);
  CallHost("TConnectorCallbackManager.InvokeOrderCallback", m_OrderCallback.load(), THostOrderID(Order));
}

// The order callback hears of each order of a history, unless the host takes histories as a whole.
void TConnectorCallbackManager::OnMissedChange(const TOrderValues& Order) {
  if (m_OrderHistoryCallback.load()) return OnOrderChange(Order);
  THostOrderCallbacks(*this).TellOrderChange(Order);
}

void TConnectorCallbackManager::PositionChange(TBrokerID nBrokerID,
                                               const std::string& strCorretoraNomeCompleto,
                                               const std::string& strAccountID,
                                               const std::string& strTitular) {
  const auto callback = m_AccountCallback.load();
  if (!callback) return;
  CallHost("TConnectorCallbackManager.InvokeAccountCallback", callback, IdValue(nBrokerID),
           Utf16FromText(strCorretoraNomeCompleto).c_str(), Utf16FromText(strAccountID).c_str(),
           Utf16FromText(strTitular).c_str());
}

// A host that asked for the history as a whole is not told of each order.
void TConnectorCallbackManager::DoOrderHistory(TBrokerID nBrokerID, const std::string& strAccountID,
                                               const std::string& strSubAccountID,
                                               const std::vector<TOrderValues>& lstOrders) {
  if (const auto callback = m_OrderHistoryCallback.load()) {
    const std::u16string account = Utf16FromText(strAccountID), subAccount = Utf16FromText(strSubAccountID);
    return CallHost(
        "TConnectorCallbackManager.InvokeOrderHistoryCallback", callback,
        TConnectorAccountIdentifier{0, IdValue(nBrokerID), account.c_str(), subAccount.c_str(), 0});
  }
  for (const TOrderValues& order : lstOrders) THostOrderCallbacks(*this).TellHistory(order);
}

bool TConnectorCallbackManager::WantsHistoryOrders() const {
  return !m_OrderHistoryCallback.load() &&
         (m_HistoryCallback.load() || m_HistoryCallbackV2.load() || m_OrderCallback.load());
}

void TConnectorCallbackManager::InvokeKrellResultCallback(const KrellTextMessageRec& Text) {
  const auto callback = m_KrellResultCallback.load();
  if (!callback) return;
  const std::u16string message = Utf16FromText(Text.strMessage);
  const TKrellResult result{0, IdValue(Text.nBrokerID), Text.nMessageType, Text.nSeverity, message.c_str()};
  CallHost("TBaseCallbackManager.InvokeKrellResultCallback", callback, &result);
}

}  // namespace kestro
