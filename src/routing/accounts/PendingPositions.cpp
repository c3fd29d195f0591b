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
  if (!held || !TToldPosition(Position).IsOlderThan(TToldPosition(*held))) held = Position;
}

void TPendingPositions::Keep(const AccountTotalPositionRec& Position) {
  auto& held = m_Positions[KeyOf(Position)].Daily;
  if (!held || !Position.Age.IsOlderThan(held->Age)) held = Position;
}

std::optional<AccountOpenPositionRec> TPendingPositions::Extract(const AccountOpenPositionRec& Position) {
  const auto found = m_Positions.find(KeyOf(Position));
  return found != m_Positions.end() ? std::exchange(found->second.Open, std::nullopt) : std::nullopt;
}

std::optional<AccountTotalPositionRec> TPendingPositions::Extract(const AccountTotalPositionRec& Position) {
  const auto found = m_Positions.find(KeyOf(Position));
  return found != m_Positions.end() ? std::exchange(found->second.Daily, std::nullopt) : std::nullopt;
}

void TPendingPositions::EndPositionList(const TPositionListEnd& End) {
  const TExchangeManager* const exchanges = g_ExchangeManager;
  const auto drop = [&](auto& position) {
    const bool isMeant = position && End.IsOf(exchanges && exchanges->IsReplay(position->AssetID.nBolsa));
    if (isMeant && position->Age.IsOlderThan(End.Begin.Age)) position.reset();
  };
  for (auto& [key, pending] : m_Positions) {
    drop(pending.Open);
    drop(pending.Daily);
  }
}

}  // namespace kestro
