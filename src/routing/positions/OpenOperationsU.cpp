#include "routing/positions/OpenOperationsU.h"

#include "core/FreeLater.h"
#include "core/MathUtilsU.h"

namespace kestro {

void TOpenOperations::Update(const TRoteamentoOrder& Order, int64_t nQtd, int64_t nQtdOld) {
  int64_t traded = SubtractWrapping(nQtd, nQtdOld);
  if (traded > 0 && !m_lstOperations.empty() && m_lstOperations.front().Side != Order.Side()) Close(traded);
  if (traded > 0) Open(Order, traded);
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
    CountBrokerage(oldest, -1);
    if (const auto index = m_dctIndexes.find(oldest.strClOrdID);
        index != m_dctIndexes.end() && index->second == m_nRemoved) {
      m_dctIndexes.erase(index);
    }
    m_lstOperations.pop_front();
    ++m_nRemoved;
  }
}

void TOpenOperations::Open(const TRoteamentoOrder& Order, int64_t nQtd) {
  const bool isBuy = Order.Side() == TKrellOrderSide::Buy;
  const auto isBetter = [&](double price, double than) { return isBuy ? price < than : price > than; };
  const auto [index, isNew] = m_dctIndexes.try_emplace(Order.ClOrdID(), m_nRemoved + m_lstOperations.size());
  if (isNew) {
    OperationOrderRec added{.strClOrdID = Order.ClOrdID()};
    added.bAveragePrice =
        !m_lstOperations.empty() && isBetter(Order.AvgPrice(), m_lstOperations.back().dPrice);
    added.bAgressor =
        Order.TipoOrdem() == TKrellOrderType::Market || isBetter(Order.AvgPrice(), Order.Price());
    m_lstOperations.push_back(std::move(added));
  }
  OperationOrderRec& operation = m_lstOperations[index->second - m_nRemoved];
  operation.dtDate = Order.Date();
  operation.Side = Order.Side();
  operation.nQtd = AddSaturating(operation.nQtd, nQtd);
  operation.dPrice = Order.AvgPrice();
  SetBrokerage(operation, Order);
}

void TOpenOperations::RefreshBrokerage(const TRoteamentoOrder& Order) {
  const auto index = m_dctIndexes.find(Order.ClOrdID());
  if (index != m_dctIndexes.end()) SetBrokerage(m_lstOperations[index->second - m_nRemoved], Order);
}

void TOpenOperations::SetBrokerage(OperationOrderRec& Operation, const TRoteamentoOrder& Order) {
  CountBrokerage(Operation, -1);
  Operation.curBrokerage = Order.Brokerage();
  Operation.bServerBrokerage = Order.IsServerBrokerage();
  CountBrokerage(Operation, 1);
}

void TOpenOperations::CountBrokerage(const OperationOrderRec& Operation, int64_t nTimes) {
  m_curBrokerage.raw += nTimes * Operation.curBrokerage.raw;
  if (Operation.bServerBrokerage) m_curServerBrokerage.raw += nTimes * Operation.curBrokerage.raw;
}

}  // namespace kestro
