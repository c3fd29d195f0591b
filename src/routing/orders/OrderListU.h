#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <ranges>
#include <string_view>
#include <vector>

#include "routing/orders/RoteamentoOrderU.h"
#include "routing/orders/RoutingLock.h"

namespace kestro {

class TOrderSnapshot;

// The orders of an account for one day, the days before or a replay. It owns them, keeps them in their order,
// finds them by their ids and sums up their checksums.
//
// Closed orders come first, then the open ones, each by their last update. Adding, changing and removing one
// of them leaves all other orders where they are.
class TOrderList final {
 public:
  ~TOrderList() { Clear(); }

  TRoteamentoOrder& Add(std::unique_ptr<TRoteamentoOrder> order);
  void Clear();
  // Every change of an order happens inside such a call, whatever list it is in.
  template <class Change>
  static void Update(TRoteamentoOrder& order, Change&& change) {
    const TUpdate update(order);
    change();
  }
  static std::unique_ptr<TRoteamentoOrder> Remove(TRoteamentoOrder& order);
  // All orders, whose checksums then count anew.
  void UpdateProtocolVersion(uint8_t nProtocolVersion);

  size_t Count() const { return m_Orders.size(); }
  bool Empty() const { return m_Orders.empty(); }
  bool Has(const TRoteamentoOrder& order) const { return order.m_List == this; }
  uint32_t Checksum() const { return m_nChecksum; }
  size_t UnansweredCount() const { return m_nUnanswered; }  // see TRoteamentoOrder::IsUnanswered

  // The order that a report is about, wherever that comes from; null when it tells of another one.
  //
  // - Two ids of the server decide alone.
  // - An order that has none yet is known by its local id. The server repeats that in all reports of an order
  //   that was sent with one: who has none is not meant.
  // - Another program may have given the same one all the same. Then the order is known by its request, or by
  //   what it trades: it may have been changed before its first report, which then names that request.
  // - Message ids alone prove nothing, since each program counts its own, anew each day. They only keep
  //   together what has no other id.
  TRoteamentoOrder* Find(const KrellOrderRec& KrellOrder) const;
  // The order that these ids name, of which any may be missing. A message id is that of a request from here.
  TRoteamentoOrder* Find(std::string_view strClOrdID, TMessageID nMessageID, TLocalOrderID nKestroID) const;

  // In their order, and from the newest one back.
  auto Orders() const { return m_Orders | std::views::values | std::views::transform(TTakeOrder()); }
  auto NewestFirst() const { return Orders() | std::views::reverse; }
  // The newest first.
  auto OpenOrders() const {
    return NewestFirst() |
           std::views::take_while([](const TRoteamentoOrder& order) { return !order.IsClosed(); });
  }

 private:
  // Takes an order out of the indexes and puts it back as it is then.
  class TUpdate final {
   public:
    explicit TUpdate(TRoteamentoOrder& order);
    ~TUpdate();
    TUpdate(const TUpdate&) = delete;
    TUpdate& operator=(const TUpdate&) = delete;

   private:
    TOrderList& m_List;
    std::unique_ptr<TRoteamentoOrder> m_Order;
  };
  friend class TOrderSnapshot;
  using TOrders = std::map<TRoteamentoOrder::TPlace, std::unique_ptr<TRoteamentoOrder>>;
  // Hash tables would be faster, but whoever sends the order for which they grow would wait for milliseconds.
  template <class Id>
  using TIndex = std::multimap<Id, TRoteamentoOrder*>;

  struct TTakeOrder : TOrdersInUse {
    TRoteamentoOrder& operator()(const std::unique_ptr<TRoteamentoOrder>& order) const { return *order; }
  };
  // The newest of those that may be meant, by any of their ids.
  template <class IsMeant>
  TRoteamentoOrder* Newest(std::string_view strClOrdID, TMessageID nMessageID, TLocalOrderID nKestroID,
                           const IsMeant& isMeant) const;

  TOrders m_Orders;
  TIndex<std::string_view> m_ByClOrdID;  // the texts are those of the orders
  TIndex<TLocalOrderID> m_ByKestroID;
  TIndex<TMessageID> m_ByMessageID;
  uint64_t m_nLastTurn = 0;
  uint32_t m_nChecksum = 0;
  size_t m_nUnanswered = 0;
  mutable std::vector<TOrderSnapshot*> m_Snapshots;  // that are being made
};

}  // namespace kestro
