#pragma once

#include <string_view>
#include <vector>

#include "records/KrellOrderRecords.h"
#include "routing/manager/RoteamentoNotifiableU.h"

namespace kestro {

// The orders that a user has entered and wants an alarm for. This library gives none: it follows the orders
// and says nothing.
class TRoteamentoAlarm final : public IRoteamentoNotifiable {
 public:
  void OnConnectionStateChange(TCorretora&, TBrokerConnectionState, TBrokerConnectionService) override {}
  void OnAccountChange(TCorretora*, TRoteamentoAccount*) override {}
  void OnOrderChange(TCorretora*, TRoteamentoAccount*, TRoteamentoOrder&, TOrderUpdateType) override {}
  void OnOrderListChange(TCorretora&, TRoteamentoAccount*) override {}
  void OnOrderEventListChange(TCorretora&, TRoteamentoAccount&, TRoteamentoOrder*,
                              const std::vector<KrellOrderEventRec>&) override {}
  void OnPasswordChange(TRoutingLoginResult, bool, std::string_view) override {}
  void OnGHPInfoChange(TCorretora&) override {}

  // For programs that give alarms.
  std::vector<RecLocalOrder>& LocalOrders() { return m_lstLocalOrders; }      // their alarm is to come
  std::vector<RecLocalOrder>& LocalOrdersEx() { return m_lstLocalOrdersEx; }  // it was given
  // The entry of an order, which takes its ClOrdID; null for none.
  static RecLocalOrder* FindOrder(const TRoteamentoOrder& Order, std::vector<RecLocalOrder>& lstOrders);

 private:
  std::vector<RecLocalOrder> m_lstLocalOrders, m_lstLocalOrdersEx;
};

}  // namespace kestro
