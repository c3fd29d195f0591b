#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <utility>

#include "core/Currency.h"
#include "records/PositionRecords.h"
#include "routing/orders/RoteamentoOrderU.h"

namespace kestro {

// The orders whose executions still make up a position, the oldest first. Executions of the other side take
// from them in that order; what is left then opens the position on that side.
class TOpenOperations final {
 public:
  ~TOpenOperations() { Clear(); }

  // An order has traded `nQtd` in all, of which `nQtdOld` were counted before. What the exchange takes back
  // can't be taken from here: all has to be counted anew.
  void Update(const TRoteamentoOrder& Order, int64_t nQtd, int64_t nQtdOld);
  // What was carried over from earlier days. No order can add to it.
  void AddCustody(TKrellOrderSide Side, int64_t nQtd, double dPrice, TDateTime dtDate);
  void Clear();

  size_t Count() const { return m_lstOperations.size(); }
  const OperationOrderRec& operator[](size_t index) const { return m_lstOperations[index]; }
  Currency Brokerage() const { return m_curBrokerage; }
  Currency ServerBrokerage() const { return m_curServerBrokerage; }  // the part that the server worked out
  void RefreshBrokerage(const TRoteamentoOrder& Order);              // which may be another one than it was

 private:
  void Close(int64_t& nQtd);
  void Open(const TRoteamentoOrder& Order, int64_t nQtd);
  void SetBrokerage(OperationOrderRec& Operation, const TRoteamentoOrder& Order);
  void CountBrokerage(const OperationOrderRec& Operation, int64_t nTimes);

  std::deque<OperationOrderRec> m_lstOperations;
  std::map<std::string, size_t> m_dctIndexes;  // by ClOrdID, counting those removed from the front
  size_t m_nRemoved = 0;
  Currency m_curBrokerage, m_curServerBrokerage;
};

}  // namespace kestro
