/*
 * Finds the entry that stands for an order, by its message or its ids, and lets that entry take
 * the order's ClOrdID.
 */
#include "routing/broker/RoteamentoAlarmU.h"

#include "routing/orders/RoteamentoOrderU.h"

namespace kestro {

RecLocalOrder* TRoteamentoAlarm::FindOrder(const TRoteamentoOrder& Order,
                                           std::vector<RecLocalOrder>& lstOrders) {
  for (RecLocalOrder& entry : lstOrders) {
    const bool isRequest = entry.nMessageID == Order.MessageID() && IdValue(entry.nMessageID) >= 0;
    // The KestroID counts only while the entry has no ClOrdID.
    const bool isSame =
        !entry.strClOrdID.empty() ? entry.strClOrdID == Order.ClOrdID() : entry.nKestroID == Order.KestroID();
    if (!isRequest && !isSame) continue;
    if (entry.strClOrdID.empty()) entry.strClOrdID = Order.ClOrdID();
    return &entry;
  }
  return nullptr;
}

}  // namespace kestro
