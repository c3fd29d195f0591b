#pragma once

#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

#include "core/KestroDateUtils.h"
#include "records/MarketDataRecords.h"

namespace kestro {

// Masks of weekdays begin with Monday.
inline uint8_t WeekdayBit(TDateTime date) { return static_cast<uint8_t>(1 << (DayOfWeek(date) + 5) % 7); }

// The hours of one exchange: records for single tickers and for patterns with "*", each valid from a day on.
// Never changes.
class TMarketHours final {
 public:
  explicit TMarketHours(std::vector<AfterRecord> records, bool hasTree = true);
  TMarketHours(const TMarketHours&) = delete;
  TMarketHours& operator=(const TMarketHours&) = delete;

  bool HasTree() const { return m_Nodes.size() > 1; }
  // The record that holds for the ticker on the day: of the pattern that fits it most closely, the latest for
  // that weekday. Null when there is none.
  const AfterRecord* FindRecord(std::string_view ticker, int32_t day) const;
  // The mask of weekdays, 0 for every day. Without a ticker: of all records.
  uint8_t GetMarketDays(std::string_view ticker, int32_t day) const;

 private:
  // The patterns as a tree, in which each step takes one character.
  struct TMarketTickerNode {
    bool bWildCard = false;                           // stands for a "*"
    uint32_t nWildCard = 0;                           // the child for "*"; 0: none
    std::vector<std::pair<char, uint32_t>> arLetter;  // the others, by upper-case character
    std::vector<const AfterRecord*> lstValues;        // whose pattern ends here, by day

    bool StartsBy(int32_t day) const { return !lstValues.empty() && lstValues.front()->dtData <= day; }
  };

  uint32_t Child(uint32_t node, char letter) const;
  void AfterTreeInsert(const AfterRecord& record);
  const TMarketTickerNode& AfterTreeFind(std::string_view ticker, int32_t day) const;

  std::vector<AfterRecord> m_Records;  // in file order
  std::vector<TMarketTickerNode> m_Nodes{1};
};

}  // namespace kestro
