#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <ranges>
#include <string>
#include <utility>
#include <vector>

#include "records/PositionRecords.h"
#include "routing/positions/TradeStatisticsU.h"

namespace kestro {

// The trades of a day in one asset by their time, those of one order as they were reported. There may be
// thousands, and no change of a few looks at the others.
class TDayTrades final {
 public:
  TDayTrades() = default;
  ~TDayTrades() { Clear(); }
  TDayTrades(const TDayTrades&) = delete;
  TDayTrades& operator=(const TDayTrades&) = delete;

  // Behind those of its order. Answers whether it is the last one.
  bool Add(PositionTradeRec Trade);
  // Removes the first trade of the order that is not wanted, and those behind it. False when there was none.
  template <class IsWanted>
  bool KeepWhile(const std::string& strClOrdID, IsWanted&& isWanted) {
    const auto order = m_ByOrder.find(strClOrdID);
    if (order == m_ByOrder.end()) return false;
    size_t kept = 0;
    while (kept < order->second.size() && isWanted(std::as_const(order->second[kept]->second.Trade))) ++kept;
    return Cut(order, kept);
  }
  void MoveTo(std::deque<PositionTradeRec>& lstTrades);
  void Clear();

  bool Has(const std::string& strClOrdID) const { return m_ByOrder.contains(strClOrdID); }
  auto All() const {
    return m_Trades | std::views::values |
           std::views::transform([](const TEntry& entry) -> const PositionTradeRec& { return entry.Trade; });
  }

  // How they went, when they began with this lot.
  void BeginWith(const TTradeStatistics& Carried);
  const TTradeStatistics& Statistics() const;

 private:
  struct TEntry {
    PositionTradeRec Trade;
    mutable TTradeStatistics Until = {};  // with this trade
  };
  using TKey = std::pair<int64_t, uint64_t>;  // ms, and later arrivals stand behind
  using TTrades = std::map<TKey, TEntry>;
  using TOrders = std::map<std::string, std::vector<TTrades::iterator>>;

  bool Cut(TOrders::iterator order, size_t nKept);

  TTrades m_Trades;
  TOrders m_ByOrder;
  uint64_t m_nLastTurn = 0;
  TTradeStatistics m_Carried;
  mutable TTrades::const_iterator m_Uncounted = m_Trades.end();  // from here on the statistics are to be made
};

}  // namespace kestro
