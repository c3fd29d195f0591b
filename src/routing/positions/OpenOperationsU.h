#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/Currency.h"
#include "routing/orders/RoteamentoOrderU.h"

namespace kestro {

// What an order that has opened a part of a position is remembered by.
struct OperationOrderRec {
  std::string strClOrdID;
  TDateTime dtDate = 0;
  int64_t nQtd = 0;
  double dPrice = 0;           // its average
  bool bAgressor = false;      // it took what was offered
  bool bAveragePrice = false;  // at a better price than the one before it
  Currency curBrokerage;
  bool bServerBrokerage = false;  // as the server has worked it out
  TKrellOrderSide Side{};
};

// The orders whose executions still make up a position, the oldest first. Executions of the other side take
// from them in that order; what is left then opens the position on that side.
class TOpenOperations final {
 public:
  TOpenOperations() = default;
  ~TOpenOperations() { Clear(); }
  TOpenOperations(const TOpenOperations&) = delete;
  TOpenOperations& operator=(const TOpenOperations&) = delete;

  // An order has traded `nQtd` in all, of which `nQtdOld` were counted before. What the exchange takes back
  // can't be taken from here: all has to be counted anew.
  void Update(const TRoteamentoOrder& Order, int64_t nQtd, int64_t nQtdOld, Currency curBrokerage);
  // What was carried over from earlier days. No order can add to it.
  void AddCustody(TKrellOrderSide Side, int64_t nQtd, double dPrice, TDateTime dtDate);
  void Clear();

  size_t Count() const { return m_lstOperations.size(); }
  const OperationOrderRec& operator[](size_t index) const { return m_lstOperations[index]; }
  Currency Brokerage() const { return m_curBrokerage; }
  Currency ServerBrokerage() const { return m_curServerBrokerage; }  // the server's part of it
  void RefreshBrokerage(const TRoteamentoOrder& Order, Currency curBrokerage);

 private:
  void Close(int64_t& nQtd);
  void Open(const TRoteamentoOrder& Order, int64_t nQtd, Currency curBrokerage);
  void SetBrokerage(OperationOrderRec& Operation, Currency curBrokerage, bool bServer);

  std::deque<OperationOrderRec> m_lstOperations;
  // By the ClOrdID that stands in the operation, counting those removed from the front
  std::unordered_map<std::string_view, size_t> m_dctIndexes;
  size_t m_nRemoved = 0;
  Currency m_curBrokerage, m_curServerBrokerage;
};

}  // namespace kestro
