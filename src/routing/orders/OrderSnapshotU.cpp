/*
 * Copies the orders of lists in small steps under the routing lock, letting other threads in
 * between. A snapshot registers with its list and walks it with m_Next. What is about to change
 * ahead of the walk is copied into m_Early first, and CopyNext merges it back by place, so the
 * result keeps the order of the list.
 */
#include "routing/orders/OrderSnapshotU.h"

#include <algorithm>
#include <utility>

#include "routing/orders/RoutingLock.h"

namespace kestro {
namespace {

constexpr int kAtOnce = 16;  // some ten microseconds

}  // namespace

// The turn noted here divides the orders: a place with a higher turn came later and stays out of
// the copy.
TOrderSnapshot::TOrderSnapshot(TOrderSelection selection)
    : m_List(selection.List),
      m_IsWanted(std::move(selection.IsWanted)),
      m_nLastTurn(m_List->m_nLastTurn),
      m_Next(m_List->m_Orders.begin()) {
  m_List->m_Snapshots.push_back(this);
}

TOrderSnapshot::~TOrderSnapshot() {
  if (m_List) std::erase(m_List->m_Snapshots, this);
}

bool TOrderSnapshot::CopyNext() {
  if (!m_List) return false;
  // At once, since many threads could add more of them than are passed step by step.
  while (m_Next != m_List->m_Orders.end() && IsNewer(m_Next->first)) ++m_Next;
  const bool isEnd = m_Next == m_List->m_Orders.end();
  // Early copies go in before the order that follows them; at the end, whatever is left goes in.
  while (!m_Early.empty() && (isEnd || m_Early.begin()->first < m_Next->first))
    m_Orders.push_back(std::move(m_Early.extract(m_Early.begin()).mapped()));
  if (isEnd) return false;
  const TRoteamentoOrder& order = *m_Next++->second;
  if (m_IsWanted(order)) m_Orders.push_back(order.Values());
  return true;
}

// Orders behind m_Next have been passed already.
void TOrderSnapshot::BeforeChange(const TRoteamentoOrder& order) {
  if (m_Next == m_List->m_Orders.end() || order.m_Place < m_Next->first) return;
  // Steps off the order, so that the walk does not hang on a map node about to change.
  if (m_Next->second.get() == &order) ++m_Next;
  if (!IsNewer(order.m_Place) && m_IsWanted(order)) m_Early.emplace(order.m_Place, order.Values());
}

std::list<TOrderValues> CopyOrders(const std::function<std::vector<TOrderSelection>()>& select) {
  const TRoutingGuard guard(g_RoutingLock);
  for (;;) {
    std::list<TOrderSnapshot> snapshots;
    for (TOrderSelection& selection : select()) snapshots.emplace_back(std::move(selection));
    for (TOrderSnapshot& snapshot : snapshots) {
      for (int copied = 1; snapshot.CopyNext(); ++copied) {
        if (copied % kAtOnce == 0) g_RoutingLock.LetOthersIn();
      }
    }
    if (std::ranges::any_of(snapshots, &TOrderSnapshot::IsLost)) continue;
    std::list<TOrderValues> orders;
    for (TOrderSnapshot& snapshot : snapshots) orders.splice(orders.end(), snapshot.TakeOrders());
    return orders;
  }
}

}  // namespace kestro
