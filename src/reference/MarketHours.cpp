/*
 * Finds the trading hours and weekdays that hold for a ticker on a day. The constructor keeps the
 * records and, if asked, builds a tree over their patterns; its nodes point into m_Records, which
 * must therefore stay unchanged. FindRecord and GetMarketDays go down the tree to one node and
 * choose among its records by day. When that gives no records, GetMarketDays scans the whole list
 * instead.
 */
#include "reference/MarketHours.h"

#include <algorithm>

namespace kestro {
namespace {

char UpperLetter(char letter) {
  return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 0x20) : letter;
}

bool MatchesPattern(std::string_view ticker, std::string_view pattern) {
  if (ticker.empty() || ticker == "*") return true;
  const size_t star = pattern.find('*');
  if (star == pattern.npos) return ticker == pattern;
  const std::string_view start = pattern.substr(0, star), end = pattern.substr(star + 1);
  // The length test keeps the two ends from sharing characters: "ABA" does not fit "AB*BA", which
  // needs four.
  return ticker.size() >= start.size() + end.size() && ticker.starts_with(start) && ticker.ends_with(end);
}

}  // namespace

TMarketHours::TMarketHours(std::vector<AfterRecord> records, bool hasTree) : m_Records(std::move(records)) {
  if (!hasTree) return;
  for (const AfterRecord& record : m_Records) AfterTreeInsert(record);
  // Stable, so records of the same day keep file order and a search from the back meets the last
  // one first.
  for (TMarketTickerNode& node : m_Nodes) std::ranges::stable_sort(node.lstValues, {}, &AfterRecord::dtData);
}

uint32_t TMarketHours::Child(uint32_t node, char letter) const {
  const auto& letters = m_Nodes[node].arLetter;
  const auto child = std::ranges::find(letters, UpperLetter(letter), &std::pair<char, uint32_t>::first);
  return child != letters.end() ? child->second : 0;
}

void TMarketHours::AfterTreeInsert(const AfterRecord& record) {
  uint32_t node = 0;
  for (const char letter : record.strTicker) {
    const bool isWildCard = letter == '*';
    uint32_t next = isWildCard ? m_Nodes[node].nWildCard : Child(node, letter);
    if (next == 0) {
      next = static_cast<uint32_t>(m_Nodes.size());
      if (isWildCard) {
        m_Nodes[node].nWildCard = next;
      } else {
        m_Nodes[node].arLetter.emplace_back(UpperLetter(letter), next);
      }
      // Growing the vector can move the nodes, so the parent is updated before this and children
      // are kept as indexes.
      m_Nodes.push_back({.bWildCard = isWildCard});
    }
    node = next;
  }
  m_Nodes[node].lstValues.push_back(&record);
}

// Goes down letter by letter. Where no child fits, the last "*" on the way takes over, and takes up one
// character more each time it does so again.
const TMarketHours::TMarketTickerNode& TMarketHours::AfterTreeFind(std::string_view ticker,
                                                                   int32_t day) const {
  constexpr size_t nowhere = -1;
  const auto starts = [&](uint32_t node) { return node != 0 && m_Nodes[node].StartsBy(day); };
  uint32_t node = 0, fallback = 0;
  size_t position = 0, fallbackPosition = 0, lastFallbackPosition = nowhere;
  while (position < ticker.size()) {
    if (starts(m_Nodes[node].nWildCard)) {
      fallback = m_Nodes[node].nWildCard;
      fallbackPosition = position;
    }
    const uint32_t child = Child(node, ticker[position]);
    // A child whose records all begin after the day is passed over here, though for the last
    // character it may still be taken further down.
    if (child != 0 && (m_Nodes[child].lstValues.empty() || starts(child))) {
      node = child;
      ++position;
    } else if (m_Nodes[node].bWildCard) {
      ++position;
    } else if (position + 1 == ticker.size() && child != 0) {
      node = child;
      break;
    } else if (fallback == 0) {
      node = 0;
      break;
    } else {
      // With "AB*" and "ABCD", the ticker "ABCX" fails at X, goes back to position 2 and lets the
      // "*" take C and X. Moving on by one when the same position comes up again keeps the loop
      // from running forever.
      node = fallback;
      if (lastFallbackPosition == fallbackPosition) {
        ++position;
      } else {
        position = lastFallbackPosition = fallbackPosition;
      }
    }
  }
  if (!m_Nodes[node].lstValues.empty()) return m_Nodes[node];
  if (position == ticker.size()) {
    // A "*" may also stand for nothing, so "AB" fits "AB*".
    if (starts(m_Nodes[node].nWildCard)) return m_Nodes[m_Nodes[node].nWildCard];
    if (fallback != 0) return m_Nodes[fallback];
  }
  // Index 0 is the root and also means no child, so without a bare "*" this gives the root.
  return m_Nodes[m_Nodes[0].nWildCard];
}

const AfterRecord* TMarketHours::FindRecord(std::string_view ticker, int32_t day) const {
  if (ticker.empty() || ticker == "*") return nullptr;
  const auto& records = AfterTreeFind(ticker, day).lstValues;
  if (records.empty()) return nullptr;
  // Before the first record begins, its own day is asked instead: with records from days 100 and
  // 200, day 50 becomes 100.
  const TDateTime asked = std::max<TDateTime>(day, records.front()->dtData);
  const uint8_t weekday = WeekdayBit(asked);
  const auto found = std::find_if(records.rbegin(), records.rend(), [&](const AfterRecord* record) {
    return record->dtData <= asked && (record->nMarketDays == 0 || (record->nMarketDays & weekday));
  });
  return found != records.rend() ? *found : nullptr;
}

uint8_t TMarketHours::GetMarketDays(std::string_view ticker, int32_t day) const {
  uint8_t days = 0;
  if (!ticker.empty() && ticker != "*") {
    const auto& records = AfterTreeFind(ticker, day).lstValues;
    const TDateTime asked = records.empty() ? 0 : std::max<TDateTime>(day, records.front()->dtData);
    for (const AfterRecord* record : records) {
      if (record->dtData <= asked) days |= record->nMarketDays;
    }
    if (!records.empty()) return days;
  }
  TDateTime date = 0;  // of the latest records
  // Relies on file order to hold the newest records together at the end. Masks 1 and 2 of the same
  // day give 3, Monday and Tuesday.
  for (auto record = m_Records.rbegin(); record != m_Records.rend(); ++record) {
    if (record->dtData > day || !MatchesPattern(ticker, record->strTicker)) continue;
    if (date == 0) {
      date = record->dtData;
      days = record->nMarketDays;
    } else if (record->dtData == date) {
      days |= record->nMarketDays;
    } else {
      break;
    }
  }
  return days;
}

}  // namespace kestro
