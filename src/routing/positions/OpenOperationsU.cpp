/*
 * Keeps the queue of executions behind a position together with their brokerage. Update works out
 * what an order has newly traded, lets Close use it up against the opposite side from the front,
 * and hands the rest to Open. m_dctIndexes and m_nRemoved lead an order back to its record
 * although the front moves on, and SetBrokerage keeps both totals in step with the records.
 */
#include "routing/positions/OpenOperationsU.h"

#include "core/FreeLater.h"
#include "core/MathUtilsU.h"

namespace kestro {

// With buys of 100 and 50 held, a sell of 120 removes the first and leaves 30 of the second; a
// sell of 200 removes both and opens a sell record of 50. A total that has not grown changes
// nothing.
void TOpenOperations::Update(const TRoteamentoOrder& Order, int64_t nQtd, int64_t nQtdOld,
                             Currency curBrokerage) {
  int64_t traded = SubtractWrapping(nQtd, nQtdOld);
  if (traded > 0 && !m_lstOperations.empty() && m_lstOperations.front().Side != Order.Side()) Close(traded);
  if (traded > 0) Open(Order, traded, curBrokerage);
}

void TOpenOperations::AddCustody(TKrellOrderSide Side, int64_t nQtd, double dPrice, TDateTime dtDate) {
  m_lstOperations.push_back(
      {.strClOrdID = "Custody", .dtDate = dtDate, .nQtd = nQtd, .dPrice = dPrice, .Side = Side});
}

void TOpenOperations::Clear() {
  FreeLater(m_lstOperations, m_dctIndexes);
  m_nRemoved = 0;
  m_curBrokerage = m_curServerBrokerage = {};
}

void TOpenOperations::Close(int64_t& nQtd) {
  while (nQtd > 0 && !m_lstOperations.empty()) {
    OperationOrderRec& oldest = m_lstOperations.front();
    if (nQtd < oldest.nQtd) {
      oldest.nQtd -= nQtd;
      nQtd = 0;
      return;
    }
    nQtd -= oldest.nQtd;
    SetBrokerage(oldest, {}, false);
    // The entry has to go before pop_front, because its key views the string inside the record.
    // Custody has no entry of its own, so the position is compared as well as the name.
    if (const auto index = m_dctIndexes.find(oldest.strClOrdID);
        index != m_dctIndexes.end() && index->second == m_nRemoved) {
      m_dctIndexes.erase(index);
    }
    m_lstOperations.pop_front();
    ++m_nRemoved;
  }
}

void TOpenOperations::Open(const TRoteamentoOrder& Order, int64_t nQtd, Currency curBrokerage) {
  auto index = m_dctIndexes.find(Order.ClOrdID());
  if (index == m_dctIndexes.end()) {
    const auto isBetter = [&](double price, double than) {
      return Order.Side() == TKrellOrderSide::Buy ? price < than : price > than;
    };
    m_lstOperations.push_back({.strClOrdID = Order.ClOrdID(),
                               .bAgressor = Order.TipoOrdem() == TKrellOrderType::Market ||
                                            isBetter(Order.AvgPrice(), Order.Price()),
                               .bAveragePrice = !m_lstOperations.empty() &&
                                                isBetter(Order.AvgPrice(), m_lstOperations.back().dPrice),
                               .Side = Order.Side()});
    // Indexes count on from the last Clear: with 2 removed and 3 held after the push, the new
    // record gets 4 and is found at 4 - 2 = 2. A deque leaves its other elements in place when its
    // ends change, so the key's view stays valid.
    index = m_dctIndexes.emplace(m_lstOperations.back().strClOrdID, m_nRemoved + m_lstOperations.size() - 1)
                .first;
  }
  OperationOrderRec& operation = m_lstOperations[index->second - m_nRemoved];
  operation.dtDate = Order.Date();
  operation.nQtd = AddSaturating(operation.nQtd, nQtd);
  // Average and brokerage replace the old values, while the quantity is added up.
  operation.dPrice = Order.AvgPrice();
  SetBrokerage(operation, curBrokerage, Order.IsServerBrokerage());
}

void TOpenOperations::RefreshBrokerage(const TRoteamentoOrder& Order, Currency curBrokerage) {
  const auto index = m_dctIndexes.find(Order.ClOrdID());
  if (index == m_dctIndexes.end()) return;
  SetBrokerage(m_lstOperations[index->second - m_nRemoved], curBrokerage, Order.IsServerBrokerage());
}

void TOpenOperations::SetBrokerage(OperationOrderRec& Operation, Currency curBrokerage, bool bServer) {
  m_curBrokerage.raw += curBrokerage.raw - Operation.curBrokerage.raw;
  if (Operation.bServerBrokerage) m_curServerBrokerage.raw -= Operation.curBrokerage.raw;
  if (bServer) m_curServerBrokerage.raw += curBrokerage.raw;
  Operation.curBrokerage = curBrokerage;
  Operation.bServerBrokerage = bServer;
}

}  // namespace kestro
