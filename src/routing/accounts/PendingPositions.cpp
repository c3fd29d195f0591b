/*
 * Holds back open and daily positions until somebody extracts them or the end of a position list
 * shows them to be outdated. Both kinds share one entry per sub-account, asset and hedge id, each
 * in a slot of its own that keeps the latest record.
 */
#include "routing/accounts/PendingPositions.h"

#include <utility>

#include "records/RecordText.h"
#include "reference/ExchangeManagerU.h"

namespace kestro {
namespace {

template <class Record>
std::string KeyOf(const Record& position) {
  return RecordText(position.strSubAccountID, " ", position.AssetID.ToString(), " ", position.nHedgeID);
}

}  // namespace

void TPendingPositions::Keep(const AccountOpenPositionRec& Position) {
  auto& held = m_Positions[KeyOf(Position)].Open;
  // Of two equally old records the one that came last stays.
  if (!held || !TToldPosition(Position).IsOlderThan(TToldPosition(*held))) held = Position;
}

void TPendingPositions::Keep(const AccountTotalPositionRec& Position) {
  auto& held = m_Positions[KeyOf(Position)].Daily;
  if (!held || !Position.Age.IsOlderThan(held->Age)) held = Position;
}

std::optional<AccountOpenPositionRec> TPendingPositions::Extract(const AccountOpenPositionRec& Position) {
  return ExtractFrom(&TPending::Open, Position);
}

std::optional<AccountTotalPositionRec> TPendingPositions::Extract(const AccountTotalPositionRec& Position) {
  return ExtractFrom(&TPending::Daily, Position);
}

template <class Record>
std::optional<Record> TPendingPositions::ExtractFrom(std::optional<Record> TPending::*Kind,
                                                     const Record& Position) {
  // The position passed in only supplies the key and the login. The entry stays in the map when
  // its slot is emptied, so a second call gets nothing.
  const auto found = m_Positions.find(KeyOf(Position));
  if (found == m_Positions.end()) return std::nullopt;
  std::optional<Record>& held = found->second.*Kind;
  // One of a new login waits for the list of that.
  const bool isOfSameLogin = held && held->Age.nLogin == Position.Age.nLogin;
  return isOfSameLogin ? std::exchange(held, std::nullopt) : std::nullopt;
}

void TPendingPositions::EndPositionList(const TPositionListEnd& End) {
  // One end is kept for each type, the latest.
  std::erase_if(m_Ends, [&](const TPositionListEnd& last) { return last.Type == End.Type; });
  m_Ends.push_back(End);
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const auto drop = [&](auto& position) {
    // Without an exchange manager each position counts as not being of a replay.
    const bool isMeant = position && End.IsOf(exchanges && exchanges->IsReplay(position->AssetID.nBolsa));
    if (isMeant && position->Age.IsOlderThan(End.Begin.Age)) position.reset();
  };
  for (auto& [key, pending] : m_Positions) {
    // An open position whose event is later than the beginning of the list survives, even if its
    // age is older. Daily positions are judged by age alone.
    const bool isNewer = pending.Open && End.Begin.HasEarlierEventThan(TToldPosition(*pending.Open));
    if (!isNewer) drop(pending.Open);
    drop(pending.Daily);
  }
}

}  // namespace kestro
