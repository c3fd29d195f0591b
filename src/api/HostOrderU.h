#pragma once

#include <string>

#include "KestroDLL.h"
#include "records/OrderValues.h"

namespace kestro {

class TConnectorCallbackManager;

// How the host knows an order.
class THostOrderID final {
 public:
  explicit THostOrderID(const TOrderValues& order);

  operator TConnectorOrderIdentifier() const { return {0, m_nKestroID, m_strClOrdID.c_str()}; }

 private:
  int64_t m_nKestroID;
  std::u16string m_strClOrdID;
};

// The host's callbacks for orders, as they are set at this moment. They outlive the session: an export calls
// them after it has let go of it.
class THostOrderCallbacks final {
 public:
  explicit THostOrderCallbacks(const TConnectorCallbackManager& callbacks);

  void TellOrderChange(const TOrderValues& order) const;  // the order-change callbacks
  void TellHistory(const TOrderValues& order) const;      // the history callbacks, then the order callback

 private:
  TOrderChangeCallback m_OrderChange;
  TOrderChangeCallbackV2 m_OrderChangeV2;
  THistoryCallback m_History;
  THistoryCallbackV2 m_HistoryV2;
  TConnectorOrderCallback m_Order;
};

}  // namespace kestro
