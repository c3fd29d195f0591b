#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <unordered_map>

#include "core/Currency.h"
#include "records/PositionRecords.h"

namespace kestro {

class TRoteamentoOrder;

// The orders whose executions still make up a position, the oldest first. Executions of the other side take
// from them in that order; what is left then opens the position on that side.
class TOpenOperations final {
 public:
  // An order has traded `nQtd` in all, of which `nQtdOld` were counted before.
  void Update(const TRoteamentoOrder& Order, int64_t nQtd, int64_t nQtdOld);
  void AddCustody(OperationOrderRec Operation) { m_lstOperations.push_back(std::move(Operation)); }
  void Clear() { *this = {}; }

  size_t Count() const { return m_lstOperations.size(); }
  const OperationOrderRec& operator[](size_t index) const { return m_lstOperations[index]; }
  Currency Brokerage() const;
  Currency ServerBrokerage() const;  // the part of it that the server worked out
  // Takes the brokerage anew from each order that `find` still knows by its ClOrdID.
  template <class Find>
  void RefreshBrokerage(Find&& find) {
    for (OperationOrderRec& operation : m_lstOperations) {
      if (TRoteamentoOrder* const order = find(operation.strClOrdID)) SetBrokerage(operation, *order);
    }
  }

 private:
  static void SetBrokerage(OperationOrderRec& Operation, const TRoteamentoOrder& Order);

  std::deque<OperationOrderRec> m_lstOperations;
  std::unordered_map<std::string, int64_t> m_dctIndexes;  // by ClOrdID, counted since the list was empty
  int64_t m_nRemoved = 0;                                 // from its front since then
};

}  // namespace kestro
