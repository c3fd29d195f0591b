/*
 * Owns the orders, sorted by place, and finds them through three indexes of ids that point to the
 * same objects. Place, indexes, checksum and the number of unanswered orders all derive from an
 * order's fields, so an order is changed through a TUpdate, which takes it out and puts it back.
 * Look-ups gather candidates from the indexes, and a test then decides which of them are meant.
 */
#include "routing/orders/OrderListU.h"

#include <utility>

#include "core/FreeLater.h"
#include "core/KestroDateUtils.h"
#include "routing/orders/OrderSnapshotU.h"

namespace kestro {
namespace {

// Ids that were never given out name no order.
template <RoutingId Id>
bool IsGiven(Id id) {
  return IdValue(id) > 0;
}

// Several orders may share an id, so only the entry that points to this one goes. The loop ends
// there, as erasing has made the iterator invalid.
template <class Index, class Id>
void Forget(Index& index, const Id& id, const TRoteamentoOrder* order) {
  for (auto [entry, end] = index.equal_range(id); entry != end; ++entry) {
    if (entry->second != order) continue;
    index.erase(entry);
    return;
  }
}

template <RoutingId Id>
bool AreSame(Id a, Id b) {
  return IsGiven(a) && a == b;
}
// Not the opposite of AreSame(): for 0 and 7 both are false, since a missing id proves nothing.
template <RoutingId Id>
bool Differ(Id a, Id b) {
  return IsGiven(a) && IsGiven(b) && a != b;
}

bool IsAbout(const KrellOrderRec& report, const TRoteamentoOrder& order) {
  // When both sides have this id, it alone decides.
  if (!order.ClOrdID().empty() && !report.strClOrdID.empty()) return order.ClOrdID() == report.strClOrdID;
  // What was over before this one began is another. One that was given up, since the server knew nothing of
  // it, may turn up all the same.
  const bool isOver = order.IsClosed() && order.IsReported();
  if (isOver && CompareDateTimeMs(order.LastUpdate(), report.dtCreationDate) < 0) return false;
  // Without local ids on both sides the message id has to do. If only one side has a local id, the
  // next test fails.
  if (!IsGiven(order.KestroID()) && !IsGiven(report.nKestroID))
    return AreSame(order.MessageID(), report.nMessageID);
  if (!AreSame(order.KestroID(), report.nKestroID)) return false;
  // The same local id with two different message ids is accepted only if ticker and side agree as
  // well.
  return !Differ(order.MessageID(), report.nMessageID) ||
         (order.AssetID().strTicker == report.AssetID.strTicker && order.Side() == report.Side);
}

}  // namespace

// ---- Changes

TOrderList::TUpdate::TUpdate(TRoteamentoOrder& order) : m_List(*order.m_List), m_Order(Remove(order)) {}
// Puts the order back under its new ids, place and checksum. Until then no look-up finds it,
// though its address stays the same.
TOrderList::TUpdate::~TUpdate() { m_List.Add(std::move(m_Order)); }

TRoteamentoOrder& TOrderList::Add(std::unique_ptr<TRoteamentoOrder> order) {
  TRoteamentoOrder& added = *order;
  added.m_List = this;
  // Closed orders sort before open ones, then older before newer. The turn makes each place
  // unique, so no order can displace another.
  added.m_Place = {!added.IsClosed(), DateTimeToMs(added.LastUpdate()), ++m_nLastTurn};
  m_Orders.emplace_hint(m_Orders.end(), added.m_Place, std::move(order));
  if (!added.ClOrdID().empty()) m_ByClOrdID.emplace(added.ClOrdID(), &added);
  if (IsGiven(added.KestroID())) m_ByKestroID.emplace(added.KestroID(), &added);
  if (IsGiven(added.MessageID())) m_ByMessageID.emplace(added.MessageID(), &added);
  m_nChecksum += added.Checksum();
  m_nUnanswered += added.IsUnanswered();
  return added;
}

std::unique_ptr<TRoteamentoOrder> TOrderList::Remove(TRoteamentoOrder& order) {
  TOrderList& list = *order.m_List;
  // Snapshots are told first, while the order and the list are still as they were.
  for (TOrderSnapshot* const snapshot : list.m_Snapshots) snapshot->BeforeChange(order);
  if (!order.ClOrdID().empty()) Forget(list.m_ByClOrdID, order.ClOrdID(), &order);
  if (IsGiven(order.KestroID())) Forget(list.m_ByKestroID, order.KestroID(), &order);
  if (IsGiven(order.MessageID())) Forget(list.m_ByMessageID, order.MessageID(), &order);
  // Takes off what Add() put on, which works only if the order has not been changed in between.
  list.m_nChecksum -= order.Checksum();
  list.m_nUnanswered -= order.IsUnanswered();
  return std::move(list.m_Orders.extract(order.m_Place).mapped());
}

void TOrderList::Clear() {
  // Snapshots may outlive the orders, so they are cut off from the list first.
  for (TOrderSnapshot* const snapshot : std::exchange(m_Snapshots, {})) snapshot->m_List = nullptr;
  FreeLater(m_ByClOrdID, m_ByKestroID, m_ByMessageID, m_Orders);
  m_nChecksum = 0;
  m_nUnanswered = 0;
}

void TOrderList::UpdateProtocolVersion(uint8_t nProtocolVersion) {
  // Summed afresh, because the orders are changed in place here, without a TUpdate to correct the
  // sum.
  m_nChecksum = 0;
  for (TRoteamentoOrder& order : Orders()) {
    order.UpdateProtocolVersion(nProtocolVersion);
    m_nChecksum += order.Checksum();
  }
}

// ---- Look-up

template <class IsMeant>
TRoteamentoOrder* TOrderList::Newest(std::string_view strClOrdID, TMessageID nMessageID,
                                     TLocalOrderID nKestroID, const IsMeant& isMeant) const {
  TRoteamentoOrder* found = nullptr;
  // Ids of messages come again on the next day: one that waits for an answer is meant first.
  const auto waits = [&](const TRoteamentoOrder& order) {
    return AreSame(order.MessageID(), nMessageID) && !order.IsClosed() &&
           (!order.IsReported() || order.IsRequestPending());
  };
  const auto consider = [&](const auto& index, const auto& id) {
    for (auto [entry, end] = index.equal_range(id); entry != end; ++entry) {
      TRoteamentoOrder& order = *entry->second;
      if (!isMeant(order)) continue;
      // Waiting counts before place: an order from 10:00 that waits for an answer wins over an
      // open one from 10:05 that does not. Among equals the higher place wins.
      if (!found || std::pair(waits(*found), found->m_Place) < std::pair(waits(order), order.m_Place))
        found = &order;
    }
  };
  if (!strClOrdID.empty()) consider(m_ByClOrdID, strClOrdID);
  // The other ids are tried only when this one led to no order.
  if (found) return found;
  if (IsGiven(nKestroID)) consider(m_ByKestroID, nKestroID);
  // Candidates from both indexes compete; meeting the same order twice changes nothing.
  if (IsGiven(nMessageID)) consider(m_ByMessageID, nMessageID);
  return found;
}

TRoteamentoOrder* TOrderList::Find(const KrellOrderRec& KrellOrder) const {
  return Newest(KrellOrder.strClOrdID, KrellOrder.nMessageID, KrellOrder.nKestroID,
                [&](const TRoteamentoOrder& order) { return IsAbout(KrellOrder, order); });
}

TRoteamentoOrder* TOrderList::Find(std::string_view strClOrdID, TMessageID nMessageID,
                                   TLocalOrderID nKestroID) const {
  return Newest(strClOrdID, nMessageID, nKestroID, [&](const TRoteamentoOrder& order) {
    // The first kind of id that both sides have decides, even if a later kind would match. A
    // message id counts only if the order has asked with it.
    if (!order.ClOrdID().empty() && !strClOrdID.empty()) return order.ClOrdID() == strClOrdID;
    if (IsGiven(order.KestroID()) && IsGiven(nKestroID)) return order.KestroID() == nKestroID;
    return AreSame(order.MessageID(), nMessageID) && order.HasAsked(nMessageID);
  });
}

}  // namespace kestro
