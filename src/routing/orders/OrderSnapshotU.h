#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <vector>

#include "records/OrderValues.h"
#include "routing/orders/OrderListU.h"

namespace kestro {

// Orders of a list that somebody asks for.
struct TOrderSelection {
  const TOrderList* List;
  std::function<bool(const TRoteamentoOrder&)> IsWanted = [](const TRoteamentoOrder&) { return true; };
};

// Copies what is selected, as it all is at one moment. Takes the routing lock for it, but lets in whoever
// waits every few orders. Should a list be emptied meanwhile, all begins anew with another selection.
std::list<TOrderValues> CopyOrders(const std::function<std::vector<TOrderSelection>()>& select);

// A list as it is when this is made, copied order by order. Others may use the model in between: what they
// are about to change is copied first. All of this with the routing lock.
class TOrderSnapshot final {
 public:
  explicit TOrderSnapshot(TOrderSelection selection);
  ~TOrderSnapshot();
  TOrderSnapshot(const TOrderSnapshot&) = delete;
  TOrderSnapshot& operator=(const TOrderSnapshot&) = delete;

  bool CopyNext();                         // false: that was all
  bool IsLost() const { return !m_List; }  // the list was emptied
  std::list<TOrderValues> TakeOrders() { return std::move(m_Orders); }

 private:
  friend class TOrderList;

  void BeforeChange(const TRoteamentoOrder& order);
  bool IsNewer(const TRoteamentoOrder::TPlace& place) const { return place.nTurn > m_nLastTurn; }

  const TOrderList* m_List;
  const std::function<bool(const TRoteamentoOrder&)> m_IsWanted;
  const uint64_t m_nLastTurn;
  TOrderList::TOrders::const_iterator m_Next;
  std::list<TOrderValues> m_Orders;
  std::map<TRoteamentoOrder::TPlace, TOrderValues> m_Early;  // copied before their turn
};

}  // namespace kestro
